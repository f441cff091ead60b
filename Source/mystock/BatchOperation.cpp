#include "mystock/BatchOperation.h"

#include <set>

#include "QZ_Common/Securities.h"
#include "mystock/ChooseGroup.h"
#include "mystock/MyStockManager.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Dialogs.h"
#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"

JUCE_IMPLEMENT_SINGLETON (BatchOperationPanel)

static constexpr juce::uint32 textColour = 0xff333333, boxColour = 0xffa0a7b9, tickedColour = 0xff2289e7, tickColour = 0xfffafafa;
static constexpr int boxSize = 15, codeX = 25, nameX = 105, rowHeight = 24, buttonColumn = 120;

BatchOperationPanel::BatchOperationPanel()
{
    const struct { juce::String text; int y; std::function<void()> action; } commands[] {
        { "从板块中删除"_s, 30, [this] { removeTicked(); } },
        { "加入板块"_s, 70, [this] { addTicked(); } },
        { "选中本屏"_s, 200, [this] { tickVisibleRows(); } },
        { "全选中"_s, 240, [this] { setTicks ([] (int) { return true; }); } },
        { "全不选"_s, 280, [this] { setTicks ([] (int) { return false; }); } },
        { "反 选"_s, 320, [this] { setTicks ([this] (int row) { return ! rows[(size_t) row].ticked; }); } } };
    setSize (360, 370);
    for (const auto& command : commands)
    {
        auto& button = *buttons.emplace_back (std::make_unique<DoubleClickCountsOnce<CHvButton>> (command.text));
        button.setFont (makeYaHeiFont (16.0f));
        button.onClick = command.action;
        button.setBounds (getWidth() - 110, command.y, 100, 30);
        addAndMakeVisible (button);
    }
    list.setModel (this);
    list.setRowHeight (rowHeight);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colours::white);
    list.setColour (juce::ListBox::outlineColourId, {});
    list.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xff9c9fa9));
    addAndMakeVisible (list);
}

BatchOperationPanel::~BatchOperationPanel() { clearSingletonInstance(); }

// Lists the codes. The codes that the user had selected on the page are ticked, and the first of them is in sight.
void BatchOperationPanel::setStocks (const juce::StringArray& codes, const juce::StringArray& selected, const GroupName& fromGroup)
{
    std::set<juce::String> selectedInCapitals;
    for (const auto& code : selected)
        selectedInCapitals.insert (code.toUpperCase());
    group = fromGroup;
    rows.clear();
    for (const auto& code : codes)
        rows.push_back ({ .code = code, .name = findName (code), .ticked = selectedInCapitals.contains (code.toUpperCase()) });
    list.updateContent();
    const int firstSelectedRow = codes.indexOf (selected[0], true);
    list.scrollToEnsureRowIsOnscreen (std::max (0, firstSelectedRow));
    refreshTitleAndList();
}

// Opens the dialog. With `canRemove`, the codes are from a watch-list group, and the user can remove them from it.
void BatchOperationPanel::showPanel (bool canRemove)
{
    auto& removeButton = *buttons.front();
    removeButton.setVisible (canRemove);
    runComponentInDialog (*this, getTitle());
}

juce::String BatchOperationPanel::getTitle() const
{
    const auto ticked = std::count_if (rows.begin(), rows.end(), [] (const Row& row) { return row.ticked; });
    return "代码批量操作["_s + juce::String (ticked) + "/" + juce::String (rows.size()) + "]";
}

// Shows the rows' ticks as they are now. The window's title counts them.
void BatchOperationPanel::refreshTitleAndList()
{
    if (auto* window = findParentComponentOfClass<juce::DocumentWindow>())
        window->setName (getTitle());
    list.repaint();
}

juce::StringArray BatchOperationPanel::getTickedCodes() const
{
    juce::StringArray codes;
    for (const auto& row : rows)
        if (row.ticked)
            codes.add (row.code);
    return codes;
}

void BatchOperationPanel::setTicks (const std::function<bool (int)>& isTicked)
{
    for (int row = 0; row < getNumRows(); ++row)
        rows[(size_t) row].ticked = isTicked (row);
    refreshTitleAndList();
}

