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
            getMembers().setBlock (sector, code);        // selects the share among them
    };
    showSelectionInPanelsLinkedTo (*this, getMembers());
    selectionToRestore = getStateToRestore()["List"];
    loadRelatedBlocks();
    resized();
}

// Makes one of the two lists. Sectors stay in the order of the market data library; their members can be sorted.
void CRelationBlockComponent::makeList (InnerPanel& panel, const juce::String& suffix, const juce::String& label,
                                        int tableType, const juce::var& settings)
{
    const bool listsSectors = &panel == &sectorPanel;
    const auto listSettings = settings.isObject() ? settings.clone() : makeObject ({});
    auto& changes = *listSettings.getDynamicObject();
    changes.removeProperty ("TabBar");
    changes.setProperty ("labelText", label);
    changes.setProperty ("QuotationViewType", tableType);
    if (listsSectors)
        changes.setProperty ("sortTitleId", givenOrder);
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
    const auto chosenCode = command.is (HubCommand::stockChosen) ? command.getText ("Code") : juce::String();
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

// Lists the sectors that the share belongs to. When one of them is selected, its members follow in the list beside.
void CRelationBlockComponent::loadRelatedBlocks()
{
    if (! sectorPanel || code.isEmpty())
        return;

    std::vector<v1::stBlock> sectors;
    v1::QZdata_getRelationBlockWithObj (code.toStdString(), sectors);
    std::vector<v1::Minimal> rows;
    for (const auto& sector : sectors)
        rows.push_back ({ sector.code, sector.name });

    getMembers().setBlock ({});
    getSectors().showRows (rows);
    const bool wasShareOnPage = readText (selectionToRestore, "Code") == code;
    if (wasShareOnPage)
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

// Keeps the share, the sector and the member that are selected, and the order of the members.
juce::var CRelationBlockComponent::getPageState() const
{
    if (! sectorPanel || code.isEmpty())
        return {};
    const auto orderOfMembers = getMembers().getListState();
    const auto selectedMember = orderOfMembers["Code"];
    orderOfMembers.getDynamicObject()->removeProperty ("Code");
    orderOfMembers.getDynamicObject()->removeProperty ("Row");
    const auto selection = makeObject ({ { "Code", code }, { "Sector", getSectors().getListState()["Code"] },
                                         { "Member", selectedMember }, { "Order", orderOfMembers } });
    return makeObject ({ { "List", selection } });
}

void CRelationBlockComponent::resized()
{
    auto area = getLocalBounds();
    constexpr float partForSectors = 0.39f;
    const auto left = area.removeFromLeft (static_cast<int> (static_cast<float> (getWidth()) * partForSectors));
    sectorPanel.setBounds (left.withTrimmedRight (1));
    memberPanel.setBounds (area);
}
