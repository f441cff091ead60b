#include "services/Diagnosis.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

#include "market/Averages.h"
#include "market/ChartRecords.h"
#include "market/NumberText.h"
#include "market/Parts.h"
#include "market/ShareFigures.h"
#include "services/PageFigures.h"

namespace service
{
namespace
{
using market::averageClose, market::Exchange, market::fixedText;
using Bars = std::span<const v1::HisQuote>;

constexpr size_t week = 5, twoWeeks = 10, month = 20, quarter = 60;

// Two results that can't be told as a figure where profits are compared.
constexpr double companyMadeLoss = -std::numeric_limits<double>::infinity();             // earns no points
constexpr double profitAfterLoss = std::numeric_limits<double>::infinity();              // earns all points

//======================================================================================================================
// What the rules look at.
struct Evidence
{
    Evidence (const Exchange& exchange, const std::string& itsCode, int64_t lastDay)
        : code (itsCode), figures (exchange.financial (code)), isWarned (exchange.find (code)->name.find ("ST") != std::string::npos),
          hasStagedDays (exchange.hasStagedDays (code))
    {
        bars = exchange.dayBars (code, quarter, lastDay + market::secondsPerDay, market::Adjustment::forward);
        for (const auto& [day, past] : exchange.figures().priceEarnings (code, 250))
            ratios.push_back (past);
        if (! ratios.empty())
            ratio = ratios.back();
        if (figures != nullptr && ! bars.empty())
            bookRatio = close() * figures->totalShares / figures->equity;
        for (const auto& report : exchange.annualReports (code, 5))
            yearsWithProfit += report.profit > 0;
    }

    bool   isOldEnough() const { return bars.size() >= month; }
    bool   isProfitable() const { return ratio > 0; }
    double withoutEarnings() const { return ratio < 0 ? companyMadeLoss : dvex::unknown; }       // the ratio of a B share is unknown

    double close() const { return bars.back().close; }
    Bars   latest (size_t days) const { return Bars (bars).last (std::min (days, bars.size())); }
    double average (size_t days) const { return averageClose (bars, days); }
    double averageBefore (size_t daysAgo, size_t days) const
    {
        return averageClose (Bars (bars).first (bars.size() - std::min (daysAgo, bars.size() - 1)), days);
    }

