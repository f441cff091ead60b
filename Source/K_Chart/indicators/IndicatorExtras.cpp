#include "K_Chart/indicators/IndicatorExtras.h"

#include "K_Chart/indicators/IndicatorData.h"
#include "K_Chart/series/BarSeries.h"
#include "constants/Tables.h"

// What a formula draws besides lines, such as sticks and icons, in the order of the formula.
std::vector<FormulaDraw*> findDrawings (const CResults& outputs)
{
    std::vector<FormulaDraw*> drawings;
    for (const auto& output : outputs)
        if (output.draw != nullptr)
            drawings.push_back (output.draw.get());
    return drawings;
}

namespace
{
bool hasAnyValue (const DayValues& values) { return values.firstValid >= 0; }
void removeAllValues (CDataArray& series)  { series.firstValid = -1; }

// The condition of a drawing that shows the days whose value is known and passes the test: 1 on these days, 0 on all others.
template <typename Test> DayValues markDays (const DayValues& values, Test test)
{
    auto marks = values;
    for (auto& value : marks.values)
        value = value > invalidValue && test (value) ? 1.0 : 0.0;
    return marks;
}

DayValues markDaysNotBelowZero (const DayValues& values) { return markDays (values, [] (double value) { return value >= 0; }); }
DayValues markDaysBelowZero (const DayValues& values)    { return markDays (values, [] (double value) { return value < 0; }); }
DayValues markKnownDays (const DayValues& values)        { return markDays (values, [] (double) { return true; }); }

// Draws a stick from zero to the value on each marked day.
void showAsSticks (FormulaDraw& sticks, const DayValues& markedDays, const DayValues& values)
{
    const DayValues zeros { std::vector<double> (values.values.size(), 0.0), values.firstValid };
    markedDays.writeTo (sticks.series[conditionArgument]);
    values.writeTo (sticks.series[priceArgument]);
    zeros.writeTo (sticks.series[otherPriceArgument]);
}

// Gives these figures to all lines that an indicator draws. False: no day has a figure.
bool showAsLine (const CResults& outputs, const DayValues& figures)
{
    for (const auto& output : outputs)
        if (output.line != nullptr)
            figures.writeTo (*output.line->data);
    return hasAnyValue (figures);
}

// The values of the lines to which a formula gives this name.
std::vector<CDataArray*> findLines (const CResults& outputs, const char* name)
{
    std::vector<CDataArray*> lines;
    for (const auto& [line, draw] : outputs)
        if (line != nullptr && line->name == name)
            lines.push_back (line->data.get());
    return lines;
}

// Draws the lines of this name as level lines, or not at all if the value is missing.
void drawLevelLine (const CResults& outputs, const char* name, double value)
{
    for (auto* line : findLines (outputs, name))
    {
        if (value <= invalidValue)
            removeAllValues (*line);
        else if (line->isValid())
            std::fill (line->values.begin() + line->firstValid, line->values.begin() + line->size, value);
    }
}

// Most indicators ask the library for their figures. Some share what the chart has asked for.
template <typename Reader> std::shared_ptr<Reader> findReader (CK_Data&)                     { return std::make_shared<Reader>(); }
template <> std::shared_ptr<CExtend_MTrading> findReader<CExtend_MTrading> (CK_Data& bars)   { return bars.getMarginTradingData(); }
template <> std::shared_ptr<CForecast_F10> findReader<CForecast_F10> (CK_Data& bars)         { return bars.getForecastData(); }

template <typename Reader> class FiguresOf : public PublishedFigures
{
public:
    FiguresOf (CK_Data& bars, std::function<void()> onChanged) : PublishedFigures (findReader<Reader> (bars), std::move (onChanged)) {}

protected:
    auto getFigures (const Bars& bars) const { return published.align (bars); }
    Reader& published = static_cast<Reader&> (*reader);
};

class ValuationLevels final : public FiguresOf<CExtend_Valuation>                // 估值顶底
{
    using FiguresOf::FiguresOf;
    void setValuationDays (int days) override { published.days = days; }
    ExtraSeries getSeries (const Bars& bars) const override { return { .pe = getFigures (bars).share }; }

