#include "RankList/LiteList.h"

#include "QZ_Common/PopupMenu.h"
#include "QZ_Common/Text.h"
#include "RankList/RecentBrowse.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Callback.h"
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

int getRoomFor (const juce::String& text, const juce::Font& font) { return getTextWidth (font, text) + 5; }

enum MenuId { removeItem = 1, companyDataItem, batchItem, groupsItem, firstAddToGroupItem = 100, firstRemoveFromGroupItem = 200 };
}

// Lists the securities that the user has looked at last, or a group of his watch list: the one that the parameters name, or else the default.
CLiteQuotationComponent::CLiteQuotationComponent (const PanelContext& context)
    : BaseComponent (context), listsRecentStocks (context.params.typeLinkage == ComponentParams::recentlyBrowsed),
      group (context.params.sourceLinkage.isNotEmpty() ? context.params.sourceLinkage : getDefaultGroup().text)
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

// This list shows the securities that the user has looked at last, the newest first. Now he has looked at another one.
// If he has chosen it in this list, the rows keep their order, so that none moves under his mouse.
void CLiteQuotationComponent::recentStocksChanged()
{
    const auto recentStocks = CRecentBrowseDataMgr::getInstance()->getRecentBrowse();
    const bool wasChosenHere = ! recentStocks.empty() && juce::String (recentStocks[0].code) == selectedCode;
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
        {
            const bool isKnownToLibrary = ! model->getSecurity (security.code).shortCode.empty();
            if (isKnownToLibrary)
                codes.push_back (security.code);
        }
    }
    else
        codes = toStdStrings (getStocksOfGroup (group));
    model->setStockList (codes);
}

// Lists the shares of a watch-list group. If it is another group than before, the list scrolls to the share that the page shows.
void CLiteQuotationComponent::showGroup (const GroupName& newGroup)
{
    if (newGroup.text != group.text)
        scrollAtNextSelection();
    group = newGroup;
    load();
}

// Updates the list after the user has changed, renamed or deleted a watch-list group.
void CLiteQuotationComponent::groupsChanged (WatchListChange change, const GroupName& name, const GroupName& formerName)
{
    if (listsRecentStocks)
        return repaintMarksOfWatchListShares();
    if (change == WatchListChange::deleted && name.text == group.text)
        showGroup (getDefaultGroup());
    else if (change == WatchListChange::changed && formerName.text == group.text)
        showGroup (name);
}

void CLiteQuotationComponent::reloadData() { model->reload(); load(); }

void CLiteQuotationComponent::commandArrived (const ComponentCommand& command)
{
    if (command.is (HubCommand::stockChosen))
        selectStock (command.getText ("Code"));
    const bool isForThisPanel = command.getText ("ComponentName") == getComponentName();
    if (command.is (HubCommand::showGroup) && isForThisPanel && ! listsRecentStocks)
        showGroup (GroupName (command.getText ("GroupName")));
}

// Selects the security that the page around this list shows, or the first row if the page shows none. The list scrolls
// there, unless the security was selected already (`selectedCode`): the user may have scrolled elsewhere since.
void CLiteQuotationComponent::selectStock (const juce::String& code)
{
    codeOnPage = code;
    constexpr int firstRow = 0;
    const int row = code.isEmpty() ? firstRow : model->rowOfCode (code.toStdString());

    // The list doesn't have this security, but may get it later. selectedCode is forgotten, so that the list then
    // scrolls to the security.
    if (row < 0)
        return scrollAtNextSelection();

    const bool dontScroll = code == selectedCode;
    selectedCode = code;
    list.selectRow (row, dontScroll);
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
    restoreSelection();
    list.repaint();
}

void CLiteQuotationComponent::rowChanged (const std::string& code)
{
    if (const int row = model->rowOfCode (code); row >= 0)
        list.repaintRow (row);
}

// Opens the menu of a row, and does what the user chooses there. He can put the row's security into groups of his
// watch list or take it out, or open the data of its company.
void CLiteQuotationComponent::showRowMenu (const juce::String& code)
{
    PopupMenu menu (this);
    GroupMenus groupMenus;
    addRowItems (menu, groupMenus, code);

    // While the menu is open, this list may be closed, or show another group.
    const SafePointer thisList (this);
    const auto groupOfMenu = group;
    const int chosenId = menu.show();
    const bool isClosedMeanwhile = thisList == nullptr;
    if (isClosedMeanwhile)
        return;

    // The right click has selected the row under the mouse. Now the security that the page shows is selected again.
    restoreSelection();

    // The menus inside the menu offer the groups of the watch list. Their ids are known to groupMenus.
    if (const auto chosen = groupMenus.find (chosenId))
        changeGroup (code, chosen->group, chosen->change);
    else if (chosenId == removeItem)
        changeGroup (code, groupOfMenu, GroupChange::remove);
    else if (chosenId == companyDataItem)
        openStockF10 ({ .sender = getComponentName(), .params = { .code = code } });
    else if (chosenId == batchItem)
        openBatchOperation (code);
    else if (chosenId == groupsItem)
        getWatchLists().manageGroups();
}

