// Which securities and periods an indicator is made for.
#pragma once

#include <juce_core/juce_core.h>

class CFormula_Data;

juce::String getMisfitNotice (const CFormula_Data& data);            // the indicator isn't for this security or period; empty: it is
juce::String getIndicatorNotice (const CFormula_Data& data);         // why nothing is shown: the misfit, or that there are no figures