    std::string code;
    std::vector<v1::HisQuote> bars;
    std::shared_ptr<v1::Financial> figures;              // null: nothing published
    double ratio = dvex::unknown;                        // price to profit; nobody publishes that of B shares
    double bookRatio = 0;                                // price to book value
    double usualRatio = 0, usualBookRatio = 0;           // the same in the industry
    std::vector<double> ratios;                          // of the past year
    int yearsWithProfit = 0;
    const bool isWarned;                                 // by the exchange: "ST" in its name
    const bool hasStagedDays;                            // the medians of its industry leave it out, as in charts
};

// In percent.
double change (double now, double before) { return before > 0 ? 100 * (now / before - 1) : dvex::unknown; }

template <typename Member> double meanOf (Bars bars, Member member)
{
    double sum = 0;
    for (const auto& bar : bars)
        sum += static_cast<double> (bar.*member);
    return sum / static_cast<double> (bars.size());
}

//----------------------------------------------------------------------------------------------------------------------
// How far the average price of a month has moved in two weeks.
double changeOfAverage (const Evidence& share) { return change (share.average (month), share.averageBefore (twoWeeks, month)); }

// How far the price is from the highest close of the quarter, in percent: 0 or less.
double belowHighest (const Evidence& share)
{
    return change (share.close(), std::ranges::max (share.bars, {}, &v1::HisQuote::close).close);
}

// What large investors bought more than they sold, in percent of all trade.
double netPart (Bars bars)
{
    double net = 0, amount = 0;
    for (const auto& bar : bars)
    {
        net += market::mainForceNetOf (bar);
        amount += bar.amount;
    }
    return amount > 0 && market::hasFlows (bars.back()) ? 100 * net / amount : dvex::unknown;
}

// On how many days of the month large investors bought more than they sold.
double daysWithInflow (const Evidence& share)
{
    const auto bars = share.latest (month);
    if (! market::hasFlows (bars.back()))
        return dvex::unknown;
    return static_cast<double> (std::ranges::count_if (bars, [] (const auto& bar) { return market::mainForceNetOf (bar) > 0; }));
}

// Volume on days that closed higher, compared with days that closed lower.
double risingVolume (const Evidence& share)
{
    struct Side { double volume = 0, days = 0; } rising, falling;
    const auto bars = share.latest (month + 1);
    for (size_t i = 1; i < bars.size(); ++i)
    {
        if (bars[i].close == bars[i - 1].close)
            continue;
        auto& side = bars[i].close > bars[i - 1].close ? rising : falling;
        side.volume += bars[i].volume;
        ++side.days;
    }
    constexpr double highestShown = 9.99;
    if (falling.days == 0)
        return highestShown;
    if (rising.days == 0)
        return 0;
    if (! (falling.volume > 0))
        return dvex::unknown;
    return rising.volume / rising.days / (falling.volume / falling.days);
}

// On how many days of the last two weeks the price fell by more than 1% while volume was half as high again as usual.
double heavyFalls (const Evidence& share)
{
    const auto bars = share.latest (twoWeeks + 1);
    const double usualVolume = meanOf (share.latest (month), &v1::HisQuote::volume);
    int days = 0;
    for (size_t i = 1; i < bars.size(); ++i)
        days += bars[i].volume > 1.5 * usualVolume && change (bars[i].close, bars[i - 1].close) < -1;
    return days;
}

// Profit in percent of the book value: price to book value, divided by price to profit.
double returnOnEquity (const Evidence& share)
{
    return share.figures != nullptr && share.bookRatio > 0 ? 100 * share.bookRatio / share.ratio : dvex::unknown;
}

double profitGrowth (const Evidence& share)
{
    if (share.figures == nullptr)
        return dvex::unknown;
    const bool hasProfit = share.figures->supplement()->netProfit > 0;
    if (! hasProfit)
        return companyMadeLoss;
    const double growth = share.figures->profitGrowth;
    const bool hadLossBefore = std::isnan (growth);      // growth can't be computed from a loss
    return hadLossBefore ? profitAfterLoss : growth;
}

double incomeGrowth (const Evidence& share) { return share.figures != nullptr ? share.figures->incomeGrowth : dvex::unknown; }
double yearsWithProfit (const Evidence& share) { return share.figures != nullptr ? share.yearsWithProfit : dvex::unknown; }

// Price to profit, in percent of what is usual in the industry.
double ratioInIndustry (const Evidence& share)
{
    return share.isProfitable() ? 100 * share.ratio / share.usualRatio : share.withoutEarnings();
}

// On how many days of the past year the ratio of price to profit was lower than now, in percent. Days without a profit don't count.
double ratioInYear (const Evidence& share)
{
    if (! share.isProfitable())
        return share.withoutEarnings();
    const auto daysWithProfit = std::ranges::count_if (share.ratios, [] (double ratio) { return ratio > 0; });
    const auto lowerDays = std::ranges::count_if (share.ratios, [&] (double ratio) { return ratio > 0 && ratio < share.ratio; });
    return daysWithProfit > 0 ? 100.0 * static_cast<double> (lowerDays) / static_cast<double> (daysWithProfit) : dvex::unknown;
}

// Price to book value, in percent of what is usual in the industry.
double bookRatioInIndustry (const Evidence& share)
{
    return share.figures != nullptr ? 100 * share.bookRatio / share.usualBookRatio : dvex::unknown;
}

//======================================================================================================================
// Half of the points are given from `half` on, all from `full` on; where `full` is the smaller one, the figure has to be low. diagnose.html says
// in a sentence what each part goes by, and draws the figures behind it.
enum class Unit { percent, change, times, days, years, money };
struct Rule
{
    bool wantsLow() const { return full < half; }

