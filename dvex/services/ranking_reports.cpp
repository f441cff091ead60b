// Research papers: the newest ones, and those with which a house begins to write about a company.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "market/AnalystView.h"
#include "market/Parts.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Article;

// At least as many research papers as the table shows, the newest first. They are read day by day, until there are enough.
std::vector<Article> newestPapers (const market::Articles& articles, int64_t until)
{
    constexpr int daysLookedBack = 365;
    std::vector<Article> papers;
    const int64_t earliest = until - daysLookedBack * market::secondsPerDay;
    int64_t end = until + 1;
    while (papers.size() < maxTableRows && end > earliest)
    {
        const int64_t begin = end - market::secondsPerDay;
        std::ranges::move (articles.between (market::Subject::research, begin, end), std::back_inserter (papers));
        end = begin;
    }
    return papers;
}

// Both ratings, as in "增持→买入", if a paper rates its company higher than the paper before. Otherwise an empty text.
std::string raisedRatingOf (const Library& library, const Article& paper)
{
    const auto formerTime = library.articles.dayOfFormerPaper (paper.code, paper.time);
    const bool isFirstPaper = formerTime == 0;
    if (isFirstPaper)
        return {};
    const market::AnalystView before (library.exchange, paper.code, formerTime), now (library.exchange, paper.code, paper.time);
    if (! before.hasReport() || now.rating() <= before.rating())
        return {};
    return std::string (nameOf (before.rating())) + "→" + nameOf (now.rating());
}

struct Raise { Article paper; std::string ratings; };    // ratings: "增持→买入"

// The papers of the last 60 days that rate their company higher than the paper before.
std::vector<Raise> newestRaises (const Library& library, int64_t until)
{
    constexpr int daysLookedBack = 60;
    const auto papers = library.articles.between (market::Subject::research, until - daysLookedBack * market::secondsPerDay, until + 1);
    std::vector<Raise> raises (papers.size());
    market::parallelForParts (papers.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            raises[i] = { papers[i], raisedRatingOf (library, papers[i]) };
    });
    std::erase_if (raises, [] (const Raise& raise) { return raise.ratings.empty(); });
    return raises;
}

// How each paper's share moved since the paper was published, in percent; NaN: it wasn't traded since.
std::vector<double> changesSince (const market::Exchange& exchange, const std::vector<Article>& papers)
{
    std::vector<double> changes (papers.size());
    market::parallelForParts (papers.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            changes[i] = Afterwards (exchange, papers[i].code).changeUntilNow (papers[i].time);
    });
    return changes;
}

// Adds the house with the most papers, how the shares moved since, and the company with the most papers. `changes` has no NaN.
void addFacts (const market::Exchange& exchange, const std::vector<Article>& papers, const std::vector<double>& changes, FigureTable& table)
{
    if (papers.empty())
        return;
    const auto [house, papersOfHouse] = countNames (papers, &Article::source).front();
    const auto [share, papersOfShare] = countNames (papers, &Article::code).front();
    table.facts.push_back ({ "最多的机构", house, std::to_string (papersOfHouse) + "篇" });
    if (! changes.empty())
    {
        const auto rising = std::ranges::count_if (changes, [] (double change) { return change > 0; });
        const double sum = std::accumulate (changes.begin(), changes.end(), 0.0);
        table.facts.push_back ({ "发布后上涨", std::to_string (rising) + "篇", "共" + std::to_string (changes.size()) + "篇已有后续行情" });
        table.facts.push_back (percentFact ("平均涨跌", sum / static_cast<double> (changes.size())));
    }
    if (papersOfShare > 1)
        table.facts.push_back (shareFact (exchange, "写得最多的公司", share, std::to_string (papersOfShare) + "篇"));
}
}

// Lists research papers: the first ones on a company (kind yb_first), those that raise a rating (yb_up), or the newest.
void rankReports (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    // 研报策略 is computed from time to time and shows the papers until then. The page sd_reports shows those until now.
    const auto time = kind == "sd_reports" ? exchange.now() : Pool::find ("YanBaoCeLue")->computedAt (library) / 1000;
    const char* title = "研报";
    std::vector<Article> papers;
    std::vector<std::string> ratings;                    // "增持→买入", where the table is of those that were raised
    if (kind == "yb_first")
    {
        title = "首次覆盖";
        papers = library.articles.firstPapers (time, maxTableRows);
    }
    else if (kind == "yb_up")
    {
        title = "评级上调";
        for (const auto& [paper, change] : newestRaises (library, time))
        {
            papers.push_back (paper);
            ratings.push_back (change);
        }
    }
    else
        papers = newestPapers (library.articles, time);
    papers.resize (std::min (papers.size(), maxTableRows));

    auto changes = changesSince (exchange, papers);
    table.columns = { { "标题" }, { "机构" }, { "研究员" }, { "日期" }, { "至今涨跌", Kind::percent } };
    if (kind == "yb_up")
        table.columns.insert (table.columns.begin(), { "评级" });
    for (size_t i = 0; i < papers.size(); ++i)
    {
        const auto& paper = papers[i];
        std::vector<json::Value> cells { titleWithoutName (paper), paper.source, paper.author, market::dateText (paper.time), orNull (changes[i]) };
        if (! ratings.empty())
            cells.insert (cells.begin(), ratings[i]);
        table.rows.push_back ({ paper.code, paper.name, paper.link, std::move (cells) });
    }

    std::erase_if (changes, [] (double change) { return std::isnan (change); });
    const auto count = std::to_string (papers.size()) + "篇";
    table.facts = { { title, count, papers.empty() ? "" : "自" + dayText (papers.back().time) } };
    addFacts (exchange, papers, changes, table);
    table.note = "最新" + count + "，截至" + dayText (time) + market::timeText (time).substr (11, 5);
    table.picture = pictureOfMoves ("研报发布后至今的涨跌", changes);
}

// A table for a share's page: the research papers of a year, and how the price moved after each.
Background backgroundOfReports (Library& library, const std::string& code)
{
    constexpr size_t shown = 10;
    const auto papers = library.articles.ofSecurity (code, { market::Subject::research });
    if (papers.empty())
        return {};
    const Afterwards afterwards (library.exchange, code);
    FigureTable table;
    table.title = "近一年" + std::to_string (papers.size()) + "篇研报，发布后的涨跌";
    table.columns = { { "日期" }, { "机构" }, { "研究员" }, { "至今", Kind::percent } };
    for (const auto& paper : papers | std::views::take (shown))
        table.rows.push_back (plainRow ({ market::dateText (paper.time), paper.source, paper.author,
                                          orNull (afterwards.changeUntilNow (paper.time)) }));
    return { table };
}
}
