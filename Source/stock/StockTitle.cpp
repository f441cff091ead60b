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

// The colours for a price that has risen or fallen by this much since yesterday.
DayColours coloursOf (double change)
{
    if (change > 0)
        return { skin::window::rise, skin::stockInfo::glowRising };
    if (change < 0)
        return { skin::window::fall, skin::stockInfo::glowFalling };
    return { skin::window::flat, skin::stockInfo::glowFlat };
}

// Draws how much the price has changed. A rise gets a plus sign, which is smaller than the digits and of another font.
void drawChange (juce::Graphics& g, double value, const juce::String& text, juce::Rectangle<float> area)
{
    g.setColour (getSkinColour (coloursOf (value).text));
    const auto signFont = makeYaHeiFont (16.0f), font = makeDigitFont();
    if (value > 0)
    {
        const TextRun sign ("+", signFont, area.getWidth());
        const auto shiftToTopOfDigits = (signFont.getHeight() - font.getHeight()) / 2;
        sign.draw (g, area.translated (0, shiftToTopOfDigits), juce::Justification::centredLeft);
        area.removeFromLeft (sign.getWidth());
    }
    TextRun (text, font, area.getWidth()).draw (g, area, juce::Justification::centredLeft);
}
}

// Above stand the security's name and code; below, its price and how much it has changed today, as an amount and in percent.
void CStockInfoTitle::paint (juce::Graphics& g)
{
    drawFrame (g, skin::stockInfo::titleFrame);

    const int width = getWidth(), height = getHeight();
    const auto quote = data.getDyna();
    const auto& security = data.getSecurity();
    const auto colours = coloursOf (quote.change);

    const auto glow = getSkinColour (colours.glow);
    const juce::Point<float> glowCentre, glowEdge (static_cast<float> (width) / 3.6f, static_cast<float> (height) / 100);
    g.setGradientFill ({ glow, glowCentre, glow.withAlpha (0.0f), glowEdge, true });         // a round glow, from the upper left corner
    g.fillRect (getLocalBounds().reduced (1));

    g.setColour (getSkinColour (skin::stockInfo::name));
    g.setFont (makeYaHeiFont (20.0f, juce::Font::bold));
    drawText (g, juce::String (security.name), 12, (height - 2) / 4, (width - 2) / 12 * 5, (height - 2) / 4, juce::Justification::centredLeft);
    g.setFont (makeDigitFont (16.0f));
    drawText (g, juce::String (security.shortCode), width / 2, height / 4, width / 12 * 5, height / 4, juce::Justification::centredLeft);

    juce::Rectangle<int> cell (13, height / 2 + 3, (width - 13) / 3, height / 2);            // the first of three in the lower row
    const auto drawMissing = [&] (juce::Rectangle<int> area)
    {
        g.setColour (getSkinColour (colours.text));
        g.setFont (makeYaHeiFont (18.0f));
        drawText (g, getMissingText(), area, juce::Justification::centredLeft);
    };

    const bool hasPrice = quote.last != 0;
    if (! hasPrice)
        drawMissing (cell);
    else
    {
        g.setColour (getSkinColour (colours.text));
        g.setFont (makeDigitFont());
        drawText (g, formatFixed (quote.last, data.getDecimals()), cell, juce::Justification::centredLeft);
    }

    const double percent = std::abs (quote.previousClose) > 0 ? quote.change / quote.previousClose * 100 : 0;
    for (const auto& [value, text] : { std::pair (quote.change, formatFixed (quote.change, data.getDecimals())),
                                       std::pair (percent, formatFixed (percent, 2) + "%") })
    {
        cell.translate (cell.getWidth(), 0);
        if (data.isBlank())
            drawMissing (cell);
        else
            drawChange (g, value, text, cell.toFloat());
    }
}
