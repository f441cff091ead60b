// The line above the candles: the security, the formulas over the candles with their values, and the securities laid over the chart.
#pragma once

#include <map>

#include "K_Chart/indicators/IndicatorLegend.h"
#include "K_Chart/pane/LegendLabel.h"
#include "widgets/Buttons.h"

struct OverlayLegend { juce::String name {}; int colourId = 0; };                // of a security laid over the chart

class Title_Legend : public juce::Component, private QZLabel::Listener
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void titleClicked (int formulaType) = 0; // the user wants this formula off the chart
        virtual void learnButtonClicked() {}
    };

    Title_Legend();
    ~Title_Legend() override;

    Listener* listener = nullptr;

    void setCaption (const juce::String& name);          // the security's name
    void setSubCaption (const juce::String& period);
    void showFormulaTitle (CFormula_Data& shown);        // the data may go at any time
    void removeTitle (int formulaType);
    void updateLegend();                                 // parameters, and values of the bar under the cross-hair, else of the last one

    void setItems (const std::vector<OverlayLegend>& newItems);
    void setValuesVisible (bool visible);                // of the indicator over the candles
    void setButtonVisible (bool visible);                // 学指标, when there are videos

    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;
    void resized() override;

private:
    void iconClicked (QZLabel& label) override;
    void writeNames();

    juce::String securityName, periodName;
    struct Title
    {
        Title();

        QZLabel label;
        juce::WeakReference<CFormula_Data> data;
    };
    std::map<int, Title, std::greater<>> titles;         // by formula type, from left to right: trading, selection, indicator
    std::vector<OverlayLegend> otherSecurities;
    std::vector<LegendText> securityAndPeriod, valueTexts, otherSecurityTexts;
    int startOfValues = 0;
    LearnFormulaButton learnButton { LearnFormulaButton::learn };
    bool isIndicatorVisible = true;
};
