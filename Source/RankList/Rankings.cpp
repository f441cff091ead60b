#include "RankList/Rankings.h"

#include "QZ_Common/Json.h"
#include "RankList/Blocks.h"
#include "RankList/GroupedLists.h"
#include "constants/ConstantText.h"
#include "constants/Tables.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

namespace RankList
{
namespace
{
constexpr int titleHeight = 24;
constexpr int periodWidth = 135;                         // at the right of the title: "周期：" (period) and the box to choose it
constexpr int columnsPerRanking = 4;
constexpr int firstRow = 0;

struct Ranking { ConstantText title; int field; bool descending; };
constexpr Ranking rankings[]
{
    { "今日涨幅排名", changePercentField, true }, { "今日跌幅排名", changePercentField, false }, { "今日振幅排名", amplitudeField, true },
    { "快速涨幅排名", changeFiveMinutesField, true }, { "快速跌幅排名", changeFiveMinutesField, false }, { "今日量比排名", volumeRatioField, true },
    { "即时委比前几名", orderRatioField, true }, { "即时委比后几名", orderRatioField, false }, { "今日成交额排名", amountField, true },
};

// Two of the rankings are by the change of the last minutes: the user chooses how many.
struct Period { int minutes, field; ConstantText text, columnKey; };
constexpr Period periods[] { { 1, changeOneMinuteField, "1分钟", "ZhangFu_1_min%" }, { 5, changeFiveMinutesField, "5分钟", "ZhangFu_5_min%" } };

const Period* findPeriodOfField (int field) { return findRow (periods, &Period::field, field); }

// Makes the columns wider, in proportion, until they fill the given width.
void spreadColumns (std::vector<stTableColumn>& columns, int width)
{
    int neededWidth = 0;
    for (const auto& column : columns)
        neededWidth += column.width;
    const int spareWidth = width - neededWidth;
    if (spareWidth > 0)
        for (auto& column : columns)
            column.width += spareWidth * column.width / neededWidth;
}
}

CRankComponent::CRankComponent (const PanelContext& context, size_t number) : CQuotationViewBase (context), rankingNumber (number)
{
    maximumRowCount = 10;
    getTable().getView().setAllowedColumnFlags (TableColumns::visible | TableColumns::resizable);
    getTable().getView().setRowHeight (24);
    if (findPeriodOfField (rankings[number].field) != nullptr)
        addPeriodBox();
    lookAndFeelChanged();
}

void CRankComponent::addPeriodBox()
{
    for (const auto& period : periods)
        periodBox.addItem (period.text, period.minutes);
    periodBox.onChange = [this] { periodChosen(); };
    addAndMakeVisible (periodBox);
}

// Chooses the columns of this ranking, which is one of nine lists on a page, and fits them to the width of the list.
// At first, `columns` has the columns of all nine rankings, one ranking after the other.
void CRankComponent::prepareTitles (std::vector<stTableColumn>& columns)
{
    const auto firstColumn = columns.begin() + static_cast<int> (rankingNumber) * columnsPerRanking;
    columns = std::vector (firstColumn, firstColumn + columnsPerRanking);

    // In some rankings, the last column shows the change of the price over a period that the user chooses.
    showChosenPeriod (columns.back());

    // The scroll bar and the frame at both sides also need room.
    constexpr int frameWidth = 1;
    spreadColumns (columns, getWidth() - CTableView::scrollBarThickness - 2 * frameWidth);
}

// Some rankings are by the change over the last minutes. Their last column shows this change, and the user chooses the number of minutes.
void CRankComponent::showChosenPeriod (stTableColumn& lastColumn)
{
    const auto* period = findPeriodOfField (model->getRequest().sortField);
    if (period == nullptr)
        return;
    lastColumn.key = period->columnKey;
    periodBox.setSelectedId (period->minutes, juce::dontSendNotification);
}

// This list ranks shares by how much their prices have changed over the last minutes.
// The user has just chosen another number of minutes, so the ranking is loaded anew.
void CRankComponent::periodChosen()
{
    // For each number of minutes, there is a `field`: the figure by which the list is sorted.
    const auto presentOrder = model->getRequest();
    const auto* period = findRow (periods, &Period::minutes, periodBox.getSelectedId());
    if (period == nullptr || period->field == presentOrder.sortField)
        return;

    // One of the columns shows this figure, so the columns change, too.
    setNextOrder (period->field, presentOrder.descending);
    renewColumns();
    model->reset();

    // The selected share may be missing in the new ranking. So the first row is selected in its place.
    const bool hasSelection = selectedCode.isNotEmpty();
    loadRanking (hasSelection ? firstRow : noRow);
}

void CRankComponent::lookAndFeelChanged()
{
    CQuotationViewBase::lookAndFeelChanged();
    periodBox.setColour (juce::ComboBox::backgroundColourId, findColour (skin::ranking::title));
    periodBox.setColour (juce::ComboBox::buttonColourId, findColour (skin::ranking::title));
    periodBox.setColour (juce::ComboBox::outlineColourId, juce::Colours::transparentBlack);
    periodBox.setColour (juce::ComboBox::arrowColourId, findColour (skin::ranking::period));
    periodBox.setColour (juce::ComboBox::textColourId, findColour (skin::ranking::period));
}

void CRankComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    g.setColour (findColour (skin::ranking::title));
    g.fillRect (0, 0, getWidth(), titleHeight);
    g.setFont (makeYaHeiFont (18.0f));
    g.setColour (findColour (skin::ranking::titleText));
    const auto& title = rankings[rankingNumber].title;
    const int periodX = getWidth() - periodWidth;
    const int endOfCentredTitle = (getWidth() + getTextWidth (g.getCurrentFont(), title)) / 2;
    const bool wouldCoverPeriod = periodBox.isVisible() && endOfCentredTitle > periodX;
    const int widthForTitle = wouldCoverPeriod ? periodX : getWidth();
    drawText (g, title, 0, 0, widthForTitle, titleHeight, juce::Justification::centred);

