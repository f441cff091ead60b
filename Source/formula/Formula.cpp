#include "formula/Formula.h"

#include "formula/Compiler.h"
#include "formula/Text.h"

#include <chrono>

// The user has changed the formula: from now on it's his, and no longer one of those that come with the program.
void CFormula::touch()
{
    isSystem = false;
    changed = true;
    modifiedTime = std::chrono::duration_cast<std::chrono::seconds> (std::chrono::system_clock::now().time_since_epoch()).count();
}

std::string CFormula::getInitials()
{
    if (shortcutCode.empty())
        shortcutCode = toPinyinInitials (name);
    return shortcutCode;
}

// The group also decides where the formula manager shows the formula: the house's own indicators stand apart from those of other types.
void CFormula::setGroupText (const std::string& text)
{
    groupText = text;
    categoryId = isHouseIndicator() ? formula_types::house : formulaType;
    touch();
}

// Indicators of our own, which the formula manager shows apart from the usual ones. They stand in one of these groups.
bool CFormula::isHouseIndicator() const
{
    return groupText == "秋泽指标" || groupText == "指标";
}

FormulaError CFormula::checkSource (const CFormulaMgr* store)
{
    return FuncParser (*this, store).compile();
}

// Without its program the formula can't run until its text is compiled again.
void CFormula::clearCompiled()
{
    instructions.clear();
    variableSlots.clear();
    texts.clear();
    references.clear();
    outputs.clear();
    variableNames.clear();
}

std::shared_ptr<CFormula> CFormula::clone() const { return copyWithoutRecord (*this); }
std::shared_ptr<CFormula> CSelector::clone() const { return copyWithoutRecord (*this); }
std::shared_ptr<CFormula> CTrader::clone() const { return copyWithoutRecord (*this); }

std::shared_ptr<CFormula> CIndicator::clone() const
{
    auto copy = copyWithoutRecord (*this);
    copy->indicatorByte = 0;                          // belongs to the original's record, too
    return copy;
}

int CTrader::getSignalPrice (const std::string& signal) const
{
    return signalPrice[static_cast<size_t> (tradeSignalIndex (signal))];
}

int CTrader::getSignalColour (const std::string& signal) const
{
    return signalColour[static_cast<size_t> (tradeSignalIndex (signal))];
}

int tradeSignalIndex (const std::string& signal)
{
    return signal == "EXITLONG" ? 1 : signal == "ENTERSHORT" ? 2 : signal == "EXITSHORT" ? 3 : 0;
}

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
