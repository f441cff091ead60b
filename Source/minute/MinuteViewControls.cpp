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
    oneDay = 1, fiveDays = 5, idToAddOverlay = 6, firstIndicator = 8, lastIndicator = 12, kLine = 15, companyData = 16,
    idToRemoveAllOverlays = 700, idToRemoveFirstOverlay = 701, idToRemoveLastOverlay = 703, firstAdd = 1300, firstRemove = 1400
};
constexpr const char* dayTexts[] = { "当日分时图", "最近二日", "最近三日", "最近四日", "最近五日" };

// Index tabs are named by short codes, which shares of the other market have too.
constexpr const char* indexTabs[] = { "SH000001", "SH000300", "SH000016", "SZ399001", "SZ399005", "SZ399006", "SZ399106" };

// A click on a small chart beside a list gives the chart the keys, but most keys still mean the list. True: the list has used the key.
bool passToListInUse (const MinuteView& chart, const juce::KeyPress& key)
{
    auto* list = BaseContent::getPartWithKeyboard();
    return list != nullptr && ! list->isParentOf (&chart) && list->dispatchToActive (key);
}

juce::String withoutMarket (const juce::String& code) { return code.substring (2); }     // 000001 for SH000001
}

// Carries out a key that the user has pressed while he works with this chart. Returns false if nobody has used the key.
// Some keys move the cross-hair: two lines that mark one minute and its price.
bool MinuteView::keyPressed (const juce::KeyPress& key)
{
    using juce::KeyPress;
    const auto modifiers = key.getModifiers();
    const int keyCode = key.getKeyCode();

    // Alt and a digit choose how many days the chart shows.
    if (modifiers == juce::ModifierKeys::altModifier && keyCode >= '1' && keyCode <= '5')
    {
        setDays (keyCode - '0');
        return true;
    }

    // The chart has no other keys with Alt, Ctrl or Shift.
    if (modifiers.isAnyModifierKeyDown())
        return false;

    if (key == KeyPress::escapeKey && isCrossHairOn())
        showCrossHair (false);
    else if (key == KeyPress::leftKey)
        stepCrossHair (-1);
    else if (key == KeyPress::rightKey)
        stepCrossHair (1);
    else
    {
        // A small chart may stand beside a list, which gets all other keys first. A key that the list doesn't use may
        // concern the security in the chart, and put it on the user's watch list, for instance.
        const bool isUsedByList = isSmallChart && passToListInUse (*this, key);
        return isUsedByList || handleKeyForSecurity (key);
    }
    return true;
}

