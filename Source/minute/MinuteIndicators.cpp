#include "minute/MinuteIndicators.h"

#include <array>

#include "constants/Formulas.h"
#include "constants/Tables.h"
#include "minute/MinuteBreakthrough.h"
#include "minute/SeriesOperations.h"

using namespace minute_series;

namespace
{
constexpr uint32_t noColour = QZFormulaLine::noColour, yellow = 0xffffff00, magenta = 0xffff00ff, red = 0xffff0000;

// A figure of each minute, such as its price.
Series getFigures (const std::vector<v1::HisQuote>& minutes, double v1::HisQuote::* figure)
{
    Series values;
    values.reserve (minutes.size());
    for (const auto& minute : minutes)
        values.push_back (minute.*figure);
    return values;
}

// What the indicators of this file share: the day's times, its prices, and the lines that they add one after the other.
class LineIndicator : public QZFormula
{
public:
    // Calculates the lines from the minutes of one day.
    const std::vector<FormulaOutput>& compute() final
    {
        results.clear();
        times.clear();
        for (const auto& bar : bars)
            times.push_back (bar.time);
        addLines();
        return results;
    }

protected:
    virtual void addLines() = 0;

    Series prices() const { return getFigures (bars, &v1::HisQuote::price); }
    // Adds a line with a value for each minute.
    void add (const std::string& name, uint32_t colour, Series values, QZFormulaLine::Kind kind = QZFormulaLine::curve)
    {
        auto line = std::make_shared<QZFormulaLine>();
        line->name = name;
        line->kind = kind;
        line->colour = colour;
        line->values = std::move (values);
        results.push_back ({ .line = std::move (line) });
    }

