// The day's quota of one northbound channel, what was bought and sold, and how many of its shares rise and fall.
#pragma once

#include "capital/NorthData.h"
#include "shell/framework/BaseComponent.h"
#include "stock/StockInfoData.h"
#include "widgets/Placeholders.h"

std::array<int, 3> divideBar (int width, const std::array<int, 3>& counts, const std::array<int, 3>& textWidths);

class NorthCapital final : public BaseComponent, private CStockInfoData::Listener        // panel "NWardDetail"
{
public:
    explicit NorthCapital (const PanelContext& context);
    ~NorthCapital() override;

    void applyLayoutParams (const juce::var& settings) override;                 // "model": 0 Shanghai, else Shenzhen
    juce::String getStockCode() const override { return params.code; }
    void reloadData() override;

    void paint (juce::Graphics& g) override;
    void resized() override;
    void visibilityChanged() override { refreshNameAndCounts(); }

private:
    class NorthCapitalDetail;

    void quoteChanged() override { repaint(); }
    void refreshNameAndCounts();

    // From the top: the title, the amounts, and how many shares rise and fall.
    int getTitleHeight() const { return getHeight() / 5; }
    int getSharesHeight() const { return getHeight() * 11 / 31; }
    void drawTitle (juce::Graphics& g, juce::Rectangle<int> area) const;
    void drawShares (juce::Graphics& g, juce::Rectangle<int> area) const;
    v1::Dyna getQuoteOfToday() const { return quote.isBeforeFirstTrade() ? v1::Dyna() : quote.getLatestQuote(); }    // zero before the first trade
    std::array<int, 3> countShares() const;              // that rise, stay and fall

    std::optional<NorthChannel> channel;
    juce::String channelName;
    int numShares = 0;
    CStockInfoData quote;                                // of the channel's block
    std::unique_ptr<NorthAmountUpdates> amountUpdates;
    std::unique_ptr<NorthCapitalDetail> detail;
    CallbackHandle newDay;
};
