#include "RankList/LiteList.h"

#include "QZ_Common/PopupMenu.h"
#include "QZ_Common/Text.h"
#include "RankList/RecentBrowse.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int rowHeight = 44;

int getColourOfChange (double percent)
{
    if (percent > 0)
        return skin::window::rise;
    return percent < 0 ? skin::window::fall : skin::window::flat;
}

enum MenuId { removeStock = 1, companyData, batchOperation, manageGroups, firstAdd = 100, firstRemove = 200 };
}

CLiteQuotationComponent::CLiteQuotationComponent (const PanelContext& context)
    : BaseComponent (context), listsRecentStocks (context.params.typeLinkage == ComponentParams::recentlyBrowsed),
      group (context.params.sourceLinkage.isNotEmpty() ? context.params.sourceLinkage : getMyStockGroupName())
{
    model->listener = this;
    setWantsKeyboardFocus (true);
    list.setRowHeight (rowHeight);
    list.setMinimumContentWidth (40);
    list.setWantsKeyboardFocus (false);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    list.getViewport()->setScrollBarThickness (13);
    addAndMakeVisible (list);
    addChildComponent (placeholder);
    placeholder.onAdd = [this] { runCallback (getWatchLists().showAddStockDialog, group); };

    groupsCallback = getWatchLists().changed.subscribe ([this] (WatchListChange change, const GroupName& name, const GroupName& former)
    {
        groupsChanged (change, name, former);
    });
    if (listsRecentStocks)
        recentChanges = CRecentBrowseDataMgr::getInstance()->subscribeToChanges ([this] { recentStocksChanged(); });
    lookAndFeelChanged();
    load();
}

CLiteQuotationComponent::~CLiteQuotationComponent() { model->listener = nullptr; }

//======================================================================================================================
// What is listed

// The user has looked at another security, which is the first of the recent ones now. If he chose it in this list, it keeps its place here:
// the rows don't move under his hands.
void CLiteQuotationComponent::recentStocksChanged()
{
    const auto recentStocks = CRecentBrowseDataMgr::getInstance()->getRecentBrowse();
    const bool wasChosenHere = ! recentStocks.empty() && juce::String (recentStocks[0].code) == codeOnShow
                            && model->rowOfCode (recentStocks[0].code) >= 0;
    if (! wasChosenHere)
        load();
}

// Lists the securities that the user looked at last, or those of his watch-list group.
void CLiteQuotationComponent::load()
{
    std::vector<std::string> codes;
    if (listsRecentStocks)
    {
        for (const auto& security : CRecentBrowseDataMgr::getInstance()->getRecentBrowse())
            if (const bool isKnownToLibrary = ! model->getSecurity (security.code).shortCode.empty(); isKnownToLibrary)
                codes.push_back (security.code);
    }
    else
    {
        codes = toStdStrings (getStocksOfGroup (group));
    }

    model->prepareRequest ({ .sortField = givenOrder });
    model->setStockList (codes);
}

void CLiteQuotationComponent::showGroup (const GroupName& newGroup)
{
    if (newGroup.text != group.text)
        selectedCode.clear();                            // so that selectStock scrolls to the share on show in the new group, too
    group = newGroup;
    load();
}

// The user has changed a watch list, here or elsewhere. If the group on show was renamed, the list follows; if it was deleted, it shows the main one.
void CLiteQuotationComponent::groupsChanged (WatchListChange change, const GroupName& name, const GroupName& formerName)
{
    if (listsRecentStocks)
        list.repaint();                                  // members of groups have a colour of their own
    else if (change == WatchListChange::deleted && name.text == group.text)
        showGroup (GroupName (getMyStockGroupName()));
    else if (change == WatchListChange::changed && formerName.text == group.text)
        showGroup (name);
}

void CLiteQuotationComponent::reloadData()
{
    model->reload();
    load();
}

void CLiteQuotationComponent::commandArrived (const ComponentCommand& command)
{
    if (command.is (HubCommand::stockChosen))
        selectStock (command.getText ("Code"));
    else if (command.is (HubCommand::showGroup) && ! listsRecentStocks && command.getText ("ComponentName") == getComponentName())
        showGroup (GroupName (command.getText ("GroupName")));
}

// The page around this list shows a security: its row is selected here. The list scrolls there, unless it was selected before: then the user may
// have scrolled away on purpose.
void CLiteQuotationComponent::selectStock (const juce::String& code)
{
    codeOnShow = code;
    const int row = code.isEmpty() ? 0 : model->rowOfCode (code.toStdString());
    const bool isListed = row >= 0;
    const bool keepsScrollPosition = code == selectedCode;
    selectedCode = isListed ? code : juce::String();
    if (isListed)
        list.selectRow (row, keepsScrollPosition);
}

