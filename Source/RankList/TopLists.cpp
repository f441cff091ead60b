#include "RankList/TopLists.h"

#include <ranges>

#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/UsageRecords.h"
#include "RankList/Blocks.h"
#include "RankList/GroupedLists.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

static const auto homePage = "全景图"_s;
static constexpr int fixedColumns = TableColumns::visible | TableColumns::resizable;

// The first few members of the sector, which the market data library keeps in order.
struct CTopCountComponent::FirstMembers final : ns_quote::CQuotationData::Listener
{
    explicit FirstMembers (CTopCountComponent& panel) : owner (panel) { list->listener = this; }
    ~FirstMembers() override { list->listener = nullptr; }

    void listChanged() override { owner.listHighestAndLowest(); }
    void failedOrRecovered() override { owner.failedOrRecovered(); }
    std::vector<std::string> getCodes() const { return ns_quote::getCodesOf (list->getAllRows()); }

    CTopCountComponent& owner;
    std::shared_ptr<ns_quote::CQuotationData> list = std::make_shared<ns_quote::CQuotationData>();
};

CTopCountComponent::CTopCountComponent (const PanelContext& context) : CQuotationViewBase (context)
{
    gap = 0;
    getTable().getView().setAllowedColumnFlags (fixedColumns);
}

CTopCountComponent::~CTopCountComponent() = default;

// Sets the list up as the page file describes it, and selects the share that the user had selected there.
void CTopCountComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);    // reads the sector into `model`, and the row to select into rowToSelectNext
    topCount = juce::jmax (0, static_cast<int> (settings.getProperty ("topCount", 10)));
    const auto sector = model->getRequest().blockId;
    if (tabBar != nullptr)
        tabBar->selectTabByName (sector);                // A tab's name is the id of its sector.
    const int rowIfNoneWasSelected = rowToSelectNext;    // the first row or none, as the page file says
    const auto codeSelectedBefore = takePlaceToRestore (sector).code;
    setBlock (sector, codeSelectedBefore, rowIfNoneWasSelected);
}

// Lists the highest and lowest members of another sector. When they arrive, the share codeToSelect is selected, or else the row rowToSelect.
void CTopCountComponent::setBlock (const juce::String& block, const juce::String& codeToSelect, int rowToSelect)
{
    auto next = model->getRequest();
    next.blockId = toBlockId (block).toStdString();
    resetToTop (codeToSelect, rowToSelect);
    model->reset();                                      // forgets the members of the former sector
    model->prepareRequest (next);                        // only says what requestMembers asks for
    refreshRows();                                       // empties the table
    requestMembers();
}

// Asks for the members that the list shows: the highest and the lowest, or all members of a small sector.
void CTopCountComponent::requestMembers()
{
    highestMembers = nullptr;                            // ends the request for the former highest members
    lowestMembers = nullptr;
    getTable().getView().hideDivider();
    const auto sector = findBlock (getShownBlock());
    if (sector.id.empty() || topCount == 0)
        return;
    const bool isSmall = sector.members.size() <= 2 * static_cast<size_t> (topCount);
    if (isSmall)
        return model->request (model->getRequest());     // The prepared request is for all members of the sector.
    highestMembers = requestFirstMembers (Order::highestFirst);
    lowestMembers = requestFirstMembers (Order::lowestFirst);
}

// Asks for the first few members of the sector in this order.
std::unique_ptr<CTopCountComponent::FirstMembers> CTopCountComponent::requestFirstMembers (Order order)
{
    auto request = model->getRequest();
    request.descending = order == Order::highestFirst;
    request.count = topCount;
    auto members = std::make_unique<FirstMembers> (*this);
    members->list->setActive (isVisible());
    members->list->request (request);
    return members;
}

// Lists the highest members of the sector, and below a divider the lowest, the very lowest last. No member is listed twice.
void CTopCountComponent::listHighestAndLowest()
{
    if (highestMembers == nullptr || lowestMembers == nullptr)
        return;
    const auto highestCodes = highestMembers->getCodes(), lowestCodes = lowestMembers->getCodes();
    if (highestCodes.empty() || lowestCodes.empty())
        return;
    auto codes = highestCodes;
    for (const auto& code : lowestCodes | std::views::reverse)
        if (std::ranges::find (codes, code) == codes.end())
            codes.push_back (code);
    getTable().getView().showDividerAbove (static_cast<int> (highestCodes.size()));
    model->setStockList (codes);
}

