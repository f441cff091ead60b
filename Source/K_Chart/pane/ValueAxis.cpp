#include "K_Chart/pane/ValueAxis.h"

#include "QZ_Common/Text.h"
#include "widgets/Fonts.h"

namespace
{
constexpr float labelHeight = 14;
constexpr int labelLeft = 1;
}

CY_BasicCoordinate::CY_BasicCoordinate (const CGraphBasicData& shown) : series (shown)
{
    setInterceptsMouseClicks (false, false);
    addChildComponent (cursorLabel);
}

void CY_BasicCoordinate::setCoordinateType (int newType)
{
    type = newType;
    hideCursorValue();
    updateRange();
}

AxisSettings CY_BasicCoordinate::getSettings() const
{
    const double firstClose = series.getValue (series.getFirstIndex(), "ShouPanJia");
    return { type, series.getDecimal(), wholeNumbers, percentBase != 0 ? percentBase : firstClose, lotSize };
}

// The series has other values on show: the labels are made anew.
void CY_BasicCoordinate::updateRange()
{
    const auto range = roundsRange ? roundOutwards (series.getMaxMin()) : series.getMaxMin();
    const auto area = getDrawingArea (getLocalBounds(), hasTitleBand);
    linearScale = { static_cast<float> (area.getY()), static_cast<float> (area.getHeight()) };
    if (! range.isEmpty())
    {
        linearScale.maximum = range.getEnd();
        linearScale.minimum = range.getStart();
    }
    ticks = makeValueTicks (linearScale, getLocalBounds(), getSettings());
    if (cursorLabel.isVisible())
        showCursorValueAt (cursorPosition);              // another value stands there now
    repaint();
}

juce::Range<double> CY_BasicCoordinate::getRange() const
{
    return linearScale.maximum <= invalidValue ? juce::Range<double>() : juce::Range<double> (linearScale.minimum, linearScale.maximum);
}

int CY_BasicCoordinate::getAxisLabelWidth() const
{
    static const int width = getTextWidth (makeYaHeiFont (labelHeight), "+900.00%");
    return width;
}

// Writes a value as the labels of the axis do: as a change in percent, or as a number with the same unit and decimals.
juce::String CY_BasicCoordinate::getCursorText (double value) const
{
    const auto settings = getSettings();
    const double base = settings.percentBase;
    if (type == percentScale)
        return base > 0 ? formatFixed ((value - base) / base * 100, settings.decimals) + "%" : juce::String();

    const auto range = getRange();
    const double unit = getUnit ({ range.getStart() / lotSize, range.getEnd() / lotSize });
    const bool haveLabelsDecimals = std::ranges::any_of (ticks, [] (const AxisTick& tick) { return tick.text.containsChar ('.'); });
    return formatFixed (value / lotSize / unit, wholeNumbers && ! haveLabelsDecimals ? 0 : settings.decimals);
}

// A label on the axis tells the value at the height of the cross-hair or the mouse.
void CY_BasicCoordinate::showCursorValueAt (juce::Point<float> position)
{
    cursorPosition = position;
    auto scale = linearScale;
    scale.logarithmic = type == logarithmicScale;
    const double value = scale.getValue (position.y);
    const bool isOutsideAxis = position.y < 0 || position.y > static_cast<float> (getHeight());
    if (isOutsideAxis || value <= invalidValue)
        return hideCursorValue();
    cursorLabel.colourProvider = colourProvider;
    cursorLabel.setText (getCursorText (value));
    cursorLabel.setPosition (position);
}

void CY_BasicCoordinate::hideCursorValue() { cursorLabel.hide(); }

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
