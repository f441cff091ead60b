#include "K_Chart/pane/CrossHair.h"

#include "widgets/SkinColourIds.h"

CQZ_Reticle_XVernier::CQZ_Reticle_XVernier() { setInterceptsMouseClicks (false, false); }

// Moves the cross-hair of a chart: an upright and a level line, which cross at this position.
void CQZ_Reticle_XVernier::setPosition (juce::Point<float> newPosition)
{
    // The listener gets a reference, and may change newPosition.
    if (listener != nullptr)
        listener->onReticleMoved (newPosition);

    // The lines stand at whole pixels. So nothing changes on screen while these stay the same.
    if (position.toInt() == newPosition.toInt())
        return;

    // The lines have to vanish from their former place, and to appear at the new one.
    repaintLines();
    position = newPosition;
    repaintLines();
}

// Only the lines: what lies under the rest of the overlay need not be painted again at every move.
void CQZ_Reticle_XVernier::repaintLines()
{
    repaint ((int) position.x, 0, 1, getHeight());
    repaint (0, (int) position.y, getWidth(), 1);
}

void CQZ_Reticle_XVernier::paint (juce::Graphics& g)
{
    g.setColour (findColour (skin::kline::crossHair));
    g.fillRect ((int) position.x, 0, 1, getHeight());
    g.fillRect (0, (int) position.y, getWidth(), 1);
}
