#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Text.h"
#include "constants/Literals.h"
#include "stock/DayPanels.h"
#include "stock/StockFigures.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/QuickRenderer.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float titleHeight = 30 + 2, headerHeight = 23, arrowWidth = 15, rowMargin = 9;
constexpr int minColumnWidth = 300, maxColumns = 6;

// Of the cells on the full page. The time and the number of trades have cells as wide as these texts.
constexpr float noMargin = 0, cellMargin = 1, tradeCountMargin = 5;
constexpr const char *widestTime = "0000:0000:0000", *widestTradeCount = "0000:00";

// The width of the price on the full page. Price and volume share the room equally, and three lines of one pixel stay free.
float getPriceWidth (float roomOfPriceAndVolume) { return (roomOfPriceAndVolume - 3) / 2; }

// The time of day in Beijing, for instance 09:30:03.
juce::String formatTime (int64_t time)
{
    const int seconds = getBeijingSecondOfDay (time);
    char text[16];
    std::snprintf (text, sizeof (text), "%02d:%02d:%02d", seconds / 3600, seconds / 60 % 60, seconds % 60);
    return text;
}

// An arrow nearly as high as the cell. It is made of bars, because a path would take much longer to paint.
void drawArrow (juce::Graphics& g, juce::Rectangle<float> cell, bool pointsUp)
{
    constexpr float margin = 3;
    const auto centre = std::round (cell.getCentreX());
    const auto top = std::round (cell.getY()) + margin;
    const auto bottom = std::round (cell.getBottom()) - margin;
    const auto drawBar = [&] (float distanceFromTip, float width, float height)
    {
        const auto barTop = pointsUp ? top + distanceFromTip : bottom - distanceFromTip - height;
        g.fillRect (juce::Rectangle<float> (centre - width / 2, barTop, width, height));
    };

    // The head gets wider from its tip on. The shaft is as long as the rest of the arrow.
    constexpr float headHeight = 8, shaftWidth = 4;
    drawBar (0, 2, 2);
    drawBar (2, 4, 2);
    drawBar (4, 6, 2);
    drawBar (6, 8, 2);
    drawBar (headHeight, shaftWidth, bottom - top - headHeight);
}

void drawDashes (juce::Graphics& g, juce::Rectangle<float> line)
{
    constexpr float dashLength = 4, gapLength = 4;
    for (auto x = line.getX(); x < line.getRight(); x += dashLength + gapLength)
        g.fillRect (juce::Rectangle<float> (x, line.getY(), std::min (dashLength, line.getRight() - x), line.getHeight()));
}

// Draws a dashed line above the first trade of each hour, and a thicker line above the first trade after the opening auction.
void drawLineAbove (juce::Graphics& g, juce::Rectangle<float> row, const v1::Tick& tick, const v1::Tick& previous)
{
    constexpr int secondsPerHour = 3600;
    const bool beginsHour = previous.time / secondsPerHour != tick.time / secondsPerHour;
    const bool isFirstAfterAuction = previous.auction && ! tick.auction;

    g.setColour (getSkinColour (skin::ticks::separator));
    if (beginsHour)
        drawDashes (g, row.withHeight (1));
    if (isFirstAfterAuction)
        drawDashes (g, row.withTrimmedLeft (rowMargin).withHeight (2));
}
}

// Where a trade's values stand in its row.
struct CFenBi::Places
{
    juce::Rectangle<float> time, price, arrow, volume, tradeCount;               // tradeCount is empty if the exchange doesn't tell it
    juce::Justification timeJustification = juce::Justification::centredLeft;
};

CFenBi::CFenBi (const PanelContext& context, OpenPage open) : DayPanel (context, ticks, open)
{
    ticks.listener = this;
}

// Whether there is a column that says of how many trades each row consists. The exchange in Shanghai doesn't tell, and an index has no trades.
bool CFenBi::showsTradeCount() const
{
    const bool isFromShanghai = params.code.containsIgnoreCase ("sh");
    return ! isFromShanghai && ! ticks.getSecurity().isIndex();
}

// The narrow list of the day's trades, a row each.
void CFenBi::paint (juce::Graphics& g)
{
    drawFrame (g, skin::ticks::frame);
    const auto& trades = ticks.getTrades();
    const auto first = static_cast<size_t> (ticks.shownRows.getFirst());
    const auto end = static_cast<size_t> (ticks.shownRows.getEnd());
    const auto timeWidth = getExactTextWidth (numberFont, "00:00:00");
    auto area = getListArea();
    for (auto i = first; i < end; ++i)
    {
        const auto row = area.removeFromTop (rowHeight);
        if (i > first)
            drawLineAbove (g, row, trades[i], trades[i - 1]);
        drawTrade (g, placeValues (row.withTrimmedLeft (rowMargin), timeWidth), trades[i], getPriceInRowAbove (i));
    }
}

// The price of the trade that is shown above this row, or 0 for the first row on show.
double CFenBi::getPriceInRowAbove (size_t row) const
{
    const auto firstShownRow = static_cast<size_t> (ticks.shownRows.getFirst());
    return row > firstShownRow ? ticks.getTrades()[row - 1].price : 0;
}

