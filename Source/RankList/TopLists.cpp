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
const auto homePage = "全景图"_s;
constexpr int fixedColumns = TableColumns::visible | TableColumns::resizable;
}

struct CTopCountComponent::EndOfOrder final : ns_quote::CQuotationData::Listener
{
    // Asks for the first few members of the sector that the list shows: the highest by the sorted field, or in ascending order the lowest.
    EndOfOrder (CTopCountComponent& list, bool descending) : owner (list)
    {
        auto request = owner.model->getRequest();
        request.descending = descending;
        request.count = owner.topCount;
        model->listener = this;
        model->setActive (owner.isVisible());
        model->request (request);
    }
    ~EndOfOrder() override { model->listener = nullptr; }

    void listChanged() override { owner.joinBothEnds(); }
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
    const auto& blockId = model->getRequest().blockId;
    if (tabBar != nullptr)
        tabBar->selectTabByName (blockId);               // these tabs are named by their blocks
    const auto codeSelectedBefore = takePlaceToRestore (blockId).code;
    setBlock (blockId, codeSelectedBefore, selectedRow);
}

void CTopCountComponent::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    auto next = model->getRequest();
    next.blockId = toBlockId (blockId).toStdString();
    resetToTop (codeToSelect, rowToSelect);
    model->reset();
    model->prepareRequest (next);
    refreshRows();
    requestMembers();
}

// Asks for the highest and the lowest members of a sector. One that is too small for both is listed as a whole.
void CTopCountComponent::requestMembers()
{
    highest = nullptr;
    lowest = nullptr;
    getTable().getView().hideDivider();
    v1::stBlock block;
    const auto& id = model->getRequest().blockId;
    if (id.empty() || topCount <= 0 || ! v1::QZdata_GetBlockInfo (id, block))
        return;
    const bool isSmall = block.members.size() <= 2 * static_cast<size_t> (topCount);
    if (isSmall)
        return model->request (model->getRequest());

    constexpr bool descending = true;
    highest = std::make_unique<EndOfOrder> (*this, descending);
    lowest = std::make_unique<EndOfOrder> (*this, ! descending);
}

// Lists the highest members of the sector, and below a divider the lowest, the very lowest last.
void CTopCountComponent::joinBothEnds()
{
    const bool areBothAsked = highest != nullptr && lowest != nullptr;
    if (! areBothAsked)
        return;
    auto rows = highest->model->getAllRows();
    const int numHighest = static_cast<int> (rows.size());
    const auto lowestRows = lowest->model->getAllRows();
    if (rows.empty() || lowestRows.empty())
        return;
    rows.insert (rows.end(), lowestRows.rbegin(), lowestRows.rend());

    // For a moment a security may be among the highest and the lowest, as only one of the two has heard of a change. It's listed once.
    std::vector<std::string> codes;
    std::unordered_set<std::string> listedCodes;
    for (const auto& row : rows)
    {
        const bool isNew = listedCodes.insert (row.code).second;
        if (isNew)
            codes.push_back (row.code);
    }
    getTable().getView().showDividerAbove (numHighest);
    model->setStockList (codes);
}

bool CTopCountComponent::hasFailed() const
{
    return CQuotationViewBase::hasFailed()
           || (highest != nullptr && highest->model->hasFailed())
           || (lowest != nullptr && lowest->model->hasFailed());
}

// The direction doesn't count: the list has both ends of the order, the highest first.
void CTopCountComponent::sortByColumn (int columnId, bool)
{
    const int field = getColumnFieldId (columnId);
    if (field <= 0)                                      // the column can't be sorted
        return;
    setSortField (field);
    requestMembers();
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

void BlockTopListComponnet::tabChanged (const TabEvent& tab)
{
    CTopCountComponent::tabChanged (tab);
    if (getGroupName() == homePage && tab.id.isNotEmpty())
        reportElementClick ({ .page = "pc首页"_s, .element = homePage, .firstModule = "功能点击"_s, .secondModule = tab.text });
}

// On the home page, the usage records count what the user selects there; not the first row, which the program selects.
void BlockTopListComponnet::rowSelected (int row)
{
    const bool isFirstSelection = selectedCode.isEmpty();
    if (getGroupName() == homePage && row >= 0 && ! isFirstSelection)
    {
        reportElementClick ({ .page = "pc首页"_s, .element = homePage, .firstModule = "功能点击"_s, .secondModule = getCurrentTabText() });
        reportPageView (getCurrentTabText());
    }
    CTopCountComponent::rowSelected (row);
}

void BlockTopListComponnet::openStock (const juce::String& code)
{
    if (getGroupName() == homePage)
        reportPageView (getCurrentTabText());
    CTopCountComponent::openStock (code);
}

// The settings describe two lists, each with its own sector. They are made, and look as the user left them.
void BlockTopDoubleComponnet::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    const auto* listSettings = settings["blocks"].getArray();
    if (listSettings == nullptr || listSettings->size() < 2)
        return;

    const auto pageState = getStateToRestore();
    listInUse = static_cast<size_t> (readInt (pageState, "Chosen"));
    for (size_t i = 0; i < lists.size(); ++i)
        makeList (i, (*listSettings)[static_cast<int> (i)], pageState);
    resized();
}

void BlockTopDoubleComponnet::makeList (size_t number, const juce::var& settings, const juce::var& pageState)
{
    // The page keeps the states of both lists under "Lists". Each list looks for its own under "List".
    const auto stateForList = pageState.clone();
    if (auto* ownState = stateForList.getDynamicObject())
        ownState->setProperty ("List", readElements (pageState, "Lists")[static_cast<int> (number)]);

    lists[number] = std::make_unique<InnerPanel> (*this);
    lists[number]->followsCommands = false;
    lists[number]->show ({ .componentName = getComponentName() + "_" + juce::String (number + 1), .groupName = getGroupName(),
                           .stateToRestore = stateForList }, settings,
                         [] (const PanelContext& context) { return std::make_unique<CTopCountComponent> (context); });

    showSelectionInPanelsLinkedTo (*this, *static_cast<CTopCountComponent*> (lists[number]->get()), [this, number]
    {
        listInUse = number;
        if (auto& otherList = lists[1 - number]; otherList != nullptr)
            static_cast<CTopCountComponent*> (otherList->get())->deselect();             // only one row of both lists is selected
    });
}

juce::var BlockTopDoubleComponnet::getPageState() const
{
    if (lists[0] == nullptr)
        return {};
    juce::Array<juce::var> states;
    for (const auto& list : lists)
        states.add (static_cast<CTopCountComponent*> (list->get())->getListState());
    return makeObject ({ { "Lists", states }, { "Chosen", static_cast<int> (listInUse) } });
}

void BlockTopDoubleComponnet::resized()
{
    constexpr int extraWidthOfLeftList = 3, frameInCommon = 1;
    auto area = getLocalBounds();
    const auto left = area.removeFromLeft (getWidth() / 2 + extraWidthOfLeftList);
    const auto right = area.withLeft (area.getX() - frameInCommon);
    for (auto [list, place] : { std::pair { lists[0].get(), left }, { lists[1].get(), right } })
        if (list != nullptr)
            list->setBounds (place);
}

void BlockTopDoubleComponnet::paint (juce::Graphics& g) { g.fillAll (findColour (skin::list::grid)); }
