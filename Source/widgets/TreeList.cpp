#include "widgets/TreeList.h"

#include "platform/desktop_windows/DesktopWindows.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int groupLevel = 2, entryLevel = 3;
constexpr int indent = 15, entryIndent = 40;

template <typename Function> bool visitItems (juce::TreeViewItem& item, Function&& function)     // until the function answers true
{
    if (auto* row = dynamic_cast<CTreeListItem*> (&item); row != nullptr && function (*row))
        return true;
    for (int i = 0; i < item.getNumSubItems(); ++i)
        if (visitItems (*item.getSubItem (i), function))
            return true;
    return false;
}
}

juce::ValueTree makeTreeItemNode (const juce::String& text, bool open, int level, const juce::var& extra, bool fixState, bool canSelected)
{
    return { "TreeItem", { { "text", text }, { "open", open }, { "level", level }, { "extra", extra },
                           { "fixState", fixState }, { "canSelected", canSelected } } };
}

//======================================================================================================================
CTreeListItem::CTreeListItem (const juce::ValueTree& itsNode) : node (itsNode)
{
    setLinesDrawnForSubItems (false);
    node.addListener (this);
}

CTreeListItem::~CTreeListItem() { node.removeListener (this); }

CTreeList* CTreeListItem::getList() const { return dynamic_cast<CTreeList*> (getOwnerView()); }

int CTreeListItem::getItemHeight() const { return getList() != nullptr ? getList()->rowHeight : 0; }

void CTreeListItem::openAsStored() { setOpenness (node["open"] ? Openness::opennessOpen : Openness::opennessClosed); }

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
            added.openAsStored();
        }
}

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
    const bool isEntry = getLevel() == entryLevel, isLit = isSelected() || (isEntry && list->isUnderMouse (*this));
    if (isLit)
        g.fillAll (list->findColour (skin::selection::accent));
    else if (getLevel() == groupLevel)
        g.fillAll (list->findColour (skin::selection::treeGroup));
    g.setColour (isLit ? juce::Colours::white : list->findColour (skin::selection::treeText));
    g.setFont (makeYaHeiFont (list->fontHeight * (isEntry ? 0.9f : 1.0f)));
    drawText (g, getText(), juce::Rectangle<int> (width, height).withTrimmedLeft (isEntry ? entryIndent : indent), juce::Justification::centredLeft);
}

void CTreeListItem::itemClicked (const juce::MouseEvent& event)
{
    auto* list = getList();
    if (getLevel() != entryLevel && ! isFixState())
    {
        setOpen (! isOpen());
        if (list != nullptr && list->allowsOnlyOneOpenGroup && getLevel() == groupLevel)
        {
            list->closeOtherGroups (*this);
            platform::DesktopWindows::ignoreRestOfDoubleClick();                 // another row may lie under the mouse now
        }
    }
    if (list != nullptr && list->listener != nullptr)
        list->listener->itemClicked (event, *this);
}

void CTreeListItem::itemDoubleClicked (const juce::MouseEvent& event)
{
    if (! isFixState())
        juce::TreeViewItem::itemDoubleClicked (event);
}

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

//======================================================================================================================
CTreeList::CTreeList()
{
    setRootItemVisible (false);
    setOpenCloseButtonsVisible (false);
    setIndentSize (0);                                   // rows indent themselves
    getViewport()->setScrollBarThickness (13);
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

bool CTreeList::selectItemByText (const juce::String& text)
{
    return root != nullptr && visitItems (*root, [&] (CTreeListItem& item)
    {
        if (&item == root.get() || item.getText() != text)
            return false;
        item.setSelected (true, true);
        return true;
    });
}

void CTreeList::selectFirstLeaf()
{
    juce::TreeViewItem* item = root.get();
    while (item != nullptr && item->getNumSubItems() > 0)
        item = item->getSubItem (0);
    if (item != nullptr)
        item->setSelected (true, true);
}

void CTreeList::closeOtherGroups (const CTreeListItem& kept)
{
    if (root != nullptr)
        visitItems (*root, [&] (CTreeListItem& item)
        {
            if (&item != &kept && item.getLevel() == groupLevel && ! item.isFixState())
                item.setOpen (false);
            return false;
        });
}

void CTreeList::lookAndFeelChanged()
{
    TreeView::lookAndFeelChanged();
    repaint();
}

void CTreeList::MouseOverRows::mouseMove (const juce::MouseEvent& event) { list.setUnderMouse (list.getItemAt (event.getEventRelativeTo (&list).y)); }

void CTreeList::MouseOverRows::mouseExit (const juce::MouseEvent&)
{
    if (! list.isMouseOver (true))
        list.setUnderMouse (nullptr);
}

void CTreeList::setUnderMouse (const juce::TreeViewItem* item)
{
    if (std::exchange (underMouse, item) == item)
        return;
    if (highlightsEntryUnderMouse)
        repaint();
    if (listener != nullptr)
        listener->itemUnderMouseChanged();
}
