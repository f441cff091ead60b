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

bool isSameText (const juce::String& a, const juce::String& b) { return a.removeCharacters ("\r") == b.removeCharacters ("\r"); }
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

// Gives parameters the test steps of those with the same names.
void copySteps (const std::vector<FormulaParam>& paramsWithSteps, std::vector<FormulaParam>& params)
{
    for (auto& param : params)
    {
        const auto sameParam = std::ranges::find (paramsWithSteps, param.name, &FormulaParam::name);
        if (sameParam != paramsWithSteps.end())
            param.stepValue = sameParam->stepValue;
    }
}

// Whether a formula's source declares parameters, but not as they are in the table.
bool isSourceOutdated (const std::vector<FormulaParam>& paramsInSource, const std::vector<FormulaParam>& paramsInTable)
{
    return ! paramsInSource.empty() && ! std::ranges::equal (paramsInTable, paramsInSource, hasSameValuesAndStep);
}

// Renames an indicator in the saved settings of the chart.
void renameInChartSettings (const juce::var& formerName, const juce::var& newName)
{
    const juce::String chart = "k_chart";
    auto settings = UserSettings::getInstance()->getValue (chart);
    for (const auto* list : { "MainChart", "SubChart" })
        if (auto* indicators = settings[list].getArray())
            std::replace (indicators->begin(), indicators->end(), formerName, newName);
    UserSettings::getInstance()->setValue (chart, settings);
}
}

