#include "RankList/QuotationView.h"

#include <unordered_set>

#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"
#include "RankList/Blocks.h"
#include "constants/Product.h"
#include "shell/framework/PageCommands.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

namespace
{
constexpr int failureHeight = 24, riskNoticeHeight = 46, leastHeightWithRiskNotice = 82;

std::string toStd (const juce::String& text) { return text.toStdString(); }
}

// Makes a table of securities with their live prices. It is empty until the page says what it lists.
CQuotationViewBase::CQuotationViewBase (const PanelContext& context)
    : BaseComponent (context), model (std::make_shared<ns_quote::CQuotationData>()), label (juce::String()), failureNotice (getFailureText())
{
    // The model has the rows and their values. It only gets new ones while the table is visible.
    model->listener = this;
    model->setActive (isVisible());

    // Rows move when prices change. By this function, the table finds the security again that the user has clicked.
    table.getView().rowOfCode = [this] (const juce::String& code) { return model->rowOfCode (toStd (code)); };

    // `cells` makes the contents of the table's cells. The page around the table can recolour codes and names.
    cells.codeColourHook = [this] (const juce::String& code, juce::Colour& colour) { letPageChangeColour (code, colour); };

    // Unlike the table, the caption (label) and the notice of a failure are hidden at first.
    addAndMakeVisible (table);
    addChildComponent (label);
    addChildComponent (failureNotice);
    cells.loadColours (*this);

    // Shares in the user's watch lists have another colour. So the rows are updated when he changes a watch list.
    watchListChanges = getWatchLists().changed.subscribe ([this] (auto...) { updateVisibleRows(); });
}

CQuotationViewBase::~CQuotationViewBase() { model->listener = nullptr; }

// Sets the list up as the page file describes it, and then as the user left it.
void CQuotationViewBase::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    applyCaption (settings);
    applyListSettings (settings);
    listStateToRestore = getStateToRestore()["List"];
    restoreListState (listStateToRestore);
    selectTabOfList();
    resized();
}

// Reads the settings of this list from the page's file. They name the block whose shares are listed (a sector or a
// whole market, for example), the order of the shares, and the columns.
void CQuotationViewBase::applyListSettings (const juce::var& settings)
{
    // The shares are requested later. Unless the settings say otherwise, those that have risen most come first.
    model->prepareRequest ({ .blockId = toStd (toBlockId (settings["defaultBlock"].toString())),
                             .sortField = settings.getProperty ("sortTitleId", changePercentField),
                             .descending = ! static_cast<bool> (settings["asc"]) });

    // The row is selected as soon as the shares have arrived.
    const bool selectsFirstRow = settings.getProperty ("defaultRowSelection", true);
    selectedRow = selectsFirstRow ? 0 : noRow;

    // So many columns at the left stay in their place while the others scroll sideways.
    table.getView().freezeColumns (settings.getProperty ("columnIdStartScroll", 3));

    // The type of the table says which columns it has.
    setTableType (settings.getProperty ("QuotationViewType", 0));
}

void CQuotationViewBase::selectTabOfList()
{
    const auto tab = listKeyOfBlockId (getShownBlock());
    if (tabBar != nullptr && tab.isNotEmpty())
        tabBar->selectTabByName (tab);
}

// Some lists have a strip with a caption above or below the table. Page files ask for a strip without text by the word "empty".
void CQuotationViewBase::applyCaption (const juce::var& settings)
{
    const auto caption = settings["labelText"].toString();
    if (caption.isEmpty())
        return;
    labelPosition = settings.getProperty ("labelTextPosition", labelAboveTable);
    labelHeight = settings.getProperty ("labelTextHeight", 20);
    setCaption (caption == "empty" ? juce::String() : caption);
}

void CQuotationViewBase::setCaption (const juce::String& text)
{
    label.setText (text);
    label.setVisible (true);
    resized();
}

// Each user has an order of columns and watch lists of his own, and may see other data.
void CQuotationViewBase::onLoginChanged()
{
    applyColumns (ColumnWidths::asBefore);
    refreshRowsAndSelection();
}

void CQuotationViewBase::reloadData() { model->reload(); updateVisibleRows(); }

juce::var CQuotationViewBase::getPageState() const
{
    return model->getRequest().blockId.empty() ? juce::var() : makeObject ({ { "List", getListState() } });
}

