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

int64_t tradingDaysLater (int64_t day, int count) { return midnightOf (tradingDayNumber (day) + count); }

std::string sharesText (double shares)                   // "1.25亿股", "30万股"
{
    const double size = std::abs (shares);
    if (size >= 1e8)
        return fixedText (size / 1e8, 2) + "亿股";
    return fixedText (size / 1e4, std::fmod (size, 1e4) == 0 ? 0 : 2) + "万股";
}

// What part of a company some of its shares are: "0.125%", or "--" if the number of all shares isn't known.
std::string partText (double shares, double allShares) { return allShares > 0 ? smallPartText (100 * shares / allShares) : "--"; }

// Whether a company has lost money, or earned far more or less than a year before.
bool isUnusual (double profit, double profitBefore)
{
    return profit <= 0 || profitBefore <= 0 || std::abs (profit / profitBefore - 1) >= 0.5;
}

// An unusual result must be announced ahead of its report.
bool needsPreview (const Exchange& exchange, const std::string& code, int year, int quarter)
{
    const auto report = exchange.figures().ofQuarter (code, year, quarter), reportBefore = exchange.figures().ofQuarter (code, year - 1, quarter);
    return report != nullptr && reportBefore != nullptr && isUnusual (report->supplement()->netProfit, reportBefore->supplement()->netProfit);
}

// The days on which previews appear: those of a year until the end of January, those of its first half until the middle of July.
struct PreviewSeason { int year, quarter; int64_t first; int days; int64_t end() const { return first + days * secondsPerDay; } };
std::array<PreviewSeason, 2> previewSeasonsOf (int year)
{
    return { PreviewSeason { .year = year - 1, .quarter = 4, .first = timeOfDate (year, 1, 12), .days = 20 },
             PreviewSeason { .year = year, .quarter = 2, .first = timeOfDate (year, 7, 4), .days = 12 } };
}
int64_t previewDay (const std::string& code, const PreviewSeason& season)
{
    // The root of a random number: most companies wait until the season ends.
    const double place = std::sqrt (randomFraction (hashText (code), 0x9e, static_cast<uint64_t> (season.first)));
    return season.first + static_cast<int64_t> (place * season.days) * secondsPerDay;
}

YearFigures figuresOf (const v1::Financial& report)
{
    return { .profit = report.supplement()->netProfit, .income = report.supplement()->primeOperationIncome };
}

// What an executive announces to sell at most: a round number above what is sold in the end.
double plannedShares (const ExecutiveTrade& trade)
{
    const double more = 1 + 0.5 * randomFraction (hashText (trade.code), static_cast<uint64_t> (trade.day));
    return std::ceil (std::abs (trade.shares) * more / 1e4) * 1e4;
}

struct Hours { ArticleKind kind; int from, to; };        // of the day, between which articles of a kind appear
constexpr Hours hoursOfKinds[] {
    { ArticleKind::report, 7, 8 }, { ArticleKind::suspension, 7, 8 }, { ArticleKind::resumption, 7, 8 }, { ArticleKind::listing, 7, 8 },
    { ArticleKind::results, 8, 9 },
    { ArticleKind::swing, 16, 19 }, { ArticleKind::dividend, 16, 21 }, { ArticleKind::preview, 16, 21 },
    { ArticleKind::executives, 16, 21 }, { ArticleKind::executivesPlan, 16, 21 }
};

// What some days bring to one company, or to all of them (no code).
struct EventPlan
{
    void addEvents() const;
    void addSwings() const;
    void addPreviews() const;
    void addPreviews (const PreviewSeason& season) const;
    void addExecutives() const;
    void add (const std::string& share, int64_t day, ArticleKind kind) const;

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
    const auto& hours = *std::ranges::find (hoursOfKinds, kind, &Hours::kind);
    const auto minutesBetween = static_cast<uint64_t> (60 * (hours.to - hours.from));
    const auto bits = randomBits (hashText (share), static_cast<uint64_t> (day), static_cast<uint64_t> (kind));
    const auto minuteOfDay = 60 * hours.from + static_cast<int64_t> (bits % minutesBetween);
    plan.push_back ({ day + minuteOfDay * 60, exchange.find (share), kind });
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
    for (const auto& swing : exchange.buyers().swings (first, std::min (last, exchange.buyers().newestDayWithSeats (exchange.now())), code))
        add (swing.code, swing.day, ArticleKind::swing);
}

