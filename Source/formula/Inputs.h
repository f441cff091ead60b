// The parameters that a formula's text declares itself: INPUT:N(20,2,300),P(2,1,10);
#pragma once

#include "formula/Formula.h"

#include <optional>

std::optional<std::vector<FormulaParam>> readInputs (const std::string& source);         // nothing: a declaration isn't finished

// The text with these parameters in place of those that it declares. Without a declaration it stays as it is.
std::string replaceInputs (const std::string& source, const std::vector<FormulaParam>& params);

std::string formatParamValue (double value);          // up to six decimals, the last of them never 0

// The message code of a name that the language can't tell from a word of its own or can't read; 0: it will do.
int checkParamName (const std::string& name);