// Carries out keys that concern the security in the chart. They open another view of it, change the user's watch list,
// or show another security or number of days. Returns false for any other key.
bool MinuteView::handleKeyForSecurity (const juce::KeyPress& key)
{
    using juce::KeyPress;

    // If the program has no watch lists, `addStocks` and `removeStocks` are null.
    if (key == KeyPress::returnKey || key == KeyPress::F5Key)
        openOtherChart();
    else if (key == KeyPress::insertKey && getWatchLists().addStocks != nullptr)
        changeGroup ({ getStockCode() }, getDefaultGroup(), GroupChange::add);
    else if (key == KeyPress::deleteKey && getWatchLists().removeStocks != nullptr)
        changeGroup ({ getStockCode() }, getDefaultGroup(), GroupChange::remove);
    else if (isSmallChart)
    {
        // The keys below belong to the full chart.
        return false;
    }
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

// Shows the next security (1) or the one before (-1) in the list from which the user came.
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

// Opens the page of the security from a small chart beside a list, and the K-line chart from the full chart.
void MinuteView::openOtherChart()
{
    if (! isSmallChart)
        openKLine();
    else if (getStockCode().isNotEmpty())
        openStockMinute ({ .sender = getComponentName(), .params = params });
}

// Shows what the user has chosen in the tabs above the chart: a stock index, or a chart with candles (K-lines), for instance one a day.
void MinuteView::tabChanged (const TabEvent& tab)
{
    if (tab.id.isEmpty())
        return;
    if (&tab.bar != periodTabs.get())
        return showStockIndexOfTab (tab);
    const bool isOtherChart = tab.index > 0;             // the first tab stands for this chart
    if (isOtherChart)
        openKLine (tab.index - 1);
}

// Shows the stock index of this tab. The usage statistics count clicks on the home page.
void MinuteView::showStockIndexOfTab (const TabEvent& tab)
{
    for (const juce::String code : indexTabs)
        if (withoutMarket (code) == tab.id)
            setStockCode (code);
    const bool isOnHomePage = getPageTitle() == "全景图"_s;
    if (! isOnHomePage)
        return;
    reportElementClick ({ .page = "pc首页"_s, .element = tab.text, .firstModule = "全景图"_s, .secondModule = "功能点击"_s });
    reportPageView (tab.text);
}

// Turns on the tab of the index on show. While a security from a list is shown, no tab is on.
void MinuteView::showIndexTab()
{
    if (tabBar == nullptr)
        return;
    tabBar->turnOffCurrentTab();
    if (std::ranges::any_of (indexTabs, [this] (const char* code) { return getStockCode() == code; }))
        tabBar->selectTabByName (withoutMarket (getStockCode()));
}

void MinuteView::mouseMove (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (this).getPosition();
    if (position == lastMousePosition)                   // the toolkit also reports a mouse that rests
        return;
    lastMousePosition = position;
    isCrossHairMovedByKeys = false;
    moveCrossHair (position);
}

// Moves the cross-hair to this point, also while it is hidden. The axes show the time and the value of the point.
void MinuteView::moveCrossHair (juce::Point<int> position, int64_t time)
{
    crossHairPosition = position;
    areAxisValuesShown = true;
    timeAxis.showTimeAt (position.x - timeAxis.getX(), time);
    if (pricePane.getBounds().contains (position))
        pricePane.showValuesAt (position.y - pricePane.getY());
    else
        pricePane.hideValues();
    for (auto& pane : subPanes)
        if (pane->getBounds().contains (position))
            pane->showValueAt (position.y - pane->getY());
        else
            pane->hideCursorValue();
    crossStar.setPosition (crossStar.getLocalPoint (this, position).toFloat());
}

// Moves the cross-hair to a point of the price line. The axis shows the exact price of the point, since a pixel stands for several prices.
void MinuteView::moveCrossHairToLine (const MainBlock::LinePoint& point)
{
    moveCrossHair (point.position + pricePane.getPosition(), point.time);
    pricePane.showPrice (point.price);
}

// Places the cross-hair anew after the chart has changed under it. Its two lines mark a minute and a price, which are
// also written at the axes of the chart.
void MinuteView::refreshCrossHair()
{
    // This is the minute that the cross-hair has marked so far.
    const auto minute = timeAxis.getCursorTime();

    // After the mouse has left the chart, for instance, the cross-hair stays, but nothing is written at the axes. The
    // marked minute may now be further left or right in the chart, and the cross-hair follows it.
    if (! areAxisValuesShown)
        return moveCrossHairToMinute (minute);

    // The arrow keys lead the cross-hair along the price line, so it stays on that line.
    if (isCrossHairMovedByKeys && pricePane.hasPriceLine())
        return moveCrossHairToLine (*pricePane.pointAtTime (minute));

    // At the mouse, the cross-hair stays in its place. This writes the minute and the price that are there now.
    moveCrossHair (crossHairPosition);
}

// Moves the cross-hair to the left or right until it stands at this minute.
void MinuteView::moveCrossHairToMinute (int64_t minute)
{
    if (timeAxis.isOnShow (minute))
        crossStar.setX ((float) timeAxis.xOfTime (minute) - axisWidth);
}

// Hides the time and the values at the axes. The cross-hair stays where it is.
void MinuteView::hideAxisValues()
{
    areAxisValuesShown = false;
    pricePane.hideValues();
    timeAxis.hideCursorTime();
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
    if (! isSmallChart && event.mods.isRightButtonDown() && ! event.mods.isLeftButtonDown())
        showContextMenu();
}

// The wheel scrolls the column that the chart stands in. Elsewhere it shows the next security of the list.
void MinuteView::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    const bool isSlipOfFinger = event.mods.isAnyMouseButtonDown();
    if (isSlipOfFinger)
        return;
    if (isInScrollingColumn)
        BaseComponent::mouseWheelMove (event, wheel);
    else if (! isSmallChart && wheel.deltaY != 0 && ! wheel.isInertial)
        stepSecurity (wheel.deltaY < 0 ? 1 : -1);
}

