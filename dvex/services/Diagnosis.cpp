#include "services/Diagnosis.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <span>

#include "market/Averages.h"
#include "market/ChartRecords.h"
#include "market/NumberText.h"
#include "market/Parts.h"
#include "services/PageFigures.h"

namespace service
{
// Tells how dear a share is compared with its own past: on how many percent of the days its ratio of price to profit
// was lower than on the last one. Days with a loss have no such ratio, and don't count.
double percentOfDaysExceededByLatest (const std::vector<market::DayFigure>& ratios)
{
    // A loss is stored as a number below 0.
    const double latestRatio = ratios.empty() ? 0 : ratios.back().value;
    const bool hasLatestRatio = latestRatio > 0;
    if (! hasLatestRatio)
        return dvex::unknown;
    const auto daysWithRatio = std::ranges::count_if (ratios, [] (const auto& day) { return day.value > 0; });
    const auto cheaperDays = std::ranges::count_if (ratios, [&] (const auto& day) { return day.value > 0 && day.value < latestRatio; });
    return 100.0 * static_cast<double> (cheaperDays) / static_cast<double> (daysWithRatio);
}

namespace
{
using market::averageClose, market::Exchange, market::fixedText;
using Bars = std::span<const v1::HisQuote>;

constexpr size_t week = 5, twoWeeks = 10, month = 20, threeMonths = 60;           // in trading days

// Two results that can't be told as a figure where profits are compared.
constexpr double companyMakesLoss = -std::numeric_limits<double>::infinity();            // earns no points
constexpr double profitAfterLoss = std::numeric_limits<double>::infinity();              // earns all points

// A share, with all figures by which the rules of the diagnosis judge it.
struct JudgedShare
{
    JudgedShare() = default;
    // Collects the figures by which the program judges a share. `bars` are its prices on each day of the last three
    // months. `Adjustment::forward` removes the sudden falls that dividends cause, so that all prices can be compared.
    // `figures` are those that the company has published, if any.
    JudgedShare (const Exchange& exchange, const std::string& itsCode, int64_t lastDay)
        : code (itsCode), bars (exchange.dayBars (code, threeMonths, lastDay + market::secondsPerDay, market::Adjustment::forward)),
          figures (exchange.financial (code))
    {
        // Each share is compared with the median of its industry. The median leaves out a few shares for which the
        // simulated exchange makes up a rare event, such as a stop of trade, around the day of its start. With a start
        // on another day, the median would change.
        countsInMedianOfIndustry = ! exchange.showsRareEvent (code);

        // The exchange marks a risky share by these letters in its name.
        hasRiskWarning = exchange.find (code)->name.find ("ST") != std::string::npos;

        // How dear is the share? Compare its price with the company's profit, on each day of a year.
        constexpr int tradingDaysOfYear = 250;
        priceToProfitOfYear = exchange.figures().priceEarnings (code, tradingDaysOfYear);
        if (! priceToProfitOfYear.empty())
            priceToProfit = priceToProfitOfYear.back().value;

        // Compare the price of the whole company with what it owns, less its debts (its equity or book value).
        if (figures != nullptr && ! bars.empty())
            priceToBook = marketValue() / figures->equity;
        constexpr int reportedYears = 5;
        for (const auto& report : exchange.annualReports (code, reportedYears))
            yearsWithProfit += report.profit > 0 ? 1 : 0;
    }

    bool   isTradedForMonth() const { return bars.size() >= month; }
    bool   isProfitable() const { return priceToProfit > 0; }
    double lossOrUnknown() const { return priceToProfit < 0 ? companyMakesLoss : dvex::unknown; }

    double close() const { return bars.back().close; }
    double marketValue() const { return close() * figures->totalShares; }
    Bars   latest (size_t days) const { return Bars (bars).last (std::min (days, bars.size())); }
    double average (size_t days) const { return averageClose (bars, days); }

