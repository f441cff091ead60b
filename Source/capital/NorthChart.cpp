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
constexpr int axisWidth = 54, rightMargin = 15, titleHeight = 45, timeHeight = 25, bottomMargin = 5, unitX = 17, amountX = 64;
constexpr double million = 1e6, hundredMillion = 1e8;

double roundUpToMillions (double amount)   { return std::ceil (amount / million) * million; }
double roundDownToMillions (double amount) { return std::floor (amount / million) * million; }

// How high each step of an axis is: one million, or several millions if the amounts lie far apart.
double chooseStep (const ValueRange& amounts, int numSteps)
{
    const double distance = amounts.max - amounts.min;
    if (distance / numSteps <= million)
        return million;
    return roundUpToMillions ((amounts.max - roundDownToMillions (amounts.min)) / numSteps);
}

int colourIdOfSign (double value)
{
    if (value > 0)
        return skin::minute::rise;
    return value < 0 ? skin::minute::fall : skin::minute::flat;
}
}

double getAmount (const NorthPoint& point, NorthAmountKind amountKind) { return amountKind == NorthAmountKind::netBuy ? point.netBuy : point.netIn; }

//======================================================================================================================
// The axis shows one day. Without data, this day has no date, which is 0.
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
    const int time = getBeijingTimeOfDay (getCursorTime());
    return juce::String::formatted ("%02d : %02d", time / 100, time % 100);
}

// Each time stands in the middle below its mark. Where it would be cut off at the right, it ends at the mark instead.
int NorthXCoordinate::getMarkTextX (int x, int textWidth) const { return x + textWidth > getWidth() ? x - textWidth : x - textWidth / 2; }

NorthYCoordinate::NorthYCoordinate (const NorthChartData& chartData, NorthAmountKind shownKind)
    : BasicYCoodinate (juce::Justification::left), data (chartData), amountKind (shownKind) {}

// Adapts the axis to the amounts of the day. Its steps are about 30 pixels high.
void NorthYCoordinate::computeRange()
{
    ValueRange amounts;
    for (const auto& [time, point] : data.getPoints())
        amounts.include (getAmount (point, amountKind));

    range = {};
    const int wantedSteps = juce::roundToInt (getHeight() / 30.0);
    if (amounts.isSet() && wantedSteps > 0)
        divideIntoSteps (amounts, wantedSteps);
    buildMarks();
    repaint();
}

// Divides the vertical axis of a chart into equal steps of whole millions, so that all amounts fit between its ends.
void NorthYCoordinate::divideIntoSteps (const ValueRange& amounts, int wantedSteps)
{
    const double bottom = roundDownToMillions (amounts.min);
    const double step = chooseStep (amounts, wantedSteps);

    // If the highest amount lies above the last step, one more step is added.
    const bool isHighestAmountAbove = amounts.max > bottom + wantedSteps * step;
    numSteps = isHighestAmountAbove ? wantedSteps + 1 : wantedSteps;
    range = { .max = bottom + numSteps * step, .min = bottom };
}

// Writes the amount beside each step, in hundreds of millions. A dashed line runs through the chart at each step, but not at its edges.
void NorthYCoordinate::buildMarks()
{
    marks.clear();
    if (! range.isSet())
        return;
    for (int i = numSteps; i >= 0; --i)
    {
        const double amount = range.min + i * (range.max - range.min) / numSteps;
        const bool isEdge = i == 0 || i == numSteps;
        marks.push_back ({ .position = yOfValue (amount), .value = amount, .text = formatFixed (amount / hundredMillion, 2),
                           .drawLine = ! isEdge, .dashed = true, .colourId = colourIdOfSign (amount) });
    }
    constexpr int halfTextHeight = 8;                    // The texts at the edges move inside, where they aren't cut off.
    auto &topMark = marks.front(), &bottomMark = marks.back();
    topMark.position = halfTextHeight;
    bottomMark.position = std::max (0, getHeight() - halfTextHeight);
}

void NorthYCoordinate::showValueAt (double y) { showLabel (y, formatFixed (valueAtY (y) / hundredMillion, 2)); }

//======================================================================================================================
class NorthChart::NorthView final : public MinuteIndicatorBaseView
{
public:
    NorthView (const NorthChart& itsChart) : MinuteIndicatorBaseView (itsChart.timeAxis, itsChart.valueAxis), chart (itsChart) {}

private:
    // Draws a curve through the amounts of all minutes of the day.
    void drawContent (juce::Graphics& g) override
    {
        ScreenPoints curve;
        for (const auto& [time, point] : chart.data.getPoints())
            curve.push_back (timeAxis.pointInPane (time, valueAxis.yInsideFrame (getAmount (point, chart.amountKind))));
        const juce::Colour red (0xfff86969), blue (0xff58acff);
        drawCurve (g, curve, chart.data.channel.isShanghai ? red : blue);
    }

