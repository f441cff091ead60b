#include "formula/Formula.h"

#include "formula/Compiler.h"
#include "formula/Text.h"

#include <chrono>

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

void CFormula::setName (const std::string& newName)
{
    name = newName;
    touch();
}

void CFormula::setShortcutCode (const std::string& initials)
{
    shortcutCode = initials;
    touch();
}

void CFormula::setDescription (const std::string& text)
{
    description = text;
    touch();
}

void CFormula::setSource (const std::string& text)
{
    source = text;
    touch();
}

void CFormula::setGroupText (const std::string& text)
{
    groupText = text;
    categoryId = isHouseIndicator() ? formula_types::house : formulaType;
    touch();
}

void CFormula::setOnMainChart (bool on)
{
    onMainChart = on;
    touch();
}

void CFormula::setHideCandles (bool on)
{
    hideCandles = on;
    touch();
}

bool CFormula::isHouseIndicator() const
{
    return groupText == "秋泽指标" || groupText == "指标";
}

FormulaError CFormula::checkSource (const CFormulaMgr* store)
{
    return FuncParser (*this, store).compile();
}

void CFormula::clearCompiled()
{
    instructions.clear();
    variableSlots.clear();
    texts.clear();
    references.clear();
    outputs.clear();
    variableNames.clear();
}

// A copy has its own place in the files: what belongs to the stored record of the original stays there.
std::shared_ptr<CFormula> CFormula::clone() const
{
    std::shared_ptr<CFormula> copy (new CFormula (*this));
    copy->forgetRecord();
    return copy;
}

std::shared_ptr<CFormula> CIndicator::clone() const
{
    auto copy = std::make_shared<CIndicator> (*this);
    copy->forgetRecord();
    copy->indicatorByte = 0;
    return copy;
}

std::shared_ptr<CFormula> CSelector::clone() const
{
    auto copy = std::make_shared<CSelector> (*this);
    copy->forgetRecord();
    return copy;
}

std::shared_ptr<CFormula> CTrader::clone() const
{
    auto copy = std::make_shared<CTrader> (*this);
    copy->forgetRecord();
    return copy;
}

void CFormula::forgetRecord()
{
    keyBlock = {};
    extraTextB.clear();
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
