#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Text.h"
#include "constants/Literals.h"
#include "shell/framework/PageCommands.h"
#include "stock/DayPanels.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/QuickRenderer.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float rowHeight = 21, titleHeight = 30 + 2, headerHeight = 23, arrowWidth = 15;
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
    constexpr float barHeight = 2, headHeight = barsOfHead * barHeight, shaftWidth = 4;
    const auto centre = std::round (cell.getCentreX());
    const auto top = std::round (cell.getY()) + 3, bottom = std::round (cell.getBottom()) - 3;
    for (int i = 0; i < barsOfHead; ++i)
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
}

// The places of a trade's values.
struct CFenBi::Row
{
    juce::Rectangle<float> time, price, arrow, volume, trades;
    juce::Justification timeSide = juce::Justification::centredLeft;
};

CFenBi::CFenBi (const PanelContext& context) : CFenBi (context, openStockTickDetail) {}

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

// How many rows fit on the panel.
int CFenBi::getRoom() const { return static_cast<int> (static_cast<float> (getHeight()) / rowHeight); }

// The narrow list of the day's trades, a row each. Dashed lines part the hours, and the opening auction from the trades after it.
void CFenBi::paint (juce::Graphics& g)
{
    drawFrame (g, skin::ticks::frame);

    auto area = getLocalBounds().toFloat().withTrimmedLeft (5).withTrimmedRight (15).withTrimmedTop (5);   // aligned with the order book above
    const auto timeWidth = getExactTextWidth (numberFont, "00:00:00");
    const auto separator = getSkinColour (skin::ticks::separator);
    const auto& all = ticks.getTicks();
    const auto first = static_cast<size_t> (ticks.window.getFirst()), end = static_cast<size_t> (ticks.window.getEnd());

    for (auto i = first; i < end; ++i)
    {
        auto cell = area.removeFromTop (rowHeight);
        const auto* previous = i > first ? &all[i - 1] : nullptr;
        const auto& tick = all[i];

        const bool beginsHour = previous != nullptr && previous->time / 3600 != tick.time / 3600;
        const bool isFirstAfterAuction = previous != nullptr && previous->auction && ! tick.auction;

        g.setColour (separator);
        if (beginsHour)
            drawDashes (g, cell.withHeight (1));
        cell.removeFromLeft (9);
        if (isFirstAfterAuction)
            drawDashes (g, cell.withHeight (2));

        Row row;
        row.time = cell.removeFromLeft (timeWidth);
        if (showsTradeCount())
            row.trades = cell.removeFromRight (timeWidth);
        row.price = cell.removeFromLeft (cell.getWidth() / 2 - 5);
        row.arrow = cell.removeFromLeft (arrowWidth);
        row.volume = cell;
        drawTrade (g, row, tick, previous);
    }
}

// The time, price and volume of a trade. An arrow shows whether its price has risen or fallen since the previous trade on the page, if any.
void CFenBi::drawTrade (juce::Graphics& g, const Row& row, const v1::Tick& tick, const v1::Tick* previous) const
{
    const auto rise = getSkinColour (skin::window::rise), fall = getSkinColour (skin::window::fall);
    g.setFont (numberFont);
    g.setColour (getSkinColour (skin::ticks::time));
    drawText (g, formatTime (tick.time).text, row.time, row.timeSide);

    if (! row.trades.isEmpty())
    {
        g.setColour (getSkinColour (skin::ticks::tradeCount));
        drawText (g, juce::String (tick.tradeCount), row.trades, juce::Justification::centredRight);
    }

    const auto yesterdaysClose = ticks.getPreviousClose();
    if (tick.price == yesterdaysClose)
        g.setColour (getSkinColour (skin::window::flat));
    else
        g.setColour (tick.price > yesterdaysClose ? rise : fall);
    drawText (g, formatFixed (tick.price, ticks.getDecimals()), row.price, juce::Justification::centredRight);

    const bool hasFormerPrice = previous != nullptr && previous->price > 0;
    const bool hasRisen = hasFormerPrice && previous->price < tick.price;
    g.setColour (hasRisen ? rise : fall);
    if (hasFormerPrice && previous->price != tick.price)
        drawArrow (g, row.arrow, hasRisen);
    drawText (g, formatFixed (ticks.toHands (tick.volume), 0), row.volume, juce::Justification::centredRight);
}

