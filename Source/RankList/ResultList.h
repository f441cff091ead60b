// Lists of given securities as panels of their own: results of a selection, and what the user looked at last.
#pragma once

#include "RankList/QuotationView.h"

class CQuotationViewComponent : public CQuotationViewWithResult      // panel "QuotationView"
{
public:
    using CQuotationViewWithResult::CQuotationViewWithResult;

    bool handleMenuCommand (int id, const juce::String& code) override;

protected:
    void addMenuItems (PopupMenu& menu, const juce::String& code) override;
};

class CRecentBrowseComponent : public CQuotationViewBase             // panel "RecentBrowseList"
{
public:
    explicit CRecentBrowseComponent (const PanelContext& context);

    void applyLayoutParams (const juce::var& settings) override;
    juce::var getPageState() const override;
    void reloadData() override;
    const ComponentParams& getComponentParams() override;
    void openStock (const juce::String& code) override;

protected:
    void rowSelected (int row) override;

private:
    void listRecentSecurities();

    CallbackHandle browseCallback;
};
