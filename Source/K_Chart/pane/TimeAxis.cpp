#include "K_Chart/pane/TimeAxis.h"

#include "constants/Labels.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float labelHeight = 14, labelDistance = 96;
constexpr int tickLength = 1, narrowestAxis = 12;

// How a label is written, by the largest unit of time that has changed since the label before it. An empty format: no label is needed.
struct LabelFormats { int longestPeriod; const char *year, *month, *day, *hour, *minute; };
constexpr LabelFormats labelFormats[] {
    { quarterHourBars, "%m/%d", "%m/%d", "%m/%d", "%H:%M", "%M" },
    { hourBars, "%m/%d", "%m/%d", "%m/%d", "%H", "" },
    { monthBars, "%y/%m/%d", "%m/%d", "%d", "", "" },
    { std::numeric_limits<int>::max(), "%Y", "%m", "", "", "" } };

const LabelFormats& findFormats (int period) { return *std::ranges::lower_bound (labelFormats, period, {}, &LabelFormats::longestPeriod); }

juce::Time toTime (int64_t seconds) { return juce::Time (seconds * 1000); }
bool hasRoomForLabel (const std::vector<AxisTick>& labels, float x) { return labels.empty() || x >= labels.back().x + labelDistance; }

// Chooses the format for the largest unit of time that has changed since the label before.
const char* chooseFormat (const LabelFormats& formats, juce::Time time, juce::Time timeBefore)
{
    if (time.getYear() != timeBefore.getYear())
        return formats.year;
    if (time.getMonth() != timeBefore.getMonth())
        return formats.month;
    if (time.getDayOfMonth() != timeBefore.getDayOfMonth())
        return formats.day;
    if (time.getHours() != timeBefore.getHours())
        return formats.hour;
    return formats.minute;
}
}

// Makes the labels of a time axis. Each tells what has changed since the label before: the year, month, day, hour or minute.
std::vector<AxisTick> makeTimeTicks (const CK_Data& bars, const BarSlots& slots)
{
    const auto& formats = findFormats (bars.getPeriod());
    const juce::Time longAgo;
    auto timeOfLastLabel = longAgo;
    std::vector<AxisTick> labels;
    for (int bar = bars.getFirstIndex(); bar <= bars.getLastIndex(); ++bar)
    {
        const float x = slots.getCentre (bar - bars.getFirstIndex());
        if (! hasRoomForLabel (labels, x))
            continue;
        const auto time = toTime (bars.getBarTime (bar));
        const juce::String format = chooseFormat (formats, time, timeOfLastLabel);
        if (format.isEmpty())
            continue;
        labels.push_back ({ .x = x, .text = time.formatted (format), .colourId = skin::kline::axisText });
        timeOfLastLabel = time;
    }
    return labels;
}

// "05/10 10:31" within a day, "2024-05-10 五" for longer bars.
juce::String formatBarTime (int64_t time, int period)
{
    const auto day = toTime (time);
    return period < dayBars ? day.formatted ("%m/%d %H:%M") : day.formatted ("%Y-%m-%d ") + WeekdayChars[day.getDayOfWeek()];
}

CX_Coordinate::CX_Coordinate (const CK_Data& shownBars) : bars (shownBars)
{
    setInterceptsMouseClicks (false, false);
    addChildComponent (cursorLabel);
}

// The bars have the same places as in the panes above, where they begin one pixel from the left edge.
BarSlots CX_Coordinate::getSlots() const { return { { 1, std::max (getWidth() - widthOfValueAxes + 1, 1) }, bars }; }

int64_t CX_Coordinate::timeAtX (float x) const
{
    const int bar = bars.getFirstIndex() + getSlots().getSlot (x);
    const bool isBarOnShow = bar >= bars.getFirstIndex() && bar <= bars.getLastIndex();
    return isBarOnShow ? bars.getBarTime (bar) : 0;
}

// The time of the bar under the cross-hair, or else of the bar at x.
int64_t CX_Coordinate::getCursorTime (float x) const
{
    const int barUnderCrossHair = bars.getBarUnderCrossHair();
    return barUnderCrossHair >= 0 ? bars.getBarTime (barUnderCrossHair) : timeAtX (x);
}

// Shows a label with the time of the bar that the user points at.
void CX_Coordinate::showCursorTimeAt (float x)
{
    const int64_t time = getCursorTime (x);
    if (time <= 0)
        return hideCursorTime();
    cursorLabel.colourProvider = colourProvider;
    cursorLabel.setText (formatBarTime (time, bars.getPeriod()));
    cursorLabel.setPosition ({ x, 0 });
}

void CX_Coordinate::hideCursorTime() { cursorLabel.hide(); }

// Draws a tick for each label, and centres the label below the tick.
void CX_Coordinate::paint (juce::Graphics& g)
{
    if (getWidth() - widthOfValueAxes < narrowestAxis)
        return;
    const auto font = makeYaHeiFont (labelHeight);
    g.setFont (font);
    for (const auto& tick : makeTimeTicks (bars, getSlots()))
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
