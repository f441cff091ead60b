#include "selection/conditions/ConditionTree.h"

#include <ranges>

#include "QZ_Common/PopupMenu.h"
#include "selection/InfoTip.h"
#include "selection/conditions/ParameterBox.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int rootLevel = 1, groupLevel = 2, entryLevel = 3;
constexpr bool opened = true, closed = false;
const auto rootText = "选股条件"_s;

// The item with this text directly below `parent`. Null: there is none.
CTreeListItem* findChild (const juce::TreeViewItem& parent, const juce::String& text)
{
    for (int i = 0; i < parent.getNumSubItems(); ++i)
    {
        auto* child = dynamic_cast<CTreeListItem*> (parent.getSubItem (i));
        if (child != nullptr && child->getText() == text)
            return child;
    }
    return nullptr;
}

// Makes the item of a group in the tree, with its entries.
juce::ValueTree makeGroupItem (const juce::String& groupKey, const CConditionStock::Entries& entries)
{
    constexpr int atTop = 0, atEnd = -1;
    const bool isNewestFirst = CConditionStock::isCombinationGroup (groupKey);
    auto group = makeTreeItemNode (withoutOrderNumber (groupKey), closed, groupLevel, groupKey);
    for (const auto& key : std::views::keys (entries))
        group.addChild (makeTreeItemNode (withoutOrderNumber (key), closed, entryLevel, key), isNewestFirst ? atTop : atEnd, nullptr);
    return group;
}
}

// The panel 选股条件: a tree of all conditions, by group. At first, the first group is selected and open.
CConditionStock::CConditionStock (combine_condition_mgr& conditionStore) : CBaseConditionCom (rootText), store (conditionStore)
{
    tree.allowsOnlyOneOpenGroup = true;
    tree.listener = this;
    tree.setColour (skin::selection::treeGroup, juce::Colours::transparentBlack);
    addAndMakeVisible (tree);
    build();                                             // makes the tree and its groups from the stored conditions
    if (! groups.empty())
        select (withoutOrderNumber (groups.begin()->first));             // The key of a group begins with a number, as in "5#组合条件".
}

CConditionStock::~CConditionStock() { closeBox (parameterCallOut); }

// Makes the tree from the stored conditions. The group with the combinations of conditions that the user has saved comes last.
void CConditionStock::build()
{
    groups.clear();
    for (const auto& condition : store.getAll())
        groups[condition.parentName].emplace (condition.name, condition);

    auto root = makeTreeItemNode (rootText, opened, rootLevel);
    juce::ValueTree groupOfUser;
    for (const auto& [groupKey, entries] : groups)
    {
        const auto group = makeGroupItem (groupKey, entries);
        if (isCombinationGroup (groupKey))
            groupOfUser = group;
        else
            root.appendChild (group, nullptr);
    }
    if (groupOfUser.isValid())
        root.appendChild (groupOfUser, nullptr);
    tree.setRoot (std::make_unique<CTreeListItem> (root));
}

// The user has saved or removed a combination. Makes the tree anew, and opens the group of his combinations. A saved combination is selected there.
void CConditionStock::showCombinations (const juce::String& savedCombination)
{
    build();
    select (combinationGroup, withoutOrderNumber (savedCombination), opened);
}

// The selected entry or group of the tree, by its text and that of its parent.
TreeSelection CConditionStock::getSelection() const
{
    const auto* item = dynamic_cast<CTreeListItem*> (tree.getSelectedItem (0));
    if (item == nullptr)
        return {};
    const auto* parent = dynamic_cast<CTreeListItem*> (item->getParentItem());
    return { .parentText = parent != nullptr ? parent->getText() : juce::String(), .isOpen = item->isOpen(), .text = item->getText() };
}

// The user has come back to the page. In the tree of conditions, this marks the entry or the group of entries that was
// marked when he left.
void CConditionStock::restoreSelection (const TreeSelection& marked)
{
    // Groups are directly below the root of the tree. A marked group may be closed, but that of a marked entry is open.
    const bool isGroup = marked.parentText == rootText;
    const juce::String noEntry;
    if (isGroup)
        select (marked.text, noEntry, marked.isOpen);
    else if (marked.text.isNotEmpty())
        select (marked.parentText, marked.text);
}

// Selects an entry of a group and scrolls to it. Without an entry, the group itself is selected.
void CConditionStock::select (const juce::String& groupText, const juce::String& entryText, bool isGroupOpen)
{
    auto* group = findChild (*tree.getRootItem(), groupText);
    if (group == nullptr)
        return;
    group->setOpen (isGroupOpen);
    tree.closeOtherGroups (*group);

    auto* item = entryText.isEmpty() ? group : findChild (*group, entryText);
    if (item == nullptr)
        return;
    item->setSelected (true, true);
    tree.scrollToKeepItemVisible (item);
}

