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

// Whether the user can add a group to this category, or a formula to this group.
bool canAddTo (const CTreeViewItemMain& item)
{
    const bool hasGroups = item.getCategory() != formula_types::house && item.getCategory() != formula_types::combination;
    return item.getLevel() == groupLevel || (item.getLevel() == categoryLevel && hasGroups);
}
}

CFormulaMainComponent::CFormulaMainComponent (Use newUse, FormulaMainComponentListener* newListener) : use (newUse), listener (newListener)
{
    addAndMakeVisible (head);
    head.onTabChanged = [this] { tabChanged(); };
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
        addButton (previewButton, "预览图效"_s, [this] { preview(); });
    }
    else
    {
        addButton (okButton, "确 定"_s, [this] { confirm(); });
        addButton (cancelButton, "取 消"_s, [this] { endDialog (*this, dialogCancel); });
    }
    if (use == Use::manage || use == Use::chooseAndMarkCommon)
        addButton (commonButton, "设为常用"_s, [this] { toggleCommon(); });

    refresh();
    setSize (800, 650);
}

CFormulaMainComponent::~CFormulaMainComponent()
{
    if (listener != nullptr)
        listener->managerClosed();
}

// Adds a button to the window in which the user manages his formulas, or chooses one.
void CFormulaMainComponent::addButton (ButtonIndex button, const juce::String& text, std::function<void()> action)
{
    constexpr int width = 100;
    const auto kind = button == cancelButton ? CFormulaDrawButton::dismiss : CFormulaDrawButton::confirm;
    buttons[button] = std::make_unique<CFormulaDrawButton> (text, kind, width);
    buttons[button]->onClick = [this, button, action = std::move (action)]
    {
        // The action may close the window. Then `window` becomes null.
        const SafePointer<juce::Component> window (this);
        action();
        if (window != nullptr)
            keepArrowKeysWorking (*buttons[button]);
    };
    addAndMakeVisible (*buttons[button]);
}

// A clicked button may not have the keyboard, for example because its action has disabled it. While the user manages his
// formulas, their tree takes the keyboard then, so that he can go on with the arrow keys.
void CFormulaMainComponent::keepArrowKeysWorking (const juce::Button& clickedButton)
{
    if (! isChoosing() && ! clickedButton.hasKeyboardFocus (false))
        getTree().grabKeyboardFocus();
}

juce::Button* CFormulaMainComponent::findButton (const juce::String& text) const
{
    for (const auto& button : buttons)
        if (button != nullptr && button->getButtonText() == text)
            return button.get();
    return nullptr;
}

// Shows the formulas as they are stored now. House indicators (the program's own) can't serve as templates, as their source is secret.
void CFormulaMainComponent::refresh()
{
    const bool withHouseIndicators = use != Use::chooseTemplate;
    trees[allFormulas]->show (makeGroupTree (store(), withHouseIndicators));
    trees[commonFormulas]->show (makeCommonTree (store(), withHouseIndicators));
    trees[allFormulas]->setVisible (head.getTab() == allFormulas);
    trees[commonFormulas]->setVisible (head.getTab() == commonFormulas && ! lacksCommonFormulas());
    updateButtons();
    showNote();
    repaint();
}

// The user has selected the tab of all formulas, or that of his common ones. Groups and formulas can be changed only where all of them are shown.
void CFormulaMainComponent::tabChanged()
{
    searchBox.clearKeyword();
    for (const auto button : { newButton, modifyButton, deleteButton })
        if (buttons[button] != nullptr)                  // Where the user only chooses a formula, there are no such buttons.
            buttons[button]->setVisible (head.getTab() == allFormulas);
    refresh();
}

std::shared_ptr<CFormula> CFormulaMainComponent::getSelectedFormula() const
{
    const auto* item = trees[(size_t) head.getTab()]->getSelected();
    return item != nullptr && item->getLevel() == formulaLevel ? store().getFormula (item->getText().toStdString()) : nullptr;
}

bool CFormulaMainComponent::selectItem (const juce::String& name, int level) { return getTree().select (name, level); }

bool CFormulaMainComponent::isInTree (const juce::String& text) const
{
    return std::ranges::any_of (trees[allFormulas]->getRoot()->getItemsOfBranch(), [&text] (const auto* item) { return item->getText() == text; });
}

