#include "info/StarsView.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/TradeCalendar.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr const char* allSectorsIndex = "QZ885520";
constexpr int titleHeight = 26, strengthWidth = 70, forceHeight = 40;

int64_t midnightOf (Day day) { return juce::Time (day.year(), day.month() - 1, day.day(), 0, 0).toMilliseconds() / 1000; }
}

//======================================================================================================================
CStarsTitle::CStarsTitle()
{
    addAndMakeVisible (dateBar);
    lookAndFeelChanged();
}

void CStarsTitle::lookAndFeelChanged()
{
    dateBar.setColours (getSkinColour (skin::selection::outline), getSkinColour (skin::window::background),
                        getSkinColour (skin::hotSpot::selectedBlock));
}

void CStarsTitle::setBlocks (const juce::String& block, const juce::String& selected)
{
    blockName = juce::String (findBlock (block).name);
    selectedName = juce::String (findBlock (selected).name);                     // empty if a share is selected, not a sector
    selectedCode = selected;
    repaint();
}

void CStarsTitle::resized() { dateBar.setBounds (getWidth() - 145, getHeight() - 24, 140, 24); }

void CStarsTitle::paint (juce::Graphics& g)
{
    auto area = getLocalBounds().withTrimmedLeft (20).withRight (dateBar.getX());
    const auto drawFromLeft = [&] (const juce::String& text, int colour, int gap)
    {
        g.setColour (getSkinColour (colour));
        drawText (g, text, area, juce::Justification::bottomLeft, true);
        area.removeFromLeft (getTextWidth (g.getCurrentFont(), text) + gap);
    };

    g.setFont (makeYaHeiFont (21.0f));
    drawFromLeft (blockName, skin::hotSpot::parentBlock, 10);
    drawFromLeft (selectedName, skin::hotSpot::selectedBlock, 15);
    g.setFont (makeYaHeiFont (16.0f));
    area.removeFromBottom (2);                           // on one line with the larger text
    drawFromLeft ("强度:"_s, skin::hotSpot::selectedBlock, 0);
    const bool isWeak = value && value->strength < 0;
    drawFromLeft (value ? formatFixed (value->strength, 2) : juce::String ("    "), isWeak ? skin::hotSpot::weak : skin::hotSpot::strong, 10);
    drawFromLeft ("  力度:"_s, skin::hotSpot::selectedBlock, 0);
    drawFromLeft (value ? formatFixed (value->force, 2) : juce::String(), skin::hotSpot::selectedBlock, 0);
}

//======================================================================================================================
CStarsView::CStarsView (const PanelContext& context) : BaseComponent (context)
{
    needsStock = false;                                  // the page shows all sectors of a kind
    for (auto* part : std::initializer_list<juce::Component*> { &title, &xAxis, &yAxis, &plot })
        addAndMakeVisible (part);
    title.dateBar.onDateChanged = [this] { pickDay(); };
    plot.onBlockClicked = [this] (const juce::String& code)
    {
        CComponentMgr::getInstance()->postToComponent (toMainContent (HubCommand::selectSector).from (getComponentName())
                                                           .set ("Code", juce::String()).set ("BlockPath", code)
                                                           .set ("TypeLinkage", ComponentParams::marketList).set ("SourceLinkage", juce::String()));
    };
    data.listener = this;
    indexQuote.listener = this;
    indexQuote.setCode (allSectorsIndex);
}

// The user has chosen a sector, another kind of sectors or another day in the page's list: the chart follows.
void CStarsView::commandArrived (const ComponentCommand& command)
{
    if (! command.is (HubCommand::stockChosen))
        return;

    const auto time = command.getInt64 ("Time");
    const bool isToday = time == 0 || toDay (time) == currentDay;
    const auto date = isToday ? juce::String() : toText (toDay (time));
    const auto newBlock = command.getText ("BlockPath");
    const auto block = newBlock.isNotEmpty() ? newBlock : data.getBlockId();
    const auto selected = command.getText ("Code");

    title.setBlocks (block, selected);
    plot.select (selected);
    if (block != data.getBlockId() || date != data.getDate())
        data.setBlock (block, date);
    showDayInDateField();
    const auto value = data.getValues().find (selected);
    title.setValue (value != data.getValues().end() ? std::optional (value->second) : std::nullopt);
}

void CStarsView::showDayInDateField()
{
    const bool isToday = data.getDate().isEmpty();
    title.dateBar.setDay (isToday ? currentDay : toDay (data.getDate()));
}

// The values of all sectors have come, or the former ones are void.
void CStarsView::onDataReady()
{
    const auto& range = data.getRange();
    const auto& values = data.getValues();
    xAxis.setRange (range.forceMax, range.forceMin);
    yAxis.setRange (range.strengthMax, range.strengthMin);
    plot.setData (title.getSelectedCode(), values);
    const auto value = values.find (title.getSelectedCode());
    title.setValue (value != values.end() ? std::optional (value->second) : std::nullopt);
}

// The index over all sectors tells which day it is at the exchange, and when the first trade of the day was made. Then the chart of
// the present day begins anew.
void CStarsView::quoteChanged()
{
    const auto time = indexQuote.getLatestQuote().time;
    if (time == 0)
        return;

    const bool isNewDay = toDay (time) != currentDay;
    currentDay = toDay (time);
    if (isNewDay || ! isCalendarComplete)
        updateCalendar();

    const bool wasBeforeFirstTrade = isBeforeFirstTrade;
    isBeforeFirstTrade = indexQuote.isBeforeFirstTrade();
    const bool tradingBegan = wasBeforeFirstTrade && ! isBeforeFirstTrade;

    const bool showsPastDay = data.getDate().isNotEmpty();
    if (showsPastDay)
        return;
    if (isNewDay && ! data.getValues().empty())
        data.clear();
    else if (tradingBegan)
        data.refresh();
    if (isNewDay)
        showDayInDateField();
}

// The user can pick a trading day of the past month. Until the exchange's calendar is there, he can pick any day.
void CStarsView::updateCalendar()
{
    const auto earliest = currentDay - boost::gregorian::months (1);
    std::set<Day> days;
    for (const auto noon : TradeCalendar_Mgr::getInstance()->getTradingDays (midnightOf (earliest), midnightOf (currentDay)))
        days.insert (toDay (noon));
    isCalendarComplete = ! days.empty();
    title.dateBar.setDayLimits ({ .earliest = earliest, .latest = currentDay });
    title.dateBar.setAllowedDays (days);
}

// The user has picked a day. The page's sector list is told to show it, and then tells this chart.
void CStarsView::pickDay()
{
    const auto day = title.dateBar.getDay();
    if (! isSet (day))
        return;
    constexpr int64_t now = 0;
    const auto time = static_cast<juce::int64> (day == currentDay ? now : midnightOf (day));
    CComponentMgr::getInstance()->postToComponent (toMainContent (HubCommand::changeDay).from (getComponentName()).set ("Time", time)
                                                       .set ("TypeLinkage", ComponentParams::marketList).set ("SourceLinkage", juce::String()));
}

void CStarsView::resized()
{
    auto area = getLocalBounds();
    title.setBounds (area.removeFromTop (titleHeight));
    yAxis.setBounds (area.removeFromLeft (strengthWidth).withTrimmedBottom (forceHeight));
    xAxis.setBounds (area.removeFromBottom (forceHeight));
    plot.setBounds (area);
}
