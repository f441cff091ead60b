// The row menu of the lists and what it and the keys do.
#include "QZ_Common/PopupMenu.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "RankList/ExportWizard.h"
#include "RankList/QuotationView.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Bubble.h"
#include "widgets/Dialogs.h"

namespace
{
enum MenuId
{
    profile = 3, batchOperation = 4, manageGroups = 5, multiStock = 6, riseFallHistory = 7, manyPeriods = 9, exportList = 10,
    firstAdd = 100, firstRemove = 200, endRemove = 300
};
}

int CQuotationViewBase::showContextMenu (const juce::String& code)
{
    CBuryPopupMenu menu (this);
    addMenuItems (menu, code);
    return menu.show();
}

std::vector<GroupName> CQuotationViewBase::getOfferedGroups (bool toRemove) const
{
    const auto& lists = getWatchLists();
    if (! lists.getGroups || ! lists.isInGroup)
        return {};

    auto groups = lists.getGroups();
    if (const auto codes = getSelectedCodes(); codes.size() == 1)
        std::erase_if (groups, [&] (const GroupName& group) { return lists.isInGroup (codes[0], group) != toRemove; });
    return groups;
}

void CQuotationViewBase::addMenuItems (CBuryPopupMenu& menu, const juce::String& code)
{
    menuGroups.clear();
    const auto addGroups = [&] (const juce::String& title, bool toRemove)
    {
        CBuryPopupMenu groups (this);
        groups.recordedText = "分组"_s;                  // names of groups are private
        int id = toRemove ? firstRemove : firstAdd;
        for (const auto& group : getOfferedGroups (toRemove))
        {
            groups.addItem (id, group.text);
            menuGroups[id++] = group;
        }
        if (id != (toRemove ? firstRemove : firstAdd))
            menu.addSubMenu (title, groups);
    };

    const auto& lists = getWatchLists();
    const auto& security = model->getSecurity (code.toStdString());
    addGroups ("加入自选\tInsert"_s, false);
    addGroups ("删除自选\tDelete"_s, true);
    if (! security.isIndex())
        menu.addItem (profile, "个股资料\tF10"_s);
    menu.addItem (multiStock, "多股同列"_s);
    if (lists.openBatchOperation)
        menu.addItem (batchOperation, "代码批量操作"_s);
    if (isMyStockView() && lists.manageGroups)
        menu.addItem (manageGroups, "管理自选组合"_s);
    if (isMyStockView())
        menu.addItem (exportList, "导出股票数据"_s);
    if (lists.showHistoryRiseFallDialog && security.getType() == 9)
        menu.addItem (riseFallHistory, "历史涨跌统计"_s);
}

bool CQuotationViewBase::handleMenuCommand (int id, const juce::String& code)
{
    const auto& lists = getWatchLists();
    switch (id)
    {
        case profile: openProfileOfSelected(); return true;
        case batchOperation: openBatchOperation(); return true;
        case manageGroups: lists.manageGroups(); return true;
        case exportList: showExportWizard (*this); return true;
        case multiStock: openMultiMinutePage ({ .sender = getComponentName(), .params = makeStockParams (code) }); return true;
        case riseFallHistory: lists.showHistoryRiseFallDialog (code); return true;
        case manyPeriods: openStockDetailType5 ({ .sender = getComponentName(), .params = makeStockParams (code) }); return true;
        default: break;
    }

    if (id < firstAdd || id >= endRemove)
        return false;
    const auto group = menuGroups[id];
    if (id >= firstRemove)
        removeFromMyStock (group);
    else if (CUserMgr::getInstance()->isVisitor())
        requestLoginDialog ("自选股"_s);
    else
        addToMyStock (group);
    return true;
}

void CQuotationViewBase::openStock (const juce::String& code)
{
    const auto name = juce::String::fromUTF8 (model->getSecurity (code.toStdString()).name.c_str());
    QZBuriedMgr::getInstance()->recordStockOpened (getGroupName(), { .code = code, .name = name });
    openStockMinute ({ .sender = getComponentName(), .params = makeStockParams (code), .openSource = { getGroupName() } });
}

bool CQuotationViewBase::openProfileOfSelected()
{
    const auto code = getSelectedCodes()[0];
    if (code.isEmpty() || model->getSecurity (code.toStdString()).isIndex())
        return false;
    openStockF10 ({ .sender = getComponentName(), .params = { .code = code } });
    return true;
}

void CQuotationViewBase::openBatchOperation()
{
    if (! getWatchLists().openBatchOperation)
        return;

    // Rows are found again by their codes: the list may move while the panel is open.
    const auto codes = makeStockParams ({}).stockList;
    const auto rows = table.getSelectedRows();
    std::vector<int> selected;
    for (int i = 0; i < rows.size(); ++i)
        selected.push_back (rows[i]);
    const SafePointer<CQuotationViewBase> alive (this);
    getWatchLists().openBatchOperation (codes, selected);
    if (alive != nullptr)
        updateVisibleRows();
}

void CQuotationViewBase::addToMyStock (const GroupName& group) { changeMyStock (group, true); }
void CQuotationViewBase::removeFromMyStock (const GroupName& group) { changeMyStock (group, false); }

void CQuotationViewBase::changeMyStock (const GroupName& group, bool add)
{
    const auto& change = add ? getWatchLists().addStocks : getWatchLists().removeStocks;
    const auto codes = getSelectedCodes();
    if (group.text.isEmpty() || codes.isEmpty() || ! change)
        return;

    const auto result = change (codes, group);
    if (result == WatchListResult::done)
    {
        showBubbleOver (*this, add ? "已添加自选股"_s : "已删除自选股"_s);
        for (const auto& code : codes)
            updateRow (code.toStdString());
    }
    else if (add && result == WatchListResult::full)
        showQZMessageBox ("提示"_s, "自选股最多可添加200条数据！"_s);
    else if (add && result == WatchListResult::signInNeeded)
        requestLoginDialog ("自选股"_s);
}
