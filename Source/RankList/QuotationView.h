// The base of all quotation lists: a table of live quotes with its columns, selection, menu and keys.
#pragma once

#include "QZ_Common/LibraryQuestion.h"
#include "RankList/QuotationCells.h"
#include "RankList/Placeholders.h"
#include "constants/Blocks.h"
#include "shell/framework/BaseComponent.h"
#include "shell/framework/WatchListActions.h"
#include "widgets/Table.h"

class CBuryPopupMenu;
using PopupMenu = CBuryPopupMenu;

class CQuotationViewBase : public BaseComponent, public ns_quote::CQuotationData::Listener, public CTableView::Listener
{
public:
    explicit CQuotationViewBase (const PanelContext& context);
    ~CQuotationViewBase() override;

    // What is listed
    static constexpr int noRow = -1;                                             // as rowToSelect: none is selected
    virtual void setBlock (const juce::String& block, const juce::String& codeToSelect = {}, int rowToSelect = 0);       // block: see toBlockId
    void showRows (const std::vector<v1::Minimal>& rows);                        // a fixed list
    bool showsBlock (const juce::String& blockId) const;                         // false after a failure: the block may be chosen again

    // Rows
    void refreshRows();                                                          // after a change of the list
    void refreshRowsAndSelection();
    virtual void updateRow (const std::string& code);
    void updateVisibleRows();
    void setEmptyNotice (const juce::String& text);                              // what the list says while it has no rows
    void resetToTop (const juce::String& codeToSelect = {}, int rowToSelect = 0);        // the code, or else the row, is selected when new rows come
    void selectWhenListChanges (const juce::String& code) { resetToTop (code); }         // and scrolls there

    // Selection
    virtual void selectStock (const juce::String& code);                         // scrolls to it
    void deselect();                                                             // tells nobody
    juce::StringArray getSelectedCodes() const;                                  // in row order
    juce::StringArray getAllCodes() const;
    virtual juce::String getCellCode (int row, int columnId = -1) const;         // the security a cell stands for; without a column: the row's

    // Columns
    virtual std::shared_ptr<CCellBase> createCell (const std::string& code, const juce::String& columnKey, int row);
    juce::String getColumnKey (int columnId) const;
    int  getColumnFieldId (int columnId) const;
    void setTableType (int type);
    void makeColumnsAgain() { setTableType (tableType); }
    void setCaption (const juce::String& text);                                  // shows the strip above or below the table
    void refreshProvidedValues();                                                // after a change of what the model's valueProvider gives
    void setSortField (int field);                                               // for the next request: the largest values first
    virtual void sortByColumn (int columnId, bool descending);
    void setStageColumnVisible (bool visible);                                   // "JieduanZiJiLiJingE"
    void sortByStageColumn();                                                    // the largest amounts first
    virtual void prepareTitles (std::vector<stTableColumn>& columns);            // the last chance to change the columns before they are shown

    // Menu and commands
    virtual int  showContextMenu (const juce::String& code);                     // chosen id, 0 none
    virtual bool handleMenuCommand (int id, const juce::String& code);
    virtual void openStock (const juce::String& code);
    virtual void openBatchOperation();
    virtual void addToMyStock (const GroupName& group);                          // the selected rows
    virtual void removeFromMyStock (const GroupName& group);
    virtual bool isMyStockView() const { return false; }
    virtual GroupName getMyStockGroup() const { return GroupName(); }

    bool masked = false;                                                         // shows stars in place of securities and values
    std::function<bool (const juce::String& code, const juce::String& columnKey)> doubleClickHook;     // true: done
    std::function<void (const juce::String& code, juce::Colour& colour)> codeColourHook;               // code and name cells
    std::function<void (const juce::String& code, const juce::String& blockId)> rowSelectedHook;       // in place of the command stockChosen
    std::function<bool (const juce::String& columnKey)> columnFilter;                                  // true: a flag column, not sortable

    CTableController& getTable() { return table; }
    ns_quote::CQuotationData& getModel() { return *model; }

    // Panel
    void applyLayoutParams (const juce::var& settings) override;
    void onLoginChanged() override;
    void reloadData() override;
    bool hasFailed() const override;                                             // the request for its order, or a question given to showFailuresOf
    juce::String getStockCode() const override;
    juce::String getStockName() const override;
    const ComponentParams& getComponentParams() override;
    juce::var getPageState() const override;                                     // the block and the list's state

    juce::var getListState() const;                                              // for coming back to the page
    void restoreListState (const juce::var& state);
    void showWarmPrompt (std::function<void()> onClick) override;                // below the last row
    void tabChanged (const TabEvent& tab) override;

