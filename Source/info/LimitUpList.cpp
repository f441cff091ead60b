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
constexpr int rowHeight = 35, scrollBar = 13, rightMargin = 25;
}

LimitUp_InfoComponent::LimitUp_InfoComponent (const PanelContext& context) : BaseComponent (context)
{
    list.setRowHeight (rowHeight);
    list.setOutlineThickness (1);
    list.setWantsKeyboardFocus (false);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    list.getViewport()->setScrollBarThickness (scrollBar);
    addAndMakeVisible (list);
    lookAndFeelChanged();

    const auto state = getStateToRestore();
    if (state.hasProperty ("NewestRow"))
    {
        newestRow = state["NewestRow"];
        selectedRow = state["SelectedRow"];
        scrollOfLastVisit = state["Scrolled"];
    }
    data.listener = this;
    data.requestStockList();
}

juce::var LimitUp_InfoComponent::getPageState() const
{
    const bool isStillLoading = scrollOfLastVisit > 0;
    return makeObject ({ { "NewestRow", newestRow }, { "SelectedRow", selectedRow },
                         { "Scrolled", isStillLoading ? scrollOfLastVisit : list.getViewport()->getViewPositionY() } });
}

void LimitUp_InfoComponent::lookAndFeelChanged() { list.setColour (juce::ListBox::outlineColourId, getSkinColour (skin::list::outline)); }

void LimitUp_InfoComponent::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    if (getNumRows() == 0 && data.hasFailed())
        drawFailure (g, list.getBounds());
}

// New rows come in at the top. Whoever reads further down keeps his place, and the chosen row stays chosen.
void LimitUp_InfoComponent::limitUpDataChanged()
{
    const auto& stocks = data.getStocks();
    const bool hasNewDayBegun = stocks.empty() || stocks.front().rowNum < newestRow;         // rows are numbered from one each day
    if (hasNewDayBegun)
        newestRow = selectedRow = -1;

    const auto numNewRows = std::ranges::count_if (stocks, [this] (const auto& stock) { return stock.rowNum > newestRow; });
    const int formerScroll = scrollOfLastVisit > 0 ? scrollOfLastVisit : list.getViewport()->getViewPositionY();
    scrollOfLastVisit = 0;
    list.updateContent();
    const bool isReadingFurtherDown = newestRow >= 0 && formerScroll > 0;
    if (isReadingFurtherDown)
        list.getViewport()->setViewPosition (0, formerScroll + static_cast<int> (numNewRows) * rowHeight);
    newestRow = stocks.empty() ? -1 : stocks.front().rowNum;

    const auto chosen = std::ranges::find (stocks, selectedRow, &LimitUp_StockRecord::rowNum);
    juce::SparseSet<int> rows;
    if (selectedRow >= 0 && chosen != stocks.end())
        rows.addRange (juce::Range<int>::withStartAndLength (static_cast<int> (chosen - stocks.begin()), 1));
    list.setSelectedRows (rows, juce::dontSendNotification);
    list.repaint();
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

    // Four texts in columns, each a fifth of the row. The division is made anew for each column, so that rounding adds up to no gap.
    juce::Rectangle<int> rest (0, 0, width, height);
    int columnsLeft = 5;
    for (const auto& text : { juce::Time (stock.tradeDateTime * 1000).formatted ("%H:%M:%S"), stock.name, stock.status, stock.combat })
    {
        drawText (g, text, rest.removeFromLeft (rest.getWidth() / columnsLeft), juce::Justification::centred, false);
        --columnsLeft;
    }
    // The change in percent ends at the right edge. It may need more room than the last fifth has.
    drawText (g, formatFixed (stock.incRatio, 2) + "%", 0, 0, width - rightMargin, height, juce::Justification::centredRight, false);

    g.setColour (findColour (row == hover.getRow() ? skin::limitUp::lineHover : skin::list::grid));
    g.fillRect (0, height - 1, width, 1);
}

// Remembers the clicked share for a double click. A new row may come in before the second click, and bring another share under the mouse.
void LimitUp_InfoComponent::listBoxItemClicked (int row, const juce::MouseEvent& event)
{
    if (juce::isPositiveAndBelow (row, getNumRows()) && event.getNumberOfClicks() == 1)
        selectedRow = data.getStocks()[static_cast<size_t> (row)].rowNum;
    reportRowClick();
}

void LimitUp_InfoComponent::listBoxItemDoubleClicked (int, const juce::MouseEvent&)
{
    const auto& stocks = data.getStocks();
    const auto chosen = std::ranges::find (stocks, selectedRow, &LimitUp_StockRecord::rowNum);
    if (chosen == stocks.end())
        return;
    openStockMinute ({ .sender = getComponentName(), .params = { .code = chosen->stockCode } });
    reportRowClick();
}

// Clicks are counted on the home page only, whose panels are in the group 全景图.
void LimitUp_InfoComponent::reportRowClick() const
{
    if (getGroupName() != "全景图"_s)
        return;
    reportElementClick ({ .page = "pc首页"_s, .element = getGroupName(), .firstModule = "功能点击"_s, .secondModule = "涨停炸板"_s });
    reportPageView ("涨停炸板"_s);
}
