#include "K_Chart/indicators/IndicatorExtras.h"

#include "K_Chart/indicators/IndicatorData.h"
#include "K_Chart/series/BarSeries.h"
#include "constants/Tables.h"

namespace
{
// The arguments that STICKLINE (condition, price, other price) and DRAWICON (condition, price, icon) keep as series.
enum { condition = 0, price = 1, otherPrice = 2, icon = 2 };

bool hasAnyValue (const DayValues& values) { return values.firstValid >= 0; }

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

// Has STICKLINE draw a stick from zero to the value on each marked day.
void showAsSticks (FormulaDraw& sticks, const DayValues& markedDays, const DayValues& values)
{
    const DayValues zeros { std::vector<double> (values.values.size(), 0.0), values.firstValid };
    markedDays.writeTo (sticks.series[condition]);
    values.writeTo (sticks.series[price]);
    zeros.writeTo (sticks.series[otherPrice]);
}

// Shows the figures as the line of an indicator. False: no day has a figure.
bool showAsLine (const CResults& outputs, const DayValues& figures)
{
    for (const auto& [line, draw] : outputs)
        if (line != nullptr)
            figures.writeTo (*line->data);
    return hasAnyValue (figures);
}

// What a formula draws besides lines, such as sticks and icons, in the order of the formula.
std::vector<FormulaDraw*> findDrawings (const CResults& outputs)
{
    std::vector<FormulaDraw*> drawings;
    for (const auto& output : outputs)
        if (output.draw != nullptr)
            drawings.push_back (output.draw.get());
    return drawings;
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

// Gives the lines of this name the same value at each of their bars. If the value is missing, these lines vanish.
void setLevel (const CResults& outputs, const char* name, double level)
{
    for (auto* line : findLines (outputs, name))
    {
        if (level <= invalidValue)
            line->firstValid = -1;                       // no value at all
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
    Reader& published = static_cast<Reader&> (*reader);
};

//======================================================================================================================
class ValuationLevels final : public FiguresOf<CExtend_Valuation>                // 估值顶底
{
    using FiguresOf::FiguresOf;
    void setValuationDays (int days) override { published.days = days; }
    ExtraSeries getSeries (const Bars& bars) const override { return { .pe = published.align (bars).share }; }

    // Shows how a share is valued against its past by three level lines: 低位 at its lowest price-earnings ratio, 中位 at the middle one, and 高位 as
    // far above the middle as the lowest is below. False: no ratios are known.
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto ratios = published.align (bars).share;
        const auto [lowest, middle] = CExtend_Valuation::findLevels (ratios);
        const double high = middle > invalidValue ? 2 * middle - lowest : invalidValue;
        setLevel (outputs, "低位", lowest);
        setLevel (outputs, "中位", middle);
        setLevel (outputs, "高位", high);
        return ! ratios.empty();
    }
};

class ValuationOfIndustry final : public FiguresOf<CExtend_Valuation>            // 估值方位
{
    using FiguresOf::FiguresOf;
    void setValuationDays (int days) override            { published.days = days; }
    juce::String getIndustryName() const override        { return published.getIndustryName(); }
    ExtraSeries getSeries (const Bars& bars) const override
    {
        auto series = published.align (bars);
        return { .pe = std::move (series.share), .industryPe = std::move (series.industry) };
    }
    // The formula has drawn the ratios already: getSeries gave them to it.
    bool writeIntoOutputs (CResults&, const Bars& bars) const override { return ! published.align (bars).share.empty(); }
};

//======================================================================================================================
class NorthboundBuying final : public FiguresOf<CExtend_Northbound>              // 北向净买
{
    using FiguresOf::FiguresOf;
    // The formula of 北向净买 has no name for the shares held by northbound investors. It reads them as opening prices.
    void writeIntoBars (Bars& bars) const override
    {
        const auto holdings = published.align (bars).values;
        for (size_t i = 0; i < bars.size(); ++i)
            bars[i].open = holdings.empty() ? invalidValue : holdings[i];
    }

    // The formula of 北向净买 draws how many shares northbound investors bought or sold since the bar before. It took unknown holdings for numbers, so
    // what it drew from these is removed here. False: all holdings are unknown.
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto holdings = published.align (bars).values;
        const auto isKnown = [&] (size_t bar) { return bar < holdings.size() && holdings[bar] > invalidValue; };
        const auto isChangeKnown = [&] (size_t bar) { return bar > 0 && isKnown (bar - 1) && isKnown (bar); };
        const auto replaceUnknownChanges = [&] (CDataArray& series, double replacement)
        {
            for (size_t bar = 0; bar < static_cast<size_t> (series.size); ++bar)
                if (! isChangeKnown (bar))
                    series.values[bar] = replacement;
        };
        for (const auto& [line, sticks] : outputs)
        {
            if (line != nullptr)
                replaceUnknownChanges (*line->data, invalidValue);
            if (sticks != nullptr)
            {
                replaceUnknownChanges (sticks->series[condition], 0.0);          // so no stick is drawn there,
                replaceUnknownChanges (sticks->series[otherPrice], invalidValue);        // and the axis leaves no room for a stick
            }
        }
        return ! holdings.empty();
    }
};

class NorthboundHolding final : public FiguresOf<CExtend_Northbound>             // 北向持股
{
    using FiguresOf::FiguresOf;
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override { return showAsLine (outputs, published.align (bars)); }
};

//======================================================================================================================
class MarginBuying final : public FiguresOf<CExtend_MTrading>                    // 融资净买
{
    using FiguresOf::FiguresOf;
    // Shows for how much money investors bought shares on credit each day, less what they paid back: as a line and as sticks. The formula draws
    // sticks twice, in two colours: first for days above zero, then for those below. False: no day has a figure.
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto netBuying = published.align (bars).netBuying;
        const auto sticks = findDrawings (outputs);
        for (size_t i = 0; i < sticks.size(); ++i)
        {
            const auto days = i == 0 ? markDaysNotBelowZero (netBuying) : markDaysBelowZero (netBuying);
            showAsSticks (*sticks[i], days, netBuying);
        }
        return showAsLine (outputs, netBuying);
    }
};

