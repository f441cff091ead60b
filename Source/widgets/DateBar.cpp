#include "widgets/Calendar.h"
#include "widgets/CallOutBox.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"

namespace
{
constexpr int iconX = 9, textX = 35, gapBelowBar = 5, arrowWidth = 11, arrowHeight = 5, arrowMargin = 5;
constexpr int iconId = 57, activeIconId = 58;
constexpr float fontHeight = 18.0f;
constexpr int calendarCheckInterval = 100;               // milliseconds
const juce::Colour textUnderMouse (0xff009eff), boxFill (0xffffffff), boxOutline (0xffadd8e6);

int countMonths (Day from, Day to) { return 12 * (to.year() - from.year()) + to.month() - from.month(); }
}

CDateBar::CDateBar (const juce::String& placeholderText) : placeholder (placeholderText), font (makeYaHeiFont (fontHeight))
{
    setMouseCursor (juce::MouseCursor::PointingHandCursor);
}

CDateBar::~CDateBar()
{
    if (calendar != nullptr)
        calendar->listener = nullptr;
    if (calendarBox != nullptr)
        calendarBox->dismiss();
}

void CDateBar::setDay (Day newDay)
{
    day = newDay;
    repaint();
}

void CDateBar::setAllowedDays (const std::set<Day>& days)  { allowedDays = days; }
void CDateBar::setExcludedDays (const std::set<Day>& days) { excludedDays = days; }
void CDateBar::setDayLimits (DayRange days)                { limits = days; }
void CDateBar::setMonthRange (MonthRange range)            { monthRangeOfOwner = range; }

void CDateBar::setColours (juce::Colour newBorder, juce::Colour newBackground, juce::Colour newText)
{
    border = newBorder;
    background = newBackground;
    text = newText;
    repaint();
}

void CDateBar::setImages (const juce::Image& normal, const juce::Image& active)
{
    icon = normal;
    activeIcon = active;
    repaint();
}

void CDateBar::paint (juce::Graphics& g)
{
    g.fillAll (background);
    g.setColour (border);
    g.drawRect (getLocalBounds());

    const bool isLit = isMouseOver (true);
    const auto shownIcon = getIcon (isLit);
    g.setOpacity (1.0f);
    if (shownIcon.isValid())
        g.drawImageAt (shownIcon, iconX, (getHeight() - shownIcon.getHeight()) / 2);

    const int arrowX = getWidth() - arrowMargin - arrowWidth;
    const auto shownText = isSet (day) ? toText (day) : placeholder;
    g.setColour (isLit ? textUnderMouse : text);
    g.setFont (font);
    drawText (g, shownText, textX, 0, arrowX - textX, getHeight(), juce::Justification::centredLeft);

    const float x = (float) arrowX, y = (float) (getHeight() - arrowHeight) * 0.5f;
    juce::Path arrow;
    arrow.addTriangle (x, y, x + arrowWidth, y, x + arrowWidth * 0.5f, y + arrowHeight);
    g.fillPath (arrow);
}

// The owner's icon, or the skin's if the owner has set none.
juce::Image CDateBar::getIcon (bool isLit) const
{
    if (isLit && activeIcon.isValid())
        return activeIcon;
    return icon.isValid() ? icon : findPicture (isLit ? activeIconId : iconId);
}

void CDateBar::mouseEnter (const juce::MouseEvent&) { repaint(); }
void CDateBar::mouseExit (const juce::MouseEvent&)  { repaint(); }

// Opens the calendar, or leaves that to the listener.
void CDateBar::mouseUp (const juce::MouseEvent& event)
{
    const bool isClick = getLocalBounds().contains (event.getPosition()) && ! event.mods.isPopupMenu();
    if (! isClick)
        return;

    startTimer (calendarCheckInterval);                  // notices when the calendar has closed
    if (listener != nullptr)
        listener->dateBarClicked (*this);
    else
        openCalendar();
}

// While the calendar is open, the toolkit doesn't report that the mouse has left the bar. So the bar is painted anew when the calendar has closed.
void CDateBar::timerCallback()
{
    const bool isCalendarOpen = isCurrentlyBlockedByAnotherModalComponent();
    if (isCalendarOpen)
        return;
    stopTimer();
    repaint();
}

void CDateBar::openCalendar()
{
    if (onOpening)
        onOpening();
    auto newCalendar = makeCalendar();
    calendar = newCalendar.get();
    const auto target = getScreenBounds().translated (0, gapBelowBar);
    calendarBox = CFixDockCallOutBox::launch (std::move (newCalendar), { .target = target, .placement = CallOut::belowFromLeft,
                                                                         .fill = boxFill, .outline = boxOutline });
    calendarBox->arrowLength = calendarBox->targetGap = 0;       // The target already lies a little below the bar.
    calendarBox->updatePosition();
}

// The chosen day, or else the latest day that can be chosen.
Day CDateBar::getChosenOrLatestDay() const
{
    if (isSet (day))
        return day;
    return isSet (limits.latest) ? limits.latest : boost::gregorian::day_clock::local_day();
}

// How many months the user can turn back and forward in the calendar, if that is limited.
std::optional<MonthRange> CDateBar::getMonthRange (Day shownMonth) const
{
    if (monthRangeOfOwner)
        return monthRangeOfOwner;
    if (! isSet (limits.earliest) || ! isSet (limits.latest))
        return std::nullopt;
    return MonthRange { .back = countMonths (limits.earliest, shownMonth), .forward = countMonths (shownMonth, limits.latest) };
}

// A day in the month that the calendar shows when it opens.
Day CDateBar::getDayInFirstShownMonth() const
{
    const auto chosenOrLatestDay = getChosenOrLatestDay();
    return isSet (limits.earliest) ? std::max (chosenOrLatestDay, limits.earliest) : chosenOrLatestDay;
}

// Makes the calendar that opens when the user clicks this date field. There he chooses the day that the field shows.
std::unique_ptr<CCalendar> CDateBar::makeCalendar()
{
    // The calendar marks the selected day: the one that the user has chosen before, or else the latest possible day, or
    // today if there is no limit. In a clearable field, he can also choose no day, and then no day is marked. For this
    // choice, the calendar has a button with the text that the field shows without a day, such as "all".
    const auto selectedDay = clearable ? day : getChosenOrLatestDay();
    const auto textOfClearButton = clearable ? placeholder : juce::String();
    auto newCalendar = std::make_unique<CCalendar> (selectedDay, textOfClearButton);

    // Without a selected day, the calendar opens with the latest possible month, or the present one if there is no limit.
    newCalendar->showMonth (getDayInFirstShownMonth());

    // The range tells how many months the user can turn back and forward from the month on show.
    if (const auto monthRange = getMonthRange (newCalendar->getShownMonth()))
        newCalendar->setMonthRange (*monthRange);

    // The user can't choose all days: there may be a first and a last one, and a list of allowed or of excluded days.
    newCalendar->setDayLimits (limits);
    newCalendar->setAllowedDays (allowedDays);
    newCalendar->setExcludedDays (excludedDays);

    // The calendar tells this field which day the user has chosen.
    newCalendar->listener = this;
    return newCalendar;
}

void CDateBar::dateSelected (Day newDay)
{
    day = newDay;
    repaint();
    if (calendarBox != nullptr)
        calendarBox->dismiss();
    if (onDateChanged)
        onDateChanged();
}
