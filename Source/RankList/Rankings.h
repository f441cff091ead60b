// Nine top tens of a board side by side: the day's strongest and weakest shares by change, speed, volume and orders.
#pragma once

#include "RankList/QuotationView.h"
#include "shell/framework/InnerPanel.h"

namespace RankList
{
class CRankComponent final : public CQuotationViewBase
{
public:
    CRankComponent (const PanelContext& context, size_t ranking);

    using CQuotationViewBase::showBlockAsLeft;
    void setBlock (const juce::String& blockId, const juce::String& codeToSelect = {}, int rowToSelect = -1) override;
    void prepareTitles (std::vector<stTableColumn>& columns) override;
    void lookAndFeelChanged() override;
    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    void periodChosen();

    const size_t ranking;
    juce::ComboBox period;                               // of the speed lists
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
    BaseComponent* getMainInnerPanel() const override { return lists[chosen]->get(); }
    void setBlockForAll (const juce::String& blockId, size_t marked);            // marked: the list with the marked row

    std::array<std::unique_ptr<InnerPanel>, 9> lists;
    size_t chosen = 0;                                   // the list with the row chosen last
    juce::String block;
};
}
