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
constexpr int firstPeriodId = 1, minuteChartId = 1, dayBarsId = 7;
constexpr int maximumCellCount = 16;

// Each chart has a period: this one, or a BarPeriod. They are numbered in the order of the menu, which begins with the minute chart.
constexpr int minuteChart = -1;
constexpr int getPeriodById (int id) { return minuteChart + id - minuteChartId; }
constexpr int periodsOfFourCharts[] { minuteChart, quarterHourBars, hourBars, dayBars };

// The codes of all securities of the same kind, such as all stock indices if the given code is that of an index.
juce::StringArray findSecuritiesOfSameKind (const juce::String& code)
{
    std::vector<std::string> found;
    v1::QZdata_GetObjList (code.toStdString(), found);
    juce::StringArray codes;
    codes.addArray (found.begin(), found.end());
    return codes;
}
}

MultiStockComponent::MultiStockComponent (const PanelContext& context) : BaseComponent (context) { setWantsKeyboardFocus (true); }

// Prepares this panel, which shows several small charts. There are as many as the settings ask for, or as there were
// when the user left the page.
void MultiStockComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);

    // The page takes its title and its security from this panel.
    isMainModule = true;

    // This panel has tabs of its own kind, in place of those that BaseComponent::applyLayoutParams may have made.
    tabBar = nullptr;
    if (const auto& tabs = settings["GroupTabBar"]; tabs.isObject())
        setTabBar (std::make_unique<CGroupTabBarComponent> (this), tabs);
    readSettings (settings);

    // If the user comes back to the page, "Cells" has an element for each chart that he left.
    if (const auto pageState = getStateToRestore(); pageState["Cells"].isArray())
        restoreCountAndPeriod (pageState);
    rebuildCells();
}

void MultiStockComponent::readSettings (const juce::var& settings)
{
    constexpr int oneSecurity = 1, usualCellCount = 4;
    showsPeriodsOfOneSecurity = static_cast<int> (settings["typeMultiStock"]) == oneSecurity;
    cellCount = juce::jlimit (1, maximumCellCount, static_cast<int> (settings.getProperty ("componentCount", usualCellCount)));
    periodId = settings["componentName"] == "MinuteView" ? minuteChartId : dayBarsId;
    cellSettings = settings.clone();
    for (const auto* settingOfWholePanel : { "TabBar", "ArchiveName" })
        cellSettings.getDynamicObject()->removeProperty (settingOfWholePanel);
}

// Chooses as many charts, and the same period, as when the user left the page.
void MultiStockComponent::restoreCountAndPeriod (const juce::var& pageState)
{
    stateToRestore = pageState;
    cellCount = juce::jlimit (1, maximumCellCount, pageState["Cells"].size());
    periodId = juce::jlimit (1, static_cast<int> (std::size (periodNames)), static_cast<int> (pageState["Period"]));
    if (tabBar != nullptr)
        tabBar->selectTabByName (juce::String (cellCount) + "_graph");
}

int MultiStockComponent::getColumns() const { return static_cast<int> (std::sqrt (cellCount)); }

// The period of a chart, such as a day for each bar. If all charts show the same security, each shows it in a period of its own.
int MultiStockComponent::periodOfCell (int index) const
{
    if (! showsPeriodsOfOneSecurity)
        return getPeriodById (periodId);
    if (cellCount == 4)                                  // too few charts for all periods
        return periodsOfFourCharts[index];
    return getPeriodById (firstPeriodId + index);
}

// Makes all charts anew. They are empty until showCell gives them a security.
void MultiStockComponent::rebuildCells()
{
    if (selectedCell >= cellCount)
        selectedCell = 0;
    cells.clear();
    cells.resize (static_cast<size_t> (cellCount));
    for (int i = 0; i < cellCount; ++i)
        cells[static_cast<size_t> (i)].chart = makeChart (i);
    resized();
    repaint();
}

// Makes one of the small charts ("cells") of this panel. It has no security yet.
std::unique_ptr<InnerPanel> MultiStockComponent::makeChart (int index)
{
    const int period = periodOfCell (index);
    const bool isMinuteChart = period == minuteChart;

    // The first part of the name, up to the "_", decides which kind of chart is made.
    const auto name = (isMinuteChart ? "MinuteView_cell" : "KChart_cell") + juce::String (index + 1);

    // "isCell" makes a chart of bars leave the mouse wheel to this panel.
    const auto settings = cellSettings.clone();
    settings.getDynamicObject()->setProperty ("isCell", true);
    if (! isMinuteChart)
        settings.getDynamicObject()->setProperty ("Period", period);

    // Only this panel tells the chart which security to show.
    auto chart = std::make_unique<InnerPanel> (*this);
    chart->followsOtherPanels = false;

    // A chart that can't be made leaves its place empty. From any other, this panel also gets the clicks and keys.
    const bool isMade = chart->show ({ .componentName = name, .pageTitle = getPageTitle() }, settings);
    if (isMade)
    {
        chart->get()->addMouseListener (this, true);
        chart->get()->addKeyListener (this);
    }
    return chart;
}

