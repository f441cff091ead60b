#include "widgets/Table.h"

#include "widgets/SkinColourIds.h"
#include "widgets/TableParts.h"

namespace
{
constexpr int headerHeight = 26, sidewaysStep = 20, wheelSteps = 3;
constexpr juce::uint32 highlightDuration = 500;          // milliseconds, as the next one
constexpr int highlightTimerInterval = 50;
constexpr int rowsBeyondVisible = 2;                     // reported to be ready for the next scroll step

const juce::String noValue = "一"_s;

// Whether a cell shows another price than before. A list that is filled anew has no prices for a moment: that is no change.
bool isPriceChange (const juce::String& former, const juce::String& now)
{
    const bool hadPrice = former.isNotEmpty() && former != noValue;
    return hadPrice && now != noValue && now != former;
}
}

CTableView::CTableView (Listener* newListener)
    : listener (newListener), header (std::make_unique<TableHeader> (*this)), body (std::make_unique<TableBody> (*this))
{
    for (auto* child : std::initializer_list<juce::Component*> { header.get(), body.get(), &vertical, &horizontal })
        addAndMakeVisible (child);

    for (auto* bar : { &vertical, &horizontal })
    {
        bar->addListener (this);
        bar->setAutoHide (false);
    }
    vertical.setSingleStepSize (1);
    horizontal.setSingleStepSize (sidewaysStep);
    addChildComponent (placeholder);
    setWantsKeyboardFocus (true);
}

CTableView::~CTableView() = default;

void CTableView::setColumns (const std::vector<stTableColumn>& records)
{
    sidewaysPosition = 0;
    columns.set (records, allowedColumnFlags);
    adaptToNewColumns();
}

void CTableView::updateColumns (const std::vector<stTableColumn>& records)
{
    columns.setKeepingWidths (records, allowedColumnFlags);
    adaptToNewColumns();
}

// The table has got other columns. This adapts everything that depends on the columns.
void CTableView::adaptToNewColumns()
{
    // The rows stay, but lose their contents, which would stand under the wrong titles.
    for (auto& row : rows)
        row = {};

    // When a price changes, the table highlights it for a moment. For this, shownSecurities remembers the prices in the
    // highlighting columns. After a change of the columns, the remembered prices are of no use.
    shownSecurities.clear();
    highlightingColumns.clear();
    for (const auto& column : columns.getAll())
        if (column.record.marksChanges)
            highlightingColumns.push_back (column.id);

    layOutColumns();
    updateContent();
}

void CTableView::showDividerAbove (int row)
{
    if (row == rowBelowDivider)
        return;
    rowBelowDivider = row;
    body->repaint();
}

// Freezes the first columns, so that they stay in sight while the others are scrolled sideways. Without frozen columns, nothing scrolls sideways.
void CTableView::freezeColumns (int numFrozenColumns)
{
    frozenColumns = juce::jmax (0, numFrozenColumns);
    sidewaysPosition = 0;
    resized();
}

void CTableView::setColumnVisible (int columnId, bool shouldBeVisible)
{
    columns.setFlag (columnId, TableColumns::visible, shouldBeVisible);
    layOutColumns();
}

void CTableView::setColumnWidth (int columnId, int width) { columns.setWidth (columnId, width); layOutColumns(); }

void CTableView::setDefaultColumnWidth (int columnId, int width) { columns.setDefaultWidth (columnId, width); layOutColumns(); }

void CTableView::showSortArrow (int columnId, bool descending) { columns.showSortArrow (columnId, descending); header->repaint(); }

int CTableView::findColumn (const juce::StringArray& titles) const
{
    for (const auto& column : columns.getAll())
        if (titles.contains (column.record.title))
            return column.id;
    return -1;
}

// Finds the column that tells how much money large investors have put into each share, in a period that the user has
// chosen. Returns the column's id, or -1 if the table has no such column.
int CTableView::findKeyColumn() const
{
    // The key comes from the Chinese words for "net amount of money in the period".
    for (const auto& column : columns.getAll())
        if (column.record.key == "JieduanZiJiLiJingE")
            return column.id;
    return -1;
}

juce::StringArray CTableView::getColumnKeys() const
{
    juce::StringArray keys;
    for (int id : columns.getOrder())
        keys.add (columns.find (id)->record.key);
    return keys;
}

