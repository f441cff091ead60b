#include "selection/conditions/ConditionTree.h"

#include "QZ_Common/PopupMenu.h"
#include "selection/InfoTip.h"
#include "selection/conditions/ParameterBox.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int rootLevel = 1, groupLevel = 2, entryLevel = 3;
const auto rootText = "选股条件"_s;
}

CConditionStock::CConditionStock (combine_condition_mgr& conditionStore) : CBaseConditionCom (rootText), store (conditionStore)
{
    tree.allowsOnlyOneOpenGroup = true;
    tree.listener = this;
    tree.setColour (skin::selection::treeGroup, juce::Colours::transparentBlack);
    addAndMakeVisible (tree);
    build();
    if (! groups.empty())
        select (withoutOrderNumber (groups.begin()->first), {}, true);
}

CConditionStock::~CConditionStock()
{
    if (parameterCallOut != nullptr)
        parameterCallOut->dismiss();
}

// Makes the tree from the stored conditions. The group with the user's combinations comes last, and has the newest of them on top.
void CConditionStock::build()
{
    groups.clear();
    for (const auto& combination : store.getAll())
        groups[combination.parentName].emplace (combination.name, combination);

    constexpr int onTop = 0, atTheEnd = -1;
    auto root = makeTreeItemNode (rootText, true, rootLevel);
    juce::ValueTree groupOfUser;
    for (const auto& [groupKey, entries] : groups)
    {
        const bool isOfUser = isCombinationGroup (groupKey);
        auto group = makeTreeItemNode (withoutOrderNumber (groupKey), false, groupLevel, groupKey);
        for (const auto& [key, entry] : entries)
            group.addChild (makeTreeItemNode (withoutOrderNumber (key), false, entryLevel, key), isOfUser ? onTop : atTheEnd, nullptr);
        if (isOfUser)
            groupOfUser = group;
        else
            root.addChild (group, atTheEnd, nullptr);
    }
    if (groupOfUser.isValid())
        root.addChild (groupOfUser, atTheEnd, nullptr);
    tree.setRoot (std::make_unique<CTreeListItem> (root));
}

// The user has saved or removed a combination: the tree is made anew, and opens the group of his combinations. A saved one is marked there.
void CConditionStock::showStored (const juce::String& combinationToMark)
{
    build();
    select (combinationGroup, withoutOrderNumber (combinationToMark), true);
}

// The marked entry or group of the tree, by its text and that of its parent.
TreeSelection CConditionStock::getSelection() const
{
    const auto* item = dynamic_cast<CTreeListItem*> (tree.getSelectedItem (0));
    if (item == nullptr)
        return {};
    const auto* parent = dynamic_cast<CTreeListItem*> (item->getParentItem());
    return { parent != nullptr ? parent->getText() : juce::String(), item->isOpen(), item->getText() };
}

// Marks the entry or the group that was marked when the user left the page.
void CConditionStock::restoreSelection (const TreeSelection& selection)
{
    const bool isGroup = selection.parentText == rootText;
    if (isGroup)
        select (selection.text, {}, selection.isOpen);
    else if (selection.text.isNotEmpty())
        select (selection.parentText, selection.text, true);
}

// Marks an entry of a group and scrolls to it. Without an entry, the group itself is marked.
void CConditionStock::select (const juce::String& group, const juce::String& entry, bool open)
{
    const auto findChild = [] (juce::TreeViewItem* parent, const juce::String& text) -> CTreeListItem*
    {
        for (int i = 0; parent != nullptr && i < parent->getNumSubItems(); ++i)
            if (auto* item = dynamic_cast<CTreeListItem*> (parent->getSubItem (i)); item != nullptr && item->getText() == text)
                return item;
        return nullptr;
    };
    auto* groupItem = findChild (tree.getRootItem(), group);
    if (groupItem == nullptr)
        return;
    groupItem->setOpen (open);
    tree.closeOtherGroups (*groupItem);
    auto* itemToMark = entry.isNotEmpty() ? findChild (groupItem, entry) : groupItem;
    if (itemToMark != nullptr)
    {
        itemToMark->setSelected (true, true);
        tree.scrollToKeepItemVisible (itemToMark);
    }
}

// A right click asks for the menu of an entry, any other click chooses the entry.
void CConditionStock::itemClicked (const juce::MouseEvent& event, CTreeListItem& item) { choose (item, event.mods.isPopupMenu()); }

