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

// A series has a value for each bar of a chart, such as each day. This finds the least and the greatest value
// from the bar `first` to the bar `last`. It gives nothing if these bars have no values.
OptionalRange findRangeOfSeries (const CDataArray& series, int first, int last)
{
    // The values begin at firstValid: an average of five days, for instance, has none for the first four.
    const int firstWithValue = std::max (first, series.firstValid), lastWithValue = std::min (last, series.size - 1);

    // getMaxMin() writes the least value into its first argument, and the greatest into its second.
    double minimum = invalidValue, maximum = invalidValue;
    const bool hasValues = series.getMaxMin (minimum, maximum, firstWithValue, lastWithValue);
    if (! hasValues)
        return {};
    return juce::Range<double> (minimum, maximum);
}

// Widens the range of columns by the zero line on which they stand. If no column is above it, some room is left there.
juce::Range<double> addZeroLine (juce::Range<double> columns)
{
    constexpr double roomAboveZeroLine = 0.01;
    const double top = columns.getEnd() > 0 ? columns.getEnd() : roomAboveZeroLine;
    return { std::min (columns.getStart(), 0.0), top };
}

// The range that the axis needs for a line, or for the columns that are drawn in its place.
OptionalRange findRangeOfLine (const FormulaLine& line, int first, int last)
{
    const auto values = findRangeOfSeries (*line.data, first, last);
    if (values.has_value() && line.style == line_styles::volumeColumn)
        return addZeroLine (*values);
    return values;
}

OptionalRange getUnion (const OptionalRange& a, const OptionalRange& b)
{
    if (a.has_value() && b.has_value())
        return a->getUnionWith (*b);
    return a.has_value() ? a : b;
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

// Moves a line or drawing to later bars, by as many as its formula asks for.
void moveToLaterBarsIfWanted (FormulaResult& output)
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
juce::Range<double> addRoomIfAllValuesAreEqual (juce::Range<double> values)
{
    const bool isLevel = values.getLength() < 0.00001;
    return isLevel ? values.expanded (std::max (std::abs (values.getStart()) * 0.01, 0.01)) : values;
}

// Selections and trading systems mark candles. Their own values are only 0 and 1, and need no axis.
bool onlyMarksCandles (const CFormula& formula)
{
    return formula.formulaType == formula_types::selection || formula.formulaType == formula_types::trading;
}

OptionalRange findRangeOfDrawing (const FormulaDraw& drawing, int first, int last)
{
    OptionalRange range;
    for (const auto argument : getPriceArguments (drawing.drawCode))
        range = getUnion (range, findRangeOfSeries (drawing.series[argument], first, last));
    return range;
}

// The range of values that an axis needs for the lines and drawings of an indicator, over the bars from first to last.
OptionalRange findRangeOfOutputs (const CResults& outputs, int first, int last)
{
    OptionalRange range;
    for (const auto& [line, drawing] : outputs)
    {
        if (line != nullptr && line->widensAxis())
            range = getUnion (range, findRangeOfLine (*line, first, last));
        if (drawing != nullptr && drawing->widensAxis())
            range = getUnion (range, findRangeOfDrawing (*drawing, first, last));
    }
    return range;
}

// The most that was traded after the close of a day on show.
double findMostTradedAfterClose (const CFormula_Data& indicator)
{
    const auto& bars = indicator.getBars();
    const bool showsAmount = indicator.isNamed ("AMOUNT");
    double most = 0;
    for (int i = bars.getFirstIndex(); i <= bars.getLastIndex(); ++i)
    {
        const auto bar = bars.getBar (i).value_or (v1::HisQuote());
        most = std::max (most, showsAmount ? bar.afterHoursAmount : (double) bar.afterHoursVolume);
    }
    return most;
}

// An indicator draws lines that a formula has computed, for instance from prices. This finds the range of the values
// on show, for the axis beside the lines. Returns nothing if there are no values.
OptionalRange findRangeOnShow (const CFormula_Data& indicator)
{
    // A notice takes the place of the lines if the indicator doesn't suit the chart, or has no figures for it.
    if (getIndicatorNotice (indicator).isNotEmpty())
        return {};
    auto range = findRangeOfOutputs (indicator.getResults(), indicator.getFirstIndex(), indicator.getLastIndex());

    // Some shares (isSciTechInno) are also traded after the close of the exchange. Indicators of volumes draw a column
    // for each day, and put the volume after the close on top. So the range grows by the largest volume after a close.
    const bool isTradedAfterClose = indicator.getBars().getSecurity().isSciTechInno();
    const bool showsVolumes = indicator.isNamed ("AMOUNT") || indicator.isNamed ("VOL") || indicator.isNamed ("成交量");
    if (range.has_value() && isTradedAfterClose && showsVolumes)
        range->setEnd (range->getEnd() + findMostTradedAfterClose (indicator));
    return range;
}

// The bar under the cross-hair, or else the last bar on show.
int findBarOfLegend (const CK_Data& bars)
{
    const int barUnderCrossHair = bars.getBarUnderCrossHair();
    return barUnderCrossHair >= 0 ? barUnderCrossHair : bars.getLastIndex();
}

bool isLine (const FormulaResult& output) { return output.line != nullptr; }
bool hasOnlyDrawings (const CResults& outputs) { return ! outputs.empty() && std::ranges::none_of (outputs, isLine); }
bool isShownInLegend (const FormulaLine& line) { return line.data->isValid() && line.name.find (nameOfHiddenLines) == std::string::npos; }
bool isInTwoColours (const FormulaLine& line) { return line.style == line_styles::colourStick && line.colour <= 0; }
IndicatorValue makeEntryWithoutValue() { return { .value = invalidValue, .colour = getSkinColour (skin::kline::line1) }; }
bool isBelowZero (double value) { return value > invalidValue && value < 0; }
juce::Colour getColourOfSign (double value) { return getSkinColour (isBelowZero (value) ? skin::kline::fall : skin::kline::rise); }
}

