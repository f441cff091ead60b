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

void CFormulaList::setTable (const std::vector<IndicatorGroup>& table)
{
    auto root = makeTreeItemNode ("特色指标"_s, true, rootLevel, {}, false, false);
    for (const auto& group : table)
    {
        auto node = makeTreeItemNode (group.name, true, groupLevel, {}, true, false);        // stays open, can't be chosen
        for (const auto& item : group.items)
            node.addChild (makeTreeItemNode (item.name, false, entryLevel), -1, nullptr);
        root.addChild (node, -1, nullptr);
    }
    tree.setRoot (std::make_unique<CTreeListItem> (root));
}

void CFormulaList::mark (const juce::String& name)
{
    const juce::ScopedValueSetter<bool> marking (isMarking, true);
    if (name.isEmpty())
        tree.clearSelectedItems();
    else if (tree.getSelectedText() != name)
        tree.selectItemByText (name);
}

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