    Part part;
    int points;
    double half, full;
    Unit unit;
    const char* title;
    double (*figure) (const Evidence& share);
};
// clang-format off
constexpr Rule rules[]
{
    { trend,   6,  -3,   0,    Unit::change,  "收盘价比20日均线",      [] (const auto& s) { return change (s.close(), s.average (month)); } },
    { trend,   6,  -1,   1,    Unit::change,  "20日均线比10日前",      changeOfAverage },
    { trend,   4,  -3,   0,    Unit::change,  "20日均线比60日均线",    [] (const auto& s) { return change (s.average (month), s.average (quarter)); } },
    { trend,   4,  -15,  -5,   Unit::change,  "比60日最高收盘价",      belowHighest },
    { money,   8,  0,    2,    Unit::change,  "5日主力净额占成交额",   [] (const auto& s) { return netPart (s.latest (week)); } },
    { money,   8,  0,    1,    Unit::change,  "20日主力净额占成交额",  [] (const auto& s) { return netPart (s.latest (month)); } },
    { money,   4,  9,    12,   Unit::days,    "20日内净流入",          daysWithInflow },
    { volume,  8,  0.9,  1.1,  Unit::times,   "上涨日与下跌日均量比",  risingVolume },
    { volume,  8,  1,    0,    Unit::days,    "10日内放量下跌",        heavyFalls },
    { volume,  4,  3e7,  1e8,  Unit::money,   "20日日均成交额",        [] (const auto& s) { return meanOf (s.latest (month), &v1::HisQuote::amount); } },
    { results, 8,  5,    12,   Unit::percent, "近四季净资产收益率",    returnOnEquity },
    { results, 6,  0,    15,   Unit::change,  "{period}净利润同比",    profitGrowth },
    { results, 4,  0,    10,   Unit::change,  "{period}营业收入同比",  incomeGrowth },
    { results, 2,  4,    5,    Unit::years,   "近五年盈利",            yearsWithProfit },
    { value,   8,  110,  80,   Unit::percent, "市盈率为行业中位数的",  ratioInIndustry },
    { value,   6,  70,   30,   Unit::percent, "市盈率高于一年中",      ratioInYear },
    { value,   6,  110,  80,   Unit::percent, "市净率为行业中位数的",  bookRatioInIndustry },
};
// clang-format on

// Whether the rules of a part of the diagnosis give as many points as the part has.
constexpr bool hasAllPoints (size_t part)
{
    int sum = 0;
    for (const auto& rule : rules)
        sum += rule.part == part ? rule.points : 0;
    return sum == pointsOfPart;
}
static_assert (hasAllPoints (trend) && hasAllPoints (money) && hasAllPoints (volume) && hasAllPoints (results) && hasAllPoints (value),
               "the rules of each part share its points: a new one takes them from the others");
static_assert (std::ranges::all_of (rules, [] (const Rule& rule) { return rule.points % 2 == 0; }), "half of the points are given, too");

// A figure is rounded as it is shown, before it gets its points. Otherwise users might read "2%" and find that 2% didn't count.
double rounded (double figure, Unit unit)
{
    const auto toSteps = [&] (double steps) { return std::round (figure * steps) / steps; };
    switch (unit)
    {
        case Unit::percent: return toSteps (10);
        case Unit::change:
        case Unit::times:   return toSteps (100);
        case Unit::money:   return toSteps (1e-4);
        case Unit::days:
        case Unit::years:   break;
    }
    return toSteps (1);
}

std::string textOf (double figure, Unit unit)
{
    switch (unit)
    {
        case Unit::percent: return fixedText (figure, 1) + "%";
        case Unit::change:  return (figure > 0.005 ? "+" : "") + fixedText (figure, 2) + "%";
        case Unit::times:   return fixedText (figure, 2);
        case Unit::days:    return fixedText (figure, 0) + "天";
        case Unit::years:   return fixedText (figure, 0) + "年";
        case Unit::money:   return market::moneyText (figure);
    }
    return {};
}

// A limit from which a figure gets points. Limits are written with fewer decimals than figures.
std::string limitText (double limit, Unit unit)
{
    switch (unit)
    {
        case Unit::percent:
        case Unit::change:  return fixedText (limit, limit == std::round (limit) ? 0 : 1) + "%";
        case Unit::times:   return fixedText (limit, 1);
        case Unit::days:
        case Unit::years:
        case Unit::money:   break;
    }
    return textOf (limit, unit);
}

// From which figure on a rule gives all or half of its points: "≥2%得8分，≥0%得4分".
std::string explain (const Rule& rule)
{
    const auto step = [&] (double limit, int points)
    {
        return (rule.wantsLow() ? "≤" : "≥") + limitText (limit, rule.unit) + "得" + std::to_string (points) + "分";
    };
    return step (rule.full, rule.points) + "，" + step (rule.half, rule.points / 2);
}

// The title of a rule. Some begin with the period of the company's newest report, without its year.
std::string titleOf (const Rule& rule, const Evidence& share)
{
    constexpr std::string_view placeholder = "{period}", year = "2026年";            // as long as any year
    const std::string title = rule.title;
    if (! title.starts_with (placeholder))
        return title;
    const auto period = share.figures != nullptr ? periodText (*share.figures).substr (year.size()) : "";
    return period + title.substr (placeholder.size());
}

int pointsFor (double figure, const Rule& rule)
{
    const auto reaches = [&] (double limit) { return rule.wantsLow() ? figure <= limit : figure >= limit; };
    if (std::isnan (figure) || figure == companyMadeLoss)
        return 0;
    if (reaches (rule.full))
        return rule.points;
    return reaches (rule.half) ? rule.points / 2 : 0;
}

// A figure as users read it.
std::string resultText (double figure, Unit unit)
{
    if (std::isnan (figure))
        return "--";
    if (figure == companyMadeLoss)
        return "亏损";
    if (figure == profitAfterLoss)
        return "扭亏";
    return textOf (figure, unit);
}

// What a rule finds for a share, and how many points it gives.
Mark apply (const Rule& rule, const Evidence& share)
{
    double figure = rule.figure (share);
    if (std::isfinite (figure))
        figure = rounded (figure, rule.unit);
    const bool isKnown = ! std::isnan (figure);
    return { titleOf (rule, share), resultText (figure, rule.unit), explain (rule), pointsFor (figure, rule), rule.points, isKnown };
}

//======================================================================================================================
// The points of the known parts, as a percentage of what these can give. A share with a risk warning never gets a high score.
int scoreOf (const std::array<int, numParts>& pointsOfParts, bool isWarned)
{
    int sum = 0, knownParts = 0;
    for (const int points : pointsOfParts)
        if (points != unknownPoints)
        {
            sum += points;
            ++knownParts;
        }
    const auto score = static_cast<int> (std::lround (100.0 * sum / (knownParts * pointsOfPart)));
    return std::min (isWarned ? mostOfWarned : 100, score);
}

// Applies all rules to a share. A share that is traded for less than a month isn't judged.
Diagnosis diagnose (const Evidence& share)
{
    Diagnosis diagnosis { .code = share.code };
    diagnosis.points.fill (unknownPoints);
    if (! share.isOldEnough())
        return diagnosis;
    for (const auto& rule : rules)
    {
        const auto mark = apply (rule, share);
        auto& points = diagnosis.points[rule.part];
        if (mark.isKnown)
            points = (points == unknownPoints ? 0 : points) + mark.points;
        diagnosis.marks[rule.part].push_back (mark);
    }
    const bool hasPublishedResults = diagnosis.points[results] != unknownPoints;
    if (hasPublishedResults)
        diagnosis.score = scoreOf (diagnosis.points, share.isWarned);
    return diagnosis;
}

// The median of a figure in an industry. Neither example shares nor companies with a loss count.
double usualOf (const std::vector<std::optional<Evidence>>& shares, double Evidence::*figure)
{
    std::vector<double> values;
    for (const auto& share : shares)
    {
        const double value = (*share).*figure;
        if (value > 0 && ! share->hasStagedDays)
            values.push_back (value);
    }
    const bool canCompare = values.size() > 1;
    return canCompare ? market::medianOf (std::move (values)) : dvex::unknown;
}
}

const Diagnosis& IndustryDiagnosis::of (const std::string& code) const { return *std::ranges::find (members, code, &Diagnosis::code); }

// Diagnoses all shares in the industry of this one, as they are compared with each other. That is done once a day.
std::shared_ptr<const IndustryDiagnosis> Diagnoses::of (const std::string& code)
{
    const auto* block = exchange.industryOf (code);
    const auto codes = block != nullptr ? block->members : std::vector { code };
    const auto tradingDay = lastClosedDay (exchange);
    const auto days = market::dateText (tradingDay) + market::dateText (exchange.now()); // reports come out on days without trade, too
    std::lock_guard lock (mutex);
    auto& computed = industries[block != nullptr ? block->code : code];
    if (computed.days == days)
        return computed.industry;

    std::vector<std::optional<Evidence>> shares (codes.size());
    market::parallelForParts (shares.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            shares[i].emplace (exchange, codes[i], tradingDay);
    });
    auto industry = std::make_shared<IndustryDiagnosis>();
    industry->usualRatio = usualOf (shares, &Evidence::ratio);
    const auto usualBookRatio = usualOf (shares, &Evidence::bookRatio);
    for (auto& share : shares)
    {
        share->usualRatio = industry->usualRatio;
        share->usualBookRatio = usualBookRatio;
        industry->members.push_back (diagnose (*share));
    }
    std::ranges::stable_sort (industry->members, std::greater(), &Diagnosis::score);
    computed = { days, industry };
    return industry;
}
}