CFormula_Data::CFormula_Data (CK_Data& bars, CCalc_MaxMinValue* rangeOfPricePane) : chartBars (bars), pricePaneRange (rangeOfPricePane) {}

CFormula_Data::~CFormula_Data()
{
    masterReference.clear();
    removeFromPriceAxis();
}

// The name under which the range of the price pane knows this formula. The type is enough: only one formula of each type lies there.
std::string CFormula_Data::getRangeName() const { return "formula " + std::to_string (formula->formulaType); }

void CFormula_Data::updatePriceAxis (const std::optional<juce::Range<double>>& values)
{
    if (values.has_value())
        pricePaneRange->setSeries ({ .name = getRangeName(), .maximum = values->getEnd(), .minimum = values->getStart() });
    else
        removeFromPriceAxis();
}

void CFormula_Data::removeFromPriceAxis() { if (isOverCandles() && formula != nullptr) pricePaneRange->removeSeries (getRangeName()); }

bool CFormula_Data::setFormulaByName (const juce::String& name) { return setFormula (CFormulaMgr::getInstance()->getFormula (name.toStdString())); }

// Sets the formula to calculate. Some indicators also need published figures, such as valuations. False: there is no formula.
bool CFormula_Data::setFormula (const std::shared_ptr<CFormula>& newFormula)
{
    if (newFormula == nullptr)
        return false;
    const bool isAnotherIndicator = newFormula->getName() != getFormulaName();
    if (isAnotherIndicator)
    {
        removeFromPriceAxis();                           // the axis no longer needs room for the former indicator
        areFiguresMissing = false;
        publishedFigures = makePublishedFigures (newFormula->getName(), chartBars, [this] { moreDataArrived(); });
    }
    formula = newFormula;
    return true;
}

// An indicator draws lines that a formula computes from the bars of a chart: the prices of each day or another period.
// This computes them for all bars. It returns false if there is nothing to compute.
bool CFormula_Data::calculate()
{
    outputs.clear();
    valueRange = {};
    if (formula == nullptr || chartBars.size() == 0)
    {
        // If the lines were drawn over the prices, the axis there no longer needs room for them.
        removeFromPriceAxis();
        return false;
    }

    // Some indicators also need figures that companies or exchanges publish. request() doesn't wait for them: when they
    // arrive, the indicator is computed again.
    if (publishedFigures != nullptr)
    {
        // Valuations tell how expensive a share is. The user chooses how many days they cover.
        publishedFigures->setValuationDays (valuationDays);
        publishedFigures->request (chartBars.getCode());
    }

    // This fills `outputs`.
    run (formula, chartBars.getCode().toStdString(), chartBars.getPeriod());
    findValueRange();
    return true;
}

// SYSPARAM tells a formula which bars are on show. Such a formula runs again whenever the user scrolls.
bool CFormula_Data::dependsOnScrolling() const { return formula != nullptr && juce::String (formula->getSource()).containsIgnoreCase ("SYSPARAM"); }

// Takes the lines and drawings that a formula has computed for a chart. Some indicators also show published figures,
// such as the growth of a company's profit, which are loaded separately.
void CFormula_Data::onResults (const CFormula&, const CResults& results)
{
    outputs = results;
    for (auto& output : outputs)
        moveToLaterBarsIfWanted (output);
    if (publishedFigures == nullptr)
        return;

    // Add the published figures to the outputs. If none were added, either the figures are still being loaded, or there
    // are none for the bars of this chart. Only in the second case, they count as missing.
    const bool hasAnyFigure = publishedFigures->updateOutputs (outputs, chartBars.getBars());
    areFiguresMissing = publishedFigures->isLoaded() && ! hasAnyFigure;
}

