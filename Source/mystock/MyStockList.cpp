#include "mystock/MyStockList.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/PopupMenu.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "mystock/Dialogs.h"
#include "mystock/GroupTabs.h"
#include "mystock/MyStockManager.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Callback.h"

static constexpr int headerHeight = 26, rowNumberColumn = 1;

// Makes the list of the shares in one of the user's groups (watch lists). `context` names the share to select at first.
// With `waitsForCommand`, the list stays empty until a command tells it which group to show.
MyStockComponent::MyStockComponent (const PanelContext& context)
    : CQuotationViewWithResult (context), codeToSelect (context.params.code), waitsForGroupCommand (context.waitsForCommand)
{
    // While the group is empty, this placeholder stands where the rows would be. It has a button that adds shares.
    placeholder.onAdd = [this] { addStock(); };
    addChildComponent (placeholder);

    // Groups can also be changed elsewhere in the program, or on another device.
    changes = getWatchLists().changed.subscribe (std::bind_front (&MyStockComponent::groupChanged, this));
}

// Sets up this list as the page's layout says.
void MyStockComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewWithResult::applyLayoutParams (settings);
    isSmallList = settings["isLite"];
    if (! isReopened())
        setInitialOrderAndRow (settings);
    auto& view = getTable().getView();
    const bool showsRowNumbers = settings.getProperty ("showNumber", true);
    if (! showsRowNumbers)
        view.setColumnVisible (rowNumberColumn, false);
    view.setRowDragEnabled (isInUserOrder());
    if (! waitsForGroupCommand)
        showGroup (getGroupToBeginWith (settings));
}

// Sorts a newly opened list as the layout says, and selects the share for which the page was opened.
void MyStockComponent::setInitialOrderAndRow (const juce::var& layout)
{
    setSortField (layout.getProperty ("sortTitleId", 0));
    placeToRestore = { .blockId = model->getRequest().blockId, .code = codeToSelect };
}

// The group that was on show when the user left the page, even if he has renamed it since. A new page begins with the layout's or the default group.
GroupName MyStockComponent::getGroupToBeginWith (const juce::var& layout) const
{
    const auto group = listStateToRestore.getProperty ("Group", layout["SourceLinkage"]).toString();
    return GroupName (group.isEmpty() ? getDefaultGroup().text : getPresentGroupName (group));
}

// Lists the codes of a group, and turns on its tab. A group that no longer exists is replaced by the default group.
void MyStockComponent::showGroup (const GroupName& group)
{
    if (group.text.isEmpty())
        return;
    auto* manager = CMyStockMgr::getInstance();
    const auto name = manager->hasGroup (group) ? group : getDefaultGroup();
    if (auto* tabs = findGroupTabs())
        tabs->markGroup (name);
    if (name.text.equalsIgnoreCase (shownGroup.text))
        return refreshCodes();
    shownGroup = name;
    const auto codes = manager->getGroupStocks (shownGroup);
    setResultStocks (toStdStrings (codes));
    if (codes.isEmpty())
        emptyLinkedPanels();
    updatePlaceholder();
}

// Lists the codes of the shown group again, as they may have changed. If the selected row is gone, its neighbour is selected.
void MyStockComponent::refreshCodes()
{
    const auto codes = CMyStockMgr::getInstance()->getGroupStocks (shownGroup);
    const bool wereAllRemoved = codes.isEmpty() && model->getNumRows() > 0;
    const auto formerSelection = getTable().getSelectedRows();
    refreshListedStocks (toStdStrings (codes));
    if (wereAllRemoved)
        emptyLinkedPanels();
    else
        selectNeighbourIfDeleted (formerSelection);
    updatePlaceholder();
}

// The tabs of the page around this list, which name the group on show.
CMyStockTabBarComponent* MyStockComponent::findGroupTabs() const
{
    const auto* page = findParentComponentOfClass<BaseComponent>();
    return page != nullptr ? dynamic_cast<CMyStockTabBarComponent*> (page->tabBar.get()) : nullptr;
}

// In an empty group, a button for adding shares takes the place of the rows.
void MyStockComponent::updatePlaceholder()
{
    placeholder.setVisible (CMyStockMgr::getInstance()->getGroupStocks (shownGroup).isEmpty());
    resized();
}

// A group was made, deleted, renamed or got other codes. If this list shows the group, it follows the change.
void MyStockComponent::groupChanged (WatchListChange change, const GroupName& group, const GroupName& previousName)
{
    const bool wasShown = previousName.text.equalsIgnoreCase (shownGroup.text);
    if (wasShown && change == WatchListChange::deleted)
        showGroup (getDefaultGroup());
    else if (wasShown && change == WatchListChange::changed)
    {
        shownGroup = group;
        refreshCodes();
    }
}

// Another user has signed in. The list shows his group of the same name, or else his default group.
void MyStockComponent::onLoginChanged()
{
    CQuotationViewWithResult::onLoginChanged();
    showGroup (shownGroup.text.isEmpty() ? getDefaultGroup() : shownGroup);
}

