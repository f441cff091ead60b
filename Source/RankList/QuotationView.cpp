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
constexpr int failureHeight = 24;
constexpr int riskNoticeHeight = 46, leastHeightWithRiskNotice = 82;

std::string toStd (const juce::String& text) { return text.toStdString(); }
}

CQuotationViewBase::CQuotationViewBase (const PanelContext& context)
    : BaseComponent (context), model (std::make_shared<ns_quote::CQuotationData>()), label ("相关成份股"_s), failureNotice (getFailureText())
{
    model->listener = this;
    model->setActive (isVisible());
    table.getView().rowOfCode = [this] (const juce::String& code) { return model->rowOfCode (toStd (code)); };
    cells.codeColourHook = [this] (const juce::String& code, juce::Colour& colour)
    {
        if (codeColourHook)                              // set later, by the page around some lists
            codeColourHook (code, colour);
    };
    addAndMakeVisible (table);
    addChildComponent (label);
    addChildComponent (failureNotice);
    cells.loadColours (*this);
    watchListChanges = getWatchLists().changed.subscribe ([this] (auto...) { updateVisibleRows(); });   // rows mark the members of watch lists
}

CQuotationViewBase::~CQuotationViewBase() { model->listener = nullptr; }

//======================================================================================================================
// Settings

// Takes the settings of the page file, and what the list was like when the user left the page. Derived lists show their block afterwards.
void CQuotationViewBase::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    applyCaption (settings);

    model->prepareRequest ({ .blockId = toStd (toBlockId (settings["defaultBlock"].toString())),
                             .sortField = settings.getProperty ("sortTitleId", changePercentField),
                             .descending = ! static_cast<bool> (settings["asc"]) });
    const bool selectsFirstRow = settings.getProperty ("defaultRowSelection", true);
    selectedRow = selectsFirstRow ? 0 : noRow;
    const int numFixedColumns = settings.getProperty ("columnIdStartScroll", 3);           // the others scroll sideways
    table.getView().freezeColumns (numFixedColumns);
    setTableType (settings.getProperty ("QuotationViewType", 0));

    listStateToRestore = findListStateToRestore();
    restoreListState (listStateToRestore);

    const auto tabOfBlock = listKeyOfBlockId (juce::String (model->getRequest().blockId));
    if (tabBar != nullptr && tabOfBlock.isNotEmpty())
        tabBar->selectTabByName (tabOfBlock);
    resized();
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

// What this list was like when the user left the page. Void: he hasn't been on the page, or the page kept only the state of its main panel.
juce::var CQuotationViewBase::findListStateToRestore() const
{
    const auto pageState = getStateToRestore();
    const bool hasStateOfEachPanel = pageState["Panels"].isObject();
    return isMainModule || hasStateOfEachPanel ? pageState["List"] : juce::var();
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

void CQuotationViewBase::reloadData()
{
    model->reload();
    updateVisibleRows();
}

juce::var CQuotationViewBase::getPageState() const
{
    return model->getRequest().blockId.empty() ? juce::var() : makeObject ({ { "List", getListState() } });
}

// Where the list is scrolled to, and which share the user has selected in it.
CQuotationViewBase::Place CQuotationViewBase::getPlace() const
{
    // A user may come back to the page and leave it again before its rows are there. Then the place is still the one of the first time.
    const auto& blockId = model->getRequest().blockId;
    const bool hasPlaceToRestore = placeToRestore.code.isNotEmpty() || placeToRestore.firstRow > 0;
    if (hasPlaceToRestore && placeToRestore.blockId == blockId)
        return placeToRestore;

    const auto visibleRows = table.getView().getVisibleRange();
    const int currentRow = table.getView().getSelectedRow();
    const bool isSelectionOutOfSight = currentRow >= 0 && ! visibleRows.contains (currentRow);
    const auto codeSelectedByUser = isSelectedByProgram ? juce::String() : selectedCode;
    return { .blockId = blockId, .code = codeSelectedByUser, .firstRow = visibleRows.getStart(), .isSelectionInSight = ! isSelectionOutOfSight };
}

// All that the user has changed in this list: its order, place, selected share and column widths.
juce::var CQuotationViewBase::getListState() const
{
    juce::NamedValueSet changedWidths;
    for (const auto& column : table.getView().getColumnLayout().getAll())
        if (column.width != column.record.width)
            changedWidths.set (column.record.key, column.width);

    const auto place = getPlace();
    const auto& block = model->getRequest();
    return makeObject ({ { "Block", juce::String (place.blockId) }, { "SortField", block.sortField }, { "Descending", block.descending },
                         { "Code", place.code }, { "Row", place.firstRow }, { "ShowsMark", place.isSelectionInSight },
                         { "Sideways", table.getView().getSidewaysPosition() }, { "Widths", makeObject (changedWidths) } });
}

// Prepares the list to come back as the user left it, with its order, place, selected share and column widths.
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

    for (const auto& column : table.getView().getColumnLayout().getAll())
        if (const int changedWidth = readInt (state["Widths"], column.record.key); changedWidth > 0)
            table.getView().setColumnWidth (column.id, changedWidth);
    table.getView().scrollSideways (readInt (state, "Sideways"));

    placeToRestore = { .blockId = next.blockId, .code = readText (state, "Code"),
                       .firstRow = readInt (state, "Row"), .isSelectionInSight = readBool (state, "ShowsMark", true) };
}

