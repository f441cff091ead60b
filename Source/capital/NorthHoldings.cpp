#include "capital/NorthHoldings.h"

#include <dvex/bxzj.h>
#include <dvex/moneyflow.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/TradeCalendar.h"

// A list of shares that shows how much of each is held by foreign investors. They are called "northbound", as their
// money goes north from Hong Kong to mainland China.
CNWardFund_TableView::CNWardFund_TableView (const PanelContext& context)
    : CQuotationViewBase (context),
      holdingsQuestion ([this] (const juce::var& answer) { holdingsArrived (answer); }, [this] { holdingsFailed(); }),
      updateTimeQuestion ([this] (const juce::var& answer) { showUpdateTime (answer); })
{
    // If the exchange can't tell what foreign investors hold, the list says so.
    showFailuresOf (holdingsQuestion);

    // The list itself knows only prices and the like. fillCell() adds what is held.
    model->valueProvider = std::bind_front (&CNWardFund_TableView::fillCell, this);

    // The feed only reports that the exchange has new figures. requestFigures() then asks for the figures themselves.
    updateSubscription = northboundUpdateFeed().subscribe ([this] (const std::string&, const std::string&) { requestFigures(); });

    // While the connection was lost, a report may have been missed. So the list asks as soon as the connection is back.
    reconnectionSubscription = northboundUpdateFeed().resumed.subscribe ([this] { requestFigures(); });

    // A new day begins without holdings. The exchange will report when it has new ones.
    newDaySubscription = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this] { holdings.clear(); updateVisibleRows(); });
}

void CNWardFund_TableView::showUpdateTime (const juce::var& answer)
{
    if (answer.isObject())
        setCaption (readText (answer, "date") + " " + readText (answer, "time") + "更新"_s);
}

// Writes what is held of a share into a cell of its row. Returns false if this isn't known.
bool CNWardFund_TableView::fillCell (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& cell) const
{
    const juce::Identifier key { juce::String (columnKey) };
    const auto share = holdings.find (code);
    if (share == holdings.end() || ! share->second.hasProperty (key))
        return false;
    cell.texts = { readText (share->second, key) };
    return true;
}

// Asks what foreign investors hold, and when these figures were updated.
void CNWardFund_TableView::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);
    constexpr bool ascending = false;                    // The answer comes in the order of purchases, which doesn't matter here.
    holdingsQuestion.ask ([] (JsonCallback onAnswer) { dvex::getNorthboundRanking ("net_buy_vol", ascending, std::move (onAnswer)); });
    updateTimeQuestion.ask (northboundFunds::getUpdate);
}

void CNWardFund_TableView::reloadData()
{
    CQuotationViewBase::reloadData();
    requestFigures();
}

void CNWardFund_TableView::requestFigures()
{
    holdingsQuestion.askAgain();
    updateTimeQuestion.askAgain();
}

// The exchange has answered what foreign investors hold of each share. The table shows it.
void CNWardFund_TableView::holdingsArrived (const juce::var& answer)
{
    if (! answer["data"].isArray())
        return holdingsQuestion.askAgainLater();
    holdings.clear();
    for (const auto& row : readElements (answer, "data"))
        holdings[readText (row, "stock_code").toStdString()] = row;
    if (areSharesListed)
        refreshProvidedValues();
    else
        listShares();
}

// If the exchange doesn't answer, the table lists the shares all the same.
void CNWardFund_TableView::holdingsFailed()
{
    if (! areSharesListed)
        listShares();
}

void CNWardFund_TableView::listShares() { areSharesListed = true; showInitialList(); }
