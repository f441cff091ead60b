// The articles that a chart marks on its days.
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
    IKStock::GetKline ({ "SH600000", 5 }, 60, 0x7fffffff, [bars] (const norvek::GluedK& answer, Status) { bars.add (IKStock::to_none_kline (answer)); });
    ASSERT_TRUE (bars.waitFor (1));

    std::vector<size_t> counts;
    const auto days = bars.items().front();
    for (const auto& bar : days)
        if (const auto day = news.find (static_cast<uint64_t> (bar.time) * 1000); day != news.end())
            counts.push_back (day->second.size());
    EXPECT_EQ (counts.size(), 10u);
    EXPECT_EQ (std::count (counts.begin(), counts.end(), 3u), 1);

    control ("next v1::QZdata_getNews fail");
    EXPECT_TRUE (ask ("SH600000").empty());
    EXPECT_TRUE (ask ("SH999999").empty());
}
