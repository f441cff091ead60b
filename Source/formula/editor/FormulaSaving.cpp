// From the fields of the formula editor to a formula in the store.
#include "QZ_Common/CustomArchive.h"
#include "constants/Formulas.h"
#include "formula/FormulaChange.h"
#include "formula/FormulaErrors.h"
#include "formula/Inputs.h"
#include "formula/editor/FormulaEditor.h"

namespace
{
constexpr int settleMilliseconds = 300;

juce::String withoutReturns (const juce::String& text) { return text.removeCharacters ("\r"); }
bool isSame (double a, double b) { return std::abs (a - b) < 1e-6; }

std::vector<FormulaParam> toParams (const std::vector<ParamRow>& rows)
{
    std::vector<FormulaParam> params;
    for (const auto& row : rows)
        params.push_back ({ .name = row.name.toStdString(), .defaultValue = (float) row.defaultValue, .minimum = (float) row.minValue,
                            .maximum = (float) row.maxValue, .stepValue = row.step > 0 ? (float) row.step : 1.0f });
    return params;
}

bool isSame (const std::vector<FormulaParam>& a, const std::vector<FormulaParam>& b, bool withStep)
{
    return std::ranges::equal (a, b, [withStep] (const FormulaParam& one, const FormulaParam& other)
    {
        return one.name == other.name && isSame (one.defaultValue, other.defaultValue) && isSame (one.minimum, other.minimum)
            && isSame (one.maximum, other.maximum) && (! withStep || isSame (one.stepValue, other.stepValue));
    });
}

// The settings of the K-line chart list its indicators by name. While the chart's page is closed, a new name has to be entered there.
void renameOnClosedChart (const std::string& formerName, const std::string& name)
{
    const juce::String archive = "k_chart";
    const auto chart = UserSettings::getInstance()->getValue (archive);
    for (const auto* key : { "MainChart", "SubChart" })
        if (auto* names = chart[key].getArray())
            std::replace (names->begin(), names->end(), juce::var (juce::String (formerName)), juce::var (juce::String (name)));
    UserSettings::getInstance()->setValue (archive, chart);
}

// Tells the user why the formula wasn't saved. Always returns false.
bool tellFailure (const juce::String& heading, const juce::String& reason)
{
    showTipDialog (TipKind::failure, { .heading = heading, .message = reason });
    return false;
}
}

void CFormulaEditorComponent::sourceChanged()
{
    sourceHasChanged = true;
    testLabel.textChanged();
    startTimer (settleMilliseconds);                     // the parameters follow when the typing rests, not at each key
}

// The user has stopped typing for a moment: the parameter table follows the text, unless he is typing in the table.
void CFormulaEditorComponent::timerCallback()
{
    stopTimer();
    if (! paramTable.isEditing())
        syncParams();
}

// Parameters stand in the table, and most formulas declare them in their text, too. What the user has changed in one place is copied to the other:
// first from the text into the table, then back.
void CFormulaEditorComponent::syncParams()
{
    if (! sourceHasChanged && ! tableHasChanged)
        return;
    const auto declaredParams = readInputs (document.getAllContent().toStdString());
    if (! declaredParams)
        return;                                          // the user is still writing them
    if (sourceHasChanged)
        copyParamsToTable (*declaredParams);
    if (tableHasChanged)
        copyParamsToSource (*declaredParams);
}

// The table takes over the parameters that the user has changed in the formula's text.
void CFormulaEditorComponent::copyParamsToTable (const std::vector<FormulaParam>& declaredParams)
{
    const auto formerParams = sourceParams;
    sourceParams = toRows (declaredParams);
    paramTable.mergeWithSource (formerParams, sourceParams);
    sourceHasChanged = false;
}

// Replaces the parameters that the formula's text declares with those in the table. A text without such a declaration stays as it is.
void CFormulaEditorComponent::copyParamsToSource (const std::vector<FormulaParam>& declaredParams)
{
    std::vector<ParamRow> rows;
    if (! paramTable.readRows (rows))
        return;                                          // the user is still writing a row
    tableHasChanged = false;
    auto params = toParams (rows);
    const bool hasStepsInTable = getType() == formula_types::trading;            // other formulas keep the steps that their text declares
    for (auto& param : params)
    {
        const auto declared = std::ranges::find (declaredParams, param.name, &FormulaParam::name);
        if (! hasStepsInTable && declared != declaredParams.end())
            param.stepValue = declared->stepValue;
    }
    constexpr bool withStep = true;
    if (declaredParams.empty() || isSame (params, declaredParams, withStep))
        return;
    document.applyChanges (juce::String (replaceInputs (document.getAllContent().toStdString(), params)));      // keeps the cursor's place
    sourceParams = toRows (params);
    sourceHasChanged = false;                            // the table has this change already
}

bool CFormulaEditorComponent::fail (const juce::String& message)
{
    testLabel.setResult (message);
    return false;
}

// What is wrong with the parameters in the table; empty if nothing is.
juce::String CFormulaEditorComponent::checkParams (const std::vector<ParamRow>& rows) const
{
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

        constexpr bool ignoreCase = true;
        const int nameError = names.contains (row.name, ignoreCase) ? formula_errors::repeatedName : checkParamName (row.name.toStdString());
        if (nameError != 0)
            return number + ": " + juce::String (getFormulaMessage (nameError));
        names.add (row.name);
    }
    return {};
}

juce::String CFormulaEditorComponent::getSource() const { return document.getAllContent().trim(); }

