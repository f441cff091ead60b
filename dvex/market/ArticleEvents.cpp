// Announcements of what happens to companies, from reports to listings. They tell of the same events as the calendar, the rankings and F10.
#include <algorithm>
#include <array>

#include "ArticleReporter.h"
#include "Random.h"

namespace market
{
namespace
{
using Event = CompanyEvent::Kind;
constexpr int daysBeforeExRights = 5, daysBeforeSale = 16;               // trading days; a sale needs fifteen between the announcement and itself

int64_t tradingDaysLater (int64_t day, int count) { return midnightOf (tradingDayNumber (day) + count); }
int64_t tradingDaysBefore (int64_t day, int count) { return tradingDaysLater (day, -count); }
int64_t endOfDay (int64_t day) { return day + secondsPerDay - 1; }

// A number of shares, without its sign: "1.25亿股", "30万股".
std::string sharesText (double shares)
{
    const double count = std::abs (shares);
    if (count >= 1e8)
        return fixedText (count / 1e8, 2) + "亿股";
    return fixedText (count / 1e4, std::fmod (count, 1e4) == 0 ? 0 : 2) + "万股";
}

YearFigures figuresOf (const v1::Financial& report)
{
    return { .profit = report.supplement()->netProfit, .income = report.supplement()->primeOperationIncome };
}

bool isUnusual (double profit, double formerProfit) { return profit <= 0 || formerProfit <= 0 || std::abs (profit / formerProfit - 1) >= 0.5; }

// An unusual result must be announced ahead of its report.
bool needsPreview (const Exchange& exchange, const std::string& code, int year, int quarter)
{
    const auto report = exchange.figures().ofQuarter (code, year, quarter), reportYearBefore = exchange.figures().ofQuarter (code, year - 1, quarter);
    return report != nullptr && reportYearBefore != nullptr && isUnusual (figuresOf (*report).profit, figuresOf (*reportYearBefore).profit);
}

// The days on which companies announce what they expect to have earned: in January for the last year, and in July for the first half of the year.
struct PreviewSeason { int year, quarter; int64_t first; int days; int64_t end() const { return first + days * secondsPerDay; } };
std::array<PreviewSeason, 2> previewSeasonsOf (int year)
{
    return { PreviewSeason { .year = year - 1, .quarter = 4, .first = timeOfDate (year, 1, 12), .days = 20 },
             PreviewSeason { .year = year, .quarter = 2, .first = timeOfDate (year, 7, 4), .days = 12 } };
}

// The day of a season on which a company announces its preview. The square root makes late days likelier, as most companies wait until the end.
int64_t previewDay (const std::string& code, const PreviewSeason& season)
{
    constexpr uint64_t forPreviews = 0x9e;               // gives them random numbers of their own
    const double partOfSeason = std::sqrt (randomFraction (hashText (code), forPreviews, static_cast<uint64_t> (season.first)));
    return season.first + static_cast<int64_t> (partOfSeason * season.days) * secondsPerDay;
}

// Makes up how many shares an executive announces to sell at most: a round number, up to half more than he sells in the end.
double plannedShares (const ExecutiveTrade& trade)
{
    const double timesSold = 1 + 0.5 * randomFraction (hashText (trade.code), static_cast<uint64_t> (trade.day));
    return std::ceil (std::abs (trade.shares) * timesSold / 1e4) * 1e4;
}

struct Hours { ArticleKind kind; int first, last; };     // of the day, between which articles of a kind appear
constexpr Hours hoursOfKinds[] {
    { ArticleKind::report, 7, 8 }, { ArticleKind::suspension, 7, 8 }, { ArticleKind::resumption, 7, 8 }, { ArticleKind::listing, 7, 8 },
    { ArticleKind::results, 8, 9 }, { ArticleKind::swing, 16, 19 }, { ArticleKind::dividend, 16, 21 }, { ArticleKind::preview, 16, 21 },
    { ArticleKind::executives, 16, 21 }, { ArticleKind::executivesPlan, 16, 21 }
};

// Makes up at which minute of a day an article on a share appears, within the hours for its kind of article. For the
// same day, share and kind, it is always the same minute.
int64_t randomTimeOn (int64_t day, const std::string& share, ArticleKind kind)
{
    // The table has all kinds of articles that are planned here.
    const auto& hours = *std::ranges::find (hoursOfKinds, kind, &Hours::kind);
    const auto possibleMinutes = static_cast<uint64_t> (60 * (hours.last - hours.first));
    const auto randomNumber = randomBits (hashText (share), static_cast<uint64_t> (day), static_cast<uint64_t> (kind));
    const auto minute = 60 * hours.first + static_cast<int64_t> (randomNumber % possibleMinutes);

    // `day` is the time of its midnight, and times are counted in seconds.
    return day + 60 * minute;
}

// Collects the articles on what happens to one company, or to all companies, within some days.
struct EventPlan
{
    // Plans the articles on reports, dividends and the like. Dividends are announced some days ahead.
    void addReportsAndOtherEvents()
    {
        for (const auto& event : exchange.events (firstDay, tradingDaysLater (lastDay, daysBeforeExRights), code))
            addArticlesOn (event);
    }

