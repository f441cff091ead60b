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

// A paper, and what became of its share from the first close at which a reader could have bought, up to now.
struct Paper
{
    bool   counts() const { return day != 0; }
    double better() const { return change - market; }
    json::Value known (double value) const { return counts() ? json::Value (value) : noValue(); }
    std::string industryName() const { return industry != nullptr ? industry->name : ""; }

    Article article;
    const v1::stBlock* industry = nullptr;
    int64_t day = 0;                      // of that close; 0: there was no trade after it yet
    double  price = 0, last = 0;          // adjusted for what happened since
    double  change = 0, market = 0;       // percent; of the CSI 300 in the same time
    std::vector<double> leads;            // how far it was ahead of that index after 0, 1, 2 ... trading days, in percent
};

using Bars = std::vector<v1::HisQuote>;

void followUp (Paper& paper, const Bars& bars, const Bars& index)
{
    const auto closeOf = [] (const v1::HisQuote& bar) { return bar.time + market::clock_times::close; };
    const auto bought = std::ranges::find_if (bars, [&] (const v1::HisQuote& bar) { return closeOf (bar) >= paper.article.time; });
    if (bought == bars.end())
        return;
    const auto sameDay = std::ranges::find (index, bought->time, &v1::HisQuote::time);
    if (sameDay == index.end() || std::next (sameDay) == index.end())
        return;

    paper.day = bought->time;
    paper.price = bought->close;
    paper.last = bars.back().close;
    paper.change = 100 * (paper.last / paper.price - 1);
    paper.market = 100 * (index.back().close / sameDay->close - 1);
    for (auto day = sameDay; day != index.end(); ++day)
    {
        // The latest bar by then: suspended shares keep their price.
        const auto later = std::ranges::upper_bound (bought, bars.end(), day->time, {}, &v1::HisQuote::time);
        paper.leads.push_back (100 * (std::prev (later)->close / paper.price - day->close / sameDay->close));
    }
}

// Of so many trading days, newest first.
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
            followUp (paper, barsOf (paper.article.code), index);
        }
    });
    return papers;
}

// How many of them count, and how they did on average.
struct Record
{
    explicit Record (const std::vector<const Paper*>& papers)
    {
        for (const auto* paper : papers)
            if (paper->counts())
            {
                ++counted;
                rose += paper->change > 0;
                led += paper->better() > 0;
                change += paper->change;
                market += paper->market;
            }
        const double all = std::max (1, counted);
        change /= all;
        market /= all;
        rose *= 100 / all;
        led *= 100 / all;
    }

    int    counted = 0;
    double change = 0, market = 0;        // percent
    double rose = 0, led = 0;             // percent of the papers whose shares rose, and did better than the index
};

std::vector<const Paper*> pointersTo (const std::vector<Paper>& papers)
{
    std::vector<const Paper*> list;
    for (const auto& paper : papers)
        list.push_back (&paper);
    return list;
}

json::Array changesOf (const std::vector<const Paper*>& papers)
{
    json::Array changes;
    for (const auto* paper : papers)
        if (paper->counts())
            changes.add (paper->change);
    return changes;
}

// How far the shares were ahead of the index on average, so many trading days after that close, and how many papers are that old. Ends where
// fewer than half are: the others would tell of themselves.
json::Object courseOf (const std::vector<const Paper*>& papers)
{
    const auto enough = std::max<size_t> (4, static_cast<size_t> (std::ranges::count_if (papers, &Paper::counts)) / 2);
    json::Array leads, counts;
    for (size_t day = 0; ; ++day)
    {
        double sum = 0;
        size_t count = 0;
        for (const auto* paper : papers)
            if (day < paper->leads.size())
            {
                sum += paper->leads[day];
                ++count;
            }
        if (count < enough)
            break;
        leads.add (sum / static_cast<double> (count));
        counts.add (count);
    }
    return { { "leads", leads }, { "counts", counts } };
}

// What most of them are about.
json::Array industriesOf (const std::vector<const Paper*>& papers)
{
    constexpr size_t most = 4;
    json::Array industries;
    for (const auto& [name, count] : countNames (papers, &Paper::industryName) | std::views::take (most))
        industries.add (name);
    return industries;
}
}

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
                                { market::dateText (article.time), titleWithoutName (article), paper->industryName(), paper->known (paper->price),
                                  paper->known (paper->last), paper->known (paper->change), paper->known (paper->better()) } });
    }
    return table;
}

static json::Value adviserRecord (const std::string& name, const std::vector<const Paper*>& papers)
{
    const Record record (papers);
    return json::Object {
        { "name", name },
        { "house", papers.front()->article.source },
        { "industries", industriesOf (papers) },
        { "papers", papers.size() },
        { "rose", record.rose },
        { "led", record.led },
        { "change", record.change },
        { "market", record.market },
        { "changes", changesOf (papers) },
        { "course", courseOf (papers) },
        { "latest", tableOf (papers).toJson() } };
}

json::Value makeAdvisers (Library& library)
{
    constexpr int days = 60;
    const auto papers = latestPapers (library, days);
    std::map<std::string, std::vector<const Paper*>> authors;
    for (const auto& paper : papers)
        authors[paper.article.author].push_back (&paper);

    json::Array advisers;
    for (const auto& [name, own] : authors)
        advisers.add (adviserRecord (name, own));
    return json::Object { { "since", market::dateText (daysAgo (library.exchange, days - 1)) }, { "advisers", advisers } };
}

//======================================================================================================================
// "某某证券某某：标题。自05-10收盘上涨3.20%，同期沪深300下跌0.50%。"
static std::string reasonOf (const Paper& paper)
{
    const auto& article = paper.article;
    return article.source + article.author + "：" + titleWithoutName (article) + "。自" + market::dateText (paper.day).substr (5) + "收盘"
         + market::moveText (paper.change) + "，同期沪深300" + market::moveText (paper.market) + "。";
}

void rankPicks (Library& library, const std::string&, FigureTable& table)
{
    constexpr int days = 20;
    const auto papers = latestPapers (library, days);
    table.columns = { { "研报日期" }, { "机构" }, { "研究员" }, { "行业" }, { "起计价", Kind::price }, { "最新价", Kind::price }, { "至今涨跌", Kind::percent },
                      { "沪深300", Kind::percent }, { "相对沪深300", Kind::percent } };
    for (const auto& paper : papers)
    {
        if (! paper.counts())
            continue;
        const auto& article = paper.article;
        table.rows.push_back ({ article.code, article.name, article.link,
                                { market::dateText (article.time), article.source, article.author, paper.industryName(), paper.price, paper.last,
                                  paper.change, paper.market, paper.better() },
                                reasonOf (paper) });
    }

    const Record record (pointersTo (papers));
    table.facts = { { "研报", std::to_string (record.counted) + "篇", "近" + std::to_string (days) + "个交易日" },
                    percentFact ("平均涨跌", record.change),
                    percentFact ("同期沪深300", record.market),
                    { "上涨", market::fixedText (record.rose, 0) + "%", "的研报" },
                    { "跑赢沪深300", market::fixedText (record.led, 0) + "%", "的研报" } };
    table.note = "每篇研报自发布后首个收盘价计至今，前复权，下跌的同样计入。过往表现不预示未来。";
}

//======================================================================================================================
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
        card.add ("change", paper.known (paper.change));
        list.add (card);
    }
    return json::Object { { "since", market::dateText (daysAgo (library.exchange, days - 1)) }, { "papers", list } };
}
}
