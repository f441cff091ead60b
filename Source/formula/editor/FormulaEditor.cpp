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
const char* const timings[] { "多头买入", "多头卖出", "空头买入", "空头卖出" };                // in the order of CTrader::signalPrice
const char* const prices[] { "本周期中价", "本周期开盘价", "本周期最高价", "本周期最低价", "本周期收盘价",
                             "次周期中价", "次周期开盘价", "次周期最高价", "次周期最低价", "次周期收盘价" };

// Where each part stands. The labels stand beside their fields.
constexpr int margin = 20, rowHeight = 30, fieldLeft = 86, tableWidth = 260, sourceLeft = 290;

std::shared_ptr<CFormula> findStored (const std::shared_ptr<CFormula>& formula)
{
    const auto stored = formula != nullptr ? CFormulaMgr::getInstance()->getFormula (formula->getName()) : nullptr;
    return stored != nullptr ? stored : formula;         // a chart may hold an older version
}

std::shared_ptr<CFormula> makeWorkingFormula (const std::shared_ptr<CFormula>& stored, const FormulaEditRequest& request)
{
    if (stored != nullptr)
        return stored->clone();
    auto formula = makeFormula (request.formulaType);
    formula->setGroupText (request.group.toStdString());
    return formula;
}
}

CFormulaEditorComponent::CFormulaEditorComponent (const FormulaEditRequest& request, Listener& owner)
    : stored (findStored (request.formula)), working (makeWorkingFormula (stored, request)), listener (&owner),
      paramTable (working->formulaType), codeEditor (document, tokeniser)
{
    document.setNewLineCharacters ("\n");
    setUpFields();
    setUpChoices();
    setUpButtons();
    if (stored != nullptr)
        loadFormula (*stored);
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
    nameField.setEscapeAndReturnKeysConsumed (false);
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
    paramTable.onEdited = [this] { tableIsNewer = true; };
}

void CFormulaEditorComponent::setUpChoices()
{
    chartChoice.addItem ("主图"_s, mainChart);
    if (getType() == formula_types::indicator)
        chartChoice.addItem ("副图"_s, ownPane);
    for (int i = 0; i < (int) std::size (timings); ++i)
        timingChoice.addItem (juce::String::fromUTF8 (timings[i]), i + 1);
    for (int i = 0; i < (int) std::size (prices); ++i)
        priceChoice.addItem (juce::String::fromUTF8 (prices[i]), i + 1);
    addAndMakeVisible (chartChoice);
    addChildComponent (hideCandlesBox);
    for (auto* choice : { &timingChoice, &priceChoice })
    {
        addChildComponent (choice);
        choice->setVisible (getType() == formula_types::trading);
    }

    chartChoice.onChange = [this] { chartChanged(); };
    timingChoice.onChange = [this] { showSignalPrice(); };
    priceChoice.onChange = [this] { signalPrices[(size_t) timingChoice.getSelectedItemIndex()] = priceChoice.getSelectedItemIndex(); };
    chartChoice.setSelectedId (mainChart, juce::dontSendNotification);
    timingChoice.setSelectedItemIndex (0, juce::dontSendNotification);
    showSignalPrice();
    chartChanged();
}

void CFormulaEditorComponent::addButton (Button button, const juce::String& text, std::function<void()> action)
{
    const int width = button == ok || button == cancel ? 100 : 115;
    const auto kind = button == cancel ? CFormulaDrawButton::dismiss : CFormulaDrawButton::confirm;
    auto& added = *(buttons[button] = std::make_unique<CFormulaDrawButton> (text, kind, width));
    added.onClick = std::move (action);
    addAndMakeVisible (added);
}

void CFormulaEditorComponent::setUpButtons()
{
    addButton (insertFunction, "插入函数"_s, [this]
    {
        const SafePointer<juce::Component> alive (this);
        const auto name = askFunction();
        if (alive == nullptr)
            return;
        if (name.isNotEmpty())
            codeEditor.insertTextAtCaret (name);
        codeEditor.grabKeyboardFocus();
    });
    addButton (import, "引入公式"_s, [this] { importFormula(); });
    addButton (restore, "恢复默认"_s, [this] { restoreFormula(); });
    addButton (test, "测试公式"_s, [this] { buildWithoutName(); });
    addButton (preview, "预览图效"_s, [this] { previewOnChart(); });
    addButton (ok, "确 定"_s, [this] { saveChanges(); });
    addButton (cancel, "取 消"_s, [this] { discardChanges(); });
    buttons[import]->setEnabled (stored == nullptr);
    buttons[restore]->setEnabled (stored != nullptr);
}

