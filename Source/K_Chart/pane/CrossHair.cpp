#include "K_Chart/pane/CrossHair.h"

#include "widgets/SkinColourIds.h"

CQZ_Reticle_XVernier::CQZ_Reticle_XVernier() { setInterceptsMouseClicks (false, false); }

// Moves the cross-hair. Its lines have to be repainted at their former place and at the new one.
void CQZ_Reticle_XVernier::setPosition (juce::Point<float> newPosition)
{
    if (listener != nullptr)
        listener->onReticleMoved (newPosition);
    if (position.toInt() == newPosition.toInt())
        return;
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