// The place in the list to which the user returns when he comes back to the page.
CQuotationViewBase::Place CQuotationViewBase::getPlace() const
{
    if (willRestorePlace())
        return placeToRestore;
    const int firstVisibleRow = table.getView().getVisibleRange().getStart();
    const int currentRow = table.getView().getSelectedRow();
    return { .blockId = model->getRequest().blockId, .code = getCodeSelectedByUser(), .firstRow = firstVisibleRow,
             .isSelectionOutOfSight = isOutOfSight (currentRow) };
}

// True until the list has gone back to where the user left it.
bool CQuotationViewBase::willRestorePlace() const
{
    const bool hasPlace = placeToRestore.code.isNotEmpty() || placeToRestore.firstRow > 0;
    return hasPlace && placeToRestore.blockId == model->getRequest().blockId;
}

// All that the user has changed in this list: its order, place, selected share and column widths.
juce::var CQuotationViewBase::getListState() const
{
    const auto place = getPlace();
    const auto& request = model->getRequest();
    return makeObject ({ { "Block", juce::String (place.blockId) }, { "SortField", request.sortField }, { "Descending", request.descending },
                         { "Code", place.code }, { "Row", place.firstRow }, { "IsSelectionOutOfSight", place.isSelectionOutOfSight },
                         { "Sideways", table.getView().getSidewaysPosition() }, { "Widths", getChangedWidths() } });
}

// The widths of the columns that the user has made wider or narrower.
juce::var CQuotationViewBase::getChangedWidths() const
{
    juce::NamedValueSet widths;
    for (const auto& column : table.getView().getColumnLayout().getAll())
        if (column.width != column.record.width)
            widths.set (column.record.key, column.width);
    return makeObject (widths);
}

// Gives the list the order, place and column widths that it had when the user left the page. Its rows are loaded afterwards.
void CQuotationViewBase::restoreListState (const juce::var& state)
{
    if (! state.isObject())
        return;
    auto next = model->getRequest();
    next.blockId = toStd (readText (state, "Block"));
    next.sortField = readInt (state, "SortField", next.sortField);
    next.descending = readBool (state, "Descending", next.descending);
    model->prepareRequest (next);
    markSortColumn();
    restoreWidths (state["Widths"]);
    table.getView().scrollSideways (readInt (state, "Sideways"));
    placeToRestore = { next.blockId, readText (state, "Code"), readInt (state, "Row"), readBool (state, "IsSelectionOutOfSight") };
}

void CQuotationViewBase::restoreWidths (const juce::var& changedWidths)
{
    for (const auto& column : table.getView().getColumnLayout().getAll())
        if (const int width = readInt (changedWidths, column.record.key); width > 0)
            table.getView().setColumnWidth (column.id, width);
}

// Gives the place where the user left this block, and forgets it.
CQuotationViewBase::Place CQuotationViewBase::takePlaceToRestore (const std::string& blockId)
{
    return placeToRestore.blockId == blockId ? std::exchange (placeToRestore, {}) : Place();
}

// Lists the shares of a block, such as a sector. If the user saw this block when he last left the page, the list
// scrolls to the same place, and selects the share that he had selected. If he had selected no share, the list selects
// the row `rowIfNoneWasSelected`.
void CQuotationViewBase::showBlockAsUserLeftIt (const juce::String& block, int rowIfNoneWasSelected)
{
    // formerPlace says how far the user had scrolled, and which share he had selected. It is empty if he saw another
    // block when he left the page.
    const auto formerPlace = takePlaceToRestore (toStd (toBlockId (block)));
    setBlock (block, formerPlace.code, rowIfNoneWasSelected);
    restorePlace (formerPlace);
}

// The user comes back to a page: scrolls the list to where he left it. The linked panels, such as a chart, show the
// share that he had selected.
void CQuotationViewBase::restorePlace (const Place& place)
{
    // When the rows have loaded, the share is selected again. The list must not scroll to it if it was out of sight.
    if (place.isSelectionOutOfSight)
        mustScrollToSelection = false;
    table.getView().scrollToRow (place.firstRow);
    if (place.code.isNotEmpty())
        showInLinkedPanels (place.code);
}

// Lists a board, a sector or the members of an index. As soon as the rows arrive, the security codeToSelect is selected, or else the row rowToSelect.
void CQuotationViewBase::setBlock (const juce::String& block, const juce::String& codeToSelect, int rowToSelect)
{
    auto next = model->getRequest();
    next.blockId = toStd (toBlockId (block));
    next.count = maximumRowCount;
    resetToTop (codeToSelect, rowToSelect);
    model->request (next);
    refreshRows();
}