juce::var MyStockComponent::getPageState() const
{
    const auto list = getListState();
    list.getDynamicObject()->setProperty ("Group", shownGroup.text);
    return makeObject ({ { "List", list } });
}

void MyStockComponent::reloadData()
{
    CQuotationViewWithResult::reloadData();
    refreshCodes();
}

void MyStockComponent::commandArrived (const ComponentCommand& command)
{
    CQuotationViewWithResult::commandArrived (command);
    if (command.is (HubCommand::showGroup))
        showGroup (GroupName (command.getText ("GroupName")));
    else if (command.is (HubCommand::addStocks))
        addStock();
}

void MyStockComponent::addStock()
{
    if (CUserMgr::getInstance()->isVisitor())
        requestLoginDialog ("自选股"_s);
    else
        showAddStockDialog (shownGroup);
}

// When the user opens a share of this list, the share's page gets these params. They contain the share's code, the name
// of this list, and the codes of all its shares in their order on screen, so that he can go on to the next share there.
ComponentParams MyStockComponent::makeGroupParams (const juce::String& code) const
{
    ComponentParams result { .code = code, .sourceLinkage = shownGroup.text, .typeLinkage = ComponentParams::watchListGroup };
    for (const auto& row : model->getAllRows())
        result.stockList.add (juce::String (row.code));
    return result;
}

const ComponentParams& MyStockComponent::getComponentParams()
{
    params = makeGroupParams (getStockCode());
    return params;
}

// Shows a share of this list in the other panels of the page, such as a chart. With an empty code, panels that need a
// share are hidden.
void MyStockComponent::showInLinkedPanels (const juce::String& code)
{
    // A larger panel that contains this list can set rowSelectedHook to show the share itself. Other lists also pass
    // the sector whose shares they show, but this one shows the user's own list of shares.
    const juce::String noSector;
    if (rowSelectedHook != nullptr)
        return rowSelectedHook (code, noSector);

    // Otherwise, a command tells the other panels which share to show.
    postOpenStockCommand ({ .sender = getComponentName(), .code = code, .nameOfList = shownGroup.text,
                            .kindOfList = ComponentParams::watchListGroup });
}

void MyStockComponent::openStock (const juce::String& code)
{
    const auto name = juce::String (model->getSecurity (code.toStdString()).name);
    UsageRecords::getInstance()->recordStockOpened (getPageTitle(), { .code = code, .name = name });
    openStockMinute ({ .sender = getComponentName(), .params = makeGroupParams (code), .openedFrom = { getPageTitle() } });
}

// The panel lists the group in its own order, however this list is sorted.
void MyStockComponent::openBatchOperation()
{
    getWatchLists().openBatchOperation (CMyStockMgr::getInstance()->getGroupStocks (shownGroup), getSelectedCodes(), shownGroup);
}

void MyStockComponent::sortByColumn (int columnId, bool descending)
{
    CQuotationViewWithResult::sortByColumn (columnId, descending);
    getTable().getView().setRowDragEnabled (isInUserOrder());
}

// The user has dragged a row to another place: the group takes that order.
void MyStockComponent::rowMoved (int from, int to)
{
    auto codes = CMyStockMgr::getInstance()->getGroupStocks (shownGroup);
    const bool areRowsInGroup = juce::isPositiveAndBelow (from, codes.size()) && juce::isPositiveAndBelow (to, codes.size());
    if (! isInUserOrder() || ! areRowsInGroup)
        return;
    codes.move (from, to);
    CMyStockMgr::getInstance()->setGroupStocks (codes, shownGroup);
}

// A click beside the rows. In the small list on the home page, a double click opens the page with all watch lists.
void MyStockComponent::backgroundClicked (const juce::MouseEvent& event)
{
    const juce::String noShare;
    if (event.mods.isPopupMenu())
        showBackgroundMenu();
    else if (isSmallList && event.getNumberOfClicks() == 2)
        openMyStockPage ({ .sender = getComponentName(), .params = makeGroupParams (noShare) });
}

void MyStockComponent::showBackgroundMenu()
{
    enum { batchOperation = 1, manageGroups = 2 };
    PopupMenu menu (this);
    menu.addItem (batchOperation, "代码批量操作"_s);
    menu.addItem (manageGroups, "管理自选组合"_s);
    const SafePointer<MyStockComponent> alive (this);
    const int chosen = menu.show();
    if (alive == nullptr)
        return;
    if (chosen == batchOperation)
        openBatchOperation();
    else if (chosen == manageGroups)
        runCallback (getWatchLists().manageGroups);
}

void MyStockComponent::resized()
{
    CQuotationViewWithResult::resized();
    const auto area = getTable().getBounds().withTrimmedTop (headerHeight);
    placeholder.setBounds (area.withSizeKeepingCentre (placeholder.getWidth(), placeholder.getHeight()));
}
