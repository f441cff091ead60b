#include "widgets/Table.h"

#include "widgets/SkinColourIds.h"
#include "widgets/TableParts.h"

namespace
{
constexpr int headerHeight = 26, sidewaysStep = 20, wheelRows = 3;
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
    addChildComponent (notice);
    setWantsKeyboardFocus (true);
}

CTableView::~CTableView() = default;

//==============================================================================
// Columns

void CTableView::setColumns (const std::vector<stTableColumn>& records)
{
    sidewaysPosition = 0;
    columns.set (records, allowedColumnFlags);
    emptyRowsForNewColumns();
}

void CTableView::updateColumns (const std::vector<stTableColumn>& records)
{
    columns.setKeepingWidths (records, allowedColumnFlags);
    emptyRowsForNewColumns();
}

// Rows that were stored for the former columns would show values under the wrong titles.
void CTableView::emptyRowsForNewColumns()
{
    for (auto& row : rows)
        row = {};
    pricesOnScreen.clear();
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

void CTableView::setAllowedColumnFlags (int allowedFlags) { allowedColumnFlags = allowedFlags; }

// The first columns stay where they are, and the others scroll sideways. Without such frozen columns nothing scrolls sideways.
void CTableView::setScrollBarMode (int numFrozenColumns)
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

void CTableView::setColumnWidth (int columnId, int width)
{
    columns.setWidth (columnId, width);
    layOutColumns();
}

void CTableView::setDefaultColumnWidth (int columnId, int width)
{
    columns.setDefaultWidth (columnId, width);
    layOutColumns();
}

void CTableView::showSortArrow (int columnId, bool descending)
{
    columns.showSortArrow (columnId, descending);
    header->repaint();
}

int CTableView::findColumn (const juce::StringArray& titles) const
{
    for (const auto& column : columns.getAll())
        if (titles.contains (column.record.title))
            return column.id;
    return -1;
}

// The column for the period that the user has chosen, by which rankings are sorted: how much money has flowed into each share.
int CTableView::findKeyColumn() const
{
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

//==============================================================================
// Rows

int CTableView::getNumRows() const
{
    return columns.isEmpty() ? 0 : (int) rows.size();
}

// Null where the owner hasn't stored anything yet: then the row's own number is missing, too.
const TableRow* CTableView::getRow (int row) const
{
    return row >= 0 && row < (int) rows.size() && rows[(size_t) row].row == row ? &rows[(size_t) row] : nullptr;
}

void CTableView::setRowCount (int count)
{
    if (count == (int) rows.size() || count < 0)
        return;
    rows.resize ((size_t) count);
    selection.removeRange ({ count, std::numeric_limits<int>::max() });
    if (currentRow >= count)
        currentRow = anchorRow = noRow;
    updateContent();
}

// Shows new content in its row. Cells whose text is the same as before needn't measure it again.
void CTableView::store (TableRow row)
{
    if (row.row < 0 || row.row >= (int) rows.size())
        return;
    const int number = row.row;
    highlightChanges (row);
    auto& former = rows[(size_t) number];
    for (size_t i = 0; i < std::min (row.cells.size(), former.cells.size()); ++i)
        if (row.cells[i] != nullptr && former.cells[i] != nullptr)
            row.cells[i]->keepLayoutOf (*former.cells[i]);
    former = std::move (row);
    repaintRow (number);
}

void CTableView::repaintRow (int row)
{
    if (getVisibleRange().contains (row))
        body->repaint (body->getRowBounds (row));
}

// After a change of what can be scrolled: rows, columns, or where the list is scrolled to.
void CTableView::updateContent()
{
    arrange();
    requestVisibleRowsLater();
    body->updateHover();
    body->repaint();
}

void CTableView::setNotice (const juce::String& text)
{
    notice.text = text;
    notice.setVisible (text.isNotEmpty());
    notice.repaint();
}

//==============================================================================
// Highlights of changed prices

// Compares a row that is about to be shown with what was shown of its security, and highlights the prices that have changed.
void CTableView::highlightChanges (const TableRow& row)
{
    if (highlightingColumns.empty() || row.code.isEmpty() || ! getVisibleRange().contains (row.row))
        return;

    // A list that changes its order brings new codes, even while it isn't scrolled.
    if ((int) pricesOnScreen.size() > std::max (64, 2 * getVisibleRange().getLength()))
        forgetHiddenPrices();

    const auto [found, isNew] = pricesOnScreen.try_emplace (row.code);
    auto& shown = found->second;
    shown.row = row.row;
    shown.texts.resize (highlightingColumns.size());
    shown.highlightEnds.resize (highlightingColumns.size());

    for (size_t i = 0; i < highlightingColumns.size(); ++i)
    {
        const size_t index = (size_t) highlightingColumns[i] - 1;        // cells stand in the order of the columns' ids, which begin with 1
        if (index >= row.cells.size() || row.cells[index] == nullptr)
            continue;
        const auto& text = row.cells[index]->text;
        auto& former = shown.texts[i];
        if (text == former)
            continue;
        if (! isNew && isPriceChange (former, text))
        {
            shown.highlightEnds[i] = juce::Time::getMillisecondCounter() + highlightDuration;
            shown.lastHighlightEnd = shown.highlightEnds[i];
            if (! isTimerRunning())
                startTimer (highlightTimerInterval);
        }
        former = text;
    }
}

// What to highlight in a row. Null where there is nothing, as mostly: the timer runs only while a price is highlighted.
const CTableView::ShownPrices* CTableView::findHighlights (const TableRow& row, juce::uint32 now) const
{
    if (! isTimerRunning())
        return nullptr;
    const auto found = pricesOnScreen.find (row.code);
    return found != pricesOnScreen.end() && found->second.lastHighlightEnd > now ? &found->second : nullptr;
}

// Whether the price of this security in this column has changed so lately that it is still highlighted.
bool CTableView::isHighlighted (const ShownPrices& shown, int columnId, juce::uint32 now) const
{
    for (size_t i = 0; i < highlightingColumns.size(); ++i)
        if (highlightingColumns[i] == columnId)
            return shown.highlightEnds[i] > now;
    return false;
}

// Keeps only the prices of securities that are on screen: one that comes back after a while isn't to be highlighted as changed.
void CTableView::forgetHiddenPrices()
{
    std::erase_if (pricesOnScreen, [this, visible = getVisibleRange()] (const auto& entry)
    {
        const auto& [code, shown] = entry;
        const auto* row = getRow (shown.row);
        return row == nullptr || row->code != code || ! visible.contains (shown.row);
    });
}

// Takes the highlight from changed prices when its time is over. Runs as long as any price is highlighted.
void CTableView::timerCallback()
{
    const auto now = juce::Time::getMillisecondCounter();
    bool isAnyLeft = false;
    for (auto& [code, shown] : pricesOnScreen)
    {
        if (shown.lastHighlightEnd == 0)
            continue;
        bool hasEnded = false;
        for (auto& highlightEnd : shown.highlightEnds)
            if (highlightEnd != 0 && highlightEnd <= now)
            {
                highlightEnd = 0;
                hasEnded = true;
            }
        if (hasEnded)
            repaintRow (shown.row);
        if (shown.lastHighlightEnd <= now)
            shown.lastHighlightEnd = 0;
        else
            isAnyLeft = true;
    }
    if (! isAnyLeft)
        stopTimer();
}

//==============================================================================
// Selection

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

// The current row is the one from which the arrow keys go on.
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
    const auto former = std::exchange (selection, rowsNow);
    currentRow = current;
    anchorRow = selection.contains (anchor) ? anchor : current;
    const auto visible = getVisibleRange();
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
        if (former.contains (row) != selection.contains (row))
            repaintRow (row);
}

// Selects a row that was clicked, or gone to by a key: with Shift all rows from the one where the choice began, with Ctrl this one besides
// the others, or no longer if it was selected.
void CTableView::chooseRow (int row, const juce::ModifierKeys& modifiers)
{
    if (modifiers.isShiftDown() && anchorRow >= 0)
    {
        juce::SparseSet<int> chosen;
        chosen.addRange ({ juce::jmin (anchorRow, row), juce::jmax (anchorRow, row) + 1 });
        return setSelection (chosen, row);
    }
    if (! modifiers.isCommandDown())
        return selectRow (row, false);                   // no scrolling: the last row may be cut off, and the rest of a double click must meet it

    auto chosen = selection;
    anchorRow = row;
    if (chosen.contains (row))
    {
        chosen.removeRange ({ row, row + 1 });
        return setSelection (chosen, chosen.isEmpty() ? noRow : chosen[0]);
    }
    chosen.addRange ({ row, row + 1 });
    setSelection (chosen, row);
}

void CTableView::setRowDragEnabled (bool enabled)
{
    rowDragEnabled = enabled;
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

// The row to which a key leads from the selected one; nothing for keys that don't move. It may lie beyond the ends of the list.
std::optional<int> CTableView::findTargetOfKey (int keyCode) const
{
    const int lastRow = getNumRows() - 1, rowsOfPage = juce::jmax (1, getNumWholeRows() - 1);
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

// Moves the selection by an arrow or page key, with Shift only its end. False for other keys.
bool CTableView::moveByKey (const juce::KeyPress& key)
{
    const auto target = findTargetOfKey (key.getKeyCode());
    if (! target.has_value())
        return false;
    if (getNumRows() == 0)
        return true;

    const int row = juce::jlimit (0, getNumRows() - 1, *target);
    const bool isSelectedAlone = row == currentRow && selection.size() == 1;
    if (key.getModifiers().isShiftDown() && anchorRow >= 0)
    {
        chooseRow (row, key.getModifiers());
        scrollIntoView (row);
    }
    else if (isSelectedAlone)
        scrollIntoView (row);                            // it may have been scrolled away
    else
        selectRow (row, true);
    return true;
}

//==============================================================================
// Scrolling

int CTableView::getNumWholeRows() const
{
    return body->getHeight() / rowHeight;
}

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

// Scrolls as little as possible until the whole row can be seen.
void CTableView::scrollIntoView (int row)
{
    const int numWhole = juce::jmax (1, getNumWholeRows());
    if (row < firstVisibleRow)
        scrollToRow (row);
    else if (row >= firstVisibleRow + numWhole)
        scrollToRow (row - numWhole + 1);
}

// Scrolls sideways until the column can be seen, as little as possible.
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

void CTableView::scrollSideways (int pixels)
{
    sidewaysPosition = pixels;
    layOutColumns();
}

// Places the titles, the rows and the scroll bars. Each bar shows only if it is needed, but takes room from the other direction, so that the
// other bar may be needed, too.
void CTableView::arrange()
{
    const auto area = getLocalBounds().reduced (1);
    auto rowArea = area.withTrimmedTop (headerHeight);
    columns.layOut (area.getWidth(), frozenColumns, sidewaysPosition);   // for their total width; once more when the bars have their room

    const int heightOfRows = getNumRows() * rowHeight;
    const bool isTooHighAnyway = heightOfRows > rowArea.getHeight();
    const int widthForColumns = rowArea.getWidth() - (isTooHighAnyway ? scrollBarThickness : 0);
    const bool isTooWide = scrollsSideways() && columns.getTotalWidth() > widthForColumns;
    const bool isTooHigh = isTooHighAnyway || (isTooWide && heightOfRows > rowArea.getHeight() - scrollBarThickness);

    if (isTooHigh != vertical.isVisible())
        header->repaint();                               // its last title ends where the rows do, beside the bar
    vertical.setVisible (isTooHigh);
    horizontal.setVisible (isTooWide);
    const auto side = isTooHigh ? rowArea.removeFromRight (scrollBarThickness) : juce::Rectangle<int>();
    const auto bottom = isTooWide ? rowArea.removeFromBottom (scrollBarThickness) : juce::Rectangle<int>();
    vertical.setBounds (side.withHeight (rowArea.getHeight()));
    horizontal.setBounds (bottom);
    header->setBounds (area.withHeight (headerHeight));
    body->setBounds (rowArea);
    notice.setBounds (rowArea);
    updateScrollBars();
}

// Keeps what is scrolled to within the list, which may have become shorter or narrower, and shows it on the scroll bars.
void CTableView::updateScrollBars()
{
    const int numRows = getNumRows(), numWhole = getNumWholeRows(), width = body->getWidth();
    firstVisibleRow = juce::jlimit (0, juce::jmax (0, numRows - numWhole), firstVisibleRow);
    columns.layOut (width, frozenColumns, sidewaysPosition);
    sidewaysPosition = scrollsSideways() ? juce::jlimit (0, columns.getScrollRange(), sidewaysPosition) : 0;

    vertical.setRangeLimits (0, juce::jmax (numRows, numWhole), juce::dontSendNotification);
    vertical.setCurrentRange (firstVisibleRow, numWhole, juce::dontSendNotification);
    horizontal.setRangeLimits (0, width + columns.getScrollRange(), juce::dontSendNotification);
    horizontal.setCurrentRange (sidewaysPosition, width, juce::dontSendNotification);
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

    const int direction = (delta > 0) != wheel.isReversed ? -1 : 1;
    if (! isWheelSideways && ! event.mods.isShiftDown())
        scrollToRow (firstVisibleRow + direction * wheelRows);
    else if (scrollsSideways())
        scrollSideways (sidewaysPosition + direction * wheelRows * sidewaysStep);
}

// Tells the owner which rows are on screen, so that he stores their content.
void CTableView::requestVisibleRows()
{
    cancelPendingUpdate();
    forgetHiddenPrices();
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

//==============================================================================
// Layout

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

void CTableView::setRowHeight (int height)
{
    rowHeight = juce::jmax (1, height);
    updateContent();
}

void CTableView::resized()
{
    const bool wasSelectionInSight = currentRow >= 0 && body->getRowBounds (currentRow).intersects (body->getLocalBounds());
    layOutColumns();
    if (wasSelectionInSight && getNumWholeRows() > 0)
        scrollIntoView (currentRow);                     // a chart that unfolds below the list doesn't hide the selected row
    requestVisibleRowsLater();
}

void CTableView::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::list::row));
}

void CTableView::paintOverChildren (juce::Graphics& g)
{
    g.setColour (findColour (skin::list::outline));
    g.drawRect (getLocalBounds());
}

//==============================================================================
CTableController::CTableController (CTableView::Listener* listener) : view (listener)
{
    addAndMakeVisible (view);
}

void CTableController::setRowCount (int count)                     { view.setRowCount (count); }
int  CTableController::getRowCount() const                         { return (int) view.rows.size(); }
void CTableController::store (TableRow row)                        { view.store (std::move (row)); }
const TableRow* CTableController::getRow (int row) const           { return view.getRow (row); }
juce::SparseSet<int> CTableController::getSelectedRows() const     { return view.selection; }
bool CTableController::keyPressed (const juce::KeyPress& key)      { return view.keyPressed (key); }
void CTableController::resized()                                   { view.setBounds (getLocalBounds()); }
