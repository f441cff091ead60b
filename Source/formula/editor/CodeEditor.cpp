#include "formula/editor/CodeEditor.h"

#include "formula/editor/KeywordTip.h"
#include "widgets/Fonts.h"

namespace
{
constexpr float fontHeight = 14.0f;
constexpr int completionHeight = 18, mostCompletions = 7, scrollBarThickness = 13;
constexpr uint32_t completionGround = 0xffadd8e6;

bool isWordCharacter (juce::juce_wchar c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); }
bool typesWord (const juce::KeyPress& key) { return isWordCharacter (key.getTextCharacter()) && ! key.getModifiers().isCommandDown(); }
int countBlanksAtStart (const juce::String& text) { return text.length() - text.trimStart().length(); }

// The start of the nearest line above this place that isn't empty.
int findStartOfLineAbove (const juce::CodeDocument& document, int place)
{
    int line = std::max (0, juce::CodeDocument::Position (document, place).getLineNumber() - 1);
    while (line > 0 && document.getLine (line).trim().isEmpty())
        --line;
    return juce::CodeDocument::Position (document, line, 0).getPosition();
}
}

class CCodeEditorCtrl::Completions final : public juce::ListBoxModel
{
public:
    explicit Completions (CCodeEditorCtrl& newOwner) : owner (newOwner) {}

    std::vector<const FormulaWord*> words;
    const juce::Font font = makeYaHeiFont (16.0f);

    int getNumRows() override { return (int) words.size(); }
    void listBoxItemDoubleClicked (int, const juce::MouseEvent&) override { owner.acceptCompletion(); }

    int getWidth() const
    {
        int width = 0;
        for (const auto* word : words)
            width = std::max (width, ::getTextWidth (font, word->word + "  " + word->brief));
        return width;
    }

    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected) override
    {
        if (row >= getNumRows())
            return;
        if (selected)
            g.fillAll (juce::Colour (formulaColours::focusedFrame));
        const auto& completion = *words[(size_t) row];
        const auto area = juce::Rectangle<int> (width, height).reduced (3, 0);
        g.setFont (font);
        g.setColour (selected ? juce::Colours::white : juce::Colours::black);
        drawText (g, completion.word, area, juce::Justification::centredLeft);
        g.setColour (juce::Colour (selected ? 0xffe3e3e3 : 0xff444444));
        drawText (g, completion.brief, area, juce::Justification::centredRight);
    }

private:
    CCodeEditorCtrl& owner;
};

CCodeEditorCtrl::CCodeEditorCtrl (juce::CodeDocument& source, CCodeEditorTokeniser& newTokeniser)
    : juce::CodeEditorComponent (source, &newTokeniser), tokeniser (newTokeniser),
      completionModel (std::make_unique<Completions> (*this)), completionList (std::make_unique<juce::ListBox>())
{
    setColour (backgroundColourId, juce::Colours::white);
    setColour (highlightColourId, juce::Colour (formulaColours::markedText));
    setColour (defaultTextColourId, juce::Colours::black);
    setColour (lineNumberBackgroundId, juce::Colour (formulaColours::listGround));
    setColour (lineNumberTextId, juce::Colours::black);
    setFont (juce::Font ("SimSun", fontHeight, juce::Font::plain));
    setScrollbarThickness (scrollBarThickness);
    lineNumberWidth = getTextLeft();
    getDocument().addListener (this);

    completionList->setModel (completionModel.get());
    completionList->setRowHeight (completionHeight);
    completionList->setOutlineThickness (1);
    completionList->setColour (juce::ListBox::backgroundColourId, juce::Colour (completionGround));
    completionList->setWantsKeyboardFocus (false);
}

CCodeEditorCtrl::~CCodeEditorCtrl() { getDocument().removeListener (this); }

// The list of completions is a child of the parent, so that it can reach beyond the editor.
void CCodeEditorCtrl::parentHierarchyChanged()
{
    if (auto* parent = getParentComponent())
        parent->addChildComponent (*completionList);
}