    // A bar for each minute. Its colour tells whether the price rose or fell in that minute.
    void addBars (Series values)
    {
        add ({}, noColour, std::move (values), QZFormulaLine::volumeBars);
        results.back().line->values2 = prices();
    }
};

// The average price of the day so far.
struct AVERAGE : LineIndicator { void addLines() override { add ("AVERAGE", noColour, getFigures (bars, &v1::HisQuote::averagePrice)); } };

// 领先线: a main index as if all its shares weighed the same.
struct LINGXIAN : LineIndicator { void addLines() override { add ("LINGXIAN", noColour, getFigures (bars, &v1::HisQuote::leadingLine)); } };

// 成交额: the money that changed hands in each minute.
struct CJE : LineIndicator { void addLines() override { addBars (getFigures (bars, &v1::HisQuote::amount)); } };

// 多空线: sticks above 0 while a main index rises, below 0 while it falls.
struct DKX : LineIndicator { void addLines() override { add ("DKX", noColour, getFigures (bars, &v1::HisQuote::dkx), QZFormulaLine::sticks); } };

class VOL final : public LineIndicator
{
    // 成交量: the shares traded in each minute, in lots.
    void addLines() override
    {
        constexpr int sharesPerLot = 100;
        Series lots;
        for (const auto& minute : bars)
            lots.push_back ((double) (minute.volume / sharesPerLot));
        addBars (std::move (lots));
    }
};

class QZ_FundsFlow final : public LineIndicator
{
    // 资金流入: what was bought less what was sold in each minute, by large, medium and small orders.
    void addLines() override
    {
        const auto netInflow = [this] (auto in, auto out) { return seriesSub (getFigures (bars, in), getFigures (bars, out)); };
        add ("大单净额", red, seriesAdd (netInflow (&v1::HisQuote::superLargeIn, &v1::HisQuote::superLargeOut),
                                     netInflow (&v1::HisQuote::largeIn, &v1::HisQuote::largeOut)));
        add ("中单净额", magenta, netInflow (&v1::HisQuote::mediumIn, &v1::HisQuote::mediumOut));
        add ("小单净额", yellow, netInflow (&v1::HisQuote::smallIn, &v1::HisQuote::smallOut));
    }
};

class MA final : public LineIndicator
{
    // An average of the price for each period that is set.
    void addLines() override
    {
        constexpr std::array<uint32_t, 6> colours { 0xff00f689, 0xffff00ff, 0xffffff00, 0xfff8f8f8, 0xfff8f8f8, 0xfffbfbfb };
        for (size_t i = 0; i < params.size(); ++i)
            add ("MA" + std::to_string (params[i]), colours[i % colours.size()], seriesMA (prices(), params[i]));
    }
};

constexpr std::array<uint32_t, 3> threeColours { noColour, yellow, magenta };

class BIAS final : public LineIndicator
{
    // How far the price lies from its average, in percent of the average. Three lines for three periods.
    void addLines() override
    {
        for (size_t i = 0; i < 3; ++i)
        {
            const auto average = seriesMA (prices(), params[i]);
            const auto distance = seriesDiv (seriesSub (prices(), average), average);
            add ("BIAS" + std::to_string (i + 1), threeColours[i], seriesMul (distance, 100.0));
        }
    }
};

class RSI final : public LineIndicator
{
    // The share of the rises in all changes of the price, in percent. Three lines for three periods.
    void addLines() override
    {
        const auto changes = seriesSub (prices(), seriesRef (prices(), 1));
        const auto rises = seriesMaxWith (changes, 0), sizes = seriesAbs (changes);
        for (size_t i = 0; i < 3; ++i)
        {
            const auto shareOfRises = seriesDiv (seriesSMA (rises, params[i]), seriesSMA (sizes, params[i]));
            add ("RSI" + std::to_string (i + 1), threeColours[i], seriesMul (shareOfRises, 100.0));
        }
    }
};

class BOLL final : public LineIndicator
{
    // An average of the price between two bands. The bands keep the same distance all day: the deviation is that of the day's prices.
    void addLines() override
    {
        const int period = params[0], deviations = params[1];
        const auto middle = seriesMA (prices(), period);
        const double distance = deviations * seriesStdAll (prices());
        add ("MID", noColour, middle);
        add ("UPPER", yellow, seriesAdd (middle, distance));
        add ("LOWER", magenta, seriesAdd (middle, -distance));
    }
};

class DMA final : public LineIndicator
{
    // The distance between a short and a long average of the price, and the average of this distance.
    void addLines() override
    {
        const auto difference = seriesSub (seriesMA (prices(), params[0]), seriesMA (prices(), params[1]));
        add ("DDA", noColour, difference);
        add ("AMA", yellow, seriesMA (difference, params[2]));
    }
};

class MACD final : public LineIndicator
{
    // DIFF is the distance between a short and a long average of the price, DEA its average. Sticks show how far both are apart.
    void addLines() override
    {
        const auto difference = seriesSub (seriesEMA (prices(), params[0]), seriesEMA (prices(), params[1]));
        const auto average = seriesEMA (difference, params[2]);
        add ("DIFF", noColour, difference);
        add ("DEA", noColour, average);
        add ("MACD", noColour, seriesMul (seriesSub (difference, average), 2.0), QZFormulaLine::sticks);
    }
};

template <typename Indicator> std::shared_ptr<QZFormula> make() { return std::make_shared<Indicator>(); }

struct Entry { const char* name; std::shared_ptr<QZFormula> (*make)(); bool usesParams; };

constexpr Entry indicators[] {
    { "MA", make<MA>, true },           { "BOLL", make<BOLL>, true },       { "VOL", make<VOL>, false },
    { "MACD", make<MACD>, true },       { "DMA", make<DMA>, true },         { "RSI", make<RSI>, true },
    { "BIAS", make<BIAS>, true },       { "CJE", make<CJE>, false },        { "AVERAGE", make<AVERAGE>, false },
    { "LINGXIAN", make<LINGXIAN>, false }, { "DKX", make<DKX>, false },     { "FIFLOW", make<QZ_FundsFlow>, false },
    { "STZF", make<STZF>, false }
};
}

// Makes the indicator of this name. Null: there is none.
std::shared_ptr<QZFormula> createMinuteIndicator (const std::string& name)
{
    const auto* entry = findRow (indicators, &Entry::name, name);
    if (entry == nullptr)
        return {};

    auto indicator = entry->make();
    if (const auto* defaults = findRow (IndicatorDefaultParameters, &stIndicatorParameters::indicator, name))
        indicator->usualParams.assign (defaults->values.begin(), defaults->values.end());
    if (entry->usesParams)                               // 成交量 and 成交额 have usual parameters, but don't use them
        indicator->params = indicator->usualParams;
    return indicator;
}

// The value at which a line or a text is drawn at this minute. Missing: nothing is drawn.
double FormulaOutput::getDrawnValue (size_t minute) const
{
    const bool isText = draw != nullptr;
    if (isText)
        return draw->isMarked (minute) ? draw->prices[minute] : missingValue;
    constexpr double notKnownYet = 0;
    const double value = line->values[minute];
    return value == notKnownYet ? missingValue : value;
}
