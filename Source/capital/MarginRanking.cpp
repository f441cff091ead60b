#include "capital/MarginRanking.h"

#include <cmath>

#include "QZ_Common/Json.h"
#include "QZ_Common/TradeCalendar.h"
#include "RankList/Blocks.h"
#include "RankList/ColumnTitles.h"
#include "constants/Blocks.h"

namespace
{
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

void CMarginTradingData::request (const stMarginTradingType& wanted)
{
    asked = wanted;
    figures.clear();
    question.ask ([wanted] (JsonCallback callback)       // sorted here: each order needs the same figures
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

void CMarginTradingData::read (const juce::var& answer)
{
    if (readInt (answer, "code", -1) != 0)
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
      // When the pool that is made of these figures changes, they have changed, too. The list stays scrolled as it is.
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

void CMarginTradingViewBase::showAll (const juce::String& blockId, const juce::String& sectorList)
{
    found.clear();
    ask (sectorList.isEmpty() ? stMarginTradingType { blockId } : stMarginTradingType { sectorList, blockId });
}

void CMarginTradingViewBase::showFound (const std::vector<std::string>& codes, const juce::String& list)
{
    found = codes;
    if (data.getRequest() != stMarginTradingType { list } || ! data.hasFigures())
        return ask ({ list });
    resetToTop();
    showRanking();
}

void CMarginTradingViewBase::showRanking()
{
    auto codes = data.getCodes();
    if (! found.empty())
    {
        std::erase_if (codes, [this] (const auto& code) { return std::ranges::find (found, code) == found.end(); });
        if (codes.empty() && onNothingFound)
            return onNothingFound();
    }
    const auto& ranked = data.getRequest();
    takeOrderFromBlock (ranked.memberBlock.isEmpty() && isSectorListBlock (ranked.blockId) ? ranked.blockId : juce::String());
    refreshResultStocks (codes);
}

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
        if (column.key == "XianJia" || column.key == "ZhangFu%")                 // prices don't rank what is bought on margin
            column.flags &= ~TableColumns::sortable;
}

void CMarginTradingViewBase::reloadData()
{
    RankingView::reloadData();
    refresh();
}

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
                   { .sectors = 32, .stocks = 33 })
{
    searchBar.onStockChosen = [this] (const v1::ObjInfo& item) { search (juce::String (item.code), false); };
    searchBar.onEmptied = searchBar.onCleared = searchBar.onReset = [this] { showBlock (getBlock()); };
    addAndMakeVisible (searchBar);
}

void CMarginFinancingComponent::showTab (const juce::String& block)
{
    searchBar.showText ({});
    showBlock (block);
}

void CMarginFinancingComponent::applyLayoutParams (const juce::var& settings)
{
    RankingPage::applyLayoutParams (settings);
    const auto state = isMainModule ? getStateToRestore() : juce::var();
    auto block = getBlock();
    if (const auto tab = state["tab_id"].toString(); blockIdOfListKey (tab).isNotEmpty())
    {
        block = blockIdOfListKey (tab);
        const bool both = isSectorListBlock (block);
        if (const int field = readInt (state, "block_sort_id"); field != 0)
            (both ? getSectors() : getStocks()).setSortField (field);
        if (const int field = readInt (state, "stock_sort_id"); field != 0 && both)
            getStocks().setSortField (field);
    }
    restoreListStates (state);
    selectTab (block);
    showBlock (block);
}

juce::var CMarginFinancingComponent::getPageState() const
{
    const int ofStocks = getStocks().getModel().getBlock().sortField;
    return withListStates ({ { "tab_id", listKeyOfBlockId (getBlock()) },
                             { "block_sort_id", showsSectors() ? getSectors().getModel().getBlock().sortField : ofStocks },
                             { "stock_sort_id", showsSectors() ? ofStocks : 0 } });
}