void EventPlan::addPreviews() const
{
    for (int year = yearOf (first); year <= yearOf (last); ++year)
        for (const auto& season : previewSeasonsOf (year))
            if (season.first <= last && season.end() > first)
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
    std::pair<std::string, int64_t> lastCompanyAndDay;
    for (const auto& trade : code.empty() ? buyers.executiveTrades (first, end) : buyers.executiveTradesOf (code, first, end))
    {
        const std::pair companyAndDay (trade.code, trade.day);
        if (companyAndDay == lastCompanyAndDay)          // one article tells of all executives who traded on a day
            continue;
        lastCompanyAndDay = companyAndDay;
        add (trade.code, trade.day, ArticleKind::executives);
        const bool isSale = trade.shares < 0;
        if (isSale)
            add (trade.code, tradingDaysLater (trade.day, -daysBeforeSale), ArticleKind::executivesPlan);
    }
}
} // namespace

// Plans the articles on events of one company, or of all of them where `code` is empty.
void planEvents (const Exchange& exchange, const std::string& code, int64_t first, int64_t last, Subject subject, std::vector<PlannedArticle>& out)
{
    const EventPlan plan { exchange, code, first, last, subject, out };
    if (subject == Subject::news || subject == Subject::announcement)
        plan.addEvents();
    if (subject != Subject::announcement)
        return;
    plan.addSwings();
    plan.addPreviews();
    plan.addExecutives();
}

// Tells what has happened to a company: a report, a dividend, a suspension or its end.
void Reporter::tellEvent()
{
    const auto today = beijingMidnight (article.time);
    const bool isDividend = kind == ArticleKind::dividend;               // announced some days before the share loses the right to it
    const auto dayOfEvent = isDividend ? tradingDaysLater (today, daysBeforeExRights) : today;
    for (const auto& event : exchange.events (dayOfEvent, dayOfEvent, about.code))
    {
        if (event.kind == Event::exRights && isDividend)
            tellDividend (event);
        if (event.kind == Event::report && (kind == ArticleKind::report || kind == ArticleKind::results))
            tellReport (event);
        if (event.kind == Event::suspension && kind == ArticleKind::suspension)
            tellSuspension (event);
        if (event.kind == Event::resumption && kind == ArticleKind::resumption)
            tellSuspension (event);
    }
}

v1::Dyna Reporter::quoteOn (int64_t day) const { return exchange.quotesOn (std::vector { about.code }, day)[0]; }

static Exhibit::Cell growthCell (double now, double yearBefore)
{
    const bool isComparable = now > 0 && yearBefore > 0;                 // percentages say nothing of losses
    return isComparable ? changeCell (100 * (now / yearBefore - 1)) : Exhibit::Cell { "--" };
}

static Exhibit::Row rowOfMoney (const char* name, double now, double yearBefore)
{
    return { {}, { { name }, moneyCell (now), moneyCell (yearBefore), growthCell (now, yearBefore) } };
}

static Exhibit::Row rowOfPercentages (const char* name, double now, double yearBefore)
{
    const double difference = now - yearBefore;
    const std::string sign = difference >= leastChange ? "+" : "";
    return { {}, { { name }, { fixedText (now, 2) + "%" }, { fixedText (yearBefore, 2) + "%" },
                   { sign + fixedText (difference, 2) + "个百分点", difference } } };
}

