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

TimeText formatTime (int64_t time)                       // the time in Beijing
{
    const int seconds = getBeijingSecondOfDay (time);
    TimeText result;
    std::snprintf (result.text, sizeof (result.text), "%02d:%02d:%02d", seconds / 3600, seconds / 60 % 60, seconds % 60);
    return result;
}

// From the cell's top to its bottom; drawn as bars, which cost a fraction of a path.
void drawArrow (juce::Graphics& g, juce::Rectangle<float> cell, bool up)
{
    const auto centre = std::round (cell.getCentreX());
    const auto top = std::round (cell.getY()) + 3, bottom = std::round (cell.getBottom()) - 3;
    for (int i = 0; i < 4; ++i)
        g.fillRect (juce::Rectangle<float> (centre - static_cast<float> (i) - 1,
                                            up ? top + static_cast<float> (2 * i) : bottom - static_cast<float> (2 * i + 2),
                                            static_cast<float> (2 * i + 2), 2));
    g.fillRect (juce::Rectangle<float> (centre - 2, up ? top + 8 : top, 4, bottom - top - 8));
}

void drawDashes (juce::Graphics& g, juce::Rectangle<float> line)
{
    for (auto x = line.getX(); x < line.getRight(); x += 8)
        g.fillRect (juce::Rectangle<float> (x, line.getY(), std::min (4.0f, line.getRight() - x), line.getHeight()));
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

bool CFenBi::showsTradeCount() const { return ! params.code.containsIgnoreCase ("sh") && ! ticks.getSecurity().isIndex(); }
int CFenBi::getRoom() const { return static_cast<int> (static_cast<float> (getHeight()) / rowHeight); }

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

        g.setColour (separator);
        if (previous != nullptr && previous->time / 3600 != tick.time / 3600)
            drawDashes (g, cell.withHeight (1));
        cell.removeFromLeft (9);
        if (previous != nullptr && previous->auction && ! tick.auction)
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

    const auto previousClose = ticks.getPreviousClose();
    g.setColour (tick.price > previousClose ? rise : tick.price < previousClose ? fall : getSkinColour (skin::window::flat));
    drawText (g, formatFixed (tick.price, ticks.getDecimals()), row.price, juce::Justification::centredRight);

    const bool rose = previous != nullptr && previous->price > 0 && previous->price < tick.price;
    g.setColour (rose ? rise : fall);
    if (previous != nullptr && previous->price > 0 && previous->price != tick.price)
        drawArrow (g, row.arrow, rose);
    drawText (g, formatFixed (ticks.toHands (tick.volume), 0), row.volume, juce::Justification::centredRight);
}

//======================================================================================================================
int CFenBiDetail::getNumColumns() const { return std::min (getWidth() / minColumnWidth, maxColumns); }

int CFenBiDetail::getRoom() const
{
    return std::max (0, static_cast<int> ((static_cast<float> (getHeight()) - titleHeight - headerHeight) / rowHeight)) * getNumColumns();
}

void CFenBiDetail::paint (juce::Graphics& g)
{
    auto area = drawPageTitle (g);
    const int numColumns = getNumColumns();
    if (numColumns == 0)
        return;

    const auto columnWidth = std::max (static_cast<float> (minColumnWidth), static_cast<float> (getWidth()) / static_cast<float> (numColumns));
    const int rowsPerColumn = static_cast<int> ((area.getHeight() - headerHeight) / rowHeight);
    const bool copiesPictures = g.getInternalContext().getPhysicalPixelScaleFactor() == 1.0f;

    const auto& all = ticks.getTicks();
    const auto first = static_cast<size_t> (ticks.window.getFirst()), end = static_cast<size_t> (ticks.window.getEnd());
    auto next = first;
    std::erase_if (pictures, [&] (const auto& entry) { return first >= end || entry.first < all[first].time || entry.first > all[end - 1].time; });

    for (int column = 0; column < numColumns; ++column)
    {
        auto inner = area.removeFromLeft (columnWidth).withTrimmedLeft (1).withTrimmedRight (1).toNearestInt().toFloat();
        drawColumnHeader (g, inner.removeFromTop (headerHeight));
        g.setColour (getSkinColour (skin::stockPage::columnLine));
        g.fillRect (juce::Rectangle<float> (inner.getRight(), inner.getY(), 1, rowHeight * static_cast<float> (rowsPerColumn)));
        g.setOpacity (1.0f);                                                     // for the pictures: the line's colour has an opacity of its own

        for (int i = 0; i < rowsPerColumn && next < end; ++i, ++next)
        {
            const auto cell = inner.removeFromTop (rowHeight);
            const auto* previous = next > first ? &all[next - 1] : nullptr;
            if (copiesPictures)
                g.drawImageAt (getPicture (cell.toNearestInt(), all[next], previous), juce::roundToInt (cell.getX()), juce::roundToInt (cell.getY()));
            else
                drawRow (g, cell, all[next], previous);
        }
    }
}

const juce::Image& CFenBiDetail::getPicture (juce::Rectangle<int> cell, const v1::Tick& tick, const v1::Tick* previous)
{
    auto& picture = pictures[tick.time];
    const Picture wanted { .tick = tick, .previousPrice = previous != nullptr ? previous->price : 0, .previousClose = ticks.getPreviousClose() };
    const auto keyOf = [] (const Picture& shown)
    {
        return std::tie (shown.tick.code, shown.tick.price, shown.tick.volume, shown.tick.tradeCount, shown.previousPrice, shown.previousClose);
    };
    if (picture.image.getBounds() != cell.withZeroOrigin() || keyOf (picture) != keyOf (wanted))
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

void CFenBiDetail::drawColumnHeader (juce::Graphics& g, juce::Rectangle<float> area) const
{
    const auto background = getSkinColour (skin::stockPage::header), textColour = getSkinColour (skin::stockPage::headerText);
    const auto whole = area;
    const auto draw = [&] (const juce::String& text, juce::Rectangle<float> cell, float margin, juce::Justification justification)
    {
        g.setColour (background);
        g.fillRect (cell);
        g.setColour (textColour);
        drawText (g, text, cell.reduced (margin, 0), justification);
    };

    g.setFont (makeYaHeiFont (18.0f));
    draw ("时间"_s, area.removeFromLeft (getExactTextWidth (numberFont, timeTemplate)), 0, juce::Justification::centred);
    if (showsTradeCount())
        draw ("笔数"_s, area.removeFromRight (getExactTextWidth (numberFont, countTemplate)), 5, juce::Justification::centredRight);
    draw ("成交价"_s, area.removeFromLeft ((area.getWidth() - 3) / 2), 1, juce::Justification::centredRight);
    draw ("成交手数"_s, area, 1, juce::Justification::centredRight);

    g.setColour (getSkinColour (skin::stockPage::headerLine));
    g.fillRect (whole.withTop (whole.getBottom() - 1));
    g.setColour (getSkinColour (skin::stockPage::columnLine));
    g.fillRect (juce::Rectangle<float> (whole.getRight(), whole.getY(), 1, whole.getHeight()));
}
