// The drawing tools: where they stand in the palette, how they are placed, and the figure that each draws.
#pragma once

#include <span>

#include "K_Chart/drawing/Figure.h"
#include "constants/ConstantText.h"

enum ToolAction { hideOrShow = 46, deleteOne = 47, deleteAll = 48, lineSettings = 50, switchLayout = 51, freeBrush = 70 };
enum SpecialTool { textNote = 34 };
constexpr auto eraserCursor = juce::MouseCursor::TopEdgeResizeCursor;            // over what a click will delete; there is no real eraser

// How the key points depend on each other.
enum class PointRule { free, sameBar, samePrice, regression, boxOfBars };

// When the mouse must not be right of the newest bar: a drag stands still there, and a press or release places nothing.
enum class BarRule { never, whileDragged, always };

// Groups of the palette unlike the others: marks show no handles, and single entries have a button each.
enum PaletteGroup { markGroup = 10, singleGroup = 11 };

struct PaletteEntry { int id; ConstantText caption; int group, picture; };

struct DrawingTool
{
    PaletteEntry entry;
    ConstantText name {};                                // of the object; empty: the caption
    int clicks = 2;                                      // press and release count as two
    PointRule rule = PointRule::free;
    bool snapsFirst = false, snapsLast = true;           // to open, high, low and close
    BarRule bars = BarRule::never;
    bool movesFreely = false;                            // as a whole, its points may leave the view and the bars
    juce::uint32 colour = 0;                             // 0: one of the indicator colours
    Figure (*draw) (const FigureInput& input) = nullptr;
    std::vector<KeyPoint> (*complete) (const FigureInput& input) = nullptr;      // adds the points that follow from the user's
};

const DrawingTool* findTool (int id);                    // null: no such tool
std::span<const PaletteEntry> getPaletteEntries();       // tools and actions in their order

inline juce::String nameOf (const DrawingTool& tool) { return juce::String (tool.name).isNotEmpty() ? tool.name : tool.entry.caption; }

// Applies the tool's rule after point `moved` was placed or dragged, or all were (-1).
void arrangePoints (const DrawingTool& tool, std::vector<KeyPoint>& points, int moved, const FigureChart& chart);
