// The table of all quotation lists. It asks its owner for the rows on screen (visibleRangeChanged) and keeps those that the owner
// stores; storing a row repaints that row only.
#pragma once

#include <memory>
#include <optional>
#include <unordered_map>

#include "widgets/Placeholders.h"
#include "widgets/TableCell.h"
#include "widgets/TableColumns.h"

class TableHeader;
class TableBody;

class CTableView : public juce::Component, private juce::ScrollBar::Listener, private juce::AsyncUpdater, private juce::Timer
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void cellClicked (int /*row*/, int /*columnId*/) {}               // left button; -1: right of the last column
        virtual void cellDoubleClicked (int /*row*/, int /*columnId*/) {}
        virtual void cellRightClicked (int /*row*/, int /*columnId*/) {}
        virtual void returnKeyPressed (int /*row*/) {}
        virtual void backgroundClicked (const juce::MouseEvent& /*event*/) {}   // below the last row
        virtual void visibleRangeChanged (int /*first*/, int /*end*/) {}          // end: behind the last one
        virtual void rowMoved (int /*from*/, int /*to*/) {}                       // to: in the list without the row
        virtual void sortOrderChanged (int /*columnId*/, bool /*descending*/) {}  // header clicked
        virtual void rowSelected (int /*row*/) {}                                 // -1 none
        virtual void columnsMoved() {}                                            // a column was dragged and dropped
        virtual void restoreDefaultColumns() {}
    };

    static constexpr int scrollBarThickness = 13;

    explicit CTableView (Listener* listener);
    ~CTableView() override;

    // Columns. A column's id is its position in the records + 1.
    void setColumns (const std::vector<stTableColumn>& columns);
    void updateColumns (const std::vector<stTableColumn>& columns);       // keeps widths, scroll position and selection
    void setAllowedColumnFlags (int allowed) { allowedColumnFlags = allowed; }   // all others are taken from the columns at the next setColumns
    void freezeColumns (int count);                                       // above 0: so many stay while the other columns scroll sideways
    void setScrollBarMode (int numFrozenColumns) { freezeColumns (numFrozenColumns); }
    void setColumnVisible (int columnId, bool visible);
    void scrollToColumn (int columnId);                                   // sideways, unless it is on show
    void scrollSideways (int pixels);                                     // from the first column
    int  getSidewaysPosition() const { return sidewaysPosition; }
    void setColumnWidth (int columnId, int width);                        // as the user's choice, which is kept with the page
    void setDefaultColumnWidth (int columnId, int width);                 // both are held within the column's limits
    void showSortArrow (int columnId, bool descending);                   // in its title; sorts nothing. 0: no arrow
    int  findColumn (const juce::StringArray& titles) const;              // first column with one of them, or -1
    int  findKeyColumn() const;                                           // the amount of the chosen period, or -1
    juce::StringArray getColumnKeys() const;                              // in the order on screen
    const TableColumns& getColumnLayout() const { return columns; }

    // Selection
    void selectRow (int row, bool scrollTo);                              // outside the rows: none
    void restoreSelection (const juce::SparseSet<int>& rows, int current, int anchor = -1);     // after the rows moved; reports nothing
    int  getSelectedRow() const { return currentRow; }                    // the one moved by the keys, or -1
    int  getAnchorRow() const { return anchorRow; }                       // where a choice with Shift begins, or -1
    const juce::SparseSet<int>& getSelectedRows() const { return selection; }
    void setRowDragEnabled (bool enabled) { rowDragEnabled = enabled; }
    std::function<int (const juce::String& code)> rowOfCode;              // of a list whose order changes:
                                                                          // where a security stands now, -1 when it has left

    // Rows on screen
    void updateContent();
    void setNotice (const juce::String& text);                            // in place of rows; empty: none
    void requestVisibleRows();                                            // by visibleRangeChanged, even if the range is the same as before
    juce::Range<int> getVisibleRange() const;
    void scrollToRow (int row);
    juce::Rectangle<int> getCellBounds (int row, int columnId) const;     // column 0: the whole row; empty when not on screen
    void setRowHeight (int height);
    void showDividerAbove (int row);                                      // a brighter line than between other rows, one at a time
    void hideDivider() { showDividerAbove (0); }
    int  getRowHeight() const { return rowHeight; }

    bool keyPressed (const juce::KeyPress&) override;
    void paint (juce::Graphics&) override;
    void paintOverChildren (juce::Graphics&) override;
    void resized() override;
    void mouseWheelMove (const juce::MouseEvent&, const juce::MouseWheelDetails&) override;

