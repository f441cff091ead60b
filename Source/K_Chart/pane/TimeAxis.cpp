#include "K_Chart/pane/TimeAxis.h"

#include "constants/Labels.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float labelHeight = 14, labelDistance = 96;
constexpr int tickLength = 1, smallestWidth = 12;

// How a label is written, by the largest unit of time that has changed since the label before it. An empty format: no label is needed.
struct LabelFormats { int longestPeriod; const char *year, *month, *day, *hour, *minute; };
constexpr LabelFormats labelFormats[] {
    { quarterHourBars, "%m/%d", "%m/%d", "%m/%d", "%H:%M", "%M" },
    { hourBars, "%m/%d", "%m/%d", "%m/%d", "%H", "" },
    { monthBars, "%y/%m/%d", "%m/%d", "%d", "", "" },
    { std::numeric_limits<int>::max(), "%Y", "%m", "", "", "" } };

const char* chooseFormat (const LabelFormats& formats, juce::Time time, juce::Time timeBefore)
{
    if (time.getYear() != timeBefore.getYear())
        return formats.year;
    if (time.getMonth() != timeBefore.getMonth())
        return formats.month;
    if (time.getDayOfMonth() != timeBefore.getDayOfMonth())
        return formats.day;
    return time.getHours() != timeBefore.getHours() ? formats.hour : formats.minute;
}

// The time of a bar in seconds. 0: there is no such bar.
int64_t getBarTime (const CGraphBasicData& series, int index)
{
    return static_cast<int64_t> (std::max (series.getValue (index, "ShiJian"), 0.0));      // ShiJian: time
}
}

// Makes the labels of a time axis. Each tells what has changed since the label before: the year, month, day, hour or minute.
std::vector<AxisTick> makeTimeTicks (const CGraphBasicData& series, const BarSlots& slots)
{
    std::vector<AxisTick> ticks;
    const auto& formats = *std::ranges::lower_bound (labelFormats, series.getPeriod(), {}, &LabelFormats::longestPeriod);
    juce::Time timeBefore;                               // 1970, so the first label tells the year
    for (int i = series.getFirstIndex(); i <= series.getLastIndex(); ++i)
    {
        const float x = slots.getCentre (i - series.getFirstIndex());
        const bool hasRoom = ticks.empty() || x >= ticks.back().x + labelDistance;
        if (! hasRoom)
            continue;
        const int64_t seconds = getBarTime (series, i);
        const juce::Time time (seconds * 1000);
        const juce::String format = chooseFormat (formats, time, timeBefore);
        if (seconds == 0 || format.isEmpty())
            continue;
        ticks.push_back ({ .x = x, .text = time.formatted (format), .colourId = skin::kline::axisText });
        timeBefore = time;
    }
    return ticks;
}

// "05/10 10:31" within a day, "2024-05-10 五" for longer bars.
juce::String formatBarTime (int64_t time, int period)
{
    const juce::Time day (time * 1000);
    return period < dayBars ? day.formatted ("%m/%d %H:%M") : day.formatted ("%Y-%m-%d ") + WeekdayChars[day.getDayOfWeek()];
}

CX_Coordinate::CX_Coordinate (const CGraphBasicData& shown) : series (shown)
{
    setInterceptsMouseClicks (false, false);
    addChildComponent (cursorLabel);
}

BarSlots CX_Coordinate::getSlots() const { return { { 1, std::max (getWidth() - reservedRight + 1, 1) }, series }; }

// The time of the bar at x, in seconds. 0: there is no bar.
int64_t CX_Coordinate::timeAtX (float x) const
{
    const int index = series.getFirstIndex() + getSlots().getSlot (x);
    if (index < series.getFirstIndex() || index > series.getLastIndex())
        return 0;
    return getBarTime (series, index);
}

// The label at x tells the time of the bar under the cross-hair. Without a cross-hair, it tells the time of the bar at x.
void CX_Coordinate::showCursorTimeAt (float x)
{
    const int slotOfCrossHair = series.getAnchorOffset();
    const bool hasCrossHair = slotOfCrossHair >= 0;
    const int64_t time = hasCrossHair ? getBarTime (series, series.getFirstIndex() + slotOfCrossHair) : timeAtX (x);
    if (time <= 0)
        return hideCursorTime();
    cursorLabel.colourProvider = colourProvider;
    cursorLabel.setText (formatBarTime (time, series.getPeriod()));
    cursorLabel.setPosition ({ x, 0 });
}

void CX_Coordinate::hideCursorTime() { cursorLabel.hide(); }

void CX_Coordinate::paint (juce::Graphics& g)
{
    if (getWidth() - reservedRight < smallestWidth)
        return;
    const auto font = makeYaHeiFont (labelHeight);
    g.setFont (font);
    for (const auto& tick : makeTimeTicks (series, getSlots()))
    {
        g.setColour (askColour (colourProvider, skin::kline::timeTick));
        g.fillRect (static_cast<int> (tick.x), 0, 1, tickLength);
        g.setColour (askColour (colourProvider, tick.colourId));
        const int width = getTextWidth (font, tick.text);
        const int left = std::max (static_cast<int> (tick.x) - width / 2, 0);
        drawText (g, tick.text, left, tickLength, width, getHeight() - tickLength, juce::Justification::centred, true);
    }
}

void CX_Coordinate::paintOverChildren (juce::Graphics& g)
{
    g.setColour (askColour (colourProvider, skin::kline::grid));
    g.drawRect (getLocalBounds());
}