//======================================================================================================================
// The full page shows the trades in several columns, as many as its width has room for.
int CFenBiDetail::getNumColumns() const { return std::min (getWidth() / minColumnWidth, maxColumns); }

// How many trades fit on the page, in all of its columns.
int CFenBiDetail::getRoom() const
{
    const int rowsPerColumn = static_cast<int> ((static_cast<float> (getHeight()) - titleHeight - headerHeight) / rowHeight);
    return std::max (0, rowsPerColumn) * getNumColumns();
}

// The full page of the day's trades: they fill the first column from top to bottom, then the next one.
void CFenBiDetail::paint (juce::Graphics& g)
{
    auto area = drawPageTitle (g);
    const int numColumns = getNumColumns();
    if (numColumns == 0)
        return;

    const auto columnWidth = std::max (static_cast<float> (minColumnWidth), static_cast<float> (getWidth()) / static_cast<float> (numColumns));
    const int rowsPerColumn = static_cast<int> ((area.getHeight() - headerHeight) / rowHeight);
    dropPicturesOutOfSight();

    auto firstOfColumn = static_cast<size_t> (ticks.window.getFirst());
    for (int column = 0; column < numColumns; ++column)
    {
        auto columnArea = area.removeFromLeft (columnWidth).withTrimmedLeft (1).withTrimmedRight (1).toNearestInt().toFloat();
        drawColumnHeader (g, columnArea.removeFromTop (headerHeight));
        g.setColour (getSkinColour (skin::stockPage::columnLine));
        g.fillRect (juce::Rectangle<float> (columnArea.getRight(), columnArea.getY(), 1, rowHeight * static_cast<float> (rowsPerColumn)));

        drawColumn (g, columnArea, firstOfColumn, rowsPerColumn);
        firstOfColumn += static_cast<size_t> (std::max (0, rowsPerColumn));
    }
}

// One column of the page: as many trades as it has rows, from the given one on.
void CFenBiDetail::drawColumn (juce::Graphics& g, juce::Rectangle<float> area, size_t firstOfColumn, int numRows)
{
    const auto& all = ticks.getTicks();
    const auto firstOnPage = static_cast<size_t> (ticks.window.getFirst()), endOfPage = static_cast<size_t> (ticks.window.getEnd());
    const bool canCopyPictures = g.getInternalContext().getPhysicalPixelScaleFactor() == 1.0f;           // they would be blurred on a scaled screen
    g.setOpacity (1.0f);                                                         // for the pictures: the colour used last may be translucent

    auto index = firstOfColumn;
    for (int row = 0; row < numRows && index < endOfPage; ++row)
    {
        const auto cell = area.removeFromTop (rowHeight);
        const auto* previous = index > firstOnPage ? &all[index - 1] : nullptr;
        if (canCopyPictures)
            g.drawImageAt (getPicture (cell.toNearestInt(), all[index], previous), juce::roundToInt (cell.getX()), juce::roundToInt (cell.getY()));
        else
            drawRow (g, cell, all[index], previous);
        ++index;
    }
}

// Forgets the pictures of trades that are no longer on the page.
void CFenBiDetail::dropPicturesOutOfSight()
{
    const auto& all = ticks.getTicks();
    const auto first = static_cast<size_t> (ticks.window.getFirst()), end = static_cast<size_t> (ticks.window.getEnd());
    const bool isEmpty = first >= end;
    std::erase_if (pictures, [&] (const auto& entry) { return isEmpty || entry.first < all[first].time || entry.first > all[end - 1].time; });
}

