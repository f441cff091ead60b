// From the fields of the formula editor to a formula in the store.
#include "QZ_Common/CustomArchive.h"
#include "constants/Formulas.h"
#include "formula/FormulaChange.h"
#include "formula/FormulaErrors.h"
#include "formula/Inputs.h"
#include "formula/editor/FormulaEditor.h"

namespace
{
constexpr int typingPauseMilliseconds = 300;

juce::String withoutReturns (const juce::String& text) { return text.removeCharacters ("\r"); }
bool isSameNumber (double a, double b) { return std::abs (a - b) < 1e-6; }

bool hasSameValues (const FormulaParam& a, const FormulaParam& b)
{
    return a.name == b.name && isSameNumber (a.defaultValue, b.defaultValue)
        && isSameNumber (a.minimum, b.minimum) && isSameNumber (a.maximum, b.maximum);
}
bool hasSameValuesAndStep (const FormulaParam& a, const FormulaParam& b) { return hasSameValues (a, b) && isSameNumber (a.stepValue, b.stepValue); }

// The parameters in the rows of the table. Tests of a formula vary each parameter by its step: by 1, if the user has entered none.
std::vector<FormulaParam> toParams (const std::vector<ParamRow>& rows)
{
    std::vector<FormulaParam> params;
    for (const auto& row : rows)
        params.push_back ({ .name = row.name.toStdString(), .defaultValue = (float) row.defaultValue, .minimum = (float) row.minValue,
                            .maximum = (float) row.maxValue, .stepValue = row.step > 0 ? (float) row.step : 1.0f });
    return params;
}

// Parameters from a table without a column for steps keep the steps that they had before.
void takeOverSteps (std::vector<FormulaParam>& params, const std::vector<FormulaParam>& formerParams)
{
    for (auto& param : params)
    {
        const auto formerParam = std::ranges::find (formerParams, param.name, &FormulaParam::name);
        if (formerParam != formerParams.end())
            param.stepValue = formerParam->stepValue;
    }
}

// The settings of the K-line chart list its indicators by name. While the chart's page is closed, a new name has to be entered there.
void renameOnClosedChart (const std::string& formerName, const std::string& name)
{
    const juce::String archive = "k_chart";
    auto chartSettings = UserSettings::getInstance()->getValue (archive);
    for (const auto* listKey : { "MainChart", "SubChart" })
        if (auto* indicators = chartSettings[listKey].getArray())                // the list in chartSettings itself, not a copy
            std::replace (indicators->begin(), indicators->end(), juce::var (juce::String (formerName)), juce::var (juce::String (name)));
    UserSettings::getInstance()->setValue (archive, chartSettings);
}
}

// The user has changed the formula's source. When he pauses, the timer brings the table of parameters up to date.
void CFormulaEditorComponent::sourceChanged()
{
    sourceHasChanged = true;
    testLabel.sourceChanged();
    startTimer (typingPauseMilliseconds);
}

// The user has stopped typing for a moment: the table of parameters follows the formula's source, unless he is typing in the table.
void CFormulaEditorComponent::timerCallback()
{
    stopTimer();
    if (! paramTable.isEditing())
        syncTableWithSource();
}

// The parameters of a formula stand in a table, and most formulas declare them in their source, too. Brings both in line, after the user has changed
// one of them or both.
void CFormulaEditorComponent::syncTableWithSource()
{
    if (! sourceHasChanged && ! tableHasChanged)
        return;
    const auto declaredParams = readInputs (document.getAllContent().toStdString());
    if (! declaredParams)
        return;                                          // The user is still writing a declaration.
    if (sourceHasChanged)
    {
        const auto declaredRows = toRows (*declaredParams);
        paramTable.mergeWithSource (lastDeclaredRows, declaredRows);             // What the user has changed in the table alone stays there.
        lastDeclaredRows = declaredRows;
        sourceHasChanged = false;
    }

    std::vector<ParamRow> tableRows;
    const bool isTableComplete = paramTable.readRows (tableRows);                // Otherwise, he is still writing a row.
    if (tableHasChanged && isTableComplete)
    {
        copyToSource (tableRows, *declaredParams);
        tableHasChanged = false;
    }
}

// Declares the parameters of the table in the formula's source, in place of those that it declares now. A source that declares none stays as it is.
void CFormulaEditorComponent::copyToSource (const std::vector<ParamRow>& tableRows, const std::vector<FormulaParam>& declaredParams)
{
    auto params = toParams (tableRows);
    if (! paramTable.hasStepColumn)
        takeOverSteps (params, declaredParams);
    if (declaredParams.empty() || std::ranges::equal (params, declaredParams, hasSameValuesAndStep))
        return;
    document.applyChanges (juce::String (replaceInputs (document.getAllContent().toStdString(), params)));      // The cursor keeps its place.
    lastDeclaredRows = toRows (params);
    sourceHasChanged = false;                            // The table already has what is new in the source.
}

