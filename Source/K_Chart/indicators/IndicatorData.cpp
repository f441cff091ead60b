#include "K_Chart/indicators/IndicatorData.h"

#include <dvex/lookups.h>

#include "K_Chart/indicators/IndicatorNotices.h"
#include "K_Chart/indicators/IndicatorRights.h"
#include "K_Chart/indicators/IndicatorTexts.h"
#include "K_Chart/series/HistoryBars.h"
#include "QZ_Common/Securities.h"
#include "constants/Formulas.h"
#include "constants/Labels.h"
#include "formula/FormulaStore.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr const char* nameOfHiddenLines = "QZZB";        // lines with it in their names have no legend
constexpr int numLineColours = 9;

using OptionalRange = std::optional<juce::Range<double>>;            // none: there are no values

// From the least value of a series to its greatest, over the bars from first to last. None: these bars have no values.
OptionalRange findRangeOfSeries (const CDataArray& series, int first, int last)
{
    double minimum = invalidValue, maximum = invalidValue;
    const bool hasValues = series.getMaxMin (minimum, maximum, std::max (first, series.firstValid), std::min (last, series.size - 1));
    if (! hasValues)
        return {};
    return juce::Range<double> (minimum, maximum);
}

// The range that a line needs on the axis. Columns stand on the zero line, so their range has the 0 in it.
OptionalRange findRangeOfLine (const FormulaLine& line, int first, int last)
{
    const auto values = findRangeOfSeries (*line.data, first, last);
    const bool hasColumns = line.style == line_styles::volumeColumn;
    if (! hasColumns || ! values.has_value())
        return values;
    constexpr double anyHeight = 0.01;                   // if all values are 0, as the volumes of some indices
    return juce::Range<double> (std::min (values->getStart(), 0.0), values->getEnd() > 0 ? values->getEnd() : anyHeight);
}

void widen (OptionalRange& range, const OptionalRange& values)
{
    if (values.has_value())
        range = range.has_value() ? range->getUnionWith (*values) : *values;
}

// Moves each value of a series to the bar that comes so many bars later. The last values fall off the end.
void moveToLaterBars (CDataArray& series, int numBars)
{
    if (numBars == 0 || ! series.isValid())
        return;
    std::shift_right (series.values.begin(), series.values.begin() + series.size, numBars);
    const int firstWithValue = series.firstValid + numBars;
    series.firstValid = firstWithValue < series.size ? firstWithValue : -1;      // -1: all values are gone
}

// Moves a line or drawing to later bars, by as many as its formula asks for with SHIFT.
void applyShift (FormulaResult& output)
{
    if (output.line != nullptr)
        moveToLaterBars (*output.line->data, output.line->shift);
    if (output.draw != nullptr)
        for (auto& series : output.draw->series)
            moveToLaterBars (series, output.draw->shift);
}

// Which arguments of a drawing function, counted from 0, are prices: the axis has to show these.
std::vector<size_t> getPriceArguments (int drawCode)
{
    using namespace draw_codes;
    switch (drawCode)
    {
        case icons: case polyline: case texts: case numbers: case partLines: case slopes: case sticksUpDown:
            return { 1 };
        case connection:
            return { 1, 3 };                             // where the line starts and ends
        case sticks: case region: case sticksInRange: case dottedRegion: case band: case candles:
            return { 1, 2 };                             // from one price to another; of candles, the high and the low
        default:
            return {};
    }
}

// An axis can't show a range without height. So a line that is level all along gets room above and below: 1% of its value.
juce::Range<double> addRoomAroundLevelLine (juce::Range<double> values)
{
    const bool isLevel = values.getLength() < 0.00001;
    return isLevel ? values.expanded (std::max (std::abs (values.getStart()) * 0.01, 0.01)) : values;
}

// Selections and trading systems mark candles. Their own values are only 0 and 1, and need no axis.
bool onlyMarksCandles (const CFormula& formula)
{
    return formula.formulaType == formula_types::selection || formula.formulaType == formula_types::trading;
}

