// Nine top tens of a board side by side: the day's strongest and weakest shares by change, speed, volume and orders.
#pragma once

#include "RankList/QuotationView.h"
#include "shell/framework/InnerPanel.h"

namespace RankList
{
class CRankComponent final : public CQuotationViewBase
{
public:
    static constexpr int tableTypeOfAllRankings = 5;     // its columns are those of the first ranking, of the second...
    CRankComponent (const PanelContext& context, size_t number);

    using CQuotationViewBase::showBlockAsUserLeftIt;

    void prepareTitles (std::vector<stTableColumn>& columns) override;
    void lookAndFeelChanged() override;
    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    void addPeriodBox();
    void periodChosen();
    void loadRanking (int rowToSelect) { setBlock (getShownBlock(), {}, rowToSelect); }
    void showChosenPeriod (stTableColumn& lastColumn);
    void renewColumns() { setTableType (tableTypeOfAllRankings); }       // prepareTitles chooses them and fits them to the list's width

    const size_t rankingNumber;                          // 0 to 8
    juce::ComboBox periodBox;                            // only of rankings by the change of the last minutes
};

class CRankListComponent final : public BaseComponent
{
public:
    explicit CRankListComponent (const PanelContext& context);

    void applyLayoutParams (const juce::var& settings) override;
    void tabChanged (const TabEvent& tab) override;
    juce::var getPageState() const override;
    bool keyPressed (const juce::KeyPress& key) override;
    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    BaseComponent* getMainInnerPanel() const override { return panels[listWithSelection]->get(); }
    CRankComponent& getList (size_t number) const;
    void restoreLists (const juce::var& formerState);
    void setBlockForAll (const juce::String& blockId);
    int  getUsualSelection (size_t list) const;
    void makeRanking (size_t number);
    void deselectOtherRankings (size_t list);

    std::array<std::unique_ptr<InnerPanel>, 9> panels;
    size_t listWithSelection = 0;                        // the only one with a selected row
    juce::String block;
};
}
