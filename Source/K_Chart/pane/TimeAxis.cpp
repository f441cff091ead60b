#include "K_Chart/pane/TimeAxis.h"

#include "constants/Labels.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float labelHeight = 14, labelDistance = 96;
constexpr int tickLength = 1, smallestWidth = 12;

// A label names the largest unit that changed since the last one; empty: this unit gets none.
struct LabelFormats { const char *first, *year, *month, *day, *hour, *minute; };

const LabelFormats& getFormats (int period)
{
    static constexpr LabelFormats minutes { "%m/%d", "%m/%d", "%m/%d", "%m/%d", "%H:%M", "%M" };
    static constexpr LabelFormats hours   { "%m/%d", "%m/%d", "%m/%d", "%m/%d", "%H", "" };
    static constexpr LabelFormats days    { "%y/%m/%d", "%y/%m/%d", "%m/%d", "%d", "", "" };
    static constexpr LabelFormats quarters { "%Y", "%Y", "%m", "", "", "" };
    return period <= quarterHourBars ? minutes : period <= hourBars ? hours : period <= monthBars ? days : quarters;
}
}

std::vector<AxisTick> makeTimeTicks (const CGraphBasicData& series, const BarSlots& slots)
{
    std::vector<AxisTick> ticks;
    const auto& formats = getFormats (series.getPeriod());
    juce::Time last;
    for (int i = series.getFirstIndex(); i <= series.getLastIndex(); ++i)
    {
        const float x = slots.getCentre (i - series.getFirstIndex());
        if (! ticks.empty() && x < ticks.back().x + labelDistance)
            continue;
        const double seconds = series.getValue (i, "ShiJian");
        if (seconds <= 0)
            continue;

        const juce::Time time (static_cast<juce::int64> (seconds) * 1000);
        const char* format = ticks.empty()                                ? formats.first
                             : time.getYear() != last.getYear()            ? formats.year
                             : time.getMonth() != last.getMonth()          ? formats.month
                             : time.getDayOfMonth() != last.getDayOfMonth() ? formats.day
                             : time.getHours() != last.getHours()          ? formats.hour
                                                                           : formats.minute;
        if (*format == 0)
            continue;
        ticks.push_back ({ .x = x, .text = time.formatted (format), .colourId = skin::kline::axisText });
        last = time;
    }
    return ticks;
}

juce::String formatBarTime (int64_t time, int period)
{
    const juce::Time day (time * 1000);
    return period < dayBars ? day.formatted ("%m/%d %H:%M") : day.formatted ("%Y-%m-%d ") + WeekdayChars[day.getDayOfWeek()];
}

CX_Coordinate::CX_Coordinate (const CGraphBasicData& shown) : series (shown)
{
    setInterceptsMouseClicks (false, false);
    addChildComponent (vernier);
}

BarSlots CX_Coordinate::getSlots() const { return { { 1, std::max (getWidth() - reservedRight + 1, 1) }, series }; }

int64_t CX_Coordinate::timeAtX (float x) const
{
    const int index = series.getFirstIndex() + getSlots().getSlot (x);
    return index >= series.getFirstIndex() && index <= series.getLastIndex()
         ? static_cast<int64_t> (std::max (series.getValue (index, "ShiJian"), 0.0))
         : 0;
}

void CX_Coordinate::showCursorTimeAt (float x)
{
    const int slot = series.getAnchorOffset();
    const int64_t time = slot >= 0 ? static_cast<int64_t> (series.getValue (series.getFirstIndex() + slot, "ShiJian")) : timeAtX (x);
    if (time <= 0)
        return hideCursorTime();
    vernier.colourProvider = colourProvider;
    vernier.setText (formatBarTime (time, series.getPeriod()));
    vernier.setPosition ({ x, 0 });
}

void CX_Coordinate::hideCursorTime() { vernier.hide(); }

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
