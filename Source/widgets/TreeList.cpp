#include "widgets/TreeList.h"

#include "platform/desktop_windows/DesktopWindows.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int groupLevel = 2, entryLevel = 3;
constexpr int indent = 15, entryIndent = 40, scrollBarThickness = 13;
constexpr bool deselectsOthers = true;

// Calls the function for a row and all rows below it in the tree, until the function returns true. Returns whether it did so.
template <typename Function> bool visitUntilTrue (juce::TreeViewItem& item, Function&& function)
{
    if (auto* row = dynamic_cast<CTreeListItem*> (&item); row != nullptr && function (*row))
        return true;
    for (int i = 0; i < item.getNumSubItems(); ++i)
        if (visitUntilTrue (*item.getSubItem (i), function))
            return true;
    return false;
}
}

juce::ValueTree makeTreeItemNode (const juce::String& text, bool open, int level, const juce::var& extra, bool fixState, bool canSelected)
{
    return { "TreeItem", { { "text", text }, { "open", open }, { "level", level }, { "extra", extra },
                           { "fixState", fixState }, { "canSelected", canSelected } } };
}

CTreeListItem::CTreeListItem (const juce::ValueTree& itsNode) : node (itsNode)
{
    setLinesDrawnForSubItems (false);
    node.addListener (this);
}

CTreeListItem::~CTreeListItem() { node.removeListener (this); }

CTreeList* CTreeListItem::getList() const { return dynamic_cast<CTreeList*> (getOwnerView()); }

int CTreeListItem::getItemHeight() const { return getList() != nullptr ? getList()->rowHeight : 0; }

void CTreeListItem::takeOpennessFromNode() { setOpenness (node["open"] ? Openness::opennessOpen : Openness::opennessClosed); }

void CTreeListItem::itemOpennessChanged (bool isNowOpen)
{
    if (isNowOpen)
        rebuildSubItems();
    else
        clearSubItems();
}

void CTreeListItem::rebuildSubItems()
{
    clearSubItems();
    for (const auto& child : node)
        if (auto item = createChildItem (child))
        {
            auto& added = *item;
            addSubItem (item.release());
            added.takeOpennessFromNode();
        }
}

// The owner has added, removed or moved children of a node. If this row stands for the node, the rows below this row are made anew.
void CTreeListItem::childrenChanged (const juce::ValueTree& parent)
{
    if (parent != node)
        return;
    if (isOpen())
        rebuildSubItems();
    treeHasChanged();
}

void CTreeListItem::valueTreePropertyChanged (juce::ValueTree& changed, const juce::Identifier&)
{
    if (changed == node)
        repaintItem();
}

void CTreeListItem::paintItem (juce::Graphics& g, int width, int height)
{
    const auto* list = getList();
    if (list == nullptr)
        return;
    const bool isEntry = getLevel() == entryLevel, isGroup = getLevel() == groupLevel;
    const bool isHighlighted = isSelected() || (isEntry && list->isHighlightedUnderMouse (*this));
    if (isHighlighted)
        g.fillAll (list->findColour (skin::selection::accent));
    else if (isGroup)
        g.fillAll (list->findColour (skin::selection::treeGroup));

    const float fontHeight = isEntry ? list->fontHeight * 0.9f : list->fontHeight;
    const int textStart = isEntry ? entryIndent : indent;
    g.setColour (isHighlighted ? juce::Colours::white : list->findColour (skin::selection::treeText));
    g.setFont (makeYaHeiFont (fontHeight));
    drawText (g, getText(), juce::Rectangle<int> (width, height).withTrimmedLeft (textStart), juce::Justification::centredLeft);
}

// The user has clicked a row of a tree. If the row is a group, this opens or closes it: the entries below it appear or
// disappear. Some groups always stay as they are (isFixState).
void CTreeListItem::itemClicked (const juce::MouseEvent& event)
{
    auto* list = getList();
    const bool mayOpenOrClose = getLevel() != entryLevel && ! isFixState();
    if (mayOpenOrClose)
    {
        setOpen (! isOpen());

        // Some lists have only one open group. When the others close, rows move: the second click of a double click
        // must not hit another row.
        if (list != nullptr && list->allowsOnlyOneOpenGroup && getLevel() == groupLevel)
        {
            list->closeOtherGroups (*this);
            platform::DesktopWindows::ignoreRestOfDoubleClick();
        }
    }
    if (list != nullptr && list->listener != nullptr)
        list->listener->itemClicked (event, *this);
}

