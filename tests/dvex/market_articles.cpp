// Articles: every place that shows one tells the same.
#include "market_support.h"

#include <dvex/market/Articles.h>

#include <map>
#include <set>

using namespace market;
using namespace market_test;

constexpr auto allSubjects = { Subject::news, Subject::announcement, Subject::research, Subject::focus, Subject::markets };

class MarketArticles : public ::testing::Test
{
protected:
    Exchange exchange { settingsAt ("2024-05-10 10:30:00") };
    Articles articles { exchange, 1 };
};

TEST_F (MarketArticles, EachIsFoundAgainByItsLink)
{
    for (const auto subject : allSubjects)
    {
        const auto part = articles.latest (subject, 10, 40);
        ASSERT_EQ (part.articles.size(), 40u);
        int64_t previous = exchange.now();
        for (const auto& article : part.articles)
        {
            EXPECT_LE (article.time, previous);
            previous = article.time;
            EXPECT_EQ (article.link.find ("10/xw/") != std::string::npos, subject == Subject::news);
            const auto found = articles.find ("/soft_news/info_3.0.html?url=" + article.link);
            ASSERT_TRUE (found) << article.link;
            EXPECT_EQ (found->title, article.title);
            EXPECT_EQ (found->time, article.time);
            EXPECT_FALSE (articles.passages (article).empty());
        }
    }
    for (const auto* wrong : { "", "x", "10/xw/24051116000001.html", "24051000000000", "99999999999999", "10/xw/123.html" })
        EXPECT_FALSE (articles.find (wrong)) << wrong;
}

// Before the opening, titles tell of the day before, then of the trade so far, and in the evening of the day.
TEST_F (MarketArticles, ATitleTellsOfTheTradeOfItsTime)
{
    std::map<std::string, int> compared;
    for (const auto& article : articles.latest (Subject::news, 0, 3000).articles)
        for (const std::string when : { "前一交易日", "盘中", "收" })
        {
            const auto day = beijingMidnight (article.time);
            const auto text = article.title.substr (std::min (article.title.size(), article.name.size() + when.size()));
            if (! article.title.starts_with (article.name + when) || ! (text.starts_with ("涨") || text.starts_with ("跌")))
                continue;
            const double change = std::stod (text.substr (3)) * (text.starts_with ("涨") ? 1 : -1);
            double expected = 0;
            if (when == "盘中")
            {
                const auto trade = exchange.minutes (article.code, day);
                for (const auto& minute : trade.minutes)
                    if (minute.time <= article.time)
                        expected = 100 * (minute.close / trade.head.previousClose - 1);
            }
            else
            {
                const auto bars = exchange.bars (article.code, 5, 2, when == "收" ? day + secondsPerDay : day, Adjustment::forward);
                expected = 100 * (bars[1].close / bars[0].close - 1);
                EXPECT_EQ (bars[1].time, allTradingDays()[static_cast<size_t> (dayNumber (when == "收" ? day : day - 1))]) << "suspended: " << article.title;
            }
            EXPECT_DOUBLE_EQ (change, std::round (expected * 100 + std::copysign (1e-6, expected)) / 100) << article.title;     // halves go up
            EXPECT_GE (std::abs (change), 2.99) << "worth a line";
            ++compared[when];
        }
    for (const auto* when : { "前一交易日", "盘中", "收" })
        EXPECT_GT (compared[when], 10) << when;

    for (const auto& article : articles.latest (Subject::markets, 0, 6).articles)
        EXPECT_EQ (beijingMidnight (article.time), exchange.currentDay()) << article.title;
}

TEST_F (MarketArticles, ATitleSaysWhichSectorItIsAbout)
{
    std::map<std::string, std::string> codes;
    for (const auto& article : articles.latest (Subject::focus, 0, 1000).articles)
        EXPECT_EQ (codes.emplace (article.title.substr (0, article.title.find ("板块")), article.code).first->second, article.code) << article.title;
}

TEST_F (MarketArticles, StayAsTheyWereWritten)
{
    std::map<std::string, std::vector<Passage>> texts;
    for (const auto* time : { "2024-05-10 10:30:00", "2024-05-10 18:00:00" })
    {
        exchange.moveClock (parseTime (time));
        for (const auto subject : allSubjects)
            for (const auto& article : articles.latest (subject, 0, 30).articles)
                texts[article.id] = articles.passages (article);
    }
    exchange.moveClock (parseTime ("2024-07-22 10:30:00"));                      // most shares went ex-rights meanwhile
    for (const auto& [id, text] : texts)
        EXPECT_EQ (articles.passages (*articles.find (id)), text) << articles.find (id)->title;
}

TEST_F (MarketArticles, TheFirstBankHasNewsOnTenOfSixtyDays)
{
    const auto days = exchange.tradingDays();
    const auto today = std::find (days.begin(), days.end(), exchange.currentDay());
    std::map<int64_t, int> items;
    for (const auto& article : articles.ofSecurity ("SH600000"))
        if (const auto day = beijingMidnight (article.time); day > *(today - 60))
            ++items[day];
    EXPECT_EQ (items.size(), 10u);
    EXPECT_EQ (std::count_if (items.begin(), items.end(), [] (const auto& day) { return day.second == 3; }), 1);
}

TEST_F (MarketArticles, OnlyWhatHasHappenedIsKnown)
{
    Exchange later { settingsAt ("2024-05-10 23:00:00") };
    Articles evening { later, 1 };
    const auto before = articles.latest (Subject::announcement, 0, 1), after = evening.latest (Subject::announcement, 0, 1);
    EXPECT_GT (after.total, before.total + 20);
    EXPECT_FALSE (articles.find (after.articles[0].id));

    std::set<std::string> researched;
    const auto month = exchange.now() - 30 * secondsPerDay;
    for (const auto& article : articles.latest (Subject::research, 0, 3000).articles)
        if (article.time >= month)
            researched.insert (article.code);
    const auto codes = articles.codesSince (Subject::research, month);
    EXPECT_EQ (std::set<std::string> (codes.begin(), codes.end()), researched);
}

TEST_F (MarketArticles, NothingIsWrittenAboutAShareBeforeItIsListed)
{
    for (const auto& code : sampleOfShares (exchange, 50))
    {
        const auto list = articles.ofSecurity (code, { Subject::news, Subject::announcement, Subject::research });
        EXPECT_TRUE (list.empty() || ! exchange.bars (code, dayPeriod, 1, list.back().time + secondsPerDay, Adjustment::none).empty()) << code;
    }
}
