// The minute chart's indicators. Each calculates lines and text marks from the minutes of one trading day:
//
//     auto macd = createMinuteIndicator ("MACD");
//     macd->bars = minutesOfTheDay;
//     for (auto& output : macd->compute()) ...
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include <dvex/records.h>

#include "minute/SeriesOperations.h"

using minute_series::missingValue;

constexpr const char *volumeIndicator = "VOL", *amountIndicator = "CJE", *fundFlowIndicator = "FIFLOW", *macdIndicator = "MACD",
                     *averagePriceIndicator = "AVERAGE";
constexpr const char* leadingLineIndicator = "LINGXIAN";         // a main index as if all its shares weighed the same
constexpr const char* trendIndicator = "DKX";                    // of a main index: sticks above 0 in a rise, below 0 in a fall
constexpr const char* breakthroughIndicator = "STZF";            // 分时冲关: texts at the price line

using ScreenPoints = std::vector<std::pair<double, double>>;

// What lines and texts have in common.
struct FormulaSeries
{
    static constexpr uint32_t noColour = 0xffffffff;     // the pane chooses

    std::string name;
    uint32_t colour = noColour;
    std::vector<double> values;                          // one per minute, missingValue where there is none
    ScreenPoints points;                                 // one per minute, filled by the pane that shows them
};

struct QZFormulaLine : FormulaSeries
{
    enum Kind { curve = 0, sticks = 1, volumeBars = 2 }; // sticks: from the zero line; bars: in the colour of the price's change

    int kind = curve;
    std::vector<double> values2;                         // of volume bars: the prices, whose change decides the colours
};

// A text at the price of every marked minute.
struct QZFormulaDraw : FormulaSeries
{
    bool isMarked (size_t minute) const { return values[minute] > 0.00001; }

    std::vector<double> prices;
    std::string label;
};

struct FormulaOutput                                     // either a line or a text
{
    FormulaSeries& getSeries() const { return line != nullptr ? static_cast<FormulaSeries&> (*line) : *draw; }
    double getDrawnValue (size_t minute) const;          // where it stands on the value axis; missingValue: nowhere

    std::shared_ptr<QZFormulaLine> line {};
    std::shared_ptr<QZFormulaDraw> draw {};
};

struct QZFormulaEnvironment
{
    std::vector<v1::HisQuote> bars;                      // the minutes of one day, assigned before each run
    std::vector<int> params;
    std::function<double (const std::string& key)> valueGetter;      // "CirculateEquityA", "PreClose"
};

class QZFormula : public QZFormulaEnvironment
{
public:
    virtual ~QZFormula() = default;

    virtual const std::vector<FormulaOutput>& compute() = 0;         // valid until the next run
    const std::vector<int>& getInfo() const { return usualParams; }

    std::vector<int> usualParams;
    std::vector<FormulaOutput> results;
    std::vector<int64_t> times;                                      // of every minute
};

// MA, BOLL, VOL, MACD, DMA, RSI, BIAS, CJE, AVERAGE, LINGXIAN, DKX, FIFLOW, STZF; null for any other name.
std::shared_ptr<QZFormula> createMinuteIndicator (const std::string& name);
