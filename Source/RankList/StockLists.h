// The lists of the market: shares of a board or sector, and indices.
#pragma once

#include "RankList/QuotationView.h"

class StockListComponent : public CQuotationViewBase     // panel "ReportList"
{
public:
    using CQuotationViewBase::CQuotationViewBase;

    void applyLayoutParams (const juce::var& settings) override;
    void commandArrived (const ComponentCommand& command) override;
    void tabChanged (const TabEvent& tab) override;
    bool keyPressed (const juce::KeyPress& key) override;

protected:
    virtual void showLinkedStock (const juce::String& code, const juce::String& sourceLinkage);
    void showMembers (const juce::String& code);         // of an index or sector; other codes change nothing

private:
    void showSectorOnTab();
    void openSectorMenu (const TabEvent& tab);
    void showSector (const juce::String& code);

    std::map<juce::String, juce::String> sectors;        // by tab, the one shown last
    bool goesBack = false;                               // to a former tab
    juce::String shownTab;                               // whose list is on show
};

class HuShenIndexComponent : public StockListComponent   // panel "HuShenIndexList"
{
public:
    using StockListComponent::StockListComponent;

protected:
    void showLinkedStock (const juce::String& code, const juce::String& sourceLinkage) override;
};
