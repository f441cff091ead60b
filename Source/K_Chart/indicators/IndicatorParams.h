// The dialog 指标参数设置. The chart behind it follows each change; 确 定 keeps them for the next start.
#pragma once

#include <functional>

#include <juce_core/juce_core.h>

#include "formula/Formula.h"

// onChanged: an indicator has other parameters now.
void showIndicatorParams (const juce::StringArray& indicators, std::function<void()> onChanged);

// What becomes of a text typed for a parameter.
struct TypedNumber
{
    enum Result { accepted, unfinished, refused };
    Result result = unfinished;
    float value = 0;
    juce::String complaint {};
    juce::String replacement {};                         // for a refused text
};
TypedNumber readTypedNumber (const FormulaParam& param, const juce::String& text);
TypedNumber changeNumber (const FormulaParam& param, const juce::String& text, int difference);  // by its arrows. Never unfinished

// A line of MA: those that are on are calculated, the others keep their days until they are on again.
struct MovingAverage { float days = 0; bool isOn = false; };
std::vector<MovingAverage> readAverages (const CFormula& formula);
void writeAverages (CFormula& formula, const std::vector<MovingAverage>& averages);
