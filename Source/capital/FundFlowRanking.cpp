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
constexpr int todayField = 1000, periodField = 1004;
constexpr auto periodKey = "JieduanZiJiLiJingE";

Day dayOf (const juce::String& text)                     // no day for anything but 20240510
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

void CFundFlowData::retry()
{
    if (! question.isAnswered())
        question.askAgain();
}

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
        showAmounts();
        flows.request (period, type);
    }
    else
        getTable().getView().scrollSideways (0);         // back from the amounts to the prices
    updateVisibleRows();
}

void CFundFlowView::showAll (const juce::String& blockId, const juce::String&)
{
    found.clear();
    if (hasFailed())
        flows.retry();
    if (isRankedByPeriod() && ! flows.isAnswered())
        awaitBlock (blockId);                                 // the order is not known yet
    else
        showBlockAsLeft (blockId);
}

void CFundFlowView::showFound (const std::vector<std::string>& codes, const juce::String& list)
{
    found = codes;
    if (hasFailed())
        flows.retry();
    takeOrderFromBlock (isSectorListBlock (list) ? list : juce::String());
    setResultStocks (codes);
}

void CFundFlowView::amountsArrived()
{
    const bool keepsOrder = ! flows.hasAmounts() && model->getRow (0) != nullptr;                      // there is nothing to rank by
    if (isRankedByPeriod() && ! keepsOrder)
    {
        resetToTop();                                    // another order: as after a click on a column
        if (! found.empty())
            refreshResultStocks (found);
        else if (model->getNumRows() > 0)
            model->request (model->getBlock());
        else if (isVisible())                            // a search that found nothing hides the list, which starts when the search ends
            showBlockAsLeft (juce::String (model->getBlock().blockId));
        showAmounts();                                   // the rows may have brought a scroll bar
    }
    updateVisibleRows();
}

void CFundFlowView::resized()
{
    RankingView::resized();
    if (isRankedByPeriod())
        showAmounts();
}

void CFundFlowView::showAmounts() { getTable().getView().scrollToColumn (getTable().getView().findKeyColumn()); }

void CFundFlowView::sortByColumn (int columnId, bool descending)
{
    if (getColumnFieldId (columnId) == periodField && ! flows.hasAmounts())
    {
        auto next = model->getBlock();                   // rows stay where they are until the amounts come
        next.sortField = periodField;
        next.descending = descending;
        model->prepareRequest (next);
        if (hasFailed())
            flows.retry();
        return;
    }
    if (found.empty())
        CQuotationViewBase::sortByColumn (columnId, descending);
    else
        RankingView::sortByColumn (columnId, descending);
}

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
                   { .sectors = 13, .stocks = 14 }),
      computeButton ("计算"_s), restoreLink ("恢复默认"_s)
{
    searchBar.onStockChosen = [this] (const v1::ObjInfo& item) { search (juce::String (item.code), true); };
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
    const std::tuple<juce::Component&, int, int> parts[]                         // gap and width
    {
        { customTimeLabel, 14, widthOf (customTimeLabel) }, { startDateBar, 8, 140 }, { toLabel, 8, widthOf (toLabel) },
        { endDateBar, 8, 140 }, { computeButton, 20, 47 }, { restoreLink, 16, 76 }
    };
    const auto getNeeded = [&]
    {
        int needed = 0;
        for (const auto& [part, gap, width] : parts)
            needed += part.isVisible() ? gap + width : 0;
        return needed;
    };
    customTimeLabel.setVisible (true);                   // getNeeded counts it
    customTimeLabel.setVisible (searchWidth + getNeeded() <= area.getWidth());

    searchBar.setBounds (area.removeFromLeft (juce::jlimit (100, searchWidth, area.getWidth() - getNeeded())));
    int x = area.getX();
    for (const auto& [part, gap, width] : parts)
        if (part.isVisible())
        {
            part.setBounds (x + gap, area.getCentreY() - height / 2, width, height);
            x += gap + width;
        }
}

// Any days from a year ago to yesterday, the start before the end.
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

void CFundFlowListComplex::showPeriod()
{
    if (showsSectors())
        listIn (getSectors()).setPeriod (period);
    listIn (getStocks()).setPeriod (period);
}

void CFundFlowListComplex::selectTab (const juce::String& blockId)
{
    RankingPage::selectTab (blockId);
    if (auto& sectors = listIn (getSectors()); showsSectors() && sectors.getPeriod() != period)
        sectors.setPeriod (period);
}

void CFundFlowListComplex::restoreLists()
{
    period = {};
    listIn (getSectors()).setPeriod ({});
    listIn (getStocks()).setPeriod ({});
    showBlock (getBlock());
}

void CFundFlowListComplex::restoreDefaults()
{
    searchBar.showText ({});
    startDateBar.setDay ({});
    endDateBar.setDay ({});
    limitDays();
    restoreLists();
}

void CFundFlowListComplex::showTab (const juce::String& block)
{
    const auto code = getSearchedCode();
    selectTab (block);
    if (code.isNotEmpty())
        search (code, false);
    else
        showBlock (block);
}

//======================================================================================================================
void CFundFlowListComplex::applyLayoutParams (const juce::var& settings)
{
    RankingPage::applyLayoutParams (settings);
    const auto state = isMainModule ? getStateToRestore() : juce::var();
    auto block = getBlock();
    if (const auto kept = state["block_id"].toString(); kept.isNotEmpty())
        block = kept;
    selectTab (block);

    if (const FlowPeriod kept { state["start_date"].toString(), state["end_date"].toString() };
        isSet (dayOf (kept.start)) && dayOf (kept.start) < dayOf (kept.end))
    {
        period = kept;
        startDateBar.setDay (dayOf (period.start));
        endDateBar.setDay (dayOf (period.end));
        limitDays();
        showPeriod();
    }
    restoreListStates (state);
    // Mode 0: the lists showed what a search had found.
    const auto code = readInt (state, "data_mode", 1) == 0 ? state["result_stock"].toString() : juce::String();
    if (code.isEmpty())
        return showBlock (block);
    searchBar.showText (state["search"].toString());
    search (code, true);
}

juce::var CFundFlowListComplex::getPageState() const
{
    return withListStates ({ { "block_id", getBlock() }, { "data_mode", getSearchedCode().isEmpty() ? 1 : 0 }, { "result_stock", getSearchedCode() },
                             { "start_date", period.start }, { "end_date", period.end },
                             { "search", getSearchedCode().isEmpty() ? juce::String() : searchBar.getText() } });
}