    // Draws horizontal lines at a low, a middle and a high price-earnings ratio of the share. False: its ratios aren't known.
    bool updateOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto ratios = getFigures (bars).share;
        const auto [low, middle] = CExtend_Valuation::findLevels (ratios);
        drawLevelLine (outputs, "低位", low);
        drawLevelLine (outputs, "中位", middle);
        drawLevelLine (outputs, "高位", getHighLevel (low, middle));
        return ! ratios.empty();
    }
    // The high level is as far above the middle as the low one is below it.
    static double getHighLevel (double low, double middle) { return middle > invalidValue ? 2 * middle - low : invalidValue; }
};

class ValuationOfIndustry final : public FiguresOf<CExtend_Valuation>            // 估值方位
{
    using FiguresOf::FiguresOf;
    void setValuationDays (int days) override            { published.days = days; }
    juce::String getIndustryName() const override        { return published.getIndustryName(); }
    ExtraSeries getSeries (const Bars& bars) const override
    {
        auto series = getFigures (bars);
        return { .pe = std::move (series.share), .industryPe = std::move (series.industry) };
    }
    // The formula has drawn the ratios already: getSeries gave them to it.
    bool updateOutputs (CResults&, const Bars& bars) const override { return ! getFigures (bars).share.empty(); }
};

class NorthboundBuying final : public FiguresOf<CExtend_Northbound>              // 北向净买
{
    using FiguresOf::FiguresOf;
    // Gives the formula a copy of the bars in which the shares that foreign investors hold replace the opening prices. It needs no opening prices.
    void writeIntoBars (Bars& copyOfBars) const override
    {
        const auto holdings = getFigures (copyOfBars).values;
        for (size_t i = 0; i < copyOfBars.size(); ++i)
            copyOfBars[i].open = holdings.empty() ? invalidValue : holdings[i];
    }

    // Removes what was drawn for days on which it isn't known how many shares foreign investors bought. False: it is never known.
    bool updateOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto holdings = getFigures (bars).values;
        for (const auto& output : outputs)
        {
            if (output.line != nullptr)
                replaceUnknownDays (*output.line->data, holdings, invalidValue);
            if (output.draw != nullptr)
                removeUnknownDays (*output.draw, holdings);
        }
        return ! holdings.empty();
    }
    // Removes the sticks of days on which it isn't known how many shares were bought, and the room for them on the axis.
    static void removeUnknownDays (FormulaDraw& sticks, const std::vector<double>& holdings)
    {
        constexpr double noStick = 0, noRoomOnAxis = invalidValue;
        replaceUnknownDays (sticks.series[conditionArgument], holdings, noStick);
        replaceUnknownDays (sticks.series[otherPriceArgument], holdings, noRoomOnAxis);
    }
    // Replaces the values of days on which it isn't known how many shares were bought.
    static void replaceUnknownDays (CDataArray& series, const std::vector<double>& holdings, double replacement)
    {
        for (size_t day = 0; day < static_cast<size_t> (series.size); ++day)
            if (! isBuyingKnown (holdings, day))
                series.values[day] = replacement;
    }
    // What investors bought on a day is the difference between what they held on that day and on the day before.
    static bool isBuyingKnown (const std::vector<double>& holdings, size_t day)
    {
        const bool hasDayBefore = day > 0 && day < holdings.size();
        return hasDayBefore && holdings[day - 1] > invalidValue && holdings[day] > invalidValue;
    }
};

class NorthboundHolding final : public FiguresOf<CExtend_Northbound>             // 北向持股
{
    using FiguresOf::FiguresOf;
    bool updateOutputs (CResults& outputs, const Bars& bars) const override { return showAsLine (outputs, getFigures (bars)); }
};

class MarginBuying final : public FiguresOf<CExtend_MTrading>                    // 融资净买
{
    using FiguresOf::FiguresOf;
    // Draws how much the loans for buying the share grew or fell each day, as a line and as red and green sticks. False: no day is known.
    bool updateOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto growth = getFigures (bars).netBuying;
        const auto sticks = findDrawings (outputs);
        constexpr size_t redSticks = 0;                  // the green ones follow
        for (size_t i = 0; i < sticks.size(); ++i)
            if (i == redSticks)
                showAsSticks (*sticks[i], markDaysNotBelowZero (growth), growth);
            else
                showAsSticks (*sticks[i], markDaysBelowZero (growth), growth);
        return showAsLine (outputs, growth);
    }
};

