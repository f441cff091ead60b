#include "formula/editor/ManagerWindow.h"

#include "QZ_Common/MessageThread.h"
#include "constants/Formulas.h"
#include "formula/FormulaStore.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"

namespace
{
constexpr int buttonHeight = 30;
CFormulaMgr& store() { return *CFormulaMgr::getInstance(); }
}

CFormulaMainComponent::CFormulaMainComponent (Use newUse, FormulaMainComponentListener* owner) : use (newUse), listener (owner)
{
    addAndMakeVisible (head);
    head.onTabChanged = [this] { viewChanged(); };
    addAndMakeVisible (content);
    CTreeViewItemMain::CListener& treeListener = *this;
    for (auto& tree : trees)
    {
        tree = std::make_unique<FormulaTreeView> (treeListener);
        content.addChildComponent (*tree);
    }
    content.addAndMakeVisible (note);

    searchBox.findMatches = [this] (const juce::String& keyword) { return findMatches (keyword); };
    searchBox.onChosen = [this] (const juce::String& name)
    {
        if (selectItem (name, formulaLevel))
            getTree().grabKeyboardFocus();
    };
    searchBox.addToParent (*this);

    if (use == Use::manage)
    {
        addButton (newButton, "新建"_s, [this] { createNew(); });
        addButton (modifyButton, "修改"_s, [this] { modify(); });
        addButton (deleteButton, "删除"_s, [this] { remove(); });
    }
    if (use == Use::manage || use == Use::chooseAndMarkCommon)
        addButton (commonButton, "设为常用"_s, [this] { toggleCommon(); });
    if (use == Use::manage)
        addButton (previewButton, "预览图效"_s, [this] { preview(); });
    else
    {
        addButton (okButton, "确 定"_s, [this] { confirm(); });
        addButton (cancelButton, "取 消"_s, [this] { endDialog (*this, dialogCancel); });
    }

    refresh();
    trees[allFormulas]->setVisible (true);
    setSize (800, 650);
}

CFormulaMainComponent::~CFormulaMainComponent()
{
    if (listener != nullptr)
        listener->managerClosed();
}

void CFormulaMainComponent::addButton (Button button, const juce::String& text, std::function<void()> action)
{
    const auto kind = button == cancelButton ? CFormulaDrawButton::dismiss : CFormulaDrawButton::confirm;
    buttons[button] = std::make_unique<CFormulaDrawButton> (text, kind, 100);
    auto& added = *buttons[button];
    added.onClick = [this, act = std::move (action), alive = SafePointer<juce::Component> (&added)]
    {
        act();
        if (alive == nullptr || isChoosing())
            return;
        const bool hasLostKeyboard = ! alive->hasKeyboardFocus (false);          // the action has disabled the clicked button
        if (hasLostKeyboard)
            getTree().grabKeyboardFocus();
    };
    addAndMakeVisible (added);
}

juce::Button* CFormulaMainComponent::findButton (const juce::String& text) const
{
    for (const auto& button : buttons)
        if (button != nullptr && button->getButtonText() == text)
            return button.get();
    return nullptr;
}

// Shows the formulas as they are stored now.
void CFormulaMainComponent::refresh()
{
    const bool withHouse = use != Use::chooseTemplate;   // the text of house indicators belongs to paid account levels
    trees[allFormulas]->show (makeGroupTree (store(), withHouse));
    trees[commonFormulas]->show (makeCommonTree (store(), withHouse));
    trees[commonFormulas]->setVisible (head.getTab() == commonFormulas && trees[commonFormulas]->getRoot()->getNumSubItems() > 0);
    updateButtons();
    showNote();
    repaint();
}

void CFormulaMainComponent::viewChanged()
{
    const bool all = head.getTab() == allFormulas;
    searchBox.clearKeyword();
    trees[allFormulas]->setVisible (all);
    for (const auto button : { newButton, modifyButton, deleteButton })
        if (buttons[button] != nullptr)
            buttons[button]->setVisible (all);
    refresh();
}

std::shared_ptr<CFormula> CFormulaMainComponent::getSelectedFormula() const
{
    const auto* item = trees[(size_t) head.getTab()]->getSelected();
    return item != nullptr && item->getLevel() == formulaLevel ? store().getFormula (item->getText().toStdString()) : nullptr;
}

bool CFormulaMainComponent::selectItem (const juce::String& name, int level) { return getTree().select (name, level); }

// Whether a category, group or formula has this name.
bool CFormulaMainComponent::isInTree (const juce::String& text) const
{
    return std::ranges::any_of (trees[allFormulas]->getRoot()->getBranch(), [&text] (const auto* item) { return item->getText() == text; });
}

juce::StringArray CFormulaMainComponent::findMatches (const juce::String& keyword)
{
    std::set<juce::String> shownFormulas;
    for (const auto* item : getTree().getRoot()->getBranch())
        if (item->getLevel() == formulaLevel)
            shownFormulas.insert (item->getText());
    juce::StringArray matches;
    for (const auto& formula : store().searchFormulas (keyword.toStdString(), head.getTab() == allFormulas))
    {
        const juce::String name (formula->getName());
        if (shownFormulas.contains (name))
            matches.add (name);
    }
    return matches;
}

void CFormulaMainComponent::enable (Button button, bool enabled)
{
    if (buttons[button] != nullptr)
        buttons[button]->setEnabled (enabled);
}

