#include "minute/CrossStar.h"

#include "widgets/SkinColourIds.h"

CrossStar::CrossStar()
{
    setInterceptsMouseClicks (false, false);
    setAlwaysOnTop (true);
}

void CrossStar::setPosition (juce::Point<float> newPosition)
{
    repaintLines();
    position = newPosition;
    repaintLines();
    if (isVisible())
        triggerAsyncUpdate();
}

void CrossStar::repaintLines()
{
    repaint (0, (int) position.y, getWidth(), 1);
    repaint ((int) position.x, 0, 1, getHeight());
}

void CrossStar::handleAsyncUpdate()
{
    if (listener != nullptr)
        listener->crossStarMoved();
}

void CrossStar::paint (juce::Graphics& g)
{
    g.setColour (findColour (skin::minute::crossHair));
    g.fillRect (0, (int) position.y, getWidth(), 1);
    g.fillRect ((int) position.x, 0, 1, getHeight());
}
