// Which securities and periods an indicator is made for.
#pragma once

#include <juce_core/juce_core.h>

class CFormula_Data;

juce::String getIndicatorNotice (const CFormula_Data& data);         // why nothing is shown; empty: it suits the chart