// Shows a security in one of the charts. Without a code, the chart is hidden: the page has more charts than securities.
void MultiStockComponent::showCell (size_t index, const juce::String& code)
{
    cells[index].code = code;
    auto* chart = cells[index].chart->get();
    if (chart == nullptr)
        return;
    chart->setVisible (code.isNotEmpty());
    if (code.isNotEmpty())
        chart->setStockCode (code);
}

// Shows as many securities of the list as there are charts, beginning with this row. Near the end of the list, the last full page is shown.
void MultiStockComponent::showPage (int first)
{
    const int firstRowOfLastPage = juce::jmax (0, codeList.size() - cellCount);
    firstRow = juce::jlimit (0, firstRowOfLastPage, first);
    for (size_t i = 0; i < cells.size(); ++i)
        showCell (i, codeList[firstRow + static_cast<int> (i)]);
}

void MultiStockComponent::showInAllCharts (const juce::String& code)
{
    for (size_t i = 0; i < cells.size(); ++i)
        showCell (i, code);
}

// Shows the part of the list that begins with this security, and selects the security. If the list hasn't got it, the first chart shows it.
void MultiStockComponent::showFrom (const juce::String& code)
{
    if (code.isEmpty())
        return;
    const int row = codeList.indexOf (code);
    const bool isListed = row >= 0;
    showPage (isListed ? row : 0);
    if (! isListed)
        showCell (0, code);
    selectCellOf (code);
}

void MultiStockComponent::nextPage()
{
    if (showsPeriodsOfOneSecurity)
        showNeighbour (1);
    else if (firstRow + cellCount < codeList.size())
        showPage (firstRow + cellCount);
}

void MultiStockComponent::previousPage()
{
    if (showsPeriodsOfOneSecurity)
        showNeighbour (-1);
    else if (firstRow > 0)
        showPage (firstRow - cellCount);
}

// Shows in all charts the security that stands in the list before (step -1) or after (step 1) the present one.
void MultiStockComponent::showNeighbour (int step)
{
    const auto neighbour = getNeighbourStock (getComponentParams(), step);
    if (neighbour.isEmpty())
        return;
    showInAllCharts (neighbour);
    updateOtherPanels();
}

// Selects one of the charts. If another chart has the keyboard, the selected one gets it, so that keys like Insert and F5 act on its security.
void MultiStockComponent::select (int index)
{
    if (index == selectedCell)
        return;
    selectedCell = index;
    repaint();
    auto* chart = cells[static_cast<size_t> (index)].chart->get();
    if (isKeyboardInChart() && chart != nullptr)
        chart->grabKeyboardFocus();
}

void MultiStockComponent::selectCellOf (const juce::String& code)
{
    const auto cell = std::ranges::find (cells, code, &Cell::code);
    if (cell != cells.end())
        select (static_cast<int> (cell - cells.begin()));
}

// The user has chosen a security (a share, for instance) in another panel, or has opened this page with a security. The
// command names the security, and can bring the list from which the user has chosen. The charts show the security.
void MultiStockComponent::commandArrived (const ComponentCommand& command)
{
    const auto code = command.getText ("Code");
    if (! command.is (HubCommand::stockChosen) || code.isEmpty())
        return;
    rememberListOfSecurities (command);

    // Either all charts show the chosen security, each by another period, such as days or weeks. Or one chart shows the
    // chosen security, and the other charts show its neighbours in the list.
    if (showsPeriodsOfOneSecurity)
        showInAllCharts (code);
    else
        showWithNeighbours (code);

    // stateToRestore describes what the charts showed when the user left the page. It only counts for the first command
    // after he has come back.
    stateToRestore = juce::var();
    updateOtherPanels();
}

// Shows a security in one chart, and its neighbours in the list in the others. If the user has just come back to the
// page, the charts show the same securities as when he left.
void MultiStockComponent::showWithNeighbours (const juce::String& code)
{
    if (hasStateToRestore())
        restoreCells (stateToRestore);
    else
        showFrom (code);
}

