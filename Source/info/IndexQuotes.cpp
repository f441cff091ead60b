#include "info/IndexQuotes.h"

#include "QZ_Common/Securities.h"
#include "QZ_Common/Text.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

Quote_Label::Quote_Label (const juce::String& indexCode) : code (indexCode)
{
    setMouseCursor (juce::MouseCursor::PointingHandCursor);
    quoteSubscription = std::make_unique<LiveObject<IFullQuoteStock>> (code.toStdString(), [this] (const norvek::GluedQuote& message)
    {
        const auto newQuote = IFullQuoteStock::to_dyna (message);
        const bool looksDifferent = newQuote.last != quote.last || newQuote.previousClose != quote.previousClose;
        quote = newQuote;
        if (looksDifferent)
            repaint();
    });
}

// The name of the index, its last value, and the change since yesterday in points and in percent.
void Quote_Label::paint (juce::Graphics& g)
{
    auto area = getLocalBounds();
    const auto drawFromLeft = [&] (const juce::String& text, int gap)
    {
        // A figure that is cut off would be read as another figure. So nothing more is drawn if there is no room for a text.
        const int width = getTextWidth (g.getCurrentFont(), text);
        if (width > area.getWidth())
            area = {};
        drawText (g, text, area.removeFromLeft (width + gap), juce::Justification::centredLeft);
    };
    g.setFont (makeYaHeiFont (16.0f));
    g.setColour (findColour (skin::statusBar::indexName));
    drawFromLeft (findName (code), 30);

    const bool isValueKnown = quote.last > 0;
    const double change = isValueKnown ? quote.last - quote.previousClose : 0;
    const double percent = quote.previousClose > 0 ? roundQuoteValue (change / quote.previousClose * 100) : 0;
    int colour = skin::window::flat;
    if (change > 0)
        colour = skin::window::rise;
    if (change < 0)
        colour = skin::window::fall;

    g.setFont (makeYaHeiFont (15.0f, juce::Font::bold));
    g.setColour (findColour (colour));
    drawFromLeft (isValueKnown ? formatFixed (quote.last, 2) : juce::String ("-"), 40);
    drawFromLeft (formatFixed (change, 2), 40);
    drawFromLeft (formatFixed (percent, 2) + "%", 40);
}

void Quote_Label::mouseDoubleClick (const juce::MouseEvent&) { openStockMinute ({ .sender = "Status", .params = { .code = code } }); }
