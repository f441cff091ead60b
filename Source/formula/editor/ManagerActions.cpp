// What the formula manager does with groups and formulas.
#include "QZ_Common/PopupMenu.h"
#include "formula/FormulaChange.h"
#include "formula/editor/GroupDialog.h"
#include "formula/editor/ManagerWindow.h"

namespace
{
constexpr int openAll = 4, closeAll = 5, firstButton = 6;
CFormulaMgr& store() { return *CFormulaMgr::getInstance(); }
}

// Tells the user why the stored formulas and groups couldn't be changed, and shows them as they are. Always returns false.
bool CFormulaMainComponent::fail (const juce::String& failure, const juce::String& reason)
{
    const SafePointer<juce::Component> alive (this);
    showTipDialog (TipKind::failure, { .heading = failure, .message = reason });
    if (alive != nullptr)
        refresh();
    return false;
}

// Saves a change of the stored formulas or groups, and shows it. Returns false if this has failed, after the user was told why.
bool CFormulaMainComponent::save (FormulaChange& transaction, const juce::String& failure)
{
    if (! transaction.save())
        return fail (failure, juce::String (transaction.getFailure()));
    refresh();
    return true;
}

// Creates a group in a category. Returns false if this has failed, after the user was told why.
bool CFormulaMainComponent::createGroup (const juce::String& name, int category)
{
    FormulaChange transaction (store());
    if (! store().addTreeItem (name.toStdString(), category))
        return fail ("新建失败"_s, "此分类不能添加分组！"_s);
    return save (transaction, "新建失败"_s);
}

// Renames a group of formulas. Returns false if this has failed.
bool CFormulaMainComponent::renameGroup (const juce::String& name, const juce::String& newName, int category)
{
    FormulaChange transaction (store());
    const auto formulasOfGroup = store().collectFormulasOfTypeAndGroup (category, name.toStdString());
    if (! store().renameTreeItem (name.toStdString(), newName.toStdString(), category))
        return fail ("修改失败"_s, "分组已不存在！"_s);
    for (const auto& formula : formulasOfGroup)
        formula->setGroupText (newName.toStdString());
    return save (transaction, "修改失败"_s);
}

// Deletes an empty group. Returns false if this has failed, after the user was told why.
bool CFormulaMainComponent::removeGroup (const juce::String& name, int category)
{
    if (! store().collectFormulasOfTypeAndGroup (category, name.toStdString()).empty())
        return fail ("删除失败"_s, "请先删除分类下的指标！"_s);
    FormulaChange transaction (store());
    if (! store().removeTreeItem (name.toStdString(), category))
        return fail ("删除失败"_s, "分组已不存在！"_s);
    return save (transaction, "删除失败"_s);
}

// Deletes a formula. If it came with the program, it returns as it was shipped, because other formulas may use it.
// Returns false if this has failed, after the user was told why.
bool CFormulaMainComponent::removeFormula (const juce::String& name)
{
    // If the transaction isn't saved, it takes back all that follows.
    FormulaChange transaction (store());
    const auto deletedFormula = store().getFormula (name.toStdString());
    if (! store().removeFormula (name.toStdString()))
        return fail ("删除失败"_s, "指标已不存在！"_s);
    if (const auto shipped = store().readShippedFormula (name.toStdString()))
    {
        // If it was in the user's list of common formulas, his favourites, it stays there.
        shipped->isCommon = deletedFormula->isCommon;
        store().addFormula (shipped);
    }
    return save (transaction, "删除失败"_s);
}

// Asks for the name of a new group in the selected category, which is a type of formulas. Then the user may add a formula to the group.
void CFormulaMainComponent::askForNewGroup()
{
    const auto categoryName = getTree().getSelected()->getText();
    const int category = getTree().getSelected()->getCategory();
    const SafePointer<juce::Component> alive (this);
    const auto group = askGroupName ({ .category = categoryName,
                                       .isTaken = [this] (const juce::String& name) { return isInTree (name); },
                                       .apply = [&] (const juce::String& name) { return createGroup (name, category); } });
    if (alive == nullptr || group.isEmpty())
        return;
    selectItem (group, groupLevel);
    if (showTipDialog (TipKind::created, { .heading = "新建成功"_s, .message = "现在去添加指标？"_s }) == dialogOk && alive != nullptr)
        showFormulaEditorDialog ({ .formulaType = category, .group = group }, *this);
}

