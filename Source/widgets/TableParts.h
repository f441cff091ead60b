// The two areas of a table: the header and the rows. Both are painted as a whole; there is no component for a cell.
#pragma once

#include "widgets/Table.h"

class TableHeader : public juce::Component
{
public:
    explicit TableHeader (CTableView& table);

    void paint (juce::Graphics&) override;
    void lookAndFeelChanged() override;
    void mouseMove (const juce::MouseEvent&) override;
    void mouseExit (const juce::MouseEvent&) override;
    void mouseDown (const juce::MouseEvent&) override;
    void mouseDrag (const juce::MouseEvent&) override;
    void mouseUp (const juce::MouseEvent&) override;

    bool giveUpDrag();                                   // the held column stays as it was; false: none is held

private:
    enum class Action { none, click, resize, move };

    void paintTitle (juce::Graphics&, const TableColumns::Place&, bool highlighted);
    int  findResizableAt (int x) const;                  // column whose right edge is there, or 0
    int  getDropPosition (int x) const;                  // among the visible columns without the dragged one
    void showContextMenu();
    void setHovered (int columnId);

    CTableView& table;
    juce::Font font;
    Action action = Action::none;
    int activeColumn = 0, hoveredColumn = 0;
    int widthAtStart = 0, dragX = 0;
};

class TableBody : public juce::Component
{
public:
    explicit TableBody (CTableView& table);

    juce::Rectangle<int> getRowBounds (int row) const;

    void paint (juce::Graphics&) override;
    void lookAndFeelChanged() override;
    void mouseMove (const juce::MouseEvent&) override;
    void mouseExit (const juce::MouseEvent&) override;
    void mouseDown (const juce::MouseEvent&) override;
    void mouseDrag (const juce::MouseEvent&) override;
    void mouseUp (const juce::MouseEvent&) override;
    void mouseDoubleClick (const juce::MouseEvent&) override;
    void mouseWheelMove (const juce::MouseEvent&, const juce::MouseWheelDetails&) override;

    void updateHover();                                  // after scrolling under a resting mouse
    bool giveUpDrag();                                   // the held row stays where it was; false: none is held

private:
    int  getRowAt (int y) const;                         // -1 below the last one
    int  getClickedRow (int rowThen) const;              // where the row first clicked stands now, -1 when it has left; without a code: rowThen
    int  getMeantRow (const juce::MouseEvent&) const;    // the rest of a double click means the row first clicked
    int  getColumnAt (int x) const;                      // -1 right of the last one
    int  getDropRow (int y) const;                       // the dragged row goes before this one
    void setHovered (int row);
    void paintCells (juce::Graphics&, juce::Range<int> rows, bool frozen, juce::uint32 now);

    CTableView& table;
    juce::Font font;
    int hoveredRow = -1;
    juce::String clickedCode;                            // of the row on which the last double click or drag began; empty: elsewhere, or it has none
    int draggedRow = -1, dropRow = -1, rowsAtStart = 0;
    bool hasGivenUp = false;                             // the row, until the button is released
};
