// What keys, mouse, buttons and menus of the minute chart do.
#include "minute/MinuteView.h"

#include "QZ_Common/UsageRecords.h"
#include "shell/framework/BaseContent.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Dialogs.h"
#include "widgets/DoubleClicks.h"

namespace
{
enum MenuId
{
    firstDays = 1, overlayChooser = 6, firstIndicator = 8, kLine = 15, companyData = 16,
    removeAllOverlays = 700, removeFirstOverlay = 701, firstAdd = 1300, firstRemove = 1400
};
constexpr const char* dayTexts[] = { "当日分时图", "最近二日", "最近三日", "最近四日", "最近五日" };

// Index tabs are named by short codes, which shares of the other market have too.
constexpr const char* indexTabs[] = { "SH000001", "SH000300", "SH000016", "SZ399001", "SZ399005", "SZ399006", "SZ399106" };

// A click on a chart beside a list gives the chart the keys. Most of them still mean the list: it opens its share so that Page Up and Page
// Down lead to the neighbours there. True: the list has used the key.
bool isTakenByListInUse (const MinuteView& chart, const juce::KeyPress& key)
{
    auto* list = BaseContent::getPartWithKeyboard();
    return list != nullptr && ! list->isParentOf (&chart) && list->dispatchToActive (key);
}

juce::String withoutMarket (const juce::String& code) { return code.substring (2); }     // 000001 for SH000001
}

//======================================================================================================================
bool MinuteView::keyPressed (const juce::KeyPress& key)
{
    using juce::KeyPress;
    const auto modifiers = key.getModifiers();
    const int keyCode = key.getKeyCode();

    if (modifiers == juce::ModifierKeys::altModifier && keyCode >= '1' && keyCode <= '5')        // so many days
    {
        setDays (keyCode - '0');
        return true;
    }
    if (modifiers.isAnyModifierKeyDown())
        return false;

    if (key == KeyPress::escapeKey && isCrossHairOn())
        showCrossHair (false);
    else if (key == KeyPress::leftKey || key == KeyPress::rightKey)
        stepCrossHair (key == KeyPress::leftKey ? -1 : 1);
    else if (isLite && isTakenByListInUse (*this, key))
        return true;
    else if (key == KeyPress::returnKey || key == KeyPress::F5Key)
        isLite ? openFullChart() : openKLine();
    else if (key == KeyPress::insertKey && isOffered (getWatchLists().addStocks))
        changeGroup ({ getStockCode() }, GroupName (getMyStockGroupName()), GroupChange::add);
    else if (key == KeyPress::deleteKey && isOffered (getWatchLists().removeStocks))
        changeGroup ({ getStockCode() }, GroupName (getMyStockGroupName()), GroupChange::remove);
    else if (isLite)                                     // the other keys belong to the full form
        return false;
    else if (key == KeyPress::pageUpKey || key == KeyPress::pageDownKey)
        stepSecurity (key == KeyPress::pageUpKey ? -1 : 1);
    else if (key == KeyPress::upKey || key == KeyPress::downKey)
        stepDays (key == KeyPress::upKey ? -1 : 1);
    else if (key == KeyPress::F10Key && ! data.getInfo().isIndex())
        openStockDetail (StockView::companyData);
    else
        return false;
    return true;
}

// Shows the next share of the list that this one came from (1), or the one before it (-1).
void MinuteView::stepSecurity (int step)
{
    const auto neighbour = getNeighbourStock (params, step);
    if (neighbour.isNotEmpty())
        setStockCode (neighbour);
}

// Shows the K-line chart of the security in place of this one.
void MinuteView::openKLine (std::optional<int> period)
{
    if (getStockCode().isNotEmpty())
        openStockDetail (StockView::kLine, {}, period ? makeKChartParams (*period, {}) : juce::var());
}

// From a small chart beside a list to the page of its security.
void MinuteView::openFullChart()
{
    if (getStockCode().isNotEmpty())
        openStockMinute ({ .sender = getComponentName(), .params = params });
}

