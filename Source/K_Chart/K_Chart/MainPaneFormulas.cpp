// The price pane's indicators over the candles.
#include "K_Chart/K_Chart/MainPane.h"

void CK_MainBlock::setFormula (const std::shared_ptr<CFormula>&) {}
void CK_MainBlock::showFormulaByName (const juce::String&) {}
void CK_MainBlock::removeFormula (int) {}
void CK_MainBlock::recheckFormulas() {}
