#include "selection/conditions/BlockLookup.h"

#include <dvex/lookups.h>

#include "QZ_Common/Securities.h"
#include "QZ_Common/Text.h"
#include "selection/conditions/ChooserData.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"

namespace block_chooser
{
namespace
{
constexpr int maxMatches = 50, blocksOnly = 8, listHeight = 170, noteHeight = 30, rowHeight = 24;
const juce::Colour frameColour (0xffe1e1e1), textColour (0xff333333);
}

SrchEditor::SrchEditor()
{
    icon.setImage (loadImageFile ("keyspirit_search"));
    icon.setImagePlacement (juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize);
    icon.setInterceptsMouseClicks (false, false);
    addAndMakeVisible (icon);
}

void SrchEditor::resized()
{
    icon.setBounds (getWidth() - 21, 3, 15, std::max (0, getHeight() - 6));
    CSearchEditor::resized();
}

CBlockLookComponent::CBlockLookComponent()
{
    editor.setColour (juce::TextEditor::backgroundColourId, juce::Colours::white);
    editor.setColour (juce::TextEditor::outlineColourId, frameColour);
    editor.setColour (juce::TextEditor::focusedOutlineColourId, frameColour);
    editor.setColour (juce::TextEditor::textColourId, textColour);
    editor.setColour (juce::CaretComponent::caretColourId, textColour);
    editor.setFont (makeYaHeiFont (20.0f));
    editor.setTextToShowWhenEmpty ("搜索板块"_s, juce::Colour (0xffcccccc));
    editor.showsHintWhileFocused = true;
    editor.listener = this;
    editor.onTextChange = [this]
    {
        if (editor.getText() != searchedText || ! list.isVisible())              // the same text may be typed once more
            search();
    };
    addAndMakeVisible (editor);

    note.setColour (juce::Label::backgroundColourId, juce::Colours::white);
    note.setColour (juce::Label::outlineColourId, textColour);
    note.setColour (juce::Label::textColourId, textColour);

    list.setModel (this);
    list.setWantsKeyboardFocus (false);                  // the editor keeps it, and hands on the keys for the list
    list.setRowHeight (rowHeight);
    list.setOutlineThickness (1);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colours::white);
    list.setColour (juce::ListBox::outlineColourId, frameColour);
    list.getViewport()->setScrollBarThickness (13);
    list.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xffcacaca));
}

void CBlockLookComponent::attachTo (juce::Component& chooser)
{
    chooser.addAndMakeVisible (*this);
    chooser.addChildComponent (list);
    chooser.addChildComponent (note);
}

void CBlockLookComponent::resized() { editor.setBounds (getLocalBounds()); }

void CBlockLookComponent::search()
{
    searchedText = editor.getText();
    matches.clear();
    if (const auto text = toSearchText (searchedText); text.isNotEmpty())
        v1::QZdata_SpiritChange (text.toStdString(), maxMatches, [this] (const std::vector<v1::ObjInfo>& found) { matches = found; }, blocksOnly);
    showMatches();
}

void CBlockLookComponent::showMatches()
{
    const auto below = getBounds().translated (0, getHeight());
    const auto text = editor.getText();
    list.setVisible (! matches.empty());
    note.setVisible (matches.empty() && text.isNotEmpty());
    if (! matches.empty())
    {
        list.setBounds (below.withHeight (listHeight));
        list.updateContent();
        list.selectRow (0);
        list.getViewport()->setViewPosition (0, 0);
        list.repaint();
        list.toFront (false);
    }
    else if (text.isNotEmpty())
    {
        constexpr int longestLine = 8;
        const bool isLong = text.length() > longestLine;
        note.setText ("\"" + text + "\"" + (isLong ? "\n" : "") + " 未找到匹配项"_s, juce::dontSendNotification);
        note.setBounds (below.withHeight (isLong ? noteHeight * 3 / 2 : noteHeight));
        note.toFront (false);
    }
}

void CBlockLookComponent::choose (int row)
{
    if (! juce::isPositiveAndBelow (row, getNumRows()))
        return;
    const auto& match = matches[static_cast<size_t> (row)];
    const auto chosen = findRange (juce::String (findBlock (match.code).id), juce::String (match.name));
    editor.clear();
    search();
    if (onChosen && ! chosen.id.empty())
        onChosen (chosen);
}

void CBlockLookComponent::editorFocusLost()
{
    list.setVisible (false);
    note.setVisible (false);
}

void CBlockLookComponent::editorKeyPressed (const juce::KeyPress& key)
{
    if (editor.getText() != searchedText)
        search();                                        // the toolkit tells new text a moment later: the key means its matches
    if (matches.empty() && key.isKeyCode (juce::KeyPress::returnKey))
        editor.selectAll();                              // the next name is typed over this one
    const int count = getNumRows(), row = list.getSelectedRow();
    editor.setEscapeAndReturnKeysConsumed (list.isVisible());                    // then Escape closes no more than the list
    if (! list.isVisible() || count == 0)
        return;
    if (key.isKeyCode (juce::KeyPress::escapeKey))
        list.setVisible (false);
    else if (key.isKeyCode (juce::KeyPress::downKey))
        list.selectRow ((row + 1) % count);
    else if (key.isKeyCode (juce::KeyPress::upKey))
        list.selectRow (row > 0 ? row - 1 : count - 1);
    else if (key.isKeyCode (juce::KeyPress::returnKey))
        choose (row);
}

void CBlockLookComponent::paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool isSelected)
{
    if (! juce::isPositiveAndBelow (row, getNumRows()))
        return;
    if (isSelected)
        g.fillAll (juce::Colour (0xffe5e5e5));
    g.setFont (makeYaHeiFont (20.0f));
    g.setColour (textColour);
    const auto& match = matches[static_cast<size_t> (row)];
    auto area = juce::Rectangle<int> (width, height).reduced (4, 0);
    const auto kindArea = area.removeFromRight (40);
    drawText (g, juce::String (match.name), area, juce::Justification::centredLeft, true);
    g.setColour (juce::Colour (0xff999999));
    drawText (g, findSectorKind (match.code), kindArea, juce::Justification::centredRight);
}
}