// Selects the line in which a test of the formula has found an error.
void CCodeEditorCtrl::highlightLine (int line)
{
    if (line < 0 || line >= getDocument().getNumLines())
        return;
    const juce::CodeDocument::Position start (getDocument(), line, 0);
    selectRegion (start, { getDocument(), line, getDocument().getLine (line).trimCharactersAtEnd ("\r\n").length() });
    isFaultyLineSelected = true;
}

// Moves the cursor from a selected faulty line to the end of its code, so that the user's typing doesn't replace the line.
void CCodeEditorCtrl::deselectFaultyLine()
{
    if (! isFaultyLineSelected)
        return;
    auto endOfCode = getSelectionEnd();
    const auto lineTokens = getLineTokens (endOfCode.getLineNumber());
    const auto comment = std::ranges::find (lineTokens, (int) CCodeEditorTokeniser::comment, &Token::type);
    if (comment != lineTokens.end())
        endOfCode = { getDocument(), endOfCode.getLineNumber(), comment->start };
    constexpr bool selectsText = false;
    moveCaretTo (endOfCode, selectsText);
}

void CCodeEditorCtrl::insertTextAtCaret (const juce::String& text)
{
    deselectFaultyLine();
    CodeEditorComponent::insertTextAtCaret (text);
}

// Letters and digits are equally wide. Chinese characters aren't: each is measured once.
float CCodeEditorCtrl::getCharacterWidth (juce::juce_wchar character) const
{
    if (character < 128)
        return getCharWidth();
    const auto [measured, isNew] = measuredWidths.try_emplace (character);
    if (isNew)
        measured->second = getExactTextWidth (getFont(), juce::String::charToString (character));
    return measured->second;
}

// The width of the characters before `index` in this line. A tab reaches to the next tab stop.
float CCodeEditorCtrl::getWidthBefore (const juce::String& line, int index) const
{
    constexpr float roundingError = 0.01f;
    const float tabWidth = getCharWidth() * (float) getTabSize();
    float width = 0;
    auto place = line.getCharPointer();
    for (int i = 0; i < index && ! place.isEmpty(); ++i)
    {
        const auto character = place.getAndAdvance();
        if (character == '\t')
        {
            const float tabStopsBefore = std::floor (width / tabWidth + roundingError);
            width = (tabStopsBefore + 1) * tabWidth;
        }
        else
            width += getCharacterWidth (character);
    }
    return width;
}

// Where a character stands. The toolkit's getCharacterBounds() is right only at the start of a line: it takes all characters for equally wide.
juce::Rectangle<int> CCodeEditorCtrl::getCharacterArea (const juce::CodeDocument::Position& position) const
{
    const int line = position.getLineNumber();
    const auto lineStart = getCharacterBounds ({ getDocument(), line, 0 });
    const float widthBefore = getWidthBefore (getDocument().getLine (line), position.getIndexInLine());
    return lineStart.translated (juce::roundToInt (widthBefore), 0);
}

// Where in the text the cursor goes if the user clicks at this point.
juce::CodeDocument::Position CCodeEditorCtrl::findCursorPlace (juce::Point<int> mouse) const
{
    const int lastLine = std::max (0, getDocument().getNumLines() - 1);
    const int line = juce::jlimit (0, lastLine, getFirstLineOnScreen() + mouse.y / getLineHeight());
    const auto text = getDocument().getLine (line).trimCharactersAtEnd ("\r\n");
    const float x = (float) (mouse.x - getTextLeft());
    float left = 0;
    for (int index = 0; index < text.length(); ++index)
    {
        const float right = getWidthBefore (text, index + 1);
        const bool isBeforeMiddle = x < (left + right) / 2;
        if (isBeforeMiddle)
            return { getDocument(), line, index };
        left = right;
    }
    return { getDocument(), line, text.length() };
}

