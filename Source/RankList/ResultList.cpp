#include "RankList/ResultList.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/PopupMenu.h"
#include "QZ_Common/UsageRecords.h"
#include "RankList/RecentBrowse.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Dialogs.h"

namespace
{
constexpr int removeFromResult = 8;
const auto panorama = "全景图"_s;
}

CQuotationViewComponent::CQuotationViewComponent (const PanelContext& context) : CQuotationViewWithResult (context) {}

void CQuotationViewComponent::addMenuItems (CBuryPopupMenu& menu, const juce::String& code)
{
    menu.addItem (removeFromResult, "从选股结果中删除"_s);
    CQuotationViewWithResult::addMenuItems (menu, code);
}

bool CQuotationViewComponent::handleMenuCommand (int id, const juce::String& code)
{
    if (id != removeFromResult)
        return CQuotationViewWithResult::handleMenuCommand (id, code);

    const SafePointer<CQuotationViewComponent> alive (this);
    if (askOkOrCancel ("提示"_s, "确定从选股结果中删除该股票吗?"_s) == dialogOk && alive != nullptr)
        model->removeRow (code.toStdString());
    return true;
}

//======================================================================================================================
CRecentBrowseComponent::CRecentBrowseComponent (const PanelContext& context) : CQuotationViewBase (context)
{
    browseCallback = CRecentBrowseDataMgr::getInstance()->keepCallback ([this] { showChanges(); });
    setSortField (givenOrder);
    setTableType (3);
    showRows (getRecentRows());
}

void CRecentBrowseComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);
    setSortField (givenOrder);
    setTableType (settings.getProperty ("QuotationViewType", 3));
    restoreListState (listStateToRestore);
    if (const auto place = takePlaceToRestore ({}); place.code.isNotEmpty())
    {
        resetToTop (place.code);
        showInLinkedPanels (place.code);                      // the linked panels are as new as this one
    }
    model->sortRows (model->getBlock().sortField, model->getBlock().descending);
}

juce::var CRecentBrowseComponent::getPageState() const
{
    const auto list = getListState();
    // Also a share that was marked by itself: it may be first only in the chosen order.
    list.getDynamicObject()->setProperty ("Code", getStockCode());
    return makeObject ({ { "List", list } });
}

// What the library does not know yet is kept in the list and shown once it is known.
std::vector<v1::Minimal> CRecentBrowseComponent::getRecentRows()
{
    std::vector<v1::Minimal> rows;
    for (const auto& security : CRecentBrowseDataMgr::getInstance()->getRecentBrowse())
        if (! model->getSecurity (security.code).shortCode.empty())
            rows.push_back ({ security.code, security.name });
    return rows;
}

// The user looked at something, perhaps through this list: the selection stays where it is.
void CRecentBrowseComponent::showChanges()
{
    std::vector<std::string> codes;
    for (const auto& row : getRecentRows())
        codes.push_back (row.code);
    setSortField (givenOrder);                           // the newest first
    model->setStockList (codes);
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
    if (getGroupName() == panorama)
        reportPageView (getGroupName());
}

void CRecentBrowseComponent::rowSelected (int row)
{
    if (selectedCode.isNotEmpty() && row >= 0 && getGroupName() == panorama)
    {
        reportElementClick ({ .page = "pc首页"_s, .element = panorama, .firstModule = "功能点击"_s, .secondModule = getGroupName() });
        reportPageView (getGroupName());
    }
    CQuotationViewBase::rowSelected (row);
}
