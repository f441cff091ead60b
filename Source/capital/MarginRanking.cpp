#include "capital/MarginRanking.h"

#include <cmath>

#include "QZ_Common/Json.h"
#include "QZ_Common/TradeCalendar.h"
#include "RankList/Blocks.h"
#include "RankList/ColumnTitles.h"
#include "constants/Blocks.h"

namespace
{
// Sets of columns, as constants/Columns.h lists them.
constexpr int sectorColumns = 32, stockColumns = 33;

// Where a column's figure stands among the figures of a share. Other columns than those about margin trading have none.
std::optional<size_t> placeOf (int fieldId)
{
    const auto* row = std::ranges::find (MarginSortFieldNames, fieldId, &stMarginSortField::fieldId);
    return row != std::end (MarginSortFieldNames) ? std::optional ((size_t) (row - std::begin (MarginSortFieldNames))) : std::nullopt;
}
}

CMarginTradingData::CMarginTradingData (std::function<void()> onChanged, std::function<void()> onFailure)
    : changed (std::move (onChanged)),
      question ([this] (const juce::var& answer) { read (answer); }, std::move (onFailure))
{
}

// Asks for the margin trading figures of a block's members. The order of the answer doesn't matter, as the list sorts them itself.
void CMarginTradingData::request (const stMarginTradingType& wanted)
{
    asked = wanted;
    figures.clear();
    question.ask ([wanted] (JsonCallback callback)
    {
        dvex::getMarginTradingRanking (wanted.blockId.toStdString(), wanted.memberBlock.toStdString(),
                                       MarginSortFieldNames[0].name.toStdString(), true, std::move (callback));
    });
}

void CMarginTradingData::forget()
{
    asked = {};
    figures.clear();
    question.cancel();
}

// The exchange has answered with the figures of each share or sector. Those that are missing become NaN.
void CMarginTradingData::read (const juce::var& answer)
{
    if (readInt (answer, "code", -1) != 0)               // an error
        return question.askAgainLater();
    figures.clear();
    std::array<juce::Identifier, numFigures> keys;
    std::ranges::transform (MarginSortFieldNames, keys.begin(), [] (const auto& field) { return juce::Identifier (juce::String (field.name)); });
    for (const auto& element : readElements (answer, "data"))
        if (const auto code = readText (element, "marketCode"); code.isNotEmpty())
            std::ranges::transform (keys, figures[code.toStdString()].begin(),
                                    [&] (const auto& key) { return readDouble (element, key, std::nan ("")); });
    changed();
}

std::vector<std::string> CMarginTradingData::getCodes() const
{
    std::vector<std::string> codes;
    for (const auto& entry : figures)
        codes.push_back (entry.first);
    return codes;
}

std::optional<double> CMarginTradingData::findFigure (const std::string& code, int fieldId) const
{
    const auto place = placeOf (fieldId);
    const auto record = figures.find (code);
    if (! place || record == figures.end() || std::isnan (record->second[*place]))
        return std::nullopt;
    return record->second[*place];
}

//======================================================================================================================
CMarginTradingViewBase::CMarginTradingViewBase (const PanelContext& context)
    : RankingView (context),
      data ([this]
            {
                loading.stopLoading();
                showRanking();
                updateVisibleRows();
            },
            [this] { loading.stopLoading(); }),
      // The exchange makes a pool of shares from these figures. When the pool changes, the figures have changed, so they are asked for again.
      poolNews (poolStampFeed().keepCallback ([this] (const std::string& json, const std::string&)
      {
          if (parseNode (json).path.contains ("LrclStockPool"))
              refresh();
      })),
      renewals (poolStampFeed().renewed.keep ([this] { refresh(); })),
      newDay (TradeCalendar_Mgr::getInstance()->dayBegan.keep ([this]
      {
          data.clear();
          updateVisibleRows();
      }))
{
    showFailuresOf (data.getQuestion());
    model->valueProvider = [this] (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& item)
    {
        const auto figure = data.findFigure (code, fieldOfColumn (columnKey));
        if (figure)
            item.texts = { juce::String (*figure, 2) };  // without decimals, the toolkit keeps six digits
        return figure.has_value();
    };
    addChildComponent (loading);
}

// Empties the list, and asks for the figures by which it will be ranked. Without a block it stays empty.
void CMarginTradingViewBase::ask (const stMarginTradingType& wanted)
{
    if (wanted.blockId.isEmpty())
    {
        data.forget();
        loading.stopLoading();
    }
    else
    {
        data.request (wanted);
        loading.startLoading();
    }
    awaitBlock (wanted.memberBlock.isNotEmpty() ? wanted.memberBlock : wanted.blockId);
}

// Ranks all members of a block. If it is a sector that the user has chosen in a list, sectorList is that list.
void CMarginTradingViewBase::showAll (const juce::String& blockId, const juce::String& sectorList)
{
    searchResult.clear();
    ask (sectorList.isEmpty() ? stMarginTradingType { blockId } : stMarginTradingType { sectorList, blockId });
}