void CQuotationViewBase::showRows (const std::vector<v1::Minimal>& rows)
{
    resetToTop();
    model->setStockList (ns_quote::getCodesOf (rows));
}

bool CQuotationViewBase::showsBlock (const juce::String& blockId) const
{
    return toStd (toBlockId (blockId)) == model->getRequest().blockId && ! hasFailed();
}

void CQuotationViewBase::listChanged() { if (isVisible()) refreshRowsAndSelection(); }

// A hidden list gets no quotes, and its rows keep their order. As soon as the list is shown again, all rows are brought up to date.
void CQuotationViewBase::visibilityChanged()
{
    model->setActive (isVisible());
    if (isVisible())
    {
        updateVisibleRows();
        refreshRowsAndSelection();
    }
}

// Sets the number of rows in the table, which stays empty if the list couldn't be loaded.
void CQuotationViewBase::setRowCount (int count)
{
    table.setRowCount (hasLoadingFailed() ? 0 : count);
    updateNotices();
}

// If the market data library has failed to answer, a notice says so: below the rows, or in place of them if there are none.
void CQuotationViewBase::updateNotices()
{
    const bool hasRows = table.getRowCount() > 0;
    const auto noticeWithoutRows = hasFailed() ? getFailureText() : emptyNotice;
    table.getView().setNotice (hasRows ? juce::String() : noticeWithoutRows);
    const bool hasFailedBelowRows = hasRows && hasFailed();
    if (hasFailedBelowRows == failureNotice.isVisible())
        return;
    failureNotice.setVisible (hasFailedBelowRows);
    resized();
}

void CQuotationViewBase::failedOrRecovered() { setRowCount (model->getNumRows()); }

void CQuotationViewBase::showFailuresOf (LibraryQuestion& question)
{
    questions.push_back (&question);
    question.failedOrRecovered = [this] { failedOrRecovered(); };
}

bool CQuotationViewBase::hasFailed() const { return model->hasFailed() || std::ranges::any_of (questions, &LibraryQuestion::hasFailed); }

void CQuotationViewBase::setEmptyNotice (const juce::String& text) { emptyNotice = text; setRowCount (model->getNumRows()); }

// Scrolls to the top, for a new list. As soon as its rows arrive, the security `codeToSelect` is selected, or else the
// row `rowToSelect`.
void CQuotationViewBase::resetToTop (const juce::String& codeToSelect, int rowToSelect)
{
    selectedCode = codeToSelect;
    allSelectedCodes = codeToSelect.isNotEmpty() ? juce::StringArray (codeToSelect) : juce::StringArray();
    selectedRow = rowToSelect;
    mustScrollToSelection = codeToSelect.isNotEmpty();

    // Until then, no row is selected.
    table.getView().restoreSelection ({}, noRow);
    table.getView().scrollToRow (0);
}

// The list has other rows or another order: those on screen that stand for another security than before are filled again.
void CQuotationViewBase::refreshRows()
{
    setRowCount (model->getNumRows());
    const auto visible = table.getView().getVisibleRange();
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
        if (! showsRightSecurity (row))
            fillRow (row);
}

void CQuotationViewBase::refreshRowsAndSelection() { refreshRows(); selectAgain(); }

// Fills the rows that have come into sight after the user has scrolled, and empties those that he no longer sees.
void CQuotationViewBase::visibleRangeChanged (int first, int end)
{
    const juce::Range<int> visible (first, end);
    model->setRange (first, visible.getLength());
    for (int row = filledRows.getStart(); row < filledRows.getEnd(); ++row)
        if (! visible.contains (row))
            emptyRow (row);
    for (int row = first; row < end; ++row)
        if (! isFilled (row))
            fillRow (row);
    filledRows = visible;
    updateRiskNotice();
}

std::shared_ptr<CCellBase> CQuotationViewBase::createCell (const std::string& code, const juce::String& columnKey, int row)
{
    cells.marksMyStocks = ! isMyStockView();
    return cells.create (code, columnKey, row);
}

