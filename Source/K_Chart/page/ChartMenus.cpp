#include "K_Chart/page/ChartMenus.h"

#include "K_Chart/drawing/LineManager.h"
#include "K_Chart/page/KChart.h"
#include "K_Chart/pane/CandleStyle.h"
#include "constants/Labels.h"
#include "shell/framework/PageCommands.h"

namespace
{
// Entries of one kind count from the first id of their family: adjustModes + 2.
enum Id
{
    minuteView = 1, companyData = 2, drawLines = 10, candleStyle = 11, overlaySecurity = 15,
    adjustModes = 300, paneCounts = 400, periods = 500, coordinateTypes = 1200, addToGroup = 1300, removeFromGroup = 1400, removeOverlay = 1600
};

constexpr int familySize = 100;
constexpr bool isIn (int id, Id family) { return id >= family && id < family + familySize; }

constexpr ConstantText adjustModeNames[] { "除权", "前复权", "后复权" };
constexpr const char* adjustModeKeys[] { "Ctrl+N", "Ctrl+V", "Ctrl+B" };
constexpr ConstantText paneCountNames[] { "一图", "二图", "三图", "四图", "五图", "六图", "七图", "八图", "九图" };
constexpr ConstantText coordinateNames[] { "数值坐标", "百分比坐标", "对数坐标" };

void addAdjustModes (CBuryPopupMenu& menu, int current)
{
    for (int i = 0; i < (int) std::size (adjustModeNames); ++i)
        menu.addItemWithKey (adjustModes + i, adjustModeNames[i], adjustModeKeys[i], i == current);
}

void addPaneCounts (CBuryPopupMenu& menu, int current)
{
    for (int i = 0; i < (int) std::size (paneCountNames); ++i)
        menu.addItemWithKey (paneCounts + i, paneCountNames[i], "Alt+" + juce::String (i + 1), i == current);
}

void addPeriods (CBuryPopupMenu& menu, int current)
{
    for (int i = 0; i < (int) std::size (KlinePeriodNames); ++i)
        menu.addItem (periods + i, KlinePeriodNames[i], true, i == current);
}

void addCoordinateTypes (CBuryPopupMenu& menu, int current)
{
    for (int type = valueScale; type <= logarithmicScale; ++type)
        menu.addItem (coordinateTypes + type, coordinateNames[type - valueScale], true, type == current);
}

// Entries that take away the securities laid over the chart: one of them, or all.
void addRemovalOfOverlays (CBuryPopupMenu& menu, const std::vector<OverlayLegend>& shown)
{
    if (shown.size() == 1)
        return menu.addItem (removeOverlay + CK_MainBlock::allOverlays, "删除叠加品种"_s);
    if (shown.empty())
        return;

    CBuryPopupMenu subMenu;
    subMenu.addItem (removeOverlay + CK_MainBlock::allOverlays, "删除全部品种"_s);
    subMenu.addSeparator();
    for (int i = 0; i < (int) shown.size(); ++i)
        subMenu.addItem (removeOverlay + i + 1, shown[(size_t) i].name);
    menu.addSubMenu ("删除叠加品种"_s, subMenu);
}

// addEntries makes the entries of the new menu, and ticks the current one.
void addSubMenu (CBuryPopupMenu& menu, const juce::String& title, void (*addEntries) (CBuryPopupMenu&, int), int current,
                 const juce::String& shortcut = {})
{
    CBuryPopupMenu subMenu;
    addEntries (subMenu, current);
    menu.addSubMenu (title, subMenu, shortcut);
}
}

ChartMenus::ChartMenus (QZ_KChart& owner)
    : chart (owner), indicatorMenu (chart.getPricePane(), chart.getIndicators(), chart.getChooser(), chart.getTitle().getLegend())
{
}

// The buttons that aren't named here have no menu.
void ChartMenus::fillButtonMenu (ChartButton button, CBuryPopupMenu& menu)
{
    if (button == ChartButton::paneCount)
        addPaneCounts (menu, (int) chart.getIndicators().getPanes().size());
    else if (button == ChartButton::adjustMode)
        addAdjustModes (menu, chart.getData().getAdjustMode());
    else if (button == ChartButton::overlay)
    {
        menu.addItem (overlaySecurity, "叠加指定品种"_s);
        addRemovalOfOverlays (menu, chart.getPricePane().getOverlayLegend());
    }
}

// For the buttons without a menu.
void ChartMenus::chartButtonClicked (ChartButton button)
{
    if (button == ChartButton::indicatorParams)
        indicatorMenu.editParameters (chart.getIndicators().getMainNames());
    else if (button == ChartButton::drawLines)
        chart.openDrawingTools();
    else if (button == ChartButton::myStock)
        changeMyStock (chart.getTitle().isInMyStock() ? GroupChange::remove : GroupChange::add);
}

void ChartMenus::indexChosen (const juce::String& code) { chart.setStockCode (code); }

bool ChartMenus::changeMyStock (GroupChange change) { return changeGroup ({ chart.getStockCode() }, GroupName (getMyStockGroupName()), change); }