    void addArticlesOn (const CompanyEvent& event)
    {
        switch (event.kind)
        {
            case Event::report:     return addArticlesOnReport (event);
            case Event::exRights:   return addIfWanted (event.code, tradingDaysBefore (event.day, daysBeforeExRights), ArticleKind::dividend);
            case Event::listing:    return addIfWanted (event.code, event.day, ArticleKind::listing);
            case Event::suspension: return addIfWanted (event.code, event.day, ArticleKind::suspension);
            case Event::resumption: return addIfWanted (event.code, event.day, ArticleKind::resumption);
        }
    }

    // Plans the article in which a company publishes its report, and the news of the results in it.
    void addArticlesOnReport (const CompanyEvent& event)
    {
        addIfWanted (event.code, event.day, ArticleKind::report);
        if (exchange.find (event.code)->type == securityTypes::share)    // there is no news on B shares
            addIfWanted (event.code, event.day, ArticleKind::results);
    }

    int64_t lastFinishedDay() const { return std::min (lastDay, exchange.buyers().newestDayWithSeats (exchange.now())); }

    // Plans the articles in which companies explain why their shares rose or fell far more than others.
    void addExplanationsOfSwings()
    {
        for (const auto& swing : exchange.buyers().swings (firstDay, lastFinishedDay(), code))
            addIfWanted (swing.code, swing.day, ArticleKind::swing);
    }

    // Plans the articles in which companies say, ahead of their reports, what they expect to have earned.
    void addPreviewsOfReports()
    {
        for (int year = yearOf (firstDay); year <= yearOf (lastDay); ++year)
            for (const auto& season : previewSeasonsOf (year))
                if (season.first <= lastDay && season.end() > firstDay)
                    addPreviewsOf (season);
    }

    // Companies with unusual results, such as a loss, must announce their results ahead of the report. This plans the
    // announcements of one season, such as January: for the company `code` or, if `code` is empty, for all companies.
    void addPreviewsOf (const PreviewSeason& season)
    {
        if (! code.empty())
            return addPreview (code, season);

        // addPreview() plans nothing for companies with ordinary results.
        for (const auto& company : exchange.securities())
            addPreview (company.code, season);
    }

    // Plans the article in which a company says what it expects to have earned, if that is unusual.
    void addPreview (const std::string& company, const PreviewSeason& season)
    {
        const auto day = previewDay (company, season);
        if (isWithinPlan (day) && needsPreview (exchange, company, season.year, season.quarter))
            addIfWanted (company, day, ArticleKind::preview);
    }