// What is wrong with the parameters in the table; empty if nothing is.
juce::String CFormulaEditorComponent::checkParams (const std::vector<ParamRow>& rows) const
{
    juce::StringArray namesAbove;
    for (const auto& row : rows)
    {
        const auto numberedParam = "参数"_s + juce::String (namesAbove.size() + 1);
        if (row.defaultValue > row.maxValue)
            return numberedParam + "缺省值超出范围最大！"_s;
        if (row.minValue > row.maxValue)
            return numberedParam + "最小值超出范围最大！"_s;
        if (row.minValue > row.defaultValue)
            return numberedParam + "缺省值超出范围最小！"_s;

        constexpr bool ignoreCase = true;
        const bool isRepeated = namesAbove.contains (row.name, ignoreCase);
        const int nameError = isRepeated ? formula_errors::repeatedName : checkParamName (row.name.toStdString());
        if (nameError != 0)
            return numberedParam + ": " + juce::String (getFormulaMessage (nameError));
        namesAbove.add (row.name);
    }
    return {};
}

juce::String CFormulaEditorComponent::getSource() const { return document.getAllContent().trim(); }

// Makes the draft of the formula from what the user has entered, and compiles it. Returns false if something is wrong, after the user was told what.
bool CFormulaEditorComponent::buildFormula (bool checksName)
{
    const auto nameError = checksName ? findNameError() : juce::String();
    if (nameError.isNotEmpty())
    {
        nameTip.showErrorUnder (nameField, nameError);
        nameField.grabKeyboardFocus();
        return false;
    }

    syncTableWithSource();
    std::vector<ParamRow> rows;
    const bool isTableComplete = paramTable.readRows (rows);
    auto error = isTableComplete ? checkParams (rows) : "请输入合理的参数！"_s;
    if (error.isEmpty() && getSource().isEmpty())
        error = "指标算法为空！"_s;
    if (error.isNotEmpty())
    {
        testLabel.setResult (error);
        return false;
    }

    copyFieldsToDraft (rows);
    const auto compileError = draft->checkSource();
    if (compileError.isError())
    {
        showCompileError (compileError);
        return false;
    }
    testLabel.setResult ({});                            // no error
    return true;
}

void CFormulaEditorComponent::copyFieldsToDraft (const std::vector<ParamRow>& paramRows)
{
    draft->setName (nameField.getText().toStdString());
    draft->setShortcutCode (shortcutField.getText().toStdString());
    draft->setDescription (noteField.getText().toStdString());
    draft->setOnMainChart (isOnMainChart());
    if (hideCandlesBox.isVisible())
        draft->setHideCandles (hideCandlesBox.getToggleState());
    draft->params = toParams (paramRows);
    draft->setSource (getSource().toStdString());
    if (auto* tradingFormula = dynamic_cast<CTrader*> (draft.get()))
        tradingFormula->signalPrice = signalPrices;
}

// Marks the line in which the compiler has found an error, and tells the user what is wrong.
void CFormulaEditorComponent::showCompileError (const FormulaError& error)
{
    // The compiler got the source without the blank lines in front of it. The editor counts them, too.
    const auto text = document.getAllContent();
    const int numBlanksInFront = text.length() - text.trimStart().length();
    const int linesInFront = juce::CodeDocument::Position (document, numBlanksInFront).getLineNumber();
    constexpr int unknownLine = -1;
    const int line = error.line < 0 ? unknownLine : error.line + linesInFront;
    codeEditor.highlightLine (line);
    codeEditor.grabKeyboardFocus();
    testLabel.setResult (formatCompileMessage (line, error.code));
}

// Whether the user would lose anything if the editor closed now. In a new formula, everything that he has entered is a change.
bool CFormulaEditorComponent::hasChanges()
{
    syncTableWithSource();
    std::vector<ParamRow> rows;
    const bool isTableComplete = paramTable.readRows (rows);
    if (! isTableComplete)
        return true;
    if (storedFormula != nullptr)
        return fieldsDifferFrom (*storedFormula);
    return ! nameField.isEmpty() || ! noteField.isEmpty() || document.getNumCharacters() > 0 || ! rows.empty() || signalPrices != SignalPrices {};
}

