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

// The colour of the glow behind the texts, for a price that has risen or fallen by this much since yesterday.
int getColourOfGlow (double change)
{
    if (change > 0)
        return skin::stockInfo::glowRising;
    return change < 0 ? skin::stockInfo::glowFalling : skin::stockInfo::glowFlat;
}

// Behind the name and the price of a share, a glow shows by its colour whether the price has risen or fallen. It is
// brightest in the upper left corner, and fades out over about a quarter of the width.
void drawGlow (juce::Graphics& g, juce::Colour colour, juce::Rectangle<int> area)
{
    constexpr bool isRound = true;
    const auto width = static_cast<float> (area.getWidth()), height = static_cast<float> (area.getHeight());

    // The radius is the distance between these points, so it is little more than width / 3.6.
    const juce::Point<float> centre (0, 0), pointOnCircle (width / 3.6f, height / 100);
    g.setGradientFill ({ colour, centre, colour.withAlpha (0.0f), pointOnCircle, isRound });

    // The frame around the area is one pixel wide, and stays as it is.
    g.fillRect (area.reduced (1));
}

// Draws the text that says how much the price has changed. A rise gets a plus sign, which is smaller than the digits and of another font.
void drawChange (juce::Graphics& g, double change, const juce::String& text, juce::Rectangle<float> area)
{
    const auto digitFont = makeDigitFont();
    g.setColour (getSkinColour (getColourOfChange (change)));
    if (change > 0)
    {
        const auto signFont = makeYaHeiFont (16.0f);
        const auto halfHeightDifference = (digitFont.getHeight() - signFont.getHeight()) / 2;
        const TextRun plusSign ("+", signFont, area.getWidth());
        plusSign.draw (g, area.translated (0, -halfHeightDifference), juce::Justification::centredLeft);    // lifts the sign to the digits' top
        area.removeFromLeft (plusSign.getWidth());
    }
    TextRun (text, digitFont, area.getWidth()).draw (g, area, juce::Justification::centredLeft);
}
}

// Above stand the security's name and code; below, its price and how much it has changed today, as an amount and in percent.
void CStockInfoTitle::paint (juce::Graphics& g)
{
    const auto quote = data.getLatestQuote();
    drawFrame (g, skin::stockInfo::titleFrame);
    drawGlow (g, getSkinColour (getColourOfGlow (quote.change)), getLocalBounds());

    // The name and the code stand side by side in the second quarter of the height, and the price in the lower half.
    constexpr int marginOfName = 12, marginOfPrice = 13, gapBetweenRows = 3;
    const int width = getWidth(), height = getHeight();
    const juce::Rectangle<int> codeCell (width / 2, height / 4, width / 12 * 5, height / 4);
    const juce::Rectangle<int> lowerRow (marginOfPrice, height / 2 + gapBetweenRows, width - marginOfPrice, height / 2);

    // The cell of the name is measured without the frame of the title, which is one pixel wide on each side.
    const int widthInFrame = width - 2, heightInFrame = height - 2;
    const juce::Rectangle<int> nameCell (marginOfName, heightInFrame / 4, widthInFrame / 12 * 5, heightInFrame / 4);

    g.setColour (getSkinColour (skin::stockInfo::name));
    g.setFont (makeYaHeiFont (20.0f, juce::Font::bold));
    drawText (g, juce::String (data.getSecurity().name), nameCell, juce::Justification::centredLeft);
    g.setFont (makeDigitFont (16.0f));
    drawText (g, juce::String (data.getSecurity().shortCode), codeCell, juce::Justification::centredLeft);
    drawPriceAndChange (g, quote, lowerRow);
}

// Draws the price of a share, how much it has changed since yesterday, and the same in percent. The quote is the
// exchange's latest report on the share. A number that isn't known yet is replaced by "一", which looks like a dash.
void CStockInfoTitle::drawPriceAndChange (juce::Graphics& g, const v1::Dyna& quote, juce::Rectangle<int> row) const
{
    const int cellWidth = row.getWidth() / 3;
    const auto priceCell = row.removeFromLeft (cellWidth);
    const auto changeCell = row.removeFromLeft (cellWidth);
    const auto percentCell = row.removeFromLeft (cellWidth);

    // The price is that of the last trade.
    const int decimals = getPriceDecimals (data.getSecurity());
    const bool hasPrice = quote.last != 0;
    const auto price = hasPrice ? formatFixed (quote.last, decimals) : getTextForMissingValue();
    const auto fontOfMissingText = makeYaHeiFont (18.0f);
    g.setColour (getSkinColour (getColourOfChange (quote.change)));
    g.setFont (hasPrice ? makeDigitFont() : fontOfMissingText);
    drawText (g, price, priceCell, juce::Justification::centredLeft);

    // Until the first trade of the day, the change isn't known.
    if (! data.hasFiguresOfToday())
    {
        g.setFont (fontOfMissingText);
        drawText (g, getTextForMissingValue(), changeCell, juce::Justification::centredLeft);
        drawText (g, getTextForMissingValue(), percentCell, juce::Justification::centredLeft);
        return;
    }

    // previousClose is yesterday's last price, or 0 if there is none.
    const double percent = quote.previousClose != 0 ? quote.change / quote.previousClose * 100 : 0;
    drawChange (g, quote.change, formatFixed (quote.change, decimals), changeCell.toFloat());
    drawChange (g, percent, formatFixed (percent, 2) + "%", percentCell.toFloat());
}
