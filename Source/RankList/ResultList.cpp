#include "RankList/ResultList.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/PopupMenu.h"
#include "QZ_Common/UsageRecords.h"
#include "RankList/RecentBrowse.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Dialogs.h"

namespace
{
constexpr int removeFromResult = 8;                      // id of a menu entry
constexpr int tableTypeOfRecentStocks = 3;
const auto homePage = "全景图"_s;
}

void CQuotationViewComponent::addMenuItems (PopupMenu& menu, const juce::String& code)
{
    menu.addItem (removeFromResult, "从选股结果中删除"_s);
    CQuotationViewWithResult::addMenuItems (menu, code);
}

// Does what was chosen from the menu of a row. What all lists offer is left to the base class.
bool CQuotationViewComponent::handleMenuCommand (int id, const juce::String& code)
{
    if (id != removeFromResult)
        return CQuotationViewWithResult::handleMenuCommand (id, code);

    const SafePointer<CQuotationViewComponent> thisList (this);
    const bool isConfirmed = askOkOrCancel ("提示"_s, "确定从选股结果中删除该股票吗?"_s) == dialogOk;
    const bool isClosedMeanwhile = thisList == nullptr;
    if (isConfirmed && ! isClosedMeanwhile)
        model->removeRow (code.toStdString());
    return true;
}

CRecentBrowseComponent::CRecentBrowseComponent (const PanelContext& context) : CQuotationViewBase (context)
{
    browseCallback = CRecentBrowseDataMgr::getInstance()->subscribeToChanges ([this] { showChanges(); });
    setSortField (givenOrder);
    setTableType (tableTypeOfRecentStocks);
    showRows (getRecentRows());
}

void CRecentBrowseComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);
    setSortField (givenOrder);
    setTableType (settings.getProperty ("QuotationViewType", tableTypeOfRecentStocks));

    // A user who comes back to the page finds the same order and the same share selected.
    restoreListState (listStateToRestore);
    const std::string noBlock;
    const auto formerSelection = takePlaceToRestore (noBlock).code;
    if (formerSelection.isNotEmpty())
    {
        resetToTop (formerSelection);
        showInLinkedPanels (formerSelection);
    }
    model->sortRows (model->getRequest().sortField, model->getRequest().descending);
}

// Keeps the list's order and selected share for when the user comes back. The share counts even if the program had selected it as the first
// row: by then another one may be first.
juce::var CRecentBrowseComponent::getPageState() const
{
    const auto listState = getListState();
    listState.getDynamicObject()->setProperty ("Code", getStockCode());
    return makeObject ({ { "List", listState } });
}

// The securities that the user looked at last. Those that the market data library doesn't know yet follow once it does.
std::vector<v1::Minimal> CRecentBrowseComponent::getRecentRows()
{
    std::vector<v1::Minimal> rows;
    for (const auto& security : CRecentBrowseDataMgr::getInstance()->getRecentBrowse())
        if (! model->getSecurity (security.code).shortCode.empty())
            rows.push_back ({ security.code, security.name });
    return rows;
}

// The user has looked at another security: the list has it on top now, and what is selected stays selected.
void CRecentBrowseComponent::showChanges()
{
    setSortField (givenOrder);
    model->setStockList (ns_quote::getCodesOf (getRecentRows()));
}

void CRecentBrowseComponent::reloadData()
{
    CQuotationViewBase::reloadData();
    showChanges();
}

const ComponentParams& CRecentBrowseComponent::getComponentParams()
{
    CQuotationViewBase::getComponentParams();
    params.typeLinkage = ComponentParams::recentlyBrowsed;
    return params;
}

void CRecentBrowseComponent::openStock (const juce::String& code)
{
    openStockMinute ({ .sender = getComponentName(), .params = { .code = code, .typeLinkage = ComponentParams::recentlyBrowsed } });
    if (getGroupName() == homePage)
        reportPageView (getGroupName());
}

// On the home page, the usage records count what the user selects there; not the first row, which the program selects.
void CRecentBrowseComponent::rowSelected (int row)
{
    const bool isFirstSelection = selectedCode.isEmpty();
    if (! isFirstSelection && row >= 0 && getGroupName() == homePage)
    {
        reportElementClick ({ .page = "pc首页"_s, .element = homePage, .firstModule = "功能点击"_s, .secondModule = getGroupName() });
        reportPageView (getGroupName());
    }
    CQuotationViewBase::rowSelected (row);
}
