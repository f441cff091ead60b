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

void MultiStockComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    isMainModule = true;
    tabBar = nullptr;
    if (const auto& description = settings["GroupTabBar"]; description.isObject())
        setTabBar (std::make_unique<CGroupTabBarComponent> (this), description);

    isOneSecurity = static_cast<int> (settings["typeMultiStock"]) == 1;
    cellCount = juce::jlimit (1, 16, static_cast<int> (settings.getProperty ("componentCount", 4)));
    periodId = settings["componentName"] == "MinuteView" ? minuteChartId : dayBarsId;

    if (const auto kept = getStateToRestore(); kept["Cells"].isArray())
    {
        formerState = kept;
        cellCount = juce::jlimit (1, 16, kept["Cells"].size());
        periodId = juce::jlimit (1, static_cast<int> (std::size (periodNames)), static_cast<int> (kept["Period"]));
        if (tabBar != nullptr)
            tabBar->selectTabByName (juce::String (cellCount) + "_graph");
    }

    cellSettings = settings.clone();
    for (const auto* own : { "mainModule", "GroupTabBar", "TabBar", "ArchiveName" })
        cellSettings.getDynamicObject()->removeProperty (own);
    rebuildCells();
}

//======================================================================================================================
// Cells

int MultiStockComponent::getColumns() const { return static_cast<int> (std::sqrt (cellCount)); }

int MultiStockComponent::periodOfCell (size_t index) const
{
    if (! isOneSecurity)
        return minuteChart + periodId - minuteChartId;
    return cellCount == 4 ? fourPeriods[index] : minuteChart + static_cast<int> (index);
}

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
    auto& cell = cells[index];
    cell.code = code;
    if (! *cell.chart)
        return;
    cell.chart->get()->setVisible (code.isNotEmpty());   // empty: beyond the end of the list
    if (code.isNotEmpty())
        cell.chart->get()->setStockCode (code);
}

void MultiStockComponent::showPage (int first)
{
    firstRow = juce::jlimit (0, juce::jmax (0, codeList.size() - cellCount), first);
    for (size_t i = 0; i < cells.size(); ++i)
        showCell (i, codeList[firstRow + static_cast<int> (i)]);
}

// Near the end of the list its last full page is shown, and the security marked in it.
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
    showPage (juce::jmax (0, row));
    if (row < 0)
        showCell (0, code);
    select (row < 0 ? 0 : row - firstRow);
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

// In several periods, the next page is that of the neighbour, as in the other charts of the stock page.
bool MultiStockComponent::stepSecurity (int step)
{
    const auto code = getNeighbourStock (getComponentParams(), step);
    showFrom (code);
    if (code.isNotEmpty())
        announce();
    return code.isNotEmpty();
}

void MultiStockComponent::select (int index)
{
    if (std::exchange (selectedCell, index) == index)
        return;
    repaint();
    const bool isChartInUse = hasKeyboardFocus (true) && ! hasKeyboardFocus (false);
    if (const auto& chart = *cells[static_cast<size_t> (index)].chart; isChartInUse && chart)
        chart->grabKeyboardFocus();                      // Insert, Delete and F5 mean the marked share, not the one that was clicked before
}

//======================================================================================================================
// Commands and state

void MultiStockComponent::commandArrived (const ComponentCommand& command)
{
    const auto code = command.getFunctionNo() == HubCommand::stockChosen ? command.getText ("Code") : juce::String();
    if (code.isEmpty())
        return;

    params.typeLinkage = command.getInt ("TypeLinkage");
    params.sourceLinkage = command.getText ("SourceLinkage");
    if (command.get ("StockList").isArray())
        codeList = command.getTexts ("StockList");
    if (codeList.isEmpty())                              // also beside a watch list that was empty then
    {
        std::vector<std::string> codes;
        v1::QZdata_GetObjList (code.toStdString(), codes);
        for (const auto& other : codes)
            codeList.add (juce::String (other));
    }
    else if (params.typeLinkage == ComponentParams::watchListGroup && ! isOneSecurity)
        followWatchList();

    if (const auto state = std::exchange (formerState, {}); state.isObject() && ! isOneSecurity)
        restoreCells (state);
    else
        showFrom (code);
    announce();
}

// Shares may have been added or taken out since the page was opened.
void MultiStockComponent::followWatchList()
{
    const auto& getGroupStocks = getWatchLists().getGroupStocks;
    const auto group = getGroupStocks ? getGroupStocks (GroupName (getPresentName (params.sourceLinkage))) : juce::StringArray();
    if (group.isEmpty())
        return;
    codeList.strings.removeIf ([&] (const juce::String& code) { return ! group.contains (code); });
    for (int i = group.size(); --i >= 0;)
        if (! codeList.contains (group[i]))
            codeList.insert (0, group[i]);
}

void MultiStockComponent::announce()
{
    postOpenStockCommand ({ .sender = getComponentName(), .code = getStockCode(),
                            .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage });
}

