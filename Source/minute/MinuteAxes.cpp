#include "minute/MinuteAxes.h"

#include "QZ_Common/BeijingTime.h"
#include "minute/MinuteData.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float fontHeight = 14.0f;
constexpr int dayMargin = 1;                             // pixels that stay free at each edge of a day

juce::String formatTime (int hhmm) { return juce::String::formatted ("%02d:%02d", hhmm / 100, hhmm % 100); }

// The time of day so many minutes later. Both times are numbers such as 930 for 09:30.
int addMinutes (int hhmm, int minutes)
{
    const int minuteOfDay = hhmm / 100 * 60 + hhmm % 100 + minutes;
    return minuteOfDay / 60 % 24 * 100 + minuteOfDay % 60;
}

// Times are marked at such distances that their texts have room. On a narrow day, no time within a trading period is marked.
int getMinutesBetweenMarks (double dayWidth)
{
    if (dayWidth >= 2000)
        return 15;
    if (dayWidth >= 1000)
        return 30;
    constexpr int longerThanAnyPeriod = 24 * 60;
    return dayWidth >= 400 ? 60 : longerThanAnyPeriod;
}

// Where a label begins that is centred at the given place. It never leaves the axis.
int placeLabel (double centre, int labelLength, int axisLength)
{
    return juce::jlimit (0, std::max (0, axisLength - labelLength), (int) centre - labelLength / 2);
}
}

// Times of day are numbers such as 930 for 09:30. When the second time is the smaller one, it belongs to the next day.
int minutesBetween (int from, int to)
{
    const int minutes = to / 100 * 60 + to % 100 - from / 100 * 60 - from % 100;
    return minutes < 0 ? minutes + 24 * 60 : minutes;
}

AxisLabel::AxisLabel()
{
    setInterceptsMouseClicks (false, false);
    setAlwaysOnTop (true);
}

void AxisLabel::setText (const juce::String& newText)
{
    if (text == newText)
        return;
    text = newText;
    repaint();
}

void AxisLabel::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::minute::labelFill));
    g.setColour (findColour (skin::minute::labelBorder));
    g.drawRect (getLocalBounds());
    g.setColour (findColour (skin::minute::labelText));
    g.setFont (makeYaHeiFont (fontHeight));
    drawText (g, text, getLocalBounds(), juce::Justification::centred);
}

BasicXCoordinate::BasicXCoordinate()
{
    setInterceptsMouseClicks (false, false);
    addChildComponent (label);
    label.setSize (80, 20);
}

// All days get the same width, and so do all minutes of trading.
void BasicXCoordinate::updateScale()
{
    const auto periods = getTradingPeriods();
    if (dates.empty() || periods.empty())
        return;
    int minutesOfDay = 0;
    for (const auto& [from, to] : periods)
        minutesOfDay += minutesBetween (from, to);
    dayWidth = (getWidth() - getLeftMargin() - getRightMargin()) / (double) dates.size();
    minuteWidth = (dayWidth - 2 * dayMargin) / minutesOfDay;
    buildDays();
    repaint();
}

// Puts the days side by side, each with its times.
void BasicXCoordinate::buildDays()
{
    days.clear();
    double x = getLeftMargin();
    for (const int date : dates)
    {
        AxisDay day;
        day.position = x;
        day.date = date;
        day.text = juce::String::formatted ("%02d/%02d", date / 100 % 100, date % 100);
        day.drawLine = ! days.empty();                   // between this day and the day before
        buildMarks (day);
        days.push_back (std::move (day));
        x += dayWidth;
    }
}

static void addMark (AxisDay& day, double x, int time, bool isDashed = false)
{
    day.marks.push_back ({ .position = x, .value = (double) makeBeijingTime (day.date, time), .text = formatTime (time), .dashed = isDashed });
}

// Marks the times of a trading day on the axis.
void BasicXCoordinate::buildMarks (AxisDay& day) const
{
    const auto periods = getTradingPeriods();
    double x = day.position + dayMargin;
    for (const auto& [from, to] : periods)
    {
        addMark (day, x, from);
        addMarksWithinPeriod (day, x, from, to);
        x += minutesBetween (from, to) * minuteWidth;
    }
    const int closingTime = periods.back().second;
    addMark (day, x, closingTime);
}