    bool keyPressed (const juce::KeyPress& key) override;
    void focusOfChildComponentChanged (FocusChangeType cause) override;
    void visibilityChanged() override;
    void lookAndFeelChanged() override;
    void resized() override;

protected:
    // Called by the model
    void listChanged() override;
    void failedOrRecovered() override;
    void rowChanged (const std::string& code) override { updateRow (code); }
    void financialsArrived (const std::vector<std::string>& codes) override;
    void rowsRemoved() override;

    // Called by the table
    void cellClicked (int row, int columnId) override;
    void cellDoubleClicked (int row, int columnId) override;
    void cellRightClicked (int row, int columnId) override;
    void returnKeyPressed (int row) override;
    void visibleRangeChanged (int first, int end) override;
    void sortOrderChanged (int columnId, bool descending) override;
    void rowSelected (int row) override;
    void columnsMoved() override;
    void restoreDefaultColumns() override;

    void showFailuresOf (LibraryQuestion& question);                             // a member of the derived class, for rows or further figures
    virtual void showInLinkedPanels (const juce::String& code);                  // an empty code empties them
    static bool wasSentOnOpeningThisPage (const ComponentCommand& command) { return command.getSender().isEmpty(); }   // panels send their names
    virtual void addMenuItems (PopupMenu& menu, const juce::String& code);
    virtual bool selectPreviousTab();                                            // false: there is none
    bool openSelected();                                                         // false: there is none, and the page opens the share of its chart
    bool openProfileOfSelected();
    void keepSelectionForNextVisit();
    CQuotationViewBase* findListOfSectors() const;
    ComponentParams makeStockParams (const juce::String& code) const;            // with the list, for stepping through it
    void selectNeighbourIfDeleted (const juce::SparseSet<int>& formerSelection);
    void setRowCount (int count);
    void placeTable (juce::Rectangle<int> area);                                 // with the notice of a failure below it
    juce::String getShownBlock() const { return juce::String (model->getRequest().blockId); }       // whose members are listed
    void showInitialList() { showBlockAsUserLeftIt (getShownBlock(), selectedRow); }                // or of the last visit
    void showBlockAsUserLeftIt (const juce::String& block, int rowIfNoneWasSelected = 0);
    void selectTabOfList();
    void setNextOrder (int field, bool descending);
    int  findSortColumn() const;
    void markSortColumn();

    std::shared_ptr<ns_quote::CQuotationData> model;
    QuotationCells cells { *model };
    juce::String selectedCode;                                                   // the last one that the linked panels were told
    juce::StringArray allSelectedCodes;
    juce::String shiftAnchorCode;                                                // where a choice with Shift begins
    bool mustScrollToSelection = false;
    int  selectedRow = 0;                                                        // is selected when the list has loaded, if there is no selectedCode
    int  tableType = 0;
    int  maximumRowCount = 0;                                                    // the list has only so many members of its block; 0: all
    int  gap = 1;                                                                // between the table and its label or tabs
    juce::var listStateToRestore;                                                // void: the page isn't reopened
    bool isReopened() const { return listStateToRestore.isObject(); }            // the user has come back to a page that he had left

    struct Place { std::string blockId {}; juce::String code {}; int firstRow = 0; bool isSelectionOutOfSight = false; };
    void restorePlace (const Place& place);
    Place takePlaceToRestore (const std::string& blockId);                       // for the first call only: the list is scrolled there once
    Place placeToRestore;                                                        // where the user left the list. code: selected by him

private:
    enum class ColumnWidths { usual, asBefore };
    void applyColumns (ColumnWidths widths);
    bool onlyHoldsCheckMarks (const juce::String& columnKey) const;
    void applyCaption (const juce::var& settings);
    void applyListSettings (const juce::var& settings);
    Place getPlace() const;
    bool willRestorePlace() const;
    bool isOutOfSight (int row) const { return row != noRow && ! table.getView().getVisibleRange().contains (row); }
    juce::String getCodeSelectedByUser() const { return isSelectedByUser ? selectedCode : juce::String(); }
    bool hasLoaded (int row) const { return model->getRow (row) != nullptr; }
    bool hasLoadingFailed() const { return ! hasLoaded (0) && hasFailed(); }
    juce::var getChangedWidths() const;
    void restoreWidths (const juce::var& changedWidths);
    void fillRow (int row);
    void emptyRow (int row) { table.store ({ .row = row, .cells = {} }); }
    bool isFilled (int row) const { return filledRows.contains (row) && showsRightSecurity (row); }
    bool showsRightSecurity (int row) const;
    void selectAgain();
    void selectFirstOrClickedRow();
    void restoreSelection (int currentRow);
    void restoreSeveralRows (int currentRow);
    void rememberSelection (int row, const juce::String& code);
    void rememberShiftAnchor();
    void treatAsChoiceOfUser() { isSelectedByUser = true; mustScrollToSelection = false; }       // He sees the row already.
    juce::SparseSet<int> findRowsOf (const juce::StringArray& codes) const;
    void selectRowAndScrollThere (int row);
    void selectRowWithoutScrolling (int row);
    juce::String findShareToOpen() const;
    bool willSelectShare() const;
    bool changeWatchListByKey (int keyCode);
    void changeMyStock (const juce::StringArray& codes, const GroupName& group, GroupChange change);
    void letPageChangeColour (const juce::String& code, juce::Colour& colour) const { if (codeColourHook) codeColourHook (code, colour); }
    void updateNotices();
    void updateRiskNotice();
    bool isScrolledToEnd() const;
    juce::String getCodeToOpen (int row, int columnId = -1) const;

