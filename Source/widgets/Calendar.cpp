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
const juce::Colour ground (0xffffffff), textColour (0xff333333), weekdayColour (0xff999999), selectionColour (0xffff0000);

Day firstOfMonth (Day day) { return { day.year(), day.month(), 1 }; }
}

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

//==============================================================================
// A chevron, or two of them for a year.
class CArrowBtn : public juce::Button
{
public:
    enum Direction { left, right };

    CArrowBtn (Direction pointsTo, bool shouldBeDouble) : juce::Button ({}), direction (pointsTo), isDouble (shouldBeDouble)
    {
        setWantsKeyboardFocus (false);
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
    }

    void paintButton (juce::Graphics& g, bool, bool) override
    {
        const float half = (float) getWidth() * 0.5f, middle = (float) getHeight() * 0.5f;
        const float towards = direction == left ? 1.0f : -1.0f;      // from the tip to the arms

        juce::Path path;
        const auto add = [&] (float tip)
        {
            path.startNewSubPath (tip + towards * half, middle - half);
            path.lineTo (tip, middle);
            path.lineTo (tip + towards * half, middle + half);
        };
        add (half);
        if (isDouble)
            add (half - towards * 4.0f);

        g.setColour (textColour.withAlpha (isEnabled() ? 1.0f : 0.4f));
        g.strokePath (path, juce::PathStrokeType (1.0f));
    }

private:
    Direction direction;
    bool isDouble;
};

//==============================================================================
// Six weeks from Monday to Sunday.
class CGregorianCalendar : public juce::Component
{
public:
    explicit CGregorianCalendar (Day initialDay)
        : month (firstOfMonth (! isSet (initialDay) ? boost::gregorian::day_clock::local_day() : initialDay)), selectedDay (initialDay)
    {
    }

    void setMonth (Day newMonth)
    {
        month = newMonth;
        repaint();
    }

    Day getMonth() const { return month; }

    Day getDayAt (juce::Point<int> position) const       // no day: an empty place
    {
        const int column = position.x / columnWidth, row = position.y / rowHeight - 1;
        if (position.x < 0 || column >= numColumns || position.y < rowHeight || row >= numWeeks)
            return {};
        const int number = row * numColumns + column - getFirstColumn() + 1;
        return number >= 1 && number <= month.end_of_month().day() ? month + boost::gregorian::days (number - 1) : Day();
    }

    bool canChoose (Day day) const
    {
        if (! isSet (day) || (isSet (limits.earliest) && day < limits.earliest) || (isSet (limits.latest) && day > limits.latest))
            return false;
        return allowedDays.empty() ? excludedDays.count (day) == 0 : allowedDays.count (day) > 0;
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
        const int numDays = month.end_of_month().day();
        for (int number = 1; number <= numDays; ++number)
        {
            const int place = getFirstColumn() + number - 1;
            const juce::Rectangle<int> cell (place % numColumns * columnWidth, (place / numColumns + 1) * rowHeight, columnWidth, rowHeight);
            const Day day = month + boost::gregorian::days (number - 1);
            const bool enabled = canChoose (day), selected = enabled && day == selectedDay;
            if (selected)
            {
                g.setColour (selectionColour);
                g.fillEllipse (cell.withSizeKeepingCentre (selectionSize, selectionSize).toFloat());
            }
            g.setColour (selected ? ground : textColour.withAlpha (enabled ? 1.0f : 0.5f));
            drawText (g, juce::String (number), cell, juce::Justification::centred, false);
        }
    }

    void mouseMove (const juce::MouseEvent& event) override
    {
        setMouseCursor (canChoose (getDayAt (event.getPosition())) ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor);
    }

    void mouseDown (const juce::MouseEvent& event) override
    {
        const auto day = getDayAt (event.getPosition());
        pressed = canChoose (day);
        if (pressed)
        {
            selectedDay = day;
            repaint();
        }
    }

    void mouseUp (const juce::MouseEvent&) override
    {
        if (std::exchange (pressed, false) && onChosen)
            onChosen (selectedDay);
    }

    std::function<void (Day)> onChosen;
    std::set<Day> allowedDays, excludedDays;
    DayRange limits;

private:
    int getFirstColumn() const { return (month.day_of_week() + 6) % 7; }        // boost counts from Sunday

    Day month, selectedDay;                              // month: its first day
    juce::Font weekdayFont = makeYaHeiFont (weekdayHeight), dayFont = makeYaHeiFont (dayHeight);
    bool pressed = false;
};

//==============================================================================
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
        button->onClick = [this, numMonths = months] { step (numMonths); };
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
        if (isSet (initialDay))                   // the button is fainter while a day is chosen
        {
            clearButton->setColour (skin::button::fill, textColour.withAlpha (0.5f));
            clearButton->setColour (skin::button::fillOver, textColour.withAlpha (0.7f));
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

void CCalendar::showMonth (Day month)
{
    month = juce::jlimit (earliestMonth, latestMonth, firstOfMonth (month));
    grid->setMonth (month);
    title.setText (juce::String ((int) month.year()) + "年"_s + juce::String ((int) month.month()).paddedLeft ('0', 2) + "月"_s,
                   juce::dontSendNotification);

    previousMonth->setEnabled (earliestMonth < month);
    nextMonth->setEnabled (month < latestMonth);
    previousYear->setEnabled (earliestMonth.year() < month.year());
    nextYear->setEnabled (month.year() < latestMonth.year());
}

void CCalendar::step (int months)
{
    showMonth (grid->getMonth() + boost::gregorian::months (months));
}

Day CCalendar::getShownMonth() const
{
    return grid->getMonth();
}

void CCalendar::setMonthRange (MonthRange months)
{
    const auto shown = grid->getMonth();
    if (months.back >= 0)
        earliestMonth = juce::jmax (earliestMonth, shown - boost::gregorian::months (months.back));
    if (months.forward >= 0)
        latestMonth = juce::jmin (latestMonth, shown + boost::gregorian::months (months.forward));

    const bool severalYears = earliestMonth.year() < shown.year() || latestMonth.year() > shown.year();
    previousYear->setVisible (severalYears);
    nextYear->setVisible (severalYears);
    previousMonth->setVisible (earliestMonth < latestMonth);
    nextMonth->setVisible (earliestMonth < latestMonth);
    showMonth (shown);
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

void CCalendar::paint (juce::Graphics& g)
{
    g.fillAll (ground);
}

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