// Fills a row of the table with the values of its security, or with stars in their place.
void CQuotationViewBase::fillRow (int row)
{
    TableRow content { .row = row };
    if (const auto* security = model->getRow (row))
    {
        const auto& code = security->code;
        content.code = juce::String (code);
        for (const auto& column : table.getView().getColumnLayout().getAll())
            content.cells.push_back (masked ? cells.createStars (code, column.record.key, row) : createCell (code, column.record.key, row));
    }
    table.store (std::move (content));
}

// True if the table shows the security that the list has in this row now.
bool CQuotationViewBase::showsRightSecurity (int row) const
{
    const auto* shown = table.getRow (row);
    const auto* security = model->getRow (row);
    return shown != nullptr && security != nullptr && shown->code == juce::String (security->code);
}

void CQuotationViewBase::updateRow (const std::string& code)
{
    if (const int row = model->rowOfCode (code); table.getView().getVisibleRange().contains (row))
        fillRow (row);
}

void CQuotationViewBase::updateVisibleRows()
{
    const auto visible = table.getView().getVisibleRange();
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
        fillRow (row);
}

void CQuotationViewBase::refreshProvidedValues() { model->sortByNewProvidedValues(); updateVisibleRows(); }

void CQuotationViewBase::financialsArrived (const std::vector<std::string>& codes)
{
    for (const auto& code : codes)
        updateRow (code);
}

// Selects a security and scrolls to it. If the list hasn't got it, nothing is selected any more. Without a code, the selection stays.
void CQuotationViewBase::selectStock (const juce::String& code)
{
    if (code.isEmpty())
        selectAgain();
    else if (const int row = model->rowOfCode (toStd (code)); row >= 0)
        selectRowAndScrollThere (row);
    else
        deselect();
}

void CQuotationViewBase::deselect()
{
    selectedCode = {};
    allSelectedCodes.clear();
    selectedRow = noRow;
    table.getView().restoreSelection ({}, noRow);
}

// After the rows of the list have loaded or moved: selects the securities, such as shares, that were selected before.
// If there are several, `selectedCode` is the code of the security that was selected last.
void CQuotationViewBase::selectAgain()
{
    // No security is selected yet, but the user may have clicked a row that was still empty.
    if (allSelectedCodes.isEmpty())
        return selectFirstOrClickedRow();

    // Find the row in which the last selected security stands now. If the list no longer has it, currentRow is noRow.
    const int currentRow = model->rowOfCode (toStd (selectedCode));
    const bool isListed = currentRow != noRow;

    // A list that was opened to show a certain security scrolls there once. Later, the rows are selected again without
    // scrolling, so that the list doesn't move while the user reads it.
    if (isListed && mustScrollToSelection)
        selectRowAndScrollThere (currentRow);
    else
        restoreSelection (currentRow);
}

// Marks the selected securities in the rows where they stand now.
void CQuotationViewBase::restoreSelection (int currentRow)
{
    if (allSelectedCodes.size() > 1)
        return restoreSeveralRows (currentRow);
    juce::SparseSet<int> onlyThisRow;
    if (currentRow != noRow)
        onlyThisRow.addRange ({ currentRow, currentRow + 1 });
    table.getView().restoreSelection (onlyThisRow, currentRow);
}

// Selects several securities again in their new rows. The arrow keys go on from the current row, and a choice with Shift from its anchor.
void CQuotationViewBase::restoreSeveralRows (int currentRow)
{
    const auto selectedRows = findRowsOf (allSelectedCodes);
    const int shiftAnchorRow = model->rowOfCode (toStd (shiftAnchorCode));
    if (currentRow == noRow && ! selectedRows.isEmpty())
        currentRow = selectedRows[0];
    table.getView().restoreSelection (selectedRows, currentRow, shiftAnchorRow);
}

juce::SparseSet<int> CQuotationViewBase::findRowsOf (const juce::StringArray& codes) const
{
    const auto list = toStdStrings (codes);
    const std::unordered_set<std::string> wantedCodes (list.begin(), list.end());
    juce::SparseSet<int> rows;
    for (int row = 0; row < model->getNumRows(); ++row)
        if (const auto* security = model->getRow (row); security != nullptr && wantedCodes.contains (security->code))
            rows.addRange ({ row, row + 1 });
    return rows;
}

