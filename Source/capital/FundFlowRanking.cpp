#include "capital/FundFlowRanking.h"

#include <span>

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

bool wasSearching (const juce::var& pageState)
{
    return readInt (pageState, "data_mode", blockMode) == searchMode && pageState["result_stock"].toString().isNotEmpty();
}

// A field, label or button in a row, and the gap at its left.
struct RowPart
{
    juce::Component& component;
    int gapBefore, width;
    int getTotalWidth() const { return gapBefore + width; }
};

RowPart makeLabelPart (juce::Label& label, int gapBefore) { return { label, gapBefore, getTextWidth (label.getFont(), label.getText()) }; }

int getTotalWidth (std::span<const RowPart> parts)
{
    int width = 0;
    for (const auto& part : parts)
        width += part.getTotalWidth();
    return width;
}

// Places a part at the left end of a row. The rest of the row remains for the next parts.
void placeAtLeft (const RowPart& part, juce::Rectangle<int>& row)
{
    constexpr int height = 24;
    part.component.setBounds (row.getX() + part.gapBefore, row.getCentreY() - height / 2, part.width, height);
    row.setLeft (row.getX() + part.getTotalWidth());
}
}

//======================================================================================================================
CFundFlowData::CFundFlowData (std::function<void()> onChanged)
    : tellOwner (std::move (onChanged)), question ([this] (const juce::var& answer) { readAmounts (answer); }) {}

// Asks how much money large investors put into each share or sector during a period.
void CFundFlowData::request (const FlowPeriod& period, dvex::SecType type)
{
    question.ask ([period, type] (JsonCallback callback)
    {
        dvex::QZdata_getFundFlow (period.start.toStdString(), period.end.toStdString(), type, std::move (callback));
    });
}

void CFundFlowData::clear() { question.cancel(); netByCode.clear(); }

// The exchange has answered with the net inflow of each share or sector. An answer has either shares or sectors.
void CFundFlowData::readAmounts (const juce::var& answer)
{
    if (! answer["data"].isObject())
        return question.askAgainLater();
    netByCode.clear();
    for (const auto* key : { "share_huge_net_set", "sector_huge_net_set" })
        for (const auto& element : readElements (answer["data"], key))
            netByCode[readText (element, "seccode").toStdString()] = readDouble (element, "hugenet");
    tellOwner();
}

std::optional<double> CFundFlowData::findAmount (const std::string& code) const
{
    const auto found = netByCode.find (code);
    return found != netByCode.end() ? std::optional (found->second) : std::nullopt;
}

//======================================================================================================================
CFundFlowView::CFundFlowView (const PanelContext& context) : RankingView (context), periodAmounts ([this] { answerArrived(); })
{
    showFailuresOf (periodAmounts.getQuestion());
}

bool CFundFlowView::isRankedByPeriod() const { return model->getRequest().sortField == inflowOfPeriodField; }

// This list ranks shares, or groups of shares such as industries, by the money that large investors put into them. The
// user has chosen a period: the list gets a column with the amounts of these days, and is ranked by them.
void CFundFlowView::setPeriod (const FlowPeriod& newPeriod)
{
    // The exchange has to send the amounts first. As soon as they arrive, answerArrived() puts the list in order.
    period = newPeriod;
    periodAmounts.clear();
    periodAmounts.request (period, getTypeOfRows());

    // Until then, the column is empty. It is already marked as the one by which the list is ranked.
    setStageColumnVisible (true);
    rankBy (inflowOfPeriodField);
    scrollSidewaysToAmounts();
    updateVisibleRows();
}

// This list ranks shares by the money that large investors put into them: today, or during a period that the user has
// chosen. He doesn't want the period any more, so its column is hidden.
void CFundFlowView::clearPeriod()
{
    const bool wasRankedByPeriod = isRankedByPeriod();
    period = {};
    periodAmounts.clear();
    setStageColumnVisible (false);

    // When the list is filled the next time, today's amounts decide the order.
    if (wasRankedByPeriod)
        rankBy (inflowOfTodayField);

    // A narrow list was scrolled to the right, where the column of the period was.
    getTable().getView().scrollSideways (0);
    updateVisibleRows();
}