void CTableView::layOutColumns()
{
    arrange();
    header->repaint();
    body->repaint();
}

int CTableView::getNumRows() const { return columns.isEmpty() ? 0 : (int) rows.size(); }

// Null where the owner hasn't stored anything yet: then the row's own number is missing, too.
const TableRow* CTableView::getRow (int row) const
{
    return row >= 0 && row < (int) rows.size() && rows[(size_t) row].row == row ? &rows[(size_t) row] : nullptr;
}

void CTableView::setRowCount (int count)
{
    if (count < 0 || count == (int) rows.size())
        return;
    rows.resize ((size_t) count);
    selection.removeRange ({ count, std::numeric_limits<int>::max() });
    if (currentRow >= count)
        currentRow = anchorRow = noRow;
    updateContent();
}

// A row of the table gets new content. It takes time to measure a text before it is drawn, so each cell that has the
// same text as before takes over what was measured then.
static void reuseMeasuredTexts (TableRow& newContent, const TableRow& formerContent)
{
    // A row that was emptied has no cells, and a cell is null where nothing stands.
    const size_t numCellsInBoth = std::min (newContent.cells.size(), formerContent.cells.size());
    for (size_t i = 0; i < numCellsInBoth; ++i)
        if (newContent.cells[i] != nullptr && formerContent.cells[i] != nullptr)
            newContent.cells[i]->reuseMeasuredText (*formerContent.cells[i]);
}

void CTableView::store (TableRow content)
{
    const int row = content.row;
    if (row < 0 || row >= (int) rows.size())
        return;
    highlightChanges (content);
    reuseMeasuredTexts (content, rows[(size_t) row]);
    rows[(size_t) row] = std::move (content);
    repaintRow (row);
}

void CTableView::repaintRow (int row)
{
    if (getVisibleRange().contains (row))
        body->repaint (body->getRowBounds (row));
}

// Brings the table up to date after its number of rows, its columns or its scroll position have changed.
void CTableView::updateContent()
{
    arrange();
    requestVisibleRowsLater();
    body->updateHover();
    body->repaint();
}

void CTableView::setNotice (const juce::String& text)
{
    placeholder.text = text;
    placeholder.setVisible (text.isNotEmpty());
    placeholder.repaint();
}

// A row of the table gets new content, such as the latest prices of a share. Prices that have changed are highlighted
// for a moment.
void CTableView::highlightChanges (const TableRow& newContent)
{
    // Only some columns highlight their changes. The code names the security in the row (a share, for instance); an
    // empty row has none.
    if (highlightingColumns.empty() || newContent.code.isEmpty() || ! getVisibleRange().contains (newContent.row))
        return;
    limitRememberedPrices();

    // The former prices are remembered by the security's code, because it may have moved to another row.
    auto& shown = shownSecurities[newContent.code];
    shown.row = newContent.row;
    shown.prices.resize (highlightingColumns.size());
    for (size_t i = 0; i < highlightingColumns.size(); ++i)
        if (const auto* cell = newContent.findCell (highlightingColumns[i]))
            highlightIfChanged (shown.prices[i], cell->text);
}

// Remembers the new text of a price, and highlights the price if it has changed.
void CTableView::highlightIfChanged (ShownPrice& price, const juce::String& newText)
{
    if (isPriceChange (price.text, newText))
    {
        price.highlightEnd = juce::Time::getMillisecondCounter() + highlightDuration;
        if (! isTimerRunning())
            startTimer (highlightTimerInterval);
    }
    price.text = newText;
}

// To highlight changes, the table remembers the prices of the shares on screen. When the list gets another order, other
// shares come into sight. The prices of the former ones are forgotten once there are too many.
void CTableView::limitRememberedPrices()
{
    const int mostSecurities = std::max (64, 2 * getVisibleRange().getLength());
    if ((int) shownSecurities.size() > mostSecurities)
        forgetPricesOfHiddenRows();
}

// When a price changes, the table highlights it for a moment. This finds a security (such as a share) on the screen,
// to see which of its prices are highlighted. Returns nullptr while no price in the whole table is highlighted.
const CTableView::ShownSecurity* CTableView::findShownSecurity (const juce::String& code) const
{
    // The timer runs as long as any price is highlighted.
    if (! isTimerRunning())
        return nullptr;
    const auto found = shownSecurities.find (code);
    return found != shownSecurities.end() ? &found->second : nullptr;
}

