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
             .isOwn = ! formula.isSystem, .isCommon = formula.isCommon };
}

// The tree's root with the categories of formulas below it. House indicators are those of our own making.
FormulaNode makeRoot (bool withHouseIndicators)
{
    FormulaNode root { .text = "指标系统"_s, .open = true };
    for (const int category : FormulaManagerGroups)
        if (category != formula_types::house || withHouseIndicators)
            root.children.push_back ({ .text = juce::String (CFormulaMgr::getGroupName (category)), .level = categoryLevel, .category = category });
    return root;
}

std::vector<FormulaNode> makeGroups (const CFormulaMgr& store, int category)
{
    auto groups = store.getTreeItems (category);
    std::sort (groups.begin(), groups.end());
    std::vector<FormulaNode> nodes;
    for (const auto& group : groups)
        nodes.push_back ({ .text = juce::String (group), .level = groupLevel, .category = category,
                           .isOwn = isEditableGroup (store, juce::String (group), category) });
    for (const auto& formula : store.getAllFormulas())
    {
        if (formula->categoryId != category)
            continue;
        const auto group = std::ranges::find (nodes, juce::String (formula->getGroupText()), &FormulaNode::text);
        if (group != nodes.end())
            group->children.push_back (makeNode (*formula, category));
    }
    return nodes;
}

void closeNeighbours (juce::TreeViewItem& item)
{
    auto& parent = *item.getParentItem();
    for (int i = 0; i < parent.getNumSubItems(); ++i)
        if (parent.getSubItem (i) != &item)
            parent.getSubItem (i)->setOpen (false);
}
}

// Every formula by category and group. House indicators have no groups, and combinations of conditions aren't shown here.
FormulaNode makeGroupTree (const CFormulaMgr& store, bool withHouseIndicators)
{
    auto root = makeRoot (withHouseIndicators);
    root.children.front().open = true;
    for (auto& node : root.children)
    {
        if (node.category == formula_types::house)
            for (const auto& formula : store.getListedFormulas())
                node.children.push_back (makeNode (*formula, node.category));
        else if (node.category != formula_types::combination)
            node.children = makeGroups (store, node.category);
    }
    return root;
}

// The formulas that the user has marked as common, by category. Categories without any are left out.
FormulaNode makeCommonTree (const CFormulaMgr& store, bool withHouseIndicators)
{
    auto root = makeRoot (withHouseIndicators);
    for (const auto& formula : store.collectCommonFormulas())
    {
        const int category = formula->isHouseIndicator() ? formula_types::house : formula->categoryId;
        const auto node = std::ranges::find (root.children, category, &FormulaNode::category);
        if (node != root.children.end())
            node->children.push_back (makeNode (*formula, category));
    }
    std::erase_if (root.children, [] (const FormulaNode& category) { return category.children.empty(); });
    if (! root.children.empty())
        root.children.front().open = true;
    return root;
}

// The user may rename or delete a group that is empty or holds a formula of his own. Groups with nothing but shipped formulas stay as they are.
bool isEditableGroup (const CFormulaMgr& store, const juce::String& group, int category)
{
    const auto formulas = store.collectFormulasOfTypeAndGroup (category, group.toStdString());
    return formulas.empty() || std::any_of (formulas.begin(), formulas.end(), [] (const auto& formula) { return ! formula->isSystem; });
}

CTreeViewItemMain::CTreeViewItemMain (const FormulaNode& node, CListener& newListener)
    : text (node.text), level (node.level), category (node.category), isOwn (node.isOwn), isCommon (node.isCommon), listener (newListener)
{
    setDrawsInLeftMargin (true);
    for (const auto& child : node.children)
        addSubItem (new CTreeViewItemMain (child, listener));
    setOpen (node.open);
}

