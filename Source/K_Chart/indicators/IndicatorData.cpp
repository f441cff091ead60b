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

using FoundRange = std::optional<juce::Range<double>>;

void include (FoundRange& range, double minimum, double maximum)
{
    if (minimum <= invalidValue || maximum >= DBL_MAX)
        return;
    const juce::Range<double> part (minimum, maximum);
    range = range.has_value() ? range->getUnionWith (part) : part;
}

void include (FoundRange& range, const CDataArray& series, int first, int last, bool fromZero = false)
{
    constexpr double anyHeight = 0.01;                   // so that columns of 0 stand at the bottom, as for an index without volume
    double minimum = invalidValue, maximum = DBL_MAX;
    if (series.getMaxMin (minimum, maximum, std::max (first, series.firstValid), std::min (last, series.size - 1)))
        include (range, fromZero ? std::min (minimum, 0.0) : minimum, fromZero && maximum <= 0 ? anyHeight : maximum);
}

// Later bars show what belongs to earlier ones.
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

// Which series of a drawing are prices. Drawings that aren't listed stand at no price.
std::vector<size_t> getPriceSeries (int drawCode)
{
    switch (drawCode)
    {
        case 1: case 3: case 5: case 11: case 12: case 14: case 22: case 25:
            return { 1 };                                // DRAWICON, POLYLINE, DRAWTEXT, DRAWNUMBER, PARTLINE, DRAWSL, STICKLINEUD
        case 2:
            return { 1, 3 };                             // DRAWLINE
        case 4: case 15: case 26: case 28: case 29:
            return { 1, 2 };                             // STICKLINE, FILLRGN, STICKLINEEX, FILLRGNEX, DRAWBAND
        case 19:
            return { 1, 2 };                             // KLINE: high and low
        default:
            return {};
    }
}

// The values of selections and trading systems are only 0 and 1.
bool isOnChartScale (const CFormula& formula)
{
    return formula.formulaType == formula_types::selection || formula.formulaType == formula_types::trading;
}

FoundRange findRangeOf (const CResults& outputs, int first, int last)
{
    FoundRange range;
    for (const auto& [line, draw, kind] : outputs)
        if (line != nullptr)
        {
            if (line->widensAxis())
                include (range, *line->data, first, last, line->style == line_styles::volumeColumn);
        }
        else if (draw != nullptr && draw->widensAxis())
            for (const auto index : getPriceSeries (draw->drawCode))
                include (range, draw->series[index], first, last);
    return range;
}
}

CFormula_Data::CFormula_Data (CK_Data& bars, CCalc_MaxMinValue* commonRange) : main (bars), common (commonRange) {}

CFormula_Data::~CFormula_Data()
{
    masterReference.clear();
    leaveCommonRange();
}

// Over the candles, there is one formula of each type. Its own name may change while it is there.
std::string CFormula_Data::getRangeName() const { return "formula " + std::to_string (formula->formulaType); }

void CFormula_Data::leaveCommonRange()
{
    if (common != nullptr && formula != nullptr)
        common->removeSeries (getRangeName());
}

void CFormula_Data::setFormula (const std::shared_ptr<CFormula>& newFormula)
{
    if (newFormula == nullptr)
        return;
    const bool sameName = newFormula->getName() == getFormulaName();
    if (! sameName)
        leaveCommonRange();
    formula = newFormula;
    if (! sameName)
    {
        dataMissing = false;
        extras = makeIndicatorExtras (getFormulaName(), main, [this] { changed.call (newBars); });
        setValuationDays (valuationDays);
    }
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
    if (extras != nullptr)
        extras->setDays (days);
}

void CFormula_Data::reloadExtras()
{
    if (extras != nullptr)
        extras->reload();
}

//======================================================================================================================
bool CFormula_Data::calculate()
{
    outputs.clear();
    range = {};
    period = main.getPeriod();
    code = main.getCode();
    security = main.getSecurity();
    if (formula == nullptr || main.size() == 0)
    {
        leaveCommonRange();
        return false;
    }

    if (extras != nullptr)
        extras->request (code);
    run (formula, code.toStdString(), period);
    findRange();
    return true;
}

void CFormula_Data::syncVisibleRange() { findRange(); }

bool CFormula_Data::needsRangeOnShow() const
{
    return formula != nullptr && juce::String (formula->getSource()).containsIgnoreCase ("SYSPARAM");
}

void CFormula_Data::onResults (const CFormula&, const CResults& results)
{
    outputs = results;
    for (auto& output : outputs)
        shiftOutput (output);
    const bool found = extras == nullptr || extras->apply (outputs, main.getBars());
    dataMissing = ! found && extras->isAnswered();
}

std::vector<v1::HisQuote> CFormula_Data::getBarSeries (const std::string& barsOf, int barsPeriod)
{
    const auto wanted = juce::String (barsOf);
    if (wanted == main.getCode() && barsPeriod == period)
    {
        auto bars = main.copyBars();
        if (extras != nullptr)
            extras->adjustBars (bars);
        return bars;
    }

    auto* histories = CK_HistoryDataMgr::getInstance();
    if (! std::exchange (readsOthers, true))
        historyArrived = histories->keepCallback ([this] { changed.call (newBars); });
    // Adjusted like the chart's bars, with which they are compared.
    const int adjustMode = period == dayBars ? main.getAdjustMode() : notAdjusted;
    return histories->loadHistory ({ .requester = juce::String (getFormulaName()), .code = wanted, .period = barsPeriod, .adjustMode = adjustMode });
}

