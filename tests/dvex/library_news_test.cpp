// The articles that a chart marks on its days.
#include <dvex/market/Calendar.h>

#include "library_support.h"

using namespace library_test;

class NewsTest : public LibraryTest {};

TEST_F (NewsTest, standOnTradingDaysAndFailAsNothing)
{
    const auto ask = [] (const std::string& code)
    {
        const Received<v1::NewsOfDays> received;
        v1::QZdata_getNews (code, [received] (const std::string&, const v1::NewsOfDays& news) { received.add (news); });
        return received.waitFor (1) ? received.items()[0] : v1::NewsOfDays();
    };

    const auto news = ask ("SH600000");
    const Received<std::vector<v1::HisQuote>> bars;
    IKStock::GetKline ({ "SH600000", 5 }, 60, 0x7fffffff,
        [bars] (const norvek::GluedK& answer, Status) { bars.add (IKStock::to_none_kline (answer)); });
    ASSERT_TRUE (bars.waitFor (1));

    std::vector<size_t> counts;
    const auto days = bars.items().front();
    for (const auto& bar : days)
        if (const auto day = news.find (static_cast<uint64_t> (bar.time) * 1000); day != news.end())
            counts.push_back (day->second.size());
    EXPECT_EQ (counts.size(), 10u);
    EXPECT_EQ (std::count (counts.begin(), counts.end(), 3u), 1);

    // What was written on the holidays from 1 to 5 May stands on the next day with trade.
    const Received<Answer> notices;
    dvex::QZdata_getGongGao ({}, 1, [notices] (const std::string& text, const std::vector<std::string>&, Status status)
    {
        notices.add ({ text, status });
    }, 2000);
    ASSERT_TRUE (notices.waitFor (1));
    const auto rows = rowsOf (parsed (notices.items()[0].text)["data"]["list"]);
    const auto ofHoliday = std::find_if (rows.begin(), rows.end(), [] (const juce::var& row)
    {
        return row["date"].toString() > "2024-05-01" && row["date"].toString() < "2024-05-06";
    });
    ASSERT_NE (ofHoliday, rows.end());
    const auto missed = ask ((*ofHoliday)["secCode"].toString().toStdString());
    const auto resumed = missed.find (static_cast<uint64_t> (market::parseTime ("2024-05-06")) * 1000);
    ASSERT_NE (resumed, missed.end());
    EXPECT_EQ (resumed->second.front().first, (*ofHoliday)["title"].toString().toStdString());

    control ("next v1::QZdata_getNews fail");
    EXPECT_TRUE (ask ("SH600000").empty());
    EXPECT_TRUE (ask ("SH999999").empty());
}

TEST_F (NewsTest, listsComeInPagesThatJoin)
{
    const auto ask = [] (auto list, const std::vector<std::string>& codes, int page, int size)
    {
        const Received<Answer> received;
        list (codes, page, [received] (const std::string& text, const std::vector<std::string>&, Status status)
        {
            received.add ({ text, status });
        }, size);
        return received.waitFor (1) ? parsed (received.items()[0].text)["data"] : juce::var();
    };
    for (const auto list : { dvex::QZdata_getGongGao, dvex::QZdata_getYanBao })
    {
        const auto both = ask (list, {}, 1, 10), second = ask (list, {}, 2, 5);
        const auto all = rowsOf (both["list"]), rest = rowsOf (second["list"]);
        ASSERT_TRUE (all.size() == 10 && rest.size() == 5);
        EXPECT_GT (static_cast<int> (both["total"]), 500);
        for (size_t i = 0; i < rest.size(); ++i)
            EXPECT_EQ (rest[i]["id"], all[i + 5]["id"]);
        EXPECT_GE (all[0]["date"].toString().compare (all[9]["date"].toString()), 0);
        for (const auto& row : rowsOf (ask (list, { "SH600000" }, 1, 50)["list"]))
            EXPECT_EQ (row["secCode"].toString(), "SH600000");
    }
}

TEST_F (NewsTest, headlinesComeAgainWhenSomethingWasWritten)
{
    const Received<Answer> pushes;
    ssxw::subscribe (into (pushes));
    control ("clock 2024-05-10 10:30:30");
    EXPECT_FALSE (pushes.waitFor (1, milliseconds (300))) << "nothing new";

    control ("clock 2024-05-10 11:26:00");               // nothing is written in the next minutes
    ASSERT_TRUE (pushes.waitFor (1));
    const auto answer = parsed (parsed (answerOf (ssxw::get).text)["data"]["nodeContent"].toString().toStdString());
    EXPECT_EQ (parsed (pushes.items()[0].text)["ShangShiGongSiXinWen"]["1"]["xwbt"], answer["1"]["xwbt"]);
    ssxw::unsubscribe();
}
