#include "RankList/HistoryLists.h"

#include <dvex/hisdyna.h>

#include "QZ_Common/Json.h"
#include "RankList/Blocks.h"
#include "RankList/PastQuotes.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Calendar.h"
#include "widgets/TabBars.h"

static const auto noDataText = "没有您所需要的数据"_s;

void CQuotationWithHistory::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);
    chosenDay = readInt64 (listStateToRestore, "Day");
}

// Describes how the user leaves the page, so that the page can look the same when he comes back. The list on the page
// can show the prices of a past day: this adds the day that he has chosen to the description of the list.
juce::var CQuotationWithHistory::getPageState() const
{
    const auto state = CQuotationViewBase::getPageState();
    if (auto* list = state["List"].getDynamicObject())
        list->setProperty ("Day", static_cast<juce::int64> (chosenDay));
    return state;
}

// Lists the members of a sector with the quotes of today, or of the past day that the user has chosen.
void CQuotationWithHistory::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    historyQuestion.cancel();
    setEmptyNotice (isLive() ? noDataText : juce::String());                     // no notice while a past day loads
    if (isLive())
        return CQuotationViewBase::setBlock (blockId, codeToSelect, rowToSelect);
    resetToTop (codeToSelect, rowToSelect);
    model->reset();
    refreshRows();
    model->setRequestedBlock (toBlockId (blockId).toStdString());
    askForPastDay();
}

// The market data library only sorts by the quotes of today. Rows of a past day are sorted here.
void CQuotationWithHistory::sortByColumn (int columnId, bool descending)
{
    if (isLive())
        return CQuotationViewBase::sortByColumn (columnId, descending);
    const int field = getColumnFieldId (columnId);
    if (field != 0)                                      // 0: no column to sort by
        model->sortRows (field, descending);
}

// The connection is back, or another day has begun. Quotes of a past day that haven't arrived yet are asked for again.
void CQuotationWithHistory::reloadData()
{
    CQuotationViewBase::reloadData();
    if (! isLive() && ! historyQuestion.isAnswered())
        askForPastDay();
}

// Asks the market data library for the quotes that the members of the block had on the past day.
void CQuotationWithHistory::askForPastDay()
{
    const auto blockId = model->getRequest().blockId;
    const auto date = toText (toDay (chosenDay)).toStdString();
    if (! blockId.empty())
        historyQuestion.ask ([this, blockId, date] (JsonCallback onAnswer) { requestHistory (blockId, date, std::move (onAnswer)); });
}

// The quotes of the past day have arrived. An answer without quotes tells of an error at the exchange: the question is repeated.
void CQuotationWithHistory::showPastDay (const juce::var& answer)
{
    const auto quotes = readPastQuotes (answer);
    if (! quotes.has_value())
        return historyQuestion.askAgainLater();
    setEmptyNotice (noDataText);
    model->showPast (*quotes);
    updateVisibleRows();
    updateLinkedPanels();
}

void CQuotationWithHistory::showInLinkedPanels (const juce::String& code)
{
    postOpenStockCommand ({ .sender = getComponentName(), .code = code, .blockPath = getShownBlock(), .time = chosenDay });
}

void CBlockListComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationWithHistory::applyLayoutParams (settings);
    if (tabBar != nullptr)
        tabBar->reportsClicksOnCurrentTab = true;        // after a failure, such a click asks for the list again
    showInitialList();
}

// A click on the current tab does nothing, unless its list couldn't be had: then it's asked for again.
void CBlockListComponent::tabChanged (const TabEvent& tab)
{
    if (! showsBlock (tab.id))
        CQuotationWithHistory::tabChanged (tab);
}

void CBlockListComponent::commandArrived (const ComponentCommand& command)
{
    if (command.is (HubCommand::changeDay))
        showDay (command.getInt64 ("Time"));
    else if (command.is (HubCommand::selectSector))
        selectSector (command.getText ("BlockPath"));
}

