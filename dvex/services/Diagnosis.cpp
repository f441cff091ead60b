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
constexpr double never = -std::numeric_limits<double>::infinity();     // a known figure that earns no points: a loss, where profit is compared
constexpr double turned = -never;                        // one that earns them all: a profit after a loss

//======================================================================================================================
// What the rules look at.
struct Evidence
{
    Evidence (const Exchange& exchange, const std::string& itsCode, int64_t lastDay)
        : code (itsCode), figures (exchange.financial (code)), isWarned (exchange.find (code)->name.find ("ST") != std::string::npos),
          isExample (exchange.isExample (code))
    {
        bars = exchange.dayBars (code, quarter, lastDay + market::secondsPerDay, market::Adjustment::forward);
        for (const auto& [day, past] : exchange.figures().ratios (code, 250))
            ratios.push_back (past);
        if (! ratios.empty())
            ratio = ratios.back();
        if (figures != nullptr && ! bars.empty())
            bookRatio = close() * figures->totalShares / figures->equity;
        for (const auto& report : exchange.annualReports (code, 5))
            yearsWithProfit += report.profit > 0;
    }

    bool   isOldEnough() const { return bars.size() >= month; }
    bool   earns() const { return ratio > 0; }
    double withoutEarnings() const { return ratio < 0 ? never : dvex::unknown; }         // a loss, or a B share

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
    const bool isExample;                                // the medians of its industry leave it out, as in charts
};

double change (double now, double before) { return before > 0 ? 100 * (now / before - 1) : dvex::unknown; }

template <typename Member> double meanOf (Bars bars, Member member)
{
    double sum = 0;
    for (const auto& bar : bars)
        sum += static_cast<double> (bar.*member);
    return sum / static_cast<double> (bars.size());
}

//----------------------------------------------------------------------------------------------------------------------
double changeOfAverage (const Evidence& share) { return change (share.average (month), share.averageBefore (twoWeeks, month)); }

double belowHighest (const Evidence& share)
{
    return change (share.close(), std::ranges::max (share.bars, {}, &v1::HisQuote::close).close);
}

double netPart (Bars bars)                               // what the main force put in, percent of the trade
{
    double net = 0, amount = 0;
    for (const auto& bar : bars)
    {
        net += market::mainNetOf (bar);
        amount += bar.amount;
    }
    return amount > 0 && market::hasFlows (bars.back()) ? 100 * net / amount : dvex::unknown;
}

double daysWithInflow (const Evidence& share)
{
    const auto bars = share.latest (month);
    if (! market::hasFlows (bars.back()))
        return dvex::unknown;
    return static_cast<double> (std::ranges::count_if (bars, [] (const auto& bar) { return market::mainNetOf (bar) > 0; }));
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
    constexpr double onlyRises = 9.99;
    if (falling.days == 0)
        return onlyRises;
    if (rising.days == 0)
        return 0;
    return falling.volume > 0 ? rising.volume / rising.days / (falling.volume / falling.days) : dvex::unknown;
}

double heavyFalls (const Evidence& share)
{
    const auto bars = share.latest (twoWeeks + 1);
    const double usual = meanOf (share.latest (month), &v1::HisQuote::volume);
    int days = 0;
    for (size_t i = 1; i < bars.size(); ++i)
        days += bars[i].volume > 1.5 * usual && change (bars[i].close, bars[i - 1].close) < -1;
    return days;
}

double returnOnEquity (const Evidence& share)
{
    return share.figures != nullptr && share.bookRatio > 0 ? 100 * share.bookRatio / share.ratio : dvex::unknown;
}

double profitGrowth (const Evidence& share)
{
    if (share.figures == nullptr)
        return dvex::unknown;
    const double growth = share.figures->profitGrowth;
    return ! (share.figures->supplement()->netProfit > 0) ? never : std::isnan (growth) ? turned : growth;
}

double incomeGrowth (const Evidence& share) { return share.figures != nullptr ? share.figures->incomeGrowth : dvex::unknown; }
double yearsWithProfit (const Evidence& share) { return share.figures != nullptr ? share.yearsWithProfit : dvex::unknown; }

double ratioInIndustry (const Evidence& share)
{
    return share.earns() ? 100 * share.ratio / share.usualRatio : share.withoutEarnings();
}

