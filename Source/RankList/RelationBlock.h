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
    juce::String getStockCode() const override { return code; }
    juce::var getPageState() const override;             // the marked sector and member
    void resized() override;

private:
    BaseComponent* getMainInnerPanel() const override { return members.get(); }
    void makeList (InnerPanel& place, const juce::String& suffix, const juce::String& label, int tableType, const juce::var& settings);
    void loadRelatedBlocks();
    CQuotationViewBase& listIn (const InnerPanel& place) const { return *static_cast<CQuotationViewBase*> (place.get()); }

    juce::String code;
    juce::var markedBefore;                              // what was marked when the page was left, until its share is known again
    InnerPanel blocks { *this }, members { *this };
};