// The user has chosen another day, or today again (day 0). Loads the list of sectors with the prices of that day. The
// linked panels, such as the list beside this one, show the members that the selected sector had on that day.
void CBlockListComponent::showDay (int64_t day)
{
    // setBlock may change selectedCode.
    const auto selectedSector = selectedCode;
    chosenDay = day;

    // Loads the same list of sectors for the new day, and selects the same sector in it.
    setBlock (getShownBlock(), selectedSector);
    showInLinkedPanels (selectedSector);
}

// Selects a sector now, or as soon as the list has arrived.
void CBlockListComponent::selectSector (const juce::String& code)
{
    if (code.isEmpty())
        return;
    const bool hasListArrived = model->getRow (0) != nullptr;
    if (hasListArrived)
        return selectStock (code);                       // selects any row by its code, and shows it in the linked panels
    selectWhenListChanges (code);
    showInLinkedPanels (code);
}

void CBlockListComponent::requestHistory (const std::string& blockId, const std::string& date, JsonCallback onAnswer)
{
    pastQuotes::getDynaWithBlockId (blockId, date, changePercentField, std::move (onAnswer));
}

// Shows the selected sector in the linked panels, or empties these panels if there are no sectors.
void CBlockListComponent::updateLinkedPanels()
{
    if (model->getNumRows() == 0)
        showInLinkedPanels ({});
    else if (selectedCode.isNotEmpty())
        showInLinkedPanels (selectedCode);
}

// Prepares this list, which shows the members of a sector. If the sector is known already, its members are listed at
// once. Otherwise, the list waits for a command that names a sector.
void CStarStockComponent::applyLayoutParams (const juce::var& settings)
{
    // Puts the sector into the model's request: the one that was on show when the user left the page, or else the one
    // that the settings name.
    CQuotationWithHistory::applyLayoutParams (settings);
    const bool isSectorKnown = ! model->getRequest().blockId.empty();
    if (isSectorKnown)
        showInitialList();
}

// The user has chosen a sector in another panel. Lists the members of that sector.
void CStarStockComponent::commandArrived (const ComponentCommand& command)
{
    // A page also sends a command when it opens. If the user comes back to the page, the list stays as he left it.
    const bool keepsFormerList = isReopened() && wasSentOnOpeningThisPage (command);
    if (keepsFormerList)
        return;

    // A list of sectors sends stockChosen, like a list of stocks, but with the code of a sector. A chart of sectors
    // sends selectSector, which doesn't name a day.
    if (command.is (HubCommand::stockChosen))
        showMembers (command.getText ("Code"), command.getInt64 ("Time"));
    else if (command.is (HubCommand::selectSector))
        showMembers (command.getText ("BlockPath"), chosenDay);
}

void CStarStockComponent::requestHistory (const std::string& blockId, const std::string& date, JsonCallback onAnswer)
{
    constexpr unsigned first = 1, all = 10000;
    pastQuotes::getStockDynaWithBlockId (blockId, date, changePercentField, std::move (onAnswer), first, all);
}

// Lists the members of a sector with their prices of today (day 0) or of a past day. Without a sector, this list and
// the panels that follow it become empty.
void CStarStockComponent::showMembers (const juce::String& sector, int64_t day)
{
    // If the sector is listed already, or if the code isn't that of a sector, the list stays as it is.
    const bool staysAsItIs = sector.isNotEmpty() && ! isNewSector (sector, day);
    if (staysAsItIs)
        return;
    chosenDay = day;

    // This also selects the first member, which the linked panels then show. Without a sector, they become empty.
    setBlock (sector);
    if (sector.isEmpty())
        showInLinkedPanels ({});
}

bool CStarStockComponent::isNewSector (const juce::String& code, int64_t day)
{
    const bool isOnShow = day == chosenDay && showsBlock (code);
    return ! isOnShow && model->getSecurity (code.toStdString()).isIndex();
}
