// Rankings by what companies earn: 一致预期, what research expects of the running year, and 价值策略, a low price for a sound profit.
#include <algorithm>
#include <cmath>

#include "market/ArticleSchedule.h"
#include "market/Averages.h"
#include "market/Parts.h"
#include "market/Random.h"
#include "market/ShareFigures.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Exchange, market::fixedText, market::medianOf;
namespace fieldIds = market::fieldIds;

//======================================================================================================================
struct Forecast
{
    double raise() const { return growth - formerGrowth; }         // compared with the former forecast, in points; NaN: this is the first one

    std::string code;
    double growth = 0, formerGrowth = 0;                 // of the profit, percent
    double eps = 0;
    int    researchHouses = 0, year = 0;
};

// What research expects of each company whose profit will grow. Companies whose profit will at least triple are left out.
std::vector<Forecast> readForecasts (const Library& library)
{
    constexpr double growthLimit = 2;                    // 200%
    constexpr uint64_t saltOfHouses = 0xf0;              // so that other random figures of a share differ from this one
    const auto& exchange = library.exchange;
    const auto& all = allShareCodes (exchange);
    std::vector<Forecast> forecasts (all.size());
    market::parallelForParts (all.size(), [&] (size_t, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
        {
            const auto expected = newestForecastOf (exchange, all[i]);
            const bool isRanked = expected.growth > 0 && expected.growth < growthLimit;
            if (! isRanked)
                continue;
            // The number of research houses is drawn at random, but always the same for a share.
            const auto bits = market::randomBits (market::hashText (all[i]), library.settings.market.seed, saltOfHouses);
            const auto houseCount = static_cast<int> (2 + bits % (market::researchHouses.size() - 1));
            forecasts[i] = { all[i], 100 * expected.growth, 100 * expected.formerGrowth, expected.eps, houseCount, expected.year };
        }
    });
    std::erase_if (forecasts, [] (const Forecast& forecast) { return forecast.code.empty(); });
    return forecasts;
}

// A sentence on a share in the table: the expected growth, and how it differs from the former forecast.
std::string reasonOf (const Forecast& f)
{
    const auto text = std::to_string (f.researchHouses) + "家机构平均预期" + std::to_string (f.year) + "年净利润增长" + fixedText (f.growth, 2) + "%，";
    if (std::isnan (f.formerGrowth))
        return text + "这是对这一年的首次预期。";
    return text + "比上次" + (f.raise() > 0 ? "上调" : "下调") + fixedText (std::abs (f.raise()), 2) + "个百分点。";
}
}

// 一致预期 ranks shares by the profit growth that research expects. The kind yq_up lists only raised forecasts, the largest raise first.
void rankForecasts (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    auto forecasts = readForecasts (library);
    const auto raisedCount = std::ranges::count_if (forecasts, [] (const auto& f) { return f.raise() > 0; });
    const auto loweredCount = std::ranges::count_if (forecasts, [] (const auto& f) { return f.raise() < 0; });
    table.facts = { { "预期利润增长", std::to_string (forecasts.size()) + "只" },
                    { "比上次上调", std::to_string (raisedCount) + "只", "下调" + std::to_string (loweredCount) + "只" } };
    std::vector<double> growths;
    for (const auto& forecast : forecasts)
        growths.push_back (forecast.growth);

    const bool onlyRaised = kind == "yq_up";
    const std::string orderName = onlyRaised ? "上调最多" : "增速最高";
    if (onlyRaised)
        std::erase_if (forecasts, [] (const Forecast& f) { return ! (f.raise() > 0); });
    std::ranges::stable_sort (forecasts, std::greater(), [&] (const Forecast& f) { return onlyRaised ? f.raise() : f.growth; });
    if (forecasts.empty())
        table.facts.push_back (shareFact (exchange, orderName.c_str(), {}, {}));
    else
    {
        const auto& leader = forecasts[0];
        const auto note = onlyRaised ? "上调" + fixedText (leader.raise(), 2) + "个百分点" : market::signedPercent (leader.growth);
        table.facts.push_back (percentFact ("预期增速中位数", medianOf (growths)));
        table.facts.push_back (shareFact (exchange, orderName.c_str(), leader.code, note));
    }
    table.note = "按下一份年报的预期净利润，扭亏和增速200%以上的除外" + noteIfShortened (forecasts.size(), orderName);
    forecasts.resize (std::min (forecasts.size(), maxTableRows));
    const auto codes = codesOf (forecasts);
    table.picture = pictureOfIndustries (exchange, "表中各股来自的行业", codes);

    table.columns = { { "年度" }, { "预期净利增速", Kind::percent }, { "上次预期", Kind::percent }, { "调整（百分点）", Kind::points }, { "预期每股收益", Kind::price },
                      { "预期市盈率", Kind::price }, { "机构数", Kind::number } };
    const auto prices = exchange.fieldValues (codes, fieldIds::price), closes = exchange.fieldValues (codes, fieldIds::previousClose);
    for (size_t i = 0; i < forecasts.size(); ++i)
    {
        const auto& f = forecasts[i];
        const double price = prices[i] > 0 ? prices[i] : closes[i];              // not traded yet today: the last close
        table.rows.push_back (rowOf (exchange, f.code, { std::to_string (f.year), f.growth, orNull (f.formerGrowth), orNull (f.raise()), f.eps,
                                                         orNull (price / f.eps), f.researchHouses }, reasonOf (f)));
    }
}

