#include "RankList/MultiStock.h"

#include <dvex/lookups.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/PopupMenu.h"
#include "constants/Labels.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchLists.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

namespace
{
constexpr ConstantText periodNames[] { "分时图", "1分钟", "5分钟", "15分钟", "30分钟", "小时", "日", "周", "月" };        // the period menu, with ids from 1
constexpr int minuteChartId = 1, dayBarsId = 7;
constexpr int minuteChart = -1;                          // as a period: before the first BarPeriod
constexpr int fourPeriods[] { minuteChart, quarterHourBars, hourBars, dayBars };
}

MultiStockComponent::MultiStockComponent (const PanelContext& context) : BaseComponent (context) { setWantsKeyboardFocus (true); }

// Reads how many charts there are and of which kind, or how the user left the page, and makes the charts.
void MultiStockComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    isMainModule = true;                                 // whatever the settings say: these charts fill their page
    tabBar = nullptr;
    if (const auto& description = settings["GroupTabBar"]; description.isObject())
        setTabBar (std::make_unique<CGroupTabBarComponent> (this), description);

    isOneSecurity = static_cast<int> (settings["typeMultiStock"]) == 1;
    cellCount = juce::jlimit (1, 16, static_cast<int> (settings.getProperty ("componentCount", 4)));
    periodId = settings["componentName"] == "MinuteView" ? minuteChartId : dayBarsId;

    if (const auto pageState = getStateToRestore(); pageState["Cells"].isArray())
    {
        stateToRestore = pageState;
        cellCount = juce::jlimit (1, 16, pageState["Cells"].size());
        periodId = juce::jlimit (1, static_cast<int> (std::size (periodNames)), static_cast<int> (pageState["Period"]));
        if (tabBar != nullptr)
            tabBar->selectTabByName (juce::String (cellCount) + "_graph");
    }

    cellSettings = settings.clone();
    for (const auto* notForCells : { "mainModule", "GroupTabBar", "TabBar", "ArchiveName" })
        cellSettings.getDynamicObject()->removeProperty (notForCells);
    rebuildCells();
}

//======================================================================================================================
// Cells

int MultiStockComponent::getColumns() const { return static_cast<int> (std::sqrt (cellCount)); }

// What a bar in this cell's chart stands for, or minuteChart. One security has another period in each cell; several ones have that of the menu.
int MultiStockComponent::periodOfCell (size_t index) const
{
    if (isOneSecurity && cellCount == 4)
        return fourPeriods[index];
    const int rowInMenu = isOneSecurity ? static_cast<int> (index) : periodId - minuteChartId;
    return minuteChart + rowInMenu;                      // the menu has the minute chart first, then the periods in their order
}

// Makes the charts, which show nothing yet.
void MultiStockComponent::rebuildCells()
{
    selectedCell = selectedCell < cellCount ? selectedCell : 0;
    cells.clear();
    cells.resize (static_cast<size_t> (cellCount));
    for (size_t i = 0; i < cells.size(); ++i)
    {
        const int period = periodOfCell (i);
        const auto settings = cellSettings.clone();
        settings.getDynamicObject()->setProperty ("isCell", true);
        if (period != minuteChart)
            settings.getDynamicObject()->setProperty ("Period", period);

        auto& chart = cells[i].chart = std::make_unique<InnerPanel> (*this);
        chart->followsCommands = false;
        if (chart->show ({ .componentName = (period == minuteChart ? "MinuteView_cell" : "KChart_cell") + juce::String (i + 1),
                           .groupName = getGroupName(), .waitsForCommand = true }, settings))
        {
            chart->get()->addMouseListener (this, true);
            chart->get()->addKeyListener (this);
        }
    }
    resized();
    repaint();
}

void MultiStockComponent::showCell (size_t index, const juce::String& code)
{
    cells[index].code = code;
    auto* chart = cells[index].chart->get();
    if (chart == nullptr)
        return;
    const bool isBeyondEndOfList = code.isEmpty();
    chart->setVisible (! isBeyondEndOfList);
    if (! isBeyondEndOfList)
        chart->setStockCode (code);
}

