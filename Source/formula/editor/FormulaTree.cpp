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

// The tree of formulas is replaced by a new one when formulas have changed. This opens and selects the same items in
// the new tree as in the former one.
void copyState (CTreeViewItemMain& formerRoot, CTreeViewItemMain& newRoot)
{
    // The identifier of an item consists of its name and the names of all items above it.
    std::map<juce::String, const CTreeViewItemMain*> formerItems;
    for (const auto* item : formerRoot.getItemsOfBranch())
        formerItems[item->getItemIdentifierString()] = item;

    for (auto* item : newRoot.getItemsOfBranch())
    {
        const auto found = formerItems.find (item->getItemIdentifierString());
        if (found == formerItems.end())
            continue;
        const auto& formerItem = *found->second;
        item->setOpen (formerItem.isOpen());

        // For the user, the selection stays the same, so it isn't reported as a new one.
        constexpr bool deselectsOthers = true;
        if (formerItem.isSelected())
            item->setSelected (true, deselectsOthers, juce::dontSendNotification);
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

// Makes the tree of common formulas: those that the user has marked to have them at hand. They stand below their
// categories, one of which is for "house indicators", the program's own.
FormulaNode makeCommonTree (const CFormulaMgr& store, bool withHouseIndicators)
{
    auto root = makeRootWithCategories (withHouseIndicators);
    for (const auto& formula : store.collectCommonFormulas())
        for (auto& node : root.children)
            if (getCategory (*formula) == node.category)
                node.children.push_back (makeNode (*formula, node.category));

    // Categories without common formulas are left out, and the first of the others is open.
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

// Lists this item of the formula tree and all items below it, from top to bottom as the open tree shows them.
std::vector<CTreeViewItemMain*> CTreeViewItemMain::getItemsOfBranch()
{
    std::vector<CTreeViewItemMain*> items { this };
    for (int i = 0; i < getNumSubItems(); ++i)
    {
        // This tree has only items of this class.
        auto* subItem = static_cast<CTreeViewItemMain*> (getSubItem (i));
        const auto itemsOfSubBranch = subItem->getItemsOfBranch();
        items.insert (items.end(), itemsOfSubBranch.begin(), itemsOfSubBranch.end());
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

// The toolkit calls this when an item in the tree of formulas was opened or closed. When it was closed, all items in it
// are closed and deselected, so that the buttons never act on a formula that is out of sight.
void CTreeViewItemMain::itemOpennessChanged (bool isNowOpen)
{
    // The second click of a double click on a folder's picture would undo the first.
    platform::DesktopWindows::ignoreRestOfDoubleClick();

    // The root of the tree is invisible. Only the toolkit closes it, and opens it again at once.
    if (isNowOpen || level == rootLevel)
        return;
    bool wasAnySelected = false;
    for (auto* item : getItemsOfBranch())
    {
        if (item == this)
            continue;
        wasAnySelected |= item->isSelected();
        item->setOpen (false);
        constexpr bool deselectsOthers = false;
        item->setSelected (false, deselectsOthers);
    }

    // Items report by themselves only that they were selected, not that they were deselected.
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

// The tree of formulas has got the keyboard. If the user came by the Tab key and nothing is selected, the first item
// gets selected, so that he sees where the keyboard is.
void FormulaTreeView::focusGained (FocusChangeType cause)
{
    juce::TreeView::focusGained (cause);

    // The root itself is invisible.
    if (cause == focusChangedByTabKey && getSelected() == nullptr && root != nullptr && root->getNumSubItems() > 0)
        root->getSubItem (0)->setSelected (true, true);
}

// Shows a new tree of formulas in place of the former one. What was open or selected stays so.
void FormulaTreeView::show (const FormulaNode& node)
{
    // The former tree lives until the end of this function, as the view still uses it until setRootItem().
    const auto formerRoot = std::exchange (root, std::make_unique<CTreeViewItemMain> (node, listener));
    if (formerRoot != nullptr)
        copyState (*formerRoot, *root);

    // The view may scroll when it gets another root.
    const auto scrollPosition = getViewport()->getViewPosition();
    setRootItem (root.get());
    getViewport()->setViewPosition (scrollPosition);
}

// Selects an item in the tree of formulas and scrolls to it. `level` tells whether it is a category, a group or a
// formula. Returns false if there is no such item.
bool FormulaTreeView::select (const juce::String& name, int level)
{
    auto* item = root != nullptr ? root->find (name, level) : nullptr;
    if (item == nullptr)
        return false;
    constexpr bool deselectsOthers = true;
    item->setSelected (true, deselectsOthers);

    // On the way up to the root, open each branch that leads to the item, and close those beside it.
    for (juce::TreeViewItem* branch = item; branch->getParentItem() != nullptr; branch = branch->getParentItem())
    {
        branch->getParentItem()->setOpen (true);
        closeNeighbours (*branch);
    }

    // Items that have just been opened have no place yet, so scrolling has to wait.
    callLater (*this, [this] { scrollToKeepItemVisible (getSelected()); });
    return true;
}

bool FormulaTreeView::keyPressed (const juce::KeyPress& key)
{
    if (key != juce::KeyPress::returnKey || getSelected() == nullptr || getSelected()->getLevel() != formulaLevel)
        return juce::TreeView::keyPressed (key);
    listener.itemActivated();
    return true;
}