// The range that an axis needs for the lines and drawings of an indicator, over the bars from first to last. None: they have no values.
OptionalRange findRangeOfOutputs (const CResults& outputs, int first, int last)
{
    OptionalRange range;
    for (const auto& [line, draw] : outputs)
    {
        if (line != nullptr && line->widensAxis())
            widen (range, findRangeOfLine (*line, first, last));
        if (draw != nullptr && draw->widensAxis())
            for (const auto argument : getPriceArguments (draw->drawCode))
                widen (range, findRangeOfSeries (draw->series[argument], first, last));
    }
    return range;
}
}

CFormula_Data::CFormula_Data (CK_Data& bars, CCalc_MaxMinValue* rangeOfPricePane) : chartBars (bars), pricePaneRange (rangeOfPricePane) {}

CFormula_Data::~CFormula_Data()
{
    masterReference.clear();
    stopWideningPriceAxis();
}

// The name under which the range of the price pane knows this formula. The type is enough: only one formula of each type lies there.
std::string CFormula_Data::getRangeName() const { return "formula " + std::to_string (formula->formulaType); }

// The price pane no longer has to leave room for this indicator's lines.
void CFormula_Data::stopWideningPriceAxis()
{
    if (pricePaneRange != nullptr && formula != nullptr)
        pricePaneRange->removeSeries (getRangeName());
}

// Chooses the indicator that is computed, or takes over a new text or other parameters of the present one. Null changes nothing.
void CFormula_Data::setFormula (const std::shared_ptr<CFormula>& newFormula)
{
    if (newFormula == nullptr)
        return;
    const bool isAnotherIndicator = newFormula->getName() != getFormulaName();
    if (isAnotherIndicator)
        stopWideningPriceAxis();                         // for the former indicator
    formula = newFormula;
    if (! isAnotherIndicator)
        return;
    areFiguresMissing = false;
    publishedFigures = makePublishedFigures (getFormulaName(), chartBars, [this] { moreDataArrived(); });
}

// False: there is no such formula, and the present one stays.
bool CFormula_Data::setFormulaByName (const juce::String& name)
{
    const auto found = CFormulaMgr::getInstance()->getFormula (name.toStdString());
    setFormula (found);
    return found != nullptr;
}

//======================================================================================================================
// Runs the indicator's formula over the bars of the chart. `run` hands the results to `onResults`. False: there is no formula, or no bar.
bool CFormula_Data::calculate()
{
    outputs.clear();
    valueRange = {};
    if (formula == nullptr || chartBars.size() == 0)
    {
        stopWideningPriceAxis();
        return false;
    }

    if (publishedFigures != nullptr)
    {
        publishedFigures->setValuationDays (valuationDays);
        publishedFigures->request (chartBars.getCode());             // when the figures come, the formula runs again
    }
    run (formula, chartBars.getCode().toStdString(), chartBars.getPeriod());
    findValueRange();
    return true;
}

// SYSPARAM tells a formula which bars are on show. Such a formula runs again whenever the user scrolls.
bool CFormula_Data::dependsOnScrolling() const
{
    return formula != nullptr && juce::String (formula->getSource()).containsIgnoreCase ("SYSPARAM");
}

// Keeps the results of the formula. Published figures, such as margin balances, can't be computed from bars: they are written into the results.
void CFormula_Data::onResults (const CFormula&, const CResults& results)
{
    outputs = results;
    for (auto& output : outputs)
        applyShift (output);

    areFiguresMissing = false;
    if (publishedFigures != nullptr)
    {
        const bool hasFigures = publishedFigures->writeIntoOutputs (outputs, chartBars.getBars());
        areFiguresMissing = ! hasFigures && publishedFigures->isAnswered();      // before the answer, they may still come
    }
}

// The bars that a formula computes with: those of the chart, or of another security or period that the formula names.
std::vector<v1::HisQuote> CFormula_Data::getBarSeries (const std::string& barsOf, int barsPeriod)
{
    const juce::String wanted (barsOf);
    const bool areBarsOfChart = wanted == chartBars.getCode() && barsPeriod == chartBars.getPeriod();
    if (areBarsOfChart)
    {
        auto bars = chartBars.copyBars();
        if (publishedFigures != nullptr)
            publishedFigures->writeIntoBars (bars);
        return bars;
    }

    // Other bars may still be on their way. The formula runs again when they come.
    auto* histories = CK_HistoryDataMgr::getInstance();
    otherBarsArrived = histories->subscribeToNewBars ([this] { moreDataArrived(); });

    // The formula compares these bars with the chart's, so both are adjusted for dividends in the same way. Only daily bars can be adjusted.
    const int adjustMode = chartBars.getPeriod() == dayBars ? chartBars.getAdjustMode() : notAdjusted;
    return histories->loadHistory ({ .code = wanted, .period = barsPeriod, .adjustMode = adjustMode });
}

