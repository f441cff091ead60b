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
constexpr int titleHeight = 24, rowCount = 10, rankingTable = 5, columnsPerList = 4;

struct Ranking { ConstantText title; int field; bool descending; };
constexpr Ranking rankings[]
{
    { "今日涨幅排名", 199, true }, { "今日跌幅排名", 199, false }, { "今日振幅排名", 201, true },
    { "快速涨幅排名", 231, true }, { "快速跌幅排名", 231, false }, { "今日量比排名", 205, true },
    { "即时委比前几名", 203, true }, { "即时委比后几名", 203, false }, { "今日成交额排名", 43, true },
};

struct SpeedPeriod { int minutes, field; ConstantText text, columnKey; };
constexpr SpeedPeriod speedPeriods[] { { 1, 230, "1分钟", "ZhangFu_1_min%" }, { 5, 231, "5分钟", "ZhangFu_5_min%" } };

const SpeedPeriod* findSpeed (int field) { return findRow (speedPeriods, &SpeedPeriod::field, field); }
}

CRankComponent::CRankComponent (const PanelContext& context, size_t rankingNumber) : CQuotationViewBase (context), ranking (rankingNumber)
{
    auto& view = getTable().getView();
    view.setAllowedColumnFlags (TableColumns::visible | TableColumns::resizable);    // each list has its own order for good
    view.setRowHeight (24);

    if (findSpeed (rankings[ranking].field) != nullptr)
    {
        for (const auto& speed : speedPeriods)
            period.addItem (speed.text, speed.minutes);
        period.onChange = [this] { periodChosen(); };
        addAndMakeVisible (period);
    }
    lookAndFeelChanged();
}

void CRankComponent::prepareTitles (std::vector<stTableColumn>& columns)
{
    std::vector<juce::String> keys;
    for (size_t i = ranking * columnsPerList; i < std::min (columns.size(), (ranking + 1) * columnsPerList); ++i)
        keys.push_back (columns[i].key);
    columns = buildColumns (0, keys);
    if (const auto* speed = findSpeed (model->getBlock().sortField); speed != nullptr && ! columns.empty())
    {
        columns.back().key = speed->columnKey;           // the title stays: the box above says of how many minutes
        period.setSelectedId (speed->minutes, juce::dontSendNotification);
    }

    // The list is as wide as its cell, and so are its columns.
    constexpr int barAndFrame = CTableView::scrollBarThickness + 2;
    int needed = 0;
    for (const auto& column : columns)
        needed += column.width;
    if (const int spare = getWidth() - barAndFrame - needed; spare > 0)
        for (auto& column : columns)
            column.width += spare * column.width / needed;
}

void CRankComponent::setBlock (const juce::String& blockId, const juce::String& codeToSelect, int rowToSelect)
{
    auto next = model->getBlock();
    next.blockId = findBlockId (blockId).toStdString();
    next.count = rowCount;
    resetToTop (codeToSelect, rowToSelect);
    model->request (next);
    refreshRows (false);
}

void CRankComponent::periodChosen()
{
    const auto* chosen = findRow (speedPeriods, &SpeedPeriod::minutes, period.getSelectedId());
    if (chosen == nullptr || chosen->field == model->getBlock().sortField)
        return;
    setSortField (chosen->field, false);
    setTableType (rankingTable);
    model->reset();                                      // the first ten of the other period don't belong here
    setBlock (juce::String (model->getBlock().blockId), {}, selectedCode.isNotEmpty() ? 0 : -1);         // the mark stays in the list that has it
}

void CRankComponent::lookAndFeelChanged()
{
    CQuotationViewBase::lookAndFeelChanged();
    const auto title = findColour (skin::ranking::title), text = findColour (skin::ranking::period);
    for (const auto& [id, colour] : { std::pair { (int) juce::ComboBox::backgroundColourId, title }, { (int) juce::ComboBox::buttonColourId, title },
                                      { (int) juce::ComboBox::outlineColourId, juce::Colours::transparentBlack },
                                      { (int) juce::ComboBox::arrowColourId, text }, { (int) juce::ComboBox::textColourId, text } })
        period.setColour (id, colour);
}

void CRankComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    g.setColour (findColour (skin::ranking::title));
    g.fillRect (0, 0, getWidth(), titleHeight);
    g.setFont (makeYaHeiFont (18.0f));
    g.setColour (findColour (skin::ranking::titleText));
    const auto& title = rankings[ranking].title;
    const int periodX = getWidth() - 135;
    const bool reachesPeriod = period.isVisible() && (getWidth() + getTextWidth (g.getCurrentFont(), title)) / 2 > periodX;
    drawText (g, title, 0, 0, reachesPeriod ? periodX : getWidth(), titleHeight, juce::Justification::centred);
    if (period.isVisible())
    {
        g.setColour (findColour (skin::ranking::period));
        drawText (g, "周期："_s, periodX, 0, 50, titleHeight, juce::Justification::centred);
    }
}

void CRankComponent::resized()
{
    period.setBounds (getWidth() - 82, 0, 80, titleHeight);
    const int former = getTable().getWidth();
    placeTable (getLocalBounds().withTrimmedTop (titleHeight));
    if (getTable().getWidth() != former)
        setTableType (rankingTable);                     // new widths for the columns
}

//======================================================================================================================
CRankListComponent::CRankListComponent (const PanelContext& context) : BaseComponent (context)
{
    for (size_t i = 0; i < lists.size(); ++i)
    {
        const auto settings = makeObject ({ { "QuotationViewType", rankingTable }, { "sortTitleId", rankings[i].field },
                                            { "asc", ! rankings[i].descending } });
        lists[i] = std::make_unique<InnerPanel> (*this);
        lists[i]->followsCommands = false;
        lists[i]->show ({ .componentName = getComponentName() + "_" + juce::String (i + 1), .groupName = getGroupName() }, settings,
                        [i] (const PanelContext& inner) { return std::make_unique<CRankComponent> (inner, i); });
        sendSelectionInNameOf (*this, *static_cast<CRankComponent*> (lists[i]->get()), [this, i]
        {
            if (std::exchange (chosen, i) != i)
                for (auto& other : lists)
                    if (other != lists[i])
                        static_cast<CRankComponent*> (other->get())->deselect();
        });
    }
}

void CRankListComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    const auto state = isMainModule ? getStateToRestore() : juce::var();
    const auto listStates = readElements (state, "Lists");                       // with the periods of the speed lists
    for (size_t i = 0; i < lists.size(); ++i)
        static_cast<CRankComponent*> (lists[i]->get())->restoreListState (listStates[static_cast<int> (i)]);
    const auto kept = readText (state, "Block");
    setBlockForAll (findBlockId (kept.isNotEmpty() ? kept : settings["defaultBlock"].toString()), static_cast<size_t> (readInt (state, "Chosen")));
    if (tabBar != nullptr)
        tabBar->selectTabByName (listKeyOfBlockId (block));
    resized();
}

juce::var CRankListComponent::getPageState() const
{
    juce::Array<juce::var> states;
    for (const auto& list : lists)
        states.add (static_cast<CRankComponent*> (list->get())->getListState());
    return makeObject ({ { "Block", block }, { "Lists", states }, { "Chosen", static_cast<int> (chosen) } });
}

void CRankListComponent::tabChanged (const TabEvent& tab) { setBlockForAll (blockIdOfListKey (tab.id), chosen); }

void CRankListComponent::setBlockForAll (const juce::String& blockId, size_t marked)
{
    if (blockId.isEmpty())
        return;
    block = blockId;
    chosen = marked;
    for (size_t i = 0; i < lists.size(); ++i)
        static_cast<CRankComponent*> (lists[i]->get())->showBlockAsLeft (blockId, i == chosen ? 0 : -1);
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
    auto area = placeTabBar().reduced (1, 0);
    if (tabBar != nullptr)
        tabBar->isAboveContent() ? area.removeFromTop (1) : area.removeFromBottom (1);

    const int width = (area.getWidth() - 2) / 3, height = (area.getHeight() - 2) / 3;
    for (size_t row = 0; row < 3; ++row)
    {
        auto line = row < 2 ? area.removeFromTop (height) : area;
        area.removeFromTop (1);
        for (size_t column = 0; column < 3; ++column)
        {
            lists[row * 3 + column]->setBounds (column < 2 ? line.removeFromLeft (width) : line);
            line.removeFromLeft (1);
        }
    }
}
}