// Shows as many securities of the list as there are cells, beginning with this row.
void MultiStockComponent::showPage (int first)
{
    firstRow = juce::jlimit (0, juce::jmax (0, codeList.size() - cellCount), first);
    for (size_t i = 0; i < cells.size(); ++i)
        showCell (i, codeList[firstRow + static_cast<int> (i)]);
}

// Shows the part of the list that begins with this security, which is selected. Near the end of the list, its last full page is shown.
void MultiStockComponent::showFrom (const juce::String& code)
{
    if (code.isEmpty())
        return;
    if (isOneSecurity)
    {
        for (size_t i = 0; i < cells.size(); ++i)
            showCell (i, code);
        return;
    }

    const int row = codeList.indexOf (code);
    const bool isListed = row >= 0;
    showPage (isListed ? row : 0);
    if (! isListed)
        showCell (0, code);
    select (isListed ? row - firstRow : 0);
}

bool MultiStockComponent::nextPage()
{
    if (isOneSecurity)
        return stepSecurity (1);
    if (firstRow + cellCount >= codeList.size())
        return false;
    showPage (firstRow + cellCount);
    return true;
}

bool MultiStockComponent::previousPage()
{
    if (isOneSecurity)
        return stepSecurity (-1);
    if (firstRow == 0)
        return false;
    showPage (firstRow - cellCount);
    return true;
}

// Where all cells show one security in several periods, Page Down (step 1) and Page Up (-1) go to its neighbours in the list. False: it has none.
bool MultiStockComponent::stepSecurity (int step)
{
    const auto neighbour = getNeighbourStock (getComponentParams(), step);
    if (neighbour.isEmpty())
        return false;
    showFrom (neighbour);
    tellPage();
    return true;
}

// Marks a cell. If a chart had the keyboard, that of this cell gets it: keys like Insert and F5 act on the share of the chart that has it.
void MultiStockComponent::select (int index)
{
    if (std::exchange (selectedCell, index) == index)
        return;
    repaint();
    const bool hasChartKeyboard = hasKeyboardFocus (true) && ! hasKeyboardFocus (false);
    if (const auto& chart = *cells[static_cast<size_t> (index)].chart; hasChartKeyboard && chart)
        chart->grabKeyboardFocus();
}

//======================================================================================================================
// Commands and state

// The page says with which security it begins, and from which list the user has chosen it.
void MultiStockComponent::commandArrived (const ComponentCommand& command)
{
    const auto code = command.is (HubCommand::stockChosen) ? command.getText ("Code") : juce::String();
    if (code.isEmpty())
        return;

    params.typeLinkage = command.getInt ("TypeLinkage");
    params.sourceLinkage = command.getText ("SourceLinkage");
    if (command.get ("StockList").isArray())
        codeList = command.getTexts ("StockList");
    if (codeList.isEmpty())                              // chosen by a search, for instance: all securities of its kind follow
    {
        std::vector<std::string> codes;
        v1::QZdata_GetObjList (code.toStdString(), codes);
        for (const auto& other : codes)
            codeList.add (juce::String (other));
    }
    else if (params.typeLinkage == ComponentParams::watchListGroup && ! isOneSecurity)
        updateListFromGroup();

    const auto formerCells = std::exchange (stateToRestore, {});
    if (formerCells.isObject() && ! isOneSecurity)
        restoreCells (formerCells);
    else
        showFrom (code);
    tellPage();
}

// The list came from a watch-list group, in which shares may have been added or deleted since. New ones are put at the top.
void MultiStockComponent::updateListFromGroup()
{
    const auto nameOfGroup = getPresentGroupName (params.sourceLinkage);         // it may have been renamed, too
    const auto codesOfGroup = getStocksOfGroup (GroupName (nameOfGroup));
    if (codesOfGroup.isEmpty())
        return;
    codeList.strings.removeIf ([&] (const juce::String& code) { return ! codesOfGroup.contains (code); });
    for (int i = codesOfGroup.size(); --i >= 0;)
        if (! codeList.contains (codesOfGroup[i]))
            codeList.insert (0, codesOfGroup[i]);
}

