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
constexpr const char *timeTemplate = "0000:0000:0000", *countTemplate = "0000:00";       // as wide as these cells of the full page

struct TimeText { char text[16]; };

// The time of day in Beijing, for instance 09:30:03.
TimeText formatTime (int64_t time)
{
    const int seconds = getBeijingSecondOfDay (time);
    TimeText result;
    std::snprintf (result.text, sizeof (result.text), "%02d:%02d:%02d", seconds / 3600, seconds / 60 % 60, seconds % 60);
    return result;
}

// An arrow as high as the cell. Its head and shaft consist of bars, as a path would take much longer to paint.
void drawArrow (juce::Graphics& g, juce::Rectangle<float> cell, bool pointsUp)
{
    constexpr int barsOfHead = 4;
    constexpr float barHeight = 2, headHeight = barsOfHead * barHeight, shaftWidth = 4, margin = 3;
    const auto centre = std::round (cell.getCentreX());
    const auto top = std::round (cell.getY()) + margin;
    const auto bottom = std::round (cell.getBottom()) - margin;

    for (int i = 0; i < barsOfHead; ++i)                 // from the tip on, each bar is wider than the one before
    {
        const auto halfWidth = static_cast<float> (i + 1);
        const auto distanceFromTip = static_cast<float> (i) * barHeight;
        const auto barTop = pointsUp ? top + distanceFromTip : bottom - distanceFromTip - barHeight;
        g.fillRect (juce::Rectangle<float> (centre - halfWidth, barTop, 2 * halfWidth, barHeight));
    }
    const auto shaftTop = pointsUp ? top + headHeight : top;
    g.fillRect (juce::Rectangle<float> (centre - shaftWidth / 2, shaftTop, shaftWidth, bottom - top - headHeight));
}

void drawDashes (juce::Graphics& g, juce::Rectangle<float> line)
{
    constexpr float dashLength = 4, gapLength = 4;
    for (auto x = line.getX(); x < line.getRight(); x += dashLength + gapLength)
        g.fillRect (juce::Rectangle<float> (x, line.getY(), std::min (dashLength, line.getRight() - x), line.getHeight()));
}

// Draws a dashed line above the first trade of each hour, and a thicker one above the first trade after the opening auction.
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
    juce::Justification timeSide = juce::Justification::centredLeft;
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
        const auto* previous = i > first ? &trades[i - 1] : nullptr;
        if (previous != nullptr)
            drawLineAbove (g, row, trades[i], *previous);
        drawTrade (g, placeValues (row.withTrimmedLeft (rowMargin), timeWidth), trades[i], previous);
    }
}

// Where the values of a trade stand in the narrow list.
CFenBi::Places CFenBi::placeValues (juce::Rectangle<float> row, float timeWidth) const
{
    Places places;
    places.time = row.removeFromLeft (timeWidth);
    if (showsTradeCount())
        places.tradeCount = row.removeFromRight (timeWidth);
    places.price = row.removeFromLeft (row.getWidth() / 2 - 5);                  // so the arrow stands near the middle
    places.arrow = row.removeFromLeft (arrowWidth);
    places.volume = row;
    return places;
}

// The time, price and volume of a trade. An arrow shows whether the price has risen or fallen since the previous trade on the page, if there is one.
void CFenBi::drawTrade (juce::Graphics& g, const Places& places, const v1::Tick& tick, const v1::Tick* previous) const
{
    g.setFont (numberFont);
    g.setColour (getSkinColour (skin::ticks::time));
    drawText (g, formatTime (tick.time).text, places.time, places.timeSide);
    if (! places.tradeCount.isEmpty())
        drawNumber (g, juce::String (tick.tradeCount), skin::ticks::tradeCount, places.tradeCount);
    const int priceColour = getColourOfChange (tick.price - ticks.getPreviousClose());
    drawNumber (g, formatFixed (tick.price, ticks.getDecimals()), priceColour, places.price);

    const bool hasPreviousPrice = previous != nullptr && previous->price > 0;
    const bool hasRisen = hasPreviousPrice && tick.price > previous->price;
    const bool hasFallen = hasPreviousPrice && tick.price < previous->price;
    const int colour = hasRisen ? skin::window::rise : skin::window::fall;       // an unchanged price counts as a fall here
    g.setColour (getSkinColour (colour));
    if (hasRisen || hasFallen)
        drawArrow (g, places.arrow, hasRisen);
    drawNumber (g, ticks.formatLots (tick.volume), colour, places.volume);
}

