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

FormulaNode makeCategory (int category, bool open)
{
    return { .text = juce::String (CFormulaMgr::getGroupName (category)), .level = categoryLevel, .category = category, .open = open };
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
        if (formula->categoryId == category)
            if (const auto group = std::find (groups.begin(), groups.end(), formula->getGroupText()); group != groups.end())
                nodes[(size_t) (group - groups.begin())].children.push_back (makeNode (*formula, category));
    return nodes;
}
}

// Every formula by category and group. House indicators are those of our own making, and have no groups.
FormulaNode makeGroupTree (const CFormulaMgr& store, bool withHouseIndicators)
{
    FormulaNode root { .text = "指标系统"_s, .open = true };
    for (const int category : FormulaManagerGroups)
    {
        if (category == formula_types::house && ! withHouseIndicators)
            continue;
        auto node = makeCategory (category, root.children.empty());
        if (category == formula_types::house)
            for (const auto& formula : store.getListedFormulas())
                node.children.push_back (makeNode (*formula, category));
        else if (category != formula_types::combination)
            node.children = makeGroups (store, category);
        root.children.push_back (std::move (node));
    }
    return root;
}

// The formulas that the user has marked as common, by category. Indicators of our own making have a category for themselves.
FormulaNode makeCommonTree (const CFormulaMgr& store, bool withHouseIndicators)
{
    FormulaNode root { .text = "指标系统"_s, .open = true };
    for (const int category : FormulaManagerGroups)
    {
        if (category == formula_types::house && ! withHouseIndicators)
            continue;
        auto node = makeCategory (category, root.children.empty());
        for (const auto& formula : store.collectCommonFormulas())
        {
            const int shownCategory = formula->isHouseIndicator() ? formula_types::house : formula->categoryId;
            if (shownCategory == category)
                node.children.push_back (makeNode (*formula, category));
        }
        if (! node.children.empty())
            root.children.push_back (std::move (node));
    }
    return root;
}

// The user may rename or delete a group that is empty or holds a formula of his own. Groups with nothing but shipped formulas stay as they are.
bool isEditableGroup (const CFormulaMgr& store, const juce::String& group, int category)
{
    const auto formulas = store.collectFormulasOfTypeAndGroup (category, group.toStdString());
    return formulas.empty() || std::any_of (formulas.begin(), formulas.end(), [] (const auto& formula) { return ! formula->isSystem; });
}

//======================================================================================================================
CTreeViewItemMain::CTreeViewItemMain (const FormulaNode& node, CListener& newListener)
    : text (node.text), level (node.level), category (node.category), isOwn (node.isOwn), isCommon (node.isCommon), listener (newListener)
{
    setDrawsInLeftMargin (true);
    for (const auto& child : node.children)
        addSubItem (new CTreeViewItemMain (child, listener));
    setOpen (node.open);
}

CTreeViewItemMain* CTreeViewItemMain::find (const juce::String& name, int wantedLevel)
{
    if (level == wantedLevel)
        return text == name ? this : nullptr;
    for (int i = 0; i < getNumSubItems(); ++i)
        if (auto* found = static_cast<CTreeViewItemMain*> (getSubItem (i))->find (name, wantedLevel))
            return found;
    return nullptr;
}

void CTreeViewItemMain::collectFormulas (std::set<juce::String>& names) const
{
    if (level == formulaLevel)
        names.insert (text);
    for (int i = 0; i < getNumSubItems(); ++i)
        static_cast<const CTreeViewItemMain*> (getSubItem (i))->collectFormulas (names);
}

// Opens this item and all items in it.
void CTreeViewItemMain::openAll()
{
    setOpen (true);
    for (int i = 0; i < getNumSubItems(); ++i)
        static_cast<CTreeViewItemMain*> (getSubItem (i))->openAll();
}

// The user's own formulas have a pen in front of them, empty branches a picture of an empty folder.
void CTreeViewItemMain::paintItem (juce::Graphics& g, int width, int height)
{
    const char* icon = level == formulaLevel && isOwn ? "pen" : getNumSubItems() == 0 ? "tree_empty" : nullptr;
    const uint32_t colour = isOwn ? formulaColours::own : isCommon ? commonColour : formulaColours::text;
    if (icon != nullptr)
        if (const auto picture = loadImageFile (icon); picture.isValid())
            g.drawImageAt (picture, -picture.getWidth() - 5, (height - picture.getHeight()) / 2);
    g.setColour (juce::Colour (colour));
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, text, 0, 0, width, height, juce::Justification::centredLeft, true);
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

// Returns whether any item in this branch was selected.
bool CTreeViewItemMain::deselectItemsBelow()
{
    bool wasAnySelected = false;
    for (int i = 0; i < getNumSubItems(); ++i)
    {
        auto* item = static_cast<CTreeViewItemMain*> (getSubItem (i));
        if (item->isSelected())
            wasAnySelected = true;
        if (item->deselectItemsBelow())
            wasAnySelected = true;
        item->setSelected (false, false);
    }
    return wasAnySelected;
}

// Closing an item also closes all items in it, and deselects them. Otherwise the buttons would act on a formula that is out of sight.
void CTreeViewItemMain::itemOpennessChanged (bool isNowOpen)
{
    platform::DesktopWindows::ignoreRestOfDoubleClick(); // the second click on a folder's picture would undo the first
    if (isNowOpen || level == rootLevel)                 // the view closes its root for a moment when the root is set
        return;
    for (int i = 0; i < getNumSubItems(); ++i)
        getSubItem (i)->setOpen (false);
    if (deselectItemsBelow())
        listener.itemSelected();
}

//======================================================================================================================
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
    std::optional<juce::String> selectedPath;
    const auto remember = [&] (const juce::TreeViewItem& item, const auto& self) -> void
    {
        openByPath[item.getItemIdentifierString()] = item.isOpen();
        if (item.isSelected())
            selectedPath = item.getItemIdentifierString();
        for (int i = 0; i < item.getNumSubItems(); ++i)
            self (*item.getSubItem (i), self);
    };
    const auto restore = [&] (juce::TreeViewItem& item, const auto& self) -> void
    {
        const auto path = item.getItemIdentifierString();
        if (const auto former = openByPath.find (path); former != openByPath.end())
            item.setOpen (former->second);
        if (selectedPath == path)
            item.setSelected (true, true, juce::dontSendNotification);
        for (int i = 0; i < item.getNumSubItems(); ++i)
            self (*item.getSubItem (i), self);
    };

    if (root != nullptr)
        remember (*root, remember);
    const auto place = getViewport()->getViewPosition();
    auto next = std::make_unique<CTreeViewItemMain> (node, listener);
    restore (*next, restore);                            // before the view measures its height
    setRootItem (next.get());
    root = std::move (next);
    getViewport()->setViewPosition (place);
}

// Selects an item and scrolls to it. Only the branches that lead to it are open afterwards.
bool FormulaTreeView::select (const juce::String& name, int level)
{
    auto* item = root != nullptr ? root->find (name, level) : nullptr;
    if (item == nullptr)
        return false;
    item->setSelected (true, true);
    juce::TreeViewItem* way = item;
    for (auto* parent = way->getParentItem(); parent != nullptr; way = parent, parent = parent->getParentItem())
    {
        parent->setOpen (true);
        for (int i = 0; i < parent->getNumSubItems(); ++i)
            if (parent->getSubItem (i) != way)
                parent->getSubItem (i)->setOpen (false);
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
