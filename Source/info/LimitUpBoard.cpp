#include "info/LimitUpBoard.h"

#include "QZ_Common/Json.h"
#include "constants/Labels.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"

namespace
{
enum Column { numberColumn = 1, sectorColumn, limitUpsColumn, naturalLimitUpsColumn, burstsColumn, leaderColumn };

constexpr int headerHeight = 26, rowHeight = 30, scrollBarWidth = 13, textMargin = 5;
constexpr bool withoutScrolling = true;                  // for selectRow
constexpr struct { Column column; double width; } partsOfWidth[] { { numberColumn, 0.08 }, { sectorColumn, 0.2 }, { limitUpsColumn, 0.13 },
                                                                   { naturalLimitUpsColumn, 0.2 }, { burstsColumn, 0.17 }, { leaderColumn, 0.22 } };

const stLimitUpColumn& describe (int column) { return LimitUpBoardColumns[column - numberColumn]; }

// Row numbers stand in the middle of their cell. Names begin after a margin at the left, and figures end before a margin at the right.
juce::Rectangle<int> getTextArea (int column, int width, int height)
{
    const juce::Rectangle<int> cell (width, height);
    if (column == numberColumn)
        return cell;
    const bool isName = column == sectorColumn || column == leaderColumn;
    return isName ? cell.withTrimmedLeft (textMargin) : cell.withTrimmedRight (textMargin);
}

// Texts that are white in the dark skin have another colour in the light one.
juce::Colour getTextColour (int column)
{
    constexpr uint32_t white = 0xffffffff;
    const auto colour = describe (column).textColour;
    return colour == white ? getSkinColour (skin::list::text) : juce::Colour (colour);
}
}

// The header looks the same in both skins.
struct LimitUp_BlockAnalysis::TableLook final : LookAndFeelBase
{
    void drawTableHeaderBackground (juce::Graphics& g, juce::TableHeaderComponent&) override { g.fillAll (getSkinColour (skin::limitUp::header)); }

    void drawTableHeaderColumn (juce::Graphics& g, juce::TableHeaderComponent&, const juce::String& title, int column,
                                int width, int height, bool, bool, int) override
    {
        g.setColour (getSkinColour (skin::limitUp::headerText));
        g.setFont (makeYaHeiFont (17.5f));
        g.drawFittedText (title, getTextArea (column, width, height), describe (column).justification, 1);
    }
};

// Creates a table of the sectors, such as banks, that have shares at "limit up": today, these have risen as far as the
// exchange allows. The sector that the user chose on his last visit will be selected again.
LimitUp_BlockAnalysis::LimitUp_BlockAnalysis (const PanelContext& context)
    : BaseComponent (context), sectorOfLastVisit (getStateToRestore()["Sector"].toString())
{
    // The table is transparent: if its content can't be loaded, paint() says so behind it.
    table.setHeaderHeight (headerHeight);
    table.setRowHeight (rowHeight);
    table.setOutlineThickness (1);
    table.setColour (juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);

    // There is no horizontal scroll bar, but the mouse wheel also scrolls sideways.
    table.getViewport()->setScrollBarThickness (scrollBarWidth);
    constexpr bool hasVerticalBar = true, hasHorizontalBar = false, scrollsWithoutBars = true;
    table.getViewport()->setScrollBarsShown (hasVerticalBar, hasHorizontalBar, scrollsWithoutBars, scrollsWithoutBars);

    for (const auto& column : LimitUpBoardColumns)
        table.getHeader().addColumn (column.title, column.id, column.width, column.minimumWidth, column.maximumWidth,
                                     column.flags, column.insertIndex);
    addAndMakeVisible (table);
    lookAndFeelChanged();

    // A text in the last column has another colour while the mouse is over it. So when the mouse moves into another
    // column, the row below the mouse is painted anew.
    hover.onMove = [this] (juce::Point<int> position)
    {
        const int formerColumn = hoveredColumn;
        hoveredColumn = table.getHeader().getColumnIdAtX (position.x + table.getViewport()->getViewPositionX());
        if (hoveredColumn != formerColumn && hover.getRow() >= 0)
            table.repaintRow (hover.getRow());
    };

    // When the sectors have come, limitUpDataChanged() is called.
    data.listener = this;
    data.requestBlockList();
}

LimitUp_BlockAnalysis::~LimitUp_BlockAnalysis() { table.setLookAndFeel (nullptr); }

void LimitUp_BlockAnalysis::lookAndFeelChanged()
{
    auto lookOfNewSkin = std::make_unique<TableLook>();
    table.setLookAndFeel (lookOfNewSkin.get());
    tableLook = std::move (lookOfNewSkin);               // destroys the former look, which the table no longer uses
    table.setColour (juce::ListBox::outlineColourId, getSkinColour (skin::list::outline));
}

