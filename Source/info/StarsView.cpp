#include "info/StarsView.h"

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
const juce::String strengthLabel = "强度:"_s, blanksIfUnknown = "    ", forceLabel = "  力度:"_s;

int64_t midnightOf (Day day) { return juce::Time (day.year(), day.month() - 1, day.day(), 0, 0).toMilliseconds() / 1000; }
}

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

// Names the list of sectors that the chart shows, and the selected sector.
void CStarsTitle::setBlocks (const juce::String& listOfSectors, const juce::String& selected)
{
    blockName = juce::String (findBlock (listOfSectors).name);
    selectedName = juce::String (findBlock (selected).name);
    selectedCode = selected;
    repaint();
}

void CStarsTitle::resized() { dateBar.setBounds (getWidth() - 145, getHeight() - 24, 140, 24); }

// Writes the names of the list and of the selected sector, and the sector's strength and force.
void CStarsTitle::paint (juce::Graphics& g)
{
    auto area = getLocalBounds().withTrimmedLeft (20).withRight (dateBar.getX());
    const auto drawFromLeft = [&] (const juce::String& text, int colour, int gapAfterText = 0)
    {
        g.setColour (getSkinColour (colour));
        drawText (g, text, area, juce::Justification::bottomLeft, true);
        area.removeFromLeft (getTextWidth (g.getCurrentFont(), text) + gapAfterText);
    };

    g.setFont (makeYaHeiFont (21.0f));
    drawFromLeft (blockName, skin::hotSpot::parentBlock, 10);
    drawFromLeft (selectedName, skin::hotSpot::selectedBlock, 15);
    g.setFont (makeYaHeiFont (16.0f));
    area.removeFromBottom (2);                           // on one line with the larger text
    const juce::String strength = value ? formatFixed (value->strength, 2) : blanksIfUnknown;
    const bool isWeak = value && value->strength < 0;
    drawFromLeft (strengthLabel, skin::hotSpot::selectedBlock);
    drawFromLeft (strength, isWeak ? skin::hotSpot::weak : skin::hotSpot::strong, 10);
    drawFromLeft (forceLabel, skin::hotSpot::selectedBlock);
    if (value)
        drawFromLeft (formatFixed (value->force, 2), skin::hotSpot::selectedBlock);
}

// Makes the panel that compares the sectors of the stock market: groups of shares, such as those of all banks.
// Each sector is a bubble in a chart (`plot`). The title above it has a field where the user can pick another day.
CStarsView::CStarsView (const PanelContext& context) : BaseComponent (context)
{
    // Other panels are hidden while nothing is selected in the list beside them. This one shows many sectors anyway.
    needsStock = false;

    for (auto* part : std::initializer_list<juce::Component*> { &title, &xAxis, &yAxis, &plot })
        addAndMakeVisible (part);
    title.dateBar.onDateChanged = [this] { pickDay(); };
    plot.onBlockClicked = [this] (const juce::String& sector) { pickSector (sector); };

    // onDataReady() is called when the values of the sectors have come.
    data.listener = this;

    // The quotes (latest prices) of this index tell which day it is at the exchange, and when trading begins there.
    indexQuote.listener = this;
    indexQuote.setCode (allSectorsIndex);
}

// This chart compares the sectors of the market, such as banks. A list beside it sends `stockChosen` when the user
// picks a sector, another list of sectors or another day there. The chart then shows the same.
void CStarsView::commandArrived (const ComponentCommand& command)
{
    if (! command.is (HubCommand::stockChosen))
        return;

    // Without a new list, the chart keeps the present one.
    const auto sector = command.getText ("Code");
    const auto newList = command.getText ("BlockPath");
    const auto listOfSectors = newList.isNotEmpty() ? newList : data.getBlockId();

    // For today, the date is an empty text.
    const auto timeOrZeroForToday = command.getInt64 ("Time");
    const bool isToday = timeOrZeroForToday == 0 || toDay (timeOrZeroForToday) == currentDay;
    const auto date = isToday ? juce::String() : toText (toDay (timeOrZeroForToday));

    title.setBlocks (listOfSectors, sector);
    plot.select (sector);
    data.setBlock (listOfSectors, date);
    showDayInDateField();
    showValueInTitle();
}

// The title tells the strength and force of the selected sector, if these are known.
void CStarsView::showValueInTitle()
{
    const auto& values = data.getValues();
    const auto selected = values.find (title.getSelectedCode());
    title.setValue (selected != values.end() ? std::optional (selected->second) : std::nullopt);
}

