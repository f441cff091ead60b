#include "RankList/QuotationView.h"

#include <unordered_set>

#include "QZ_Common/Json.h"
#include "RankList/Blocks.h"
#include "constants/Product.h"
#include "shell/framework/PageCommands.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

namespace
{
constexpr int failureHeight = 24;
constexpr int promptHeight = 46, leastHeightWithPrompt = 82;

std::string toStd (const juce::String& text) { return text.toStdString(); }
}

CQuotationViewBase::CQuotationViewBase (const PanelContext& context)
    : BaseComponent (context), model (std::make_shared<ns_quote::CQuotationData>()), label ("相关成份股"_s), failure (getFailureText())
{
    model->listener = this;
    model->setActive (isVisible());
    cells.codeColourHook = [this] (const juce::String& code, juce::Colour& colour)
    {
        if (codeColourHook)
            codeColourHook (code, colour);
    };
    table.getView().rowOfCode = [this] (const juce::String& code) { return model->rowOfCode (toStd (code)); };
    addAndMakeVisible (table);
    addChildComponent (label);
    addChildComponent (failure);
    cells.loadColours (*this);
    watchListChanges = getWatchLists().changed.keep ([this] (auto...) { updateVisibleRows(); });        // rows mark the members of watch lists
}

CQuotationViewBase::~CQuotationViewBase() { model->listener = nullptr; }

//======================================================================================================================
// Settings

void CQuotationViewBase::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);

    if (const auto text = settings["labelText"].toString(); text.isNotEmpty())
    {
        setCaption (text == "empty" ? juce::String() : text);
        labelPosition = settings.getProperty ("labelTextPosition", 1);
        labelHeight = settings.getProperty ("labelTextHeight", 20);
    }

    model->prepareRequest ({ .blockId = toStd (findBlockId (settings["defaultBlock"].toString())),
                      .sortField = settings.getProperty ("sortTitleId", changePercentField),
                      .descending = ! static_cast<bool> (settings["asc"]) });
    selectedRow = settings.getProperty ("defaultRowSelection", true) ? 0 : -1;
    // Without a state for each of the page's panels, there is only that of the main one.
    if (const auto opened = getStateToRestore(); isMainModule || opened["Panels"].isObject())
        listStateToRestore = opened["List"];
    table.getView().setScrollBarMode (settings.getProperty ("columnIdStartScroll", 3));
    setTableType (settings.getProperty ("QuotationViewType", 0));
    restoreListState (listStateToRestore);

    if (tabBar != nullptr)
        if (const auto key = listKeyOfBlockId (juce::String (model->getBlock().blockId)); key.isNotEmpty())
            tabBar->selectTabByName (key);
    resized();
}

void CQuotationViewBase::setCaption (const juce::String& text)
{
    label.setText (text);
    label.setVisible (true);
    resized();
}

void CQuotationViewBase::onLoginChanged()
{
    applyColumns (true);                                 // another user has another order of columns
    refreshRows (true);
}

void CQuotationViewBase::reloadData()
{
    model->reload();
    updateVisibleRows();
}

juce::var CQuotationViewBase::getPageState() const
{
    return model->getBlock().blockId.empty() ? juce::var() : makeObject ({ { "List", getListState() } });
}

juce::var CQuotationViewBase::getListState() const
{
    const auto& block = model->getBlock();
    const auto visible = table.getView().getVisibleRange();
    const int marked = table.getView().getSelectedRow();
    Place place { block.blockId, isMarkedByItself ? juce::String() : selectedCode, visible.getStart(), marked < 0 || visible.contains (marked) };
    if (placeToRestore.blockId == block.blockId && (placeToRestore.code.isNotEmpty() || placeToRestore.firstRow > 0))
        place = placeToRestore;                                 // the list is left again before its rows were there
    juce::NamedValueSet widths;
    for (const auto& column : table.getView().getColumnLayout().getAll())
        if (column.width != column.record.width)
            widths.set (column.record.key, column.width);
    return makeObject ({ { "Block", juce::String (place.blockId) }, { "SortField", block.sortField }, { "Descending", block.descending },
                         { "Code", place.code }, { "Row", place.firstRow }, { "ShowsMark", place.showsMark },
                         { "Sideways", table.getView().getSidewaysPosition() }, { "Widths", makeObject (widths) } });
}