// Selects the row `selectedRow` as soon as its security, such as a share, has loaded.
// It is the first row of a new list, or a row that the user clicked while it was still empty.
void CQuotationViewBase::selectFirstOrClickedRow()
{
    if (! hasLoaded (selectedRow))
        return;

    // A row that the user has clicked is selected already, even if it was empty. In a new list, no row is selected yet.
    const bool wasClickedByUser = ! table.getSelectedRows().isEmpty();

    // Now that the security has loaded, this also shows it in other panels, such as a chart.
    selectRowWithoutScrolling (selectedRow);

    // Selecting a row always sets isSelectedByUser to true. That is wrong for the first row of a new list, which the
    // program has selected.
    isSelectedByUser = wasClickedByUser;
}

void CQuotationViewBase::rowsRemoved()
{
    const auto formerSelection = table.getSelectedRows();
    listChanged();
    selectNeighbourIfDeleted (formerSelection);
}

// Called after rows were deleted. If no selected row is left, selects the one that has moved up in its place.
// `formerSelection` has the numbers of the rows that were selected before.
void CQuotationViewBase::selectNeighbourIfDeleted (const juce::SparseSet<int>& formerSelection)
{
    if (formerSelection.isEmpty() || ! table.getSelectedRows().isEmpty())
        return;

    // If the end of the list was deleted, no row has moved up: the new last row is selected.
    const int lastRow = table.getRowCount() - 1;
    if (lastRow >= 0)
        return selectRowAndScrollThere (std::min (formerSelection[0], lastRow));

    // The list is empty now. So the panels that show what is selected here, such as a chart, become empty, too.
    showInLinkedPanels ({});
}

void CQuotationViewBase::selectRowAndScrollThere (int row) { table.getView().selectRow (row, true); }
void CQuotationViewBase::selectRowWithoutScrolling (int row) { table.getView().selectRow (row, false); }

// Shows the security that the user has selected in the linked panels, such as a chart.
void CQuotationViewBase::rowSelected (int row)
{
    allSelectedCodes = getSelectedCodes();
    if (row == noRow)
        return;
    const auto code = getCellCode (row);
    const bool isSelectedAgain = code == selectedCode;
    rememberSelection (row, code);
    if (code.isNotEmpty() && ! isSelectedAgain)
        showInLinkedPanels (code);
}

// A row of this list was selected. Remembers the row's security, such as a share, so that the security stays selected
// when the rows move.
void CQuotationViewBase::rememberSelection (int row, const juce::String& code)
{
    // After a click on a security that was selected already, cellClicked() shows the security again in other panels.
    wasAlreadySelected = code == selectedCode;
    selectedCode = code;

    // A later click with Shift selects all rows from the "anchor" to the clicked one. Usually, this row is the anchor.
    rememberShiftAnchor();

    // While a row is loading, its security isn't known. The row is remembered instead, and selected again later.
    const bool isLoading = code.isEmpty();
    selectedRow = isLoading ? row : noRow;

    // The row counts as chosen by the user. He sees the row already, so the list needn't scroll there.
    treatAsChoiceOfUser();
}

// A click with Shift selects all rows from the one that was last clicked without Shift. Remembers the security there.
void CQuotationViewBase::rememberShiftAnchor() { shiftAnchorCode = getCellCode (table.getView().getAnchorRow()); }

// Shows a security in the linked panels, such as a chart; without a code they become empty. A panel around this list may do so by rowSelectedHook.
void CQuotationViewBase::showInLinkedPanels (const juce::String& code)
{
    const auto blockId = getShownBlock();
    if (rowSelectedHook)
        rowSelectedHook (code, blockId);
    else
        postOpenStockCommand ({ .sender = getComponentName(), .code = code, .blockPath = blockId });
}

juce::StringArray CQuotationViewBase::getSelectedCodes() const
{
    juce::StringArray codes;
    const auto rows = table.getSelectedRows();
    for (int i = 0; i < rows.size(); ++i)
        if (const auto* security = model->getRow (rows[i]))
            codes.add (juce::String (security->code));
    return codes;
}

juce::StringArray CQuotationViewBase::getAllCodes() const
{
    juce::StringArray codes;
    for (const auto& row : model->getAllRows())
        codes.add (juce::String (row.code));
    return codes;
}

// The security that a cell names: that of its row, but in the column 领涨股 the strongest member of the sector in this row.
juce::String CQuotationViewBase::getCellCode (int row, int columnId) const
{
    const auto* security = model->getRow (row);
    if (security == nullptr)
        return {};
    if (getColumnKey (columnId) != "LingZhangGu")
        return juce::String (security->code);
    const auto* quote = model->findQuote (security->code);
    return quote != nullptr ? juce::String (quote->dyna.leadingStock) : juce::String();
}

