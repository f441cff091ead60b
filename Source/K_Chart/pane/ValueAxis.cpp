#include "K_Chart/pane/ValueAxis.h"

#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"

namespace
{
constexpr float labelHeight = 14;
constexpr int labelLeft = 1;

bool hasDecimals (const AxisTick& label) { return label.text.containsChar ('.'); }
}

CY_BasicCoordinate::CY_BasicCoordinate (const CGraphBasicData& shown) : series (shown)
{
    setInterceptsMouseClicks (false, false);
    addChildComponent (cursorLabel);
}

// Lets the axis name prices, changes in percent, or values of a logarithmic scale. The value under the mouse hides until the mouse moves.
void CY_BasicCoordinate::setCoordinateType (int newType)
{
    type = newType;
    hideCursorValue();
    updateRange();
}

AxisSettings CY_BasicCoordinate::getLabelSettings() const
{
    const double firstClose = series.getValue (series.getFirstIndex(), "ShouPanJia");
    return { type, series.getDecimal(), prefersWholeNumbers, firstClose, lotSize };
}

// Makes the labels of the axis for the values that are on show now, and also the one that tells the value under the mouse.
void CY_BasicCoordinate::updateRange()
{
    const auto values = roundsRange ? roundOutwards (series.getMaxMin()) : series.getMaxMin();
    const auto area = getDrawingArea (getLocalBounds(), leavesRoomForLegend);
    scale = { .top = (float) area.getY(), .height = (float) area.getHeight(), .maximum = values.getEnd(), .minimum = values.getStart(),
              .logarithmic = type == logarithmicScale };
    ticks = makeValueTicks (scale, getLocalBounds(), getLabelSettings());
    if (cursorLabel.isVisible())
        showCursorValueAt (cursorPosition);
    repaint();
}

int CY_BasicCoordinate::getAxisLabelWidth() const
{
    static const int width = getTextWidth (makeYaHeiFont (labelHeight), "+900.00%");
    return width;
}

// On the axis beside a chart, a label tells the value at the height of the mouse. It is written like the other labels
// there: in percent, or divided by a unit that keeps it short, such as 1000.
juce::String CY_BasicCoordinate::getCursorText (double value) const
{
    // Percentages tell the change since percentBase, the first close on show. Without it, the label is empty.
    const auto settings = getLabelSettings();
    const double base = settings.percentBase;
    if (type == percentScale)
        return base > 0 ? formatFixed ((value - base) / base * 100, settings.decimals) + "%" : juce::String();

    // Numbers of traded shares are written in lots of 100 shares, so `lotSize` is 100. For all other values, it is 1.
    const double valueInLots = value / lotSize;

    // All labels of the axis have the same unit. It follows from the largest number of lots on the whole axis.
    const double unit = getUnitForShortLabels (scale, lotSize);
    const bool showsWholeNumber = prefersWholeNumbers && std::ranges::none_of (ticks, hasDecimals);
    return formatFixed (valueInLots / unit, showsWholeNumber ? 0 : settings.decimals);
}

// Shows a label on the axis, which tells the value at the height of this position.
void CY_BasicCoordinate::showCursorValueAt (juce::Point<float> position)
{
    cursorPosition = position;
    const bool isOnAxis = position.y >= 0 && position.y <= static_cast<float> (getHeight());
    if (! isOnAxis || ! scale.isValid())
        return hideCursorValue();
    cursorLabel.colourProvider = colourProvider;
    cursorLabel.setText (getCursorText (scale.getValue (position.y)));
    cursorLabel.setPosition (position);
}

void CY_BasicCoordinate::hideCursorValue() { cursorLabel.hide(); }

// The axis has another size. The label that tells the value under the mouse hides until the mouse moves.
void CY_BasicCoordinate::resized()
{
    hideCursorValue();
    cursorLabel.setBounds (labelLeft, 0, std::max (getWidth() - 2 * labelLeft, 0), cursorLabel.getPreferredHeight());
    updateRange();
}

// Each label is centred on the height of its value, but never reaches out of the axis.
void CY_BasicCoordinate::paint (juce::Graphics& g)
{
    constexpr int height = static_cast<int> (labelHeight) + 2, left = labelLeft + 1;
    const int lowestTop = std::max (getHeight() - height, 0);
    g.setFont (makeYaHeiFont (labelHeight));
    for (const auto& tick : ticks)
    {
        const int centredTop = static_cast<int> (std::lround (tick.y)) - height / 2;
        g.setColour (askColour (colourProvider, tick.colourId));
        drawText (g, tick.text, left, juce::jlimit (0, lowestTop, centredTop), getWidth() - left, height, juce::Justification::centredLeft, true);
    }
}