// Takes the fields over into the formula `working` and compiles it. If something is wrong, the user is told, and the result is false.
bool CFormulaEditorComponent::buildFormula (bool withName)
{
    const auto nameError = withName ? findNameError() : juce::String();
    if (nameError.isNotEmpty())
    {
        nameTip.showUnder (nameField, nameError);
        nameField.grabKeyboardFocus();
        return false;
    }

    syncParams();
    std::vector<ParamRow> rows;
    if (! paramTable.readRows (rows))
        return fail ("请输入合理的参数！"_s);
    const auto paramError = checkParams (rows);
    if (paramError.isNotEmpty())
        return fail (paramError);
    if (getSource().isEmpty())
        return fail ("指标算法为空！"_s);

    copyFieldsToFormula (rows);
    const auto compileError = working->checkSource();
    if (compileError.isError())
        return failAtLine (compileError);
    testLabel.setResult ({});
    return true;
}

void CFormulaEditorComponent::copyFieldsToFormula (const std::vector<ParamRow>& paramRows)
{
    working->setName (nameField.getText().toStdString());
    working->setShortcutCode (shortcutField.getText().toStdString());
    working->setDescription (noteField.getText().toStdString());
    working->setOnMainChart (isOnMainChart());
    if (hideCandlesBox.isVisible())
        working->setHideCandles (hideCandlesBox.getToggleState());
    working->params = toParams (paramRows);
    working->setSource (getSource().toStdString());
    if (auto* trader = dynamic_cast<CTrader*> (working.get()))
        trader->signalPrice = signalPrices;
}

// Marks the line in which the compiler has found a fault, and tells the user what is wrong with it. Always returns false.
bool CFormulaEditorComponent::failAtLine (const FormulaError& error)
{
    // The compiler got the text without the blank lines in front of it. The editor counts them, too.
    const auto text = document.getAllContent();
    const int numBlanksInFront = text.length() - text.trimStart().length();
    const int linesInFront = juce::CodeDocument::Position (document, numBlanksInFront).getLineNumber();
    constexpr int unknownLine = -1;
    const int line = error.line < 0 ? unknownLine : error.line + linesInFront;
    codeEditor.highlightLine (line);
    codeEditor.grabKeyboardFocus();
    return fail (formatCompileMessage (line, error.code));
}

// In a new formula, everything that the user has entered is a change.
bool CFormulaEditorComponent::hasChanges()
{
    syncParams();
    std::vector<ParamRow> rows;
    if (! paramTable.readRows (rows))
        return true;                                     // he is still writing a row
    if (stored != nullptr)
        return differsFrom (*stored);
    return ! nameField.isEmpty() || ! noteField.isEmpty() || document.getNumCharacters() > 0 || ! rows.empty() || signalPrices != SignalPrices {};
}

bool CFormulaEditorComponent::differsFrom (const CFormula& formula) const
{
    std::vector<ParamRow> rows;
    paramTable.readRows (rows);
    const bool withStep = getType() == formula_types::trading;
    const auto* trader = dynamic_cast<const CTrader*> (&formula);
    return nameField.getText() != juce::String (formula.getName())
        || withoutReturns (noteField.getText()) != withoutReturns (juce::String (formula.getDescription()))
        || withoutReturns (getSource()) != withoutReturns (juce::String (formula.getSource()).trim())
        || ! isSame (toParams (rows), formula.params, withStep)
        || (getType() == formula_types::indicator && isOnMainChart() != formula.onMainChart)
        || (hideCandlesBox.isVisible() && hideCandlesBox.getToggleState() != formula.hideCandles)
        || (trader != nullptr && signalPrices != trader->signalPrice);
}

void CFormulaEditorComponent::previewOnChart()
{
    if (buildWithoutName() && listener != nullptr)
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
    // The user may have previewed a change on the chart and then undone it. Discarding also removes the preview.
    if (stored != nullptr && ! hasChanges())
        return discardChanges();
    constexpr bool withName = true;
    if (! buildFormula (withName))
        return;
    const SafePointer<juce::Component> alive (this);
    const bool isSaved = stored != nullptr ? saveChanged() : saveNew();
    if (isSaved && alive != nullptr)
        endDialog (*this, dialogOk);
}

bool CFormulaEditorComponent::saveNew()
{
    auto& store = *CFormulaMgr::getInstance();
    FormulaChange change (store);
    store.addFormula (working);
    if (! change.save())
        return tellFailure ("新建失败"_s, juce::String (change.getFailure()));
    const auto name = juce::String (working->getName());
    if (listener != nullptr)
        listener->formulaAdded (working);
    if (listener != nullptr)                             // the listener may have been deleted during the call above
        listener->selectFormula (name);
    return true;
}

// Saves the edited copy `working` in place of the formula `stored`. Charts hold `stored`, so it gets the new name, too.
bool CFormulaEditorComponent::saveChanged()
{
    auto& store = *CFormulaMgr::getInstance();
    const auto formerName = stored->getName();
    const auto name = working->getName();
    FormulaChange change (store);
    if (! store.renameFormula (formerName, name))
        return tellFailure ("修改失败"_s, "存在同名指标，请修改！"_s);

    // If the user has undone all his changes to a shipped formula, the formula is stored as it was shipped.
    const auto shipped = store.readShippedFormula (formerName);
    const bool isAsShipped = shipped != nullptr && ! differsFrom (*shipped) && working->getGroupText() == shipped->getGroupText();
    const auto saved = isAsShipped ? shipped : working;
    saved->isCommon = stored->isCommon;
    store.addFormula (saved);

    // If he has given a shipped formula another name, the shipped one comes back under the old name: other formulas may refer to that name.
    if (shipped != nullptr && formerName != name)
        store.addFormula (shipped);

    if (! change.save())
        return tellFailure ("修改失败"_s, juce::String (change.getFailure()));
    renameOnClosedChart (formerName, name);
    if (listener != nullptr)
        listener->formulaRenamed (juce::String (name));
    return true;
}
