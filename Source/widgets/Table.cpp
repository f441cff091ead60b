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

// Texts that stay the same needn't be measured again.
static void reuseMeasuredTexts (TableRow& content, const TableRow& former)
{
    for (size_t i = 0; i < std::min (content.cells.size(), former.cells.size()); ++i)
        if (content.cells[i] != nullptr && former.cells[i] != nullptr)
            content.cells[i]->reuseMeasuredText (*former.cells[i]);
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

// Highlights those prices in a row of the table that have changed.
void CTableView::highlightChanges (const TableRow& content)
{
    if (highlightingColumns.empty() || content.code.isEmpty() || ! getVisibleRange().contains (content.row))
        return;
    limitRememberedPrices();
    auto& shown = shownSecurities[content.code];
    shown.row = content.row;
    shown.prices.resize (highlightingColumns.size());
    for (size_t i = 0; i < highlightingColumns.size(); ++i)
        if (const auto* cell = content.findCell (highlightingColumns[i]))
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

void CTableView::limitRememberedPrices()
{
    const int mostRows = std::max (64, 2 * getVisibleRange().getLength());
    if ((int) shownSecurities.size() > mostRows)
        forgetPricesOfHiddenRows();
}

// Finds a security on screen, to see which of its prices are highlighted. Null while no price in the whole table is highlighted.
const CTableView::ShownSecurity* CTableView::findShownSecurity (const juce::String& code) const
{
    if (! isTimerRunning())                              // it runs as long as any price is highlighted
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
// This forgets a security if the row where it was shown last is out of sight, or has another security by now. The next
// change of its price then isn't highlighted.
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

// Ends the highlight of each price whose time is over. The timer runs as long as any price is highlighted.
void CTableView::timerCallback()
{
    const auto now = juce::Time::getMillisecondCounter();
    bool isAnyLeft = false;
    for (auto& [code, shown] : shownSecurities)
        for (auto& price : shown.prices)
        {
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

// Selects other rows. The arrow keys will go on from the current row. The listener is told even if the same rows were selected before.
void CTableView::setSelection (const juce::SparseSet<int>& newSelection, int current)
{
    if (newSelection != selection)
    {
        selection = newSelection;
        body->repaint();
    }
    currentRow = current;
    if (listener != nullptr)
        listener->rowSelected (current);
}

// Marks the same securities as before after they have moved to other rows. The listener isn't told, as nothing else was selected.
void CTableView::restoreSelection (const juce::SparseSet<int>& rowsNow, int current, int anchor)
{
    const auto former = selection;
    selection = rowsNow;
    currentRow = current;
    anchorRow = selection.contains (anchor) ? anchor : current;
    const auto visible = getVisibleRange();
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
        if (former.contains (row) != selection.contains (row))
            repaintRow (row);
}

// Selects a row. With Shift, all rows from the first chosen one to this row are selected. With Ctrl, the other selected rows stay selected.
void CTableView::chooseRow (int row, const juce::ModifierKeys& modifiers)
{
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
        constexpr bool scrollsToRow = false;             // the second click of a double click must still hit the row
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

// Escape lets go of a row or column that is being dragged, Return opens the selected row, and the arrow and page keys move the selection.
bool CTableView::keyPressed (const juce::KeyPress& key)
{
    const auto modifiers = key.getModifiers();
    if (modifiers.isAltDown() || modifiers.isCommandDown())
        return false;
    if (key.getKeyCode() == juce::KeyPress::escapeKey)
        return header->cancelDrag() || body->cancelDrag();
    if (key.getKeyCode() == juce::KeyPress::returnKey && ! modifiers.isShiftDown())
        return openSelectedRow();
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

// The row to which a key leads from the current row. It may lie beyond the ends of the list. Other keys lead nowhere.
std::optional<int> CTableView::findTargetOfKey (int keyCode) const
{
    const int lastRow = getNumRows() - 1;
    const int rowsOfPage = juce::jmax (1, getNumWholeRows() - 1);        // one row of the former page stays in sight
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

// Selects a row and scrolls to it. With Shift, all rows on the way there are selected, too.
void CTableView::moveToRow (int row, const juce::ModifierKeys& modifiers)
{
    if (modifiers.isShiftDown() && anchorRow >= 0)
        return extendSelectionTo (row);
    scrollIntoView (row);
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

// Makes this row the topmost one on screen, or the nearest that can be: the last row never goes higher than the lower edge.
void CTableView::scrollToRow (int row)
{
    const int target = juce::jlimit (0, juce::jmax (0, getNumRows() - getNumWholeRows()), row);
    if (target == firstVisibleRow)
        return;
    firstVisibleRow = target;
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

// Places the column titles, the rows and the scroll bars.
void CTableView::arrange()
{
    constexpr int frame = 1;
    const auto area = getLocalBounds().reduced (frame);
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

// Shows on a scroll bar which part of the table is in sight. The position changes if the table has become too small for it.
static void updateScrollBar (juce::ScrollBar& bar, int& position, int visibleSize, int totalSize)
{
    const int end = juce::jmax (visibleSize, totalSize);
    position = juce::jlimit (0, end - visibleSize, position);
    bar.setRangeLimits (0, end, juce::dontSendNotification);
    bar.setCurrentRange (position, visibleSize, juce::dontSendNotification);
}

void CTableView::updateScrollBars()
{
    updateScrollBar (vertical, firstVisibleRow, getNumWholeRows(), getNumRows());
    updateScrollBar (horizontal, sidewaysPosition, body->getWidth(), scrollsSideways() ? columns.getTotalWidth() : 0);
    columns.layOut (body->getWidth(), frozenColumns, sidewaysPosition);
}

void CTableView::scrollBarMoved (juce::ScrollBar* bar, double start)
{
    if (bar == &vertical)
        scrollToRow (juce::roundToInt (start));
    else
        scrollSideways (juce::roundToInt (start));
}

void CTableView::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    const bool isWheelSideways = std::abs (wheel.deltaX) > std::abs (wheel.deltaY);
    const float delta = isWheelSideways ? wheel.deltaX : wheel.deltaY;
    if (delta == 0.0f)
        return;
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

// Where a cell stands in the table, as far as it is in sight. Column 0 means the whole row.
juce::Rectangle<int> CTableView::getCellBounds (int row, int columnId) const
{
    if (! getVisibleRange().contains (row))
        return {};
    auto area = body->getRowBounds (row);
    if (columnId > 0)
    {
        const auto* place = columns.findPlace (columnId);
        if (place == nullptr)
            return {};
        area = area.withX (place->x).withWidth (place->column->width);
    }
    return (area + body->getPosition()).getIntersection (body->getBounds());
}

void CTableView::setRowHeight (int height) { rowHeight = juce::jmax (1, height); updateContent(); }

// A selected row that was in sight stays in sight, even if a chart unfolds below the list.
void CTableView::resized()
{
    const bool wasSelectionInSight = currentRow >= 0 && body->getRowBounds (currentRow).intersects (body->getLocalBounds());
    layOutColumns();
    if (wasSelectionInSight && getNumWholeRows() > 0)
        scrollIntoView (currentRow);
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