// The user chose a tab: a period of the K-line chart in the full form, or an index in a small one.
void MinuteView::tabChanged (const TabEvent& tab)
{
    if (tab.id.isEmpty())
        return;
    if (&tab.bar == periodTabs.get())
    {
        if (tab.index > 0)                               // the first tab is this chart, and the periods come after it
            openKLine (tab.index - 1);
        return;
    }
    for (const juce::String code : indexTabs)
        if (withoutMarket (code) == tab.id)
            setStockCode (code);
    if (getGroupName() == "全景图"_s)                       // clicks on this page are counted
    {
        reportElementClick ({ .page = "pc首页"_s, .element = tab.text, .firstModule = "全景图"_s, .secondModule = "功能点击"_s });
        reportPageView (tab.text);
    }
}

// Turns on the tab of the index on show. While a security from a list is shown, none is on.
void MinuteView::showIndexTab()
{
    if (tabBar == nullptr)
        return;
    tabBar->turnOffCurrentTab();
    if (std::ranges::any_of (indexTabs, [this] (const char* code) { return getStockCode() == code; }))
        tabBar->selectTabByName (withoutMarket (getStockCode()));
}

//======================================================================================================================
void MinuteView::mouseMove (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (this).getPosition();
    if (position == lastMousePosition)                   // the toolkit also reports a mouse that rests
        return;
    lastMousePosition = position;
    isHoverSetByKeys = false;
    showHoverAt (position);
}

// Shows the time and the value at this point on the axes, and moves the cross-hair there.
void MinuteView::showHoverAt (juce::Point<int> position, int64_t time)
{
    hoveredPoint = position;
    timeAxis.showHoverAt (position.x - timeAxis.getX(), time);
    if (pricePane.getBounds().contains (position))
        pricePane.showValuesAt (position.y - pricePane.getY());
    else
        pricePane.hideValues();
    for (auto& pane : subPanes)
        if (pane->getBounds().contains (position))
            pane->showValueAt (position.y - pane->getY());
        else
            pane->hideCursorValue();
    crossStar.setPosition ((position - crossStar.getPosition()).toFloat());
}

// Moves the cross-hair to a point of the price line. The axis shows its exact price, since a pixel stands for several.
void MinuteView::showPoint (const MainBlock::LinePoint& point)
{
    showHoverAt (point.position + pricePane.getPosition(), point.time);
    pricePane.showPrice (point.price);
}

// The chart has changed under the cross-hair: there are new minutes, or its scale or size is another.
void MinuteView::refreshHover()
{
    const auto time = timeAxis.getHoverTime();
    if (! hoveredPoint)                                  // the mouse has left the chart: the cross-hair stays on its minute
    {
        if (const double x = timeAxis.xOfTime (time); x >= 0)
            crossStar.setX ((float) x - axisWidth);
        return;
    }
    if (isHoverSetByKeys)                                // and also when keys have put it there
        if (const auto point = pricePane.pointAtTime (time))
            return showPoint (*point);
    showHoverAt (*hoveredPoint);                         // under the mouse, it stays where it is, and another minute may stand there now
}

void MinuteView::mouseExit (const juce::MouseEvent&) { hideHover(); }

// Hides the values at the axes. The cross-hair stays.
void MinuteView::hideHover()
{
    hoveredPoint.reset();
    pricePane.hideValues();
    timeAxis.hideHover();
    for (auto& pane : subPanes)
        pane->hideCursorValue();
}

void MinuteView::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (event.mods.isLeftButtonDown() && ! isThirdClick (event))
        showCrossHair (! isCrossHairOn());
}

void MinuteView::mouseUp (const juce::MouseEvent& event)
{
    if (! isLite && event.mods.isRightButtonDown() && ! event.mods.isLeftButtonDown())
        showContextMenu();
}

