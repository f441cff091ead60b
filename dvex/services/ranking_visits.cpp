// 机构调研: visits of institutions to companies. On which days they come follows from the seed.
#include <array>
#include <optional>

#include "market/Random.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
struct Visit { std::string code; int64_t day; int institutions; const char* way; };

// Makes up whether institutions visited a company on this day. The result is always the same for a company and a day.
std::optional<Visit> visitOn (const Library& library, const std::string& code, uint64_t hashOfCode, int64_t day)
{
    constexpr std::array ways { "特定对象调研", "电话会议", "现场参观", "业绩说明会" };
    constexpr uint64_t daysPerVisit = 150, fewestInstitutions = 3, mostInstitutions = 62;
    const auto seedOfVisits = library.settings.market.seed + 0xd7;
    const auto random = market::randomBits (hashOfCode, seedOfVisits, static_cast<uint64_t> (day));
    const auto otherBits = random >> 16, furtherBits = random >> 24;
    const bool isVisited = random % daysPerVisit == 0;
    if (! isVisited)
        return std::nullopt;
    const auto institutions = fewestInstitutions + otherBits % (mostInstitutions - fewestInstitutions + 1);
    return Visit { code, day, static_cast<int> (institutions), ways[furtherBits % ways.size()] };
}

// The visits of investors to these companies on the latest trading days, the newest first. A day's visits are published after the close.
std::vector<Visit> latestVisits (const Library& library, const std::vector<std::string>& codes, int days)
{
    std::vector<uint64_t> hashes;                        // of the codes, computed only once: the simulated visits are made up from these numbers
    for (const auto& code : codes)
        hashes.push_back (market::hashText (code));
    std::vector<Visit> visits;
    const int lastDay = market::tradingDayNumber (lastClosedDay (library.exchange)), firstDay = std::max (0, lastDay - days + 1);
    for (int day = lastDay; day >= firstDay; --day)
        for (size_t i = 0; i < codes.size(); ++i)
        {
            const auto midnight = market::midnightOf (day);
            const auto visit = visitOn (library, codes[i], hashes[i], midnight);
            if (visit && library.exchange.wasListed (codes[i], midnight))
                visits.push_back (*visit);
        }
    return visits;
}

struct VisitedCompany { std::string code; int visits = 0, institutions = 0; int64_t latestVisit = 0; };

// The companies of these visits. Those that most institutions came to are first.
std::vector<VisitedCompany> companiesOf (const std::vector<Visit>& visits)
{
    std::map<std::string, VisitedCompany> companies;
    for (const auto& visit : visits)
    {
        auto& company = companies[visit.code];
        company.code = visit.code;
        ++company.visits;
        company.institutions += visit.institutions;
        company.latestVisit = std::max (company.latestVisit, visit.day);
    }
    std::vector<VisitedCompany> mostVisitedFirst;
    std::ranges::copy (companies | std::views::values, std::back_inserter (mostVisitedFirst));
    std::ranges::stable_sort (mostVisitedFirst, std::greater(), &VisitedCompany::institutions);
    return mostVisitedFirst;
}

// Adds how many companies were visited, how many institutions came, and the most visited company, which is the first of `companies`.
void addSummary (const market::Exchange& exchange, const std::vector<Visit>& visits, const std::vector<VisitedCompany>& companies, FigureTable& table)
{
    int institutions = 0;
    for (const auto& visit : visits)
        institutions += visit.institutions;
    const double institutionsPerVisit = visits.empty() ? 0 : institutions / static_cast<double> (visits.size());
    const auto mostVisited = companies.empty() ? VisitedCompany() : companies.front();
    table.facts = { { "接待调研的公司", std::to_string (companies.size()) + "家", std::to_string (visits.size()) + "次调研" },
                    { "来访机构", std::to_string (institutions) + "家次", "平均每次" + market::fixedText (institutionsPerVisit, 0) + "家" },
                    shareFact (exchange, "来访最多", mostVisited.code, std::to_string (mostVisited.institutions) + "家机构") };
}

// Fills a table with visits of investors to companies in the last `days` trading days, and how the share prices have changed since.
void listVisits (const market::Exchange& exchange, const std::vector<Visit>& visits, int days, FigureTable& table)
{
    table.note += noteIfTooMany (visits.size(), "最新", "次");
    table.columns = { { "日期" }, { "机构数", Kind::number }, { "方式" }, { "至今涨跌", Kind::percent } };
    for (const auto& [code, day, institutions, way] : visits | std::views::take (maxTableRows))
        table.rows.push_back (rowOf (exchange, code, { market::dateText (day), institutions, way,
                                                       orNull (PriceHistory (exchange, code, days).changeSince (day)) }));
}

// Fills the table with companies that institutions (such as funds) visited in the last `days` trading days, and how the
// share prices have changed since the latest visit. `companies` begins with the one to which most institutions came.
void listCompanies (const market::Exchange& exchange, const std::vector<VisitedCompany>& companies, int days, FigureTable& table)
{
    table.note += noteIfTooMany (companies.size(), "机构数最多");
    table.columns = { { "机构数", Kind::number }, { "调研次数", Kind::number }, { "最近调研" }, { "此后涨跌", Kind::percent } };
    for (const auto& [code, visits, institutions, latestVisit] : companies | std::views::take (maxTableRows))
    {
        const auto dateOfLatestVisit = market::dateText (latestVisit);

        // No visit is older than `days`, so older prices aren't read. Right after a visit, the change is still unknown.
        const auto changeSinceVisit = orNull (PriceHistory (exchange, code, days).changeSince (latestVisit));
        table.rows.push_back (rowOf (exchange, code, { institutions, visits, dateOfLatestVisit, changeSinceVisit }));
    }
}
}

// Lists the latest visits of institutions to companies if the kind is "dy_new", and otherwise the companies to which most institutions came.
void rankVisits (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const bool mustListVisits = kind == "dy_new";
    const int days = mustListVisits ? 5 : 60;
    const auto visits = latestVisits (library, allShareCodes (exchange), days);
    const auto companies = companiesOf (visits);
    addSummary (exchange, visits, companies, table);
    table.picture = pictureOfIndustries (exchange, "接待调研最多的行业", codesOf (companies));
    table.note = "近" + std::to_string (days) + "个交易日，当日收盘后公布";
    if (mustListVisits)
        listVisits (exchange, visits, days, table);
    else
        listCompanies (exchange, companies, days, table);
}

// A table for a share's page: the visits of institutions within a year, and how the price moved after each.
Background backgroundOfVisits (Library& library, const std::string& code)
{
    constexpr size_t rowsShown = 10;
    const auto visits = latestVisits (library, { code }, daysOfBackground);
    if (visits.empty())
        return {};
    const PriceHistory prices (library.exchange, code);
    FigureTable table;
    table.title = "近一年接待调研" + std::to_string (visits.size()) + "次";
    table.columns = { { "日期" }, { "机构数", Kind::number }, { "方式" }, { "5日后", Kind::percent } };
    for (const auto& visit : visits | std::views::take (rowsShown))
        table.rows.push_back (plainRow ({ market::dateText (visit.day), visit.institutions, visit.way,
                                          orNull (prices.changeWithin5Days (visit.day)) }));
    return { table };
}
}
