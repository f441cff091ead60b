#include "selection/conditions/BlockLookup.h"

#include <dvex/lookups.h>

#include "QZ_Common/Securities.h"
#include "QZ_Common/Text.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"

namespace block_chooser
{
static constexpr int maxMatches = 50, listHeight = 170, rowHeight = 24;
static const juce::Colour frameColour (0xffe1e1e1), textColour (0xff333333);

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

// Makes the field in which the user searches for a block, a group of shares such as an industry. Below the field
// appears a list of matches, or a note that nothing was found.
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
        // The toolkit reports a changed text a little late. If the user has pressed another key in the meantime,
        // editorKeyPressed() has already searched for this text.
        const bool areMatchesShown = list.isVisible() && editor.getText() == searchedText;
        if (! areMatchesShown)
            search();
    };
    addAndMakeVisible (editor);

    note.setColour (juce::Label::backgroundColourId, juce::Colours::white);
    note.setColour (juce::Label::outlineColourId, textColour);
    note.setColour (juce::Label::textColourId, textColour);

    // The editor keeps the keyboard, and passes on the keys for the list.
    list.setModel (this);
    list.setWantsKeyboardFocus (false);
    list.setRowHeight (rowHeight);
    list.setOutlineThickness (1);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colours::white);
    list.setColour (juce::ListBox::outlineColourId, frameColour);
    list.getViewport()->setScrollBarThickness (13);
    list.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xffcacaca));
}

// The matches hang below the search field, over other parts of the chooser. So their list belongs to the chooser, not to the field.
void CBlockLookComponent::attachTo (juce::Component& chooser)
{
    chooser.addAndMakeVisible (*this);
    chooser.addChildComponent (list);
    chooser.addChildComponent (note);
}

void CBlockLookComponent::resized() { editor.setBounds (getLocalBounds()); }

// Looks for blocks whose name, code or initials match the typed text.
void CBlockLookComponent::search()
{
    constexpr int onlyBlocks = 8;
    searchedText = editor.getText();
    matches.clear();
    const auto text = toSearchText (searchedText);
    const auto takeMatches = [this] (const std::vector<v1::ObjInfo>& found) { matches = found; };
    if (text.isNotEmpty())
        v1::QZdata_SpiritChange (text.toStdString(), maxMatches, takeMatches, onlyBlocks);   // calls takeMatches before it returns

    list.setVisible (! matches.empty());
    note.setVisible (matches.empty() && searchedText.isNotEmpty());
    if (list.isVisible())
        showMatches();
    if (note.isVisible())
        showThatNothingWasFound();
}

// Shows the list of matches below the search field, from the first match on.
void CBlockLookComponent::showMatches()
{
    list.setBounds (getBounds().translated (0, getHeight()).withHeight (listHeight));
    list.updateContent();
    list.selectRow (0);
    list.getViewport()->setViewPosition (0, 0);
    list.repaint();
    list.toFront (false);
}

// Shows a note below the search field. A long text has a line of its own in the note.
void CBlockLookComponent::showThatNothingWasFound()
{
    constexpr int longestInOneLine = 8;
    const bool needsTwoLines = searchedText.length() > longestInOneLine;
    const juce::String separator = needsTwoLines ? "\n " : " ";
    note.setText ("\"" + searchedText + "\"" + separator + "未找到匹配项"_s, juce::dontSendNotification);
    note.setBounds (getBounds().translated (0, getHeight()).withHeight (needsTwoLines ? 45 : 30));
    note.toFront (false);
}

// The user has chosen a match: its block is reported, and the search field is empty for the next search.
void CBlockLookComponent::choose (int row)
{
    if (! juce::isPositiveAndBelow (row, getNumRows()))
        return;
    auto block = findBlock (matches[static_cast<size_t> (row)].code);
    block.members.clear();                               // thousands of codes that nobody needs here
    editor.clear();
    search();                                            // closes the list, as the field is empty
    if (! block.id.empty())
        runCallback (onChosen, block);
}

void CBlockLookComponent::editorFocusLost()
{
    list.setVisible (false);
    note.setVisible (false);
}

// Passes the keys on to the list of matches. If nothing was found, Return marks the text, so that the user can type another one.
void CBlockLookComponent::editorKeyPressed (const juce::KeyPress& key)
{
    if (editor.getText() != searchedText)
        search();
    const bool isKeyForList = list.isVisible();
    editor.setEscapeAndReturnKeysConsumed (isKeyForList);
    if (isKeyForList)
        moveInList (key);
    else if (matches.empty() && key.isKeyCode (juce::KeyPress::returnKey))
        editor.selectAll();
}

// The arrow keys mark another match, Return chooses the marked match, and Escape closes the list.
void CBlockLookComponent::moveInList (const juce::KeyPress& key)
{
    const int count = getNumRows(), row = list.getSelectedRow();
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