    const NorthChart& chart;
};

NorthChart::NorthChart (const NorthChartData& chartData, NorthAmountKind shownKind)
    : data (chartData), amountKind (shownKind), timeAxis (data), valueAxis (data, amountKind), view (std::make_unique<NorthView> (*this))
{
    addAndMakeVisible (timeAxis);
    addAndMakeVisible (valueAxis);
    addAndMakeVisible (*view);
    addChildComponent (cross);
    cross.listener = this;
    setWantsKeyboardFocus (true);
}

NorthChart::~NorthChart() = default;

// Shows the amounts that have come since the last call.
void NorthChart::refresh()
{
    timeAxis.refreshDates();
    valueAxis.computeRange();
    view->repaint();
    repaintTitle();
}

void NorthChart::resized()
{
    auto area = getLocalBounds().withTrimmedTop (titleHeight).withTrimmedBottom (bottomMargin);
    timeAxis.setBounds (area.removeFromBottom (timeHeight));
    valueAxis.setBounds (area.removeFromLeft (axisWidth));
    area.removeFromRight (rightMargin);
    view->setBounds (area);
    cross.setBounds (area);
    refresh();
}

// A chart shows an amount of money for each minute of a day, and one of them also in its title: that of the minute at
// the cross-hair (two lines that follow the mouse), or else the latest one.
std::optional<double> NorthChart::getAmountInTitle() const
{
    const auto& points = data.getPoints();
    if (points.empty())
        return std::nullopt;

    // To the right of the latest minute, the day is still to come, and the latest amount stays in the title.
    const auto latestMinute = points.rbegin()->first;
    const auto shownMinute = cross.isVisible() ? std::min (latestMinute, getMinuteAtMouse()) : latestMinute;

    // Some minutes have no point. A point has two amounts: purchases less sales, and the inflow of money. amountKind
    // tells which of the two this chart shows.
    const auto point = points.find (shownMinute);
    return point != points.end() ? std::optional (getAmount (point->second, amountKind)) : std::nullopt;
}

// Foreign investors trade through two channels, which lead to the exchanges in Shanghai and in Shenzhen. A chart shows
// how much money has come through one channel today, and this draws its title.
void NorthChart::paint (juce::Graphics& g)
{
    // At the left stands the unit of all amounts: 亿, a hundred million.
    constexpr bool dotsIfCutOff = false;
    const juce::Rectangle<int> title (0, 12, getWidth(), 24);
    g.setColour (getSkinColour (skin::minute::legendText));
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, "( 亿 )"_s, title.withTrimmedLeft (unitX), juce::Justification::centredLeft, dotsIfCutOff);

    // In the middle stand the channel and what the line shows: purchases less sales, or the net inflow of money.
    const auto channelName = data.channel.isShanghai ? "沪股通"_s : "深股通"_s;
    const auto lineName = amountKind == NorthAmountKind::netBuy ? "净买入"_s : "净流入"_s;
    g.setFont (makeYaHeiFont (20.0f));
    drawText (g, channelName + lineName, title, juce::Justification::centred, dotsIfCutOff);

    // Behind the unit stands the amount at the cross-hair or, without a cross-hair, the latest one.
    if (const auto amount = getAmountInTitle())
    {
        g.setColour (getSkinColour (colourIdOfSign (*amount)));
        g.setFont (makeYaHeiFont (17.0f));
        const auto amountArea = title.withTrimmedLeft (amountX);
        drawText (g, formatFixed (*amount / hundredMillion, 2) + "亿"_s, amountArea, juce::Justification::centredLeft, dotsIfCutOff);
    }
}

// The time axis shows the time under the mouse, and the value axis the amount there.
void NorthChart::mouseMove (const juce::MouseEvent& event)
{
    mousePosition = event.getPosition();
    timeAxis.showTimeAt (mousePosition.x - timeAxis.getX());
    const auto areaWithAmounts = view->getBounds().getUnion (valueAxis.getBounds());
    if (areaWithAmounts.contains (mousePosition))
        valueAxis.showValueAt (mousePosition.y - valueAxis.getY());
    else
        valueAxis.hideCursorValue();
    cross.setPosition (cross.getLocalPoint (this, mousePosition).toFloat());
}

void NorthChart::mouseExit (const juce::MouseEvent&) { timeAxis.hideCursorTime(); valueAxis.hideCursorValue(); }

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

void NorthChart::showCross (bool shown) { cross.setVisible (shown); repaint(); }

void NorthChart::repaintTitle() { repaint (getLocalBounds().removeFromTop (titleHeight)); }

//======================================================================================================================
NorthChartMarket::NorthChartMarket (const NorthChannel& channel) : data (channel)
{
    data.onChanged = [this] { inflow.refresh(); buying.refresh(); };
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

// Lines between the four charts.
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