//======================================================================================================================
// The full page shows the trades in several columns, as many as its width has room for.
int CFenBiDetail::getNumColumns() const { return std::min (getWidth() / minColumnWidth, maxColumns); }

int CFenBiDetail::getRowsPerColumn() const
{
    const auto heightOfRows = static_cast<float> (getHeight()) - titleHeight - headerHeight;
    return std::max (0, static_cast<int> (heightOfRows / rowHeight));
}

// The full page of the day's trades: they fill the first column from top to bottom, then the next one.
void CFenBiDetail::paint (juce::Graphics& g)
{
    auto area = drawPageTitle (g);
    const int numColumns = getNumColumns();
    if (numColumns == 0)
        return;

    dropPicturesOutOfSight();
    const auto columnWidth = static_cast<float> (getWidth()) / static_cast<float> (numColumns);
    auto firstTrade = static_cast<size_t> (ticks.shownRows.getFirst());
    for (int i = 0; i < numColumns; ++i)
    {
        const auto column = area.removeFromLeft (columnWidth).withTrimmedLeft (1).withTrimmedRight (1);
        drawColumn (g, column.toNearestInt().toFloat(), firstTrade);
        firstTrade += static_cast<size_t> (getRowsPerColumn());
    }
}

// One column of the full page: its header, and below it as many trades as there is room for, beginning with firstTrade.
void CFenBiDetail::drawColumn (juce::Graphics& g, juce::Rectangle<float> area, size_t firstTrade)
{
    const int rowsPerColumn = getRowsPerColumn();
    const auto columnHeight = headerHeight + rowHeight * static_cast<float> (rowsPerColumn);
    const juce::Rectangle<float> lineAtRight (area.getRight(), area.getY(), 1, columnHeight);
    drawColumnHeader (g, area.removeFromTop (headerHeight));
    g.setColour (getSkinColour (skin::stockPage::columnLine));
    g.fillRect (lineAtRight);

    const auto& trades = ticks.getTrades();
    const auto firstOnPage = static_cast<size_t> (ticks.shownRows.getFirst());
    const auto endOfPage = static_cast<size_t> (ticks.shownRows.getEnd());
    const auto endOfColumn = std::min (firstTrade + static_cast<size_t> (rowsPerColumn), endOfPage);
    for (auto i = firstTrade; i < endOfColumn; ++i)
    {
        const auto* previous = i > firstOnPage ? &trades[i - 1] : nullptr;
        drawRow (g, area.removeFromTop (rowHeight), trades[i], previous);
    }
}

// The names above one column of trades: time, price, volume and, where it is known, the number of trades.
void CFenBiDetail::drawColumnHeader (juce::Graphics& g, juce::Rectangle<float> header) const
{
    const auto lineBelow = header.withTop (header.getBottom() - 1);
    g.setFont (makeYaHeiFont (18.0f));
    drawColumnTitle (g, "时间"_s, header.removeFromLeft (getExactTextWidth (numberFont, timeTemplate)), 0, juce::Justification::centred);
    if (showsTradeCount())
        drawColumnTitle (g, "笔数"_s, header.removeFromRight (getExactTextWidth (numberFont, countTemplate)), 5, juce::Justification::centredRight);
    drawColumnTitle (g, "成交价"_s, header.removeFromLeft ((header.getWidth() - 3) / 2), 1, juce::Justification::centredRight);
    drawColumnTitle (g, "成交手数"_s, header, 1, juce::Justification::centredRight);

    g.setColour (getSkinColour (skin::stockPage::headerLine));
    g.fillRect (lineBelow);
}

