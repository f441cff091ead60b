// Research papers: the newest ones, and those with which a house begins to write about a company.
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
constexpr const char *tableOfNewest = "sd_reports", *tableOfRaisedRatings = "yb_up", *tableOfFirst = "yb_first", *poolOfPapers = "YanBaoCeLue";
int64_t lastScheduledUpdate (Library& library) { return Pool::find (poolOfPapers)->updateTime (library); }

// The newest research papers, as many as a table shows. They are read day by day, until there are enough.
std::vector<Article> newestPapers (const market::Articles& articles, int64_t until)
{
    constexpr int daysOfYear = 366;
    std::vector<Article> papers;
    int64_t end = until + 1;                             // not included
    for (int daysRead = 0; daysRead < daysOfYear && papers.size() < maxTableRows; ++daysRead)
    {
        const int64_t begin = end - market::secondsPerDay;
        std::ranges::move (articles.between (market::Subject::research, begin, end), std::back_inserter (papers));
        end = begin;
    }
    papers.resize (std::min (papers.size(), maxTableRows));
    return papers;
}

// If a research paper rates its company higher than the paper before, both ratings: "增持→买入". Otherwise an empty text.
std::string raisedRatingOf (const Library& library, const Article& paper)
{
    const auto dayOfFormerPaper = library.articles.dayOfLastPaper (paper.code, paper.time);
    const bool isFirstPaper = dayOfFormerPaper == 0;
    if (isFirstPaper)
        return {};
    const market::AnalystView former (library.exchange, paper.code, dayOfFormerPaper), present (library.exchange, paper.code, paper.time);
    if (! former.hasFinancialReport() || present.rating() <= former.rating())    // without a financial report, a paper gives no rating
        return {};
    return std::string (nameOf (former.rating())) + "→" + nameOf (present.rating());
}

// Research papers for the table, with a title for their number. `ratings` has "增持→买入" for each paper if the table is of raised ratings.
struct Selection { const char* title = ""; std::vector<Article> papers {}; std::vector<std::string> ratings {}; };

// In research papers, analysts advise investors whether to buy the shares of a company: this is its rating. Finds the
// papers of the last 60 days that rate their company higher than the paper before, as many as a table shows.
Selection selectRaisedRatings (const Library& library, int64_t until)
{
    // The newest paper comes first. A paper that appeared at the time `until` counts, too.
    const auto papers = library.articles.between (market::Subject::research, until - 60 * market::secondsPerDay, until + 1);

    // Several threads share the work. A raised rating is a text such as "增持→买入" ("add" → "buy"), all others are empty.
    std::vector<std::string> ratings (papers.size());
    market::parallelFor (papers.size(), [&] (size_t i) { ratings[i] = raisedRatingOf (library, papers[i]); });

    // The title says "raised ratings".
    Selection selection { "评级上调", {} };
    for (size_t i = 0; i < papers.size() && selection.papers.size() < maxTableRows; ++i)
        if (! ratings[i].empty())
        {
            selection.papers.push_back (papers[i]);
            selection.ratings.push_back (ratings[i]);
        }
    return selection;
}

// The papers of a table: those that raise a rating, the first ones on a company, or else the newest.
Selection selectPapers (const Library& library, const std::string& kind, int64_t until)
{
    if (kind == tableOfRaisedRatings)
        return selectRaisedRatings (library, until);
    if (kind == tableOfFirst)
        return { "首次覆盖", library.articles.firstPapers (until, maxTableRows) };
    return { "研报", newestPapers (library.articles, until) };
}

// Adds facts that stand above a table of research papers, in which analysts judge companies. `changes` says for each
// paper by how many percent the price of the company's share has changed since. NaN: that isn't known yet.
void addFacts (const market::Exchange& exchange, const Selection& selection, std::vector<double> changes, FigureTable& table)
{
    // How many papers there are, and since which day. The newest comes first, so the last one is the oldest.
    const auto& papers = selection.papers;
    const auto sinceOldest = papers.empty() ? "" : "自" + dayText (papers.back().time);
    table.facts.push_back ({ selection.title, std::to_string (papers.size()) + "篇", sinceOldest });
    if (papers.empty())
        return;

    // Who published most of them.
    const auto [publisher, papersOfPublisher] = namesByFrequency (papers, &Article::source).front();
    table.facts.push_back ({ "最多的机构", publisher, std::to_string (papersOfPublisher) + "篇" });

    // After how many papers the price rose, and how it changed on average.
    std::erase_if (changes, [] (double change) { return std::isnan (change); });
    if (! changes.empty())
    {
        const auto risingCount = std::ranges::count_if (changes, [] (double change) { return change > 0; });
        const double sumOfChanges = std::accumulate (changes.begin(), changes.end(), 0.0);
        table.facts.push_back ({ "发布后上涨", std::to_string (risingCount) + "篇", "共" + std::to_string (changes.size()) + "篇已有后续行情" });
        table.facts.push_back (percentFact ("平均涨跌", sumOfChanges / static_cast<double> (changes.size())));
    }

    // Which company most papers are about, unless there is only one on each.
    const auto [company, papersOnCompany] = namesByFrequency (papers, &Article::code).front();
    if (papersOnCompany > 1)
        table.facts.push_back (shareFact (exchange, "写得最多的公司", company, std::to_string (papersOnCompany) + "篇"));
}