// Compares the figures of a report with those of the same period a year before.
static Exhibit tableOfReport (const v1::Financial& report, const v1::Financial& reportBefore)
{
    const auto &results = *report.supplement(), &resultsBefore = *reportBefore.supplement();
    // Both profits are divided by the shares that there are now. Otherwise, new shares would look like a smaller profit.
    const double earnings = report.basicEps, earningsBefore = resultsBefore.netProfit / report.totalShares;
    Exhibit table { .columns = { "项目", "本报告期", "上年同期", "同比" } };
    auto& rows = table.rows;
    rows.push_back (rowOfMoney ("营业收入", results.primeOperationIncome, resultsBefore.primeOperationIncome));
    rows.push_back (rowOfMoney ("归属于上市公司股东的净利润", results.netProfit, resultsBefore.netProfit));
    rows.push_back ({ {}, { { "基本每股收益" }, { fixedText (earnings, 2) + "元" }, { fixedText (earningsBefore, 2) + "元" },
                            growthCell (earnings, earningsBefore) } });
    rows.push_back (rowOfPercentages ("净资产收益率", report.roe, reportBefore.roe));
    if (! std::isnan (report.grossMargin))               // banks have none
        rows.push_back (rowOfPercentages ("毛利率", report.grossMargin, reportBefore.grossMargin));
    rows.push_back (rowOfPercentages ("净利率", report.netMargin, reportBefore.netMargin));
    rows.push_back (rowOfMoney ("总资产", report.totalAssets, reportBefore.totalAssets));
    rows.push_back (rowOfMoney ("归属于上市公司股东的净资产", report.equity, reportBefore.equity));
    return table;
}

// Tells what a quarterly or yearly report says, beside the same period a year before.
void Reporter::tellReport (const CompanyEvent& event)
{
    const auto report = exchange.figures().ofQuarter (about.code, event.year, event.quarter);
    const auto reportBefore = exchange.figures().ofQuarter (about.code, event.year - 1, event.quarter);
    if (report == nullptr || reportBefore == nullptr)
        return;

    struct Names { const char *title, *shortTitle, *period, *lastDay; };
    constexpr Names namesByQuarter[] {
        { "第一季度报告", "一季报", "一季度", "3月31日" },
        { "半年度报告摘要", "半年报", "上半年", "6月30日" },
        { "第三季度报告", "三季报", "前三季度", "9月30日" },
        { "年度报告摘要", "年报", "", "12月31日" }
    };
    const auto& names = namesByQuarter[event.quarter - 1];
    const bool isOfWholeYear = event.quarter == 4;
    const auto year = std::to_string (event.year) + "年";
    tell ("report", year + names.title);
    tell ("shortReport", year + names.shortTitle);
    tell ("end", year + names.lastDay);
    tellGrowth (isOfWholeYear ? year : names.period, figuresOf (*report), figuresOf (*reportBefore));
    tell ("assets", moneyText (report->totalAssets));
    tell ("equity", moneyText (report->equity));
    tell ("debt", percentText (report->debtRatio));
    tell ("eps", fixedText (report->basicEps, 2));
    tell ("roe", fixedText (report->roe, 2) + "%");

    facts.mark ("results");
    facts.mark ("audited", isOfWholeYear);
    // Newspapers write about unusual results and about large profits. Of others, nobody but the company's shareholders wants to know.
    const double profit = report->supplement()->netProfit, profitBefore = reportBefore->supplement()->netProfit;
    facts.mark ("company", isUnusual (profit, profitBefore) || profit >= 2e9);
    facts.show ("report", tableOfReport (*report, *reportBefore));
}

// Tells what a company will have earned, ahead of its report: in January for the last year, and in July for the first half of this year.
void Reporter::tellPreview()
{
    const bool isOfWholeYear = monthOfYear (article.time) == 1;
    const int quarter = isOfWholeYear ? 4 : 2;
    const int year = isOfWholeYear ? yearOf (article.time) - 1 : yearOf (article.time);
    const auto report = exchange.figures().ofQuarter (about.code, year, quarter);
    const auto reportBefore = exchange.figures().ofQuarter (about.code, year - 1, quarter);
    if (report == nullptr || reportBefore == nullptr)
        return;
    const auto yearText = std::to_string (year) + "年";
    facts.mark ("preview");
    tell ("period", yearText + (isOfWholeYear ? "年度" : "半年度"));
    tell ("startYear", yearText);
    tell ("until", isOfWholeYear ? "12月31日" : "6月30日");
    tellGrowth (isOfWholeYear ? yearText : "上半年", figuresOf (*report), figuresOf (*reportBefore));
    tellRangeOfProfit (report->supplement()->netProfit, reportBefore->supplement()->netProfit);
}