bool CTableView::isHighlighted (const ShownSecurity& shown, int columnId, juce::uint32 now) const
{
    for (size_t i = 0; i < highlightingColumns.size(); ++i)
        if (highlightingColumns[i] == columnId)
            return shown.prices[i].highlightEnd > now;
    return false;
}

// The table remembers the securities (such as shares) on the screen with their prices, to highlight prices that change.
// This forgets a security if the row where it was shown last is out of sight, or has another security by now. At worst,
// the next change of its price isn't highlighted.
void CTableView::forgetPricesOfHiddenRows()
{
    std::erase_if (shownSecurities, [this, visible = getVisibleRange()] (const auto& entry)
    {
        const auto& [code, shown] = entry;
        const auto* row = getRow (shown.row);
        const bool isStillInRow = row != nullptr && row->code == code;
        return ! isStillInRow || ! visible.contains (shown.row);
    });
}

// The table highlights a price for a moment when it has changed. As long as any price is highlighted, the timer calls
// this function again and again, to end the highlights whose time is over.
void CTableView::timerCallback()
{
    const auto now = juce::Time::getMillisecondCounter();
    bool isAnyLeft = false;
    for (auto& [code, shown] : shownSecurities)
        for (auto& price : shown.prices)
        {
            // highlightEnd is 0 for a price that isn't highlighted.
            if (price.highlightEnd > now)
                isAnyLeft = true;
            else if (price.highlightEnd != 0)
            {
                price.highlightEnd = 0;
                repaintRow (shown.row);
            }
        }

    if (! isAnyLeft)
        stopTimer();
}

// Selects this row alone, or none if the list has no such row.
void CTableView::selectRow (int row, bool scrollTo)
{
    if (row < 0 || row >= getNumRows())
    {
        if (! selection.isEmpty())
            setSelection ({}, noRow);
        return;
    }
    if (scrollTo)
        scrollIntoView (row);
    anchorRow = row;
    juce::SparseSet<int> onlyThisRow;
    onlyThisRow.addRange ({ row, row + 1 });
    setSelection (onlyThisRow, row);
}

// Selects these rows of the table, and no others. One of them is the current row, from which the arrow keys go on. If
// no row is selected, the current row is -1.
void CTableView::setSelection (const juce::SparseSet<int>& newSelection, int newCurrentRow)
{
    if (newSelection != selection)
    {
        selection = newSelection;
        body->repaint();
    }
    currentRow = newCurrentRow;

    // The listener is told even if the same rows were selected before, as other shares may stand there now.
    if (listener != nullptr)
        listener->rowSelected (newCurrentRow);
}

// When the list gets another order, the selected securities (such as shares) move to other rows. This selects
// `rowsNow`, where they stand now. The listener isn't told, as the same securities are selected as before.
void CTableView::restoreSelection (const juce::SparseSet<int>& rowsNow, int current, int anchor)
{
    const auto former = selection;
    selection = rowsNow;

    // From the current row, the arrow keys go on. The anchor row is where a selection with Shift begins.
    currentRow = current;
    anchorRow = selection.contains (anchor) ? anchor : current;

    // Paint only the rows that look different now.
    const auto visible = getVisibleRange();
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
        if (former.contains (row) != selection.contains (row))
            repaintRow (row);
}

// The user has chosen a row, by a click or a key. Only this row is selected then, unless he holds Shift or Ctrl.
void CTableView::chooseRow (int row, const juce::ModifierKeys& modifiers)
{
    // With Shift, all rows from the one that was chosen first (`anchorRow`) to this one are selected. With Ctrl, this
    // row is added to the selected ones, or taken out of them.
    if (modifiers.isShiftDown() && anchorRow >= 0)
    {
        juce::SparseSet<int> rowsFromAnchor;
        rowsFromAnchor.addRange ({ juce::jmin (anchorRow, row), juce::jmax (anchorRow, row) + 1 });
        setSelection (rowsFromAnchor, row);
    }
    else if (modifiers.isCommandDown())
        toggleRow (row);
    else
    {
        // If the table scrolled now, the second click of a double click would hit another row.
        constexpr bool scrollsToRow = false;
        selectRow (row, scrollsToRow);
    }
}

