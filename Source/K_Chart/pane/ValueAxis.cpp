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
    const auto area = getDrawingArea (getLocalBounds(), titleBand);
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

// A value as the labels write it: as a change in percent, or with their unit and their decimals.
juce::String CY_BasicCoordinate::getCursorText (double value) const
{
    const auto settings = getSettings();
    const double base = settings.percentBase;
    if (type == percentScale && base <= 0)
        return {};
    if (type == percentScale)
        return formatFixed ((value - base) / base * 100, settings.decimals) + "%";

    const auto range = getRange();
    const double unit = getUnit ({ range.getStart() / lotSize, range.getEnd() / lotSize });
    const bool haveLabelsDecimals = std::ranges::any_of (ticks, [] (const AxisTick& tick) { return tick.text.containsChar ('.'); });
    return formatFixed (value / lotSize / unit, wholeNumbers && ! haveLabelsDecimals ? 0 : settings.decimals);
}

// Beside the cross-hair or the mouse. Above and below the axis there is no value.
void CY_BasicCoordinate::showCursorValueAt (juce::Point<float> position)
{
    cursorPosition = position;
    auto scale = linearScale;
    scale.logarithmic = type == logarithmicScale;
    const double value = scale.getValue (position.y);
    const bool isOnAxis = position.y >= 0 && position.y <= static_cast<float> (getHeight());
    if (value <= invalidValue || ! isOnAxis)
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

// Each label stands at the height of its value, the uppermost and the lowest within the axis.
void CY_BasicCoordinate::paint (juce::Graphics& g)
{
    g.setFont (makeYaHeiFont (labelHeight));
    for (const auto& tick : ticks)
    {
        const int height = static_cast<int> (labelHeight) + 2;
        const int y = juce::jlimit (0, std::max (getHeight() - height, 0), static_cast<int> (std::lround (tick.y)) - height / 2);
        g.setColour (askColour (colourProvider, tick.colourId));
        drawText (g, tick.text, labelLeft + 1, y, getWidth() - labelLeft - 1, height, juce::Justification::centredLeft, true);
    }
}
