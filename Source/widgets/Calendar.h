// A month to pick a day from, and the date field that opens it.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>

#include <boost/date_time/gregorian/gregorian_types.hpp>
#include <juce_gui_basics/juce_gui_basics.h>

using Day = boost::gregorian::date;                      // Day() is no day
inline bool isSet (Day day) { return ! day.is_special(); }

Day toDay (int64_t seconds);                             // of a time since 1970; no day without a time
Day toDay (const juce::String& text);                    // "2024-05-10", perhaps with a time behind it; no day for a text without one
juce::String toText (Day day);                           // "2024-05-10"; empty for no day

struct DayRange                                          // an unset end does not limit
{
    Day earliest {}, latest {};
};

struct MonthRange                                        // how far one can page from the month shown first; below 0: without a limit
{
    int back = 0, forward = 0;
};

class CArrowBtn;
class CFixDockCallOutBox;
class CGregorianCalendar;
class CHvButton;

class CCalendar : public juce::Component
{
public:
    class CListener
    {
    public:
        virtual ~CListener() = default;
        virtual void dateSelected (Day /*day*/) {}       // no day: cleared
        virtual void calendarClosed() {}                 // hidden, or the box around it was closed
    };

    explicit CCalendar (Day initialDay = {}, const juce::String& clearText = {});   // no day: today's month. No text: no "clear" button
    ~CCalendar() override;

    void setMonthRange (MonthRange months);              // limits paging
    void setAllowedDays (const std::set<Day>& days);     // empty: every day
    void setExcludedDays (const std::set<Day>& days);
    void setDayLimits (DayRange days);

    CListener* listener = nullptr;

    void showMonth (Day month);                          // any day of it
    Day getShownMonth() const;                           // its first day

    void paint (juce::Graphics&) override;
    void resized() override;
    void visibilityChanged() override;

private:
    void turnPages (int months);                         // forwards, or backwards if it is negative

    Day earliestMonth { 1401, 1, 1 }, latestMonth { 9998, 12, 1 };       // that can be shown
    juce::Label title;
    std::unique_ptr<CArrowBtn> previousMonth, nextMonth, previousYear, nextYear;
    std::unique_ptr<CGregorianCalendar> grid;
    std::unique_ptr<CHvButton> clearButton;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR (CCalendar)
};

class CDateBar : public juce::Component, private CCalendar::CListener, private juce::Timer
{
public:
    class CListener
    {
    public:
        virtual ~CListener() = default;
        virtual void dateBarClicked (CDateBar& bar) = 0;
    };

    explicit CDateBar (const juce::String& placeholder);
    ~CDateBar() override;

    Day  getDay() const { return day; }
    void setDay (Day newDay);                            // reports nothing
    void setAllowedDays (const std::set<Day>& days);
    void setExcludedDays (const std::set<Day>& days);
    void setDayLimits (DayRange days);
    void setMonthRange (MonthRange months);
    void setColours (juce::Colour border, juce::Colour background, juce::Colour text);
    void setImages (const juce::Image& normal, const juce::Image& active);

    bool clearable = false;                              // the calendar offers the placeholder as a choice
    std::function<void()> onDateChanged;                 // by the user
    std::function<void()> onOpening;                     // before the calendar opens: other days may be allowed by now
    CListener* listener = nullptr;                       // set: the listener opens the calendar

    void paint (juce::Graphics&) override;
    void mouseEnter (const juce::MouseEvent&) override;
    void mouseExit (const juce::MouseEvent&) override;
    void mouseUp (const juce::MouseEvent&) override;

private:
    juce::Image getIcon (bool isLit) const;
    void openCalendar();
    std::unique_ptr<CCalendar> makeCalendar();
    Day getChosenOrLatestDay() const;
    Day getDayInFirstShownMonth() const;
    std::optional<MonthRange> getMonthRange (Day shownMonth) const;
    void dateSelected (Day newDay) override;
    void timerCallback() override;

    juce::String placeholder;
    Day day;
    std::set<Day> allowedDays, excludedDays;
    DayRange limits;
    std::optional<MonthRange> monthRangeOfOwner;
    juce::Colour border { juce::Colours::transparentWhite }, background { juce::Colours::black }, text { juce::Colours::white };
    juce::Image icon, activeIcon;                        // invalid: the skin's
    juce::Font font;
    juce::Component::SafePointer<CFixDockCallOutBox> calendarBox;
    juce::Component::SafePointer<CCalendar> calendar;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR (CDateBar)
};
