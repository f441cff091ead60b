// Dashed lines.
#pragma once

#include <initializer_list>

#include <juce_graphics/juce_graphics.h>

void drawDashes (juce::Graphics& g, juce::Rectangle<int> line, int dashLength, int gap);
void strokeDashes (juce::Graphics& g, const juce::Path& path, const juce::PathStrokeType& stroke, std::initializer_list<float> lengths);
