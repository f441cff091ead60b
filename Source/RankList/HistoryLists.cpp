#include "RankList/HistoryLists.h"

#include <dvex/hisdyna.h>

#include "QZ_Common/Json.h"
#include "RankList/Blocks.h"
#include "RankList/PastQuotes.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Calendar.h"
#include "widgets/TabBars.h"

namespace
{
const auto noDataText = "没有您所需要的数据"_s;
}

void CQuotationWithHistory::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);
    setPastDay (readInt64 (listStateToRestore, "Day"));
}

juce::var CQuotationWithHistory::getPageState() const
{
    const auto state = CQuotationViewBase::getPageState();
    if (auto* list = state["List"].getDynamicObject())
        list->setProperty ("Day", static_cast<juce::int64> (pastDay));
    return state;
}

// Chooses the day for the next setBlock. An answer that is on its way belongs to the former day, and is ignored.
void CQuotationWithHistory::setPastDay (int64_t time)
{
    if (std::exchange (pastDay, time) != time)
        question.cancel();
}

// Lists the members of a block with live quotes, or as they were on the chosen past day.
void CQuotationWithHistory::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    question.cancel();
    setEmptyNotice (isLive() ? noDataText : juce::String());                     // of a past day, only the answer tells whether there is data
    if (isLive())
        return CQuotationViewBase::setBlock (blockId, codeToSelect, rowToSelect);

    auto next = model->getRequest();
    next.blockId = toBlockId (blockId).toStdString();
    CQuotationViewBase::setBlock ({}, codeToSelect, rowToSelect);                // empty until the answer is here
    model->prepareRequest (next);
    askForPastDay();
}

// Rows of a past day are sorted here. The market data library would send those of today in their new order.
void CQuotationWithHistory::sortByColumn (int columnId, bool descending)
{
    if (isLive())
        return CQuotationViewBase::sortByColumn (columnId, descending);
    if (const int field = getColumnFieldId (columnId); field != 0)
        model->sortRows (field, descending);
}

void CQuotationWithHistory::reloadData()
{
    CQuotationViewBase::reloadData();
    if (! isLive() && ! question.isAnswered())
        askForPastDay();
}

void CQuotationWithHistory::askForPastDay()
{
    if (model->getRequest().blockId.empty())
        return question.cancel();
    const auto date = toText (toDay (pastDay)).toStdString();
    question.ask ([this, blockId = model->getRequest().blockId, date] (JsonCallback answer) { requestHistory (blockId, date, std::move (answer)); });
}

// The quotes of the past day have arrived. An answer without quotes tells of an error at the exchange: the question is repeated.
void CQuotationWithHistory::showPastDay (const juce::var& answer)
{
    const auto quotes = readPastQuotes (answer);
    if (! quotes.has_value())
        return question.askAgainLater();
    setEmptyNotice (noDataText);
    model->showPast (*quotes);
    updateVisibleRows();
    updateLinkedPanels();
}

void CQuotationWithHistory::showInLinkedPanels (const juce::String& code)
{
    postOpenStockCommand ({ .sender = getComponentName(), .code = code, .blockPath = juce::String (model->getRequest().blockId), .time = pastDay });
}

//======================================================================================================================
CBlockListComponent::CBlockListComponent (const PanelContext& context) : CQuotationWithHistory (context) {}

void CBlockListComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationWithHistory::applyLayoutParams (settings);
    if (tabBar != nullptr)
        tabBar->reportsClicksOnCurrentTab = true;        // so that the user can ask again after a failure
    showInitialBlock();
}

// A click on the current tab does nothing, unless its list couldn't be had: then it's asked for again.
void CBlockListComponent::tabChanged (const TabEvent& tab)
{
    if (! showsBlock (tab.id))
        CQuotationWithHistory::tabChanged (tab);
}

// The page tells this list of sectors that the user has chosen another day, or a sector elsewhere on the page.
void CBlockListComponent::commandArrived (const ComponentCommand& command)
{
    if (command.is (HubCommand::changeDay))
    {
        const auto sectorOnShow = selectedCode;
        setPastDay (command.getInt64 ("Time"));
        setBlock (juce::String (model->getRequest().blockId), sectorOnShow);
        showInLinkedPanels (sectorOnShow);               // its members follow to the other day
    }
    else if (const auto sector = command.getText ("BlockPath"); command.is (HubCommand::selectSector) && sector.isNotEmpty())
    {
        const bool areRowsThere = model->getRow (0) != nullptr;
        if (areRowsThere)
            return selectStock (sector);
        resetToTop (sector);                             // selects it once the rows are there
        showInLinkedPanels (sector);
    }
}

void CBlockListComponent::requestHistory (const std::string& blockId, const std::string& date, JsonCallback answer)
{
    pastQuotes::getDynaWithBlockId (blockId, date, changePercentField, std::move (answer));
}

// The sectors of a past day are listed: the linked panels show the selected one as it was then, or nothing if there is no sector.
void CBlockListComponent::updateLinkedPanels()
{
    if (model->getNumRows() == 0)
        showInLinkedPanels ({});
    else if (selectedCode.isNotEmpty())
        showInLinkedPanels (selectedCode);
}

//======================================================================================================================
void CStarStockComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationWithHistory::applyLayoutParams (settings);
    if (! model->getRequest().blockId.empty())
        showInitialBlock();
}

// Another panel has chosen a sector: its members are listed.
void CStarStockComponent::commandArrived (const ComponentCommand& command)
{
    const bool isAsUserLeftIt = isReopened() && isFromOpeningPage (command);     // the page would name the same sector, but no past day
    if (isAsUserLeftIt)
        return;
    if (command.is (HubCommand::stockChosen))
        showMembers (command.getText ("Code"), command.getInt64 ("Time"));
    else if (command.is (HubCommand::selectSector))
        showMembers (command.getText ("BlockPath"), pastDay);
}

void CStarStockComponent::requestHistory (const std::string& blockId, const std::string& date, JsonCallback answer)
{
    constexpr unsigned first = 1, all = 10000;
    pastQuotes::getStockDynaWithBlockId (blockId, date, changePercentField, std::move (answer), first, all);
}

// Lists the members of a sector, live (day 0) or on a past day. Without a sector, this list and the panels linked to it become empty.
void CStarStockComponent::showMembers (const juce::String& code, int64_t day)
{
    const bool isOnShow = day == pastDay && showsBlock (code);                   // false after a failure: it's asked for again
    const bool isSector = code.isNotEmpty() && model->getSecurity (code.toStdString()).isIndex();
    if (code.isNotEmpty() && (isOnShow || ! isSector))
        return;
    setPastDay (day);
    setBlock (code);
    if (code.isEmpty())
        showInLinkedPanels ({});
}
