#include "K_Chart/indicators/IndicatorExtras.h"

#include "K_Chart/series/BarSeries.h"
#include "constants/Tables.h"

namespace
{
// Series of the drawings: 0 the condition, then the values in the order of the arguments.
enum { condition = 0, firstValue = 1, secondValue = 2 };

template <typename Test> DayValues testEach (const DayValues& values, Test test)
{
    auto result = values;
    for (auto& value : result.values)
        value = value > invalidValue && test (value) ? 1.0 : 0.0;
    return result;
}

DayValues isNotNegative (const DayValues& values) { return testEach (values, [] (double value) { return value >= 0; }); }
DayValues isNegative (const DayValues& values)    { return testEach (values, [] (double value) { return value < 0; }); }
DayValues isThere (const DayValues& values)       { return testEach (values, [] (double) { return true; }); }

// A stick from zero to the value, where the test holds.
void setStick (FormulaDraw& draw, const DayValues& test, const DayValues& values)
{
    test.writeTo (draw.series[condition]);
    values.writeTo (draw.series[firstValue]);
    DayValues { std::vector<double> (values.values.size(), 0.0), values.firstValid }.writeTo (draw.series[secondValue]);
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
    void setDays (int days) override { data->days = days; }
    ExtraSeries getSeries (const Bars& bars) const override { return { .pe = data->align (bars).share }; }

    bool apply (CResults& outputs, const Bars& bars) const override
    {
        const auto [low, middle] = data->getLevels (bars);
        const double high = middle > invalidValue ? 2 * middle - low : invalidValue;
        for (auto& output : outputs)
            if (output.line != nullptr)
                for (const auto& [name, level] : { std::pair ("低位", low), std::pair ("中位", middle), std::pair ("高位", high) })
                    if (output.line->name == name)
                    {
                        auto& series = *output.line->data;
                        if (level <= invalidValue)
                            series.firstValid = -1;
                        if (series.isValid())
                            std::fill (series.values.begin() + series.firstValid, series.values.begin() + series.size, level);
                    }
        return low > invalidValue || ! data->align (bars).share.empty();
    }
};

class ValuationOfIndustry final : public ExtrasOf<CExtend_Valuation>             // 估值方位
{
    using ExtrasOf::ExtrasOf;
    void setDays (int days) override                      { data->days = days; }
    juce::String getIndustryName() const override        { return data->getIndustryName(); }
    ExtraSeries getSeries (const Bars& bars) const override
    {
        auto series = data->align (bars);
        return { .pe = std::move (series.share), .industryPe = std::move (series.industry) };
    }
    bool apply (CResults&, const Bars& bars) const override { return ! data->align (bars).share.empty(); }
};

//======================================================================================================================
class NorthboundBuying final : public ExtrasOf<CExtend_Northbound>               // 北向净买 reads the holdings as opening prices
{
    using ExtrasOf::ExtrasOf;
    void adjustBars (Bars& bars) const override
    {
        const auto holdings = data->align (bars);
        for (size_t i = 0; i < bars.size(); ++i)
            bars[i].open = i < holdings.values.size() ? holdings.values[i] : invalidValue;
    }

    bool apply (CResults& outputs, const Bars& bars) const override
    {
        const auto holdings = data->align (bars).values;
        const auto isKnown = [&holdings] (size_t i)
        {
            return i > 0 && i < holdings.size() && holdings[i] > invalidValue && holdings[i - 1] > invalidValue;
        };
        const auto keepKnown = [&] (CDataArray& series, double otherwise)
        {
            for (size_t i = 0; i < static_cast<size_t> (series.size); ++i)
                if (! isKnown (i))
                    series.values[i] = otherwise;
        };
        for (auto& output : outputs)
        {
            if (output.line != nullptr)
                keepKnown (*output.line->data, invalidValue);
            if (output.draw != nullptr)
            {
                keepKnown (output.draw->series[condition], 0.0);
                keepKnown (output.draw->series[secondValue], invalidValue);
            }
        }
        return ! holdings.empty();
    }
};

class NorthboundHolding final : public ExtrasOf<CExtend_Northbound>              // 北向持股
{
    using ExtrasOf::ExtrasOf;
    bool apply (CResults& outputs, const Bars& bars) const override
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
    bool apply (CResults& outputs, const Bars& bars) const override
    {
        const auto buying = data->align (bars).netBuying;
        bool first = true;                               // this drawing has the days of net buying, the next one those of net selling
        for (auto& output : outputs)
        {
            if (output.line != nullptr)
                buying.writeTo (*output.line->data);
            if (output.draw != nullptr)
                setStick (*output.draw, std::exchange (first, false) ? isNotNegative (buying) : isNegative (buying), buying);
        }
        return buying.firstValid >= 0;
    }
};

class MarginBalance final : public ExtrasOf<CExtend_MTrading>                    // 融资余额
{
    using ExtrasOf::ExtrasOf;
    bool apply (CResults& outputs, const Bars& bars) const override
    {
        const auto balance = data->align (bars).balance;
        for (auto& output : outputs)
            if (output.line != nullptr)
                balance.writeTo (*output.line->data);
        return balance.firstValid >= 0;
    }
};

//======================================================================================================================
class ForecastResults final : public ExtrasOf<CForecast_F10>                     // 预期业绩: two lines, then three kinds of sticks
{
    using ExtrasOf::ExtrasOf;
    bool apply (CResults& outputs, const Bars& bars) const override
    {
        const auto [income, profit] = data->align (bars);
        const auto setLine = [&outputs] (size_t i, const DayValues& values)
        {
            if (i < outputs.size() && outputs[i].line != nullptr)
                values.writeTo (*outputs[i].line->data);
        };
        const auto setSticks = [&outputs] (size_t i, const DayValues& test, const DayValues& values)
        {
            if (i < outputs.size() && outputs[i].draw != nullptr)
                setStick (*outputs[i].draw, test, values);
        };
        setLine (0, income);
        setLine (1, profit);
        setSticks (2, isThere (income), income);
        setSticks (3, isNotNegative (profit), profit);
        setSticks (4, isNegative (profit), profit);
        return income.firstValid >= 0;
    }
};

class ForecastGrowth final : public ExtrasOf<CForecast_F10>                      // 预期同比
{
    using ExtrasOf::ExtrasOf;
    bool apply (CResults& outputs, const Bars& bars) const override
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
    bool apply (CResults& outputs, const Bars& bars) const override
    {
        constexpr int icon = 1;
        const auto flags = data->align (bars);
        for (auto& output : outputs)
            if (output.draw != nullptr && output.draw->drawCode == icon)
            {
                isThere (flags).writeTo (output.draw->series[condition]);
                output.draw->series[firstValue].firstValid = -1;     // badges stand in columns, not at a value
                flags.writeTo (output.draw->series[secondValue]);
            }
        return flags.firstValid >= 0;
    }
};

//======================================================================================================================
using Changed = std::function<void()>;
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
    : reader (std::move (source)), changes (reader->changed.keep (std::move (onChanged)))
{
}

std::unique_ptr<IndicatorExtras> makeIndicatorExtras (const std::string& indicator, CK_Data& bars, std::function<void()> onChanged)
{
    const auto* entry = findRow (entries, &Entry::indicator, indicator);
    return entry != nullptr ? entry->make (bars, std::move (onChanged)) : nullptr;
}
