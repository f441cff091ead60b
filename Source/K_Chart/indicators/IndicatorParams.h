// The dialog 指标参数设置. The chart behind it follows each change; 确 定 keeps them for the next start.
#pragma once

#include <functional>

#include "formula/Formula.h"
#include "widgets/Buttons.h"

// onChanged: an indicator has other parameters now.
void showIndicatorParams (const juce::StringArray& indicators, std::function<void()> onChanged);

// What becomes of a text typed for a parameter.
struct TypedNumber
{
    enum Result { accepted, ignored, refused };          // ignored: not finished yet
    Result result = ignored;
    float value = 0;
    juce::String complaint {};
    juce::String replacement {};                         // for a refused text
};
TypedNumber readTypedNumber (const FormulaParam& param, const juce::String& text);
TypedNumber stepNumber (const FormulaParam& param, const juce::String& text, int by);            // by its arrows. Never ignored

// The lines of MA: those that are on are calculated, the others keep their days until they are on again.
struct AverageRow { float days = 0; bool on = false; };
std::vector<AverageRow> readAverages (const CFormula& formula);
void writeAverages (CFormula& formula, const std::vector<AverageRow>& rows);

class CFormulaParamter : public juce::Component
{
public:
    CFormulaParamter();
    ~CFormulaParamter() override;

    void setIndicatorTabs (const juce::StringArray& indicators);
    std::function<void()> onParamChanged;

    void paint (juce::Graphics& g) override;
    void paintOverChildren (juce::Graphics& g) override;
    void resized() override;
    bool keyPressed (const juce::KeyPress& key) override;

private:
    class Tabs;
    class Rows;

    void showRows (const juce::String& indicator);

    std::unique_ptr<Tabs> tabs;
    juce::Viewport viewport;
    std::unique_ptr<Rows> rows;
    juce::Label hint;
    CHvButton restoreButton, okButton;
};
