#include "info/LimitUpList.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int rowHeight = 35, scrollBarWidth = 13, rightMargin = 25;
constexpr bool withoutScrolling = true;                  // for selectRow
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

    const auto state = getStateToRestore();              // The server gives each row an id. The state contains the ids of two rows.
    idOfNewestRow = readInt (state, "NewestRow", noRow);
    idOfSelectedRow = readInt (state, "SelectedRow", noRow);
    positionToRestore = readInt (state, "Scrolled");     // when the rows are there
    data.listener = this;
    data.requestStockList();
}

juce::var LimitUp_InfoComponent::getPageState() const
{
    return makeObject ({ { "NewestRow", idOfNewestRow }, { "SelectedRow", idOfSelectedRow }, { "Scrolled", getScrollPosition() } });
}

// How far the list is scrolled down. Until its rows are there, it is where the user left it on his last visit.
int LimitUp_InfoComponent::getScrollPosition() const { return positionToRestore > 0 ? positionToRestore : list.getViewport()->getViewPositionY(); }

void LimitUp_InfoComponent::lookAndFeelChanged() { list.setColour (juce::ListBox::outlineColourId, getSkinColour (skin::list::outline)); }

void LimitUp_InfoComponent::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    if (hasLoadingFailed())
        drawFailure (g, list.getBounds());
}

// The server has sent new rows, which come in at the top of the list. If the user has scrolled down, he still sees the
// same rows as before.
void LimitUp_InfoComponent::limitUpDataChanged()
{
    // How far the user has scrolled down. If the page has just opened, his position on his last visit counts.
    const int formerPosition = getScrollPosition();
    list.updateContent();
    list.repaint();
    if (hasLoadingFailed())
        return;

    // `idOfNewestRow` is still the id of the row that was at the top before. All rows above that one are new.
    scrollBelowNewRows (formerPosition, idOfNewestRow);

    // The user's position on his last visit has been restored, and doesn't count any longer.
    positionToRestore = nothingToRestore;
    updateNewestRow();

    // The selected row has moved down, too.
    list.selectRow (findRow (data.getStocks(), idOfSelectedRow), withoutScrolling);
}

// Scrolls to the rows that the user saw before new ones came in at the top. At the top of the list, he sees the new ones.
void LimitUp_InfoComponent::scrollBelowNewRows (int formerPosition, int idOfFormerNewestRow)
{
    const int numNewRows = findRow (data.getStocks(), idOfFormerNewestRow);      // the rows above the former newest row
    if (formerPosition > 0 && numNewRows >= 0)
        list.getViewport()->setViewPosition (0, formerPosition + numNewRows * rowHeight);
}

// Remembers the id of the newest row. If it has become lower, a new day has begun, and no row is selected any longer.
void LimitUp_InfoComponent::updateNewestRow()
{
    const int idOfFormerNewestRow = idOfNewestRow;
    idOfNewestRow = getNumRows() > 0 ? data.getStocks().front().rowNum : noRow;
    if (idOfNewestRow < idOfFormerNewestRow)
        idOfSelectedRow = noRow;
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
    const auto time = juce::Time (stock.tradeDateTime * 1000).formatted ("%H:%M:%S");
    const auto& daysAtLimit = stock.combat;
    juce::Rectangle<int> rest (width, height);
    int columnsLeft = 5;                                 // The fifth column, the change, is drawn after the loop.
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

// Selects the clicked row by its id from the server. The second click of a double click selects nothing: the rows may have moved.
void LimitUp_InfoComponent::listBoxItemClicked (int row, const juce::MouseEvent& event)
{
    const bool isSecondClick = event.getNumberOfClicks() > 1;
    if (! isSecondClick && juce::isPositiveAndBelow (row, getNumRows()))
        idOfSelectedRow = data.getStocks()[static_cast<size_t> (row)].rowNum;
    reportRowClick();
}

// Opens the share that the first click has selected. Since then, another row may have come under the mouse.
void LimitUp_InfoComponent::listBoxItemDoubleClicked (int, const juce::MouseEvent&)
{
    const int selectedRow = findRow (data.getStocks(), idOfSelectedRow);
    if (selectedRow < 0)
        return;
    const auto& code = data.getStocks()[static_cast<size_t> (selectedRow)].stockCode;
    openStockMinute ({ .sender = getComponentName(), .params = { .code = code } });
    reportRowClick();
}

void LimitUp_InfoComponent::reportRowClick() const { countHomePageClick ("功能点击"_s, "涨停炸板"_s); }
