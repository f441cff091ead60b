#include "mystock/KeyboardSpirit.h"

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Securities.h"
#include "constants/Labels.h"
#include "constants/Tables.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int titleHeight = 30, labelHeight = 25, rowHeight = 24, mostMatches = 50, margin = 10;

// What the user reads beside a match: 股票 or 指标 for instance, or the kind of a sector: 概念, 地域 or 行业.
juce::String getCategory (const v1::ObjInfo& match)
{
    const auto sectorKind = match.isBlock() ? findSectorKind (match.code) : juce::String();
    if (sectorKind.isNotEmpty())
        return sectorKind;
    const auto* category = findRow (SearchCategories, &stSearchCategory::kind, match.kind);
    return category != nullptr ? juce::String (category->caption) : juce::String();
}

juce::Rectangle<int> getBoundsBeside (juce::Rectangle<int> field, juce::Point<int> size, bool isAbove)
{
    constexpr int gapAboveField = 2;
    const int y = isAbove ? field.getY() - gapAboveField - size.y : field.getBottom();
    return { field.getX(), y, size.x, size.y };
}
}

keyboardspirit::keyboardspirit (const SpiritOptions& newOptions)
    : options (newOptions), helpText ("1、支持输入代码、名称、简拼、功能快捷键关键字搜索\n2、支持搜索股票、指标、板块等"_s)
{
    setOpaque (true);
    list.setModel (this);
    list.setRowHeight (rowHeight);
    list.setColour (juce::ListBox::backgroundColourId, {});
    list.setColour (juce::ListBox::outlineColourId, {});
    list.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xff9c9fa9));
    list.getViewport()->setScrollBarThickness (8);
    // The search field keeps the keyboard, also when the list is clicked.
    for (auto* part : std::initializer_list<juce::Component*> { this, &list, list.getViewport() })
    {
        part->setWantsKeyboardFocus (false);
        part->setMouseClickGrabsKeyboardFocus (false);
    }
    addAndMakeVisible (list);
    list.addMouseListener (this, true);
}

keyboardspirit::~keyboardspirit() { list.removeMouseListener (this); }

// Puts the list above or below its search field.
void keyboardspirit::place (const juce::Component& field, juce::Point<int> size, bool isAbove)
{
    const auto* parent = getParentComponent();
    if (parent == nullptr)
        return placeOnScreen (field.getScreenBounds(), size, isAbove);
    const auto fieldInParent = parent->getLocalArea (&field, field.getLocalBounds());
    setBounds (getBoundsBeside (fieldInParent, size, isAbove).constrainedWithin (parent->getLocalBounds()));
}

// Shows the list in a window of its own, above or below the search field.
void keyboardspirit::placeOnScreen (juce::Rectangle<int> field, juce::Point<int> size, bool isAbove)
{
    if (const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForRect (field))
        setBounds (getBoundsBeside (field, size, isAbove).constrainedWithin (display->userArea));
    if (isOnDesktop())
        return;
    addToDesktop (juce::ComponentPeer::windowIsTemporary | juce::ComponentPeer::windowIgnoresKeyPresses);
    setAlwaysOnTop (true);
}

int keyboardspirit::getNumRows() { return juce::jmin (options.rowLimit, (int) rows.size()); }

void keyboardspirit::setRows (const std::vector<v1::ObjInfo>& newRows, bool selectsFirst)
{
    rows = newRows;
    categories.clear();
    std::ranges::transform (rows, std::back_inserter (categories), getCategory);
    list.setVisible (! rows.empty());
    list.updateContent();
    if (selectsFirst && ! rows.empty())
        list.selectRow (0);
    else
        list.deselectAllRows();
    list.getViewport()->setViewPosition (0, 0);          // the user may have scrolled in the former matches
    resized();
    repaint();
}

// Lists what matches the typed text. The best match is selected, so that Return takes it.
void keyboardspirit::search (const juce::String& text)
{
    constexpr bool selectsFirst = true;
    showsHistory = false;
    searchedText = text;
    v1::QZdata_SpiritChange (text.toStdString(), mostMatches,
                             [this] (const std::vector<v1::ObjInfo>& found) { setRows (found, selectsFirst); }, options.categoryMask);
}

