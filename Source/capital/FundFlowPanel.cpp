#include "capital/FundFlowPanel.h"

#include "QZ_Common/Text.h"
#include "constants/ConstantText.h"
#include "constants/Literals.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int captionHeight = 20, tableTitleHeight = 33, tableRowHeight = 30, margin = 10, captionGap = 8;

struct OrderSize { ConstantText name; v1::FlowBySize v1::FundFlow::* flow; };
constexpr OrderSize sizes[]
{
    { "超大单", &v1::FundFlow::superLarge }, { "大单", &v1::FundFlow::large },
    { "中单", &v1::FundFlow::medium }, { "小单", &v1::FundFlow::small }
};

// In the order of getFlowParts: greens for what flows out, reds for what flows in.
constexpr juce::uint32 partColours[] { 0xff0a4b2a, 0xff018040, 0xff01aa55, 0xff01d56a, 0xffff2d4b, 0xffcc243c, 0xff991b2d, 0xff66121e };

juce::Font figureFont() { return makeYaHeiFont (20.0f); }
juce::Font partFont()   { return makeYaHeiFont (18.0f); }

double totalOf (const std::array<FlowPart, 8>& parts)
{
    double total = 0;
    for (const auto& part : parts)
        total += part.amount;
    return total;
}
}

// The eight parts of the pie: what flowed out, from the largest orders to the smallest, and what flowed in, from the smallest to the largest.
std::array<FlowPart, 8> getFlowParts (const v1::FundFlow& flow)
{
    std::array<FlowPart, 8> parts;
    for (size_t i = 0; i < std::size (sizes); ++i)
    {
        const auto& amounts = flow.*sizes[i].flow;
        parts[i] = { juce::String (sizes[i].name) + "流出"_s, (double) amounts.out };
        parts[parts.size() - 1 - i] = { juce::String (sizes[i].name) + "流入"_s, (double) amounts.in };
    }
    return parts;
}

// The amount of one part of the pie, and how much of the whole it is: "2.50亿 { 12.50% }".
juce::String formatFlowPart (const v1::FundFlow& flow, int part)
{
    const auto parts = getFlowParts (flow);
    const double amount = parts[(size_t) part].amount, total = totalOf (parts);
    return formatAmount (amount) + " { " + formatFixed (total > 0 ? amount / total * 100 : 0, 2) + "% }";
}

// What the main force (the investors with the largest orders) put in, took out, and the difference of both.
std::array<FlowPart, 3> getMainFlows (const v1::FundFlow& flow)
{
    return { { { "主力流入"_s, (double) flow.mainIn }, { "主力流出"_s, (double) flow.mainOut },
               { flow.mainNet >= 0 ? "主力净流入"_s : "主力净流出"_s, std::abs ((double) flow.mainNet) } } };
}

//======================================================================================================================
void pieComponent::setFlow (const v1::FundFlow& flow)
{
    parts = getFlowParts (flow);
    resized();
}

// Computes the outlines of the pie's parts. Each has a second, larger outline for when the mouse is over it.
void pieComponent::resized()
{
    constexpr int border = 40, raisedBy = 7;
    sectors.clear();
    highlights.clear();
    const double total = totalOf (parts);
    if (total > 0)
    {
        const int room = std::min (getWidth(), getHeight());
        const int radius = (room > border ? room - border : room) / 2;
        const auto circle = juce::Rectangle<int> (2 * radius, 2 * radius).withCentre (getLocalBounds().getCentre()).toFloat();
        float start = 0;
        for (const auto& part : parts)
        {
            const auto end = start + (float) (part.amount / total) * juce::MathConstants<float>::twoPi;
            sectors.emplace_back().addPieSegment (circle, start, end, 0);
            highlights.emplace_back().addPieSegment (circle.expanded (raisedBy), start, end, 0);
            start = end;
        }
    }
    repaint();
}

void pieComponent::paint (juce::Graphics& g)
{
    for (size_t i = 0; i < sectors.size(); ++i)
    {
        g.setColour (juce::Colour (partColours[i]));
        g.fillPath (sectors[i]);
    }
    if (! highlights.empty())
    {
        g.setColour (juce::Colour (partColours[hovered]));
        g.fillPath (highlights[(size_t) hovered]);
    }
}

void pieComponent::mouseMove (const juce::MouseEvent& event)
{
    const auto sectorUnderMouse = std::ranges::find_if (sectors, [&] (const juce::Path& sector) { return sector.contains (event.position); });
    setHovered (sectorUnderMouse != sectors.end() ? (int) (sectorUnderMouse - sectors.begin()) : defaultPart);
}