// Remembers the list in which the user has chosen a security. The charts show the securities of this list.
void MultiStockComponent::rememberListOfSecurities (const ComponentCommand& stockChosen)
{
    // typeLinkage is the kind of the list, such as a watch list. sourceLinkage says which one of this kind it is.
    params.typeLinkage = stockChosen.getInt ("TypeLinkage");
    params.sourceLinkage = stockChosen.getText ("SourceLinkage");

    // If the command brings no list, the former one stays, even if it lacks the security.
    if (stockChosen.get ("StockList").isArray())
        codeList = stockChosen.getTexts ("StockList");

    // If there is no list yet, it gets all securities of the same kind as the chosen one. If it is a watch list, which
    // the user may have changed since the command was made, it is brought up to date.
    if (codeList.isEmpty())
        codeList = findSecuritiesOfSameKind (stockChosen.getText ("Code"));
    else if (showsWatchList())
        updateFromWatchList();
}

// The charts show the shares of a group of the user's watch list. He may have changed the group since codeList was
// made: shares that he has deleted are taken out, and new ones are put at the top. The others keep their order.
void MultiStockComponent::updateFromWatchList()
{
    // If he has renamed the group, sourceLinkage still is its old name.
    const GroupName group (getPresentGroupName (params.sourceLinkage));
    const auto codesOfGroup = getStocksOfGroup (group);

    // If the group is empty or gone, the charts keep their list.
    if (codesOfGroup.isEmpty())
        return;
    codeList.strings.removeIf ([&] (const juce::String& code) { return ! codesOfGroup.contains (code); });
    auto newCodes = codesOfGroup;
    newCodes.strings.removeIf ([&] (const juce::String& code) { return codeList.contains (code); });
    codeList.strings.insertArray (0, newCodes.begin(), newCodes.size());
}

// The page's other panels and its title follow the selected security.
void MultiStockComponent::updateOtherPanels()
{
    postOpenStockCommand ({ .sender = getComponentName(), .code = getStockCode(),
                            .nameOfList = params.sourceLinkage, .kindOfList = params.typeLinkage });
}

// Describes what the charts show, for when the user comes back to the page. Usually these are the securities of a list,
// from firstRow on, but he can put others into single charts.
juce::var MultiStockComponent::getPageState() const
{
    // Only those others are kept by their codes. For the rest, an empty text is enough.
    const juce::String sameAsInList;
    juce::Array<juce::var> usersCodes;
    for (int i = 0; i < static_cast<int> (cells.size()); ++i)
    {
        const auto& code = cells[static_cast<size_t> (i)].code;
        const bool isFromList = code == codeList[firstRow + i];
        usersCodes.add (isFromList ? sameAsInList : code);
    }
    return makeObject ({ { "Cells", usersCodes }, { "Period", periodId }, { "FirstRow", firstRow }, { "Selected", getStockCode() } });
}

// Shows the same part of the list as when the user left the page, and the securities that he had put into single cells.
void MultiStockComponent::restoreCells (const juce::var& pageState)
{
    showPage (pageState["FirstRow"]);
    for (size_t i = 0; i < cells.size(); ++i)
    {
        const auto usersCode = pageState["Cells"][static_cast<int> (i)].toString();
        if (usersCode.isNotEmpty())
            showCell (i, usersCode);
    }
    selectCellOf (pageState["Selected"].toString());
}

juce::String MultiStockComponent::getStockCode() const { return cells.empty() ? juce::String() : cells[static_cast<size_t> (selectedCell)].code; }

juce::String MultiStockComponent::getStockName() const
{
    const auto* firstChart = cells.empty() ? nullptr : cells[0].chart->get();
    return showsPeriodsOfOneSecurity && firstChart != nullptr ? firstChart->getStockName() : juce::String();
}

// Tells other panels the selected security and the list of the page.
const ComponentParams& MultiStockComponent::getComponentParams()
{
    params.code = getStockCode();
    params.stockList = codeList;
    return params;
}

// The tabs choose a share for the selected cell, the period of the charts, or how many there are ("4_graph", "9_graph").
void MultiStockComponent::tabChanged (const TabEvent& tab)
{
    const int newCellCount = tab.id.getIntValue();
    if (tab.id == "stock")
        chooseStock();
    else if (tab.id == "period")
        showPeriodMenu (tab);
    else if (newCellCount > 0 && newCellCount != cellCount)
        changeCellCount (newCellCount);
}

// Shows more or fewer charts. The first one keeps its security, and the selected security stays selected if a chart still shows it.
void MultiStockComponent::changeCellCount (int newCount)
{
    const auto firstCode = cells[0].code, selectedCode = getStockCode();
    cellCount = newCount;
    rebuildCells();
    if (showsPeriodsOfOneSecurity)
        return showInAllCharts (firstCode);
    showFrom (firstCode);
    selectCellOf (selectedCode);
}

