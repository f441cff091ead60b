#include "K_Chart/page/ChartMenus.h"

#include <span>

#include "K_Chart/drawing/LineManager.h"
#include "K_Chart/page/KChart.h"
#include "K_Chart/pane/CandleStyle.h"
#include "constants/Labels.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Bubble.h"

namespace
{
// The id of an entry in a list is that of the list plus the number of the entry: periods + 2 is the third period.
enum Id
{
    minuteView = 1, companyData = 2, drawLines = 10, candleStyle = 11, overlaySecurity = 15,
    adjustModes = 300, paneCounts = 400, periods = 500, coordinateTypes = 1200, addToGroup = 1300, removeFromGroup = 1400,
    removeOverlay = 1600, removeAllOverlays = removeOverlay + CK_MainBlock::allOverlays, removeFirstOverlay
};
int getNumberInList (int id) { return id % 100; }        // 2 for periods + 2
int getList (int id) { return id - getNumberInList (id); }                       // periods for periods + 2

constexpr ConstantText adjustModeNames[] { "除权", "前复权", "后复权" };
constexpr ConstantText paneCountNames[] { "一图", "二图", "三图", "四图", "五图", "六图", "七图", "八图", "九图" };
constexpr ConstantText coordinateNames[] { "数值坐标", "百分比坐标", "对数坐标" };
constexpr const char* adjustModeKeys[] { "Ctrl+N", "Ctrl+V", "Ctrl+B" };
constexpr const char* paneCountKeys[] { "Alt+1", "Alt+2", "Alt+3", "Alt+4", "Alt+5", "Alt+6", "Alt+7", "Alt+8", "Alt+9" };

// A list of entries of which one is ticked. In some lists, each entry has a key, too.
struct Choices { Id listId; std::span<const ConstantText> names {}; std::span<const char* const> keys {}; int firstNumber = 0; };
constexpr Choices adjustModeChoices { adjustModes, adjustModeNames, adjustModeKeys };
constexpr Choices paneCountChoices { paneCounts, paneCountNames, paneCountKeys };
constexpr Choices periodChoices { periods, KlinePeriodNames };
constexpr Choices coordinateChoices { .listId = coordinateTypes, .names = coordinateNames, .firstNumber = valueScale };

// Adds the entries of a list. The id of each entry tells the list and the number of the entry there.
void addChoices (PopupMenu& menu, const Choices& choices, int tickedNumber)
{
    for (size_t i = 0; i < choices.names.size(); ++i)
    {
        const int number = choices.firstNumber + (int) i;
        const juce::String key = choices.keys.empty() ? "" : choices.keys[i];
        menu.addItemWithKey (choices.listId + number, choices.names[i], key, number == tickedNumber);
    }
}

void addSubMenu (PopupMenu& menu, const juce::String& title, const Choices& choices, int tickedNumber, const juce::String& shortcut = {})
{
    PopupMenu subMenu;
    addChoices (subMenu, choices, tickedNumber);
    menu.addSubMenu (title, subMenu, shortcut);
}
}

ChartMenus::ChartMenus (QZ_KChart& owner) : chart (owner), indicatorMenu (chart.getPricePane(), chart.getIndicators(), chart.getChooser()) {}

// The menu that opens from a button above the chart. Buttons that aren't named here have none.
void ChartMenus::fillButtonMenu (ChartButton button, PopupMenu& menu)
{
    if (button == ChartButton::paneCount)
        addChoices (menu, paneCountChoices, (int) chart.getIndicators().getPanes().size());
    else if (button == ChartButton::adjustMode)
        addChoices (menu, adjustModeChoices, chart.getData().getAdjustMode());
    else if (button == ChartButton::overlay)
    {
        menu.addItem (overlaySecurity, "叠加指定品种"_s);
        juce::StringArray names;
        for (const auto& security : chart.getPricePane().getOverlayLegend())
            names.add (security.name);
        addRemovalOfOverlays (menu, names, removeAllOverlays, removeFirstOverlay);
    }
}

// What a click on a button above the chart does at once. Buttons that aren't named here open a menu.
void ChartMenus::chartButtonClicked (ChartButton button)
{
    if (button == ChartButton::indicatorParams)
        indicatorMenu.editParameters (chart.getIndicators().getNamesOverCandles());
    else if (button == ChartButton::drawLines)
        chart.openDrawingTools();
    else if (button == ChartButton::myStock)
        changeMyStock (chart.getTitle().isInMyStock() ? GroupChange::remove : GroupChange::add);
}

void ChartMenus::indexChosen (const juce::String& code) { chart.setStockCode (code); }
bool ChartMenus::changeMyStock (GroupChange change) { return changeGroup ({ chart.getStockCode() }, getDefaultGroup(), change); }

// Adds shares to a watch list, or removes them, and tells the user so. His watch lists name the shares that he follows.
// Returns false if there is no such list, or if a share to remove isn't in the list.
bool ChartMenus::changeGroup (const juce::StringArray& codes, const GroupName& group, GroupChange change)
{
    // The user may leave the page with the chart while he reads a message.
    const juce::Component::SafePointer<QZ_KChart> openChart (&chart);
    const auto result = changeGroupAndReport (chart, codes, group, change);

    // `noGroup` means that the list doesn't exist, and also that a share to remove isn't in the list.
    if (result == WatchListResult::noGroup)
        return false;
    if (openChart == nullptr)
        return true;

    // A button above the chart offers to add the chart's share to the main watch list or, if the share is in the list,
    // to remove it. The button must show what it offers now.
    chart.getTitle().refreshMyStockButton();

    // If a share to add was in the list already, changeGroupAndReport() has said nothing.
    const bool wasAlreadyInList = change == GroupChange::add && result == WatchListResult::present;
    if (wasAlreadyInList)
        showBubbleOver (chart, "已添加自选股"_s);
    return true;
}

