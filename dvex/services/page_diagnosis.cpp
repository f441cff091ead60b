// 智能诊股: what a share's score is made of, and the figures behind each part.
#include <algorithm>
#include <cmath>
#include <map>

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

json::Value markRecord (const Mark& mark)
{
    return json::Object { { "title", mark.title }, { "text", mark.text }, { "rule", mark.rule }, { "points", mark.points }, { "of", mark.most } };
}

// 1 is the best. Shares without the figure have no place.
json::Object placeOf (const IndustryDiagnosis& industry, const std::function<int (const Diagnosis&)>& figure, int own)
{
    const auto known = std::ranges::count_if (industry.members, [&] (const auto& member) { return figure (member) >= 0; });
    return own < 0 ? json::Object() : json::Object { { "place", 1 + std::ranges::count_if (industry.members, [&] (const auto& member) { return figure (member) > own; }) }, { "of", known } };
}

json::Value partRecord (const IndustryDiagnosis& industry, const Diagnosis& share, size_t part)
{
    const auto pointsOf = [part] (const Diagnosis& member) { return member.points[part]; };
    std::vector<int> all;
    for (const auto& member : industry.members)
        if (pointsOf (member) >= 0)
            all.push_back (pointsOf (member));
    std::ranges::sort (all);
    json::Array marks;
    for (const auto& mark : share.marks[part])
        marks.add (markRecord (mark));
    json::Object record { { "name", partNames[part] }, { "of", pointsOfPart }, { "marks", marks }, { "rank", placeOf (industry, pointsOf, share.points[part]) } };
    if (share.points[part] >= 0)
        record.add ("points", share.points[part]).add ("usual", all[all.size() / 2]);
    return record;
}

// A year of the price to profit, with that of the industry on the same days. higher: than on how many of them it is now, percent.
json::Value ratioRecord (const Exchange& exchange, const std::string& code, const v1::stBlock& industry)
{
    constexpr int days = 250;
    std::map<int64_t, double> usual;
    for (const auto& [day, ratio] : exchange.figures().medianRatios (industry.code, days))
        usual[day] = ratio;
    const auto rounded = [] (double ratio) { return std::round (100 * ratio) / 100; };
    json::Array dates, own, others;
    const auto past = exchange.figures().ratios (code, days);
    for (const auto& [day, ratio] : past)
        if (const auto found = usual.find (day); found != usual.end())
        {
            dates.add (market::dateText (day));
            own.add (ratio > 0 ? json::Value (rounded (ratio)) : json::raw ("null"));            // a loss has none
            others.add (rounded (found->second));
        }
    json::Object record { { "dates", dates }, { "own", own }, { "usual", others } };
    const auto earned = std::ranges::count_if (past, [] (const auto& each) { return each.value > 0; });
    if (earned > 0 && past.back().value > 0)
        record.add ("higher", 100.0 * static_cast<double> (std::ranges::count_if (past, [&] (const auto& each) { return each.value > 0 && each.value < past.back().value; })) / static_cast<double> (earned));
    return record;
}

// What the score doesn't show.
json::Array warnings (const Exchange& exchange, const v1::ObjInfo& info, const std::vector<v1::HisQuote>& bars)
{
    constexpr size_t month = 20;
    const auto quote = exchange.moment (info.code).quote;
    const double change = bars.size() > month ? 100 * (bars.back().close / bars[bars.size() - month - 1].close - 1) : 0;
    struct Warning { bool holds; std::string text; };
    json::Array list;
    for (const auto& [holds, text] : std::initializer_list<Warning> {
             { info.name.find ("ST") != std::string::npos, "已被实施风险警示，综合评分不超过" + std::to_string (mostOfWarned) + "分。" },
             { quote.pe < 0, "最近四个季度合计亏损。" },
             { change > 30, "20个交易日上涨" + fixedText (change, 2) + "%，波动可能加大。" },
             { change < -30, "20个交易日下跌" + fixedText (-change, 2) + "%。" },
             { quote.turnover > 15, "换手率" + fixedText (quote.turnover, 2) + "%，短线交易集中。" } })
        if (holds)
            list.add (text);
    return list;
}

json::Value scoreCard (const Exchange& exchange, const Diagnosis& diagnosis)
{
    const auto quote = exchange.moment (diagnosis.code).quote;
    return json::Object { { "code", quote.code }, { "name", quote.name }, { "last", quote.last }, { "change", quote.changePercent }, { "score", diagnosis.score } };
}
}

json::Value makeAnalysis (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();
    json::Object result { { "code", info->code }, { "name", info->name } };
    if (info->isIndex())
        return result.add ("isShare", false);

    const auto* industry = industryOf (exchange, info->code);
    const auto diagnosis = library.diagnoses.of (info->code);
    const auto& share = *diagnosis->find (info->code);
    const auto lastDay = lastClosedDay (exchange);
    constexpr size_t shownBars = 60, averagedBars = 60, shownBest = 40;
    const auto bars = exchange.bars (info->code, market::dayPeriod, shownBars + averagedBars, lastDay + market::secondsPerDay, market::Adjustment::forward, nullptr, 0);
    json::Array parts, days, years, best, scores;
    for (const auto& bar : bars)
        days.add (dayRecord (bar, *info));
    for (size_t part = 0; part < numParts; ++part)
        parts.add (partRecord (*diagnosis, share, part));
    for (const auto& report : exchange.annualReports (info->code, 5))
        years.add (json::Object { { "year", report.year }, { "profit", report.profit } });
    for (const auto& member : diagnosis->members)
        if (member.score >= 0)
            scores.add (member.score);
    for (size_t i = 0; i < std::min (shownBest, diagnosis->members.size()); ++i)
        best.add (scoreCard (exchange, diagnosis->members[i]));
    result.add ("isShare", true).add ("day", market::dateText (lastDay)).add ("daysListed", bars.size())
          .add ("rank", placeOf (*diagnosis, &Diagnosis::score, share.score)).add ("scores", scores).add ("parts", parts).add ("bars", days).add ("years", years).add ("warnings", warnings (exchange, *info, bars)).add ("best", best);
    if (industry != nullptr)
        result.add ("industry", stockCard (exchange, industry->code)).add ("ratios", ratioRecord (exchange, info->code, *industry));
    return share.score < 0 ? result : result.add ("score", share.score);
}

// Of several shares, in their order; what isn't a share is left out.
json::Value makeScores (Library& library, const std::vector<std::string>& codes)
{
    json::Array list;
    for (const auto& code : codes)
        if (const auto* info = library.exchange.find (code); info != nullptr && ! info->isIndex())
            list.add (scoreCard (library.exchange, *library.diagnoses.of (info->code)->find (info->code)));
    return json::Object { { "list", list } };
}
}
