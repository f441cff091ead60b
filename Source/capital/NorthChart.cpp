#include "capital/NorthChart.h"

#include <cmath>

#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Text.h"
#include "constants/Literals.h"
#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int axisWidth = 54, rightMargin = 15, legendHeight = 45, timeHeight = 25, bottomMargin = 5;
constexpr double hundredMillion = 1e8, leastStep = 1e6;

int signColour (double value) { return value > 0 ? skin::minute::rise : value < 0 ? skin::minute::fall : skin::minute::flat; }
}

double valueOf (const NorthPoint& point, NorthLine line) { return line == NorthLine::netBuy ? point.netBuy : point.netIn; }

//======================================================================================================================
void NorthXCoordinate::refreshDates()
{
    const auto& points = data.getPoints();
    dates = { points.empty() ? 0 : getBeijingDate (points.begin()->first) };
    updateScale();
}

int NorthXCoordinate::getLeftMargin() const { return axisWidth; }
int NorthXCoordinate::getRightMargin() const { return rightMargin; }

juce::String NorthXCoordinate::getHoverTimeText() const
{
    const int time = getBeijingTimeOfDay (getHoverTime());
    return juce::String::formatted ("%02d : %02d", time / 100, time % 100);
}

// Each time stands in the middle below its mark. Where it would be cut off at the right, it ends at the mark instead.
int NorthXCoordinate::getMarkTextX (int x, int textWidth) const { return x + textWidth > getWidth() ? x - textWidth : x - textWidth / 2; }

NorthYCoordinate::NorthYCoordinate (const NorthChartData& chartData, NorthLine shownLine)
    : BasicYCoodinate (juce::Justification::left), data (chartData), line (shownLine) {}

// The axis begins at the smallest value, and has steps of whole millions that are about 30 pixels high.
void NorthYCoordinate::computeRange()
{
    ValueRange values;
    for (const auto& [time, point] : data.getPoints())
        values.include (valueOf (point, line));

    range = {};
    intervals = juce::roundToInt (getHeight() / 30.0);
    if (values.isSet() && intervals > 0)
    {
        const double bottom = std::floor (values.min / leastStep) * leastStep;
        const bool needsLargerSteps = (values.max - values.min) / intervals > leastStep;
        const double step = needsLargerSteps ? std::ceil ((values.max - bottom) / intervals / leastStep) * leastStep : leastStep;
        const bool isLargestValueOutside = values.max > bottom + intervals * step;
        if (isLargestValueOutside)
            ++intervals;
        range = { bottom + intervals * step, bottom };
    }
    buildMarks();
    repaint();
}

void NorthYCoordinate::buildMarks()
{
    marks.clear();
    if (! range.isSet())
        return;
    for (int i = intervals; i >= 0; --i)
    {
        const double value = range.min + i * (range.max - range.min) / intervals;
        const bool isEdge = i == 0 || i == intervals;
        marks.push_back ({ .position = yOfValue (value), .value = value, .text = formatFixed (value / hundredMillion, 2),
                           .drawLine = ! isEdge, .dashed = true, .colourId = signColour (value) });
    }
    constexpr int halfText = 8;                                                  // the texts at the edges stay inside
    marks.front().position = halfText;
    marks.back().position = std::max (0, getHeight() - halfText);
}

void NorthYCoordinate::showValueAt (double y) { showLabel (y, formatFixed (valueAtY (y) / hundredMillion, 2)); }

//======================================================================================================================
class NorthChart::NorthView final : public MinuteIndicatorBaseView
{
public:
    NorthView (const NorthChart& chart) : MinuteIndicatorBaseView (chart.timeAxis, chart.valueAxis), owner (chart) {}

private:
    void drawContent (juce::Graphics& g) override
    {
        ScreenPoints points;
        for (const auto& [time, point] : owner.data.getPoints())
            if (const double x = timeAxis.xOfTime (time); x >= 0)
                points.push_back ({ x - timeAxis.getLeftMargin(), valueAxis.yInsideFrame (valueOf (point, owner.line)) });
        drawCurve (g, points, juce::Colour (owner.data.channel.shanghai ? 0xfff86969 : 0xff58acff));
    }

    const NorthChart& owner;
};

NorthChart::NorthChart (const NorthChartData& chartData, NorthLine shownLine)
    : data (chartData), line (shownLine), timeAxis (data), valueAxis (data, line), view (std::make_unique<NorthView> (*this))
{
    addAndMakeVisible (timeAxis);
    addAndMakeVisible (valueAxis);
    addAndMakeVisible (*view);
    addChildComponent (cross);
    cross.listener = this;
    setWantsKeyboardFocus (true);
}

NorthChart::~NorthChart() = default;

