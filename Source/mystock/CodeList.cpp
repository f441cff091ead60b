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
    changes = getWatchLists().changed.keep ([this] (WatchListChange, const GroupName&, const GroupName&) { list.repaint(); });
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

WatchListResult CCodeList::report (WatchListResult result)
{
    if (result != WatchListResult::done)                 // the list itself shows what has changed
        reportGroupChange (*this, result, GroupChange::add, groupIsFull);
    return result;
}

void CCodeList::toggle (int row)
{
    if (! juce::isPositiveAndBelow (row, getNumResults()))
        return;
    const auto security = results[(size_t) row];
    const auto code = juce::String (security.code);
    auto* manager = CMyStockMgr::getInstance();
    const bool add = ! manager->isInGroup (code, group);
    if (report (add ? manager->addStock (code, group) : manager->removeStock (code, group)) != WatchListResult::done)
        return;
    if (add)
        KeyboardSpiritHistory::getInstance()->addRecord (security, addDialogHistory);
    if (onToggled)
        onToggled();
}

bool CCodeList::addOrRemoveAll (bool add)
{
    auto* manager = CMyStockMgr::getInstance();
    juce::StringArray codes;
    for (const auto& security : results)
        if (const auto code = juce::String (security.code); manager->isInGroup (code, group) != add)
            codes.add (code);
    if (! add)
        return report (manager->removeStocks (codes, group)) == WatchListResult::done;

    const int room = juce::jmax (0, CMyStockMgr::maxStocks - manager->getGroupStocks (group).size()), wanted = codes.size();
    codes.removeRange (room, wanted);
    auto result = manager->addStocks (codes, group);
    if (result == WatchListResult::done && wanted > room)
        result = WatchListResult::full;
    return report (result) == WatchListResult::done;
}

//======================================================================================================================
// The second click of a double click on the action doesn't count.
void CCodeList::listBoxItemClicked (int row, const juce::MouseEvent& event)
{
    if (event.x > actionX && event.getNumberOfClicks() == 1)
        toggle (row);
}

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
    const bool present = isInGroup (row);
    const juce::Colour colour (present ? takeOutColour : addColour);
    auto area = juce::Rectangle<int> (width, height).reduced (margin, 0);
    g.setFont (makeYaHeiFont (18.0f));
    g.setColour (colour);
    drawText (g, juce::String (security.shortCode), area.removeFromLeft (codeWidth), juce::Justification::centredLeft, true);
    drawText (g, juce::String (security.name), area.removeFromLeft (nameWidth), juce::Justification::centredLeft, true);
    drawText (g, present ? "删除"_s : "添加"_s, area.removeFromRight (area.getWidth() - kindWidth), juce::Justification::centredRight);
    g.setColour (juce::Colour (kindColour));
    for (const auto& category : SearchCategories)
        if (category.kind == security.kind)
            drawText (g, category.caption, area, juce::Justification::centredLeft);
}

bool CCodeList::keyPressed (const juce::KeyPress& key) { return list.keyPressed (key); }
void CCodeList::resized() { list.setBounds (getLocalBounds()); }