// The toolkit opens or closes the row, unless this is a group that always stays as it is.
void CTreeListItem::itemDoubleClicked (const juce::MouseEvent& event)
{
    const bool mayOpenOrClose = ! isFixState();
    if (mayOpenOrClose)
        juce::TreeViewItem::itemDoubleClicked (event);
}

// Tells the listener. In a list that allows only one open group, a selected group closes all other groups.
void CTreeListItem::itemSelectionChanged (bool isNowSelected)
{
    auto* list = getList();
    if (list == nullptr)
        return;
    if (isNowSelected && list->allowsOnlyOneOpenGroup && getLevel() == groupLevel)
        list->closeOtherGroups (*this);
    if (list->listener != nullptr)
        list->listener->itemSelectionChanged (isNowSelected, *this);
}

CTreeList::CTreeList()
{
    setRootItemVisible (false);
    setOpenCloseButtonsVisible (false);
    setIndentSize (0);                                   // rows indent themselves
    getViewport()->setScrollBarThickness (scrollBarThickness);
    getViewport()->setWantsKeyboardFocus (false);        // the tree has the keyboard
    addMouseListener (&mouseOverRows, true);
}

CTreeList::~CTreeList()
{
    removeMouseListener (&mouseOverRows);
    setRootItem (nullptr);
}

void CTreeList::setRoot (std::unique_ptr<CTreeListItem> newRoot)
{
    setRootItem (newRoot.get());
    root = std::move (newRoot);
    if (root != nullptr)
        root->setOpen (true);
}

juce::String CTreeList::getSelectedText() const
{
    const auto* item = dynamic_cast<CTreeListItem*> (getSelectedItem (0));
    return item != nullptr ? item->getText() : juce::String();
}

// Selects the first row with this text. Returns false if there is none.
bool CTreeList::selectItemByText (const juce::String& text)
{
    if (root == nullptr)
        return false;
    return visitUntilTrue (*root, [&] (CTreeListItem& item)
    {
        const bool isInvisibleRoot = &item == root.get();
        if (isInvisibleRoot || item.getText() != text)
            return false;
        item.setSelected (true, deselectsOthers);
        return true;
    });
}

void CTreeList::selectFirstLeaf()
{
    juce::TreeViewItem* item = root.get();
    while (item != nullptr && item->getNumSubItems() > 0)
        item = item->getSubItem (0);
    if (item != nullptr)
        item->setSelected (true, deselectsOthers);
}

// Closes all groups but this one, and those that always stay as they are.
void CTreeList::closeOtherGroups (const CTreeListItem& openGroup)
{
    if (root == nullptr)
        return;
    visitUntilTrue (*root, [&] (CTreeListItem& item)
    {
        const bool mayClose = ! item.isFixState();
        if (&item != &openGroup && item.getLevel() == groupLevel && mayClose)
            item.setOpen (false);
        return false;
    });
}

void CTreeList::lookAndFeelChanged()
{
    TreeView::lookAndFeelChanged();
    repaint();
}

void CTreeList::MouseOverRows::mouseMove (const juce::MouseEvent& event)
{
    list.setItemUnderMouse (list.getItemAt (event.getEventRelativeTo (&list).y));
}

void CTreeList::MouseOverRows::mouseExit (const juce::MouseEvent&)
{
    const bool isOverAnotherPart = list.isMouseOver (true);
    if (! isOverAnotherPart)
        list.setItemUnderMouse (nullptr);
}

void CTreeList::setItemUnderMouse (const juce::TreeViewItem* item)
{
    if (item == itemUnderMouse)
        return;
    itemUnderMouse = item;
    if (highlightsEntryUnderMouse)
        repaint();
    if (listener != nullptr)
        listener->itemUnderMouseChanged();
}
