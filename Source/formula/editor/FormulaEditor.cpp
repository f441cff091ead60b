#include "formula/editor/FormulaEditor.h"

#include "constants/Formulas.h"
#include "formula/FormulaStore.h"
#include "formula/Text.h"
#include "formula/editor/FormulaManager.h"
#include "formula/editor/InsertFunction.h"
#include "widgets/Fonts.h"

namespace
{
constexpr int noteLength = 1000;
constexpr int margin = 20, gap = 10, rowHeight = 30, fieldLeft = 86, tableWidth = 260, sourceLeft = 290;

// A chart may ask for the editor with an older version of a formula. The user shall edit the version that is stored now.
std::shared_ptr<CFormula> findStoredVersion (const std::shared_ptr<CFormula>& formula)
{
    const auto stored = formula != nullptr ? CFormulaMgr::getInstance()->getFormula (formula->getName()) : nullptr;
    return stored != nullptr ? stored : formula;
}

// The formula on which the user works: a copy of the stored formula, or a new one.
std::shared_ptr<CFormula> makeDraft (const std::shared_ptr<CFormula>& storedFormula, const FormulaEditRequest& request)
{
    if (storedFormula != nullptr)
        return storedFormula->clone();
    auto formula = makeFormula (request.formulaType);
    formula->setGroupText (request.group.toStdString());
    return formula;
}

void drawLabel (juce::Graphics& g, const juce::String& text, juce::Point<int> field)
{
    constexpr int labelWidth = 70, gapToField = 6;
    drawText (g, text, field.x - gapToField - labelWidth, field.y, labelWidth, rowHeight, juce::Justification::centredRight);
}
}

CFormulaEditorComponent::CFormulaEditorComponent (const FormulaEditRequest& request, Listener& owner)
    : storedFormula (findStoredVersion (request.formula)), draft (makeDraft (storedFormula, request)), listener (&owner),
      paramTable (draft->formulaType), codeEditor (document, tokeniser)
{
    document.setNewLineCharacters ("\n");
    setUpFields();
    setUpChartChoice();
    setUpSignalPrices();
    setUpButtons();
    if (storedFormula != nullptr)
        loadFormula (*storedFormula);
    document.clearUndoHistory();
    document.addListener (this);
    juce::Desktop::getInstance().addFocusChangeListener (this);
    setSize (800, 650);
}

CFormulaEditorComponent::~CFormulaEditorComponent()
{
    juce::Desktop::getInstance().removeFocusChangeListener (this);
    document.removeListener (this);
}

void CFormulaEditorComponent::setUpFields()
{
    for (auto* child : std::initializer_list<juce::Component*> { &nameField, &shortcutField, &noteField, &remainingLabel,
                                                                 &paramTable, &codeEditor, &testLabel })
        addAndMakeVisible (child);
    addChildComponent (nameTip);

    setUpNameField (nameField);
    nameField.onTextChange = [this] { nameChanged(); };

    shortcutField.setFont (makeYaHeiFont (16.0f));
    shortcutField.setReadOnly (true);
    shortcutField.setWantsKeyboardFocus (false);

    noteField.setFont (makeYaHeiFont (16.0f));
    noteField.showSeveralLines();
    noteField.setReturnKeyStartsNewLine (true);
    noteField.setEscapeAndReturnKeysConsumed (false);
    noteField.setColour (juce::TextEditor::outlineColourId, juce::Colours::transparentWhite);
    noteField.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colours::transparentWhite);
    noteField.onTextChange = [this] { noteChanged(); };
    noteChanged();

    paramTable.onEdited = [this] { hasTableChanged = true; };
}

// The user chooses where the formula is drawn. Only an indicator may have a pane of its own below the main chart.
void CFormulaEditorComponent::setUpChartChoice()
{
    chartChoice.addItem ("主图"_s, mainChart);
    if (getType() == formula_types::indicator)
        chartChoice.addItem ("副图"_s, ownPane);
    chartChoice.setSelectedId (mainChart, juce::dontSendNotification);
    chartChoice.onChange = [this] { updateHideCandlesBox(); };
    addAndMakeVisible (chartChoice);
    addChildComponent (hideCandlesBox);
    updateHideCandlesBox();
}