    if (periodBox.isVisible())
    {
        constexpr int labelWidth = 50;
        g.setColour (findColour (skin::ranking::period));
        drawText (g, "周期："_s, periodX, 0, labelWidth, titleHeight, juce::Justification::centred);
    }
}

// The table stands below the title. Its columns always fill its width.
void CRankComponent::resized()
{
    constexpr int boxWidth = 80, marginOfBox = 2;
    periodBox.setBounds (getWidth() - boxWidth - marginOfBox, 0, boxWidth, titleHeight);
    const int formerWidth = getTable().getWidth();
    placeTable (getLocalBounds().withTrimmedTop (titleHeight));
    if (getTable().getWidth() != formerWidth)
        renewColumns();
}

CRankListComponent::CRankListComponent (const PanelContext& context) : BaseComponent (context)
{
    for (size_t i = 0; i < panels.size(); ++i)
        makeRanking (i);
}

// Makes one of the nine rankings on this page, for example the list of the shares that have risen most today.
// Other panels of the page, such as a chart, will show the share that the user selects in it.
void CRankListComponent::makeRanking (size_t number)
{
    // These are the settings that a list usually finds in the file that describes its page.
    const auto& ranking = rankings[number];
    const auto settings = makeObject ({ { "QuotationViewType", CRankComponent::tableTypeOfAllRankings }, { "sortTitleId", ranking.field },
                                        { "asc", ! ranking.descending } });
    const auto name = getComponentName() + "_" + juce::String (number + 1);
    const auto makeList = [number] (const PanelContext& context) { return std::make_unique<CRankComponent> (context, number); };

    // The list doesn't change when the user selects a share in another panel.
    panels[number] = std::make_unique<InnerPanel> (*this);
    panels[number]->followsOtherPanels = false;
    panels[number]->show ({ .componentName = name, .pageTitle = getPageTitle() }, settings, makeList);

    // Only one of the nine rankings has a selected share.
    showSelectionInOtherPanels (*this, getList (number), [this, number] { deselectOtherRankings (number); });
}

