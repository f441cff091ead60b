// Whether the listed companies could exist: size, profit, price and trade of a share fit each other and its industry.
#include "market_support.h"

#include <algorithm>
#include <iomanip>
#include <map>
#include <set>
#include <sstream>

using namespace market;
using namespace market_test;

namespace
{
struct Company_ { const v1::ObjInfo* info; std::string industry; v1::Dyna quote; std::shared_ptr<v1::Financial> figures; };

class MarketSizes : public ::testing::TestWithParam<uint64_t>
{
protected:
    MarketSizes()
    {
        for (const auto& code : exchange.findBlock ("qz_1_sec_8")->members)
        {
            Company_ company { exchange.find (code), {}, exchange.snapshot (code).quote, exchange.financial (code) };
            for (const auto* block : exchange.sectorsOf (code))
                if (block->kind == 4)
                    company.industry = block->name;
            amount += company.quote.amount;
            value += company.quote.totalValue;
            companies.push_back (std::move (company));
        }
    }

    void sortBy (double v1::Dyna::* figure) { std::ranges::sort (companies, std::greater(), [=] (const Company_& c) { return c.quote.*figure; }); }

    // What a trader would look through; shown when something is wrong with it.
    std::string listFirst (size_t count) const
    {
        std::ostringstream text;
        text << std::fixed << std::setprecision (2) << "code name industry price value/亿 amount/亿 turnover% PE ROE% margin%\n";
        for (size_t i = 0; i < count; ++i)
        {
            const auto& [info, industry, quote, figures] = companies[i];
            text << info->code << ' ' << info->name << ' ' << industry << ' '
                 << quote.last << ' ' << quote.totalValue / 1e8 << ' ' << quote.amount / 1e8 << ' ' << quote.turnover << ' '
                 << quote.pe << ' ' << (figures ? figures->roe : 0) << ' ' << (figures ? figures->netMargin : 0) << '\n';
        }
        return text.str();
    }

    const Exchange exchange { settingsAt ("2025-03-20 15:01:00", GetParam()) };      // whose latest reports cover nine months
    std::vector<Company_> companies;
    double amount = 0, value = 0;
};
} // namespace

TEST_P (MarketSizes, TheLargestAreThoseOneExpects)
{
    sortBy (&v1::Dyna::totalValue);
    SCOPED_TRACE (listFirst (20));
    const std::set<std::string> large { "银行", "保险", "证券", "白酒", "通信服务", "石油加工贸易", "煤炭开采", "电力" };
    std::set<std::string> found;
    for (size_t i = 0; i < 20; ++i)
    {
        found.insert (companies[i].industry);
        EXPECT_GT (companies[i].quote.pe, 0);
        EXPECT_TRUE (i >= 10 || large.contains (companies[i].industry)) << companies[i].info->name;
    }
    EXPECT_GE (found.size(), 5u);
    EXPECT_LT (companies[0].quote.totalValue, 0.05 * value);
    EXPECT_GT (companies[companies.size() / 2].quote.totalValue, 2e9);
}

TEST_P (MarketSizes, NoShareIsTheWholeTrade)
{
    sortBy (&v1::Dyna::amount);
    SCOPED_TRACE (listFirst (20));
    EXPECT_GT (companies[0].quote.amount, 0.004 * amount);
    EXPECT_LT (companies[0].quote.amount, 0.02 * amount);
    EXPECT_GT (amount, 0.007 * value);
    EXPECT_LT (amount, 0.025 * value);
    sortBy (&v1::Dyna::turnover);
    EXPECT_LT (companies[0].quote.turnover, 50);
    EXPECT_GT (companies[companies.size() / 2].quote.turnover, 0.7);
}

TEST_P (MarketSizes, CompaniesEarnWhatTheirIndustryDoes)
{
    std::map<std::string, std::array<std::vector<double>, 3>> industries;
    for (const auto& company : companies)
        if (const auto& f = company.figures)
        {
            auto& [margins, gross, returns] = industries[company.industry];
            margins.push_back (f->netMargin);
            gross.push_back (std::isnan (f->grossMargin) ? 0 : f->grossMargin);
            returns.push_back (f->roe);
            EXPECT_TRUE (! (f->grossMargin < f->netMargin) && std::abs (f->roe) < 60) << company.info->name;
        }
    const auto middle = [] (std::vector<double>& values)
    {
        std::ranges::nth_element (values, values.begin() + static_cast<std::ptrdiff_t> (values.size() / 2));
        return values[values.size() / 2];
    };
    const struct { const char* industry; double netMargin, grossMargin, yearlyReturn; } cases[] {
        { "银行", 38, 0, 11 }, { "白酒", 33, 75, 24 }, { "钢铁", 2, 7, 5 }, { "软件开发", 10, 55, 7 }, { "零售", 3, 26, 5 } };
    for (const auto& expected : cases)
    {
        auto& [margins, gross, returns] = industries[expected.industry];
        EXPECT_NEAR (middle (margins), expected.netMargin, 0.3 * expected.netMargin) << expected.industry;
        EXPECT_NEAR (middle (gross), expected.grossMargin, 0.25 * expected.grossMargin) << expected.industry;
        EXPECT_NEAR (middle (returns), 0.75 * expected.yearlyReturn, 0.4 * expected.yearlyReturn) << expected.industry;
    }
    for (const auto& company : companies)
        if (company.industry == "银行")
        {
            EXPECT_LT (std::abs (company.figures->profitGrowth), 40) << company.info->name;
        }
}

INSTANTIATE_TEST_SUITE_P (Market, MarketSizes, ::testing::Values (1, 5));

TEST (MarketOpening, WhatIsKnownBeforeTheFirstTrade)
{
    Exchange exchange (settingsAt ("2024-05-10 09:05:00"));
    const std::vector<std::string> codes { "SH600519", "SH600951" };         // one of them doesn't trade today
    EXPECT_TRUE (exchange.snapshot (codes[0]).isBeforeAuction);
    const auto before = exchange.changeCount (codes[0]);
    exchange.moveClock (parseTime ("2024-05-10 09:16:00"));
    EXPECT_NE (exchange.changeCount (codes[0]), before);
    for (const auto& code : codes)
    {
        const auto snapshot = exchange.snapshot (code);
        const auto& q = snapshot.quote;
        EXPECT_FALSE (snapshot.isBeforeAuction);
        EXPECT_EQ (q.last, 0);
        EXPECT_NEAR (q.limitUp, 1.1 * q.previousClose, 0.006);
        EXPECT_DOUBLE_EQ (q.totalValue, q.previousClose * q.totalShares);
        EXPECT_DOUBLE_EQ (q.circulatingValue, q.previousClose * q.circulatingShares);
    }
    for (const int field : { 34, 216, 217, 260, 261 })
        EXPECT_GT (exchange.fieldValues (codes, field)[0], 0) << field;
    for (const int field : { 33, 43, 199 })
        EXPECT_TRUE (std::isnan (exchange.fieldValues (codes, field)[0])) << field;
    EXPECT_GT (exchange.snapshot ("SH000001").quote.totalValue, 1e13);
}