// Lists what the user picked from earlier searches today. If there is nothing yet, a help text stands in its place.
void keyboardspirit::loadHistory (int kindMask)
{
    typedText.clear();
    searchedText.clear();
    showsHistory = true;
    setRows (KeyboardSpiritHistory::getInstance()->getRecords (options.historyKind, kindMask), options.marksHistory);
    setVisible (! rows.empty() || helpText.isNotEmpty());
    toFront (false);
}

// Updates the list of matches after the user has pressed a key in the search field, which now has the text `newText`.
// Returns false if the key may still do something else.
bool keyboardspirit::handleKey (const juce::KeyPress& key, const juce::String& newText)
{
    if (! key.isValid())
        return false;

    typedText = newText;

    // While the list is open, some keys control it. For example, Return picks the selected match, and Escape closes the
    // list.
    const int keyCode = key.getKeyCode();
    if (isVisible() && handleKeyOfOpenList (keyCode))
        return true;

    // Without a text, there is nothing to search for.
    if (newText.isEmpty())
        return false;
    showMatches (newText);

    // A key that types a character has done its work. Others, such as F1, may still do something else.
    return typesCharacter (keyCode);
}

// Opens the list with what matches the text.
void keyboardspirit::showMatches (const juce::String& text)
{
    const bool areMatchesShown = isVisible() && ! showsHistory && searchedText == text;
    if (! areMatchesShown)
        search (text);
    setVisible (true);
    toFront (false);
}

// Return picks the selected row, and the arrow keys select another. Escape closes the list, and so does a key that has deleted the last letter.
bool keyboardspirit::handleKeyOfOpenList (int keyCode)
{
    using Key = juce::KeyPress;
    const bool wasTextDeleted = typedText.isEmpty() && (keyCode == Key::backspaceKey || keyCode == Key::deleteKey);
    if (keyCode == Key::returnKey)
    {
        pickSelectedRow();
        return true;
    }
    if (keyCode == Key::escapeKey || wasTextDeleted)
    {
        setVisible (false);
        return true;
    }
    const bool goesUp = keyCode == Key::upKey || keyCode == Key::leftKey;
    const bool goesDown = keyCode == Key::downKey || keyCode == Key::rightKey;
    const int nextRow = list.getSelectedRow() + (goesUp ? -1 : 1);
    if ((goesUp || goesDown) && juce::isPositiveAndBelow (nextRow, getNumRows()))
        list.selectRow (nextRow);
    return goesUp || goesDown;
}

// Closes the list and tells the listener what the user has chosen. Without a match for his text, no row is selected.
void keyboardspirit::pickSelectedRow()
{
    const int row = list.getSelectedRow();
    const auto text = typedText;                         // a copy, as the listener may destroy this list
    setVisible (false);
    if (! juce::isPositiveAndBelow (row, getNumRows()))
    {
        if (listener != nullptr)
            listener->onNothingChosen (text);
        return;
    }
    const auto item = rows[(size_t) row];
    KeyboardSpiritHistory::getInstance()->addRecord (item, options.historyKind);
    if (listener != nullptr)
        listener->onItemChosen (item, text);
}

// One click is enough in the list of earlier picks, if the search field wants that. Matches need a double click.
void keyboardspirit::listBoxItemClicked (int row, const juce::MouseEvent&)
{
    if (canClickRows() && juce::isPositiveAndBelow (row, getNumRows()))
        pickSelectedRowAfterClick();
}

// Picks the row on which the user has double-clicked. The first click has selected it.
void keyboardspirit::mouseDoubleClick (const juce::MouseEvent& event)
{
    const bool isOutsideList = event.eventComponent == this;
    const bool isOnRow = list.getRowContainingPosition (1, event.getEventRelativeTo (&list).y) >= 0;
    if (isOnRow && ! isOutsideList)
        pickSelectedRowAfterClick();
}

// The listener may destroy this list when it hears of the pick. So the toolkit first has to be done with the click.
void keyboardspirit::pickSelectedRowAfterClick() { callLater (*this, [this] { if (isVisible()) pickSelectedRow(); }); }

juce::MouseCursor keyboardspirit::getMouseCursorForRow (int)
{
    return canClickRows() ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor;
}

// The colours that the owner of this list has set. A transparent colour stands for the skin's colour.
juce::Colour keyboardspirit::getBackground() const
{
    return options.background.isTransparent() ? findColour (skin::keyboardSpirit::background) : options.background;
}

