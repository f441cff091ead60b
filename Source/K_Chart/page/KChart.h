// The K-line chart: candles, up to eight indicators below them, and everything a user does with them. Small charts follow lists.
#pragma once

#include "K_Chart/page/ChartCursor.h"
#include "K_Chart/page/ChartPanes.h"
#include "K_Chart/page/ChartTitle.h"
#include "K_Chart/page/IndicatorChooser.h"
#include "K_Chart/page/NewsMarks.h"
#include "K_Chart/page/RangeSelection.h"
#include "shell/framework/BaseComponent.h"

class ChartMenus;
class ChartMouse;
class CTabBarWithBorderLine;

class QZ_KChart final : public BaseComponent, private ChartIndicators::Listener
{
public:
    explicit QZ_KChart (const PanelContext& context);
    ~QZ_KChart() override;

    enum class Form { full, small, indices };
    Form getForm() const { return form; }
    bool isFullChart() const { return form == Form::full; }

    // What is shown
    void setStockCode (const juce::String& code) override;
    juce::String getStockCode() const override { return getData().getCode(); }
    juce::String getStockName() const override { return getData().getName(); }
    void selectPeriod (int period) { setPeriod (period); saveArchive(); }        // by the user
    void setPeriod (int period);                         // by the program
    void setAdjustMode (int mode);
    void setCandleStyles (CandleStyles styles);
    void setPaneCount (int panesBelow) { indicators.setPaneCount (panesBelow); }

    // Indicators
    void showFormulaByName (const juce::String& name) { indicators.showByName (name); }
    bool showFormula (const std::shared_ptr<CFormula>& formula) override;
    juce::StringArray getShownFormulaNames() const { return indicators.getNames(); }
    juce::String findValuationPanes() const { return indicators.getValuationRange(); }     // how far they look back: "1年"
    void deactivatePanes() { indicators.selectPane (nullptr); }

    // What opens from the chart
    void openMinuteView();                               // from a full chart
    void openFullChart();                                // from a small chart
    void openCompanyData();
    void openDrawingTools();
    void takeKeyboardForEscape();                        // while the cross-hair or the drawing tools are open

    // Parts
    const CK_Data& getData() const { return pricePane.getData(); }
    CK_MainBlock& getPricePane() { return pricePane; }
    ChartIndicators& getIndicators() { return indicators; }
    IndicatorChooser& getChooser() { return indicatorChooser; }
    ChartPanes& getPaneLayout() { return panes; }
    ChartTitle& getTitle() { return title; }
    ChartCursor& getCursor() { return *cursor; }
    AreaOperator& getRangeSelection() { return *rangeSelection; }
    const InfoLandMine* getNewsMarks() const { return newsMarks.get(); }         // null in small charts

    void applyLayoutParams (const juce::var& settings) override;
    void restoreArchive (const juce::var& newDefaults) override { defaults = newDefaults; loadUserSettings(); }
    juce::var getPageState() const override;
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
    void mouseWheelMove (const juce::MouseEvent&, const juce::MouseWheelDetails&) override;

private:
    void panesChanged() override { cursor->toFront(); panes.arrange(); }
    void savedIndicatorsChanged() override { indicatorChooser.updateTabs(); saveArchive(); }
    void periodNeeded (int period) override { setPeriod (period); }
    void signInNeeded (const juce::String& reason) override;
    void chooseIndicator() override { indicatorChooser.chooseIndicator(); }

    void createParts();
    void readPageSettings (const juce::var& settings);
    void createPartsOfFullChart (const juce::var& periodTabsDescription);
    void restoreViewOfLastVisit();                             // from getPageState
    void loadUserSettings();
    void placeNewsMarks();
    void refreshNewsMarks() { if (newsMarks != nullptr) newsMarks->refresh(); }
    void barsChanged (int event);
    void showPeriod();
    void showPermittedIndicators() { indicators.showSavedIndicators(); indicatorChooser.updateTabs(); }

    void minuteTabClicked();

    void selectStock (const ComponentCommand& command);
    void stepSecurity (int step);
    void tellLinkedPanels();
    void showIndicator (const juce::String& name);
    void showGroupOrUpdateFormulas (const juce::String& chosenGroup);
    bool isBesideWebPage() const { return minimizeMode != noMinimizeButton; }
    void minimizeOrRestore();
    bool isInScrollingColumn() const { return isInColumn && ! isBesideWebPage(); }
    void showNeighbour (int step);
    void letWebPageShowNeighbour (int step);

    // True: the key did something.
    bool stepKeyPressed (const juce::KeyPress& key);
    bool viewKeyPressed (const juce::KeyPress& key);
    bool zoomKeyPressed (const juce::KeyPress& key);
    bool controlKeyPressed (const juce::KeyPress& key);
    bool periodKeyPressed (int keyCode);
    bool escapePressed();
    bool securityKeyPressed (const juce::KeyPress& key);
    void giveUpDrag();
    bool hasDrawingTools() const;                        // on show over this chart

    CK_MainBlock pricePane;
    ChartIndicators indicators;
    IndicatorChooser indicatorChooser { indicators };
    ChartPanes panes { pricePane, indicators };
    ChartTitle title { *this, pricePane, indicators };
    std::unique_ptr<CX_Coordinate> timeAxis;
    std::unique_ptr<ChartCursor> cursor;
    std::unique_ptr<AreaOperator> rangeSelection;
    std::unique_ptr<InfoLandMine> newsMarks;             // not in small charts
    std::unique_ptr<CTabBarWithBorderLine> periodTabs;
    std::unique_ptr<ChartMenus> menus;
    std::unique_ptr<ChartMouse> mouse;

    Form form = Form::small;
    bool isInGrid = false;                               // of charts, which turns its pages with the wheel
    bool isInColumn = false;                             // another chart, or the web page above, chooses the security
    bool savesChanges = false;                           // not while the program, instead of the user, arranges the chart
    juce::var defaults;                                  // for a user without an arrangement of his own
    CallbackHandle rightsChanged;
};
