#include "widgets/Calendar.h"

#include <boost/date_time/gregorian/formatters.hpp>

#include "widgets/Buttons.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int headerHeight = 45, rowHeight = 25, columnWidth = 40, numColumns = 7, numWeeks = 6;
constexpr int arrowSize = 10, arrowMargin = 10, arrowGap = 5, clearHeight = 30, clearWidth = 80, clearGap = 10;
constexpr int selectionSize = 20;
constexpr float titleHeight = 18.0f, dayHeight = 17.0f, weekdayHeight = 16.0f;

// White with dark text in both skins.
const juce::Colour backgroundColour (0xffffffff), textColour (0xff333333), weekdayColour (0xff999999), selectionColour (0xffff0000);

Day getFirstOfMonth (Day day) { return { day.year(), day.month(), 1 }; }
}

// The day of a time in seconds since 1970, or no day if the time is unknown, which is 0 or less.
Day toDay (int64_t seconds)
{
    if (seconds <= 0)
        return {};
    const juce::Time time (seconds * 1000);
    return { static_cast<unsigned short> (time.getYear()), static_cast<unsigned short> (time.getMonth() + 1),
             static_cast<unsigned short> (time.getDayOfMonth()) };
}

Day toDay (const juce::String& text) { return toDay (juce::Time::fromISO8601 (text.substring (0, 10)).toMilliseconds() / 1000); }
juce::String toText (Day day) { return isSet (day) ? juce::String (boost::gregorian::to_iso_extended_string (day)) : juce::String(); }

// Leads to the next or previous month, or as a double arrow to another year.
class CArrowBtn : public juce::Button
{
public:
    enum Direction { left, right };

    CArrowBtn (Direction pointsTo, bool shouldBeDouble) : juce::Button ({}), direction (pointsTo), isDouble (shouldBeDouble)
    {
        setWantsKeyboardFocus (false);
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
    }

    // Draws an arrow of two lines, or two such arrows side by side.
    void paintButton (juce::Graphics& g, bool, bool) override
    {
        constexpr float distanceOfTwoArrows = 4.0f;
        const float centreX = (float) getWidth() * 0.5f, centreY = (float) getHeight() * 0.5f, armLength = centreX;
        juce::Path path;
        const auto addArrowToLeft = [&] (float tipX)
        {
            path.startNewSubPath (tipX + armLength, centreY - armLength);
            path.lineTo (tipX, centreY);
            path.lineTo (tipX + armLength, centreY + armLength);
        };
        addArrowToLeft (centreX);
        if (isDouble)
            addArrowToLeft (centreX - distanceOfTwoArrows);

        const bool isMirrored = direction == right;
        if (isMirrored)
            path.applyTransform (juce::AffineTransform::scale (-1.0f, 1.0f, centreX, centreY));
        g.setColour (textColour.withAlpha (isEnabled() ? 1.0f : 0.4f));
        g.strokePath (path, juce::PathStrokeType (1.0f));
    }

private:
    Direction direction;
    bool isDouble;
};

// Six weeks from Monday to Sunday.
class CGregorianCalendar : public juce::Component
{
public:
    explicit CGregorianCalendar (Day initialDay)
        : firstOfMonth (getFirstOfMonth (isSet (initialDay) ? initialDay : boost::gregorian::day_clock::local_day())), selectedDay (initialDay)
    {
    }

    void setMonth (Day firstDay)
    {
        firstOfMonth = firstDay;
        repaint();
    }

    Day getMonth() const { return firstOfMonth; }

    // The day that is shown at a position, or no day if none is shown there.
    Day getDayAt (juce::Point<int> position) const
    {
        const int column = position.x / columnWidth, week = position.y / rowHeight - 1;
        const bool isInGrid = position.x >= 0 && column < numColumns && position.y >= rowHeight && week < numWeeks;
        if (! isInGrid)
            return {};
        const int dayOfMonth = week * numColumns + column - getColumnOfFirstDay() + 1;
        const bool isInMonth = dayOfMonth >= 1 && dayOfMonth <= getNumDays();
        return isInMonth ? getDay (dayOfMonth) : Day();
    }

    // The owner of the calendar lists either the days that can be chosen, or the days that can't.
    bool canChoose (Day day) const
    {
        const bool isTooEarly = isSet (limits.earliest) && day < limits.earliest;
        const bool isTooLate = isSet (limits.latest) && day > limits.latest;
        if (! isSet (day) || isTooEarly || isTooLate)
            return false;
        if (! allowedDays.empty())
            return allowedDays.count (day) > 0;
        return excludedDays.count (day) == 0;
    }

