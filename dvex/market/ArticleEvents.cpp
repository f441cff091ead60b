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

int64_t tradingDaysLater (int64_t day, int count) { return midnightOf (dayNumber (day) + count); }

std::string sharesText (double shares)
{
    const double size = std::abs (shares);
    return size >= 1e8 ? fixedText (size / 1e8, 2) + "亿股" : fixedText (size / 1e4, std::fmod (size, 1e4) == 0 ? 0 : 2) + "万股";
}

// A company that lost money, or earned far more or less than a year before, must announce this ahead of its report.
bool needsPreview (const Exchange& exchange, const std::string& code, int year, int quarter)
{
    constexpr double largeChange = 0.5;
    const auto report = exchange.figures().ofQuarter (code, year, quarter), reportBefore = exchange.figures().ofQuarter (code, year - 1, quarter);
    if (report == nullptr || reportBefore == nullptr)
        return false;
    const double profit = report->supplement()->netProfit, profitBefore = reportBefore->supplement()->netProfit;
    return profit <= 0 || profitBefore <= 0 || std::abs (profit / profitBefore - 1) >= largeChange;
}

// The days on which previews appear: those of a year until the end of January, those of its first half until the middle of July.
struct PreviewSeason { int year, quarter; int64_t first; int days; };
std::array<PreviewSeason, 2> previewSeasonsOf (int year)
{
    return { PreviewSeason { .year = year - 1, .quarter = 4, .first = timeOfDate (year, 1, 12), .days = 20 },
             PreviewSeason { .year = year, .quarter = 2, .first = timeOfDate (year, 7, 4), .days = 12 } };
}
int64_t previewDay (const std::string& code, const PreviewSeason& season)
{
    // The root of a random number: most companies wait until the season ends.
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

struct Hours { ArticleKind kind; int from, to; };        // of the day, between which articles of a kind appear
constexpr Hours hoursOfKinds[] {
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
               std::vector<PlannedArticle>& itsPlan)
        : exchange (itsExchange), code (itsCode), first (firstDay), last (lastDay), subject (itsSubject), plan (itsPlan) {}

    void addEvents() const;
    void addSwings() const;
    void addPreviews() const;
    void addExecutives() const;

private:
    void add (const std::string& share, int64_t day, ArticleKind kind) const;
    void addPreviews (const PreviewSeason& season) const;

    const Exchange& exchange;
    const std::string& code;
    const int64_t first, last;
    const Subject subject;
    std::vector<PlannedArticle>& plan;
};

// Plans an article at a random minute between the hours of its kind, if the plan is asked for this day and subject.
void EventPlan::add (const std::string& share, int64_t day, ArticleKind kind) const
{
    const bool isAskedFor = day >= first && day <= last && subjectOf (kind) == subject;
    if (! isAskedFor || hasFixedNewsDays (share))
        return;
    const auto& [_, fromHour, toHour] = *std::ranges::find (hoursOfKinds, kind, &Hours::kind);
    const auto bits = mix (hashText (share), static_cast<uint64_t> (day), static_cast<uint64_t> (kind));
    const auto minute = 60 * fromHour + static_cast<int64_t> (bits % static_cast<uint64_t> (60 * (toHour - fromHour)));
    plan.push_back ({ day + minute * 60, exchange.find (share), kind });
}

// Plans an article for each event on the day that brings it. Dividends are announced some days before the share loses the right to them.
void EventPlan::addEvents() const
{
    for (const auto& event : exchange.events (first, tradingDaysLater (last, daysBeforeExRights), code))
        switch (event.kind)
        {
            case Event::exRights:   add (event.code, tradingDaysLater (event.day, -daysBeforeExRights), ArticleKind::dividend); break;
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
        for (const auto& season : previewSeasonsOf (year))
            if (season.first <= last && season.first + season.days * secondsPerDay > first)
                addPreviews (season);
}

void EventPlan::addPreviews (const PreviewSeason& season) const
{
    const auto companies = code.empty() ? std::span (exchange.securities()) : std::span (exchange.find (code), 1);
    for (const auto& info : companies)
    {
        const bool hasResults = info.type == securityTypes::share || info.type == securityTypes::bShare;         // an index has none
        if (! hasResults)
            continue;
        const auto day = previewDay (info.code, season);
        if (day >= first && day <= last && needsPreview (exchange, info.code, season.year, season.quarter))
            add (info.code, day, ArticleKind::preview);
    }
}

// Plans articles on what executives traded. Sales must also be announced some weeks ahead, so later ones are looked up, too.
void EventPlan::addExecutives() const
{
    const auto& buyers = exchange.buyers();
    const auto end = tradingDaysLater (last, daysBeforeSale) + secondsPerDay - 1;
    std::pair<std::string, int64_t> lastTold;
    for (const auto& trade : code.empty() ? buyers.executiveTrades (first, end) : buyers.executiveTradesOf (code, first, end))
    {
        const std::pair companyAndDay (trade.code, trade.day);
        if (companyAndDay == lastTold)                   // several executives of a company traded on one day: one article tells of all
            continue;
        lastTold = companyAndDay;
        add (trade.code, trade.day, ArticleKind::executives);
        if (trade.shares < 0)                            // sold
            add (trade.code, tradingDaysLater (trade.day, -daysBeforeSale), ArticleKind::executivesPlan);
    }
}
} // namespace

