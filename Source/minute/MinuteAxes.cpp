#include "minute/MinuteAxes.h"

#include "QZ_Common/BeijingTime.h"
#include "minute/MinuteData.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float fontHeight = 14.0f;

juce::String formatTime (int hhmm) { return juce::String::formatted ("%02d:%02d", hhmm / 100, hhmm % 100); }
int addMinutes (int hhmm, int minutes)
{
    const int sum = hhmm / 100 * 60 + hhmm % 100 + minutes;
    return sum / 60 % 24 * 100 + sum % 60;
}
}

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
    if (std::exchange (text, newText) != newText)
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

void BasicXCoordinate::updateScale()
{
    const auto periods = getTradingPeriods();
    if (dates.empty() || periods.empty())
        return;

    int minutes = 0;
    for (const auto& [from, to] : periods)
        minutes += minutesBetween (from, to);
    dayWidth = (getWidth() - getLeftMargin() - getRightMargin()) / (double) dates.size();
    minuteWidth = (dayWidth - 2) / minutes;              // a pixel stays free at each edge of a day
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
        day.value = date;
        day.text = juce::String::formatted ("%02d/%02d", date / 100 % 100, date % 100);
        day.drawLine = ! days.empty();
        day.colourId = skin::minute::axisText;
        buildMarks (day, date);
        days.push_back (std::move (day));
        x += dayWidth;
    }
}

void BasicXCoordinate::buildMarks (AxisDay& day, int date) const
{
    const int interval = dayWidth >= 2000 ? 15 : dayWidth >= 1000 ? 30 : dayWidth >= 400 ? 60 : 0;
    const auto add = [&] (double x, int time, bool dashed)
    {
        day.marks.push_back ({ x, (double) makeBeijingTime (date, time), formatTime (time), true, dashed, skin::minute::axisText });
    };

    double x = day.position + 1;
    const auto periods = getTradingPeriods();
    for (const auto& [from, to] : periods)
    {
        const int minutes = minutesBetween (from, to);
        add (x, from, false);
        for (int inner = interval; interval > 0 && inner + interval <= minutes; inner += interval)
            add (x + inner * minuteWidth, addMinutes (from, inner), true);
        x += minutes * minuteWidth;
    }
    add (x, periods.back().second, false);
}

double BasicXCoordinate::xOfTime (int64_t time) const
{
    const auto moment = (double) time;
    for (const auto& day : days)
        if (moment >= day.marks.front().value && moment <= day.marks.back().value)
        {
            const auto mark = std::prev (std::ranges::upper_bound (day.marks, moment, {}, &AxisMark::value));
            return mark->position + std::trunc ((moment - mark->value) / 60) * minuteWidth;
        }
    return -1.0;
}

int64_t BasicXCoordinate::timeAtX (double x) const
{
    if (days.empty())
        return -1;

    const AxisDay* day = &days.front();
    for (const auto& candidate : days)
        if (x > candidate.position)
            day = &candidate;

    if (day->value == 0)                                                         // laid out without data
        return -1;

    const auto& marks = day->marks;
    if (x <= marks.front().position)
        return (int64_t) marks.front().value;
    if (x > marks.back().position)
        return (int64_t) marks.back().value;
    // 13:00 stands where 11:30 does: up to half a minute behind that place counts as 11:30.
    const auto next = std::ranges::find_if (marks, [&] (const AxisMark& mark) { return mark.position + minuteWidth * 0.5 >= x; });
    if (next == marks.begin() || next == marks.end())
        return (int64_t) marks.front().value;
    const auto& previous = *std::prev (next);
    return (int64_t) (previous.value + std::round ((x - previous.position) / minuteWidth) * 60);
}

void BasicXCoordinate::showHoverAt (double x, int64_t time)
{
    hoverTime = time;
    label.setTopLeftPosition (juce::jlimit (0, juce::jmax (0, getWidth() - label.getWidth()), (int) x - label.getWidth() / 2), 2);
    label.setText (hoverTime != -1 ? getHoverTimeText() : "00-00 00:00");
    label.setVisible (true);
}

void BasicXCoordinate::hideHover() { label.setVisible (false); }

juce::String BasicXCoordinate::getHoverTimeText() const
{
    const int date = getBeijingDate (hoverTime);
    return juce::String::formatted ("%02d-%02d ", date / 100 % 100, date % 100) + formatTime (getBeijingTimeOfDay (hoverTime));
}

void BasicXCoordinate::paint (juce::Graphics& g)
{
    const auto font = makeYaHeiFont (fontHeight);
    g.setFont (font);
    juce::RectangleList<int> taken;
    const auto draw = [&] (const AxisMark& mark)                                 // unless the text of another mark stands there
    {
        const int width = getTextWidth (font, mark.text);
        const juce::Rectangle<int> area (getMarkTextX ((int) mark.position, width), 5, width, (int) fontHeight);
        if (taken.intersectsRectangle (area.expanded (2, 0)))
            return;
        taken.add (area);
        g.setColour (findColour (mark.colourId));
        drawText (g, mark.text, area, juce::Justification::centred);
    };

    if (days.empty())
        return;
    auto close = days.back().marks.back();
    close.position = getWidth() - getRightMargin();
    draw (close);
    for (const auto& day : days)
        draw (days.size() > 1 ? day : day.marks.front());                        // the dates, or 09:30 of a single day
    for (const auto& day : days)
        for (size_t i = 1; i + 1 < day.marks.size(); ++i)
            draw (day.marks[i]);
}

void BasicXCoordinate::resized() { updateScale(); }

BasicYCoodinate::BasicYCoodinate (juce::Justification side) : isLeft (side.testFlags (juce::Justification::left))
{
    setInterceptsMouseClicks (false, false);
    addChildComponent (label);
}

double BasicYCoodinate::valueAtY (double y) const
{
    if (! range.isSet())
        return 0;
    return range.min >= range.max ? range.min : range.max - y / getHeight() * (range.max - range.min);
}

double BasicYCoodinate::yOfValue (double value) const
{
    if (! range.isSet() || range.min >= range.max)
        return getHeight() * 0.5;
    return (range.max - value) / (range.max - range.min) * getHeight();
}

double BasicYCoodinate::yOfLine (double value) const { return juce::jlimit (1.5, std::max (1.5, getHeight() - 1.5), yOfValue (value)); }

int BasicYCoodinate::countIntervals() const { return juce::roundToInt (getHeight() / 30.0) / 2 * 2; }

int BasicYCoodinate::getMarkTextY (int y) const { return (int) (y - fontHeight * 0.5f); }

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
        const juce::Rectangle<int> area (0, getMarkTextY ((int) mark.position), getWidth(), (int) fontHeight);
        drawText (g, mark.text, isLeft ? area.withTrimmedRight (4) : area.withTrimmedLeft (4),
                  isLeft ? juce::Justification::centredRight : juce::Justification::centredLeft);
    }
}

void BasicYCoodinate::resized() { label.setSize (std::max (0, getWidth() - 4), 18); }
