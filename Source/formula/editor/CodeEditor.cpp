#include "formula/editor/CodeEditor.h"

#include "formula/editor/KeywordTip.h"
#include "widgets/Fonts.h"

namespace
{
constexpr float fontHeight = 14.0f;
constexpr int completionHeight = 18, mostCompletions = 7, scrollBarThickness = 13;
constexpr uint32_t completionGround = 0xffadd8e6;

bool isWordCharacter (juce::juce_wchar c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); }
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
    lineNumberWidth = getCharacterBounds ({ getDocument(), 0, 0 }).getX();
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

// Marks the line in which a test of the formula has found an error.
void CCodeEditorCtrl::highlightLine (int line)
{
    if (line < 0 || line >= getDocument().getNumLines())
        return;
    const juce::CodeDocument::Position start (getDocument(), line, 0);
    selectRegion (start, { getDocument(), line, getDocument().getLine (line).trimCharactersAtEnd ("\r\n").length() });
    isFaultyLineMarked = true;
}

// A line with an error is marked, and the cursor stands at its end. Ends the marking, and moves the cursor in front of a comment if there is one.
void CCodeEditorCtrl::moveCaretBehindFaultyCode()
{
    auto codeEnd = getCaretPos();
    const auto lineTokens = getLineTokens (codeEnd.getLineNumber());
    const auto comment = std::ranges::find (lineTokens, (int) CCodeEditorTokeniser::comment, &Token::type);
    if (comment != lineTokens.end())
        codeEnd = { getDocument(), codeEnd.getLineNumber(), comment->start };
    constexpr bool marksText = false;
    moveCaretTo (codeEnd, marksText);
}

// Typed text is added to a line that is marked for its error. It doesn't replace the line.
void CCodeEditorCtrl::insertTextAtCaret (const juce::String& text)
{
    if (isFaultyLineMarked)
        moveCaretBehindFaultyCode();
    CodeEditorComponent::insertTextAtCaret (text);
}