// Moves the cross-hair a minute to the right (1) or left (-1).
void MinuteView::stepCrossHair (int step)
{
    if (isVisible() && ! hasKeyboardFocus (true))
        grabKeyboardFocus();
    const auto point = findNextPoint (step);
    if (! point)
        return;
    isCrossHairMovedByKeys = true;
    moveCrossHairToLine (*point);
    if (! isCrossHairOn())
        showCrossHair (true);
}

// The point of the price line to which an arrow key moves the cross-hair.
std::optional<MainBlock::LinePoint> MinuteView::findNextPoint (int step) const
{
    if (isCrossHairOn())
        return pricePane.stepCursor (timeAxis.getCursorTime(), step);
    const bool startsAtRightEnd = step < 0;
    return pricePane.edgeCursor (startsAtRightEnd);
}

// Turns 分时冲关 on or off. The usage records count it as a page.
void MinuteView::toggleBreakthrough()
{
    if (isBreakthroughOn())
        return turnOffBreakthrough();
    if (! showIndicator (breakthroughIndicator))
        return;
    UsageRecords::getInstance()->enterPage ("分时冲关"_s);
    UsageRecords::getInstance()->recordStockOnShow ({ data.getCode(), data.getName() });
}

// Turns off 分时冲关 (breakthrough), which marks minutes in which the price of a share suddenly rises.
void MinuteView::turnOffBreakthrough()
{
    // Remember the choice, also for the user's next visit.
    isBreakthroughChosen = false;
    refreshChart();
    saveArchive();

    // The program records for how long the user looks at a page, and this indicator counts as a page of its own.
    // Turning the indicator off ends its record, and those of all other pages that are still being recorded.
    UsageRecords::getInstance()->endAllVisits();
}

void MinuteView::toggleMyStock()
{
    const auto group = getDefaultGroup();
    const bool isMyStock = getWatchLists().isInGroup (getStockCode(), group);
    changeGroup ({ getStockCode() }, group, isMyStock ? GroupChange::remove : GroupChange::add);
}

// Adds the securities to a watch list, or removes them. A dialog may ask first, and the chart may have been closed when it ends.
void MinuteView::changeGroup (const juce::StringArray& codes, const GroupName& group, GroupChange change)
{
    const juce::Component::SafePointer<MinuteView> self (this);
    if (changeGroupAndReport (*this, codes, group, change) == WatchListResult::done && self != nullptr)
        refreshMyStockButton();
}

// Asks the user which security to lay over the price line. The chart may have been closed when his answer comes.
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

// Lays another security over the price line. False: it is the chart's own, it lies there already, or there are as many as the chart takes.
bool MinuteView::addOverlay (const juce::String& code)
{
    if (code.equalsIgnoreCase (getStockCode()) || pricePane.hasOverlay (code) || pricePane.getNumOverlays() == MainBlock::maxOverlays)
        return false;
    pricePane.addOverlay (code);
    return true;
}

// To compare the share on show with others, the user can lay their prices over the chart as lines, called overlays.
// This fills the menu in which he adds or removes an overlay. The id of an item tells later what he has chosen.
void MinuteView::fillOverlayMenu (PopupMenu& menu) const
{
    // This item opens a dialog, in which the user chooses the other share. Without a dialog, there is no item.
    if (getWatchLists().showStockSelectDialog != nullptr)
        menu.addItem (idToAddOverlay, "叠加指定品种"_s);

    // Adds an item that removes all overlays, and if there are several, also one for each. Without any, adds nothing.
    addRemovalOfOverlays (menu, pricePane.getOverlayNames(), idToRemoveAllOverlays, idToRemoveFirstOverlay);
}