// Where the values of a trade stand in the narrow list. The number of trades gets as much room as the time.
CFenBi::Places CFenBi::placeValues (juce::Rectangle<float> row, float timeWidth) const
{
    constexpr float arrowLeftOfMiddle = 5;
    Places places;
    places.time = row.removeFromLeft (timeWidth);
    if (showsTradeCount())
        places.tradeCount = row.removeFromRight (timeWidth);
    places.price = row.removeFromLeft (row.getWidth() / 2 - arrowLeftOfMiddle);
    places.arrow = row.removeFromLeft (arrowWidth);
    places.volume = row;
    return places;
}

// Draws the time, price and volume of a trade, with an arrow if the price has risen or fallen.
void CFenBi::drawTrade (juce::Graphics& g, const Places& places, const v1::Tick& tick, double previousPrice) const
{
    g.setFont (numberFont);
    g.setColour (getSkinColour (skin::ticks::time));
    drawText (g, formatTime (tick.time), places.time, places.timeJustification);

    if (! places.tradeCount.isEmpty())
        drawNumber (g, juce::String (tick.tradeCount), skin::ticks::tradeCount, places.tradeCount);

    const int priceColour = getColourOfChange (tick.price - ticks.getPreviousClose());
    drawNumber (g, formatFixed (tick.price, ticks.getDecimals()), priceColour, places.price);

    const bool isPreviousPriceKnown = previousPrice > 0;
    const bool hasRisen = isPreviousPriceKnown && tick.price > previousPrice;
    const bool hasFallen = isPreviousPriceKnown && tick.price < previousPrice;
    const int volumeColour = hasRisen ? skin::window::rise : skin::window::fall; // fall unless the price is known to have risen
    g.setColour (getSkinColour (volumeColour));
    if (hasRisen || hasFallen)
        drawArrow (g, places.arrow, hasRisen);
    drawNumber (g, ticks.formatLots (tick.volume), volumeColour, places.volume);
}

//======================================================================================================================
// The full page shows the trades in several columns, as many as its width has room for.
int CFenBiDetail::getNumColumns() const { return std::min (getWidth() / minColumnWidth, maxColumns); }

int CFenBiDetail::getRowsPerColumn() const
{
    const auto heightOfRows = static_cast<float> (getHeight()) - titleHeight - headerHeight;
    return std::max (0, static_cast<int> (heightOfRows / rowHeight));
}

// Draws the page that lists the day's trades in a share. They fill the first column from top to bottom, then the next.
void CFenBiDetail::paint (juce::Graphics& g)
{
    auto area = drawPageTitle (g);

    // A very narrow page has no room for a column.
    const int numColumns = getNumColumns();
    if (numColumns == 0)
        return;

    // The page keeps a picture of each row on show, as copying it is faster than drawing the row anew.
    forgetPicturesOfHiddenTrades();

    const auto columnWidth = static_cast<float> (getWidth()) / static_cast<float> (numColumns);
    auto firstTrade = static_cast<size_t> (ticks.shownRows.getFirst());
    for (int i = 0; i < numColumns; ++i)
    {
        const auto column = area.removeFromLeft (columnWidth).withTrimmedLeft (cellMargin).withTrimmedRight (cellMargin);

        // Each column begins and ends at whole pixels, where its lines are sharp.
        drawColumn (g, column.toNearestInt().toFloat(), firstTrade);
        firstTrade += static_cast<size_t> (getRowsPerColumn());
    }
}

void CFenBiDetail::forgetPicturesOfHiddenTrades()
{
    std::erase_if (pictures, [this] (const auto& timeAndPicture) { return ! isOnShow (timeAndPicture.first); });
}

// Whether the trade of this time is on the page.
bool CFenBiDetail::isOnShow (int64_t time) const
{
    const auto first = static_cast<size_t> (ticks.shownRows.getFirst()), end = static_cast<size_t> (ticks.shownRows.getEnd());
    return first != end && time >= ticks.getTrades()[first].time && time <= ticks.getTrades()[end - 1].time;
}

// One column of the full page: its header, and below it as many trades as there is room for, beginning with firstTrade.
void CFenBiDetail::drawColumn (juce::Graphics& g, juce::Rectangle<float> area, size_t firstTrade)
{
    const int rowsPerColumn = getRowsPerColumn();
    const auto columnHeight = headerHeight + rowHeight * static_cast<float> (rowsPerColumn);
    g.setColour (getSkinColour (skin::stockPage::columnLine));
    g.fillRect (area.getRight(), area.getY(), 1.0f, columnHeight);               // the line at the right
    drawColumnHeader (g, area.removeFromTop (headerHeight));

    const auto endOfPage = static_cast<size_t> (ticks.shownRows.getEnd());
    const auto endOfColumn = std::min (firstTrade + static_cast<size_t> (rowsPerColumn), endOfPage);
    for (auto i = firstTrade; i < endOfColumn; ++i)
        drawCachedRow (g, area.removeFromTop (rowHeight), ticks.getTrades()[i], getPriceInRowAbove (i));
}