// Plans the articles on events of one company, or of all of them where `code` is empty.
void planEvents (const Exchange& exchange, const std::string& code, int64_t first, int64_t last, Subject subject, std::vector<PlannedArticle>& out)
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

// Tells what has happened to a company, such as a report, a dividend or a suspension.
void Reporter::tellEvent()
{
    const auto day = beijingMidnight (article.time);
    tell ("exchange", about.code.starts_with ("SH") ? "上海证券交易所" : "深圳证券交易所");
    if (kind == ArticleKind::listing)
        return tellListing();
    if (kind == ArticleKind::swing)
        return tellSwing();
    if (kind == ArticleKind::preview)
        return tellPreview (monthOfYear (day) == 1 ? 4 : 2);             // in January of all quarters, in July of the first two
    if (kind == ArticleKind::executives)
        return tellExecutives (day);
    if (kind == ArticleKind::executivesPlan)
        return tellExecutives (tradingDaysLater (day, daysBeforeSale));

    struct Teller { ArticleKind kind; Event event; void (Reporter::*tell) (const CompanyEvent& event); };
    constexpr Teller tellers[] {
        { ArticleKind::report, Event::report, &Reporter::tellReport },
        { ArticleKind::results, Event::report, &Reporter::tellReport },
        { ArticleKind::dividend, Event::exRights, &Reporter::tellDividend },
        { ArticleKind::suspension, Event::suspension, &Reporter::tellSuspension },
        { ArticleKind::resumption, Event::resumption, &Reporter::tellSuspension }
    };
    const auto& teller = *std::ranges::find (tellers, kind, &Teller::kind);
    const auto eventDay = kind == ArticleKind::dividend ? tradingDaysLater (day, daysBeforeExRights) : day;
    for (const auto& event : exchange.events (eventDay, eventDay, about.code))
        if (event.kind == teller.event)
            (this->*teller.tell) (event);
}

v1::Dyna Reporter::quoteOn (int64_t day) const { return exchange.quotesOn (std::vector { about.code }, day)[0]; }

// Compares the figures of a report with those of the same period a year before.
static Exhibit tableOfReport (const v1::Financial& report, const v1::Financial& reportBefore)
{
    Exhibit table { .columns = { "项目", "本报告期", "上年同期", "同比" } };
    const auto add = [&] (const char* name, const std::string& now, const std::string& before, const Exhibit::Cell& change)
    {
        table.rows.push_back ({ {}, { { name }, { now }, { before }, change } });
    };
    const auto growthCell = [] (double now, double before)
    {
        return now > 0 && before > 0 ? changeCell (100 * (now / before - 1)) : Exhibit::Cell { "--" };
    };
    const auto addMoney = [&] (const char* name, double now, double before)
    {
        add (name, moneyCell (now).text, moneyCell (before).text, growthCell (now, before));
    };
    const auto addPercentage = [&] (const char* name, double now, double before)
    {
        const double points = now - before;
        const auto change = (points >= 0.005 ? "+" : "") + fixedText (points, 2) + "个百分点";
        add (name, fixedText (now, 2) + "%", fixedText (before, 2) + "%", { change, points });
    };
    const auto &results = *report.supplement(), &resultsBefore = *reportBefore.supplement();
    addMoney ("营业收入", results.primeOperationIncome, resultsBefore.primeOperationIncome);
    addMoney ("归属于上市公司股东的净利润", results.netProfit, resultsBefore.netProfit);
    add ("基本每股收益", fixedText (report.basicEps, 2) + "元", fixedText (reportBefore.basicEps, 2) + "元",
         growthCell (report.basicEps, reportBefore.basicEps));
    addPercentage ("净资产收益率", report.roe, reportBefore.roe);
    if (std::abs (report.grossMargin - reportBefore.grossMargin) > 0)    // banks have none
        addPercentage ("毛利率", report.grossMargin, reportBefore.grossMargin);
    addPercentage ("净利率", report.netMargin, reportBefore.netMargin);
    addMoney ("总资产", report.totalAssets, reportBefore.totalAssets);
    addMoney ("归属于上市公司股东的净资产", report.equity, reportBefore.equity);
    return table;
}