// Published figures that a formula reads by a name, such as price-earnings ratios. They are there only for the chart's security.
ExtraSeries CFormula_Data::getExtraSeries (const std::string& seriesOf)
{
    const bool isOfChart = juce::String (seriesOf) == chartBars.getCode();
    return isOfChart && publishedFigures != nullptr ? publishedFigures->getSeries (chartBars.getBars()) : ExtraSeries();
}

// What a formula can ask about a security besides its bars: the name, the floating shares, and the main index of its exchange.
SecurityRecord CFormula_Data::getSecurityInfo (const std::string& securityCode)
{
    const bool isOfShanghai = securityCode.find ("SH") != std::string::npos;
    SecurityRecord record { .code = securityCode, .name = findSecurity (juce::String (securityCode)).name,
                            .indexCode = isOfShanghai ? "SH000001" : "SZ399001" };
    const auto figures = v1::QZdata_getFin ({ securityCode });
    if (! figures.empty() && std::isfinite (figures.front()->CirculateEquityA))
        record.capital = figures.front()->CirculateEquityA;
    return record;
}

// What SYSPARAM (number) tells a formula of the bars on show: which are the first and the last, and their highest and lowest price.
double CFormula_Data::getSystemValue (int number)
{
    const auto findBar = [this] (int index) { return chartBars.getBar (index).value_or (v1::HisQuote { .high = 0, .low = 0 }); };
    switch (number)
    {
        case 1:  return chartBars.getFirstIndex();
        case 2:  return chartBars.getLastIndex();
        case 3:  return findBar (chartBars.getHighestIndex()).high;
        case 4:  return findBar (chartBars.getLowestIndex()).low;
        default: return 0;
    }
}

int64_t CFormula_Data::getTime() { return dvex::marketTime(); }

// A formula may read the lines of another indicator only if the user may see that indicator.
bool CFormula_Data::mayRead (const std::string& other) { return mayShowIndicator (juce::String (other)); }

//======================================================================================================================
// Finds the lowest and the highest value that the indicator draws at the bars on show. The axis beside its lines has to reach from one to the other.
void CFormula_Data::findValueRange()
{
    valueRange = {};
    const int first = chartBars.getFirstIndex(), last = chartBars.getLastIndex();
    if (formula == nullptr || last < first || onlyMarksCandles (*formula))
        return;
    const bool areLinesOnShow = getIndicatorNotice (*this).isEmpty();            // else a notice stands in their place
    const auto rangeOfLines = areLinesOnShow ? findRangeOfOutputs (outputs, first, last) : std::nullopt;
    if (! rangeOfLines.has_value())
        return stopWideningPriceAxis();

    const double roomAboveColumns = findMostTradedAfterClose();                  // 0 for all indicators but volumes and amounts
    valueRange = rangeOfLines->withEnd (rangeOfLines->getEnd() + roomAboveColumns);
    const bool isOverCandles = pricePaneRange != nullptr;
    if (isOverCandles)                                   // the lines share the axis of the candles, which is widened for them
        pricePaneRange->setSeries ({ .name = getRangeName(), .maximum = valueRange.getEnd(), .minimum = valueRange.getStart() });
    else
        valueRange = addRoomAroundLevelLine (valueRange);
}

// The most that was traded after the close at a bar on show. The indicators of volume and amount draw it on top of the bar's column. Others: 0.
double CFormula_Data::findMostTradedAfterClose() const
{
    const bool showsAmount = isNamed ("AMOUNT");
    const bool showsVolume = isNamed ("VOL") || isNamed ("成交量");
    const bool hasTradesAfterClose = chartBars.getSecurity().isSciTechInno();    // only shares of the STAR market have them
    if (! hasTradesAfterClose || (! showsAmount && ! showsVolume))
        return 0;

    double most = 0;
    for (int i = chartBars.getFirstIndex(); i <= chartBars.getLastIndex(); ++i)
    {
        const auto bar = chartBars.getBar (i).value_or (v1::HisQuote());
        most = std::max (most, showsAmount ? bar.afterHoursAmount : (double) bar.afterHoursVolume);
    }
    return most;
}

