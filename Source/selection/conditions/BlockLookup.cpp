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

// Puts this search field into the dialog `chooser`. A list of matches, or a note that there are none, will appear below
// the field and cover other parts of the dialog. So both belong to the dialog, not to the field.
void CBlockLookComponent::attachTo (juce::Component& chooser)
{
    chooser.addAndMakeVisible (*this);

    // These two are hidden at first.
    chooser.addChildComponent (list);
    chooser.addChildComponent (note);
}

void CBlockLookComponent::resized() { editor.setBounds (getLocalBounds()); }

// Looks for blocks whose name, code or initials match the typed text. A block is a named list of shares, such as those
// of an industry.
void CBlockLookComponent::search()
{
    constexpr int onlyBlocks = 8;
    searchedText = editor.getText();
    matches.clear();
    const auto text = toSearchText (searchedText);

    // The search calls takeMatches before it returns.
    const auto takeMatches = [this] (const std::vector<v1::ObjInfo>& found) { matches = found; };
    if (text.isNotEmpty())
        v1::QZdata_SpiritChange (text.toStdString(), maxMatches, takeMatches, onlyBlocks);

    // Below the search field, there is the list of matches, or a note that nothing was found.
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

// Tells the user in a note below the search field that nothing matches his text.
void CBlockLookComponent::showThatNothingWasFound()
{
    // A long text has a line of its own in the note.
    constexpr int longestInOneLine = 8;
    const bool needsTwoLines = searchedText.length() > longestInOneLine;
    const juce::String separator = needsTwoLines ? "\n " : " ";
    const int noteHeight = needsTwoLines ? 45 : 30;
    note.setText ("\"" + searchedText + "\"" + separator + "未找到匹配项"_s, juce::dontSendNotification);
    note.setBounds (getBounds().translated (0, getHeight()).withHeight (noteHeight));
    note.toFront (false);
}

// The user has searched for a block (a group of shares such as an industry), and has chosen a match. The block is
// reported, and the search field becomes empty for the next search.
void CBlockLookComponent::choose (int row)
{
    if (! juce::isPositiveAndBelow (row, getNumRows()))
        return;

    // The members are the codes of all its shares, perhaps thousands, which nobody needs here.
    auto block = findBlock (matches[static_cast<size_t> (row)].code);
    block.members.clear();

    // As the field is empty, the search finds nothing, and closes the list.
    editor.clear();
    search();
    if (! block.id.empty())
        runCallback (onChosen, block);
}

void CBlockLookComponent::editorFocusLost()
{
    list.setVisible (false);
    note.setVisible (false);
}

// The user has pressed a key in the search field. While the list of matches is open below the field, the key is for it.
void CBlockLookComponent::editorKeyPressed (const juce::KeyPress& key)
{
    // The toolkit reports a changed text a little later. The key must already find the matches of the new text.
    if (editor.getText() != searchedText)
        search();

    // Without the list, Escape and Return are for the dialog around the field.
    const bool isKeyForList = list.isVisible();
    editor.setEscapeAndReturnKeysConsumed (isKeyForList);
    if (isKeyForList)
        return moveInList (key);

    // If nothing was found, Return marks the text, so that the user can type another one.
    if (matches.empty() && key.isKeyCode (juce::KeyPress::returnKey))
        editor.selectAll();
}

// While the user types in the search field, a list below it shows what matches. These keys work in the list. From its
// end, the arrow keys lead back to its beginning, and the other way round.
void CBlockLookComponent::moveInList (const juce::KeyPress& key)
{
    const int numMatches = getNumRows(), markedRow = list.getSelectedRow();
    if (key.isKeyCode (juce::KeyPress::escapeKey))
        list.setVisible (false);
    else if (key.isKeyCode (juce::KeyPress::downKey))
        list.selectRow ((markedRow + 1) % numMatches);
    else if (key.isKeyCode (juce::KeyPress::upKey))
        list.selectRow (markedRow > 0 ? markedRow - 1 : numMatches - 1);
    else if (key.isKeyCode (juce::KeyPress::returnKey))
        choose (markedRow);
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
