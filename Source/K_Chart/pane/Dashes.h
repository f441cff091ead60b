// Dashed strokes.
#pragma once

#include <initializer_list>

#include <juce_graphics/juce_graphics.h>

void strokeDashes (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke, std::initializer_list<float> lengths);
