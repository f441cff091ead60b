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

Series readBars (const std::vector<v1::HisQuote>& bars, double v1::HisQuote::* field)
{
    Series values;
    values.reserve (bars.size());
    for (const auto& bar : bars)
        values.push_back (bar.*field);
    return values;
}

// What the indicators of this file share: the day's times, its prices, and the lines that they add one after the other.
class LineIndicator : public QZFormula
{
public:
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

    Series prices() const { return readBars (bars, &v1::HisQuote::price); }
    void add (const std::string& name, uint32_t colour, Series values, int kind = QZFormulaLine::curve, Series values2 = {})
    {
        auto line = std::make_shared<QZFormulaLine>();
        line->name = name;
        line->kind = kind;
        line->colour = colour;
        line->values = std::move (values);
        line->values2 = std::move (values2);
        results.push_back ({ .line = std::move (line) });
    }
};

class AVERAGE final : public LineIndicator
{
    void addLines() override { add ("AVERAGE", noColour, readBars (bars, &v1::HisQuote::averagePrice)); }
};

class LINGXIAN final : public LineIndicator
{
    void addLines() override { add ("LINGXIAN", noColour, readBars (bars, &v1::HisQuote::leadingLine)); }
};

class DKX final : public LineIndicator
{
    void addLines() override { add ("DKX", noColour, readBars (bars, &v1::HisQuote::dkx), QZFormulaLine::sticks); }
};

class CJE final : public LineIndicator
{
    void addLines() override { add ({}, noColour, readBars (bars, &v1::HisQuote::amount), QZFormulaLine::volumeBars, prices()); }
};

class VOL final : public LineIndicator
{
    void addLines() override
    {
        Series hands;
        for (const auto& bar : bars)
            hands.push_back ((double) (bar.volume / 100));
        add ({}, noColour, std::move (hands), QZFormulaLine::volumeBars, prices());
    }
};

class QZ_FundsFlow final : public LineIndicator
{
    void addLines() override
    {
        const auto net = [this] (double v1::HisQuote::* in, double v1::HisQuote::* out)
        {
            return seriesSub (readBars (bars, in), readBars (bars, out));
        };
        add ("大单净额", red, seriesAdd (net (&v1::HisQuote::superLargeIn, &v1::HisQuote::superLargeOut),
                                     net (&v1::HisQuote::largeIn, &v1::HisQuote::largeOut)));
        add ("中单净额", magenta, net (&v1::HisQuote::mediumIn, &v1::HisQuote::mediumOut));
        add ("小单净额", yellow, net (&v1::HisQuote::smallIn, &v1::HisQuote::smallOut));
    }
};

class MA final : public LineIndicator
{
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
    void addLines() override
    {
        for (size_t i = 0; i < 3; ++i)
        {
            const auto average = seriesMA (prices(), params[i]);
            add ("BIAS" + std::to_string (i + 1), threeColours[i], seriesMul (seriesDiv (seriesSub (prices(), average), average), 100.0));
        }
    }
};

class RSI final : public LineIndicator
{
    void addLines() override
    {
        const auto change = seriesSub (prices(), seriesRef (prices(), 1));
        for (size_t i = 0; i < 3; ++i)
            add ("RSI" + std::to_string (i + 1), threeColours[i],
                 seriesMul (seriesDiv (seriesSMA (seriesMaxWith (change, 0), params[i]), seriesSMA (seriesAbs (change), params[i])), 100.0));
    }
};

// Its bands keep the same distance all day: the deviation is that of the day's prices.
class BOLL final : public LineIndicator
{
    void addLines() override
    {
        const auto middle = seriesMA (prices(), params[0]);
        const double width = params[1] * seriesStdAll (prices());
        add ("MID", noColour, middle);
        add ("UPPER", yellow, seriesAdd (middle, width));
        add ("LOWER", magenta, seriesAdd (middle, -width));
    }
};

class DMA final : public LineIndicator
{
    void addLines() override
    {
        const auto difference = seriesSub (seriesMA (prices(), params[0]), seriesMA (prices(), params[1]));
        add ("DDA", noColour, difference);
        add ("AMA", yellow, seriesMA (difference, params[2]));
    }
};

class MACD final : public LineIndicator
{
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

struct Entry { const char* name; std::shared_ptr<QZFormula> (*make)(); bool hasParams; };

constexpr Entry entries[] {
    { "MA", make<MA>, true },           { "BOLL", make<BOLL>, true },       { "VOL", make<VOL>, false },
    { "MACD", make<MACD>, true },       { "DMA", make<DMA>, true },         { "RSI", make<RSI>, true },
    { "BIAS", make<BIAS>, true },       { "CJE", make<CJE>, false },        { "AVERAGE", make<AVERAGE>, false },
    { "LINGXIAN", make<LINGXIAN>, false }, { "DKX", make<DKX>, false },     { "FIFLOW", make<QZ_FundsFlow>, false },
    { "STZF", make<STZF>, false }
};
}

std::shared_ptr<QZFormula> createMinuteIndicator (const std::string& name)
{
    const auto* entry = findRow (entries, &Entry::name, name);
    if (entry == nullptr)
        return {};
    auto indicator = entry->make();
    for (const auto& [id, values] : IndicatorDefaultParameters)
        if (id == entry->name)
            indicator->usualParams.assign (values.begin(), values.end());
    if (entry->hasParams)
        indicator->params = indicator->getInfo();
    return indicator;
}
