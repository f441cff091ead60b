#include "capital/FundFlowRanking.h"

#include <dvex/lookups.h>

#include "QZ_Common/Json.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
// What lists are ranked by: the money that large investors put in today, and during a period that the user has chosen.
constexpr int inflowOfTodayField = 1000, inflowOfPeriodField = 1004;
constexpr int searchMode = 0, blockMode = 1;                                     // values of "data_mode" in the state of the page
constexpr int sectorColumns = 13, shareColumns = 14;                             // sets of columns, as constants/Columns.h lists them

juce::String toDigits (Day day) { return toText (day).removeCharacters ("-"); }                // 20240510

// A page has a list of sectors and one of shares. The name of each list says which it is.
std::unique_ptr<BaseComponent> makeFlowList (const PanelContext& context)
{
    const bool listsSectors = context.componentName.contains ("_sectors");
    return std::make_unique<CFundFlowView> (context, listsSectors ? dvex::SecType::sectors : dvex::SecType::stocks);
}
}

//======================================================================================================================
CFundFlowData::CFundFlowData (std::function<void()> onChanged)
    : changed (std::move (onChanged)), question ([this] (const juce::var& answer) { read (answer); }) {}

// Asks how much money large investors put into each share or sector during a period.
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
}

bool CFundFlowView::isRankedByPeriod() const { return model->getRequest().sortField == inflowOfPeriodField; }

// Ranks by the money that flowed in during this period, and shows it in a column of its own. Without a period, that column is hidden,
// and a list that was ranked by it is ranked by today's money.
void CFundFlowView::setPeriod (const FlowPeriod& newPeriod)
{
    period = newPeriod;
    flows.clear();
    setStageColumnVisible (period.isSet());              // the column for the money of the period
    constexpr bool largestFirst = true;
    if (period.isSet())
    {
        setOrderOfNextRows (inflowOfPeriodField, largestFirst);
        markSortColumn();
        scrollToAmounts();
        flows.request (period, type);
    }
    else
    {
        if (isRankedByPeriod())
        {
            setOrderOfNextRows (inflowOfTodayField, largestFirst);
            markSortColumn();
        }
        getTable().getView().scrollSideways (0);         // back from the amounts to the prices
    }
    updateVisibleRows();
}

// Lists all members of a block. If they are ranked by amounts that haven't come yet, the list stays empty until then.
void CFundFlowView::showAll (const juce::String& blockId, const juce::String&)
{
    searchResult.clear();
    if (hasFailed())
        flows.retry();
    const bool isOrderKnown = ! isRankedByPeriod() || flows.isAnswered();
    if (isOrderKnown)
        showBlockAsUserLeftIt (blockId);
    else
        emptyUntilRanked (blockId);
}

// Shows only what a search has found: these shares or sectors, which are members of the list.
void CFundFlowView::showFound (const std::vector<std::string>& codes, const juce::String& list)
{
    searchResult = codes;
    if (hasFailed())
        flows.retry();
    const juce::String allShares;
    takeOrderFromBlock (isSectorListBlock (list) ? list : allShares);
    setResultStocks (codes);
}

// The amounts of the chosen period have come. A list that is ranked by them gets its new order.
void CFundFlowView::amountsArrived()
{
    const bool hasRows = model->getRow (0) != nullptr;
    const bool keepsOrder = hasRows && ! flows.hasAmounts();                     // the period has no trading day
    if (isRankedByPeriod() && ! keepsOrder)
    {
        resetToTop();
        showRowsInNewOrder();
        scrollToAmounts();                               // a scroll bar may have appeared beside the rows, and hide them
    }
    updateVisibleRows();
}