    // Plans the articles on executives who buy or sell shares of their own company. Each trade has an article on its
    // own day. A sale has another article some weeks earlier, as executives must announce what they are going to sell.
    void addTradesOfExecutives()
    {
        // An article on `lastDay` can announce a sale that comes some weeks later, so later trades are needed, too.
        // The simulated exchange knows future trades.
        const auto lastDayOfSales = tradingDaysLater (lastDay, daysBeforeSale);
        for (const auto& trade : executiveTrades (endOfDay (lastDayOfSales)))
        {
            // addIfWanted() leaves out all articles that would appear after `lastDay`.
            addIfWanted (trade.code, trade.day, ArticleKind::executives);
            if (! isPurchase (trade))
                addIfWanted (trade.code, tradingDaysBefore (trade.day, daysBeforeSale), ArticleKind::executivesPlan);
        }
    }

    // One trade for each company and day on which executives buy or sell.
    std::vector<ExecutiveTrade> executiveTrades (int64_t end) const
    {
        const auto& buyers = exchange.buyers();
        auto trades = code.empty() ? buyers.executiveTrades (firstDay, end) : buyers.executiveTradesOf (code, firstDay, end);
        const auto areOfSameDay = [] (const ExecutiveTrade& a, const ExecutiveTrade& b) { return a.code == b.code && a.day == b.day; };
        trades.erase (std::unique (trades.begin(), trades.end(), areOfSameDay), trades.end());
        return trades;
    }

    bool isWithinPlan (int64_t day) const { return day >= firstDay && day <= lastDay; }

    // Plans an article on a share, if it belongs to the days and the subject that are asked for.
    void addIfWanted (const std::string& share, int64_t day, ArticleKind kind)
    {
        if (isWithinPlan (day) && subjectOf (kind) == subject && ! hasNewsOnFixedDaysOnly (share))
            articles.push_back ({ randomTimeOn (day, share, kind), exchange.find (share), kind });
    }

