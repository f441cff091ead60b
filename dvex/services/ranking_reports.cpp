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

// At least as many as the table shows. Day by day, as the rest of the year isn't needed.
std::vector<Article> newestPapers (const market::Articles& articles, int64_t until)
{
    constexpr int daysLookedBack = 365;
    std::vector<Article> papers;
    for (int64_t end = until + 1; papers.size() < longestTable && end > until - daysLookedBack * market::secondsPerDay; end -= market::secondsPerDay)
        std::ranges::move (articles.between (market::Subject::research, end - market::secondsPerDay, end), std::back_inserter (papers));
    return papers;
}

// "增持→买入" for a paper that rates its company higher than the one before did, else nothing.
std::string raiseOf (const Library& library, const Article& paper)
{
    const auto former = library.articles.formerPaper (paper.code, paper.time);
    if (former == 0)
        return {};
    const market::AnalystView before (library.exchange, paper.code, former), now (library.exchange, paper.code, paper.time);
    if (! before.hasReport() || now.rating() <= before.rating())
        return {};
    return std::string (nameOf (before.rating())) + "→" + nameOf (now.rating());
}

struct Raise { Article paper; std::string ratings; };
std::vector<Raise> newestRaises (const Library& library, int64_t until)
{
    constexpr int daysLookedBack = 60;
    const auto papers = library.articles.between (market::Subject::research, until - daysLookedBack * market::secondsPerDay, until + 1);
    std::vector<Raise> raises (papers.size());
    market::inParts (papers.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            raises[i] = { papers[i], raiseOf (library, papers[i]) };
    });
    std::erase_if (raises, [] (const Raise& raise) { return raise.ratings.empty(); });
    return raises;
}

std::vector<double> changesSince (const market::Exchange& exchange, const std::vector<Article>& papers)
{
    std::vector<double> changes (papers.size());
    market::inParts (papers.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            changes[i] = Afterwards (exchange, papers[i].code).untilNow (papers[i].time);
    });
    return changes;
}

// What became of their shares, and who or what stands out.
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

void rankReports (Library& library, const std::string& kind, FigureTable& table)
{
    const auto& exchange = library.exchange;
    const auto time = kind == "sd_reports" ? exchange.now() : Pool::find ("YanBaoCeLue")->stamp (library) / 1000;   // 研报策略 says when it was computed
    const char* title = "研报";
    std::vector<Article> papers;
    std::vector<std::string> ratings;                    // "增持→买入", where the table is of those that were raised
    if (kind == "yb_first")
    {
        title = "首次覆盖";
        papers = library.articles.firstPapers (time, longestTable);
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
    papers.resize (std::min (papers.size(), longestTable));

    auto changes = changesSince (exchange, papers);
    table.columns = { { "标题" }, { "机构" }, { "研究员" }, { "日期" }, { "至今涨跌", Kind::percent } };
    if (kind == "yb_up")
        table.columns.insert (table.columns.begin(), { "评级" });
    for (size_t i = 0; i < papers.size(); ++i)
    {
        const auto& paper = papers[i];
        std::vector<json::Value> cells { titleWithoutName (paper), paper.source, paper.author, market::dateText (paper.time), known (changes[i]) };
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
        table.rows.push_back (plainRow ({ market::dateText (paper.time), paper.source, paper.author, known (afterwards.untilNow (paper.time)) }));
    return { table };
}
}