class MarginBalance final : public FiguresOf<CExtend_MTrading>                   // 融资余额
{
    using FiguresOf::FiguresOf;
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override { return showAsLine (outputs, published.align (bars).balance); }
};

//======================================================================================================================
class ForecastResults final : public FiguresOf<CForecast_F10>                    // 预期业绩
{
    using FiguresOf::FiguresOf;
    enum Output : size_t { incomeLine, profitLine, incomeSticks, profitSticks, lossSticks };     // in the order of the formula

    // Shows forecasts of income and profit, both as lines and as sticks. Only the days on which a forecast was published have values.
    // False: no day has a forecast.
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto [income, profit] = published.align (bars);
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
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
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

    // The indicator 轮动乾坤 shows below each day which kinds of buyers a share had, with a badge for each kind. Its formula only asks for icons by
    // DRAWICON (condition, price, icon). The days and their kinds are written into these arguments, where the badges read them. False: none known.
    bool writeIntoOutputs (CResults& outputs, const Bars& bars) const override
    {
        const auto kindsOfBuyers = published.align (bars);
        for (auto* drawing : findDrawings (outputs))
        {
            if (drawing->drawCode != draw_codes::icons)
                continue;
            markKnownDays (kindsOfBuyers).writeTo (drawing->series[condition]);
            kindsOfBuyers.writeTo (drawing->series[icon]);
            drawing->series[price].firstValid = -1;      // no day has a price: badges stand at the bottom of the pane
        }
        return hasAnyValue (kindsOfBuyers);
    }
};

//======================================================================================================================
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