// The range of values that the pane shows. What lies over the candles, or marks them, shares the range of the candles.
juce::Range<double> CFormula_Data::getMaxMin() const
{
    const bool sharesRangeOfCandles = pricePaneRange != nullptr || (formula != nullptr && onlyMarksCandles (*formula));
    return sharesRangeOfCandles ? chartBars.getMaxMin() : valueRange;
}

int CFormula_Data::getDecimal() const { return formula != nullptr ? getIndicatorDecimals (*formula) : 2; }

// The colour that the formula gives a line or drawing. Without one, the skin's line colours take turns.
juce::Colour CFormula_Data::getColour (size_t output) const
{
    const auto& [line, draw] = outputs[output];          // one of them is null
    const int givenColour = line != nullptr ? line->colour : draw->colour;
    if (givenColour >= 0)
        return CLookAndFeelMgr::getInstance()->getFormulaColour (givenColour);
    const int turn = (int) output % numLineColours;
    return getSkinColour (skin::kline::line1 + turn);
}

// The name of a line as users read it. Users may change the days of the program's own moving averages, so these are named after them: "MA5".
juce::String CFormula_Data::getLegendName (size_t output) const
{
    const bool isOwnAverage = isNamed ("MA") && CFormulaMgr::getInstance()->hasShippedText (*formula) && output < formula->params.size();
    if (isOwnAverage)
        return "MA" + juce::String (formula->params[output].getValue());
    const juce::String name (outputs[output].line->name);            // INDUST in it stands for the industry of the share
    return publishedFigures != nullptr ? name.replace ("INDUST", publishedFigures->getIndustryName()) : name;
}

// What the title of the indicator says about one of its lines at a bar: the name, value and colour.
IndicatorValue CFormula_Data::getLegendEntry (size_t output, int bar) const
{
    const auto& line = *outputs[output].line;
    IndicatorValue entry { getLegendName (output), line.data->getValue (bar), getColour (output), line.getDecimals() };
    const bool isPrice = pricePaneRange != nullptr;      // all values over the candles are prices
    if (isPrice && entry.decimals < 0)                   // the formula doesn't ask for a number of decimals
        entry.decimals = chartBars.getDecimal();

    const bool hasOwnColour = line.colour > 0;           // black counts as none
    const bool isInTwoColours = line.style == line_styles::colourStick && ! hasOwnColour;        // as the sticks of MACD: one above 0, one below
    const bool isBelowZero = entry.value > invalidValue && entry.value < 0;
    if (isInTwoColours)
        entry.colour = getSkinColour (isBelowZero ? skin::kline::fall : skin::kline::rise);
    return entry;
}

// What the title of the indicator says about its lines: names, colours, and values at the bar under the cross-hair, else at the last bar on show.
std::vector<IndicatorValue> CFormula_Data::getLegend() const
{
    const int first = chartBars.getFirstIndex(), last = chartBars.getLastIndex();
    if (formula == nullptr || last < first)
        return {};

    const int barsToCrossHair = chartBars.getAnchorOffset();         // from the first bar on show; below 0: there is no cross-hair
    const int bar = barsToCrossHair < 0 ? last : first + barsToCrossHair;
    std::vector<IndicatorValue> legend;
    for (size_t i = 0; i < outputs.size(); ++i)
    {
        const auto& line = outputs[i].line;
        const bool hasLegend = line != nullptr && line->data->isValid() && line->name.find (nameOfHiddenLines) == std::string::npos;
        if (hasLegend)
            legend.push_back (getLegendEntry (i, bar));
    }
    // Without any value, the title says "--". Only a formula that draws nothing but icons and the like needs no values.
    const bool hasOnlyDrawings = ! outputs.empty() && std::ranges::all_of (outputs, [] (const auto& output) { return output.line == nullptr; });
    if (legend.empty() && ! hasOnlyDrawings)
        legend.push_back ({ .value = invalidValue, .colour = getSkinColour (skin::kline::line1) });
    return legend;
}
