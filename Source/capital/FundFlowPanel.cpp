#include "capital/FundFlowPanel.h"

#include "QZ_Common/Text.h"
#include "constants/ConstantText.h"
#include "constants/Literals.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int captionHeight = 20, tableTitleHeight = 33, tableRowHeight = 30, margin = 10;

struct OrderSize { ConstantText name; v1::FlowBySize v1::FundFlow::* flow; };
constexpr OrderSize sizes[]
{
    { "超大单", &v1::FundFlow::superLarge }, { "大单", &v1::FundFlow::large },
    { "中单", &v1::FundFlow::medium }, { "小单", &v1::FundFlow::small }
};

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

std::array<FlowPart, 8> getFlowParts (const v1::FundFlow& flow)
{
    std::array<FlowPart, 8> parts;
    for (size_t i = 0; i < std::size (sizes); ++i)
    {
        const auto& amounts = flow.*sizes[i].flow;
        parts[i] = { juce::String (sizes[i].name) + "流出"_s, (double) amounts.out };
        parts[7 - i] = { juce::String (sizes[i].name) + "流入"_s, (double) amounts.in };
    }
    return parts;
}

juce::String formatFlowPart (const v1::FundFlow& flow, int part)
{
    const auto parts = getFlowParts (flow);
    const double amount = parts[(size_t) part].amount, total = totalOf (parts);
    return formatAmount (amount) + " { " + formatFixed (total > 0 ? amount / total * 100 : 0, 2) + "% }";
}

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

void pieComponent::resized()
{
    constexpr int border = 40, raised = 7;
    sectors.clear();
    highlights.clear();
    if (const double total = totalOf (parts); total > 0)
    {
        const int room = std::min (getWidth(), getHeight()), radius = (room > border ? room - border : room) / 2;
        const auto circle = juce::Rectangle<int> (2 * radius, 2 * radius).withCentre (getLocalBounds().getCentre()).toFloat();
        float start = 0;
        for (const auto& part : parts)
        {
            const auto end = start + (float) (part.amount / total) * juce::MathConstants<float>::twoPi;
            for (const auto& [list, area] : { std::pair (&sectors, circle), std::pair (&highlights, circle.expanded (raised)) })
                list->emplace_back().addPieSegment (area, start, end, 0);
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
    const auto under = std::ranges::find_if (sectors, [&] (const juce::Path& sector) { return sector.contains (event.position); });
    setHovered (under != sectors.end() ? (int) (under - sectors.begin()) : defaultPart);
}

void pieComponent::setHovered (int part)
{
    if (std::exchange (hovered, part) == part)
        return;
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

// Room for captions and amounts side by side, however little that leaves for the pie.
int TipFundComponent::getNeededWidth()
{
    return margin + std::max (getTextWidth (figureFont(), "主力净流入"_s) + 8 + getTextWidth (figureFont(), "1234.56亿"_s),
                              getTextWidth (partFont(), "1234.56亿 { 12.34% }"_s) + 2 * margin);
}

void TipFundComponent::paint (juce::Graphics& g)
{
    const int unit = getHeight() / 7;
    auto area = getLocalBounds().reduced (0, unit);
    const auto drawFigure = [&] (const FlowPart& figure, int colourId)
    {
        const auto& [caption, amount] = figure;
        auto row = area.removeFromTop (unit).withTrimmedLeft (margin);
        g.setFont (figureFont());
        g.setColour (getSkinColour (skin::window::flat));
        drawText (g, caption, row, juce::Justification::centredLeft);
        g.setColour (getSkinColour (colourId));
        if (flow)
            drawText (g, formatAmount (amount), row.withTrimmedLeft (getTextWidth (figureFont(), caption) + 8), juce::Justification::centredLeft);
    };
    const auto figures = flow.value_or (v1::FundFlow());
    const auto [in, out, net] = getMainFlows (figures);
    drawFigure (in, skin::window::rise);
    drawFigure (out, skin::window::fall);
    drawFigure (net, figures.mainNet >= 0 ? skin::window::rise : skin::window::fall);

    auto box = area.removeFromBottom (std::min (2 * unit, 50)).withTrimmedLeft (margin);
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

    void paint (juce::Graphics& g) override
    {
        constexpr int gap = 30, nameIndent = 18;
        auto area = getLocalBounds();
        const int column = area.getWidth() / 3;
        const auto cellsOf = [column] (juce::Rectangle<int> row)
        {
            const auto name = row.removeFromLeft (column).withTrimmedLeft (nameIndent), in = row.removeFromLeft (column).withTrimmedRight (gap);
            return std::array { name, in, row.withTrimmedRight (gap) };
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
    if (std::exchange (params.code, code) == code)
        return;
    show ({});                                           // never another security's figures
    follow();
}

void FundFlowComponent::follow()
{
    quote = nullptr;
    if (params.code.isNotEmpty() && isVisible())
        quote = std::make_unique<LiveObject<IFullQuoteStock>> (params.code.toStdString(), [this] (const auto& message)
        {
            show (IFullQuoteStock::is_time2clear (message) ? v1::FundFlow() : IFullQuoteStock::to_fundflow (message));
        });
}

void FundFlowComponent::visibilityChanged() { follow(); }

void FundFlowComponent::reloadData()
{
    if (quote != nullptr && ! quote->isKnownToLibrary())
        follow();
}

void FundFlowComponent::show (const std::optional<v1::FundFlow>& flow)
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
