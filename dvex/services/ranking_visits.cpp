// 机构调研: visits of institutions to companies. On which days they come follows from the seed.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "market/Random.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
struct Visit { std::string code; int64_t day; int houses; const char* way; };

std::optional<Visit> visitOn (const Library& library, const std::string& code, uint64_t hash, int64_t day)
{
    constexpr std::array ways { "特定对象调研", "电话会议", "现场参观", "业绩说明会" };
    constexpr uint64_t kind = 0xd7, oneInDays = 150;
    const auto bits = market::mix (hash, library.settings.market.seed + kind, static_cast<uint64_t> (day));
    if (bits % oneInDays != 0)
        return {};
    return Visit { code, day, static_cast<int> (3 + (bits >> 16) % 60), ways[(bits >> 24) % ways.size()] };
}

// Of the latest days, newest first. They are told after the close.
std::vector<Visit> latestVisits (const Library& library, const std::vector<std::string>& codes, int days)
{
    std::vector<uint64_t> hashes;
    for (const auto& code : codes)
        hashes.push_back (market::hashText (code));
    std::vector<Visit> visits;
    const int last = market::dayNumber (library.exchange.now() - market::clock_times::close);
    for (int day = last; day > std::max (-1, last - days); --day)
        for (size_t i = 0; i < codes.size(); ++i)
            if (auto visit = visitOn (library, codes[i], hashes[i], market::midnightOf (day)); visit && library.exchange.wasListed (codes[i], visit->day))
                visits.push_back (std::move (*visit));
    return visits;
}
}

void rankVisits (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const int days = kind == "dy_new" ? 5 : 60;
    const auto visits = latestVisits (library, allShares (exchange), days);
    struct Sum { std::string code; int visits = 0, houses = 0; int64_t latest = 0; };
    std::map<std::string, Sum> sums;
    int houses = 0;
    for (const auto& visit : visits)
    {
        auto& sum = sums[visit.code];
        sum = { visit.code, sum.visits + 1, sum.houses + visit.houses, std::max (sum.latest, visit.day) };
        houses += visit.houses;
    }
    std::vector<Sum> order;
    for (const auto& [code, sum] : sums)
        order.push_back (sum);
    std::ranges::stable_sort (order, std::greater(), &Sum::houses);

    std::vector<std::string> codes;
    for (const auto& sum : order)
        codes.push_back (sum.code);
    const auto period = "近" + std::to_string (days) + "个交易日";
    table.facts = { { "接待调研的公司", std::to_string (order.size()) + "家", std::to_string (visits.size()) + "次调研" }, { "来访机构", std::to_string (houses) + "家次", "平均每次" + market::fixedText (visits.empty() ? 0 : 1.0 * houses / static_cast<double> (visits.size()), 0) + "家" },
                    shareFact (exchange, "来访最多", order.empty() ? nullptr : &order[0].code, order.empty() ? "" : std::to_string (order[0].houses) + "家机构") };
    table.picture = pictureOfIndustries (exchange, "接待调研最多的行业", codes);
    table.note = period + "，当日收盘后公布";
    const auto since = [&] (const std::string& code, int64_t day) { return known (Afterwards (exchange, code, days).untilNow (day)); };
    if (kind == "dy_new")
    {
        table.columns = { { "日期" }, { "机构数", Kind::number }, { "方式" }, { "至今涨跌", Kind::percent } };
        for (const auto& visit : visits)
            if (table.rows.size() < longestTable)
                table.rows.push_back (rowOf (exchange, visit.code, { market::dateText (visit.day), visit.houses, visit.way, since (visit.code, visit.day) }));
        table.note += visits.size() > longestTable ? "，列出最新的100次" : "";
        return;
    }
    table.columns = { { "机构数", Kind::number }, { "调研次数", Kind::number }, { "最近调研" }, { "此后涨跌", Kind::percent } };
    for (const auto& sum : order)
        if (table.rows.size() < longestTable)
            table.rows.push_back (rowOf (exchange, sum.code, { sum.houses, sum.visits, market::dateText (sum.latest), since (sum.code, sum.latest) }));
    table.note += limited (order.size(), "机构数最多");
}

Background backgroundOfVisits (Library& library, const std::string& code)
{
    constexpr size_t shown = 10;
    const auto visits = latestVisits (library, { code }, daysOfBackground);
    const Afterwards afterwards (library.exchange, code);
    FigureTable table;
    table.title = "近一年接待调研" + std::to_string (visits.size()) + "次";
    table.columns = { { "日期" }, { "机构数", Kind::number }, { "方式" }, { "5日后", Kind::percent } };
    for (const auto& visit : std::span (visits).first (std::min (shown, visits.size())))
        table.rows.push_back ({ {}, {}, {}, { market::dateText (visit.day), visit.houses, visit.way, known (afterwards.within5Days (visit.day)) } });
    return visits.empty() ? Background() : Background { table };
}
}
