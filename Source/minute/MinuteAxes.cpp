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
        day.drawLine = ! days.empty();                   // between this day and the one before it
        day.colourId = skin::minute::axisText;
        buildMarks (day, date);
        days.push_back (std::move (day));
        x += dayWidth;
    }
}

// A mark where each trading period begins, as many within it as there is room for, and one at the end of the day.
void BasicXCoordinate::buildMarks (AxisDay& day, int date) const
{
    const auto addMark = [&] (double x, int time, bool isDashed)
    {
        day.marks.push_back ({ x, (double) makeBeijingTime (date, time), formatTime (time), true, isDashed, skin::minute::axisText });
    };

    constexpr int wholeDay = 24 * 60;                    // longer than any period: no marks within it
    const int interval = dayWidth >= 2000 ? 15 : dayWidth >= 1000 ? 30 : dayWidth >= 400 ? 60 : wholeDay;
    const auto periods = getTradingPeriods();
    double x = day.position + dayMargin;
    for (const auto& [from, to] : periods)
    {
        addMark (x, from, false);

        // A mark needs a whole interval to the end of its period, where the text of the next one stands.
        const int minutesOfPeriod = minutesBetween (from, to);
        for (int minutes = interval; minutes + interval <= minutesOfPeriod; minutes += interval)
            addMark (x + minutes * minuteWidth, addMinutes (from, minutes), true);
        x += minutesOfPeriod * minuteWidth;
    }
    addMark (x, periods.back().second, false);
}

// Where a minute stands on the axis; -1 when its day isn't on show. The lunch break has no width, so minutes count from the mark before.
double BasicXCoordinate::xOfTime (int64_t time) const
{
    const auto moment = (double) time;
    for (const auto& day : days)
        if (moment >= day.marks.front().value && moment <= day.marks.back().value)
        {
            const auto markBefore = std::prev (std::ranges::upper_bound (day.marks, moment, {}, &AxisMark::value));
            return markBefore->position + std::trunc ((moment - markBefore->value) / 60) * minuteWidth;
        }
    return -1.0;
}

// The day at this place of the axis. Left of all days, this is the first one.
const AxisDay& BasicXCoordinate::getDayAt (double x) const
{
    const auto nextDay = std::ranges::lower_bound (days, x, {}, &AxisDay::position);
    return nextDay == days.begin() ? days.front() : *std::prev (nextDay);
}

// The minute of trading at this place of the axis. Beside the minutes of a day, this is the first or the last minute of the day.
int64_t BasicXCoordinate::timeAtX (double x) const
{
    const bool hasDate = ! days.empty() && days.front().date != noDate;
    if (! hasDate)
        return noTime;

    const auto& day = getDayAt (x);
    const double minutesSinceOpening = (x - day.marks.front().position) / minuteWidth;
    double minutes = std::max (0.0, std::round (minutesSinceOpening));
    for (const auto& [from, to] : getTradingPeriods())
    {
        const int minutesOfPeriod = minutesBetween (from, to);
        if (minutes <= minutesOfPeriod)
            return makeBeijingTime (day.date, addMinutes (from, (int) minutes));
        minutes -= minutesOfPeriod;
    }
    return (int64_t) day.marks.back().value;
}

// Shows the time in a label that is centred at x, as far as the axis has room for it.
void BasicXCoordinate::showHoverAt (double x, int64_t time)
{
    hoverTime = time;
    label.setTopLeftPosition (juce::jlimit (0, juce::jmax (0, getWidth() - label.getWidth()), (int) x - label.getWidth() / 2), 2);
    label.setText (hoverTime != noTime ? getHoverTimeText() : "00-00 00:00");
    label.setVisible (true);
}

void BasicXCoordinate::hideHover() { label.setVisible (false); }