// Tells what a quarterly or yearly report says, beside the same period a year before.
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
    const double profit = now->supplement()->netProfit, profitBefore = before->supplement()->netProfit;
    before->basicEps = profitBefore / now->totalShares;  // as if the shares that came since had been there, so that both years compare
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

    facts.mark ("results");
    facts.show ("report", tableOfReport (*now, *before));

    // Losses, large profits and large changes make news. Of other companies, nobody but their shareholders wants to know.
    constexpr double largeProfit = 2e9, largeChange = 50;
    const bool isLoss = profit <= 0 || profitBefore <= 0;
    const bool isNews = isLoss || profit >= largeProfit || std::abs (profit / profitBefore - 1) * 100 >= largeChange;
    facts.mark ("company", isNews);
}

// Tells between which sums the profit of a coming report will be: of the whole last year (quarter 4), or of the first half of this one (quarter 2).
void Reporter::tellPreview (int quarter)
{
    const bool isOfWholeYear = quarter == 4;
    const int year = yearOf (article.time) - (isOfWholeYear ? 1 : 0);
    const auto now = exchange.figures().ofQuarter (about.code, year, quarter);
    const auto before = exchange.figures().ofQuarter (about.code, year - 1, quarter);
    if (now == nullptr || before == nullptr)
        return;
    const double profit = now->supplement()->netProfit, profitBefore = before->supplement()->netProfit;
    const auto yearText = std::to_string (year) + "年";
    tellGrowth (isOfWholeYear ? yearText : "上半年", figuresOf (*now), figuresOf (*before));
    // The true sum lies between them; both are rounded to two digits.
    const double size = std::abs (profit);
    const double step = std::pow (10, std::floor (std::log10 (std::max (size, 1e6))) - 1);
    const double low = std::floor (size * (0.96 - 0.05 * randomFraction (Choice::previewLow)) / step) * step;
    const double high = std::ceil (size * (1.04 + 0.05 * randomFraction (Choice::previewHigh)) / step) * step;
    facts.mark ("preview");
    tell ("period", yearText + (isOfWholeYear ? "年度" : "半年度"));
    tell ("until", isOfWholeYear ? "12月31日" : "6月30日");
    tell ("startYear", yearText);
    tell ("low", moneyText (low));
    tell ("high", moneyText (high));
    tell ("former", (profitBefore > 0 ? "净利润" : "净亏损") + moneyText (profitBefore));
    if (profit <= 0 || profitBefore <= 0)
        return;
    const double growthOfLow = 100 * (low / profitBefore - 1), growthOfHigh = 100 * (high / profitBefore - 1);
    const bool grows = profit > profitBefore;            // else the texts speak of a fall, without a sign
    tell ("least", fixedText (grows ? growthOfLow : -growthOfHigh, 0) + "%");
    tell ("most", fixedText (grows ? growthOfHigh : -growthOfLow, 0) + "%");
}

// Tells what shareholders get, in money and in new shares, and until which day one must have the share.
void Reporter::tellDividend (const CompanyEvent& event)
{
    const auto& [exDay, cash, bonus] = event.dividend;
    const int year = yearOf (exDay);
    const bool isForLastYear = monthOfYear (exDay) < 9;  // from September on, dividends are paid for the first half of this year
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
    const auto recordDay = tradingDaysLater (exDay, -1);
    tell ("recordDate", fullDayText (recordDay));
    tell ("exDate", fullDayText (exDay));
    Exhibit table { .columns = { "股权登记日", "除权除息日", "每10股" },
                    .rows = { { {}, { { dateText (recordDay) }, { dateText (exDay) }, { payment + shares } } } } };
    if (close > 0 && cash > 0)
    {
        const auto closeText = fixedText (close, about.decimals), closeDate = dayText (bars[0].time), yield = percentText (100 * cash / close);
        tell ("close", closeText);
        tell ("closeDate", closeDate);
        tell ("yield", yield);
        table.columns.insert (table.columns.end(), { closeDate + "收盘价", "股息率" });
        table.rows[0].cells.insert (table.rows[0].cells.end(), { { closeText }, { yield } });
    }
    facts.show ("dividend", std::move (table));
}