// The wheel scrolls the column that the chart stands in. Elsewhere it shows the next share of the list.
void MinuteView::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    if (event.mods.isAnyMouseButtonDown())
        return;                                          // a finger slipped onto the wheel
    if (isInScrollingColumn)
        BaseComponent::mouseWheelMove (event, wheel);
    else if (! isLite && wheel.deltaY != 0 && ! wheel.isInertial)
        stepSecurity (wheel.deltaY < 0 ? 1 : -1);
}

// Moves the cross-hair a minute to the right (1) or left (-1). When it is off, it appears at the first or the last minute.
void MinuteView::stepCrossHair (int step)
{
    if (isVisible() && ! hasKeyboardFocus (true))
        grabKeyboardFocus();                             // the next keys go to the chart, too

    const bool beginsAtLastMinute = step < 0;
    const auto point = isCrossHairOn() ? pricePane.stepCursor (timeAxis.getHoverTime(), step) : pricePane.edgeCursor (beginsAtLastMinute);
    if (! point)
        return;
    isHoverSetByKeys = true;
    showPoint (*point);
    if (! isCrossHairOn())
        showCrossHair (true);
}

//======================================================================================================================
// Turns 分时冲关 on or off. How long it is on is recorded.
void MinuteView::toggleBreakthrough()
{
    auto* usage = UsageRecords::getInstance();
    if (isBreakthroughOn())
    {
        wantsBreakthrough = false;
        minDataChanged();
        saveArchive();
        usage->leaveAllPages();
    }
    else if (showIndicator (breakthroughIndicator))
    {
        usage->enterPage ("分时冲关"_s);
        usage->recordStockOnShow ({ data.getCode(), data.getName() });
    }
}

void MinuteView::toggleMyStock()
{
    const GroupName group (getMyStockGroupName());
    const bool isMyStock = getWatchLists().isInGroup (getStockCode(), group);
    changeGroup ({ getStockCode() }, group, isMyStock ? GroupChange::remove : GroupChange::add);
}

// Adds the securities to a watch list, or removes them. A dialog may ask first, and the chart may be gone after it.
void MinuteView::changeGroup (const juce::StringArray& codes, const GroupName& group, GroupChange change)
{
    const juce::Component::SafePointer<MinuteView> self (this);
    if (changeGroupAndReport (*this, codes, group, change) == WatchListResult::done && self != nullptr)
        refreshMyStockButton();
}

//======================================================================================================================
// Asks the user which security to lay over the price line.
void MinuteView::chooseOverlay()
{
    if (pricePane.getNumOverlays() == MainBlock::maxOverlays)
        return showPrompt ("为不影响浏览效果，最多叠加三种产品"_s);

    const juce::Component::SafePointer<MinuteView> self (this);
    const auto chosen = getWatchLists().showStockSelectDialog();
    if (self == nullptr || chosen.code.isEmpty())
        return;
    if (pricePane.hasOverlay (chosen.code))
        showPrompt (chosen.code + "已经叠加,请重新选择叠加产品"_s);
    else
        addOverlay (chosen.code);
}

// False: it is the chart's own security, it lies there already, or there are as many as the chart takes.
bool MinuteView::addOverlay (const juce::String& code)
{
    if (code.equalsIgnoreCase (getStockCode()) || pricePane.hasOverlay (code) || pricePane.getNumOverlays() == MainBlock::maxOverlays)
        return false;
    pricePane.addOverlay (code);
    if (titleButtons != nullptr)
        titleButtons->setOverlayButtonOn (true);
    return true;
}

// Entries to lay another security over the price line, and to remove those that are there: one, or one of several.
void MinuteView::fillOverlayMenu (PopupMenu& menu) const
{
    if (isOffered (getWatchLists().showStockSelectDialog))
        menu.addItem (overlayChooser, "叠加指定品种"_s);
    const auto names = pricePane.getOverlayNames();
    if (names.size() == 1)
        menu.addItem (removeAllOverlays, "删除叠加品种"_s);
    if (names.size() < 2)
        return;

    PopupMenu removal;
    removal.addItem (removeAllOverlays, "删除全部品种"_s);
    removal.addSeparator();
    for (int i = 0; i < names.size(); ++i)
        removal.addItem (removeFirstOverlay + i, names[i]);
    menu.addSubMenu ("删除叠加品种"_s, removal);
}

