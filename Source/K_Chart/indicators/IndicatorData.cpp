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
constexpr const char* hiddenMark = "QZZB";               // lines with it in their names have no legend
constexpr int numLineColours = 9;

using FoundRange = std::optional<juce::Range<double>>;   // none: there are no values

// From the least value of a series to its greatest, over the bars from first to last.
FoundRange findRangeOfSeries (const CDataArray& series, int first, int last)
{
    double minimum = invalidValue, maximum = DBL_MAX;
    const bool hasBars = series.getMaxMin (minimum, maximum, std::max (first, series.firstValid), std::min (last, series.size - 1));
    if (! hasBars || minimum <= invalidValue || maximum >= DBL_MAX)
        return {};
    return juce::Range<double> (minimum, maximum);
}

// Columns stand on the zero line. If all are 0, as the volumes of some indices, the range still gets a height: so they lie at its bottom.
juce::Range<double> extendToZero (juce::Range<double> values)
{
    constexpr double anyHeight = 0.01;
    return { std::min (values.getStart(), 0.0), values.getEnd() <= 0 ? anyHeight : values.getEnd() };
}

void widen (FoundRange& range, const FoundRange& values)
{
    if (values.has_value())
        range = range.has_value() ? range->getUnionWith (*values) : *values;
}

// Moves all values of a series to later bars, by a number of bars that the formula gives.
void shift (CDataArray& series, int bars)
{
    if (! series.isValid())
        return;
    const auto last = series.values.begin() + series.size;
    std::shift_right (series.values.begin(), last, bars);
    series.setSize (series.size, series.firstValid + bars);
}

void shiftOutput (FormulaResult& output)
{
    if (output.line != nullptr && output.line->shift > 0)
        shift (*output.line->data, output.line->shift);
    if (output.draw != nullptr && output.draw->shift > 0)
        for (auto& series : output.draw->series)
            shift (series, output.draw->shift);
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
        case sticks: case region: case sticksInRange: case dottedRegion: case band:
            return { 1, 2 };                             // from one price to another
        case candles:
            return { 1, 2 };                             // high and low
        default:
            return {};
    }
}

// Selections and trading systems mark candles. Their own values are only 0 and 1, and need no axis.
bool isOnChartScale (const CFormula& formula)
{
    return formula.formulaType == formula_types::selection || formula.formulaType == formula_types::trading;
}

// The range that an axis needs for the lines and drawings of an indicator, over the bars from first to last.
FoundRange findRangeOfOutputs (const CResults& outputs, int first, int last)
{
    FoundRange range;
    for (const auto& [line, draw] : outputs)
    {
        if (line != nullptr && line->widensAxis())
        {
            const auto values = findRangeOfSeries (*line->data, first, last);
            const bool hasColumns = line->style == line_styles::volumeColumn;
            widen (range, hasColumns && values.has_value() ? extendToZero (*values) : values);
        }
        if (line == nullptr && draw != nullptr && draw->widensAxis())
            for (const auto argument : getPriceArguments (draw->drawCode))
                widen (range, findRangeOfSeries (draw->series[argument], first, last));
    }
    return range;
}
}

CFormula_Data::CFormula_Data (CK_Data& bars, CCalc_MaxMinValue* rangeOfPricePane) : chartBars (bars), commonRange (rangeOfPricePane) {}

CFormula_Data::~CFormula_Data()
{
    masterReference.clear();
    leaveCommonRange();
}

// The name under which the range of the price pane knows this formula. The type is enough: only one formula of each type lies there.
std::string CFormula_Data::getRangeName() const { return "formula " + std::to_string (formula->formulaType); }

// The price pane no longer has to leave room for this indicator's lines.
void CFormula_Data::leaveCommonRange()
{
    if (commonRange != nullptr && formula != nullptr)
        commonRange->removeSeries (getRangeName());
}

// Chooses the indicator that is computed; the same one again after the user has changed its text or parameters.
void CFormula_Data::setFormula (const std::shared_ptr<CFormula>& newFormula)
{
    if (newFormula == nullptr)
        return;
    const bool isAnotherIndicator = newFormula->getName() != getFormulaName();
    if (isAnotherIndicator)
        leaveCommonRange();
    formula = newFormula;
    if (! isAnotherIndicator)
        return;
    dataMissing = false;
    figuresBeyondBars = makeIndicatorExtras (getFormulaName(), chartBars, [this] { changed.call (newBars); });
    if (figuresBeyondBars != nullptr)
        figuresBeyondBars->setValuationDays (valuationDays);
}

bool CFormula_Data::setFormulaByName (const juce::String& name)
{
    const auto found = CFormulaMgr::getInstance()->getFormula (name.toStdString());
    setFormula (found);
    return found != nullptr;
}

void CFormula_Data::setValuationDays (int days)
{
    valuationDays = days;
    if (figuresBeyondBars != nullptr)
        figuresBeyondBars->setValuationDays (days);
}

void CFormula_Data::reloadExtras()
{
    if (figuresBeyondBars != nullptr)
        figuresBeyondBars->reload();
}