juce::Colour keyboardspirit::getTextColour() const
{
    return options.text.isTransparent() ? findColour (skin::keyboardSpirit::titleText) : options.text;
}

void keyboardspirit::paintListBoxItem (int index, juce::Graphics& g, int width, int height, bool selected)
{
    if (! juce::isPositiveAndBelow (index, getNumRows()))
        return;
    const auto& row = rows[(size_t) index];
    const auto text = getTextColour();
    if (selected || (canClickRows() && index == hover.getRow()))
        g.fillAll (text.withAlpha (0.14f));

    g.setFont (makeYaHeiFont (16.0f));
    auto area = juce::Rectangle<int> (width, height).reduced (margin, 0);
    if (options.showCategory)
    {
        g.setColour (text.withAlpha (0.6f));
        drawText (g, categories[(size_t) index], area.removeFromRight (40), juce::Justification::centredRight, true);
    }
    g.setColour (text);
    const int codeWidth = options.showCategory ? juce::jmax (70, width / 4) : width / 2 - margin;
    drawText (g, juce::String (row.shortCode), area.removeFromLeft (codeWidth).withTrimmedRight (4), juce::Justification::centredLeft, true);
    drawText (g, juce::String (row.name), area, juce::Justification::centredLeft, true);
}

void keyboardspirit::paint (juce::Graphics& g)
{
    auto area = getLocalBounds();
    g.fillAll (getBackground());
    g.setFont (makeYaHeiFont (16.0f));
    if (showsTitle)
    {
        const auto title = area.removeFromTop (titleHeight);
        g.setColour (findColour (skin::keyboardSpirit::title));
        g.fillRect (title);
        g.setColour (findColour (skin::keyboardSpirit::titleText));
        drawText (g, "键盘精灵"_s, title.reduced (margin, 0), juce::Justification::centredLeft);
    }

    g.setColour (getTextColour().withAlpha (0.6f));
    if (showsHistory && rows.empty())
        drawLines (g, wrapText (makeYaHeiFont (16.0f), helpText, (float) (area.getWidth() - 2 * margin)),
                   area.reduced (margin), juce::Justification::topLeft);
    else if (showsHistory)
        drawText (g, options.historyCaption, area.removeFromTop (labelHeight).reduced (margin, 0), juce::Justification::centredLeft);
    else if (rows.empty())
        paintNothingFound (g, area.removeFromTop (titleHeight));
    g.setColour (findColour (skin::keyboardSpirit::outline));
    g.drawRect (getLocalBounds());
}

// Says that nothing matches the typed text, with a grey line below.
void keyboardspirit::paintNothingFound (juce::Graphics& g, juce::Rectangle<int> area) const
{
    g.setColour (getTextColour());
    drawText (g, "“"_s + typedText + "”未找到匹配项"_s, area.reduced (margin, 0), juce::Justification::centredLeft, true);
    g.setColour (juce::Colour (0xff999999));
    g.fillRect (area.getX(), area.getBottom(), area.getWidth(), 1);
}

void keyboardspirit::resized()
{
    auto area = getLocalBounds();
    if (showsTitle)
        area.removeFromTop (titleHeight);
    if (showsHistory && ! rows.empty())
        area.removeFromTop (labelHeight);
    list.setBounds (area.reduced (1));
}

CFundKeyboardspirit::CFundKeyboardspirit (const SpiritOptions& fundOptions) : keyboardspirit (fundOptions)
{
    setHelpText ("1、支持输入代码、名称、简拼搜索\n2、支持搜索股票、板块、概念"_s);
    setTitleShown (false);
}

// Handles a key that the user has pressed in the search field of a page. Below that field, this list shows what matches
// the typed `text`. If the list is open, Return picks its selected row. If it is closed, the listener gets the text.
bool CFundKeyboardspirit::handleKey (const juce::KeyPress& key, const juce::String& text)
{
    // This has to be found out first, as the next call may open or close the list.
    const bool isReturnInClosedList = ! isVisible() && key.getKeyCode() == juce::KeyPress::returnKey;
    keyboardspirit::handleKey (key, text);
    if (! isReturnInClosedList || listener == nullptr)
        return true;
    if (text.isEmpty())
        listener->onNothingChosen (text);
    else
        listener->onTextCommitted (text);
    return true;
}
