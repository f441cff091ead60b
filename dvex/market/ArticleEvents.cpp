// Announcements of what happens to companies: reports, dividends, suspensions, unusual movements, trades of executives, listings. They tell
// of the same events as the calendar, the rankings and F10.
#include <algorithm>
#include <array>
#include <utility>

#include "ArticleReporter.h"
#include "ArticleSchedule.h"
#include "Random.h"

namespace market
{
namespace
{
using Event = CompanyEvent::Kind;
constexpr int daysBeforeExRights = 5, daysBeforeSale = 16;               // trading days; a sale needs fifteen between the announcement and itself

int64_t daysLater (int64_t day, int count) { return midnightOf (dayNumber (day) + count); }

std::string sharesText (double shares)
{
    const double size = std::abs (shares);
    return size >= 1e8 ? fixedText (size / 1e8, 2) + "亿股" : fixedText (size / 1e4, std::fmod (size, 1e4) == 0 ? 0 : 2) + "万股";
}

// Who lost money, or earned far more or less than a year before, has to say so by the end of January, and for half a year by the middle of July.
bool isStriking (const Exchange& exchange, const std::string& code, int year, int quarter)
{
    constexpr double striking = 0.5;
    const auto now = exchange.figures().ofQuarter (code, year, quarter), before = exchange.figures().ofQuarter (code, year - 1, quarter);
    if (now == nullptr || before == nullptr)
        return false;
    const double profit = now->supplement()->netProfit, former = before->supplement()->netProfit;
    return profit <= 0 || former <= 0 || std::abs (profit / former - 1) >= striking;
}

struct Season { int year, quarter; int64_t first; int days; };           // in which previews appear
std::array<Season, 2> seasonsOf (int year)
{
    return { Season { .year = year - 1, .quarter = 4, .first = timeOfDate (year, 1, 12), .days = 20 },
             Season { .year = year, .quarter = 2, .first = timeOfDate (year, 7, 4), .days = 12 } };
}
int64_t previewDay (const std::string& code, const Season& season)
{
    const double place = std::sqrt (unitOf (mix (hashText (code), 0x9e, static_cast<uint64_t> (season.first))));
    return season.first + static_cast<int64_t> (place * season.days) * secondsPerDay;
}

YearFigures figuresOf (const v1::Financial& report)
{
    return { .profit = report.supplement()->netProfit, .income = report.supplement()->primeOperationIncome };
}

// What an executive announces to sell at most: a round number above what is sold in the end.
double plannedShares (const ExecutiveTrade& trade)
{
    const double more = 1 + 0.5 * unitOf (mix (hashText (trade.code), static_cast<uint64_t> (trade.day)));
    return std::ceil (std::abs (trade.shares) * more / 1e4) * 1e4;
}

struct Times { ArticleKind kind; int from, to; };        // hours
constexpr Times times[] {
    { ArticleKind::report, 7, 8 },
    { ArticleKind::suspension, 7, 8 },
    { ArticleKind::resumption, 7, 8 },
    { ArticleKind::listing, 7, 8 },
    { ArticleKind::results, 8, 9 },
    { ArticleKind::dividend, 16, 21 },
    { ArticleKind::swing, 16, 19 },
    { ArticleKind::executives, 16, 21 },
    { ArticleKind::preview, 16, 21 },
    { ArticleKind::executivesPlan, 16, 21 }
};

// What some days bring to one company, or to all of them (no code).
class EventPlan
{
public:
    EventPlan (const Exchange& itsExchange, const std::string& itsCode, int64_t firstDay, int64_t lastDay, Subject itsSubject,
               std::vector<Planned>& itsPlan)
        : exchange (itsExchange), code (itsCode), first (firstDay), last (lastDay), subject (itsSubject), plan (itsPlan) {}

    void addEvents() const;
    void addSwings() const;
    void addPreviews() const;
    void addExecutives() const;

private:
    void add (const std::string& share, int64_t day, ArticleKind kind) const;
    void addPreviews (const Season& season) const;