// Tells two sums between which a profit or a loss will be, and by how many percent it will have changed. The sums have two digits.
void Reporter::tellRangeOfProfit (double profit, double profitBefore)
{
    const double size = std::abs (profit);
    const double step = std::pow (10, std::floor (std::log10 (std::max (size, 1e6))) - 1);               // of the second digit
    const double low = std::floor (size * (0.96 - 0.05 * randomFraction (Choice::previewLow)) / step) * step;
    const double high = std::ceil (size * (1.04 + 0.05 * randomFraction (Choice::previewHigh)) / step) * step;
    tell ("low", moneyText (low));
    tell ("high", moneyText (high));
    tell ("former", (profitBefore > 0 ? "净利润" : "净亏损") + moneyText (profitBefore));
    if (profit <= 0 || profitBefore <= 0)                // between a profit and a loss, percentages say nothing
        return;
    const double growthOfLow = 100 * (low / profitBefore - 1), growthOfHigh = 100 * (high / profitBefore - 1);
    const bool grows = profit > profitBefore;            // else the texts speak of a fall, without a sign, and the low sum is the larger fall
    tell ("least", fixedText (grows ? growthOfLow : -growthOfHigh, 0) + "%");
    tell ("most", fixedText (grows ? growthOfHigh : -growthOfLow, 0) + "%");
}

// Tells what shareholders get, in money and in new shares, and until which day one must have the share.
void Reporter::tellDividend (const CompanyEvent& event)
{
    const auto& [exDay, cash, bonus] = event.dividend;   // cash for each share, and new shares for ten old ones
    const int year = yearOf (exDay);
    const bool isForLastYear = monthOfYear (exDay) < 9;  // from September on, dividends are paid for the first half of this year
    const auto recordDay = tradingDaysLater (exDay, -1);
    const auto cashText = cash > 0 ? "派" + fixedText (10 * cash, 2) + "元" : std::string();
    const auto bonusText = bonus > 0 ? "转增" + std::to_string (bonus) + "股" : std::string();
    facts.mark ("dividend");
    tell ("period", isForLastYear ? std::to_string (year - 1) + "年年度" : std::to_string (year) + "年半年度");
    tell ("recordDate", fullDayText (recordDay));
    tell ("exDate", fullDayText (exDay));
    tell ("payment", cashText + bonusText);
    tell ("bonus", bonusText);
    Exhibit table { .columns = { "股权登记日", "除权除息日", "每10股" },
                    .rows = { { {}, { { dateText (recordDay) }, { dateText (exDay) }, { cashText + bonusText } } } } };
    if (cash > 0)
        tellCash (cash, table);
    facts.show ("dividend", std::move (table));
}

// Tells how much money a company pays in all, and what its dividend is beside the last price of the share. The table gets two columns for this.
void Reporter::tellCash (double cashForEachShare, Exhibit& table)
{
    const auto today = beijingMidnight (article.time);
    const double allShares = quoteOn (today).totalShares;
    tell ("paid", "派发现金红利" + fixedText (10 * cashForEachShare, 2) + "元（含税）");               // for ten shares
    tell ("allShares", allShares > 0 ? sharesText (allShares) : "");
    tell ("paidInAll", allShares > 0 ? moneyText (cashForEachShare * allShares) : "");
    const auto bars = exchange.dayBars (about.code, 1, today + secondsPerDay);
    if (bars.empty() || bars[0].close <= 0)
        return;
    const double lastPrice = bars[0].close;
    const auto price = fixedText (lastPrice, about.decimals), date = dayText (bars[0].time), yield = percentText (100 * cashForEachShare / lastPrice);
    tell ("close", price);
    tell ("closeDate", date);
    tell ("yield", yield);
    table.columns.insert (table.columns.end(), { date + "收盘价", "股息率" });
    table.rows[0].cells.insert (table.rows[0].cells.end(), { { price }, { yield } });
}