// For each research paper: by how many percent the share price of the company that it is about has changed since it appeared.
std::vector<double> priceChangesSince (const std::vector<Article>& papers, const market::Exchange& exchange)
{
    std::vector<double> changes (papers.size());
    market::parallelFor (papers.size(), [&] (size_t i) { changes[i] = PriceHistory (exchange, papers[i].code).changeSince (papers[i].time); });
    return changes;
}

void listPapers (const std::vector<Article>& papers, const std::vector<double>& changes, FigureTable& table)
{
    table.columns = { { "标题" }, { "机构" }, { "研究员" }, { "日期" }, { "至今涨跌", Kind::percent } };
    for (size_t i = 0; i < papers.size(); ++i)
    {
        const auto& paper = papers[i];
        table.rows.push_back ({ paper.code, paper.name, paper.link,
                                { titleWithoutName (paper), paper.source, paper.author, market::dateText (paper.time), orNull (changes[i]) } });
    }
}

void addRatings (const std::vector<std::string>& ratings, FigureTable& table)
{
    table.columns.insert (table.columns.begin(), { "评级" });
    for (size_t i = 0; i < table.rows.size(); ++i)
        table.rows[i].cells.insert (table.rows[i].cells.begin(), ratings[i]);
}
}

// Fills a table of a web page with research papers, in which analysts judge companies, and with how the price of each
// company's share has changed since. `kindOfTable` decides which papers: the newest, for instance.
void rankReports (Library& library, const std::string& kindOfTable, FigureTable& table)
{
    // The table of the newest papers is always up to date. The others are updated once a day.
    const auto lastUpdate = kindOfTable == tableOfNewest ? library.exchange.now() : lastScheduledUpdate (library);
    const auto selection = selectPapers (library, kindOfTable, lastUpdate);
    const auto changes = priceChangesSince (selection.papers, library.exchange);
    listPapers (selection.papers, changes, table);

    // In a paper, the analyst rates the share, from "reduce" to "buy". One table lists papers with a better rating than
    // before, and shows both ratings.
    if (kindOfTable == tableOfRaisedRatings)
        addRatings (selection.ratings, table);

    addFacts (library.exchange, selection, changes, table);

    // The note says how many papers are listed, and up to which time.
    table.note = "最新" + std::to_string (selection.papers.size()) + "篇，截至" + dayText (lastUpdate) + market::clockText (lastUpdate);

    // The picture is a histogram of the price changes: after how many papers the price rose a little, after how many it
    // rose much, and so on.
    table.picture = pictureOfMoves ("研报发布后至今的涨跌", changes);
}

// When a user chooses a share in a list of research papers, this table appears beside the list. It shows which analysts
// wrote on the company within a year, and by how many percent the share price has changed since each paper.
Background backgroundOfReports (Library& library, const std::string& code)
{
    constexpr size_t rowsShown = 10;
    const auto papersOfLastYear = library.articles.ofSecurity (code, { market::Subject::research });
    if (papersOfLastYear.empty())
        return {};

    const PriceHistory prices (library.exchange, code);
    FigureTable table;
    table.title = "近一年" + std::to_string (papersOfLastYear.size()) + "篇研报，发布后的涨跌";
    table.columns = { { "日期" }, { "机构" }, { "研究员" }, { "至今", Kind::percent } };

    // The newest papers come first. The change since a very new one may still be unknown, which orNull() marks.
    for (const auto& paper : papersOfLastYear | std::views::take (rowsShown))
        table.rows.push_back (plainRow ({ market::dateText (paper.time), paper.source, paper.author, orNull (prices.changeSince (paper.time)) }));
    return { table };
}
}
