#include "RankList/TopLists.h"

#include <unordered_set>

#include <dvex/lookups.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/UsageRecords.h"
#include "RankList/Blocks.h"
#include "RankList/GroupedLists.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

namespace
{
const auto panorama = "全景图"_s;
constexpr int fixedColumns = TableColumns::visible | TableColumns::resizable;
}

struct CTopCountComponent::End final : ns_quote::CQuotationData::Listener
{
    End (CTopCountComponent& list, bool descending) : owner (list)
    {
        auto request = owner.model->getBlock();
        request.descending = descending;
        request.count = owner.topCount;
        model->listener = this;
        model->setActive (owner.isVisible());
        model->request (request);
    }
    ~End() override { model->listener = nullptr; }

    void listChanged() override { owner.join(); }
    void failedOrRecovered() override { owner.failedOrRecovered(); }

    CTopCountComponent& owner;
    std::shared_ptr<ns_quote::CQuotationData> model = std::make_shared<ns_quote::CQuotationData>();
};

CTopCountComponent::CTopCountComponent (const PanelContext& context) : CQuotationViewBase (context)
{
    gap = 0;
    getTable().getView().setAllowedColumnFlags (fixedColumns);
}

CTopCountComponent::~CTopCountComponent() = default;

void CTopCountComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);
    topCount = juce::jmax (0, static_cast<int> (settings.getProperty ("topCount", 10)));
    const auto& blockId = model->getBlock().blockId;
    if (tabBar != nullptr)
        tabBar->selectTabByName (blockId);               // these tabs are named by their blocks
    setBlock (blockId, takePlaceToRestore (blockId).code, selectedRow);
}

void CTopCountComponent::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    auto next = model->getBlock();
    next.blockId = findBlockId (blockId).toStdString();
    resetToTop (codeToSelect, rowToSelect);
    model->reset();
    model->prepareRequest (next);
    refreshRows (false);
    request();
}

void CTopCountComponent::request()
{
    highest = nullptr;
    lowest = nullptr;
    getTable().getView().hideDivider();
    v1::stBlock block;
    const auto& id = model->getBlock().blockId;
    if (id.empty() || topCount <= 0 || ! v1::QZdata_GetBlockInfo (id, block))
        return;
    if (block.members.size() <= 2 * static_cast<size_t> (topCount))
        return model->request (model->getBlock());

    highest = std::make_unique<End> (*this, true);
    lowest = std::make_unique<End> (*this, false);
}

void CTopCountComponent::join()
{
    if (highest == nullptr || lowest == nullptr)         // the first list answers while the other is being made
        return;
    auto best = highest->model->getAllRows();
    auto worst = lowest->model->getAllRows();
    if (best.empty() || worst.empty())
        return;

    // Both ends are told of a change one after the other: for a moment a security may be in both.
    std::vector<std::string> codes;
    std::unordered_set<std::string> known;
    std::ranges::reverse (worst);
    for (const auto* rows : { &best, &worst })
        for (const auto& row : *rows)
            if (known.insert (row.code).second)
                codes.push_back (row.code);
    getTable().getView().showDividerAbove (static_cast<int> (best.size()));
    model->setStockList (codes);
}

bool CTopCountComponent::hasFailed() const
{
    return CQuotationViewBase::hasFailed()
           || (highest != nullptr && highest->model->hasFailed())
           || (lowest != nullptr && lowest->model->hasFailed());
}

void CTopCountComponent::sortByColumn (int columnId, bool)
{
    if (const int field = getColumnFieldId (columnId); field > 0)
    {
        setSortField (field);
        request();
    }
}

void CTopCountComponent::tabChanged (const TabEvent& tab)
{
    if (tab.id.isNotEmpty())
        setBlock (tab.id);
}

void CTopCountComponent::visibilityChanged()
{
    for (auto* end : { highest.get(), lowest.get() })
        if (end != nullptr)
            end->model->setActive (isVisible());
    CQuotationViewBase::visibilityChanged();
}

//======================================================================================================================
BlockTopListComponnet::BlockTopListComponnet (const PanelContext& context) : CTopCountComponent (context) {}

void BlockTopListComponnet::tabChanged (const TabEvent& tab)
{
    CTopCountComponent::tabChanged (tab);
    if (getGroupName() == panorama && tab.id.isNotEmpty())
        reportElementClick ({ .page = "pc首页"_s, .element = panorama, .firstModule = "功能点击"_s, .secondModule = tab.text });
}

void BlockTopListComponnet::rowSelected (int row)
{
    if (getGroupName() == panorama && row >= 0 && selectedCode.isNotEmpty())
    {
        reportElementClick ({ .page = "pc首页"_s, .element = panorama, .firstModule = "功能点击"_s, .secondModule = getCurrentTabText() });
        reportPageView (getCurrentTabText());
    }
    CTopCountComponent::rowSelected (row);
}

void BlockTopListComponnet::openStock (const juce::String& code)
{
    if (getGroupName() == panorama)
        reportPageView (getCurrentTabText());
    CTopCountComponent::openStock (code);
}

//======================================================================================================================
void BlockTopDoubleComponnet::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    const auto* blocks = settings["blocks"].getArray();
    if (blocks == nullptr || blocks->size() < 2)
        return;

    const auto opened = getStateToRestore();
    chosen = static_cast<size_t> (readInt (opened, "Chosen"));
    for (size_t i = 0; i < lists.size(); ++i)
    {
        const auto number = static_cast<int> (i);
        const auto own = opened.clone();                 // with what this list was left with
        if (auto* object = own.getDynamicObject())
            object->setProperty ("List", readElements (opened, "Lists")[number]);

        lists[i] = std::make_unique<InnerPanel> (*this);
        lists[i]->followsCommands = false;
        lists[i]->show ({ .componentName = getComponentName() + "_" + juce::String (i + 1), .groupName = getGroupName(),
                          .pageParams = [own] { return own; } }, (*blocks)[number],
                        [] (const PanelContext& context) { return std::make_unique<CTopCountComponent> (context); });
        sendSelectionInNameOf (*this, *static_cast<CTopCountComponent*> (lists[i]->get()), [this, i]
        {
            chosen = i;
            if (auto& other = lists[1 - i]; other != nullptr)
                static_cast<CTopCountComponent*> (other->get())->deselect();
        });
    }
    resized();
}

juce::var BlockTopDoubleComponnet::getPageState() const
{
    if (lists[0] == nullptr)
        return {};
    juce::Array<juce::var> states;
    for (const auto& list : lists)
        states.add (static_cast<CTopCountComponent*> (list->get())->getListState());
    return makeObject ({ { "Lists", states }, { "Chosen", static_cast<int> (chosen) } });
}

void BlockTopDoubleComponnet::resized()
{
    auto area = getLocalBounds();
    const auto left = area.removeFromLeft (getWidth() / 2 + 3);
    for (auto [list, place] : { std::pair { lists[0].get(), left }, { lists[1].get(), area.withLeft (area.getX() - 1) } })
        if (list != nullptr)
            list->setBounds (place);
}

void BlockTopDoubleComponnet::paint (juce::Graphics& g) { g.fillAll (findColour (skin::list::grid)); }
