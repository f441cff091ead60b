#include "RankList/RelationBlock.h"

#include <dvex/lookups.h>

#include "QZ_Common/Json.h"
#include "RankList/GroupedLists.h"

// Makes two lists: the sectors that a share belongs to, and the members of the selected sector.
void CRelationBlockComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    makeList (sectorPanel, "_blocks", "所属板块"_s, tableTypeOfSectors, settings);
    makeList (memberPanel, "_members", "所属板块个股"_s, tableTypeOfMembers, settings);
    turnOffSortingOfSectors();
    getSectorList().rowSelectedHook = [this] (const juce::String& sector, const juce::String&) { showMembersOf (sector); };
    showSelectionInOtherPanels (*this, getMemberList());
    selectionToRestore = getStateToRestore()["List"];
    loadRelatedBlocks();
    resized();
}

void CRelationBlockComponent::showMembersOf (const juce::String& sector)
{
    if (! getMemberList().showsBlock (sector))
        getMemberList().setBlock (sector, shareCode);
}

// Keeps the sectors in the order in which they are given: clicks on the column titles don't sort them.
void CRelationBlockComponent::turnOffSortingOfSectors()
{
    auto& sectors = getSectorList();
    sectors.setSortField (givenOrder);
    sectors.getTable().getView().setAllowedColumnFlags (~TableColumns::sortable);
    sectors.makeColumnsAgain();
}

// Makes one of the two lists, with a caption above it. Its settings are those of this panel, but without tabs.
void CRelationBlockComponent::makeList (InnerPanel& panel, const juce::String& nameEnding, const juce::String& caption,
                                        int tableType, const juce::var& settings)
{
    const auto listSettings = settings.isObject() ? settings.clone() : makeObject ({});
    listSettings.getDynamicObject()->removeProperty ("TabBar");
    listSettings.getDynamicObject()->setProperty ("labelText", caption);
    listSettings.getDynamicObject()->setProperty ("QuotationViewType", tableType);
    panel.followsOtherPanels = false;
    panel.show ({ .componentName = getComponentName() + nameEnding, .pageTitle = getPageTitle() }, listSettings,
                [] (const PanelContext& context) { return std::make_unique<CQuotationViewBase> (context); });
}

// Another share was chosen on the page: its sectors are listed. If the same share was chosen once more, the selected sector and member stay.
void CRelationBlockComponent::commandArrived (const ComponentCommand& command)
{
    const auto chosenCode = command.is (HubCommand::stockChosen) ? command.getText ("Code") : juce::String();
    if (chosenCode.isNotEmpty() && chosenCode != shareCode)
    {
        shareCode = chosenCode;
        loadRelatedBlocks();
    }
}

void CRelationBlockComponent::reloadData() { BaseComponent::reloadData(); loadRelatedBlocks(); }

// Lists the sectors that the share belongs to. When one of them is selected, its members follow in the list beside.
void CRelationBlockComponent::loadRelatedBlocks()
{
    if (shareCode.isEmpty())
        return;
    std::vector<v1::stBlock> sectors;
    v1::QZdata_getRelationBlockWithObj (shareCode.toStdString(), sectors);
    std::vector<v1::Minimal> rows;
    for (const auto& sector : sectors)
        rows.push_back ({ sector.code, sector.name });
    getMemberList().setBlock ({});                       // until a sector is selected
    getSectorList().showRows (rows);
    if (readText (selectionToRestore, "Code") == shareCode)
        restoreSelection();
}

// This panel lists the sectors that a share belongs to, and the members of the selected sector.
// The user has come back to the page: selects the sector and the member that he had selected there.
void CRelationBlockComponent::restoreSelection()
{
    const auto formerSelection = std::exchange (selectionToRestore, {});
    const auto formerSector = readText (formerSelection, "Sector");

    // The share may have left that sector in the meantime.
    const bool hasShareLeftSector = formerSector.isNotEmpty() && ! isSectorListed (formerSector);
    if (hasShareLeftSector)
        return;

    // If the user had selected no sector, formerSector is empty, and the selection stays as it is.
    selectSector (formerSector);
    getMemberList().restoreListState (formerSelection["OrderOfMembers"]);
    getMemberList().setBlock (getSelectedSector(), readText (formerSelection, "Member"));
}

// This panel lists the sectors that a share belongs to, and the members of the selected sector.
// Returns what is kept for when the user comes back to the page: the share, his selection and the order of the members.
juce::var CRelationBlockComponent::getPageState() const
{
    if (shareCode.isEmpty())
        return {};
    const auto selectedSector = getSectorList().getListState()["Code"];

    // The state of the list of members says, among other things, how the list is sorted, which member is selected ("Code"),
    // and how far the list is scrolled ("Row").
    const auto memberListState = getMemberList().getListState();
    const auto selectedMember = memberListState["Code"];

    // The selected member is kept apart. When the user comes back, the list scrolls to this member, and not to the former row.
    memberListState.getDynamicObject()->removeProperty ("Code");
    memberListState.getDynamicObject()->removeProperty ("Row");
    const auto& orderOfMembers = memberListState;
    return makeObject ({ { "List", makeObject ({ { "Code", shareCode }, { "Sector", selectedSector }, { "Member", selectedMember },
                                                 { "OrderOfMembers", orderOfMembers } }) } });
}

void CRelationBlockComponent::resized()
{
    auto area = getLocalBounds();
    constexpr float partForSectors = 0.39f;
    constexpr int gapWidth = 1;
    const auto left = area.removeFromLeft (static_cast<int> (static_cast<float> (getWidth()) * partForSectors));
    sectorPanel.setBounds (left.withTrimmedRight (gapWidth));
    memberPanel.setBounds (area);
}