// Lists all members of a block, scrolled to where the user left it. If they are ranked by amounts of a period, the list is empty until these arrive.
void CFundFlowView::showMembersOf (const juce::String& blockId)
{
    searchResult.clear();
    askForAmountsAgainIfFailed();
    const bool areAmountsMissing = isRankedByPeriod() && ! periodAmounts.isAnswered();
    if (areAmountsMissing)
        showEmptyListFor (blockId);
    else
        showBlockAsUserLeftIt (blockId);
}

// Lists only the members of the block that have these codes.
void CFundFlowView::showFound (const std::vector<std::string>& codes, const juce::String& blockId)
{
    searchResult = codes;
    askForAmountsAgainIfFailed();                        // the money flows that one column of the list shows
    prepareToSortMembersOf (blockId);
    setResultStocks (searchResult);
}

// This list ranks shares by the money that large investors put into them. The user has chosen a period, and the
// exchange has now sent the amounts of these days. A list that is ranked by these amounts is now filled or sorted.
void CFundFlowView::answerArrived()
{
    // The answer may have no amounts, for example if nothing was traded on these days. Then a list that has rows keeps their
    // order. But a list that was left empty until the answer came must be filled now, even without amounts.
    const bool hasAmounts = periodAmounts.hasAny();
    const bool isListEmpty = model->getRow (0) == nullptr;
    if (isRankedByPeriod() && (hasAmounts || isListEmpty))
        showNewRanking();
    updateVisibleRows();
}

void CFundFlowView::showNewRanking() { resetToTop(); listAgain(); scrollSidewaysToAmounts(); }

// Lists the same shares or sectors again, because their order has changed. If the list is still empty, it is filled for the first time.
void CFundFlowView::listAgain()
{
    if (isSearching())
        refreshListedStocks (searchResult);
    else if (model->getNumRows() > 0)
        model->request (model->getRequest());
    else if (isVisible())
        showBlockAsUserLeftIt (getShownBlock());
}

// A narrow list is scrolled sideways to the amounts by which it is ranked.
void CFundFlowView::resized()
{
    RankingView::resized();
    if (isRankedByPeriod())
        scrollSidewaysToAmounts();
}

void CFundFlowView::scrollSidewaysToAmounts() { getTable().getView().scrollToColumn (getTable().getView().findKeyColumn()); }

// Sorts the list by the column whose title the user has clicked.
void CFundFlowView::sortByColumn (int columnId, bool descending)
{
    const bool isByPeriod = getColumnFieldId (columnId) == inflowOfPeriodField;
    if (isByPeriod && ! periodAmounts.hasAny())
        sortWhenAmountsArrive (descending);
    else if (isSearching())
        sortSearchResult (columnId, descending);
    else
        sortWholeBlock (columnId, descending);
}

void CFundFlowView::sortWhenAmountsArrive (bool descending) { model->prepareOrder (inflowOfPeriodField, descending); askForAmountsAgainIfFailed(); }

// Hides the column for the amounts of a period as long as the user hasn't chosen any days.
void CFundFlowView::prepareTitles (std::vector<stTableColumn>& columns)
{
    RankingView::prepareTitles (columns);
    for (auto& column : columns)
        if (column.key == inflowOfPeriodColumn && ! period.isSet())
            column.flags &= ~TableColumns::visible;
}

void CFundFlowView::reloadData() { RankingView::reloadData(); periodAmounts.retry(); }

//======================================================================================================================
CFundFlowListComplex::CFundFlowListComplex (const PanelContext& context)
    : RankingPage (context, makeList<CFundFlowView>, { .ofSectors = sectorColumns, .ofShares = shareColumns }),
      computeButton ("计算"_s), restoreLink ("恢复默认"_s)
{
    searchBar.onStockChosen = [this] (const v1::ObjInfo& item) { search (juce::String (item.code), SearchIn::allTabs); };
    searchBar.onSearchEnded = [this] { showBlock (getCurrentBlock()); };
    searchBar.onCleared = [this] { restoreLists(); };
    searchBar.noticeArea = this;                         // In the short search bar, the notice "nothing found" would cover the text.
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
        addAndMakeVisible (*bar);
    }

    const juce::Colour orange (0xffff5600);
    computeButton.setFont (makeYaHeiFont (18.0f));
    computeButton.setColour (skin::button::fill, orange);
    computeButton.setColour (skin::button::fillHover, orange.withAlpha (0.9f));
    computeButton.onClick = [this] { rankByChosenDays(); };
    addAndMakeVisible (computeButton);

    restoreLink.setFont (makeYaHeiFont (18.0f, juce::Font::underlined), juce::Justification::horizontallyCentred);
    restoreLink.onClick = [this] { restoreDefaults(); };
    addAndMakeVisible (restoreLink);
    applySkinColours();
}

