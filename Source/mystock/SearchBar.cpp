#include "mystock/SearchBar.h"

#include "widgets/Bubble.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int fieldWidth = 212, fieldHeight = 24, widestMargin = 15, listHeight = 207;
}

CSearchBar::CSearchBar (bool withReset)
    : list ({ .historyKind = searchBarHistory, .categoryMask = searchedShares | searchedSectors, .clickableHistory = true, .rowLimit = 10 }),
      resetButton ("重置"_s)
{
    list.listener = this;
    editor.listener = this;
    editor.setKeyboardSpirit (&list);
    editor.keepFocusWhenEmpty = true;                    // Return in the empty field ends a search
    editor.setBorder ({});
    editor.setIndents (6, 0);
    addAndMakeVisible (editor);

    resetButton.setFont (makeYaHeiFont (17.0f));
    resetButton.onClick = [this]
    {
        showText ({});
        if (onReset)
            onReset();
    };
    addChildComponent (resetButton);
    resetButton.setVisible (withReset);
    CSearchBar::lookAndFeelChanged();
}

void CSearchBar::lookAndFeelChanged()
{
    const auto text = findColour (skin::statusBar::searchText);
    editor.setColour (juce::TextEditor::backgroundColourId, findColour (skin::statusBar::searchField));
    editor.setColour (juce::TextEditor::outlineColourId, findColour (skin::window::border));
    editor.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colour (0xff169dff));
    editor.setColour (juce::TextEditor::highlightColourId, juce::Colour (0xff169dff));
    editor.setColour (juce::TextEditor::highlightedTextColourId, juce::Colours::white);
    editor.setColour (juce::TextEditor::textColourId, text);
    editor.setColour (juce::CaretComponent::caretColourId, text);
    editor.applyColourToAllText (text);
    editor.setTextToShowWhenEmpty ("输入代码、名称或简拼"_s, text.withMultipliedAlpha (0.6f));
}

void CSearchBar::resized()
{
    const int spareHeight = juce::jmax (0, getHeight() - fieldHeight);
    auto area = getLocalBounds().reduced (8, juce::jmin (widestMargin, spareHeight / 2));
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

void CSearchBar::placePopup() { list.place (editor, { editor.getWidth(), listHeight }, false); }

// A key was pressed in the search field, which says `text` now. Returns whether the page must not get the key, too.
bool CSearchBar::editorKeyPressed (const juce::KeyPress& key, const juce::String& text)
{
    if (key == juce::KeyPress::escapeKey)
        return handleEscape();
    if (text.isEmpty())
        endShownSearch();
    const bool isForPage = ! list.isVisible() && (key == juce::KeyPress::upKey || key == juce::KeyPress::downKey);
    if (isForPage)
    {
        editor.giveFocusBack();                          // to the lists below, where the key selects another row
        return false;
    }
    placePopup();
    return list.handleKey (key, text);
}

// Escape ends the search on show and closes the list of matches. If there was neither, the page gets the key, which leaves the page.
bool CSearchBar::handleEscape()
{
    const bool endedSearch = endShownSearch();
    const bool closedList = list.isVisible();
    list.setVisible (false);
    return endedSearch || closedList;
}

// The page no longer shows the result of a search. Returns false if it showed none.
bool CSearchBar::endShownSearch()
{
    if (editor.textOfShownSearch.isEmpty())
        return false;
    editor.textOfShownSearch.clear();
    if (onEmptied)
        onEmptied();
    return true;
}

void CSearchBar::editorClicked()
{
    placePopup();
    list.loadHistory (pickedShares | pickedSectors);
}

// The field then shows what the user searched by: the code of the share, or its name.
void CSearchBar::onItemChosen (const v1::ObjInfo& item, const juce::String& typedText)
{
    const bool typedCode = typedText.containsOnly ("shSH0123456789");
    showText (typedCode ? item.shortCode : item.name);
    if (onStockChosen)
        onStockChosen (item);
}

// Return was pressed, but nothing matches the text, or the field is empty.
void CSearchBar::onNothingChosen (const juce::String& typedText)
{
    showText (typedText);
    if (typedText.isNotEmpty())
        showBubbleOver (*noticeArea, "暂无搜索结果"_s);
    else if (onCleared)
        onCleared();
}

// Return has opened the list of matches. The field, which Return empties, shows its text again.
void CSearchBar::onTextCommitted (const juce::String& text) { editor.showText (text); }
