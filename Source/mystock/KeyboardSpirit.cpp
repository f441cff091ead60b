#include "mystock/KeyboardSpirit.h"

#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Securities.h"
#include "constants/Labels.h"
#include "constants/Tables.h"
#include "mystock/SearchHistory.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int titleHeight = 30, labelHeight = 25, rowHeight = 24, mostMatches = 50, margin = 10;

juce::String getCategory (const v1::ObjInfo& item)
{
    if (const auto sectorKind = item.isBlock() ? findSectorKind (item.code) : juce::String(); sectorKind.isNotEmpty())
        return sectorKind;
    const auto* category = findRow (SearchCategories, &stSearchCategory::kind, item.kind);
    return category != nullptr ? juce::String (category->caption) : juce::String();
}
}

keyboardspirit::keyboardspirit (const SpiritOptions& newOptions)
    : options (newOptions), helpText ("1、支持输入代码、名称、简拼、功能快捷键关键字搜索\n2、支持搜索股票、指标、板块等"_s)
{
    setOpaque (true);
    setWantsKeyboardFocus (false);
    setMouseClickGrabsKeyboardFocus (false);
    list.setModel (this);
    list.setRowHeight (rowHeight);
    list.setColour (juce::ListBox::backgroundColourId, {});
    list.setColour (juce::ListBox::outlineColourId, {});
    list.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xff9c9fa9));
    list.getViewport()->setScrollBarThickness (8);
    for (auto* part : { static_cast<juce::Component*> (&list), static_cast<juce::Component*> (list.getViewport()) })
    {
        part->setWantsKeyboardFocus (false);
        part->setMouseClickGrabsKeyboardFocus (false);
    }
    addAndMakeVisible (list);
    list.addMouseListener (this, true);
}

keyboardspirit::~keyboardspirit() { list.removeMouseListener (this); }

void keyboardspirit::setHelpText (const juce::String& text) { helpText = text; }

void keyboardspirit::setTitleShown (bool shown)
{
    titleShown = shown;
    resized();
}

void keyboardspirit::place (const juce::Component& field, juce::Point<int> size, bool above)
{
    constexpr int gap = 2;
    const auto beside = [&] (juce::Rectangle<int> target, juce::Rectangle<int> room)
    {
        const int y = above ? target.getY() - size.y - gap : target.getBottom();
        return juce::Rectangle<int> (target.getX(), y, size.x, size.y).constrainedWithin (room);
    };
    if (auto* parent = getParentComponent())
    {
        setBounds (beside (parent->getLocalArea (&field, field.getLocalBounds()), parent->getLocalBounds()));
        return;
    }

    const auto target = field.getScreenBounds();
    if (const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForRect (target))
        setBounds (beside (target, display->userArea));
    if (! isOnDesktop())
    {
        addToDesktop (juce::ComponentPeer::windowIsTemporary | juce::ComponentPeer::windowIgnoresKeyPresses);
        setAlwaysOnTop (true);
    }
}

//======================================================================================================================
int keyboardspirit::getNumRows() { return options.rowLimit < 0 ? (int) rows.size() : juce::jmin (options.rowLimit, (int) rows.size()); }

void keyboardspirit::setRows (const std::vector<v1::ObjInfo>& newRows, int selected)
{
    rows = newRows;
    categories.clear();
    std::ranges::transform (rows, std::back_inserter (categories), getCategory);
    list.setVisible (! rows.empty());
    list.updateContent();
    if (selected >= 0 && ! rows.empty())
        list.selectRow (selected);
    else
        list.deselectAllRows();
    list.getViewport()->setViewPosition (0, 0);          // the user may have scrolled in the former matches
    resized();
    repaint();
    list.repaint();
}

void keyboardspirit::search (const juce::String& text)
{
    historyShown = false;
    searchedText = text;
    v1::QZdata_SpiritChange (text.toStdString(), mostMatches,
                             [this] (const std::vector<v1::ObjInfo>& found) { setRows (found, 0); }, options.categoryMask);
}

void keyboardspirit::loadHistory (int kindMask)
{
    typedText = searchedText = {};
    historyShown = true;
    setRows (KeyboardSpiritHistory::getInstance()->getRecords (options.historyKind, kindMask), options.markHistory ? 0 : -1);
    setVisible (! rows.empty() || helpText.isNotEmpty());
    toFront (false);
}

bool keyboardspirit::handleKey (const juce::KeyPress& key, const juce::String& text)
{
    using Key = juce::KeyPress;
    const int code = key.getKeyCode();
    if (code <= 0)
        return false;
    typedText = text;

    if (isVisible())
    {
        const int row = list.getSelectedRow();
        if (code == Key::returnKey)
        {
            pick (text);
            return true;
        }
        if (code == Key::escapeKey || (text.isEmpty() && (code == Key::backspaceKey || code == Key::deleteKey)))
        {
            setVisible (false);
            return true;
        }
        if (code == Key::upKey || code == Key::leftKey)
        {
            if (row > 0)
                list.selectRow (row - 1);
            return true;
        }
        if (code == Key::downKey || code == Key::rightKey)
        {
            if (row + 1 < getNumRows())
                list.selectRow (row + 1);
            return true;
        }
    }
    if (text.isEmpty())
        return false;

    if (text != searchedText || historyShown || ! isVisible())                   // closed meanwhile, the list begins with its first row again
        search (text);
    setVisible (true);
    toFront (false);
    return code > Key::spaceKey && code < 127;           // a character was typed
}

