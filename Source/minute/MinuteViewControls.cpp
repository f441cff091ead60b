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

// The user goes on to another security, such as a share, in the list from which he has chosen the one on show. `step`
// is 1 for the next security in the list, and -1 for the one before.
void MinuteView::stepSecurity (int step)
{
    // `params` names the security on show and the list. The result is empty if there is no other security.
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

// The user wants to see another chart of the security. A small chart leads to the full one, on a page of its own. The
// full chart leads to the K-line chart, which shows the prices of a longer time, such as a year.
void MinuteView::openOtherChart()
{
    if (! isSmallChart)
        openKLine();
    else if (getStockCode().isNotEmpty())
        openStockMinute ({ .sender = getComponentName(), .params = params });
}

// The user has clicked on a tab of this chart. Some charts have tabs for stock indices. Others have tabs for periods,
// which lead to a K-line chart: it has a candle for each day or week, for instance.
void MinuteView::tabChanged (const TabEvent& tab)
{
    // The click was beside the tabs.
    if (tab.id.isEmpty())
        return;
    if (&tab.bar != periodTabs.get())
        return showStockIndexOfTab (tab);

    // The first tab stands for this chart. The K-line chart numbers the periods of the other tabs from 0 on.
    const bool isOtherChart = tab.index > 0;
    if (isOtherChart)
        openKLine (tab.index - 1);
}

// A chart can have tabs for several stock indices. The user has clicked one of them, and the chart shows its index.
void MinuteView::showStockIndexOfTab (const TabEvent& tab)
{
    // The id of a tab is the code of its index, but without the market: 000001 stands for SH000001.
    for (const juce::String indexCode : indexTabs)
        if (withoutMarket (indexCode) == tab.id)
            setStockCode (indexCode);

    // Clicks on the home page (全景图) are counted, so that the makers of the program learn what is used.
    const bool isOnHomePage = getPageTitle() == "全景图"_s;
    if (! isOnHomePage)
        return;
    reportElementClick ({ .page = "pc首页"_s, .element = tab.text, .firstModule = "全景图"_s, .secondModule = "功能点击"_s });
    reportPageView (tab.text);
}

// Some charts have tabs for stock indices, which tell how the prices of many shares move together. Turns on the tab of
// the index on show. If the chart shows something else, no tab is on.
void MinuteView::showIndexTab()
{
    if (tabBar == nullptr)
        return;
    tabBar->turnOffCurrentTab();

    // A tab is named by the code without the market, such as 000001 for SH000001. A share of another market may have
    // the same short code, so the full codes are compared.
    const bool hasTab = std::ranges::any_of (indexTabs, [this] (const char* codeOfIndex) { return getStockCode() == codeOfIndex; });
    if (hasTab)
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

// Moves the cross-hair, two lines that cross at a point of the chart. It moves also while it is hidden, and the axes
// show the time and the value at this point all the same.
void MinuteView::moveCrossHair (juce::Point<int> position, int64_t time)
{
    crossHairPosition = position;
    areAxisValuesShown = true;

    // Several minutes may share a pixel, so `time` says which one is meant.
    timeAxis.showTimeAt (position.x - timeAxis.getX(), time);

    // The chart consists of panes, one below the other. Only the pane with the point shows a value at its axis.
    if (pricePane.getBounds().contains (position))
        pricePane.showValuesAt (position.y - pricePane.getY());
    else
        pricePane.hideValues();
    for (auto& pane : subPanes)
        if (pane->getBounds().contains (position))
            pane->showValueAt (position.y - pane->getY());
        else
            pane->hideCursorValue();

    // This component draws the two lines.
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

    // After the mouse has left the chart, the cross-hair stays, but nothing is written at the axes. The marked minute
    // may now be further left or right in the chart, and the cross-hair follows it.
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

// Turns 分时冲关 (breakthrough) on or off. It marks minutes in which the price of a share suddenly rises.
void MinuteView::toggleBreakthrough()
{
    if (isBreakthroughOn())
        return turnOffBreakthrough();

    // Not every user may have it, and it isn't made for an index, for instance.
    if (! showIndicator (breakthroughIndicator))
        return;

    // The program records which pages are used, and for how long. This indicator counts as a page.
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

// Adds securities to one of the user's watch lists, or removes them. A button of the chart says whether its security is
// in the list, and is updated.
void MinuteView::changeGroup (const juce::StringArray& codes, const GroupName& group, GroupChange change)
{
    // This may open a dialog. If the chart is closed before the dialog ends, `self` is null.
    const juce::Component::SafePointer<MinuteView> self (this);
    const bool isDone = changeGroupAndReport (*this, codes, group, change) == WatchListResult::done;
    if (isDone && self != nullptr)
        refreshMyStockButton();
}

// Lets the user choose another security, whose prices are then drawn as a line over those of the chart's own one (an
// overlay), so that he can compare both.
void MinuteView::chooseOverlay()
{
    // This text says that three overlays are the most, so that the chart stays clear.
    if (pricePane.getNumOverlays() == MainBlock::maxOverlays)
        return showPrompt ("为不影响浏览效果，最多叠加三种产品"_s);

    // The chart may be closed while the dialog is open: `self` is null then. The code is empty if the user cancels.
    const juce::Component::SafePointer<MinuteView> self (this);
    const auto chosen = getWatchLists().showStockSelectDialog();
    if (self == nullptr || chosen.code.isEmpty())
        return;

    // This text says that the security is there already, and that he should choose another one.
    if (pricePane.hasOverlay (chosen.code))
        showPrompt (chosen.code + "已经叠加,请重新选择叠加产品"_s);
    else
        addOverlay (chosen.code);
}

// Draws the prices of another security as a line over those of the chart's own one (an overlay), so that the user can
// compare both. The result is false if this isn't possible.
bool MinuteView::addOverlay (const juce::String& code)
{
    // It may be the chart's own security, or be there already, or there are as many overlays as the chart takes.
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

// The chart can show up to five days side by side, the last of which is the present day. This fills the menu in which
// the user chooses their number.
void MinuteView::fillDaysMenu (PopupMenu& menu) const
{
    int id = oneDay;
    for (int days = 1; days <= MinuteData::maxDays; ++days)
    {
        // The number on show has a tick. There is none while the chart shows a single day of the past.
        const bool isTicked = data.countDaysToShow() == days && data.isShowingLiveDay();
        menu.addItemWithKey (id++, juce::String::fromUTF8 (dayTexts[days - 1]), "Alt+" + juce::String (days), isTicked);
        if (days == 1)
            menu.addSeparator();
    }
}

// Fills the menu in which the user chooses an indicator, with a tick at those on show. An indicator shows figures that
// are calculated from the trade, such as averages.
void MinuteView::fillIndicatorMenu (PopupMenu& menu) const
{
    int id = firstIndicator;
    for (const auto& [name, caption, functionCode] : minuteIndicators)
    {
        // The "breakthrough" indicator is drawn over the price line, and all others in a pane below.
        const bool isOn = juce::String (name) == breakthroughIndicator ? isBreakthroughOn() : getSubIndicator() == name;
        constexpr bool isEnabled = true;
        if (isIndicatorListed (name))
            menu.addItem (id, juce::String::fromUTF8 (caption), isEnabled, isOn);

        // Unlisted indicators have an id, too: the id of the chosen one tells its place in minuteIndicators.
        ++id;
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