juce::Rectangle<int> CCodeEditorCtrl::getCaretRectangleForCharIndex (int index) const { return getCharacterArea ({ getDocument(), index }); }

// Moves the blinking cursor to its character. The toolkit itself would place it as if all characters were equally wide.
void CCodeEditorCtrl::updateCaretPosition()
{
    for (auto* child : getChildren())
        if (auto* blinkingCursor = dynamic_cast<juce::CaretComponent*> (child))
            blinkingCursor->setCaretPosition (getCharacterArea (getCaretPos()));
}

// The toolkit takes all characters for equally wide. So it gets the event at the place where it expects the character under the mouse.
juce::MouseEvent CCodeEditorCtrl::correctForWideCharacters (const juce::MouseEvent& event) const
{
    const int expectedLeft = getCharacterBounds (findCursorPlace (event.getPosition())).getX();
    return event.withNewPosition (juce::Point<int> (expectedLeft + 1, event.y));
}

// The text has changed, beginning at `firstChange`. The editor remembers the tokens of the text (words, signs and
// comments, each with its colour). Those that the change may affect are forgotten, and read again when they are needed.
void CCodeEditorCtrl::textChanged (int firstChange)
{
    // These begin in the line above: a name changes its colour when a colon follows, even in the next line.
    const int startOfLineAbove = findStartOfLineAbove (getDocument(), firstChange);
    tokens.erase (findTokenEndingAfter (startOfLineAbove), tokens.end());
    hideKeywordTip();

    // Only an empty text shows a hint, which may come or go now.
    if (firstChange == 0)
        repaint();
}

// Reads the tokens of the text up to this place, unless they are known already. A token, such as a comment, may reach over several lines.
void CCodeEditorCtrl::readTokensUntil (int end) const
{
    int position = tokens.empty() ? 0 : tokens.back().end;
    if (position >= end)
        return;
    juce::CodeDocument::Iterator source (juce::CodeDocument::Position (getDocument(), position));
    while (position < end)
    {
        const int start = position;
        const int type = tokeniser.readNextToken (source);
        position = source.getPosition();
        if (position == start)
            return;                                      // the text ends here
        tokens.push_back ({ start, position, type });
    }
}

// The words, signs and comments of a line, with their places in this line.
std::vector<CCodeEditorCtrl::Token> CCodeEditorCtrl::getLineTokens (int line) const
{
    const int lineStart = juce::CodeDocument::Position (getDocument(), line, 0).getPosition();
    const int lineLength = getDocument().getLine (line).length(), lineEnd = lineStart + lineLength;
    readTokensUntil (lineEnd);
    std::vector<Token> lineTokens;
    for (auto token = findTokenEndingAfter (lineStart); token != tokens.end() && token->start < lineEnd; ++token)
    {
        const int startInLine = std::max (0, token->start - lineStart), endInLine = std::min (lineLength, token->end - lineStart);
        lineTokens.push_back ({ startInLine, endInLine, token->type });
    }
    return lineTokens;
}

// Draws a word or comment of a line. If there are tabs in it, the texts between them are drawn one by one.
void CCodeEditorCtrl::drawToken (juce::Graphics& g, const juce::String& line, const Token& token, juce::Point<int> baselineStart) const
{
    int start = token.start;
    for (const auto& text : juce::StringArray::fromTokens (line.substring (token.start, token.end), "\t", ""))
    {
        const int left = baselineStart.x + juce::roundToInt (getWidthBefore (line, start + countBlanksAtStart (text)));
        if (text.containsNonWhitespaceChars())
            drawText (g, text.trim(), { (float) left, (float) baselineStart.y });
        start += text.length() + 1;                      // with the tab
    }
}