// Marks regular times on the time axis of a chart, such as 10:00 and 10:30, within one trading period: the morning, for
// instance. The period begins at `xOfStart`. Its start and end are times of day such as 930 for 09:30.
void BasicXCoordinate::addMarksWithinPeriod (AxisDay& day, double xOfStart, int startTime, int endTime) const
{
    // If there is little room for a day, the interval is longer than the period, and no time is marked.
    const int interval = getMinutesBetweenMarks (dayWidth);

    // buildMarks() puts another mark where the period ends. The last mark here keeps its distance from that one.
    const int lastMark = minutesBetween (startTime, endTime) - interval;
    constexpr bool isDashed = true;
    for (int minutes = interval; minutes <= lastMark; minutes += interval)
        addMark (day, xOfStart + minutes * minuteWidth, addMinutes (startTime, minutes), isDashed);
}

// The x of a time on the axis, or -1 if its day isn't on show. The x of marked times, such as 10:00, is known, and the others follow from it.
double BasicXCoordinate::xOfTime (int64_t time) const
{
    const auto seconds = (double) time;
    for (const auto& day : days)
        if (day.contains (seconds))
            return xAfterMark (day.getLastMarkUntil (seconds), seconds);
    return -1.0;
}

// Where a time stands that follows a marked time, such as 10:05 after 10:00.
double BasicXCoordinate::xAfterMark (const AxisMark& markedTime, double time) const
{
    const double minutesLater = std::trunc ((time - markedTime.value) / 60);
    return markedTime.position + minutesLater * minuteWidth;
}

// The point in a pane that stands at this time and height. Nothing is drawn at times that the axis doesn't show.
std::pair<double, double> BasicXCoordinate::pointInPane (int64_t time, double y) const
{
    const double x = xOfTime (time);
    return { x - getLeftMargin(), x >= 0 ? y : notDrawn };
}

// The day at this place of the axis. Left of all days, this is the first one.
const AxisDay& BasicXCoordinate::getDayAt (double x) const
{
    const auto nextDay = std::ranges::lower_bound (days, x, {}, &AxisDay::position);
    return nextDay == days.begin() ? days.front() : *std::prev (nextDay);
}

// Finds the minute at a place of the time axis, for instance under the mouse, in seconds since 1970. The axis only has
// room for minutes of trading: the afternoon follows the morning without the lunch break.
int64_t BasicXCoordinate::timeAtX (double x) const
{
    // Without data, the axis has a day without a date.
    const bool isChartEmpty = days.empty() || days.front().date == noDate;
    if (isChartEmpty)
        return noTime;

    // The first mark of a day is the start of trading. Left of it, there is no earlier minute.
    const auto& day = getDayAt (x);
    const double startOfTrading = day.marks.front().position;
    const double minutesOfTrading = std::max (0.0, std::round ((x - startOfTrading) / minuteWidth));
    return makeBeijingTime (day.date, findTimeOfDay (minutesOfTrading));
}

// The time of day, such as 1300, after so many minutes of trading. At the latest, this is the end of trading.
int BasicXCoordinate::findTimeOfDay (double minutesOfTrading) const
{
    const auto periods = getTradingPeriods();
    for (const auto& [from, to] : periods)
    {
        const int length = minutesBetween (from, to);
        if (minutesOfTrading <= length)
            return addMinutes (from, (int) minutesOfTrading);
        minutesOfTrading -= length;
    }
    return periods.back().second;
}

// Shows the time in a label that is centred at x. Without data, the label has zeros.
void BasicXCoordinate::showTimeAt (double x, int64_t time)
{
    cursorTime = time;
    label.setTopLeftPosition (placeLabel (x, label.getWidth(), getWidth()), 2);
    label.setText (time != noTime ? getHoverTimeText() : "00-00 00:00");
    label.setVisible (true);
}

juce::String BasicXCoordinate::getHoverTimeText() const
{
    const int date = getBeijingDate (cursorTime);
    return juce::String::formatted ("%02d-%02d ", date / 100 % 100, date % 100) + formatTime (getBeijingTimeOfDay (cursorTime));
}

struct AxisText { juce::String text; double x; };

