#include "capital/FundFlowRanking.h"

#include <boost/date_time/gregorian/gregorian.hpp>
#include <dvex/lookups.h>

#include "QZ_Common/Json.h"
#include "RankList/Blocks.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int todayField = 1000, periodField = 1004;                             // the main force's net inflow today, and in the chosen days
constexpr int sectorColumns = 13, stockColumns = 14;                             // sets of columns, as constants/Columns.h lists them
constexpr auto periodKey = "JieduanZiJiLiJingE";

// Reads a day like 20240510. Any other text gives a day that isn't set.
Day dayOf (const juce::String& text)
{
    try
    {
        return text.length() == 8 ? boost::gregorian::from_undelimited_string (text.toStdString()) : Day();
    }
    catch (const std::exception&)
    {
        return {};
    }
}

juce::String textOf (Day day) { return isSet (day) ? juce::String (boost::gregorian::to_iso_string (day)) : juce::String(); }
}

//======================================================================================================================
CFundFlowData::CFundFlowData (std::function<void()> onChanged)
    : changed (std::move (onChanged)), question ([this] (const juce::var& answer) { read (answer); })
{
}

// Asks how much money the main force put into each share or sector in these days.
void CFundFlowData::request (const FlowPeriod& period, dvex::SecType type)
{
    question.ask ([period, type] (JsonCallback callback)
    {
        dvex::QZdata_getFundFlow (period.start.toStdString(), period.end.toStdString(), type, std::move (callback));
    });
}

void CFundFlowData::clear()
{
    question.cancel();
    netByCode.clear();
}

// Asks again at once if no answer has come so far.
void CFundFlowData::retry()
{
    if (! question.isAnswered())
        question.askAgain();
}

// The exchange has answered with the net inflow of each share or sector.
void CFundFlowData::read (const juce::var& answer)
{
    if (! answer["data"].isObject())
        return question.askAgainLater();
    netByCode.clear();
    for (const auto* key : { "share_huge_net_set", "sector_huge_net_set" })      // an answer has one of the two
        for (const auto& element : readElements (answer["data"], key))
            netByCode[readText (element, "seccode").toStdString()] = readDouble (element, "hugenet");
    changed();
}

std::optional<double> CFundFlowData::findAmount (const std::string& code) const
{
    const auto found = netByCode.find (code);
    return found != netByCode.end() ? std::optional (found->second) : std::nullopt;
}

//======================================================================================================================
CFundFlowView::CFundFlowView (const PanelContext& context, dvex::SecType secType)
    : RankingView (context), type (secType), flows ([this] { amountsArrived(); })
{
    showFailuresOf (flows.getQuestion());
    model->valueProvider = [this] (const std::string& code, const std::string& columnKey, quote_data::stUserDefineItem& item)
    {
        const auto amount = columnKey == periodKey ? flows.findAmount (code) : std::nullopt;
        if (amount)
            item.texts = { juce::String (*amount, 2) };  // without decimals, the toolkit keeps six digits
        return amount.has_value();
    };
}

bool CFundFlowView::isRankedByPeriod() const { return model->getBlock().sortField == periodField; }

// Ranks by the money that flowed in these days, and shows it in a column of its own.
// Without days, that column goes, and a list that was ranked by it is ranked by today's amounts.
void CFundFlowView::setPeriod (const FlowPeriod& newPeriod)
{
    period = newPeriod;
    flows.clear();
    setStageColumnVisible (period.isSet());
    if (period.isSet() || isRankedByPeriod())
    {
        auto next = model->getBlock();
        next.sortField = period.isSet() ? periodField : todayField;
        next.descending = true;
        model->prepareRequest (next);
        markSortColumn();
    }
    if (period.isSet())
    {
        scrollToAmounts();
        flows.request (period, type);
    }
    else
        getTable().getView().scrollSideways (0);         // back from the amounts to the prices
    updateVisibleRows();
}

