// A formula as a text file: lines "main: yes", "group: ...", "period: day", "type: selection", "note: ...", an empty line, then the source.
#pragma once

#include "formula/Formula.h"

struct FormulaText
{
    std::shared_ptr<CFormula> formula;                // not compiled yet
    int linesAboveSource = 0;                         // in the file
    bool dayOnly = false;                             // to be set after compiling
};

FormulaText readFormulaText (const std::string& name, const std::string& text);
