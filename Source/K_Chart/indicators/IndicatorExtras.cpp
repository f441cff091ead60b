#include "K_Chart/indicators/IndicatorExtras.h"

#include "K_Chart/indicators/IndicatorData.h"
#include "K_Chart/series/BarSeries.h"
#include "constants/Tables.h"

namespace
{
// Series of the drawings: 0 the condition, then the values in the order of the arguments.
enum { condition = 0, firstValue = 1, secondValue = 2 };

// 1 for each known value that passes the test, 0 for all others: so a drawing is told on which days it draws.
template <typename Test> DayValues markDays (const DayValues& values, Test test)
{
    auto result = values;
    for (auto& value : result.values)
        value = value > invalidValue && test (value) ? 1.0 : 0.0;
    return result;
}

DayValues markDaysNotBelowZero (const DayValues& values) { return markDays (values, [] (double value) { return value >= 0; }); }
DayValues markDaysBelowZero (const DayValues& values)    { return markDays (values, [] (double value) { return value < 0; }); }
DayValues markKnownDays (const DayValues& values)        { return markDays (values, [] (double) { return true; }); }

// Has STICKLINE draw a stick from zero to the value on each marked day.
void setSticks (FormulaDraw& draw, const DayValues& markedDays, const DayValues& values)
{
    const DayValues zeros { std::vector<double> (values.values.size(), 0.0), values.firstValid };
    markedDays.writeTo (draw.series[condition]);
    values.writeTo (draw.series[firstValue]);
    zeros.writeTo (draw.series[secondValue]);
}

// Gives a line the same value at each of its bars, or removes all its values if the level is missing.
void setLevel (CDataArray& line, double level)
{
    if (level <= invalidValue)
        line.firstValid = -1;
    if (line.isValid())
        std::fill (line.values.begin() + line.firstValid, line.values.begin() + line.size, level);
}

template <typename Reader> class ExtrasOf : public IndicatorExtras
{
public:
    ExtrasOf (std::shared_ptr<Reader> source, std::function<void()> onChanged)
        : IndicatorExtras (source, std::move (onChanged)), data (std::move (source))
    {
    }

protected:
    const std::shared_ptr<Reader> data;
};

//======================================================================================================================
class ValuationLevels final : public ExtrasOf<CExtend_Valuation>                 // 估值顶底
{
    using ExtrasOf::ExtrasOf;
    void setValuationDays (int days) override { data->days = days; }
    ExtraSeries getSeries (const Bars& bars) const override { return { .pe = data->align (bars).share }; }

    // Draws three levels across the price-earnings ratios: the lowest, the middle, and a high one as far above the middle as the lowest is below.
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto ratios = data->align (bars).share;
        const auto [low, middle] = CExtend_Valuation::findLevels (ratios);
        const double high = middle > invalidValue ? 2 * middle - low : invalidValue;
        for (auto& [line, draw] : outputs)
        {
            if (line == nullptr)
                continue;
            if (line->name == "低位")
                setLevel (*line->data, low);
            else if (line->name == "中位")
                setLevel (*line->data, middle);
            else if (line->name == "高位")
                setLevel (*line->data, high);
        }
        return ! ratios.empty();
    }
};

class ValuationOfIndustry final : public ExtrasOf<CExtend_Valuation>             // 估值方位
{
    using ExtrasOf::ExtrasOf;
    void setValuationDays (int days) override            { data->days = days; }
    juce::String getIndustryName() const override        { return data->getIndustryName(); }
    ExtraSeries getSeries (const Bars& bars) const override
    {
        auto series = data->align (bars);
        return { .pe = std::move (series.share), .industryPe = std::move (series.industry) };
    }
    // The formula has drawn the ratios already: getSeries gave them to it.
    bool writeIntoOutputs (CResults&, const Bars& bars) const override { return ! data->align (bars).share.empty(); }
};

//======================================================================================================================
class NorthboundBuying final : public ExtrasOf<CExtend_Northbound>               // 北向净买
{
    using ExtrasOf::ExtrasOf;
    // The formula of 北向净买 has no name for the shares held by northbound investors. It reads them as opening prices.
    void writeIntoBars (Bars& bars) const override
    {
        const auto holdings = data->align (bars);
        for (size_t i = 0; i < bars.size(); ++i)
            bars[i].open = i < holdings.values.size() ? holdings.values[i] : invalidValue;
    }

    // Net buying is the change of the holdings since the bar before. Where one of the two is unknown, what the formula computed is removed.
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto holdings = data->align (bars).values;
        const auto isChangeKnown = [&holdings] (size_t bar)
        {
            return bar > 0 && bar < holdings.size() && holdings[bar] > invalidValue && holdings[bar - 1] > invalidValue;
        };
        const auto replaceUnknown = [&] (CDataArray& series, double replacement)
        {
            for (size_t bar = 0; bar < static_cast<size_t> (series.size); ++bar)
                if (! isChangeKnown (bar))
                    series.values[bar] = replacement;
        };
        for (auto& [line, draw] : outputs)
        {
            if (line != nullptr)
                replaceUnknown (*line->data, invalidValue);
            if (draw != nullptr)
            {
                replaceUnknown (draw->series[condition], 0.0);
                replaceUnknown (draw->series[secondValue], invalidValue);
            }
        }
        return ! holdings.empty();
    }
};

class NorthboundHolding final : public ExtrasOf<CExtend_Northbound>              // 北向持股
{
    using ExtrasOf::ExtrasOf;
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto holdings = data->align (bars);
        for (auto& output : outputs)
            if (output.line != nullptr)
                holdings.writeTo (*output.line->data);
        return holdings.firstValid >= 0;
    }
};

