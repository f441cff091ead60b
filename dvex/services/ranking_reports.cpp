// Research papers: the newest ones, and those with which a house begins to write about a company.
#include <algorithm>
#include <cmath>

#include "market/AnalystView.h"
#include "market/Parts.h"
#include "services/Pools.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Article;

// Day by day, as the rest of the year isn't needed.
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
    return before.hasReport() && now.rating() > before.rating() ? std::string (nameOf (before.rating())) + "→" + nameOf (now.rating()) : std::string();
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

// The name that most papers have in common.
template <typename Member> std::pair<std::string, int> mostFrequent (const std::vector<Article>& papers, Member member)
{
    std::map<std::string, int> counts;
    for (const auto& paper : papers)
        ++counts[paper.*member];
    const auto most = std::ranges::max_element (counts, {}, &std::pair<const std::string, int>::second);
    return most != counts.end() ? std::pair<std::string, int> (*most) : std::pair<std::string, int>();
}
}

void rankReports (Library& library, const std::string& kind, FigureTable& table)
{
    const bool isFirst = kind == "yb_first", isRaised = kind == "yb_up";
    const auto& exchange = library.exchange;
    const auto time = kind == "sd_reports" ? exchange.now() : Pool::find ("YanBaoCeLue")->stamp (library) / 1000;   // 研报策略 says when it was computed
    const auto raises = isRaised ? newestRaises (library, time) : std::vector<Raise>();
    auto papers = isFirst ? library.articles.firstPapers (time, longestTable) : isRaised ? std::vector<Article>() : newestPapers (library.articles, time);
    std::ranges::transform (raises, std::back_inserter (papers), &Raise::paper);
    papers.resize (std::min (papers.size(), longestTable));

    std::vector<double> changes (papers.size());
    market::inParts (papers.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            changes[i] = Afterwards (exchange, papers[i].code).untilNow (papers[i].time);
    });
    table.columns = { { "标题" }, { "机构" }, { "研究员" }, { "日期" }, { "至今涨跌", Kind::percent } };
    for (size_t i = 0; i < papers.size(); ++i)
        table.rows.push_back ({ papers[i].code, papers[i].name, papers[i].link, { titleWithoutName (papers[i]), papers[i].source, papers[i].author, market::dateText (papers[i].time), known (changes[i]) } });
    if (isRaised)
    {
        table.columns.insert (table.columns.begin(), { "评级" });
        for (size_t i = 0; i < papers.size(); ++i)
            table.rows[i].cells.insert (table.rows[i].cells.begin(), raises[i].ratings);
    }

    std::erase_if (changes, [] (double change) { return std::isnan (change); });
    const auto rising = std::ranges::count_if (changes, [] (double change) { return change > 0; });
    double sum = 0;
    for (const double change : changes)
        sum += change;
    const auto [share, papersOfShare] = mostFrequent (papers, &Article::code);
    const auto [house, papersOfHouse] = mostFrequent (papers, &Article::source);
    table.facts = { { isFirst ? "首次覆盖" : isRaised ? "评级上调" : "研报", std::to_string (papers.size()) + "篇", papers.empty() ? "" : "自" + dayText (papers.back().time) }, { "最多的机构", house, std::to_string (papersOfHouse) + "篇" } };
    if (! changes.empty())
    {
        table.facts.push_back ({ "发布后上涨", std::to_string (rising) + "篇", "共" + std::to_string (changes.size()) + "篇已有后续行情" });
        table.facts.push_back (percentFact ("平均涨跌", sum / static_cast<double> (changes.size())));
    }
    if (papersOfShare > 1)
        table.facts.push_back (shareFact (exchange, "写得最多的公司", &share, std::to_string (papersOfShare) + "篇"));
    table.note = "最新" + std::to_string (papers.size()) + "篇，截至" + dayText (time) + market::timeText (time).substr (11, 5);
    table.picture = pictureOfMoves ("研报发布后至今的涨跌", changes);
}

Background backgroundOfReports (Library& library, const std::string& code)
{
    constexpr size_t shown = 10;
    const auto papers = library.articles.ofSecurity (code, { market::Subject::research });
    const Afterwards afterwards (library.exchange, code);
    FigureTable table;
    table.title = "近一年" + std::to_string (papers.size()) + "篇研报，发布后的涨跌";
    table.columns = { { "日期" }, { "机构" }, { "研究员" }, { "至今", Kind::percent } };
    for (const auto& paper : std::span (papers).first (std::min (shown, papers.size())))
        table.rows.push_back ({ {}, {}, {}, { market::dateText (paper.time), paper.source, paper.author, known (afterwards.untilNow (paper.time)) } });
    return papers.empty() ? Background() : Background { table };
}
}