// Enables the buttons that can act on the selected item. Indicators of our own making ("house") can't be changed.
void CFormulaMainComponent::updateButtons()
{
    const auto* item = getTree().getSelected();
    const auto formula = getSelectedFormula();
    const int level = item != nullptr ? item->getLevel() : rootLevel;
    const int category = item != nullptr ? item->getCategory() : 0;
    const bool canHaveGroups = category != formula_types::house && category != formula_types::combination;
    const bool isChangeableGroup = level == groupLevel && isEditableGroup (store(), item->getText(), category);
    enable (newButton, (level == categoryLevel && canHaveGroups) || level == groupLevel);
    enable (modifyButton, isChangeableGroup || (formula != nullptr && category != formula_types::house));
    enable (deleteButton, isChangeableGroup || (formula != nullptr && ! formula->isSystem));
    for (const auto button : { commonButton, previewButton, okButton })
        enable (button, formula != nullptr);
    if (buttons[commonButton] != nullptr)
        buttons[commonButton]->setButtonText (formula != nullptr && formula->isCommon ? "取消常用"_s : "设为常用"_s);
}

// Shows the note on the selected formula beside the tree. Without a selected formula, the note slides out.
void CFormulaMainComponent::showNote()
{
    const auto formula = getSelectedFormula();
    if (formula != nullptr)
        note.setNote (juce::String (formula->getDescription()));
    note.slide (formula != nullptr);
    placeTrees();
}

// The trees have the whole width, or what the note on a formula leaves them.
void CFormulaMainComponent::placeTrees()
{
    const int noteWidth = note.isInView() ? note.getNoteWidth() : 0;
    for (auto& tree : trees)
        tree->setBounds (content.getLocalBounds().withTrimmedRight (noteWidth));
}

void CFormulaMainComponent::itemSelected()
{
    updateButtons();
    showNote();
}

// Runs the action when the tree has finished with the current click or key: the action may delete the clicked item.
void CFormulaMainComponent::later (void (CFormulaMainComponent::*action)())
{
    callLater (*this, [this, action] { (this->*action)(); });
}

// A double click or Return on a formula chooses it, or opens it in the editor.
void CFormulaMainComponent::itemActivated()
{
    if (isChoosing())
        later (&CFormulaMainComponent::confirm);
    else if (head.getTab() == allFormulas && buttons[modifyButton]->isEnabled())
        later (&CFormulaMainComponent::modify);
}

void CFormulaMainComponent::resized()
{
    auto area = getLocalBounds().reduced (20, 0).withTrimmedTop (20);
    head.setBounds (area.removeFromTop (30));
    searchBox.setBounds (head.getRight() - 199, head.getY() + 3, 195, 24);
    auto buttonRow = area.removeFromBottom (buttonHeight + 20).withTrimmedTop (10).withHeight (buttonHeight);
    content.setBounds (area.reduced (1));
    if (note.isInView())
        note.setBounds (content.getLocalBounds().removeFromRight (note.getNoteWidth()));
    placeTrees();

    using Buttons = std::vector<Button>;
    const auto atLeft = isChoosing() ? Buttons { commonButton } : Buttons { newButton, modifyButton, deleteButton };
    const auto atRight = isChoosing() ? Buttons { cancelButton, okButton } : Buttons { previewButton, commonButton };
    for (const auto button : atLeft)
    {
        if (buttons[button] != nullptr)                  // a window that only offers templates marks nothing as common
            buttons[button]->setBounds (buttonRow.removeFromLeft (100));
        buttonRow.removeFromLeft (10);
    }
    for (const auto button : atRight)
    {
        buttons[button]->setBounds (buttonRow.removeFromRight (100));
        buttonRow.removeFromRight (10);
    }
}

void CFormulaMainComponent::paint (juce::Graphics& g)
{
    FormulaPanel::paint (g);
    drawFrame (g, content.getBounds().expanded (1));
    const bool lacksCommonFormulas = head.getTab() == commonFormulas && ! trees[commonFormulas]->isVisible();
    if (! lacksCommonFormulas)
        return;
    const auto picture = loadImageFile ("no_common");
    const auto area = picture.getBounds().withCentre (content.getBounds().getCentre());
    g.drawImageAt (picture, area.getX(), area.getY());
    g.setColour (juce::Colours::black);
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, "无常用公式，请添加！"_s, area.withY (area.getBottom() + 5).withHeight (20).expanded (50, 0), juce::Justification::centred);
}

// Opens the formula manager, unless it is open already.
int showFormulaManager (FormulaMainComponentListener& listener, ManagerMode mode)
{
    static bool isOpen = false;
    if (isOpen)
        return managerIsOpen;
    const juce::ScopedValueSetter<bool> open (isOpen, true);
    CFormulaMainComponent window (mode, &listener);
    return runComponentInDialog (window, "公式管理"_s, { 800, 680 });
}

// Lets the user choose a formula whose text a new one begins with. Null: he has chosen none.
std::shared_ptr<CFormula> askTemplateFormula()
{
    CFormulaMainComponent window (ManagerMode::chooseTemplate, nullptr);
    return runComponentInDialog (window, "选择公式"_s, { 800, 680 }) == dialogOk ? window.getSelectedFormula() : nullptr;
}