juce::Button& CFormulaEditorComponent::getButton (const juce::String& text) const
{
    return **std::find_if (buttons.begin(), buttons.end(), [&text] (const auto& button) { return button->getButtonText() == text; });
}

//======================================================================================================================
// Fills all fields with a formula: the edited one, its shipped version, or one that serves as a template.
void CFormulaEditorComponent::loadFormula (CFormula& formula)
{
    nameField.setText (juce::String (formula.getName()), false);
    nameChanged();
    shortcutField.setText (juce::String (formula.getInitials()), false);
    noteField.setText (juce::String (formula.getDescription()).removeCharacters ("\r"), false);
    noteChanged();

    paramTable.setRows (toRows (formula.params));
    declared.clear();                                    // so that parameters which the text doesn't declare stay in the table
    document.replaceAllContent (juce::String (formula.getSource()));                   // can be undone
    codeEditor.moveCaretToTop (false);
    tableIsNewer = false;
    sourceIsNewer = true;
    syncParams();

    if (const auto* trader = dynamic_cast<const CTrader*> (&formula))
        std::copy (trader->signalPrice.begin(), trader->signalPrice.end(), signalPrices.begin());
    showSignalPrice();
    chartChoice.setSelectedId (getType() == formula_types::indicator && ! formula.onMainChart ? ownPane : mainChart, juce::dontSendNotification);
    hideCandlesBox.setToggleState (formula.hideCandles, juce::dontSendNotification);
    chartChanged();
}

void CFormulaEditorComponent::importFormula()
{
    const SafePointer<juce::Component> alive (this);
    if (const auto formula = askTemplateFormula(); formula != nullptr && alive != nullptr)
        loadFormula (*formula);
}

// A shipped formula comes back as it was shipped, others as they were stored.
void CFormulaEditorComponent::restoreFormula()
{
    const auto shipped = CFormulaMgr::getInstance()->readShippedFormula (stored->getName());
    loadFormula (shipped != nullptr ? *shipped : *stored);
}

juce::String CFormulaEditorComponent::findNameError() const
{
    const auto name = nameField.getText();
    if (name.isEmpty())
        return "请输入指标名称！"_s;
    if (name.length() > maxNameCharacters)
        return "已超出字数限制，请调整！"_s;
    if (stored != nullptr && name == juce::String (stored->getName()))
        return {};
    // A name with an id may be bound to paid account levels. A formula of the user with this name would be bound to them, too.
    const auto& store = *CFormulaMgr::getInstance();
    const auto key = name.toStdString();
    constexpr auto noId = "0";
    const bool isTaken = store.getFormula (key) != nullptr || store.isShippedFormula (key) || store.hasGroup (key) || store.getFormulaId (key) != noId
                      || (listener != nullptr && listener->isFormulaNameUsed (name));
    return isTaken ? "存在同名指标，请修改！"_s : juce::String();
}

void CFormulaEditorComponent::nameChanged()
{
    shortcutField.setText (juce::String (toPinyinInitials (nameField.getText().toStdString(), std::string::npos)), false);
    nameTip.showUnder (nameField, findNameError());
}

void CFormulaEditorComponent::noteChanged()
{
    if (const auto text = noteField.getText(); text.length() > noteLength)
        noteField.setText (text.substring (0, noteLength), false);
    remainingLabel.setRemaining (noteLength - noteField.getTotalNumChars());
}

// A trading formula has a price for each of its four signals (to buy or sell, long or short). Shows the price of the chosen signal.
void CFormulaEditorComponent::showSignalPrice()
{
    priceChoice.setSelectedItemIndex (signalPrices[(size_t) timingChoice.getSelectedItemIndex()], juce::dontSendNotification);
}

// Candles can be hidden only by an indicator that is drawn on the main chart.
void CFormulaEditorComponent::chartChanged()
{
    hideCandlesBox.setVisible (getType() == formula_types::indicator && isOnMainChart());
    repaint();
}

