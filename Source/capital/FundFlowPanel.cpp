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

struct OrderSize { ConstantText name; v1::FlowBySize v1::FundFlow::* amounts; };
constexpr OrderSize orderSizes[]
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
    for (size_t i = 0; i < std::size (orderSizes); ++i)
    {
        const auto& amounts = flow.*orderSizes[i].amounts;
        parts[i] = { juce::String (orderSizes[i].name) + "流出"_s, (double) amounts.out };
        parts[parts.size() - 1 - i] = { juce::String (orderSizes[i].name) + "流入"_s, (double) amounts.in };
    }
    return parts;
}

// The amount of one part of the pie, and how much of the whole it is: "2.50亿 { 12.50% }".
juce::String formatFlowPart (const v1::FundFlow& flow, int part)
{
    const auto parts = getFlowParts (flow);
    const double amount = parts[(size_t) part].amount;
    const double total = totalOf (parts);
    const double percent = total > 0 ? amount / total * 100 : 0;
    return formatAmount (amount) + " { " + formatFixed (percent, 2) + "% }";
}

// What the main force (the investors with the largest orders) put in, took out, and the difference of both.
std::array<FlowPart, 3> getMainFlows (const v1::FundFlow& flow)
{
    const FlowPart in { "主力流入"_s, (double) flow.mainForceIn };
    const FlowPart out { "主力流出"_s, (double) flow.mainForceOut };
    const FlowPart net { flow.mainForceNet >= 0 ? "主力净流入"_s : "主力净流出"_s, std::abs ((double) flow.mainForceNet) };
    return { in, out, net };
}

//======================================================================================================================
void pieComponent::setFlow (const v1::FundFlow& flow)
{
    parts = getFlowParts (flow);
    computeSectors();
    repaint();
}

// Computes the outlines of the pie's parts: a sector for each, and a larger one, its highlight, for when the mouse is over it.
void pieComponent::computeSectors()
{
    sectors.clear();
    highlights.clear();
    const double total = totalOf (parts);
    if (total <= 0)
        return;

    constexpr int margins = 40, raisedBy = 7;
    const int room = std::min (getWidth(), getHeight());
    const int diameter = room > margins ? room - margins : room;                 // a very small pie has no margins
    const int radius = diameter / 2;
    const auto circle = juce::Rectangle<int> (2 * radius, 2 * radius).withCentre (getLocalBounds().getCentre()).toFloat();
    const float sizeOfHole = 0;
    float startAngle = 0;
    for (const auto& part : parts)
    {
        const auto endAngle = startAngle + (float) (part.amount / total) * juce::MathConstants<float>::twoPi;
        sectors.emplace_back().addPieSegment (circle, startAngle, endAngle, sizeOfHole);
        highlights.emplace_back().addPieSegment (circle.expanded (raisedBy), startAngle, endAngle, sizeOfHole);
        startAngle = endAngle;
    }
}

// Draws the parts of the pie. The raised part comes last, as it covers the edges of its neighbours.
void pieComponent::paint (juce::Graphics& g)
{
    if (sectors.empty())
        return;

    for (size_t i = 0; i < sectors.size(); ++i)
    {
        g.setColour (juce::Colour (partColours[i]));
        g.fillPath (sectors[i]);
    }
    g.setColour (juce::Colour (partColours[raisedPart]));
    g.fillPath (highlights[(size_t) raisedPart]);
}

void pieComponent::mouseMove (const juce::MouseEvent& event)
{
    const auto isUnderMouse = [&] (const juce::Path& sector) { return sector.contains (event.position); };
    const auto sectorUnderMouse = std::ranges::find_if (sectors, isUnderMouse);
    const bool isOverPie = sectorUnderMouse != sectors.end();
    raisePart (isOverPie ? (int) (sectorUnderMouse - sectors.begin()) : defaultPart);
}

