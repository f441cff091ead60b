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

// Called after each attempt to change the stored formulas: tells the user why it failed, and brings the trees up to date. Returns `saved`.
bool CFormulaMainComponent::endChange (bool saved, const juce::String& failure, const juce::String& reason)
{
    const SafePointer<juce::Component> alive (this);
    if (! saved)
        showTipDialog (TipKind::failure, { .heading = failure, .message = reason });
    if (alive != nullptr)
        refresh();
    return saved;
}

bool CFormulaMainComponent::save (FormulaChange& change, const juce::String& failure)
{
    const bool saved = change.save();
    return endChange (saved, failure, juce::String (change.getFailure()));
}

void CFormulaMainComponent::tellOwnerOfChange()
{
    if (listener != nullptr)
        listener->formulasChanged();
}

bool CFormulaMainComponent::createGroup (const juce::String& name, int category)
{
    FormulaChange change (store());
    if (! store().addTreeItem (name.toStdString(), category))
        return endChange (false, "新建失败"_s, "此分类不能添加分组！"_s);
    return save (change, "新建失败"_s);
}

// The group's shipped formulas become the user's own; the shipped file never changes.
bool CFormulaMainComponent::renameGroup (const juce::String& name, const juce::String& newName, int category)
{
    FormulaChange change (store());
    const auto members = store().collectFormulasOfTypeAndGroup (category, name.toStdString());
    if (! store().renameTreeItem (name.toStdString(), newName.toStdString(), category))
        return endChange (false, "修改失败"_s, "分组已不存在！"_s);
    for (const auto& formula : members)
        formula->setGroupText (newName.toStdString());
    return save (change, "修改失败"_s);
}

bool CFormulaMainComponent::removeGroup (const juce::String& name, int category)
{
    if (! store().collectFormulasOfTypeAndGroup (category, name.toStdString()).empty())
        return endChange (false, "删除失败"_s, "请先删除分类下的指标！"_s);
    FormulaChange change (store());
    if (! store().removeTreeItem (name.toStdString(), category))
        return endChange (false, "删除失败"_s, "分组已不存在！"_s);
    return save (change, "删除失败"_s);
}

// Other formulas may refer to a shipped formula. So only the user's changes to it are deleted: it comes back as it was shipped.
bool CFormulaMainComponent::removeFormula (const juce::String& name)
{
    FormulaChange change (store());
    const auto formula = store().getFormula (name.toStdString());
    if (! store().removeFormula (name.toStdString()))
        return endChange (false, "删除失败"_s, "指标已不存在！"_s);
    if (const auto shipped = store().readShippedFormula (name.toStdString()))
    {
        shipped->isCommon = formula->isCommon;
        store().addFormula (shipped);
    }
    return save (change, "删除失败"_s);
}

// Asks for the name of a new group in the selected category. Then the user may add a formula to the group.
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

void CFormulaMainComponent::askForNewGroupName()
{
    const auto formerName = getTree().getSelected()->getText();
    const int category = getTree().getSelected()->getCategory();
    const bool wasOpen = getTree().getSelected()->isOpen();
    const SafePointer<juce::Component> alive (this);
    const auto newName = askGroupName ({ .formerName = formerName,
                                         .isTaken = [this] (const juce::String& name) { return isInTree (name); },
                                         .apply = [&] (const juce::String& name) { return renameGroup (formerName, name, category); } });
    if (alive != nullptr && newName.isNotEmpty() && selectItem (newName, groupLevel))
        getTree().getSelected()->setOpen (wasOpen);
}

// Creates a group in the selected category, or a formula in the selected group.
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
        return askForNewGroupName();
    const auto formula = getSelectedFormula();
    if (formula == nullptr)
        return;
    const SafePointer<juce::Component> alive (this);
    const bool goesOn = ! formula->isSystem
                     || showTipDialog (TipKind::question, { .title = "修改指标"_s, .heading = "建议不要修改系统公式算法！"_s, .message = "如已修改，可在编辑时"_s,
                                                            .highlight = "恢复默认"_s, .tail = "。是否继续？"_s }) == dialogOk;
    if (goesOn && alive != nullptr)
        showFormulaEditorDialog ({ .formula = formula }, *this);
}

void CFormulaMainComponent::remove()
{
    const auto* item = getTree().getSelected();
    if (item == nullptr || item->getLevel() < groupLevel)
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
    if (! isGroup)
        tellOwnerOfChange();
    showTipDialog (TipKind::success, { .heading = "删除成功"_s });
}