void CFundFlowListComplex::applySkinColours()
{
    const auto text = findColour (skin::window::flat);
    for (auto* label : { &customTimeLabel, &toLabel })
        label->setColour (juce::Label::textColourId, text);
    restoreLink.setColour (juce::HyperlinkButton::textColourId, text.withAlpha (0.6f));
    for (auto* bar : { &startDateBar, &endDateBar })
        bar->setColours (findColour (skin::window::border), findColour (skin::statusBar::searchField), findColour (skin::statusBar::searchText));
}

// Places the search field, and beside it the fields for the first and the last day that the ranking is about.
void CFundFlowListComplex::layOutTopRow (juce::Rectangle<int> row)
{
    // The first number is the gap at the left of a part, and the second one its width. A label is as wide as its text.
    const RowPart timeLabel = makeLabelPart (customTimeLabel, 14);
    const RowPart otherParts[] { { startDateBar, 8, 140 }, makeLabelPart (toLabel, 8), { endDateBar, 8, 140 },
                                 { computeButton, 20, 47 }, { restoreLink, 16, 76 } };

    // The search field gets the room that the other parts leave, within limits.
    constexpr int minSearchWidth = 100, maxSearchWidth = 228;
    const int remainingWidth = row.getWidth() - getTotalWidth (otherParts);
    searchBar.setBounds (row.removeFromLeft (juce::jlimit (minSearchWidth, maxSearchWidth, remainingWidth)));

    // The label before the dates is left out if the search field would have to become narrower for it.
    const bool hasRoomForTimeLabel = remainingWidth - timeLabel.getTotalWidth() >= maxSearchWidth;
    customTimeLabel.setVisible (hasRoomForTimeLabel);
    if (hasRoomForTimeLabel)
        placeAtLeft (timeLabel, row);
    for (const auto& part : otherParts)
        placeAtLeft (part, row);
}

// The user can choose the first and the last day that a ranking of shares is about. This allows only days of the past
// year, and only a first day before the last one.
void CFundFlowListComplex::limitDays()
{
    using boost::gregorian::days;
    const boost::gregorian::months oneYear (12);
    const auto today = toDay (dvex::marketTime()), yesterday = today - days (1);

    // The last day is yesterday at the latest, and the first day is at least a day before it.
    DayRange lastDays { .earliest = today - oneYear, .latest = yesterday };
    DayRange firstDays { .earliest = yesterday - oneYear, .latest = yesterday - days (1) };

    // If one of the two days has been chosen already, it limits the other one.
    if (isSet (endDateBar.getDay()))
        firstDays.latest = endDateBar.getDay() - days (1);
    if (isSet (startDateBar.getDay()))
        lastDays.earliest = startDateBar.getDay() + days (1);
    startDateBar.setDayLimits (firstDays);
    endDateBar.setDayLimits (lastDays);
}

// The user has pressed 计算: the lists are ranked by the money that flowed in during the days that he has chosen.
void CFundFlowListComplex::rankByChosenDays()
{
    const auto firstDay = startDateBar.getDay();
    const auto lastDay = endDateBar.getDay();
    if (! isSet (firstDay) || ! isSet (lastDay))
    {
        showQZMessageBox ("提示"_s, "请选择时间段"_s);
        return;
    }
    period = { toDigits (firstDay), toDigits (lastDay) };
    if (tabHasSectors())
        getSectorFlows().setPeriod (period);
    getShareFlows().setPeriod (period);
}

