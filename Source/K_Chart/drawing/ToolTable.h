// The drawing tools: where they stand in the palette, how they are placed, and the figure that each draws.
#pragma once

#include <span>

#include "K_Chart/drawing/Figure.h"
#include "constants/ConstantText.h"

enum ToolAction { hideOrShowLines = 46, deleteOneLine = 47, deleteAllLines = 48, lineSettings = 50, switchLayout = 51, freeBrush = 70 };
enum SpecialTool { textNote = 34, threeWaves = 58, fiveWaves = 59, eightWaves = 60, headAndShoulders = 61, doubleTopOrBottom = 62 };
constexpr int noTool = -1;
constexpr auto eraserCursor = juce::MouseCursor::TopEdgeResizeCursor;            // over what a click will delete; there is no real eraser

// How the key points depend on each other.
enum class PointRule { free, sameBar, samePrice, regression, boxOfBars };

// When a drawing stays on the bars. Right of the newest bar, a drag then stands still, and a press or release places nothing.
enum class BarRule { never, whileDragged, always };

// Groups of the palette unlike the others: marks show no handles, and single entries have a button each.
enum PaletteGroup { markGroup = 10, singleGroup = 11 };

struct PaletteEntry { int id; ConstantText caption; int group, iconNumber; };

struct DrawingTool
{
    PaletteEntry entry;
    ConstantText name {};                                // of the object; empty: the caption
    int pointsToPlace = 2;                               // by the user: one by the press, one by the release, others by clicks
    PointRule rule = PointRule::free;
    bool firstSnapsToPrice = false, dragSnapsToPrice = true;                     // to open, high, low or close of the bar
    BarRule staysOnBars = BarRule::never;
    bool mayLeaveView = false;                           // also beside the bars and out of view, when all its points are moved together
    std::optional<juce::uint32> colour {};               // none: one of the indicator colours
    Figure (*draw) (const FigureInput& input) = nullptr;
    std::vector<KeyPoint> (*completePoints) (const FigureInput& input) = nullptr;            // adds those that follow from the user's

    bool isDrawnInOneDrag() const { return rule == PointRule::regression; }
    bool alwaysStaysOnBars() const { return staysOnBars == BarRule::always; }
    bool staysOnVisibleBarsWhileDragged() const { return staysOnBars != BarRule::never; }
};

const DrawingTool* findTool (int id);                    // null: no such tool
std::span<const PaletteEntry> getPaletteEntries();       // tools and actions in their order

inline juce::String nameOf (const DrawingTool& tool) { return juce::String (tool.name).isNotEmpty() ? tool.name : tool.entry.caption; }

void moveOtherPoints (const DrawingTool& tool, std::vector<KeyPoint>& points, const KeyPoint& moved, const FigureChart& chart);
