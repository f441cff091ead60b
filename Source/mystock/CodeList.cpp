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

// Makes a list of securities, such as the shares that a search has found. In each row, the user can add the security to
// his watch list `newGroup`, or remove it.
CCodeList::CCodeList (const GroupName& newGroup) : group (newGroup)
{
    list.setModel (this);

    // The search field above the list keeps the keyboard, and passes on the keys that are meant for the list.
    list.setWantsKeyboardFocus (false);
    list.setRowHeight (30);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colour (ground));
    list.setColour (juce::ListBox::outlineColourId, {});
    list.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xffcacaca));
    addAndMakeVisible (list);

    // The rows say whether the watch list has their security, so they are painted again when a watch list changes.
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

// Adds the security in this row, such as a share, to the user's watch list `group`. If it is there already, removes it.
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

    // The search in this dialog later offers what the user has added today.
    if (isToBeAdded)
        KeyboardSpiritHistory::getInstance()->addRecord (security, addDialogHistory);
    if (onToggled)
        onToggled();
}

// Adds the listed securities, such as shares, to the user's watch list `group`, as far as it has room for them.
// Returns whether all were added. If not, the user is told why.
bool CCodeList::addAll()
{
    auto* manager = CMyStockMgr::getInstance();
    juce::StringArray codes;
    for (int row = 0; row < getNumResults(); ++row)
        if (! isInGroup (row))
            codes.add (juce::String (results[(size_t) row].code));

    // Leave out the last ones if there isn't room for all.
    const int room = juce::jmax (0, CMyStockMgr::maxStocks - manager->getGroupStocks (group).size());
    const bool isRoomForAll = codes.size() <= room;
    codes.removeRange (room, codes.size());
    const auto result = manager->addStocks (codes, group);

    // The user is also told that the watch list is full if only some were added.
    const bool wereSomeLeftOut = result == WatchListResult::done && ! isRoomForAll;
    reportIfFailed (wereSomeLeftOut ? WatchListResult::full : result);
    return result == WatchListResult::done && isRoomForAll;
}

// Removes the listed securities, such as shares, from the user's watch list `group`. Returns whether that has worked.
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

// Paints a row of the list in which the user adds securities to a watch list, or removes them. The row has the code,
// the name and the kind of the security. At the right, it says 添加 (add) or 删除 (remove).
void CCodeList::paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected)
{
    // The toolkit may also ask for rows behind the last one.
    if (! juce::isPositiveAndBelow (row, getNumResults()))
        return;
    if (selected)
        g.fillAll (juce::Colour (selectedGround));

    // Securities that are already in the watch list have another colour.
    const auto& security = results[(size_t) row];
    const bool canBeRemoved = isInGroup (row);
    auto area = juce::Rectangle<int> (width, height).reduced (margin, 0);
    g.setFont (makeYaHeiFont (18.0f));
    g.setColour (juce::Colour (canBeRemoved ? removingColour : addingColour));
    drawText (g, juce::String (security.shortCode), area.removeFromLeft (codeWidth), juce::Justification::centredLeft, true);
    drawText (g, juce::String (security.name), area.removeFromLeft (nameWidth), juce::Justification::centredLeft, true);
    const auto categoryArea = area.removeFromLeft (categoryWidth);
    drawText (g, canBeRemoved ? "删除"_s : "添加"_s, area, juce::Justification::centredRight);

    // The kind of the security, such as 股票 (share), is always grey.
    g.setColour (juce::Colour (categoryColour));
    if (const auto* category = findRow (SearchCategories, &stSearchCategory::kind, security.kind))
        drawText (g, category->caption, categoryArea, juce::Justification::centredLeft);
}

// From the search field, which has the keyboard.
bool CCodeList::keyPressed (const juce::KeyPress& key) { return list.keyPressed (key); }
void CCodeList::resized() { list.setBounds (getLocalBounds()); }
