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

juce::Rectangle<int> textArea (int column, int width, int height)
{
    const juce::Rectangle<int> cell (width, height);
    return column == number ? cell : column == block || column == leader ? cell.withTrimmedLeft (textMargin) : cell.withTrimmedRight (textMargin);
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
        g.drawFittedText (title, textArea (column, width, height), justification, 1);
    }
};

LimitUp_BlockAnalysis::LimitUp_BlockAnalysis (const PanelContext& context)
    : BaseComponent (context), leftBlock (getStateToRestore()["Sector"].toString())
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

juce::var LimitUp_BlockAnalysis::getPageState() const { return makeObject ({ { "Sector", chosenBlock.isNotEmpty() ? chosenBlock : leftBlock } }); }

void LimitUp_BlockAnalysis::resized()
{
    table.setBounds (placeTabBar());
    for (int column = number; column <= leader; ++column)
        table.getHeader().setColumnWidth (column, static_cast<int> (getWidth() * columnParts[column - 1]));
}

void LimitUp_BlockAnalysis::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    if (getNumRows() == 0 && data.hasFailed())
        drawFailure (g, table.getBounds());
}

// The first sector is chosen only when there is no other, and none that the page was left with.
void LimitUp_BlockAnalysis::limitUpDataChanged()
{
    table.updateContent();
    const auto& blocks = data.getBlocks();
    const auto chosen = std::ranges::find (blocks, chosenBlock, &LimitUp_BlockRecord::indexCode);
    juce::SparseSet<int> rows;
    if (chosen != blocks.end())
        rows.addRange (juce::Range<int>::withStartAndLength (static_cast<int> (chosen - blocks.begin()), 1));
    table.setSelectedRows (rows, juce::dontSendNotification);
    if (chosen == blocks.end() && ! blocks.empty())
    {
        const auto left = std::ranges::find (blocks, std::exchange (leftBlock, {}), &LimitUp_BlockRecord::indexCode);
        const bool isThere = left != blocks.end();       // then the table scrolls to it
        table.selectRow (isThere ? static_cast<int> (left - blocks.begin()) : 0, ! isThere);
    }
    else if (blocks.empty() && ! data.hasFailed())
    {
        chosenBlock.clear();
        leftBlock.clear();                               // a new day begins with the first sector
        postOpenStockCommand ({ .sender = getComponentName() });                 // the linked panels have nothing to show, either
    }
    table.repaint();
}

void LimitUp_BlockAnalysis::selectedRowsChanged (int row)
{
    if (! juce::isPositiveAndBelow (row, getNumRows()))
        return;
    const auto& code = data.getBlocks()[static_cast<size_t> (row)].indexCode;
    if (std::exchange (chosenBlock, code) != code)
        postOpenStockCommand ({ .sender = getComponentName(), .code = code });
}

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

void LimitUp_BlockAnalysis::returnKeyPressed (int) { openStockMinute ({ .sender = "MainComponent", .params = { .code = chosenBlock } }); }

void LimitUp_BlockAnalysis::paintRowBackground (juce::Graphics& g, int row, int width, int height, bool selected)
{
    if (! juce::isPositiveAndBelow (row, getNumRows()))
        return;
    g.fillAll (getSkinColour (selected ? skin::list::selectedRow : skin::list::row));
    g.setColour (getSkinColour (row == hover.getRow() ? skin::list::lineOver : skin::list::grid));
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
    g.setColour (isLink                                 ? getSkinColour (skin::list::textOver)
                 : description.textColour == 0xffffffff ? getSkinColour (skin::list::text)
                                                        : juce::Colour (description.textColour));
    g.setFont (makeYaHeiFont (20.0f));
    drawText (g, texts[column - 1], textArea (column, width, height), description.justification, true);
}