    void paint (juce::Graphics& g) override
    {
        static const juce::String weekdays = "一二三四五六日"_s;
        g.setFont (weekdayFont);
        g.setColour (weekdayColour);
        for (int column = 0; column < numColumns; ++column)
            drawText (g, weekdays.substring (column, column + 1), column * columnWidth, 0, columnWidth, rowHeight,
                      juce::Justification::centred, false);

        g.setFont (dayFont);
        for (int dayOfMonth = 1; dayOfMonth <= getNumDays(); ++dayOfMonth)
            drawDay (g, dayOfMonth);
    }

    void mouseMove (const juce::MouseEvent& event) override
    {
        setMouseCursor (canChoose (getDayAt (event.getPosition())) ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor);
    }

    // Marks the pressed day. It is chosen when the mouse button is released.
    void mouseDown (const juce::MouseEvent& event) override
    {
        const auto day = getDayAt (event.getPosition());
        isDayPressed = canChoose (day);
        if (isDayPressed)
        {
            selectedDay = day;
            repaint();
        }
    }

    void mouseUp (const juce::MouseEvent&) override
    {
        // A release may also follow a press that only closed a menu: that chooses no day.
        const bool isChoice = std::exchange (isDayPressed, false);
        if (isChoice && onChosen)
            onChosen (selectedDay);
    }

    std::function<void (Day)> onChosen;
    std::set<Day> allowedDays, excludedDays;
    DayRange limits;

private:
    int getNumDays() const { return firstOfMonth.end_of_month().day(); }
    Day getDay (int dayOfMonth) const { return firstOfMonth + boost::gregorian::days (dayOfMonth - 1); }
    int getColumnOfFirstDay() const { return (firstOfMonth.day_of_week() + 6) % 7; }             // boost counts from Sunday

    // The chosen day stands on a filled circle. Days that can't be chosen are pale.
    void drawDay (juce::Graphics& g, int dayOfMonth) const
    {
        const int cellIndex = getColumnOfFirstDay() + dayOfMonth - 1, column = cellIndex % numColumns, week = cellIndex / numColumns;
        const juce::Rectangle<int> cell (column * columnWidth, (week + 1) * rowHeight, columnWidth, rowHeight);
        const Day day = getDay (dayOfMonth);
        const bool isEnabledDay = canChoose (day), isSelected = isEnabledDay && day == selectedDay;
        if (isSelected)
        {
            g.setColour (selectionColour);
            g.fillEllipse (cell.withSizeKeepingCentre (selectionSize, selectionSize).toFloat());
        }
        g.setColour (isSelected ? backgroundColour : textColour.withAlpha (isEnabledDay ? 1.0f : 0.5f));
        drawText (g, juce::String (dayOfMonth), cell, juce::Justification::centred, false);
    }

    Day firstOfMonth, selectedDay;
    juce::Font weekdayFont = makeYaHeiFont (weekdayHeight), dayFont = makeYaHeiFont (dayHeight);
    bool isDayPressed = false;
};

CCalendar::CCalendar (Day initialDay, const juce::String& clearText)
    : previousMonth (std::make_unique<CArrowBtn> (CArrowBtn::left, false)), nextMonth (std::make_unique<CArrowBtn> (CArrowBtn::right, false)),
      previousYear (std::make_unique<CArrowBtn> (CArrowBtn::left, true)), nextYear (std::make_unique<CArrowBtn> (CArrowBtn::right, true)),
      grid (std::make_unique<CGregorianCalendar> (initialDay))
{
    title.setFont (makeYaHeiFont (titleHeight));
    title.setBorderSize ({});
    title.setColour (juce::Label::textColourId, textColour);
    title.setInterceptsMouseClicks (false, false);
    title.setJustificationType (juce::Justification::centred);
    addAndMakeVisible (title);

    const std::pair<CArrowBtn*, int> steps[] { { previousMonth.get(), -1 }, { nextMonth.get(), 1 },
                                               { previousYear.get(), -12 }, { nextYear.get(), 12 } };
    for (const auto& [button, months] : steps)
    {
        button->onClick = [this, numMonths = months] { turnPages (numMonths); };
        addAndMakeVisible (*button);
    }

    grid->onChosen = [this] (Day day)
    {
        if (listener != nullptr)
            listener->dateSelected (day);
    };
    addAndMakeVisible (*grid);

    if (clearText.isNotEmpty())
    {
        clearButton = std::make_unique<CHvButton> (clearText);
        clearButton->setFont (makeYaHeiFont (titleHeight));
        if (isSet (initialDay))                          // paler while a day is chosen, as the button then isn't the present choice
        {
            clearButton->setColour (skin::button::fill, textColour.withAlpha (0.5f));
            clearButton->setColour (skin::button::fillHover, textColour.withAlpha (0.7f));
        }
        clearButton->onClick = [this]
        {
            if (listener != nullptr)
                listener->dateSelected ({});
        };
        addAndMakeVisible (*clearButton);
    }

    showMonth (grid->getMonth());
    setSize (numColumns * columnWidth, headerHeight + (numWeeks + 1) * rowHeight + (clearButton != nullptr ? clearHeight + clearGap : 0));
}