juce::String BasicXCoordinate::getHoverTimeText() const
{
    const int date = getBeijingDate (hoverTime);
    return juce::String::formatted ("%02d-%02d ", date / 100 % 100, date % 100) + formatTime (getBeijingTimeOfDay (hoverTime));
}

// A text that would lie over another one is left out. So the most important come first: the end of trading, then the days.
void BasicXCoordinate::paint (juce::Graphics& g)
{
    if (days.empty())
        return;

    const auto font = makeYaHeiFont (fontHeight);
    g.setFont (font);
    juce::RectangleList<int> areasOfTexts;
    const auto drawIfFree = [&] (const AxisMark& mark)
    {
        const int width = getTextWidth (font, mark.text);
        const juce::Rectangle<int> area (getMarkTextX ((int) mark.position, width), 5, width, (int) fontHeight);
        if (areasOfTexts.intersectsRectangle (area.expanded (2, 0)))
            return;
        areasOfTexts.add (area);
        g.setColour (findColour (mark.colourId));
        drawText (g, mark.text, area, juce::Justification::centred);
    };

    auto endOfTrading = days.back().marks.back();
    endOfTrading.position = getWidth() - getRightMargin();
    drawIfFree (endOfTrading);

    if (days.size() == 1)
        drawIfFree (days.front().marks.front());         // 09:30 in place of the date
    else
        for (const auto& day : days)
            drawIfFree (day);

    for (const auto& day : days)
        for (size_t i = 1; i + 1 < day.marks.size(); ++i)
            drawIfFree (day.marks[i]);
}

void BasicXCoordinate::resized() { updateScale(); }

BasicYCoodinate::BasicYCoodinate (juce::Justification side) : isLeft (side.testFlags (juce::Justification::left))
{
    setInterceptsMouseClicks (false, false);
    addChildComponent (label);
}

// A range without height has one value everywhere.
double BasicYCoodinate::valueAtY (double y) const
{
    if (! range.isSet())
        return 0;
    return range.min >= range.max ? range.min : range.max - y / getHeight() * (range.max - range.min);
}

// Without a range, or with one that has no height, every value stands in the middle.
double BasicYCoodinate::yOfValue (double value) const
{
    if (! range.isSet() || range.min >= range.max)
        return getHeight() * 0.5;
    return (range.max - value) / (range.max - range.min) * getHeight();
}

// Where a line passes for this value. The pane's frame would hide a line at the edge, so it keeps 1.5 pixels away from it.
double BasicYCoodinate::yInsideFrame (double value) const { return juce::jlimit (1.5, std::max (1.5, getHeight() - 1.5), yOfValue (value)); }

// Marks are about 30 pixels apart. The number of intervals is even, so that one mark stands in the middle.
int BasicYCoodinate::countIntervals() const { return juce::roundToInt (getHeight() / 30.0) / 2 * 2; }

int BasicYCoodinate::getMarkTextY (int y) const { return (int) (y - fontHeight * 0.5f); }

// Shows the text in a label that is centred at y, as far as the axis has room for it.
void BasicYCoodinate::showLabel (double y, const juce::String& text)
{
    label.setTopLeftPosition (2, juce::jlimit (0, juce::jmax (0, getHeight() - label.getHeight()), (int) y - label.getHeight() / 2));
    label.setText (text);
    label.setVisible (true);
}

void BasicYCoodinate::paint (juce::Graphics& g)
{
    g.setFont (makeYaHeiFont (fontHeight));
    for (const auto& mark : marks)
    {
        g.setColour (findColour (mark.colourId));
        const juce::Rectangle<int> row (0, getMarkTextY ((int) mark.position), getWidth(), (int) fontHeight);
        if (isLeft)
            drawText (g, mark.text, row.withTrimmedRight (4), juce::Justification::centredRight);
        else
            drawText (g, mark.text, row.withTrimmedLeft (4), juce::Justification::centredLeft);
    }
}

void BasicYCoodinate::resized() { label.setSize (std::max (0, getWidth() - 4), 18); }