void NorthChart::refresh()
{
    timeAxis.refreshDates();
    valueAxis.computeRange();
    view->repaint();
    repaint (getLocalBounds().removeFromTop (legendHeight));
}

void NorthChart::resized()
{
    auto area = getLocalBounds().withTrimmedTop (legendHeight).withTrimmedBottom (bottomMargin);
    timeAxis.setBounds (area.removeFromBottom (timeHeight));
    valueAxis.setBounds (area.removeFromLeft (axisWidth));
    area.removeFromRight (rightMargin);
    view->setBounds (area);
    cross.setBounds (area);
    refresh();
}

// The amount in the title row: that of the minute under the cross-hair, or else the latest one.
std::optional<double> NorthChart::getLegendValue() const
{
    const auto& points = data.getPoints();
    if (points.empty())
        return std::nullopt;
    const auto& [latestTime, latest] = *points.rbegin();
    const auto minuteUnderMouse = timeAxis.timeAtX (mouse.x - timeAxis.getX()) / 60 * 60;       // points have times of whole minutes
    if (! cross.isVisible() || minuteUnderMouse > latestTime)
        return valueOf (latest, line);
    const auto point = points.find (minuteUnderMouse);
    return point != points.end() ? std::optional (valueOf (point->second, line)) : std::nullopt;
}

void NorthChart::paint (juce::Graphics& g)
{
    const auto unit = "( 亿 )"_s, title = (data.channel.shanghai ? "沪股通"_s : "深股通"_s) + (line == NorthLine::netBuy ? "净买入"_s : "净流入"_s);
    const juce::Rectangle<int> row (0, 12, getWidth(), 24);
    g.setColour (getSkinColour (skin::minute::legendText));
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, unit, row.withTrimmedLeft (17), juce::Justification::centredLeft, false);
    g.setFont (makeYaHeiFont (20.0f));
    drawText (g, title, row, juce::Justification::centred, false);
    if (const auto value = getLegendValue())
    {
        g.setColour (getSkinColour (signColour (*value)));
        g.setFont (makeYaHeiFont (17.0f));
        drawText (g, formatFixed (*value / hundredMillion, 2) + "亿"_s, row.withTrimmedLeft (64), juce::Justification::centredLeft, false);
    }
}

void NorthChart::mouseMove (const juce::MouseEvent& event)
{
    mouse = event.getPosition();
    timeAxis.showHoverAt (mouse.x - timeAxis.getX());
    if (view->getBounds().getUnion (valueAxis.getBounds()).contains (mouse))
        valueAxis.showValueAt (mouse.y - valueAxis.getY());
    else
        valueAxis.hideValue();
    cross.setPosition ((mouse - cross.getPosition()).toFloat());
}

void NorthChart::mouseExit (const juce::MouseEvent&)
{
    timeAxis.hideHover();
    valueAxis.hideValue();
}

void NorthChart::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (event.mods.isLeftButtonDown() && ! isThirdClick (event))
        showCross (! cross.isVisible());
}

bool NorthChart::keyPressed (const juce::KeyPress& key)
{
    if (key != juce::KeyPress::escapeKey || ! cross.isVisible())
        return false;
    showCross (false);
    return true;
}

void NorthChart::showCross (bool shown)
{
    cross.setVisible (shown);
    repaint();
}

// The title row shows the amount of the minute under the cross-hair.
void NorthChart::crossStarMoved() { repaint (getLocalBounds().removeFromTop (legendHeight)); }

//======================================================================================================================
NorthChartMarket::NorthChartMarket (const NorthChannel& channel) : data (channel)
{
    data.onChanged = [this]
    {
        inflow.refresh();
        buying.refresh();
    };
    addAndMakeVisible (inflow);
    addAndMakeVisible (buying);
}

void NorthChartMarket::resized()
{
    auto area = getLocalBounds();
    inflow.setBounds (area.removeFromTop (getHeight() / 2));
    buying.setBounds (area);
}

//======================================================================================================================
NorthChartFull::NorthChartFull (const PanelContext& context) : BaseComponent (context)
{
    addAndMakeVisible (shanghai);
    addAndMakeVisible (shenzhen);
}

void NorthChartFull::reloadData()
{
    shanghai.reload();
    shenzhen.reload();
}

void NorthChartFull::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    g.setColour (getSkinColour (skin::window::pageGaps));
    g.fillRect (0, getHeight() / 2, getWidth(), 1);
    g.fillRect (getWidth() / 2, 0, 1, getHeight());
}

void NorthChartFull::resized()
{
    auto area = getLocalBounds();
    if (warmPrompt != nullptr)
        warmPrompt->setBounds (area.removeFromBottom (20));
    shanghai.setBounds (area.removeFromLeft (getWidth() / 2));
    shenzhen.setBounds (area);
}