    std::string code;
    std::vector<v1::HisQuote> bars;
    std::shared_ptr<v1::Financial> figures;              // null: nothing published
    double priceToProfit = dvex::unknown;                // below 0: a loss. Nobody publishes that of B shares
    double priceToBook = 0;
    double medianPriceToProfit = 0, medianPriceToBook = 0;               // in the industry
    std::vector<market::DayFigure> priceToProfitOfYear;  // on each trading day
    int yearsWithProfit = 0;
    bool countsInMedianOfIndustry = true;
    bool hasRiskWarning = false;
};

double gainPercent (double now, double before) { return before > 0 ? 100 * (now / before - 1) : dvex::unknown; }

template <typename Member> double meanOf (Bars bars, Member member)
{
    double sum = 0;
    for (const auto& bar : bars)
        sum += static_cast<double> (bar.*member);
    return sum / static_cast<double> (bars.size());
}

// How far the average price of a month has moved in two weeks.
double changeOfAverage (const JudgedShare& share)
{
    const auto earlierBars = Bars (share.bars).first (share.bars.size() - twoWeeks);
    return gainPercent (share.average (month), averageClose (earlierBars, month));
}

// How far the average price of a month is above that of three months, in percent.
double monthAboveThreeMonths (const JudgedShare& share) { return gainPercent (share.average (month), share.average (threeMonths)); }

// How far the price is from the highest close of three months, in percent: 0 or less.
double belowHighest (const JudgedShare& share) { return gainPercent (share.close(), std::ranges::max (share.bars, {}, &v1::HisQuote::close).close); }

// How much more large investors bought than they sold, in percent of all trade.
double netInflowPercent (Bars bars)
{
    double netInflow = 0, amount = 0;
    for (const auto& bar : bars)
    {
        netInflow += market::mainForceNetOf (bar);
        amount += bar.amount;
    }
    const bool isKnown = amount > 0 && market::hasFlows (bars.back());
    return isKnown ? 100 * netInflow / amount : dvex::unknown;
}

// On how many days of the month large investors bought more than they sold.
double daysWithInflow (const JudgedShare& share)
{
    const auto bars = share.latest (month);
    if (! market::hasFlows (bars.back()))
        return dvex::unknown;
    return static_cast<double> (std::ranges::count_if (bars, [] (const auto& bar) { return market::mainForceNetOf (bar) > 0; }));
}

// Compares how many shares are traded (the volume) when the price rises and when it falls: the average volume of the
// rising days of a month, divided by that of the falling days. A high result speaks for the share.
double risingVolume (const JudgedShare& share)
{
    struct Days { double volume = 0, count = 0; } rising, falling;

    // Each bar has the price and the volume of one day. The first bar only tells the price before the month.
    const auto bars = share.latest (month + 1);
    for (size_t i = 1; i < bars.size(); ++i)
    {
        const double price = bars[i].close, priceBefore = bars[i - 1].close;
        if (price == priceBefore)
            continue;
        auto& days = price > priceBefore ? rising : falling;
        days.volume += bars[i].volume;
        ++days.count;
    }

    // Without falling or rising days there is nothing to compare: the share gets a very high or the lowest result.
    constexpr double priceNeverFell = 9.99, priceNeverRose = 0;
    if (falling.count == 0)
        return priceNeverFell;
    if (rising.count == 0)
        return priceNeverRose;

    // If nothing was traded on the falling days, the result would be a division by 0.
    if (falling.volume == 0)
        return dvex::unknown;
    const double averageWhenRising = rising.volume / rising.count, averageWhenFalling = falling.volume / falling.count;
    return averageWhenRising / averageWhenFalling;
}

// On how many days of the last two weeks the price fell by more than 1% while volume was half as high again as usual.
double heavyFalls (const JudgedShare& share)
{
    const auto bars = share.latest (twoWeeks + 1);
    const double usualVolume = meanOf (share.latest (month), &v1::HisQuote::volume);
    int days = 0;
    for (size_t i = 1; i < bars.size(); ++i)
    {
        const bool isVolumeHigh = bars[i].volume > 1.5 * usualVolume;
        const bool hasFallen = gainPercent (bars[i].close, bars[i - 1].close) < -1;
        days += isVolumeHigh && hasFallen ? 1 : 0;
    }
    return days;
}

// Profit in percent of the book value: price to book value, divided by price to profit.
double returnOnEquity (const JudgedShare& share) { return share.priceToBook > 0 ? 100 * share.priceToBook / share.priceToProfit : dvex::unknown; }

// By how many percent the profit of a company has grown within a year. Special values stand for a loss now, and for a loss a year ago.
double profitGrowth (const JudgedShare& share)
{
    if (share.figures == nullptr)
        return dvex::unknown;
    const double profit = share.figures->supplement()->netProfit, growth = share.figures->profitGrowth;
    if (! (profit > 0))
        return companyMakesLoss;
    return std::isnan (growth) ? profitAfterLoss : growth;               // after a loss, there is no growth in percent
}

double incomeGrowth (const JudgedShare& share) { return share.figures != nullptr ? share.figures->incomeGrowth : dvex::unknown; }
double yearsWithProfit (const JudgedShare& share) { return share.figures != nullptr ? share.yearsWithProfit : dvex::unknown; }

// Price to profit, in percent of the industry's median.
double priceToProfitInIndustry (const JudgedShare& s) { return s.isProfitable() ? 100 * s.priceToProfit / s.medianPriceToProfit : s.lossOrUnknown(); }

// On how many percent of the past year's days the ratio of price to profit was lower than now. Days with a loss don't count.
double percentOfCheaperDays (const JudgedShare& share)
{
    return share.isProfitable() ? percentOfDaysExceededByLatest (share.priceToProfitOfYear) : share.lossOrUnknown();
}

// Price to book value, in percent of the industry's median.
double priceToBookInIndustry (const JudgedShare& s) { return s.figures != nullptr ? 100 * s.priceToBook / s.medianPriceToBook : dvex::unknown; }

// A figure gets half of the points from one limit on, and all of them from the other. diagnose.html explains each part in a sentence.
enum class Unit { percent, change, times, days, years, money };
struct Rule
{
    bool wantsLowFigure() const { return allPointsFrom < halfPointsFrom; }

