#include "formula/Formula.h"

#include "formula/Compiler.h"
#include "formula/Text.h"

#include <algorithm>
#include <chrono>

// Marks the formula as changed by the user. From now on it belongs to him, and no longer to the formulas that come with the program.
void CFormula::touch()
{
    isSystem = false;
    changed = true;
    modifiedTime = std::chrono::duration_cast<std::chrono::seconds> (std::chrono::system_clock::now().time_since_epoch()).count();
}

// The letters with which the user finds the formula, such as MM for 买卖. If he has chosen none, they are the pinyin initials of its name.
std::string CFormula::getInitials()
{
    if (shortcutCode.empty())
        shortcutCode = toPinyinInitials (name);
    return shortcutCode;
}

// Moves the formula to another group of the formula manager.
void CFormula::setGroupText (const std::string& text)
{
    groupText = text;
    updateCategory();
    touch();
}

FormulaError CFormula::checkSource (const CFormulaMgr* store) { return FuncParser (*this, store).compile(); }

// Removes all that the compiler has made of the formula's text. The formula can't run until its text is compiled again.
void CFormula::clearCompiled()
{
    instructions.clear();
    variableSlots.clear();
    texts.clear();
    references.clear();
    outputs.clear();
    variableNames.clear();
}

std::shared_ptr<CFormula> CFormula::clone() const { return copyWithoutKey (*this); }
std::shared_ptr<CFormula> CSelector::clone() const { return copyWithoutKey (*this); }
std::shared_ptr<CFormula> CTrader::clone() const { return copyWithoutKey (*this); }

// Copies the indicator without what only the original has in the formula file: its key, its second extra text, and a
// byte that means nothing to this program.
std::shared_ptr<CFormula> CIndicator::clone() const
{
    auto copy = copyWithoutKey (*this);
    copy->indicatorByte = 0;
    return copy;
}

// Numbers the signals to buy or sell from 0 to 3. Any other text counts as the first signal.
int tradeSignalIndex (const std::string& signal)
{
    constexpr std::string_view signals[] { "ENTERLONG", "EXITLONG", "ENTERSHORT", "EXITSHORT" };
    const auto* found = std::ranges::find (signals, signal);
    return found != std::end (signals) ? static_cast<int> (found - signals) : 0;
}

// A new formula without a text. Null if there is no such type.
std::shared_ptr<CFormula> makeFormula (int type)
{
    switch (type)
    {
        case formula_types::indicator:     return std::make_shared<CIndicator>();
        case formula_types::selection:     return std::make_shared<CSelector>();
        case formula_types::trading:       return std::make_shared<CTrader>();
        case formula_types::candleColours: return std::make_shared<CFormula>();
        default:                           return nullptr;
    }
}
