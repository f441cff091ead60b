#include "mystock/SearchBar.h"

#include "widgets/Bubble.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

static constexpr int fieldWidth = 212, fieldHeight = 24, largestMargin = 15, listHeight = 207;
static constexpr juce::uint32 highlightBlue = 0xff169dff;

// A search field with a list of matches.
CSearchBar::CSearchBar (bool hasResetButton)
    : matchList ({ .historyKind = searchBarHistory, .categoryMask = searchedShares | searchedSectors, .clickableHistory = true, .rowLimit = 10 }),
      resetButton ("重置"_s)
{
    matchList.listener = this;
    editor.listener = this;
    editor.setKeyboardSpirit (&matchList);
    editor.keepsFocusWhenEmpty = true;
    editor.setBorder ({});
    editor.setIndents (6, 0);
    addAndMakeVisible (editor);
    resetButton.setFont (makeYaHeiFont (17.0f));
    resetButton.onClick = [this] { showText ({}); runCallback (onReset); };
    addChildComponent (resetButton);
    resetButton.setVisible (hasResetButton);
    CSearchBar::lookAndFeelChanged();
}

void CSearchBar::lookAndFeelChanged()
{
    const auto text = findColour (skin::statusBar::searchText);
    editor.setColour (juce::TextEditor::backgroundColourId, findColour (skin::statusBar::searchField));
    editor.setColour (juce::TextEditor::outlineColourId, findColour (skin::window::border));
    editor.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colour (highlightBlue));
    editor.setColour (juce::TextEditor::highlightColourId, juce::Colour (highlightBlue));
    editor.setColour (juce::TextEditor::highlightedTextColourId, juce::Colours::white);
    editor.setColour (juce::CaretComponent::caretColourId, text);
    editor.applyColourToAllText (text);
    editor.setTextToShowWhenEmpty ("输入代码、名称或简拼"_s, text.withMultipliedAlpha (0.6f));
}

void CSearchBar::resized()
{
    const int spareHeight = juce::jmax (0, getHeight() - fieldHeight);
    const int marginAboveAndBelow = juce::jmin (largestMargin, spareHeight / 2);
    auto area = getLocalBounds().reduced (8, marginAboveAndBelow);
    editor.setBounds (area.removeFromLeft (fieldWidth));
    area.removeFromLeft (7);
    resetButton.setBounds (area.removeFromLeft (44));
}

// The field shows the text of the search whose result is on show, also after the user typed something else and left the field.
void CSearchBar::showText (const juce::String& text)
{
    editor.textOfShownSearch = text;
    editor.showText (text);
}

void CSearchBar::placePopup() { matchList.place (editor, { editor.getWidth(), listHeight }, false); }

// Handles a key that the user has pressed in this search field. `text` is what he has typed so far. Most keys go on to
// the list of matches below the field. Returns false if the key may still do something else in the page.
bool CSearchBar::editorKeyPressed (const juce::KeyPress& key, const juce::String& text)
{
    if (key == juce::KeyPress::escapeKey)
        return handleEscape();

    // The user has emptied the field, so the page no longer shows the result of his last search.
    if (text.isEmpty())
        removeResultFromPage();

    // With no open list to move in, the user wants to move in the page.
    if (isArrowKey (key) && ! matchList.isVisible())
    {
        editor.giveFocusBack();
        return false;
    }

    // The key may open the list, so the list is put in its place first.
    placePopup();
    return matchList.handleKey (key, text);
}

// Escape ends the search whose result is on show, and closes the list of matches. Returns false if there was nothing to end and to close.
bool CSearchBar::handleEscape()
{
    const bool endedSearch = removeResultFromPage();
    const bool closedList = matchList.isVisible();
    matchList.setVisible (false);
    return endedSearch || closedList;
}

// Tells the page not to show the result of a search any longer. Returns false if the page shows no such result.
bool CSearchBar::removeResultFromPage()
{
    if (editor.textOfShownSearch.isEmpty())
        return false;
    editor.textOfShownSearch.clear();
    runCallback (onSearchEnded);
    return true;
}

void CSearchBar::editorClicked()
{
    placePopup();
    matchList.loadHistory (pickedShares | pickedSectors);
}

// The user has chosen a share. If he typed a code, the field shows the short code of the share, and otherwise its name.
void CSearchBar::onItemChosen (const v1::ObjInfo& item, const juce::String& typedText)
{
    const bool typedCode = typedText.containsOnly ("shSH0123456789");
    showText (typedCode ? item.shortCode : item.name);
    runCallback (onStockChosen, item);
}

// The user pressed Return, but nothing matches the typed text, or the field is empty.
void CSearchBar::onNothingChosen (const juce::String& typedText)
{
    showText (typedText);
    if (typedText.isNotEmpty())
        showBubbleOver (*noticeArea, "暂无搜索结果"_s);
    else
        runCallback (onCleared);
}

// Return has opened the list of matches. The field, which Return empties, shows its text again.
void CSearchBar::onTextCommitted (const juce::String& text) { editor.showText (text); }
