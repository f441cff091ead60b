#include "info/LimitUpList.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UsageRecords.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int rowHeight = 35, scrollBarWidth = 13, rightMargin = 25;
constexpr bool withoutScrolling = true;                  // for selectRow
const auto homePage = "全景图"_s;
}

LimitUp_InfoComponent::LimitUp_InfoComponent (const PanelContext& context) : BaseComponent (context)
{
    list.setRowHeight (rowHeight);
    list.setOutlineThickness (1);
    list.setWantsKeyboardFocus (false);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    list.getViewport()->setScrollBarThickness (scrollBarWidth);
    addAndMakeVisible (list);
    lookAndFeelChanged();

    const auto state = getStateToRestore();
    latestEvent = readInt (state, "NewestRow", noEvent);
    selectedEvent = readInt (state, "SelectedRow", noEvent);
    scrollOfLastVisit = readInt (state, "Scrolled");
    data.listener = this;
    data.requestStockList();
}

juce::var LimitUp_InfoComponent::getPageState() const
{
    return makeObject ({ { "NewestRow", latestEvent }, { "SelectedRow", selectedEvent }, { "Scrolled", getScrollPosition() } });
}

// How far the list is scrolled down. Until its rows are there, it is where the user left it on his last visit.
int LimitUp_InfoComponent::getScrollPosition() const
{
    return scrollOfLastVisit > 0 ? scrollOfLastVisit : list.getViewport()->getViewPositionY();
}

void LimitUp_InfoComponent::lookAndFeelChanged() { list.setColour (juce::ListBox::outlineColourId, getSkinColour (skin::list::outline)); }

void LimitUp_InfoComponent::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    if (getNumRows() == 0 && data.hasFailed())
        drawFailure (g, list.getBounds());
}

// Shares have reached or left their price limit, or asking for them has failed. The list keeps its place and selection, at first from the last visit.
void LimitUp_InfoComponent::limitUpDataChanged()
{
    const int formerPosition = getScrollPosition();
    list.updateContent();
    list.repaint();
    const bool isListMissing = getNumRows() == 0 && data.hasFailed();
    if (isListMissing)
        return;                                          // What the user left on his last visit is restored when the list comes.

    scrollOfLastVisit = 0;                               // formerPosition has it
    if (formerPosition > 0)
        scrollToSameEvents (formerPosition);
    const int formerLatestEvent = latestEvent;
    latestEvent = getNumRows() > 0 ? data.getStocks().front().rowNum : noEvent;
    const bool hasNewDayBegun = latestEvent < formerLatestEvent;                 // events are numbered anew each day
    if (hasNewDayBegun)
        selectedEvent = noEvent;
    list.selectRow (findRowOfEvent (selectedEvent), withoutScrolling);
}

// New events come in at the top. A list that was scrolled down moves down by as many rows, so that the user still sees the same events.
void LimitUp_InfoComponent::scrollToSameEvents (int formerPosition)
{
    const int numNewEvents = findRowOfEvent (latestEvent);                       // they stand above the event that was the latest until now
    if (numNewEvents >= 0)
        list.getViewport()->setViewPosition (0, formerPosition + numNewEvents * rowHeight);
}

// The row of an event in the list, or -1 if the event isn't listed.
int LimitUp_InfoComponent::findRowOfEvent (int number) const
{
    const auto& events = data.getStocks();
    const auto found = std::ranges::find (events, number, &LimitUp_StockRecord::rowNum);
    return found != events.end() ? static_cast<int> (found - events.begin()) : -1;
}

void LimitUp_InfoComponent::paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected)
{
    if (! juce::isPositiveAndBelow (row, getNumRows()))
        return;
    const auto& stock = data.getStocks()[static_cast<size_t> (row)];
    g.setColour (findColour (selected ? skin::list::selectedRow : skin::list::row));
    g.fillRect (0, 0, width, height - 1);

    g.setColour (findColour (stock.status.contains ("涨停"_s) ? skin::window::rise : skin::window::fall));
    g.setFont (makeYaHeiFont (18.0f));

    // Five columns share the width. The last column is for the change in percent, which may need more room.
    const auto time = juce::Time (stock.tradeDateTime * 1000).formatted ("%H:%M:%S");
    const auto& daysAtLimit = stock.combat;
    juce::Rectangle<int> rest (width, height);
    int columnsLeft = 5;
    for (const auto& text : { time, stock.name, stock.status, daysAtLimit })
    {
        drawText (g, text, rest.removeFromLeft (rest.getWidth() / columnsLeft), juce::Justification::centred, false);
        --columnsLeft;
    }
    const auto change = formatFixed (stock.incRatio, 2) + "%";
    drawText (g, change, 0, 0, width - rightMargin, height, juce::Justification::centredRight, false);

    g.setColour (findColour (row == hover.getRow() ? skin::limitUp::lineHover : skin::list::grid));
    g.fillRect (0, height - 1, width, 1);
}

// Remembers the clicked event. A double click opens the share that its first click was made on, even if the rows move meanwhile.
void LimitUp_InfoComponent::listBoxItemClicked (int row, const juce::MouseEvent& event)
{
    const bool isFirstClick = event.getNumberOfClicks() == 1;
    if (isFirstClick && juce::isPositiveAndBelow (row, getNumRows()))
        selectedEvent = data.getStocks()[static_cast<size_t> (row)].rowNum;
    reportRowClick();
}

// Opens the share that the first of the two clicks was made on.
void LimitUp_InfoComponent::listBoxItemDoubleClicked (int, const juce::MouseEvent&)
{
    const int row = findRowOfEvent (selectedEvent);
    if (row < 0)
        return;
    const auto& code = data.getStocks()[static_cast<size_t> (row)].stockCode;
    openStockMinute ({ .sender = getComponentName(), .params = { .code = code } });
    reportRowClick();
}

// Clicks are counted on the home page only.
void LimitUp_InfoComponent::reportRowClick() const
{
    if (getGroupName() != homePage)
        return;
    reportElementClick ({ .page = "pc首页"_s, .element = homePage, .firstModule = "功能点击"_s, .secondModule = "涨停炸板"_s });
    reportPageView ("涨停炸板"_s);
}
