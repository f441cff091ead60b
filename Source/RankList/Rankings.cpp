#include "RankList/Rankings.h"

#include "QZ_Common/Json.h"
#include "RankList/Blocks.h"
#include "RankList/ColumnTitles.h"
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
constexpr int titleHeight = 24, rowCount = 10;
constexpr int tableTypeOfAllRankings = 5, columnsPerRanking = 4;                 // its columns are those of the first ranking, of the second...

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
}

CRankComponent::CRankComponent (const PanelContext& context, size_t number) : CQuotationViewBase (context), rankingNumber (number)
{
    auto& view = getTable().getView();
    view.setAllowedColumnFlags (TableColumns::visible | TableColumns::resizable);    // not sortable: a ranking keeps its order
    view.setRowHeight (24);

    const bool isOfLastMinutes = findPeriodOfField (rankings[rankingNumber].field) != nullptr;
    if (isOfLastMinutes)
    {
        for (const auto& period : periods)
            periodBox.addItem (period.text, period.minutes);
        periodBox.onChange = [this] { periodChosen(); };
        addAndMakeVisible (periodBox);
    }
    lookAndFeelChanged();
}

// The table type has the columns of all nine rankings in a row: this one takes its own four from there, and spreads them over its width.
void CRankComponent::prepareTitles (std::vector<stTableColumn>& columns)
{
    const size_t first = rankingNumber * columnsPerRanking;
    std::vector<juce::String> keys;
    for (size_t i = first; i < std::min (columns.size(), first + columnsPerRanking); ++i)
        keys.push_back (columns[i].key);
    constexpr int usualTableType = 0;
    columns = buildColumns (usualTableType, keys);

    if (const auto* period = findPeriodOfField (model->getBlock().sortField); period != nullptr && ! columns.empty())
    {
        columns.back().key = period->columnKey;          // the title stays: the box above says of how many minutes
        periodBox.setSelectedId (period->minutes, juce::dontSendNotification);
    }

    constexpr int barAndFrame = CTableView::scrollBarThickness + 2;
    int neededWidth = 0;
    for (const auto& column : columns)
        neededWidth += column.width;
    if (const int spareWidth = getWidth() - barAndFrame - neededWidth; spareWidth > 0)
        for (auto& column : columns)
            column.width += spareWidth * column.width / neededWidth;
}

void CRankComponent::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    auto next = model->getBlock();
    next.blockId = findBlockId (blockId).toStdString();
    next.count = rowCount;
    resetToTop (codeToSelect, rowToSelect);
    model->request (next);
    refreshRows();
}

// The user ranks the shares by their change over another number of minutes: the list begins anew with other shares and another column.
void CRankComponent::periodChosen()
{
    const auto* period = findRow (periods, &Period::minutes, periodBox.getSelectedId());
    if (period == nullptr || period->field == model->getBlock().sortField)
        return;
    setNextOrder (period->field, model->getBlock().descending);
    setTableType (tableTypeOfAllRankings);
    model->reset();

    const bool hasSelection = selectedCode.isNotEmpty(); // only one of the nine rankings has
    setBlock (juce::String (model->getBlock().blockId), {}, hasSelection ? 0 : noRow);
}

void CRankComponent::lookAndFeelChanged()
{
    CQuotationViewBase::lookAndFeelChanged();
    const auto title = findColour (skin::ranking::title), text = findColour (skin::ranking::period);
    for (const auto& [id, colour] : { std::pair { (int) juce::ComboBox::backgroundColourId, title }, { (int) juce::ComboBox::buttonColourId, title },
                                      { (int) juce::ComboBox::outlineColourId, juce::Colours::transparentBlack },
                                      { (int) juce::ComboBox::arrowColourId, text }, { (int) juce::ComboBox::textColourId, text } })
        periodBox.setColour (id, colour);
}

void CRankComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    g.setColour (findColour (skin::ranking::title));
    g.fillRect (0, 0, getWidth(), titleHeight);
    g.setFont (makeYaHeiFont (18.0f));
    g.setColour (findColour (skin::ranking::titleText));
    const auto& title = rankings[rankingNumber].title;
    const int periodX = getWidth() - 135, endOfCentredTitle = (getWidth() + getTextWidth (g.getCurrentFont(), title)) / 2;
    const bool reachesPeriod = periodBox.isVisible() && endOfCentredTitle > periodX;
    drawText (g, title, 0, 0, reachesPeriod ? periodX : getWidth(), titleHeight, juce::Justification::centred);
    if (periodBox.isVisible())
    {
        g.setColour (findColour (skin::ranking::period));
        drawText (g, "周期："_s, periodX, 0, 50, titleHeight, juce::Justification::centred);
    }
}