void MinuteView::showOverlayMenu (juce::Component& button)
{
    PopupMenu menu (this);
    fillOverlayMenu (menu);
    menu.showAsync (juce::PopupMenu::Options().withTargetComponent (button), *this, [] (MinuteView& self, int id) { self.menuItemChosen (id); });
}

void MinuteView::showContextMenu()
{
    PopupMenu menu (this);
    menu.addItemWithKey (kLine, "K线"_s, "Enter,F5");
    if (! data.getInfo().isIndex())
        menu.addItemWithKey (companyData, "公司资料"_s, "F10");
    menu.addSeparator();

    groupMenus = {};
    if (const auto& watchLists = getWatchLists(); watchLists.addStocks && watchLists.removeStocks)
    {
        groupMenus.addTo (menu, "加入自选"_s, firstAdd, { getStockCode() }, GroupChange::add);
        groupMenus.addTo (menu, "删除自选"_s, firstRemove, { getStockCode() }, GroupChange::remove);
        menu.addSeparator();
    }

    PopupMenu days;
    for (int i = 0; i < MinuteData::maxDays; ++i)
    {
        const bool isOn = data.getAvailableDays() == i + 1 && data.isShowingLiveDay();
        days.addItemWithKey (firstDays + i, juce::String::fromUTF8 (dayTexts[i]), "Alt+" + juce::String (i + 1), isOn);
        if (i == 0)
            days.addSeparator();
    }
    menu.addSubMenu ("多日分时图"_s, days);

    PopupMenu indicators;
    int indicatorId = firstIndicator;
    for (const auto& [name, caption, code] : minuteIndicators)
    {
        const bool isOn = juce::String (name) == breakthroughIndicator ? isBreakthroughOn() : getSubIndicator() == name;
        if (isIndicatorListed (name))
            indicators.addItem (indicatorId, juce::String::fromUTF8 (caption), true, isOn);
        ++indicatorId;                                   // also for one that isn't listed: the id is its place in the table
    }
    menu.addSubMenu ("分时指标"_s, indicators);

    if (isOffered (getWatchLists().showStockSelectDialog) || pricePane.getNumOverlays() > 0)
    {
        PopupMenu overlays;
        fillOverlayMenu (overlays);
        menu.addSubMenu ("叠加品种"_s, overlays);
    }
    menu.showAsync ({}, *this, [] (MinuteView& self, int id) { self.menuItemChosen (id); });
}

// Does what the chosen entry of the context menu or of the overlay menu says.
void MinuteView::menuItemChosen (int id)
{
    const auto isOneOf = [id] (int firstId, int count) { return id >= firstId && id < firstId + count; };
    const juce::Component::SafePointer<MinuteView> self (this);                  // the chart may go while an entry's dialog is open
    if (isOneOf (firstDays, MinuteData::maxDays))
        setDays (id - firstDays + 1);
    else if (id == overlayChooser)
        chooseOverlay();
    else if (isOneOf (firstIndicator, (int) std::size (minuteIndicators)))
    {
        if (const juce::String name = minuteIndicators[id - firstIndicator].name; name == breakthroughIndicator)
            toggleBreakthrough();
        else
            showIndicator (name);
    }
    else if (id == kLine)
        openKLine();
    else if (id == companyData)
        openStockDetail (StockView::companyData);
    else if (const auto choice = groupMenus.find (id))
        changeGroup (choice->codes, choice->group, choice->change);
    else if (id == removeAllOverlays)
        pricePane.removeAllOverlays();
    else if (isOneOf (removeFirstOverlay, MainBlock::maxOverlays))
        pricePane.removeOverlay (id - removeFirstOverlay + 1);

    if (self == nullptr)
        return;
    if (titleButtons != nullptr)
        titleButtons->setOverlayButtonOn (pricePane.getNumOverlays() > 0);
    refreshHover();
    refreshLegends();
}