// A trading formula gives four signals. The user selects a signal in the first box, and the price at which to trade on it in the second box.
void CFormulaEditorComponent::setUpSignalPrices()
{
    timingChoice.addItemList ({ "多头买入"_s, "多头卖出"_s, "空头买入"_s, "空头卖出"_s }, 1);
    priceChoice.addItemList ({ "本周期中价"_s, "本周期开盘价"_s, "本周期最高价"_s, "本周期最低价"_s, "本周期收盘价"_s,
                               "次周期中价"_s, "次周期开盘价"_s, "次周期最高价"_s, "次周期最低价"_s, "次周期收盘价"_s }, 1);
    timingChoice.setSelectedItemIndex (0, juce::dontSendNotification);
    timingChoice.onChange = [this] { showSignalPrice(); };
    priceChoice.onChange = [this] { signalPrices[(size_t) timingChoice.getSelectedItemIndex()] = priceChoice.getSelectedItemIndex(); };
    showSignalPrice();
    if (getType() == formula_types::trading)
    {
        addAndMakeVisible (timingChoice);
        addAndMakeVisible (priceChoice);
    }
}

void CFormulaEditorComponent::addButton (Button button, const juce::String& text, std::function<void()> action)
{
    const int width = button == ok || button == cancel ? 100 : 115;
    const auto kind = button == cancel ? CFormulaDrawButton::dismiss : CFormulaDrawButton::confirm;
    buttons[button] = std::make_unique<CFormulaDrawButton> (text, kind, width);
    buttons[button]->onClick = std::move (action);
    addAndMakeVisible (*buttons[button]);
}

void CFormulaEditorComponent::setUpButtons()
{
    addButton (insertFunction, "插入函数"_s, [this] { askForFunction(); });
    addButton (import, "引入公式"_s, [this] { importFormula(); });
    addButton (restore, "恢复默认"_s, [this] { restoreFormula(); });
    addButton (test, "测试公式"_s, [this] { buildWithoutName(); });
    addButton (preview, "预览图效"_s, [this] { previewOnChart(); });
    addButton (ok, "确 定"_s, [this] { saveChanges(); });
    addButton (cancel, "取 消"_s, [this] { discardChanges(); });
    buttons[import]->setEnabled (storedFormula == nullptr);
    buttons[restore]->setEnabled (storedFormula != nullptr);
}

juce::Button& CFormulaEditorComponent::getButton (const juce::String& text) const
{
    return **std::find_if (buttons.begin(), buttons.end(), [&text] (const auto& button) { return button->getButtonText() == text; });
}

// Fills all fields with a formula: the edited one, its shipped version, or a template. The initials of its name are the shortcut to find it.
void CFormulaEditorComponent::loadFormula (CFormula& formula)
{
    nameField.setText (juce::String (formula.getName()), false);
    nameChanged();
    shortcutField.setText (juce::String (formula.getInitials()), false);
    noteField.setText (juce::String (formula.getDescription()).removeCharacters ("\r"), false);
    noteChanged();
    loadParamsAndSource (formula);
    if (const auto* tradingFormula = dynamic_cast<const CTrader*> (&formula))
        signalPrices = tradingFormula->signalPrice;
    showSignalPrice();
    const bool hasOwnPane = getType() == formula_types::indicator && ! formula.onMainChart;
    chartChoice.setSelectedId (hasOwnPane ? ownPane : mainChart, juce::dontSendNotification);
    hideCandlesBox.setToggleState (formula.hideCandles, juce::dontSendNotification);
    updateHideCandlesBox();
}

// Shows a formula in the editor: its text (the source), and a table of its parameters, which are numbers that users can
// set. Parameters can be stored with the formula, declared in its source, or both.
void CFormulaEditorComponent::loadParamsAndSource (const CFormula& formula)
{
    // The table begins with the stored parameters, as the source may not declare all of them.
    paramTable.setRows (toRows (formula.params));

    document.replaceAllContent (juce::String (formula.getSource()));
    constexpr bool selectsText = false;
    codeEditor.moveCaretToTop (selectsText);

    // Then the parameters that the source declares are copied to the table, and replace stored ones of the same name.
    // For this, they count as new, as if the user had just typed them into the source.
    lastDeclaredRows.clear();
    hasSourceChanged = true;
    hasTableChanged = false;
    syncTableWithSource();
}

