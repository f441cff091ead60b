#include "K_Chart/pane/LegendLabel.h"

#include "widgets/Images.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int crossPicture = 25;
constexpr int crossArea = 15;                            // what takes the click is larger than the picture
constexpr int plainTextColour = skin::kline::legendLabel, litTextColour = skin::kline::legendLabelHover;
}

QZLabel::QZLabel() { QZLabel::lookAndFeelChanged(); }

void QZLabel::lookAndFeelChanged()
{
    cross = getEmbeddedImage (crossPicture);
    setHover (hover);
}

void QZLabel::setHover (Hover newHover)
{
    hover = newHover;
    setColour (textColourId, findColour (hover == Hover::none ? plainTextColour : litTextColour));
    repaint();
}

bool QZLabel::isOnCross (juce::Point<int> position) const { return getLocalBounds().removeFromRight (crossArea).contains (position); }

void QZLabel::mouseEnter (const juce::MouseEvent& event) { mouseMove (event); }
void QZLabel::mouseExit (const juce::MouseEvent&)        { setHover (Hover::none); }

void QZLabel::mouseMove (const juce::MouseEvent& event)
{
    const auto newHover = isOnCross (event.getPosition()) ? Hover::cross : Hover::label;
    if (newHover != hover)
        setHover (newHover);
}

void QZLabel::mouseDown (const juce::MouseEvent& event)
{
    if (event.mods.isLeftButtonDown() && isOnCross (event.getPosition()) && listener != nullptr)
        listener->iconClicked (*this);                   // may delete this label
}

// While the mouse is over the label, a cross shows at the right end, to take away what the label names. Under the mouse, the cross is paler.
void QZLabel::paintOverChildren (juce::Graphics& g)
{
    if (hover == Hover::none)
        return;
    const int x = getWidth() - cross.getWidth(), y = (getHeight() - cross.getHeight()) / 2 + 1;
    g.setOpacity (hover == Hover::cross ? 0.7f : 1.0f);
    g.drawImageAt (cross, x, y);
}
