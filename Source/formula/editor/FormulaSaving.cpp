// From the fields of the formula editor to a formula in the store.
#include "constants/Formulas.h"
#include "formula/FormulaChange.h"
#include "formula/Inputs.h"
#include "formula/editor/FormulaEditor.h"

namespace
{
constexpr int settleMilliseconds = 300;

juce::String withoutReturns (const juce::String& text) { return text.removeCharacters ("\r"); }
bool isSame (double a, double b) { return std::abs (a - b) < 1e-6; }

FormulaParam toParam (const ParamRow& row)
{
    return { row.name.toStdString(), (float) row.defaultValue, (float) row.minValue, (float) row.maxValue, FormulaParam::unset, row.step > 0 ? (float) row.step : 1.0f };
}

bool isSame (const FormulaParam& a, const FormulaParam& b, bool withStep)
{
    return a.name == b.name && isSame (a.defaultValue, b.defaultValue) && isSame (a.minimum, b.minimum) && isSame (a.maximum, b.maximum)
        && (! withStep || isSame (a.stepValue, b.stepValue));
}

bool isSame (const std::vector<FormulaParam>& a, const std::vector<FormulaParam>& b, bool withStep)
{
    return std::equal (a.begin(), a.end(), b.begin(), b.end(), [withStep] (const auto& one, const auto& other) { return isSame (one, other, withStep); });
}
}

// ---------------------------------------------------------------------------------------------------------------------
// Parameters in two places

void CFormulaEditorComponent::sourceChanged()
{
    sourceIsNewer = true;
    startTimer (settleMilliseconds);                     // not at each key
}

void CFormulaEditorComponent::timerCallback()
{
    stopTimer();
    if (! paramTable.isEditing())
        syncParams();
}

void CFormulaEditorComponent::syncParams()
{
    if (tableIsNewer)
        writeParamsToSource();
    else if (sourceIsNewer)
        readParamsFromSource();
}

// What the text declares comes first; parameters that stand in the table alone stay behind it.
void CFormulaEditorComponent::readParamsFromSource()
{
    const auto inputs = readInputs (document.getAllContent().toStdString());
    if (! inputs)
        return;                                          // a declaration is still being written
    sourceIsNewer = false;
    std::vector<ParamRow> rows, former;
    juce::StringArray names;
    for (const auto& param : *inputs)
    {
        names.add (juce::String (param.name));
        rows.push_back ({ names[names.size() - 1], param.defaultValue, param.minimum, param.maximum, param.stepValue });
    }
    const bool isComplete = paramTable.readRows (former);
    if (names.isEmpty() && declared.isEmpty())
        return;
    for (const auto& row : former)
        if (! names.contains (row.name) && ! declared.contains (row.name))
            rows.push_back (row);
    declared = names;
    if (isComplete)
        paramTable.setRows (rows);
}

void CFormulaEditorComponent::writeParamsToSource()
{
    std::vector<ParamRow> rows;
    if (! paramTable.readRows (rows))
        return;                                          // a row is still being written
    tableIsNewer = false;
    const auto source = document.getAllContent().toStdString();
    const auto inputs = readInputs (source);
    if (! inputs || inputs->empty())
        return;

    std::vector<FormulaParam> params;
    declared.clear();
    for (const auto& row : rows)
    {
        params.push_back (toParam (row));
        declared.add (row.name);
        const auto known = std::find_if (inputs->begin(), inputs->end(), [&] (const auto& param) { return param.name == params.back().name; });
        if (getType() != formula_types::trading && known != inputs->end())
            params.back().stepValue = known->stepValue;  // the table doesn't show it
    }
    if (! isSame (params, *inputs, true))
        document.replaceAllContent (juce::String (replaceInputs (source, params)));
    sourceIsNewer = false;
}

// ---------------------------------------------------------------------------------------------------------------------
// Checks

bool CFormulaEditorComponent::fail (const juce::String& message)
{
    testLabel.setResult (message);
    return false;
}

juce::String CFormulaEditorComponent::checkParams (const std::vector<ParamRow>& rows, bool complete) const
{
    if (! complete)
        return "请输入合理的参数！"_s;
    juce::StringArray names;
    for (const auto& row : rows)
    {
        const auto number = "参数"_s + juce::String (names.size() + 1);
        if (row.defaultValue > row.maxValue)
            return number + "缺省值超出范围最大！"_s;
        if (row.minValue > row.maxValue)
            return number + "最小值超出范围最大！"_s;
        if (row.minValue > row.defaultValue)
            return number + "缺省值超出范围最小！"_s;
        constexpr int repeated = 12;
        if (const int code = names.contains (row.name, true) ? repeated : checkParamName (row.name.toStdString()))
            return number + ": " + juce::String (getFormulaMessage (code));
        names.add (row.name);
    }
    return {};
}

juce::String CFormulaEditorComponent::getSource() const { return document.getAllContent().trim(); }

