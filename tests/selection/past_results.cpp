// What earlier picks did, and the table of the last ones.
#include <boost/date_time/gregorian/formatters.hpp>

#include "tests/RankList/Lists.h"

#include "selection/LastResult.h"
#include "selection/PastResults.h"
#include "widgets/Bubble.h"

using library_test::callsOf;
using PastResults = ListTest;

namespace
{
juce::TableListBox& tableOf (CFormulaHistoryRecord& record) { return getChild<juce::TableListBox> (record); }

// Other rows take the mark away.
bool othersCome (CFormulaHistoryRecord& record, int milliseconds = 5000)
{
    tableOf (record).selectRow (0);
    return waitUntil ([&] { return tableOf (record).getNumSelectedRows() == 0; }, milliseconds);
}
}

TEST_F (PastResults, PagesComeFromOneAnswerUntilItIsUsedUp)
{
    CFormulaHistoryRecord record (PastResultsSource { .indicator = "趋势共振"_s });
    auto& pages = getChild<CPageNumberBar> (record);
    ASSERT_TRUE (waitUntil ([&] { return pages.getPageCount() > 14; }));
    EXPECT_EQ (tableOf (record).getRowContainingPosition (10, 28 + 14 * 28 + 5), 14);
    EXPECT_EQ (pages.getCurrentPage(), 1);
    const auto calls = [] { return callsOf ("qzxg::QZdata_getLiShiZhanJi").size(); };
    const auto before = calls();

    pages.setCurrentPage (13);
    EXPECT_EQ (pages.getCurrentPage(), 13);
    EXPECT_EQ (calls(), before);
    pages.setCurrentPage (14);
    EXPECT_TRUE (othersCome (record));
    EXPECT_EQ (calls(), before + 1);
}

// The page clicked last is the one that shows, however late those before it arrive.
TEST_F (PastResults, ALatePageDoesntPushAwayTheOneOnShow)
{
    CFormulaHistoryRecord record (PastResultsSource { .indicator = "趋势共振"_s });
    auto& pages = getChild<CPageNumberBar> (record);
    ASSERT_TRUE (waitUntil ([&] { return pages.getPageCount() > 14; }));
    for (const int last : { 2, 2 })                      // the second time it is still on show
    {
        library_test::control ("next qzxg::QZdata_getLiShiZhanJi delay=300");
        pages.setCurrentPage (14);
        pages.setCurrentPage (last);
        EXPECT_FALSE (othersCome (record, 600));
        EXPECT_EQ (pages.getCurrentPage(), last);
    }
}

TEST_F (PastResults, AFailureIsToldOnceHoweverOftenItIsRepeated)
{
    CFormulaHistoryRecord record (PastResultsSource { .indicator = "趋势共振"_s });
    auto& pages = getChild<CPageNumberBar> (record);
    ASSERT_TRUE (waitUntil ([&] { return pages.getPageCount() > 14; }));
    const auto isTold = []
    {
        const auto& desktop = juce::Desktop::getInstance();
        for (int i = 0; i < desktop.getNumComponents(); ++i)
            if (desktop.getComponent (i)->isVisible() && desktop.getComponent (i)->isAlwaysOnTop())
                return true;
        return false;
    };
    library_test::control ("next qzxg::QZdata_getLiShiZhanJi fail times=2");
    pages.setCurrentPage (14);
    ASSERT_TRUE (waitUntil (isTold));
    hideBubble();
    EXPECT_FALSE (waitUntil (isTold, 1800)) << "by the second failure, a second later";
    EXPECT_TRUE (othersCome (record));
}

TEST_F (PastResults, OnlyAConfirmedRangeOfAMonthCounts)
{
    CFormulaHistoryRecord record (PastResultsSource { .kind = ListKind::marginTrading });
    auto& start = getChild<CDateBar> (record);
    ASSERT_TRUE (waitUntil ([&] { return isSet (start.getDay()); }));
    const auto first = start.getDay();
    start.setDay (first + boost::gregorian::days (5));
    getChild<juce::ComboBox> (record).setSelectedId (3, juce::sendNotificationSync);
    ASSERT_TRUE (waitUntil ([&] { return tableOf (record).getHeader().getColumnName (4) == "3日最高涨幅"_s; }));
    const auto askedFrom = [] { return callsOf ("lrcl::getHistoryResult").back()["arguments"][1].toString(); };
    EXPECT_EQ (askedFrom(), juce::String (boost::gregorian::to_iso_extended_string (first)));

    getChild<CDateBar> (record, [&] (auto& bar) { return &bar != &start; }).setDay (Day (2024, 5, 9));
    for (const int day : { 9, 8 })                       // the latter is a day too many
    {
        start.setDay (Day (2024, 4, day));
        juce::MessageManager::callAsync ([] { juce::ModalComponentManager::getInstance()->cancelAllModalComponents(); });    // a refusal
        getChild<CHvButton> (record).onClick();
    }
    EXPECT_EQ (askedFrom(), "2024-04-09");
}

TEST (LastResult, WritesOneLineAShare)
{
    EXPECT_EQ (CLastSelectStockResult::writeRows ({ { "万科A", "SZ000002", "2020/08/03" }, { "浦发银行", "SH600000" } }),
               "万科A  ,SZ000002,2020/08/03\r\n浦发银行,SH600000\r\n"_s);
}