void CQuotationViewBase::restoreListState (const juce::var& state)
{
    if (! state.isObject())
        return;
    auto next = model->getBlock();
    next.blockId = toStd (readText (state, "Block"));
    next.sortField = readInt (state, "SortField", next.sortField);
    next.descending = readBool (state, "Descending", next.descending);
    model->prepareRequest (next);
    markSortColumn();
    for (const auto& column : table.getView().getColumnLayout().getAll())
        if (const int width = readInt (state["Widths"], column.record.key); width > 0)
            table.getView().setColumnWidth (column.id, width);
    table.getView().scrollSideways (readInt (state, "Sideways"));
    placeToRestore = { next.blockId, readText (state, "Code"), readInt (state, "Row"), readBool (state, "ShowsMark", true) };
}

CQuotationViewBase::Place CQuotationViewBase::takePlaceToRestore (const std::string& blockId)
{
    return placeToRestore.blockId == blockId ? std::exchange (placeToRestore, {}) : Place();
}

//======================================================================================================================
// What is listed

void CQuotationViewBase::showBlockAsLeft (const juce::String& blockId, int rowToSelect)
{
    const auto place = takePlaceToRestore (toStd (findBlockId (blockId)));
    setBlock (blockId, place.code, rowToSelect);
    scrollToSelection &= place.showsMark;                // else the reader had scrolled away from it
    table.getView().scrollToRow (place.firstRow);
    if (place.code.isNotEmpty())
        showInLinkedPanels (place.code);                      // the linked panels are as new as this one
}

void CQuotationViewBase::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    auto next = model->getBlock();
    next.blockId = toStd (findBlockId (blockId));
    next.count = 0;

    resetToTop (codeToSelect, rowToSelect);
    model->request (next);
    refreshRows (false);                                 // empty until the answer is here
}

void CQuotationViewBase::showRows (const std::vector<v1::Minimal>& rows)
{
    resetToTop();
    std::vector<std::string> codes;
    for (const auto& row : rows)
        codes.push_back (row.code);
    model->setStockList (codes);
}

bool CQuotationViewBase::showsBlock (const juce::String& blockId) const
{
    return toStd (findBlockId (blockId)) == model->getBlock().blockId && ! hasFailed();
}

void CQuotationViewBase::listChanged()
{
    if (isVisible())
        refreshRows (true);
}

void CQuotationViewBase::visibilityChanged()
{
    model->setActive (isVisible());
    if (isVisible())
    {
        updateVisibleRows();
        refreshRows (true);                              // what changed meanwhile
    }
}