bool CFormulaEditorComponent::buildFormula (bool withName)
{
    if (const auto nameError = findNameError(); withName && nameError.isNotEmpty())
    {
        nameTip.showUnder (nameField, nameError);
        nameField.grabKeyboardFocus();
        return false;
    }
    syncParams();
    std::vector<ParamRow> rows;
    const bool isComplete = paramTable.readRows (rows);
    if (const auto message = checkParams (rows, isComplete); message.isNotEmpty())
        return fail (message);
    const auto source = getSource();
    if (source.isEmpty())
        return fail ("指标算法为空！"_s);

    working->setName (nameField.getText().toStdString());
    working->setShortcutCode (shortcutField.getText().toStdString());
    working->setDescription (noteField.getText().toStdString());
    working->setOnMainChart (isOnMainChart());
    if (hideCandlesBox.isVisible())
        working->setHideCandles (hideCandlesBox.getToggleState());
    working->params.clear();
    for (const auto& row : rows)
        working->params.push_back (toParam (row));
    working->setSource (source.toStdString());
    if (auto* trader = getTrader())
        std::copy (signalPrices.begin(), signalPrices.end(), trader->signalPrice.begin());

    const auto error = working->checkSource();
    if (! error.isError())
    {
        testLabel.setResult ({});
        return true;
    }
    // Blank lines in front of the text aren't stored, but they stand in the editor.
    const auto all = document.getAllContent();
    const auto before = all.substring (0, all.length() - all.trimStart().length());
    const int line = error.line < 0 ? -1 : error.line + before.length() - before.removeCharacters ("\n").length();
    codeEditor.highlightLine (line);
    codeEditor.grabKeyboardFocus();
    return fail (formatCompileMessage (line, error.code));
}

bool CFormulaEditorComponent::hasChanges()
{
    syncParams();
    std::vector<ParamRow> rows;
    const bool isComplete = paramTable.readRows (rows);
    if (stored == nullptr)
        return ! nameField.isEmpty() || ! noteField.isEmpty() || document.getNumCharacters() > 0 || ! isComplete || ! rows.empty() || signalPrices != std::array<int, 4> {};

    std::vector<FormulaParam> params;
    for (const auto& row : rows)
        params.push_back (toParam (row));
    const auto* trader = dynamic_cast<const CTrader*> (stored.get());
    return nameField.getText() != juce::String (stored->getName())
        || withoutReturns (noteField.getText()) != withoutReturns (juce::String (stored->getDescription()))
        || withoutReturns (getSource()) != withoutReturns (juce::String (stored->getSource()).trim())
        || ! isComplete || ! isSame (params, stored->params, getType() == formula_types::trading)
        || (getType() == 0 && isOnMainChart() != stored->onMainChart)
        || (hideCandlesBox.isVisible() && hideCandlesBox.getToggleState() != stored->hideCandles)
        || (trader != nullptr && ! std::equal (signalPrices.begin(), signalPrices.end(), trader->signalPrice.begin()));
}

// ---------------------------------------------------------------------------------------------------------------------
// What becomes of it

void CFormulaEditorComponent::previewOnChart()
{
    if (buildFormula (false) && listener != nullptr)
        listener->previewFormula (working->clone());
}

void CFormulaEditorComponent::discardChanges()
{
    const SafePointer<juce::Component> alive (this);
    if (listener != nullptr)
        listener->editCancelled();
    if (alive != nullptr)
        endDialog (*this, dialogCancel);
}

void CFormulaEditorComponent::saveChanges()
{
    if (stored != nullptr && ! hasChanges())
        return discardChanges();                         // a preview may still show what has been taken back
    const SafePointer<juce::Component> alive (this);
    if (buildFormula (true) && (stored != nullptr ? saveChanged() : saveNew()) && alive != nullptr)
        endDialog (*this, dialogOk);
}

bool CFormulaEditorComponent::saveNew()
{
    auto& store = *CFormulaMgr::getInstance();
    FormulaChange change (store);
    store.addFormula (working);
    if (! change.save())
    {
        showTipDialog (TipKind::failure, { .heading = "新建失败"_s, .message = "saveFormula failed" });
        return false;
    }
    const auto name = juce::String (working->getName());
    if (listener != nullptr)
        listener->formulaAdded (working);
    if (listener != nullptr)
        listener->selectFormula (name);
    return true;
}

// Panes that show the formula follow its new name; then the finished one takes its place.
bool CFormulaEditorComponent::saveChanged()
{
    auto& store = *CFormulaMgr::getInstance();
    const auto formerName = stored->getName(), name = working->getName();
    FormulaChange change (store);
    const auto shipped = formerName != name ? store.readShippedFormula (formerName) : nullptr;
    const bool isRenamed = store.renameFormula (formerName, name);
    working->isCommon = stored->isCommon;
    store.addFormula (working);
    if (shipped != nullptr)
        store.addFormula (shipped);                      // others may refer to it
    if (! isRenamed || ! change.save())
    {
        showTipDialog (TipKind::failure, { .heading = "修改失败"_s, .message = "saveFormula failed" });
        return false;
    }
    if (listener != nullptr)
        listener->formulaRenamed (juce::String (name));
    return true;
}