// The picture of a trade's row. It is painted anew only if the row has another size or shows other values than before.
const juce::Image& CFenBiDetail::getPicture (juce::Rectangle<int> cell, const v1::Tick& tick, const v1::Tick* previous)
{
    auto& picture = pictures[tick.time];
    const Picture wanted { .tick = tick, .previousPrice = previous != nullptr ? previous->price : 0, .previousClose = ticks.getPreviousClose() };
    const auto shownValues = [] (const Picture& row)
    {
        return std::tie (row.tick.code, row.tick.price, row.tick.volume, row.tick.tradeCount, row.previousPrice, row.previousClose);
    };
    const bool hasOtherSize = picture.image.getBounds() != cell.withZeroOrigin();
    if (hasOtherSize || shownValues (picture) != shownValues (wanted))
    {
        picture = wanted;
        picture.image = juce::Image (juce::Image::RGB, cell.getWidth(), cell.getHeight(), false, juce::SoftwareImageType());
        const auto renderer = makeRenderer (picture.image, {}, picture.image.getBounds());
        juce::Graphics g (*renderer);
        g.fillAll (getSkinColour (skin::window::background));
        drawRow (g, cell.withZeroOrigin().toFloat(), tick, previous);
    }
    return picture.image;
}

// One trade on the full page: its time, price, arrow and volume, and at the right the number of trades if it is known.
void CFenBiDetail::drawRow (juce::Graphics& g, juce::Rectangle<float> cell, const v1::Tick& tick, const v1::Tick* previous) const
{
    g.setColour (getSkinColour (skin::stockPage::rowLine));
    g.fillRect (cell.withTop (cell.getBottom() - 1));

    Row row { .timeSide = juce::Justification::centred };
    row.time = cell.removeFromLeft (getExactTextWidth (numberFont, timeTemplate));
    if (showsTradeCount())
        row.trades = cell.removeFromRight (getExactTextWidth (numberFont, countTemplate)).reduced (5, 0);
    cell.removeFromLeft (1);
    row.price = cell.removeFromLeft ((cell.getWidth() - 2) / 2 - arrowWidth).reduced (1, 0);
    row.arrow = cell.removeFromLeft (arrowWidth);
    row.volume = cell.withTrimmedRight (1);
    drawTrade (g, row, tick, previous);
}

// The names above one column of trades: time, price, volume and, where it is known, the number of trades.
void CFenBiDetail::drawColumnHeader (juce::Graphics& g, juce::Rectangle<float> area) const
{
    const auto background = getSkinColour (skin::stockPage::header), textColour = getSkinColour (skin::stockPage::headerText);
    const auto whole = area;
    const auto drawTitle = [&] (const juce::String& text, juce::Rectangle<float> cell, float margin, juce::Justification justification)
    {
        g.setColour (background);
        g.fillRect (cell);
        g.setColour (textColour);
        drawText (g, text, cell.reduced (margin, 0), justification);
    };

    g.setFont (makeYaHeiFont (18.0f));
    drawTitle ("时间"_s, area.removeFromLeft (getExactTextWidth (numberFont, timeTemplate)), 0, juce::Justification::centred);
    if (showsTradeCount())
        drawTitle ("笔数"_s, area.removeFromRight (getExactTextWidth (numberFont, countTemplate)), 5, juce::Justification::centredRight);
    drawTitle ("成交价"_s, area.removeFromLeft ((area.getWidth() - 3) / 2), 1, juce::Justification::centredRight);
    drawTitle ("成交手数"_s, area, 1, juce::Justification::centredRight);

    g.setColour (getSkinColour (skin::stockPage::headerLine));
    g.fillRect (whole.withTop (whole.getBottom() - 1));
    g.setColour (getSkinColour (skin::stockPage::columnLine));
    g.fillRect (juce::Rectangle<float> (whole.getRight(), whole.getY(), 1, whole.getHeight()));
}
