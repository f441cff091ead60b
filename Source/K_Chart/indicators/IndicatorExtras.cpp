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

bool isKnown (double value)       { return value > invalidValue; }
bool isNotNegative (double value) { return value >= 0; }
bool isNegative (double value)    { return isKnown (value) && value < 0; }

// Replaces each value by 1 if it passes the test, and by 0 if it doesn't.
template <typename Test> DayValues testValues (DayValues values, Test test)
{
    for (auto& value : values.values)
        value = test (value) ? 1.0 : 0.0;
    return values;
}

DayValues replaceByZeros (DayValues values) { std::ranges::fill (values.values, 0.0); return values; }

// Some indicators show published figures (`values`) as vertical sticks: one from 0 to each value that passes the test.
// Their formulas draw sticks by STICKLINE (condition, price, other price), but can't compute the figures. So this
// function fills in the three arguments.
template <typename Test> void showAsSticks (const CResults& outputs, size_t indexOfStickline, const DayValues& values, Test test)
{
    const auto drawings = findDrawings (outputs);
    if (indexOfStickline >= drawings.size())
        return;
    auto& sticks = *drawings[indexOfStickline];

    // The condition is 1 on each day with a stick, and 0 on all others.
    testValues (values, test).writeTo (sticks.series[conditionArgument]);

    // A stick connects two prices. Here, these are the value of the day and 0.
    values.writeTo (sticks.series[priceArgument]);
    replaceByZeros (values).writeTo (sticks.series[otherPriceArgument]);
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

// Gives new values to each line that has this name. Returns false if no day has a value.
bool showAsLine (const CResults& outputs, const char* name, const DayValues& values)
{
    for (auto* line : findLines (outputs, name))
        values.writeTo (*line);
    return hasAnyValue (values);
}

// Makes the formula's lines of this name level, from their first day to their last. If the level isn't known, they lose their values.
void setLevelOfLines (const CResults& outputs, const char* name, double level)
{
    for (auto* line : findLines (outputs, name))
    {
        if (! isKnown (level))
            removeAllValues (*line);
        else if (line->isValid())
            std::fill (line->values.begin() + line->firstValid, line->values.begin() + line->size, level);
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
    void setValuationDays (int days) override { published.dayCount = days; }
    ExtraSeries getSeries (const Bars& bars) const override { return { .pe = getFigures (bars).share }; }

    // Draws horizontal lines at a low, a middle and a high price-earnings ratio of the share. False: no ratios are known.
    bool updateOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto ratios = getFigures (bars).share;
        const auto levels = CExtend_Valuation::findLevels (ratios);
        setLevelOfLines (outputs, "低位", levels.low);
        setLevelOfLines (outputs, "中位", levels.middle);
        setLevelOfLines (outputs, "高位", levels.getHigh());
        return ! ratios.empty();
    }
};

class ValuationOfIndustry final : public FiguresOf<CExtend_Valuation>            // 估值方位
{
    using FiguresOf::FiguresOf;
    void setValuationDays (int days) override            { published.dayCount = days; }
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
    // Replaces the opening prices by the number of shares that foreign investors hold: the formula of this indicator reads it there.
    void writeIntoBars (Bars& barsForFormula) const override
    {
        const auto holdings = getFigures (barsForFormula).values;
        for (size_t i = 0; i < barsForFormula.size(); ++i)
            barsForFormula[i].open = holdings.empty() ? invalidValue : holdings[i];
    }

    // The indicator shows how many shares investors from Hong Kong bought on each day. This function removes its line
    // and its sticks on days for which the number isn't known. Returns false if nothing is known of these investors.
    bool updateOutputs (CResults& outputs, const Bars& bars) const override
    {
        // The purchases of a day are the difference between the shares held on that day and on the day before.
        const auto holdings = getFigures (bars).values;

        // 净买 is what the indicator's formula calls the line.
        for (auto* line : findLines (outputs, "净买"))
            replaceUnknownDays (*line, holdings, invalidValue);
        for (auto* sticks : findDrawings (outputs))
            removeUnknownSticks (*sticks, holdings);
        return ! holdings.empty();
    }
    // Removes the sticks of days on which it isn't known how many shares were bought. The axis then leaves no room for their ends.
    static void removeUnknownSticks (FormulaDraw& sticks, const std::vector<double>& holdings)
    {
        replaceUnknownDays (sticks.series[conditionArgument], holdings, /*false*/ 0);
        replaceUnknownDays (sticks.series[otherPriceArgument], holdings, invalidValue);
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
    bool updateOutputs (CResults& outputs, const Bars& bars) const override { return showAsLine (outputs, "持股", getFigures (bars)); }
};

class MarginBuying final : public FiguresOf<CExtend_MTrading>                    // 融资净买
{
    using FiguresOf::FiguresOf;
    enum KindOfSticks { redSticks, greenSticks };        // in the order of the formula

    // Draws the net buying on credit of each day as a line and a stick: a red one, or a green one below zero. Returns false if no day has one.
    bool updateOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto netBuying = getFigures (bars).netBuying;
        showAsSticks (outputs, redSticks, netBuying, isNotNegative);
        showAsSticks (outputs, greenSticks, netBuying, isNegative);
        return showAsLine (outputs, "净买", netBuying);
    }
};

class MarginBalance final : public FiguresOf<CExtend_MTrading>                   // 融资余额
{
    using FiguresOf::FiguresOf;
    bool updateOutputs (CResults& outputs, const Bars& bars) const override { return showAsLine (outputs, "余额", getFigures (bars).balance); }
};

class ForecastResults final : public FiguresOf<CForecast_F10>                    // 预期业绩
{
    using FiguresOf::FiguresOf;
    enum KindOfSticks { incomeSticks, profitSticks, lossSticks };                // in the order of the formula

    // Draws the forecasts of income and profit as lines and sticks on the days on which they were published. False: there are no forecasts.
    bool updateOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto forecasts = getFigures (bars);
        showAsLine (outputs, "营收", forecasts.income);
        showAsLine (outputs, "净利", forecasts.profit);
        showAsSticks (outputs, incomeSticks, forecasts.income, isKnown);
        showAsSticks (outputs, profitSticks, forecasts.profit, isNotNegative);
        showAsSticks (outputs, lossSticks, forecasts.profit, isNegative);
        return hasAnyValue (forecasts.income);
    }
};

