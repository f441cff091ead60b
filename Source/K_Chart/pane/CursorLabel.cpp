#include "K_Chart/pane/CursorLabel.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

CVernier::CVernier (Axis side) : axis (side), font (makeYaHeiFont (14.0f))
{
    setInterceptsMouseClicks (false, false);
    setVisible (false);
}

// Without a text, the label hides.
void CVernier::setText (const juce::String& newText)
{
    if (text == newText)
        return;

    text = newText;
    if (text.isEmpty())
        hide();
    repaint();
}

// Shows the label on its axis, centred on this position as far as there is room. On the time axis, the label is as wide as its text.
void CVernier::setPosition (juce::Point<float> position)
{
    if (text.isEmpty())
        return;

    auto place = getBounds();
    if (axis == Axis::time)
    {
        constexpr int horizontalMargins = 8, verticalMargins = 6;
        place.setSize (getTextWidth (font, text) + horizontalMargins, (int) font.getHeight() + verticalMargins);
        place.setX ((int) position.x - place.getWidth() / 2);
    }
    else
    {
        place.setHeight (getPreferredHeight());
        place.setY ((int) position.y - place.getHeight() / 2);
    }
    setBounds (place.constrainedWithin (getParentComponent()->getLocalBounds()));
    setVisible (true);
}

void CVernier::hide()                       { setVisible (false); }
int CVernier::getPreferredHeight() const    { return (int) font.getHeight() + 4; }

void CVernier::paint (juce::Graphics& g)
{
    g.fillAll (askColour (colourProvider, skin::kline::labelFill));
    g.setColour (askColour (colourProvider, skin::kline::labelText));
    g.setFont (font);
    const auto justification = axis == Axis::time ? juce::Justification::centred : juce::Justification::centredLeft;
    drawText (g, text, getLocalBounds().reduced (1), justification, false);
    g.setColour (askColour (colourProvider, skin::kline::labelBorder));
    g.drawRect (getLocalBounds());
}
