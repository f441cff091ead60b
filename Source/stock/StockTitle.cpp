#include "QZ_Common/Text.h"
#include "stock/StockFigures.h"
#include "stock/StockInfoPanels.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TextRun.h"

namespace
{
juce::Font makeDigitFont (float height = 18.0f) { return { "Arial", height, juce::Font::plain }; }

struct DayColours { int text, glow; };

DayColours coloursOf (double change)
{
    return change > 0 ? DayColours { skin::window::rise, skin::stockInfo::glowRising }
         : change < 0 ? DayColours { skin::window::fall, skin::stockInfo::glowFalling }
                      : DayColours { skin::window::flat, skin::stockInfo::glowFlat };
}

// A rise has its sign in the text font, smaller than the digits.
void drawChange (juce::Graphics& g, double value, const juce::String& text, juce::Rectangle<float> area)
{
    g.setColour (getSkinColour (coloursOf (value).text));
    const auto signFont = makeYaHeiFont (16.0f), font = makeDigitFont();
    if (value > 0)
    {
        const TextRun sign ("+", signFont, area.getWidth());
        // The upper ends of sign and digits are level.
        sign.draw (g, area.translated (0, (signFont.getHeight() - font.getHeight()) / 2), juce::Justification::centredLeft);
        area.removeFromLeft (sign.getWidth());
    }
    TextRun (text, font, area.getWidth()).draw (g, area, juce::Justification::centredLeft);
}
}

void CStockInfoTitle::paint (juce::Graphics& g)
{
    drawFrame (g, skin::stockInfo::titleFrame);

    const int width = getWidth(), height = getHeight();
    const auto quote = data.getDyna();
    const auto& security = data.getSecurity();
    const auto colours = coloursOf (quote.change);
    const auto w = static_cast<float> (width), h = static_cast<float> (height);

    const auto glow = getSkinColour (colours.glow);
    g.setGradientFill ({ glow, 0, 0, glow.withAlpha (0.0f), w / 3.6f, h / 100, true });
    g.fillRect (getLocalBounds().reduced (1));

    g.setColour (getSkinColour (skin::stockInfo::name));
    g.setFont (makeYaHeiFont (20.0f, juce::Font::bold));
    drawText (g, juce::String (security.name), 12, (height - 2) / 4, (width - 2) / 12 * 5, (height - 2) / 4, juce::Justification::centredLeft);
    g.setFont (makeDigitFont (16.0f));
    drawText (g, juce::String (security.shortCode), width / 2, height / 4, width / 12 * 5, height / 4, juce::Justification::centredLeft);

    juce::Rectangle<int> box (13, height / 2 + 3, (width - 13) / 3, height / 2);
    const auto drawMissing = [&] (juce::Rectangle<int> area)
    {
        g.setColour (getSkinColour (colours.text));
        g.setFont (makeYaHeiFont (18.0f));
        drawText (g, getMissingText(), area, juce::Justification::centredLeft);
    };

    if (quote.last == 0)
        drawMissing (box);
    else
    {
        g.setColour (getSkinColour (colours.text));
        g.setFont (makeDigitFont());
        drawText (g, formatFixed (quote.last, data.getDecimals()), box, juce::Justification::centredLeft);
    }

    const double percent = std::abs (quote.previousClose) > 0 ? quote.change / quote.previousClose * 100 : 0;
    for (const auto& [value, text] : { std::pair (quote.change, formatFixed (quote.change, data.getDecimals())),
                                       std::pair (percent, formatFixed (percent, 2) + "%") })
    {
        box.translate (box.getWidth(), 0);
        if (data.isBlank())
            drawMissing (box);
        else
            drawChange (g, value, text, box.toFloat());
    }
}