// Where the user left the list, if it showed this block then. Only the first call gets it, as a list goes back there once.
CQuotationViewBase::Place CQuotationViewBase::takePlaceToRestore (const std::string& blockId)
{
    return placeToRestore.blockId == blockId ? std::exchange (placeToRestore, {}) : Place();
}

//======================================================================================================================
// What is listed

// Shows a block scrolled and with the share selected as when the user left the page; from the top if he had left another block.
void CQuotationViewBase::showBlockAsUserLeftIt (const juce::String& blockId, int rowToSelect)
{
    const auto place = takePlaceToRestore (toStd (toBlockId (blockId)));
    setBlock (blockId, place.code, rowToSelect);
    if (! place.isSelectionInSight)
        scrollsToSelection = false;                      // the user had scrolled away from the selected share
    table.getView().scrollToRow (place.firstRow);
    if (place.code.isNotEmpty())
        showInLinkedPanels (place.code);                 // these panels are as new as the list, and show nothing yet
}

void CQuotationViewBase::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    auto next = model->getRequest();
    next.blockId = toStd (toBlockId (blockId));
    next.count = maximumRowCount;

    resetToTop (codeToSelect, rowToSelect);
    model->request (next);
    refreshRows();                                       // empty until the answer is here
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

void CQuotationViewBase::listChanged()
{
    if (isVisible())
        refreshRowsAndSelection();
}

// A list that is out of sight gets no quotes, and doesn't follow when its order changes: all of that is made up for when it's shown.
void CQuotationViewBase::visibilityChanged()
{
    model->setActive (isVisible());
    if (isVisible())
    {
        updateVisibleRows();
        refreshRowsAndSelection();
    }
}

// Tells the table how many rows there are. If the list couldn't be had, a notice says so: in place of the rows, or below former ones.
void CQuotationViewBase::setRowCount (int count)
{
    const bool hasFailedWithoutRows = hasFailed() && model->getRow (0) == nullptr;
    table.setRowCount (hasFailedWithoutRows ? 0 : count);
    const bool hasRows = table.getRowCount() > 0;

    juce::String noticeInPlaceOfRows;
    if (hasFailedWithoutRows)
        noticeInPlaceOfRows = getFailureText();
    else if (! hasRows)
        noticeInPlaceOfRows = emptyNotice;
    table.getView().setNotice (noticeInPlaceOfRows);

    const bool hasFailedBelowRows = hasRows && hasFailed();
    if (hasFailedBelowRows != failureNotice.isVisible())
    {
        failureNotice.setVisible (hasFailedBelowRows);
        resized();
    }
}

void CQuotationViewBase::failedOrRecovered() { setRowCount (model->getNumRows()); }

void CQuotationViewBase::showFailuresOf (LibraryQuestion& question)
{
    questions.push_back (&question);
    question.failedOrRecovered = [this] { failedOrRecovered(); };
}

bool CQuotationViewBase::hasFailed() const { return model->hasFailed() || std::ranges::any_of (questions, &LibraryQuestion::hasFailed); }

void CQuotationViewBase::setEmptyNotice (const juce::String& text)
{
    emptyNotice = text;
    setRowCount (model->getNumRows());
}

// Scrolls to the top, for a new list. As soon as its rows are there, the given security is selected, or else the row with this number.
void CQuotationViewBase::resetToTop (const juce::String& codeToSelect, int rowToSelect)
{
    selectedCode = codeToSelect;
    selectedCodes = codeToSelect.isNotEmpty() ? juce::StringArray (codeToSelect) : juce::StringArray();
    selectedRow = rowToSelect;
    scrollsToSelection = codeToSelect.isNotEmpty();
    table.getView().restoreSelection ({}, noRow);
    table.getView().scrollToRow (0);
}

//======================================================================================================================
// Rows

