// The chart's menus and what their entries do.
#include "K_Chart/drawing/DrawTools.h"
#include "K_Chart/page/ChartMenus.h"
#include "K_Chart/page/KChart.h"
#include "K_Chart/pane/CandleStyle.h"
#include "K_Chart/series/BarPeriods.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Bubble.h"
#include "widgets/Dialogs.h"

namespace
{
juce::StringArray getOverlayNames (const CK_MainBlock& pane)
{
    juce::StringArray names;
    for (const auto& overlay : pane.getOverlayLegend())
        names.add (overlay.name);
    return names;
}
}

// ---------------------------------------------------------------------------------------------------------------------
// Watch lists

bool QZ_KChart::isInMyStock() const
{
    const auto& lists = getWatchLists();
    return lists.isInGroup != nullptr && lists.isInGroup (getStockCode(), GroupName (getMyStockGroupName()));
}

void QZ_KChart::refreshMyStock()
{
    if (titleButtons != nullptr)
        titleButtons->setMyStockState (isInMyStock());
}

bool QZ_KChart::changeGroup (const GroupName& group, bool add)
{
    const SafePointer<QZ_KChart> alive (this);
    const auto result = changeGroupOf (*this, { getStockCode() }, group, add);
    if (alive == nullptr || result == WatchListResult::noGroup)
        return alive == nullptr;
    refreshMyStock();
    if (add && result == WatchListResult::present)
        reportGroupChange (*this, WatchListResult::done, add, groupIsFull);
    return true;
}

void QZ_KChart::addWatchListMenus (CBuryPopupMenu& menu)
{
    groupMenus = {};
    groupMenus.addTo (menu, "加入自选"_s, chartMenu::addToGroup, { getStockCode() }, true);
    groupMenus.addTo (menu, "删除自选"_s, chartMenu::removeFromGroup, { getStockCode() }, false);
}

// ---------------------------------------------------------------------------------------------------------------------
// Menus

void QZ_KChart::fillButtonMenu (ChartButton button, CBuryPopupMenu& menu)
{
    if (button == ChartButton::paneCount)
        chartMenu::addPaneCounts (menu, paneLayout.getCount());
    else if (button == ChartButton::adjustMode)
        chartMenu::addAdjustModes (menu, getData().getAdjustMode());
    else if (button == ChartButton::overlay)
    {
        menu.addItem (chartMenu::overlaySecurity, "叠加指定品种"_s);
        chartMenu::addOverlays (menu, getOverlayNames (pricePane));
    }
}

void QZ_KChart::chartButtonClicked (ChartButton button)
{
    if (button == ChartButton::indicatorParams)
        editParameters (indicators.getMainNames());
    else if (button == ChartButton::drawLines)
        openDrawingTools();
    else if (button == ChartButton::myStock)
        changeGroup (GroupName (getMyStockGroupName()), ! isInMyStock());
}

void QZ_KChart::openDrawingTools()
{
    constexpr int belowNewsMarks = 18;
    if (auto* drawings = pricePane.getDrawings())
        CDrawLineTools::getInstance()->openOver (*this, *drawings, pricePane.getPosition().translated (0, belowNewsMarks));
    keepKeyboard();
}

void QZ_KChart::buildContextMenu (CBuryPopupMenu& menu, juce::Point<int> position)
{
    const auto& data = pricePane.getData();
    const bool isIndex = data.getSecurity().isIndex();
    if (! isLite)
        chartMenu::addItem (menu, chartMenu::minuteView, "分时走势"_s, "Enter,F5");
    if (! isIndex)
        chartMenu::addItem (menu, chartMenu::companyData, "公司资料"_s, "F10");
    if (! menu.isEmpty())
        menu.addSeparator();
    addWatchListMenus (menu);

    const auto addSubMenu = [&menu] (const juce::String& text, const auto& fill, int current, const juce::String& shortcut = {})
    {
        CBuryPopupMenu subMenu;
        fill (subMenu, current);
        menu.addSubMenu (text, subMenu, shortcut);
    };
    if (! isLite && getWatchLists().showStockSelectDialog != nullptr)
    {
        CBuryPopupMenu overlays;
        fillButtonMenu (ChartButton::overlay, overlays);
        menu.addSubMenu ("叠加品种"_s, overlays);
    }
    if (data.getPeriod() == dayBars && ! isIndex)
        addSubMenu ("除复权"_s, chartMenu::addAdjustModes, data.getAdjustMode());
    if (! isLite)
        addSubMenu ("图形组合"_s, chartMenu::addPaneCounts, paneLayout.getCount());
    addSubMenu ("周期选择"_s, chartMenu::addPeriods, data.getPeriod(), "F8");
    addSubMenu ("坐标选择"_s, chartMenu::addCoordinateTypes, pricePane.getPriceAxis().getCoordinateType());
    if (! isLite && isOnPricePane (position))
    {
        menu.addSeparator();
        menu.addItem (chartMenu::drawLines, "画线分析"_s);
        menu.addItem (chartMenu::candleStyle, "K线风格"_s);
    }
    if (! isLite)
        addIndicatorMenus (menu);
}

void QZ_KChart::showContextMenu (juce::Point<int> position)
{
    if (getStockCode().isEmpty() || ! juce::Range<int> (paneArea).contains (position.y))
        return;
    CBuryPopupMenu menu (this);
    menuPane = isOnPricePane (position) ? -1 : findPane (position);
    if (menuPane < -1)
        return;
    if (! isLite && isMenuLineSelected())
        addIndicatorActions (menu);
    else
        buildContextMenu (menu, position);
    menu.showAsync ({}, [alive = SafePointer<QZ_KChart> (this)] (int id)
    {
        if (alive != nullptr && id != 0)
            alive->menuItemChosen (id);
    });
}

void QZ_KChart::menuItemChosen (int id)
{
    using namespace chartMenu;
    const int entry = id % familySize;
    switch (id)
    {
        case minuteView:      return openStockDetail (StockView::minute);
        case companyData:     return isLite ? openStockF10 ({ .sender = getComponentName(), .params = params }) : openStockDetail (StockView::companyData);
        case drawLines:       return openDrawingTools();
        case candleStyle:     return openStyleDialog();
        case overlaySecurity: return pricePane.chooseOverlaySecurity();
        case rangeStatistics: return range->showRangeStatistics();
        case zoomToRange:     return range->zoomToRange();
        default: break;
    }
    if (id == moreIndicators)
        chooseIndicator();
    else if (isIn (id, chartMenu::indicators))
        switchIndicator (menuIndicators[entry]);
    else if (isIn (id, indicatorActions))
        indicatorActionChosen (entry);
    else if (isIn (id, adjustModes))
        setAdjustMode (entry);
    else if (isIn (id, paneCounts))
        setPaneCount (entry);
    else if (isIn (id, periods))
        selectPeriod (entry);
    else if (isIn (id, coordinateTypes))
        pricePane.setCoordinateType (entry);
    else if (isIn (id, overlays))
        pricePane.removeOverlaySecurity (entry);
    else if (const auto choice = groupMenus.find (id))
        changeGroup (choice->group, choice->add);
}

void QZ_KChart::openStyleDialog()
{
    const SafePointer<QZ_KChart> alive (this);
    const auto styles = askCandleStyles (pricePane.getCandleStyles());
    if (alive == nullptr || ! styles)
        return;
    pricePane.setCandleStyles (*styles);
    for (const auto& pane : indicators.getPanes())
        pane->setBarStyles (*styles);
    saveArchive();
}