CCalendar::~CCalendar() = default;

void CCalendar::showMonth (Day dayInMonth)
{
    const auto month = juce::jlimit (earliestMonth, latestMonth, getFirstOfMonth (dayInMonth));
    grid->setMonth (month);
    title.setText (juce::String ((int) month.year()) + "年"_s + juce::String ((int) month.month()).paddedLeft ('0', 2) + "月"_s,
                   juce::dontSendNotification);

    previousMonth->setEnabled (earliestMonth < month);
    nextMonth->setEnabled (month < latestMonth);
    previousYear->setEnabled (earliestMonth.year() < month.year());
    nextYear->setEnabled (month.year() < latestMonth.year());
}

void CCalendar::turnPages (int months) { showMonth (grid->getMonth() + boost::gregorian::months (months)); }
Day CCalendar::getShownMonth() const { return grid->getMonth(); }

// Limits paging to some months before and after the month on show. A negative number of months is no limit.
void CCalendar::setMonthRange (MonthRange months)
{
    const auto shownMonth = grid->getMonth();
    if (months.back >= 0)
        earliestMonth = juce::jmax (earliestMonth, shownMonth - boost::gregorian::months (months.back));
    if (months.forward >= 0)
        latestMonth = juce::jmin (latestMonth, shownMonth + boost::gregorian::months (months.forward));

    const bool hasSeveralMonths = earliestMonth < latestMonth;
    const bool hasSeveralYears = earliestMonth.year() < latestMonth.year();
    previousMonth->setVisible (hasSeveralMonths);
    nextMonth->setVisible (hasSeveralMonths);
    previousYear->setVisible (hasSeveralYears);
    nextYear->setVisible (hasSeveralYears);
    showMonth (shownMonth);                              // disables the arrows that would lead out of the range
}

void CCalendar::setAllowedDays (const std::set<Day>& days)
{
    grid->allowedDays = days;
    grid->repaint();
}

void CCalendar::setExcludedDays (const std::set<Day>& days)
{
    grid->excludedDays = days;
    grid->repaint();
}

void CCalendar::setDayLimits (DayRange days)
{
    grid->limits = days;
    grid->repaint();
}

void CCalendar::paint (juce::Graphics& g) { g.fillAll (backgroundColour); }

void CCalendar::resized()
{
    auto area = getLocalBounds();
    const auto strip = area.removeFromTop (headerHeight);
    title.setBounds (strip.withSizeKeepingCentre (getTextWidth (title.getFont(), title.getText()) + 2, headerHeight));

    const int y = (headerHeight - arrowSize) / 2;
    previousYear->setBounds (arrowMargin, y, arrowSize, arrowSize);
    previousMonth->setBounds (previousYear->getRight() + arrowGap, y, arrowSize, arrowSize);
    nextYear->setBounds (strip.getRight() - arrowMargin - arrowSize, y, arrowSize, arrowSize);
    nextMonth->setBounds (nextYear->getX() - arrowGap - arrowSize, y, arrowSize, arrowSize);

    if (clearButton != nullptr)
        clearButton->setBounds (area.removeFromBottom (clearHeight + clearGap).withSizeKeepingCentre (clearWidth, clearHeight));
    grid->setBounds (area);
}

void CCalendar::visibilityChanged()
{
    if (! isVisible() && listener != nullptr)
        listener->calendarClosed();
}