// Raises the part of the pie that is under the mouse, and tells the panel beside the pie to show its amount.
void pieComponent::setHovered (int part)
{
    if (part == hovered)
        return;
    hovered = part;
    repaint();
    if (onHover)
        onHover (part);
}

//======================================================================================================================
void TipFundComponent::setFlow (const std::optional<v1::FundFlow>& newFlow)
{
    flow = newFlow;
    repaint();
}

void TipFundComponent::showPart (int newPart)
{
    part = newPart;
    repaint();
}

// The width at which the longest texts of this panel fit. The pie beside it gets what is left.
int TipFundComponent::getNeededWidth()
{
    const int widthOfMainFlow = getTextWidth (figureFont(), "主力净流入"_s) + captionGap + getTextWidth (figureFont(), "1234.56亿"_s);
    const int widthOfPart = getTextWidth (partFont(), "1234.56亿 { 12.34% }"_s) + 2 * margin;
    return margin + std::max (widthOfMainFlow, widthOfPart);
}

// Above: what the main force put in and took out. In the box below: the amount of the pie's part that is under the mouse.
void TipFundComponent::paint (juce::Graphics& g)
{
    const int rowHeight = getHeight() / 7;
    auto area = getLocalBounds().reduced (0, rowHeight);
    const auto drawFigure = [&] (const FlowPart& figure, int colourId)
    {
        const auto& [caption, amount] = figure;
        auto row = area.removeFromTop (rowHeight).withTrimmedLeft (margin);
        g.setFont (figureFont());
        g.setColour (getSkinColour (skin::window::flat));
        drawText (g, caption, row, juce::Justification::centredLeft);
        g.setColour (getSkinColour (colourId));
        row.removeFromLeft (getTextWidth (figureFont(), caption) + captionGap);
        if (flow)
            drawText (g, formatAmount (amount), row, juce::Justification::centredLeft);
    };
    const auto figures = flow.value_or (v1::FundFlow());
    const auto [in, out, net] = getMainFlows (figures);
    drawFigure (in, skin::window::rise);
    drawFigure (out, skin::window::fall);
    drawFigure (net, figures.mainNet >= 0 ? skin::window::rise : skin::window::fall);

    auto box = area.removeFromBottom (std::min (2 * rowHeight, 50)).withTrimmedLeft (margin);
    g.setColour (getSkinColour (skin::ranking::title));
    g.fillRect (box);
    g.setColour (getSkinColour (skin::ranking::titleText));
    g.setFont (partFont());
    box = box.withTrimmedLeft (margin / 2);
    drawText (g, getFlowParts (figures)[(size_t) part].name, box.removeFromTop (box.getHeight() / 2), juce::Justification::centredLeft);
    if (flow)
        drawText (g, formatFlowPart (figures, part), box, juce::Justification::centredLeft);
}

//======================================================================================================================
static_assert (detailFundComponent::fullHeight == tableTitleHeight + (int) std::size (sizes) * tableRowHeight);

class detailFundComponent::detailFundLayer final : public juce::Component
{
public:
    std::optional<v1::FundFlow> flow;

    // A table of what flowed in and out, with a row for each size of orders.
    void paint (juce::Graphics& g) override
    {
        constexpr int gap = 30, nameIndent = 18;
        auto area = getLocalBounds();
        const int columnWidth = area.getWidth() / 3;
        const auto cellsOf = [columnWidth] (juce::Rectangle<int> row)            // name of the order size, inflow, outflow
        {
            const auto name = row.removeFromLeft (columnWidth).withTrimmedLeft (nameIndent);
            const auto inflow = row.removeFromLeft (columnWidth).withTrimmedRight (gap), outflow = row.withTrimmedRight (gap);
            return std::array { name, inflow, outflow };
        };

        const auto title = area.removeFromTop (tableTitleHeight);
        g.setColour (getSkinColour (skin::list::header));
        g.fillRect (title);
        const auto titles = cellsOf (title);
        for (const bool in : { true, false })
        {
            const auto text = in ? "流入"_s : "流出"_s;
            const auto cell = titles[in ? 1 : 2];
            g.setFont (partFont());
            g.setColour (getSkinColour (skin::list::text));
            drawText (g, text, cell, juce::Justification::centredRight);
            g.setColour (getSkinColour (in ? skin::window::rise : skin::window::fall));
            g.fillRect (cell.getRight() - getTextWidth (partFont(), text) - 20, cell.getCentreY() - 6, 12, 12);
        }
        if (! flow)
            return;

        g.setFont (figureFont());
        for (const auto& size : sizes)
        {
            const auto row = area.removeFromTop (tableRowHeight);
            const auto cells = cellsOf (row);
            const auto& amounts = *flow.*size.flow;
            g.setColour (getSkinColour (skin::list::text));
            drawText (g, size.name, cells[0], juce::Justification::centredLeft, false);
            g.setColour (getSkinColour (skin::window::rise));
            drawText (g, formatAmount ((double) amounts.in), cells[1], juce::Justification::centredRight, false);
            g.setColour (getSkinColour (skin::window::fall));
            drawText (g, formatAmount ((double) amounts.out), cells[2], juce::Justification::centredRight, false);
            g.setColour (getSkinColour (skin::list::grid));
            g.drawRect (row.withHeight (row.getHeight() + 1).withY (row.getY() - 1));
        }
    }
};

