#include "RankList/ResultList.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/PopupMenu.h"
#include "QZ_Common/UsageRecords.h"
#include "RankList/RecentBrowse.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Dialogs.h"

static constexpr int removeFromResult = 8;               // id of a menu entry
static constexpr int tableTypeOfRecentStocks = 3;
static const auto homePage = "全景图"_s;

void CQuotationViewComponent::addMenuItems (PopupMenu& menu, const juce::String& code)
{
    menu.addItem (removeFromResult, "从选股结果中删除"_s);
    CQuotationViewWithResult::addMenuItems (menu, code);
}

// Does what the user has chosen from the menu of a row, which stands for a share.
// This list has one entry more than others: it takes the share out of the list.
bool CQuotationViewComponent::handleMenuCommand (int id, const juce::String& code)
{
    if (id != removeFromResult)
        return CQuotationViewWithResult::handleMenuCommand (id, code);

    // The list may be gone by the time the user answers.
    const SafePointer<CQuotationViewComponent> thisList (this);
    const bool isConfirmed = askOkOrCancel ("提示"_s, "确定从选股结果中删除该股票吗?"_s) == dialogOk;
    if (isConfirmed && thisList != nullptr)
        model->removeRow (code.toStdString());
    return true;
}

CRecentBrowseComponent::CRecentBrowseComponent (const PanelContext& context) : CQuotationViewBase (context)
{
    browseCallback = CRecentBrowseDataMgr::getInstance()->subscribeToChanges ([this] { listRecentSecurities(); });
    setTableType (tableTypeOfRecentStocks);
    listRecentSecurities();
}

// Shows the list of the securities that the user looked at last, such as shares.
// If he comes back to it, it has the same order, and the same security is selected.
void CRecentBrowseComponent::applyLayoutParams (const juce::var& settings)
{
    // This reads the former order, but doesn't sort the rows yet.
    CQuotationViewBase::applyLayoutParams (settings);
    const auto formerOrder = model->getRequest();
    const auto codeSelectedBefore = takePlaceToRestore (formerOrder.blockId).code;
    if (codeSelectedBefore.isNotEmpty())
    {
        // The security will be selected when the list is sorted, as this changes the list.
        selectWhenListChanges (codeSelectedBefore);
        showInLinkedPanels (codeSelectedBefore);
    }
    model->sortRows (formerOrder.sortField, formerOrder.descending);
}

// This list shows the securities that the user looked at last. When he leaves the page, this returns what he will find
// unchanged when he comes back: the order of the list and its selected security.
juce::var CRecentBrowseComponent::getPageState() const
{
    const auto listState = getListState();

    // getListState leaves out a security that the program has selected by itself.
    listState.getDynamicObject()->setProperty ("Code", getStockCode());
    return makeObject ({ { "List", listState } });
}

// Lists the securities that the user looked at last, such as shares, the newest first.
void CRecentBrowseComponent::listRecentSecurities()
{
    // Leave out those that the market data library doesn't know yet: they have no short code.
    std::vector<std::string> codes;
    for (const auto& security : CRecentBrowseDataMgr::getInstance()->getRecentBrowse())
        if (! model->getSecurity (security.code).shortCode.empty())
            codes.push_back (security.code);
    setSortField (givenOrder);
    model->setStockList (codes);
}

void CRecentBrowseComponent::reloadData() { CQuotationViewBase::reloadData(); listRecentSecurities(); }

// Tells other panels which security (a share, for example) is selected here, and from which list it comes.
const ComponentParams& CRecentBrowseComponent::getComponentParams()
{
    params = makeStockParams (getStockCode());

    // The kind of this list: it has the securities that the user looked at last.
    params.typeLinkage = ComponentParams::recentlyBrowsed;
    return params;
}

// Opens the page of a security, such as a share. There, the user can step through the other securities of this list.
void CRecentBrowseComponent::openStock (const juce::String& code)
{
    openStockMinute ({ .sender = getComponentName(), .params = { .code = code, .typeLinkage = ComponentParams::recentlyBrowsed } });

    // If this list is on the home page, the usage records count the click as a view of that page.
    if (getPageTitle() == homePage)
        reportPageView (homePage);
}

// Called when a row is selected. If this list is on the home page, the usage records count what the user selects in it.
void CRecentBrowseComponent::rowSelected (int row)
{
    // The first selection doesn't count, as the program makes it. On other pages, countHomePageClick does nothing.
    const bool isFirstSelection = selectedCode.isEmpty();
    if (row >= 0 && ! isFirstSelection)
        countHomePageClick ("功能点击"_s, homePage);
    CQuotationViewBase::rowSelected (row);
}
