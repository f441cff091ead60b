// How the figures of an indicator are written: in its titles, at its axis.
#pragma once

#include <juce_core/juce_core.h>

class CFormula;

enum class NumberKind { plain, volumes, amounts };       // all but plain ones: whole numbers at the axis
NumberKind isSpecialDataIndicator (const CFormula& formula);

// 0 for volumes and a few others, else 2
int getIndicatorDecimals (const CFormula& formula);

// "DIFF:0.12", "VOL:5万", "DEA:--"
juce::String formatIndicatorValue (const CFormula& formula, const juce::String& name, double value, int decimals = -1);

// "MACD(12,26,9)"; 0 decimals: as many as each value has
juce::String formatIndicatorTitle (const CFormula& formula, int decimals);
