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

static std::unique_ptr<BaseComponent> makeTopList (const PanelContext& context) { return std::make_unique<CTopCountComponent> (context); }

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

// Sets the list up as the file of its page describes it. It shows the highest and the lowest members of a sector.
// If the user comes back to the page, the member that he had selected is selected again.
void CTopCountComponent::applyLayoutParams (const juce::var& settings)
{
    // The base class reads which sector is shown, for example.
    CQuotationViewBase::applyLayoutParams (settings);

    // The list shows so many of the highest members, and as many of the lowest.
    topCount = juce::jmax (0, static_cast<int> (settings.getProperty ("topCount", 10)));

    // Each tab has the id of its sector or market as a name.
    const auto sector = model->getRequest().blockId;
    if (tabBar != nullptr)
        tabBar->selectTabByName (sector);

    // If the user hasn't selected a member before, the file says whether the first row or none is selected. The base
    // class has read that into selectedRow.
    const auto codeSelectedBefore = takePlaceToRestore (sector).code;
    const int rowIfNoneWasSelected = selectedRow;
    setBlock (sector, codeSelectedBefore, rowIfNoneWasSelected);
}

// Lists the highest and the lowest members of another sector, for example those that have risen and fallen most.
// When they arrive, the member `codeToSelect` is selected or, if this is empty, the row `rowToSelect`.
void CTopCountComponent::setBlock (const juce::String& block, const juce::String& codeToSelect, int rowToSelect)
{
    auto next = model->getRequest();
    next.blockId = toBlockId (block).toStdString();

    // Scroll to the top, and remember what to select when the members arrive.
    resetToTop (codeToSelect, rowToSelect);

    // Forget the members of the former sector, and empty the table.
    // prepareRequest asks for nothing yet: it only tells requestMembers which sector is wanted.
    model->reset();
    model->prepareRequest (next);
    refreshRows();
    requestMembers();
}

// Asks the market data library for the members of a sector that the list shows: the highest and the lowest ones,
// for example by their change today. `topCount` says how many of each.
void CTopCountComponent::requestMembers()
{
    // End the earlier requests.
    highestMembers = nullptr;
    lowestMembers = nullptr;

    // A line divides the highest members from the lowest ones. It is hidden until the new members have arrived.
    getTable().getView().hideDivider();
    const auto sector = findBlock (getShownBlock());
    if (sector.id.empty() || topCount == 0)
        return;

    // A small sector is listed as a whole. The request that `model` has prepared is for all members.
    const bool isSmall = sector.members.size() <= 2 * static_cast<size_t> (topCount);
    if (isSmall)
        return model->request (model->getRequest());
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

// Lists the highest members of a sector, for example by their change today, and below a divider the lowest ones.
void CTopCountComponent::listHighestAndLowest()
{
    // Wait until both have arrived.
    if (highestMembers == nullptr || lowestMembers == nullptr)
        return;
    const auto highestCodes = highestMembers->getCodes(), lowestCodes = lowestMembers->getCodes();
    if (highestCodes.empty() || lowestCodes.empty())
        return;

    // The very lowest member comes last. One that is among the highest, too, isn't listed twice.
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

// The user has clicked a tab above the list: shows the members of the sector or market for which the tab stands.
void BlockTopListComponnet::tabChanged (const TabEvent& tab)
{
    CTopCountComponent::tabChanged (tab);

    // On the home page, the usage records count the click. A click beside the tabs has no id, and doesn't count.
    if (getPageTitle() == homePage && tab.id.isNotEmpty())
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

// Makes one of the two lists of shares in this panel. `settings` say which shares the list shows, and `formerState`
// says how the user left the list on his last visit.
void BlockTopDoubleComponnet::makeList (size_t number, const juce::var& settings, const juce::var& formerState)
{
    // The list stays the same when the user selects a share in another panel.
    auto& placeOfList = listHolders[number];
    placeOfList.followsOtherPanels = false;
    placeOfList.show (describeList (number, formerState), settings, makeTopList);
    showSelectedShareInOtherPanels (number);
}

// What a new list has to know: its name, the title of its page, and how the user left it.
PanelContext BlockTopDoubleComponnet::describeList (size_t number, const juce::var& formerState) const
{
    const auto name = getComponentName() + "_" + juce::String (number + 1);
    return { .componentName = name, .pageTitle = getPageTitle(), .stateToRestore = makeObject ({ { "List", formerState } }) };
}

// When the user selects a share in a list, other panels, such as a chart, show the share. The other list loses its
// selection.
void BlockTopDoubleComponnet::showSelectedShareInOtherPanels (size_t list)
{
    showSelectionInOtherPanels (*this, getList (list), [this, list] { deselectOther (list); });
}

// Takes back the selection in the other list when the user selects a share in this one.
void BlockTopDoubleComponnet::deselectOther (size_t list) { listWithSelection = list; getList (1 - list).deselect(); }

juce::var BlockTopDoubleComponnet::getPageState() const
{
    if (listHolders[0].get() == nullptr)                 // The settings describe no lists.
        return {};
    const juce::Array<juce::var> listStates { getList (0).getListState(), getList (1).getListState() };
    return makeObject ({ { "Lists", listStates }, { "ListWithSelection", static_cast<int> (listWithSelection) } });
}

// Places the two lists of this panel side by side. The left one is a little wider.
void BlockTopDoubleComponnet::resized()
{
    constexpr int extraWidthOfLeftList = 3, frameWidth = 1;
    auto area = getLocalBounds();
    listHolders[0].setBounds (area.removeFromLeft (getWidth() / 2 + extraWidthOfLeftList));

    // The right list begins on the frame of the left one, so that there is only one line between them.
    listHolders[1].setBounds (area.withLeft (area.getX() - frameWidth));
}

void BlockTopDoubleComponnet::paint (juce::Graphics& g) { g.fillAll (findColour (skin::list::grid)); }