// Takes back the selection in all other rankings when the user selects a share in this one.
void CRankListComponent::deselectOtherRankings (size_t list)
{
    if (listWithSelection == list)
        return;
    listWithSelection = list;
    for (size_t i = 0; i < panels.size(); ++i)
        if (i != list)
            getList (i).deselect();
}

CRankComponent& CRankListComponent::getList (size_t number) const { return *static_cast<CRankComponent*> (panels[number]->get()); }

// Shows the rankings as the user left them. If he comes for the first time, the settings name the block whose shares
// are ranked. A block is a group of shares, such as a sector or a whole market.
void CRankListComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);

    // This gives each list its former order and selection, but no shares yet.
    const auto formerState = getStateToRestore();
    restoreLists (formerState);

    // Each block has an id. The settings name a block by a short key instead, such as "HS_A", so its id is looked up.
    const auto formerBlockId = readText (formerState, "Block");
    const auto blockId = formerBlockId.isNotEmpty() ? formerBlockId : toBlockId (settings["defaultBlock"].toString());
    setBlockForAll (blockId);

    // Select the tab of this block. The name of the tab is the short key of the block.
    const auto tabName = listKeyOfBlockId (blockId);
    if (tabBar != nullptr)
        tabBar->selectTabByName (tabName);
    resized();
}

void CRankListComponent::restoreLists (const juce::var& formerState)
{
    const auto listStates = readElements (formerState, "Lists");
    for (size_t i = 0; i < panels.size(); ++i)
        getList (i).restoreListState (listStates[static_cast<int> (i)]);
    listWithSelection = static_cast<size_t> (readInt (formerState, "ListWithSelection"));
}

juce::var CRankListComponent::getPageState() const
{
    juce::Array<juce::var> states;
    for (size_t i = 0; i < panels.size(); ++i)
        states.add (getList (i).getListState());
    return makeObject ({ { "Block", block }, { "Lists", states }, { "ListWithSelection", static_cast<int> (listWithSelection) } });
}

void CRankListComponent::tabChanged (const TabEvent& tab) { setBlockForAll (blockIdOfListKey (tab.id)); }

// Ranks the shares of a block, such as a sector or a whole market, in all lists of this page.
void CRankListComponent::setBlockForAll (const juce::String& blockId)
{
    if (blockId.isEmpty())
        return;
    block = blockId;
    for (size_t i = 0; i < panels.size(); ++i)
        getList (i).showBlockAsUserLeftIt (blockId, getUsualSelection (i));
}

// The row that is selected in a list until the user selects one. Only one list of the page has a selected row.
int CRankListComponent::getUsualSelection (size_t list) const { return list == listWithSelection ? firstRow : CQuotationViewBase::noRow; }

// Escape goes back to the former tab. All other keys are for the ranking with the selected share.
bool CRankListComponent::keyPressed (const juce::KeyPress& key)
{
    if (key.getKeyCode() == juce::KeyPress::escapeKey)
        return tabBar != nullptr && tabBar->selectPreviousTab();
    return getList (listWithSelection).keyPressed (key);
}

void CRankListComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::pageGaps)); }

void CRankListComponent::resized()
{
    constexpr int gapWidth = 1;
    auto area = placeTabBarAndGetRest().reduced (gapWidth, 0);
    if (tabBar != nullptr && tabBar->isAboveContent())
        area.removeFromTop (gapWidth);
    else if (tabBar != nullptr)
        area.removeFromBottom (gapWidth);

    const int width = (area.getWidth() - 2 * gapWidth) / 3, height = (area.getHeight() - 2 * gapWidth) / 3;
    for (size_t row = 0; row < 3; ++row)
    {
        auto rowArea = row < 2 ? area.removeFromTop (height) : area;
        area.removeFromTop (gapWidth);
        for (size_t column = 0; column < 3; ++column)
        {
            panels[row * 3 + column]->setBounds (column < 2 ? rowArea.removeFromLeft (width) : rowArea);
            rowArea.removeFromLeft (gapWidth);
        }
    }
}
}
