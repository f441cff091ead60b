// Research papers: who writes them, and how the shares that they are about have done since. All of them count, those that fell, too.
#include <numeric>

#include "market/Parts.h"
#include "services/Rankings.h"

namespace service
{
namespace
{
using market::Article, market::Exchange, market::Subject;

// A research paper, and how its share did since: from the first close at which a reader could have bought it, up to now.
struct Paper
{
    bool   hasResult() const { return firstDay != 0; }                   // there was trade after that close
    double leadOverIndex() const { return change - indexChange; }
    json::Value resultOrNone (double value) const { return hasResult() ? json::Value (value) : json::null(); }
    std::string industryName() const { return industry != nullptr ? industry->name : ""; }

    Article article;
    const v1::stBlock* industry = nullptr;
    int64_t firstDay = 0;                                // of that close; 0: no result yet
    double  firstClose = 0, latestClose = 0;             // adjusted for what happened since
    double  change = 0, indexChange = 0;                 // percent; the index is the CSI 300
    std::vector<double> leadsByDay;                      // percent by which the share was ahead of the index after 0, 1, 2 ... trading days
};

using DayBars = std::span<const v1::HisQuote>;

// The days that closed at this time or later.
DayBars daysSince (int64_t time, DayBars days)
{
    const auto closesLater = [time] (const v1::HisQuote& day) { return day.time + market::clock_times::close >= time; };
    return { std::ranges::find_if (days, closesLater), days.end() };
}

DayBars daysUntil (int64_t lastDay, DayBars days) { return { days.begin(), std::ranges::upper_bound (days, lastDay, {}, &v1::HisQuote::time) }; }

// Compares a share with a stock index, which shows how the whole market does. Lists for each day how far the share is
// ahead by then (its "lead"), in percentage points. Both begin on the same day.
std::vector<double> compareWithIndex (DayBars share, DayBars index)
{
    std::vector<double> leads;
    for (const auto& day : index)
    {
        // If the share isn't traded on this day, its last price before still holds.
        const double latestPrice = daysUntil (day.time, share).back().close;

        // 1.1 stands for a growth of 10%.
        const double growthOfShare = latestPrice / share.front().close, growthOfIndex = day.close / index.front().close;
        leads.push_back (100 * (growthOfShare - growthOfIndex));
    }
    return leads;
}

// Finds out how the price of a share has moved since a research paper on it, and compares this with a stock index,
// which shows how the whole market has moved.
void findResult (Paper& paper, DayBars shareDays, DayBars indexDays)
{
    const auto share = daysSince (paper.article.time, shareDays);
    if (share.empty())
        return;
    const auto firstDay = share.front().time;
    const auto index = daysSince (firstDay, indexDays);

    // A change needs two days. The days of the index are counted, as a share isn't traded on every day.
    const bool isTooNew = index.size() < 2;
    if (isTooNew)
        return;

    paper.firstDay = firstDay;
    paper.firstClose = share.front().close;
    paper.latestClose = share.back().close;
    paper.change = 100 * (paper.latestClose / paper.firstClose - 1);
    paper.indexChange = 100 * (index.back().close / index.front().close - 1);
    paper.leadsByDay = compareWithIndex (share, index);
}

// The first of the latest trading days, which include today.
int64_t firstOfLatestDays (const Exchange& exchange, int days) { return tradingDaysAgo (exchange, days - 1); }

// The research papers of the latest trading days, newest first, each with what became of its share.
std::vector<Paper> latestPapers (Library& library, int days)
{
    const auto& exchange = library.exchange;
    const auto firstDay = firstOfLatestDays (exchange, days), tomorrow = exchange.now() + market::secondsPerDay;
    std::vector<Paper> papers;
    for (auto& article : library.articles.between (Subject::research, firstDay, tomorrow))
        papers.push_back ({ std::move (article) });

    const auto numDays = static_cast<size_t> (days);
    const auto readPrices = [&] (const std::string& code) { return exchange.dayBars (code, numDays, tomorrow, market::Adjustment::forward); };
    const auto pricesOfIndex = readPrices ("SH000300");
    market::parallelFor (papers.size(), [&] (size_t i)
    {
        auto& paper = papers[i];
        paper.industry = exchange.industryOf (paper.article.code);
        findResult (paper, readPrices (paper.article.code), pricesOfIndex);
    });
    return papers;
}

struct AverageResult
{
    int    countedPapers = 0;
    double change = 0, indexChange = 0;                  // percent
    double percentThatRose = 0, percentAheadOfIndex = 0; // of the counted papers
};

// How the shares of some papers did on average. Papers without a result aren't counted.
AverageResult averageResultOf (const std::vector<Paper>& papers)
{
    AverageResult average;
    int rose = 0, wereAhead = 0;
    for (const auto& paper : papers | std::views::filter (&Paper::hasResult))
    {
        ++average.countedPapers;
        average.change += paper.change;
        average.indexChange += paper.indexChange;
        rose += paper.change > 0 ? 1 : 0;
        wereAhead += paper.leadOverIndex() > 0 ? 1 : 0;
    }
    if (average.countedPapers == 0)
        return average;
    average.change /= average.countedPapers;
    average.indexChange /= average.countedPapers;
    average.percentThatRose = rose * (100.0 / average.countedPapers);
    average.percentAheadOfIndex = wereAhead * (100.0 / average.countedPapers);
    return average;
}

// How many percent the share of each paper has risen or fallen since. Papers without a result are left out.
json::Array changesSincePapers (const std::vector<Paper>& papers)
{
    json::Array changes;
    for (const auto& paper : papers | std::views::filter (&Paper::hasResult))
        changes.add (paper.change);
    return changes;
}

// Each research paper is about one share. Lists how far these shares were ahead of the stock index (their "lead") when
// `days` trading days had passed since the paper, in percentage points.
std::vector<double> leadsAfter (const std::vector<Paper>& papers, size_t days)
{
    std::vector<double> leads;
    for (const auto& paper : papers)
    {
        // For newer papers, that day is still to come.
        const bool isLeadKnown = days < paper.leadsByDay.size();
        if (isLeadKnown)
            leads.push_back (paper.leadsByDay[days]);
    }
    return leads;
}

// How many research papers an average must cover: half of those with a result, and at least 4.
int64_t fewestPapersForAverage (const std::vector<Paper>& papers)
{
    const auto papersWithResult = std::ranges::count_if (papers, &Paper::hasResult);
    return std::max<int64_t> (4, papersWithResult / 2);
}

// Lists the leads after 0, 1, 2 and more trading days. The list ends when too few papers are old enough for an average.
std::vector<std::vector<double>> leadsByDay (const std::vector<Paper>& papers)
{
    const auto fewestPapers = fewestPapersForAverage (papers);
    std::vector<std::vector<double>> days;
    auto leads = leadsAfter (papers, 0);
    while (std::ssize (leads) >= fewestPapers)
    {
        days.push_back (std::move (leads));
        leads = leadsAfter (papers, days.size());
    }
    return days;
}

// Each research paper is about one share. Computes how far these shares were ahead of the index on average (their
// "lead"), 0, 1, 2 and more trading days after their papers. The index shows how the whole market did.
json::Object averageLeadsOverIndex (const std::vector<Paper>& papers)
{
    json::Array averages, counts;
    for (const auto& leads : leadsByDay (papers))
    {
        const double sum = std::accumulate (leads.begin(), leads.end(), 0.0);
        averages.add (sum / static_cast<double> (leads.size()));
        counts.add (leads.size());
    }
    return { { "leads", averages }, { "counts", counts } };
}
}

// A table of an adviser's newest papers, with what became of each share. `papers` begins with the newest.
static FigureTable tableOfNewest (const std::vector<Paper>& papers)
{
    FigureTable table;
    table.columns = { { "日期" }, { "研报" }, { "行业" }, { "起计价", Kind::price }, { "最新价", Kind::price }, { "至今涨跌", Kind::percent },
                      { "相对沪深300", Kind::percent } };
    for (const auto& paper : papers | std::views::take (60))
    {
        const auto& article = paper.article;
        table.rows.push_back ({ article.code, article.name, article.link,
                                { market::dateText (article.time), titleWithoutName (article), paper.industryName(),
                                  paper.resultOrNone (paper.firstClose), paper.resultOrNone (paper.latestClose),
                                  paper.resultOrNone (paper.change), paper.resultOrNone (paper.leadOverIndex()) } });
    }
    return table;
}

// Tells a page about an adviser: an analyst who writes research papers, each on one share. Readers see what became of
// these shares, compared with a stock index, which shows how the whole market did.
static json::Value adviserRecord (const std::string& name, const std::vector<Paper>& papers)
{
    const auto average = averageResultOf (papers);

    // The industries that he writes about most often.
    constexpr int shownIndustries = 4;
    const json::Array industries (namesByFrequency (papers, &Paper::industryName) | std::views::take (shownIndustries) | std::views::keys);
    return json::Object {
        // The newest paper is the first. It names the research house that the analyst works for.
        { "name", name }, { "house", papers.front().article.source }, { "industries", industries }, { "papers", papers.size() },

        // In percent: how many shares rose, how many beat the index, and the average changes of shares and index.
        { "rose", average.percentThatRose }, { "led", average.percentAheadOfIndex }, { "change", average.change }, { "market", average.indexChange },

        // The change of each share, the average lead over the index from day to day, and a table of the newest papers.
        { "changes", changesSincePapers (papers) }, { "course", averageLeadsOverIndex (papers) }, { "latest", tableOfNewest (papers).toJson() } };
}

// All who wrote research papers on the latest 60 trading days, each with the results of his papers.
json::Value makeAdvisers (Library& library)
{
    constexpr int days = 60;
    std::map<std::string, std::vector<Paper>> papersByAuthor;
    for (auto& paper : latestPapers (library, days))
        papersByAuthor[paper.article.author].push_back (std::move (paper));

    json::Array advisers;
    for (const auto& [author, papers] : papersByAuthor)
        advisers.add (adviserRecord (author, papers));
    return json::Object { { "since", market::dateText (firstOfLatestDays (library.exchange, days)) }, { "advisers", advisers } };
}

// Who wrote about a share, and how it did since: "某某证券某某：标题。自05-10收盘上涨3.20%，同期沪深300下跌0.50%。"
static std::string reasonOf (const Paper& paper)
{
    const auto& article = paper.article;
    const auto firstDay = market::dateText (paper.firstDay).substr (5);          // without the year
    return article.source + article.author + "：" + titleWithoutName (article) + "。自" + firstDay + "收盘" + market::moveText (paper.change)
         + "，同期沪深300" + market::moveText (paper.indexChange) + "。";
}

// The figures above a table of research papers, each on one share: the number of papers, the average changes of their
// shares and of an index, and how many percent of the shares rose, or did better than the index.
static std::vector<FigureTable::Fact> factsOn (const std::vector<Paper>& papers, int tradingDays)
{
    // A fact is a title, a figure and a note, such as "papers", "12", "in the latest 20 trading days".
    const auto average = averageResultOf (papers);
    return { { "研报", std::to_string (average.countedPapers) + "篇", "近" + std::to_string (tradingDays) + "个交易日" },
             percentFact ("平均涨跌", average.change), percentFact ("同期沪深300", average.indexChange),
             { "上涨", market::fixedText (average.percentThatRose, 0) + "%", "的研报" },
             { "跑赢沪深300", market::fixedText (average.percentAheadOfIndex, 0) + "%", "的研报" } };
}

// Fills the table of "picks": the shares on which research houses have written a paper lately, and how their prices
// have changed since. The newest papers come first. The unused parameter is the name of the table.
void listPicks (Library& library, const std::string&, FigureTable& table)
{
    constexpr int tradingDays = 20;
    const auto papers = latestPapers (library, tradingDays);

    // The columns: date of the paper, research house, analyst, industry, first and latest price, change of the price,
    // change of an index of 300 large companies ("沪深300"), and by how much the share did better than this index.
    table.columns = { { "研报日期" }, { "机构" }, { "研究员" }, { "行业" }, { "起计价", Kind::price }, { "最新价", Kind::price }, { "至今涨跌", Kind::percent },
                      { "沪深300", Kind::percent }, { "相对沪深300", Kind::percent } };

    // Add a row for each paper, with its cells in the order of the columns. Changes count from the first close of trade
    // after a paper, so a paper has no result until the next trading day.
    for (const auto& paper : papers | std::views::filter (&Paper::hasResult))
    {
        const auto& article = paper.article;
        std::vector<json::Value> cells { market::dateText (article.time), article.source, article.author, paper.industryName(), paper.firstClose,
                                         paper.latestClose, paper.change, paper.indexChange, paper.leadOverIndex() };
        table.rows.push_back ({ article.code, article.name, article.link, std::move (cells), reasonOf (paper) });
    }

    table.facts = factsOn (papers, tradingDays);

    // Tells readers how the changes are counted, and that past changes promise nothing.
    table.note = "每篇研报自发布后首个收盘价计至今，前复权，下跌的同样计入。过往表现不预示未来。";
}

// Lists the research papers of the latest 20 trading days, and how the share that each is about has changed since.
json::Value makePapers (Library& library)
{
    constexpr int days = 20;
    json::Array list;
    for (const auto& paper : latestPapers (library, days))
    {
        auto card = articleCard (paper.article);
        card.add ("thesis", titleWithoutName (paper.article)).add ("industry", paper.industry != nullptr ? paper.industry->name : "其他");
        card.add ("isFirst", library.articles.isFirstPaper (paper.article)).add ("change", valueIf (paper.hasResult(), paper.change));
        list.add (card);
    }
    return json::Object { { "since", market::dateText (firstOfLatestDays (library.exchange, days)) }, { "papers", list } };
}
}