    Part part;
    int mostPoints;
    double halfPointsFrom, allPointsFrom;
    Unit unit;
    const char* title;
    double (*compute) (const JudgedShare& share);
};
constexpr Rule rules[]
{
    { trend,   6,  -3,   0,    Unit::change,  "收盘价比20日均线",      [] (const auto& s) { return gainPercent (s.close(), s.average (month)); } },
    { trend,   6,  -1,   1,    Unit::change,  "20日均线比10日前",      changeOfAverage },
    { trend,   4,  -3,   0,    Unit::change,  "20日均线比60日均线",    monthAboveThreeMonths },
    { trend,   4,  -15,  -5,   Unit::change,  "比60日最高收盘价",      belowHighest },
    { money,   8,  0,    2,    Unit::change,  "5日主力净额占成交额",   [] (const auto& s) { return netInflowPercent (s.latest (week)); } },
    { money,   8,  0,    1,    Unit::change,  "20日主力净额占成交额",  [] (const auto& s) { return netInflowPercent (s.latest (month)); } },
    { money,   4,  9,    12,   Unit::days,    "20日内净流入",          daysWithInflow },
    { volume,  8,  0.9,  1.1,  Unit::times,   "上涨日与下跌日均量比",  risingVolume },
    { volume,  8,  1,    0,    Unit::days,    "10日内放量下跌",        heavyFalls },
    { volume,  4,  3e7,  1e8,  Unit::money,   "20日日均成交额",        [] (const auto& s) { return meanOf (s.latest (month), &v1::HisQuote::amount); } },
    { results, 8,  5,    12,   Unit::percent, "近四季净资产收益率",    returnOnEquity },
    { results, 6,  0,    15,   Unit::change,  "{period}净利润同比",    profitGrowth },
    { results, 4,  0,    10,   Unit::change,  "{period}营业收入同比",  incomeGrowth },
    { results, 2,  4,    5,    Unit::years,   "近五年盈利",            yearsWithProfit },
    { value,   8,  110,  80,   Unit::percent, "市盈率为行业中位数的",  priceToProfitInIndustry },
    { value,   6,  70,   30,   Unit::percent, "市盈率高于一年中",      percentOfCheaperDays },
    { value,   6,  110,  80,   Unit::percent, "市净率为行业中位数的",  priceToBookInIndustry },
};

// Whether the rules of a part of the diagnosis give as many points as the part has.
constexpr bool hasAllPoints (size_t part)
{
    int sum = 0;
    for (const auto& rule : rules)
        sum += rule.part == part ? rule.mostPoints : 0;
    return sum == mostPointsOfPart;
}
static_assert (hasAllPoints (trend) && hasAllPoints (money) && hasAllPoints (volume) && hasAllPoints (results) && hasAllPoints (value),
               "the rules of each part share its points: a new one takes them from the others");
static_assert (std::ranges::all_of (rules, [] (const Rule& rule) { return rule.mostPoints % 2 == 0; }), "half of the points are given, too");

struct Notation { double stepsInOne; int decimals; const char* ending; };

// How users see the figures of this unit: rounded to steps, with so many `decimals` and this `ending`. If there are 10
// `stepsInOne`, a step is 0.1.
constexpr Notation notationOf (Unit unit)
{
    switch (unit)
    {
        case Unit::percent: return { .stepsInOne = 10, .decimals = 1, .ending = "%" };
        case Unit::change:  return { .stepsInOne = 100, .decimals = 2, .ending = "%" };
        case Unit::times:   return { .stepsInOne = 100, .decimals = 2, .ending = "" };
        case Unit::days:    return { .stepsInOne = 1, .decimals = 0, .ending = "天" };
        case Unit::years:   return { .stepsInOne = 1, .decimals = 0, .ending = "年" };

        // Money is rounded to ten thousand yuan. Another function writes it, without these decimals and this ending.
        case Unit::money:   return { .stepsInOne = 1e-4, .decimals = 0, .ending = "" };
    }
    return {};
}

// Rounds a figure as it is shown, before it gets its points. Otherwise users might read "2%" and find that 2% didn't count.
double rounded (double figure, Unit unit)
{
    const double stepsInOne = notationOf (unit).stepsInOne;
    return std::round (figure * stepsInOne) / stepsInOne;
}

std::string textOf (double figure, Unit unit)
{
    if (unit == Unit::money)
        return market::moneyText (figure);
    const std::string sign = unit == Unit::change && figure > 0 ? "+" : "";
    return sign + fixedText (figure, notationOf (unit).decimals) + notationOf (unit).ending;
}

// A limit from which a figure gets points. Limits are written with fewer decimals than figures.
std::string limitText (double limit, Unit unit)
{
    const bool isWhole = limit == std::round (limit);
    if (unit == Unit::percent || unit == Unit::change)
        return fixedText (limit, isWhole ? 0 : 1) + "%";
    return unit == Unit::times ? fixedText (limit, 1) : textOf (limit, unit);
}

// Tells from which figure on a rule gives all or half of its points: "≥2%得8分，≥0%得4分".
std::string describeLimits (const Rule& rule)
{
    const std::string sign = rule.wantsLowFigure() ? "≤" : "≥";
    return sign + limitText (rule.allPointsFrom, rule.unit) + "得" + std::to_string (rule.mostPoints) + "分，"
         + sign + limitText (rule.halfPointsFrom, rule.unit) + "得" + std::to_string (rule.mostPoints / 2) + "分";
}

// The title under which users see a rule by which shares are judged. In some titles, `{period}` stands for the months
// that the company's newest report covers, such as "前三季度" (the first three quarters).
std::string titleOf (const Rule& rule, const JudgedShare& share)
{
    const std::string title = rule.title, placeholder = "{period}", endOfYear = "年";
    if (! title.starts_with (placeholder))
        return title;

    // A company without `figures` has published no report yet.
    const auto titleAfterPeriod = title.substr (placeholder.size());
    if (share.figures == nullptr)
        return titleAfterPeriod;

    // The period begins with its year, as in "2026年前三季度". The title leaves out the year.
    const auto period = periodText (*share.figures);
    const auto periodWithoutYear = period.substr (period.find (endOfYear) + endOfYear.size());
    return periodWithoutYear + titleAfterPeriod;
}

int pointsFor (double figure, const Rule& rule)
{
    if (figure == companyMakesLoss)
        return 0;
    const auto reaches = [&] (double limit) { return rule.wantsLowFigure() ? figure <= limit : figure >= limit; };
    if (reaches (rule.allPointsFrom))
        return rule.mostPoints;
    return reaches (rule.halfPointsFrom) ? rule.mostPoints / 2 : 0;
}

std::string resultText (double figure, Unit unit)
{
    if (std::isnan (figure))
        return "--";
    if (figure == companyMakesLoss)
        return "亏损";
    if (figure == profitAfterLoss)
        return "扭亏";
    return textOf (figure, unit);
}

Mark judge (const JudgedShare& share, const Rule& rule)
{
    const double figure = rounded (rule.compute (share), rule.unit);
    return { .title = titleOf (rule, share), .text = resultText (figure, rule.unit), .rule = describeLimits (rule),
             .points = pointsFor (figure, rule), .mostPoints = rule.mostPoints, .isKnown = ! std::isnan (figure) };
}

// The points that the rules of one part of the diagnosis gave together. They are unknown if none of these rules could be applied.
int sumOfPoints (const std::vector<Mark>& marks)
{
    if (std::ranges::none_of (marks, &Mark::isKnown))
        return unknownPoints;
    int sum = 0;
    for (const auto& mark : marks)
        sum += mark.points;
    return sum;
}

// The score of a share: how many percent of the possible points it got. Each part of the share's diagnosis, such as its
// trend, gives points. Parts of which nothing is known don't count.
int scoreOf (const std::array<int, numParts>& pointsOfParts, bool hasRiskWarning)
{
    // The caller makes sure that at least one part is known.
    const auto knownParts = std::ssize (pointsOfParts) - std::ranges::count (pointsOfParts, unknownPoints);
    int sum = 0;
    for (const int points : pointsOfParts)
        sum += points != unknownPoints ? points : 0;
    const auto possiblePoints = static_cast<double> (knownParts * mostPointsOfPart);
    const auto score = static_cast<int> (std::lround (100.0 * sum / possiblePoints));

    // The exchange warns of companies in trouble, as after years of losses. Their shares never get a high score.
    return hasRiskWarning ? std::min (score, highestScoreWithRiskWarning) : score;
}

// Judges a share by the rules of each part. It gets a score only if the points for the company's results are known.
Diagnosis diagnose (const JudgedShare& share)
{
    Diagnosis diagnosis { .code = share.code };
    if (share.isTradedForMonth())                        // otherwise there are no marks, and all points are unknown
        for (const auto& rule : rules)
            diagnosis.marks[rule.part].push_back (judge (share, rule));
    for (size_t part = 0; part < numParts; ++part)
        diagnosis.points[part] = sumOfPoints (diagnosis.marks[part]);
    if (diagnosis.points[Part::results] != unknownPoints)
        diagnosis.score = scoreOf (diagnosis.points, share.hasRiskWarning);
    return diagnosis;
}

// To judge whether a share is expensive, the program compares a ratio, such as the price of the company divided by its
// profit, with the median of this ratio in the industry. Finds the median. `shares` are all shares of the industry.
double medianOfIndustry (const std::vector<JudgedShare>& shares, double JudgedShare::*ratio)
{
    // Leave out companies with a loss, whose ratio is below 0. Also leave out a few shares for which the simulated
    // exchange makes up a rare event around the day of its start. With a start on another day, the median would change.
    std::vector<double> ratios;
    for (const auto& share : shares)
        if (share.countsInMedianOfIndustry && share.*ratio > 0)
            ratios.push_back (share.*ratio);

    // A single company would only be compared with itself.
    return ratios.size() > 1 ? market::medianOf (std::move (ratios)) : dvex::unknown;
}

// Diagnoses the shares of an industry. The best come first.
std::shared_ptr<const IndustryDiagnosis> diagnoseIndustry (const Exchange& exchange, const std::vector<std::string>& codes, int64_t lastDay)
{
    std::vector<JudgedShare> shares (codes.size());
    market::parallelFor (codes.size(), [&] (size_t i) { shares[i] = JudgedShare (exchange, codes[i], lastDay); });

    auto industry = std::make_shared<IndustryDiagnosis>();
    industry->medianPriceToProfit = medianOfIndustry (shares, &JudgedShare::priceToProfit);
    const auto medianPriceToBook = medianOfIndustry (shares, &JudgedShare::priceToBook);
    for (auto& share : shares)
    {
        share.medianPriceToProfit = industry->medianPriceToProfit;
        share.medianPriceToBook = medianPriceToBook;
        industry->members.push_back (diagnose (share));
    }
    std::ranges::stable_sort (industry->members, std::greater(), &Diagnosis::score);
    return industry;
}
}

const Diagnosis& IndustryDiagnosis::of (const std::string& code) const { return *std::ranges::find (members, code, &Diagnosis::code); }

std::shared_ptr<const IndustryDiagnosis> Diagnoses::diagnoseWithIndustry (const std::string& code)
{
    const auto* industry = exchange.industryOf (code);
    return industry != nullptr ? latestDiagnosis (industry->code, industry->members) : latestDiagnosis (code, { code });
}

// Judges all shares of an industry (the diagnosis), with the prices of the last trading day that is over. A share without
// an industry is judged alone, and its own code is the `industryCode`. This takes a while, so the result is kept and
// returned again until there can be new prices or reports.
std::shared_ptr<const IndustryDiagnosis> Diagnoses::latestDiagnosis (const std::string& industryCode, const std::vector<std::string>& codes)
{
    // The end of a trading day brings new prices. On any new date, even without trade, companies may publish reports.
    const auto lastDay = lastClosedDay (exchange);
    const auto dates = market::dateText (lastDay) + market::dateText (exchange.now());

    // Other threads that ask meanwhile wait for this result, instead of computing it a second time.
    std::lock_guard lock (mutex);
    auto& kept = industries[industryCode];
    if (kept.dates != dates)
        kept = { dates, diagnoseIndustry (exchange, codes, lastDay) };
    return kept.industry;
}
}