void CFundFlowView::showRowsInNewOrder()
{
    const bool isListed = model->getNumRows() > 0;
    if (! searchResult.empty())
        refreshResultStocks (searchResult);
    else if (isListed)
        model->request (model->getRequest());
    else if (isVisible())                                // the page shows a hidden list itself, when the search that hid it ends
        showBlockAsUserLeftIt (juce::String (model->getRequest().blockId));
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
    const bool lacksAmounts = getColumnFieldId (columnId) == inflowOfPeriodField && ! flows.hasAmounts();
    if (lacksAmounts)
    {
        setOrderOfNextRows (inflowOfPeriodField, descending);
        if (hasFailed())
            flows.retry();
    }
    else if (searchResult.empty())
        CQuotationViewBase::sortByColumn (columnId, descending);                 // asks for the block in the new order
    else
        RankingView::sortByColumn (columnId, descending);                        // sorts what the search has found
}

// Without a chosen period, the column for its amounts is hidden.
void CFundFlowView::prepareTitles (std::vector<stTableColumn>& columns)
{
    RankingView::prepareTitles (columns);
    for (auto& column : columns)
        if (column.key == inflowOfPeriodColumn && ! period.isSet())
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
    : RankingPage (context, makeFlowList, { .sectors = sectorColumns, .shares = shareColumns }),
      computeButton ("计算"_s), restoreLink ("恢复默认"_s)
{
    searchBar.onStockChosen = [this] (const v1::ObjInfo& item) { search (juce::String (item.code), SearchIn::allTabs); };
    // A search ends when its text is deleted. If the user then presses Return in the empty field, the chosen period ends, too.
    searchBar.onSearchEnded = [this] { showBlock (getBlockId()); };
    searchBar.onCleared = [this] { restoreLists(); };
    searchBar.noticeArea = this;                         // the bar is so short that the notice would cover its text
    addAndMakeVisible (searchBar);

    customTimeLabel.setText ("自定义时间"_s, juce::dontSendNotification);
    toLabel.setText ("至"_s, juce::dontSendNotification);
    for (auto* label : { &customTimeLabel, &toLabel })
    {
        label->setFont (makeYaHeiFont (18.0f));
        label->setBorderSize ({});
        addAndMakeVisible (*label);
    }
    for (auto* bar : { &startDateBar, &endDateBar })
    {
        bar->onOpening = [this] { limitDays(); };
        bar->onDateChanged = [this] { limitDays(); };
        addAndMakeVisible (*bar);
    }
    limitDays();

    const juce::Colour orange (0xffff5600);
    computeButton.setFont (makeYaHeiFont (18.0f));
    computeButton.setColour (skin::button::fill, orange);
    computeButton.setColour (skin::button::fillHover, orange.withAlpha (0.9f));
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

// From left to right: the search field, a caption, the first and the last day, and the buttons for these days.
// On a narrow page the caption is left out, and the search field becomes smaller.
void CFundFlowListComplex::layOutTop (juce::Rectangle<int> area)
{
    constexpr int searchWidth = 228, leastSearchWidth = 100, gapBeforeCaption = 14, gap = 8, dateWidth = 140;
    constexpr int gapBeforeButton = 20, buttonWidth = 47, gapBeforeLink = 16, linkWidth = 76;
    const int captionWidth = getTextWidth (customTimeLabel.getFont(), customTimeLabel.getText());
    const int toLabelWidth = getTextWidth (toLabel.getFont(), toLabel.getText());

    const int widthOfDates = gap + dateWidth + gap + toLabelWidth + gap + dateWidth;
    const int widthOfButtons = gapBeforeButton + buttonWidth + gapBeforeLink + linkWidth;
    const int roomForSearch = area.getWidth() - widthOfDates - widthOfButtons;
    const bool hasRoomForCaption = roomForSearch >= searchWidth + gapBeforeCaption + captionWidth;
    searchBar.setBounds (area.removeFromLeft (juce::jlimit (leastSearchWidth, searchWidth, roomForSearch)));
    customTimeLabel.setVisible (hasRoomForCaption);

    int x = area.getX();
    const auto placeNext = [&] (juce::Component& part, int gapBefore, int width)
    {
        constexpr int height = 24;
        part.setBounds (x + gapBefore, area.getCentreY() - height / 2, width, height);
        x += gapBefore + width;
    };
    if (hasRoomForCaption)
        placeNext (customTimeLabel, gapBeforeCaption, captionWidth);
    placeNext (startDateBar, gap, dateWidth);
    placeNext (toLabel, gap, toLabelWidth);
    placeNext (endDateBar, gap, dateWidth);
    placeNext (computeButton, gapBeforeButton, buttonWidth);
    placeNext (restoreLink, gapBeforeLink, linkWidth);
}

// The user may choose any days from a year ago to yesterday, and the first day must lie before the last one.
void CFundFlowListComplex::limitDays()
{
    using boost::gregorian::days;
    const boost::gregorian::months year (12);
    const auto today = toDay (dvex::marketTime());
    const auto yesterday = today - days (1);
    const auto firstDay = startDateBar.getDay(), lastDay = endDateBar.getDay();
    const auto latestFirstDay = (isSet (lastDay) ? lastDay : yesterday) - days (1);
    const auto earliestLastDay = isSet (firstDay) ? firstDay + days (1) : today - year;
    startDateBar.setDayLimits ({ yesterday - year, latestFirstDay });
    endDateBar.setDayLimits ({ earliestLastDay, yesterday });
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
    period = { toDigits (startDateBar.getDay()), toDigits (endDateBar.getDay()) };
    showPeriod();
}

// Ranks the lists on this tab by the chosen period. The sectors of other tabs follow when their tab is chosen.
void CFundFlowListComplex::showPeriod()
{
    if (showsSectors())
        getSectorFlows().setPeriod (period);
    getShareFlows().setPeriod (period);
}

// The sectors of a newly chosen tab are ranked by the same period as the lists before.
void CFundFlowListComplex::selectTab (const juce::String& blockId)
{
    RankingPage::selectTab (blockId);
    if (showsSectors() && getSectorFlows().getPeriod() != period)
        getSectorFlows().setPeriod (period);
}

// Ends the search, and ranks by today's money flows again.
void CFundFlowListComplex::restoreLists()
{
    period = {};
    getSectorFlows().setPeriod ({});
    getShareFlows().setPeriod ({});
    showBlock (getBlockId());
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
// Shows the tab, the period and the search that the user left on this page.
void CFundFlowListComplex::applyLayoutParams (const juce::var& settings)
{
    RankingPage::applyLayoutParams (settings);
    const auto state = getFormerState();
    const auto formerBlock = state["block_id"].toString();
    const auto block = formerBlock.isNotEmpty() ? formerBlock : getBlockId();
    selectTab (block);
    restorePeriod (state);
    restoreListStates (state);

    const bool wasSearching = readInt (state, "data_mode", blockMode) == searchMode;
    const auto code = state["result_stock"].toString();
    if (! wasSearching || code.isEmpty())
        return showBlock (block);
    searchBar.showText (state["search"].toString());
    search (code, SearchIn::allTabs);
}

// Ranks by the days that the user had chosen when he left the page. There may be none.
void CFundFlowListComplex::restorePeriod (const juce::var& formerState)
{
    const auto firstDay = toDay (formerState["start_date"].toString());
    const auto lastDay = toDay (formerState["end_date"].toString());
    const bool isPeriod = isSet (firstDay) && isSet (lastDay) && firstDay < lastDay;
    if (! isPeriod)
        return;
    startDateBar.setDay (firstDay);
    endDateBar.setDay (lastDay);
    limitDays();
    compute();                                           // as if he had pressed 计算 again
}

// What the page needs in order to look the same when the user comes back: its tab, the chosen days and the search.
juce::var CFundFlowListComplex::getPageState() const
{
    const bool isSearching = getSearchedCode().isNotEmpty();
    return withListStates ({ { "block_id", getBlockId() }, { "data_mode", isSearching ? searchMode : blockMode },
                             { "result_stock", getSearchedCode() }, { "start_date", period.start }, { "end_date", period.end },
                             { "search", isSearching ? searchBar.getText() : juce::String() } });
}
