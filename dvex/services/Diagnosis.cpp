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
#include "market/TradeAt.h"
#include "services/PageFigures.h"

namespace service
{
namespace
{
using market::averageClose, market::Exchange, market::fixedText;

constexpr size_t week = 5, twoWeeks = 10, month = 20, quarter = 60;
constexpr size_t yearLength = std::string_view ("2026年").size();
constexpr double never = -std::numeric_limits<double>::infinity();             // a known figure that earns no points: a loss, where profit is compared

struct Evidence
{
    Evidence (const Exchange& exchange, const std::string& itsCode, int64_t lastDay) : code (itsCode), figures (exchange.financial (code)), isWarned (exchange.find (code)->name.find ("ST") != std::string::npos), isExample (exchange.isExample (code))
    {
        bars = exchange.bars (code, market::dayPeriod, quarter, lastDay + market::secondsPerDay, market::Adjustment::forward, nullptr, 0);
        for (const auto& [day, past] : exchange.figures().ratios (code, 250))
            ratios.push_back (past);
        ratio = ! ratios.empty() ? ratios.back() : figures != nullptr ? exchange.moment (code).quote.pe : 0;             // B shares have the newest one only
        bookRatio = figures != nullptr && ! bars.empty() ? bars.back().close * figures->totalShares / figures->equity : 0;
        for (const auto& report : exchange.annualReports (code, 5))
            yearsWithProfit += report.profit > 0 ? 1 : 0;
    }

    bool   isOldEnough() const { return bars.size() >= month; }
    bool   earns() const { return ratio > 0; }
    double without() const { return ratio < 0 ? never : dvex::unknown; }        // earnings: a loss, or a B share, whose ratio nobody publishes
    double close() const { return bars.back().close; }
    std::span<const v1::HisQuote> latest (size_t days) const { return std::span (bars).last (std::min (days, bars.size())); }
    double average (size_t days, size_t before = 0) const { return averageClose (std::span (bars).first (bars.size() - std::min (before, bars.size() - 1)), days); }

