// Research papers: who writes them, and how the shares that they are about have done since. All of them count, those that fell, too.
#include <algorithm>
#include <map>
#include <ranges>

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
    json::Value resultOrNone (double value) const { return hasResult() ? json::Value (value) : noValue(); }
    std::string industryName() const { return industry != nullptr ? industry->name : ""; }

    Article article;
    const v1::stBlock* industry = nullptr;
    int64_t firstDay = 0;                                // of that close; 0: no result yet
    double  firstClose = 0, latestClose = 0;             // adjusted for what happened since
    double  change = 0, indexChange = 0;                 // percent; the index is the CSI 300
    std::vector<double> dailyLeads;                      // how far the share was ahead of the index after 0, 1, 2 ... trading days, in percent
};

using Bars = std::vector<v1::HisQuote>;

// Finds out how the share of a paper did since, beside the index. A paper has no result until a trading day has followed the first close at
// which its readers could have bought.
void findResult (Paper& paper, const Bars& bars, const Bars& index)
{
    const auto closeOf = [] (const v1::HisQuote& bar) { return bar.time + market::clock_times::close; };
    const auto firstBar = std::ranges::find_if (bars, [&] (const v1::HisQuote& bar) { return closeOf (bar) >= paper.article.time; });
    if (firstBar == bars.end())
        return;
    const auto firstOfIndex = std::ranges::find (index, firstBar->time, &v1::HisQuote::time);
    if (firstOfIndex == index.end())
        return;
    const bool isLatestDay = std::next (firstOfIndex) == index.end();
    if (isLatestDay)
        return;

    paper.firstDay = firstBar->time;
    paper.firstClose = firstBar->close;
    paper.latestClose = bars.back().close;
    paper.change = 100 * (paper.latestClose / paper.firstClose - 1);
    paper.indexChange = 100 * (index.back().close / firstOfIndex->close - 1);
    for (auto day = firstOfIndex; day != index.end(); ++day)
    {
        // A suspended share has no bar on this day, and keeps the price of its latest one.
        const auto laterBar = std::ranges::upper_bound (firstBar, bars.end(), day->time, {}, &v1::HisQuote::time);
        const double shareGrowth = std::prev (laterBar)->close / paper.firstClose, indexGrowth = day->close / firstOfIndex->close;
        paper.dailyLeads.push_back (100 * (shareGrowth - indexGrowth));
    }
}

// The research papers of the latest trading days, newest first, each with what became of its share.
std::vector<Paper> latestPapers (Library& library, int days)
{
    const auto& exchange = library.exchange;
    const auto end = exchange.now() + market::secondsPerDay;
    const auto barsOf = [&] (const std::string& code)
    {
        return exchange.dayBars (code, static_cast<size_t> (days) + 1, end, market::Adjustment::forward);
    };
    std::vector<Paper> papers;
    for (auto& article : library.articles.between (Subject::research, daysAgo (exchange, days - 1), exchange.now() + 1))
        papers.push_back ({ std::move (article) });
    const auto index = barsOf ("SH000300");
    market::inParts (papers.size(), [&] (size_t, size_t first, size_t last)
    {
        for (auto& paper : std::span (papers).subspan (first, last - first))
        {
            paper.industry = exchange.industryOf (paper.article.code);
            findResult (paper, barsOf (paper.article.code), index);
        }
    });
    return papers;
}

// How the shares of some papers did on average. Papers without a result aren't counted.
struct Record
{
    explicit Record (const std::vector<const Paper*>& papers)
    {
        double changes = 0, indexChanges = 0;
        int rose = 0, wereAhead = 0;
        for (const auto* paper : papers)
            if (paper->hasResult())
            {
                ++counted;
                rose += paper->change > 0;
                wereAhead += paper->leadOverIndex() > 0;
                changes += paper->change;
                indexChanges += paper->indexChange;
            }
        const double all = std::max (1, counted);
        averageChange = changes / all;
        averageIndexChange = indexChanges / all;
        percentThatRose = rose * (100 / all);
        percentAheadOfIndex = wereAhead * (100 / all);
    }

    int    counted = 0;
    double averageChange = 0, averageIndexChange = 0;    // percent
    double percentThatRose = 0, percentAheadOfIndex = 0; // of the papers that are counted
};

std::vector<const Paper*> pointersTo (const std::vector<Paper>& papers)
{
    std::vector<const Paper*> list;
    for (const auto& paper : papers)
        list.push_back (&paper);
    return list;
}

// How far the share of each paper has risen or fallen since.
json::Array changesOf (const std::vector<const Paper*>& papers)
{
    json::Array changes;
    for (const auto* paper : papers)
        if (paper->hasResult())
            changes.add (paper->change);
    return changes;
}

// How far the shares of an adviser's papers were ahead of the index on average, after 0, 1, 2 ... trading days, and how many papers each average
// is made of. Recent papers have few days yet. So the averages end where fewer than half of the papers are left: these few say little of all.
json::Object courseOf (const std::vector<const Paper*>& papers)
{
    constexpr size_t fewest = 4;
    const auto withResult = static_cast<size_t> (std::ranges::count_if (papers, &Paper::hasResult));
    const auto enough = std::max (fewest, withResult / 2);
    json::Array averages, counts;
    for (size_t day = 0; ; ++day)
    {
        double sum = 0;
        size_t count = 0;
        for (const auto* paper : papers)
            if (day < paper->dailyLeads.size())
            {
                sum += paper->dailyLeads[day];
                ++count;
            }
        if (count < enough)
            break;
        averages.add (sum / static_cast<double> (count));
        counts.add (count);
    }
    return { { "leads", averages }, { "counts", counts } };
}