detailFundComponent::detailFundComponent() : layer (std::make_unique<detailFundLayer>())
{
    viewport.setViewedComponent (layer.get(), false);
    viewport.setScrollBarsShown (true, false);
    viewport.setScrollBarThickness (10);
    addAndMakeVisible (viewport);
}

detailFundComponent::~detailFundComponent() = default;

void detailFundComponent::setFlow (const std::optional<v1::FundFlow>& flow)
{
    layer->flow = flow;
    layer->repaint();
}

void detailFundComponent::resized()
{
    viewport.setBounds (getLocalBounds());
    layer->setSize (getWidth() - (getHeight() < fullHeight ? viewport.getScrollBarThickness() : 0), fullHeight);
}

//======================================================================================================================
FundFlowComponent::FundFlowComponent (const PanelContext& context) : BaseComponent (context)
{
    pieChart.onHover = [this] (int part) { tipPanel.showPart (part); };
    addAndMakeVisible (tipPanel);
    addAndMakeVisible (pieChart);
    addAndMakeVisible (detailPanel);
}

void FundFlowComponent::commandArrived (const ComponentCommand& command)
{
    if (command.getFunctionNo() == HubCommand::stockChosen)
        setStockCode (command.getText ("Code"));
}

void FundFlowComponent::setStockCode (const juce::String& code)
{
    if (code == params.code)
        return;
    params.code = code;
    showFlow ({});                                       // the former security's figures go before the new ones come
    followQuote();
}

// Gets the live money flows of the security while the panel is visible.
void FundFlowComponent::followQuote()
{
    quote = nullptr;
    if (params.code.isNotEmpty() && isVisible())
        quote = std::make_unique<LiveObject<IFullQuoteStock>> (params.code.toStdString(), [this] (const auto& message)
        {
            const bool isBeforeFirstTrade = IFullQuoteStock::is_time2clear (message);
            showFlow (isBeforeFirstTrade ? v1::FundFlow() : IFullQuoteStock::to_fundflow (message));
        });
}

void FundFlowComponent::visibilityChanged() { followQuote(); }

// The exchange may know a security now that it didn't know when the panel asked for it.
void FundFlowComponent::reloadData()
{
    if (quote != nullptr && ! quote->isKnownToLibrary())
        followQuote();
}

void FundFlowComponent::showFlow (const std::optional<v1::FundFlow>& flow)
{
    tipPanel.setFlow (flow);
    pieChart.setFlow (flow.value_or (v1::FundFlow()));
    detailPanel.setFlow (flow);
}

void FundFlowComponent::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    g.setColour (getSkinColour (skin::finance::frame));
    g.drawRect (getLocalBounds());
    const auto caption = getLocalBounds().removeFromBottom (captionHeight);
    g.setColour (getSkinColour (skin::ranking::title));
    g.fillRect (caption);
    g.setColour (getSkinColour (skin::ranking::titleText));
    g.setFont (makeYaHeiFont (18.0f));
    drawText (g, "资金分析"_s, caption.withTrimmedLeft (20), juce::Justification::centredLeft, false);
}

void FundFlowComponent::resized()
{
    auto area = getLocalBounds().withTrimmedBottom (captionHeight);
    auto upper = area.removeFromTop (area.getHeight() * 3 / 5);
    tipPanel.setBounds (upper.removeFromLeft (std::min (TipFundComponent::getNeededWidth(), upper.getWidth())));
    pieChart.setBounds (upper);
    detailPanel.setBounds (area.reduced (margin, 0).removeFromTop (detailFundComponent::fullHeight));
}