void CStarsView::showDayInDateField()
{
    const bool isToday = data.getDate().isEmpty();
    title.dateBar.setDay (isToday ? currentDay : toDay (data.getDate()));
}

// The values of all sectors have come, or the former values no longer count.
void CStarsView::onDataReady()
{
    const auto& range = data.getRange();
    xAxis.setRange (range.forceMax, range.forceMin);
    yAxis.setRange (range.strengthMax, range.strengthMin);
    plot.setData (data.getValues());
    showValueInTitle();
}

// Called when an index has a new quote, that is, its latest price and the time. From this, the chart learns that a new
// day has begun at the exchange, or that the first trade of the day was made.
void CStarsView::quoteChanged()
{
    // There may be no quote yet.
    const auto time = indexQuote.getLatestQuote().time;
    if (time == 0)
        return;

    // beginDay() also updates the calendar in which the user can pick a day.
    const bool hasNewDayBegun = toDay (time) != currentDay;
    if (hasNewDayBegun)
        beginDay (toDay (time));

    // As long as the exchange hasn't sent its trading days, each quote updates the calendar once more.
    if (! hasNewDayBegun && ! areTradingDaysKnown)
        updateCalendar();

    // Before the first trade of the day, the chart has no values to show. When trading begins, it asks for values.
    const bool hasTradingBegun = wasBeforeFirstTrade && ! indexQuote.isBeforeFirstTrade();
    wasBeforeFirstTrade = indexQuote.isBeforeFirstTrade();
    if (hasTradingBegun)
        data.refresh();
}

// A new day has begun at the exchange. The chart of sectors drops the values of the day before, unless the user has
// picked a past day for it.
void CStarsView::beginDay (Day newDay)
{
    // The calendar in which he can pick a day now reaches up to the new one.
    currentDay = newDay;
    updateCalendar();

    // The date is empty as long as the chart shows the present day.
    const bool hasUserPickedPastDay = data.getDate().isNotEmpty();
    if (hasUserPickedPastDay)
        return;
    showDayInDateField();

    // clear() drops the values of the day before, and asks for new ones. An empty chart has nothing to drop, and has
    // asked for values already.
    const bool hasFormerValues = ! data.getValues().empty();
    if (hasFormerValues)
        data.clear();
}

// The user can pick a trading day of the past month. Until the exchange's calendar is there, he can pick any day.
void CStarsView::updateCalendar()
{
    const auto earliest = currentDay - boost::gregorian::months (1);
    std::set<Day> tradingDays;
    for (const auto time : TradeCalendar_Mgr::getInstance()->getTradingDays (midnightOf (earliest), midnightOf (currentDay)))
        tradingDays.insert (toDay (time));
    areTradingDaysKnown = ! tradingDays.empty();
    title.dateBar.setDayLimits ({ .earliest = earliest, .latest = currentDay });
    title.dateBar.setAllowedDays (tradingDays);          // without any, all days are allowed
}

// Shows the sector that the user has clicked, also in the other panels of the page.
void CStarsView::pickSector (const juce::String& sector)
{
    tellOtherPanels (toMainContent (HubCommand::selectSector).from (getComponentName()).set ("Code", "").set ("BlockPath", sector));
}

// Tells the main window which day the user has picked. The main window passes this on to the other panels of the page.
void CStarsView::pickDay()
{
    const auto day = title.dateBar.getDay();
    if (! isSet (day))
        return;
    const juce::int64 timeOrZeroForToday = day == currentDay ? 0 : midnightOf (day);
    tellOtherPanels (toMainContent (HubCommand::changeDay).from (getComponentName()).set ("Time", timeOrZeroForToday));
}

// Tells the other panels what the user has picked. The list of sectors then updates this chart, too.
void CStarsView::tellOtherPanels (ComponentCommand choice)
{
    choice.set ("TypeLinkage", ComponentParams::marketList).set ("SourceLinkage", "");
    CComponentMgr::getInstance()->postToComponent (choice);
}

void CStarsView::resized()
{
    auto area = getLocalBounds();
    title.setBounds (area.removeFromTop (titleHeight));
    yAxis.setBounds (area.removeFromLeft (strengthWidth).withTrimmedBottom (forceHeight));
    xAxis.setBounds (area.removeFromBottom (forceHeight));
    plot.setBounds (area);
}