class MarginBalance final : public FiguresOf<CExtend_MTrading>                   // 融资余额
{
    using FiguresOf::FiguresOf;
    bool updateOutputs (CResults& outputs, const Bars& bars) const override { return showAsLine (outputs, getFigures (bars).balance); }
};

class ForecastResults final : public FiguresOf<CForecast_F10>                    // 预期业绩
{
    using FiguresOf::FiguresOf;
    enum Output : size_t { incomeLine, profitLine, incomeSticks, profitSticks, lossSticks };     // in the order of the formula

    // Shows the forecasts of income and profit on the days on which they were published. False: there are none.
    bool updateOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto [income, profit] = getFigures (bars);
        writeLine (outputs, incomeLine, income);
        writeLine (outputs, profitLine, profit);
        writeSticks (outputs, incomeSticks, markKnownDays (income), income);
        writeSticks (outputs, profitSticks, markDaysNotBelowZero (profit), profit);
        writeSticks (outputs, lossSticks, markDaysBelowZero (profit), profit);
        return hasAnyValue (income);
    }
    static void writeLine (const CResults& outputs, Output output, const DayValues& values)
    {
        if (output < outputs.size() && outputs[output].line != nullptr)
            values.writeTo (*outputs[output].line->data);
    }
    static void writeSticks (const CResults& outputs, Output output, const DayValues& markedDays, const DayValues& values)
    {
        if (output < outputs.size() && outputs[output].draw != nullptr)
            showAsSticks (*outputs[output].draw, markedDays, values);
    }
};

class ForecastGrowth final : public FiguresOf<CForecast_F10>                     // 预期同比
{
    using FiguresOf::FiguresOf;
    // Shows by how many percent income and profit are expected to grow. False: no day has a forecast.
    bool updateOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto [income, profit] = published.alignGrowth (bars);
        for (auto* line : findLines (outputs, "营收同比"))
            income.writeTo (*line);
        for (auto* line : findLines (outputs, "净利同比"))
            profit.writeTo (*line);
        return hasAnyValue (income);
    }
};

class Rotation final : public FiguresOf<CExtend_LDQK>                            // 轮动乾坤
{
    using FiguresOf::FiguresOf;
    // Draws an icon on each day for the kinds of investors who bought the share. False: they aren't known for any day.
    bool updateOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto kindsOfInvestors = getFigures (bars);
        for (auto* drawing : findDrawings (outputs))
            if (drawing->drawCode == draw_codes::icons)
                showAsIcons (*drawing, kindsOfInvestors);
        return hasAnyValue (kindsOfInvestors);
    }
    // Draws an icon at the bottom of the pane for each day that has a value. The value says which icon it is.
    static void showAsIcons (FormulaDraw& icons, const DayValues& values)
    {
        markKnownDays (values).writeTo (icons.series[conditionArgument]);
        values.writeTo (icons.series[iconArgument]);
        removeAllValues (icons.series[priceArgument]);   // they don't stand at prices
    }
};

template <typename Figures> std::unique_ptr<PublishedFigures> make (CK_Data& bars, std::function<void()> onChanged)
{
    return std::make_unique<Figures> (bars, std::move (onChanged));
}

struct Entry { const char* indicator; std::unique_ptr<PublishedFigures> (*make) (CK_Data&, std::function<void()>); };

constexpr Entry entries[] {
    { "估值顶底", make<ValuationLevels> },  { "估值方位", make<ValuationOfIndustry> }, { "北向净买", make<NorthboundBuying> },
    { "北向持股", make<NorthboundHolding> }, { "融资净买", make<MarginBuying> },        { "融资余额", make<MarginBalance> },
    { "预期业绩", make<ForecastResults> },  { "预期同比", make<ForecastGrowth> },      { "轮动乾坤", make<Rotation> }
};
}

PublishedFigures::PublishedFigures (std::shared_ptr<ExtendReader> source, std::function<void()> onChanged)
    : reader (std::move (source)), changes (reader->changed.subscribe (std::move (onChanged))) {}

// The figures that an indicator needs beyond the bars of the chart, such as valuations. Null: it needs none.
std::unique_ptr<PublishedFigures> makePublishedFigures (const std::string& indicator, CK_Data& bars, std::function<void()> onChanged)
{
    const auto* entry = findRow (entries, &Entry::indicator, indicator);
    return entry != nullptr ? entry->make (bars, std::move (onChanged)) : nullptr;
}
