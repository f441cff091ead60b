// What the web pages say of a share's condition: a score in five parts, each with its evidence and its place within the industry.
// It is read from day bars and published figures, so that it can be checked on the chart.
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numeric>
#include <optional>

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

constexpr size_t month = 20, quarter = 60, fewestBars = month;
enum Part : size_t { trend, money, volume, results, value, numParts };

struct Condition
{
    Condition (const Exchange& exchange, const std::string& code, size_t days)
        : bars (exchange.bars (code, market::dayPeriod, days, exchange.now() + market::secondsPerDay, market::Adjustment::forward, nullptr, month)), figures (exchange.financial (code))
    {
        const auto moment = exchange.moment (code);
        quote = moment.quote;
        flows = moment.flows;
        if (! isKnown())
            return;
        close = averageClose (bars, 1), ma5 = averageClose (bars, 5), ma10 = averageClose (bars, 10), ma20 = averageClose (bars, month);
        rises = close > ma5 && ma5 > ma10 && ma10 > ma20, falls = close < ma5 && ma5 < ma10 && ma10 < ma20;
        mainShare = quote.amount > 0 ? 100 * static_cast<double> (flows.mainNet) / quote.amount : 0;
    }

    bool isKnown() const { return bars.size() >= fewestBars; }
    bool hasFlows() const { return flows.mainIn + flows.mainOut > 0; }           // B shares have none

    std::array<int, numParts> points() const
    {
        const auto rounded = [] (double points) { return static_cast<int> (std::clamp (std::round (points), 0.0, 20.0)); };
        return { rises ? 18 : falls ? 5 : close > ma20 ? 13 : 9, rounded (10 + mainShare), rounded (8 + 5 * (quote.volumeRatio - 0.5)),
                 figures == nullptr ? 0 : rounded (10 + figures->profitGrowth / 5), quote.pe > 0 ? rounded (20 - quote.pe / 5) : 4 };
    }
    int score() const
    {
        const auto all = points();
        return std::accumulate (all.begin(), all.end(), 0);
    }

    // The figure behind each part; the highest is the best. NaN: unknown.
    std::array<double, numParts> keyFigures() const
    {
        return { 100 * (close / bars[bars.size() - fewestBars].close - 1), hasFlows() ? mainShare : dvex::unknown, quote.volume > 0 ? quote.volumeRatio : dvex::unknown,
                 figures != nullptr ? figures->profitGrowth : dvex::unknown, quote.pe > 0 ? -quote.pe : dvex::unknown };
    }

    std::vector<v1::HisQuote> bars;
    std::shared_ptr<v1::Financial> figures;
    v1::Dyna quote;
    v1::FundFlow flows;
    double close = 0, ma5 = 0, ma10 = 0, ma20 = 0, mainShare = 0;        // mainShare: the main force's net amount, percent of the day's trade
    bool rises = false, falls = false;
};

// The other shares of the industry, and the share itself.
class Peers
{
public:
    Peers (const Exchange& exchange, const v1::stBlock* industry)
    {
        if (industry == nullptr)
            return;
        members.resize (industry->members.size());
        market::inParts (members.size(), [&] (size_t, size_t first, size_t last)
        {
            for (size_t i = first; i < last; ++i)
                members[i].emplace (exchange, industry->members[i], fewestBars);
        });
        std::erase_if (members, [] (const auto& member) { return ! member->isKnown(); });
    }

    template <typename Figure> std::vector<double> all (Figure figure) const
    {
        std::vector<double> values;
        for (const auto& member : members)
            if (const double number = figure (*member); ! std::isnan (number))
                values.push_back (number);
        return values;
    }
    template <typename Figure> double median (Figure figure) const
    {
        auto values = all (figure);
        if (values.empty())
            return dvex::unknown;
        std::ranges::nth_element (values, values.begin() + static_cast<std::ptrdiff_t> (values.size() / 2));
        return values[values.size() / 2];
    }
    // "place" and "of": the highest figure comes first.
    template <typename Figure> json::Object placeOf (const Condition& share, Figure figure) const
    {
        const double own = figure (share);
        const auto values = all (figure);
        return std::isnan (own) || values.empty() ? json::Object()
             : json::Object { { "place", 1 + std::ranges::count_if (values, [own] (double other) { return other > own; }) }, { "of", values.size() } };
    }

    std::vector<std::optional<Condition>> members;
};

constexpr auto ratioOf = [] (const Condition& peer) { return peer.quote.pe > 0 ? peer.quote.pe : dvex::unknown; };