juce::String CLiteQuotationComponent::codeAt (int row) const
{
    const auto* record = model->getRow (row);
    return record != nullptr ? juce::String (record->code) : juce::String();
}

juce::String CLiteQuotationComponent::getStockCode() const { return codeAt (list.getSelectedRow()); }

// Shows the security of a row on the whole page.
void CLiteQuotationComponent::chooseRow (int row)
{
    const auto code = codeAt (row);
    if (code.isEmpty())
        return;
    selectStock (code);
    postOpenStockCommand ({ .sender = getComponentName(), .code = code });
}

// Tells the model which rows are on screen: only these get quotes.
void CLiteQuotationComponent::updateVisibleRange()
{
    const int first = juce::jmax (0, list.getRowContainingPosition (1, 1));
    model->setRange (first, list.getHeight() / rowHeight + 2);
}

void CLiteQuotationComponent::listChanged()
{
    list.updateContent();
    updateVisibleRange();
    placeholder.setVisible (! listsRecentStocks && getNumRows() == 0);
    selectStock (codeOnShow);
    list.repaint();
}

void CLiteQuotationComponent::rowChanged (const std::string& code)
{
    if (const int row = model->rowOfCode (code); row >= 0)
        list.repaintRow (row);
}

//======================================================================================================================
// Menus

void CLiteQuotationComponent::showRowMenu (const juce::String& code)
{
    const auto& lists = getWatchLists();
    PopupMenu menu (this);
    GroupMenus groups;
    if (listsRecentStocks)
    {
        groups.addTo (menu, "加入自选"_s, firstAdd, { code }, GroupChange::add);
        groups.addTo (menu, "删除自选"_s, firstRemove, { code }, GroupChange::remove);
        menu.addItem (companyData, "个股资料"_s);
    }
    else
    {
        menu.addItem (removeStock, "删除自选股"_s);
        menu.addItem (companyData, "个股资料"_s);
        if (isOffered (lists.openBatchOperation))
            menu.addItem (batchOperation, "代码批量操作"_s);
        groups.addTo (menu, "加入自选板块"_s, firstAdd, { code }, GroupChange::add);
        if (isOffered (lists.manageGroups))
            menu.addItem (manageGroups, "管理自选组合"_s);
    }

    const SafePointer thisList (this);
    const auto groupOfMenu = group;                      // the list changes to another one if the user's other device deletes it meanwhile
    const int id = menu.show();
    const bool isClosedMeanwhile = thisList == nullptr;
    if (isClosedMeanwhile)
        return;
    selectStock (codeOnShow);                            // the click for the menu has selected its row, but the next keys mean the share on show
    if (id == removeStock)
        changeGroup (code, groupOfMenu, GroupChange::remove);
    else if (id == companyData)
        openStockF10 ({ .sender = getComponentName(), .params = { .code = code } });
    else if (id == batchOperation)
        openBatchOperation (code);
    else if (id == manageGroups)
        lists.manageGroups();
    else if (const auto chosen = groups.find (id))
        changeGroup (code, chosen->group, chosen->change);
}

// Puts a share into a watch-list group or takes it out. A message says so only where the list itself doesn't show it.
void CLiteQuotationComponent::changeGroup (const juce::String& code, const GroupName& changedGroup, GroupChange change)
{
    const bool saysThatItIsDone = listsRecentStocks;
    changeGroupAndReport (*this, { code }, changedGroup, change, groupFullMessage, saysThatItIsDone);
}

void CLiteQuotationComponent::showBackgroundMenu()
{
    PopupMenu menu (this);
    if (isOffered (getWatchLists().manageGroups))
        menu.addItem (manageGroups, "管理自选组合"_s);
    if (getNumRows() > 0 && isOffered (getWatchLists().openBatchOperation))
        menu.addItem (batchOperation, "代码批量操作"_s);

    const SafePointer thisList (this);
    const int id = menu.show();
    const bool isClosedMeanwhile = thisList == nullptr;
    if (id == manageGroups)
        getWatchLists().manageGroups();
    else if (id == batchOperation && ! isClosedMeanwhile)
        openBatchOperation (getStockCode());
}

void CLiteQuotationComponent::openBatchOperation (const juce::String& marked)
{
    getWatchLists().openBatchOperation (getWatchLists().getGroupStocks (group), { marked }, group);
}

// Opens the page of watch lists, which shows the same securities in all columns, and selects one there.
void CLiteQuotationComponent::openFullList (const juce::String& code)
{
    openMyStockPage ({ .sender = getComponentName(),
                       .params = { .code = code, .sourceLinkage = listsRecentStocks ? juce::String() : group.text,
                                   .typeLinkage = listsRecentStocks ? ComponentParams::recentlyBrowsed : ComponentParams::watchListGroup } });
}

