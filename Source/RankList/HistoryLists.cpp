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
const auto noData = "没有您所需要的数据"_s;
}

void CQuotationWithHistory::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);
    setDay (readInt64 (listStateToRestore, "Day"));
}

juce::var CQuotationWithHistory::getPageState() const
{
    const auto state = CQuotationViewBase::getPageState();
    if (auto* list = state["List"].getDynamicObject())
        list->setProperty ("Day", static_cast<juce::int64> (day));
    return state;
}

void CQuotationWithHistory::setDay (int64_t time)
{
    if (std::exchange (day, time) != time)
        question.cancel();                               // an answer on its way is of the other day
}

void CQuotationWithHistory::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    question.cancel();
    setEmptyNotice (day == 0 ? noData : juce::String()); // of a past day, only the answer tells whether there is data
    if (day == 0)
        return CQuotationViewBase::setBlock (blockId, codeToSelect, rowToSelect);

    auto next = model->getBlock();
    next.blockId = findBlockId (blockId).toStdString();
    CQuotationViewBase::setBlock ({}, codeToSelect, rowToSelect);                // empty until the answer is here
    model->prepareRequest (next);
    askForDay();
}

// Also before the day's rows are there: then the model would ask for those of today.
void CQuotationWithHistory::sortByColumn (int columnId, bool descending)
{
    if (const int field = getColumnFieldId (columnId); day != 0 && field != 0)
        model->sortRows (field, descending);
    else
        CQuotationViewBase::sortByColumn (columnId, descending);
}

void CQuotationWithHistory::reloadData()
{
    CQuotationViewBase::reloadData();
    if (day != 0 && ! question.isAnswered())
        askForDay();
}

void CQuotationWithHistory::askForDay()
{
    if (model->getBlock().blockId.empty())
        return question.cancel();
    const auto date = toText (toDay (day)).toStdString();
    question.ask ([this, blockId = model->getBlock().blockId, date] (JsonCallback answer) { requestHistory (blockId, date, std::move (answer)); });
}

void CQuotationWithHistory::showDay (const juce::var& answer)
{
    const auto quotes = readPastQuotes (answer);
    if (! quotes.has_value())
        return question.askAgainLater();
    setEmptyNotice (noData);
    model->showPast (*quotes);
    updateVisibleRows();
    historyShown();
}

void CQuotationWithHistory::showInLinkedPanels (const juce::String& code)
{
    postOpenStockCommand ({ .sender = getComponentName(), .code = code, .blockPath = juce::String (model->getBlock().blockId), .time = day });
}

//======================================================================================================================
CBlockListComponent::CBlockListComponent (const PanelContext& context) : CQuotationWithHistory (context) {}

void CBlockListComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationWithHistory::applyLayoutParams (settings);
    if (tabBar != nullptr)
        tabBar->reportsClicksOnCurrentTab = true;
    showInitialBlock();
}

// A click on the marked tab only asks again what failed.
void CBlockListComponent::tabChanged (const TabEvent& tab)
{
    if (! showsBlock (tab.id))
        CQuotationWithHistory::tabChanged (tab);
}

void CBlockListComponent::commandArrived (const ComponentCommand& command)
{
    if (command.getFunctionNo() == HubCommand::changeDay)
    {
        const auto chosen = selectedCode;                // the sector stays chosen, and its members follow to the other day
        setDay (command.getInt64 ("Time"));
        setBlock (juce::String (model->getBlock().blockId), chosen);
        showInLinkedPanels (chosen);
    }
    else if (const auto sector = command.getText ("BlockPath"); command.getFunctionNo() == HubCommand::selectSector && sector.isNotEmpty())
    {
        if (model->getRow (0) != nullptr)
            return selectStock (sector);
        resetToTop (sector);                             // marked once the rows are there
        showInLinkedPanels (sector);
    }
}

void CBlockListComponent::requestHistory (const std::string& blockId, const std::string& date, JsonCallback answer)
{
    pastQuotes::getDynaWithBlockId (blockId, date, changePercentField, std::move (answer));
}

// Without a row the linked panels are emptied.
void CBlockListComponent::historyShown()
{
    if (model->getNumRows() == 0 || selectedCode.isNotEmpty())
        showInLinkedPanels (model->getNumRows() == 0 ? juce::String() : selectedCode);
}

//======================================================================================================================
void CStarStockComponent::applyLayoutParams (const juce::var& settings)
{
    CQuotationWithHistory::applyLayoutParams (settings);
    if (! model->getBlock().blockId.empty())
        showInitialBlock();
}

void CStarStockComponent::commandArrived (const ComponentCommand& command)
{
    if (isReopened() && command.getSender().isEmpty())
        return;                                          // the page that comes back tells its last code again, but without the sector's day
    if (command.getFunctionNo() == HubCommand::stockChosen)
        showMembers (command.getText ("Code"), command.getInt64 ("Time"));
    else if (command.getFunctionNo() == HubCommand::selectSector)
        showMembers (command.getText ("BlockPath"), day);
}

void CStarStockComponent::requestHistory (const std::string& blockId, const std::string& date, JsonCallback answer)
{
    constexpr unsigned first = 1, all = 10000;
    pastQuotes::getStockDynaWithBlockId (blockId, date, changePercentField, std::move (answer), first, all);
}

void CStarStockComponent::showMembers (const juce::String& code, int64_t time)
{
    // The sector on show may be named once more: the list stays as it is, unless it has to be asked for again.
    const bool isShown = time == day && showsBlock (code);
    if (code.isNotEmpty() && (isShown || ! model->getSecurity (code.toStdString()).isIndex()))
        return;
    setDay (time);
    setBlock (code);
    if (code.isEmpty())
        showInLinkedPanels ({});                              // no sector, no share: the panel below is empty, too
}
