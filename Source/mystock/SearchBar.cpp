#include "mystock/SearchBar.h"

#include "widgets/Bubble.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int fieldWidth = 212, listHeight = 207;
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
    auto area = getLocalBounds().reduced (8, juce::jmin (15, juce::jmax (0, (getHeight() - 24) / 2)));
    editor.setBounds (area.removeFromLeft (fieldWidth));
    area.removeFromLeft (7);
    resetButton.setBounds (area.removeFromLeft (44));
}

void CSearchBar::showText (const juce::String& text)
{
    editor.restText = text;
    editor.showText (text);
}

void CSearchBar::placePopup() { list.place (editor, { editor.getWidth(), listHeight }, false); }

bool CSearchBar::editorKeyPressed (const juce::KeyPress& key, const juce::String& text)
{
    const bool escapes = key == juce::KeyPress::escapeKey;                       // which has emptied the field
    const bool endsSearch = (escapes || text.isEmpty()) && std::exchange (editor.restText, {}).isNotEmpty();
    if (endsSearch && onEmptied)
        onEmptied();
    if (escapes)
    {
        const bool closesList = list.isVisible();
        list.setVisible (false);
        return endsSearch || closesList;                 // else the key leaves the page
    }
    if (! list.isVisible() && (key == juce::KeyPress::upKey || key == juce::KeyPress::downKey))
    {
        editor.giveFocusBack();                          // to the lists below, which take the key
        return false;
    }
    placePopup();
    return list.handleKey (key, text);
}

void CSearchBar::editorClicked()
{
    placePopup();
    list.loadHistory (pickedShares | pickedSectors);
}

void CSearchBar::onItemChosen (const v1::ObjInfo& item, const juce::String& typedText)
{
    const bool typedCode = typedText.containsOnly ("shSH0123456789");
    showText (typedCode ? item.shortCode : item.name);
    if (onStockChosen)
        onStockChosen (item);
}

void CSearchBar::onNothingChosen (const juce::String& typedText)
{
    showText (typedText);
    if (typedText.isNotEmpty())
        showBubbleOver (*noticeArea, "暂无搜索结果"_s);
    else if (onCleared)
        onCleared();
}

void CSearchBar::onTextCommitted (const juce::String& text) { editor.showText (text); }
