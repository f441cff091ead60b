// Articles: every place that shows one tells the same.
#include "market_support.h"

#include <dvex/market/Articles.h>

#include <set>

using namespace market;
using namespace market_test;

class MarketArticles : public ::testing::Test
{
protected:
    Exchange exchange { settingsAt ("2024-05-10 10:30:00") };
    Articles articles { exchange, 1 };
};

TEST_F (MarketArticles, EachIsFoundAgainByItsLinkAndOnItsDay)
{
    for (const auto subject : { Subject::news, Subject::announcement, Subject::research, Subject::focus, Subject::markets })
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
            const auto day = articles.ofDay (article.code, article.time);
            EXPECT_TRUE (std::any_of (day.begin(), day.end(), [&] (const auto& a) { return a.id == article.id && a.title == article.title; }));
            EXPECT_FALSE (articles.paragraphs (article).empty());
        }
    }
    for (const auto* wrong : { "", "x", "10/xw/24051116000001.html", "24051000000000", "99999999999999", "10/xw/123.html" })
        EXPECT_FALSE (articles.find (wrong)) << wrong;
}

TEST_F (MarketArticles, WhatATitleSaysIsWhatTheBarsSay)
{
    int compared = 0;
    for (const auto& article : articles.latest (Subject::news, 0, 300).articles)
    {
        const auto place = article.title.find ("前一交易日");
        if (place == std::string::npos)
            continue;
        const auto bars = exchange.bars (article.code, 5, 2, beijingMidnight (article.time), Adjustment::forward);
        const auto text = article.title.substr (place + std::string ("前一交易日").size());
        const double change = std::stod (text.substr (3)) * (text.starts_with ("涨") ? 1 : -1);
        EXPECT_NEAR (change, 100 * (bars[1].close / bars[0].close - 1), 0.006) << article.title;
        ++compared;
    }
    EXPECT_GT (compared, 20);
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
