// 智能诊股: what a share's score is made of, and the figures behind each part.
#include <algorithm>
#include <cmath>
#include <functional>
#include <ranges>

#include "market/Averages.h"
#include "market/ChartRecords.h"
#include "market/NumberText.h"
#include "market/ShareFigures.h"
#include "services/Diagnosis.h"
#include "services/PageFigures.h"

namespace service
{
namespace
{
using market::Exchange, market::fixedText;

constexpr std::array<const char*, numParts> partNames { "趋势", "资金", "量能", "业绩", "估值" };

// Which place a share has in its industry by some score; 1 is the best. Shares of which too little is known have a negative score, and no place.
json::Object placeOf (const IndustryDiagnosis& industry, const std::function<int (const Diagnosis&)>& scoreOf, int ownScore)
{
    if (ownScore < 0)
        return {};
    const auto sharesWithScore = std::ranges::count_if (industry.members, [&] (const auto& share) { return scoreOf (share) >= 0; });
    const auto betterShares = std::ranges::count_if (industry.members, [&] (const auto& share) { return scoreOf (share) > ownScore; });
    return { { "place", 1 + betterShares }, { "of", sharesWithScore } };
}

// One of the five parts of a share's score: its points, the rules that gave them, its place in the industry, and the points that are usual there.
json::Value partRecord (const IndustryDiagnosis& industry, const Diagnosis& share, size_t part)
{
    json::Array marks;
    for (const auto& mark : share.marks[part])
        marks.add (json::Object { { "title", mark.title }, { "text", mark.text }, { "rule", mark.rule }, { "points", mark.points },
                                  { "of", mark.mostPoints } });
    const auto pointsOf = [part] (const Diagnosis& member) { return member.points[part]; };
    const int points = pointsOf (share);
    json::Object record { { "name", partNames[part] }, { "of", mostPointsOfPart }, { "marks", marks },
                          { "rank", placeOf (industry, pointsOf, points) } };
    if (points == unknownPoints)
        return record;

    std::vector<double> knownPoints;
    for (const auto& member : industry.members)
        if (pointsOf (member) != unknownPoints)
            knownPoints.push_back (pointsOf (member));
    return record.add ("points", points).add ("usual", market::medianOf (knownPoints));
}

// On how many percent of the days a share's price-to-profit ratio was lower than on the last one. Days with a loss have no ratio, and don't count.
double percentOfLowerDays (const std::vector<market::DayFigure>& ratios)
{
    const double lastRatio = ratios.empty() ? 0 : ratios.back().value;
    if (! (lastRatio > 0))                               // a loss
        return dvex::unknown;
    const auto daysWithRatio = std::ranges::count_if (ratios, [] (const auto& day) { return day.value > 0; });
    const auto lowerDays = std::ranges::count_if (ratios, [&] (const auto& day) { return day.value > 0 && day.value < lastRatio; });
    return 100.0 * static_cast<double> (lowerDays) / static_cast<double> (daysWithRatio);
}

// The price-to-profit ratio of a share on the days of a year, the median of its industry, and on how many percent of the days the ratio was lower.
json::Value ratioRecord (const Exchange& exchange, const std::string& code, const v1::stBlock& industry)
{
    constexpr int tradingDaysOfYear = 250;
    const auto medians = exchange.figures().medianPriceEarnings (industry.code, tradingDaysOfYear);
    const auto ratios = exchange.figures().priceEarnings (code, tradingDaysOfYear);
    const auto rounded = [] (double ratio) { return std::round (100 * ratio) / 100; };
    json::Array dates, own, usual;
    for (const auto& [day, ratio] : ratios)
    {
        const auto median = std::ranges::find (medians, day, &market::DayFigure::day);
        if (median == medians.end())
            continue;
        dates.add (market::dateText (day));
        own.add (ratio > 0 ? json::Value (rounded (ratio)) : json::null());              // a loss has no ratio
        usual.add (rounded (median->value));
    }
    return json::Object { { "dates", dates }, { "own", own }, { "usual", usual }, { "higher", percentOfLowerDays (ratios) } };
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
}

// The scores of all shares in an industry, the best first. Shares of which too little is known have none.
static json::Array scoresOf (const IndustryDiagnosis& industry)
{
    json::Array scores;
    for (const auto& share : industry.members)
        if (share.score >= 0)
            scores.add (share.score);
    return scores;
}

// 智能诊股: the score of a share, what each part of it is made of, and how the share stands in its industry. Indices have no score.
json::Value makeAnalysis (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();
    json::Object result { { "code", info->code }, { "name", info->name }, { "isShare", ! info->isIndex() } };
    if (info->isIndex())
        return result;

    constexpr size_t mostBars = 120;                     // the page shows 60, and the averages of these need 60 earlier ones
    const auto lastDay = lastClosedDay (exchange);
    const auto bars = exchange.dayBars (info->code, mostBars, lastDay + market::secondsPerDay, market::Adjustment::forward);
    const auto industryDiagnosis = library.diagnoses.of (info->code);
    const auto& diagnosis = industryDiagnosis->of (info->code);
    json::Array parts;
    for (size_t part = 0; part < numParts; ++part)
        parts.add (partRecord (*industryDiagnosis, diagnosis, part));
    result.add ("day", market::dateText (lastDay));
    result.add ("daysListed", bars.size());              // of an older share only 120; pages want to know whether it is new
    result.add ("rank", placeOf (*industryDiagnosis, &Diagnosis::score, diagnosis.score));
    result.add ("scores", scoresOf (*industryDiagnosis));
    result.add ("parts", parts);

    const auto barRecord = [&] (const v1::HisQuote& bar) { return dayRecord (bar, *info); };
    const auto yearRecord = [] (const market::AnnualReport& report) { return json::Object { { "year", report.year }, { "profit", report.profit } }; };
    result.add ("bars", json::Array (bars | std::views::transform (barRecord)));
    result.add ("years", json::Array (exchange.annualReports (info->code, 5) | std::views::transform (yearRecord)));
    result.add ("warnings", warningsOf (exchange, *info, bars));

    constexpr size_t mostBest = 40;
    const auto bestShares = industryDiagnosis->members | std::views::take (mostBest);    // the members are sorted by their score
    const auto cardOf = [&] (const Diagnosis& share) { return scoreCard (exchange, share); };
    result.add ("best", json::Array (bestShares | std::views::transform (cardOf)));
    if (const auto* industry = exchange.industryOf (info->code))
    {
        result.add ("industry", stockCard (exchange, industry->code));
        result.add ("ratios", ratioRecord (exchange, info->code, *industry));
    }
    if (diagnosis.score >= 0)                            // else too little is known of the share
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
        const auto industryDiagnosis = library.diagnoses.of (info->code);
        list.add (scoreCard (library.exchange, industryDiagnosis->of (info->code)));
    }
    return json::Object { { "list", list } };
}
}