// Adds shares to a watch list or removes them, and tells the user. False: the program has no watch lists.
bool ChartMenus::changeGroup (const juce::StringArray& codes, const GroupName& group, GroupChange change)
{
    const juce::Component::SafePointer<QZ_KChart> alive (&chart);
    const auto result = changeGroupOf (chart, codes, group, change);
    if (alive == nullptr)                                // the user may have left the page while he was told
        return true;
    if (result == WatchListResult::noGroup)
        return false;
    chart.getTitle().refreshMyStock();
    const bool wasThereBefore = result == WatchListResult::present;
    if (wasThereBefore && change == GroupChange::add)    // then, too, the user reads 已添加自选股
        reportGroupChange (chart, WatchListResult::done, change, groupIsFull);
    return true;
}

// What a right click offers. Small charts have fewer entries, and an index has neither a company nor adjusted prices.
void ChartMenus::fillContextMenu (CBuryPopupMenu& menu, bool onCandles)
{
    const auto& data = chart.getData();
    const bool isFull = chart.isFull(), isIndex = data.getSecurity().isIndex();
    if (isFull)
        menu.addItemWithKey (minuteView, "分时走势"_s, "Enter,F5");
    if (! isIndex)
        menu.addItemWithKey (companyData, "公司资料"_s, "F10");
    if (! menu.isEmpty())
        menu.addSeparator();
    groupMenus = {};
    groupMenus.addTo (menu, "加入自选"_s, addToGroup, { chart.getStockCode() }, GroupChange::add);
    groupMenus.addTo (menu, "删除自选"_s, removeFromGroup, { chart.getStockCode() }, GroupChange::remove);

    const bool canAskForSecurity = getWatchLists().showStockSelectDialog != nullptr;
    if (isFull && canAskForSecurity)
    {
        CBuryPopupMenu overlayMenu;
        fillButtonMenu (ChartButton::overlay, overlayMenu);
        menu.addSubMenu ("叠加品种"_s, overlayMenu);
    }
    if (data.getPeriod() == dayBars && ! isIndex)
        addSubMenu (menu, "除复权"_s, addAdjustModes, data.getAdjustMode());
    if (isFull)
        addSubMenu (menu, "图形组合"_s, addPaneCounts, (int) chart.getIndicators().getPanes().size());
    addSubMenu (menu, "周期选择"_s, addPeriods, data.getPeriod(), "F8");
    addSubMenu (menu, "坐标选择"_s, addCoordinateTypes, chart.getPricePane().getPriceAxis().getCoordinateType());
    if (isFull && onCandles)
    {
        menu.addSeparator();
        menu.addItem (drawLines, "画线分析"_s);
        menu.addItem (candleStyle, "K线风格"_s);
    }
    if (isFull)
        indicatorMenu.addSubMenus (menu);
}

// For a right click: the menu of the drawing or the indicator's line that is selected there, else that of the chart.
void ChartMenus::showAt (juce::Point<int> position)
{
    const int pane = chart.getPanes().findPane (position);
    if (chart.getStockCode().isEmpty() || pane == ChartPanes::none)
        return;
    auto* drawings = chart.getPricePane().getDrawings();
    const bool isDrawingSelected = drawings != nullptr && drawings->hasSelectedLine();
    if (isDrawingSelected && pane == ChartPanes::candles)
        return drawings->showContextMenu();

    CBuryPopupMenu menu (&chart);
    indicatorMenu.setPane (pane);
    if (chart.isFull() && indicatorMenu.isLineSelected())
        indicatorMenu.addActions (menu);
    else
        fillContextMenu (menu, pane == ChartPanes::candles);
    menu.showAsync ({}, chart, [this] (QZ_KChart&, int id)
    {
        if (id != 0)
            choose (id);
    });
}

// Does what the entry says, whether it was in the menu of the right button or in that of a title button.
void ChartMenus::choose (int id)
{
    auto& pricePane = chart.getPricePane();
    const int numberInFamily = id % familySize;
    if (id == minuteView)
        chart.openSecurity();
    else if (id == companyData)
        chart.openCompanyData();
    else if (id == drawLines)
        chart.openDrawingTools();
    else if (id == candleStyle)
        askStyles();
    else if (id == overlaySecurity)
        pricePane.chooseOverlaySecurity();
    else if (isIn (id, adjustModes))
        chart.setAdjustMode (numberInFamily);
    else if (isIn (id, paneCounts))
        chart.setPaneCount (numberInFamily);
    else if (isIn (id, periods))
        chart.selectPeriod (numberInFamily);
    else if (isIn (id, coordinateTypes))
        pricePane.setCoordinateType (numberInFamily);
    else if (isIn (id, removeOverlay))
        pricePane.removeOverlaySecurity (numberInFamily);
    else if (const auto choice = groupMenus.find (id))
        changeGroup (choice->codes, choice->group, choice->change);
    else
        indicatorMenu.choose (id);
}

void ChartMenus::askStyles()
{
    const juce::Component::SafePointer<QZ_KChart> alive (&chart);
    if (const auto styles = askCandleStyles (chart.getPricePane().getCandleStyles()); alive != nullptr && styles)
        chart.setCandleStyles (*styles);
}
