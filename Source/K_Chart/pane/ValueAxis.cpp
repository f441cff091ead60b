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
    addChildComponent (vernier);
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
    return { type, series.getDecimal(), wholeNumbers, percentBase != 0 ? percentBase : firstClose, hand };
}

void CY_BasicCoordinate::updateRange()
{
    const auto range = roundsRange ? roundOutwards (series.getMaxMin()) : series.getMaxMin();
    const auto area = getDrawingArea (getLocalBounds(), titleBand);
    scale = { static_cast<float> (area.getY()), static_cast<float> (area.getHeight()) };
    if (! range.isEmpty())
    {
        scale.maximum = range.getEnd();
        scale.minimum = range.getStart();
    }
    ticks = makeValueTicks (scale, getLocalBounds(), getSettings());
    if (vernier.isVisible())
        showCursorValueAt (cursor);                      // another value stands there now
    repaint();
}

juce::Range<double> CY_BasicCoordinate::getRange() const
{
    return scale.maximum <= invalidValue ? juce::Range<double>() : juce::Range<double> (scale.minimum, scale.maximum);
}

int CY_BasicCoordinate::getAxisLabelWidth() const
{
    static const int width = getTextWidth (makeYaHeiFont (labelHeight), "+900.00%");
    return width;
}

juce::String CY_BasicCoordinate::getCursorText (double value) const
{
    const auto settings = getSettings();
    if (type == percentScale)
        return settings.percentBase > 0
             ? formatFixed ((value - settings.percentBase) / settings.percentBase * 100, settings.decimals) + "%"
             : juce::String();
    const auto range = getRange();
    const bool isWhole = wholeNumbers && std::ranges::none_of (ticks, [] (const AxisTick& tick) { return tick.text.containsChar ('.'); });
    // The value is written like the labels.
    return formatFixed (value / hand / getUnit ({ range.getStart() / hand, range.getEnd() / hand }), isWhole ? 0 : settings.decimals);
}

void CY_BasicCoordinate::showCursorValueAt (juce::Point<float> position)
{
    cursor = position;
    auto shown = scale;
    shown.logarithmic = type == logarithmicScale;
    const double value = shown.getValue (position.y);
    if (value <= invalidValue || position.y < 0 || position.y > static_cast<float> (getHeight()))
        return hideCursorValue();
    vernier.colourProvider = colourProvider;
    vernier.setText (getCursorText (value));
    vernier.setPosition (position);
}

void CY_BasicCoordinate::hideCursorValue() { vernier.hide(); }

void CY_BasicCoordinate::resized()
{
    hideCursorValue();
    vernier.setBounds (labelLeft, 0, std::max (getWidth() - 2 * labelLeft, 0), vernier.getPreferredHeight());
    updateRange();
}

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
