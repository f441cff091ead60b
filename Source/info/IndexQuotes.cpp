#include "info/IndexQuotes.h"

#include "QZ_Common/Securities.h"
#include "QZ_Common/Text.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

Quote_Label::Quote_Label (const juce::String& indexCode) : code (indexCode)
{
    setMouseCursor (juce::MouseCursor::PointingHandCursor);
    live = std::make_unique<LiveObject<IFullQuoteStock>> (code.toStdString(), [this] (const norvek::GluedQuote& message)
    {
        auto next = IFullQuoteStock::to_dyna (message);
        const bool changed = next.last != quote.last || next.previousClose != quote.previousClose;
        quote = std::move (next);
        if (changed)
            repaint();
    });
}

// The name of the index, its last value, and the change since yesterday in points and in percent.
void Quote_Label::paint (juce::Graphics& g)
{
    auto area = getLocalBounds();
    const auto drawFromLeft = [&] (const juce::String& text, int gap)
    {
        const int width = getTextWidth (g.getCurrentFont(), text);
        const bool isCutOff = width > area.getWidth();
        if (isCutOff)                                    // the rest of a figure would be read as another figure
            area = {};
        drawText (g, text, area.removeFromLeft (width + gap), juce::Justification::centredLeft);
    };
    g.setFont (makeYaHeiFont (16.0f));
    g.setColour (findColour (skin::statusBar::indexName));
    drawFromLeft (findName (code), 30);

    const double change = quote.last > 0 ? quote.last - quote.previousClose : 0;
    const double percent = quote.previousClose > 0 ? roundQuoteValue (change / quote.previousClose * 100) : 0;
    g.setFont (makeYaHeiFont (15.0f, juce::Font::bold));
    g.setColour (findColour (change > 0 ? skin::window::rise : change < 0 ? skin::window::fall : skin::window::flat));
    drawFromLeft (quote.last > 0 ? formatFixed (quote.last, 2) : juce::String ("-"), 40);
    drawFromLeft (formatFixed (change, 2), 40);
    drawFromLeft (formatFixed (percent, 2) + "%", 40);
}

void Quote_Label::mouseDoubleClick (const juce::MouseEvent&) { openStockMinute ({ .sender = "Status", .params = { .code = code } }); }