//======================================================================================================================
// Runs the indicator's formula over the bars of the chart. The results arrive in onResults() before run() returns.
bool CFormula_Data::calculate()
{
    outputs.clear();
    range = {};
    period = chartBars.getPeriod();
    code = chartBars.getCode();
    security = chartBars.getSecurity();
    if (formula == nullptr || chartBars.size() == 0)
    {
        leaveCommonRange();
        return false;
    }

    if (figuresBeyondBars != nullptr)
        figuresBeyondBars->request (code);               // asks the library only for another security than before
    run (formula, code.toStdString(), period);
    findRange();
    return true;
}

// The user has scrolled: the axis follows the values of the bars that are on show now.
void CFormula_Data::syncVisibleRange() { findRange(); }

// SYSPARAM tells a formula which bars are on show. Such a formula runs again whenever the user scrolls.
bool CFormula_Data::needsRangeOnShow() const
{
    return formula != nullptr && juce::String (formula->getSource()).containsIgnoreCase ("SYSPARAM");
}

// The formula has run. Figures that it can't compute from bars, such as valuations, are written into its lines and drawings.
void CFormula_Data::onResults (const CFormula&, const CResults& results)
{
    outputs = results;
    for (auto& output : outputs)
        shiftOutput (output);
    const bool hasFigures = figuresBeyondBars == nullptr || figuresBeyondBars->writeIntoOutputs (outputs, chartBars.getBars());
    dataMissing = ! hasFigures && figuresBeyondBars->isAnswered();               // before the answer, nobody knows
}

// The bars that a formula computes with: those of the chart, or of another security or period that the formula names.
std::vector<v1::HisQuote> CFormula_Data::getBarSeries (const std::string& barsOf, int barsPeriod)
{
    const auto wanted = juce::String (barsOf);
    const bool isOfChart = wanted == chartBars.getCode() && barsPeriod == period;
    if (isOfChart)
    {
        auto bars = chartBars.copyBars();
        if (figuresBeyondBars != nullptr)
            figuresBeyondBars->writeIntoBars (bars);
        return bars;
    }

    // Other bars may still be on their way: then the formula runs again when they come.
    auto* histories = CK_HistoryDataMgr::getInstance();
    if (! awaitsOtherBars)
        historyArrived = histories->subscribeToNewBars ([this] { changed.call (newBars); });
    awaitsOtherBars = true;

    // The formula compares them with the chart's bars. So they are adjusted for dividends in the same way.
    const int adjustMode = period == dayBars ? chartBars.getAdjustMode() : notAdjusted;
    return histories->loadHistory ({ .requester = juce::String (getFormulaName()), .code = wanted, .period = barsPeriod, .adjustMode = adjustMode });
}

// Figures beyond the bars that a formula reads, such as price-earnings ratios. They are there only for the chart's security.
ExtraSeries CFormula_Data::getExtraSeries (const std::string& seriesOf)
{
    const bool isOfChart = juce::String (seriesOf) == chartBars.getCode();
    return isOfChart && figuresBeyondBars != nullptr ? figuresBeyondBars->getSeries (chartBars.getBars()) : ExtraSeries();
}

// What a formula can ask about a security besides its bars: the name, the floating shares, and the main index of its exchange.
SecurityRecord CFormula_Data::getSecurityInfo (const std::string& infoOf)
{
    SecurityRecord record { .code = infoOf, .name = findSecurity (juce::String (infoOf)).name };
    const bool isOfShanghai = infoOf.find ("SH") != std::string::npos;
    record.indexCode = isOfShanghai ? "SH000001" : "SZ399001";
    if (const auto figures = v1::QZdata_getFin ({ infoOf }); ! figures.empty() && std::isfinite (figures.front()->CirculateEquityA))
        record.capital = figures.front()->CirculateEquityA;
    return record;
}

// What SYSPARAM (type) tells a formula of the chart: which bars are on show, and their highest and lowest price.
double CFormula_Data::getSystemValue (int type)
{
    const auto barValue = [this] (int index, double v1::HisQuote::* field)
    {
        const auto bar = chartBars.getBar (index);
        return bar.has_value() ? (*bar).*field : 0.0;
    };
    switch (type)
    {
        case 1:  return chartBars.getFirstIndex();
        case 2:  return chartBars.getLastIndex();
        case 3:  return barValue (chartBars.getHighestIndex(), &v1::HisQuote::high);
        case 4:  return barValue (chartBars.getLowestIndex(), &v1::HisQuote::low);
        default: return 0;
    }
}

int64_t CFormula_Data::getTime() { return dvex::marketTime(); }

// A formula may read the lines of another indicator only if the user may see that indicator.
bool CFormula_Data::mayRead (const std::string& other) { return mayShowIndicator (juce::String (other)); }