// A right click opens the menu of an entry, any other click chooses the entry.
void CConditionStock::itemClicked (const juce::MouseEvent& event, CTreeListItem& item)
{
    tip = nullptr;
    if (event.mods.isPopupMenu())
        showMenu (item);
    else
        choose (item);
}

// Return chooses the selected entry, as a click does.
bool CConditionStock::keyPressed (const juce::KeyPress& key)
{
    auto* item = dynamic_cast<CTreeListItem*> (tree.getSelectedItem (0));
    if (item == nullptr || key != juce::KeyPress (juce::KeyPress::returnKey))
        return false;
    tip = nullptr;
    choose (*item);
    return true;
}

// Returns the condition, or the combination of conditions, that an item of the tree stands for, as it was when the tree
// was made: another window may have removed it since. Null: there is none, as for a group.
const select_stock_combine_condition* CConditionStock::findEntry (const CTreeListItem& item) const
{
    if (item.getLevel() != entryLevel)
        return nullptr;
    for (const auto& entries : std::views::values (groups))
        if (const auto found = entries.find (item.getExtra().toString()); found != entries.end())
            return &found->second;
    return nullptr;
}

// A combination that the user has saved is chosen as it is. Any other entry is a single condition: the user first enters its values in a box.
void CConditionStock::choose (const CTreeListItem& item)
{
    const auto* entry = findEntry (item);
    if (entry == nullptr)
        return;
    if (isCombinationGroup (entry->parentName))
        runCallback (onCombinationChosen, *entry);
    else if (! entry->conditions.empty())
        showParameterBox (entry->conditions.front(), item);
}

// Opens a box beside the entry of a condition, where the user enters the values. When he confirms them, the condition is chosen.
void CConditionStock::showParameterBox (const st_condition& condition, const CTreeListItem& entry)
{
    const auto treeOnScreen = tree.getScreenBounds();
    const int yInTree = entry.getItemPosition (true).getY();
    const auto entryOnScreen = treeOnScreen.withHeight (tree.rowHeight).translated (0, yInTree);
    const bool isInLowerHalf = entryOnScreen.getY() >= treeOnScreen.getCentreY();
    const auto placement = isInLowerHalf ? CallOut::rightHigher : CallOut::rightLower;
    parameterCallOut = openParameterBox (*this, condition, { .target = entryOnScreen, .placement = placement }, onConditionChosen);
}

// Only the user's own combinations have a menu, which can remove them.
void CConditionStock::showMenu (const CTreeListItem& item)
{
    const auto* entry = findEntry (item);
    if (entry == nullptr || ! isCombinationGroup (entry->parentName))
        return;
    constexpr int removeItem = 1;
    PopupMenu menu (this);
    menu.textForUsageRecords = combinationGroup;         // for the usage records, which mustn't contain the user's own names
    menu.addItem (removeItem, "删除组合条件"_s);
    const auto options = juce::PopupMenu::Options().withMinimumWidth (100).withMousePosition();
    menu.showAsync (options, *this, [name = entry->name] (CConditionStock& self, int chosenItem)
    {
        if (chosenItem == removeItem)
            self.removeCombination (name);
    });
}

// Removes a combination of the user. The tree is made anew without it, and stays where the user has scrolled to.
void CConditionStock::removeCombination (const juce::String& name)
{
    if (! store.remove (name))
        return showInfoTip ("删除失败"_s);
    const auto scrollPosition = tree.getViewport()->getViewPosition();
    showCombinations();
    tree.getViewport()->setViewPosition (scrollPosition);
}

// The mouse is over another row. If it stays there for a second, the timer shows a tip with the whole text of the row.
void CConditionStock::itemUnderMouseChanged()
{
    constexpr int tipDelay = 1000;
    tip = nullptr;
    startTimer (tipDelay);
}

// Called a second after the mouse has come to a row of the tree. If the row is too narrow for its text, a small box
// beside it, the `tip`, shows the whole text.
void CConditionStock::timerCallback()
{
    stopTimer();

    // The timer also runs when the mouse has left the rows.
    const auto* item = dynamic_cast<CTreeListItem*> (tree.getItemAt (tree.getMouseXYRelative().y));
    if (item == nullptr || ! tree.isMouseOver (true))
        return;

    // The tree indents its entries, and writes them a little smaller than their groups.
    constexpr int entryIndent = 40;
    const auto entryFont = makeYaHeiFont (tree.fontHeight * 0.9f);
    const int neededWidth = entryIndent + getTextWidth (entryFont, item->getText());
    const bool isWholeTextVisible = neededWidth <= tree.getViewport()->getMaximumVisibleWidth();
    if (isWholeTextVisible)
        return;

    const juce::Point besideRow (tree.getWidth() + 6, item->getItemPosition (true).getY());
    tip = std::make_unique<CTipBar> (item->getText());
    tip->showAt (tree.localPointToGlobal (besideRow), *this);
}

void CConditionStock::resized()
{
    CBaseConditionCom::resized();
    tree.setBounds (getContentArea().withTrimmedTop (6));
}