juce::String CQuotationViewBase::getStockCode() const { return masked ? juce::String (DefaultStockCode) : getSelectedCodes()[0]; }

juce::String CQuotationViewBase::getStockName() const
{
    const auto code = getStockCode();
    return code.isNotEmpty() ? juce::String (model->getSecurity (toStd (code)).name) : juce::String();
}

ComponentParams CQuotationViewBase::makeStockParams (const juce::String& code) const
{
    return { .code = code, .sourceLinkage = getShownBlock(), .stockList = getAllCodes() };
}

const ComponentParams& CQuotationViewBase::getComponentParams() { params = makeStockParams (getStockCode()); return params; }

// After a click on a security that was selected already, the linked panels show it again, as they may have changed to another security meanwhile.
void CQuotationViewBase::cellClicked (int, int)
{
    takeKeyboard();
    if (wasAlreadySelected && ! allSelectedCodes.isEmpty())
        showInLinkedPanels (selectedCode);
}

// The security that the user can open by a click on this cell. Empty: stars hide the securities, or the one in this row hasn't arrived yet.
juce::String CQuotationViewBase::getCodeToOpen (int row, int columnId) const { return masked ? juce::String() : getCellCode (row, columnId); }

// Opens the security on which the user has double-clicked. For some columns, the page around this list opens something else.
void CQuotationViewBase::cellDoubleClicked (int row, int columnId)
{
    const auto code = getCodeToOpen (row, columnId);
    if (code.isEmpty())
        return;
    const bool isOpenedByPage = columnId >= 1 && doubleClickHook && doubleClickHook (code, getColumnKey (columnId));
    if (! isOpenedByPage)
        openStock (code);
}

void CQuotationViewBase::cellRightClicked (int row, int)
{
    takeKeyboard();
    const auto code = getCodeToOpen (row);
    if (code.isEmpty())
        return;
    const SafePointer<CQuotationViewBase> thisList (this);
    const int chosenId = showContextMenu (code);
    if (thisList != nullptr)
        handleMenuCommand (chosenId, code);
}

void CQuotationViewBase::returnKeyPressed (int row)
{
    if (const auto code = getCodeToOpen (row); code.isNotEmpty())
        openStock (code);
}

// A click on the titles, tabs or scroll bar, too, says that the next keys are meant for this list, rather than for another on the page.
void CQuotationViewBase::focusOfChildComponentChanged (FocusChangeType)
{
    if (hasKeyboardFocus (true))
        takeKeyboard();
}

// The user has pressed a key that opens the page of the selected share. If this returns false, the key may open a share
// that another part of the page shows. If it returns true, the key does nothing else.
bool CQuotationViewBase::openSelected()
{
    const auto code = findShareToOpen();
    if (code.isNotEmpty())
    {
        openStock (code);
        return true;
    }

    // While the list is loading, it has no selected share yet. The key must not open a share from elsewhere then.
    const bool isStillLoading = willSelectShare();
    return isStillLoading;
}

// The selected share. If the list has rows, but none is selected, it is the share that was selected last.
juce::String CQuotationViewBase::findShareToOpen() const
{
    const auto selectedNow = getStockCode(), selectedLast = selectedCode;
    const bool hasRowsButNoSelection = selectedNow.isEmpty() && model->getNumRows() > 0;
    return hasRowsButNoSelection ? selectedLast : selectedNow;
}

// True while the list waits for the share that it will select.
bool CQuotationViewBase::willSelectShare() const
{
    const bool hasRows = model->getNumRows() > 0;
    return hasRows ? selectedRow != noRow : std::ranges::any_of (questions, &LibraryQuestion::isWaiting);
}

bool CQuotationViewBase::selectPreviousTab() { return tabBar != nullptr && tabBar->selectPreviousTab(); }

// Whether a key opens the selected share, or puts it into a watch list or takes it out.
static bool isForSelectedShare (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    const auto keys = { Key::returnKey, Key::F5Key, Key::F10Key, Key::insertKey, Key::deleteKey };
    return ! key.getModifiers().isAnyModifierKeyDown() && std::ranges::find (keys, key.getKeyCode()) != keys.end();
}