// This item, and all items below it in the order of the tree.
std::vector<CTreeViewItemMain*> CTreeViewItemMain::getBranch()
{
    std::vector<CTreeViewItemMain*> branch { this };
    for (int i = 0; i < getNumSubItems(); ++i)
    {
        const auto below = static_cast<CTreeViewItemMain*> (getSubItem (i))->getBranch();
        branch.insert (branch.end(), below.begin(), below.end());
    }
    return branch;
}

CTreeViewItemMain* CTreeViewItemMain::find (const juce::String& name, int wantedLevel)
{
    const auto branch = getBranch();
    const auto found = std::ranges::find_if (branch, [&] (const auto* item) { return item->level == wantedLevel && item->text == name; });
    return found != branch.end() ? *found : nullptr;
}

// Opens this item and all items in it.
void CTreeViewItemMain::openAll()
{
    for (auto* item : getBranch())
        item->setOpen (true);
}

void CTreeViewItemMain::paintItem (juce::Graphics& g, int width, int height)
{
    // Items that can be opened have a picture for that. The others get a pen if they are the user's own formulas, or a sheet of paper.
    if (getNumSubItems() == 0)
    {
        const auto picture = loadImageFile (level == formulaLevel && isOwn ? "pen" : "tree_empty");
        g.drawImageAt (picture, -picture.getWidth() - 5, (height - picture.getHeight()) / 2);
    }
    const uint32_t plainColour = isCommon ? commonColour : formulaColours::text;
    g.setColour (juce::Colour (isOwn ? formulaColours::own : plainColour));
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

// Closing an item also closes all items in it, and deselects them. Otherwise the buttons would act on a formula that is out of sight.
void CTreeViewItemMain::itemOpennessChanged (bool isNowOpen)
{
    platform::DesktopWindows::ignoreRestOfDoubleClick(); // the second click on a folder's picture would undo the first
    if (isNowOpen || level == rootLevel)                 // the view closes its root for a moment when the root is set
        return;
    bool wasAnySelected = false;
    for (auto* item : getBranch())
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

// When the user reaches the tree by Tab and nothing is selected, the first item is. So he sees where the keyboard is.
void FormulaTreeView::focusGained (FocusChangeType cause)
{
    juce::TreeView::focusGained (cause);
    if (cause == focusChangedByTabKey && getSelected() == nullptr && root != nullptr && root->getNumSubItems() > 0)
        root->getSubItem (0)->setSelected (true, true);
}

// Shows a new tree. Items that are in the old tree, too, stay open or closed, and selected.
void FormulaTreeView::show (const FormulaNode& node)
{
    std::map<juce::String, bool> openByPath;             // an item's path in the tree, and whether the item is open
    const auto selectedPath = getSelected() != nullptr ? getSelected()->getItemIdentifierString() : juce::String();
    if (root != nullptr)
        for (const auto* item : root->getBranch())
            openByPath[item->getItemIdentifierString()] = item->isOpen();

    auto newRoot = std::make_unique<CTreeViewItemMain> (node, listener);
    for (auto* item : newRoot->getBranch())
    {
        const auto path = item->getItemIdentifierString();
        if (const auto former = openByPath.find (path); former != openByPath.end())
            item->setOpen (former->second);
        if (path == selectedPath)
            item->setSelected (true, true, juce::dontSendNotification);
    }

    const auto place = getViewport()->getViewPosition();
    setRootItem (newRoot.get());
    root = std::move (newRoot);
    getViewport()->setViewPosition (place);
}

// Selects an item and scrolls to it. Only the branches that lead to it are open afterwards.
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
    callLater (*this, [this] { scrollToKeepItemVisible (getSelected()); });      // what has just been opened has no place yet
    return true;
}

bool FormulaTreeView::keyPressed (const juce::KeyPress& key)
{
    if (key != juce::KeyPress::returnKey || getSelected() == nullptr || getSelected()->getLevel() != formulaLevel)
        return juce::TreeView::keyPressed (key);
    listener.itemActivated();
    return true;
}
