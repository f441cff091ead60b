// "Limitup": the shares that reached the price limit today or broke away from it again, each time that it happened.
#pragma once

#include "info/LimitUpData.h"
#include "shell/framework/BaseComponent.h"
#include "widgets/RowHover.h"

class LimitUp_InfoComponent final : public BaseComponent, private LimitUp_InfoData::CListener, private juce::ListBoxModel
{
public:
    explicit LimitUp_InfoComponent (const PanelContext& context);

    juce::var getPageState() const override;             // the chosen row, and how far the list is scrolled
    void reloadData() override { data.askAgain(); }
    void resized() override { list.setBounds (placeTabBarAndGetRest()); }
    void paint (juce::Graphics& g) override;
    void lookAndFeelChanged() override;

private:
    void limitUpDataChanged() override;
    int  getScrollPosition() const;
    void scrollBelowNewRows (int formerPosition, int idOfFormerNewestRow);
    void updateNewestRow();
    bool hasLoadingFailed() { return getNumRows() == 0 && data.hasFailed(); }

    int  getNumRows() override { return static_cast<int> (data.getStocks().size()); }
    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected) override;
    void listBoxItemClicked (int row, const juce::MouseEvent& event) override;
    void listBoxItemDoubleClicked (int row, const juce::MouseEvent& event) override;
    void reportRowClick() const;

    LimitUp_InfoData data;
    static constexpr int noRow = -1, nothingToRestore = 0;
    int idOfNewestRow = noRow, idOfSelectedRow = noRow;  // ids from the server, which begin with 1 each day
    int positionToRestore = nothingToRestore;            // how far the list was scrolled when the page was left, until its rows are there
    juce::ListBox list { {}, this };
    RowHover hover { list };
};
