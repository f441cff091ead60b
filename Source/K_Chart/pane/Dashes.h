// Dashed strokes.
#pragma once

#include <initializer_list>

#include <juce_graphics/juce_graphics.h>

// Each piece of the path begins with a dash of its own: the toolkit would carry one on from piece to piece and draw the join.
void strokeDashes (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke, std::initializer_list<float> lengths);