// Draws a line of the formula's text. What the user has marked gets a coloured background.
void CCodeEditorCtrl::paintLine (juce::Graphics& g, int line) const
{
    const juce::CodeDocument::Position start (getDocument(), line, 0);
    const auto text = getDocument().getLine (line);
    const auto [left, top] = getCharacterBounds (start).getPosition();

    const auto marked = getHighlightedRegion().getIntersectionWith ({ start.getPosition(), start.getPosition() + text.length() });
    if (! marked.isEmpty())
    {
        const float markedLeft = getWidthBefore (text, marked.getStart() - start.getPosition());
        const float markedRight = getWidthBefore (text, marked.getEnd() - start.getPosition());
        g.setColour (findColour (highlightColourId));
        g.fillRect ((float) left + markedLeft, (float) top, markedRight - markedLeft, (float) getLineHeight());
    }

    const int baseline = top + juce::roundToInt (getFont().getAscent());
    for (const auto& token : getLineTokens (line))
    {
        g.setColour (getColourForTokenType (token.type));
        drawToken (g, text, token, { left, baseline });
    }
}

void CCodeEditorCtrl::paint (juce::Graphics& g)
{
    g.fillAll (findColour (backgroundColourId));
    g.setFont (getFont());
    const auto clip = g.getClipBounds();
    const int firstLine = getFirstLineOnScreen() + std::max (0, clip.getY() / getLineHeight());
    const int lastLine = getFirstLineOnScreen() + clip.getBottom() / getLineHeight();
    for (int line = firstLine; line <= lastLine && line < getDocument().getNumLines(); ++line)
        paintLine (g, line);
}

// An empty text shows a hint until the user clicks into the editor.
void CCodeEditorCtrl::paintOverChildren (juce::Graphics& g)
{
    if (getDocument().getNumCharacters() > 0 || hasKeyboardFocus (true))
        return;
    g.setColour (juce::Colour (formulaColours::hint));
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, "请在此输入公式算法"_s, getLocalBounds().withTrimmedLeft (getTextLeft() + 2).withHeight (18), juce::Justification::centredLeft);
}

void CCodeEditorCtrl::resized()
{
    CodeEditorComponent::resized();
    hideKeywordTip();
}

// The toolkit calls this when the cursor has moved. It has already scrolled to the cursor, but as if Chinese characters
// were as narrow as letters. If the cursor is still beyond the right edge, this scrolls on until it is in sight.
void CCodeEditorCtrl::caretPositionMoved()
{
    // A line with an error is shown selected, which ends when the cursor moves.
    isFaultyLineSelected = false;

    // The editor has no size yet.
    if (getWidth() == 0)
        return;

    // The scroll bar and the cursor's own character need room at the right.
    const int rightEdge = getWidth() - getScrollbarThickness() - juce::roundToInt (getCharWidth());
    const int cursorX = getCharacterArea (getCaretPos()).getX();
    if (cursorX <= rightEdge)
        return;

    // Without scrolling, the text begins right behind the line numbers. Scrolling moves its beginning to the left.
    const int alreadyScrolled = lineNumberWidth - getTextLeft();
    const int stillToScroll = cursorX - rightEdge;

    // The toolkit wants the sum of both, counted in columns that are as wide as a letter.
    scrollToColumn ((int) std::ceil ((float) (alreadyScrolled + stillToScroll) / getCharWidth()));
}

void CCodeEditorCtrl::editorViewportPositionChanged()
{
    hideKeywordTip();
    completionList->setVisible (false);
}

void CCodeEditorCtrl::mouseDown (const juce::MouseEvent& event)
{
    completionList->setVisible (false);
    hideKeywordTip();
    CodeEditorComponent::mouseDown (correctForWideCharacters (event));
}

void CCodeEditorCtrl::mouseDrag (const juce::MouseEvent& event)
{
    lastMousePlace = event.getScreenPosition();          // So mouseMove() shows no tip over what has just been marked.
    CodeEditorComponent::mouseDrag (correctForWideCharacters (event));
}

void CCodeEditorCtrl::mouseDoubleClick (const juce::MouseEvent& event) { CodeEditorComponent::mouseDoubleClick (correctForWideCharacters (event)); }