// Lets the user rename the group of formulas that is selected in the tree.
void CFormulaMainComponent::renameSelectedGroup()
{
    // Renaming replaces all items of the tree. So what is needed of this one is copied before.
    const auto* group = getTree().getSelected();
    const auto formerName = group->getText();
    const int category = group->getCategory();
    const bool wasOpen = group->isOpen();
    const auto rename = [&] (const juce::String& newName) { return renameGroup (formerName, newName, category); };

    // This window may be closed while the dialog is open. Then `alive` becomes null.
    const SafePointer<juce::Component> alive (this);
    const auto newName = askGroupName ({ .formerName = formerName,
                                         .isTaken = [this] (const juce::String& name) { return isInTree (name); },
                                         .apply = rename });
    if (alive == nullptr || newName.isEmpty())
        return;

    // The group's new item is closed at first.
    if (selectItem (newName, groupLevel))
        getTree().getSelected()->setOpen (wasOpen);
}

// Creates a group in the selected category, which is a type of formulas, or a formula in the selected group.
void CFormulaMainComponent::createNew()
{
    const auto* item = getTree().getSelected();
    if (item == nullptr)
        return;
    if (item->getLevel() == categoryLevel)
        askForNewGroup();
    else if (item->getLevel() == groupLevel)
        showFormulaEditorDialog ({ .formulaType = item->getCategory(), .group = item->getText() }, *this);
}

// Renames the selected group, or opens the selected formula in the editor.
void CFormulaMainComponent::modify()
{
    const auto* item = getTree().getSelected();
    if (item != nullptr && item->getLevel() == groupLevel)
        return renameSelectedGroup();
    const auto formula = getSelectedFormula();
    if (formula == nullptr)
        return;
    const SafePointer<juce::Component> alive (this);
    const TipText warning { .title = "修改指标"_s, .heading = "建议不要修改系统公式算法！"_s,
                            .message = "如已修改，可在编辑时"_s, .highlight = "恢复默认"_s, .tail = "。是否继续？"_s };
    const bool goesOn = ! formula->isSystem || showTipDialog (TipKind::question, warning) == dialogOk;
    if (goesOn && alive != nullptr)
        showFormulaEditorDialog ({ .formula = formula }, *this);
}

// Deletes the selected group or formula, if the user confirms that he wants this.
void CFormulaMainComponent::remove()
{
    const auto* item = getTree().getSelected();
    if (item == nullptr || item->getLevel() == categoryLevel)
        return;
    const auto name = item->getText();
    const int category = item->getCategory();
    const bool isGroup = item->getLevel() == groupLevel;
    const TipText question { .title = isGroup ? "删除分组"_s : "删除指标"_s, .message = "是否删除["_s, .highlight = name, .tail = "]？"_s };
    const SafePointer<juce::Component> alive (this);
    if (showTipDialog (TipKind::question, question) != dialogOk || alive == nullptr)
        return;
    const bool isRemoved = isGroup ? removeGroup (name, category) : removeFormula (name);
    if (! isRemoved || alive == nullptr)
        return;
    if (! isGroup && listener != nullptr)
        listener->formulasChanged();
    showTipDialog (TipKind::success, { .heading = "删除成功"_s });
}

// Adds the selected formula to the common formulas, which the user uses often, or takes it out.
void CFormulaMainComponent::toggleCommon()
{
    const auto formula = getSelectedFormula();
    if (formula == nullptr)
        return;
    FormulaChange transaction (store());
    formula->isCommon = ! formula->isCommon;
    if (! transaction.saveCommonList())
    {
        fail ("设置失败"_s, juce::String (transaction.getFailure()));
        return;
    }
    refresh();
    if (listener != nullptr)
        listener->commonFlagChanged (*formula, formula->isCommon);
    showTipDialog (TipKind::success, { .heading = "设置成功"_s });
}

void CFormulaMainComponent::preview()
{
    if (const auto formula = getSelectedFormula())
        previewFormula (formula);
}