// The user picks a share in a dialog: for the selected cell, or for all of them where they show one security in several periods.
void MultiStockComponent::chooseStock()
{
    if (getWatchLists().showStockSelectDialog == nullptr)
        return;
    const SafePointer thisPanel (this);
    const auto chosen = getWatchLists().showStockSelectDialog().code;
    const bool isClosedMeanwhile = thisPanel == nullptr;
    if (isClosedMeanwhile || chosen.isEmpty())
        return;
    if (showsPeriodsOfOneSecurity)
        showInAllCharts (chosen);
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

// Makes the charts anew, for the same securities, with bars of the period that the user has chosen. Charts of one security keep a period each.
void MultiStockComponent::selectPeriod (int id)
{
    if (showsPeriodsOfOneSecurity || id == periodId)
        return;
    periodId = id;
    juce::StringArray codes;
    for (const auto& cell : cells)
        codes.add (cell.code);
    rebuildCells();
    for (size_t i = 0; i < cells.size(); ++i)
        showCell (i, codes[static_cast<int> (i)]);
}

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
    const bool isUserDrawing = event.mods.isAnyMouseButtonDown();
    if (isUserDrawing)
        return;
    if (wheel.deltaY < 0)
        nextPage();
    else if (wheel.deltaY > 0)
        previousPage();
}

// Selects the next chart with a security (step 1), or the one before (step -1), row by row. There are as many rows as columns.
void MultiStockComponent::selectAlongRows (int step)
{
    for (int cell = selectedCell + step; juce::isPositiveAndBelow (cell, getColumns() * getColumns()); cell += step)
        if (hasSecurity (cell))
            return select (cell);
}

// Selects the next chart with a security (step 1), or the one before (step -1), column by column. The charts stand in a square, numbered row by row.
void MultiStockComponent::selectAlongColumns (int step)
{
    const int numColumns = getColumns(), numCells = numColumns * numColumns;
    juce::Array<int> cellsInUse;
    for (int column = 0; column < numColumns; ++column)
        for (int cell = column; cell < numCells; cell += numColumns)
            if (cell == selectedCell || hasSecurity (cell))
                cellsInUse.add (cell);
    const int next = cellsInUse.indexOf (selectedCell) + step;
    if (juce::isPositiveAndBelow (next, cellsInUse.size()))
        select (cellsInUse[next]);
}

bool MultiStockComponent::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    if (cells.empty() || key.getModifiers().isAnyModifierKeyDown())
        return false;

    const int code = key.getKeyCode();
    const bool changesWatchList = code == Key::insertKey || code == Key::deleteKey;
    if (changesWatchList)
    {
        auto* chart = cells[static_cast<size_t> (selectedCell)].chart->get();
        return chart != nullptr && chart->keyPressed (key);
    }
    if (code == Key::pageDownKey)
        nextPage();
    else if (code == Key::pageUpKey)
        previousPage();
    else if (code == Key::leftKey)
        selectAlongRows (-1);
    else if (code == Key::rightKey)
        selectAlongRows (1);
    else if (code == Key::upKey)
        selectAlongColumns (-1);
    else if (code == Key::downKey)
        selectAlongColumns (1);
    else if (code == Key::returnKey)
        openSelected();
    else
        return false;
    return true;
}

// Opens the minute chart of the selected security.
void MultiStockComponent::openSelected()
{
    if (getStockCode().isEmpty())
        return;
    if (showsPeriodsOfOneSecurity)
        openStockDetail (StockView::minute);             // The open page is that of this security already, and changes to its minute chart.
    else
        openStockMinute ({ .sender = getComponentName(), .params = { .code = getStockCode() } });
}

// Places the charts in a square, with gaps between them. The last row and column take what the division leaves over.
void MultiStockComponent::resized()
{
    constexpr int gap = 1;
    const auto area = placeTabBarAndGetRest().reduced (gap);
    const int columns = getColumns();
    const int width = (area.getWidth() - (columns - 1) * gap) / columns, height = (area.getHeight() - (columns - 1) * gap) / columns;
    for (size_t i = 0; i < cells.size(); ++i)
    {
        const int column = static_cast<int> (i) % columns, row = static_cast<int> (i) / columns;
        auto& place = cells[i].place;
        place = area.withTrimmedLeft (column * (width + gap)).withTrimmedTop (row * (height + gap));
        if (column < columns - 1)
            place.setWidth (width);
        if (row < columns - 1)
            place.setHeight (height);
        cells[i].chart->setBounds (place);
    }
}

void MultiStockComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::stockGrid::gaps));
    if (cells.empty())
        return;
    const auto frame = cells[static_cast<size_t> (selectedCell)].place.expanded (1);
    g.setColour (findColour (skin::stockGrid::chosenFrame));
    g.drawRect (frame);
}
