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
        select (getKeyText (groups.begin()->first), {}, true);
}

CConditionStock::~CConditionStock()
{
    if (parameterCallOut != nullptr)
        parameterCallOut->dismiss();
}

void CConditionStock::build()
{
    groups.clear();
    for (const auto& combination : store.getAll())
        groups[combination.parentName].emplace (combination.name, combination);

    auto root = makeTreeItemNode (rootText, true, rootLevel);
    juce::ValueTree combinations;
    for (const auto& [groupKey, entries] : groups)
    {
        auto group = makeTreeItemNode (getKeyText (groupKey), false, groupLevel, groupKey);
        const int place = isCombinationGroup (groupKey) ? 0 : -1;                // the newest combination on top; -1: at the end
        for (const auto& [key, entry] : entries)
            group.addChild (makeTreeItemNode (getKeyText (key), false, entryLevel, key), place, nullptr);
        if (isCombinationGroup (groupKey))
            combinations = group;
        else
            root.addChild (group, -1, nullptr);
    }
    if (combinations.isValid())
        root.addChild (combinations, -1, nullptr);
    tree.setRoot (std::make_unique<CTreeListItem> (root));
}

void CConditionStock::showStored (const juce::String& combinationToMark)
{
    build();
    select (combinationGroup, getKeyText (combinationToMark), true);
}

//======================================================================================================================
TreeSelection CConditionStock::getSelection() const
{
    const auto* item = dynamic_cast<CTreeListItem*> (tree.getSelectedItem (0));
    if (item == nullptr)
        return {};
    const auto* parent = dynamic_cast<CTreeListItem*> (item->getParentItem());
    return { parent != nullptr ? parent->getText() : juce::String(), item->isOpen(), item->getText() };
}

void CConditionStock::restoreSelection (const TreeSelection& selection)
{
    if (selection.parentText == rootText)
        select (selection.text, {}, selection.isOpen);
    else if (selection.text.isNotEmpty())
        select (selection.parentText, selection.text, true);
}

void CConditionStock::select (const juce::String& group, const juce::String& entry, bool open)
{
    const auto findChild = [] (juce::TreeViewItem* parent, const juce::String& text) -> CTreeListItem*
    {
        for (int i = 0; parent != nullptr && i < parent->getNumSubItems(); ++i)
            if (auto* item = dynamic_cast<CTreeListItem*> (parent->getSubItem (i)); item != nullptr && item->getText() == text)
                return item;
        return nullptr;
    };
    auto* row = findChild (tree.getRootItem(), group);
    if (row == nullptr)
        return;
    row->setOpen (open);
    tree.closeOtherGroups (*row);
    if (auto* item = entry.isNotEmpty() ? findChild (row, entry) : row)
    {
        item->setSelected (true, true);
        tree.scrollToKeepItemVisible (item);
    }
}

//======================================================================================================================
void CConditionStock::itemClicked (const juce::MouseEvent& event, CTreeListItem& item) { choose (item, event.mods.isPopupMenu()); }

// Return opens the marked condition; on a group, the tree itself has taken the key.
bool CConditionStock::keyPressed (const juce::KeyPress& key)
{
    auto* item = dynamic_cast<CTreeListItem*> (tree.getSelectedItem (0));
    if (item == nullptr || key != juce::KeyPress (juce::KeyPress::returnKey))
        return false;
    choose (*item, false);
    return true;
}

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
        if (wantsMenu)
        {
            if (isCombinationGroup (groupKey))
                showEntryMenu (key);
        }
        else if (isCombinationGroup (groupKey))
            runCallback (onCombinationChosen, entry->second);
        else if (! entry->second.conditions.empty())
            showParameterBox (entry->second.conditions.front(), tree.getScreenY() + item.getItemPosition (true).getY());
        return;
    }
}

void CConditionStock::showEntryMenu (const juce::String& key)
{
    CBuryPopupMenu menu (this);
    menu.recordedText = combinationGroup;                // names of combinations are private
    menu.addItem (1, "删除组合条件"_s);
    menu.showAsync (juce::PopupMenu::Options().withMinimumWidth (100).withMousePosition(), *this, [key] (CConditionStock& self, int id)
    {
        if (id != 1)
            return;
        if (self.store.remove (key))
        {
            const auto place = self.tree.getViewport()->getViewPosition();
            self.showStored ({});
            self.tree.getViewport()->setViewPosition (place);
        }
        else
            showInfoTip ("删除失败"_s);
    });
}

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

//======================================================================================================================
// A text that is cut shows whole beside its row when the mouse has been on it for a while.
void CConditionStock::itemUnderMouseChanged()
{
    constexpr int tipDelay = 1000;
    tip = nullptr;
    startTimer (tipDelay);
}

void CConditionStock::timerCallback()
{
    constexpr int indent = 40;
    stopTimer();
    const auto* item = dynamic_cast<CTreeListItem*> (tree.getItemAt (tree.getMouseXYRelative().y));
    if (item == nullptr || ! tree.isMouseOver (true)
        || getTextWidth (makeYaHeiFont (tree.fontHeight * 0.9f), item->getText())
           <= tree.getViewport()->getMaximumVisibleWidth() - indent)
        return;
    tip = std::make_unique<CTipBar> (item->getText());
    tip->showAt (tree.localPointToGlobal (juce::Point (tree.getWidth() + 6, item->getItemPosition (true).getY())), *this);
}

void CConditionStock::resized()
{
    CBaseConditionCom::resized();
    tree.setBounds (getContentArea().withTrimmedTop (6));
}
