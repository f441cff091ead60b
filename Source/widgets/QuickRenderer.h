// The toolkit's renderer for windows and their parts, with shortcuts for what covers most of a window: plain rectangles, kept
// pictures, texts and thin lines are written straight into its pixels, which takes a fraction of the time. The toolkit draws the
// rest. It takes nothing but the toolkit's public functions.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

std::unique_ptr<juce::LowLevelGraphicsContext> makeRenderer (const juce::Image& target, juce::Point<int> origin,
                                                             const juce::RectangleList<int>& clip);

// The component keeps a picture of itself, so that it isn't painted anew when something moves over it. Use this in place of
// setBufferedToImage, whose pictures are soft on screens with a scale such as 1.25.
void cachePaintedContent (juce::Component& component);

void strokeLine (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke);       // in the colour that is set