// The formulas in the visible tree whose names contain the keyword.
juce::StringArray CFormulaMainComponent::findMatches (const juce::String& keyword)
{
    std::set<juce::String> visibleFormulas;
    for (const auto* item : getTree().getRoot()->getItemsOfBranch())
        if (item->getLevel() == formulaLevel)
            visibleFormulas.insert (item->getText());
    constexpr bool amongAllFormulas = true;
    juce::StringArray matches;
    for (const auto& formula : store().searchFormulas (keyword.toStdString(), amongAllFormulas))
        if (visibleFormulas.contains (juce::String (formula->getName())))
            matches.add (juce::String (formula->getName()));
    return matches;
}

void CFormulaMainComponent::enable (ButtonIndex button, bool enabled)
{
    if (buttons[button] != nullptr)
        buttons[button]->setEnabled (enabled);
}

// Enables the buttons that can act on the item that is selected in the tree: a category, a group or a formula.
void CFormulaMainComponent::updateButtons()
{
    const auto* item = getTree().getSelected();
    const auto formula = getSelectedFormula();
    const bool isFormula = formula != nullptr;
    const bool isUsersGroup = item != nullptr && item->getLevel() == groupLevel && isUsersOwnGroup (store(), item->getText(), item->getCategory());

    // "House" formulas belong to the program's own services, and their source is secret.
    const bool canModifyFormula = isFormula && item->getCategory() != formula_types::house;

    // A system formula came with the program, and the user has never changed it. Deleting it would only bring back the
    // same formula, see removeFormula().
    const bool canDeleteFormula = isFormula && ! formula->isSystem;
    enable (newButton, item != nullptr && canAddTo (*item));
    enable (modifyButton, isUsersGroup || canModifyFormula);
    enable (deleteButton, isUsersGroup || canDeleteFormula);
    for (const auto button : { commonButton, previewButton, okButton })
        enable (button, isFormula);

    // This button adds a formula to the common ones, the user's favourites, or takes it out. It may be missing.
    if (buttons[commonButton] != nullptr)
        buttons[commonButton]->setButtonText (isFormula && formula->isCommon ? "取消常用"_s : "设为常用"_s);
}

// Shows the note on the selected formula beside the tree. Without a selected formula, the note slides out.
void CFormulaMainComponent::showNote()
{
    const auto formula = getSelectedFormula();
    if (formula != nullptr)
        note.setNote (juce::String (formula->getDescription()));
    note.setInView (formula != nullptr);
    placeTrees();
}

// Both trees, of which only one is visible, have the whole width, or what the note on a formula leaves them.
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

// A double click or Return on a formula chooses it, or opens it in the editor, as soon as the tree has finished with this click or key.
void CFormulaMainComponent::itemActivated()
{
    if (isChoosing())
        callLater (*this, [this] { confirm(); });
    else if (head.getTab() == allFormulas && buttons[modifyButton]->isEnabled())
        callLater (*this, [this] { modify(); });
}

// From top to bottom: the tabs with the search box at their right end, the tree of formulas with the note beside it, and the buttons.
void CFormulaMainComponent::resized()
{
    auto area = getLocalBounds().reduced (20, 0).withTrimmedTop (20);
    head.setBounds (area.removeFromTop (30));
    searchBox.setBounds (head.getBounds().withTrimmedRight (4).removeFromRight (195).reduced (0, 3));
    placeButtons (area.removeFromBottom (buttonHeight + 20).reduced (0, 10));
    content.setBounds (area.reduced (1));
    if (note.isInView())
        note.setBounds (content.getLocalBounds().removeFromRight (note.getNoteWidth()));
    placeTrees();
}

void CFormulaMainComponent::placeButtons (juce::Rectangle<int> row)
{
    using Indices = std::vector<ButtonIndex>;
    const auto fromLeft = isChoosing() ? Indices { commonButton } : Indices { newButton, modifyButton, deleteButton };
    const auto fromRight = isChoosing() ? Indices { cancelButton, okButton } : Indices { previewButton, commonButton };
    constexpr int gap = 10, width = 100;
    for (const auto index : fromLeft)
        if (buttons[index] != nullptr)
            buttons[index]->setBounds (row.removeFromLeft (width + gap).withTrimmedRight (gap));
    for (const auto index : fromRight)
        if (buttons[index] != nullptr)
            buttons[index]->setBounds (row.removeFromRight (width + gap).withTrimmedLeft (gap));
}

void CFormulaMainComponent::paint (juce::Graphics& g)
{
    FormulaPanel::paint (g);
    drawFrame (g, content.getBounds().expanded (1));
    if (head.getTab() != commonFormulas || ! lacksCommonFormulas())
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
