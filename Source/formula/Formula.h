// A formula: its text, parameters, compiled program and place among the others.
#pragma once

#include "constants/Formulas.h"
#include "formula/Instruction.h"
#include "formula/Results.h"

#include <cfloat>

class ArchiveReader;
class ArchiveWriter;
class CFormulaMgr;

// One INPUT parameter. -FLT_MAX: not set.
struct FormulaParam
{
    static constexpr float unset = -FLT_MAX;
    std::string name;
    float defaultValue = unset;
    float minimum = unset;
    float maximum = unset;
    float userValue = unset;                          // chosen by the user
    float stepValue = unset;                          // of parameter tests

    float getValue() const { return userValue == unset ? defaultValue : userValue; }      // NOLINT: exact marker
};

// The first error of a text. Line and column count from 0.
struct FormulaError
{
    int code = 0;                                     // 0: compiled. getFormulaMessage has the texts
    int line = -1;
    int column = -1;
    bool isError() const { return code != 0; }
};

std::string getFormulaMessage (int code);             // see FormulaErrors.h

// Formulas are changed on the message thread. Running one doesn't change it, so several threads may run it.
class CFormula
{
public:
    explicit CFormula (int type = formula_types::candleColours) : formulaType (type), categoryId (type) {}
    virtual ~CFormula() = default;

    std::string getName() const { return name; }
    std::string getGroupText() const { return groupText; }
    std::string getDescription() const { return description; }
    std::string getSource() const { return source; }
    std::string getInitials();                        // made from the name when there are none

    // Each marks the formula as the user's and as changed.
    void setName (const std::string& newName) { change (name, newName); }
    void setShortcutCode (const std::string& initials) { change (shortcutCode, initials); }
    void setDescription (const std::string& text) { change (description, text); }
    void setSource (const std::string& text) { change (source, text); }
    void setGroupText (const std::string& text);
    void setOnMainChart (bool on) { change (onMainChart, on); }
    void setHideCandles (bool on) { change (hideCandles, on); }
    void touch();
    void updateCategory() { categoryId = isHouseIndicator() ? formula_types::house : formulaType; }

    bool isHouseIndicator() const { return groupText == "秋泽指标" || groupText == "指标"; }        // belongs to the program's own services

    // Compiles the source. After an error the formula has no program.
    FormulaError checkSource (const CFormulaMgr* store = nullptr);      // where references are looked up; null: the program's

    // A copy of the same class, for editing or for another thread.
    virtual std::shared_ptr<CFormula> clone() const;

    int formulaType;                                  // of formula_types
    int categoryId;                                   // in the manager's trees: the type, or house
    std::vector<FormulaParam> params;                 // at most 16
    bool isSystem = false;                            // shipped and never changed
    bool isCommon = false;                            // in the user's list of common formulas
    bool changed = false;
    bool onMainChart = false;                         // drawn over the candles
    bool hideCandles = false;
    int64_t modifiedTime = 0;                         // seconds since 1970
    std::string extraTextA, extraTextB, keyText;

    // What the compiler makes. Descriptions of the outputs stand in the order in which a run delivers them.
    enum UsageFlag : uint16_t { dayOnly = 0x10, usesVolume = 0x20, usesTicks = 0x40, usesOtherSecurity = 0x80, usesBreadth = 0x100 };
    struct Output : OutputAttributes { int kind = 0; };

    std::vector<Instruction> instructions;
    static constexpr int32_t intermediateSlot = 0x10000;
    std::vector<int32_t> variableSlots;               // one per variable: ordinal among the outputs, or among all others | intermediateSlot
    std::vector<std::string> texts;                   // literals of the source
    std::vector<ReferenceRecord> references;
    std::vector<Output> outputs;
    std::string variableNames;                        // intermediate variables, each followed by the byte 0xff
    uint16_t usageFlags = 0;

    void clearCompiled();

    virtual void save (ArchiveWriter& archive) const;
    virtual void load (ArchiveReader& archive);

protected:
    CFormula (const CFormula&) = default;
    CFormula& operator= (const CFormula&) = delete;

    // Copies a formula without its key and its second extra text, which belong only to the original.
    template <typename Formula> static std::shared_ptr<Formula> copyWithoutKey (const Formula& original)
    {
        std::shared_ptr<Formula> copy (new Formula (original));
        copy->keyBlock = {};
        copy->extraTextB.clear();
        return copy;
    }

private:
    template <typename T> void change (T& member, const T& value)
    {
        member = value;
        touch();
    }
    std::string deriveFieldKey() const;
    void saveEnciphered (ArchiveWriter& archive, const std::string& value) const;
    std::string loadEnciphered (ArchiveReader& archive) const;

    std::string name, shortcutCode, groupText, description, source;

    // Stored words that nothing here interprets.
    uint32_t recordHead = 0, attrA = 0, attrC = 0, attrD = 0;
    uint16_t attrB = 0;
    std::array<uint8_t, 20> keyBlock {};
};

class CIndicator : public CFormula
{
public:
    CIndicator() : CFormula (formula_types::indicator) {}
    std::shared_ptr<CFormula> clone() const override;
    void save (ArchiveWriter& archive) const override;
    void load (ArchiveReader& archive) override;

    std::vector<float> refLineValues;                 // horizontal lines of the pane

private:
    uint8_t indicatorByte = 0;
};

class CSelector : public CFormula
{
public:
    CSelector() : CFormula (formula_types::selection) { onMainChart = true; }
    std::shared_ptr<CFormula> clone() const override;
};

int tradeSignalIndex (const std::string& signal);     // 0 to 3; 0 for every other text

struct CTradeStopSet { int32_t stopA = 0, stopB = 0, stopC = 0; };

class CTrader : public CFormula
{
public:
    CTrader() : CFormula (formula_types::trading) { onMainChart = true; }
    std::shared_ptr<CFormula> clone() const override;
    void save (ArchiveWriter& archive) const override;
    void load (ArchiveReader& archive) override;

    int getSignalPrice (const std::string& signal) const { return signalPrice[static_cast<size_t> (tradeSignalIndex (signal))]; }
    int getSignalColour (const std::string& signal) const { return signalColour[static_cast<size_t> (tradeSignalIndex (signal))]; }

    // In the order ENTERLONG, EXITLONG, ENTERSHORT, EXITSHORT.
    std::array<int32_t, 4> signalPrice { 5, 5, 5, 5 };                                // 0 to 9 of the editor's list
    std::array<int32_t, 4> signalColour { 0x0000ff, 0x00ff00, 0xff00ff, 0xff0000 };   // 0xBBGGRR
    CTradeStopSet stopSet;
};

std::shared_ptr<CFormula> makeFormula (int type);     // null outside 0 to 3