ExtraSeries CFormula_Data::getExtraSeries (const std::string& seriesOf)
{
    const bool own = extras != nullptr && juce::String (seriesOf) == main.getCode();
    return own ? extras->getSeries (main.getBars()) : ExtraSeries();
}

SecurityRecord CFormula_Data::getSecurityInfo (const std::string& infoOf)
{
    SecurityRecord record { .code = infoOf, .name = findSecurity (juce::String (infoOf)).name };
    record.indexCode = infoOf.find ("SH") != std::string::npos ? "SH000001" : "SZ399001";
    if (const auto figures = v1::QZdata_getFin ({ infoOf }); ! figures.empty() && std::isfinite (figures.front()->CirculateEquityA))
        record.capital = figures.front()->CirculateEquityA;
    return record;
}

// For SYSPARAM (type).
double CFormula_Data::getSystemValue (int type)
{
    const auto barValue = [this] (int index, double v1::HisQuote::* field)
    {
        const auto bar = main.getBar (index);
        return bar.has_value() ? (*bar).*field : 0.0;
    };
    switch (type)
    {
        case 1:  return main.getFirstIndex();
        case 2:  return main.getLastIndex();
        case 3:  return barValue (main.getHighestIndex(), &v1::HisQuote::high);
        case 4:  return barValue (main.getLowestIndex(), &v1::HisQuote::low);
        default: return 0;
    }
}

int64_t CFormula_Data::getTime() { return dvex::marketTime(); }

// A formula of the user's own shows nothing that he may not see.
bool CFormula_Data::mayRead (const std::string& other) { return mayShowIndicator (juce::String (other)); }

//======================================================================================================================
void CFormula_Data::findRange()
{
    const int first = main.getFirstIndex(), last = main.getLastIndex();
    range = {};
    if (formula == nullptr || last < first || isOnChartScale (*formula))
        return;
    if (getIndicatorNotice (*this).isNotEmpty())         // a notice stands in place of the indicator's lines
        return leaveCommonRange();

    const auto found = findRangeOf (outputs, first, last);
    if (! found.has_value())
        return leaveCommonRange();

    range = *found;
    if (security.isSciTechInno() && (isCalled ("VOL") || isCalled ("成交量") || isCalled ("AMOUNT")))
        addTradesAfterClose (isCalled ("AMOUNT") ? "PanHouJinE" : "PanHouLiang");
    if (common != nullptr)
        common->setSeries ({ .name = getRangeName(), .maximum = range.getEnd(), .minimum = range.getStart() });
    else if (range.getLength() < 0.00001)                // a level line, in the middle
        range = range.expanded (std::max (std::abs (range.getStart()) * 0.01, 0.01));
}

// Trades after the close stand on top of their column.
void CFormula_Data::addTradesAfterClose (const char* key)
{
    double highest = 0;
    for (int i = main.getFirstIndex(); i <= main.getLastIndex(); ++i)
        highest = std::max (highest, main.getValue (i, key));
    range.setEnd (range.getEnd() + highest);
}

juce::Range<double> CFormula_Data::getMaxMin() const
{
    return common != nullptr || (formula != nullptr && isOnChartScale (*formula)) ? main.getMaxMin() : range;
}

int CFormula_Data::getDecimal() const { return formula != nullptr ? getIndicatorDecimals (*formula) : 2; }

juce::Colour CFormula_Data::getColour (size_t output) const
{
    const auto& result = outputs[output];
    const int own = result.draw != nullptr ? result.draw->colour : result.line != nullptr ? result.line->colour : -1;
    return own >= 0 ? CLookAndFeelMgr::getInstance()->getFormulaColour (own) : getSkinColour (skin::kline::line1 + (int) output % numLineColours);
}

std::vector<IndicatorValue> CFormula_Data::getLegend() const
{
    std::vector<IndicatorValue> legend;
    const int first = main.getFirstIndex(), last = main.getLastIndex();
    if (formula == nullptr || last < first)
        return legend;

    const int anchor = main.getAnchorOffset(), bar = anchor < 0 ? last : first + anchor;
    for (size_t i = 0; i < outputs.size(); ++i)
    {
        const auto& line = outputs[i].line;
        if (line == nullptr || ! line->data->isValid() || line->name.find (hiddenMark) != std::string::npos)
            continue;

        IndicatorValue entry { juce::String (line->name), line->data->getValue (bar), getColour (i), line->getDecimals() };
        if (common != nullptr && entry.decimals < 0)
            entry.decimals = main.getDecimal();          // over the candles, values are prices
        if (isCalled ("MA") && CFormulaMgr::getInstance()->hasShippedText (*formula) && i < formula->params.size())
            entry.name = "MA" + juce::String (formula->params[i].getValue());
        if (extras != nullptr)
            entry.name = entry.name.replace ("INDUST", extras->getIndustryName());
        if (line->style == line_styles::colourStick && line->colour < 1)         // no colour was given, or black
            entry.colour = getSkinColour (entry.value > invalidValue && entry.value < 0 ? skin::kline::fall : skin::kline::rise);
        legend.push_back (entry);
    }
    const bool drawsOnly = ! outputs.empty() && std::all_of (outputs.begin(), outputs.end(), [] (auto& output) { return output.line == nullptr; });
    if (legend.empty() && ! drawsOnly)                   // the formula failed, or has no value
        legend.push_back ({ {}, invalidValue, getSkinColour (skin::kline::line1) });
    return legend;
}
