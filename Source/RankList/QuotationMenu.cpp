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
    firstGroupToAddTo = 100, firstGroupToRemoveFrom = 200
};
}

// Opens the menu of a row and returns the id of the chosen entry, 0 for none.
int CQuotationViewBase::showContextMenu (const juce::String& code)
{
    PopupMenu menu (this);
    addMenuItems (menu, code);
    return menu.show();
}

// Puts into the menu of a row what can be done with its security. Dialogs that the program doesn't offer have no entry.
void CQuotationViewBase::addMenuItems (PopupMenu& menu, const juce::String& code)
{
    const auto& watchLists = getWatchLists();
    const auto& security = model->getSecurity (code.toStdString());
    groupMenus = {};
    groupMenus.addTo (menu, "加入自选\u3000Insert"_s, firstGroupToAddTo, getSelectedCodes(), GroupChange::add);
    groupMenus.addTo (menu, "删除自选\u3000Delete"_s, firstGroupToRemoveFrom, getSelectedCodes(), GroupChange::remove);

    if (! security.isIndex())
        menu.addItem (profile, "个股资料\u3000F10"_s);
    menu.addItem (multiStock, "多股同列"_s);
    if (isMyStockView())
        menu.addItem (exportList, "导出股票数据"_s);
    if (watchLists.openBatchOperation != nullptr)
        menu.addItem (batchOperation, "代码批量操作"_s);
    if (isMyStockView() && watchLists.manageGroups != nullptr)
        menu.addItem (manageGroups, "管理自选组合"_s);
    if (watchLists.showHistoryRiseFallDialog != nullptr && security.checkType (aShare))
        menu.addItem (riseFallHistory, "历史涨跌统计"_s);
}

// Does what the user has chosen from the menu of a row. False: the id stands for none of these commands.
bool CQuotationViewBase::handleMenuCommand (int id, const juce::String& code)
{
    const auto& watchLists = getWatchLists();
    switch (id)
    {
        case profile: openStockF10 ({ .sender = getComponentName(), .params = { .code = code } }); return true;
        case batchOperation: openBatchOperation(); return true;
        case manageGroups: watchLists.manageGroups(); return true;
        case exportList: showExportWizard (*this); return true;
        case multiStock: openMultiMinutePage ({ .sender = getComponentName(), .params = makeStockParams (code) }); return true;
        case riseFallHistory: watchLists.showHistoryRiseFallDialog (code); return true;
        case manyPeriods: openStockDetailType5 ({ .sender = getComponentName(), .params = makeStockParams (code) }); return true;
        default: break;
    }
    const auto chosenGroup = groupMenus.find (id);
    if (! chosenGroup)
        return false;
    if (chosenGroup->change == GroupChange::add && CUserMgr::getInstance()->isVisitor())
        requestLoginDialog ("自选股"_s);
    else
        changeMyStock (chosenGroup->codes, chosenGroup->group, chosenGroup->change);
    return true;
}

// The user has opened the share that is selected in this list. If he comes back to the list later, the same share will
// be selected again.
void CQuotationViewBase::keepSelectionForNextVisit()
{
    // Only a share that the user has selected will be selected again. The list may have selected this share by itself,
    // but as he has opened it, it is treated as his choice.
    isSelectedByUser = true;

    // If this list shows the shares of a sector, such as an industry, another list shows the sectors. The sector that
    // is selected there will also be selected again.
    if (auto* sectors = findListOfSectors())
        sectors->isSelectedByUser = true;
}

// Finds the list in which the user has chosen the sector that is shown here. Null: there is none.
CQuotationViewBase* CQuotationViewBase::findListOfSectors() const
{
    const auto nameOfPanel = lastStockChosen.getSender();
    return dynamic_cast<CQuotationViewBase*> (CComponentMgr::getInstance()->find (nameOfPanel));
}

// Opens the page of a security. The page also gets this list, so that the user can step through it.
void CQuotationViewBase::openStock (const juce::String& code)
{
    keepSelectionForNextVisit();
    const auto name = juce::String (model->getSecurity (code.toStdString()).name);
    const auto securityAndList = makeStockParams (code);
    UsageRecords::getInstance()->recordStockOpened (getPageTitle(), { .code = code, .name = name });
    openStockMinute ({ .sender = getComponentName(), .params = securityAndList, .openedFrom = { getPageTitle() } });
}

// Opens the company data of the selected share. False: none is selected, or an index, which has no company.
bool CQuotationViewBase::openProfileOfSelected()
{
    const auto code = getStockCode();
    if (code.isEmpty() || model->getSecurity (code.toStdString()).isIndex())
        return false;
    keepSelectionForNextVisit();
    openStockF10 ({ .sender = getComponentName(), .params = { .code = code } });
    return true;
}

// Opens the dialog that puts many shares of this list into the user's watch lists at once. Those selected here are ticked there.
void CQuotationViewBase::openBatchOperation()
{
    const auto& openDialog = getWatchLists().openBatchOperation;
    if (openDialog == nullptr)
        return;
    const SafePointer<CQuotationViewBase> thisList (this);
    openDialog (getAllCodes(), getSelectedCodes(), GroupName());                 // no group: this list isn't a watch list
    const bool isClosedMeanwhile = thisList == nullptr;
    if (! isClosedMeanwhile)
        updateVisibleRows();                             // Shares in watch lists have another colour.
}

void CQuotationViewBase::addToMyStock (const GroupName& group) { changeMyStock (getSelectedCodes(), group, GroupChange::add); }
void CQuotationViewBase::removeFromMyStock (const GroupName& group) { changeMyStock (getSelectedCodes(), group, GroupChange::remove); }

// Puts shares into a group of the user's watch list or takes them out, and tells him the result.
void CQuotationViewBase::changeMyStock (const juce::StringArray& codes, const GroupName& group, GroupChange change)
{
    const SafePointer<CQuotationViewBase> thisList (this);

    // This may show a message, and waits until the user has closed it. Meanwhile, this list may be closed, too.
    const auto result = changeGroupAndReport (*this, codes, group, change, listsFullMessage);

    // Shares in watch lists have another colour, so their rows are updated.
    const bool isClosedMeanwhile = thisList == nullptr;
    if (result == WatchListResult::done && ! isClosedMeanwhile)
        for (const auto& code : codes)
            updateRow (code.toStdString());
}