// This page ranks shares by the money that large investors put into them. Some tabs also have a list of sectors, such
// as industries. This marks a tab as the current one. `blockId` names the group of shares or sectors in this tab.
void CFundFlowListComplex::selectTab (const juce::String& blockId)
{
    RankingPage::selectTab (blockId);

    // The user can choose for which days the money is counted. On a tab without sectors, only the list of shares gets
    // the chosen days. So the list of sectors gets them when a tab with sectors is opened.
    if (tabHasSectors() && getSectorFlows().getPeriod() != period)
        getSectorFlows().setPeriod (period);
}

// This page ranks shares and sectors by the money that large investors put into them. This ends the user's search and
// forgets the days that he had chosen.
void CFundFlowListComplex::restoreLists()
{
    // Without chosen days, today's amounts decide the order.
    period = {};
    getSectorFlows().clearPeriod();
    getShareFlows().clearPeriod();

    // After a search, only what was found is listed. showBlock() ends the search: the tab lists its whole block again,
    // which is a group of shares or of sectors.
    showBlock (getCurrentBlock());
}

// The user has pressed 恢复默认: the page looks as if he had neither searched nor chosen days.
void CFundFlowListComplex::restoreDefaults()
{
    searchBar.showText ({});
    startDateBar.setDay ({});
    endDateBar.setDay ({});
    restoreLists();
}

// The user has clicked a tab. Each tab lists a block, which is a group of shares or of sectors.
void CFundFlowListComplex::showTab (const juce::String& block)
{
    const auto codeToFind = getSearchedCode();

    // This marks the new tab, but doesn't fill its lists.
    selectTab (block);

    // If he has searched for a share or a sector, the new tab lists only what the search finds there. Otherwise, the
    // tab lists its whole block.
    if (codeToFind.isNotEmpty())
        search (codeToFind, SearchIn::currentTab);
    else
        showBlock (block);
}

// Builds a page that ranks shares by the money that large investors put into them, and shows it as the user left it.
// Each tab lists a block, which is a group of shares, or of sectors such as industries.
void CFundFlowListComplex::applyLayoutParams (const juce::var& settings)
{
    RankingPage::applyLayoutParams (settings);
    const auto formerState = getFormerState();

    // At the user's first visit, there is no former block, and the page begins with its default one.
    const auto formerBlock = formerState["block_id"].toString();
    const auto block = formerBlock.isNotEmpty() ? formerBlock : getCurrentBlock();

    // Mark the tab, and give the lists, which are still empty, their former days, order and scroll positions.
    selectTab (block);
    restorePeriod (formerState);
    restoreListStates (formerState);

    // If the user was searching, list only what he had found. "search" is the text that he had typed, and
    // "result_stock" the code of the share or sector that was found. Otherwise, list the whole block.
    if (wasSearching (formerState))
    {
        searchBar.showText (formerState["search"].toString());
        search (formerState["result_stock"].toString(), SearchIn::allTabs);
    }
    else
        showBlock (block);
}

// If the user had chosen days before he left the page, the lists are ranked by these days again.
void CFundFlowListComplex::restorePeriod (const juce::var& formerState)
{
    const auto firstDay = toDay (formerState["start_date"].toString());
    const auto lastDay = toDay (formerState["end_date"].toString());
    const bool isPeriod = isSet (firstDay) && isSet (lastDay) && firstDay < lastDay;
    if (! isPeriod)
        return;
    startDateBar.setDay (firstDay);
    endDateBar.setDay (lastDay);
    rankByChosenDays();
}

// What this page needs in order to look the same when the user comes back to it: its tab, the days that he has chosen,
// and his search. Each tab lists a block, which is a group of shares, or of sectors such as industries.
juce::var CFundFlowListComplex::getPageState() const
{
    // "block_id" is the current tab. "result_stock" is the share or sector that the user has found by a search, and
    // "search" the text that he had typed. withListStates() adds the selected rows, the order and the scroll positions.
    return withListStates ({ { "block_id", getCurrentBlock() }, { "data_mode", isSearching() ? searchMode : blockMode },
                             { "result_stock", getSearchedCode() }, { "start_date", period.start }, { "end_date", period.end },
                             { "search", isSearching() ? searchBar.getText() : juce::String() } });
}
