#include "widgets/Table.h"

#include "widgets/SkinColourIds.h"
#include "widgets/TableParts.h"

namespace
{
constexpr int headerHeight = 26, sidewaysStep = 20, wheelRows = 3;
constexpr juce::uint32 changeDuration = 500;
constexpr int changeTimerInterval = 50;
constexpr int rowsBeyondVisible = 2;                     // reported to be ready for the next scroll step

const juce::String noValue = "一"_s;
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
    sideways = 0;
    applyColumns (records, false);
}

void CTableView::updateColumns (const std::vector<stTableColumn>& records)
{
    applyColumns (records, true);
}

void CTableView::applyColumns (const std::vector<stTableColumn>& records, bool keep)
{
    columns.set (records, columnMask, keep);

    // Rows that were stored for the former columns would show values under the wrong titles.
    for (auto& row : rows)
        row = {};
    shownCodes.clear();
    markingColumns.clear();
    for (const auto& column : columns.getAll())
        if (column.record.markChanges)
            markingColumns.push_back (column.id);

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

void CTableView::setAllowedColumnFlags (int mask)
{
    columnMask = mask;
}

void CTableView::setScrollBarMode (int numFrozen)
{
    frozenColumns = juce::jmax (0, numFrozen);
    sideways = 0;
    resized();
}

void CTableView::setColumnVisible (int columnId, bool shouldBeVisible)
{
    columns.setFlag (columnId, TableColumns::visible, shouldBeVisible);
    layOutColumns();
}

void CTableView::setColumnWidth (int columnId, int width, bool byUser)
{
    columns.setWidth (columnId, width, byUser);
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
        currentRow = anchorRow = -1;
    updateContent();
}

void CTableView::store (TableRow row)
{
    if (row.row < 0 || row.row >= (int) rows.size())
        return;
    const int number = row.row;
    markChanges (row);
    auto& stored = rows[(size_t) number];
    for (size_t i = 0; i < std::min (row.cells.size(), stored.cells.size()); ++i)
        if (row.cells[i] != nullptr && stored.cells[i] != nullptr)
            row.cells[i]->keepLayoutOf (*stored.cells[i]);
    stored = std::move (row);
    repaintRow (number);
}

void CTableView::repaintRow (int row)
{
    if (getVisibleRange().contains (row))
        body->repaint (body->getRowBounds (row));
}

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
// Changed values

void CTableView::markChanges (const TableRow& row)
{
    if (markingColumns.empty() || row.code.isEmpty() || ! getVisibleRange().contains (row.row))
        return;

    // A list that changes its order brings new codes, even while it isn't scrolled.
    if ((int) shownCodes.size() > std::max (64, 2 * getVisibleRange().getLength()))
        forgetHiddenCodes();

    const auto [found, isNew] = shownCodes.try_emplace (row.code);
    auto& shown = found->second;
    shown.row = row.row;
    shown.texts.resize (markingColumns.size());
    shown.changedUntil.resize (markingColumns.size());

    for (size_t i = 0; i < markingColumns.size(); ++i)
    {
        const size_t index = (size_t) markingColumns[i] - 1;
        if (index >= row.cells.size() || row.cells[index] == nullptr)
            continue;
        const auto& text = row.cells[index]->text;
        auto& former = shown.texts[i];
        if (text == former)
            continue;
        // A list that is filled anew has no prices for a moment.
        if (! isNew && former.isNotEmpty() && former != noValue && text != noValue)
        {
            shown.lastEnd = shown.changedUntil[i] = juce::Time::getMillisecondCounter() + changeDuration;
            if (! isTimerRunning())
                startTimer (changeTimerInterval);
        }
        former = text;
    }
}

const CTableView::ShownCode* CTableView::findChanges (const TableRow& row, juce::uint32 now) const
{
    if (! isTimerRunning())
        return nullptr;
    const auto found = shownCodes.find (row.code);
    return found != shownCodes.end() && found->second.lastEnd > now ? &found->second : nullptr;
}

bool CTableView::isChanged (const ShownCode& shown, int columnId, juce::uint32 now) const
{
    for (size_t i = 0; i < markingColumns.size(); ++i)
        if (markingColumns[i] == columnId)
            return shown.changedUntil[i] > now;
    return false;
}

void CTableView::forgetHiddenCodes()
{
    // A security that comes back after a while is not "changed", so only those on screen are remembered.
    std::erase_if (shownCodes, [this, visible = getVisibleRange()] (const auto& entry)
    {
        const auto* row = getRow (entry.second.row);
        return row == nullptr || row->code != entry.first || ! visible.contains (entry.second.row);
    });
}

void CTableView::timerCallback()
{
    const auto now = juce::Time::getMillisecondCounter();
    bool anyLeft = false;
    for (auto& [code, shown] : shownCodes)
    {
        if (shown.lastEnd == 0)
            continue;
        bool ended = false;
        for (auto& end : shown.changedUntil)
            if (end != 0 && end <= now)
            {
                end = 0;
                ended = true;
            }
        if (ended)
            repaintRow (shown.row);
        if (shown.lastEnd <= now)
            shown.lastEnd = 0;
        else
            anyLeft = true;
    }
    if (! anyLeft)
        stopTimer();
}

//==============================================================================
// Selection

void CTableView::selectRow (int row, bool scrollTo)
{
    if (row < 0 || row >= getNumRows())
    {
        if (! selection.isEmpty())
            setSelection ({}, -1);
        return;
    }

    if (scrollTo)
        scrollToShow (row);
    anchorRow = row;
    juce::SparseSet<int> one;
    one.addRange ({ row, row + 1 });
    setSelection (one, row);
}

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

void CTableView::choose (int row, const juce::ModifierKeys& modifiers)
{
    if (modifiers.isShiftDown() && anchorRow >= 0)
    {
        juce::SparseSet<int> chosen;
        chosen.addRange ({ juce::jmin (anchorRow, row), juce::jmax (anchorRow, row) + 1 });
        setSelection (chosen, row);
    }
    else if (modifiers.isCommandDown())
    {
        auto chosen = selection;
        const bool remove = chosen.contains (row);
        if (remove)
            chosen.removeRange ({ row, row + 1 });
        else
            chosen.addRange ({ row, row + 1 });
        anchorRow = row;
        setSelection (chosen, remove ? (chosen.isEmpty() ? -1 : chosen[0]) : row);
    }
    else
        selectRow (row, false);                          // no scrolling: the last row may be cut off, and the rest of a double click must meet it
}

void CTableView::setRowDragEnabled (bool enabled)
{
    rowDragEnabled = enabled;
}

bool CTableView::keyPressed (const juce::KeyPress& key)
{
    const auto modifiers = key.getModifiers();
    if (modifiers.isAltDown() || modifiers.isCommandDown())
        return false;

    if (key.getKeyCode() == juce::KeyPress::escapeKey)
        return header->giveUpDrag() || body->giveUpDrag();
    if (key.getKeyCode() == juce::KeyPress::returnKey && ! modifiers.isShiftDown())
    {
        if (currentRow < 0)
            return false;
        if (listener != nullptr)
            listener->returnKeyPressed (currentRow);
        return true;
    }

    const int last = getNumRows() - 1, page = juce::jmax (1, getNumWholeRows() - 1);
    const struct { int code, target; } moves[] {
        { juce::KeyPress::upKey,       currentRow < 0 ? last : currentRow - 1 },
        { juce::KeyPress::downKey,     currentRow + 1 },
        { juce::KeyPress::pageUpKey,   currentRow - page },
        { juce::KeyPress::pageDownKey, currentRow + page },
        { juce::KeyPress::homeKey,     0 },
        { juce::KeyPress::endKey,      last } };

    for (const auto& move : moves)
        if (key.getKeyCode() == move.code)
        {
            if (last < 0)
                return true;
            const int row = juce::jlimit (0, last, move.target);
            if (modifiers.isShiftDown() && anchorRow >= 0)
            {
                choose (row, modifiers);
                scrollToShow (row);
            }
            else if (row != currentRow || selection.size() != 1)
                selectRow (row, true);
            else
                scrollToShow (row);                      // the row may have been scrolled away
            return true;
        }
    return false;
}

//==============================================================================
// Scrolling

int CTableView::getNumWholeRows() const
{
    return body->getHeight() / rowHeight;
}

juce::Range<int> CTableView::getVisibleRange() const
{
    const int end = juce::jmin (getNumRows(), firstRow + getNumWholeRows() + rowsBeyondVisible);
    return { juce::jmin (firstRow, end), end };
}

void CTableView::scrollToRow (int row)
{
    const int target = juce::jlimit (0, juce::jmax (0, getNumRows() - getNumWholeRows()), row);
    if (target == firstRow)
        return;
    firstRow = target;
    updateContent();
}

void CTableView::scrollToShow (int row)
{
    const int numWhole = juce::jmax (1, getNumWholeRows());
    if (row < firstRow)
        scrollToRow (row);
    else if (row >= firstRow + numWhole)
        scrollToRow (row - numWhole + 1);
}

void CTableView::scrollToColumn (int columnId)
{
    const auto* place = frozenColumns > 0 ? columns.findPlace (columnId) : nullptr;
    if (place == nullptr || place->frozen)
        return;
    if (place->x < columns.getFrozenWidth())
        sideways -= columns.getFrozenWidth() - place->x;
    else if (place->getRight() > body->getWidth())
        sideways += place->getRight() - body->getWidth();
    else
        return;
    layOutColumns();
}

void CTableView::scrollSideways (int pixels)
{
    sideways = pixels;
    layOutColumns();
}

void CTableView::arrange()
{
    const auto area = getLocalBounds().reduced (1);
    auto rowArea = area.withTrimmedTop (headerHeight);
    columns.layOut (area.getWidth(), frozenColumns, sideways);           // for their total width; once more when the bars have their room

    // A bar that appears takes room from the other direction.
    const int numRows = getNumRows();
    bool down = numRows * rowHeight > rowArea.getHeight();
    const bool across = frozenColumns > 0 && columns.getTotalWidth() > rowArea.getWidth() - (down ? scrollBarThickness : 0);
    down = down || (across && numRows * rowHeight > rowArea.getHeight() - scrollBarThickness);

    if (down != vertical.isVisible())
        header->repaint();                               // its last title ends where the rows do, beside the bar
    vertical.setVisible (down);
    horizontal.setVisible (across);
    const auto side = down ? rowArea.removeFromRight (scrollBarThickness) : juce::Rectangle<int>();
    const auto bottom = across ? rowArea.removeFromBottom (scrollBarThickness) : juce::Rectangle<int>();
    vertical.setBounds (side.withHeight (rowArea.getHeight()));
    horizontal.setBounds (bottom);
    header->setBounds (area.withHeight (headerHeight));
    body->setBounds (rowArea);
    notice.setBounds (rowArea);

    const int numWhole = getNumWholeRows();
    firstRow = juce::jlimit (0, juce::jmax (0, numRows - numWhole), firstRow);
    columns.layOut (rowArea.getWidth(), frozenColumns, sideways);
    sideways = frozenColumns > 0 ? juce::jlimit (0, columns.getScrollRange(), sideways) : 0;

    vertical.setRangeLimits (0, juce::jmax (numRows, numWhole), juce::dontSendNotification);
    vertical.setCurrentRange (firstRow, numWhole, juce::dontSendNotification);
    horizontal.setRangeLimits (0, rowArea.getWidth() + columns.getScrollRange(), juce::dontSendNotification);
    horizontal.setCurrentRange (sideways, rowArea.getWidth(), juce::dontSendNotification);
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
        scrollToRow (firstRow + direction * wheelRows);
    else if (frozenColumns > 0)
        scrollSideways (sideways + direction * wheelRows * sidewaysStep);
}

void CTableView::requestVisibleRows()
{
    cancelPendingUpdate();
    forgetHiddenCodes();
    reportedRange = getVisibleRange();
    if (listener != nullptr)
        listener->visibleRangeChanged (reportedRange.getStart(), reportedRange.getEnd());
}

void CTableView::handleAsyncUpdate()
{
    if (getVisibleRange() != reportedRange)
        requestVisibleRows();
}

//==============================================================================
// Layout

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
    const bool wasInSight = currentRow >= 0 && body->getRowBounds (currentRow).intersects (body->getLocalBounds());
    layOutColumns();
    if (wasInSight && getNumWholeRows() > 0)
        scrollToShow (currentRow);                       // a chart that unfolds below the list doesn't hide it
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
