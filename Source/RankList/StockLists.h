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

protected:
    bool selectPreviousTab() override;
    virtual void showLinkedStock (const juce::String& code, const juce::String& sourceList);   // sourceList: where it was chosen
    void showMembers (const juce::String& code);
    bool isPageOpening() const { return wasSentOnOpeningThisPage (lastCommand); }
    bool keepsFormerSelection() const { return isReopened() && isPageOpening(); }

private:
    void prepareTabs();
    void showSectorOnTab();
    void takeKeyboardFromMenu() { if (isShowing()) getTable().getView().grabKeyboardFocus(); }
    void sectorTabChosen (const TabEvent& tab, v1::eBlockType type);
    void openSectorMenu (const TabEvent& tab, v1::eBlockType type);
    void showSector (const juce::String& code);
    void undoTabClick();

    std::map<juce::String, juce::String> lastSectorOfTab;
    bool isGoingBackToTab = false;
    juce::String tabOfShownList;                         // the current tab is another one while the user chooses a sector
};

class HuShenIndexComponent : public StockListComponent   // panel "HuShenIndexList"
{
public:
    using StockListComponent::StockListComponent;

protected:
    void showLinkedStock (const juce::String& code, const juce::String& sourceList) override;
};