    const Exchange& exchange;
    const std::string& code;
    const int64_t firstDay, lastDay;
    const Subject subject;
    std::vector<PlannedArticle>& articles;
};
} // namespace

// Plans articles on what happens to a company, or to all companies if there is no code. Only news and announcements tell of that.
void planEvents (const Exchange& exchange, const std::string& code, int64_t first, int64_t last, Subject subject, std::vector<PlannedArticle>& out)
{
    EventPlan plan { exchange, code, first, last, subject, out };
    if (subject == Subject::news || subject == Subject::announcement)
        plan.addReportsAndOtherEvents();
    if (subject != Subject::announcement)
        return;
    plan.addExplanationsOfSwings();
    plan.addPreviewsOfReports();
    plan.addTradesOfExecutives();
}

std::optional<CompanyEvent> Reporter::findEvent (CompanyEvent::Kind wanted, int64_t day) const
{
    const auto events = exchange.events (day, day, security.code);
    const auto event = std::ranges::find (events, wanted, &CompanyEvent::kind);
    return event == events.end() ? std::nullopt : std::optional (*event);
}

static Exhibit::Cell growthCell (double now, double yearBefore)
{
    return now > 0 && yearBefore > 0 ? changeCell (100 * (now / yearBefore - 1)) : Exhibit::Cell { "--" };       // percentages say nothing of losses
}

static Exhibit::Row rowOfMoney (const char* name, double now, double yearBefore)
{
    return { .cells = { { name }, moneyCell (now), moneyCell (yearBefore), growthCell (now, yearBefore) } };
}

// A figure in percent, the same a year before, and by how many percentage points it has changed.
static Exhibit::Row rowOfPercentages (const char* name, double now, double yearBefore)
{
    const double difference = now - yearBefore;
    const std::string sign = difference >= leastVisibleChange ? "+" : "";
    const Exhibit::Cell change { sign + fixedText (difference, 2) + "个百分点", difference };
    return { .cells = { { name }, { fixedText (now, 2) + "%" }, { fixedText (yearBefore, 2) + "%" }, change } };
}

// The table in a company's report: its figures beside those of the same period a year before.
static Exhibit tableOfReport (const v1::Financial& report, const v1::Financial& reportYearBefore)
{
    const auto results = figuresOf (report), resultsYearBefore = figuresOf (reportYearBefore);
    // The profit of a year before, too, is divided by the present number of shares. Otherwise, new shares would look like a smaller profit.
    const double earningsPerShare = report.basicEps, earningsPerShareYearBefore = resultsYearBefore.profit / report.totalShares;
    Exhibit table { .columns = { "项目", "本报告期", "上年同期", "同比" } };
    auto& rows = table.rows;
    rows.push_back (rowOfMoney ("营业收入", results.income, resultsYearBefore.income));
    rows.push_back (rowOfMoney ("归属于上市公司股东的净利润", results.profit, resultsYearBefore.profit));
    rows.push_back ({ .cells = { { "基本每股收益" }, { fixedText (earningsPerShare, 2) + "元" }, { fixedText (earningsPerShareYearBefore, 2) + "元" },
                                 growthCell (earningsPerShare, earningsPerShareYearBefore) } });
    rows.push_back (rowOfPercentages ("净资产收益率", report.roe, reportYearBefore.roe));
    if (! std::isnan (report.grossMargin))               // banks have none
        rows.push_back (rowOfPercentages ("毛利率", report.grossMargin, reportYearBefore.grossMargin));
    rows.push_back (rowOfPercentages ("净利率", report.netMargin, reportYearBefore.netMargin));
    rows.push_back (rowOfMoney ("总资产", report.totalAssets, reportYearBefore.totalAssets));
    rows.push_back (rowOfMoney ("归属于上市公司股东的净资产", report.equity, reportYearBefore.equity));
    return table;
}

// The part of a year that the report on a quarter covers: "一季度", "上半年", "前三季度", or "2025年" for the whole year.
static std::string periodText (int year, int quarter)
{
    constexpr const char* partsOfYear[] { "一季度", "上半年", "前三季度" };
    return quarter == 4 ? std::to_string (year) + "年" : partsOfYear[quarter - 1];
}

static const char* lastDayOf (int quarter) { return std::array { "3月31日", "6月30日", "9月30日", "12月31日" }[static_cast<size_t> (quarter - 1)]; }

// Finds how the news calls the report on a quarter, such as "2025年半年报", and on which day the period ends that it covers.
void Reporter::describeNameOfReport (int year, int quarter)
{
    constexpr const char* fullNames[] { "第一季度报告", "半年度报告摘要", "第三季度报告", "年度报告摘要" };
    constexpr const char* shortNames[] { "一季报", "半年报", "三季报", "年报" };
    const auto yearText = std::to_string (year) + "年";
    setText ("report", yearText + fullNames[quarter - 1]);
    setText ("shortReport", yearText + shortNames[quarter - 1]);
    setText ("lastDay", yearText + lastDayOf (quarter));
}

// Finds the facts for an article on the financial report that a company publishes today. The article compares the
// company's results with those of the same period a year before.
void Reporter::describeReport()
{
    const auto event = findEvent (Event::report, today);
    if (! event)
        return;
    const int year = event->year, quarter = event->quarter;
    const auto report = exchange.figures().ofQuarter (security.code, year, quarter);
    const auto reportYearBefore = exchange.figures().ofQuarter (security.code, year - 1, quarter);
    if (report == nullptr || reportYearBefore == nullptr)
        return;
    const auto results = figuresOf (*report), resultsYearBefore = figuresOf (*reportYearBefore);

    // An article is put together from prepared sentences. This flag selects the sentences on financial results.
    setFlag ("results");

    // Accountants only check the report on the fourth quarter, which covers the whole year.
    setFlag ("audited", quarter == 4);

    // Newspapers only write about a profit of two billion yuan or more, or about an unusual result, such as a loss.
    setFlag ("companyNews", results.profit >= 2e9 || isUnusual (results.profit, resultsYearBefore.profit));
    describeNameOfReport (year, quarter);
    describeGrowth (periodText (year, quarter), results, resultsYearBefore);
    describeBalance (*report);
    addExhibit ("report", tableOfReport (*report, *reportYearBefore));
}

// Describes what a company owns, what it owes, and how much it earns for each share and in percent of its equity.
void Reporter::describeBalance (const v1::Financial& report)
{
    setText ("assets", moneyText (report.totalAssets));
    setText ("equity", moneyText (report.equity));
    setText ("debt", percentText (report.debtRatio));
    setText ("eps", fixedText (report.basicEps, 2));
    setText ("roe", fixedText (report.roe, 2) + "%");
}

// Announces what profit or loss a company expects, ahead of its report: in January for the last year, and in July for
// the first half of this year. Flags choose the sentences of the announcement, and texts fill their gaps.
void Reporter::describePreview()
{
    // The report on the fourth quarter covers the whole year, that on the second quarter half of it.
    const bool isJanuary = monthOfYear (today) == 1;
    const int year = isJanuary ? yearOf (today) - 1 : yearOf (today), quarter = isJanuary ? 4 : 2;

    // The simulated exchange already knows the report that is yet to come.
    const auto report = exchange.figures().ofQuarter (security.code, year, quarter);
    const auto reportYearBefore = exchange.figures().ofQuarter (security.code, year - 1, quarter);
    if (report == nullptr || reportYearBefore == nullptr)
        return;
    const auto yearText = std::to_string (year) + "年";
    const auto results = figuresOf (*report), resultsYearBefore = figuresOf (*reportYearBefore);
    setFlag ("preview");

    // The period is named "year" or "half-year", with its first and last day.
    setText ("period", yearText + (quarter == 4 ? "年度" : "半年度"));
    setText ("firstDay", yearText + "1月1日");
    setText ("lastDay", lastDayOf (quarter));
    describeGrowth (periodText (year, quarter), results, resultsYearBefore);
    describeRangeOfProfit (results.profit, resultsYearBefore.profit);
}

// The step to which a sum of money is rounded so that two digits stay: 10 million for 123 million.
static double stepOfTwoDigits (double money) { return std::pow (10, std::floor (std::log10 (std::max (money, 1e6))) - 1); }

// Companies announce roughly what they have earned before their exact report appears. This invents the two round sums
// for such an announcement: "a profit of 150 to 170 million yuan, which is 50% to 70% more than last year".
void Reporter::describeRangeOfProfit (double profit, double profitYearBefore)
{
    // The announcement says "loss" instead of writing a minus sign. The sums are rounded to multiples of `step`: of 10
    // million yuan for sums such as 153 million.
    const double size = std::abs (profit), step = stepOfTwoDigits (size);

    // Before they are rounded, the lower sum is 91% to 96% of the exact profit or loss, and the higher sum is 104% to 109%.
    const double exactLow = size * (0.96 - 0.05 * randomFraction (Choice::previewLow));
    const double exactHigh = size * (1.04 + 0.05 * randomFraction (Choice::previewHigh));
    const double low = std::floor (exactLow / step) * step, high = std::ceil (exactHigh / step) * step;
    setText ("low", moneyText (low));
    setText ("high", moneyText (high));

    // Last year's result, with the words "net profit" or "net loss" before the sum.
    setText ("profitBefore", (profitYearBefore > 0 ? "净利润" : "净亏损") + moneyText (std::abs (profitYearBefore)));

    // If one of the two years brings a loss, a change in percent says nothing.
    if (profit <= 0 || profitYearBefore <= 0)
        return;

    // By how many percent the profit rises or falls: from 100 million to 150 or 170 million, by 50% or 70%.
    const double changeToLow = std::abs (100 * (low / profitYearBefore - 1));
    const double changeToHigh = std::abs (100 * (high / profitYearBefore - 1));

    // The announcement names the smaller percentage first: "50% to 70%".
    setText ("least", fixedText (std::min (changeToLow, changeToHigh), 0) + "%");
    setText ("most", fixedText (std::max (changeToLow, changeToHigh), 0) + "%");
}

static std::string cashText (double cash) { return cash > 0 ? "派" + fixedText (cash, 2) + "元" : ""; }
static std::string newSharesText (int shares) { return shares > 0 ? "转增" + std::to_string (shares) + "股" : ""; }
static bool isForHalfYear (const Dividend& dividend) { return monthOfYear (dividend.day) >= 9; }         // earlier ones are for the last year

// Announces a dividend: what shareholders get for ten shares, in cash or in new shares. Who buys the share on the
// ex-rights day or later doesn't get it. Flags choose the sentences of the announcement, and texts fill their gaps.
void Reporter::describeDividend()
{
    // The announcement comes some trading days before the ex-rights day.
    const auto event = findEvent (Event::exRights, tradingDaysLater (today, daysBeforeExRights));
    if (! event)
        return;
    const auto& dividend = event->dividend;
    const int year = yearOf (dividend.day);
    const auto lastDayToBuy = tradingDaysBefore (dividend.day, 1);

    // What shareholders get for ten shares: new shares alone, and cash and new shares together.
    const auto newShares = newSharesText (dividend.newSharesPerTen), payment = cashText (10 * dividend.cash) + newShares;
    setFlag ("dividend");

    // The dividend is for the first half of this year, or for the whole year before.
    setText ("period", isForHalfYear (dividend) ? std::to_string (year) + "年半年度" : std::to_string (year - 1) + "年年度");
    setText ("recordDate", fullDayText (lastDayToBuy));
    setText ("exDate", fullDayText (dividend.day));
    setText ("payment", payment);
    setText ("newShares", newShares);

    // The columns are the last day to buy, the ex-rights day, and the payment for ten shares.
    Exhibit table { .columns = { "股权登记日", "除权除息日", "每10股" }, .rows = { textRow ({ dateText (lastDayToBuy), dateText (dividend.day), payment }) } };
    if (dividend.cash > 0)
        addCashAndYield (dividend.cash, table);
    addExhibit ("dividend", std::move (table));
}

// Announces how much cash a company pays as a dividend, for ten shares and for all shares, and the yield: the payment
// in percent of the share's price. Texts fill the gaps in the sentences of the announcement.
void Reporter::addCashAndYield (double cashPerShare, Exhibit& table)
{
    const double allShares = quoteOn (today).totalShares;
    setText ("paid", "派发现金红利" + fixedText (10 * cashPerShare, 2) + "元（含税）");
    setText ("allShares", sharesText (allShares));
    setText ("paidInAll", moneyText (cashPerShare * allShares));

    // A bar has the prices of one day: today or, if the share wasn't traded today, the last day on which it was.
    const auto lastBar = lastBarBefore (endOfDay (today));
    if (! lastBar)
        return;
    const auto close = fixedText (lastBar->close, security.decimals), closeDate = dayText (lastBar->time);
    const auto yield = percentText (100 * cashPerShare / lastBar->close);
    setText ("close", close);
    setText ("closeDate", closeDate);
    setText ("yield", yield);

    // The table of the dividend has a single row. It gets two more columns: the closing price and the yield.
    table.columns.insert (table.columns.end(), { closeDate + "收盘价", "股息率" });
    table.rows[0].cells.insert (table.rows[0].cells.end(), { { close }, { yield } });
}

struct ReasonToStop { Flag name; int daysAllowed; };

// Makes up a reason for which the exchange allows that a share isn't traded for so many days.
static ReasonToStop makeUpReasonToStop (int days)
{
    if (days <= 5)
        return { "changeOfControl", days <= 2 ? 2 : 5 }; // two days, which can be prolonged to five
    if (days <= 10)
        return { "purchaseOfAssets", 10 };
    return { "awaitsApproval", 25 };
}

// Describes why a share can't be traded, for how many days, and what it cost before.
void Reporter::describeStopOfTrade (int64_t firstDay, int days)
{
    const auto reason = makeUpReasonToStop (days);
    setFlag (reason.name);
    setText ("daysSuspended", std::to_string (days));
    setText ("mostDaysSuspended", std::to_string (reason.daysAllowed));
    setText ("firstDate", fullDayText (firstDay));
    if (const auto lastBar = lastBarBefore (firstDay))
    {
        setText ("lastDate", dayText (lastBar->time));
        setText ("lastPrice", priceText (lastBar->close, security));
    }
}

// Makes up whether a company had to give up the plan for which its share was suspended. One in three does.
static bool hasPlanFailed (const std::string& code, int64_t firstDay)
{
    return randomBits (hashText (code), static_cast<uint64_t> (tradingDayNumber (firstDay))) % 3 == 0;
}

// Announces that a share can't be traded while its company works on a plan, such as a large purchase, or that it is
// traded again after the plan has succeeded or failed. Flags choose the sentences of the announcement.
void Reporter::describeSuspension()
{
    const bool isTradedAgain = kind == ArticleKind::resumption;
    const auto event = findEvent (isTradedAgain ? Event::resumption : Event::suspension, today);
    if (! event)
        return;
    const auto firstDayWithoutTrade = isTradedAgain ? tradingDaysBefore (today, event->daysSuspended) : today;
    setFlag (isTradedAgain ? Flag ("resumes") : Flag ("halts"));

    // hasPlanFailed() decides at random, but always in the same way for the same company and day.
    setFlag ("planFailed", isTradedAgain && hasPlanFailed (security.code, firstDayWithoutTrade));
    describeStopOfTrade (firstDayWithoutTrade, event->daysSuspended);
}

// How far a share must move away from the index until its company has to explain that. It depends on how far the price may move in a day.
static const char* thresholdOfSwing (const v1::ObjInfo& share)
{
    const auto mostPercentPerDay = std::lround (100 * share.limit);
    if (mostPercentPerDay == 5)
        return "12%";
    return mostPercentPerDay == 20 ? "30%" : "20%";
}

// Announces that a share has moved far away from the index within two or three days. The company must then say what it knows of the reason.
void Reporter::describeSwing()
{
    const auto swings = exchange.buyers().swings (today, today, security.code);
    if (swings.empty())
        return;
    const auto& swing = swings[0];
    const bool rises = swing.deviation > 0;
    const double priceToEarnings = quoteOn (today).pe;
    setFlag ("swing");
    setFlag ("rises", rises);
    setFlag ("earns", priceToEarnings > 0);
    setText ("date", dayText (today));
    setText ("numberOfDays", swing.days == 2 ? "两" : "三");
    setText ("direction", rises ? "涨幅" : "跌幅");
    setText ("deviation", percentText (swing.deviation));
    setText ("threshold", thresholdOfSwing (security));
    setText ("pe", fixedText (priceToEarnings, 2));
    const auto bars = exchange.dayBars (security.code, static_cast<size_t> (swing.days), endOfDay (today));
    describeDaysOfSwing (bars);
    describeLastTradeOfExecutives (bars[0].time);
}

// Tells which executive was the last to buy or sell shares of his own company since a day, and how many shares.
void Reporter::describeLastTradeOfExecutives (int64_t firstDay)
{
    const auto newestFirst = exchange.buyers().executiveTradesOf (security.code, firstDay, endOfDay (today));
    if (newestFirst.empty())
        return;
    const auto& last = newestFirst.front();
    setFlag ("executivesTraded");
    setText ("trader", last.post + last.name + (isPurchase (last) ? "增持" : "减持") + "公司股份" + sharesText (last.shares));
}

// Adds a table of how far a share and the index of its market moved on each of some days, and lists these days.
void Reporter::describeDaysOfSwing (const std::vector<v1::HisQuote>& bars)
{
    constexpr const char* indexOfAllShenzhen = "SZ399106";
    const auto& nameOfIndex = exchange.find (security.code.starts_with ("SH") ? mainIndex : indexOfAllShenzhen)->name;
    Exhibit table { .columns = { "日期", "收盘价", "涨跌幅", nameOfIndex, "偏离值" } };
    std::string days;
    for (const auto& bar : bars)
    {
        const double change = 100 * (bar.close / bar.previousClose - 1);
        const double changeOfIndex = 100 * exchange.buyers().indexChangeOf (security.code, bar.time);
        const Exhibit::Cell date { dateText (bar.time) }, close { fixedText (bar.close, security.decimals) };
        table.rows.push_back ({ .cells = { date, close, changeCell (change), changeCell (changeOfIndex), changeCell (change - changeOfIndex) } });
        addToList (days, dayText (bar.time));
    }
    addExhibit ("swing", std::move (table));
    setText ("days", days);
}

// Names the executives who bought or sold shares of their own company, tells how many shares these were in all, and adds a table of the trades.
void Reporter::describeTradesOfExecutives (const std::vector<ExecutiveTrade>& trades, const char* boughtOrSold)
{
    const double allShares = quoteOn (today).totalShares;
    Exhibit table { .columns = { "姓名", "职务", boughtOrSold, "均价", "金额", "占总股本" } };
    std::string people;
    double sharesTraded = 0;
    for (const auto& trade : trades)
    {
        const double shares = std::abs (trade.shares), percentOfCompany = 100 * shares / allShares;
        const auto price = fixedText (trade.price, security.decimals), money = moneyText (shares * trade.price);
        table.rows.push_back (textRow ({ trade.name, trade.post, sharesText (shares), price, money, smallPartText (percentOfCompany) }));
        addToList (people, trade.post + trade.name);
        sharesTraded += shares;
    }
    setText ("people", people);
    setText ("shares", sharesText (sharesTraded));
    addExhibit ("executives", std::move (table));
}

// Announces that executives bought or sold shares of their own company today. A simulated day has only purchases, or a
// single sale. Flags choose the sentences of the announcement, and texts fill their gaps.
void Reporter::describeExecutives()
{
    const auto trades = exchange.buyers().executiveTradesOf (security.code, today, endOfDay (today));
    if (trades.empty())
        return;

    // The first trade shows whether all of them are purchases.
    const bool haveBought = isPurchase (trades[0]), areSeveral = trades.size() > 1;

    // The heading of a column in the table of trades: "bought" or "sold".
    describeTradesOfExecutives (trades, haveBought ? "增持" : "减持");
    setFlag (haveBought ? Flag ("buys") : Flag ("sells"));
    setFlag ("severalExecutives", areSeveral);

    // Several people are called "executives", a single one by his post.
    setText ("post", areSeveral ? "董监高人员" : trades[0].post);
    setText ("tradeDate", fullDayText (today));

    // A sale was announced some weeks before, with the most shares that were to be sold.
    if (! haveBought)
        setText ("planned", sharesText (plannedShares (trades[0])));
}

// Announces that an executive is going to sell shares of his own company in some weeks.
void Reporter::describePlannedSale()
{
    const auto dayOfSale = tradingDaysLater (today, daysBeforeSale);     // the simulated exchange also knows later trades
    const auto trades = exchange.buyers().executiveTradesOf (security.code, dayOfSale, endOfDay (dayOfSale));
    const auto sale = std::ranges::find_if_not (trades, isPurchase);
    if (sale == trades.end())
        return;
    const double shares = plannedShares (*sale), allShares = quoteOn (today).totalShares;
    setFlag ("sellsLater");
    setText ("people", sale->post + sale->name);
    setText ("post", sale->post);
    setText ("shares", sharesText (shares));
    const auto row = textRow ({ sale->name, sale->post, sharesText (shares), smallPartText (100 * shares / allShares) });
    addExhibit ("executives", { .columns = { "姓名", "职务", "拟减持", "占总股本" }, .rows = { row } });
}

// Announces that a share is traded for the first time, on which board of the exchange, and how many shares of the company can be traded.
void Reporter::describeListing()
{
    std::string board = "主板";                          // the share's code tells the board
    if (security.code.starts_with ("SH688"))
        board = "科创板";
    if (security.code.starts_with ("SZ3"))
        board = "创业板";
    const auto freeShares = sharesText (exchange.circulatingSharesOn (security.code, article.time));
    const auto* industry = exchange.industryOf (security.code);
    const std::string industryName = industry != nullptr ? industry->name : "--";
    setFlag ("listing");
    setText ("board", board);
    setText ("freeShares", freeShares);
    addExhibit ("listing", { .columns = { "证券代码", "上市日期", "上市板块", "上市流通", "所属行业" },
                             .rows = { textRow ({ security.shortCode, dateText (article.time), board, freeShares, industryName }) } });
}
} // namespace market