    CTableController table { this };
    juce::Range<int> filledRows;
    bool wasAlreadySelected = false;                                             // the security that was selected last was so before
    bool isSelectedByUser = true;                                                // false: the list has selected a row itself
    juce::String clickedTitleKey;                                                // of the column whose title was clicked last
    juce::String emptyNotice;
    std::vector<LibraryQuestion*> questions;                                     // given to showFailuresOf
    CallbackHandle watchListChanges;
    GroupMenus groupMenus;                                                       // of the last row menu

    CTextLabel label, failureNotice;
    enum : int { labelAboveTable = 1, labelBelowTable = 2 };
    int labelPosition = labelAboveTable, labelHeight = 20;
};

// A given list of shares. The market data library sorts blocks only, so the list takes the order of all shares or of another block.
class CQuotationViewWithResult : public CQuotationViewBase
{
public:
    using CQuotationViewBase::CQuotationViewBase;

    void setResultStocks (const std::vector<std::string>& codes);                // a new result: from the top, its first row marked
    void refreshListedStocks (const std::vector<std::string>& codes);            // the same result, newer: marked rows, order and place stay
    void setBlock (const juce::String& blockId, const juce::String& codeToSelect = {}, int rowToSelect = 0) override;    // replaces the result
    void setBlockToSort (const juce::String& blockId);                           // for the next result

    void sortByColumn (int columnId, bool descending) override;
    void visibilityChanged() override;
    bool hasFailed() const override { return CQuotationViewBase::hasFailed() || (sortedBlock != nullptr && sortedBlock->list->hasFailed()); }

private:
    struct SortedBlock : ns_quote::CQuotationData::Listener
    {
        explicit SortedBlock (CQuotationViewWithResult& view) : result (view) { list->listener = this; list->setActive (view.isVisible()); }
        void listChanged() override { result.showInNewOrder (result.getCodes()); }
        void failedOrRecovered() override { result.failedOrRecovered(); }
        void askAgainIfBlockWasUnknown() { list->reload(); }                     // to the market data library

        CQuotationViewWithResult& result;
        std::shared_ptr<ns_quote::CQuotationData> list = std::make_shared<ns_quote::CQuotationData>();
    };

    Place takeFormerPlace (const std::vector<std::string>& codes);
    void listSelectingNone (const std::vector<std::string>& codes) { model->listener = nullptr; model->setStockList (codes); model->listener = this; }
    void listAsUserLeftThem (const std::vector<std::string>& codes);
    void listUnsorted (const std::vector<std::string>& codes, const juce::String& codeToSelect);
    void keepPresentOrder (const std::vector<std::string>& codes);
    void showInChosenOrder (const std::vector<std::string>& codes);
    bool isSortedByQuotes() const;
    void sortByQuotes (const std::vector<std::string>& codes);
    void forgetOrderByQuotes() { sortedBlock = nullptr; }
    void clearResult() { forgetOrderByQuotes(); model->setStockList ({}); }
    void sortByOtherFigures (const std::vector<std::string>& codes);
    bool isNewOrderKnown() const;
    bool isNewOrderRequested() const;
    void requestNewOrder();
    void showInNewOrder (std::vector<std::string> codes);
    std::vector<std::string> getCodes() const;

    std::unique_ptr<SortedBlock> sortedBlock;                                    // while the result is sorted by quotes, and takes the block's order
    juce::String blockToSort = AllSharesBlock;
};
