// Lists that show the present day live, or any past one: the sectors, and the members of the one chosen there.
#pragma once

#include "RankList/QuotationView.h"

class CQuotationWithHistory : public CQuotationViewBase
{
public:
    explicit CQuotationWithHistory (const PanelContext& context) : CQuotationViewBase (context) { showFailuresOf (historyQuestion); }

    void applyLayoutParams (const juce::var& settings) override;
    juce::var getPageState() const override;             // with the day
    void setBlock (const juce::String& blockId, const juce::String& codeToSelect = {}, int rowToSelect = 0) override;
    void sortByColumn (int columnId, bool descending) override;
    void reloadData() override;

protected:
    virtual void requestHistory (const std::string& blockId, const std::string& date, JsonCallback onAnswer) = 0;
    virtual void updateLinkedPanels() {}                 // called when the rows of a past day are there

    bool isLive() const { return chosenDay == 0; }
    void showInLinkedPanels (const juce::String& code) override;                 // with the day

    int64_t chosenDay = 0;                               // shown by the next setBlock; 0: live

private:
    void askForPastDay();
    void showPastDay (const juce::var& answer);

    // After a failure the linked panels don't keep what belonged to the former day or sector, either.
    LibraryQuestion historyQuestion { [this] (const juce::var& answer) { showPastDay (answer); }, [this] { showInLinkedPanels ({}); } };
};

class CBlockListComponent final : public CQuotationWithHistory                   // panel "BlockList": sectors
{
public:
    using CQuotationWithHistory::CQuotationWithHistory;

    void applyLayoutParams (const juce::var& settings) override;
    void commandArrived (const ComponentCommand& command) override;
    void tabChanged (const TabEvent& tab) override;

protected:
    void requestHistory (const std::string& blockId, const std::string& date, JsonCallback onAnswer) override;
    void updateLinkedPanels() override;

private:
    void showDay (int64_t day);
    void selectSector (const juce::String& code);
};

class CStarStockComponent final : public CQuotationWithHistory                   // panel "StarStock": members of the sector that another panel chose
{
public:
    using CQuotationWithHistory::CQuotationWithHistory;

    void applyLayoutParams (const juce::var& settings) override;
    void commandArrived (const ComponentCommand& command) override;

protected:
    void requestHistory (const std::string& blockId, const std::string& date, JsonCallback onAnswer) override;

private:
    void showMembers (const juce::String& sector, int64_t day);
    bool isNewSector (const juce::String& code, int64_t day);
};
