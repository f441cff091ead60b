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

FormulaParam toParam (const ParamRow& row)
{
    return { row.name.toStdString(), (float) row.defaultValue, (float) row.minValue, (float) row.maxValue,
             FormulaParam::unset, row.step > 0 ? (float) row.step : 1.0f };
}

bool isSame (const FormulaParam& a, const FormulaParam& b, bool withStep)
{
    return a.name == b.name && isSame (a.defaultValue, b.defaultValue) && isSame (a.minimum, b.minimum) && isSame (a.maximum, b.maximum)
        && (! withStep || isSame (a.stepValue, b.stepValue));
}

bool isSame (const std::vector<FormulaParam>& a, const std::vector<FormulaParam>& b, bool withStep)
{
    return std::equal (a.begin(), a.end(), b.begin(), b.end(), [withStep] (const auto& one, const auto& other)
    {
        return isSame (one, other, withStep);
    });
}

// The settings of the K-line chart list its indicators by name. While the chart's page is closed, a new name has to be entered there.
void renameOnClosedChart (const std::string& formerName, const std::string& name)
{
    const juce::String archive = "k_chart";
    const auto chart = CustomMgr::getInstance()->getValue (archive);
    for (const auto* key : { "MainChart", "SubChart" })
        if (auto* names = chart[key].getArray())
            std::replace (names->begin(), names->end(), juce::var (juce::String (formerName)), juce::var (juce::String (name)));
    CustomMgr::getInstance()->setValue (archive, chart);
}
}

// ---------------------------------------------------------------------------------------------------------------------
// Parameters in two places

void CFormulaEditorComponent::sourceChanged()
{
    sourceIsNewer = true;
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

// The parameters stand in the table and mostly also in the formula's text. Changes in the text are taken over into the table first, then those
// in the table into the text. While one of them can't be read, because the user is still typing there, nothing is taken from it.
void CFormulaEditorComponent::syncParams()
{
    if (! sourceIsNewer && ! tableIsNewer)
        return;
    const auto source = document.getAllContent().toStdString();
    const auto inputs = readInputs (source);
    if (! inputs)
        return;
    if (sourceIsNewer)
    {
        const auto former = std::exchange (declared, toRows (*inputs));
        paramTable.mergeWithSource (former, declared);
        sourceIsNewer = false;
    }

    std::vector<ParamRow> rows;
    if (! tableIsNewer || ! paramTable.readRows (rows))
        return;
    tableIsNewer = false;
    std::vector<FormulaParam> params;
    for (const auto& row : rows)
    {
        params.push_back (toParam (row));
        const auto known = std::find_if (inputs->begin(), inputs->end(), [&] (const auto& param) { return param.name == params.back().name; });
        if (getType() != formula_types::trading && known != inputs->end())
            params.back().stepValue = known->stepValue;  // the table doesn't show it
    }
    constexpr bool withStep = true;
    const bool sourceDeclaresParams = ! inputs->empty();
    if (! sourceDeclaresParams || isSame (params, *inputs, withStep))
        return;
    document.applyChanges (juce::String (replaceInputs (source, params)));       // the cursor stays where it is in the text
    declared = toRows (params);
    sourceIsNewer = false;
}

// ---------------------------------------------------------------------------------------------------------------------
// Checks

bool CFormulaEditorComponent::fail (const juce::String& message)
{
    testLabel.setResult (message);
    return false;
}

// What is wrong with the parameters in the table; empty if nothing is.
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
        if (const int code = names.contains (row.name, true) ? formula_errors::repeatedName : checkParamName (row.name.toStdString()))
            return number + ": " + juce::String (getFormulaMessage (code));
        names.add (row.name);
    }
    return {};
}

juce::String CFormulaEditorComponent::getSource() const { return document.getAllContent().trim(); }

// Takes the fields over into the formula `working` and compiles it. If something is wrong, the user is told, and the result is false.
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
    // The compiler doesn't get the blank lines in front of the text. To find the faulty line in the editor, they are counted, too.
    const auto all = document.getAllContent();
    const auto blanksInFront = all.substring (0, all.length() - all.trimStart().length());
    const int linesInFront = blanksInFront.length() - blanksInFront.removeCharacters ("\n").length();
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
    const bool isComplete = paramTable.readRows (rows);
    if (stored == nullptr)
        return ! nameField.isEmpty() || ! noteField.isEmpty() || document.getNumCharacters() > 0
            || ! isComplete || ! rows.empty() || signalPrices != std::array<int, 4> {};

    return ! isComplete || differsFrom (*stored);
}

bool CFormulaEditorComponent::differsFrom (const CFormula& formula) const
{
    std::vector<ParamRow> rows;
    paramTable.readRows (rows);
    std::vector<FormulaParam> params;
    for (const auto& row : rows)
        params.push_back (toParam (row));
    const auto* trader = dynamic_cast<const CTrader*> (&formula);
    return nameField.getText() != juce::String (formula.getName())
        || withoutReturns (noteField.getText()) != withoutReturns (juce::String (formula.getDescription()))
        || withoutReturns (getSource()) != withoutReturns (juce::String (formula.getSource()).trim())
        || ! isSame (params, formula.params, getType() == formula_types::trading)
        || (getType() == formula_types::indicator && isOnMainChart() != formula.onMainChart)
        || (hideCandlesBox.isVisible() && hideCandlesBox.getToggleState() != formula.hideCandles)
        || (trader != nullptr && ! std::equal (signalPrices.begin(), signalPrices.end(), trader->signalPrice.begin()));
}

// ---------------------------------------------------------------------------------------------------------------------
// What becomes of the edited formula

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
        showTipDialog (TipKind::failure, { .heading = "新建失败"_s, .message = juce::String (change.getFailure()) });
        return false;
    }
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
    const auto formerName = stored->getName(), name = working->getName();
    FormulaChange change (store);
    const auto shipped = store.readShippedFormula (formerName);
    const bool isAsShipped = shipped != nullptr && ! differsFrom (*shipped) && working->getGroupText() == shipped->getGroupText();
    const bool isNameFree = store.renameFormula (formerName, name);
    working->isCommon = stored->isCommon;
    store.addFormula (working);
    if (isAsShipped)
        shipped->isCommon = stored->isCommon;

    // If the user has undone all his changes to a shipped formula, the shipped one replaces his version. It also comes back if he has given
    // his version another name: other formulas may refer to the old name.
    const bool isShippedNameFree = shipped != nullptr && formerName != name;
    if (isAsShipped || isShippedNameFree)
        store.addFormula (shipped);
    if (! isNameFree || ! change.save())
    {
        showTipDialog (TipKind::failure, { .heading = "修改失败"_s, .message = isNameFree ? juce::String (change.getFailure()) : "存在同名指标，请修改！"_s });
        return false;
    }
    renameOnClosedChart (formerName, name);
    if (listener != nullptr)
        listener->formulaRenamed (juce::String (name));
    return true;
}
