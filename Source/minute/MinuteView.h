// The minute chart: up to five days as a line, other securities over it, indicators below. Small charts follow lists, without buttons or menus.
#pragma once

#include "QZ_Common/PopupMenu.h"
#include "minute/CrossStar.h"
#include "minute/IndicatorPane.h"
#include "minute/MinuteTips.h"
#include "minute/PricePane.h"
#include "minute/TitleLegend.h"
#include "shell/framework/BaseComponent.h"
#include "shell/framework/WatchListActions.h"
#include "widgets/SubTabBar.h"

class MinuteView final : public BaseComponent, public MinuteData::Listener, public CrossStar::Listener, private M_Title_Button::Listener,
                         private BtnContent::listener
{
public:
    explicit MinuteView (const PanelContext& context);
    ~MinuteView() override;

    // What is shown
    void setStockCode (const juce::String& code) override;                       // its live day
    void showHistoryDay (const juce::String& code, int yyyymmdd);
    void setDays (int days);                                                     // 1 to 5, up to the live day; small charts have one
    juce::String getStockCode() const override { return data.getCode(); }
    juce::String getStockName() const override { return data.getName(); }
    juce::var getPageState() const override;
    int getNumShownDays() const { return data.getNumShownDays(); }

    // Indicators, by any of their names: 分时冲关 over the price line, the others below it. False: it isn't shown.
    bool showIndicator (const juce::String& name);
    juce::String getSubIndicator() const;                                        // of the lowest pane
    bool isBreakthroughOn() const { return pricePane.hasFormula (breakthroughIndicator); }

    bool addOverlay (const juce::String& code);
    const MainBlock& getPricePane() const { return pricePane; }

    void showCrossHair (bool on);
    bool isCrossHairOn() const { return crossStar.isVisible(); }
    int64_t getCrossHairTime() const { return isCrossHairOn() ? timeAxis.getCursorTime() : latestMinute; }

    void applyLayoutParams (const juce::var& settings) override;
    void restoreArchive (const juce::var& pageDefaults) override;
    void saveArchive() override;
    void onLoginChanged() override;
    void reloadData() override;
    void commandArrived (const ComponentCommand& command) override;
    void tabChanged (const TabEvent& tab) override;

    void paintOverChildren (juce::Graphics& g) override;
    void resized() override;
    void visibilityChanged() override;
    void lookAndFeelChanged() override;
    bool keyPressed (const juce::KeyPress& key) override;
    void mouseMove (const juce::MouseEvent&) override;
    void mouseExit (const juce::MouseEvent&) override { hideAxisValues(); }
    void mouseUp (const juce::MouseEvent&) override;
    void mouseDoubleClick (const juce::MouseEvent&) override;
    void mouseWheelMove (const juce::MouseEvent&, const juce::MouseWheelDetails&) override;

private:
    void minDataChanged() override { refreshChart(); }
    void minDataEmpty (bool dataBack) override { noDataLabel.setVisible (! dataBack); }
    void crossStarMoved() override { refreshLegends(); }
    void btnContentClicked (const juce::String& indicator) override;

    // Layout
    bool isForPricesOnly() const { return isSmallChart && pageSettings["onlyMainChart"]; }
    bool remembersIndicators() const { return ! isSmallChart && archiveName.isNotEmpty(); }
    void restorePanes (const juce::StringArray& indicators);
    void addUsablePanes (const juce::StringArray& indicators);
    void addSubPane (const juce::String& indicator);
    void addControlsOfFullChart (const juce::var& settings);
    juce::Rectangle<int> placeTitleAndGetRest (juce::Rectangle<int> area);
    void layoutPanes (juce::Rectangle<int> area);
    void refreshChart();

    // Security
    void securityOrDayChanged();
    void otherSecurityChosen();
    void recordVisit();
    void showIndexTab();
    void matchVolumeIndicator();                                                 // an index has no volume to show, but an amount
    void refreshMyStockButton();
    void refreshRights();
    bool turnOnBreakthrough();
    void turnOffBreakthrough();
    void showOrHideBreakthroughIndicator();
    void refreshLegends();
    void refreshIndicatorTabs();

    // Controls
    bool handleKeyForSecurity (const juce::KeyPress& key);
    void showOverlayMenu (juce::Component& button) override;
    void stepDays (int step) override { setDays (data.countDaysToShow() + step); }
    void toggleMyStock() override;
    void toggleBreakthrough() override;
    void stepSecurity (int step);
    void stepCrossHair (int step);
    void moveCrossHair (juce::Point<int> position) { moveCrossHair (position, timeAxis.timeAtX (position.x - timeAxis.getX())); }
    void moveCrossHair (juce::Point<int> position, int64_t time);
    void moveCrossHairToLine (const MainBlock::LinePoint& point);
    void moveCrossHairToMinute (int64_t minute);
    std::optional<MainBlock::LinePoint> findNextPoint (int step) const;
    void hideAxisValues();
    void hideAxisValuesOfArrowKeys();
    void refreshCrossHair();                                                     // after the chart changed under it
    void showContextMenu();
    void menuItemChosen (int id);
    void indicatorChosen (const juce::String& name);
    void showStockIndexOfTab (const TabEvent& tab);
    void fillDaysMenu (PopupMenu& menu) const;
    void fillIndicatorMenu (PopupMenu& menu) const;
    void fillOverlayMenu (PopupMenu& menu) const;
    void chooseOverlay();
    void changeGroup (const juce::StringArray& codes, const GroupName& group, GroupChange change);
    void openKLine (std::optional<int> period = {});                             // without a period, the K-line chart keeps its own
    void openOtherChart();                                                       // by Return or F5

    MinuteData data;
    XCoordinate timeAxis { data };
    MainBlock pricePane { data, timeAxis };
    std::vector<std::unique_ptr<SecondBlock>> subPanes;                          // from the top, at most three
    M_Title_Legend legend;
    CrossStar crossStar;
    juce::Label noDataLabel;

    // The full chart has these too.
    std::unique_ptr<M_Title_Button> titleButtons;
    std::unique_ptr<MinuteTips> tips;
    std::unique_ptr<CTabBarWithBorderLine> periodTabs;
    std::unique_ptr<BtnContent> indicatorTabs;

    juce::var pageSettings;                                                      // hold the page's own indicators
    bool isSmallChart = true, showsIndexOfSecurity = false;
    bool isInScrollingColumn = false;
    bool isBreakthroughChosen = false;                                           // shown where right and security allow it
    juce::Point<int> lastMousePosition;
    juce::Point<int> crossHairPosition;                                          // in the chart; it follows the mouse, also while it is hidden
    bool areAxisValuesShown = false, isCrossHairMovedByKeys = false;
    GroupMenus groupMenus;                                                       // of the last context menu
    CallbackHandle rightsCallback, watchListCallback;
};