// Lists the dates and times to write below a chart, which shows one or several trading days side by side.
// The most important ones come first, as there may not be room for all.
static std::vector<AxisText> getTextsByImportance (const BasicXCoordinate& axis)
{
    // The closing time stands at the right edge.
    const auto& days = axis.getDays();
    const auto& closingTime = days.back().marks.back();
    const double rightEdge = axis.getWidth() - axis.getRightMargin();
    std::vector<AxisText> texts { { closingTime.text, rightEdge } };

    // Next come the dates, which are the texts of the days. A single day has its opening time in place of the date.
    const auto& openingTime = days.front().marks.front();
    if (days.size() == 1)
        texts.push_back ({ openingTime.text, openingTime.position });
    else
        for (const auto& day : days)
            texts.push_back ({ day.text, day.position });

    // Last come the times between the opening and the close of each day.
    for (const auto& day : days)
        for (const auto& time : day.getMarksBetweenEnds())
            texts.push_back ({ time.text, time.position });
    return texts;
}

// Writes dates and times below the chart. A text that would touch a more important one is left out.
void BasicXCoordinate::paint (juce::Graphics& g)
{
    if (days.empty())
        return;
    constexpr int top = 5, gap = 2;
    const auto font = makeYaHeiFont (fontHeight);
    g.setFont (font);
    g.setColour (findColour (skin::minute::axisText));
    juce::RectangleList<int> writtenAreas;
    for (const auto& [text, x] : getTextsByImportance (*this))
    {
        const int width = getTextWidth (font, text);
        const juce::Rectangle<int> area (getMarkTextX ((int) x, width), top, width, (int) fontHeight);
        if (writtenAreas.intersectsRectangle (area.expanded (gap, 0)))
            continue;
        writtenAreas.add (area);
        drawText (g, text, area, juce::Justification::centred);
    }
}

BasicYCoodinate::BasicYCoodinate (juce::Justification side) : isLeftOfPane (side.testFlags (juce::Justification::left))
{
    setInterceptsMouseClicks (false, false);
    addChildComponent (label);
}

// The value at this height of the axis. A range without height has one value everywhere.
double BasicYCoodinate::valueAtY (double y) const
{
    if (! range.isSet())
        return 0;
    if (range.min >= range.max)
        return range.min;
    return range.max - y / getHeight() * (range.max - range.min);
}

// Where a value stands on the axis: in the middle when there is no range, or none with a height.
double BasicYCoodinate::yOfValue (double value) const
{
    if (! range.isSet() || range.min >= range.max)
        return getHeight() * 0.5;
    return (range.max - value) / (range.max - range.min) * getHeight();
}

// Where a line passes for this value. The pane's frame would hide a line at the edge, so the line keeps away from the edge.
double BasicYCoodinate::yInsideFrame (double value) const
{
    constexpr double distance = 1.5;
    return juce::jlimit (distance, std::max (distance, getHeight() - distance), yOfValue (value));
}

// Marks are about 30 pixels apart. The number of intervals is even, so that one mark stands in the middle.
int BasicYCoodinate::countIntervals() const { return juce::roundToInt (getHeight() / 30.0) / 2 * 2; }

int BasicYCoodinate::getMarkTextY (int y) const { return (int) (y - fontHeight * 0.5f); }

void BasicYCoodinate::showLabel (double y, const juce::String& text)
{
    label.setTopLeftPosition (2, placeLabel (y, label.getHeight(), getHeight()));
    label.setText (text);
    label.setVisible (true);
}

// Writes the value of each mark, at the side of the axis that touches the pane.
void BasicYCoodinate::paint (juce::Graphics& g)
{
    constexpr int gapToPane = 4;
    g.setFont (makeYaHeiFont (fontHeight));
    for (const auto& mark : marks)
    {
        g.setColour (findColour (mark.colourId));
        const juce::Rectangle<int> row (0, getMarkTextY ((int) mark.position), getWidth(), (int) fontHeight);
        if (isLeftOfPane)
            drawText (g, mark.text, row.withTrimmedRight (gapToPane), juce::Justification::centredRight);
        else
            drawText (g, mark.text, row.withTrimmedLeft (gapToPane), juce::Justification::centredLeft);
    }
}
