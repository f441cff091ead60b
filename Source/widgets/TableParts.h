// The two areas of a table: the header and the rows. Both are painted as a whole; there is no component for a cell.
#pragma once

#include "widgets/Table.h"

constexpr int noRow = -1;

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

    bool cancelDrag();                                   // the held column stays as it was; false: none is held

private:
    enum class Action { none, click, resize, move };

    void paintTitle (juce::Graphics&, const TableColumns::Place&, bool highlighted);
    void paintDraggedColumn (juce::Graphics&);
    int  findResizableAt (int x) const;                  // column whose right edge is there, or 0
    int  findDropLine() const;                           // where the dragged column would begin
    int  countOtherColumnsLeftOfDrop (int x) const;      // without the dragged one
    bool canDropRightOf (const TableColumns::Place& other, int x) const;
    void showContextMenu();
    void setHovered (int columnId);

    CTableView& table;
    juce::Font font;
    Action action = Action::none;                        // what the pressed mouse button does with pressedColumn
    int pressedColumn = 0, hoveredColumn = 0;            // ids; 0: none
    int widthBeforeResizing = 0, mouseX = 0;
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
    bool cancelDrag();                                   // the held row stays where it was; false: none is held

private:
    enum class ColumnKind { scrolling, frozen };

    int  getRowAt (int y) const;                         // noRow below the last one
    int  findPresentRow (int formerRow) const;
    int  findClickedRow (const juce::MouseEvent&) const;
    int  getColumnAt (int x) const;                      // -1 right of the last one
    int  findRowBelowDrop (int y) const;                 // the dragged row goes right above that row
    void setHovered (int row);
    void paintRowLines (juce::Graphics&, juce::Range<int> rows);
    void paintCells (juce::Graphics&, juce::Range<int> rows, ColumnKind kind, juce::uint32 now);
    void paintCell (juce::Graphics&, int row, const TableColumns::Place&, const CCellBase&, bool isHighlighted);
    bool isNumberCutOff (const TableColumns::Place&, const CCellBase&, int visibleWidth) const;
    void paintDots (juce::Graphics&, juce::Rectangle<int> area, juce::Colour);
    void paintDropMark (juce::Graphics&);
    bool isDragging() const { return draggedRow >= 0; }
    void beginDrag (int pressedRow);
    void dragTo (int mouseY);
    void stopDragging() { draggedRow = noRow; }
    void rememberClickedRow (int row);
    void reportBackgroundClick (const juce::MouseEvent&);
    void clickRow (int row, int column, const juce::ModifierKeys&);
    void selectClickedRow (int row, const juce::ModifierKeys&);
    void dropRow (int rowAtDragStart, int rowBelow);
    void forgetClickedRow() { codeOfFirstClick.clear(); }      // the next click is for the row that is under the mouse by then

    CTableView& table;
    juce::Font font;
    int hoveredRow = noRow;
    juce::String codeOfFirstClick;                       // of the row where the last double click or drag began; empty: elsewhere, or it has none
    int draggedRow = noRow, rowBelowDrop = noRow, numRowsAtDragStart = 0;
    bool isDragCancelled = false;                        // until the button is released
};
