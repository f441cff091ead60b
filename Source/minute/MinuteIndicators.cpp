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
    // Adds a line to the results of an indicator, which is computed from the prices of a day. The line has a value for
    // each minute. Some kinds are drawn as sticks or columns.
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
    // Calculates the money flows of a share (资金流入): for each minute, how much was bought, less how much was sold.
    // Large, medium and small orders have a line each, which tells what large and small investors do.
    void addLines() override
    {
        // The result has a number for each minute. `in` and `out` say which figures of the minutes count.
        const auto netInflow = [this] (auto in, auto out) { return seriesSub (getFigures (bars, in), getFigures (bars, out)); };

        // The line of the large orders takes in the very large ones, too.
        const auto superLarge = netInflow (&v1::HisQuote::superLargeIn, &v1::HisQuote::superLargeOut);
        const auto large = netInflow (&v1::HisQuote::largeIn, &v1::HisQuote::largeOut);
        add ("大单净额", red, seriesAdd (superLarge, large));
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
    // Computes the indicator RSI. It tells how much of a price's movement was upwards: 100 if there were only rises, 0
    // if there were only falls. Its three lines look back over different times.
    void addLines() override
    {
        // From each minute to the next. In `rises`, 0 takes the place of a fall.
        const auto changes = seriesSub (prices(), seriesRef (prices(), 1));
        const auto rises = seriesMaxWith (changes, 0), sizes = seriesAbs (changes);

        // seriesSMA() gives an average in which the latest minutes count most. The larger
        // the parameter, the further it looks back.
        for (size_t i = 0; i < 3; ++i)
        {
            const auto shareOfRises = seriesDiv (seriesSMA (rises, params[i]), seriesSMA (sizes, params[i]));
            add ("RSI" + std::to_string (i + 1), threeColours[i], seriesMul (shareOfRises, 100.0));
        }
    }
};

class BOLL final : public LineIndicator
{
    // Calculates an average of the price, and a line above and below it. The price mostly stays between these two
    // lines, so it is unusually high or low outside of them.
    void addLines() override
    {
        // At each minute, the average takes in as many of the latest prices as the period says.
        const int period = params[0], numDeviations = params[1];
        const auto middle = seriesMA (prices(), period);

        // The standard deviation tells how widely prices are spread. It is that of the whole day, so the lines keep the
        // same distance from the average at all minutes.
        const double distance = numDeviations * seriesStdAll (prices());
        add ("MID", noColour, middle);
        add ("UPPER", yellow, seriesAdd (middle, distance));
        add ("LOWER", magenta, seriesAdd (middle, -distance));
    }
};

class DMA final : public LineIndicator
{
    // Computes the indicator DMA. Its first line tells how far the average price of the latest minutes is above that of
    // a longer time. Its second line is the average of the first.
    void addLines() override
    {
        // Each parameter is a number of minutes.
        const auto shortAverage = seriesMA (prices(), params[0]), longAverage = seriesMA (prices(), params[1]);
        const auto difference = seriesSub (shortAverage, longAverage);
        add ("DDA", noColour, difference);
        add ("AMA", yellow, seriesMA (difference, params[2]));
    }
};

class MACD final : public LineIndicator
{
    // Calculates lines that tell whether the price is rising or falling. DIFF is the difference between two averages of
    // the price: the short one follows the price faster, so DIFF is above 0 in a rise.
    void addLines() override
    {
        // The periods say how many minutes an average looks back.
        const int shortPeriod = params[0], longPeriod = params[1], periodOfDea = params[2];
        const auto difference = seriesSub (seriesEMA (prices(), shortPeriod), seriesEMA (prices(), longPeriod));

        // DEA is the average of DIFF. Sticks show how far both are apart, in double size.
        const auto average = seriesEMA (difference, periodOfDea);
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

// Makes the indicator with this name. An indicator calculates figures from the prices of a day, such as averages. The
// result is null if there is none with this name.
std::shared_ptr<QZFormula> createMinuteIndicator (const std::string& name)
{
    const auto* entry = findRow (indicators, &Entry::name, name);
    if (entry == nullptr)
        return {};

    // The parameters are numbers, such as how many minutes an average looks back.
    auto indicator = entry->make();
    if (const auto* defaults = findRow (IndicatorDefaultParameters, &stIndicatorParameters::indicator, name))
        indicator->usualParams.assign (defaults->values.begin(), defaults->values.end());

    // Some indicators have usual parameters, but don't use them, such as 成交量 (the number of traded shares).
    if (entry->usesParams)
        indicator->params = indicator->usualParams;
    return indicator;
}

// An indicator's output is either a line, or a text that stands at some minutes. Finds the value on the axis at which
// it is drawn at this minute. missingValue: nothing is drawn.
double FormulaOutput::getDrawnValue (size_t minute) const
{
    // A text stands at the price of each marked minute.
    const bool isText = draw != nullptr;
    if (isText)
        return draw->isMarked (minute) ? draw->prices[minute] : missingValue;
    constexpr double notKnownYet = 0;
    const double value = line->values[minute];
    return value == notKnownYet ? missingValue : value;
}
