// A search field above the lists of pages, with or without the button 重置.
#pragma once

#include "mystock/KeyboardSpirit.h"
#include "mystock/SearchEditor.h"
#include "widgets/Buttons.h"

class CSearchBar : public juce::Component, private MyEditor::Listener, private keyboardspirit::Listener
{
public:
    explicit CSearchBar (bool hasResetButton = true);

    void showText (const juce::String& text);            // the text of a search whose result is on show: doesn't search again
    juce::String getText() const { return editor.getText(); }

    std::function<void (const v1::ObjInfo& item)> onStockChosen;
    std::function<void()> onSearchEnded;                 // the text of the search on show was deleted, or left by Escape
    std::function<void()> onCleared;                     // an empty text was confirmed
    std::function<void()> onReset;
    const juce::Component* noticeArea = this;            // "nothing found" stands in its middle for a moment

    void resized() override;
    void lookAndFeelChanged() override;

private:
    bool editorKeyPressed (const juce::KeyPress& key, const juce::String& text) override;
    static bool isArrowKey (const juce::KeyPress& key) { return key == juce::KeyPress::upKey || key == juce::KeyPress::downKey; }
    bool handleEscape();
    bool removeResultFromPage();
    void editorClicked() override;
    void placePopup() override;
    void onItemChosen (const v1::ObjInfo& item, const juce::String& typedText) override;
    void onNothingChosen (const juce::String& typedText) override;
    void onTextCommitted (const juce::String& text) override;

    CFundKeyboardspirit matchList;
    CFundEditor editor;
    CHvButton resetButton;
};
