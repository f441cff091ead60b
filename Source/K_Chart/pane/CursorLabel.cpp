#include "K_Chart/pane/CursorLabel.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

CVernier::CVernier (Axis side) : axis (side), font (makeYaHeiFont (14.0f))
{
    setInterceptsMouseClicks (false, false);
    setVisible (false);
}

void CVernier::setText (const juce::String& newText)
{
    if (text == newText)
        return;

    text = newText;
    if (text.isEmpty())
        hide();
    repaint();
}

// Centres the label on the cross-hair or the mouse, but keeps it on its axis. On the time axis, the label is as wide as its text.
void CVernier::setPosition (juce::Point<float> position)
{
    if (text.isEmpty())
        return;

    auto place = getBounds();
    if (axis == Axis::time)
    {
        place.setSize (getTextWidth (font, text) + 8, (int) font.getHeight() + 6);
        place.setX ((int) position.x - place.getWidth() / 2);
    }
    else
    {
        place.setHeight (getPreferredHeight());
        place.setY ((int) position.y - place.getHeight() / 2);
    }

    const auto* parent = getParentComponent();
    setBounds (parent != nullptr ? place.constrainedWithin (parent->getLocalBounds()) : place);
    setVisible (true);
}

void CVernier::hide()                       { setVisible (false); }
int CVernier::getPreferredHeight() const    { return (int) font.getHeight() + 4; }
void CVernier::lookAndFeelChanged()         { repaint(); }

void CVernier::paint (juce::Graphics& g)
{
    g.fillAll (getColour (skin::kline::labelFill));
    g.setColour (getColour (skin::kline::labelText));
    g.setFont (font);
    drawText (g, text, getLocalBounds().reduced (1), axis == Axis::time ? juce::Justification::centred : juce::Justification::centredLeft, false);
    g.setColour (getColour (skin::kline::labelBorder));
    g.drawRect (getLocalBounds());
}