// The page's other panels and its title follow the selected security.
void MultiStockComponent::tellPage()
{
    postOpenStockCommand ({ .sender = getComponentName(), .code = getStockCode(),
                            .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage });
}

// Which part of the list the cells show, and the securities that the user has put into single cells in place of those of the list.
juce::var MultiStockComponent::getPageState() const
{
    juce::Array<juce::var> usersCodes;
    for (int i = 0; i < static_cast<int> (cells.size()); ++i)
    {
        const auto& code = cells[static_cast<size_t> (i)].code;
        const bool isAsInList = code == codeList[firstRow + i];
        usersCodes.add (isAsInList ? juce::String() : code);
    }
    return makeObject ({ { "Cells", usersCodes }, { "Period", periodId }, { "FirstRow", firstRow }, { "Selected", getStockCode() } });
}

// Shows what the user saw when he left the page: see getPageState.
void MultiStockComponent::restoreCells (const juce::var& state)
{
    showPage (state["FirstRow"]);
    for (size_t i = 0; i < cells.size(); ++i)
        if (const auto usersCode = state["Cells"][static_cast<int> (i)].toString(); usersCode.isNotEmpty())
            showCell (i, usersCode);
    const auto selected = std::ranges::find (cells, state["Selected"].toString(), &Cell::code);
    select (selected != cells.end() ? static_cast<int> (selected - cells.begin()) : 0);
}

juce::String MultiStockComponent::getStockCode() const
{
    return juce::isPositiveAndBelow (selectedCell, static_cast<int> (cells.size())) ? cells[static_cast<size_t> (selectedCell)].code : juce::String();
}

juce::String MultiStockComponent::getStockName() const
{
    return isOneSecurity && ! cells.empty() && *cells[0].chart ? cells[0].chart->get()->getStockName() : juce::String();
}

const ComponentParams& MultiStockComponent::getComponentParams()
{
    params.code = getStockCode();
    params.stockList = codeList;
    return params;
}

//======================================================================================================================
// Tab bar

// The tabs choose a share for the selected cell, the period of the charts, or how many there are ("4_graph", "9_graph").
void MultiStockComponent::tabChanged (const TabEvent& tab)
{
    if (tab.id == "stock")
        chooseStock();
    else if (tab.id == "period")
        showPeriodMenu (tab);
    else if (const int count = tab.id.getIntValue(); count > 0 && count != cellCount)
        changeCellCount (count);
}

// The charts are made anew. They begin with the same security as before, and the selected one stays selected if it's still among them.
void MultiStockComponent::changeCellCount (int newCount)
{
    const auto firstCode = cells.empty() ? juce::String() : cells[0].code, selectedCode = getStockCode();
    cellCount = newCount;
    rebuildCells();
    showFrom (firstCode);
    if (const auto cell = std::ranges::find (cells, selectedCode, &Cell::code); ! isOneSecurity && cell != cells.end())
        select (static_cast<int> (cell - cells.begin()));
}

// The user picks a share in a dialog: for the selected cell, or for all of them where they show one security in several periods.
void MultiStockComponent::chooseStock()
{
    if (! isOffered (getWatchLists().showStockSelectDialog))
        return;
    const SafePointer thisPanel (this);
    const auto chosen = getWatchLists().showStockSelectDialog().code;
    const bool isClosedMeanwhile = thisPanel == nullptr;
    if (isClosedMeanwhile || chosen.isEmpty())
        return;
    if (isOneSecurity)
        showFrom (chosen);
    else
        showCell (static_cast<size_t> (selectedCell), chosen);
}

void MultiStockComponent::showPeriodMenu (const TabEvent& tab)
{
    PopupMenu menu (this);
    for (int id = 1; id <= static_cast<int> (std::size (periodNames)); ++id)
        menu.addItem (id, periodNames[id - 1], true, id == periodId);
    menu.showAsync (juce::PopupMenu::Options().withTargetScreenArea (tab.bar.getTabScreenBounds (tab.index)), *this,
                    [] (MultiStockComponent& self, int id)
    {
        if (id > 0)
            self.selectPeriod (id);
    });
}