juce::var MultiStockComponent::getPageState() const
{
    juce::Array<juce::var> codes;                        // empty: as in the list
    for (const auto& cell : cells)
        codes.add (cell.code == codeList[firstRow + codes.size()] ? juce::String() : cell.code);
    return makeObject ({ { "Cells", codes }, { "Period", periodId }, { "FirstRow", firstRow }, { "Selected", getStockCode() } });
}

void MultiStockComponent::restoreCells (const juce::var& state)
{
    showPage (state["FirstRow"]);
    for (size_t i = 0; i < cells.size(); ++i)
        if (const auto chosen = state["Cells"][static_cast<int> (i)].toString(); chosen.isNotEmpty())
            showCell (i, chosen);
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

void MultiStockComponent::tabChanged (const TabEvent& tab)
{
    if (tab.id == "stock")
        chooseStock();
    else if (tab.id == "period")
        showPeriodMenu (tab);
    else if (const int count = tab.id.getIntValue(); count > 0 && count != cellCount)             // "4_graph" or "9_graph"
    {
        const auto first = cells.empty() ? juce::String() : cells[0].code, marked = getStockCode();
        cellCount = count;
        rebuildCells();
        showFrom (first);
        if (const auto cell = std::ranges::find (cells, marked, &Cell::code); ! isOneSecurity && cell != cells.end())
            select (static_cast<int> (cell - cells.begin()));
    }
}

void MultiStockComponent::chooseStock()
{
    if (! getWatchLists().showStockSelectDialog)
        return;
    const SafePointer self (this);
    const auto chosen = getWatchLists().showStockSelectDialog().code;
    if (self == nullptr || chosen.isEmpty())
        return;
    if (isOneSecurity)
        showFrom (chosen);
    else
        showCell (static_cast<size_t> (selectedCell), chosen);
}

void MultiStockComponent::showPeriodMenu (const TabEvent& tab)
{
    CBuryPopupMenu menu (this);
    for (int id = 1; id <= static_cast<int> (std::size (periodNames)); ++id)
        menu.addItem (id, periodNames[id - 1], true, id == periodId);
    menu.showAsync (juce::PopupMenu::Options().withTargetScreenArea (tab.bar.getTabScreenBounds (tab.index)), *this,
                    [] (MultiStockComponent& self, int id)
    {
        if (id > 0)
            self.selectPeriod (id);
    });
}

void MultiStockComponent::selectPeriod (int id)
{
    if (isOneSecurity || std::exchange (periodId, id) == id)
        return;
    const int chosen = selectedCell;
    juce::StringArray codes;
    for (const auto& cell : cells)
        codes.add (cell.code);
    rebuildCells();
    for (size_t i = 0; i < cells.size(); ++i)
        showCell (i, codes[static_cast<int> (i)]);
    select (chosen);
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

bool MultiStockComponent::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    if (cells.empty() || key.getModifiers().isAnyModifierKeyDown())
        return false;

    const int columns = getColumns(), last = columns * columns - 1;
    const int code = key.getKeyCode();
    // ↑ and ↓ go through the cells column by column: a cell's number in that order, and from there back again.
    const auto turned = [columns] (int cell) { return cell % columns * columns + cell / columns; };
    const auto move = [&] (auto next)                    // past empty cells
    {
        int cell = next (selectedCell);
        while (cells[static_cast<size_t> (cell)].code.isEmpty() && next (cell) != cell && cell != selectedCell)
            cell = next (cell);
        if (cells[static_cast<size_t> (cell)].code.isNotEmpty())
            select (cell);
    };
    if (code == Key::pageDownKey)
        nextPage();
    else if (code == Key::pageUpKey)
        previousPage();
    else if (code == Key::leftKey)
        move ([] (int cell) { return juce::jmax (0, cell - 1); });
    else if (code == Key::rightKey)
        move ([=] (int cell) { return juce::jmin (last, cell + 1); });
    else if (code == Key::upKey)
        move ([=] (int cell) { return turned (juce::jmax (0, turned (cell) - 1)); });
    else if (code == Key::downKey)
        move ([=] (int cell) { return turned (juce::jmin (last, turned (cell) + 1)); });
    else if (code == Key::returnKey && getStockCode().isEmpty())
        return true;
    else if (code == Key::returnKey && isOneSecurity)
        openStockDetail (StockView::minute);
    else if (code == Key::returnKey)
        openStockMinute ({ .sender = getComponentName(), .params = { .code = getStockCode() } });
    else if (const auto& chart = *cells[static_cast<size_t> (selectedCell)].chart; code == Key::insertKey || code == Key::deleteKey)
        return chart && chart->keyPressed (key);         // also before a chart was clicked
    else
        return false;
    return true;
}

//======================================================================================================================
void MultiStockComponent::resized()
{
    auto area = placeTabBar().reduced (1);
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