//======================================================================================================================
class MarginBuying final : public ExtrasOf<CExtend_MTrading>                     // 融资净买
{
    using ExtrasOf::ExtrasOf;
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto netBuying = data->align (bars).netBuying;
        auto markedDays = markDaysNotBelowZero (netBuying);     // the formula's first drawing shows the days of net buying
        for (auto& [line, draw] : outputs)
        {
            if (line != nullptr)
                netBuying.writeTo (*line->data);
            if (draw != nullptr)
            {
                setSticks (*draw, markedDays, netBuying);
                markedDays = markDaysBelowZero (netBuying);     // the next drawing shows those of net selling
            }
        }
        return netBuying.firstValid >= 0;
    }
};

class MarginBalance final : public ExtrasOf<CExtend_MTrading>                    // 融资余额
{
    using ExtrasOf::ExtrasOf;
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto balance = data->align (bars).balance;
        for (auto& output : outputs)
            if (output.line != nullptr)
                balance.writeTo (*output.line->data);
        return balance.firstValid >= 0;
    }
};

//======================================================================================================================
class ForecastResults final : public ExtrasOf<CForecast_F10>                     // 预期业绩
{
    using ExtrasOf::ExtrasOf;
    enum Output : size_t { incomeLine, profitLine, incomeSticks, profitSticks, lossSticks };     // in the order of the formula

    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto [income, profit] = data->align (bars);
        const auto writeLine = [&outputs] (Output output, const DayValues& values)
        {
            if (output < outputs.size() && outputs[output].line != nullptr)
                values.writeTo (*outputs[output].line->data);
        };
        const auto writeSticks = [&outputs] (Output output, const DayValues& markedDays, const DayValues& values)
        {
            if (output < outputs.size() && outputs[output].draw != nullptr)
                setSticks (*outputs[output].draw, markedDays, values);
        };
        writeLine (incomeLine, income);
        writeLine (profitLine, profit);
        writeSticks (incomeSticks, markKnownDays (income), income);
        writeSticks (profitSticks, markDaysNotBelowZero (profit), profit);
        writeSticks (lossSticks, markDaysBelowZero (profit), profit);
        return income.firstValid >= 0;
    }
};

class ForecastGrowth final : public ExtrasOf<CForecast_F10>                      // 预期同比
{
    using ExtrasOf::ExtrasOf;
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto [income, profit] = data->alignGrowth (bars);
        for (auto& output : outputs)
            if (output.line != nullptr)
            {
                if (output.line->name == "营收同比")
                    income.writeTo (*output.line->data);
                else if (output.line->name == "净利同比")
                    profit.writeTo (*output.line->data);
            }
        return income.firstValid >= 0;
    }
};

class Rotation final : public ExtrasOf<CExtend_LDQK>                             // 轮动乾坤
{
    using ExtrasOf::ExtrasOf;

    // 轮动乾坤 shows badges for the kinds of buyers of each day: the flags. They go where the formula's DRAWICON has its arguments.
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto flags = data->align (bars);
        for (auto& [line, draw] : outputs)
            if (draw != nullptr && draw->drawCode == draw_codes::icons)
            {
                markKnownDays (flags).writeTo (draw->series[condition]);
                draw->series[firstValue].firstValid = -1;            // no price: badges stand in columns at the bottom
                flags.writeTo (draw->series[secondValue]);
            }
        return flags.firstValid >= 0;
    }
};

//======================================================================================================================
using Changed = std::function<void()>;

// How an indicator gets its figures: it asks the library itself, or shares what the chart has asked for.
template <typename Extras, typename Reader> std::unique_ptr<IndicatorExtras> withOwnData (CK_Data&, Changed changed)
{
    return std::make_unique<Extras> (std::make_shared<Reader>(), std::move (changed));
}
template <typename Extras> std::unique_ptr<IndicatorExtras> withMarginData (CK_Data& bars, Changed changed)
{
    return std::make_unique<Extras> (bars.getMarginTradingData(), std::move (changed));
}
template <typename Extras> std::unique_ptr<IndicatorExtras> withForecastData (CK_Data& bars, Changed changed)
{
    return std::make_unique<Extras> (bars.getForecastData(), std::move (changed));
}

struct Entry { const char* indicator; std::unique_ptr<IndicatorExtras> (*make) (CK_Data&, Changed); };

constexpr Entry entries[] {
    { "估值顶底", withOwnData<ValuationLevels, CExtend_Valuation> },
    { "估值方位", withOwnData<ValuationOfIndustry, CExtend_Valuation> },
    { "北向净买", withOwnData<NorthboundBuying, CExtend_Northbound> },
    { "北向持股", withOwnData<NorthboundHolding, CExtend_Northbound> },
    { "融资净买", withMarginData<MarginBuying> },
    { "融资余额", withMarginData<MarginBalance> },
    { "预期业绩", withForecastData<ForecastResults> },
    { "预期同比", withForecastData<ForecastGrowth> },
    { "轮动乾坤", withOwnData<Rotation, CExtend_LDQK> }
};
}

IndicatorExtras::IndicatorExtras (std::shared_ptr<ExtendReader> source, std::function<void()> onChanged)
    : reader (std::move (source)), changes (reader->changed.subscribe (std::move (onChanged)))
{
}

// The figures that an indicator needs beyond the bars of the chart, such as valuations. Null: it needs none.
std::unique_ptr<IndicatorExtras> makeIndicatorExtras (const std::string& indicator, CK_Data& bars, std::function<void()> onChanged)
{
    const auto* entry = findRow (entries, &Entry::indicator, indicator);
    return entry != nullptr ? entry->make (bars, std::move (onChanged)) : nullptr;
}
