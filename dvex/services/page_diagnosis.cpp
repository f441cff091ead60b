// 智能诊股: what a share's score is made of, and the figures behind each part.
#include <algorithm>
#include <functional>
#include <ranges>

#include "market/Averages.h"
#include "market/ChartRecords.h"
#include "market/NumberText.h"
#include "services/Diagnosis.h"
#include "services/PageFigures.h"

namespace service
{
namespace
{
using market::Exchange, market::fixedText;

constexpr std::array<const char*, numParts> partNames { "趋势", "资金", "量能", "业绩", "估值" };

// The points of all shares in an industry, as far as they are known.
std::vector<double> knownPoints (const IndustryDiagnosis& industry, const std::function<int (const Diagnosis&)>& pointsOf)
{
    std::vector<double> known;
    for (const auto& share : industry.members)
        if (pointsOf (share) != unknownPoints)
            known.push_back (pointsOf (share));
    return known;
}

// The place of a share in its industry. The share with the most points has place 1.
json::Object placeAmong (const std::vector<double>& pointsOfIndustry, int points)
{
    if (points == unknownPoints)
        return {};
    const auto betterShares = std::ranges::count_if (pointsOfIndustry, [&] (double other) { return other > points; });
    return { { "place", 1 + betterShares }, { "of", pointsOfIndustry.size() } };
}

// One part of a share's score, compared with the same part in the rest of its industry.
json::Value partRecord (const IndustryDiagnosis& industry, const Diagnosis& share, size_t part)
{
    json::Array marks;
    for (const auto& mark : share.marks[part])
        marks.add (json::Object { { "title", mark.title }, { "text", mark.text }, { "rule", mark.rule }, { "points", mark.points },
                                  { "of", mark.mostPoints } });
    json::Object record { { "name", partNames[part] }, { "of", mostPointsOfPart }, { "marks", marks } };
    const int points = share.points[part];
    if (points == unknownPoints)
        return record.add ("rank", json::Object());
    const auto pointsOfIndustry = knownPoints (industry, [part] (const Diagnosis& member) { return member.points[part]; });
    return record.add ("rank", placeAmong (pointsOfIndustry, points)).add ("points", points).add ("usual", market::medianOf (pointsOfIndustry));
}

// Tells a page how expensive a share was on each day of a year, beside what was usual in its industry. The measure is a
// ratio: the value of the whole company as a multiple of its yearly profit.
json::Value ratioRecord (const Exchange& exchange, const std::string& code, const v1::stBlock& industry)
{
    constexpr int tradingDaysOfYear = 250;
    const auto medians = exchange.figures().medianPriceEarnings (industry.code, tradingDaysOfYear);
    const auto ratios = exchange.figures().priceEarnings (code, tradingDaysOfYear);
    json::Array dates, ownRatios, usualRatios;
    for (const auto& [day, ratio] : ratios)
    {
        // If no company of the industry makes a profit, the day has no median, and is left out.
        const auto median = std::ranges::find (medians, day, &market::DayFigure::day);
        if (median == medians.end())
            continue;
        dates.add (market::dateText (day));

        // After a loss, the ratio is negative and says nothing. The page gets no figure for it.
        const bool hasProfit = ratio > 0;
        ownRatios.add (hasProfit ? json::Value (rounded (ratio)) : json::null());
        usualRatios.add (rounded (median->value));
    }

    // "higher" compares the latest ratio with the earlier ones: 90 means that it is higher than on 90% of the days.
    // Days with a loss don't count.
    return json::Object { { "dates", dates }, { "own", ownRatios }, { "usual", usualRatios }, { "higher", percentOfDaysExceededByLatest (ratios) } };
}

// What a reader of the score should be warned of: a risk warning of the exchange, losses, and hectic trade.
json::Array warningsOf (const Exchange& exchange, const v1::ObjInfo& info, const std::vector<v1::HisQuote>& bars)
{
    constexpr size_t days = 20;
    constexpr double largeChange = 30, highTurnover = 15;                // percent
    const bool isNew = bars.size() <= days;
    const double change = isNew ? 0 : 100 * (bars.back().close / bars[bars.size() - 1 - days].close - 1);
    const auto quote = exchange.snapshot (info.code).quote;
    const bool hasRiskWarning = info.name.find ("ST") != std::string::npos;              // "ST" before the name stands for it
    json::Array warnings;
    if (hasRiskWarning)
        warnings.add ("已被实施风险警示，综合评分不超过" + std::to_string (highestScoreWithRiskWarning) + "分。");
    if (quote.pe < 0)
        warnings.add ("最近四个季度合计亏损。");
    if (change > largeChange)
        warnings.add ("20个交易日上涨" + fixedText (change, 2) + "%，波动可能加大。");
    if (change < -largeChange)
        warnings.add ("20个交易日下跌" + fixedText (-change, 2) + "%。");
    if (quote.turnover > highTurnover)
        warnings.add ("换手率" + fixedText (quote.turnover, 2) + "%，短线交易集中。");
    return warnings;
}

json::Value scoreCard (const Exchange& exchange, const Diagnosis& diagnosis)
{
    return stockCard (exchange, diagnosis.code).add ("score", diagnosis.score);
}

// The 40 best shares of an industry, whose members are sorted by their score.
json::Array bestSharesOf (const Exchange& exchange, const IndustryDiagnosis& industry)
{
    json::Array best;
    for (const auto& share : industry.members | std::views::take (40))
        best.add (scoreCard (exchange, share));
    return best;
}

// Adds how the score of a share and its parts compare with others of the same industry.
void addComparison (json::Object& result, const Diagnosis& share, const IndustryDiagnosis& industry)
{
    json::Array parts;
    for (size_t part = 0; part < numParts; ++part)
        parts.add (partRecord (industry, share, part));
    const auto scores = knownPoints (industry, &Diagnosis::score);
    result.add ("rank", placeAmong (scores, share.score)).add ("scores", json::Array (scores)).add ("parts", parts);
}

// Adds the prices and profits of a share.
void addHistory (json::Object& result, const Exchange& exchange, const v1::ObjInfo& info, const std::vector<v1::HisQuote>& dayBars)
{
    json::Array bars, years;
    for (const auto& bar : dayBars)
        bars.add (dayRecord (bar, info));
    for (const auto& report : exchange.annualReports (info.code, 5))
        years.add (json::Object { { "year", report.year }, { "profit", report.profit } });
    result.add ("bars", bars).add ("years", years);
}
}

// Tells a page how the program judges a share: by a score of up to 100 points, with the rules, prices and profits that
// explain it, and the scores of other shares in the industry.
json::Value makeAnalysis (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();

    // Stock indices and sectors aren't judged.
    json::Object result { { "code", info->code }, { "name", info->name }, { "isShare", ! info->isIndex() } };
    if (info->isIndex())
        return result;

    // The daily prices up to the last day that is over. When a company pays a dividend or gives out new shares, its
    // price drops, though nobody loses anything. The prices before that are adjusted, so that they can be compared.
    const auto lastDay = lastClosedDay (exchange), endOfLastDay = lastDay + market::secondsPerDay;
    constexpr size_t mostDays = 120;
    const auto bars = exchange.dayBars (info->code, mostDays, endOfLastDay, market::Adjustment::forward);

    // A diagnosis holds the score of a share, and the points that make up the score. Diagnose all shares of the
    // industry, and take the diagnosis of this one.
    const auto industryDiagnosis = library.diagnoses.diagnoseWithIndustry (info->code);
    const auto& diagnosis = industryDiagnosis->of (info->code);

    // "daysListed" never exceeds `mostDays`. That is enough: the page only shows it if it is below 20.
    result.add ("day", market::dateText (lastDay)).add ("daysListed", bars.size());
    addComparison (result, diagnosis, *industryDiagnosis);
    addHistory (result, exchange, *info, bars);
    result.add ("warnings", warningsOf (exchange, *info, bars));
    result.add ("best", bestSharesOf (exchange, *industryDiagnosis));
    if (const auto* industry = exchange.industryOf (info->code))
    {
        result.add ("industry", stockCard (exchange, industry->code));
        result.add ("ratios", ratioRecord (exchange, info->code, *industry));
    }

    // A share has no score if it was traded for less than a month, or if its company hasn't published a report.
    if (diagnosis.score != unknownPoints)
        result.add ("score", diagnosis.score);
    return result;
}

// The scores of several shares, in the order of `codes`. Indices and unknown codes are left out.
json::Value makeScores (Library& library, const std::vector<std::string>& codes)
{
    json::Array list;
    for (const auto& code : codes)
    {
        const auto* info = library.exchange.find (code);
        if (info == nullptr || info->isIndex())
            continue;
        const auto diagnoses = library.diagnoses.diagnoseWithIndustry (info->code);
        list.add (scoreCard (library.exchange, diagnoses->of (info->code)));
    }
    return json::Object { { "list", list } };
}
}
