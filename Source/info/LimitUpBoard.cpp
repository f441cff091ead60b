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
enum Column { number = 1, block, limitUps, naturalLimitUps, bursts, leader };

constexpr int headerHeight = 26, rowHeight = 30, scrollBar = 13, textMargin = 5;
constexpr double columnParts[] { 0.08, 0.2, 0.13, 0.2, 0.17, 0.22 };           // of the panel's width

// Names begin after a margin at the left, and figures end before a margin at the right.
juce::Rectangle<int> getTextArea (int column, int width, int height)
{
    const juce::Rectangle<int> cell (width, height);
    if (column == number)
        return cell;
    const bool isName = column == block || column == leader;
    return isName ? cell.withTrimmedLeft (textMargin) : cell.withTrimmedRight (textMargin);
}
}

// The header looks the same in both skins.
struct LimitUp_BlockAnalysis::TableLook final : LookAndFeelBase
{
    void drawTableHeaderBackground (juce::Graphics& g, juce::TableHeaderComponent&) override { g.fillAll (getSkinColour (skin::limitUp::header)); }

    void drawTableHeaderColumn (juce::Graphics& g, juce::TableHeaderComponent&, const juce::String& title, int column,
                                int width, int height, bool, bool, int) override
    {
        const auto justification = column == block ? juce::Justification::centredLeft
                                 : column == number || column == leader ? juce::Justification::centred : juce::Justification::centredRight;
        g.setColour (getSkinColour (skin::limitUp::headerText));
        g.setFont (makeYaHeiFont (17.5f));
        g.drawFittedText (title, getTextArea (column, width, height), justification, 1);
    }
};

LimitUp_BlockAnalysis::LimitUp_BlockAnalysis (const PanelContext& context)
    : BaseComponent (context), sectorOfLastVisit (getStateToRestore()["Sector"].toString())
{
    table.setHeaderHeight (headerHeight);
    table.setRowHeight (rowHeight);
    table.setOutlineThickness (1);
    table.setColour (juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    table.getViewport()->setScrollBarThickness (scrollBar);
    table.getViewport()->setScrollBarsShown (true, false, true, true);
    for (const auto& column : LimitUpBoardColumns)
        table.getHeader().addColumn (column.title, column.id, column.width, column.minimumWidth, column.maximumWidth,
                                     column.flags, column.insertIndex);
    addAndMakeVisible (table);
    lookAndFeelChanged();

    hover.onMove = [this] (juce::Point<int> position)
    {
        const int column = table.getHeader().getColumnIdAtX (position.x + table.getViewport()->getViewPositionX());
        if (std::exchange (hoveredColumn, column) != column && hover.getRow() >= 0)
            table.repaintRow (hover.getRow());
    };
    data.listener = this;
    data.requestBlockList();
}

LimitUp_BlockAnalysis::~LimitUp_BlockAnalysis() { table.setLookAndFeel (nullptr); }

void LimitUp_BlockAnalysis::lookAndFeelChanged()
{
    auto look = std::make_unique<TableLook>();           // with the colours of the new skin
    table.setLookAndFeel (look.get());
    tableLook = std::move (look);
    table.setColour (juce::ListBox::outlineColourId, getSkinColour (skin::list::outline));
}

juce::var LimitUp_BlockAnalysis::getPageState() const
{
    return makeObject ({ { "Sector", chosenSector.isNotEmpty() ? chosenSector : sectorOfLastVisit } });
}

void LimitUp_BlockAnalysis::resized()
{
    table.setBounds (placeTabBarAndGetRest());
    for (int column = number; column <= leader; ++column)
        table.getHeader().setColumnWidth (column, static_cast<int> (getWidth() * columnParts[column - 1]));
}

void LimitUp_BlockAnalysis::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    if (getNumRows() == 0 && data.hasFailed())
        drawFailure (g, table.getBounds());
}

// The list of sectors has changed. The chosen sector stays selected where it stands now.
void LimitUp_BlockAnalysis::limitUpDataChanged()
{
    table.updateContent();
    const int chosenRow = findRowOfSector (chosenSector);
    juce::SparseSet<int> selectedRows;
    if (chosenRow >= 0)
        selectedRows.addRange ({ chosenRow, chosenRow + 1 });
    table.setSelectedRows (selectedRows, juce::dontSendNotification);

    const bool isListEmpty = getNumRows() == 0;
    if (isListEmpty && ! data.hasFailed())
        chooseNoSector();
    else if (! isListEmpty && chosenRow < 0)
        chooseSectorOfLastVisit();
    table.repaint();
}

// -1: the sector has no limit-ups today.
int LimitUp_BlockAnalysis::findRowOfSector (const juce::String& code) const
{
    const auto& sectors = data.getBlocks();
    const auto found = std::ranges::find (sectors, code, &LimitUp_BlockRecord::indexCode);
    return found != sectors.end() ? static_cast<int> (found - sectors.begin()) : -1;
}

// Selects the sector that was chosen when the user left the page, and scrolls to it. If it isn't listed, the first sector is selected.
void LimitUp_BlockAnalysis::chooseSectorOfLastVisit()
{
    const int row = findRowOfSector (sectorOfLastVisit);
    sectorOfLastVisit.clear();
    if (row >= 0)
        table.selectRow (row);
    else
        table.selectRow (0, true);                       // true: without scrolling
}

// A new day has no limit-ups yet. The panels that show the chosen sector become empty, too.
void LimitUp_BlockAnalysis::chooseNoSector()
{
    chosenSector.clear();
    sectorOfLastVisit.clear();
    postOpenStockCommand ({ .sender = getComponentName() });
}

// Tells the linked panels which sector is chosen now.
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

// Remembers what the first click of a double click was made on: the sector, or its leading share. The list may move before the second.
void LimitUp_BlockAnalysis::cellClicked (int row, int column, const juce::MouseEvent& event)
{
    takeKeyboard();
    if (! juce::isPositiveAndBelow (row, getNumRows()) || event.getNumberOfClicks() > 1)
        return;
    const auto& record = data.getBlocks()[static_cast<size_t> (row)];
    clickedCode = column == leader ? record.leaderStock : record.indexCode;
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
    if (! juce::isPositiveAndBelow (row, getNumRows()) || column < number || column > leader)
        return;
    const auto& record = data.getBlocks()[static_cast<size_t> (row)];
    const juce::String texts[] { juce::String (record.serialNo), record.name, juce::String (record.limitUpCounter),
                                 juce::String (record.naturalLimitUpCounter), juce::String (record.burstCounter),
                                 record.leaderName };

    // Columns whose colour is white take the list's text colour, which can be read in the light skin, too.
    const auto& description = LimitUpBoardColumns[column - 1];
    const bool isLink = column == leader && hoveredColumn == leader && row == hover.getRow();
    g.setColour (isLink                                 ? getSkinColour (skin::list::textHover)
                 : description.textColour == 0xffffffff ? getSkinColour (skin::list::text)
                                                        : juce::Colour (description.textColour));
    g.setFont (makeYaHeiFont (20.0f));
    drawText (g, texts[column - 1], getTextArea (column, width, height), description.justification, true);
}