private:
    friend class CTableController;
    friend class TableHeader;
    friend class TableBody;

    struct ShownPrice                                    // highlighted for a moment after it has changed
    {
        juce::String text {};
        juce::uint32 highlightEnd = 0;                   // 0: not highlighted
    };
    struct ShownSecurity
    {
        int row = -1;
        std::vector<ShownPrice> prices {};               // one for each of highlightingColumns
    };

    void setRowCount (int count);
    void store (TableRow row);
    int  getNumRows() const;                             // 0 without columns
    int  getNumWholeRows() const;
    const TableRow* getRow (int row) const;

    void adaptToNewColumns();
    bool scrollsSideways() const { return frozenColumns > 0; }
    void layOutColumns();
    void arrange();                                      // places the areas and their scroll bars
    void showNeededScrollBars (juce::Rectangle<int> area);
    void updateScrollBars();
    void scrollIntoView (int row);
    void repaintRow (int row);
    void highlightChanges (const TableRow& content);
    void highlightIfChanged (ShownPrice& price, const juce::String& newText);
    void limitRememberedPrices();
    const ShownSecurity* findShownSecurity (const juce::String& code) const;     // null while no price in the table is highlighted
    bool isHighlighted (const ShownSecurity& shown, int columnId, juce::uint32 now) const;
    void forgetPricesOfHiddenRows();
    void chooseRow (int row, const juce::ModifierKeys& modifiers);
    void toggleRow (int row);
    void extendSelectionTo (int row) { chooseRow (row, juce::ModifierKeys::shiftModifier); scrollIntoView (row); }
    bool openSelectedRow();
    std::optional<int> findTargetOfKey (int keyCode) const;
    bool moveByKey (const juce::KeyPress& key);
    void moveToRow (int row, const juce::ModifierKeys& modifiers);
    void setSelection (const juce::SparseSet<int>& rows, int current);
    void requestVisibleRowsLater() { triggerAsyncUpdate(); }     // unless the range has stayed the same

    void scrollBarMoved (juce::ScrollBar*, double newRangeStart) override;
    void handleAsyncUpdate() override;
    void timerCallback() override;

    Listener* listener;
    TableColumns columns;
    std::vector<int> highlightingColumns;                // ids of those whose changed prices are highlighted
    int allowedColumnFlags = -1;                         // -1: all
    int frozenColumns = 0;

    std::vector<TableRow> rows;
    std::unordered_map<juce::String, ShownSecurity> shownSecurities;     // by their codes
    juce::SparseSet<int> selection;
    int currentRow = -1, anchorRow = -1;
    int firstVisibleRow = 0, sidewaysPosition = 0;       // what is scrolled to: a row, and pixels from the first column
    int rowBelowDivider = 0;                             // 0: there is no divider
    int rowHeight = 26;
    bool rowDragEnabled = false;
    juce::Range<int> reportedRange { -1, -1 };

    std::unique_ptr<TableHeader> header;
    std::unique_ptr<TableBody> body;
    juce::ScrollBar vertical { true }, horizontal { false };
    emptyData_Component placeholder;                     // a text in place of rows

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR (CTableView)
};

// The table with its rows, as panels hold it.
class CTableController : public juce::Component
{
public:
    explicit CTableController (CTableView::Listener* listener);

    CTableView& getView() { return view; }
    const CTableView& getView() const { return view; }

    void setRowCount (int count);                        // rows beyond it are dropped
    int  getRowCount() const;
    void store (TableRow row);                           // keeps it and repaints that row
    const TableRow* getRow (int row) const;              // null: nothing stored
    juce::SparseSet<int> getSelectedRows() const;

    bool keyPressed (const juce::KeyPress&) override;
    void resized() override;

private:
    CTableView view;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR (CTableController)
};
