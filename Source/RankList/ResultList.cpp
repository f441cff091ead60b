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

// Does what the user has chosen from the menu of a row. This list adds an entry that takes the share out of the list.
bool CQuotationViewComponent::handleMenuCommand (int id, const juce::String& code)
{
    if (id != removeFromResult)
        return CQuotationViewWithResult::handleMenuCommand (id, code);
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

// Keeps the list's order and its selected share, also one that the list has selected by itself: when the user comes back,
// another share may be the first.
juce::var CRecentBrowseComponent::getPageState() const
{
    const auto listState = getListState();
    listState.getDynamicObject()->setProperty ("Code", getStockCode());      // getListState leaves out a share that the program selected
    return makeObject ({ { "List", listState } });
}

// Lists the securities that the user looked at last, the newest first, without those that the market data library doesn't know yet.
void CRecentBrowseComponent::listRecentSecurities()
{
    std::vector<std::string> codes;
    for (const auto& security : CRecentBrowseDataMgr::getInstance()->getRecentBrowse())
        if (! model->getSecurity (security.code).shortCode.empty())      // Unknown securities have no short code.
            codes.push_back (security.code);
    setSortField (givenOrder);
    model->setStockList (codes);
}

void CRecentBrowseComponent::reloadData() { CQuotationViewBase::reloadData(); listRecentSecurities(); }

// Describes the selected share for other panels. They are also told that it comes from the list of those looked at last.
const ComponentParams& CRecentBrowseComponent::getComponentParams()
{
    params = makeStockParams (getStockCode());
    params.typeLinkage = ComponentParams::recentlyBrowsed;
    return params;
}

// Opens the page of a security, where the user can step through the other securities of this list.
void CRecentBrowseComponent::openStock (const juce::String& code)
{
    openStockMinute ({ .sender = getComponentName(), .params = { .code = code, .typeLinkage = ComponentParams::recentlyBrowsed } });
    if (getPageTitle() == homePage)
        reportPageView (homePage);                       // The usage records count this click as a view of the home page.
}

// On the home page, the usage records count what the user selects there; not the first row, which the program selects.
void CRecentBrowseComponent::rowSelected (int row)
{
    const bool isFirstSelection = selectedCode.isEmpty();
    if (row >= 0 && ! isFirstSelection)
        countHomePageClick ("功能点击"_s, homePage);     // does nothing on other pages
    CQuotationViewBase::rowSelected (row);
}