//======================================================================================================================
// Mouse and keys

void CLiteQuotationComponent::listBoxItemClicked (int row, const juce::MouseEvent& event)
{
    if (const auto code = codeAt (row); event.mods.isPopupMenu() && code.isNotEmpty())
        showRowMenu (code);
    else
        chooseRow (row);
}

void CLiteQuotationComponent::listBoxItemDoubleClicked (int row, const juce::MouseEvent&)
{
    if (const auto code = codeAt (row); code.isNotEmpty())
        openFullList (code);
}

void CLiteQuotationComponent::backgroundClicked (const juce::MouseEvent& event)
{
    if (event.mods.isPopupMenu() && ! listsRecentStocks)
        showBackgroundMenu();
    else if (event.getNumberOfClicks() == 2)
        openFullList ({});
}

// ↑ and ↓ show the neighbour of the share on show. If that one was taken out of the list, the next share has moved up into its row and is
// selected: ↓ means this row then.
bool CLiteQuotationComponent::keyPressed (const juce::KeyPress& key)
{
    const bool isUp = key == juce::KeyPress (juce::KeyPress::upKey), isDown = key == juce::KeyPress (juce::KeyPress::downKey);
    if ((! isUp && ! isDown) || getNumRows() == 0)
        return false;

    int row = list.getSelectedRow();
    const bool isShareOnShowListed = getStockCode() == codeOnShow;
    if (isUp)
        --row;
    else if (isShareOnShowListed)
        ++row;
    chooseRow (juce::jlimit (0, getNumRows() - 1, row));
    return true;
}

//======================================================================================================================
// Look

int CLiteQuotationComponent::getNumRows() { return model->getNumRows(); }

void CLiteQuotationComponent::paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected)
{
    const auto code = codeAt (row);
    if (code.isEmpty())
        return;
    if (selected)
        g.fillAll (findColour (listsRecentStocks ? skin::narrowList::selectedRecentRow : skin::narrowList::selectedRow));

    const auto& security = model->getSecurity (code.toStdString());
    const auto nameFont = makeYaHeiFont (18.0f), codeFont = makeYaHeiFont (17.0f);
    const auto name = juce::String (security.name), codeWithoutMarket = code.substring (2);
    const auto widthOf = [] (const juce::Font& font, const juce::String& text) { return getTextWidth (font, text) + 5; };

    auto area = juce::Rectangle (0, 0, width, height).withTrimmedLeft (16);
    auto column = area.removeFromLeft (juce::jmax (widthOf (nameFont, name), widthOf (codeFont, codeWithoutMarket)));
    const bool isMember = listsRecentStocks && isInAnyWatchList (code);
    g.setColour (findColour (isMember ? skin::narrowList::myStock : skin::narrowList::text));
    g.setFont (nameFont);
    drawText (g, name, column.removeFromTop (height / 2), juce::Justification::centredLeft);
    g.setFont (codeFont);
    drawText (g, codeWithoutMarket, column, juce::Justification::centredLeft);

    const auto missingPrice = "一"_s;
    juce::String price = missingPrice, change;
    int colour = skin::window::flat;
    if (const auto quote = model->getQuote (code.toStdString()))
    {
        if (quote->last > 0)
            price = juce::String (quote->last, juce::jmax (2, security.getDecimal()));
        change = (quote->changePercent > 0 ? "+" : "") + formatFixed (quote->changePercent, 2) + "%";
        colour = getColourOfChange (quote->changePercent);
    }
    g.setColour (findColour (colour));
    area.removeFromRight (10);
    drawText (g, change, area.removeFromRight (widthOf (nameFont, change)), juce::Justification::centredRight);
    drawText (g, price, area, juce::Justification::centred);

    g.setColour (findColour (skin::narrowList::line));
    g.fillRect (1, height - 1, width - 2, 1);
}

void CLiteQuotationComponent::visibilityChanged() { model->setActive (isVisible()); }

void CLiteQuotationComponent::lookAndFeelChanged() { list.setColour (juce::ListBox::outlineColourId, findColour (skin::narrowList::frame)); }

void CLiteQuotationComponent::resized()
{
    list.setBounds (getLocalBounds().reduced (1));
    placeholder.setBounds (getLocalBounds().withSizeKeepingCentre (placeholder.getWidth(), placeholder.getHeight()));
    updateVisibleRange();
}

void CLiteQuotationComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    g.setColour (findColour (skin::narrowList::frame));
    g.drawRect (getLocalBounds());
}
