// The row menu of the lists and what it and the keys do.
#include "QZ_Common/PopupMenu.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "RankList/ExportWizard.h"
#include "RankList/QuotationView.h"
#include "constants/Labels.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/PageCommands.h"

namespace
{
enum MenuId
{
    profile = 3, batchOperation = 4, manageGroups = 5, multiStock = 6, riseFallHistory = 7, manyPeriods = 9, exportList = 10,
    firstAdd = 100, firstRemove = 200
};
}

int CQuotationViewBase::showContextMenu (const juce::String& code)
{
    CBuryPopupMenu menu (this);
    addMenuItems (menu, code);
    return menu.show();
}

void CQuotationViewBase::addMenuItems (CBuryPopupMenu& menu, const juce::String& code)
{
    const auto& lists = getWatchLists();
    const auto& security = model->getSecurity (code.toStdString());
    groupMenus = {};
    groupMenus.addTo (menu, "加入自选\u3000Insert"_s, firstAdd, getSelectedCodes(), GroupChange::add);
    groupMenus.addTo (menu, "删除自选\u3000Delete"_s, firstRemove, getSelectedCodes(), GroupChange::remove);
    if (! security.isIndex())
        menu.addItem (profile, "个股资料\u3000F10"_s);
    menu.addItem (multiStock, "多股同列"_s);
    if (isMyStockView())
        menu.addItem (exportList, "导出股票数据"_s);
    if (lists.openBatchOperation)
        menu.addItem (batchOperation, "代码批量操作"_s);
    if (isMyStockView() && lists.manageGroups)
        menu.addItem (manageGroups, "管理自选组合"_s);
    if (lists.showHistoryRiseFallDialog && security.checkType (aShare))
        menu.addItem (riseFallHistory, "历史涨跌统计"_s);
}

bool CQuotationViewBase::handleMenuCommand (int id, const juce::String& code)
{
    const auto& lists = getWatchLists();
    switch (id)
    {
        case profile: openStockF10 ({ .sender = getComponentName(), .params = { .code = code } }); return true;
        case batchOperation: openBatchOperation(); return true;
        case manageGroups: lists.manageGroups(); return true;
        case exportList: showExportWizard (*this); return true;
        case multiStock: openMultiMinutePage ({ .sender = getComponentName(), .params = makeStockParams (code) }); return true;
        case riseFallHistory: lists.showHistoryRiseFallDialog (code); return true;
        case manyPeriods: openStockDetailType5 ({ .sender = getComponentName(), .params = makeStockParams (code) }); return true;
        default: break;
    }

    const auto choice = groupMenus.find (id);
    if (! choice)
        return false;
    if (choice->change == GroupChange::add && CUserMgr::getInstance()->isVisitor())
        requestLoginDialog ("自选股"_s);
    else
        changeMyStock (choice->codes, choice->group, choice->change);
    return true;
}

// What the user looked at is marked when he comes back, wherever it stands then, and so is the sector or index that this list belongs to.
void CQuotationViewBase::keepMark()
{
    isMarkedByItself = false;
    if (auto* sectors = dynamic_cast<CQuotationViewBase*> (CComponentMgr::getInstance()->find (lastStockChosen.getSender())))
        sectors->isMarkedByItself = false;
}

void CQuotationViewBase::openStock (const juce::String& code)
{
    keepMark();
    const auto name = juce::String (model->getSecurity (code.toStdString()).name);
    QZBuriedMgr::getInstance()->recordStockOpened (getGroupName(), { .code = code, .name = name });
    openStockMinute ({ .sender = getComponentName(), .params = makeStockParams (code), .openSource = { getGroupName() } });
}

bool CQuotationViewBase::openProfileOfSelected()
{
    const auto code = getSelectedCodes()[0];
    if (code.isEmpty() || model->getSecurity (code.toStdString()).isIndex())
        return false;
    keepMark();
    openStockF10 ({ .sender = getComponentName(), .params = { .code = code } });
    return true;
}

// Opens the dialog that puts many shares of this list into the user's groups at once. Those selected here are ticked there. Afterwards the rows
// show by their colour which shares he follows.
void CQuotationViewBase::openBatchOperation()
{
    const auto& openDialog = getWatchLists().openBatchOperation;
    if (! openDialog)
        return;
    const SafePointer<CQuotationViewBase> thisList (this);
    const GroupName noGroup;
    openDialog (getAllCodes(), getSelectedCodes(), noGroup);
    const bool isClosedMeanwhile = thisList == nullptr;
    if (! isClosedMeanwhile)
        updateVisibleRows();
}

void CQuotationViewBase::addToMyStock (const GroupName& group) { changeMyStock (getSelectedCodes(), group, GroupChange::add); }
void CQuotationViewBase::removeFromMyStock (const GroupName& group) { changeMyStock (getSelectedCodes(), group, GroupChange::remove); }

void CQuotationViewBase::changeMyStock (const juce::StringArray& codes, const GroupName& group, GroupChange change)
{
    const SafePointer<CQuotationViewBase> alive (this);
    if (changeGroupOf (*this, codes, group, change, listsAreFull) == WatchListResult::done && alive != nullptr)
        for (const auto& code : codes)
            updateRow (code.toStdString());
}
