// The feature indicators in groups, one for each state of the market.
#pragma once

#include "widgets/TreeList.h"

struct IndicatorItem  { juce::String neededRight {}, name {}; };                 // neededRight: the code of the function that the user must have
struct IndicatorGroup { juce::String name {}; std::vector<IndicatorItem> items {}; };

class CFormulaList : public juce::Component, private CTreeList::CListener
{
public:
    CFormulaList();

    void setTable (const std::vector<IndicatorGroup>& table);                    // nothing is marked afterwards
    void mark (const juce::String& name);                                        // reports nothing
    std::function<void (const juce::String& name)> onSelect;                     // by the user

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    void itemSelectionChanged (bool isSelected, CTreeListItem& item) override;

    CTreeList tree;
    bool isMarking = false;
};
