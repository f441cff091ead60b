#include "formula/editor/FormulaTree.h"

#include "QZ_Common/MessageThread.h"
#include "constants/Formulas.h"
#include "formula/FormulaStore.h"
#include "platform/desktop_windows/DesktopWindows.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"

namespace
{
constexpr uint32_t commonColour = 0xff006fff;

FormulaNode makeNode (const CFormula& formula, int category)
{
    return { .text = juce::String (formula.getName()), .level = formulaLevel, .category = category,
             .isUsersOwn = ! formula.isSystem, .isCommon = formula.isCommon };
}

// The tree's root with the categories of formulas below it. House indicators are the program's own.
FormulaNode makeRootWithCategories (bool withHouseIndicators)
{
    FormulaNode root { .text = "指标系统"_s, .open = true };
    for (const int category : FormulaManagerGroups)
        if (category != formula_types::house || withHouseIndicators)
            root.children.push_back ({ .text = juce::String (CFormulaMgr::getGroupName (category)), .level = categoryLevel, .category = category });
    return root;
}

std::vector<FormulaNode> makeGroups (const CFormulaMgr& store, int category)
{
    auto groupNames = store.getTreeItems (category);
    std::sort (groupNames.begin(), groupNames.end());
    std::vector<FormulaNode> groups;
    for (const auto& name : groupNames)
        groups.push_back ({ .text = juce::String (name), .level = groupLevel, .category = category,
                            .isUsersOwn = isUsersOwnGroup (store, juce::String (name), category) });
    for (const auto& formula : store.getAllFormulas())
    {
        if (formula->categoryId != category)
            continue;
        const auto group = std::ranges::find (groups, juce::String (formula->getGroupText()), &FormulaNode::text);
        if (group != groups.end())
            group->children.push_back (makeNode (*formula, category));
    }
    return groups;
}

void closeNeighbours (juce::TreeViewItem& item)
{
    auto& parent = *item.getParentItem();
    for (int i = 0; i < parent.getNumSubItems(); ++i)
        if (parent.getSubItem (i) != &item)
            parent.getSubItem (i)->setOpen (false);
}

// Opens and selects the same items in a new tree as in the former one.
void copyState (CTreeViewItemMain& formerRoot, CTreeViewItemMain& newRoot)
{
    std::map<juce::String, const CTreeViewItemMain*> formerItems;
    for (const auto* item : formerRoot.getItemsOfBranch())
        formerItems[item->getItemIdentifierString()] = item;
    for (auto* item : newRoot.getItemsOfBranch())
    {
        const auto former = formerItems.find (item->getItemIdentifierString());
        if (former == formerItems.end())
            continue;
        item->setOpen (former->second->isOpen());
        if (former->second->isSelected())
            item->setSelected (true, true, juce::dontSendNotification);
    }
}
}

// Makes the tree that shows the user all formulas, by category and group. House indicators are the program's own
// formulas, which aren't offered everywhere.
FormulaNode makeGroupTree (const CFormulaMgr& store, bool withHouseIndicators)
{
    // At first, only the first category is open.
    auto root = makeRootWithCategories (withHouseIndicators);
    root.children.front().open = true;
    for (auto& categoryNode : root.children)
    {
        const int category = categoryNode.category;

        // House indicators have no groups. Despite its name, getListedFormulas() returns only house indicators.
        if (category == formula_types::house)
            for (const auto& houseIndicator : store.getListedFormulas())
                categoryNode.children.push_back (makeNode (*houseIndicator, category));

        // The category for combinations of conditions stays empty.
        const bool hasGroups = category != formula_types::house && category != formula_types::combination;
        if (hasGroups)
            categoryNode.children = makeGroups (store, category);
    }
    return root;
}

static int getCategory (const CFormula& formula) { return formula.isHouseIndicator() ? formula_types::house : formula.categoryId; }

// The formulas that the user has marked as common, by category. House indicators are the program's own.
FormulaNode makeCommonTree (const CFormulaMgr& store, bool withHouseIndicators)
{
    auto root = makeRootWithCategories (withHouseIndicators);
    for (const auto& formula : store.collectCommonFormulas())
        for (auto& node : root.children)
            if (getCategory (*formula) == node.category)
                node.children.push_back (makeNode (*formula, node.category));
    std::erase_if (root.children, [] (const FormulaNode& node) { return node.children.empty(); });
    if (! root.children.empty())
        root.children.front().open = true;
    return root;
}

// A group is the user's own if it is empty or holds a formula of his own. He may rename and delete only such groups.
bool isUsersOwnGroup (const CFormulaMgr& store, const juce::String& group, int category)
{
    const auto formulas = store.collectFormulasOfTypeAndGroup (category, group.toStdString());
    return formulas.empty() || std::any_of (formulas.begin(), formulas.end(), [] (const auto& formula) { return ! formula->isSystem; });
}

CTreeViewItemMain::CTreeViewItemMain (const FormulaNode& node, CListener& newListener)
    : text (node.text), level (node.level), category (node.category), isUsersOwn (node.isUsersOwn), isCommon (node.isCommon), listener (newListener)
{
    setDrawsInLeftMargin (true);
    for (const auto& child : node.children)
        addSubItem (new CTreeViewItemMain (child, listener));
    setOpen (node.open);
}