// What is drawn beside each part: closes with their average, money and trade of a month, profits of years, valuation with that of the industry.
std::vector<std::vector<double>> evidence (const Exchange& exchange, const std::string& code, const Condition& share, const v1::stBlock* industry, const Peers& peers, size_t part)
{
    const auto all = [] (const auto& list, auto figure)
    {
        std::vector<double> values;
        for (const auto& entry : list)
            values.push_back (std::round (100 * std::invoke (figure, entry)) / 100);
        return values;
    };
    const auto latest = std::span (share.bars).last (month);
    switch (part)
    {
        case trend:
        {
            std::vector<double> averages;
            for (size_t end = month; end <= share.bars.size(); ++end)
                averages.push_back (averageClose (std::span (share.bars).first (end), month));
            return { all (std::span (share.bars).last (averages.size()), &v1::HisQuote::close), averages };
        }
        case money:
            return { market::hasFlows (latest.front()) ? all (latest, [] (const v1::HisQuote& bar) { return market::mainNetOf (bar); }) : std::vector<double>() };
        case volume:
            return { all (latest, &v1::HisQuote::volume) };
        case results:
        {
            auto years = exchange.annualReports (code, 5);
            std::ranges::reverse (years);
            return { all (years, &market::AnnualReport::profit) };
        }
        default:
        {
            constexpr int days = 250;
            auto own = all (exchange.figures().ratios (code, days), &market::DayFigure::value);
            if (industry == nullptr || own.empty())
                return { own };
            auto usual = all (exchange.figures().medianRatios (industry->code, days), &market::DayFigure::value);
            own.push_back (share.quote.pe);              // as of now
            usual.push_back (peers.median (ratioOf));
            return { own, usual };
        }
    }
}

struct Remark { bool holds, isGood; std::string text; };

std::vector<Remark> remarksOn (const Condition& share, const Peers& peers, const std::string& name, int decimals)
{
    const auto percent = [] (double number) { return fixedText (number, 2) + "%"; };
    const auto& quote = share.quote;
    const auto bars = std::span (share.bars).last (std::min (quarter, share.bars.size()));
    const auto [lowest, highest] = std::ranges::minmax (bars, {}, &v1::HisQuote::close);
    const double fromHigh = 100 * (1 - share.close / highest.close), fromLow = 100 * (share.close / lowest.close - 1);
    const auto days = std::to_string (bars.size()) + "日";

    int daysIn = 0, daysOut = 0;          // in a row up to now
    for (auto bar = share.bars.rbegin(); bar != share.bars.rend() && market::mainNetOf (*bar) > 0; ++bar)
        ++daysIn;
    for (auto bar = share.bars.rbegin(); bar != share.bars.rend() && market::mainNetOf (*bar) < 0; ++bar)
        ++daysOut;

    std::vector<Remark> remarks {
        { share.rises, true, "均线多头排列，股价位于5日、10日、20日均线之上" },
        { share.falls, false, "均线空头排列，20日均线" + fixedText (share.ma20, decimals) + "构成压力" },
        { fromHigh < 3, true, "距" + days + "最高收盘价" + percent (fromHigh) + "，处于强势区间" },
        { fromLow < 3 && fromHigh >= 3, false, "距" + days + "最低收盘价" + percent (fromLow) + "，尚未走出低位" },
        { daysIn >= 3, true, "主力资金连续" + std::to_string (daysIn) + "日净流入" },
        { daysOut >= 3, false, "主力资金连续" + std::to_string (daysOut) + "日净流出" },
        { quote.volumeRatio > 1.5 && quote.changePercent > 0, true, "放量上涨，量比" + fixedText (quote.volumeRatio, 2) },
        { quote.volumeRatio > 1.5 && quote.changePercent < 0, false, "放量下跌，量比" + fixedText (quote.volumeRatio, 2) },
        { 100 * quote.change5Days > 10, true, "5日上涨" + percent (100 * quote.change5Days) },
        { 100 * quote.change5Days < -10, false, "5日下跌" + percent (-100 * quote.change5Days) },
        { quote.turnover > 15, false, "换手率" + percent (quote.turnover) + "，交易过热" },
        { quote.pe < 0, false, "近四个季度亏损" },
        { name.find ("ST") != std::string::npos, false, "已被实施风险警示" } };
    if (const double usual = peers.median (ratioOf); quote.pe > 0)
    {
        const auto comparison = "市盈率" + fixedText (quote.pe, 2) + "，行业中位数" + fixedText (usual, 2);
        remarks.push_back ({ quote.pe < 0.8 * usual, true, comparison + "，估值偏低" });
        remarks.push_back ({ quote.pe > 1.3 * usual, false, comparison + "，估值偏高" });
    }
    if (share.figures != nullptr)
    {
        const auto& f = *share.figures;
        const auto figureOf = [] (double v1::Financial::* figure) { return [figure] (const Condition& peer) { return peer.figures != nullptr ? (*peer.figures).*figure : dvex::unknown; }; };
        const double usualReturn = peers.median (figureOf (&v1::Financial::roe)), usualDebt = peers.median (figureOf (&v1::Financial::debtRatio));
        remarks.push_back ({ f.profitGrowth > 10, true, "净利润同比增长" + percent (f.profitGrowth) });
        remarks.push_back ({ f.profitGrowth < -10, false, "净利润同比下降" + percent (-f.profitGrowth) });
        remarks.push_back ({ f.incomeGrowth > 10, true, "营业收入同比增长" + percent (f.incomeGrowth) });
        remarks.push_back ({ f.incomeGrowth < -10, false, "营业收入同比下降" + percent (-f.incomeGrowth) });
        remarks.push_back ({ f.roe > 1.2 * usualReturn && f.roe > 0, true, "净资产收益率" + percent (f.roe) + "，高于行业中位数" + percent (usualReturn) });
        remarks.push_back ({ f.roe < 0.6 * usualReturn, false, "净资产收益率" + percent (f.roe) + "，低于行业中位数" + percent (usualReturn) });
        remarks.push_back ({ f.debtRatio > usualDebt + 10, false, "资产负债率" + percent (f.debtRatio) + "，高于行业中位数" + percent (usualDebt) });
    }
    return remarks;
}
}