// Opens the selected share, or changes a watch list, when the user presses a key for that. Other keys are for the table or the tabs.
bool CQuotationViewBase::keyPressed (const juce::KeyPress& key)
{
    const int code = key.getKeyCode();
    if (code == juce::KeyPress::escapeKey)
        return table.keyPressed (key) || selectPreviousTab();
    if (! isForSelectedShare (key))
        return table.keyPressed (key);
    if (masked)
        return true;                                     // Stars hide which share is selected.
    if (code == juce::KeyPress::returnKey)
        return table.keyPressed (key) || openSelected();
    if (code == juce::KeyPress::F5Key)
        return openSelected();
    if (code == juce::KeyPress::F10Key)
        return openProfileOfSelected();
    return changeWatchListByKey (code);
}

// Insert puts the selected shares into a watch list, and Delete takes them out. Returns false if this program has no watch lists.
bool CQuotationViewBase::changeWatchListByKey (int keyCode)
{
    const auto& watchLists = getWatchLists();
    if (watchLists.addStocks == nullptr || watchLists.removeStocks == nullptr)
        return false;
    const auto defaultList = getDefaultGroup();
    if (keyCode == juce::KeyPress::insertKey)
        addToMyStock (defaultList);
    else                                                 // Delete
        removeFromMyStock (isMyStockView() ? getMyStockGroup() : defaultList);
    return true;
}

void CQuotationViewBase::tabChanged (const TabEvent& tab)
{
    if (tab.id.isNotEmpty())
        setBlock (blockIdOfListKey (tab.id));
}

// Adds the notice on risks. It stays hidden until the list is scrolled to its end.
void CQuotationViewBase::showWarmPrompt (std::function<void()> onClick)
{
    BaseComponent::showWarmPrompt (std::move (onClick));
    riskNotice->setVisible (false);
    updateRiskNotice();
    resized();
}

// Shows the notice on risks below the table while the list is scrolled to its end.
void CQuotationViewBase::updateRiskNotice()
{
    if (riskNotice == nullptr)
        return;
    const bool isAtEnd = isScrolledToEnd();
    if (riskNotice->isVisible() == isAtEnd)
        return;
    const bool hasUserScrolledToEnd = isAtEnd && table.getView().getVisibleRange().getStart() > 0;     // 0: all rows fit without scrolling
    riskNotice->setVisible (isAtEnd);
    resized();
    if (hasUserScrolledToEnd)                            // The notice has made the table shorter: the last row must come back into sight.
        table.getView().scrollToRow (table.getRowCount());
}

// Whether the last row is in sight. Then a notice on risks appears below the table, and makes the table shorter.
// A row that only this notice has pushed out of sight still counts: otherwise, the notice would vanish again at once.
bool CQuotationViewBase::isScrolledToEnd() const
{
    const int numRows = table.getRowCount();
    int endOfVisibleRows = table.getView().getVisibleRange().getEnd();

    // Add the rows that would be in sight without the notice. For example, a notice of 46 pixels takes the place of two
    // rows of 20 pixels and a part of a third one, which counts, too.
    const int rowsInPlaceOfNotice = riskNoticeHeight / table.getView().getRowHeight() + 1;
    if (riskNotice->isVisible())
        endOfVisibleRows += rowsInPlaceOfNotice;

    // In a short list, the sum may be higher than the number of rows.
    return numRows > 0 && endOfVisibleRows >= numRows;
}

void CQuotationViewBase::resized()
{
    auto area = placeTabBarAndGetRest();
    if (tabBar != nullptr)
        area.removeFromTop (gap);
    if (label.isVisible() && labelPosition == labelBelowTable)
    {
        label.setBounds (area.removeFromBottom (labelHeight));
        area.removeFromBottom (gap);
    }
    else if (label.isVisible())
    {
        label.setBounds (area.removeFromTop (labelHeight));
        area.removeFromTop (gap);
    }
    if (riskNotice != nullptr && riskNotice->isVisible())
    {
        const bool hasRoomForNotice = area.getHeight() >= leastHeightWithRiskNotice;
        riskNotice->setBounds (area.removeFromBottom (hasRoomForNotice ? riskNoticeHeight : 0));
    }
    placeTable (area);
}

void CQuotationViewBase::placeTable (juce::Rectangle<int> area)
{
    if (failureNotice.isVisible())
        failureNotice.setBounds (area.removeFromBottom (failureHeight));
    table.setBounds (area);
}

void CQuotationViewBase::lookAndFeelChanged() { cells.loadColours (*this); updateVisibleRows(); }