// Return chooses the marked condition, as a click does. If a group is marked, the tree has used the key already to open it.
bool CConditionStock::keyPressed (const juce::KeyPress& key)
{
    constexpr bool wantsMenu = false;
    auto* markedItem = dynamic_cast<CTreeListItem*> (tree.getSelectedItem (0));
    if (markedItem == nullptr || key != juce::KeyPress (juce::KeyPress::returnKey))
        return false;
    choose (*markedItem, wantsMenu);
    return true;
}

// An entry of the tree was clicked. The user's own combinations are chosen at once, and have a menu. Other conditions first ask for their values.
void CConditionStock::choose (const CTreeListItem& item, bool wantsMenu)
{
    tip = nullptr;
    const auto key = item.getExtra().toString();
    if (item.getLevel() != entryLevel || key.isEmpty())
        return;
    for (const auto& [groupKey, entries] : groups)
    {
        const auto entry = entries.find (key);
        if (entry == entries.end())
            continue;
        const auto& combination = entry->second;
        const bool isOfUser = isCombinationGroup (groupKey);
        if (isOfUser && wantsMenu)
            showEntryMenu (key);
        else if (isOfUser)
            runCallback (onCombinationChosen, combination);
        else if (! wantsMenu && ! combination.conditions.empty())
            showParameterBox (combination.conditions.front(), tree.getScreenY() + item.getItemPosition (true).getY());
        return;
    }
}

// The menu of a combination of the user, which can remove it.
void CConditionStock::showEntryMenu (const juce::String& key)
{
    constexpr int removeItem = 1;
    PopupMenu menu (this);
    menu.recordedText = combinationGroup;                // for the usage records, which mustn't contain the user's own names
    menu.addItem (removeItem, "删除组合条件"_s);
    menu.showAsync (juce::PopupMenu::Options().withMinimumWidth (100).withMousePosition(), *this, [key] (CConditionStock& self, int chosenItem)
    {
        if (chosenItem != removeItem)
            return;
        if (self.store.remove (key))
        {
            const auto scrollPosition = self.tree.getViewport()->getViewPosition();
            self.showStored ({});
            self.tree.getViewport()->setViewPosition (scrollPosition);
        }
        else
            showInfoTip ("删除失败"_s);
    });
}

// Opens a box beside the row of a condition, where the user enters its values. `rowTop` is the place of that row on the screen.
void CConditionStock::showParameterBox (const st_condition& condition, int rowTop)
{
    auto box = std::make_unique<CParameterSetBox> (condition);
    box->onResult = [self = SafePointer (this)] (bool confirmed, const st_condition& edited)
    {
        if (self == nullptr)
            return;
        if (self->parameterCallOut != nullptr)
            self->parameterCallOut->dismiss();
        if (confirmed)
            runCallback (self->onConditionChosen, edited);
    };
    const auto area = tree.getScreenBounds();
    const bool isInLowerHalf = rowTop >= area.getCentreY();
    parameterCallOut = CFixDockCallOutBox::launch (std::move (box), { .target = area.withTop (rowTop).withHeight (tree.rowHeight),
                                                                      .placement = isInLowerHalf ? CallOut::rightHigher : CallOut::rightLower,
                                                                      .fill = findColour (skin::selection::dialog),
                                                                      .outline = findColour (skin::selection::dialogOutline),
                                                                      .inset = 16 });
}

// The mouse is over another row. If it stays there for a second, the timer shows a tip with the whole text of the row.
void CConditionStock::itemUnderMouseChanged()
{
    constexpr int tipDelay = 1000;
    tip = nullptr;
    startTimer (tipDelay);
}

// The mouse has been over a row for a second. If the row is too narrow for its text, a tip beside it shows the whole text.
void CConditionStock::timerCallback()
{
    constexpr int textIndent = 40;
    stopTimer();
    const auto* item = dynamic_cast<CTreeListItem*> (tree.getItemAt (tree.getMouseXYRelative().y));
    if (item == nullptr || ! tree.isMouseOver (true))
        return;
    const int textWidth = getTextWidth (makeYaHeiFont (tree.fontHeight * 0.9f), item->getText());
    const bool isWholeTextVisible = textWidth <= tree.getViewport()->getMaximumVisibleWidth() - textIndent;
    if (isWholeTextVisible)
        return;
    tip = std::make_unique<CTipBar> (item->getText());
    tip->showAt (tree.localPointToGlobal (juce::Point (tree.getWidth() + 6, item->getItemPosition (true).getY())), *this);
}

void CConditionStock::resized()
{
    CBaseConditionCom::resized();
    tree.setBounds (getContentArea().withTrimmedTop (6));
}
