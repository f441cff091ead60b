// What is kept of a drawn object: its tool, style and key points, the period and adjustment it belongs to.
#pragma once

#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

#include "K_Chart/drawing/KeyPoint.h"
#include "constants/Literals.h"

enum class LineMode { solid = 1, dashDot = 2, dashed = 3 };

struct LineOption                                        // the look of an object, or of the next one of a tool
{
    float thick = 1.0f;
    LineMode lineMode = LineMode::solid;
    juce::uint32 colour = 0, backgroundColour = 0;       // ARGB
    juce::Font font { "微软雅黑"_s, 15.0f, juce::Font::plain };
};

struct Line_Data
{
    int id = 0;                                          // of the tool
    LineOption style {};
    juce::String text {};                                // of a note
    std::vector<KeyPoint> keyPoints {};
    int timePeriod = -1, recoveryRight = -1;             // the bars that it was drawn over: their period, and how their prices were adjusted
    bool isHidden = false;

    juce::var unreadableEntry {};                        // of the file: what this program can't show is kept as it came
    void copyStyle (const Line_Data& other, bool copiesVisibility) { style = other.style; isHidden = copiesVisibility ? other.isHidden : isHidden; }
    bool hasSameTool (const Line_Data& other) const { return id == other.id; }
    bool isReadable() const { return unreadableEntry.isVoid(); }

    juce::var toJson() const;
    static Line_Data fromJson (const juce::var& entry);  // id 0: unreadable
};

float readThickness (const juce::var& entry, const char* key);
LineMode readLineMode (const juce::var& entry, const char* key);
juce::Font readFont (const juce::var& entry, const char* faceKey, const char* heightKey);