// The list has other rows or another order: those on screen that stand for another security than before get new cells.
void CQuotationViewBase::refreshRows()
{
    setRowCount (model->getNumRows());

    const auto visible = table.getView().getVisibleRange();
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
        if (! showsRightSecurity (row))
            makeCells (row);
}

void CQuotationViewBase::refreshRowsAndSelection()
{
    refreshRows();
    selectAgain();
}

// The user has scrolled: rows that came into sight get cells. Those that went lose theirs, as nobody keeps them up to date.
void CQuotationViewBase::visibleRangeChanged (int first, int end)
{
    const juce::Range<int> visible (first, end);
    model->setRange (first, visible.getLength());

    for (int row = rowsWithCells.getStart(); row < rowsWithCells.getEnd(); ++row)
        if (! visible.contains (row))
            table.store ({ .row = row, .cells = {} });
    for (int row = first; row < end; ++row)
        if (! rowsWithCells.contains (row) || ! showsRightSecurity (row))
            makeCells (row);
    rowsWithCells = visible;
    updateRiskNotice();
}

std::shared_ptr<CCellBase> CQuotationViewBase::createCell (const std::string& code, const juce::String& columnKey, int row)
{
    cells.marksMyStocks = ! isMyStockView();
    return cells.create (code, columnKey, row);
}

// Gives the table all cells of a row, with the present values of the security that stands there.
void CQuotationViewBase::makeCells (int row)
{
    TableRow content { .row = row };
    const auto* security = model->getRow (row);
    if (security != nullptr)                             // else the list is still on its way, and the row stays empty
    {
        const auto& code = security->code;
        content.code = juce::String (code);
        for (const auto& column : table.getView().getColumnLayout().getAll())
            content.cells.push_back (masked ? cells.createMasked (code, column.record.key, row) : createCell (code, column.record.key, row));
    }
    table.store (std::move (content));
}

// False: the cells of this row are those of a security that has moved to another row, or there are none.
bool CQuotationViewBase::showsRightSecurity (int row) const
{
    const auto* shown = table.getRow (row);
    const auto* security = model->getRow (row);
    return shown != nullptr && security != nullptr && shown->code == juce::String (security->code);
}

void CQuotationViewBase::updateRow (const std::string& code)
{
    if (const int row = model->rowOfCode (code); table.getView().getVisibleRange().contains (row))
        makeCells (row);
}

void CQuotationViewBase::updateVisibleRows()
{
    const auto visible = table.getView().getVisibleRange();
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
        makeCells (row);
}

void CQuotationViewBase::refreshProvidedValues()
{
    model->sortByNewProvidedValues();
    updateVisibleRows();
}

void CQuotationViewBase::financialsArrived (const std::vector<std::string>& codes)
{
    for (const auto& code : codes)
        updateRow (code);
}

//======================================================================================================================
// Selection

// Selects a security and scrolls to it. If the list hasn't got it, nothing is selected any more.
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
    selectedCodes.clear();
    selectedRow = noRow;
    table.getView().restoreSelection ({}, noRow);
}

// The list has other rows or another order: what was selected is selected again, wherever it stands now.
void CQuotationViewBase::selectAgain()
{
    if (selectedCodes.isEmpty())
        return selectInitialRow();

    int currentRow = model->rowOfCode (toStd (selectedCode));                    // of the security selected last
    if (scrollsToSelection && currentRow >= 0)
    {
        scrollsToSelection = false;
        return selectRowAndScrollThere (currentRow);
    }

    juce::SparseSet<int> rows;
    if (selectedCodes.size() > 1)
        rows = findRowsOf (selectedCodes);
    else if (currentRow >= 0)
        rows.addRange ({ currentRow, currentRow + 1 });
    if (currentRow < 0 && ! rows.isEmpty())
        currentRow = rows[0];                            // that security has left the list, but others are still there
    table.getView().restoreSelection (rows, currentRow, model->rowOfCode (toStd (shiftAnchorCode)));
}

juce::SparseSet<int> CQuotationViewBase::findRowsOf (const juce::StringArray& codes) const
{
    const auto list = toStdStrings (codes);
    const std::unordered_set<std::string> wantedCodes (list.begin(), list.end());
    juce::SparseSet<int> found;
    const auto rows = model->getAllRows();
    for (int row = 0; row < static_cast<int> (rows.size()); ++row)
        if (wantedCodes.contains (rows[static_cast<size_t> (row)].code))
            found.addRange ({ row, row + 1 });
    return found;
}