// The user chooses a function from a list. Its name is inserted at the cursor.
void CFormulaEditorComponent::askForFunction()
{
    const SafePointer<juce::Component> alive (this);
    const auto name = askFunction();
    if (alive == nullptr)
        return;
    if (name.isNotEmpty())
        codeEditor.insertTextAtCaret (name);
    codeEditor.grabKeyboardFocus();
}

void CFormulaEditorComponent::importFormula()
{
    const SafePointer<juce::Component> alive (this);
    const auto formula = askTemplateFormula();
    if (formula != nullptr && alive != nullptr)
        loadFormula (*formula);
}

// A shipped formula comes back as it was shipped, others as they were stored.
void CFormulaEditorComponent::restoreFormula()
{
    const auto shipped = CFormulaMgr::getInstance()->readShippedFormula (storedFormula->getName());
    loadFormula (shipped != nullptr ? *shipped : *storedFormula);
}

// What is wrong with the name that the user has entered; empty if nothing is.
juce::String CFormulaEditorComponent::findNameError() const
{
    const auto name = nameField.getText();
    if (name.isEmpty())
        return "请输入指标名称！"_s;
    if (name.length() > maxNameCharacters)
        return "已超出字数限制，请调整！"_s;
    const bool isUnchanged = storedFormula != nullptr && name == juce::String (storedFormula->getName());
    return isUnchanged || ! isNameTaken (name) ? juce::String() : "存在同名指标，请修改！"_s;
}

// Whether the user can't give this name to a formula, because something else has it. Formulas of the program keep their
// names even if the user has deleted them.
bool CFormulaEditorComponent::isNameTaken (const juce::String& name) const
{
    const auto& store = *CFormulaMgr::getInstance();
    const auto key = name.toStdString();

    // Formulas with an id belong to the program's services, even if they weren't shipped with it.
    constexpr auto noId = "0";
    const bool isOfProgram = store.isShippedFormula (key) || store.getFormulaId (key) != noId;

    // If the formula manager opened the editor, it is the listener, and also knows the names of the categories in its
    // tree. It may be closed by now.
    return isOfProgram || store.getFormula (key) != nullptr || store.hasGroup (key) || (listener != nullptr && listener->isFormulaNameUsed (name));
}

void CFormulaEditorComponent::nameChanged()
{
    shortcutField.setText (juce::String (toPinyinInitials (nameField.getText().toStdString(), std::string::npos)), false);
    nameTip.showErrorUnder (nameField, findNameError());
}

void CFormulaEditorComponent::noteChanged()
{
    const auto note = noteField.getText();
    if (note.length() > noteLength)
        noteField.setText (note.substring (0, noteLength), false);
    remainingLabel.setRemaining (noteLength - noteField.getTotalNumChars());
}

// A trading formula has a price for each of its four signals (to buy or sell, long or short). Shows the price of the chosen signal.
void CFormulaEditorComponent::showSignalPrice()
{
    priceChoice.setSelectedItemIndex (signalPrices[(size_t) timingChoice.getSelectedItemIndex()], juce::dontSendNotification);
}

// Candles can be hidden only by an indicator that is drawn on the main chart.
void CFormulaEditorComponent::updateHideCandlesBox()
{
    hideCandlesBox.setVisible (getType() == formula_types::indicator && isOnMainChart());
    repaint();
}

juce::Rectangle<int> CFormulaEditorComponent::getNoteFrame() const { return { fieldLeft, 60, getWidth() - fieldLeft - margin, 80 }; }