// What a right click offers for the chart. Small charts have fewer entries.
void ChartMenus::fillContextMenu (PopupMenu& menu, bool isOnCandles)
{
    if (chart.isFullChart())
        menu.addItemWithKey (minuteView, "分时走势"_s, "Enter,F5");
    if (! chart.getData().getSecurity().isIndex())       // an index has no company
        menu.addItemWithKey (companyData, "公司资料"_s, "F10");
    if (! menu.isEmpty())
        menu.addSeparator();

    groupMenus = {};
    groupMenus.addTo (menu, "加入自选"_s, addToGroup, { chart.getStockCode() }, GroupChange::add);
    groupMenus.addTo (menu, "删除自选"_s, removeFromGroup, { chart.getStockCode() }, GroupChange::remove);
    addDisplayMenus (menu);
    if (! chart.isFullChart())
        return;

    if (isOnCandles)
    {
        menu.addSeparator();
        menu.addItem (drawLines, "画线分析"_s);
        menu.addItem (candleStyle, "K线风格"_s);
    }
    indicatorMenu.addSubMenus (menu);
}

// Adds sub-menus for what the chart shows, and how. Only daily prices of shares can be adjusted for dividends.
void ChartMenus::addDisplayMenus (PopupMenu& menu)
{
    const auto& data = chart.getData();
    const bool canAskForSecurity = getWatchLists().showStockSelectDialog != nullptr;
    if (chart.isFullChart() && canAskForSecurity)
    {
        PopupMenu overlayMenu;
        fillButtonMenu (ChartButton::overlay, overlayMenu);
        menu.addSubMenu ("叠加品种"_s, overlayMenu);
    }
    if (data.getPeriod() == dayBars && ! data.getSecurity().isIndex())
        addSubMenu (menu, "除复权"_s, adjustModeChoices, data.getAdjustMode());
    if (chart.isFullChart())
        addSubMenu (menu, "图形组合"_s, paneCountChoices, (int) chart.getIndicators().getPanes().size());
    addSubMenu (menu, "周期选择"_s, periodChoices, data.getPeriod(), "F8");
    addSubMenu (menu, "坐标选择"_s, coordinateChoices, chart.getPricePane().getPriceAxis().getCoordinateType());
}

// Opens the menu for a right click on the chart. The menu is about the selected drawing or indicator in the clicked
// pane or, if none is selected, about the chart.
void ChartMenus::showAt (juce::Point<int> position)
{
    // One pane has the candles, which show the prices. The panes below have indicators. Elsewhere, there is no menu.
    const int pane = chart.getPaneLayout().findPane (position);
    if (chart.getStockCode().isEmpty() || pane == ChartPanes::none)
        return;

    // Users draw only over the candles. The drawings have a menu of their own.
    auto* drawings = chart.getPricePane().getDrawings();
    const bool isDrawingSelected = drawings != nullptr && drawings->hasSelectedLine();
    if (isDrawingSelected && pane == ChartPanes::candles)
        return drawings->showContextMenu();

    // In small charts, users can't change indicators, so the menu is always about the chart.
    PopupMenu menu (&chart);
    indicatorMenu.setPane (pane);
    const bool isAboutIndicator = chart.isFullChart() && indicatorMenu.isLineSelected();
    if (isAboutIndicator)
        indicatorMenu.addActions (menu);
    else
        fillContextMenu (menu, pane == ChartPanes::candles);

    // The id is 0 if the user closes the menu without a choice.
    menu.showAsync ({}, chart, [this] (QZ_KChart&, int id)
    {
        if (id != 0)
            choose (id);
    });
}

// Does what the chosen entry of a menu says. The menu has opened after a right click on the chart, or from a button.
void ChartMenus::choose (int id)
{
    // Some entries add the share on the chart to one of the user's lists of shares, or remove it from there.
    if (const auto watchList = groupMenus.find (id))
    {
        changeGroup (watchList->codes, watchList->group, watchList->change);
        return;
    }

    // Entries that aren't named here belong to a list, such as that of the periods, or to the menu of the indicators.
    switch (id)
    {
        case minuteView:      return chart.openMinuteView();
        case companyData:     return chart.openCompanyData();
        case drawLines:       return chart.openDrawingTools();
        case candleStyle:     return askStyles();
        case overlaySecurity: return chart.getPricePane().chooseOverlaySecurity();
        default:              return chooseFromList (id);
    }
}

// Does what an entry of a list says, for instance shows the chosen period. All other entries belong to the menu of the indicators.
void ChartMenus::chooseFromList (int id)
{
    const int number = getNumberInList (id);
    switch (getList (id))
    {
        case adjustModes:     return chart.setAdjustMode (number);
        case paneCounts:      return chart.setPaneCount (number);
        case periods:         return chart.selectPeriod (number);
        case coordinateTypes: return chart.getPricePane().setCoordinateType (number);
        case removeOverlay:   return chart.getPricePane().removeOverlaySecurity (number);
        default:              return indicatorMenu.choose (id);
    }
}

// Asks the user how candles shall look. He may have left the page before he answers.
void ChartMenus::askStyles()
{
    const juce::Component::SafePointer<QZ_KChart> alive (&chart);
    const auto styles = askCandleStyles (chart.getPricePane().getCandleStyles());
    if (alive != nullptr && styles)
        chart.setCandleStyles (*styles);
}
