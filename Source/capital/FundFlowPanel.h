// Today's money flows of one security: the main force in figures, all order sizes as a pie and as a table.
#pragma once

#include "QZ_Common/LiveObject.h"
#include "shell/framework/BaseComponent.h"

// What flowed out, from the largest orders to the smallest, then what flowed in, from the smallest to the largest.
struct FlowPart { juce::String name; double amount = 0; };
std::array<FlowPart, 8> getFlowParts (const v1::FundFlow& flow);
juce::String formatFlowPart (const v1::FundFlow& flow, int part);                // "2.50亿 { 12.50% }"
std::array<FlowPart, 3> getMainFlows (const v1::FundFlow& flow);                 // in, out and net: "主力净流入" or "主力净流出"

class pieComponent final : public juce::Component
{
public:
    static constexpr int defaultPart = 7;                // the inflow by the largest orders, shown while the mouse is over no part

    void setFlow (const v1::FundFlow& flow);
    std::function<void (int part)> onHover;

    void paint (juce::Graphics& g) override;
    void resized() override { computeSectors(); }
    void mouseMove (const juce::MouseEvent& event) override;
    void mouseExit (const juce::MouseEvent&) override { raisePart (defaultPart); }

private:
    void computeSectors();
    void raisePart (int part);

    std::array<FlowPart, 8> parts;
    std::vector<juce::Path> sectors, highlights;         // of the parts, usual and raised; none without trade
    int raisedPart = defaultPart;
};

class TipFundComponent final : public juce::Component
{
public:
    void setFlow (const std::optional<v1::FundFlow>& newFlow);                   // an unknown one has no figures
    void showPart (int part);
    static int getNeededWidth();

    void paint (juce::Graphics& g) override;

private:
    void drawMainFlow (juce::Graphics& g, const FlowPart& mainFlow, int colourOfAmount, juce::Rectangle<int> row) const;
    void drawPartUnderMouse (juce::Graphics& g, juce::Rectangle<int> box) const;

    std::optional<v1::FundFlow> flow;
    int shownPart = pieComponent::defaultPart;           // of the pie
};

class detailFundComponent final : public juce::Component
{
public:
    static constexpr int fullHeight = 153;

    detailFundComponent();
    ~detailFundComponent() override;
    void setFlow (const std::optional<v1::FundFlow>& flow);                      // an unknown one has no rows

    void resized() override;

private:
    class detailFundLayer;
    std::unique_ptr<detailFundLayer> table;
    juce::Viewport viewport;
};

class FundFlowComponent final : public BaseComponent                             // panel "FundFlow"
{
public:
    explicit FundFlowComponent (const PanelContext& context);

    void commandArrived (const ComponentCommand& command) override;
    void setStockCode (const juce::String& code) override;
    juce::String getStockCode() const override { return params.code; }
    void reloadData() override;

    void paint (juce::Graphics& g) override;
    void resized() override;
    void visibilityChanged() override { followQuote(); }

private:
    void followQuote();
    void showFlow (const std::optional<v1::FundFlow>& flow);

    std::unique_ptr<LiveObject<IFullQuoteStock>> subscription;                   // while the panel is visible
    TipFundComponent tipPanel;
    pieComponent pieChart;
    detailFundComponent detailPanel;
};