struct ReasonToRest { Mark mark; int longest; };         // longest: trading days that the exchange grants for it

// A made-up reason for which a share may rest for so many trading days.
static ReasonToRest reasonToRest (int days)
{
    if (days <= 5)
        return { "control", days <= 2 ? 2 : 5 };
    return days <= 10 ? ReasonToRest { "assets", 10 } : ReasonToRest { "approval", 25 };
}

// Tells why a share rests, so that nobody can trade it for some days, or why it has rested until today.
void Reporter::tellSuspension (const CompanyEvent& event)
{
    const bool isOver = kind == ArticleKind::resumption;
    const int firstDay = tradingDayNumber (event.day) - (isOver ? event.daysSuspended : 0);
    const bool hasPlanFailed = randomBits (hashText (about.code), static_cast<uint64_t> (firstDay)) % 3 == 0;    // what the company had in mind
    const auto& [reason, longest] = reasonToRest (event.daysSuspended);
    facts.mark (reason);
    facts.mark (isOver ? Mark ("resumes") : Mark ("halts"));
    facts.mark ("planFailed", hasPlanFailed);
    tell ("longest", std::to_string (longest));
    tell ("rested", std::to_string (event.daysSuspended));
    tell ("firstDate", fullDayText (midnightOf (firstDay)));
    const auto barsBefore = exchange.dayBars (about.code, 1, midnightOf (firstDay));
    if (barsBefore.empty())
        return;
    tell ("lastDate", dayText (barsBefore[0].time));
    tell ("lastPrice", priceText (barsBefore[0].close, about));
}

// By how many percent a share must move away from the index within some days until its company has to explain that.
static const char* thresholdOfSwing (const v1::ObjInfo& share)
{
    if (share.limit > 0.15)                              // the further a share may move in a day, the higher the threshold
        return "30%";
    return share.limit < 0.07 ? "12%" : "20%";
}

// Tells that the share has moved so far from the index within two or three days that the company must say what it knows of the reason.
void Reporter::tellSwing()
{
    const auto today = beijingMidnight (article.time);
    const auto swings = exchange.buyers().swings (today, today, about.code);
    if (swings.empty())
        return;
    const auto& swing = swings[0];
    const bool rises = swing.deviation > 0;
    const double priceToEarnings = quoteOn (today).pe;
    facts.mark ("swing");
    facts.mark ("rises", rises);
    facts.mark ("earns", priceToEarnings > 0);
    tell ("date", dayText (today));
    tell ("count", swing.days == 2 ? "两" : "三");
    tell ("direction", rises ? "涨幅" : "跌幅");
    tell ("deviation", percentText (swing.deviation));
    tell ("threshold", thresholdOfSwing (about));
    tell ("pe", fixedText (priceToEarnings, 2));

    const auto bars = exchange.dayBars (about.code, static_cast<size_t> (swing.days), today + secondsPerDay);
    tellDaysOfSwing (bars);
    // The company has to ask its executives whether they traded on these days.
    const auto trades = exchange.buyers().executiveTradesOf (about.code, bars.empty() ? today : bars[0].time, today + secondsPerDay - 1);
    if (trades.empty())
        return;
    const auto& newest = trades[0];
    facts.mark ("traded");
    tell ("trader", newest.post + newest.name + (newest.shares > 0 ? "增持" : "减持") + "公司股份" + sharesText (newest.shares));
}