// Shows only what a search has found: these shares or sectors, which are members of the list.
void CMarginTradingViewBase::showFound (const std::vector<std::string>& codes, const juce::String& list)
{
    searchResult = codes;
    const bool hasFiguresOfList = data.getRequest() == stMarginTradingType { list } && data.hasFigures();
    if (! hasFiguresOfList)
        return ask ({ list });
    resetToTop();
    showRanking();
}

// Shows everything that has margin trading figures. During a search, only what was searched for.
void CMarginTradingViewBase::showRanking()
{
    auto codes = data.getCodes();
    if (! searchResult.empty())
    {
        std::erase_if (codes, [this] (const auto& code) { return std::ranges::find (searchResult, code) == searchResult.end(); });
        if (codes.empty() && onNothingFound)
            return onNothingFound();
    }
    const auto& ranked = data.getRequest();
    const bool ranksSectors = ranked.memberBlock.isEmpty() && isSectorListBlock (ranked.blockId);
    takeOrderFromBlock (ranksSectors ? ranked.blockId : juce::String());
    refreshResultStocks (codes);
}

// The user has clicked the title of a column. If its figures haven't come yet, the rows get their new order later.
void CMarginTradingViewBase::sortByColumn (int columnId, bool descending)
{
    auto next = model->getBlock();
    next.sortField = getColumnFieldId (columnId);
    next.descending = descending;
    if (next.sortField == 0)
        return;
    model->prepareRequest (next);
    if (data.hasFigures())
        showRanking();
    if (hasFailed())
        refresh();
}

void CMarginTradingViewBase::prepareTitles (std::vector<stTableColumn>& columns)
{
    RankingView::prepareTitles (columns);
    for (auto& column : columns)
        if (column.key == "XianJia" || column.key == "ZhangFu%")                 // price and change: this list is ranked by margin trading only
            column.flags &= ~TableColumns::sortable;
}

void CMarginTradingViewBase::reloadData()
{
    RankingView::reloadData();
    refresh();
}

// Asks for newer figures. Those on show stay until the answer comes.
void CMarginTradingViewBase::refresh()
{
    if (data.getRequest().blockId.isEmpty())
        return;
    data.refresh();
    if (! data.hasFigures())
        loading.startLoading();
}

void CMarginTradingViewBase::resized()
{
    RankingView::resized();
    loading.setBounds (getTable().getBounds().withTrimmedTop (26));                             // below the titles
}

//======================================================================================================================
CMarginFinancingComponent::CMarginFinancingComponent (const PanelContext& context)
    : RankingPage (context, [] (const PanelContext& inner) { return std::make_unique<CMarginTradingViewBase> (inner); },
                   { .sectors = sectorColumns, .stocks = stockColumns })
{
    searchBar.onStockChosen = [this] (const v1::ObjInfo& item) { search (juce::String (item.code), SearchIn::currentTab); };
    searchBar.onEmptied = searchBar.onCleared = searchBar.onReset = [this] { showBlock (getBlock()); };
    addAndMakeVisible (searchBar);
}

// The user has clicked a tab, which ends a search.
void CMarginFinancingComponent::showTab (const juce::String& block)
{
    searchBar.showText ({});
    showBlock (block);
}

// Shows the tab that the user left on this page, with its lists sorted as they were.
void CMarginFinancingComponent::applyLayoutParams (const juce::var& settings)
{
    RankingPage::applyLayoutParams (settings);
    const auto state = isMainModule ? getStateToRestore() : juce::var();
    auto block = getBlock();
    if (const auto tab = state["tab_id"].toString(); blockIdOfListKey (tab).isNotEmpty())
    {
        block = blockIdOfListKey (tab);
        const bool hasSectors = isSectorListBlock (block);                       // above the list of shares
        const int fieldOfFirstList = readInt (state, "block_sort_id"), fieldOfSecondList = readInt (state, "stock_sort_id");
        if (fieldOfFirstList != 0)
            (hasSectors ? getSectors() : getStocks()).setSortField (fieldOfFirstList);
        if (fieldOfSecondList != 0 && hasSectors)
            getStocks().setSortField (fieldOfSecondList);
    }
    restoreListStates (state);
    selectTab (block);
    showBlock (block);
}

// What the page needs in order to look the same when the user comes back: its tab, and the column by which each list is sorted.
juce::var CMarginFinancingComponent::getPageState() const
{
    const int sortFieldOfStocks = getStocks().getModel().getBlock().sortField;
    return withListStates ({ { "tab_id", listKeyOfBlockId (getBlock()) },
                             { "block_sort_id", showsSectors() ? getSectors().getModel().getBlock().sortField : sortFieldOfStocks },
                             { "stock_sort_id", showsSectors() ? sortFieldOfStocks : 0 } });
}