void CFundFlowView::showAll (const juce::String& blockId, const juce::String&)
{
    searchResult.clear();
    if (hasFailed())
        flows.retry();
    const bool isOrderKnown = ! isRankedByPeriod() || flows.isAnswered();
    if (! isOrderKnown)
        awaitBlock (blockId);
    else
        showBlockAsLeft (blockId);
}

// Shows only what a search has found: these shares or sectors, which are members of the list.
void CFundFlowView::showFound (const std::vector<std::string>& codes, const juce::String& list)
{
    searchResult = codes;
    if (hasFailed())
        flows.retry();
    takeOrderFromBlock (isSectorListBlock (list) ? list : juce::String());
    setResultStocks (codes);
}

// The money flows of the chosen days have come. A list that is ranked by them gets its new order.
void CFundFlowView::amountsArrived()
{
    const bool hasRows = model->getRow (0) != nullptr;
    const bool canBeRanked = flows.hasAmounts() || ! hasRows;                    // rows on show keep their order if no amounts came
    if (isRankedByPeriod() && canBeRanked)
    {
        resetToTop();
        showRowsInNewOrder();
        scrollToAmounts();                               // again, as a scroll bar may have appeared beside the rows
    }
    updateVisibleRows();
}

void CFundFlowView::showRowsInNewOrder()
{
    const bool isListed = model->getNumRows() > 0;
    if (! searchResult.empty())
        refreshResultStocks (searchResult);
    else if (isListed)
        model->request (model->getBlock());
    else if (isVisible())                                // the page shows a hidden list itself, when the search that hid it ends
        showBlockAsLeft (juce::String (model->getBlock().blockId));
}

// The amounts by which the list is ranked stay in sight on a narrow page, too.
void CFundFlowView::resized()
{
    RankingView::resized();
    if (isRankedByPeriod())
        scrollToAmounts();
}

void CFundFlowView::scrollToAmounts() { getTable().getView().scrollToColumn (getTable().getView().findKeyColumn()); }

// The user has clicked the title of a column. If its amounts haven't come yet, the rows get their new order later.
void CFundFlowView::sortByColumn (int columnId, bool descending)
{
    const bool lacksAmounts = getColumnFieldId (columnId) == periodField && ! flows.hasAmounts();
    if (lacksAmounts)
    {
        auto next = model->getBlock();
        next.sortField = periodField;
        next.descending = descending;
        model->prepareRequest (next);
        if (hasFailed())
            flows.retry();
        return;
    }

    if (searchResult.empty())
        CQuotationViewBase::sortByColumn (columnId, descending);                 // asks for the block in the new order
    else
        RankingView::sortByColumn (columnId, descending);                        // sorts what the search has found
}

// Without chosen days, the column for their amounts is hidden.
void CFundFlowView::prepareTitles (std::vector<stTableColumn>& columns)
{
    RankingView::prepareTitles (columns);
    for (auto& column : columns)
        if (column.key == periodKey && ! period.isSet())
            column.flags &= ~TableColumns::visible;
}

void CFundFlowView::reloadData()
{
    RankingView::reloadData();
    if (period.isSet())
        flows.retry();
}