// Draws this part of the pie larger than the others, and tells the panel beside the pie to show its amount.
void pieComponent::raisePart (int part)
{
    if (part == raisedPart)
        return;
    raisedPart = part;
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

void TipFundComponent::showPart (int part)
{
    shownPart = part;
    repaint();
}

// The width at which the longest texts of this panel fit. The pie beside it gets what is left.
int TipFundComponent::getNeededWidth()
{
    const int widthOfMainFlow = getTextWidth (figureFont(), "主力净流入"_s) + captionGap + getTextWidth (figureFont(), "1234.56亿"_s);
    const int widthOfPart = getTextWidth (partFont(), "1234.56亿 { 12.34% }"_s) + 2 * margin;
    return margin + std::max (widthOfMainFlow, widthOfPart);
}

// Draws the texts beside a pie that shows how much money went into a share and out of it today. Three rows are about
// the main force, the investors with the largest orders. A box below is about the part of the pie under the mouse.
void TipFundComponent::paint (juce::Graphics& g)
{
    // One row stays empty at the top, and one at the bottom.
    constexpr int rowsOfFlows = 3, rowsOfBox = 2, emptyRows = 2, maxHeightOfBox = 50;
    const int rowHeight = getHeight() / (rowsOfFlows + rowsOfBox + emptyRows);
    auto area = getLocalBounds().reduced (0, rowHeight).withTrimmedLeft (margin);

    // What the main force put in, what it took out, and the difference of both.
    const auto shownFlow = flow.value_or (v1::FundFlow());
    const auto [in, out, net] = getMainFlows (shownFlow);
    const int colourOfNet = shownFlow.mainForceNet < 0 ? skin::window::fall : skin::window::rise;
    drawMainFlow (g, in, skin::window::rise, area.removeFromTop (rowHeight));
    drawMainFlow (g, out, skin::window::fall, area.removeFromTop (rowHeight));
    drawMainFlow (g, net, colourOfNet, area.removeFromTop (rowHeight));
    drawPartUnderMouse (g, area.removeFromBottom (std::min (rowsOfBox * rowHeight, maxHeightOfBox)));
}

// Draws one of the main force's flows: its name, and behind the name the amount if the exchange has sent any figures.
void TipFundComponent::drawMainFlow (juce::Graphics& g, const FlowPart& mainFlow, int colourOfAmount, juce::Rectangle<int> row) const
{
    g.setFont (figureFont());
    g.setColour (getSkinColour (skin::window::flat));
    drawText (g, mainFlow.name, row, juce::Justification::centredLeft);

    row.removeFromLeft (getTextWidth (figureFont(), mainFlow.name) + captionGap);
    g.setColour (getSkinColour (colourOfAmount));
    if (flow)
        drawText (g, formatAmount (mainFlow.amount), row, juce::Justification::centredLeft);
}

// Draws a box with the name and the amount of one part of a pie: the part under the mouse. The pie shows how much money
// went into a share and out of it today, by large and small orders.
void TipFundComponent::drawPartUnderMouse (juce::Graphics& g, juce::Rectangle<int> box) const
{
    g.setColour (getSkinColour (skin::ranking::title));
    g.fillRect (box);

    const auto parts = getFlowParts (flow.value_or (v1::FundFlow()));
    box.removeFromLeft (margin / 2);
    g.setColour (getSkinColour (skin::ranking::titleText));
    g.setFont (partFont());
    drawText (g, parts[(size_t) shownPart].name, box.removeFromTop (box.getHeight() / 2), juce::Justification::centredLeft);

    // There is no amount until the exchange has sent figures (`flow`).
    if (flow)
        drawText (g, formatFlowPart (*flow, shownPart), box, juce::Justification::centredLeft);
}

//======================================================================================================================
static_assert (detailFundComponent::fullHeight == tableTitleHeight + (int) std::size (orderSizes) * tableRowHeight);

class detailFundComponent::detailFundLayer final : public juce::Component
{
public:
    std::optional<v1::FundFlow> flow;

    // A table of what flowed in and out, with a row for each size of orders.
    void paint (juce::Graphics& g) override
    {
        auto area = getLocalBounds();
        const auto header = area.removeFromTop (tableTitleHeight);
        g.setColour (getSkinColour (skin::list::header));
        g.fillRect (header);
        drawColumnTitle (g, "流入"_s, skin::window::rise, divideRow (header).inflow);
        drawColumnTitle (g, "流出"_s, skin::window::fall, divideRow (header).outflow);
        if (! flow)
            return;
        for (const auto& orderSize : orderSizes)
            drawRow (g, area.removeFromTop (tableRowHeight), orderSize.name, (*flow).*orderSize.amounts);
    }

private:
    struct Cells { juce::Rectangle<int> name, inflow, outflow; };

    // The cells of a row of the table, all three equally wide.
    static Cells divideRow (juce::Rectangle<int> row)
    {
        constexpr int gap = 30, nameIndent = 18;
        const int columnWidth = row.getWidth() / 3;
        const auto name = row.removeFromLeft (columnWidth).withTrimmedLeft (nameIndent);
        const auto inflow = row.removeFromLeft (columnWidth).withTrimmedRight (gap);
        return { name, inflow, row.withTrimmedRight (gap) };
    }

    // The title of a column, with a small square at its left in the colour of the column's amounts.
    static void drawColumnTitle (juce::Graphics& g, const juce::String& title, int colourId, juce::Rectangle<int> cell)
    {
        constexpr int squareSize = 12, gap = 8;
        g.setFont (partFont());
        g.setColour (getSkinColour (skin::list::text));
        drawText (g, title, cell, juce::Justification::centredRight);

        const int startOfTitle = cell.getRight() - getTextWidth (partFont(), title);
        g.setColour (getSkinColour (colourId));
        g.fillRect (startOfTitle - gap - squareSize, cell.getCentreY() - squareSize / 2, squareSize, squareSize);
    }

    // What flowed in and out by orders of this size. The frame begins on the last line of the row above, so that one line divides two rows.
    static void drawRow (juce::Graphics& g, juce::Rectangle<int> row, const juce::String& orderSize, const v1::FlowBySize& amounts)
    {
        constexpr bool hasDots = false;
        const auto cells = divideRow (row);
        g.setFont (figureFont());
        g.setColour (getSkinColour (skin::list::text));
        drawText (g, orderSize, cells.name, juce::Justification::centredLeft, hasDots);
        g.setColour (getSkinColour (skin::window::rise));
        drawText (g, formatAmount ((double) amounts.in), cells.inflow, juce::Justification::centredRight, hasDots);
        g.setColour (getSkinColour (skin::window::fall));
        drawText (g, formatAmount ((double) amounts.out), cells.outflow, juce::Justification::centredRight, hasDots);

        const auto frame = row.withTop (row.getY() - 1);
        g.setColour (getSkinColour (skin::list::grid));
        g.drawRect (frame);
    }
};

detailFundComponent::detailFundComponent() : table (std::make_unique<detailFundLayer>())
{
    constexpr bool vertically = true, horizontally = false, deletesTable = false;
    viewport.setViewedComponent (table.get(), deletesTable);
    viewport.setScrollBarsShown (vertically, horizontally);
    viewport.setScrollBarThickness (10);
    addAndMakeVisible (viewport);
}

detailFundComponent::~detailFundComponent() = default;

void detailFundComponent::setFlow (const std::optional<v1::FundFlow>& flow)
{
    table->flow = flow;
    table->repaint();
}

void detailFundComponent::resized()
{
    viewport.setBounds (getLocalBounds());
    const bool needsScrollBar = getHeight() < fullHeight;
    const int widthOfScrollBar = needsScrollBar ? viewport.getScrollBarThickness() : 0;
    table->setSize (getWidth() - widthOfScrollBar, fullHeight);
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
    if (command.is (HubCommand::stockChosen))
        setStockCode (command.getText ("Code"));
}

void FundFlowComponent::setStockCode (const juce::String& code)
{
    if (code == params.code)
        return;
    params.code = code;
    showFlow (std::nullopt);                             // the former security's figures go before the new ones come
    followQuote();
}

// Gets the live money flows of the security while the panel is visible.
void FundFlowComponent::followQuote()
{
    subscription = nullptr;
    if (params.code.isEmpty() || ! isVisible())
        return;
    subscription = std::make_unique<LiveObject<IFullQuoteStock>> (params.code.toStdString(), [this] (const auto& message)
    {
        const bool isBeforeFirstTrade = IFullQuoteStock::is_time2clear (message);
        showFlow (isBeforeFirstTrade ? v1::FundFlow() : IFullQuoteStock::to_fundflow (message));
    });
}

// The exchange may know a security now that it didn't know when the panel asked for it.
void FundFlowComponent::reloadData()
{
    if (subscription != nullptr && ! subscription->isKnownToLibrary())
        followQuote();
}

// Shows these money flows, or no figures if none are known yet.
void FundFlowComponent::showFlow (const std::optional<v1::FundFlow>& flow)
{
    tipPanel.setFlow (flow);
    pieChart.setFlow (flow.value_or (v1::FundFlow()));
    detailPanel.setFlow (flow);
}

void FundFlowComponent::paint (juce::Graphics& g)
{
    g.fillAll (getSkinColour (skin::window::background));
    g.setColour (getSkinColour (skin::finance::frame));
    g.drawRect (getLocalBounds());

    constexpr int indent = 20;
    constexpr bool hasDots = false;
    const auto caption = getLocalBounds().removeFromBottom (captionHeight);
    g.setColour (getSkinColour (skin::ranking::title));
    g.fillRect (caption);
    g.setColour (getSkinColour (skin::ranking::titleText));
    g.setFont (makeYaHeiFont (18.0f));
    drawText (g, "资金分析"_s, caption.withTrimmedLeft (indent), juce::Justification::centredLeft, hasDots);
}

// The main force's figures and the pie beside them get three fifths of the height. The table stands below.
void FundFlowComponent::resized()
{
    auto area = getLocalBounds().withTrimmedBottom (captionHeight);
    auto upper = area.removeFromTop (area.getHeight() * 3 / 5);
    tipPanel.setBounds (upper.removeFromLeft (std::min (TipFundComponent::getNeededWidth(), upper.getWidth())));
    pieChart.setBounds (upper);
    detailPanel.setBounds (area.reduced (margin, 0).removeFromTop (detailFundComponent::fullHeight));
}