void MinuteView::showOverlayMenu (juce::Component& button)
{
    PopupMenu menu (this);
    fillOverlayMenu (menu);
    menu.showAsync (juce::PopupMenu::Options().withTargetComponent (button), *this, [] (MinuteView& self, int id) { self.menuItemChosen (id); });
}

void MinuteView::showContextMenu()
{
    PopupMenu menu (this), days, indicators, overlays;
    menu.addItemWithKey (kLine, "K线"_s, "Enter,F5");
    if (! data.getInfo().isIndex())
        menu.addItemWithKey (companyData, "公司资料"_s, "F10");
    menu.addSeparator();

    groupMenus = {};
    const auto& watchLists = getWatchLists();
    if (watchLists.addStocks != nullptr && watchLists.removeStocks != nullptr)
    {
        groupMenus.addTo (menu, "加入自选"_s, firstAdd, { getStockCode() }, GroupChange::add);
        groupMenus.addTo (menu, "删除自选"_s, firstRemove, { getStockCode() }, GroupChange::remove);
        menu.addSeparator();
    }
    fillDaysMenu (days);
    menu.addSubMenu ("多日分时图"_s, days);
    fillIndicatorMenu (indicators);
    menu.addSubMenu ("分时指标"_s, indicators);
    fillOverlayMenu (overlays);
    if (! overlays.isEmpty())
        menu.addSubMenu ("叠加品种"_s, overlays);
    menu.showAsync ({}, *this, [] (MinuteView& self, int id) { self.menuItemChosen (id); });
}

// Offers charts of one to five days up to today, with a tick at the one on show.
void MinuteView::fillDaysMenu (PopupMenu& menu) const
{
    int id = oneDay;
    for (int days = 1; days <= MinuteData::maxDays; ++days)
    {
        const bool isOn = data.countDaysToShow() == days && data.isShowingLiveDay();
        menu.addItemWithKey (id++, juce::String::fromUTF8 (dayTexts[days - 1]), "Alt+" + juce::String (days), isOn);
        if (days == 1)
            menu.addSeparator();
    }
}

void MinuteView::fillIndicatorMenu (PopupMenu& menu) const
{
    int id = firstIndicator;
    for (const auto& [name, caption, functionCode] : minuteIndicators)
    {
        const bool isOn = juce::String (name) == breakthroughIndicator ? isBreakthroughOn() : getSubIndicator() == name;
        if (isIndicatorListed (name))
            menu.addItem (id, juce::String::fromUTF8 (caption), true, isOn);
        ++id;                                            // each indicator has an id, also when it isn't listed
    }
}

// Does what the user has chosen in a menu of the chart. Entries of the same kind, such as those for one to five days,
// have ids that follow each other.
void MinuteView::menuItemChosen (int id)
{
    // The K-line chart has a bar for each day, for instance. Overlays are other shares, whose prices lie over the chart
    // as lines. `groupMenus` has the entries that change the user's watch list.
    if (id == kLine)
        openKLine();
    else if (id == companyData)
        openStockDetail (StockView::companyData);
    else if (id == idToAddOverlay)
        chooseOverlay();
    else if (id == idToRemoveAllOverlays)
        pricePane.removeAllOverlays();
    else if (id >= idToRemoveFirstOverlay && id <= idToRemoveLastOverlay)
        pricePane.removeOverlay (id - idToRemoveFirstOverlay);
    else if (id >= oneDay && id <= fiveDays)
        setDays (id - oneDay + 1);
    else if (id >= firstIndicator && id <= lastIndicator)
        indicatorChosen (minuteIndicators[id - firstIndicator].name);
    else if (const auto choice = groupMenus.find (id))
        changeGroup (choice->codes, choice->group, choice->change);
}

void MinuteView::indicatorChosen (const juce::String& name)
{
    if (name == breakthroughIndicator)
        toggleBreakthrough();
    else
        showIndicator (name);
}