class ForecastGrowth final : public FiguresOf<CForecast_F10>                     // 预期同比
{
    using FiguresOf::FiguresOf;
    // Shows by how many percent income and profit are expected to grow. False: no day has a forecast.
    bool updateOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto growth = published.alignGrowth (bars);
        showAsLine (outputs, "营收同比", growth.income);
        showAsLine (outputs, "净利同比", growth.profit);
        return hasAnyValue (growth.income);
    }
};

class Rotation final : public FiguresOf<CExtend_LDQK>                            // 轮动乾坤
{
    using FiguresOf::FiguresOf;
    // This indicator shows on each day which kinds of investors bought the share, such as funds or insurers. Returns
    // false if this isn't known for any day.
    bool updateOutputs (CResults& outputs, const Bars& bars) const override
    {
        // Each day has a number, in which each bit stands for a kind of investor: 5 (binary 101) means two kinds.
        const auto kindsOfInvestors = getFigures (bars);

        // Formulas can't draw badges, only icons, each chosen by a number. So the formula of this indicator asks for
        // icons, and the chart draws badges in their place: one for each bit of the icon's number. Here, each icon gets
        // the number of its day.
        for (auto* icons : findDrawings (outputs))
            setIconNumbers (*icons, kindsOfInvestors);
        return hasAnyValue (kindsOfInvestors);
    }
    // A formula draws icons by DRAWICON (condition, price, number of the icon). This function replaces the three
    // arguments, so that each day with a known value gets an icon, and the value is the number of the icon.
    static void setIconNumbers (FormulaDraw& icons, const DayValues& values)
    {
        auto& conditions = icons.series[conditionArgument], &prices = icons.series[priceArgument], &iconNumbers = icons.series[iconArgument];
        testValues (values, isKnown).writeTo (conditions);
        values.writeTo (iconNumbers);

        // The chart draws the icons of this indicator as badges at its lower edge, so they need no prices.
        removeAllValues (prices);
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
