// A search field for codes, names and their initials. Its owner gets each new text once, and shows the matches.
#pragma once

#include "widgets/TextEditors.h"

class keyboardspirit;

class MyEditor : public CCustomTextEditor, private juce::TextEditor::Listener
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;
        virtual bool editorKeyPressed (const juce::KeyPress& key, const juce::String& text) = 0;   // also once for each new text
        virtual void editorClicked() {}                  // while the field is empty
        virtual void placePopup() {}
    };

    MyEditor();
    ~MyEditor() override;

    void setKeyboardSpirit (keyboardspirit* list) { matchList = list; }          // of matches: its owner shows it, the field hides it
    void showText (const juce::String& text);            // searches nothing
    void giveFocusBack();                                // to focusBeforeSearch, or the page around the bar that holds the field

    juce::String textOfShownSearch;                      // what the field says once the focus goes elsewhere; empty: no result is on show
    bool keepsFocusWhenEmpty = false;
    bool grabFocusOnKey = true;                          // takes keys typed anywhere in the window
    SafePointer<juce::Component> focusBeforeSearch;      // had the keyboard when the first of them was typed; focusLost clears it
    static bool beginsSearch (const juce::KeyPress& key);                        // when it is typed elsewhere
    static MyEditor* statusSearchEditor;                 // the status bar's; null before it exists
    Listener* listener = nullptr;                        // to be set by the owner before the field is used

    bool keyPressed (const juce::KeyPress&) override;
    void mouseUp (const juce::MouseEvent&) override;
    void focusGained (FocusChangeType) override;
    void focusLost (FocusChangeType) override;
    void resized() override;
    void lookAndFeelChanged() override;

private:
    class MovementWatcher;                               // hides the list when the field moves or goes

    void textEditorTextChanged (juce::TextEditor&) override { reportNewText(); }
    juce::Component* findPage() const;
    void reportNewText();
    void endSearch();
    void endSearchUnlessContinued();
    bool finishTyping (const juce::KeyPress& key, const juce::String& typedText);
    bool isEmptyFieldInDialog (const juce::String& typedText) const;
    bool isListOpen() const;
    void hideList();
    void showMatches();                                  // those of the text, in a list that was closed

    keyboardspirit* matchList = nullptr;
    juce::String reportedText;                           // the listener knows this one
    juce::ImageComponent icon;
    std::unique_ptr<MovementWatcher> movementWatcher;
};

// For pages: while it has the focus, the status bar's field leaves typed keys to it.
class CFundEditor : public MyEditor
{
public:
    CFundEditor() { setSelectAllWhenFocused (true); }    // the next search is typed over the one on show
    ~CFundEditor() override;

    void mouseDown (const juce::MouseEvent&) override;
    void mouseDoubleClick (const juce::MouseEvent&) override;
    void focusGained (FocusChangeType) override;
    void focusLost (FocusChangeType) override;
};