// Adds a row to the selected ones, or takes it out if it is selected already.
void CTableView::toggleRow (int row)
{
    anchorRow = row;
    auto rowsNow = selection;
    if (! selection.contains (row))
    {
        rowsNow.addRange ({ row, row + 1 });
        return setSelection (rowsNow, row);
    }
    rowsNow.removeRange ({ row, row + 1 });
    setSelection (rowsNow, rowsNow.isEmpty() ? noRow : rowsNow[0]);
}

// The user has pressed a key while the table has the keyboard. Returns false if the key means nothing to the table, so
// that something else can use it.
bool CTableView::keyPressed (const juce::KeyPress& key)
{
    const auto modifiers = key.getModifiers();
    if (modifiers.isAltDown() || modifiers.isCommandDown())
        return false;

    // Escape lets go of a column or row that the user is dragging with the mouse.
    if (key.getKeyCode() == juce::KeyPress::escapeKey)
        return header->cancelDrag() || body->cancelDrag();
    if (key.getKeyCode() == juce::KeyPress::returnKey && ! modifiers.isShiftDown())
        return openSelectedRow();

    // The arrow and page keys lead to another row.
    return moveByKey (key);
}

// False: no row is selected, so that the key may mean something else.
bool CTableView::openSelectedRow()
{
    if (currentRow < 0)
        return false;
    if (listener != nullptr)
        listener->returnKeyPressed (currentRow);
    return true;
}

// Finds the row to which a key leads from the current row. The result may lie beyond the ends of the table, which the
// caller must check. It is empty if the key doesn't lead to a row.
std::optional<int> CTableView::findTargetOfKey (int keyCode) const
{
    const int lastRow = getNumRows() - 1;

    // One row of the former page stays in sight.
    const int rowsOfPage = juce::jmax (1, getNumWholeRows() - 1);

    // If no row is selected, currentRow is -1: the down key leads to the first row, and the up key to the last.
    const bool isAnySelected = currentRow >= 0;
    const struct { int keyCode, target; } moves[] {
        { juce::KeyPress::upKey,       isAnySelected ? currentRow - 1 : lastRow },
        { juce::KeyPress::downKey,     currentRow + 1 },
        { juce::KeyPress::pageUpKey,   currentRow - rowsOfPage },
        { juce::KeyPress::pageDownKey, currentRow + rowsOfPage },
        { juce::KeyPress::homeKey,     0 },
        { juce::KeyPress::endKey,      lastRow } };
    for (const auto& move : moves)
        if (move.keyCode == keyCode)
            return move.target;
    return {};
}

// Selects the row to which an arrow or page key leads. Returns false for other keys.
bool CTableView::moveByKey (const juce::KeyPress& key)
{
    const auto target = findTargetOfKey (key.getKeyCode());
    if (target.has_value() && getNumRows() > 0)
        moveToRow (juce::jlimit (0, getNumRows() - 1, *target), key.getModifiers());
    return target.has_value();
}

// The user has pressed a key that leads to this row of the table, such as an arrow key. The row is selected and
// scrolled into sight.
void CTableView::moveToRow (int row, const juce::ModifierKeys& modifiers)
{
    // With Shift, all rows from the anchor to this one are selected. The anchor is the row where the user began to
    // select; -1 means that there is none.
    if (modifiers.isShiftDown() && anchorRow >= 0)
        return extendSelectionTo (row);
    scrollIntoView (row);

    // At either end of the table, the key may lead to the row that is selected already. The listener needn't be told of
    // it again.
    const bool isAlreadySelected = row == currentRow && selection.size() == 1;
    if (! isAlreadySelected)
        chooseRow (row, {});
}

int CTableView::getNumWholeRows() const { return body->getHeight() / rowHeight; }

// The rows on screen, and a few below them, so that these are there already when the list is scrolled on.
juce::Range<int> CTableView::getVisibleRange() const
{
    const int end = juce::jmin (getNumRows(), firstVisibleRow + getNumWholeRows() + rowsBeyondVisible);
    return { juce::jmin (firstVisibleRow, end), end };
}

// Scrolls the table so that this row is the topmost one on screen. A row near the end of the table may stand lower, as
// no room is left empty below the last row.
void CTableView::scrollToRow (int row)
{
    const int firstRowAtEnd = juce::jmax (0, getNumRows() - getNumWholeRows());
    const int newFirstRow = juce::jlimit (0, firstRowAtEnd, row);
    if (newFirstRow == firstVisibleRow)
        return;
    firstVisibleRow = newFirstRow;
    updateContent();
}

