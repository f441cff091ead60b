#include "selection/indicators/IndicatorList.h"

#include "widgets/SkinColourIds.h"

namespace
{
constexpr int rootLevel = 1, groupLevel = 2, entryLevel = 3;
}

CFormulaList::CFormulaList()
{
    tree.listener = this;
    tree.highlightsEntryUnderMouse = true;
    addAndMakeVisible (tree);
}

// Lists the indicators under their groups. Groups stay open and can't be selected.
void CFormulaList::setTable (const std::vector<IndicatorGroup>& table)
{
    constexpr bool isOpen = true, staysOpen = true, isSelectable = true;
    auto root = makeTreeItemNode ("特色指标"_s, isOpen, rootLevel, {}, ! staysOpen, ! isSelectable);
    for (const auto& group : table)
    {
        auto groupNode = makeTreeItemNode (group.name, isOpen, groupLevel, {}, staysOpen, ! isSelectable);
        for (const auto& indicator : group.items)
            groupNode.appendChild (makeTreeItemNode (indicator.name, ! isOpen, entryLevel), nullptr);
        root.appendChild (groupNode, nullptr);
    }
    tree.setRoot (std::make_unique<CTreeListItem> (root));
}

// Marks the indicator whose shares the page shows; none if the name is empty. The page isn't told, as the user has selected nothing.
void CFormulaList::mark (const juce::String& name)
{
    const juce::ScopedValueSetter<bool> marking (isMarking, true);
    if (name.isEmpty())
        tree.clearSelectedItems();
    else if (tree.getSelectedText() != name)
        tree.selectItemByText (name);
}

// Tells the page which indicator the user has selected.
void CFormulaList::itemSelectionChanged (bool isSelected, CTreeListItem& item)
{
    if (isSelected && ! isMarking && onSelect)
        onSelect (item.getText());
}

void CFormulaList::resized() { tree.setBounds (getLocalBounds().withTrimmedTop (13).withTrimmedRight (1)); }

void CFormulaList::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    g.setColour (findColour (skin::window::separator));
    g.fillRect (getWidth() - 1, 0, 1, getHeight());
}
