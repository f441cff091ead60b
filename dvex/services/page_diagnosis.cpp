// 智能诊股: what a share's score is made of, and the figures behind each part.
#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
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

// Which place a share has in its industry by some score; 1 is the best. `own` is its score. Negative scores stand for shares of which too little is
// known: they have no place, and don't count.
json::Object placeOf (const IndustryDiagnosis& industry, const std::function<int (const Diagnosis&)>& figure, int own)
{
    if (own < 0)
        return {};
    const auto known = std::ranges::count_if (industry.members, [&] (const auto& member) { return figure (member) >= 0; });
    const auto better = std::ranges::count_if (industry.members, [&] (const auto& member) { return figure (member) > own; });
    return { { "place", 1 + better }, { "of", known } };
}

// One of the five parts of a share's score: its points, the rules that gave them, and its place in the industry. `usual` is the industry's median.
// Negative points say that nothing is known of this part.
json::Value partRecord (const IndustryDiagnosis& industry, const Diagnosis& share, size_t part)
{
    json::Array marks;
    for (const auto& mark : share.marks[part])
        marks.add (json::Object { { "title", mark.title }, { "text", mark.text }, { "rule", mark.rule }, { "points", mark.points },
                                  { "of", mark.most } });
    const auto pointsOf = [part] (const Diagnosis& member) { return member.points[part]; };
    const int own = pointsOf (share);
    json::Object record { { "name", partNames[part] }, { "of", pointsOfPart }, { "marks", marks }, { "rank", placeOf (industry, pointsOf, own) } };
    if (own < 0)
        return record;

    std::vector<double> all;
    for (const auto& member : industry.members)
        if (pointsOf (member) >= 0)
            all.push_back (pointsOf (member));
    return record.add ("points", own).add ("usual", market::medianOf (all));
}

// The price-to-profit ratio of a share during a year, beside the median of its industry. `higher` tells on how many percent of the days the
// present ratio is higher than that day's. Days with a loss have no ratio, and don't count.
json::Value ratioRecord (const Exchange& exchange, const std::string& code, const v1::stBlock& industry)
{
    constexpr int days = 250;
    std::map<int64_t, double> usual;
    for (const auto& [day, ratio] : exchange.figures().medianPriceEarnings (industry.code, days))
        usual[day] = ratio;

    const auto past = exchange.figures().priceEarnings (code, days);
    const auto rounded = [] (double ratio) { return std::round (100 * ratio) / 100; };
    json::Array dates, own, others;
    for (const auto& [day, ratio] : past)
        if (const auto found = usual.find (day); found != usual.end())
        {
            dates.add (market::dateText (day));
            own.add (ratio > 0 ? json::Value (rounded (ratio)) : noValue());             // a loss has none
            others.add (rounded (found->second));
        }
    json::Object record { { "dates", dates }, { "own", own }, { "usual", others } };
    if (past.empty() || ! (past.back().value > 0))
        return record;

    const double now = past.back().value;
    const auto earned = std::ranges::count_if (past, [] (const auto& each) { return each.value > 0; });
    const auto lower = std::ranges::count_if (past, [now] (const auto& each) { return each.value > 0 && each.value < now; });
    return record.add ("higher", 100.0 * static_cast<double> (lower) / static_cast<double> (earned));
}

// What a reader of the score should be warned of: a risk warning of the exchange, losses, and hectic trade.
json::Array warningsOf (const Exchange& exchange, const v1::ObjInfo& info, const std::vector<v1::HisQuote>& bars)
{
    constexpr size_t month = 20;
    const auto quote = exchange.moment (info.code).quote;
    const double change = bars.size() > month ? 100 * (bars.back().close / bars[bars.size() - month - 1].close - 1) : 0;
    json::Array warnings;
    if (info.name.find ("ST") != std::string::npos)
        warnings.add ("已被实施风险警示，综合评分不超过" + std::to_string (mostOfWarned) + "分。");
    if (quote.pe < 0)
        warnings.add ("最近四个季度合计亏损。");
    if (change > 30)
        warnings.add ("20个交易日上涨" + fixedText (change, 2) + "%，波动可能加大。");
    if (change < -30)
        warnings.add ("20个交易日下跌" + fixedText (-change, 2) + "%。");
    if (quote.turnover > 15)
        warnings.add ("换手率" + fixedText (quote.turnover, 2) + "%，短线交易集中。");
    return warnings;
}

json::Value scoreCard (const Exchange& exchange, const Diagnosis& diagnosis)
{
    return stockCard (exchange, diagnosis.code).add ("score", diagnosis.score);
}
}

// 智能诊股: the score of a share, what each part of it is made of, and how the share stands in its industry. Indices have no score.
json::Value makeAnalysis (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();
    json::Object result { { "code", info->code }, { "name", info->name } };
    if (info->isIndex())
        return result.add ("isShare", false);

    constexpr size_t shownBars = 60, averagedBars = 60, shownBest = 40;
    const auto lastDay = lastClosedDay (exchange), end = lastDay + market::secondsPerDay;
    const auto bars = exchange.dayBars (info->code, shownBars + averagedBars, end, market::Adjustment::forward);
    const auto industry = library.diagnoses.of (info->code);
    const auto& share = industry->of (info->code);

    json::Array scores, parts, days, years, best;
    for (const auto& member : industry->members)
        if (member.score >= 0)
            scores.add (member.score);
    for (size_t part = 0; part < numParts; ++part)
        parts.add (partRecord (*industry, share, part));
    for (const auto& bar : bars)
        days.add (dayRecord (bar, *info));
    for (const auto& report : exchange.annualReports (info->code, 5))
        years.add (json::Object { { "year", report.year }, { "profit", report.profit } });
    for (const auto& member : industry->members | std::views::take (shownBest))
        best.add (scoreCard (exchange, member));

    result.add ("isShare", true);
    result.add ("day", market::dateText (lastDay));
    result.add ("daysListed", bars.size());              // older shares: as many as were asked for
    result.add ("rank", placeOf (*industry, &Diagnosis::score, share.score));
    result.add ("scores", scores);
    result.add ("parts", parts);
    result.add ("bars", days);
    result.add ("years", years);
    result.add ("warnings", warningsOf (exchange, *info, bars));
    result.add ("best", best);
    if (const auto* block = exchange.industryOf (info->code))
    {
        result.add ("industry", stockCard (exchange, block->code));
        result.add ("ratios", ratioRecord (exchange, info->code, *block));
    }
    if (share.score >= 0)
        result.add ("score", share.score);
    return result;
}

// The scores of several shares, in the order of `codes`. Indices and unknown codes are left out. Scores are kept by industry: so the industry of
// a share is looked up first, then the share in it.
json::Value makeScores (Library& library, const std::vector<std::string>& codes)
{
    json::Array list;
    for (const auto& code : codes)
        if (const auto* info = library.exchange.find (code); info != nullptr && ! info->isIndex())
            list.add (scoreCard (library.exchange, library.diagnoses.of (info->code)->of (info->code)));
    return json::Object { { "list", list } };
}
}
