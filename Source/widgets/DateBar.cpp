#include "widgets/Calendar.h"
#include "widgets/CallOutBox.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"

namespace
{
constexpr int iconX = 9, textX = 35, boxOffset = 5, arrowWidth = 11, arrowHeight = 5, arrowMargin = 5;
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
    if (box != nullptr)
        box->dismiss();
}

void CDateBar::setDay (Day newDay)
{
    day = newDay;
    repaint();
}

void CDateBar::setAllowedDays (const std::set<Day>& days)  { allowedDays = days; }
void CDateBar::setExcludedDays (const std::set<Day>& days) { excludedDays = days; }
void CDateBar::setDayLimits (DayRange days)                { limits = days; }
void CDateBar::setMonthRange (MonthRange range)            { months = range; }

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
    auto shownIcon = isLit && activeIcon.isValid() ? activeIcon : icon;
    if (shownIcon.isNull())
        shownIcon = findPicture (isLit ? activeIconId : iconId);
    g.setOpacity (1.0f);
    if (shownIcon.isValid())
        g.drawImageAt (shownIcon, iconX, (getHeight() - shownIcon.getHeight()) / 2);

    const int arrowX = getWidth() - arrowMargin - arrowWidth;
    g.setColour (isLit ? textUnderMouse : text);
    g.setFont (font);
    drawText (g, isSet (day) ? toText (day) : placeholder, textX, 0, arrowX - textX, getHeight(), juce::Justification::centredLeft);

    const float x = (float) arrowX, y = (float) (getHeight() - arrowHeight) * 0.5f;
    juce::Path arrow;
    arrow.addTriangle (x, y, x + arrowWidth, y, x + arrowWidth * 0.5f, y + arrowHeight);
    g.fillPath (arrow);
}

void CDateBar::mouseEnter (const juce::MouseEvent&) { repaint(); }
void CDateBar::mouseExit (const juce::MouseEvent&)  { repaint(); }

void CDateBar::mouseUp (const juce::MouseEvent& event)
{
    if (! getLocalBounds().contains (event.getPosition()) || event.mods.isPopupMenu())
        return;

    startTimer (calendarCheckInterval);                  // it notices when the calendar is closed
    if (listener != nullptr)
        listener->dateBarClicked (*this);
    else
        openCalendar();
}

// The bar is lit while the mouse is over it. As long as its calendar is open, the toolkit doesn't tell the bar that the mouse has left, so it is
// painted anew once the calendar is closed.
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
    auto content = makeCalendar();
    calendar = content.get();
    box = CFixDockCallOutBox::launch (std::move (content), { .target = getScreenBounds().translated (0, boxOffset),
                                                             .placement = CallOut::belowFromLeft, .fill = boxFill, .outline = boxOutline });
    box->arrowLength = box->targetGap = 0;
    box->updatePosition();
}

// The calendar opens at the month of the bar's day, or where a day can be chosen.
std::unique_ptr<CCalendar> CDateBar::makeCalendar()
{
    const auto latestDay = isSet (limits.latest) ? limits.latest : boost::gregorian::day_clock::local_day();
    const auto wantedDay = isSet (day) ? day : latestDay;
    const auto shownDay = isSet (limits.earliest) ? juce::jmax (wantedDay, limits.earliest) : wantedDay;     // the limit may have moved past the day

    // A bar that can be cleared shows its placeholder, such as "全部", while it has no day. That is a choice, too, so no day is marked then.
    const auto markedDay = clearable ? day : wantedDay;
    auto newCalendar = std::make_unique<CCalendar> (markedDay, clearable ? placeholder : juce::String());
    newCalendar->showMonth (shownDay);
    if (months)
        newCalendar->setMonthRange (*months);
    else if (isSet (limits.earliest) && isSet (limits.latest))
        newCalendar->setMonthRange ({ countMonths (limits.earliest, shownDay), countMonths (shownDay, limits.latest) });
    newCalendar->setDayLimits (limits);
    newCalendar->setAllowedDays (allowedDays);
    newCalendar->setExcludedDays (excludedDays);
    newCalendar->listener = this;
    return newCalendar;
}

void CDateBar::dateSelected (Day newDay)
{
    day = newDay;
    repaint();
    if (box != nullptr)
        box->dismiss();
    if (onDateChanged)
        onDateChanged();
}