// The names above one column of trades: time, price, volume and, where it is known, the number of trades.
void CFenBiDetail::drawColumnHeader (juce::Graphics& g, juce::Rectangle<float> header) const
{
    const auto lineBelow = header.withTop (header.getBottom() - 1);
    g.setFont (makeYaHeiFont (18.0f));
    const auto timeCell = header.removeFromLeft (getExactTextWidth (numberFont, widestTime));
    drawColumnTitle (g, "时间"_s, timeCell, noMargin, juce::Justification::centred);
    if (showsTradeCount())
    {
        const auto tradeCountCell = header.removeFromRight (getExactTextWidth (numberFont, widestTradeCount));
        drawColumnTitle (g, "笔数"_s, tradeCountCell, tradeCountMargin, juce::Justification::centredRight);
    }
    const auto priceCell = header.removeFromLeft (getPriceWidth (header.getWidth()));
    drawColumnTitle (g, "成交价"_s, priceCell, cellMargin, juce::Justification::centredRight);
    drawColumnTitle (g, "成交手数"_s, header, cellMargin, juce::Justification::centredRight);

    g.setColour (getSkinColour (skin::stockPage::headerLine));
    g.fillRect (lineBelow);
}

// Draws the row of a trade, by copying the kept picture of it where that looks as good.
void CFenBiDetail::drawCachedRow (juce::Graphics& g, juce::Rectangle<float> row, const v1::Tick& tick, double previousPrice)
{
    const bool isScreenScaled = g.getInternalContext().getPhysicalPixelScaleFactor() != 1.0f;
    if (isScreenScaled)
    {
        drawRow (g, row, tick, previousPrice);
        return;
    }
    const auto place = row.toNearestInt();
    const auto& picture = getPicture (place.withZeroOrigin(), tick, previousPrice);
    g.setOpacity (1.0f);                                 // pictures are drawn as translucent as the last colour was
    g.drawImageAt (picture, place.getX(), place.getY());
}

// A page lists the day's trades in a share. It keeps a picture of each row, as copying it is faster than drawing the
// row anew. This returns the picture of one row. If there is none yet, or if it is out of date, a new one is made.
const juce::Image& CFenBiDetail::getPicture (juce::Rectangle<int> bounds, const v1::Tick& trade, double previousPrice)
{
    // The row also shows how the price differs from that in the row above, and from yesterday's last price.
    const std::tuple shownValues (trade.code, trade.price, trade.volume, trade.tradeCount, previousPrice, ticks.getPreviousClose());

    // No two rows have the same time.
    auto& picture = pictures[trade.time];
    if (picture.image.getBounds() != bounds || picture.shownValues != shownValues)
        picture = { shownValues, makePicture (bounds, trade, previousPrice) };
    return picture.image;
}

// Draws a trade's row into a new picture, with the renderer that also draws the program's windows.
juce::Image CFenBiDetail::makePicture (juce::Rectangle<int> bounds, const v1::Tick& tick, double previousPrice) const
{
    constexpr bool isClearedFirst = false;
    juce::Image picture (juce::Image::RGB, bounds.getWidth(), bounds.getHeight(), isClearedFirst, juce::SoftwareImageType());
    const auto renderer = makeRenderer (picture, juce::Point (0, 0), picture.getBounds());
    juce::Graphics g (*renderer);
    g.fillAll (getSkinColour (skin::window::background));
    drawRow (g, picture.getBounds().toFloat(), tick, previousPrice);
    return picture;
}

// A page lists the day's trades in a share. Each row is a "tick": one trade, or several trades of the same moment. This
// draws a row: time, price, an arrow if the price differs from that in the row above, volume, and the number of trades.
void CFenBiDetail::drawRow (juce::Graphics& g, juce::Rectangle<float> row, const v1::Tick& tick, double previousPrice) const
{
    const auto lineBelow = row.withTop (row.getBottom() - 1);
    g.setColour (getSkinColour (skin::stockPage::rowLine));
    g.fillRect (lineBelow);

    // The time stands at the left, and the number of trades at the right, if the exchange tells it.
    Places places { .timeJustification = juce::Justification::centred };
    places.time = row.removeFromLeft (getExactTextWidth (numberFont, widestTime));
    if (showsTradeCount())
        places.tradeCount = row.removeFromRight (getExactTextWidth (numberFont, widestTradeCount)).reduced (tradeCountMargin, 0);

    // The price and its arrow together get nearly half of the room between time and number of trades.
    const auto roomOfPriceAndVolume = row.getWidth();
    const auto widthOfPriceAndArrow = getPriceWidth (roomOfPriceAndVolume);

    // From left to right, this room holds a margin, the price with a margin of its own at each side, the arrow, the
    // volume, and a last margin.
    row.removeFromLeft (cellMargin);
    places.price = row.removeFromLeft (widthOfPriceAndArrow - arrowWidth).reduced (cellMargin, 0);
    places.arrow = row.removeFromLeft (arrowWidth);
    places.volume = row.withTrimmedRight (cellMargin);
    drawTrade (g, places, tick, previousPrice);
}
