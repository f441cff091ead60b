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

// Makes the item of a group in the tree of conditions, with an item for each entry of the group. Keys such as "2#盈利"
// begin with a number that orders them. Users see only the text behind it.
juce::ValueTree makeGroupItem (const juce::String& groupKey, const CConditionStock::Entries& entries)
{
    // The newest entry has the highest number. In the group of what the user has saved himself, it stands first.
    constexpr int atTop = 0, atEnd = -1;
    const bool isNewestFirst = CConditionStock::isCombinationGroup (groupKey);
    auto group = makeTreeItemNode (withoutOrderNumber (groupKey), closed, groupLevel, groupKey);
    for (const auto& key : std::views::keys (entries))
        group.addChild (makeTreeItemNode (withoutOrderNumber (key), closed, entryLevel, key), isNewestFirst ? atTop : atEnd, nullptr);
    return group;
}
}

// Creates the panel 选股条件, where the user picks conditions that shares must fulfil, such as a high profit. It shows them
// as a tree: each group, such as 盈利 (profit), can be opened.
CConditionStock::CConditionStock (combine_condition_mgr& conditionStore) : CBaseConditionCom (rootText), store (conditionStore)
{
    tree.allowsOnlyOneOpenGroup = true;
    tree.listener = this;
    tree.setColour (skin::selection::treeGroup, juce::Colours::transparentBlack);
    addAndMakeVisible (tree);

    // Fill the tree, and `groups`, with the stored conditions.
    build();

    // At first, the first group is open. Its key, such as "2#盈利", begins with a number that the tree doesn't show.
    if (! groups.empty())
        select (withoutOrderNumber (groups.begin()->first));
}

CConditionStock::~CConditionStock() { closeBox (parameterCallOut); }

// Makes the tree from which the user chooses conditions for his search. It has groups of conditions, and as its last
// group the combinations of conditions that he has saved himself.
void CConditionStock::build()
{
    // `parentName` is the key of the group. The groups, and the conditions in each, are sorted by the numbers with
    // which their keys begin.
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

    // He may not have saved any.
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

// Returns which entry or group is selected in the tree of conditions, so that it can be selected again when the user
// comes back to the page. Its text and that of its parent are enough to find it.
TreeSelection CConditionStock::getSelection() const
{
    const auto* item = dynamic_cast<CTreeListItem*> (tree.getSelectedItem (0));
    if (item == nullptr)
        return {};
    const auto* parent = dynamic_cast<CTreeListItem*> (item->getParentItem());
    const auto parentText = parent != nullptr ? parent->getText() : juce::String();
    return { .parentText = parentText, .isOpen = item->isOpen(), .text = item->getText() };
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

// Selects an entry in a group of the tree, and scrolls to it. Without an entry, the group itself is selected.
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
    constexpr bool deselectsOthers = true;
    item->setSelected (true, deselectsOthers);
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

// Finds what an item of the tree stands for: a condition for shares, or a combination of several conditions. Null: it
// stands for neither, such as the item of a group.
const select_stock_combine_condition* CConditionStock::findEntry (const CTreeListItem& item) const
{
    if (item.getLevel() != entryLevel)
        return nullptr;

    // getExtra() is the key under which the entry is stored in its group.
    for (const auto& entries : std::views::values (groups))
        if (const auto found = entries.find (item.getExtra().toString()); found != entries.end())
            return &found->second;
    return nullptr;
}

// Chooses what the user has clicked in the tree of conditions. A combination of conditions that he has saved is chosen
// as it is. For a single condition, such as one on the net profit, he first enters the values in a box.
void CConditionStock::choose (const CTreeListItem& item)
{
    // A group of conditions has no entry, and can't be chosen.
    const auto* entry = findEntry (item);
    if (entry == nullptr)
        return;
    if (isCombinationGroup (entry->parentName))
        runCallback (onCombinationChosen, *entry);
    else if (! entry->conditions.empty())
        showParameterBox (entry->conditions.front(), item);
}

// Opens a box beside a condition in the tree, where the user enters its values, such as the least profit of a company.
// When he confirms them, the condition is chosen.
void CConditionStock::showParameterBox (const st_condition& condition, const CTreeListItem& entry)
{
    const auto treeOnScreen = tree.getScreenBounds();
    const int yInTree = entry.getItemPosition (true).getY();
    const auto entryOnScreen = treeOnScreen.withHeight (tree.rowHeight).translated (0, yInTree);

    // The box extends to where there is more room: upwards from an entry in the lower half of the tree, else downwards.
    const bool isInLowerHalf = entryOnScreen.getY() >= treeOnScreen.getCentreY();
    const auto placement = isInLowerHalf ? CallOut::rightHigher : CallOut::rightLower;
    parameterCallOut = openParameterBox (*this, condition, { .target = entryOnScreen, .placement = placement }, onConditionChosen);
}

// Opens the menu of an item in the tree of conditions. Only combinations of conditions that the user has saved himself
// have a menu, by which he can remove them.
void CConditionStock::showMenu (const CTreeListItem& item)
{
    const auto* entry = findEntry (item);
    if (entry == nullptr || ! isCombinationGroup (entry->parentName))
        return;
    constexpr int removeItem = 1;
    PopupMenu menu (this);

    // The usage records get this general text, as they mustn't contain the user's own names.
    menu.textForUsageRecords = combinationGroup;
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

// The mouse has moved to another row of the tree, or away from it. Closes the tip of the former row. After a second,
// timerCallback() shows a tip with the whole text of the new row, unless the row has room for it.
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
