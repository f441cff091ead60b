#include "RankList/RelationBlock.h"

#include <dvex/lookups.h>

#include "QZ_Common/Json.h"
#include "RankList/GroupedLists.h"

// Makes two lists: the sectors that a share belongs to, and beside them the members of the sector that is selected there.
void CRelationBlockComponent::applyLayoutParams (const juce::var& settings)
{
    constexpr int tableTypeOfSectors = 6, tableTypeOfMembers = 7;
    BaseComponent::applyLayoutParams (settings);
    makeList (sectorPanel, "_blocks", "所属板块"_s, tableTypeOfSectors, settings);
    makeList (memberPanel, "_members", "所属板块个股"_s, tableTypeOfMembers, settings);

    getSectors().rowSelectedHook = [this] (const juce::String& sector, const juce::String&)
    {
        if (! getMembers().showsBlock (sector))
            getMembers().setBlock (sector, code, CQuotationViewBase::noRow);
    };
    sendSelectionInNameOf (*this, getMembers());
    selectionToRestore = getStateToRestore()["List"];
    loadRelatedBlocks();
    resized();
}

// Sectors stay in the order of the market data library; their members can be sorted.
void CRelationBlockComponent::makeList (InnerPanel& panel, const juce::String& suffix, const juce::String& label,
                                        int tableType, const juce::var& settings)
{
    const bool listsSectors = &panel == &sectorPanel;
    const auto listSettings = settings.isObject() ? settings.clone() : makeObject ({});
    listSettings.getDynamicObject()->removeProperty ("TabBar");
    listSettings.getDynamicObject()->setProperty ("labelText", label);
    listSettings.getDynamicObject()->setProperty ("QuotationViewType", tableType);
    if (listsSectors)
        listSettings.getDynamicObject()->setProperty ("sortTitleId", givenOrder);
    panel.followsCommands = false;
    panel.show ({ .componentName = getComponentName() + suffix, .groupName = getGroupName() }, listSettings,
                [listsSectors] (const PanelContext& context)
                {
                    auto list = std::make_unique<CQuotationViewBase> (context);
                    if (listsSectors)
                        list->getTable().getView().setAllowedColumnFlags (~TableColumns::sortable);
                    return list;
                });
}

// Another share was chosen on the page: its sectors are listed. If it's the same share once more, what is selected here stays selected.
void CRelationBlockComponent::commandArrived (const ComponentCommand& command)
{
    const auto chosenCode = command.getFunctionNo() == HubCommand::stockChosen ? command.getText ("Code") : juce::String();
    if (chosenCode.isNotEmpty() && chosenCode != code)
    {
        code = chosenCode;
        loadRelatedBlocks();
    }
}

void CRelationBlockComponent::reloadData()
{
    BaseComponent::reloadData();
    loadRelatedBlocks();
}

// Lists the sectors that the share belongs to. Their members follow when one of them is selected.
void CRelationBlockComponent::loadRelatedBlocks()
{
    if (! sectorPanel || code.isEmpty())
        return;
    std::vector<v1::stBlock> found;
    v1::QZdata_getRelationBlockWithObj (code.toStdString(), found);
    std::vector<v1::Minimal> rows;
    for (const auto& block : found)
        rows.push_back ({ block.code, block.name });

    getMembers().setBlock ({});
    getSectors().showRows (rows);
    if (readText (selectionToRestore, "Code") == code)
        restoreSelection (std::exchange (selectionToRestore, {}));
}

// The user has come back to the page: the same sector and the same member of it are selected as when he left.
void CRelationBlockComponent::restoreSelection (const juce::var& selection)
{
    const auto sector = readText (selection, "Sector");
    const bool hasShareLeftSector = sector.isNotEmpty() && getSectors().getModel().rowOfCode (sector.toStdString()) < 0;
    if (hasShareLeftSector)
        return;
    getSectors().selectStock (sector);
    getMembers().restoreListState (selection["Order"]);
    getMembers().setBlock (getSectors().getStockCode(), readText (selection, "Member"));
}

// The share, its selected sector, and the selected member of that one, with the order of the members.
juce::var CRelationBlockComponent::getPageState() const
{
    if (! sectorPanel || code.isEmpty())
        return {};
    const auto orderOfMembers = getMembers().getListState();
    const auto selectedMember = orderOfMembers["Code"];
    for (const auto* notPartOfOrder : { "Code", "Row" })
        orderOfMembers.getDynamicObject()->removeProperty (notPartOfOrder);
    const auto selection = makeObject ({ { "Code", code }, { "Sector", getSectors().getListState()["Code"] },
                                         { "Member", selectedMember }, { "Order", orderOfMembers } });
    return makeObject ({ { "List", selection } });
}

void CRelationBlockComponent::resized()
{
    auto area = getLocalBounds();
    const auto left = area.removeFromLeft (static_cast<int> (static_cast<float> (getWidth()) * 0.39f));
    sectorPanel.setBounds (left.withTrimmedRight (1));
    memberPanel.setBounds (area);
}