// Why a share isn't traded for some days, or was not: the made-up reason is one for which the exchange grants a company so many days.
void Reporter::tellSuspension (const CompanyEvent& event)
{
    struct Reason { int longest; Mark mark; };           // longest: trading days that may be granted for it
    constexpr Reason reasons[] { { 2, "control" }, { 5, "control" }, { 10, "assets" }, { 25, "approval" } };
    const auto* lastReason = std::end (reasons) - 1;     // for all that takes longer than the others
    const auto& reason = *std::find_if (std::begin (reasons), lastReason, [&] (const Reason& each) { return event.rested <= each.longest; });
    const bool isResumption = kind == ArticleKind::resumption;
    const int firstDay = dayNumber (event.day) - (isResumption ? event.rested : 0);
    const bool cameToNothing = mix (hashText (about.code), static_cast<uint64_t> (firstDay)) % 3 == 0;
    facts.mark (reason.mark);
    facts.mark ("resumes", isResumption);
    facts.mark ("halts", kind == ArticleKind::suspension);
    facts.mark ("ended", cameToNothing);
    tell ("longest", std::to_string (reason.longest));
    tell ("rested", std::to_string (event.rested));
    tell ("firstDate", fullDayText (midnightOf (firstDay)));
    if (const auto bars = exchange.dayBars (about.code, 1, midnightOf (firstDay)); ! bars.empty())
    {
        tell ("lastDate", dayText (bars[0].time));
        tell ("lastPrice", priceText (bars[0].close, about));
    }
}

// Tells that the share has moved so far from the index within two or three days that the company must say what it knows of the reason.
void Reporter::tellSwing()
{
    const auto day = beijingMidnight (article.time);
    const auto swings = exchange.buyers().swings (day, day, about.code);
    if (swings.empty())
        return;
    const auto& swing = swings[0];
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
        addToList (days, dayText (bar.time));
    }
    facts.show ("swing", std::move (table));
    facts.mark ("swing");
    tell ("days", days);
    tell ("count", swing.days == 2 ? "两" : "三");
    const bool rises = swing.deviation > 0;
    facts.mark ("rises", rises);
    tell ("direction", rises ? "涨幅" : "跌幅");
    tell ("deviation", percentText (swing.deviation));
    tell ("threshold", about.limit > 0.15 ? "30%" : about.limit < 0.07 ? "12%" : "20%");                 // the further a share may move in a day

    // The company has to ask its executives whether they traded on these days.
    const auto trades = exchange.buyers().executiveTradesOf (about.code, bars.empty() ? day : bars[0].time, day + secondsPerDay - 1);
    facts.mark ("traded", ! trades.empty());
    if (! trades.empty())
        tell ("trader", trades[0].post + trades[0].name + (trades[0].shares > 0 ? "增持" : "减持") + "公司股份" + sharesText (trades[0].shares));
    const double ratio = quoteOn (day).pe;
    facts.mark ("earns", ratio > 0);
    tell ("pe", fixedText (ratio, 2));
    tell ("date", dayText (day));
}

// Tells which executives bought or sold shares of their own company on a day, or are going to sell some then.
void Reporter::tellExecutives (int64_t dayOfTrade)
{
    const auto trades = exchange.buyers().executiveTradesOf (about.code, dayOfTrade, dayOfTrade + secondsPerDay - 1);
    if (trades.empty())
        return;
    const bool buys = trades[0].shares > 0, isPlan = kind == ArticleKind::executivesPlan;
    const auto today = beijingMidnight (article.time);
    const double total = quoteOn (isPlan ? today : dayOfTrade).totalShares;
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
        addToList (people, each.post + each.name);
        auto& cells = table.rows.emplace_back (Exhibit::Row { {}, { { each.name }, { each.post }, { sharesText (shares) } } }).cells;
        if (! isPlan)
            cells.insert (cells.end(), { { fixedText (each.price, about.decimals) }, moneyCell (shares * each.price) });
        cells.push_back ({ total > 0 ? smallPartText (100 * shares / total) : "--" });
    }
    tell ("people", people);
    tell ("post", trades.size() > 1 ? "董监高人员" : trades[0].post);
    tell ("shares", sharesText (all));
    tell ("planned", buys ? "" : sharesText (plannedShares (trades[0])));
    tell ("tradeDate", fullDayText (dayOfTrade));
    facts.show ("executives", std::move (table));
}

// Tells that a share is traded for the first time, and how many of them can be.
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
