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
struct Visit { std::string code; int64_t day; int institutions; const char* way; };

// Whether institutions visited a company on this day. That is drawn at random from the hash of its code, on average once in 150 days.
std::optional<Visit> visitOn (const Library& library, const std::string& code, uint64_t hash, int64_t day)
{
    constexpr std::array ways { "特定对象调研", "电话会议", "现场参观", "业绩说明会" };
    constexpr uint64_t saltOfVisits = 0xd7, oneInDays = 150;
    const auto bits = market::randomBits (hash, library.settings.market.seed + saltOfVisits, static_cast<uint64_t> (day));
    if (bits % oneInDays != 0)
        return {};
    const auto institutions = static_cast<int> (3 + (bits >> 16) % 60);
    return Visit { code, day, institutions, ways[(bits >> 24) % ways.size()] };
}

// The visits of the latest days, newest first. A day's visits are published after the close.
std::vector<Visit> latestVisits (const Library& library, const std::vector<std::string>& codes, int days)
{
    std::vector<uint64_t> hashes;
    for (const auto& code : codes)
        hashes.push_back (market::hashText (code));
    std::vector<Visit> visits;
    const int last = market::tradingDayNumber (library.exchange.now() - market::clock_times::close);
    for (int day = last; day > std::max (-1, last - days); --day)
        for (size_t i = 0; i < codes.size(); ++i)
        {
            auto visit = visitOn (library, codes[i], hashes[i], market::midnightOf (day));
            if (visit && library.exchange.wasListed (codes[i], visit->day))
                visits.push_back (std::move (*visit));
        }
    return visits;
}
}

// 机构调研 lists the newest visits of institutions to companies (kind dy_new), or the companies that most institutions visited.
void rankVisits (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const bool isNewest = kind == "dy_new";
    const int days = isNewest ? 5 : 60;
    const auto visits = latestVisits (library, allShareCodes (exchange), days);
    struct Sum { std::string code; int visits = 0, institutions = 0; int64_t latest = 0; };
    std::map<std::string, Sum> sums;
    int institutions = 0;
    for (const auto& visit : visits)
    {
        auto& sum = sums[visit.code];
        sum.code = visit.code;
        ++sum.visits;
        sum.institutions += visit.institutions;
        sum.latest = std::max (sum.latest, visit.day);
        institutions += visit.institutions;
    }
    std::vector<Sum> companies;
    for (const auto& [code, sum] : sums)
        companies.push_back (sum);
    std::ranges::stable_sort (companies, std::greater(), &Sum::institutions);

    const double average = visits.empty() ? 0 : 1.0 * institutions / static_cast<double> (visits.size());
    const auto most = companies.empty() ? Sum() : companies[0];
    table.facts = { { "接待调研的公司", std::to_string (companies.size()) + "家", std::to_string (visits.size()) + "次调研" },
                    { "来访机构", std::to_string (institutions) + "家次", "平均每次" + market::fixedText (average, 0) + "家" },
                    shareFact (exchange, "来访最多", most.code, std::to_string (most.institutions) + "家机构") };
    table.picture = pictureOfIndustries (exchange, "接待调研最多的行业", codesOf (companies));
    table.note = "近" + std::to_string (days) + "个交易日，当日收盘后公布";

    const auto changeSince = [&] (const std::string& code, int64_t day) { return orNull (Afterwards (exchange, code, days).changeUntilNow (day)); };
    if (isNewest)
    {
        table.columns = { { "日期" }, { "机构数", Kind::number }, { "方式" }, { "至今涨跌", Kind::percent } };
        for (const auto& [code, day, count, way] : visits | std::views::take (maxTableRows))
            table.rows.push_back (rowOf (exchange, code, { market::dateText (day), count, way, changeSince (code, day) }));
        table.note += visits.size() > maxTableRows ? "，列出最新的100次" : "";
        return;
    }
    table.columns = { { "机构数", Kind::number }, { "调研次数", Kind::number }, { "最近调研" }, { "此后涨跌", Kind::percent } };
    for (const auto& company : companies | std::views::take (maxTableRows))
        table.rows.push_back (rowOf (exchange, company.code, { company.institutions, company.visits, market::dateText (company.latest),
                                                               changeSince (company.code, company.latest) }));
    table.note += noteIfShortened (companies.size(), "机构数最多");
}

// A table for a share's page: the visits of institutions within a year, and how the price moved after each.
Background backgroundOfVisits (Library& library, const std::string& code)
{
    constexpr size_t shown = 10;
    const auto visits = latestVisits (library, { code }, daysOfBackground);
    if (visits.empty())
        return {};
    const Afterwards afterwards (library.exchange, code);
    FigureTable table;
    table.title = "近一年接待调研" + std::to_string (visits.size()) + "次";
    table.columns = { { "日期" }, { "机构数", Kind::number }, { "方式" }, { "5日后", Kind::percent } };
    for (const auto& visit : visits | std::views::take (shown))
        table.rows.push_back (plainRow ({ market::dateText (visit.day), visit.institutions, visit.way,
                                          orNull (afterwards.changeWithin5Days (visit.day)) }));
    return { table };
}
}