// Scrolls the text by the mouse wheel, also while the user marks text with the mouse.
void CCodeEditorCtrl::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    hideKeywordTip();
    if (! event.mods.isAnyMouseButtonDown())
        return CodeEditorComponent::mouseWheelMove (event, wheel);
    constexpr float linesPerUnit = 10;                   // as in the toolkit's scroll bars
    const int linesUp = juce::roundToInt (wheel.deltaY * linesPerUnit);
    const int lastPosition = std::max (0, getDocument().getNumLines() - getNumLinesOnScreen());
    scrollToLine (juce::jlimit (0, lastPosition, getFirstLineOnScreen() - linesUp));
}

// Shows an explanation of the function under the mouse. The toolkit also reports a mouse that rests while the user types.
void CCodeEditorCtrl::mouseMove (const juce::MouseEvent& event)
{
    const bool hasMoved = event.getScreenPosition() != lastMousePlace;
    lastMousePlace = event.getScreenPosition();
    if (! hasMoved || event.mods.isAnyMouseButtonDown())
        return;
    const auto found = findWordUnder (event.getPosition());
    if (found.word == nullptr)
        return hideKeywordTip();
    const bool isAlreadyExplained = tip != nullptr && found.start == explainedWordStart;
    if (! isAlreadyExplained)
        showKeywordTip (*found.word, found.start);
}

// Finds the word of the formula language under the mouse, so that a tip can explain it. Returns the word, which is null
// if there is none, and its place in the whole text.
FoundWord CCodeEditorCtrl::findWordUnder (juce::Point<int> mouse) const
{
    // The mouse may be on the line numbers at the left, or below the last line.
    const int line = getFirstLineOnScreen() + mouse.y / getLineHeight();
    const bool isBesideText = mouse.x < lineNumberWidth || line >= getDocument().getNumLines();
    if (isBesideText)
        return {};

    // A click would put the cursor between two characters. The mouse is on one of them.
    const auto cursorPlace = findCursorPlace (mouse);
    const bool isOnCharacterBefore = mouse.x < getCharacterArea (cursorPlace).getX();
    const int index = isOnCharacterBefore ? cursorPlace.getIndexInLine() - 1 : cursorPlace.getIndexInLine();

    // The word's place in its line becomes its place in the whole text.
    const auto found = findWordAt (getDocument().getLine (line), index);
    return { found.word, juce::CodeDocument::Position (getDocument(), line, found.start).getPosition() };
}

void CCodeEditorCtrl::showKeywordTip (const FormulaWord& word, int wordStart)
{
    explainedWordStart = wordStart;
    tip = std::make_unique<CKeyWordTip> (word);
    getParentComponent()->addAndMakeVisible (*tip);
    tip->placeAt (getCharacterArea ({ getDocument(), wordStart }) + getPosition(), getBounds(), getParentComponent()->getLocalBounds());
}

void CCodeEditorCtrl::mouseExit (const juce::MouseEvent&) { hideKeywordTip(); }
void CCodeEditorCtrl::hideKeywordTip() { tip = nullptr; }

void CCodeEditorCtrl::focusGained (FocusChangeType cause)
{
    CodeEditorComponent::focusGained (cause);
    completionList->setVisible (false);
    repaint();                                           // An empty editor shows a hint, which disappears now.
}

void CCodeEditorCtrl::focusLost (FocusChangeType cause)
{
    CodeEditorComponent::focusLost (cause);
    completionList->setVisible (false);
    repaint();                                           // an empty text shows its hint again
}

// Passes a key to the list of completions if that is open, or else to the text. Escape is left to the window, which closes.
bool CCodeEditorCtrl::keyPressed (const juce::KeyPress& key)
{
    hideKeywordTip();
    const bool wasListOpen = completionList->isVisible();
    if (wasListOpen && handleCompletionKey (key))
        return true;
    if (key == juce::KeyPress::escapeKey)
        return false;
    const bool isBackspace = key == juce::KeyPress::backspaceKey;
    if (isBackspace)
        deselectFaultyLine();                            // A line with an error is shown selected, and Backspace would delete all of it.
    const bool isUsed = CodeEditorComponent::keyPressed (key);
    if (wasListOpen || isBackspace || typesWord (key))
        updateCompletions();
    return isUsed;
}