// Adds the selected formula to the user's common formulas, or takes it out.
void CFormulaMainComponent::toggleCommon()
{
    const auto formula = getSelectedFormula();
    if (formula == nullptr)
        return;
    FormulaChange change (store());
    formula->isCommon = ! formula->isCommon;
    const bool saved = change.saveCommonList();
    if (! endChange (saved, "设置失败"_s, juce::String (change.getFailure())))
        return;
    if (listener != nullptr)
        listener->commonFlagChanged (*formula, formula->isCommon);
    showTipDialog (TipKind::success, { .heading = "设置成功"_s });
}

void CFormulaMainComponent::preview()
{
    if (const auto formula = getSelectedFormula())
        previewFormula (formula);
}

// Ends the dialog with the selected formula. The owner hears of this choice, and then no longer of the closing.
void CFormulaMainComponent::confirm()
{
    const auto formula = getSelectedFormula();
    if (formula == nullptr)
        return;
    const SafePointer<juce::Component> alive (this);
    const auto owner = listener;
    listener = nullptr;
    if (owner != nullptr)
        owner->formulaChosen (juce::String (formula->getName()));
    if (alive != nullptr)
        endDialog (*this, dialogOk);
}

// The context menu offers what the buttons do. Where the user only chooses a formula, it stays empty and doesn't open.
void CFormulaMainComponent::fillMenu (PopupMenu& menu)
{
    const auto* item = getTree().getSelected();
    if (isChoosing() || item == nullptr)
        return;
    const bool isFormula = item->getLevel() == formulaLevel;
    const auto addButtonsToMenu = [&] (std::initializer_list<Button> offered)
    {
        for (const auto button : offered)
            menu.addItem (firstButton + button, buttons[button]->getButtonText(), buttons[button]->isEnabled());
    };

    const bool showsAllFormulas = head.getTab() == allFormulas;
    if (showsAllFormulas)
    {
        menu.addItem (openAll, "全部展开"_s, ! isFormula);
        menu.addItem (closeAll, "全部缩进"_s, ! isFormula);
        menu.addSeparator();
        addButtonsToMenu ({ newButton, modifyButton, deleteButton });
        menu.addSeparator();
    }
    if (showsAllFormulas || isFormula)
        addButtonsToMenu ({ commonButton, previewButton });
}

void CFormulaMainComponent::contextMenuRequested()
{
    PopupMenu menu (this);
    fillMenu (menu);
    if (menu.isEmpty())
        return;
    menu.showAsync (juce::PopupMenu::Options().withMinimumWidth (100), *this, [] (CFormulaMainComponent& self, int id)
    {
        if (id != 0)
            self.menuItemChosen (id);
    });
}

void CFormulaMainComponent::menuItemChosen (int id)
{
    auto* item = getTree().getSelected();
    if (id >= firstButton)
        buttons[(size_t) (id - firstButton)]->triggerClick();
    else if (item != nullptr && id == openAll)
        item->openAll();
    else if (item != nullptr)
        item->setOpen (false);
}

void CFormulaMainComponent::formulaAdded (const std::shared_ptr<CFormula>& formula)
{
    refresh();
    tellOwnerOfChange();
    showSavedInsteadOfDraft (formula);
}

// While a formula is edited, the chart may show a draft of it as a preview. Once it is saved, the chart shows the saved formula.
void CFormulaMainComponent::showSavedInsteadOfDraft (const std::shared_ptr<CFormula>& saved)
{
    const bool wasDraftOnChart = isDraftOnChart;
    isDraftOnChart = false;
    if (wasDraftOnChart && saved != nullptr)
        previewFormula (saved);
}

void CFormulaMainComponent::formulaRenamed (const juce::String& name)
{
    refresh();
    selectItem (name, formulaLevel);
    tellOwnerOfChange();
    showSavedInsteadOfDraft (store().getFormula (name.toStdString()));
}

void CFormulaMainComponent::previewFormula (const std::shared_ptr<CFormula>& formula)
{
    const bool isStored = store().getFormula (formula->getName()) == formula;
    isDraftOnChart = ! isStored;
    juce::String reason;
    if (listener != nullptr && ! listener->previewOnChart (formula, reason))
        showTipDialog (TipKind::failure, { .heading = "预览失败"_s, .message = reason });
}

void CFormulaMainComponent::editCancelled()
{
    isDraftOnChart = false;
    if (listener != nullptr)
        listener->formulaEditCancelled();
}