// Nothing was selected yet. Once the list has its rows, the first one is selected, or another that was asked for.
void CQuotationViewBase::selectInitialRow()
{
    const int initialRow = selectedRow;
    const bool isListed = model->getRow (initialRow) != nullptr;
    if (! isListed)
        return;
    const bool isUsersChoice = ! table.getSelectedRows().isEmpty();              // he clicked on the row before its security was known
    selectedRow = noRow;
    selectRowWithoutScrolling (initialRow);
    isSelectedByProgram = ! isUsersChoice;
}

void CQuotationViewBase::rowsRemoved()
{
    const auto rowsThatWereSelected = table.getSelectedRows();
    listChanged();
    selectNeighbourOfDeleted (rowsThatWereSelected);
}

// After the user has deleted the selected rows, the one that has moved up in their place is selected.
void CQuotationViewBase::selectNeighbourOfDeleted (const juce::SparseSet<int>& deletedRows)
{
    const bool hasSelection = ! table.getSelectedRows().isEmpty();
    if (deletedRows.isEmpty() || hasSelection)
        return;
    const int lastRow = table.getRowCount() - 1;
    if (lastRow >= 0)
        selectRowAndScrollThere (std::min (deletedRows[0], lastRow));
    else
        showInLinkedPanels ({});                         // the linked panels become empty, like this list
}

void CQuotationViewBase::selectRowAndScrollThere (int row) { table.getView().selectRow (row, true); }
void CQuotationViewBase::selectRowWithoutScrolling (int row) { table.getView().selectRow (row, false); }

// Called by the table whenever a row is selected, by the user or by the program. The linked panels show its security.
void CQuotationViewBase::rowSelected (int row)
{
    const bool hasSelection = row >= 0;
    if (! hasSelection)
        return selectedCodes.clear();                    // so that selectAgain brings nothing back

    selectedCodes = getSelectedCodes();
    shiftAnchorCode = getCellCode (table.getView().getAnchorRow());
    isSelectedByProgram = false;                         // selectInitialRow, which selects the first row, corrects this afterwards
    scrollsToSelection = false;

    const auto code = getCellCode (row);
    wasSelectedBefore = code == selectedCode;
    selectedCode = code;

    const bool isListOnItsWay = code.isEmpty();
    selectedRow = isListOnItsWay ? row : noRow;          // the row that selectInitialRow selects once the list is there
    if (! isListOnItsWay && ! wasSelectedBefore)
        showInLinkedPanels (code);
}

// The panels of the page that are linked to this list show a security, chart and details for instance. Without a code they become empty.
void CQuotationViewBase::showInLinkedPanels (const juce::String& code)
{
    const auto blockId = juce::String (model->getRequest().blockId);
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
    const bool namesStrongestMember = getColumnKey (columnId) == "LingZhangGu";
    if (! namesStrongestMember)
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
    return { .code = code, .sourceLinkage = juce::String (model->getRequest().blockId), .stockList = getAllCodes() };
}

const ComponentParams& CQuotationViewBase::getComponentParams()
{
    params = makeStockParams (getStockCode());
    return params;
}

//======================================================================================================================
// Mouse and keys

// A click on the row that was selected already brings its security back into the linked panels. They may show another one by now: the wheel
// steps from share to share over a chart, and other lists choose shares, too.
void CQuotationViewBase::cellClicked (int, int)
{
    takeKeyboard();
    const bool isAnySelected = ! selectedCodes.isEmpty();
    if (isAnySelected && wasSelectedBefore)
        showInLinkedPanels (selectedCode);
}

void CQuotationViewBase::cellDoubleClicked (int row, int columnId)
{
    const auto code = getCellCode (row, columnId);
    if (masked || code.isEmpty())
        return;
    const bool isOnColumn = columnId >= 1;
    const bool isDoneByPage = isOnColumn && doubleClickHook && doubleClickHook (code, getColumnKey (columnId));
    if (! isDoneByPage)
        openStock (code);
}

void CQuotationViewBase::cellRightClicked (int row, int)
{
    takeKeyboard();
    const auto code = getCellCode (row);
    if (masked || code.isEmpty())
        return;
    const SafePointer<CQuotationViewBase> thisList (this);
    const int chosenId = showContextMenu (code);
    const bool isClosedMeanwhile = thisList == nullptr;
    if (! isClosedMeanwhile)
        handleMenuCommand (chosenId, code);
}

void CQuotationViewBase::returnKeyPressed (int row)
{
    if (const auto code = getCellCode (row); ! masked && code.isNotEmpty())
        openStock (code);
}

// A click on the titles, tabs or scroll bar, too, says that the next keys are meant for this list, rather than for another on the page.
void CQuotationViewBase::focusOfChildComponentChanged (FocusChangeType)
{
    if (hasKeyboardFocus (true))
        takeKeyboard();
}

