// The K-line chart: candles, up to eight indicators below them, and everything a user does with them. The small form (isLite)
// follows lists and has neither title buttons nor a memory; with mainIndexFunction it shows the indices.
#pragma once

#include "K_Chart/indicators/IndicatorTabs.h"
#include "K_Chart/page/ChartCursor.h"
#include "K_Chart/page/ChartFormulaWindows.h"
#include "K_Chart/page/MinuteDialog.h"
#include "K_Chart/page/NewsMarks.h"
#include "K_Chart/page/PaneLayout.h"
#include "K_Chart/page/RangeSelection.h"
#include "K_Chart/page/TitleButtons.h"
#include "shell/framework/BaseComponent.h"
#include "shell/framework/WatchListActions.h"

class CTabBarWithBorderLine;

class QZ_KChart final : public BaseComponent,
                        private CK_MainBlock::Listener,
                        private Title_Buttons::Listener,
                        private Title_Legend::Listener,
                        private CK_FormulaTools::Listener,
                        private ChartIndicators::Listener
{
public:
    explicit QZ_KChart (const PanelContext& context);
    ~QZ_KChart() override;

    // What is shown
    void setStockCode (const juce::String& code) override;
    juce::String getStockCode() const override { return getData().getCode(); }
    juce::String getStockName() const override { return getData().getName(); }
    void selectPeriod (int period);                      // by the user: with tabs and usage records
    void setPeriod (int period);                         // by the program
    void setAdjustMode (int mode);
    void setPaneCount (int panesBelow) { indicators.setPaneCount (panesBelow); }

    // Indicators
    ChartIndicators& getIndicators() { return indicators; }
    void showFormulaByName (const juce::String& name) { indicators.showByName (name); }
    bool showFormula (const std::shared_ptr<CFormula>& formula) override;            // one that the store doesn't have: as a preview. Null ends it
    juce::StringArray getShownFormulaNames() override { return indicators.getNames(); }
    void deactivatePanes() { indicators.deselectAll(); }
    juce::String findValuationPanes() const { return indicators.findValuationPanes(); }

    CK_MainBlock& getPricePane() { return pricePane; }
    const CK_Data& getData() const { return pricePane.getData(); }
    const PaneLayout& getPaneLayout() const { return paneLayout; }
    const InfoLandMine* getNewsMarks() const { return newsMarks.get(); }         // null in small charts

    const ChartCursor& getCursor() const { return *cursor; }

    void applyLayoutParams (const juce::var& settings) override;
    void restoreArchive (const juce::var& defaults) override;
    void saveArchive() override;
    void onLoginChanged() override;
    void reloadData() override;
    void commandArrived (const ComponentCommand& command) override;
    void handleCommandMessage (int id) override;
    void tabChanged (const TabEvent& tab) override;
    int getCollapsedHeight() const override;

    void resized() override;
    void paintOverChildren (juce::Graphics&) override;
    bool keyPressed (const juce::KeyPress& key) override;
    void mouseMove (const juce::MouseEvent&) override;
    void mouseExit (const juce::MouseEvent&) override;
    void mouseDown (const juce::MouseEvent&) override;
    void mouseDrag (const juce::MouseEvent&) override;
    void mouseUp (const juce::MouseEvent&) override;
    void mouseDoubleClick (const juce::MouseEvent&) override;
    void mouseWheelMove (const juce::MouseEvent&, const juce::MouseWheelDetails&) override;

private:
    // Parts
    void mainFormulaShown (CFormula_Data& data) override;
    void mainFormulaRemoved (int formulaType) override;
    void mainScaleChanged() override;
    void mainFormulasVisible (bool visible) override { legend.setValuesVisible (visible); }
    void fillButtonMenu (ChartButton button, CBuryPopupMenu& menu) override;
    void buttonMenuChosen (int menuId) override { menuItemChosen (menuId); }
    void chartButtonClicked (ChartButton button) override;
    void indexChosen (const juce::String& code) override { setStockCode (code); }

    void titleClicked (int formulaType) override;
    void learnButtonClicked() override;
    void formulaChosen (const juce::String& name, bool fromTabBar) override;
    void groupChosen (const juce::String& group) override;
    void tabChosen() override { saveArchive(); }
    void panesChanged() override;
    void indicatorsChosen() override;
    void periodNeeded (int period) override { setPeriod (period); }
    void signInNeeded (const juce::String& reason) override;
    void chooseIndicator() override { formulaWindows.chooseIndicator(); }

    // Indicators
    void showFormulaOrGroup (const juce::String& name);
    void updateFormulaTools();
    void refreshParamsButton();
    static juce::StringArray getMainChoices();
    static juce::StringArray getSubChoices();
    juce::String getMenuIndicator() const;
    bool isMenuLineSelected() const;
    void addIndicatorActions (CBuryPopupMenu& menu) const;
    void addIndicatorMenus (CBuryPopupMenu& menu);
    void switchIndicator (const juce::String& name);
    void indicatorActionChosen (int action);
    void editParameters (const juce::StringArray& names);

    void layoutPanes();
    void barsChanged (int event);
    void periodChanged();
    void tellOthers();                                   // panels linked to the chart follow it
    void selectStock (const ComponentCommand& command);
    void stepSecurity (int step);

    // Pointer and keys
    void keepKeyboard();                                 // while there is a cross-hair to move, or something to hide
    bool hasDrawingTools() const;                        // on show over this chart
    void openMinutes (int slot);
    int findPane (juce::Point<int> position) const;      // below the candles; -2 none
    void passMouseMove (const juce::MouseEvent& event);
    bool isForDrawings (const juce::MouseEvent& event) const { return event.eventComponent == pricePane.getDrawingLayer(); }
    void openDrawingTools();
    bool isOnPricePane (juce::Point<int> position) const { return pricePane.getBounds().contains (position); }

    // Watch lists and menus
    bool isInMyStock() const;
    void refreshMyStock();
    bool changeGroup (const GroupName& group, bool add);
    void addWatchListMenus (CBuryPopupMenu& menu);
    void buildContextMenu (CBuryPopupMenu& menu, juce::Point<int> position);
    void showContextMenu (juce::Point<int> position);
    void menuItemChosen (int id);
    void openStyleDialog();
    bool arrowKeyPressed (const juce::KeyPress& key);
    bool controlKeyPressed (const juce::KeyPress& key);

    CK_MainBlock pricePane;
    ChartIndicators indicators;
    ChartFormulaWindows formulaWindows { indicators };
    std::unique_ptr<CX_Coordinate> timeAxis;
    std::unique_ptr<ChartCursor> cursor;
    std::unique_ptr<AreaOperator> range;
    std::unique_ptr<InfoLandMine> newsMarks;             // not in small charts
    std::unique_ptr<Title_Buttons> titleButtons;
    std::unique_ptr<CTabBarWithBorderLine> periodTabs;
    Title_Legend legend;
    std::unique_ptr<CK_FormulaTools> formulaTools;       // not in small charts
    MinuteDlgManager minuteDialog;

    juce::var defaults;                                  // of a user without an arrangement of his own
    int menuPane = -1;                                   // whose menu was opened last; -1 the price pane
    juce::StringArray menuIndicators;                    // its choices

    PaneLayout paneLayout;
    juce::Range<int> paneArea;                           // from the title rows to the time axis
    bool isLite = true, hasIndexList = false, isReady = false;
    bool isCell = false;                                 // of a grid that turns its pages with the wheel
    bool isInColumn = false;                             // that scrolls with the wheel; another chart chooses the security
    int draggedBorder = 0;
    GroupMenus groupMenus;                               // of the last context menu
    juce::Point<int> lastMouse;
    CallbackHandle watchListsChanged, rightsChanged;
};
