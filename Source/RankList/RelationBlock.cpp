#include "RankList/RelationBlock.h"

#include <dvex/lookups.h>

#include "QZ_Common/Json.h"
#include "RankList/GroupedLists.h"

void CRelationBlockComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    makeList (blocks, "_blocks", "所属板块"_s, 6, settings);
    makeList (members, "_members", "所属板块个股"_s, 7, settings);

    listIn (blocks).rowSelectedHook = [this] (const juce::String& sector, const juce::String&)
    {
        if (! listIn (members).showsBlock (sector))
            listIn (members).setBlock (sector, code, -1);
    };
    sendSelectionInNameOf (*this, listIn (members));
    markedBefore = getStateToRestore()["List"];
    loadRelatedBlocks();
    resized();
}

void CRelationBlockComponent::makeList (InnerPanel& place, const juce::String& suffix, const juce::String& label,
                                        int tableType, const juce::var& settings)
{
    const bool listsSectors = &place == &blocks;
    const auto own = settings.isObject() ? settings.clone() : makeObject ({});
    own.getDynamicObject()->removeProperty ("TabBar");
    own.getDynamicObject()->setProperty ("labelText", label);
    own.getDynamicObject()->setProperty ("QuotationViewType", tableType);
    if (listsSectors)
        own.getDynamicObject()->setProperty ("sortTitleId", givenOrder);
    place.followsCommands = false;
    place.show ({ .componentName = getComponentName() + suffix, .groupName = getGroupName() }, own,
                [listsSectors] (const PanelContext& context)
                {
                    auto list = std::make_unique<CQuotationViewBase> (context);
                    if (listsSectors)                    // they have no order but the library's
                        list->getTable().getView().setAllowedColumnFlags (~TableColumns::sortable);
                    return list;
                });
}

void CRelationBlockComponent::commandArrived (const ComponentCommand& command)
{
    const auto chosen = command.getFunctionNo() == HubCommand::stockChosen ? command.getText ("Code") : juce::String();
    if (chosen.isNotEmpty() && chosen != code)           // the same share once more: the marks stay
    {
        code = chosen;
        loadRelatedBlocks();
    }
}

void CRelationBlockComponent::reloadData()
{
    BaseComponent::reloadData();
    loadRelatedBlocks();
}

void CRelationBlockComponent::loadRelatedBlocks()
{
    if (! blocks || code.isEmpty())
        return;
    std::vector<v1::stBlock> found;
    v1::QZdata_getRelationBlockWithObj (code.toStdString(), found);
    std::vector<v1::Minimal> rows;
    for (const auto& block : found)
        rows.push_back ({ block.code, block.name });

    listIn (members).setBlock ({});                      // stays empty until a sector is marked
    listIn (blocks).showRows (rows);
    if (readText (markedBefore, "Code") != code)
        return;
    const auto marked = std::exchange (markedBefore, {});
    const auto sector = readText (marked, "Sector");
    if (sector.isNotEmpty() && listIn (blocks).getModel().rowOfCode (sector.toStdString()) < 0)
        return;                                          // the share belongs to it no longer
    listIn (blocks).selectStock (sector);
    listIn (members).restoreListState (marked["Order"]);
    listIn (members).setBlock (listIn (blocks).getStockCode(), readText (marked, "Member"));
}

juce::var CRelationBlockComponent::getPageState() const
{
    if (! blocks || code.isEmpty())
        return {};
    const auto order = listIn (members).getListState();
    const auto member = order["Code"];
    for (const auto* place : { "Code", "Row" })
        order.getDynamicObject()->removeProperty (place);
    const auto marked = makeObject ({ { "Code", code }, { "Sector", listIn (blocks).getListState()["Code"] },
                                      { "Member", member }, { "Order", order } });
    return makeObject ({ { "List", marked } });
}

void CRelationBlockComponent::resized()
{
    auto area = getLocalBounds();
    const auto left = area.removeFromLeft (static_cast<int> (static_cast<float> (getWidth()) * 0.39f));
    blocks.setBounds (left.withTrimmedRight (1));
    members.setBounds (area);
}