// Reports the selected formula as the user's choice, and closes the window.
void CFormulaMainComponent::confirm()
{
    const auto formula = getSelectedFormula();
    if (formula == nullptr)
        return;
    const SafePointer<juce::Component> alive (this);
    reportChoice (juce::String (formula->getName()));
    if (alive != nullptr)
        endDialog (*this, dialogOk);
}

// Tells the listener which formula the user has chosen. This is the last that it hears from the window.
void CFormulaMainComponent::reportChoice (const juce::String& formulaName)
{
    const auto formerListener = std::exchange (listener, nullptr);
    if (formerListener != nullptr)
        formerListener->formulaChosen (formulaName);
}

// Fills the context menu of the tree of formulas, which offers what the buttons of the window do. Where the user only
// chooses a formula, it stays empty and doesn't open.
void CFormulaMainComponent::fillMenu (PopupMenu& menu)
{
    const auto* item = getTree().getSelected();
    if (isChoosing() || item == nullptr)
        return;
    const bool isFormula = item->getLevel() == formulaLevel;
    const auto addButtonsToMenu = [&] (std::initializer_list<ButtonIndex> offered)
    {
        // By its number, menuItemChosen() finds the button that a menu item stands for.
        for (const auto button : offered)
            menu.addItem (firstButton + button, buttons[button]->getButtonText(), buttons[button]->isEnabled());
    };

    // The window has two tabs: one with all formulas, and one with the common ones, which are the user's favourites.
    // In the tab of common formulas, only formulas have a menu, and categories have none.
    const bool showsAllFormulas = head.getTab() == allFormulas;
    if (! showsAllFormulas && ! isFormula)
        return;

    // Only the tab with all formulas offers to open and close the groups, and to change formulas.
    if (showsAllFormulas)
    {
        menu.addItem (openAll, "全部展开"_s, ! isFormula);
        menu.addItem (closeAll, "全部缩进"_s, ! isFormula);
        menu.addSeparator();
        addButtonsToMenu ({ newButton, modifyButton, deleteButton });
        menu.addSeparator();
    }

    // commonButton adds a formula to the common ones, or removes it from them.
    addButtonsToMenu ({ commonButton, previewButton });
}

void CFormulaMainComponent::contextMenuRequested()
{
    PopupMenu menu (this);
    fillMenu (menu);
    const auto choose = [] (CFormulaMainComponent& self, int id) { self.menuItemChosen (id); };
    if (! menu.isEmpty())
        menu.showAsync (juce::PopupMenu::Options().withMinimumWidth (100), *this, choose);
}

void CFormulaMainComponent::menuItemChosen (int id)
{
    auto* item = getTree().getSelected();
    if (id >= firstButton)
        buttons[(size_t) (id - firstButton)]->triggerClick();
    else if (item != nullptr && id == openAll)
        item->openAll();
    else if (item != nullptr && id == closeAll)
        item->setOpen (false);                           // closes all items below it, too
}

// The user has saved a new formula. If the chart shows a draft of it as a preview, the saved formula takes the draft's place.
void CFormulaMainComponent::formulaAdded (const std::shared_ptr<CFormula>& formula)
{
    refresh();
    if (listener != nullptr)
        listener->formulasChanged();
    if (isDraftOnChart)
        previewFormula (formula);
}

// The formula editor calls this when the user has saved a changed formula, even if the name is still the same.
void CFormulaMainComponent::formulaRenamed (const juce::String& name)
{
    refresh();
    selectItem (name, formulaLevel);
    if (listener != nullptr)
        listener->formulasChanged();

    // If the chart shows the unsaved draft as a preview, the saved formula takes its place.
    if (isDraftOnChart)
        previewFormula (store().getFormula (name.toStdString()));
}

// Shows a stored formula on the chart, or the draft of a formula that the user is editing.
void CFormulaMainComponent::previewFormula (const std::shared_ptr<CFormula>& formula)
{
    const bool isStored = store().getFormula (formula->getName()) == formula;
    isDraftOnChart = ! isStored;
    juce::String reason;
    if (listener != nullptr && ! listener->previewOnChart (formula, reason))
        showTipDialog (TipKind::failure, { .heading = "预览失败"_s, .message = reason });
}

// The user has closed the formula editor without saving: a preview of his draft ends.
void CFormulaMainComponent::editCancelled()
{
    isDraftOnChart = false;
    if (listener != nullptr)
        listener->formulaEditCancelled();
}
