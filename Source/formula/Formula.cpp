#include "formula/Formula.h"

#include "formula/Compiler.h"
#include "formula/Text.h"

#include <algorithm>
#include <chrono>

// Notes that the user has changed this formula. From now on it counts as his own, and no
// longer as one of those that came with the program.
void CFormula::touch()
{
    isSystem = false;
    changed = true;
    const auto timeSince1970 = std::chrono::system_clock::now().time_since_epoch();
    modifiedTime = std::chrono::duration_cast<std::chrono::seconds> (timeSince1970).count();
}

// The letters that a user types to find this formula, such as MM for 买卖. If he has chosen none, they are the
// initials of its name in pinyin, the Latin spelling of Chinese: "mai mai".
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

// Copies an indicator, a formula that draws lines on a chart, for example so that the user can edit the
// copy. The copy doesn't get what belongs only to the original in its file: an encryption key, and a byte
// that has no meaning for this program.
std::shared_ptr<CFormula> CIndicator::clone() const
{
    auto copy = copyWithoutKey (*this);
    copy->indicatorByte = 0;
    return copy;
}

// Some formulas of the user tell when to buy and sell shares. They do so by four signals, and this returns the number
// of a signal, from 0 to 3. Any other text counts as the first signal.
int tradeSignalIndex (const std::string& signal)
{
    // "Long" means to buy shares and sell them later, and "short" to sell borrowed shares and buy them back later.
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