void CTableView::scrollIntoView (int row)
{
    const int numWhole = juce::jmax (1, getNumWholeRows());
    if (row < firstVisibleRow)
        scrollToRow (row);
    else if (row >= firstVisibleRow + numWhole)
        scrollToRow (row - numWhole + 1);
}

void CTableView::scrollToColumn (int columnId)
{
    const auto* place = columns.findPlace (columnId);
    if (! scrollsSideways() || place == nullptr || place->frozen)
        return;
    if (place->x < columns.getFrozenWidth())
        sidewaysPosition -= columns.getFrozenWidth() - place->x;
    else if (place->getRight() > body->getWidth())
        sidewaysPosition += place->getRight() - body->getWidth();
    else
        return;
    layOutColumns();
}

void CTableView::scrollSideways (int pixels) { sidewaysPosition = pixels; layOutColumns(); }

// Places the parts of the table: the column titles (header), the rows (body) and the scroll bars.
void CTableView::arrange()
{
    constexpr int frame = 1;
    const auto area = getLocalBounds().reduced (frame);

    // The rows get what the titles and the scroll bars leave over. Scroll bars that aren't needed are hidden and take
    // no room.
    auto rowArea = area.withTrimmedTop (headerHeight);
    showNeededScrollBars (rowArea);
    if (vertical.isVisible())
        rowArea.removeFromRight (scrollBarThickness);
    if (horizontal.isVisible())
        rowArea.removeFromBottom (scrollBarThickness);

    vertical.setBounds (rowArea.getRight(), rowArea.getY(), scrollBarThickness, rowArea.getHeight());
    horizontal.setBounds (rowArea.getX(), rowArea.getBottom(), rowArea.getWidth(), scrollBarThickness);
    header->setBounds (area.withHeight (headerHeight));
    body->setBounds (rowArea);

    // The placeholder is a text that an empty table shows in place of rows.
    placeholder.setBounds (rowArea);
    updateScrollBars();
}

// Shows the scroll bars that the table needs. Each takes room from the rows, so that the other may be needed, too.
void CTableView::showNeededScrollBars (juce::Rectangle<int> area)
{
    // If the rows are too high even without a horizontal scroll bar, there is a vertical one at the right.
    const int heightOfRows = getNumRows() * rowHeight;
    int width = area.getWidth(), height = area.getHeight();
    if (heightOfRows > height)
        width -= scrollBarThickness;

    const bool isTooWide = scrollsSideways() && columns.getTotalWidth() > width;
    if (isTooWide)
        height -= scrollBarThickness;
    const bool isTooHigh = heightOfRows > height;
    const bool doesVerticalBarChange = isTooHigh != vertical.isVisible();
    horizontal.setVisible (isTooWide);
    vertical.setVisible (isTooHigh);

    // The vertical scroll bar takes room from the last column, whose title then gets less room, too. So the titles are
    // painted again when the bar appears or vanishes.
    if (doesVerticalBarChange)
        header->repaint();
}

// Shows on a scroll bar which part of the table is in sight. The sizes and the position are rows for the vertical bar,
// and pixels for the horizontal one.
static void updateScrollBar (juce::ScrollBar& bar, int& position, int visibleSize, int totalSize)
{
    // If the table has become smaller, it may have to scroll back.
    const int end = juce::jmax (visibleSize, totalSize);
    position = juce::jlimit (0, end - visibleSize, position);
    bar.setRangeLimits (0, end, juce::dontSendNotification);
    bar.setCurrentRange (position, visibleSize, juce::dontSendNotification);
}

// Brings the scroll bars up to date after the table has changed or was scrolled, and places its columns accordingly.
void CTableView::updateScrollBars()
{
    // The vertical bar counts in rows, the horizontal one in pixels. If the table has become too small for the position
    // where it was scrolled to, updateScrollBar corrects firstVisibleRow or sidewaysPosition.
    updateScrollBar (vertical, firstVisibleRow, getNumWholeRows(), getNumRows());
    const int widthToScroll = scrollsSideways() ? columns.getTotalWidth() : 0;
    updateScrollBar (horizontal, sidewaysPosition, body->getWidth(), widthToScroll);

    // The first columns may be frozen: they stay in place while the others are scrolled sideways.
    columns.layOut (body->getWidth(), frozenColumns, sidewaysPosition);
}