// Names the days on which the share moved away from the index, and compares both.
void Reporter::tellDaysOfSwing (const std::vector<v1::HisQuote>& bars)
{
    const auto* index = exchange.find (about.code.starts_with ("SH") ? mainIndex : "SZ399106");
    Exhibit table { .columns = { "日期", "收盘价", "涨跌幅", index->name, "偏离值" } };
    std::string days;
    for (const auto& bar : bars)
    {
        const double change = 100 * (bar.close / bar.previousClose - 1);
        const double changeOfIndex = 100 * exchange.buyers().indexChangeOf (about.code, bar.time);
        const Exhibit::Cell date { dateText (bar.time) }, close { fixedText (bar.close, about.decimals) };
        table.rows.push_back ({ {}, { date, close, changeCell (change), changeCell (changeOfIndex), changeCell (change - changeOfIndex) } });
        addToList (days, dayText (bar.time));
    }
    tell ("days", days);
    facts.show ("swing", std::move (table));
}

// Tells which executives have bought shares of their own company today, or which one has sold some.
void Reporter::tellExecutives()
{
    const auto today = beijingMidnight (article.time);
    const auto trades = exchange.buyers().executiveTradesOf (about.code, today, today + secondsPerDay - 1);
    if (trades.empty())
        return;
    const bool buys = trades[0].shares > 0, areSeveral = trades.size() > 1;
    const double allShares = quoteOn (today).totalShares;
    Exhibit table { .columns = { "姓名", "职务", buys ? "增持" : "减持", "均价", "金额", "占总股本" } };
    std::string people;
    double sum = 0;
    for (const auto& each : trades)
    {
        const double shares = std::abs (each.shares);
        table.rows.push_back ({ {}, { { each.name }, { each.post }, { sharesText (shares) }, { fixedText (each.price, about.decimals) },
                                      moneyCell (shares * each.price), { partText (shares, allShares) } } });
        addToList (people, each.post + each.name);
        sum += shares;
    }
    facts.show ("executives", std::move (table));
    facts.mark (buys ? Mark ("buys") : Mark ("sells"));
    facts.mark ("several", areSeveral);
    tell ("people", people);
    tell ("post", areSeveral ? "董监高人员" : trades[0].post);
    tell ("shares", sharesText (sum));
    tell ("tradeDate", fullDayText (today));
    if (! buys)
        tell ("planned", sharesText (plannedShares (trades[0])));        // who sells is alone, and had announced it
}

// Tells that an executive is going to sell shares of his own company some weeks later.
void Reporter::tellPlannedSale()
{
    const auto today = beijingMidnight (article.time), dayOfSale = tradingDaysLater (today, daysBeforeSale);
    const auto sales = exchange.buyers().executiveTradesOf (about.code, dayOfSale, dayOfSale + secondsPerDay - 1);
    if (sales.empty())
        return;
    const auto& sale = sales[0];                         // only one executive sells on a day
    const double shares = plannedShares (sale);
    const auto part = partText (shares, quoteOn (today).totalShares);
    facts.mark ("sellsLater");
    tell ("people", sale.post + sale.name);
    tell ("post", sale.post);
    tell ("shares", sharesText (shares));
    facts.show ("executives", { .columns = { "姓名", "职务", "拟减持", "占总股本" },
                                .rows = { { {}, { { sale.name }, { sale.post }, { sharesText (shares) }, { part } } } } });
}

// Tells that a share is traded for the first time, and how many of them can be.
void Reporter::tellListing()
{
    std::string board = "主板";                          // the main one
    if (about.code.starts_with ("SH688"))
        board = "科创板";
    if (about.code.starts_with ("SZ3"))
        board = "创业板";
    const auto shares = sharesText (exchange.circulatingSharesOn (about.code, article.time));
    const auto* industry = exchange.industryOf (about.code);
    const std::string industryName = industry != nullptr ? industry->name : "--";
    facts.mark ("listing");
    tell ("board", board);
    tell ("freeShares", shares);
    facts.show ("listing", { .columns = { "证券代码", "上市日期", "上市板块", "上市流通", "所属行业" },
                             .rows = { { {}, { { about.shortCode }, { dateText (article.time) }, { board }, { shares }, { industryName } } } } });
}
} // namespace market
