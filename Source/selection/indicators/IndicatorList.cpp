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

// Lists the indicators, rules that find shares to buy, under their groups. Groups stay open, and can't be selected.
void CFormulaList::setTable (const std::vector<IndicatorGroup>& table)
{
    constexpr bool isOpen = true, staysOpen = true, isSelectable = true;
    const juce::var noExtraData;
    juce::UndoManager* const withoutUndo = nullptr;

    // The list is a tree. Its root is never seen.
    auto root = makeTreeItemNode ("特色指标"_s, isOpen, rootLevel, noExtraData, ! staysOpen, ! isSelectable);
    for (const auto& group : table)
    {
        auto groupNode = makeTreeItemNode (group.name, isOpen, groupLevel, noExtraData, staysOpen, ! isSelectable);
        for (const auto& indicator : group.items)
            groupNode.appendChild (makeTreeItemNode (indicator.name, ! isOpen, entryLevel), withoutUndo);
        root.appendChild (groupNode, withoutUndo);
    }
    tree.setRoot (std::make_unique<CTreeListItem> (root));
}

// Marks the indicator whose shares the page shows. An empty name stands for none.
void CFormulaList::mark (const juce::String& name)
{
    // The page is told when the user selects an indicator. This is no choice of his, so it isn't told meanwhile.
    const juce::ScopedValueSetter<bool> setWhileMarking (isMarking, true);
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