//======================================================================================================================
void CFormulaEditorComponent::resized()
{
    nameField.setBounds (fieldLeft, margin, 180, rowHeight);
    nameTip.showUnder (nameField, nameTip.getText());
    shortcutField.setBounds (339, margin, 180, rowHeight);
    auto note = juce::Rectangle<int> (fieldLeft, 60, getWidth() - fieldLeft - margin, 80).reduced (2);
    remainingLabel.setBounds (note.removeFromBottom (18));
    noteField.setBounds (note);
    chartChoice.setBounds (fieldLeft, 150, 193, rowHeight);
    hideCandlesBox.setBounds (290, 158, 14, 14);
    timingChoice.setBounds (350, 150, 180, rowHeight);
    priceChoice.setBounds (600, 150, 180, rowHeight);
    paramTable.setBounds (juce::Rectangle<int> (margin, 190, tableWidth, 412).reduced (1));

    int x = sourceLeft;
    for (const auto button : { insertFunction, import, restore, test })
    {
        buttons[button]->setTopLeftPosition (x, 190);
        x = buttons[button]->getRight() + 10;
    }
    auto area = getLocalBounds().withTrimmedLeft (sourceLeft).withTrimmedRight (margin).withTrimmedTop (230).withTrimmedBottom (10);
    auto row = area.removeFromBottom (rowHeight);
    for (const auto button : { cancel, ok, preview })
    {
        buttons[button]->setTopRightPosition (row.getRight(), row.getY());
        row.setRight (buttons[button]->getX() - (button == ok ? 20 : 10));
    }
    testLabel.setBounds (area.withTrimmedBottom (10).removeFromBottom (50).reduced (1));
    codeEditor.setBounds (area.withTrimmedBottom (70).reduced (1));
}

void CFormulaEditorComponent::paint (juce::Graphics& g)
{
    FormulaPanel::paint (g);
    g.setColour (juce::Colours::black);
    g.setFont (makeYaHeiFont (16.0f));
    const auto label = [&g] (const juce::String& text, const juce::Component& field)
    {
        drawText (g, text, field.getX() - 76, field.getY(), 70, rowHeight, juce::Justification::centredRight, true);
    };
    label ("指标名称"_s, nameField);
    label ("快捷码"_s, shortcutField);
    drawText (g, "指标注释"_s, 10, 60, 70, rowHeight, juce::Justification::centredRight, true);
    label ("公式类型"_s, chartChoice);
    if (timingChoice.isVisible())
    {
        label ("介入时机"_s, timingChoice);
        label ("介入价位"_s, priceChoice);
    }
    if (hideCandlesBox.isVisible())
        drawText (g, "隐藏主图K线"_s, hideCandlesBox.getRight() + 5, 150, 100, rowHeight, juce::Justification::centredLeft, true);

    const auto frame = [&g] (juce::Rectangle<int> area, bool focused)
    {
        drawFrame (g, area, focused ? formulaColours::focusedFrame : formulaColours::frame);
    };
    frame ({ fieldLeft, 60, getWidth() - fieldLeft - margin, 80 }, noteField.hasKeyboardFocus (true));
    frame (paramTable.getBounds().expanded (1), paramTable.isEditing());
    frame (codeEditor.getBounds().expanded (1), codeEditor.hasKeyboardFocus (true));
    frame (testLabel.getBounds().expanded (1), false);
}

void CFormulaEditorComponent::mouseMove (const juce::MouseEvent&) { codeEditor.hideKeywordTip(); }

// When the user leaves a field, the parameters in the table and in the text are brought in line. The focused field has a frame of its own.
void CFormulaEditorComponent::globalFocusChanged (juce::Component*)
{
    syncParams();
    repaint();
}

//======================================================================================================================
void showFormulaEditorDialog (const FormulaEditRequest& request, CFormulaEditorComponent::Listener& listener)
{
    CFormulaEditorComponent editor (request, listener);
    CModifiableTipDlg::CListener& askedBeforeClosing = editor;
    CModifiableTipDlg dialog ("修改指标"_s, request.formula != nullptr ? "公式编辑器-修改"_s : "公式编辑器-新建"_s, editor, askedBeforeClosing,
                              juce::DocumentWindow::maximiseButton | juce::DocumentWindow::closeButton);
    dialog.centreWithSize (802, 682);
    dialog.runModal();
}
