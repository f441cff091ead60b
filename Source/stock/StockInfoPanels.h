// The panels that read the live quote: the grid of figures, the order book and the title row.
#pragma once

#include "stock/StockInfoData.h"
#include "stock/StockPanel.h"

class StockInfoPanel : public StockPanel, private CStockInfoData::Listener
{
public:
    void reloadData() override;

protected:
    explicit StockInfoPanel (const PanelContext& context);

    void showSecurity() override { data.setCode (params.code); }
    void stopFollowing() override { data.pause(); }
    void quoteChanged() override { repaint(); }

    CStockInfoData data;
};

// Two columns of labels and values. An index, a share and a STAR share each have their own list of labels.
class CStockInfoDetail : public StockInfoPanel
{
public:
    explicit CStockInfoDetail (const PanelContext& context);

    int getPreferredHeight() const override;             // an index has fewer figures
    void paint (juce::Graphics& g) override;

private:
    const juce::StringArray& getLabels() const;
    void drawFigure (juce::Graphics& g, const juce::String& label, const v1::Dyna& quote, juce::Rectangle<float> row, bool isInFirstColumn) const;

    struct Labels { juce::StringArray ofIndex, ofShare, ofStarShare; };
    static Labels readLabels();

    const Labels labels;
};

struct OrderLevel
{
    juce::String name;
    double price;                                        // 0: no order
    int64_t lots;
};

// From the highest offer down to the lowest bid.
std::vector<OrderLevel> getOrderLevels (const v1::FiveOrder& orders, const v1::ObjInfo& security);

// 委比, and 委差 in lots.
std::pair<juce::String, juce::String> getOrderBalance (const v1::FiveOrder& orders, const v1::ObjInfo& security);

// Five levels a side, with the balance of all orders above.
class CStockInfoFive : public StockInfoPanel
{
public:
    explicit CStockInfoFive (const PanelContext& context) : StockInfoPanel (context) {}

    int getPreferredHeight() const override { return 265; }
    void paint (juce::Graphics& g) override;

private:
    void drawBalance (juce::Graphics& g, juce::Rectangle<float> area, const v1::FiveOrder& orders) const;
    void drawLevels (juce::Graphics& g, juce::Rectangle<float> area, const v1::FiveOrder& orders) const;
};

// Name and code over price and change, on a glow in the colour of the day.
class CStockInfoTitle : public StockInfoPanel
{
public:
    explicit CStockInfoTitle (const PanelContext& context) : StockInfoPanel (context) {}

    void paint (juce::Graphics& g) override;

private:
    void drawPriceAndChange (juce::Graphics& g, const v1::Dyna& quote, juce::Rectangle<int> row) const;
};
