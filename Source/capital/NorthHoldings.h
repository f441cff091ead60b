// 北向持股: what northbound investors hold of each share, and how that changes.
#pragma once

#include "QZ_Common/DataFeeds.h"
#include "RankList/QuotationView.h"

class CNWardFund_TableView final : public CQuotationViewBase                     // panel "NWardStock"
{
public:
    explicit CNWardFund_TableView (const PanelContext& context);

    void applyLayoutParams (const juce::var& settings) override;
    void reloadData() override;

private:
    void requestFigures();
    void holdingsArrived (const juce::var& answer);
    void holdingsFailed();
    void listShares();
    void showUpdateTime (const juce::var& answer);
    bool fillCell (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& cell) const;

    std::unordered_map<std::string, juce::var> holdings; // rows of the answer by code
    bool areSharesListed = false;
    LibraryQuestion holdingsQuestion, updateTimeQuestion;
    CallbackHandle updateSubscription, reconnectionSubscription, newDaySubscription;
};