// This item, and all items below it in the order of the tree.
std::vector<CTreeViewItemMain*> CTreeViewItemMain::getItemsOfBranch()
{
    std::vector<CTreeViewItemMain*> items { this };
    for (int i = 0; i < getNumSubItems(); ++i)
    {
        const auto itemsBelow = static_cast<CTreeViewItemMain*> (getSubItem (i))->getItemsOfBranch();
        items.insert (items.end(), itemsBelow.begin(), itemsBelow.end());
    }
    return items;
}

CTreeViewItemMain* CTreeViewItemMain::find (const juce::String& name, int wantedLevel)
{
    const auto items = getItemsOfBranch();
    const auto found = std::ranges::find_if (items, [&] (const auto* item) { return item->level == wantedLevel && item->text == name; });
    return found != items.end() ? *found : nullptr;
}

void CTreeViewItemMain::openAll()
{
    for (auto* item : getItemsOfBranch())
        item->setOpen (true);
}

// Draws an item in the tree of formulas: a category, a group or a formula.
void CTreeViewItemMain::paintItem (juce::Graphics& g, int width, int height)
{
    // Items that can be opened have a folder in the margin left of the text. For all others, this draws a pen there if
    // they are the user's own formulas, or else a sheet of paper.
    if (getNumSubItems() == 0)
    {
        const auto picture = loadImageFile (level == formulaLevel && isUsersOwn ? "pen" : "tree_empty");
        g.drawImageAt (picture, -picture.getWidth() - 5, (height - picture.getHeight()) / 2);
    }

    // The user's own formulas and groups are orange. Of the others, his favourites (common formulas) are blue.
    uint32_t textColour = formulaColours::text;
    if (isUsersOwn)
        textColour = formulaColours::orange;
    else if (isCommon)
        textColour = commonColour;
    g.setColour (juce::Colour (textColour));
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, text, 0, 0, width, height, juce::Justification::centredLeft);
}

void CTreeViewItemMain::paintOpenCloseButton (juce::Graphics& g, const juce::Rectangle<float>& area, juce::Colour, bool)
{
    const auto picture = loadImageFile (isOpen() ? "tree_open" : "tree_close");
    g.drawImage (picture, area, juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize);
}

void CTreeViewItemMain::itemClicked (const juce::MouseEvent& event)
{
    if (event.mods.isRightButtonDown())
        listener.contextMenuRequested();
}

void CTreeViewItemMain::itemDoubleClicked (const juce::MouseEvent&)
{
    if (level == formulaLevel)
        listener.itemActivated();
    else
        setOpen (! isOpen());
}

// The item that was marked before isn't reported: the note beside the tree would slide out and in again.
void CTreeViewItemMain::itemSelectionChanged (bool isNowSelected)
{
    if (isNowSelected)
        listener.itemSelected();
}

// When an item is closed, closes and deselects all items in it, so that the buttons never act on a formula that is out of sight.
void CTreeViewItemMain::itemOpennessChanged (bool isNowOpen)
{
    platform::DesktopWindows::ignoreRestOfDoubleClick(); // the second click on a folder's picture would undo the first
    if (isNowOpen || level == rootLevel)                 // The root of the tree is invisible: the user can't close it.
        return;
    bool wasAnySelected = false;
    for (auto* item : getItemsOfBranch())
    {
        if (item == this)
            continue;
        wasAnySelected |= item->isSelected();
        item->setOpen (false);
        item->setSelected (false, false);
    }
    if (wasAnySelected)
        listener.itemSelected();
}

FormulaTreeView::FormulaTreeView (CTreeViewItemMain::CListener& newListener) : listener (newListener)
{
    setRootItemVisible (false);
    setMultiSelectEnabled (false);
    getViewport()->setScrollBarThickness (13);
    getViewport()->setWantsKeyboardFocus (false);        // the tree has the keyboard
}

// When the user reaches the tree by the Tab key and nothing is selected, the first item gets selected. So he sees where the keyboard is.
void FormulaTreeView::focusGained (FocusChangeType cause)
{
    juce::TreeView::focusGained (cause);
    if (cause == focusChangedByTabKey && getSelected() == nullptr && root != nullptr && root->getNumSubItems() > 0)
        root->getSubItem (0)->setSelected (true, true);
}

// Shows a new tree. What was open or selected stays so.
void FormulaTreeView::show (const FormulaNode& node)
{
    const auto formerRoot = std::exchange (root, std::make_unique<CTreeViewItemMain> (node, listener));
    if (formerRoot != nullptr)
        copyState (*formerRoot, *root);
    const auto scrollPosition = getViewport()->getViewPosition();
    setRootItem (root.get());
    getViewport()->setViewPosition (scrollPosition);
}

// Selects an item and scrolls to it. Only the branches that lead to it are open afterwards. Returns false if there is no such item.
bool FormulaTreeView::select (const juce::String& name, int level)
{
    auto* item = root != nullptr ? root->find (name, level) : nullptr;
    if (item == nullptr)
        return false;
    item->setSelected (true, true);
    for (juce::TreeViewItem* branch = item; branch->getParentItem() != nullptr; branch = branch->getParentItem())
    {
        branch->getParentItem()->setOpen (true);
        closeNeighbours (*branch);
    }
    callLater (*this, [this] { scrollToKeepItemVisible (getSelected()); });      // Items that have just been opened have no place yet.
    return true;
}

bool FormulaTreeView::keyPressed (const juce::KeyPress& key)
{
    if (key != juce::KeyPress::returnKey || getSelected() == nullptr || getSelected()->getLevel() != formulaLevel)
        return juce::TreeView::keyPressed (key);
    listener.itemActivated();
    return true;
}
