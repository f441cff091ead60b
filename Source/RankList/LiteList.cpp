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
enum MenuId { removeStock = 1, companyData, batchOperation, manageGroups, firstAdd = 100, firstRemove = 200 };
}

CLiteQuotationComponent::CLiteQuotationComponent (const PanelContext& context)
    : BaseComponent (context), recent (context.params.typeLinkage == ComponentParams::recentlyBrowsed),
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
    placeholder.onAdd = [this]
    {
        if (getWatchLists().showAddStockDialog)
            getWatchLists().showAddStockDialog (group);
    };

    groupsCallback = getWatchLists().changed.keep ([this] (WatchListChange change, const GroupName& name, const GroupName& former)
    {
        groupsChanged (change, name, former);
    });
    if (recent)
        recentChanges = CRecentBrowseDataMgr::getInstance()->keepCallback ([this]
        {
            // A pick made here doesn't reorder the list under the user's hands.
            const auto newest = CRecentBrowseDataMgr::getInstance()->getRecentBrowse();
            if (newest.empty() || juce::String (newest[0].code) != currentCode || model->rowOfCode (newest[0].code) < 0)
                load();
        });
    lookAndFeelChanged();
    load();
}

CLiteQuotationComponent::~CLiteQuotationComponent() { model->listener = nullptr; }

//======================================================================================================================
// What is listed

void CLiteQuotationComponent::load()
{
    std::vector<std::string> codes;
    if (recent)
    {
        for (const auto& security : CRecentBrowseDataMgr::getInstance()->getRecentBrowse())
            if (! model->getSecurity (security.code).shortCode.empty())          // else the library doesn't know it any more, or yet
                codes.push_back (security.code);
    }
    else if (getWatchLists().getGroupStocks)
        codes = toStdStrings (getWatchLists().getGroupStocks (group));

    model->prepareRequest ({ .sortField = givenOrder });
    model->setStockList (codes);
}

void CLiteQuotationComponent::showGroup (const GroupName& newGroup)
{
    if (newGroup.text != group.text)
        markedCode.clear();                              // the share on show comes into sight there, too
    group = newGroup;
    load();
}

void CLiteQuotationComponent::groupsChanged (WatchListChange change, const GroupName& name, const GroupName& formerName)
{
    if (recent)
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
    if (command.getFunctionNo() == HubCommand::stockChosen)
        selectStock (command.getText ("Code"));
    else if (command.getFunctionNo() == HubCommand::showGroup && ! recent && command.getText ("ComponentName") == getComponentName())
        showGroup (GroupName (command.getText ("GroupName")));
}

void CLiteQuotationComponent::selectStock (const juce::String& code)
{
    currentCode = code;
    const int row = code.isEmpty() ? 0 : model->rowOfCode (code.toStdString());
    const auto former = std::exchange (markedCode, row >= 0 ? code : juce::String());
    if (row >= 0)
        list.selectRow (row, code == former);            // who scrolled away from it stays there
}

juce::String CLiteQuotationComponent::codeAt (int row) const
{
    const auto* record = model->getRow (row);
    return record != nullptr ? juce::String (record->code) : juce::String();
}

juce::String CLiteQuotationComponent::getStockCode() const { return codeAt (list.getSelectedRow()); }

void CLiteQuotationComponent::chooseRow (int row)
{
    const auto code = codeAt (row);
    if (code.isEmpty())
        return;
    selectStock (code);
    postOpenStockCommand ({ .sender = getComponentName(), .code = code });
}

void CLiteQuotationComponent::updateRange()
{
    const int first = juce::jmax (0, list.getRowContainingPosition (1, 1));
    model->setRange (first, list.getHeight() / rowHeight + 2);
}

void CLiteQuotationComponent::listChanged()
{
    list.updateContent();
    updateRange();
    placeholder.setVisible (! recent && getNumRows() == 0);
    selectStock (currentCode);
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
    CBuryPopupMenu menu (this);
    GroupMenus groups;
    if (recent)
    {
        groups.addTo (menu, "加入自选"_s, firstAdd, { code }, GroupChange::add);
        groups.addTo (menu, "删除自选"_s, firstRemove, { code }, GroupChange::remove);
        menu.addItem (companyData, "个股资料"_s);
    }
    else
    {
        menu.addItem (removeStock, "删除自选股"_s);
        menu.addItem (companyData, "个股资料"_s);
        if (lists.openBatchOperation)
            menu.addItem (batchOperation, "代码批量操作"_s);
        groups.addTo (menu, "加入自选板块"_s, firstAdd, { code }, GroupChange::add);
        if (lists.manageGroups)
            menu.addItem (manageGroups, "管理自选组合"_s);
    }

    const SafePointer self (this);
    const auto shown = group;                            // another group takes its place when it is deleted elsewhere
    const int id = menu.show();
    if (self == nullptr)
        return;
    selectStock (currentCode);                           // Delete and F10 mean the share on show, so it has the mark again
    if (id == removeStock)
        changeGroupOf (*this, { code }, shown, GroupChange::remove, groupIsFull, recent);
    else if (id == companyData)
        openStockF10 ({ .sender = getComponentName(), .params = { .code = code } });
    else if (id == batchOperation)
        openBatchOperation (code);
    else if (id == manageGroups)
        lists.manageGroups();
    else if (const auto chosen = groups.find (id))
        changeGroupOf (*this, { code }, chosen->group, chosen->change, groupIsFull, recent);
}