// The charts are made anew with bars of another period, for the same securities.
void MultiStockComponent::selectPeriod (int id)
{
    if (isOneSecurity || std::exchange (periodId, id) == id)
        return;
    const int formerCell = selectedCell;
    juce::StringArray codes;
    for (const auto& cell : cells)
        codes.add (cell.code);
    rebuildCells();
    for (size_t i = 0; i < cells.size(); ++i)
        showCell (i, codes[static_cast<int> (i)]);
    select (formerCell);
}

//======================================================================================================================
// Mouse and keys

void MultiStockComponent::mouseDown (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (this).getPosition();
    for (size_t i = 0; i < cells.size(); ++i)
        if (cells[i].place.contains (position) && cells[i].code.isNotEmpty())
            select (static_cast<int> (i));
    BaseComponent::mouseDown (event);
}

void MultiStockComponent::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    if (event.mods.isAnyMouseButtonDown())               // something is being marked in a chart
        return;
    if (wheel.deltaY < 0)
        nextPage();
    else if (wheel.deltaY > 0)
        previousPage();
}

// Selects the next cell that isn't empty. ← and → go through the cells row by row, ↑ and ↓ column by column; step is -1 or 1.
void MultiStockComponent::selectNextCell (int step, CellOrder order)
{
    const int columns = getColumns(), numCells = columns * columns;
    const auto getCellAt = [=] (int place)
    {
        const int row = place % columns, column = place / columns;
        return order == CellOrder::columnByColumn ? row * columns + column : place;
    };

    int place = 0;
    while (place < numCells && getCellAt (place) != selectedCell)
        ++place;
    for (place += step; place >= 0 && place < numCells; place += step)
        if (cells[static_cast<size_t> (getCellAt (place))].code.isNotEmpty())
            return select (getCellAt (place));
}

bool MultiStockComponent::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    if (cells.empty() || key.getModifiers().isAnyModifierKeyDown())
        return false;

    const int code = key.getKeyCode();
    if (code == Key::pageDownKey)
        nextPage();
    else if (code == Key::pageUpKey)
        previousPage();
    else if (code == Key::leftKey || code == Key::rightKey)
        selectNextCell (code == Key::leftKey ? -1 : 1, CellOrder::rowByRow);
    else if (code == Key::upKey || code == Key::downKey)
        selectNextCell (code == Key::upKey ? -1 : 1, CellOrder::columnByColumn);
    else if (code == Key::returnKey)
        openSelected();
    else if (const auto& chart = *cells[static_cast<size_t> (selectedCell)].chart; code == Key::insertKey || code == Key::deleteKey)
        return chart && chart->keyPressed (key);         // it needn't have the keyboard yet
    else
        return false;
    return true;
}

void MultiStockComponent::openSelected()
{
    if (getStockCode().isEmpty())
        return;
    if (isOneSecurity)
        openStockDetail (StockView::minute);
    else
        openStockMinute ({ .sender = getComponentName(), .params = { .code = getStockCode() } });
}

//======================================================================================================================
void MultiStockComponent::resized()
{
    auto area = placeTabBarAndGetRest().reduced (1);
    const int columns = getColumns();
    const int width = (area.getWidth() - columns + 1) / columns, height = (area.getHeight() - columns + 1) / columns;
    for (size_t i = 0; i < cells.size(); ++i)
    {
        const int column = static_cast<int> (i) % columns, row = static_cast<int> (i) / columns;
        const int x = area.getX() + column * (width + 1), y = area.getY() + row * (height + 1);
        cells[i].place = { x, y, column == columns - 1 ? area.getRight() - x : width, row == columns - 1 ? area.getBottom() - y : height };
        cells[i].chart->setBounds (cells[i].place);
    }
}

void MultiStockComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::stockGrid::gaps));
    if (juce::isPositiveAndBelow (selectedCell, static_cast<int> (cells.size())))
    {
        g.setColour (findColour (skin::stockGrid::chosenFrame));
        g.drawRect (cells[static_cast<size_t> (selectedCell)].place.expanded (1));
    }
}