juce::var LimitUp_BlockAnalysis::getPageState() const
{
    return makeObject ({ { "Sector", chosenSector.isNotEmpty() ? chosenSector : sectorOfLastVisit } });
}

void LimitUp_BlockAnalysis::resized()
{
    table.setBounds (placeTabBarAndGetRest());
    for (const auto& [column, partOfWidth] : partsOfWidth)
        table.getHeader().setColumnWidth (column, static_cast<int> (getWidth() * partOfWidth));
}

void LimitUp_BlockAnalysis::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    if (getNumRows() == 0 && data.hasFailed())
        drawFailure (g, table.getBounds());
}

// The list of sectors has changed. The chosen sector stays selected, wherever its row is now.
void LimitUp_BlockAnalysis::limitUpDataChanged()
{
    table.updateContent();
    table.repaint();
    const int chosenRow = findRow (data.getBlocks(), chosenSector);
    if (chosenRow >= 0)
        return table.selectRow (chosenRow, withoutScrolling);

    table.deselectAllRows();
    if (getNumRows() > 0)
        chooseDefaultSector();
    else if (! data.hasFailed())                         // After a failure, the sector stays chosen until the list can be loaded.
        chooseNoSector();
}

// Scrolls to the sector that was chosen when the user left the page, and selects it. If it isn't listed, the first sector is selected.
void LimitUp_BlockAnalysis::chooseDefaultSector()
{
    const int row = findRow (data.getBlocks(), sectorOfLastVisit);
    sectorOfLastVisit.clear();
    if (row >= 0)
        table.selectRow (row);
    else
        table.selectRow (0, withoutScrolling);
}

// Chooses no sector, as none is listed. The empty code also empties the other panels of the page, which show the chosen sector.
void LimitUp_BlockAnalysis::chooseNoSector()
{
    chosenSector.clear();
    sectorOfLastVisit.clear();
    const juce::String noSector;
    postOpenStockCommand ({ .sender = getComponentName(), .code = noSector });
}

// The other panels of the page show the sector that is selected now.
void LimitUp_BlockAnalysis::selectedRowsChanged (int row)
{
    if (! juce::isPositiveAndBelow (row, getNumRows()))
        return;
    const auto& code = data.getBlocks()[static_cast<size_t> (row)].indexCode;
    if (code == chosenSector)
        return;
    chosenSector = code;
    postOpenStockCommand ({ .sender = getComponentName(), .code = code });
}

// Remembers the clicked sector or leading share. A double click opens what its first click was made on, even if the rows move meanwhile.
void LimitUp_BlockAnalysis::cellClicked (int row, int column, const juce::MouseEvent& event)
{
    takeKeyboard();
    const bool isSecondClick = event.getNumberOfClicks() > 1;
    if (isSecondClick || ! juce::isPositiveAndBelow (row, getNumRows()))
        return;
    const auto& sector = data.getBlocks()[static_cast<size_t> (row)];
    clickedCode = column == leaderColumn ? sector.leaderStock : sector.indexCode;
}

void LimitUp_BlockAnalysis::cellDoubleClicked (int, int, const juce::MouseEvent&)
{
    if (clickedCode.isNotEmpty())
        openStockMinute ({ .sender = "MainComponent", .params = { .code = clickedCode } });
}

void LimitUp_BlockAnalysis::returnKeyPressed (int) { openStockMinute ({ .sender = "MainComponent", .params = { .code = chosenSector } }); }

void LimitUp_BlockAnalysis::paintRowBackground (juce::Graphics& g, int row, int width, int height, bool selected)
{
    if (! juce::isPositiveAndBelow (row, getNumRows()))
        return;
    g.fillAll (getSkinColour (selected ? skin::list::selectedRow : skin::list::row));
    g.setColour (getSkinColour (row == hover.getRow() ? skin::list::lineHover : skin::list::grid));
    g.fillRect (0, height - 1, width, 1);
}

void LimitUp_BlockAnalysis::paintCell (juce::Graphics& g, int row, int column, int width, int height, bool)
{
    if (! juce::isPositiveAndBelow (row, getNumRows()))
        return;
    const auto& sector = data.getBlocks()[static_cast<size_t> (row)];
    const juce::String textsOfColumns[] { juce::String (sector.serialNo), sector.name, juce::String (sector.limitUpCounter),
                                          juce::String (sector.naturalLimitUpCounter), juce::String (sector.burstCounter), sector.leaderName };
    const bool isLeaderUnderMouse = column == leaderColumn && hoveredColumn == leaderColumn && row == hover.getRow();
    g.setColour (isLeaderUnderMouse ? getSkinColour (skin::list::textHover) : getTextColour (column));
    g.setFont (makeYaHeiFont (20.0f));
    drawText (g, textsOfColumns[column - numberColumn], getTextArea (column, width, height), describe (column).justification, true);
}
