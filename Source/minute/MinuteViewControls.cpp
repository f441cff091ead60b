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
    firstOverlay = 700, firstAdd = 1300, firstRemove = 1400
};
constexpr const char* dayTexts[] = { "当日分时图", "最近二日", "最近三日", "最近四日", "最近五日" };

// Index tabs are named by short codes, which shares of the other market have too.
constexpr const char* indexTabs[] = { "SH000001", "SH000300", "SH000016", "SZ399001", "SZ399005", "SZ399006", "SZ399106" };

// The cross-hair brings the focus to a chart beside a list. Other keys still mean the list, which opens its share along with the neighbours.
bool isTakenByListInUse (const MinuteView& chart, const juce::KeyPress& key)
{
    auto* part = BaseContent::getKeyboardContainer();
    return part != nullptr && ! part->isParentOf (&chart) && part->dispatchToActive (key);
}
}

//======================================================================================================================
bool MinuteView::keyPressed (const juce::KeyPress& key)
{
    using juce::KeyPress;
    const auto modifiers = key.getModifiers();
    const int code = key.getKeyCode();

    if (modifiers == juce::ModifierKeys::altModifier && code >= '1' && code <= '5')
    {
        setDays (code - '0');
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
        openKLine();
    else if (key == KeyPress::insertKey && getWatchLists().addStocks)
        changeGroup ({ getStockCode() }, GroupName (getMyStockGroupName()), GroupChange::add);
    else if (key == KeyPress::deleteKey && getWatchLists().removeStocks)
        changeGroup ({ getStockCode() }, GroupName (getMyStockGroupName()), GroupChange::remove);
    else if (isLite)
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

void MinuteView::stepSecurity (int step)
{
    const auto neighbour = getNeighbourStock (params, step);
    if (neighbour.isNotEmpty())
        setStockCode (neighbour);
}

void MinuteView::openKLine (int period)
{
    if (getStockCode().isEmpty())
        return;
    if (isLite)
        openStockMinute ({ .sender = getComponentName(), .params = params });
    else
        openStockDetail (StockView::kLine, {}, period >= 0 ? makeKChartParams (period, {}) : juce::var());
}

void MinuteView::tabChanged (const TabEvent& tab)
{
    if (tab.id.isEmpty())
        return;
    if (&tab.bar == periodTabs.get())
    {
        if (tab.index > 0)                               // the first is this chart
            openKLine (tab.index - 1);
        return;
    }
    for (const juce::String code : indexTabs)
        if (code.substring (2) == tab.id)
            setStockCode (code);
    if (getGroupName() == "全景图"_s)
    {
        reportElementClick ({ .page = "pc首页"_s, .element = tab.text, .firstModule = "全景图"_s, .secondModule = "功能点击"_s });
        reportPageView (tab.text);
    }
}

// None of the index tabs is on while a security from a list is shown.
void MinuteView::showIndexTab()
{
    if (tabBar == nullptr)
        return;
    tabBar->turnOffCurrentTab();
    if (std::ranges::any_of (indexTabs, [this] (const char* code) { return getStockCode() == code; }))
        tabBar->selectTabByName (getStockCode().substring (2));
}

//======================================================================================================================
void MinuteView::mouseMove (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (this).getPosition();
    if (std::exchange (lastMouse, position) == position)
        return;
    followsLine = false;
    showHoverAt (position, timeAxis.timeAtX (position.x - timeAxis.getX()));
}

// Values at both axes and the cross-hair.
void MinuteView::showHoverAt (juce::Point<int> position, int64_t time)
{
    hover = position;
    timeAxis.showHoverAt (position.x - timeAxis.getX(), time);
    if (pricePane.getBounds().contains (position))
        pricePane.showValuesAt (position.y - pricePane.getY());
    else
        pricePane.hideValues();
    for (auto& pane : subPanes)
        if (pane->getBounds().contains (position))
            pane->showValueAt (position.y - pane->getY());
        else
            pane->hideValue();
    crossStar.setPosition ((position - crossStar.getPosition()).toFloat());
}

void MinuteView::showPoint (const MainBlock::LinePoint& point)
{
    showHoverAt (point.position + pricePane.getPosition(), point.time);
    pricePane.showPrice (point.price);
}

// After a change of the chart: a point set by keys stays on its minute, and so does the cross-hair that the mouse has left;
// a point under the mouse stays in its place.
void MinuteView::refreshHover()
{
    if (! hover)
    {
        if (const double x = timeAxis.xOfTime (timeAxis.getHoverTime()); x >= 0)
            crossStar.setX ((float) x - axisWidth);
        return;
    }
    if (const auto point = followsLine ? pricePane.stepCursor (timeAxis.getHoverTime(), 0) : std::nullopt)
        showPoint (*point);
    else
        showHoverAt (*hover, timeAxis.timeAtX (hover->x - timeAxis.getX()));
}

void MinuteView::mouseExit (const juce::MouseEvent&) { hideHover(); }

void MinuteView::hideHover()
{
    hover.reset();
    pricePane.hideValues();
    timeAxis.hideHover();
    for (auto& pane : subPanes)
        pane->hideValue();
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

void MinuteView::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    if (event.mods.isAnyMouseButtonDown())
        return;                                          // a finger slipped onto the wheel
    if (isInColumn)
        BaseComponent::mouseWheelMove (event, wheel);
    else if (! isLite && wheel.deltaY != 0 && ! wheel.isInertial)
        stepSecurity (wheel.deltaY < 0 ? 1 : -1);
}

void MinuteView::stepCrossHair (int step)
{
    if (isVisible() && ! hasKeyboardFocus (true))
        grabKeyboardFocus();

    const auto point = isCrossHairOn() ? pricePane.stepCursor (timeAxis.getHoverTime(), step) : pricePane.edgeCursor (step < 0);
    if (! point)
        return;
    followsLine = true;
    showPoint (*point);
    if (! isCrossHairOn())
        showCrossHair (true);
}

//======================================================================================================================
void MinuteView::toggleBreakthrough()
{
    auto* usage = QZBuriedMgr::getInstance();
    if (isBreakthroughOn())
    {
        wantsBreakthrough = false;
        minDataChanged();
        saveArchive();
        usage->leaveAllPages();
    }
    else if (showIndicator (breakthrough))
    {
        usage->enterPage ("分时冲关"_s);
        usage->setStockInfo ({ data.getCode(), data.getName() });
    }
}

void MinuteView::toggleMyStock()
{
    const GroupName group (getMyStockGroupName());
    const bool isMyStock = getWatchLists().isInGroup (getStockCode(), group);
    changeGroup ({ getStockCode() }, group, isMyStock ? GroupChange::remove : GroupChange::add);
}

void MinuteView::changeGroup (const juce::StringArray& codes, const GroupName& group, GroupChange change)
{
    const juce::Component::SafePointer<MinuteView> self (this);
    if (changeGroupOf (*this, codes, group, change) == WatchListResult::done && self != nullptr)
        refreshMyStock();
}

//======================================================================================================================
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

bool MinuteView::addOverlay (const juce::String& code)
{
    if (code.equalsIgnoreCase (getStockCode()) || pricePane.hasOverlay (code) || pricePane.getNumOverlays() == MainBlock::maxOverlays)
        return false;
    pricePane.addOverlay (code);
    if (titleButtons != nullptr)
        titleButtons->showOverlays (true);
    return true;
}

void MinuteView::fillOverlayMenu (CBuryPopupMenu& menu) const
{
    if (getWatchLists().showStockSelectDialog)
        menu.addItem (overlayChooser, "叠加指定品种"_s);
    const auto names = pricePane.getOverlayNames();
    if (names.size() == 1)
        menu.addItem (firstOverlay, "删除叠加品种"_s);
    if (names.size() < 2)
        return;

    CBuryPopupMenu removal;
    removal.addItem (firstOverlay, "删除全部品种"_s);
    removal.addSeparator();
    for (int i = 0; i < names.size(); ++i)
        removal.addItem (firstOverlay + 1 + i, names[i]);
    menu.addSubMenu ("删除叠加品种"_s, removal);
}

void MinuteView::showOverlayMenu (juce::Component& button)
{
    CBuryPopupMenu menu (this);
    fillOverlayMenu (menu);
    menu.showAsync (juce::PopupMenu::Options().withTargetComponent (button), *this, [] (MinuteView& self, int id) { self.menuItemChosen (id); });
}

void MinuteView::showContextMenu()
{
    CBuryPopupMenu menu (this);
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

    CBuryPopupMenu days;
    for (int i = 0; i < Min_Data::maxDays; ++i)
    {
        const bool isOn = data.getAvailableDays() == i + 1 && data.getHistoryDate() == 0;
        days.addItemWithKey (firstDays + i, juce::String::fromUTF8 (dayTexts[i]), "Alt+" + juce::String (i + 1), isOn);
        if (i == 0)
            days.addSeparator();
    }
    menu.addSubMenu ("多日分时图"_s, days);

    CBuryPopupMenu indicators;
    int indicatorId = firstIndicator;
    for (const auto& [name, caption, code] : minuteIndicators)
    {
        const bool isOn = juce::String (name) == breakthrough ? isBreakthroughOn() : getSubIndicator() == name;
        if (isIndicatorListed (name))
            indicators.addItem (indicatorId, juce::String::fromUTF8 (caption), true, isOn);
        ++indicatorId;
    }
    menu.addSubMenu ("分时指标"_s, indicators);

    if (getWatchLists().showStockSelectDialog || pricePane.getNumOverlays() > 0)
    {
        CBuryPopupMenu overlays;
        fillOverlayMenu (overlays);
        menu.addSubMenu ("叠加品种"_s, overlays);
    }
    menu.showAsync ({}, *this, [] (MinuteView& self, int id) { self.menuItemChosen (id); });
}

void MinuteView::menuItemChosen (int id)
{
    const juce::Component::SafePointer<MinuteView> self (this);                  // the chart may go while an entry's dialog is open
    if (id >= firstDays && id < firstDays + Min_Data::maxDays)
        setDays (id - firstDays + 1);
    else if (id == overlayChooser)
        chooseOverlay();
    else if (id >= firstIndicator && id < firstIndicator + (int) std::size (minuteIndicators))
    {
        if (const juce::String name = minuteIndicators[id - firstIndicator].name; name == breakthrough)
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
    else if (id >= firstOverlay && id <= firstOverlay + MainBlock::maxOverlays)
        pricePane.removeOverlay (id - firstOverlay);

    if (self == nullptr)
        return;
    if (titleButtons != nullptr)
        titleButtons->showOverlays (pricePane.getNumOverlays() > 0);
    refreshHover();
    refreshLegends();
}