void CQuotationViewBase::setRowCount (int count)
{
    const bool lacksRows = hasFailed() && model->getRow (0) == nullptr;
    table.setRowCount (lacksRows ? 0 : count);
    table.getView().setNotice (lacksRows ? getFailureText() : table.getRowCount() == 0 ? emptyNotice : juce::String());
    if (const bool lacksFigures = hasFailed() && table.getRowCount() > 0; lacksFigures != failure.isVisible())
    {
        failure.setVisible (lacksFigures);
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

void CQuotationViewBase::resetToTop (const juce::String& codeToSelect, int rowToSelect)
{
    selectedCode = codeToSelect;
    selectedCodes = codeToSelect.isNotEmpty() ? juce::StringArray (codeToSelect) : juce::StringArray();
    selectedRow = rowToSelect;
    scrollToSelection = codeToSelect.isNotEmpty();
    table.getView().restoreSelection ({}, -1);
    table.getView().scrollToRow (0);
}

//======================================================================================================================
// Rows

void CQuotationViewBase::refreshRows (bool reselect)
{
    setRowCount (model->getNumRows());

    const auto visible = table.getView().getVisibleRange();
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
        if (! isStored (row))                            // else its quotes have kept it up to date
            storeRow (row);
    if (reselect)
        selectAgain();
}

void CQuotationViewBase::visibleRangeChanged (int first, int end)
{
    const juce::Range<int> visible (first, end);
    model->setRange (first, end - first);

    for (int row = shownRows.getStart(); row < shownRows.getEnd(); ++row)
        if (! visible.contains (row))
            table.store ({ .row = row });                // emptied: its values would be old when it comes back
    for (int row = first; row < end; ++row)
        if (! shownRows.contains (row) || ! isStored (row))
            storeRow (row);
    shownRows = visible;
    updateWarmPrompt (end);
}

std::shared_ptr<CCellBase> CQuotationViewBase::createCell (const std::string& code, const juce::String& columnKey, int row)
{
    cells.marksMyStocks = ! isMyStockView();
    return cells.create (code, columnKey, row);
}

void CQuotationViewBase::storeRow (int row)
{
    const auto* record = model->getRow (row);
    TableRow content { .row = row };
    if (record != nullptr)
    {
        const auto code = record->code;
        content.code = juce::String (code);
        for (const auto& column : table.getView().getColumnLayout().getAll())
            content.cells.push_back (masked ? cells.createMasked (code, column.record.key, row) : createCell (code, column.record.key, row));
    }
    table.store (std::move (content));
}

bool CQuotationViewBase::isStored (int row) const
{
    const auto* stored = table.getRow (row);
    const auto* record = model->getRow (row);
    return stored != nullptr && record != nullptr && stored->code == juce::String (record->code);
}

void CQuotationViewBase::updateRow (const std::string& code)
{
    if (const int row = model->rowOfCode (code); table.getView().getVisibleRange().contains (row))
        storeRow (row);
}

void CQuotationViewBase::updateVisibleRows()
{
    const auto visible = table.getView().getVisibleRange();
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
        storeRow (row);
}

void CQuotationViewBase::refreshProvidedValues()
{
    model->refreshProvidedValues();
    updateVisibleRows();
}

void CQuotationViewBase::financialsArrived (const std::vector<std::string>& codes)
{
    for (const auto& code : codes)
        updateRow (code);
}

//======================================================================================================================
// Selection

void CQuotationViewBase::selectStock (const juce::String& code)
{
    if (code.isEmpty())
        return selectAgain();
    if (const int row = model->rowOfCode (toStd (code)); row >= 0)
        return chooseRow (row, true);
    deselect();
}

void CQuotationViewBase::deselect()
{
    selectedCode = {};
    selectedCodes.clear();
    selectedRow = -1;
    table.getView().restoreSelection ({}, -1);
}

void CQuotationViewBase::selectAgain()
{
    if (selectedCodes.isEmpty())
    {
        if (model->getRow (selectedRow) != nullptr)
        {
            const bool isUsersChoice = ! table.getSelectedRows().isEmpty();      // made before the rows were there
            chooseRow (std::exchange (selectedRow, -1), false);
            isMarkedByItself = ! isUsersChoice;
        }
        return;
    }

    juce::SparseSet<int> rows;
    int current = model->rowOfCode (toStd (selectedCode));
    if (current >= 0)
        rows.addRange ({ current, current + 1 });
    if (selectedCodes.size() > 1)
    {
        std::unordered_set<std::string> codes;
        for (const auto& code : selectedCodes)
            codes.insert (toStd (code));
        const auto all = model->getAllRows();
        for (int row = 0; row < static_cast<int> (all.size()); ++row)
            if (codes.contains (all[static_cast<size_t> (row)].code))
                rows.addRange ({ row, row + 1 });
    }

    if (current >= 0 && std::exchange (scrollToSelection, false))
        chooseRow (current, true);
    else
        table.getView().restoreSelection (rows, current >= 0 || rows.isEmpty() ? current : rows[0], model->rowOfCode (toStd (anchorCode)));
}

void CQuotationViewBase::rowsRemoved()
{
    const auto marked = table.getSelectedRows();
    listChanged();
    selectNeighbourOfDeleted (marked);
}

void CQuotationViewBase::selectNeighbourOfDeleted (const juce::SparseSet<int>& deleted)
{
    if (deleted.isEmpty() || ! table.getSelectedRows().isEmpty())
        return;
    if (const int last = table.getRowCount() - 1; last >= 0)
        chooseRow (std::min (deleted[0], last), true);
    else
        showInLinkedPanels ({});                              // linked panels have nothing to show
}

void CQuotationViewBase::chooseRow (int row, bool scrollTo) { table.getView().selectRow (row, scrollTo); }

void CQuotationViewBase::rowSelected (int row)
{
    if (row < 0)
        return selectedCodes.clear();                    // the last mark was taken away: the next order brings none back

    selectedCodes = getSelectedCodes();
    anchorCode = getCellCode (table.getView().getAnchorRow());
    isMarkedByItself = scrollToSelection = false;
    const auto code = getCellCode (row);
    selectedRow = code.isEmpty() ? row : -1;             // chosen before the list was there: the share that will stand in that row
    isSelectedAgain = code == selectedCode;
    selectedCode = code;
    if (! isSelectedAgain && code.isNotEmpty())
        showInLinkedPanels (code);
}

void CQuotationViewBase::showInLinkedPanels (const juce::String& code)
{
    const auto blockId = juce::String (model->getBlock().blockId);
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
        if (const auto* record = model->getRow (rows[i]))
            codes.add (juce::String (record->code));
    return codes;
}

juce::StringArray CQuotationViewBase::getAllCodes() const
{
    juce::StringArray codes;
    for (const auto& row : model->getAllRows())
        codes.add (juce::String (row.code));
    return codes;
}

juce::String CQuotationViewBase::getCellCode (int row, int columnId) const
{
    const auto* record = model->getRow (row);
    if (record == nullptr)
        return {};
    if (getColumnKey (columnId) != "LingZhangGu")
        return juce::String (record->code);
    const auto* quote = model->findQuote (record->code);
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
    return { .code = code, .sourceLinkage = juce::String (model->getBlock().blockId), .stockList = getAllCodes() };
}

const ComponentParams& CQuotationViewBase::getComponentParams()
{
    params = makeStockParams (getStockCode());
    return params;
}

//======================================================================================================================
// Mouse and keys

// A linked chart may show another share than the marked one: the wheel steps through shares there, and other lists have rows of their own.
void CQuotationViewBase::cellClicked (int, int)
{
    takeKeyboard();
    if (std::exchange (isSelectedAgain, false) && selectedCode.isNotEmpty())
        showInLinkedPanels (selectedCode);
}

void CQuotationViewBase::cellDoubleClicked (int row, int columnId)
{
    const auto code = getCellCode (row, columnId);
    if (masked || code.isEmpty())
        return;
    if (! doubleClickHook || columnId < 1 || ! doubleClickHook (code, getColumnKey (columnId)))
        openStock (code);
}

void CQuotationViewBase::cellRightClicked (int row, int)
{
    takeKeyboard();
    const auto code = getCellCode (row);
    if (masked || code.isEmpty())
        return;
    const SafePointer<CQuotationViewBase> alive (this);
    const int id = showContextMenu (code);
    if (alive != nullptr)
        handleMenuCommand (id, code);
}

void CQuotationViewBase::returnKeyPressed (int row)
{
    if (const auto code = getCellCode (row); ! masked && code.isNotEmpty())
        openStock (code);
}

// Titles, tabs and scroll bar, too, say which list the page's keys are for: after a search they go on there.
void CQuotationViewBase::focusOfChildComponentChanged (FocusChangeType)
{
    if (hasKeyboardFocus (true))
        takeKeyboard();
}

bool CQuotationViewBase::openSelected()
{
    const bool hasRows = model->getNumRows() > 0;
    auto code = getSelectedCodes()[0];
    if (code.isEmpty() && hasRows)
        code = selectedCode;                             // its row has left a list of the first ten, for instance
    if (code.isEmpty())
        return hasRows ? selectedRow >= 0 : std::ranges::any_of (questions, &LibraryQuestion::isWaiting);      // the row to open is on its way
    openStock (code);
    return true;
}

bool CQuotationViewBase::keyPressed (const juce::KeyPress& key)
{
    using Key = juce::KeyPress;
    const int code = key.getKeyCode();
    if (code == Key::escapeKey)
        return table.keyPressed (key) || (tabBar != nullptr && tabBar->selectPreviousTab());
    if (key.getModifiers().isAnyModifierKeyDown())
        return table.keyPressed (key);

    const bool opensShare = code == Key::returnKey || code == Key::F5Key || code == Key::F10Key;
    const bool changesMyStock = code == Key::insertKey || code == Key::deleteKey;
    if (masked && (opensShare || changesMyStock))
        return true;                                     // the stars hide which share it is
    if (code == Key::F5Key || (code == Key::returnKey && table.getView().getSelectedRow() < 0))
        return openSelected();
    if (code == Key::F10Key)
        return openProfileOfSelected();
    if (! changesMyStock || ! getWatchLists().addStocks || ! getWatchLists().removeStocks)
        return table.keyPressed (key);
    if (code == Key::insertKey)
        addToMyStock (GroupName (getMyStockGroupName()));
    else
        removeFromMyStock (isMyStockView() ? getMyStockGroup() : GroupName (getMyStockGroupName()));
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
    warmPrompt->setVisible (false);
    updateWarmPrompt (table.getView().getVisibleRange().getEnd());
    resized();
}

// The notice stands below the last row, and goes when the list is scrolled back.
void CQuotationViewBase::updateWarmPrompt (int endRow)
{
    if (warmPrompt == nullptr)
        return;
    // The notice takes this room from the rows, and must not go for that.
    const int numRows = table.getRowCount(), rowsHidden = warmPrompt->isVisible() ? promptHeight / table.getView().getRowHeight() + 1 : 0;
    const bool show = numRows > 0 && endRow >= numRows - rowsHidden;
    if (show == warmPrompt->isVisible())
        return;
    const bool isScrolled = shownRows.getStart() > 0;
    warmPrompt->setVisible (show);
    resized();
    if (show && isScrolled)                              // the last rows stay in sight
        table.getView().scrollToRow (numRows);
}

void CQuotationViewBase::resized()
{
    auto area = placeTabBar();
    if (tabBar != nullptr)
        area.removeFromTop (gap);
    if (label.isVisible() && labelPosition == 2)
    {
        label.setBounds (area.removeFromBottom (labelHeight));
        area.removeFromBottom (gap);
    }
    else if (label.isVisible())
    {
        label.setBounds (area.removeFromTop (labelHeight));
        area.removeFromTop (gap);
    }
    if (warmPrompt != nullptr && warmPrompt->isVisible())
        warmPrompt->setBounds (area.getHeight() >= leastHeightWithPrompt ? area.removeFromBottom (promptHeight) : juce::Rectangle<int>());
    placeTable (area);
}

void CQuotationViewBase::placeTable (juce::Rectangle<int> area)
{
    if (failure.isVisible())
        failure.setBounds (area.removeFromBottom (failureHeight));
    table.setBounds (area);
}

void CQuotationViewBase::lookAndFeelChanged()
{
    cells.loadColours (*this);
    updateVisibleRows();
}
