#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <boost/date_time/gregorian/gregorian.hpp>

#include "tests/support/MessageLoop.h"
#include "widgets/Calendar.h"
#include "widgets/SkinColourIds.h"
#include "Mouse.h"

using testing::ElementsAre;

namespace
{
constexpr int previousMonth = 30, nextMonth = 280 - 30, previousYear = 15, nextYear = 280 - 15;      // x of the arrows

struct Choices : CCalendar::CListener
{
    void dateSelected (Day day) override { days.push_back (isSet (day) ? boost::gregorian::to_iso_string (day) : "none"); }
    void calendarClosed() override       { days.push_back ("closed"); }
    std::vector<std::string> days;
};

// Row 0 is the first week, column 0 Monday.
juce::Point<int> place (int row, int column) { return { column * 40 + 20, 45 + (row + 1) * 25 + 12 }; }

void clickArrow (CCalendar& calendar, int x)
{
    if (auto& button = findButtonAt (calendar, { x, 22 }); button.isEnabled())
        button.onClick();
}
}

TEST (Calendar, DaysStandUnderTheirWeekday)
{
    const struct { Day day; int row, column; std::string expected; } cases[] {
        { Day (2021, 2, 3), 0, 0, "20210201" }, { Day (2021, 2, 3), 3, 6, "20210228" }, { Day (2021, 2, 3), 4, 0, "" },
        { Day (2021, 5, 3), 0, 5, "20210501" }, { Day (2021, 5, 3), 0, 4, "" },         { Day (2021, 5, 3), 5, 0, "20210531" } };
    for (const auto& [day, row, column, expected] : cases)
    {
        CCalendar calendar (day);
        Choices choices;
        calendar.listener = &choices;
        click (calendar, place (row, column));
        EXPECT_EQ (choices.days, expected.empty() ? std::vector<std::string>() : std::vector { expected }) << day;
    }
}

TEST (Calendar, OnlyAllowedDaysReact)
{
    CCalendar calendar (Day (2021, 2, 3));
    Choices choices;
    calendar.listener = &choices;
    calendar.setDayLimits ({ .earliest = Day (2021, 2, 10), .latest = Day (2021, 2, 12) });
    click (calendar, place (1, 1));                      // 9th
    click (calendar, place (1, 2));
    calendar.setExcludedDays ({ Day (2021, 2, 11) });
    click (calendar, place (1, 3));
    calendar.setAllowedDays ({ Day (2021, 2, 12) });
    click (calendar, place (1, 4));
    auto& days = *findAt (calendar, place (1, 4));
    days.mouseUp (makeMouseEvent (days, {}, {}, {}));    // the press before it only closed a menu
    click (calendar, place (2, 0));
    EXPECT_THAT (choices.days, ElementsAre ("20210210", "20210212"));
}

TEST (Calendar, PagingStaysWithinTheMonths)
{
    CCalendar calendar (Day (2020, 3, 31));
    calendar.setMonthRange ({ .back = 4, .forward = 1 });
    const std::pair<int, Day> steps[] { { nextMonth, Day (2020, 4, 1) }, { nextMonth, Day (2020, 4, 1) }, { nextYear, Day (2020, 4, 1) },
                                        { previousYear, Day (2019, 11, 1) }, { previousMonth, Day (2019, 11, 1) }, { nextYear, Day (2020, 4, 1) } };
    for (const auto& [arrow, month] : steps)
    {
        clickArrow (calendar, arrow);
        EXPECT_EQ (calendar.getShownMonth(), month);
    }
}

TEST (Calendar, SizeHasRoomForTheClearButton)
{
    EXPECT_EQ (CCalendar (Day (2020, 5, 1)).getBounds(), juce::Rectangle<int> (280, 220));
    CCalendar calendar (Day (2020, 5, 1), "清除"_s);
    EXPECT_EQ (calendar.getBounds(), juce::Rectangle<int> (280, 260));

    Choices choices;
    calendar.listener = &choices;
    findButtonAt (calendar, { 140, 240 }).onClick();
    calendar.setVisible (false);
    EXPECT_THAT (choices.days, ElementsAre ("none", "closed"));
}

TEST (Calendar, MarksNoDayWhileTheFieldMeansAll)
{
    if (juce::Desktop::getInstance().getDisplays().displays.isEmpty())
        GTEST_SKIP() << "needs a display";

    CDateBar bar ("全部"_s);
    bar.setSize (150, 30);
    bar.clearable = true;
    bar.setDayLimits ({ .earliest = Day (2021, 2, 2), .latest = Day (2021, 2, 12) });
    for (const auto& day : { Day(), Day (2021, 2, 3), Day (2020, 11, 20) })
    {
        bar.setDay (day);
        click (bar, { 5, 5 });
        auto& calendar = dynamic_cast<CCalendar&> (*juce::Component::getCurrentlyModalComponent()->getChildComponent (0));
        EXPECT_EQ (calendar.getShownMonth(), Day (2021, 2, 1)) << "where a day can be chosen";
        EXPECT_EQ (findButtonAt (calendar, { 140, 240 }).isColourSpecified (skin::button::fill), isSet (day)) << "fainter beside a marked day";
        findButtonAt (calendar, { 140, 240 }).onClick();
        runMessageLoop (20);
    }
}