void CLiteQuotationComponent::addRowItems (PopupMenu& menu, GroupMenus& groupMenus, const juce::String& code) const
{
    if (listsRecentStocks)
    {
        groupMenus.addTo (menu, "加入自选"_s, firstAddToGroupItem, { code }, GroupChange::add);
        groupMenus.addTo (menu, "删除自选"_s, firstRemoveFromGroupItem, { code }, GroupChange::remove);
        menu.addItem (companyDataItem, "个股资料"_s);
        return;
    }
    menu.addItem (removeItem, "删除自选股"_s);
    menu.addItem (companyDataItem, "个股资料"_s);
    if (getWatchLists().openBatchOperation != nullptr)   // set by the part of the program that has this dialog
        menu.addItem (batchItem, "代码批量操作"_s);
    groupMenus.addTo (menu, "加入自选板块"_s, firstAddToGroupItem, { code }, GroupChange::add);
    if (getWatchLists().manageGroups != nullptr)
        menu.addItem (groupsItem, "管理自选组合"_s);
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
    if (getWatchLists().manageGroups != nullptr)
        menu.addItem (groupsItem, "管理自选组合"_s);
    if (getNumRows() > 0 && getWatchLists().openBatchOperation != nullptr)
        menu.addItem (batchItem, "代码批量操作"_s);
    const SafePointer thisList (this);
    const int id = menu.show();
    const bool isClosedMeanwhile = thisList == nullptr;
    if (id == groupsItem)
        getWatchLists().manageGroups();                  // getWatchLists() is global: this works even if the list was closed meanwhile.
    else if (id == batchItem && ! isClosedMeanwhile)
        openBatchOperation (getStockCode());
}

void CLiteQuotationComponent::openBatchOperation (const juce::String& marked)
{
    getWatchLists().openBatchOperation (getWatchLists().getGroupStocks (group), { marked }, group);
}

// Opens the page of watch lists, which shows this list with more columns, and selects a security there.
void CLiteQuotationComponent::openFullList (const juce::String& code)
{
    const auto kindOfList = listsRecentStocks ? ComponentParams::recentlyBrowsed : ComponentParams::watchListGroup;
    const auto nameOfGroup = listsRecentStocks ? juce::String() : group.text;
    openMyStockPage ({ .sender = getComponentName(), .params = { .code = code, .sourceLinkage = nameOfGroup, .typeLinkage = kindOfList } });
}

void CLiteQuotationComponent::listBoxItemClicked (int row, const juce::MouseEvent& event)
{
    const auto code = codeAt (row);
    if (event.mods.isPopupMenu() && code.isNotEmpty())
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
        openFullList();
}

// The arrow keys show the security above or below.
bool CLiteQuotationComponent::keyPressed (const juce::KeyPress& key)
{
    const bool isUp = key == juce::KeyPress (juce::KeyPress::upKey), isDown = key == juce::KeyPress (juce::KeyPress::downKey);
    if ((! isUp && ! isDown) || getNumRows() == 0)
        return false;
    const int row = isUp ? list.getSelectedRow() - 1 : findNextRow();
    chooseRow (juce::jlimit (0, getNumRows() - 1, row));
    return true;
}

// The row of the next security. If the security on show was deleted, the next one has moved up into its row.
int CLiteQuotationComponent::findNextRow() const
{
    const int row = list.getSelectedRow();
    const bool isStillListed = codeAt (row) == codeOnPage;
    return isStillListed ? row + 1 : row;
}

int CLiteQuotationComponent::getNumRows() { return model->getNumRows(); }

// Paints a row of a narrow list of shares: at the left the name of a share, with its code below, and at the right its
// price.
void CLiteQuotationComponent::paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected)
{
    const auto code = codeAt (row);
    if (code.isEmpty())
        return;
    if (selected)
        g.fillAll (findColour (listsRecentStocks ? skin::narrowList::selectedRecentRow : skin::narrowList::selectedRow));

    // A code begins with two letters for the market, which aren't shown.
    const auto name = juce::String (model->getSecurity (code.toStdString()).name), codeWithoutMarket = code.substring (2);
    const auto nameFont = makeYaHeiFont (18.0f), codeFont = makeYaHeiFont (17.0f);

    // The left part of the row is as wide as the name or the code, whichever is wider. The right part is for the price.
    const int widthOfLeftPart = juce::jmax (getRoomFor (name, nameFont), getRoomFor (codeWithoutMarket, codeFont));
    auto rightPart = juce::Rectangle (0, 0, width, height).withTrimmedLeft (16);
    const auto leftPart = rightPart.removeFromLeft (widthOfLeftPart);
    const auto upperHalf = leftPart.withHeight (height / 2), lowerHalf = leftPart.withTrimmedTop (height / 2);

    // Among the shares that the user has looked at recently, those in his watch lists have another colour.
    const bool isMarked = listsRecentStocks && isInAnyWatchList (code);
    g.setColour (findColour (isMarked ? skin::narrowList::myStock : skin::narrowList::text));
    g.setFont (nameFont);
    drawText (g, name, upperHalf, juce::Justification::centredLeft);
    g.setFont (codeFont);
    drawText (g, codeWithoutMarket, lowerHalf, juce::Justification::centredLeft);
    paintPrice (g, code.toStdString(), rightPart.withTrimmedRight (10));

    g.setColour (findColour (skin::narrowList::line));
    g.fillRect (1, height - 1, width - 2, 1);
}

// Writes the last price and the day's change in percent. A dash stands for the price as long as no share was traded.
void CLiteQuotationComponent::paintPrice (juce::Graphics& g, const std::string& code, juce::Rectangle<int> area)
{
    juce::String price = "一"_s, change;
    double changePercent = 0;
    if (const auto quote = model->getQuote (code))
    {
        if (quote->last > 0)
            price = juce::String (quote->last, juce::jmax (2, model->getSecurity (code).getDecimal()));
        changePercent = quote->changePercent;
        change = (changePercent > 0 ? "+" : "") + formatFixed (changePercent, 2) + "%";
    }
    g.setColour (findColour (getColourOfChange (changePercent)));
    drawText (g, change, area.removeFromRight (getRoomFor (change, makeYaHeiFont (18.0f))), juce::Justification::centredRight);
    drawText (g, price, area, juce::Justification::centred);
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
