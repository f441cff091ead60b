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

// The user leaves the page. Tells how its list looks, so that he finds it like this when he comes back. This list can
// also show the prices of a past day, so the day belongs to it.
juce::var CQuotationWithHistory::getPageState() const
{
    const auto state = CQuotationViewBase::getPageState();

    // `list` is a part of `state`, which thereby gets the day, too. It is null if there is nothing to keep.
    if (auto* list = state["List"].getDynamicObject())
        list->setProperty ("Day", static_cast<juce::int64> (chosenDay));
    return state;
}

// Lists the members of a block, such as a sector, with their prices of today (isLive), or of the past day that the
// user has chosen. When they have arrived, the security codeToSelect is selected, or else the row rowToSelect.
void CQuotationWithHistory::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    // If an answer for the former block or day is still on its way, it is ignored.
    historyQuestion.cancel();

    // While a past day loads, the empty list must not say that there is no data.
    setEmptyNotice (isLive() ? noDataText : juce::String());
    if (isLive())
        return CQuotationViewBase::setBlock (blockId, codeToSelect, rowToSelect);

    // The list stays empty until the answer for the past day arrives.
    resetToTop (codeToSelect, rowToSelect);
    model->reset();
    refreshRows();
    model->setRequestedBlock (toBlockId (blockId).toStdString());
    askForPastDay();
}

// Sorts the list by a column. The market data library only sorts by the prices of today, so the rows of a past day are
// sorted by the program itself.
void CQuotationWithHistory::sortByColumn (int columnId, bool descending)
{
    if (isLive())
        return CQuotationViewBase::sortByColumn (columnId, descending);

    // Some columns have no field by which the list could be sorted.
    const int field = getColumnFieldId (columnId);
    if (field != 0)
        model->sortRows (field, descending);
}

// The connection to the exchange is back, or another day has begun. The list is brought up to date.
void CQuotationWithHistory::reloadData()
{
    CQuotationViewBase::reloadData();

    // Instead of live prices, the list may show those of a past day. They never change, so they are only requested
    // again if they haven't arrived yet.
    if (! isLive() && ! historyQuestion.isAnswered())
        askForPastDay();
}

// The user has chosen a past day for a list, such as that of an industry's shares. The market data library is asked for
// the quotes of that day: the prices, how much was traded and so on.
void CQuotationWithHistory::askForPastDay()
{
    const auto blockId = model->getRequest().blockId;
    const auto date = toText (toDay (chosenDay)).toStdString();
    if (blockId.empty())
        return;

    // historyQuestion keeps this function, to call it again if the library has failed to answer.
    historyQuestion.ask ([this, blockId, date] (JsonCallback onAnswer) { requestHistory (blockId, date, std::move (onAnswer)); });
}

// The user wants to see the list as it was on a past day. The answer with the quotes of that day has arrived: the
// prices and other figures of all rows.
void CQuotationWithHistory::showPastDay (const juce::var& answer)
{
    // An answer without quotes reports an error. The same question is asked again after a pause.
    const auto quotes = readPastQuotes (answer);
    if (! quotes.has_value())
        return historyQuestion.askAgainLater();

    // If the list stays empty, it says from now on that there is no data. It didn't while the answer was on its way.
    setEmptyNotice (noDataText);
    model->showPast (*quotes);
    updateVisibleRows();

    // Other panels of the page may show more about the selected row.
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

// Selects a sector, such as an industry, in a list of sectors. The panels that are linked to the list show what belongs
// to the sector, such as its shares.
void CBlockListComponent::selectSector (const juce::String& code)
{
    if (code.isEmpty())
        return;

    // selectStock selects any row by its code, and also informs the linked panels.
    const bool hasListArrived = model->getRow (0) != nullptr;
    if (hasListArrived)
        return selectStock (code);

    // The linked panels needn't wait for the list.
    selectWhenListChanges (code);
    showInLinkedPanels (code);
}

void CBlockListComponent::requestHistory (const std::string& blockId, const std::string& date, JsonCallback onAnswer)
{
    pastQuotes::getDynaWithBlockId (blockId, date, changePercentField, std::move (onAnswer));
}

// Shows the selected row in other panels of the page. The rows of this list are sectors: groups of shares, such as
// those of an industry. Another panel may list the shares of the selected one, for instance.
void CBlockListComponent::updateLinkedPanels()
{
    // Without sectors, these panels become empty. While no sector is selected, they stay as they are.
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
