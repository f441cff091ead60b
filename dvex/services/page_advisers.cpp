// Who writes research papers, and how the shares that they wrote about have done since: all of them, those that fell, too.
#include <algorithm>
#include <map>

#include "market/Parts.h"
#include "services/PageFigures.h"

namespace service
{
namespace
{
using market::Exchange;

constexpr size_t daysCounted = 60;

std::vector<v1::HisQuote> closesOf (const Exchange& exchange, const std::string& code)
{
    return exchange.bars (code, market::dayPeriod, daysCounted + 1, exchange.now() + market::secondsPerDay, market::Adjustment::forward, nullptr, 0);
}

// From the first close at which a reader could have bought, up to now.
struct Result { int64_t day = 0; double price = 0, change = 0, market = 0; };

Result resultOf (const Exchange& exchange, const market::Article& paper, const std::vector<v1::HisQuote>& index)
{
    const auto closesLater = [&] (const v1::HisQuote& bar) { return bar.time + market::clock_times::close >= paper.time; };
    const auto bars = closesOf (exchange, paper.code);
    const auto bought = std::ranges::find_if (bars, closesLater);
    if (bought == bars.end() || bought->time + market::clock_times::close > exchange.now())
        return {};
    const auto sameDay = std::ranges::find (index, bought->time, &v1::HisQuote::time);
    return { bought->time, bought->close, 100 * (bars.back().close / bought->close - 1), sameDay == index.end() ? 0 : 100 * (index.back().close / sameDay->close - 1) };
}

struct Record
{
    int papers = 0, counted = 0, rose = 0, better = 0;
    double change = 0, market = 0;        // sums
    std::vector<double> changes;          // each one, newest first
    std::map<std::string, int> industries, houses;
    FigureTable latest;
};

std::vector<std::string> mostFrequent (const std::map<std::string, int>& counts, size_t most)
{
    std::vector<std::pair<std::string, int>> order (counts.begin(), counts.end());
    std::ranges::stable_sort (order, std::greater(), &std::pair<std::string, int>::second);
    std::vector<std::string> names;
    for (size_t i = 0; i < std::min (most, order.size()); ++i)
        names.push_back (order[i].first);
    return names;
}
}

json::Value makeAdvisers (Library& library)
{
    using Kind = FigureTable::Kind;
    const auto& exchange = library.exchange;
    const auto start = market::midnightOf (std::max (0, market::dayNumber (exchange.currentDay()) - static_cast<int> (daysCounted) + 1));
    auto papers = library.articles.latest (market::Subject::research, 0, 5000).articles;
    std::erase_if (papers, [start] (const market::Article& paper) { return paper.time < start; });
    const auto index = closesOf (exchange, "SH000300");
    std::vector<Result> results (papers.size());
    market::inParts (papers.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            results[i] = resultOf (exchange, papers[i], index);
    });

    std::map<std::string, Record> advisers;
    for (size_t i = 0; i < papers.size(); ++i)
    {
        constexpr size_t shown = 100;
        const auto& paper = papers[i];
        const auto& result = results[i];
        auto& record = advisers[paper.author];
        const auto* industry = industryOf (exchange, paper.code);
        ++record.papers;
        ++record.houses[paper.source];
        if (industry != nullptr)
            ++record.industries[industry->name];
        if (result.day != 0)
        {
            ++record.counted;
            record.rose += result.change > 0;
            record.better += result.change > result.market;
            record.change += result.change;
            record.market += result.market;
            record.changes.push_back (result.change);
        }
        const auto known = [&] (double value) { return result.day != 0 ? json::Value (value) : json::raw ("null"); };
        if (record.latest.rows.size() < shown)
            record.latest.rows.push_back ({ paper.code, paper.name, paper.link, { market::dateText (paper.time), titleWithoutName (paper), industry != nullptr ? industry->name : "",
                                                                                  known (result.price), known (result.change), known (result.change - result.market) } });
    }

    json::Array list;
    for (auto& [name, record] : advisers)
    {
        const double counted = std::max (1, record.counted);
        record.latest.columns = { { "日期" }, { "研报" }, { "行业" }, { "起计价", Kind::price }, { "至今涨跌", Kind::percent }, { "相对沪深300", Kind::percent } };
        list.add (json::Object { { "name", name }, { "houses", json::Array (mostFrequent (record.houses, 1)) }, { "industries", json::Array (mostFrequent (record.industries, 4)) }, { "papers", record.papers },
                                 { "counted", record.counted }, { "rose", 100 * record.rose / counted }, { "better", 100 * record.better / counted }, { "change", record.change / counted },
                                 { "market", record.market / counted }, { "changes", json::Array (record.changes) }, { "latest", record.latest.toJson() } });
    }
    return json::Object { { "since", market::dateText (start) }, { "advisers", list } };
}
}
