// The values of one indicator: runs its formula over the chart's bars. `changed` tells when there is more to calculate with.
#pragma once

#include "K_Chart/indicators/IndicatorExtras.h"
#include "K_Chart/series/BarSeries.h"
#include "K_Chart/series/ValueRange.h"
#include "formula/FormulaRunner.h"

namespace line_styles                                    // of an output line; any other is a plain one
{
enum { stick = 2, colourStick = 3, volumeColumn = 4, lineAndStick = 5, cross = 6, circle = 7, dot = 8, dashes = 9, dots = 10, dashesAndDots = 11 };
}

namespace draw_codes                                     // FormulaDraw::drawCode: DRAWICON, DRAWLINE, POLYLINE, STICKLINE, DRAWTEXT ...
{
enum { icons = 1, connection = 2, polyline = 3, sticks = 4, texts = 5, numbers = 12, verticalLines = 13, partLines = 14, region = 15, candles = 19,
       background = 20, slopes = 22, sticksUpDown = 25, sticksInRange = 26, planeLine = 27, dottedRegion = 28, band = 29 };
}

struct IndicatorValue                                    // one entry of a legend
{
    juce::String name {};
    double value = invalidValue;                         // at the bar asked for
    juce::Colour colour {};
    int decimals = -1;                                   // -1: as usual for the indicator
};

class CFormula_Data : public CGraphBasicData, private CFormulaExecuter
{
public:
    explicit CFormula_Data (CK_Data& bars, CCalc_MaxMinValue* rangeOfPricePane = nullptr);       // only over the candles
    ~CFormula_Data() override;

    bool setFormula (const std::shared_ptr<CFormula>& newFormula);
    bool setFormulaByName (const juce::String& name);    // false: unknown, the present one stays
    bool calculate();                                    // false: nothing to run
    void syncVisibleRange() { findValueRange(); }        // after scrolling: without running the formula
    bool dependsOnScrolling() const;                     // its formula asks which bars are on show

    std::shared_ptr<CFormula> getFormula() const { return formula; }
    std::string getFormulaName() const { return formula != nullptr ? formula->getName() : std::string(); }
    bool isNamed (const char* name) const { return getFormulaName() == name; }
    CK_Data& getBars() const { return chartBars; }

    // Outputs of the last run
    const CResults& getResults() const { return outputs; }
    juce::Colour getColour (size_t output) const;
    std::vector<IndicatorValue> getLegend() const;       // at the bar under the cross-hair, else the last on show

    int valuationDays = 240;                             // how far 估值顶底 and 估值方位 look back, from the next calculation on
    bool lacksFigures() const { return areFiguresMissing; }          // an answer came, and no bar got a value of it
    void reloadPublishedFigures() { if (publishedFigures != nullptr) publishedFigures->reload(); }     // after the connection came back

    int size() const override { return chartBars.size(); }
    int getFirstIndex() const override { return chartBars.getFirstIndex(); }
    int getLastIndex() const override { return chartBars.getLastIndex(); }
    int getBarCount() const override { return chartBars.getBarCount(); }
    int getAnchorOffset() const override { return chartBars.getAnchorOffset(); }
    bool isShowingNewest() const override { return chartBars.isShowingNewest(); }
    bool isShowingOldest() const override { return chartBars.isShowingOldest(); }
    bool getSeriesFlag() const override { return lacksFigures(); }
    juce::Range<double> getMaxMin() const override;
    int getDecimal() const override;

private:
    std::vector<v1::HisQuote> getBarSeries (const std::string& securityCode, int barsPeriod) override;
    ExtraSeries getExtraSeries (const std::string& seriesOf) override;
    SecurityRecord getSecurityInfo (const std::string& securityCode) override;
    double getSystemValue (int number) override;
    int64_t getTime() override;
    bool mayRead (const std::string& other) override;
    void onResults (const CFormula& ran, const CResults& results) override;

    std::vector<v1::HisQuote> loadOtherBars (const juce::String& barsOf, int barsPeriod);
    void findValueRange();
    juce::String getLegendName (size_t output) const;
    IndicatorValue getLegendEntry (size_t output, int bar) const;
    std::string getRangeName() const;
    bool isOverCandles() const { return pricePaneRange != nullptr; }
    bool isNothingOnShow() const { return formula == nullptr || getLastIndex() < getFirstIndex(); }
    void updatePriceAxis (const std::optional<juce::Range<double>>& values);
    void removeFromPriceAxis();
    void moreDataArrived() { changed.call (barsChanged); }   // the formula has to run again

    CK_Data& chartBars;
    CCalc_MaxMinValue* const pricePaneRange;             // the values of all that lies over the candles; null in a pane of its own
    std::shared_ptr<CFormula> formula;
    CResults outputs;
    std::unique_ptr<PublishedFigures> publishedFigures;  // null: the indicator needs nothing but bars
    juce::Range<double> valueRange;
    bool areFiguresMissing = false;
    CallbackHandle otherBarsArrived;                     // set once the formula has read other bars than the chart's

    JUCE_DECLARE_WEAK_REFERENCEABLE (CFormula_Data)
};