//======================================================================================================================
CFundFlowListComplex::CFundFlowListComplex (const PanelContext& context)
    : RankingPage (context,
                   [] (const PanelContext& inner)
                   {
                       return std::make_unique<CFundFlowView> (inner, inner.componentName.contains ("_sectors")
                                                                      ? dvex::SecType::sectors : dvex::SecType::stocks);
                   },
                   { .sectors = sectorColumns, .stocks = stockColumns }),
      computeButton ("计算"_s), restoreLink ("恢复默认"_s)
{
    searchBar.onStockChosen = [this] (const v1::ObjInfo& item) { search (juce::String (item.code), SearchIn::allTabs); };
    searchBar.onEmptied = [this] { showBlock (getBlock()); };                    // perhaps another search follows, over the same days
    searchBar.onCleared = [this] { restoreLists(); };
    searchBar.noticeArea = this;                         // the bar is so short that the notice would cover its text
    addAndMakeVisible (searchBar);

    for (const auto& [label, text] : { std::pair (&customTimeLabel, "自定义时间"_s), std::pair (&toLabel, "至"_s) })
    {
        label->setText (text, juce::dontSendNotification);
        label->setFont (makeYaHeiFont (18.0f));
        label->setBorderSize ({});
        addAndMakeVisible (*label);
    }
    for (auto* bar : { &startDateBar, &endDateBar })
    {
        bar->onDateChanged = bar->onOpening = [this] { limitDays(); };
        addAndMakeVisible (*bar);
    }
    limitDays();

    computeButton.setFont (makeYaHeiFont (18.0f));
    computeButton.setColour (skin::button::fill, juce::Colour (0xffff5600));
    computeButton.setColour (skin::button::fillOver, juce::Colour (0xffff5600).withAlpha (0.9f));
    computeButton.onClick = [this] { compute(); };
    addAndMakeVisible (computeButton);
    restoreLink.setFont (makeYaHeiFont (18.0f, juce::Font::underlined), juce::Justification::horizontallyCentred);
    restoreLink.onClick = [this] { restoreDefaults(); };
    addAndMakeVisible (restoreLink);
    lookAndFeelChanged();
}

void CFundFlowListComplex::lookAndFeelChanged()
{
    const auto text = findColour (skin::window::flat);
    for (auto* label : { &customTimeLabel, &toLabel })
        label->setColour (juce::Label::textColourId, text);
    restoreLink.setColour (juce::HyperlinkButton::textColourId, text.withAlpha (0.6f));
    for (auto* bar : { &startDateBar, &endDateBar })
        bar->setColours (findColour (skin::window::border), findColour (skin::statusBar::searchField), findColour (skin::statusBar::searchText));
}

// On a narrow page the caption of the calendars is left out, and the search field gives way.
void CFundFlowListComplex::layOutTop (juce::Rectangle<int> area)
{
    const auto widthOf = [] (const juce::Label& label) { return getTextWidth (label.getFont(), label.getText()); };
    constexpr int searchWidth = 228, height = 24;
    const std::tuple<juce::Component&, int, int> parts[]                         // from left to right, each with the gap before it and its width
    {
        { customTimeLabel, 14, widthOf (customTimeLabel) }, { startDateBar, 8, 140 }, { toLabel, 8, widthOf (toLabel) },
        { endDateBar, 8, 140 }, { computeButton, 20, 47 }, { restoreLink, 16, 76 }
    };
    const auto getWidthOfVisibleParts = [&]
    {
        int sum = 0;
        for (const auto& [part, gap, width] : parts)
            sum += part.isVisible() ? gap + width : 0;
        return sum;
    };
    customTimeLabel.setVisible (true);
    const bool hasRoomForCaption = searchWidth + getWidthOfVisibleParts() <= area.getWidth();
    customTimeLabel.setVisible (hasRoomForCaption);

    searchBar.setBounds (area.removeFromLeft (juce::jlimit (100, searchWidth, area.getWidth() - getWidthOfVisibleParts())));
    int x = area.getX();
    for (const auto& [part, gap, width] : parts)
        if (part.isVisible())
        {
            part.setBounds (x + gap, area.getCentreY() - height / 2, width, height);
            x += gap + width;
        }
}

// The user may choose any days from a year ago to yesterday, and the first day must lie before the last one.
void CFundFlowListComplex::limitDays()
{
    using boost::gregorian::days;
    const boost::gregorian::months year (12);
    const auto today = toDay (dvex::marketTime()), yesterday = today - days (1);
    const auto start = startDateBar.getDay(), end = endDateBar.getDay();
    startDateBar.setDayLimits ({ yesterday - year, (isSet (end) ? end : yesterday) - days (1) });
    endDateBar.setDayLimits ({ isSet (start) ? start + days (1) : today - year, yesterday });
}