//======================================================================================================================
namespace
{
struct SoundShare
{
    std::string code;
    double price, change, ratio, amount;                 // ratio: price to profit
    double profitability, debt;                          // percent
};

// Shares with a low ratio of price to profit and a high return on equity. The return is computed from the ratios, which cover the
// last four quarters. A report's own figure covers only the quarters since January.
std::vector<SoundShare> findSoundShares (const Exchange& exchange)
{
    const auto& all = allShareCodes (exchange);
    const auto ratios = exchange.fieldValues (all, fieldIds::pe), bookRatios = exchange.fieldValues (all, fieldIds::pb);
    constexpr double ratioLimit = 25, leastProfitability = 10;
    std::vector<std::string> cheap;
    std::vector<double> lowRatios, profitabilities;
    for (size_t i = 0; i < all.size(); ++i)
    {
        // Price to profit and price to book value give profit to book value, which is the return on equity.
        const double profitability = 100 * bookRatios[i] / ratios[i];
        const bool isCheap = ratios[i] > 0 && ratios[i] < ratioLimit;
        if (isCheap && profitability > leastProfitability)
        {
            cheap.push_back (all[i]);
            lowRatios.push_back (ratios[i]);
            profitabilities.push_back (profitability);
        }
    }
    std::vector<std::shared_ptr<v1::Financial>> figures (cheap.size());
    market::parallelForParts (cheap.size(), [&] (size_t, size_t first, size_t end)
    {
        for (size_t i = first; i < end; ++i)
            figures[i] = exchange.financial (cheap[i]);
    });

    const auto quotes = exchange.quotesOn (cheap, market::midnightOf (newestTradedDay (exchange)));      // before the opening: yesterday's
    std::vector<SoundShare> shares;
    for (size_t i = 0; i < cheap.size(); ++i)
        if (figures[i] != nullptr)
            shares.push_back ({ cheap[i], quotes[i].last, quotes[i].changePercent, lowRatios[i], quotes[i].amount, profitabilities[i],
                                figures[i]->debtRatio });
    std::ranges::stable_sort (shares, std::greater(), &SoundShare::amount);
    return shares;
}

double medianFigure (const std::vector<SoundShare>& shares, double SoundShare::*figure)
{
    std::vector<double> all;
    for (const auto& share : shares)
        all.push_back (share.*figure);
    return medianOf (all);
}
}

// 价值策略 lists shares with a low price for a sound profit, those with the largest turnover first.
void rankValues (Library& library, const std::string&, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto shares = findSoundShares (exchange);
    const int day = newestTradedDay (exchange);
    const auto nameOfDay = day < market::tradingDayNumber (exchange.currentDay()) ? dayText (market::midnightOf (day)) : nameOfToday (exchange);
    const auto count = std::to_string (shares.size()) + "只";
    table.facts = { { "入选", count } };
    if (! shares.empty())
    {
        const auto rising = std::ranges::count_if (shares, [] (const SoundShare& share) { return share.change > 0; });
        const auto falling = std::ranges::count_if (shares, [] (const SoundShare& share) { return share.change < 0; });
        table.facts.push_back ({ "市盈率中位数", fixedText (medianFigure (shares, &SoundShare::ratio), 2) });
        table.facts.push_back ({ "净资产收益率中位数", fixedText (medianFigure (shares, &SoundShare::profitability), 2) + "%", "近四季" });
        table.facts.push_back ({ nameOfDay + "上涨", std::to_string (rising) + "只", "下跌" + std::to_string (falling) + "只" });
    }
    table.note = (nameOfDay == "今日" ? "" : nameOfDay + "收盘时，") + "共" + count + noteIfShortened (shares.size(), "成交额最大");
    table.picture = pictureOfIndustries (exchange, "入选最多的行业", codesOf (shares));

    table.columns = { { "最新价", Kind::price }, { "涨跌幅", Kind::percent }, { "市盈率", Kind::price }, { "近四季净资产收益率", Kind::part },
                      { "资产负债率", Kind::part }, { "成交额", Kind::number } };
    for (const auto& share : shares | std::views::take (maxTableRows))
    {
        const bool isTraded = share.price > 0;
        table.rows.push_back (rowOf (exchange, share.code, { valueIf (isTraded, share.price), valueIf (isTraded, share.change), share.ratio,
                                                             share.profitability, share.debt, valueIf (share.amount > 0, share.amount) }));
    }
}

//======================================================================================================================
// A table for a share's page: what the company earned in former years, and what research expects of this year.
Background backgroundOfResults (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    constexpr int yearsRead = 6;                         // five are shown; the earliest is only compared with
    const auto reports = exchange.annualReports (code, yearsRead);      // newest first
    const auto expected = newestForecastOf (exchange, code);
    FigureTable table;
    table.title = "年度业绩";
    table.columns = { { "年度" }, { "营业收入", Kind::number }, { "净利润", Kind::number }, { "净利同比", Kind::percent } };
    if (expected.profit != 0 && ! reports.empty())
    {
        const auto year = std::to_string (reports[0].year + 1) + "预期";
        table.rows.push_back (plainRow ({ year, expected.income, expected.profit, orNull (100 * expected.growth) }));
    }
    for (size_t i = 0; i + 1 < reports.size(); ++i)
    {
        const auto& report = reports[i];
        const double formerProfit = reports[i + 1].profit, growth = 100 * (report.profit / formerProfit - 1);
        const bool hadNoLoss = formerProfit > 0 && report.profit > 0;
        table.rows.push_back (plainRow ({ std::to_string (report.year), report.income, report.profit, valueIf (hadNoLoss, growth) }));
    }
    if (table.rows.empty())
        return {};
    return { table };
}
}