bool CTopCountComponent::hasFailed() const
{
    const auto haveFailed = [] (const auto& members) { return members != nullptr && members->list->hasFailed(); };
    return CQuotationViewBase::hasFailed() || haveFailed (highestMembers) || haveFailed (lowestMembers);
}

// Lists the shares with the highest and the lowest values in a column. The direction doesn't count, as the highest always come first.
void CTopCountComponent::sortByColumn (int columnId, bool)
{
    const int field = getColumnFieldId (columnId);
    if (field <= 0)                                      // The list can't be sorted by this column.
        return;
    setSortField (field);
    requestMembers();
}

void CTopCountComponent::tabChanged (const TabEvent& tab)
{
    if (tab.id.isNotEmpty())
        setBlock (tab.id);
}

// While the list is hidden, the market data library needn't keep its members in order.
void CTopCountComponent::visibilityChanged()
{
    for (auto* members : { highestMembers.get(), lowestMembers.get() })
        if (members != nullptr)
            members->list->setActive (isVisible());
    CQuotationViewBase::visibilityChanged();
}

void BlockTopListComponnet::tabChanged (const TabEvent& tab)
{
    CTopCountComponent::tabChanged (tab);
    if (getPageTitle() == homePage && tab.id.isNotEmpty())       // The usage records know the home page by two names.
        reportElementClick ({ .page = "pc首页"_s, .element = homePage, .firstModule = "功能点击"_s, .secondModule = tab.text });
}

// On the home page, the usage records count what the user selects there; not the first row, which the program selects.
void BlockTopListComponnet::rowSelected (int row)
{
    const bool isFirstSelection = selectedCode.isEmpty();
    if (row >= 0 && ! isFirstSelection)
        countHomePageClick ("功能点击"_s, getCurrentTabText());
    CTopCountComponent::rowSelected (row);
}

// Opens the page of a security. On the home page, the usage records count from which tab.
void BlockTopListComponnet::openStock (const juce::String& code)
{
    if (getPageTitle() == homePage)
        reportPageView (getCurrentTabText());
    CTopCountComponent::openStock (code);
}

// Makes the two lists that the settings describe, each with its own sector. They look as the user left them.
void BlockTopDoubleComponnet::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    const auto listSettings = readElements (settings, "blocks");
    if (listSettings.size() < 2)
        return;
    const auto formerState = getStateToRestore();
    const auto formerListStates = readElements (formerState, "Lists");
    listWithSelection = static_cast<size_t> (readInt (formerState, "ListWithSelection"));
    for (int i = 0; i < 2; ++i)
        makeList (static_cast<size_t> (i), listSettings[i], formerListStates[i]);
    resized();
}

// Makes one of the two lists as the settings describe it, and restores what the user had changed in it, such as its order.
void BlockTopDoubleComponnet::makeList (size_t number, const juce::var& settings, const juce::var& formerState)
{
    const auto name = getComponentName() + "_" + juce::String (number + 1);
    const auto stateToRestore = makeObject ({ { "List", formerState } });    // A panel looks for the state of its list under "List".
    const auto makePanel = [] (const PanelContext& context) { return std::make_unique<CTopCountComponent> (context); };
    lists[number].followsOtherPanels = false;            // The list doesn't change when the user selects a share elsewhere.
    lists[number].show ({ .componentName = name, .pageTitle = getPageTitle(), .stateToRestore = stateToRestore }, settings, makePanel);
    showSelectionInOtherPanels (*this, getList (number), [this, number] { deselectOther (number); });
}

// Takes back the selection in the other list when the user selects a share in this one.
void BlockTopDoubleComponnet::deselectOther (size_t list) { listWithSelection = list; getList (1 - list).deselect(); }

juce::var BlockTopDoubleComponnet::getPageState() const
{
    if (lists[0].get() == nullptr)                       // The settings describe no lists.
        return {};
    const juce::Array<juce::var> listStates { getList (0).getListState(), getList (1).getListState() };
    return makeObject ({ { "Lists", listStates }, { "ListWithSelection", static_cast<int> (listWithSelection) } });
}

// The lists stand side by side and have one frame line in common. The left list is a little wider.
void BlockTopDoubleComponnet::resized()
{
    constexpr int extraWidthOfLeftList = 3, frameWidth = 1;
    auto area = getLocalBounds();
    lists[0].setBounds (area.removeFromLeft (getWidth() / 2 + extraWidthOfLeftList));
    lists[1].setBounds (area.withLeft (area.getX() - frameWidth));
}

void BlockTopDoubleComponnet::paint (juce::Graphics& g) { g.fillAll (findColour (skin::list::grid)); }