// Ticks the rows in sight, and removes all other ticks. A row counts as in sight if the user sees at least half of it.
void BatchOperationPanel::tickVisibleRows()
{
    // Look for the first and the last row half a row away from the edges of the list.
    const int first = list.getRowContainingPosition (0, rowHeight / 2);
    const int rowAtBottom = list.getRowContainingPosition (0, list.getHeight() - rowHeight / 2);

    // If the rows end above the bottom of the list, there is none (-1).
    const int last = rowAtBottom >= 0 ? rowAtBottom : getNumRows() - 1;
    setTicks ([=] (int row) { return row >= first && row <= last; });
}

void BatchOperationPanel::removeTicked()
{
    const auto codes = getTickedCodes();
    if (codes.isEmpty())
        return;
    const auto result = CMyStockMgr::getInstance()->removeStocks (codes, group);
    if (result == WatchListResult::signInNeeded)
        requestLoginDialog ("自选股"_s);
    if (result != WatchListResult::done)
        return;
    std::erase_if (rows, [] (const Row& row) { return row.ticked; });
    list.updateContent();
    refreshTitleAndList();
}

// Adds the ticked shares to a group that the user chooses in another dialog. Groups are his watch lists.
void BatchOperationPanel::addTicked()
{
    // `group` is the group that the shares come from. It has no name if they come from another list, such as a ranking.
    const bool areSharesFromGroup = group.text.isNotEmpty();

    // The default group, which every user has, is only offered for shares that come from another list.
    const bool includeDefaultGroup = ! areSharesFromGroup;
    const SafePointer thisDialog (this);
    const bool wereAdded = ChooseBlockPanel::getInstance()->addToChosenGroup (getTickedCodes(), includeDefaultGroup);

    // This dialog may be gone by the time the user has chosen.
    if (wereAdded && thisDialog != nullptr)
        endDialog (*this, dialogOk);
}

// A click ticks a row or removes its tick. The second click of a double click on the row doesn't count.
void BatchOperationPanel::listBoxItemClicked (int row, const juce::MouseEvent& event)
{
    const bool isSecondClickOnRow = event.getNumberOfClicks() > 1 && row == clickedRow;
    clickedRow = row;
    if (juce::isPositiveAndBelow (row, getNumRows()) && ! isSecondClickOnRow)
        rows[(size_t) row].ticked = ! rows[(size_t) row].ticked;
    refreshTitleAndList();
}

void BatchOperationPanel::paintListBoxItem (int index, juce::Graphics& g, int width, int height, bool)
{
    if (! juce::isPositiveAndBelow (index, getNumRows()))
        return;
    const auto& row = rows[(size_t) index];
    const auto box = juce::Rectangle<int> (5, (height - boxSize) / 2, boxSize, boxSize).toFloat();
    if (row.ticked)
    {
        g.setColour (juce::Colour (tickedColour));
        g.fillRoundedRectangle (box, 3.0f);
        juce::Path tickPath;
        tickPath.startNewSubPath (box.getX() + 3.5f, box.getY() + 7.5f);
        tickPath.lineTo (box.getX() + 6.5f, box.getY() + 10.5f);
        tickPath.lineTo (box.getX() + 11.5f, box.getY() + 4.5f);
        g.setColour (juce::Colour (tickColour));
        g.strokePath (tickPath, juce::PathStrokeType (1.5f));
    }
    else
    {
        g.setColour (juce::Colour (boxColour));
        g.drawRoundedRectangle (box.reduced (0.5f), 3.0f, 1.0f);
    }
    g.setColour (juce::Colour (textColour));
    g.setFont (makeYaHeiFont (16.0f));
    const auto codeWithoutMarket = row.code.substring (2);               // 600000 of SH600000
    drawText (g, codeWithoutMarket, codeX, 0, nameX - codeX, height, juce::Justification::centredLeft, true);
    drawText (g, row.name, nameX, 0, width - nameX, height, juce::Justification::centredLeft, true);
}

void BatchOperationPanel::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setColour (juce::Colour (textColour));
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, "代码"_s, codeX + list.getX(), 0, 80, 30, juce::Justification::centredLeft);
    drawText (g, "名称"_s, nameX + list.getX(), 0, 120, 30, juce::Justification::centredLeft);
    g.setColour (juce::Colours::grey);
    g.fillRect (getWidth() - buttonColumn, 0, 1, getHeight());
}

void BatchOperationPanel::resized() { list.setBounds (5, 30, getWidth() - buttonColumn - 10, getHeight() - 35); }