void CTableView::scrollBarMoved (juce::ScrollBar* bar, double start)
{
    if (bar == &vertical)
        scrollToRow (juce::roundToInt (start));
    else
        scrollSideways (juce::roundToInt (start));
}

// Scrolls the table by some rows when the user turns the mouse wheel. With the Shift key, or with a wheel that also
// turns sideways, he scrolls to other columns, if the table allows it.
void CTableView::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    const bool isWheelSideways = std::abs (wheel.deltaX) > std::abs (wheel.deltaY);
    const float delta = isWheelSideways ? wheel.deltaX : wheel.deltaY;
    if (delta == 0.0f)
        return;

    // A delta above 0 means up or left. If the system reverses the wheel, it means the opposite.
    const bool isTowardsBeginning = (delta > 0) != wheel.isReversed;
    const int numSteps = isTowardsBeginning ? -wheelSteps : wheelSteps;
    if (! isWheelSideways && ! event.mods.isShiftDown())
        scrollToRow (firstVisibleRow + numSteps);
    else if (scrollsSideways())
        scrollSideways (sidewaysPosition + numSteps * sidewaysStep);
}

// Tells the listener which rows are on screen, so that it fills them.
void CTableView::requestVisibleRows()
{
    cancelPendingUpdate();
    forgetPricesOfHiddenRows();
    reportedRange = getVisibleRange();
    if (listener != nullptr)
        listener->visibleRangeChanged (reportedRange.getStart(), reportedRange.getEnd());
}

// After the list was scrolled or resized, several times perhaps: asks for the rows that have come on screen.
void CTableView::handleAsyncUpdate()
{
    if (getVisibleRange() != reportedRange)
        requestVisibleRows();
}

// Tells where a cell stands in the table. If it is partly scrolled out of sight, the result is the visible part, and if
// nothing of it can be seen, the result is empty. The column 0 stands for the whole row.
juce::Rectangle<int> CTableView::getCellBounds (int row, int columnId) const
{
    if (! getVisibleRange().contains (row))
        return {};
    auto area = body->getRowBounds (row);
    if (columnId > 0)
    {
        // Hidden columns have no place.
        const auto* place = columns.findPlace (columnId);
        if (place == nullptr)
            return {};
        area = area.withX (place->x).withWidth (place->column->width);
    }

    // So far, the area is relative to the table's body, which contains the rows.
    return (area + body->getPosition()).getIntersection (body->getBounds());
}

void CTableView::setRowHeight (int height) { rowHeight = juce::jmax (1, height); updateContent(); }

// The table has got another size, for instance because a chart unfolds below it. If the selected row was in sight, the
// table scrolls so that it stays in sight.
void CTableView::resized()
{
    // Until layOutColumns is called, the rows have their former places.
    const bool wasSelectionInSight = currentRow >= 0 && body->getRowBounds (currentRow).intersects (body->getLocalBounds());
    layOutColumns();

    // The table may have become too low for a whole row. Then it doesn't scroll.
    if (wasSelectionInSight && getNumWholeRows() > 0)
        scrollIntoView (currentRow);

    // Rows that have come into sight are still empty. The owner of the table fills them.
    requestVisibleRowsLater();
}

void CTableView::paint (juce::Graphics& g) { g.fillAll (findColour (skin::list::row)); }

void CTableView::paintOverChildren (juce::Graphics& g) { g.setColour (findColour (skin::list::outline)); g.drawRect (getLocalBounds()); }

CTableController::CTableController (CTableView::Listener* listener) : view (listener) { addAndMakeVisible (view); }
void CTableController::setRowCount (int count)                     { view.setRowCount (count); }
int  CTableController::getRowCount() const                         { return (int) view.rows.size(); }
void CTableController::store (TableRow row)                        { view.store (std::move (row)); }
const TableRow* CTableController::getRow (int row) const           { return view.getRow (row); }
juce::SparseSet<int> CTableController::getSelectedRows() const     { return view.selection; }
bool CTableController::keyPressed (const juce::KeyPress& key)      { return view.keyPressed (key); }
void CTableController::resized()                                   { view.setBounds (getLocalBounds()); }
