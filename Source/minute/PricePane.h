// The upper pane of the minute chart: the price line with its average or, for the main indices, the leading line, and other securities over it.
#pragma once

#include "minute/MinuteIndicatorView.h"
#include "minute/Overlay.h"

// One indicator over the price line.
class MainFormulaBlock
{
public:
    MainFormulaBlock (const MinuteData& data, const juce::String& name) : formulaData (data, IndicatorPlace::overPriceLine)
    {
        formulaData.setFormula (name);
    }

    const juce::String& getName() const { return formulaData.getName(); }
    bool showsPrices() const { return getName() != trendIndicator; }
    void recompute() { formulaData.compute(); }
    ValueRange getRange() const { return formulaData.getRange(); }
    void layoutLines (const XCoordinate& timeAxis, const MainPercentY& percentAxis);
    void draw (juce::Graphics& g, const juce::Component& view) const;
    std::vector<LegendEntry> legendEntries (int64_t time) const;

private:
    double yOfMinute (const FormulaOutput& output, size_t minute, const MainPercentY& percentAxis) const;
    double yOnOwnScale (double value, double heightOfPane) const;
    static void writeAtMarkedMinutes (juce::Graphics& g, const QZFormulaDraw& marks);
    MinFormulaData formulaData;
};

class MainBlock final : public juce::Component
{
public:
    static constexpr int maxOverlays = 3;

    MainBlock (const MinuteData& data, const XCoordinate& timeAxis);
    ~MainBlock() override;

    void dataChanged();                                  // after a change of minutes, day or security
    void relayout();                                     // after a change of its size or of the time axis's days

    // Indicators over the price line
    void setupFormulaLines();                            // those that belong to the kind of security
    void addFormula (const juce::String& name);
    void removeFormula (const juce::String& name);
    void showFormula (const juce::String& name, bool isShown) { isShown ? addFormula (name) : removeFormula (name); }
    bool hasFormula (const juce::String& name) const;

    // Other securities
    int getNumOverlays() const { return (int) overlays.size(); }
    bool hasOverlay (const juce::String& code) const;
    void addOverlay (const juce::String& code);
    void removeOverlay (int index);
    void removeAllOverlays();
    void securityChanged();                              // an overlay of the chart's own security is hidden until the chart shows another
    juce::StringArray getOverlayNames() const;
    juce::StringArray getOverlayCodes() const;           // with the hidden one
    void setOverlayDays (int days)          { for (auto& overlay : overlays) overlay->setDays (days); }
    void reloadOverlays()                   { for (auto& overlay : overlays) overlay->reload(); }
    void setOverlaysActive (bool areActive) { for (auto& overlay : overlays) overlay->setActive (areActive); }

    std::vector<LegendEntry> buildLegend (int64_t time) const;                   // -1: the latest
    void showValuesAt (double y) { priceAxis.showValueAt (y); percentAxis.showValueAt (y); }
    void showPrice (double price) { showValuesAt (priceAxis.yOfValue (price)); }                 // exactly, as a pixel stands for several prices
    void hideValues() { priceAxis.hideCursorValue(); percentAxis.hideCursorValue(); }

    // The point of the price line at the cursor, one before or after it, or at an end. None without a line.
    struct LinePoint { juce::Point<int> position; int64_t time = 0; double price = 0; };     // in the pane
    bool hasPriceLine() const { return ! prices.empty(); }
    std::optional<LinePoint> stepCursor (int64_t time, int step) const;
    std::optional<LinePoint> pointAtTime (int64_t time) const { return stepCursor (time, 0); }
    std::optional<LinePoint> edgeCursor (bool last) const;

    bool compactLegend = false;                          // of a chart without indicator panes: price and change without captions
    std::function<void()> onOverlaysChanged;             // also when an overlay has new minutes; set before there are any

    void resized() override;

private:
    class View;
    struct MinPoint { double price = 0; int64_t time = 0; };

    void overlaysChanged();
    void applyRanges();
    void layoutLines();
    void drawLines (juce::Graphics& g) const;
    std::vector<LegendEntry> priceLegend (int64_t time) const;
    LinePoint pointOfMinute (size_t index) const;

    const MinuteData& data;
    const XCoordinate& timeAxis;
    MainPercentY percentAxis;
    MainNumberY priceAxis;
    std::unique_ptr<View> view;
    std::vector<MinPoint> prices;
    ScreenPoints points;                                 // of the prices
    std::vector<std::unique_ptr<MainFormulaBlock>> formulaLines;
    std::vector<std::unique_ptr<MinAddBlock>> overlays;
    juce::String hiddenOverlayCode;                      // of the overlay whose security is the chart's now
};