    const Exchange& exchange;
    const std::string& code;
    const int64_t first, last;
    const Subject subject;
    std::vector<Planned>& plan;
};

void EventPlan::add (const std::string& share, int64_t day, ArticleKind kind) const
{
    if (day < first || day > last || subjectOf (kind) != subject || hasOwnSchedule (share))
        return;
    const auto& [_, from, to] = *std::ranges::find (times, kind, &Times::kind);
    const auto bits = mix (hashText (share), static_cast<uint64_t> (day), static_cast<uint64_t> (kind));
    const auto minute = 60 * from + static_cast<int64_t> (bits % static_cast<uint64_t> (60 * (to - from)));
    plan.push_back ({ day + minute * 60, exchange.find (share), kind });
}

void EventPlan::addEvents() const
{
    for (const auto& event : exchange.events (first, daysLater (last, daysBeforeExRights), code))
        switch (event.kind)
        {
            case Event::exRights:   add (event.code, daysLater (event.day, -daysBeforeExRights), ArticleKind::dividend); break;
            case Event::listing:    add (event.code, event.day, ArticleKind::listing); break;
            case Event::suspension: add (event.code, event.day, ArticleKind::suspension); break;
            case Event::resumption: add (event.code, event.day, ArticleKind::resumption); break;
            case Event::report:
                add (event.code, event.day, ArticleKind::report);
                if (exchange.find (event.code)->type == securityTypes::share)
                    add (event.code, event.day, ArticleKind::results);
        }
}

void EventPlan::addSwings() const
{
    for (const auto& swing : exchange.buyers().swings (first, std::min (last, exchange.buyers().newestListedDay (exchange.now())), code))
        add (swing.code, swing.day, ArticleKind::swing);
}

void EventPlan::addPreviews() const
{
    for (int year = yearOf (first); year <= yearOf (last); ++year)
        for (const auto& season : seasonsOf (year))
            if (season.first <= last && season.first + season.days * secondsPerDay > first)
                addPreviews (season);
}

void EventPlan::addPreviews (const Season& season) const
{
    for (const auto& info : code.empty() ? std::span (exchange.securities()) : std::span (exchange.find (code), 1))
    {
        if (info.type != securityTypes::share && info.type != securityTypes::bShare)             // others have no results
            continue;
        const auto day = previewDay (info.code, season);
        if (day >= first && day <= last && isStriking (exchange, info.code, season.year, season.quarter))
            add (info.code, day, ArticleKind::preview);
    }
}

void EventPlan::addExecutives() const
{
    const auto& buyers = exchange.buyers();
    const auto end = daysLater (last, daysBeforeSale) + secondsPerDay - 1;
    std::pair<std::string, int64_t> former;
    for (const auto& trade : code.empty() ? buyers.executiveTrades (first, end) : buyers.executiveTradesOf (code, first, end))
    {
        const std::pair present (trade.code, trade.day);
        if (present == former)                           // several of a company traded on one day, which is told once
            continue;
        former = present;
        add (trade.code, trade.day, ArticleKind::executives);
        if (trade.shares < 0)
            add (trade.code, daysLater (trade.day, -daysBeforeSale), ArticleKind::executivesPlan);
    }
}
} // namespace

void planEvents (const Exchange& exchange, const std::string& code, int64_t first, int64_t last, Subject subject, std::vector<Planned>& out)
{
    const EventPlan plan (exchange, code, first, last, subject, out);
    if (subject == Subject::news || subject == Subject::announcement)
        plan.addEvents();
    if (subject != Subject::announcement)
        return;
    plan.addSwings();
    plan.addPreviews();
    plan.addExecutives();
}

void Reporter::tellEvent()
{
    const auto day = beijingMidnight (article.time);
    tell ("exchange", about.code.starts_with ("SH") ? "上海证券交易所" : "深圳证券交易所");
    if (kind == ArticleKind::listing)
        return tellListing();
    if (kind == ArticleKind::swing)
        return tellSwing();
    if (kind == ArticleKind::preview)
        return tellPreview (monthNumber (day) % 12 == 0 ? 4 : 2);            // in January of the year, in July of its first half
    if (kind == ArticleKind::executives || kind == ArticleKind::executivesPlan)
        return tellExecutives (kind == ArticleKind::executives ? day : daysLater (day, daysBeforeSale));

    struct Teller { ArticleKind kind; Event event; void (Reporter::*tell) (const CompanyEvent& event); };
    constexpr Teller tellers[] {
        { ArticleKind::report, Event::report, &Reporter::tellReport },
        { ArticleKind::results, Event::report, &Reporter::tellReport },
        { ArticleKind::dividend, Event::exRights, &Reporter::tellDividend },
        { ArticleKind::suspension, Event::suspension, &Reporter::tellSuspension },
        { ArticleKind::resumption, Event::resumption, &Reporter::tellSuspension }
    };
    const auto& teller = *std::ranges::find (tellers, kind, &Teller::kind);
    const auto eventDay = kind == ArticleKind::dividend ? daysLater (day, daysBeforeExRights) : day;
    for (const auto& event : exchange.events (eventDay, eventDay, about.code))
        if (event.kind == teller.event)
            (this->*teller.tell) (event);
}

v1::Dyna Reporter::quoteOn (int64_t day) const { return exchange.quotesOn (std::vector { about.code }, day)[0]; }

//======================================================================================================================

// The figures of F10, beside those of the same quarter a year before.
void Reporter::tellReport (const CompanyEvent& event)
{
    constexpr std::array names { "第一季度报告", "半年度报告摘要", "第三季度报告", "年度报告摘要" };
    constexpr std::array shortNames { "一季报", "半年报", "三季报", "年报" };
    constexpr std::array spans { "一季度", "上半年", "前三季度", "" };
    constexpr std::array ends { "3月31日", "6月30日", "9月30日", "12月31日" };
    const auto quarter = static_cast<size_t> (event.quarter - 1);
    const auto year = std::to_string (event.year) + "年";
    const auto now = exchange.figures().ofQuarter (about.code, event.year, event.quarter);
    const auto before = exchange.figures().ofQuarter (about.code, event.year - 1, event.quarter);
    if (now == nullptr || before == nullptr)
        return;
    const auto &result = *now->supplement(), &former = *before->supplement();
    before->basicEps = former.netProfit / now->totalShares;              // bonus shares count for both years
    tell ("report", year + names[quarter]);
    tell ("shortReport", year + shortNames[quarter]);
    tell ("end", year + ends[quarter]);
    tellGrowth (event.quarter == 4 ? year : spans[quarter], figuresOf (*now), figuresOf (*before));
    facts.mark ("audited", event.quarter == 4);
    tell ("assets", moneyText (now->totalAssets));
    tell ("equity", moneyText (now->equity));
    tell ("debt", percentText (now->debtRatio));
    tell ("eps", fixedText (now->basicEps, 2));
    tell ("roe", fixedText (now->roe, 2) + "%");

    // Of most companies nobody but their shareholders wants to know.
    constexpr double large = 2e9, striking = 50;
    facts.mark ("results");
    const bool isLoss = result.netProfit <= 0 || former.netProfit <= 0;
    facts.mark ("company", isLoss || result.netProfit >= large || std::abs (result.netProfit / former.netProfit - 1) * 100 >= striking);

    Exhibit table { .columns = { "项目", "本报告期", "上年同期", "同比" } };
    const auto add = [&] (const char* name, const std::string& current, const std::string& past, const Exhibit::Cell& change)
    {
        table.rows.push_back ({ {}, { { name }, { current }, { past }, change } });
    };
    const auto growthCell = [] (double current, double past)
    {
        return current > 0 && past > 0 ? changeCell (100 * (current / past - 1)) : Exhibit::Cell { "--" };
    };
    const auto addMoney = [&] (const char* name, double current, double past)
    {
        add (name, moneyCell (current).text, moneyCell (past).text, growthCell (current, past));
    };
    const auto addPart = [&] (const char* name, double current, double past)
    {
        const double points = current - past;
        const auto change = (points >= 0.005 ? "+" : "") + fixedText (points, 2) + "个百分点";
        add (name, fixedText (current, 2) + "%", fixedText (past, 2) + "%", { change, points });
    };
    addMoney ("营业收入", result.primeOperationIncome, former.primeOperationIncome);
    addMoney ("归属于上市公司股东的净利润", result.netProfit, former.netProfit);
    add ("基本每股收益", fixedText (now->basicEps, 2) + "元", fixedText (before->basicEps, 2) + "元", growthCell (now->basicEps, before->basicEps));
    addPart ("净资产收益率", now->roe, before->roe);
    if (std::abs (now->grossMargin - before->grossMargin) > 0)            // banks have none
        addPart ("毛利率", now->grossMargin, before->grossMargin);
    addPart ("净利率", now->netMargin, before->netMargin);
    addMoney ("总资产", now->totalAssets, before->totalAssets);
    addMoney ("归属于上市公司股东的净资产", now->equity, before->equity);
    facts.show ("report", std::move (table));
}

// A range around what the report will say.
void Reporter::tellPreview (int quarter)
{
    const int year = yearOf (article.time) - (quarter == 4 ? 1 : 0);
    const auto now = exchange.figures().ofQuarter (about.code, year, quarter);
    const auto before = exchange.figures().ofQuarter (about.code, year - 1, quarter);
    if (now == nullptr || before == nullptr)
        return;
    const auto &result = *now->supplement(), &former = *before->supplement();
    const auto name = std::to_string (year) + "年";
    tellGrowth (quarter == 4 ? name : "上半年", figuresOf (*now), figuresOf (*before));
    const double size = std::abs (result.netProfit);
    const double step = std::pow (10, std::floor (std::log10 (std::max (size, 1e6))) - 1);               // two digits are given
    const double low = std::floor (size * (0.96 - 0.05 * part (30)) / step) * step;
    const double high = std::ceil (size * (1.04 + 0.05 * part (31)) / step) * step;
    facts.mark ("preview");
    tell ("period", name + (quarter == 4 ? "年度" : "半年度"));
    tell ("until", quarter == 4 ? "12月31日" : "6月30日");
    tell ("startYear", name);
    tell ("low", moneyText (low));
    tell ("high", moneyText (high));
    tell ("former", (former.netProfit > 0 ? "净利润" : "净亏损") + moneyText (former.netProfit));
    if (result.netProfit <= 0 || former.netProfit <= 0)
        return;
    const double least = 100 * (low / former.netProfit - 1);
    const double most = 100 * (high / former.netProfit - 1);
    const bool grows = result.netProfit > former.netProfit;
    tell ("least", fixedText (grows ? least : -most, 0) + "%");
    tell ("most", fixedText (grows ? most : -least, 0) + "%");
}

void Reporter::tellDividend (const CompanyEvent& event)
{
    const auto& [exDay, cash, bonus] = event.dividend;
    const int year = yearOf (exDay), month = monthNumber (exDay) % 12 + 1;
    const bool isForLastYear = month < 9;                // later ones are for the first half of this year
    tell ("period", isForLastYear ? std::to_string (year - 1) + "年年度" : std::to_string (year) + "年半年度");
    const auto bars = exchange.dayBars (about.code, 1, beijingMidnight (article.time) + secondsPerDay);
    const double total = quoteOn (beijingMidnight (article.time)).totalShares, close = bars.empty() ? 0 : bars[0].close;
    const auto payment = cash > 0 ? "派" + fixedText (10 * cash, 2) + "元" : std::string();
    const auto shares = bonus > 0 ? "转增" + std::to_string (bonus) + "股" : std::string();
    facts.mark ("dividend");
    tell ("payment", payment + shares);
    tell ("paid", cash > 0 ? "派发现金红利" + fixedText (10 * cash, 2) + "元（含税）" : "");
    tell ("bonus", shares);
    tell ("allShares", total > 0 ? sharesText (total) : "");
    tell ("paidInAll", cash > 0 && total > 0 ? moneyText (cash * total) : "");
    tell ("recordDate", fullDayText (daysLater (exDay, -1)));
    tell ("exDate", fullDayText (exDay));
    if (close > 0 && cash > 0)
    {
        tell ("close", fixedText (close, about.decimals));
        tell ("closeDate", dayText (bars[0].time));
        tell ("yield", percentText (100 * cash / close));
    }
    Exhibit table { .columns = { "股权登记日", "除权除息日", "每10股" },
                    .rows = { { {}, { { dateText (daysLater (exDay, -1)) }, { dateText (exDay) }, { payment + shares } } } } };
    if (! facts.textOf ("yield").empty())
    {
        table.columns.insert (table.columns.end(), { dayText (bars[0].time) + "收盘价", "股息率" });
        table.rows[0].cells.insert (table.rows[0].cells.end(), { { facts.textOf ("close") }, { facts.textOf ("yield") } });
    }
    facts.show ("dividend", std::move (table));
}

// The reason goes with the length that such a matter may take at most.
void Reporter::tellSuspension (const CompanyEvent& event)
{
    const int first = dayNumber (event.day) - (kind == ArticleKind::resumption ? event.rested : 0);
    struct Matter { int longest; Mark mark; const char* limit; };
    constexpr Matter matters[] { { 2, "control", "2" }, { 5, "control", "5" }, { 10, "assets", "10" }, { 1000, "approval", "25" } };
    const auto& matter = *std::ranges::find_if (matters, [&] (const Matter& each) { return event.rested <= each.longest; });
    facts.mark (matter.mark);
    facts.mark ("resumes", kind == ArticleKind::resumption);
    facts.mark ("halts", kind == ArticleKind::suspension);
    facts.mark ("ended", mix (hashText (about.code), static_cast<uint64_t> (first)) % 3 == 0);          // nothing came of it
    tell ("longest", matter.limit);
    tell ("rested", std::to_string (event.rested));
    tell ("firstDate", fullDayText (midnightOf (first)));
    if (const auto bars = exchange.dayBars (about.code, 1, midnightOf (first)); ! bars.empty())
    {
        tell ("lastDate", dayText (bars[0].time));
        tell ("lastPrice", priceText (bars[0].close, about));
    }
}

void Reporter::tellSwing()
{
    const auto day = beijingMidnight (article.time);
    const auto swings = exchange.buyers().swings (day, day, about.code);
    if (swings.empty())
        return;
    const auto& swing = swings[0];
    const bool rises = swing.deviation > 0;
    const auto* index = exchange.find (about.code.starts_with ("SH") ? "SH000001" : "SZ399106");
    Exhibit table { .columns = { "日期", "收盘价", "涨跌幅", index->name, "偏离值" } };
    const auto bars = exchange.dayBars (about.code, static_cast<size_t> (swing.days), day + secondsPerDay);
    std::string days;
    for (const auto& bar : bars)
    {
        const double change = 100 * (bar.close / bar.previousClose - 1);
        const double market = 100 * exchange.buyers().indexChangeOf (about.code, bar.time);
        const Exhibit::Cell date { dateText (bar.time) }, close { fixedText (bar.close, about.decimals) };
        table.rows.push_back ({ {}, { date, close, changeCell (change), changeCell (market), changeCell (change - market) } });
        days += (days.empty() ? "" : "、") + dayText (bar.time);
    }
    facts.show ("swing", std::move (table));
    facts.mark ("swing");
    tell ("days", days);
    tell ("count", swing.days == 2 ? "两" : "三");
    tell ("direction", rises ? "涨幅" : "跌幅");
    tell ("deviation", percentText (swing.deviation));
    tell ("threshold", about.limit > 0.15 ? "30%" : about.limit < 0.07 ? "12%" : "20%");

    // The company has to ask its executives whether they traded on these days.
    const auto trades = exchange.buyers().executiveTradesOf (about.code, bars.empty() ? day : bars[0].time, day + secondsPerDay - 1);
    facts.mark ("traded", ! trades.empty());
    if (! trades.empty())
        tell ("trader", trades[0].post + trades[0].name + (trades[0].shares > 0 ? "增持" : "减持") + "公司股份" + sharesText (trades[0].shares));
    facts.mark ("rises", rises);
    const double ratio = quoteOn (day).pe;
    facts.mark ("earns", ratio > 0);
    tell ("pe", fixedText (ratio, 2));
    tell ("date", dayText (day));
}

void Reporter::tellExecutives (int64_t day)
{
    auto trades = exchange.buyers().executiveTradesOf (about.code, day, day + secondsPerDay - 1);
    if (trades.empty())
        return;
    const bool buys = trades[0].shares > 0, isPlan = kind == ArticleKind::executivesPlan;
    const double total = quoteOn (isPlan ? beijingMidnight (article.time) : day).totalShares;
    facts.mark ("sellsLater", isPlan);
    facts.mark ("buys", ! isPlan && buys);
    facts.mark ("sells", ! isPlan && ! buys);
    facts.mark ("several", trades.size() > 1);
    Exhibit table { .columns = { "姓名", "职务", buys ? "增持" : isPlan ? "拟减持" : "减持" } };
    if (! isPlan)
        table.columns.insert (table.columns.end(), { "均价", "金额" });
    table.columns.push_back ("占总股本");
    double all = 0;
    std::string people;
    for (const auto& each : trades)
    {
        const double shares = isPlan ? plannedShares (each) : std::abs (each.shares);
        all += shares;
        people += (people.empty() ? "" : "、") + each.post + each.name;
        auto& cells = table.rows.emplace_back (Exhibit::Row { {}, { { each.name }, { each.post }, { sharesText (shares) } } }).cells;
        if (! isPlan)
            cells.insert (cells.end(), { { fixedText (each.price, about.decimals) }, moneyCell (shares * each.price) });
        cells.push_back ({ total > 0 ? smallPartText (100 * shares / total) : "--" });
    }
    tell ("people", people);
    tell ("post", trades.size() > 1 ? "董监高人员" : trades[0].post);
    tell ("shares", sharesText (all));
    tell ("planned", buys ? "" : sharesText (plannedShares (trades[0])));
    tell ("tradeDate", fullDayText (day));
    facts.show ("executives", std::move (table));
}

void Reporter::tellListing()
{
    const auto* industry = exchange.industryOf (about.code);
    const auto shares = sharesText (exchange.capitalOn (about.code, article.time));
    facts.mark ("listing");
    const std::string board = about.code.starts_with ("SH688") ? "科创板" : about.code.starts_with ("SZ3") ? "创业板" : "主板";
    tell ("board", board);
    tell ("freeShares", shares);
    const std::string industryName = industry != nullptr ? industry->name : "--";
    facts.show ("listing", { .columns = { "证券代码", "上市日期", "上市板块", "上市流通", "所属行业" },
                             .rows = { { {}, { { about.shortCode }, { dateText (article.time) }, { board }, { shares }, { industryName } } } } });
}
} // namespace market