// The industries that most of the papers are about.
json::Array industriesOf (const std::vector<const Paper*>& papers)
{
    constexpr size_t most = 4;
    json::Array industries;
    for (const auto& [name, count] : countNames (papers, &Paper::industryName) | std::views::take (most))
        industries.add (name);
    return industries;
}
}

// The newest papers of one adviser, with what became of each share.
static FigureTable tableOf (const std::vector<const Paper*>& papers)
{
    constexpr size_t shown = 60;
    FigureTable table;
    table.columns = { { "日期" }, { "研报" }, { "行业" }, { "起计价", Kind::price }, { "最新价", Kind::price }, { "至今涨跌", Kind::percent },
                      { "相对沪深300", Kind::percent } };
    for (const auto* paper : papers | std::views::take (shown))
    {
        const auto& article = paper->article;
        table.rows.push_back ({ article.code, article.name, article.link,
                                { market::dateText (article.time), titleWithoutName (article), paper->industryName(),
                                  paper->resultOrNone (paper->firstClose), paper->resultOrNone (paper->latestClose),
                                  paper->resultOrNone (paper->change), paper->resultOrNone (paper->leadOverIndex()) } });
    }
    return table;
}

// One adviser: his house, what he writes about, and how the shares of his papers did.
static json::Value adviserRecord (const std::string& name, const std::vector<const Paper*>& papers)
{
    const Record record (papers);
    return json::Object {
        { "name", name },
        { "house", papers.front()->article.source },
        { "industries", industriesOf (papers) },
        { "papers", papers.size() },
        { "rose", record.percentThatRose },
        { "led", record.percentAheadOfIndex },
        { "change", record.averageChange },
        { "market", record.averageIndexChange },
        { "changes", changesOf (papers) },
        { "course", courseOf (papers) },
        { "latest", tableOf (papers).toJson() } };
}

// All who wrote research papers on the latest 60 trading days, each with his record.
json::Value makeAdvisers (Library& library)
{
    constexpr int days = 60;
    const auto papers = latestPapers (library, days);
    std::map<std::string, std::vector<const Paper*>> authors;
    for (const auto& paper : papers)
        authors[paper.article.author].push_back (&paper);

    json::Array advisers;
    for (const auto& [name, papersOfAuthor] : authors)
        advisers.add (adviserRecord (name, papersOfAuthor));
    return json::Object { { "since", market::dateText (daysAgo (library.exchange, days - 1)) }, { "advisers", advisers } };
}

//======================================================================================================================
// Why a share is in the list of picks, and how it did since:
// "某某证券某某：标题。自05-10收盘上涨3.20%，同期沪深300下跌0.50%。"
static std::string reasonOf (const Paper& paper)
{
    const auto& article = paper.article;
    return article.source + article.author + "：" + titleWithoutName (article) + "。自" + market::dateText (paper.firstDay).substr (5) + "收盘"
         + market::moveText (paper.change) + "，同期沪深300" + market::moveText (paper.indexChange) + "。";
}

// The shares that research papers of the latest 20 trading days are about, with what became of them. Those that fell are listed, too.
void rankPicks (Library& library, const std::string&, FigureTable& table)
{
    constexpr int days = 20;
    const auto papers = latestPapers (library, days);
    table.columns = { { "研报日期" }, { "机构" }, { "研究员" }, { "行业" }, { "起计价", Kind::price }, { "最新价", Kind::price }, { "至今涨跌", Kind::percent },
                      { "沪深300", Kind::percent }, { "相对沪深300", Kind::percent } };
    for (const auto& paper : papers)
    {
        if (! paper.hasResult())
            continue;
        const auto& article = paper.article;
        table.rows.push_back ({ article.code, article.name, article.link,
                                { market::dateText (article.time), article.source, article.author, paper.industryName(), paper.firstClose,
                                  paper.latestClose, paper.change, paper.indexChange, paper.leadOverIndex() },
                                reasonOf (paper) });
    }

    const Record record (pointersTo (papers));
    table.facts = { { "研报", std::to_string (record.counted) + "篇", "近" + std::to_string (days) + "个交易日" },
                    percentFact ("平均涨跌", record.averageChange),
                    percentFact ("同期沪深300", record.averageIndexChange),
                    { "上涨", market::fixedText (record.percentThatRose, 0) + "%", "的研报" },
                    { "跑赢沪深300", market::fixedText (record.percentAheadOfIndex, 0) + "%", "的研报" } };
    table.note = "每篇研报自发布后首个收盘价计至今，前复权，下跌的同样计入。过往表现不预示未来。";
}

//======================================================================================================================
// The research papers of the latest 20 trading days as cards: what each says, and how its share did since.
json::Value makePapers (Library& library)
{
    constexpr int days = 20;
    json::Array list;
    for (const auto& paper : latestPapers (library, days))
    {
        auto card = articleCard (paper.article);
        card.add ("thesis", titleWithoutName (paper.article));
        card.add ("industry", paper.industry != nullptr ? paper.industry->name : "其他");
        card.add ("isFirst", library.articles.isFirstPaper (paper.article));
        card.add ("change", paper.resultOrNone (paper.change));
        list.add (card);
    }
    return json::Object { { "since", market::dateText (daysAgo (library.exchange, days - 1)) }, { "papers", list } };
}
}