    std::string code;
    std::vector<v1::HisQuote> bars;
    std::shared_ptr<v1::Financial> figures;
    double ratio = 0, bookRatio = 0, usualRatio = 0, usualBookRatio = 0;        // price to profit and to book value; usual: in the industry
    std::vector<double> ratios;                          // of the past year
    int yearsWithProfit = 0;
    const bool isWarned;                                 // by the exchange: "ST" in its name
    const bool isExample;                                // the medians of its industry leave it out, as in charts
};

double change (double now, double before) { return before > 0 ? 100 * (now / before - 1) : dvex::unknown; }

double netPart (std::span<const v1::HisQuote> bars)      // what the main force put in, percent of the trade
{
    double net = 0, amount = 0;
    for (const auto& bar : bars)
        net += market::mainNetOf (bar), amount += bar.amount;
    return amount > 0 && market::hasFlows (bars.back()) ? 100 * net / amount : dvex::unknown;
}

double daysWithInflow (const Evidence& share)
{
    const auto bars = share.latest (month);
    return market::hasFlows (bars.back()) ? static_cast<double> (std::ranges::count_if (bars, [] (const auto& bar) { return market::mainNetOf (bar) > 0; })) : dvex::unknown;
}

double meanVolume (std::span<const v1::HisQuote> bars)
{
    return std::accumulate (bars.begin(), bars.end(), 0.0, [] (double sum, const auto& bar) { return sum + bar.volume; }) / static_cast<double> (bars.size());
}

// Volume on days that closed higher, compared with the others.
double risingVolume (const Evidence& share)
{
    const auto bars = share.latest (month + 1);
    double volumes[2] {}, days[2] {};
    for (size_t i = 1; i < bars.size(); ++i)
        if (const int side = bars[i].close > bars[i - 1].close ? 1 : bars[i].close < bars[i - 1].close ? 0 : -1; side >= 0)
            volumes[side] += bars[i].volume, ++days[side];
    return days[0] == 0 ? 9.99 : days[1] == 0 ? 0 : volumes[0] > 0 ? volumes[1] / days[1] / (volumes[0] / days[0]) : dvex::unknown;
}

double heavyFalls (const Evidence& share)
{
    const auto bars = share.latest (twoWeeks + 1);
    const double usual = meanVolume (share.latest (month));
    int days = 0;
    for (size_t i = 1; i < bars.size(); ++i)
        days += bars[i].volume > 1.5 * usual && change (bars[i].close, bars[i - 1].close) < -1 ? 1 : 0;
    return days;
}

double profitGrowth (const Evidence& share)
{
    return share.figures == nullptr ? dvex::unknown : share.figures->supplement()->netProfit > 0 ? share.figures->profitGrowth : never;
}

double placeInYear (const Evidence& share)
{
    const auto earned = std::ranges::count_if (share.ratios, [] (double ratio) { return ratio > 0; });
    const auto lower = std::ranges::count_if (share.ratios, [&] (double ratio) { return ratio > 0 && ratio < share.ratio; });
    return ! share.earns() ? share.without() : earned > 0 ? 100.0 * static_cast<double> (lower) / static_cast<double> (earned) : dvex::unknown;
}

// Half of the points are given from `half` on, all from `full` on; where `full` is the smaller one, the figure has to be low.
enum class Unit { percent, change, times, days, years, money };
struct Rule { Part part; int points; double half, full; Unit unit; const char* title; double (*figure) (const Evidence& share); };
// clang-format off
constexpr Rule rules[]
{
    { trend,   6,  -3,   0,    Unit::change,  "收盘价比20日均线",      [] (const auto& s) { return change (s.close(), s.average (month)); } },
    { trend,   6,  -1,   1,    Unit::change,  "20日均线比10日前",      [] (const auto& s) { return change (s.average (month), s.average (month, twoWeeks)); } },
    { trend,   4,  -3,   0,    Unit::change,  "20日均线比60日均线",    [] (const auto& s) { return change (s.average (month), s.average (quarter)); } },
    { trend,   4,  -15,  -5,   Unit::change,  "比60日最高收盘价",      [] (const auto& s) { return change (s.close(), std::ranges::max (s.bars, {}, &v1::HisQuote::close).close); } },
    { money,   8,  0,    2,    Unit::change,  "5日主力净额占成交额",   [] (const auto& s) { return netPart (s.latest (week)); } },
    { money,   8,  0,    1,    Unit::change,  "20日主力净额占成交额",  [] (const auto& s) { return netPart (s.latest (month)); } },
    { money,   4,  9,    12,   Unit::days,    "20日内净流入",          daysWithInflow },
    { volume,  8,  0.9,  1.1,  Unit::times,   "上涨日与下跌日均量比",  risingVolume },
    { volume,  8,  1,    0,    Unit::days,    "10日内放量下跌",        heavyFalls },
    { volume,  4,  3e7,  1e8,  Unit::money,   "20日日均成交额",        [] (const auto& s) { const auto bars = s.latest (month); return std::accumulate (bars.begin(), bars.end(), 0.0, [] (double sum, const auto& bar) { return sum + bar.amount; }) / static_cast<double> (bars.size()); } },
    { results, 8,  5,    12,   Unit::percent, "近四季净资产收益率",    [] (const auto& s) { return s.figures == nullptr || ! (s.bookRatio > 0) ? dvex::unknown : 100 * s.bookRatio / s.ratio; } },
    { results, 6,  0,    15,   Unit::change,  "{period}净利润同比",    profitGrowth },
    { results, 4,  0,    10,   Unit::change,  "{period}营业收入同比",  [] (const auto& s) { return s.figures == nullptr ? dvex::unknown : s.figures->incomeGrowth; } },
    { results, 2,  4,    5,    Unit::years,   "近五年盈利",            [] (const auto& s) { return s.figures == nullptr ? dvex::unknown : s.yearsWithProfit; } },
    { value,   8,  110,  80,   Unit::percent, "市盈率为行业中位数的",  [] (const auto& s) { return s.earns() ? 100 * s.ratio / s.usualRatio : s.without(); } },
    { value,   6,  70,   30,   Unit::percent, "市盈率高于一年中",      placeInYear },
    { value,   6,  110,  80,   Unit::percent, "市净率为行业中位数的",  [] (const auto& s) { return s.figures == nullptr ? dvex::unknown : 100 * s.bookRatio / s.usualBookRatio; } },
};
// clang-format on

// As precisely as it is shown, so that a figure never contradicts its points.
double rounded (double figure, Unit unit)
{
    const double steps = unit == Unit::percent ? 10 : unit == Unit::change || unit == Unit::times ? 100 : unit == Unit::money ? 1e-4 : 1;
    return std::round (figure * steps) / steps;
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

std::string explain (const Rule& rule)
{
    const auto limit = [&] (double figure) { return rule.unit == Unit::money ? market::moneyText (figure) : fixedText (figure, rule.unit == Unit::times ? 1 : 0) + (rule.unit == Unit::days ? "天" : rule.unit == Unit::years ? "年" : rule.unit == Unit::times ? "" : "%"); };
    const std::string least = rule.full < rule.half ? "≤" : "≥";
    return least + limit (rule.full) + "得" + std::to_string (rule.points) + "分，" + least + limit (rule.half) + "得" + std::to_string (rule.points / 2) + "分";
}

std::string titleOf (const Rule& rule, const Evidence& share)
{
    constexpr std::string_view placeholder = "{period}";
    const std::string text = rule.title;
    return ! text.starts_with (placeholder) ? text : (share.figures != nullptr ? periodText (*share.figures).substr (yearLength) : "") + text.substr (placeholder.size());
}

Mark apply (const Rule& rule, const Evidence& share)
{
    const double exact = rule.figure (share), figure = std::isfinite (exact) ? rounded (exact, rule.unit) : exact;
    const bool isKnown = ! std::isnan (figure), isLow = rule.full < rule.half;
    const auto reaches = [&] (double limit) { return figure != never && (isLow ? figure <= limit : figure >= limit); };
    return { titleOf (rule, share), ! isKnown ? "--" : figure == never ? "亏损" : textOf (figure, rule.unit), explain (rule), ! isKnown ? 0 : reaches (rule.full) ? rule.points : reaches (rule.half) ? rule.points / 2 : 0, rule.points, isKnown };
}

Diagnosis assess (const Evidence& share)
{
    Diagnosis diagnosis { .code = share.code };
    diagnosis.points.fill (-1);
    if (! share.isOldEnough())
        return diagnosis;
    for (const auto& rule : rules)
    {
        auto mark = apply (rule, share);
        if (auto& points = diagnosis.points[rule.part]; mark.isKnown)
            points = std::max (points, 0) + mark.points;
        diagnosis.marks[rule.part].push_back (std::move (mark));
    }
    int sum = 0, known = 0;
    for (const int points : diagnosis.points)
        if (points >= 0)
            sum += points, ++known;
    if (diagnosis.points[results] >= 0)
        diagnosis.score = std::min (share.isWarned ? mostOfWarned : 100, static_cast<int> (std::lround (100.0 * sum / (known * pointsOfPart))));
    return diagnosis;
}

template <typename Figure> double median (const std::vector<std::optional<Evidence>>& shares, Figure figure)
{
    std::vector<double> values;
    for (const auto& share : shares)
        if ((*share).*figure > 0 && ! share->isExample)
            values.push_back ((*share).*figure);
    if (values.size() < 2)                               // nothing to compare with
        return dvex::unknown;
    const auto middle = values.begin() + static_cast<std::ptrdiff_t> (values.size() / 2);
    std::ranges::nth_element (values, middle);
    return *middle;
}
}

const Diagnosis* IndustryDiagnosis::find (const std::string& code) const
{
    const auto found = std::ranges::find (members, code, &Diagnosis::code);
    return found != members.end() ? &*found : nullptr;
}

std::shared_ptr<const IndustryDiagnosis> Diagnoses::of (const std::string& code)
{
    const auto* industry = industryOf (exchange, code);
    const auto members = industry != nullptr ? industry->members : std::vector { code };
    const auto day = lastClosedDay (exchange);
    const auto name = market::dateText (day) + market::dateText (exchange.now());        // reports come out on days without trade, too
    std::lock_guard lock (mutex);
    auto& known = industries[industry != nullptr ? industry->code : code];
    if (known.day == name)
        return known.diagnosis;

    std::vector<std::optional<Evidence>> shares (members.size());
    market::inParts (shares.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            shares[i].emplace (exchange, members[i], day);
    });
    auto diagnosis = std::make_shared<IndustryDiagnosis>();
    diagnosis->usualRatio = median (shares, &Evidence::ratio);
    const auto usualBookRatio = median (shares, &Evidence::bookRatio);
    for (auto& share : shares)
    {
        share->usualRatio = diagnosis->usualRatio;
        share->usualBookRatio = usualBookRatio;
        diagnosis->members.push_back (assess (*share));
    }
    std::ranges::stable_sort (diagnosis->members, std::greater(), &Diagnosis::score);
    known = { name, diagnosis };
    return diagnosis;
}

std::string periodText (const v1::Financial& figures)
{
    const auto& end = figures.supplement()->period;      // "2026-09-30"
    const auto month = end.substr (5, 2);
    return end.substr (0, 4) + "年" + (month == "03" ? "一季度" : month == "06" ? "上半年" : month == "09" ? "前三季度" : "全年");
}
}
