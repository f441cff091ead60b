#include "mystock/CodeList.h"

#include "constants/Labels.h"
#include "mystock/MyStockManager.h"
#include "mystock/SearchHistory.h"
#include "shell/framework/WatchListActions.h"
#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"

namespace
{
constexpr juce::uint32 addingColour = 0xff2864f0, removingColour = 0xff3a486d, categoryColour = 0xff666666;
constexpr juce::uint32 selectedGround = 0xffd5d5d5, ground = 0xfffafafa;
constexpr int codeWidth = 100, nameWidth = 120, categoryWidth = 50, margin = 8, actionX = 280;
}

CCodeList::CCodeList (const GroupName& newGroup) : group (newGroup)
{
    list.setModel (this);
    list.setWantsKeyboardFocus (false);                  // the search field keeps the keyboard, and hands on the keys for the list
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

// If shares couldn't be added to the group or removed from it, the user is told why.
void CCodeList::reportIfFailed (WatchListResult result)
{
    if (result != WatchListResult::done)
        reportGroupChange (*this, result, GroupChange::add, groupFullMessage);
}

// Adds the security in this row to the group, or removes it if the group has it already.
void CCodeList::toggle (int row)
{
    if (! juce::isPositiveAndBelow (row, getNumResults()))
        return;
    const auto security = results[(size_t) row];
    const auto code = juce::String (security.code);
    auto* manager = CMyStockMgr::getInstance();
    const bool isToBeAdded = ! isInGroup (row);
    const auto result = isToBeAdded ? manager->addStock (code, group) : manager->removeStock (code, group);
    reportIfFailed (result);
    if (result != WatchListResult::done)
        return;
    if (isToBeAdded)
        KeyboardSpiritHistory::getInstance()->addRecord (security, addDialogHistory);
    if (onToggled)
        onToggled();
}

// Adds as many of the listed securities as the group has room for. Returns whether all were added; if not, the user is told why.
bool CCodeList::addAll()
{
    auto* manager = CMyStockMgr::getInstance();
    juce::StringArray codes;
    for (int row = 0; row < getNumResults(); ++row)
        if (! isInGroup (row))
            codes.add (juce::String (results[(size_t) row].code));

    const int room = juce::jmax (0, CMyStockMgr::maxStocks - manager->getGroupStocks (group).size());
    const bool isRoomForAll = codes.size() <= room;
    codes.removeRange (room, codes.size());
    const auto result = manager->addStocks (codes, group);
    const bool wereSomeLeftOut = result == WatchListResult::done && ! isRoomForAll;
    reportIfFailed (wereSomeLeftOut ? WatchListResult::full : result);
    return result == WatchListResult::done && isRoomForAll;
}

// Removes all listed securities from the user's group. Returns false if that failed; the user is then told why.
bool CCodeList::removeAll()
{
    juce::StringArray codes;
    for (const auto& security : results)
        codes.add (juce::String (security.code));
    const auto result = CMyStockMgr::getInstance()->removeStocks (codes, group);
    reportIfFailed (result);
    return result == WatchListResult::done;
}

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
    const bool canBeRemoved = isInGroup (row);
    auto area = juce::Rectangle<int> (width, height).reduced (margin, 0);
    g.setFont (makeYaHeiFont (18.0f));
    g.setColour (juce::Colour (canBeRemoved ? removingColour : addingColour));
    drawText (g, juce::String (security.shortCode), area.removeFromLeft (codeWidth), juce::Justification::centredLeft, true);
    drawText (g, juce::String (security.name), area.removeFromLeft (nameWidth), juce::Justification::centredLeft, true);
    const auto categoryArea = area.removeFromLeft (categoryWidth);
    drawText (g, canBeRemoved ? "删除"_s : "添加"_s, area, juce::Justification::centredRight);
    g.setColour (juce::Colour (categoryColour));
    if (const auto* category = findRow (SearchCategories, &stSearchCategory::kind, security.kind))
        drawText (g, category->caption, categoryArea, juce::Justification::centredLeft);
}

// From the search field, which has the keyboard.
bool CCodeList::keyPressed (const juce::KeyPress& key) { return list.keyPressed (key); }
void CCodeList::resized() { list.setBounds (getLocalBounds()); }