void CFundFlowListComplex::reloadData()
{
    RankingPage::reloadData();
    limitDays();                                         // perhaps another day has begun
}

// The user has pressed 计算: the lists are ranked by the money that flowed in the days that he has chosen.
void CFundFlowListComplex::compute()
{
    if (! isSet (startDateBar.getDay()) || ! isSet (endDateBar.getDay()))
    {
        showQZMessageBox ("提示"_s, "请选择时间段"_s);
        return;
    }
    period = { textOf (startDateBar.getDay()), textOf (endDateBar.getDay()) };
    showPeriod();
}

// The lists on this tab rank by the chosen days. The sectors of other tabs follow when their tab is chosen.
void CFundFlowListComplex::showPeriod()
{
    if (showsSectors())
        listIn (getSectors()).setPeriod (period);
    listIn (getStocks()).setPeriod (period);
}

// The sectors of a newly chosen tab are ranked by the same days as the lists before.
void CFundFlowListComplex::selectTab (const juce::String& blockId)
{
    RankingPage::selectTab (blockId);
    auto& sectors = listIn (getSectors());
    if (showsSectors() && sectors.getPeriod() != period)
        sectors.setPeriod (period);
}

// Ends the search, and ranks by today's money flows again.
void CFundFlowListComplex::restoreLists()
{
    period = {};
    listIn (getSectors()).setPeriod ({});
    listIn (getStocks()).setPeriod ({});
    showBlock (getBlock());
}

// The user has pressed 恢复默认: the page looks as if he had neither searched nor chosen days.
void CFundFlowListComplex::restoreDefaults()
{
    searchBar.showText ({});
    startDateBar.setDay ({});
    endDateBar.setDay ({});
    limitDays();
    restoreLists();
}

// The user has clicked a tab. A search goes on in the list of the new tab.
void CFundFlowListComplex::showTab (const juce::String& block)
{
    const auto code = getSearchedCode();
    selectTab (block);
    if (code.isNotEmpty())
        search (code, SearchIn::currentTab);
    else
        showBlock (block);
}

//======================================================================================================================
// Shows the tab, the days and the search that the user left on this page.
void CFundFlowListComplex::applyLayoutParams (const juce::var& settings)
{
    RankingPage::applyLayoutParams (settings);
    const auto state = isMainModule ? getStateToRestore() : juce::var();
    auto block = getBlock();
    if (const auto kept = state["block_id"].toString(); kept.isNotEmpty())
        block = kept;
    selectTab (block);

    const FlowPeriod formerPeriod { state["start_date"].toString(), state["end_date"].toString() };
    const auto firstDay = dayOf (formerPeriod.start), lastDay = dayOf (formerPeriod.end);
    if (isSet (firstDay) && firstDay < lastDay)
    {
        period = formerPeriod;
        startDateBar.setDay (firstDay);
        endDateBar.setDay (lastDay);
        limitDays();
        showPeriod();
    }
    restoreListStates (state);
    // Mode 0: the lists showed what a search had found.
    const auto code = readInt (state, "data_mode", 1) == 0 ? state["result_stock"].toString() : juce::String();
    if (code.isEmpty())
        return showBlock (block);
    searchBar.showText (state["search"].toString());
    search (code, SearchIn::allTabs);
}

juce::var CFundFlowListComplex::getPageState() const
{
    return withListStates ({ { "block_id", getBlock() }, { "data_mode", getSearchedCode().isEmpty() ? 1 : 0 }, { "result_stock", getSearchedCode() },
                             { "start_date", period.start }, { "end_date", period.end },
                             { "search", getSearchedCode().isEmpty() ? juce::String() : searchBar.getText() } });
}
