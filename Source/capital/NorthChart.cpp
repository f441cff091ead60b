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
constexpr double million = 1e6, hundredMillion = 1e8;

int colourIdOfSign (double value)
{
    if (value > 0)
        return skin::minute::rise;
    return value < 0 ? skin::minute::fall : skin::minute::flat;
}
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

// Adapts the axis to the values of the day. Its marks are about 30 pixels apart.
void NorthYCoordinate::computeRange()
{
    ValueRange values;
    for (const auto& [time, point] : data.getPoints())
        values.include (valueOf (point, line));

    range = {};
    intervals = juce::roundToInt (getHeight() / 30.0);
    if (values.isSet() && intervals > 0)
        chooseSteps (values);
    buildMarks();
    repaint();
}

// The axis begins at the smallest value, rounded down to a whole million. Its steps are whole millions, too.
void NorthYCoordinate::chooseSteps (const ValueRange& values)
{
    const double bottom = std::floor (values.min / million) * million;
    double step = million;
    const bool needsLargerSteps = (values.max - values.min) / intervals > step;
    if (needsLargerSteps)
        step = std::ceil ((values.max - bottom) / intervals / million) * million;
    if (values.max > bottom + intervals * step)          // the bottom lies below the smallest value, so there may be no room for the largest one
        ++intervals;
    range = { bottom + intervals * step, bottom };
}

// A mark at each step, with its value in hundreds of millions. Those between the edges have a dashed line.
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
                           .drawLine = ! isEdge, .dashed = true, .colourId = colourIdOfSign (value) });
    }
    constexpr int halfTextHeight = 8;                    // the texts at the edges move inside, where they aren't cut off
    marks.front().position = halfTextHeight;
    marks.back().position = std::max (0, getHeight() - halfTextHeight);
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
        {
            const double x = timeAxis.xOfTime (time);
            if (x >= 0)                                  // else the axis doesn't show this time
                points.push_back ({ x - timeAxis.getLeftMargin(), valueAxis.yInsideFrame (valueOf (point, owner.line)) });
        }
        const juce::Colour red (0xfff86969), blue (0xff58acff);
        drawCurve (g, points, owner.data.channel.shanghai ? red : blue);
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
    const auto& [latestTime, latestPoint] = *points.rbegin();
    const auto timeUnderMouse = timeAxis.timeAtX (mouse.x - timeAxis.getX());
    const auto minuteUnderMouse = timeUnderMouse / 60 * 60;                      // in seconds, as the times of the points
    if (! cross.isVisible() || minuteUnderMouse > latestTime)
        return valueOf (latestPoint, line);
    const auto point = points.find (minuteUnderMouse);
    return point != points.end() ? std::optional (valueOf (point->second, line)) : std::nullopt;
}

// The title row: the unit and an amount at the left, and in the middle the name of the line.
void NorthChart::paint (juce::Graphics& g)
{
    const juce::Rectangle<int> row (0, 12, getWidth(), 24);
    g.setColour (getSkinColour (skin::minute::legendText));
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, "( 亿 )"_s, row.withTrimmedLeft (17), juce::Justification::centredLeft, false);
    const auto channelName = data.channel.shanghai ? "沪股通"_s : "深股通"_s;
    const auto lineName = line == NorthLine::netBuy ? "净买入"_s : "净流入"_s;
    g.setFont (makeYaHeiFont (20.0f));
    drawText (g, channelName + lineName, row, juce::Justification::centred, false);
    if (const auto amount = getLegendValue())
    {
        g.setColour (getSkinColour (colourIdOfSign (*amount)));
        g.setFont (makeYaHeiFont (17.0f));
        drawText (g, formatFixed (*amount / hundredMillion, 2) + "亿"_s, row.withTrimmedLeft (64), juce::Justification::centredLeft, false);
    }
}

void NorthChart::mouseMove (const juce::MouseEvent& event)
{
    mouse = event.getPosition();
    timeAxis.showHoverAt (mouse.x - timeAxis.getX());
    if (view->getBounds().getUnion (valueAxis.getBounds()).contains (mouse))
        valueAxis.showValueAt (mouse.y - valueAxis.getY());
    else
        valueAxis.hideCursorValue();
    cross.setPosition ((mouse - cross.getPosition()).toFloat());
}

void NorthChart::mouseExit (const juce::MouseEvent&)
{
    timeAxis.hideHover();
    valueAxis.hideCursorValue();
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
    if (riskNotice != nullptr)
        riskNotice->setBounds (area.removeFromBottom (20));
    shanghai.setBounds (area.removeFromLeft (getWidth() / 2));
    shenzhen.setBounds (area);
}