// A formula computes an indicator from bars: the prices of a share in each day or another period. This gives it the
// bars that it asks for. Mostly, they are those of the chart.
std::vector<v1::HisQuote> CFormula_Data::getBarSeries (const std::string& securityCode, int barsPeriod)
{
    const bool areInChart = juce::String (securityCode) == chartBars.getCode() && barsPeriod == chartBars.getPeriod();
    if (! areInChart)
        return loadOtherBars (juce::String (securityCode), barsPeriod);

    // The formula of one indicator expects published figures in place of the opening prices.
    // For all others, writeIntoBars() changes nothing.
    auto bars = chartBars.copyBars();
    if (publishedFigures != nullptr)
        publishedFigures->writeIntoBars (bars);
    return bars;
}

// The formula of an indicator may ask for bars that aren't in the chart: the prices of another share, or
// of other periods, such as weeks in place of days. This gives those that are loaded. When more arrive,
// the indicator is computed again.
std::vector<v1::HisQuote> CFormula_Data::loadOtherBars (const juce::String& barsOf, int barsPeriod)
{
    auto* histories = CK_HistoryDataMgr::getInstance();
    otherBarsArrived = histories->subscribeToNewBars ([this] { moreDataArrived(); });

    // When a company pays a dividend, the price of its share drops. The user can have prices adjusted, so that this
    // drop isn't seen. If the chart's own prices are adjusted, the other bars are adjusted, too, whatever their period.
    // The chart adjusts only daily prices.
    const bool hasChartDailyPrices = chartBars.getPeriod() == dayBars;
    const int adjustModeOfChart = hasChartDailyPrices ? chartBars.getAdjustMode() : notAdjusted;
    return histories->loadHistory ({ .code = barsOf, .period = barsPeriod, .adjustMode = adjustModeOfChart });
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

// An indicator draws lines over the candles of a chart, which show its prices, or in a pane of its own below them.
// This finds the range of its values, so that the axis beside the lines covers them all.
void CFormula_Data::findValueRange()
{
    valueRange = {};

    // Some indicators only mark candles. The axis of the prices stays as it is.
    if (isNothingOnShow() || onlyMarksCandles (*formula))
        return;

    // Lines over the candles share the axis of the prices, which makes room for the lines.
    const auto range = findRangeOnShow (*this);
    if (isOverCandles())
        return updatePriceAxis (range);

    // A pane below the candles has an axis of its own, which shows `valueRange`. Without values, the range stays empty.
    if (range.has_value())
        valueRange = addRoomIfAllValuesAreEqual (*range);
}

// The range of values that the pane shows. What lies over the candles, or marks them, shares the range of the candles.
juce::Range<double> CFormula_Data::getMaxMin() const
{
    const bool sharesRangeOfCandles = isOverCandles() || (formula != nullptr && onlyMarksCandles (*formula));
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

// The name of an indicator's line, as the user reads it above the chart. Mostly, the formula of the indicator names it.
juce::String CFormula_Data::getLegendName (size_t output) const
{
    // The lines of the indicator MA are average prices. Its parameters say over how many days: 5 for the line "MA5".
    // If the user has edited the formula of MA, its parameters may mean something else, and don't name the lines.
    const auto& days = formula->params;
    const bool isAverageOverDays = isNamed ("MA") && CFormulaMgr::getInstance()->hasShippedText (*formula) && output < days.size();
    if (isAverageOverDays)
        return "MA" + juce::String (days[output].getValue());

    // In the name of a line, INDUST stands for the industry of the company.
    const juce::String name (outputs[output].line->name);
    return publishedFigures != nullptr ? name.replace ("INDUST", publishedFigures->getIndustryName()) : name;
}

// The name, value and colour of a line, as the title of the indicator shows them for a bar.
IndicatorValue CFormula_Data::getLegendEntry (size_t output, int bar) const
{
    const auto& line = *outputs[output].line;
    IndicatorValue entry;
    entry.name = getLegendName (output);
    entry.value = line.data->getValue (bar);
    entry.colour = isInTwoColours (line) ? getColourOfSign (entry.value) : getColour (output);
    entry.decimals = line.getDecimals();
    const bool hasOwnDecimals = entry.decimals >= 0;
    if (isOverCandles() && ! hasOwnDecimals)
        entry.decimals = chartBars.getDecimal();
    return entry;
}

// The names and values of the lines that the legend shows. If it shows none of them, it says "--". An indicator that has only drawings has no legend.
std::vector<IndicatorValue> CFormula_Data::getLegend() const
{
    if (isNothingOnShow() || hasOnlyDrawings (outputs))
        return {};
    const int bar = findBarOfLegend (chartBars);
    std::vector<IndicatorValue> legend;
    for (size_t i = 0; i < outputs.size(); ++i)
        if (isLine (outputs[i]) && isShownInLegend (*outputs[i].line))
            legend.push_back (getLegendEntry (i, bar));
    if (legend.empty())
        legend.push_back (makeEntryWithoutValue());
    return legend;
}
