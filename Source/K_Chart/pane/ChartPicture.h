// The picture that a pane keeps of itself. Thin lines and plain rectangles go straight into it, which takes a fraction of the
// toolkit's time; everything else is the toolkit's.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

void keepPicture (juce::Component& pane);                // in place of setBufferedToImage

// In the colour that is set. False: not possible here, or the line is too wide; nothing was drawn.
bool strokeThinLine (juce::Graphics& g, const juce::Path& path, float thickness);

inline void strokeLine (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke)
{
    if (! strokeThinLine (g, path, stroke.getStrokeThickness()))
        g.strokePath (path, stroke);
}