void CRankComponent::resized()
{
    periodBox.setBounds (getWidth() - 82, 0, 80, titleHeight);
    const int formerWidth = getTable().getWidth();
    placeTable (getLocalBounds().withTrimmedTop (titleHeight));
    if (getTable().getWidth() != formerWidth)
        setTableType (tableTypeOfAllRankings);           // makes the columns anew, which prepareTitles spreads over the width
}

//======================================================================================================================
// Nine rankings, each in a panel of its own. Only one of them has a selected row: whoever selects one takes it from the other rankings.
CRankListComponent::CRankListComponent (const PanelContext& context) : BaseComponent (context)
{
    for (size_t i = 0; i < lists.size(); ++i)
    {
        const auto settings = makeObject ({ { "QuotationViewType", tableTypeOfAllRankings }, { "sortTitleId", rankings[i].field },
                                            { "asc", ! rankings[i].descending } });
        lists[i] = std::make_unique<InnerPanel> (*this);
        lists[i]->followsCommands = false;
        lists[i]->show ({ .componentName = getComponentName() + "_" + juce::String (i + 1), .groupName = getGroupName() }, settings,
                        [i] (const PanelContext& inner) { return std::make_unique<CRankComponent> (inner, i); });
        sendSelectionInNameOf (*this, getRanking (i), [this, i]
        {
            if (listInUse == i)
                return;
            listInUse = i;
            for (size_t other = 0; other < lists.size(); ++other)
                if (other != i)
                    getRanking (other).deselect();
        });
    }
}

CRankComponent& CRankListComponent::getRanking (size_t number) const { return *static_cast<CRankComponent*> (lists[number]->get()); }

void CRankListComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    const auto pageState = isMainModule ? getStateToRestore() : juce::var();     // the page keeps the state of its main panel only
    const auto listStates = readElements (pageState, "Lists");
    for (size_t i = 0; i < lists.size(); ++i)
        getRanking (i).restoreListState (listStates[static_cast<int> (i)]);

    const auto formerBlock = readText (pageState, "Block");
    const auto blockToShow = formerBlock.isNotEmpty() ? formerBlock : settings["defaultBlock"].toString();
    setBlockForAll (findBlockId (blockToShow), static_cast<size_t> (readInt (pageState, "Chosen")));
    if (tabBar != nullptr)
        tabBar->selectTabByName (listKeyOfBlockId (block));
    resized();
}

juce::var CRankListComponent::getPageState() const
{
    juce::Array<juce::var> states;
    for (const auto& list : lists)
        states.add (static_cast<CRankComponent*> (list->get())->getListState());
    return makeObject ({ { "Block", block }, { "Lists", states }, { "Chosen", static_cast<int> (listInUse) } });
}

void CRankListComponent::tabChanged (const TabEvent& tab) { setBlockForAll (blockIdOfListKey (tab.id), listInUse); }

// All rankings show the shares of this block. Only one of them selects its first row.
void CRankListComponent::setBlockForAll (const juce::String& blockId, size_t listThatSelects)
{
    if (blockId.isEmpty())
        return;
    block = blockId;
    listInUse = listThatSelects;
    for (size_t i = 0; i < lists.size(); ++i)
        getRanking (i).showBlockAsLeft (blockId, i == listInUse ? 0 : CQuotationViewBase::noRow);
}

bool CRankListComponent::keyPressed (const juce::KeyPress& key)
{
    if (key.getKeyCode() == juce::KeyPress::escapeKey)
        return tabBar != nullptr && tabBar->selectPreviousTab();
    return BaseComponent::keyPressed (key);
}

void CRankListComponent::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::pageGaps)); }

void CRankListComponent::resized()
{
    constexpr int gapWidth = 1;
    auto area = placeTabBar().reduced (gapWidth, 0);
    if (tabBar != nullptr && tabBar->isAboveContent())
        area.removeFromTop (gapWidth);
    else if (tabBar != nullptr)
        area.removeFromBottom (gapWidth);

    // Three rows of three lists. The last of each takes what the division leaves over.
    const int width = (area.getWidth() - 2 * gapWidth) / 3, height = (area.getHeight() - 2 * gapWidth) / 3;
    for (size_t row = 0; row < 3; ++row)
    {
        auto rowArea = row < 2 ? area.removeFromTop (height) : area;
        area.removeFromTop (gapWidth);
        for (size_t column = 0; column < 3; ++column)
        {
            lists[row * 3 + column]->setBounds (column < 2 ? rowArea.removeFromLeft (width) : rowArea);
            rowArea.removeFromLeft (gapWidth);
        }
    }
}
}