json::Value makeAnalysis (Library& library, const std::string& code)
{
    const auto& exchange = library.exchange;
    const auto* info = exchange.find (code);
    if (info == nullptr)
        return json::Object();
    json::Object result { { "code", info->code }, { "name", info->name } };
    const Condition share (exchange, info->code, quarter + month - 1);         // the first ones for its average
    if (! share.isKnown())
        return result.add ("short", true);

    const auto& quote = share.quote;
    const auto price = [&] (double number) { return fixedText (number, info->decimals); };
    const auto latest = std::span (share.bars).last (month);
    const double lowest = std::ranges::min (latest, {}, &v1::HisQuote::low).low, highest = std::ranges::max (latest, {}, &v1::HisQuote::high).high;
    const auto trendText = std::string (share.rises ? "均线多头排列，上升趋势" : share.falls ? "均线空头排列，下降趋势" : share.close > share.ma20 ? "站上20日均线，震荡偏强" : "位于20日均线下方，震荡偏弱")
                           + "。5日均线" + price (share.ma5) + "，20日均线" + price (share.ma20) + "。";
    const double support = share.close > share.ma20 ? std::max (share.ma20, lowest) : lowest;
    const auto level = "支撑位" + price (support) + "，压力位" + price (std::max (highest, share.close)) + "，20日振幅" + fixedText (100 * (highest / lowest - 1), 1) + "%。";
    const double ratio = quote.volumeRatio;
    const std::string notTraded = "当日暂无成交。";      // suspended, or before the opening
    const auto volumeText = quote.volume == 0 ? notTraded
                          : std::string (ratio > 1.5 ? "明显放量" : ratio > 1 ? "温和放量" : ratio > 0.6 ? "量能平稳" : "缩量") + "，量比" + fixedText (ratio, 2)
                            + "，换手率" + fixedText (quote.turnover, 2) + "%。";
    result.add ("trend", trendText).add ("support", level).add ("volume", volumeText);

    const auto* industry = industryOf (exchange, info->code);
    const Peers peers (exchange, industry);
    const std::array<const char*, numParts> names { "趋势", "资金", "量能", "业绩", "估值" };
    const std::array<std::string, numParts> reasons {
        trendText, quote.volume == 0 ? notTraded : ! share.hasFlows() ? "暂无资金流向数据。" : "主力净额占成交额" + fixedText (share.mainShare, 2) + "%。", volumeText,
        share.figures == nullptr ? "暂无财务数据。" : "净利润同比" + fixedText (share.figures->profitGrowth, 2) + "%，净资产收益率" + fixedText (share.figures->roe, 2) + "%。",
        quote.pe > 0 ? "市盈率" + fixedText (quote.pe, 2) + "，市净率" + fixedText (quote.pb, 2) + "。" : "市盈率为负或暂缺。" };
    json::Array parts, strengths, risks;
    for (size_t part = 0; part < numParts; ++part)
    {
        json::Array series;
        for (const auto& values : evidence (exchange, info->code, share, industry, peers, part))
            series.add (json::Array (values));
        parts.add (json::Object { { "name", names[part] }, { "points", share.points()[part] }, { "reason", reasons[part] }, { "usual", peers.median ([part] (const Condition& peer) { return static_cast<double> (peer.points()[part]); }) },
                                  { "rank", peers.placeOf (share, [part] (const Condition& peer) { return peer.keyFigures()[part]; }) }, { "series", series } });
    }
    for (const auto& remark : remarksOn (share, peers, info->name, info->decimals))
        if (remark.holds)
            (remark.isGood ? strengths : risks).add (remark.text);
    return result.add ("score", share.score()).add ("rank", peers.placeOf (share, [] (const Condition& peer) { return static_cast<double> (peer.score()); }))
                 .add ("industry", industry != nullptr ? industry->name : "").add ("parts", parts).add ("strengths", strengths).add ("risks", risks);
}
}
