#include "widgets/Calendar.h"
#include "widgets/CallOutBox.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"

namespace
{
constexpr int iconX = 9, textX = 35, boxOffset = 5, arrowWidth = 11, arrowHeight = 5, arrowMargin = 5;
constexpr int iconId = 57, activeIconId = 58;
constexpr float fontHeight = 18.0f;
constexpr int modalCheckInterval = 100;
const juce::Colour textUnderMouse (0xff009eff), boxFill (0xffffffff), boxOutline (0xffadd8e6);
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

    const bool over = isMouseOver (true);
    auto picture = over && activeIcon.isValid() ? activeIcon : icon;
    if (picture.isNull())
        picture = findPicture (over ? activeIconId : iconId);
    g.setOpacity (1.0f);
    if (picture.isValid())
        g.drawImageAt (picture, iconX, (getHeight() - picture.getHeight()) / 2);

    const int arrowX = getWidth() - arrowMargin - arrowWidth;
    g.setColour (over ? textUnderMouse : text);
    g.setFont (font);
    drawText (g, ! isSet (day) ? placeholder : toText (day),
              textX, 0, arrowX - textX, getHeight(), juce::Justification::centredLeft, true);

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

    startTimer (modalCheckInterval);
    if (listener != nullptr)
        listener->dateBarClicked (*this);
    else
        openCalendar();
}

void CDateBar::timerCallback()
{
    // While a box is open the bar is not told that the mouse leaves.
    if (! isCurrentlyBlockedByAnotherModalComponent())
    {
        stopTimer();
        repaint();
    }
}

void CDateBar::openCalendar()
{
    if (onOpening)
        onOpening();
    const auto today = boost::gregorian::day_clock::local_day();
    // The calendar opens where a day can be chosen. While the placeholder is the choice, no day is marked beside it.
    auto shown = isSet (day) ? day : ! isSet (limits.latest) ? today : limits.latest;
    const auto marked = clearable ? day : shown;
    if (isSet (limits.earliest))                  // the other end of the range may have been moved past this one
        shown = juce::jmax (shown, limits.earliest);
    const auto monthsUntil = [] (Day from, Day to) { return 12 * (to.year() - from.year()) + to.month() - from.month(); };
    auto content = std::make_unique<CCalendar> (marked, clearable ? placeholder : juce::String());
    content->showMonth (shown);
    if (months)
        content->setMonthRange (*months);
    else if (isSet (limits.earliest) && isSet (limits.latest))
        content->setMonthRange ({ monthsUntil (limits.earliest, shown), monthsUntil (shown, limits.latest) });
    content->setDayLimits (limits);
    content->setAllowedDays (allowedDays);
    content->setExcludedDays (excludedDays);
    content->listener = this;
    calendar = content.get();

    box = CFixDockCallOutBox::launch (std::move (content), { .target = getScreenBounds().translated (0, boxOffset),
                                                             .placement = CallOut::belowFromLeft, .fill = boxFill, .outline = boxOutline });
    box->arrowLength = box->targetGap = 0;
    box->updatePosition();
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