// Places the parts of the formula editor: at the top the name, a note and some choices, below them at the left the
// table of parameters, and at the right the formula's source with its buttons.
void CFormulaEditorComponent::resized()
{
    // The first row has the name, and a shortcut by which the formula can be found.
    nameField.setBounds (fieldLeft, margin, 180, rowHeight);
    nameTip.placeUnder (nameField);
    shortcutField.setBounds (339, margin, 180, rowHeight);

    // In the frame of the note, the last line tells how many characters the note can still take.
    auto note = getNoteFrame().reduced (2);
    remainingLabel.setBounds (note.removeFromBottom (18));
    noteField.setBounds (note);

    // The row of choices, from left to right.
    constexpr int choiceTop = 150;
    chartChoice.setBounds (fieldLeft, choiceTop, 193, rowHeight);
    hideCandlesBox.setBounds (290, choiceTop + 8, 14, 14);
    timingChoice.setBounds (350, choiceTop, 180, rowHeight);
    priceChoice.setBounds (600, choiceTop, 180, rowHeight);

    // The table of parameters, at the left. Around it, reduced (1) leaves room for a frame.
    constexpr int tableTop = 190, tableHeight = 412;
    paramTable.setBounds (juce::Rectangle<int> (margin, tableTop, tableWidth, tableHeight).reduced (1));

    // The buttons above the source, from left to right. They begin at the height of the table.
    int x = sourceLeft;
    for (const auto button : { insertFunction, import, restore, test })
    {
        buttons[button]->setTopLeftPosition (x, tableTop);
        x = buttons[button]->getRight() + gap;
    }

    // The buttons below the source, from right to left.
    constexpr int sourceTop = 230;
    auto area = getLocalBounds().withTrimmedLeft (sourceLeft).withTrimmedRight (margin).withTrimmedTop (sourceTop).withTrimmedBottom (gap);
    const auto bottomRow = area.removeFromBottom (rowHeight);
    buttons[cancel]->setTopRightPosition (bottomRow.getRight(), bottomRow.getY());
    buttons[ok]->setTopRightPosition (buttons[cancel]->getX() - gap, bottomRow.getY());
    buttons[preview]->setTopRightPosition (buttons[ok]->getX() - 2 * gap, bottomRow.getY());

    // The result of the last test stands above the bottom row. The source gets the rest of the area.
    area.removeFromBottom (gap);
    testLabel.setBounds (area.removeFromBottom (50).reduced (1));
    area.removeFromBottom (gap);
    codeEditor.setBounds (area.reduced (1));
}

void CFormulaEditorComponent::paint (juce::Graphics& g)
{
    FormulaPanel::paint (g);
    g.setColour (juce::Colours::black);
    g.setFont (makeYaHeiFont (16.0f));
    drawLabel (g, "指标名称"_s, nameField.getPosition());
    drawLabel (g, "快捷码"_s, shortcutField.getPosition());
    drawLabel (g, "指标注释"_s, getNoteFrame().getPosition());
    drawLabel (g, "公式类型"_s, chartChoice.getPosition());
    if (timingChoice.isVisible())
    {
        drawLabel (g, "介入时机"_s, timingChoice.getPosition());
        drawLabel (g, "介入价位"_s, priceChoice.getPosition());
    }
    if (hideCandlesBox.isVisible())
        drawText (g, "隐藏主图K线"_s, hideCandlesBox.getRight() + 5, chartChoice.getY(), 100, rowHeight, juce::Justification::centredLeft);

    drawFrame (g, getNoteFrame(), noteField.hasKeyboardFocus (true));
    drawFrame (g, paramTable.getBounds().expanded (1), paramTable.isEditing());
    drawFrame (g, codeEditor.getBounds().expanded (1), codeEditor.hasKeyboardFocus (true));
    drawFrame (g, testLabel.getBounds().expanded (1));
}

void CFormulaEditorComponent::mouseMove (const juce::MouseEvent&) { codeEditor.hideKeywordTip(); }

// The user has gone to another field: the parameters in the table and in the source are brought in line, and the field gets a coloured frame.
void CFormulaEditorComponent::globalFocusChanged (juce::Component*)
{
    syncTableWithSource();
    repaint();
}

void showFormulaEditorDialog (const FormulaEditRequest& request, CFormulaEditorComponent::Listener& listener)
{
    CFormulaEditorComponent editor (request, listener);
    const auto title = request.formula != nullptr ? "公式编辑器-修改"_s : "公式编辑器-新建"_s;
    const auto titleOfSaveQuestion = "修改指标"_s;       // The dialog asks whether to save if the user closes it after a change.
    CModifiableTipDlg dialog (titleOfSaveQuestion, title, editor, juce::DocumentWindow::maximiseButton | juce::DocumentWindow::closeButton);
    dialog.centreWithSize (802, 682);
    dialog.runModal();
}
