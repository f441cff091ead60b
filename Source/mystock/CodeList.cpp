#include "mystock/CodeList.h"

#include "constants/Labels.h"
#include "mystock/MyStockManager.h"
#include "mystock/SearchHistory.h"
#include "shell/framework/WatchListActions.h"
#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"

namespace
{
constexpr juce::uint32 addColour = 0xff2864f0, takeOutColour = 0xff3a486d, kindColour = 0xff666666, selectedGround = 0xffd5d5d5, ground = 0xfffafafa;
constexpr int codeWidth = 100, nameWidth = 120, kindWidth = 50, margin = 8, actionX = 280;
}

CCodeList::CCodeList (const GroupName& newGroup) : group (newGroup)
{
    list.setModel (this);
    list.setWantsKeyboardFocus (false);                  // the search field keeps it, and hands on the keys for the list
    list.setRowHeight (30);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colour (ground));
    list.setColour (juce::ListBox::outlineColourId, {});
    list.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xffcacaca));
    addAndMakeVisible (list);
    changes = getWatchLists().changed.subscribe ([this] (WatchListChange, const GroupName&, const GroupName&) { list.repaint(); });
}

void CCodeList::setResults (const std::vector<v1::ObjInfo>& newResults)
{
    results = newResults;
    list.updateContent();
    list.selectRow (0);
    list.getViewport()->setViewPosition (0, 0);
    list.repaint();
}

bool CCodeList::isInGroup (int row) const { return CMyStockMgr::getInstance()->isInGroup (juce::String (results[(size_t) row].code), group); }

// Returns whether a change of the group was made; if not, tells the user why. The list itself shows a change that was made.
bool CCodeList::checkDone (WatchListResult result)
{
    const auto* messageIfFull = groupIsFull;
    if (result != WatchListResult::done)
        reportGroupChange (*this, result, GroupChange::add, messageIfFull);
    return result == WatchListResult::done;
}

// Adds the security in this row to the group, or takes it out if it is there.
void CCodeList::toggle (int row)
{
    if (! juce::isPositiveAndBelow (row, getNumResults()))
        return;
    const auto security = results[(size_t) row];
    const auto code = juce::String (security.code);
    auto* manager = CMyStockMgr::getInstance();
    const bool add = ! manager->isInGroup (code, group);
    const auto result = add ? manager->addStock (code, group) : manager->removeStock (code, group);
    if (! checkDone (result))
        return;
    if (add)
        KeyboardSpiritHistory::getInstance()->addRecord (security, addDialogHistory);
    if (onToggled)
        onToggled();
}

// Adds as many of the listed securities as the group has room for. Returns false, after a message, if that weren't all.
bool CCodeList::addAll()
{
    auto* manager = CMyStockMgr::getInstance();
    juce::StringArray missingCodes;
    for (const auto& security : results)
        if (const auto code = juce::String (security.code); ! manager->isInGroup (code, group))
            missingCodes.add (code);

    const int room = juce::jmax (0, CMyStockMgr::maxStocks - manager->getGroupStocks (group).size());
    const int numTooMany = juce::jmax (0, missingCodes.size() - room);
    missingCodes.removeRange (room, numTooMany);
    const auto result = manager->addStocks (missingCodes, group);
    const bool wereSomeLeftOut = result == WatchListResult::done && numTooMany > 0;
    return checkDone (wereSomeLeftOut ? WatchListResult::full : result);
}

bool CCodeList::removeAll()
{
    juce::StringArray codes;
    for (const auto& security : results)
        codes.add (juce::String (security.code));
    return checkDone (CMyStockMgr::getInstance()->removeStocks (codes, group));
}

//======================================================================================================================
// A click on 添加 or 删除, at the right of a row. The second click of a double click would undo the first, so it doesn't count.
void CCodeList::listBoxItemClicked (int row, const juce::MouseEvent& event)
{
    if (event.x > actionX && event.getNumberOfClicks() == 1)
        toggle (row);
}

// A double click elsewhere in the row does the same as 添加 or 删除. The toolkit reports a third quick click as another double click.
void CCodeList::listBoxItemDoubleClicked (int row, const juce::MouseEvent& event)
{
    if (event.x <= actionX && ! isThirdClick (event))
        toggle (row);
}

void CCodeList::paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected)
{
    if (! juce::isPositiveAndBelow (row, getNumResults()))
        return;
    if (selected)
        g.fillAll (juce::Colour (selectedGround));

    const auto& security = results[(size_t) row];
    const bool isThere = isInGroup (row);
    const juce::Colour colour (isThere ? takeOutColour : addColour);
    auto area = juce::Rectangle<int> (width, height).reduced (margin, 0);
    g.setFont (makeYaHeiFont (18.0f));
    g.setColour (colour);
    drawText (g, juce::String (security.shortCode), area.removeFromLeft (codeWidth), juce::Justification::centredLeft, true);
    drawText (g, juce::String (security.name), area.removeFromLeft (nameWidth), juce::Justification::centredLeft, true);
    drawText (g, isThere ? "删除"_s : "添加"_s, area.removeFromRight (area.getWidth() - kindWidth), juce::Justification::centredRight);
    g.setColour (juce::Colour (kindColour));
    for (const auto& category : SearchCategories)
        if (category.kind == security.kind)
            drawText (g, category.caption, area, juce::Justification::centredLeft);
}

// From the search field, which has the keyboard.
bool CCodeList::keyPressed (const juce::KeyPress& key) { return list.keyPressed (key); }
void CCodeList::resized() { list.setBounds (getLocalBounds()); }
