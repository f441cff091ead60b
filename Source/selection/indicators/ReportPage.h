// 研报策略: research papers and changed expectations, each tab a page of the web, and when they were renewed.
#pragma once

#include "selection/PoolData.h"
#include "shell/framework/InnerPanel.h"
#include "widgets/TabBars.h"

class ReportComponent : public BaseComponent
{
public:
    explicit ReportComponent (const PanelContext& context);

    void applyLayoutParams (const juce::var& settings) override;
    void refreshSelection() override;
    void reloadData() override;
    void tabChanged (const TabEvent& tab) override;
    juce::var getPageState() const override;

    bool keyPressed (const juce::KeyPress&) override { return false; }           // the web page takes keys itself once it was clicked
    void paint (juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override;

private:
    BaseComponent* getMainInnerPanel() const override { return webPage.get(); }
    void showTab (const juce::String& id, int index);
    void chooseTab (int tabOfLastVisit);
    std::vector<TabItem> findVisibleTabs() const;
    bool isUsable (const juce::String& id) const;
    void showTabs (int tabOfLastVisit = -1);             // -1: the page isn't opening

    std::vector<TabItem> allTabs;                        // also those that the user may not see
    juce::String shownTab;                               // its id
    juce::Label timeLabel;
    InnerPanel webPage { *this };
    PoolData papers { Pool::researchPages };
    std::vector<CallbackHandle> callbacks;
};