// Whether the user has entered anything else than what stands in this formula. A row of parameters that he is still typing doesn't count.
bool CFormulaEditorComponent::fieldsDifferFrom (const CFormula& formula) const
{
    std::vector<ParamRow> completeRows;
    paramTable.readRows (completeRows);
    const auto isSameParam = paramTable.hasStepColumn ? hasSameValuesAndStep : hasSameValues;    // Without this column, no step can be changed.
    const auto* tradingFormula = dynamic_cast<const CTrader*> (&formula);
    return nameField.getText() != juce::String (formula.getName())
        || withoutReturns (noteField.getText()) != withoutReturns (juce::String (formula.getDescription()))
        || withoutReturns (getSource()) != withoutReturns (juce::String (formula.getSource()).trim())
        || ! std::ranges::equal (toParams (completeRows), formula.params, isSameParam)
        || (getType() == formula_types::indicator && isOnMainChart() != formula.onMainChart)
        || (hideCandlesBox.isVisible() && hideCandlesBox.getToggleState() != formula.hideCandles)
        || (tradingFormula != nullptr && signalPrices != tradingFormula->signalPrice);
}

void CFormulaEditorComponent::previewOnChart()
{
    if (buildWithoutName() && listener != nullptr)
        listener->previewFormula (draft->clone());
}

// Closes the editor without saving. The listener takes a preview of the draft off the chart.
void CFormulaEditorComponent::discardChanges()
{
    const SafePointer<juce::Component> alive (this);
    if (listener != nullptr)
        listener->editCancelled();
    if (alive != nullptr)
        endDialog (*this, dialogCancel);
}

// Saves the formula and closes the editor. If something is wrong, the user is told what, and the editor stays open.
void CFormulaEditorComponent::saveChanges()
{
    const bool hasNothingToSave = storedFormula != nullptr && ! hasChanges();
    if (hasNothingToSave)
        return discardChanges();
    constexpr bool checksName = true;
    if (! buildFormula (checksName))
        return;

    const SafePointer<juce::Component> alive (this);
    const bool isNew = storedFormula == nullptr;
    const auto failure = isNew ? storeNewFormula() : replaceStoredFormula();
    if (failure.isNotEmpty())
        showTipDialog (TipKind::failure, { .heading = isNew ? "新建失败"_s : "修改失败"_s, .message = failure });
    else if (alive != nullptr)
        endDialog (*this, dialogOk);
}

// Adds the draft to the stored formulas. Returns why this has failed; empty if the formula is saved.
juce::String CFormulaEditorComponent::storeNewFormula()
{
    auto& store = *CFormulaMgr::getInstance();
    FormulaChange transaction (store);
    store.addFormula (draft);
    if (! transaction.save())
        return juce::String (transaction.getFailure());
    if (listener != nullptr)
        listener->formulaAdded (draft);
    if (listener != nullptr)                             // The listener may have been deleted during formulaAdded().
        listener->selectFormula (juce::String (draft->getName()));
    return {};
}

// Called after the user has saved his version of a formula. If the formula came with the program, this may store it again as it was shipped.
void CFormulaEditorComponent::bringBackShippedFormula (const std::string& formerName)
{
    auto& store = *CFormulaMgr::getInstance();
    const auto shipped = store.readShippedFormula (formerName);
    if (shipped == nullptr)
        return;
    const bool isFormerNameFree = draft->getName() != formerName;        // Other formulas may still refer to this name.
    const bool hasUndoneAllChanges = ! fieldsDifferFrom (*shipped) && draft->getGroupText() == shipped->getGroupText();
    if (hasUndoneAllChanges)
        shipped->isCommon = draft->isCommon;             // It takes the place of his version, also among the common formulas.
    if (isFormerNameFree || hasUndoneAllChanges)
        store.addFormula (shipped);
}

// Saves the draft in place of the stored formula. Returns why this has failed; empty if the draft is saved.
juce::String CFormulaEditorComponent::replaceStoredFormula()
{
    auto& store = *CFormulaMgr::getInstance();
    const auto formerName = storedFormula->getName();
    const auto name = draft->getName();
    FormulaChange transaction (store);                   // Unless it is saved, all that follows is taken back.
    const bool isNameFree = store.renameFormula (formerName, name);              // Charts that show the stored formula follow its name.
    if (! isNameFree)
        return "存在同名指标，请修改！"_s;
    draft->isCommon = storedFormula->isCommon;
    store.addFormula (draft);                            // replaces the stored formula, which has the same name now
    bringBackShippedFormula (formerName);                // if it has a new name now, or if the user has undone all his changes to it
    if (! transaction.save())
        return juce::String (transaction.getFailure());
    renameOnClosedChart (formerName, name);
    if (listener != nullptr)
        listener->formulaRenamed (juce::String (name));
    return {};
}