//======================================================================================================================
// Finds the range of values that the indicator needs on show: for its own axis or, over the candles, for that of the price pane.
void CFormula_Data::findRange()
{
    const int first = chartBars.getFirstIndex(), last = chartBars.getLastIndex();
    range = {};
    if (formula == nullptr || last < first || isOnChartScale (*formula))
        return;
    if (getIndicatorNotice (*this).isNotEmpty())         // a notice stands in place of the indicator's lines
        return leaveCommonRange();

    const auto found = findRangeOfOutputs (outputs, first, last);
    if (! found.has_value())
        return leaveCommonRange();

    range = *found;
    const bool showsAmount = isNamed ("AMOUNT"), showsVolume = isNamed ("VOL") || isNamed ("成交量");
    const bool hasTradesAfterClose = security.isSciTechInno();
    if (hasTradesAfterClose && (showsAmount || showsVolume))
        leaveRoomForTradesAfterClose (showsAmount ? "PanHouJinE" : "PanHouLiang");

    if (commonRange != nullptr)
        commonRange->setSeries ({ .name = getRangeName(), .maximum = range.getEnd(), .minimum = range.getStart() });
    else if (range.getLength() < 0.00001)                // a level line stands in the middle of its pane
        range = range.expanded (std::max (std::abs (range.getStart()) * 0.01, 0.01));
}

// What was traded after the close is drawn on top of a bar's column of volume or amount. `field` names that figure of a bar.
void CFormula_Data::leaveRoomForTradesAfterClose (const char* field)
{
    double highest = 0;
    for (int i = chartBars.getFirstIndex(); i <= chartBars.getLastIndex(); ++i)
        highest = std::max (highest, chartBars.getValue (i, field));
    range.setEnd (range.getEnd() + highest);
}

// The range of values that the pane shows. What lies over the candles, or marks them, shares the range of the candles.
juce::Range<double> CFormula_Data::getMaxMin() const
{
    const bool sharesRangeOfCandles = commonRange != nullptr || (formula != nullptr && isOnChartScale (*formula));
    return sharesRangeOfCandles ? chartBars.getMaxMin() : range;
}

int CFormula_Data::getDecimal() const { return formula != nullptr ? getIndicatorDecimals (*formula) : 2; }

// The colour that the formula gives a line or drawing. Without one, the skin's line colours take turns.
juce::Colour CFormula_Data::getColour (size_t output) const
{
    const auto& [line, draw] = outputs[output];
    int givenColour = -1;
    if (draw != nullptr)
        givenColour = draw->colour;
    else if (line != nullptr)
        givenColour = line->colour;
    if (givenColour >= 0)
        return CLookAndFeelMgr::getInstance()->getFormulaColour (givenColour);
    return getSkinColour (skin::kline::line1 + (int) output % numLineColours);
}

// The name of a line as users read it.
juce::String CFormula_Data::getLegendName (size_t output) const
{
    // Users change the days of the averages that the program brings along. So each of their lines is named after its days: "MA5".
    const bool isShippedAverage = isNamed ("MA") && CFormulaMgr::getInstance()->hasShippedText (*formula) && output < formula->params.size();
    const auto name = isShippedAverage ? "MA" + juce::String (formula->params[output].getValue()) : juce::String (outputs[output].line->name);
    return figuresBeyondBars != nullptr ? name.replace ("INDUST", figuresBeyondBars->getIndustryName()) : name;
}

// The names, values and colours of the indicator's lines for its title: at the bar under the cross-hair, else at the last bar on show.
std::vector<IndicatorValue> CFormula_Data::getLegend() const
{
    std::vector<IndicatorValue> legend;
    const int first = chartBars.getFirstIndex(), last = chartBars.getLastIndex();
    if (formula == nullptr || last < first)
        return legend;

    const int barUnderCrossHair = chartBars.getAnchorOffset();                   // counted from the first bar on show; below 0: none
    const int bar = barUnderCrossHair < 0 ? last : first + barUnderCrossHair;
    for (size_t i = 0; i < outputs.size(); ++i)
    {
        const auto& line = outputs[i].line;
        if (line == nullptr || ! line->data->isValid() || line->name.find (hiddenMark) != std::string::npos)
            continue;

        IndicatorValue entry { getLegendName (i), line->data->getValue (bar), getColour (i), line->getDecimals() };
        const bool isPrice = commonRange != nullptr;     // as all values over the candles
        if (isPrice && entry.decimals < 0)
            entry.decimals = chartBars.getDecimal();
        const bool hasOwnColour = line->colour >= 1;     // black doesn't count
        if (line->style == line_styles::colourStick && ! hasOwnColour)
            entry.colour = getSkinColour (entry.value > invalidValue && entry.value < 0 ? skin::kline::fall : skin::kline::rise);
        legend.push_back (entry);
    }

    // An indicator without a single value shows "--", also when its formula failed. One that consists of drawings alone shows nothing.
    const bool hasOnlyDrawings = ! outputs.empty()
                              && std::all_of (outputs.begin(), outputs.end(), [] (auto& output) { return output.line == nullptr; });
    if (legend.empty() && ! hasOnlyDrawings)
        legend.push_back ({ {}, invalidValue, getSkinColour (skin::kline::line1) });
    return legend;
}