// Letters and digits are equally wide. Chinese characters aren't: each is measured once.
float CCodeEditorCtrl::getCharacterWidth (juce::juce_wchar character) const
{
    const bool isAscii = character < 128;
    if (isAscii)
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

// The gap between two characters that is nearest to the mouse.
juce::CodeDocument::Position CCodeEditorCtrl::findPosition (juce::Point<int> mouse) const
{
    const int lastLine = std::max (0, getDocument().getNumLines() - 1);
    const int line = juce::jlimit (0, lastLine, getFirstLineOnScreen() + mouse.y / getLineHeight());
    const auto text = getDocument().getLine (line).trimCharactersAtEnd ("\r\n");
    const int lineStart = getCharacterBounds ({ getDocument(), line, 0 }).getX();
    const float x = (float) (mouse.x - lineStart);
    int index = 0;
    for (float left = 0; index < text.length(); ++index)
    {
        const float right = getWidthBefore (text, index + 1);
        const float middle = (left + right) / 2;
        if (x < middle)
            break;
        left = right;
    }
    return { getDocument(), line, index };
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
    const int expectedLeft = getCharacterBounds (findPosition (event.getPosition())).getX();
    return event.withNewPosition (juce::Point<int> (expectedLeft + 1, event.y));
}

// Forgets all tokens that a change may have altered, beginning with the last text above it: a colon, for instance, recolours a name in front of it.
void CCodeEditorCtrl::textChanged (int firstChange)
{
    const int changedLine = juce::CodeDocument::Position (getDocument(), firstChange).getLineNumber();
    int lineAbove = std::max (0, changedLine - 1);
    while (lineAbove > 0 && getDocument().getLine (lineAbove).trim().isEmpty())
        --lineAbove;
    const int lineStart = juce::CodeDocument::Position (getDocument(), lineAbove, 0).getPosition();
    tokens.erase (std::ranges::upper_bound (tokens, lineStart, {}, &Token::end), tokens.end());
    hideKeywordTip();
    if (firstChange == 0)
        repaint();                                       // An empty text shows a hint, which may appear or disappear now.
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

// The tokens of a line, each with its place in the line. Of a comment that reaches over several lines, this is the part in this line.
std::vector<CCodeEditorCtrl::Token> CCodeEditorCtrl::getLineTokens (int line) const
{
    const int lineStart = juce::CodeDocument::Position (getDocument(), line, 0).getPosition();
    const int length = getDocument().getLine (line).length();
    readTokensUntil (lineStart + length);
    std::vector<Token> lineTokens;
    auto token = std::ranges::upper_bound (tokens, lineStart, {}, &Token::end);         // the first one that ends in this line or below it
    for (; token != tokens.end() && token->start < lineStart + length; ++token)
        lineTokens.push_back ({ std::max (0, token->start - lineStart), std::min (length, token->end - lineStart), token->type });
    return lineTokens;
}

// Draws a word or comment of a line, without the blanks around it. If there are tabs in it, the text behind each tab is drawn at its tab stop.
void CCodeEditorCtrl::drawToken (juce::Graphics& g, const juce::String& line, const Token& token, juce::Point<int> baselineStart) const
{
    int start = token.start;
    while (start < token.end)
    {
        const auto textBeforeTab = line.substring (start, token.end).upToFirstOccurrenceOf ("\t", false, false);
        const auto text = textBeforeTab.trimStart();
        if (text.isNotEmpty())
        {
            const int textStart = start + textBeforeTab.length() - text.length();
            const int left = baselineStart.x + juce::roundToInt (getWidthBefore (line, textStart));
            drawText (g, text.trimEnd(), { (float) left, (float) baselineStart.y });
        }
        start += textBeforeTab.length() + 1;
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
    // Only the lines that the toolkit wants to have painted.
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
    const int textStart = getCharacterBounds ({ getDocument(), 0, 0 }).getX();
    g.setColour (juce::Colour (formulaColours::hint));
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, "请在此输入公式算法"_s, getLocalBounds().withTrimmedLeft (textStart + 2).withHeight (18), juce::Justification::centredLeft);
}

void CCodeEditorCtrl::resized()
{
    CodeEditorComponent::resized();
    hideKeywordTip();
}

// The cursor has moved, and the toolkit has scrolled the text, but maybe too little: it takes Chinese characters for narrower than they are. If the
// cursor is still out of sight at the right, the text is scrolled on.
void CCodeEditorCtrl::caretPositionMoved()
{
    isFaultyLineMarked = false;                          // A movement of the cursor ends the marking.
    const int rightEdge = getWidth() - getScrollbarThickness() - juce::roundToInt (getCharWidth());
    const int cursorX = getCharacterArea (getCaretPos()).getX();
    if (getWidth() == 0 || cursorX <= rightEdge)
        return;
    const int lineStart = getCharacterBounds ({ getDocument(), 0, 0 }).getX();           // out of sight at the left, if the text is scrolled
    const int widthBeforeCursor = cursorX - lineStart;
    const int visibleWidth = rightEdge - lineNumberWidth;
    scrollToColumn ((int) std::ceil ((float) (widthBeforeCursor - visibleWidth) / getCharWidth()));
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

// While the user marks text with the mouse, the wheel scrolls at once. The toolkit would scroll later, and back again when the mouse moves on.
void CCodeEditorCtrl::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    hideKeywordTip();
    if (! event.mods.isAnyMouseButtonDown())
        return CodeEditorComponent::mouseWheelMove (event, wheel);
    constexpr float linesPerUnit = 10;                   // as in the toolkit's scroll bars
    const int scrolledLines = juce::roundToInt (wheel.deltaY * linesPerUnit);
    const int lastPosition = std::max (0, getDocument().getNumLines() - getNumLinesOnScreen());
    scrollToLine (juce::jlimit (0, lastPosition, getFirstLineOnScreen() - scrolledLines));
}

// Shows an explanation of the function under the mouse.
void CCodeEditorCtrl::mouseMove (const juce::MouseEvent& event)
{
    // After each key that changes the text, the toolkit reports the resting mouse again. A tip would then lie over the list of completions.
    const bool hasMoved = event.getScreenPosition() != lastMousePlace;
    lastMousePlace = event.getScreenPosition();
    if (! hasMoved || event.mods.isAnyMouseButtonDown())
        return;
    juce::CodeDocument::Position wordStart;
    const auto* word = findWordUnder (event.getPosition(), wordStart);
    if (word == nullptr)
        return hideKeywordTip();
    const bool isAlreadyExplained = tip != nullptr && wordStart.getPosition() == explainedWordStart;
    if (! isAlreadyExplained)
        showKeywordTip (*word, wordStart);
}

// The word of the formula language under the mouse, and where it begins. Null: there is none.
const FormulaWord* CCodeEditorCtrl::findWordUnder (juce::Point<int> mouse, juce::CodeDocument::Position& wordStart) const
{
    const int line = getFirstLineOnScreen() + mouse.y / getLineHeight();
    const bool isBesideText = mouse.x < lineNumberWidth || line >= getDocument().getNumLines();
    if (isBesideText)
        return nullptr;
    const auto nearestGap = findPosition (mouse);
    const bool isLeftOfGap = mouse.x < getCharacterArea (nearestGap).getX();
    const int characterUnderMouse = isLeftOfGap ? nearestGap.getIndexInLine() - 1 : nearestGap.getIndexInLine();
    juce::Range<int> wordPlace;
    const auto* word = findWordAt (getDocument().getLine (line), characterUnderMouse, wordPlace);
    wordStart = { getDocument(), line, wordPlace.getStart() };
    return word;
}

// Explains a word of the formula. The explanation is a child of the editor's parent, so that it can reach beyond the editor.
void CCodeEditorCtrl::showKeywordTip (const FormulaWord& word, const juce::CodeDocument::Position& wordStart)
{
    explainedWordStart = wordStart.getPosition();
    tip = std::make_unique<CKeyWordTip> (word);
    getParentComponent()->addAndMakeVisible (*tip);
    tip->placeAt (getCharacterArea (wordStart) + getPosition(), getBounds(), getParentComponent()->getLocalBounds());
}

void CCodeEditorCtrl::mouseExit (const juce::MouseEvent&) { hideKeywordTip(); }
void CCodeEditorCtrl::hideKeywordTip() { tip = nullptr; }

void CCodeEditorCtrl::focusGained (FocusChangeType cause)
{
    CodeEditorComponent::focusGained (cause);
    completionList->setVisible (false);
    repaint();                                           // without the hint that an empty text shows
}

void CCodeEditorCtrl::focusLost (FocusChangeType cause)
{
    CodeEditorComponent::focusLost (cause);
    completionList->setVisible (false);
    repaint();                                           // an empty text shows its hint again
}

// While the list of completions is open, the arrow keys, Return and Escape belong to it. All other keys edit the text.
bool CCodeEditorCtrl::keyPressed (const juce::KeyPress& key)
{
    hideKeywordTip();
    const bool isListOpen = completionList->isVisible();
    if (isListOpen && handleCompletionKey (key))
        return true;
    if (key == juce::KeyPress::escapeKey)
        return false;                                    // The window gets the key, and closes.
    const bool isBackspace = key == juce::KeyPress::backspaceKey;
    if (isBackspace && isFaultyLineMarked)
        moveCaretBehindFaultyCode();                     // So the key deletes only the last character of the marked line.
    const bool isUsed = CodeEditorComponent::keyPressed (key);
    const bool typesWord = isWordCharacter (key.getTextCharacter()) && ! key.getModifiers().isCommandDown();
    if (isListOpen || typesWord || isBackspace)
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

// The list of completions stands below the beginning of the typed word. If the window ends there, the list stands left of the cursor, or above it.
void CCodeEditorCtrl::placeCompletionList (const juce::CodeDocument::Position& wordStart)
{
    constexpr int margin = 5;
    const auto& window = *getParentComponent();
    const int numRows = completionModel->getNumRows();
    const int height = std::min (numRows, mostCompletions) * completionHeight + 2 * completionList->getOutlineThickness();
    const int scrollBarWidth = numRows > mostCompletions ? scrollBarThickness : 0;
    const int width = completionModel->getWidth() + 2 * margin + scrollBarWidth;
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
