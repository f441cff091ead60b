// The text of a formula: coloured, with a list that completes words and an explanation of the word under the mouse.
// The toolkit's editor takes every character for equally wide. Chinese ones aren't: text, marking, cursor and mouse are placed
// here by what the font says.
#pragma once

#include "formula/editor/CodeTokeniser.h"
#include "formula/editor/FormulaWidgets.h"

class CKeyWordTip;

class CCodeEditorCtrl final : public juce::CodeEditorComponent, private juce::CodeDocument::Listener
{
public:
    CCodeEditorCtrl (juce::CodeDocument& document, CCodeEditorTokeniser& tokeniser);
    ~CCodeEditorCtrl() override;

    void highlightLine (int line);                       // one with a fault: the next key adds to it or takes its last character
    void hideKeywordTip();
    juce::StringArray getShownCompletions() const;

    // Where a character stands, and which one stands there.
    juce::Rectangle<int> getCharacterArea (const juce::CodeDocument::Position& position) const;
    juce::CodeDocument::Position findPosition (juce::Point<int> place) const;    // the nearest gap between two characters

    void paint (juce::Graphics&) override;
    void paintOverChildren (juce::Graphics&) override;
    void resized() override;
    bool keyPressed (const juce::KeyPress&) override;
    void insertTextAtCaret (const juce::String& text) override;
    void mouseMove (const juce::MouseEvent&) override;
    void mouseExit (const juce::MouseEvent&) override;
    void mouseDown (const juce::MouseEvent&) override;
    void mouseDrag (const juce::MouseEvent&) override;
    void mouseDoubleClick (const juce::MouseEvent&) override;
    void mouseWheelMove (const juce::MouseEvent&, const juce::MouseWheelDetails&) override;
    void focusGained (FocusChangeType) override;
    void focusLost (FocusChangeType) override;
    void parentHierarchyChanged() override;
    void caretPositionMoved() override;
    void editorViewportPositionChanged() override;
    juce::Rectangle<int> getCaretRectangleForCharIndex (int index) const override;

private:
    class Look;
    class Completions;
    struct Token { int start, end, type; };              // within its line
    struct Line
    {
        std::vector<Token> tokens {};
        Token last {};                                   // the last one within the whole text; it may go on in the lines below
    };

    void moveCaretBehindFaultyCode();
    const Line& getLine (int number) const;
    float getTextWidth (const juce::String& text, int end) const;        // of the characters before `end`, with tabs
    float getCharacterWidth (juce::juce_wchar character) const;
    juce::MouseEvent withToolkitPosition (const juce::MouseEvent& event) const;
    void codeDocumentTextInserted (const juce::String&, int index) override { textChanged (index); }
    void codeDocumentTextDeleted (int index, int) override { textChanged (index); }
    void textChanged (int index);
    void drawToken (juce::Graphics& g, const juce::String& line, int start, int end, juce::Point<int> lineStart) const;

    int findWordStart (const juce::String& line, int end) const;
    void updateCompletions();
    void acceptCompletion();

    CCodeEditorTokeniser& tokeniser;
    std::unique_ptr<Look> look;
    int gutterWidth = 0;
    bool isFaultyLineMarked = false;                     // until the cursor moves
    mutable std::vector<Line> tokenisedLines;            // from the top, as far as they were needed
    mutable bool isLastTokenStale = false;               // the text behind these lines has changed, and a token may go on there
    mutable std::unordered_map<juce::juce_wchar, float> widths;
    std::unique_ptr<Completions> completions;
    std::unique_ptr<juce::ListBox> completionList;       // lies over the parent
    std::unique_ptr<CKeyWordTip> tip;
    juce::Range<int> tipWord;                            // in the whole text
    juce::Point<int> lastMousePlace;                     // on the screen
};
