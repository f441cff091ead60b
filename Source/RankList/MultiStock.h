// Small charts side by side: those of a list, page by page, or one security in several periods.
#pragma once

#include "shell/framework/InnerPanel.h"

class MultiStockComponent final : public BaseComponent, private juce::KeyListener
{
public:
    explicit MultiStockComponent (const PanelContext& context);

    void applyLayoutParams (const juce::var& settings) override;
    juce::var getPageState() const override;                                     // cells, their shares and their period
    void commandArrived (const ComponentCommand& command) override;
    juce::String getStockCode() const override;
    juce::String getStockName() const override;
    const ComponentParams& getComponentParams() override;
    void tabChanged (const TabEvent& tab) override;

    void nextPage();
    void previousPage();

    void mouseDown (const juce::MouseEvent& event) override;                     // over the cells, too, like mouseWheelMove
    void mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel) override;
    bool keyPressed (const juce::KeyPress& key) override;
    bool keyPressed (const juce::KeyPress& key, juce::Component*) override { return keyPressed (key); }  // before the cell with the focus
    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    struct Cell
    {
        std::unique_ptr<InnerPanel> chart;
        juce::String code;
        juce::Rectangle<int> place;
    };

    void readSettings (const juce::var& settings);
    void restoreCountAndPeriod (const juce::var& pageState);
    void rebuildCells();
    std::unique_ptr<InnerPanel> makeChart (int index);
    void showInAllCharts (const juce::String& code);
    void showWithNeighbours (const juce::String& code);
    void showFrom (const juce::String& code);
    void showCell (size_t index, const juce::String& code);
    void showPage (int first);
    void restoreCells (const juce::var& pageState);
    void showNeighbour (int step);
    void select (int index);
    bool isKeyboardInChart() const { constexpr bool orChild = true; return hasKeyboardFocus (orChild) && ! hasKeyboardFocus (! orChild); }
    void selectCellOf (const juce::String& code);
    void rememberListOfSecurities (const ComponentCommand& stockChosen);
    void updateFromWatchList();
    bool showsWatchList() const { return ! showsPeriodsOfOneSecurity && params.typeLinkage == ComponentParams::watchListGroup; }
    bool hasStateToRestore() const { return stateToRestore.isObject(); }
    void updateOtherPanels();
    void changeCellCount (int newCount);
    void chooseStock();
    void selectAlongRows (int step);
    void selectAlongColumns (int step);
    bool hasSecurity (int cell) const { return cells[static_cast<size_t> (cell)].code.isNotEmpty(); }
    void openSelected();
    void showPeriodMenu (const TabEvent& tab);
    void selectPeriod (int id);
    int  periodOfCell (int index) const;                 // a BarPeriod, or -1 for a minute chart
    int  getColumns() const;

    std::vector<Cell> cells;
    juce::var cellSettings;
    juce::StringArray codeList;
    int cellCount = 4, selectedCell = 0, firstRow = 0;   // firstRow: of the list, in the first cell
    int periodId = 1;                                    // entry of the period menu: the minute chart
    bool showsPeriodsOfOneSecurity = false;              // in all charts; else each chart shows another security of the list
    juce::var stateToRestore;                            // from getPageState, until the command with the page's list has come
};
