// The toolkit's renderer for windows and their parts, with shortcuts for what covers most of a window: plain rectangles, opaque
// pictures and thin lines go straight to their pixels, which takes a fraction of the time. Everything else is the toolkit's.
#pragma once

#include <juce_graphics/juce_graphics.h>

std::unique_ptr<juce::LowLevelGraphicsContext> makeRenderer (const juce::Image& target, juce::Point<int> origin, const juce::RectangleList<int>& clip);

// False: not possible here; nothing was drawn.
bool copyPicture (juce::Graphics& g, const juce::Image& opaquePicture, juce::Rectangle<int> area);      // which it fills pixel by pixel
bool strokeThinLine (juce::Graphics& g, const juce::Path& path, float thickness);                       // in the colour that is set

inline void strokeLine (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke)
{
    if (! strokeThinLine (g, path, stroke.getStrokeThickness()))
        g.strokePath (path, stroke);
}
