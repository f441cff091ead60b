#include "capital/NorthHoldings.h"

#include <dvex/bxzj.h>
#include <dvex/moneyflow.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/TradeCalendar.h"

CNWardFund_TableView::CNWardFund_TableView (const PanelContext& context)
    : CQuotationViewBase (context),
      holdingsQuestion ([this] (const juce::var& answer) { holdingsArrived (answer); },
                        [this] { showList(); }),         // after a failure, the shares are listed without their holdings
      updateTimeQuestion ([this] (const juce::var& answer)
      {
          if (answer.isObject())
              setCaption (readText (answer, "date") + " " + readText (answer, "time") + "更新"_s);
      })
{
    showFailuresOf (holdingsQuestion);
    model->valueProvider = [this] (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& item)
    {
        const auto row = holdings.find (code);
        const juce::Identifier key { juce::String (columnKey) };
        if (row == holdings.end() || ! row->second.hasProperty (key))
            return false;
        item.texts = { readText (row->second, key) };
        return true;
    };
    news = northboundUpdateFeed().subscribe ([this] (const std::string&, const std::string&) { askAgain(); });
    resumptions = northboundUpdateFeed().resumed.subscribe ([this] { askAgain(); });
    newDay = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this]
    {
        holdings.clear();
        updateVisibleRows();
    });
}

void CNWardFund_TableView::applyLayoutParams (const juce::var& settings)
{
    CQuotationViewBase::applyLayoutParams (settings);
    holdingsQuestion.ask ([] (JsonCallback answer) { dvex::getNorthboundRanking ("net_buy_vol", false, std::move (answer)); });
    updateTimeQuestion.ask (northboundFunds::getUpdate);
}

void CNWardFund_TableView::reloadData()
{
    CQuotationViewBase::reloadData();
    askAgain();
}

void CNWardFund_TableView::askAgain()
{
    holdingsQuestion.askAgain();
    updateTimeQuestion.askAgain();
}

// The exchange has answered with what northbound investors hold of each share.
void CNWardFund_TableView::holdingsArrived (const juce::var& answer)
{
    if (! answer["data"].isArray())
        return holdingsQuestion.askAgainLater();
    holdings.clear();
    for (const auto& row : readElements (answer, "data"))
        holdings[readText (row, "stock_code").toStdString()] = row;
    if (isListed)
        refreshProvidedValues();
    showList();
}

// Called when the holdings have come, by which the list is sorted. If they can't be had, the shares are listed without them.
void CNWardFund_TableView::showList()
{
    if (isListed)
        return;
    isListed = true;
    showInitialBlock();
}