// Opens the page of the selected share. False: none is selected, and the page around this list opens the share of its chart instead.
bool CQuotationViewBase::openSelected()
{
    auto code = getSelectedCodes()[0];
    const bool hasRows = model->getNumRows() > 0;
    if (code.isEmpty() && hasRows)
        code = selectedCode;                             // selected before it dropped out of a list of the first ten, for instance
    if (code.isEmpty())
        return isSelectionOnItsWay();                    // then the key does nothing: the share of the chart isn't the one that is meant
    openStock (code);
    return true;
}

// True while the user waits for the list, or for the row that he has selected before its security was known.
bool CQuotationViewBase::isSelectionOnItsWay() const
{
    const bool hasRows = model->getNumRows() > 0;
    if (hasRows)
        return selectedRow >= 0;
    return std::ranges::any_of (questions, &LibraryQuestion::isWaiting);
}

// Escape goes back to the former tab. Return, F5 and F10 open the selected share, Insert and Delete put it into a watch list or take it out.
// All other keys belong to the table.
bool CQuotationViewBase::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    const int code = key.getKeyCode();
    if (code == Key::escapeKey)
        return table.keyPressed (key) || (tabBar != nullptr && tabBar->selectPreviousTab());

    const bool opensShare = code == Key::returnKey || code == Key::F5Key || code == Key::F10Key;
    const bool changesWatchList = code == Key::insertKey || code == Key::deleteKey;
    const bool hasModifier = key.getModifiers().isAnyModifierKeyDown();
    if (hasModifier || ! (opensShare || changesWatchList))
        return table.keyPressed (key);
    if (masked)
        return true;                                     // stars hide which share is selected

    if (changesWatchList)
        return changeWatchListByKey (code);
    if (code == Key::F10Key)
        return openProfileOfSelected();
    const bool hasTableOpenedRow = code == Key::returnKey && table.keyPressed (key);
    return hasTableOpenedRow || openSelected();
}

// Insert puts the selected shares into the default watch list. Delete takes them out of the watch list on show here, or else of the default one.
// False: the program offers no watch lists.
bool CQuotationViewBase::changeWatchListByKey (int keyCode)
{
    const auto& watchLists = getWatchLists();
    if (! watchLists.addStocks || ! watchLists.removeStocks)
        return false;

    const GroupName defaultList (getMyStockGroupName());
    if (keyCode == juce::KeyPress::insertKey)
        addToMyStock (defaultList);
    else
        removeFromMyStock (isMyStockView() ? getMyStockGroup() : defaultList);
    return true;
}

//======================================================================================================================
// Layout and look

void CQuotationViewBase::tabChanged (const TabEvent& tab)
{
    if (tab.id.isNotEmpty())
        setBlock (blockIdOfListKey (tab.id));
}

void CQuotationViewBase::showWarmPrompt (std::function<void()> onClick)
{
    BaseComponent::showWarmPrompt (std::move (onClick));
    riskNotice->setVisible (false);                      // until the list is scrolled to its end
    updateRiskNotice();
    resized();
}

// The warm prompt, a notice on risks, stands below the last row. It's visible only while the list is scrolled to its end.
void CQuotationViewBase::updateRiskNotice()
{
    if (riskNotice == nullptr)
        return;

    // The prompt itself takes the room of some rows. That these are out of sight doesn't mean that the user has scrolled back.
    const int rowsHiddenByNotice = riskNotice->isVisible() ? riskNoticeHeight / table.getView().getRowHeight() + 1 : 0;
    const int numRows = table.getRowCount();
    const auto visibleRows = table.getView().getVisibleRange();
    const bool isAtEnd = numRows > 0 && visibleRows.getEnd() >= numRows - rowsHiddenByNotice;
    if (isAtEnd == riskNotice->isVisible())
        return;

    riskNotice->setVisible (isAtEnd);
    resized();
    const bool wasScrolled = visibleRows.getStart() > 0;
    if (isAtEnd && wasScrolled)
        table.getView().scrollToRow (numRows);           // the last rows stay in sight, above the prompt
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
        const bool hasRoom = area.getHeight() >= leastHeightWithRiskNotice;
        riskNotice->setBounds (hasRoom ? area.removeFromBottom (riskNoticeHeight) : juce::Rectangle<int>());
    }
    placeTable (area);
}

void CQuotationViewBase::placeTable (juce::Rectangle<int> area)
{
    if (failureNotice.isVisible())
        failureNotice.setBounds (area.removeFromBottom (failureHeight));
    table.setBounds (area);
}

void CQuotationViewBase::lookAndFeelChanged()
{
    cells.loadColours (*this);
    updateVisibleRows();
}