// The user has changed the formula's source. When he pauses, the timer brings the table of parameters up to date.
void CFormulaEditorComponent::sourceChanged()
{
    hasSourceChanged = true;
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

// A formula's parameters (numbers that users can set) stand both in its source and in a table beside it. After the user
// has changed them in one of these places, this copies the changes to the other.
void CFormulaEditorComponent::syncTableWithSource()
{
    if (! hasSourceChanged && ! hasTableChanged)
        return;

    // There is no result while the user is still typing a parameter into the source.
    const auto paramsInSource = readInputs (document.getAllContent().toStdString());
    if (! paramsInSource)
        return;

    // Copy the source's changes to the table. If the user has changed the same parameter in both places, this replaces
    // what he has typed into the table, so the source wins.
    if (hasSourceChanged)
        copyChangesToTable (*paramsInSource);

    // Copy to the source what he has changed only in the table.
    if (hasTableChanged)
        copyChangesToSource (*paramsInSource);
}

// The user can change the parameters of a formula in its text (source) and in a table. This copies to the table what he
// has changed in the source.
void CFormulaEditorComponent::copyChangesToTable (const std::vector<FormulaParam>& paramsInSource)
{
    // The table compares the parameters that the source declared before with those that it declares now. It updates
    // only the parameters that differ, because he may have changed the others in the table.
    const auto declaredRows = toRows (paramsInSource);
    paramTable.updateFromSource (lastDeclaredRows, declaredRows);
    lastDeclaredRows = declaredRows;
    hasSourceChanged = false;
}

// After the user has changed a formula's parameters in their table, this changes them in the formula's source, too.
void CFormulaEditorComponent::copyChangesToSource (const std::vector<FormulaParam>& paramsInSource)
{
    std::vector<ParamRow> rows;
    const bool areRowsComplete = paramTable.readRows (rows);
    if (! areRowsComplete)
        return;

    // The table of some formulas doesn't show the parameters' steps, by which tests vary them.
    auto paramsInTable = toParams (rows);
    if (! paramTable.hasStepColumn)
        copySteps (/*from*/ paramsInSource, /*to*/ paramsInTable);

    if (isSourceOutdated (paramsInSource, paramsInTable))
        declareInSource (paramsInTable);
    hasTableChanged = false;
}

// The user can change a formula's parameters in a table, or in its source, where they are declared. After a change in
// the table, this replaces them in the source.
void CFormulaEditorComponent::declareInSource (const std::vector<FormulaParam>& params)
{
    // Changes only what differs, so that the user's cursor keeps its place.
    document.applyChanges (juce::String (replaceInputs (document.getAllContent().toStdString(), params)));

    // The document has reported this change as if the user had typed it. But the table already has these parameters, so
    // nothing needs to be copied back.
    lastDeclaredRows = toRows (params);
    hasSourceChanged = false;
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

// Marks the line in which the compiler has found an error, and tells the user what is wrong. The compiler counts from the first line with text.
void CFormulaEditorComponent::showCompileError (const FormulaError& error)
{
    const auto text = document.getAllContent();
    const int startOfText = text.length() - text.trimStart().length();
    const int firstLineWithText = juce::CodeDocument::Position (document, startOfText).getLineNumber();
    constexpr int unknownLine = -1;
    const int line = error.line < 0 ? unknownLine : firstLineWithText + error.line;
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

// Whether the user has entered anything else than what stands in this formula.
bool CFormulaEditorComponent::fieldsDifferFrom (const CFormula& formula) const
{
    const auto* tradingFormula = dynamic_cast<const CTrader*> (&formula);
    const bool hasChangedPrices = tradingFormula != nullptr && signalPrices != tradingFormula->signalPrice;
    const bool hasChangedPlace = getType() == formula_types::indicator && isOnMainChart() != formula.onMainChart;
    const bool hasChangedCandles = hideCandlesBox.isVisible() && hideCandlesBox.getToggleState() != formula.hideCandles;
    return hasChangedPrices || hasChangedPlace || hasChangedCandles || paramsDifferFrom (formula)
        || nameField.getText() != juce::String (formula.getName())
        || ! isSameText (noteField.getText(), juce::String (formula.getDescription()))
        || ! isSameText (getSource(), juce::String (formula.getSource()).trim());
}

bool CFormulaEditorComponent::paramsDifferFrom (const CFormula& formula) const
{
    std::vector<ParamRow> rows;
    paramTable.readRows (rows);
    const auto isSameParam = paramTable.hasStepColumn ? hasSameValuesAndStep : hasSameValues;
    return ! std::ranges::equal (toParams (rows), formula.params, isSameParam);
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
        return discardChanges();                         // closes the editor, and ends a preview on the chart
    if (! buildFormula (/*checksName*/ true))
        return;

    const SafePointer<juce::Component> alive (this);     // Other windows learn of the saved formula, and may close the editor.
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

// The user has changed a formula, and his version (`draft`) has replaced it. If the formula came with the program, its
// original (`shipped`) returns in two cases: if his version equals the original, or if his version has a new name.
void CFormulaEditorComponent::bringBackShippedFormula (const std::string& formerName)
{
    auto& store = *CFormulaMgr::getInstance();

    // This is null if the formula didn't come with the program.
    const auto shipped = store.readShippedFormula (formerName);
    if (shipped == nullptr)
        return;

    // If the user's version equals the original, the original replaces it. A favourite (common formula) stays one.
    const bool equalsOriginal = ! fieldsDifferFrom (*shipped) && draft->getGroupText() == shipped->getGroupText();
    if (equalsOriginal)
    {
        shipped->isCommon = draft->isCommon;
        store.addFormula (shipped);
        return;
    }

    // Other formulas may use the former name. If the user's version has a new one, the original is stored beside it.
    const bool isRenamed = draft->getName() != formerName;
    if (isRenamed)
        store.addFormula (shipped);
}

// Replaces a stored formula by the user's changed version (`draft`). If this fails, all stays as it was. Returns the
// reason then, and else an empty text.
juce::String CFormulaEditorComponent::replaceStoredFormula()
{
    auto& store = *CFormulaMgr::getInstance();
    const auto formerName = storedFormula->getName(), newName = draft->getName();

    // If the transaction isn't saved, it takes back all that follows.
    FormulaChange transaction (store);
    if (! store.renameFormula (formerName, newName))
        return "存在同名指标，请修改！"_s;

    // If the formula is in the user's list of common formulas, his favourites, it stays there.
    draft->isCommon = storedFormula->isCommon;

    // The stored formula has the new name now, so the draft replaces it.
    store.addFormula (draft);

    // If the user has changed a formula that came with the program, the original returns in two cases: his version has
    // a new name, so that both can be stored, or his version equals the original again.
    bringBackShippedFormula (formerName);
    if (! transaction.save())
        return juce::String (transaction.getFailure());

    // The settings of the chart name the formulas that it shows.
    renameInChartSettings (juce::String (formerName), juce::String (newName));
    if (listener != nullptr)
        listener->formulaRenamed (juce::String (newName));
    return {};
}
