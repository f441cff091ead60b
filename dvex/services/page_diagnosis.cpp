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

// The price-to-profit ratios of a share on the days of a year, with the medians of its industry.
json::Value ratioRecord (const Exchange& exchange, const std::string& code, const v1::stBlock& industry)
{
    constexpr int tradingDaysOfYear = 250;
    const auto medians = exchange.figures().medianPriceEarnings (industry.code, tradingDaysOfYear);
    const auto ratios = exchange.figures().priceEarnings (code, tradingDaysOfYear);
    json::Array dates, ownRatios, usualRatios;
    for (const auto& [day, ratio] : ratios)
    {
        const auto median = std::ranges::find (medians, day, &market::DayFigure::day);
        if (median == medians.end())
            continue;
        dates.add (market::dateText (day));
        ownRatios.add (ratio > 0 ? json::Value (rounded (ratio)) : json::null());        // a loss has no ratio
        usualRatios.add (rounded (median->value));
    }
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

// Tells how a share is judged: its score, if it has one, and the points, prices and profits that explain it.
json::Value makeAnalysis (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();
    json::Object result { { "code", info->code }, { "name", info->name }, { "isShare", ! info->isIndex() } };
    if (info->isIndex())
        return result;

    const auto lastDay = lastClosedDay (exchange);
    constexpr size_t mostDays = 120;
    const auto bars = exchange.dayBars (info->code, mostDays, lastDay + market::secondsPerDay, market::Adjustment::forward);
    const auto diagnoses = library.diagnoses.diagnoseWithIndustry (info->code);
    const auto& share = diagnoses->of (info->code);
    result.add ("day", market::dateText (lastDay)).add ("daysListed", bars.size());        // at most 120; pages only ask whether there are 20
    addComparison (result, share, *diagnoses);
    addHistory (result, exchange, *info, bars);
    result.add ("warnings", warningsOf (exchange, *info, bars)).add ("best", bestSharesOf (exchange, *diagnoses));
    if (const auto* sector = exchange.industryOf (info->code))
        result.add ("industry", stockCard (exchange, sector->code)).add ("ratios", ratioRecord (exchange, info->code, *sector));
    if (share.score != unknownPoints)                    // The score is a percentage of all points. New shares have none.
        result.add ("score", share.score);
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