// Shows one trade on the full page. Copying its picture is faster than painting it, but on a scaled screen the picture would be blurred.
void CFenBiDetail::drawRow (juce::Graphics& g, juce::Rectangle<float> row, const v1::Tick& tick, const v1::Tick* previous)
{
    const bool isScreenScaled = g.getInternalContext().getPhysicalPixelScaleFactor() != 1.0f;
    if (isScreenScaled)
        return paintRow (g, row, tick, previous);

    const auto place = row.toNearestInt();
    g.setOpacity (1.0f);                                 // the colour used last may be translucent
    g.drawImageAt (getPicture (place.withZeroOrigin(), tick, previous), place.getX(), place.getY());
}

// The picture of a trade's row. It is painted anew only if the row has another size or shows other values than before.
const juce::Image& CFenBiDetail::getPicture (juce::Rectangle<int> size, const v1::Tick& tick, const v1::Tick* previous)
{
    const double previousPrice = previous != nullptr ? previous->price : 0;
    const std::tuple shownValues (tick.code, tick.price, tick.volume, tick.tradeCount, previousPrice, ticks.getPreviousClose());
    auto& picture = pictures[tick.time];                 // no other trade has the same time
    if (picture.image.getBounds() != size || picture.shownValues != shownValues)
        picture = { shownValues, makePicture (size, tick, previous) };
    return picture.image;
}

juce::Image CFenBiDetail::makePicture (juce::Rectangle<int> size, const v1::Tick& tick, const v1::Tick* previous) const
{
    juce::Image picture (juce::Image::RGB, size.getWidth(), size.getHeight(), false, juce::SoftwareImageType());
    const juce::Point<int> origin;
    const auto renderer = makeRenderer (picture, origin, size);
    juce::Graphics g (*renderer);
    g.fillAll (getSkinColour (skin::window::background));
    paintRow (g, size.toFloat(), tick, previous);
    return picture;
}

// Forgets the pictures of trades that are no longer on the page.
void CFenBiDetail::dropPicturesOutOfSight()
{
    const auto first = static_cast<size_t> (ticks.shownRows.getFirst());
    const auto end = static_cast<size_t> (ticks.shownRows.getEnd());
    if (first >= end)
        return pictures.clear();

    const auto earliestTime = ticks.getTrades()[first].time;
    const auto latestTime = ticks.getTrades()[end - 1].time;
    std::erase_if (pictures, [=] (const auto& picture) { return picture.first < earliestTime || picture.first > latestTime; });
}

// Paints one trade of the full page: its time, price, arrow and volume, and at the right the number of trades if it is known.
void CFenBiDetail::paintRow (juce::Graphics& g, juce::Rectangle<float> row, const v1::Tick& tick, const v1::Tick* previous) const
{
    g.setColour (getSkinColour (skin::stockPage::rowLine));
    g.fillRect (row.withTop (row.getBottom() - 1));

    Places places { .timeSide = juce::Justification::centred };
    places.time = row.removeFromLeft (getExactTextWidth (numberFont, timeTemplate));
    if (showsTradeCount())
        places.tradeCount = row.removeFromRight (getExactTextWidth (numberFont, countTemplate)).reduced (5, 0);

    // The price and the arrow share the left half of what remains; the volume has the right half.
    row.removeFromLeft (1);
    const auto halfWidth = (row.getWidth() - 2) / 2;
    places.price = row.removeFromLeft (halfWidth - arrowWidth).reduced (1, 0);
    places.arrow = row.removeFromLeft (arrowWidth);
    places.volume = row.withTrimmedRight (1);
    drawTrade (g, places, tick, previous);
}