// Moves through the open list of completions, accepts one or closes the list. Returns false for a key that does none of this.
bool CCodeEditorCtrl::handleCompletionKey (const juce::KeyPress& key)
{
    const int numRows = completionModel->getNumRows();
    const int row = completionList->getSelectedRow();
    if (key == juce::KeyPress::downKey)
        completionList->selectRow ((row + 1) % numRows);
    else if (key == juce::KeyPress::upKey)
        completionList->selectRow ((row + numRows - 1) % numRows);
    else if (key == juce::KeyPress::returnKey)
        acceptCompletion();
    else if (key == juce::KeyPress::escapeKey)
        completionList->setVisible (false);
    else
        return false;
    return true;
}

juce::CodeDocument::Position CCodeEditorCtrl::findTypedWordStart() const
{
    auto start = getCaretPos();
    while (start.getPosition() > 0 && isWordCharacter (start.movedBy (-1).getCharacter()))
        start.moveBy (-1);
    return start;
}

juce::StringArray CCodeEditorCtrl::getShownCompletions() const
{
    juce::StringArray words;
    if (completionList->isVisible())
        for (const auto* word : completionModel->words)
            words.add (word->word);
    return words;
}

// Lists the words of the formula language that begin with what stands before the cursor.
void CCodeEditorCtrl::updateCompletions()
{
    completionList->setVisible (false);
    const auto wordStart = findTypedWordStart();
    const auto typedWord = getDocument().getTextBetween (wordStart, getCaretPos());
    const bool isInsideWord = isWordCharacter (getCaretPos().getCharacter());
    if (typedWord.isEmpty() || isInsideWord)
        return;
    completionModel->words = findCompletions (typedWord);
    if (completionModel->words.empty())
        return;
    placeCompletionList (wordStart);
    completionList->updateContent();
    completionList->selectRow (0);
    completionList->getViewport()->setViewPosition (0, 0);
    completionList->repaint();
    completionList->setVisible (true);
    completionList->toFront (false);
}

// Places the list of words that can complete the typed one, which begins at `wordStart`. The list stands below this
// beginning. If the window has no room there, it stands left of the cursor, or above the line.
void CCodeEditorCtrl::placeCompletionList (const juce::CodeDocument::Position& wordStart)
{
    constexpr int margin = 5;
    const auto& window = *getParentComponent();

    // With more rows than it can show at once, the list has a scroll bar.
    const int numRows = completionModel->getNumRows();
    const int height = std::min (numRows, mostCompletions) * completionHeight + 2 * completionList->getOutlineThickness();
    const int scrollBarWidth = numRows > mostCompletions ? scrollBarThickness : 0;
    const int width = completionModel->getWidth() + 2 * margin + scrollBarWidth;

    // The list belongs to the window around the editor. So the editor's own position is added to places in the editor.
    const auto cursorArea = getCharacterArea (getCaretPos()) + getPosition();
    int x = getCharacterArea (wordStart).getX() + getX();
    if (x + width > window.getWidth())
        x = std::max (0, cursorArea.getX() - width);
    int y = cursorArea.getBottom() + 3;
    if (y + height > window.getHeight())
        y = cursorArea.getY() - height - 1;
    completionList->setBounds (x, y, width, height);
}

// The word chosen in the list takes the place of its typed beginning.
void CCodeEditorCtrl::acceptCompletion()
{
    completionList->setVisible (false);
    grabKeyboardFocus();
    const int row = completionList->getSelectedRow();
    if (row < 0 || row >= completionModel->getNumRows())
        return;
    selectRegion (findTypedWordStart(), getCaretPos());
    insertTextAtCaret (completionModel->words[(size_t) row]->word);
}
