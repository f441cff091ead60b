// "LimitUpBlockAnalysis": the sectors that today's limit-ups come from. The chosen one is told to the panels of its page.
#pragma once

#include "info/LimitUpData.h"
#include "shell/framework/BaseComponent.h"
#include "widgets/RowHover.h"

class LimitUp_BlockAnalysis final : public BaseComponent, private LimitUp_InfoData::CListener, private juce::TableListBoxModel
{
public:
    explicit LimitUp_BlockAnalysis (const PanelContext& context);
    ~LimitUp_BlockAnalysis() override;

    juce::var getPageState() const override;                                     // the chosen sector
    void reloadData() override { data.askAgain(); }
    void resized() override;
    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;

private:
    struct TableLook;

    void limitUpDataChanged() override;
    void chooseDefaultSector();
    void chooseNoSector();

    int  getNumRows() override { return static_cast<int> (data.getBlocks().size()); }
    void paintRowBackground (juce::Graphics& g, int row, int width, int height, bool selected) override;
    void paintCell (juce::Graphics& g, int row, int column, int width, int height, bool selected) override;
    void cellClicked (int row, int column, const juce::MouseEvent& event) override;
    void cellDoubleClicked (int row, int column, const juce::MouseEvent& event) override;
    void returnKeyPressed (int row) override;
    void selectedRowsChanged (int row) override;

    LimitUp_InfoData data;
    juce::String chosenSector;                           // stays selected wherever its row moves
    juce::String sectorOfLastVisit;                      // the sector chosen when the page was left, until the list is there
    std::unique_ptr<TableLook> tableLook;
    juce::TableListBox table { {}, this };
    RowHover hover { table };
    int hoveredColumn = 0;
    juce::String clickedCode;                            // at the second half of a double click, another cell may lie under the mouse
};
