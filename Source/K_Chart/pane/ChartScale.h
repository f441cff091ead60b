// Where bars and values stand in a pane. Candles, indicators, axes and drawn lines all use these, so they fit each other.
#pragma once

#include "K_Chart/series/GraphData.h"

struct BarSlots                                          // one slot per bar on show; two stay free beside the newest
{
    BarSlots() = default;
    BarSlots (juce::Range<int> area, int barCount, bool showsNewest);
    BarSlots (juce::Range<int> area, const CGraphBasicData& series) : BarSlots (area, series.getBarCount(), series.isShowingNewest()) {}

    float getStep() const { return body + gap; }
    float getCentre (int slot) const { return left + body / 2 + static_cast<float> (slot) * getStep(); }
    int getSlot (float x) const;                         // also below 0 and beyond the last
    int getMarkDistance (int usual) const;
    juce::Range<int> getPixels (int slot) const;

    float left = 0, body = 0, gap = 0;                   // gap: between two bodies
};

struct ValueScale
{
    bool isValid() const { return maximum - minimum > 0.00001 && height > 0; }
    float getY (double value) const;
    double getValue (float y) const;                     // invalidValue without a range
    double toLinear (double value) const;                // the logarithm on a logarithmic scale

    float top = 0, height = 0;
    double maximum = invalidValue, minimum = invalidValue;
    bool logarithmic = false;
};

juce::Rectangle<int> getDrawingArea (juce::Rectangle<int> bounds, bool hasTitleBand);