double ratioInYear (const Evidence& share)               // on how many of the days with a profit it was lower, percent
{
    if (! share.earns())
        return share.withoutEarnings();
    const auto earned = std::ranges::count_if (share.ratios, [] (double ratio) { return ratio > 0; });
    const auto lower = std::ranges::count_if (share.ratios, [&] (double ratio) { return ratio > 0 && ratio < share.ratio; });
    return earned > 0 ? 100.0 * static_cast<double> (lower) / static_cast<double> (earned) : dvex::unknown;
}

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

// As precisely as it is shown, so that a figure never contradicts its points.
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

std::string explain (const Rule& rule)                   // "≥2%得8分，≥0%得4分"
{
    const auto step = [&] (double limit, int points)
    {
        return (rule.wantsLow() ? "≤" : "≥") + limitText (limit, rule.unit) + "得" + std::to_string (points) + "分";
    };
    return step (rule.full, rule.points) + "，" + step (rule.half, rule.points / 2);
}

std::string titleOf (const Rule& rule, const Evidence& share)
{
    constexpr std::string_view placeholder = "{period}", year = "2026年";            // a period begins with its year, which isn't shown
    const std::string title = rule.title;
    if (! title.starts_with (placeholder))
        return title;
    const auto period = share.figures != nullptr ? periodText (*share.figures).substr (year.size()) : "";
    return period + title.substr (placeholder.size());
}

int pointsFor (double figure, const Rule& rule)
{
    const auto reaches = [&] (double limit) { return rule.wantsLow() ? figure <= limit : figure >= limit; };
    if (std::isnan (figure) || figure == never)
        return 0;
    return reaches (rule.full) ? rule.points : reaches (rule.half) ? rule.points / 2 : 0;
}

Mark apply (const Rule& rule, const Evidence& share)
{
    double figure = rule.figure (share);
    if (std::isfinite (figure))
        figure = rounded (figure, rule.unit);
    const auto text = std::isnan (figure) ? "--" : figure == never ? "亏损" : figure == turned ? "扭亏" : textOf (figure, rule.unit);
    return { titleOf (rule, share), text, explain (rule), pointsFor (figure, rule), rule.points, ! std::isnan (figure) };
}

//======================================================================================================================
int scoreOf (const std::array<int, numParts>& points, bool isWarned)
{
    int sum = 0, known = 0;
    for (const int part : points)
        if (part >= 0)
        {
            sum += part;
            ++known;
        }
    const auto score = static_cast<int> (std::lround (100.0 * sum / (known * pointsOfPart)));
    return std::min (isWarned ? mostOfWarned : 100, score);
}

Diagnosis diagnose (const Evidence& share)
{
    Diagnosis diagnosis { .code = share.code };
    diagnosis.points.fill (-1);
    if (! share.isOldEnough())
        return diagnosis;
    for (const auto& rule : rules)
    {
        const auto mark = apply (rule, share);
        if (auto& points = diagnosis.points[rule.part]; mark.isKnown)
            points = std::max (points, 0) + mark.points;
        diagnosis.marks[rule.part].push_back (mark);
    }
    if (diagnosis.points[results] >= 0)
        diagnosis.score = scoreOf (diagnosis.points, share.isWarned);
    return diagnosis;
}

double usualOf (const std::vector<std::optional<Evidence>>& shares, double Evidence::*figure)
{
    std::vector<double> values;
    for (const auto& share : shares)
        if ((*share).*figure > 0 && ! share->isExample)
            values.push_back ((*share).*figure);
    return values.size() > 1 ? market::medianOf (std::move (values)) : dvex::unknown;            // one is nothing to compare with
}
}

const Diagnosis& IndustryDiagnosis::of (const std::string& code) const { return *std::ranges::find (members, code, &Diagnosis::code); }

std::shared_ptr<const IndustryDiagnosis> Diagnoses::of (const std::string& code)
{
    const auto* block = exchange.industryOf (code);
    const auto codes = block != nullptr ? block->members : std::vector { code };
    const auto day = lastClosedDay (exchange);
    const auto days = market::dateText (day) + market::dateText (exchange.now());        // reports come out on days without trade, too
    std::lock_guard lock (mutex);
    auto& known = industries[block != nullptr ? block->code : code];
    if (known.days == days)
        return known.industry;

    std::vector<std::optional<Evidence>> shares (codes.size());
    market::inParts (shares.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            shares[i].emplace (exchange, codes[i], day);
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
    known = { days, industry };
    return industry;
}
}
