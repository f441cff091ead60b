// The sectors that a share belongs to, and the members of the one chosen there, with the share marked among them.
#pragma once

#include "RankList/QuotationView.h"
#include "shell/framework/InnerPanel.h"

class CRelationBlockComponent final : public BaseComponent
{
public:
    explicit CRelationBlockComponent (const PanelContext& context) : BaseComponent (context) {}

    void applyLayoutParams (const juce::var& settings) override;
    void commandArrived (const ComponentCommand& command) override;
    void reloadData() override;
    juce::String getStockCode() const override { return shareCode; }
    juce::var getPageState() const override;             // the marked sector and member
    void resized() override;

private:
    BaseComponent* getMainInnerPanel() const override { return memberPanel.get(); }
    void turnOffSortingOfSectors();
    void showMembersOf (const juce::String& sector);
    void makeList (InnerPanel& panel, const juce::String& nameEnding, const juce::String& caption, int tableType, const juce::var& settings);
    void loadRelatedBlocks();
    void restoreSelection();
    bool isSectorListed (const juce::String& code) const { return getSectorList().getModel().rowOfCode (code.toStdString()) >= 0; }
    void selectSector (const juce::String& code) { getSectorList().selectStock (code); }
    juce::String getSelectedSector() const { return getSectorList().getStockCode(); }
    CQuotationViewBase& getSectorList() const { return *static_cast<CQuotationViewBase*> (sectorPanel.get()); }
    CQuotationViewBase& getMemberList() const { return *static_cast<CQuotationViewBase*> (memberPanel.get()); }

    static constexpr int tableTypeOfSectors = 6, tableTypeOfMembers = 7;
    juce::String shareCode;
    juce::var selectionToRestore;                        // of when the user left the page, until its share is known again
    InnerPanel sectorPanel { *this }, memberPanel { *this };
};
