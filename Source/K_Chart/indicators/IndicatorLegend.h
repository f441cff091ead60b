// The values of an indicator as texts in the colours of its lines, and the title line of a pane made of them.
#pragma once

#include "K_Chart/indicators/IndicatorData.h"
#include "widgets/TextRun.h"

struct LegendText
{
    juce::String text {};
    juce::Colour colour {};
    int width = 0;                                       // with the gap behind it
    TextRun run {};
};
LegendText makeLegendText (const juce::String& text, juce::Colour colour);
std::vector<LegendText> makeLegendValues (const CFormula_Data& data, bool applicable = true);    // not applicable: "--"
int drawLegendTexts (juce::Graphics& g, const std::vector<LegendText>& texts, juce::Rectangle<int> area);    // returns where the last one ends

class CLegend final : public juce::Component
{
public:
    explicit CLegend (const CFormula_Data& shown);

    void update();                                       // after another bar, other values or another formula

    void lookAndFeelChanged() override { update(); }
    void paint (juce::Graphics& g) override;

private:
    const CFormula_Data& data;
    std::vector<LegendText> texts;
};