void keyboardspirit::pick (const juce::String& text)
{
    const int row = list.getSelectedRow();
    const auto typed = typedText;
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
        listener->onItemChosen (item, typed);            // may destroy this list
}

//======================================================================================================================
void keyboardspirit::listBoxItemClicked (int row, const juce::MouseEvent&)
{
    if (canClickRows() && juce::isPositiveAndBelow (row, getNumRows()))
        pickLater();
}

void keyboardspirit::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (event.eventComponent != this && list.getRowContainingPosition (1, event.getEventRelativeTo (&list).y) >= 0)
        pickLater();
}

// The list is still in its own handler.
void keyboardspirit::pickLater()
{
    callLater (*this, [this]
    {
        if (isVisible())
            pick ({});
    });
}

juce::MouseCursor keyboardspirit::getMouseCursorForRow (int)
{
    return canClickRows() ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor;
}

//======================================================================================================================
juce::Colour keyboardspirit::getGround() const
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
    g.setColour (text);
    auto area = juce::Rectangle<int> (width, height).reduced (margin, 0);
    if (options.showCategory)
    {
        g.setColour (text.withAlpha (0.6f));
        drawText (g, categories[(size_t) index], area.removeFromRight (40), juce::Justification::centredRight, true);
        g.setColour (text);
    }
    const int codeWidth = options.showCategory ? juce::jmax (70, width / 4) : width / 2 - margin;
    drawText (g, juce::String (row.shortCode), area.removeFromLeft (codeWidth).withTrimmedRight (4), juce::Justification::centredLeft, true);
    drawText (g, juce::String (row.name), area, juce::Justification::centredLeft, true);
}

void keyboardspirit::paint (juce::Graphics& g)
{
    auto area = getLocalBounds();
    const auto text = getTextColour();
    g.fillAll (getGround());
    g.setFont (makeYaHeiFont (16.0f));
    if (titleShown)
    {
        const auto title = area.removeFromTop (titleHeight);
        g.setColour (findColour (skin::keyboardSpirit::title));
        g.fillRect (title);
        g.setColour (findColour (skin::keyboardSpirit::titleText));
        drawText (g, "键盘精灵"_s, title.reduced (margin, 0), juce::Justification::centredLeft);
    }

    g.setColour (text.withAlpha (0.6f));
    if (historyShown && ! rows.empty())
        drawText (g, options.historyCaption, area.removeFromTop (labelHeight).reduced (margin, 0), juce::Justification::centredLeft);
    else if (historyShown)
        drawLines (g, wrapText (makeYaHeiFont (16.0f), helpText, (float) (area.getWidth() - 2 * margin)),
                   area.reduced (margin), juce::Justification::topLeft);
    else if (rows.empty())
    {
        const auto line = area.removeFromTop (titleHeight);
        g.setColour (text);
        drawText (g, "“"_s + typedText + "”未找到匹配项"_s, line.reduced (margin, 0), juce::Justification::centredLeft, true);
        g.setColour (juce::Colour (0xff999999));
        g.fillRect (line.getX(), line.getBottom(), line.getWidth(), 1);
    }
    g.setColour (findColour (skin::keyboardSpirit::outline));
    g.drawRect (getLocalBounds());
}

void keyboardspirit::resized()
{
    auto area = getLocalBounds();
    if (titleShown)
        area.removeFromTop (titleHeight);
    if (historyShown && ! rows.empty())
        area.removeFromTop (labelHeight);
    list.setBounds (area.reduced (1));
}

void keyboardspirit::lookAndFeelChanged() { repaint(); }

//======================================================================================================================
CFundKeyboardspirit::CFundKeyboardspirit (const SpiritOptions& fundOptions) : keyboardspirit (fundOptions)
{
    setHelpText ("1、支持输入代码、名称、简拼搜索\n2、支持搜索股票、板块、概念"_s);
    setTitleShown (false);
}

bool CFundKeyboardspirit::handleKey (const juce::KeyPress& key, const juce::String& text)
{
    if (isVisible() || key.getKeyCode() != juce::KeyPress::returnKey)
    {
        keyboardspirit::handleKey (key, text);
        return key.getKeyCode() > 0;
    }
    if (text.isEmpty())
    {
        if (listener != nullptr)
            listener->onNothingChosen ({});
        return true;
    }
    keyboardspirit::handleKey (key, text);               // opens the list
    if (listener != nullptr)
        listener->onTextCommitted (text);
    return false;
}
