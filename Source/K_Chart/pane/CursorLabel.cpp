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

void CVernier::setPosition (juce::Point<float> position)
{
    if (text.isEmpty())
        return;

    const auto* parent = getParentComponent();
    if (axis == Axis::time)
    {
        const int width = getTextWidth (font, text) + 8;
        const int room = parent != nullptr ? parent->getWidth() - width : 0;
        const int left = (int) position.x - width / 2;
        setBounds (parent != nullptr ? juce::jlimit (0, juce::jmax (0, room), left) : left, getY(), width, (int) font.getHeight() + 6);
    }
    else
    {
        const int height = getPreferredHeight();
        setBounds (getX(), (int) position.y - height / 2, getWidth(), height);
    }
    setVisible (true);
}

void CVernier::hide()                       { setVisible (false); }
int  CVernier::getPreferredWidth() const    { return getTextWidth (font, text) + 2; }
int  CVernier::getPreferredHeight() const   { return (int) font.getHeight() + 4; }
void CVernier::lookAndFeelChanged()         { repaint(); }

juce::Colour CVernier::getColour (int colourId) const
{
    return colourProvider != nullptr ? colourProvider (colourId) : findColour (colourId);
}

void CVernier::paint (juce::Graphics& g)
{
    g.fillAll (getColour (skin::kline::labelFill));
    g.setColour (getColour (skin::kline::labelText));
    g.setFont (font);
    g.drawText (text, getLocalBounds().reduced (1), axis == Axis::time ? juce::Justification::centred : juce::Justification::centredLeft, false);
    g.setColour (getColour (skin::kline::labelBorder));
    g.drawRect (getLocalBounds());
}
