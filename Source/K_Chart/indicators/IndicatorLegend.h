// The values of an indicator as texts in the colours of its lines, and the title line of a pane made of them.
#pragma once

#include "K_Chart/indicators/IndicatorData.h"
#include "widgets/TextRun.h"

struct LegendText
{
    juce::String text {};
    juce::Colour colour {};
    int widthWithGap = 0;                                // the gap is behind the text
    TextRun run {};
};
LegendText makeLegendText (const juce::String& text, juce::Colour colour);
std::vector<LegendText> makeLegendValues (const CFormula_Data& data, bool hasFigures = true);    // false: "--" in place of each value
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
