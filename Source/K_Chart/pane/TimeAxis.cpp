#include "K_Chart/pane/TimeAxis.h"

#include "constants/Labels.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float labelHeight = 14, labelDistance = 96;
constexpr int tickLength = 1, smallestWidth = 12;

// By the largest unit of time that has changed since the label before; first: of the first label. Empty: there is no label then.
struct LabelFormats { const char *first, *year, *month, *day, *hour, *minute; };

const LabelFormats& getFormats (int period)
{
    static constexpr LabelFormats ofMinutes  { .first = "%m/%d", .year = "%m/%d", .month = "%m/%d", .day = "%m/%d", .hour = "%H:%M", .minute = "%M" };
    static constexpr LabelFormats ofHours    { .first = "%m/%d", .year = "%m/%d", .month = "%m/%d", .day = "%m/%d", .hour = "%H", .minute = "" };
    static constexpr LabelFormats ofDays     { .first = "%y/%m/%d", .year = "%y/%m/%d", .month = "%m/%d", .day = "%d", .hour = "", .minute = "" };
    static constexpr LabelFormats ofQuarters { .first = "%Y", .year = "%Y", .month = "%m", .day = "", .hour = "", .minute = "" };
    return period <= quarterHourBars ? ofMinutes : period <= hourBars ? ofHours : period <= monthBars ? ofDays : ofQuarters;
}
}

// Labels with room between them. Each names what has changed since the one before: the year, month, day, hour or minute.
std::vector<AxisTick> makeTimeTicks (const CGraphBasicData& series, const BarSlots& slots)
{
    std::vector<AxisTick> ticks;
    const auto& formats = getFormats (series.getPeriod());
    juce::Time timeBefore;
    for (int i = series.getFirstIndex(); i <= series.getLastIndex(); ++i)
    {
        const float x = slots.getCentre (i - series.getFirstIndex());
        const bool hasRoom = ticks.empty() || x >= ticks.back().x + labelDistance;
        const double seconds = hasRoom ? series.getValue (i, "ShiJian") : 0;
        if (seconds <= 0)
            continue;

        const juce::Time time (static_cast<juce::int64> (seconds) * 1000);
        const juce::String format = ticks.empty()                                      ? formats.first
                                  : time.getYear() != timeBefore.getYear()             ? formats.year
                                  : time.getMonth() != timeBefore.getMonth()           ? formats.month
                                  : time.getDayOfMonth() != timeBefore.getDayOfMonth() ? formats.day
                                  : time.getHours() != timeBefore.getHours()           ? formats.hour
                                                                                       : formats.minute;
        if (format.isEmpty())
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

// Of the bar there, in seconds. 0: there is no bar.
int64_t CX_Coordinate::timeAtX (float x) const
{
    const int index = series.getFirstIndex() + getSlots().getSlot (x);
    if (index < series.getFirstIndex() || index > series.getLastIndex())
        return 0;
    return static_cast<int64_t> (std::max (series.getValue (index, "ShiJian"), 0.0));
}

// The label at x tells the time of the bar under the cross-hair, and without a cross-hair that of the bar at x.
void CX_Coordinate::showCursorTimeAt (float x)
{
    const int slotOfCrossHair = series.getAnchorOffset();                        // -1: there is none
    const int64_t time = slotOfCrossHair >= 0 ? static_cast<int64_t> (series.getValue (series.getFirstIndex() + slotOfCrossHair, "ShiJian"))
                                              : timeAtX (x);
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
        drawText (g, tick.text, std::max (static_cast<int> (tick.x) - width / 2, 0), tickLength,
                  width, getHeight() - tickLength, juce::Justification::centred, true);
    }
}

void CX_Coordinate::paintOverChildren (juce::Graphics& g)
{
    g.setColour (askColour (colourProvider, skin::kline::grid));
    g.drawRect (getLocalBounds());
}
