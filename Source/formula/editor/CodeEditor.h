// The text of a formula: coloured, with a list that completes words and an explanation of the word under the mouse. The toolkit's editor takes
// every character for equally wide. Chinese ones aren't: text, marking, cursor and mouse are placed here by what the font says.
#pragma once

#include "formula/editor/CodeTokeniser.h"
#include "formula/editor/FormulaWidgets.h"

class CKeyWordTip;
struct FoundWord;

class CCodeEditorCtrl final : public juce::CodeEditorComponent, private juce::CodeDocument::Listener
{
public:
    CCodeEditorCtrl (juce::CodeDocument& document, CCodeEditorTokeniser& tokeniser);
    ~CCodeEditorCtrl() override;

    void highlightLine (int line);                       // one with a fault: the next key adds to it or takes its last character
    void hideKeywordTip();
    juce::StringArray getShownCompletions() const;

    juce::Rectangle<int> getCharacterArea (const juce::CodeDocument::Position& position) const;
    juce::CodeDocument::Position findCursorPlace (juce::Point<int> mouse) const;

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
    class Completions;
    struct Token { int start, end, type; };

    void updateCaretPosition() override;
    void deselectFaultyLine();
    int getTextLeft() const { return getCharacterBounds ({ getDocument(), 0, 0 }).getX(); }      // further left when scrolled
    void readTokensUntil (int end) const;
    std::vector<Token>::iterator findTokenEndingAfter (int place) const { return std::ranges::upper_bound (tokens, place, {}, &Token::end); }
    std::vector<Token> getLineTokens (int line) const;   // their places count from the start of the line
    float getWidthBefore (const juce::String& line, int index) const;
    float getCharacterWidth (juce::juce_wchar character) const;
    juce::MouseEvent correctForWideCharacters (const juce::MouseEvent& event) const;
    void codeDocumentTextInserted (const juce::String&, int index) override { textChanged (index); }
    void codeDocumentTextDeleted (int index, int) override { textChanged (index); }
    void textChanged (int firstChange);
    void paintLine (juce::Graphics& g, int line) const;
    void drawToken (juce::Graphics& g, const juce::String& line, const Token& token, juce::Point<int> baselineStart) const;

    FoundWord findWordUnder (juce::Point<int> mouse) const;
    void showKeywordTip (const FormulaWord& word, int wordStart);

    juce::CodeDocument::Position findTypedWordStart() const;
    bool handleCompletionKey (const juce::KeyPress& key);
    void updateCompletions();
    void placeCompletionList (const juce::CodeDocument::Position& wordStart);
    void acceptCompletion();

    CCodeEditorTokeniser& tokeniser;
    int lineNumberWidth = 0;
    bool isFaultyLineSelected = false;                   // until the cursor moves
    mutable std::vector<Token> tokens;                   // from the top of the text, as far as they were needed, without gaps
    mutable std::unordered_map<juce::juce_wchar, float> measuredWidths;
    std::unique_ptr<Completions> completionModel;
    std::unique_ptr<juce::ListBox> completionList;       // lies over the parent
    std::unique_ptr<CKeyWordTip> tip;
    int explainedWordStart = 0;                          // in the whole text
    juce::Point<int> lastMousePlace;                     // on the screen
};