void CLiteQuotationComponent::showBackgroundMenu()
{
    CBuryPopupMenu menu (this);
    if (getWatchLists().manageGroups)
        menu.addItem (manageGroups, "管理自选组合"_s);
    if (getNumRows() > 0 && getWatchLists().openBatchOperation)
        menu.addItem (batchOperation, "代码批量操作"_s);

    const SafePointer self (this);
    const int id = menu.show();
    if (id == manageGroups)
        getWatchLists().manageGroups();
    else if (id == batchOperation && self != nullptr)
        openBatchOperation (getStockCode());
}

void CLiteQuotationComponent::openBatchOperation (const juce::String& marked)
{
    getWatchLists().openBatchOperation (getWatchLists().getGroupStocks (group), { marked }, group);
}

void CLiteQuotationComponent::openFullList (const juce::String& code)
{
    openMyStockPage ({ .sender = getComponentName(),
                       .params = { .code = code, .sourceLinkage = recent ? juce::String() : group.text,
                                   .typeLinkage = recent ? ComponentParams::recentlyBrowsed : ComponentParams::watchListGroup } });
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
    if (event.mods.isPopupMenu() && ! recent)
        showBackgroundMenu();
    else if (event.getNumberOfClicks() == 2)
        openFullList ({});
}

bool CLiteQuotationComponent::keyPressed (const juce::KeyPress& key)
{
    const int step = key == juce::KeyPress (juce::KeyPress::upKey) ? -1 : key == juce::KeyPress (juce::KeyPress::downKey) ? 1 : 0;
    if (step == 0 || getNumRows() == 0)
        return false;
    // Where the share on show was taken out above the marked one, ↓ means the marked one itself.
    const bool isShown = getStockCode() == currentCode;
    const int next = list.getSelectedRow() + (step > 0 && ! isShown ? 0 : step);
    chooseRow (juce::jlimit (0, getNumRows() - 1, next));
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
        g.fillAll (findColour (recent ? skin::narrowList::selectedRecentRow : skin::narrowList::selectedRow));

    const auto& security = model->getSecurity (code.toStdString());
    const auto nameFont = makeYaHeiFont (18.0f), codeFont = makeYaHeiFont (17.0f);
    const auto name = juce::String (security.name), shortCode = code.substring (2);          // also of a security that the library doesn't know
    const auto widthOf = [] (const juce::Font& font, const juce::String& text) { return getTextWidth (font, text) + 5; };

    auto area = juce::Rectangle (0, 0, width, height).withTrimmedLeft (16);
    auto column = area.removeFromLeft (juce::jmax (widthOf (nameFont, name), widthOf (codeFont, shortCode)));
    const bool isMember = recent && getWatchLists().isMyStock && getWatchLists().isMyStock (code);
    g.setColour (findColour (isMember ? skin::narrowList::myStock : skin::narrowList::text));
    g.setFont (nameFont);
    drawText (g, name, column.removeFromTop (height / 2), juce::Justification::centredLeft);
    g.setFont (codeFont);
    drawText (g, shortCode, column, juce::Justification::centredLeft);

    juce::String price ("一"_s), change;
    int colour = skin::window::flat;
    if (const auto quote = model->getQuote (code.toStdString()))
    {
        if (quote->last > 0)
            price = juce::String (quote->last, juce::jmax (2, security.getDecimal()));
        change = (quote->changePercent > 0 ? "+" : "") + formatFixed (quote->changePercent, 2) + "%";
        colour = quote->changePercent > 0 ? skin::window::rise : quote->changePercent < 0 ? skin::window::fall : skin::window::flat;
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
    updateRange();
}

void CLiteQuotationComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    g.setColour (findColour (skin::narrowList::frame));
    g.drawRect (getLocalBounds());
}
