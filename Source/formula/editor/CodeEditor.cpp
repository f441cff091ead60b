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
    void returnKeyPressed (int) override { owner.acceptCompletion(); }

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
      completions (std::make_unique<Completions> (*this)), completionList (std::make_unique<juce::ListBox>())
{
    setColour (backgroundColourId, juce::Colours::white);
    setColour (highlightColourId, juce::Colour (formulaColours::markedText));
    setColour (defaultTextColourId, juce::Colours::black);
    setColour (lineNumberBackgroundId, juce::Colour (formulaColours::listGround));
    setColour (lineNumberTextId, juce::Colours::black);
    setFont (juce::Font ("SimSun", fontHeight, juce::Font::plain));
    setScrollbarThickness (scrollBarThickness);
    gutterWidth = getCharacterBounds ({ getDocument(), 0, 0 }).getX();           // of the line numbers, left of the text
    getDocument().addListener (this);

    completionList->setModel (completions.get());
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

// Marks the line in which a test of the formula has found a fault.
void CCodeEditorCtrl::highlightLine (int line)
{
    if (line < 0 || line >= getDocument().getNumLines())
        return;
    const juce::CodeDocument::Position start (getDocument(), line, 0);
    selectRegion (start, { getDocument(), line, getDocument().getLine (line).trimCharactersAtEnd ("\r\n").length() });
    isFaultyLineMarked = true;
}

// Ends the marking of a line with a fault: the cursor moves behind the code of this line, in front of its comment. There the user types on.
void CCodeEditorCtrl::moveCaretBehindFaultyCode()
{
    auto codeEnd = getCaretPos();                        // the end of the marked line
    const int line = codeEnd.getLineNumber();
    for (const auto& token : getLineTokens (line))
        if (token.type == CCodeEditorTokeniser::comment)
        {
            codeEnd = juce::CodeDocument::Position (getDocument(), line, token.start);
            break;
        }
    moveCaretTo (codeEnd, false);
}

// Typed text is added to a line that is marked for its fault. It doesn't replace the line.
void CCodeEditorCtrl::insertTextAtCaret (const juce::String& text)
{
    if (isFaultyLineMarked)
        moveCaretBehindFaultyCode();
    CodeEditorComponent::insertTextAtCaret (text);
}

float CCodeEditorCtrl::getCharacterWidth (juce::juce_wchar character) const
{
    if (character < 128)
        return getCharWidth();
    const auto [known, isNew] = widths.try_emplace (character);
    if (isNew)
        known->second = getExactTextWidth (getFont(), juce::String::charToString (character));
    return known->second;
}

// The width of the characters before `end`. A tab reaches to the next tab stop.
float CCodeEditorCtrl::getTextWidth (const juce::String& text, int end) const
{
    constexpr float roundingError = 0.01f;
    const float tabWidth = getCharWidth() * (float) getTabSize();
    float width = 0;
    auto place = text.getCharPointer();
    for (int i = 0; i < end && ! place.isEmpty(); ++i)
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

juce::Rectangle<int> CCodeEditorCtrl::getCharacterArea (const juce::CodeDocument::Position& position) const
{
    const int line = position.getLineNumber();
    const auto lineStart = getCharacterBounds ({ getDocument(), line, 0 });
    const float widthBefore = getTextWidth (getDocument().getLine (line), position.getIndexInLine());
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
        const float right = getTextWidth (text, index + 1);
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
juce::MouseEvent CCodeEditorCtrl::withToolkitPosition (const juce::MouseEvent& event) const
{
    const int expectedLeft = getCharacterBounds (findPosition (event.getPosition())).getX();
    return event.withNewPosition (juce::Point<int> (expectedLeft + 1, event.y));
}

// After a change, the tokens are read anew from the last line with text above it: a colon, for instance, recolours the name before it.
void CCodeEditorCtrl::textChanged (int index)
{
    const int changedLine = juce::CodeDocument::Position (getDocument(), index).getLineNumber();
    int firstLine = std::max (0, changedLine - 1);
    while (firstLine > 0 && getDocument().getLine (firstLine).trim().isEmpty())
        --firstLine;
    const int firstPlace = juce::CodeDocument::Position (getDocument(), firstLine, 0).getPosition();
    tokens.erase (std::ranges::upper_bound (tokens, firstPlace, {}, &Token::end), tokens.end());
    hideKeywordTip();
    if (getDocument().getNumCharacters() == 0 || index == 0)
        repaint();                                       // an empty text shows a hint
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

// Draws a word or comment of a line. It may hold tabs: the text behind each is drawn separately, at its tab stop.
void CCodeEditorCtrl::drawToken (juce::Graphics& g, const juce::String& line, const Token& token, juce::Point<int> baselineStart) const
{
    int start = token.start;
    while (start < token.end)
    {
        if (juce::CharacterFunctions::isWhitespace (line[start]))
        {
            ++start;
            continue;
        }
        const auto text = line.substring (start, token.end).upToFirstOccurrenceOf ("\t", false, false);
        const int left = baselineStart.x + juce::roundToInt (getTextWidth (line, start));
        drawText (g, text.trimEnd(), { (float) left, (float) baselineStart.y });
        start += text.length();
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
        const float markedLeft = getTextWidth (text, marked.getStart() - start.getPosition());
        const float markedRight = getTextWidth (text, marked.getEnd() - start.getPosition());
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

// The toolkit takes Chinese characters for narrower than they are, and scrolls too little. If the cursor is still hidden at the right, the text
// is scrolled on.
void CCodeEditorCtrl::caretPositionMoved()
{
    isFaultyLineMarked = false;                          // the marking ends when the cursor moves
    const int lastVisibleX = getWidth() - getScrollbarThickness() - juce::roundToInt (getCharWidth());
    const int hiddenPixels = getCharacterArea (getCaretPos()).getX() - lastVisibleX;
    if (getWidth() > 0 && hiddenPixels > 0)
    {
        const int scrolledPixels = gutterWidth - getCharacterBounds ({ getDocument(), 0, 0 }).getX();
        scrollToColumn ((int) std::ceil ((float) (scrolledPixels + hiddenPixels) / getCharWidth()));
    }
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
    CodeEditorComponent::mouseDown (withToolkitPosition (event));
}

void CCodeEditorCtrl::mouseDrag (const juce::MouseEvent& event)
{
    lastMousePlace = event.getScreenPosition();          // no tip over what has just been marked
    CodeEditorComponent::mouseDrag (withToolkitPosition (event));
}

void CCodeEditorCtrl::mouseDoubleClick (const juce::MouseEvent& event) { CodeEditorComponent::mouseDoubleClick (withToolkitPosition (event)); }

// While the user marks text with the mouse, the wheel scrolls the text directly. The toolkit's scroll bars would answer only after a delay, and
// the next movement of the mouse would undo that.
void CCodeEditorCtrl::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    if (event.mods.isAnyMouseButtonDown())
    {
        const int scrolledLines = juce::roundToInt (wheel.deltaY * 10);
        const int lastPosition = std::max (0, getDocument().getNumLines() - getNumLinesOnScreen());
        scrollToLine (juce::jlimit (0, lastPosition, getFirstLineOnScreen() - scrolledLines));
    }
    else
        CodeEditorComponent::mouseWheelMove (event, wheel);
    hideKeywordTip();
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
    const bool isBesideText = mouse.x < gutterWidth || line >= getDocument().getNumLines();
    if (isBesideText)
        return nullptr;
    const auto nearestGap = findPosition (mouse);        // between two characters
    const bool isLeftOfGap = mouse.x < getCharacterArea (nearestGap).getX();
    const int characterUnderMouse = isLeftOfGap ? nearestGap.getIndexInLine() - 1 : nearestGap.getIndexInLine();
    juce::Range<int> wordPlace;
    const auto* word = findWordAt (getDocument().getLine (line), characterUnderMouse, wordPlace);
    wordStart = { getDocument(), line, wordPlace.getStart() };
    return word;
}

// The explanation is a child of the parent, so that it can reach beyond the editor.
void CCodeEditorCtrl::showKeywordTip (const FormulaWord& word, const juce::CodeDocument::Position& wordStart)
{
    auto* parent = getParentComponent();
    if (parent == nullptr)
        return;
    explainedWordStart = wordStart.getPosition();
    tip = std::make_unique<CKeyWordTip> (word);
    parent->addAndMakeVisible (*tip);
    tip->placeAt (getCharacterArea (wordStart) + getPosition(), getBounds(), parent->getLocalBounds());
}

void CCodeEditorCtrl::mouseExit (const juce::MouseEvent&) { hideKeywordTip(); }
void CCodeEditorCtrl::hideKeywordTip() { tip = nullptr; }

void CCodeEditorCtrl::focusOfChildComponentChanged (FocusChangeType)
{
    completionList->setVisible (false);
    repaint();                                           // the hint in an empty text comes and goes with the keyboard
}

// While the list of completions is open, the arrow keys, Return and Escape belong to it. All other keys edit the text.
bool CCodeEditorCtrl::keyPressed (const juce::KeyPress& key)
{
    hideKeywordTip();
    const bool isListOpen = completionList->isVisible();
    if (isListOpen && handleCompletionKey (key))
        return true;
    if (key == juce::KeyPress::escapeKey)
        return false;                                    // closes the window
    const bool isBackspace = key == juce::KeyPress::backspaceKey;
    if (isBackspace && isFaultyLineMarked)
        moveCaretBehindFaultyCode();                     // so that the key deletes the last character, not the marked line
    const bool isUsed = CodeEditorComponent::keyPressed (key);
    const bool typesWord = isWordCharacter (key.getTextCharacter()) && ! key.getModifiers().isCommandDown();
    if (isListOpen || typesWord || isBackspace)
        updateCompletions();
    return isUsed;
}

// Moves through the open list of completions, accepts one or closes the list. Returns false for a key that does none of this.
bool CCodeEditorCtrl::handleCompletionKey (const juce::KeyPress& key)
{
    const int numRows = completions->getNumRows();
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
        for (const auto* word : completions->words)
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
    if (typedWord.isEmpty() || isInsideWord || getParentComponent() == nullptr)
        return;
    completions->words = findCompletions (typedWord);
    if (completions->words.empty())
        return;
    placeCompletionList (wordStart);
    completionList->updateContent();
    completionList->selectRow (0);
    completionList->getViewport()->setViewPosition (0, 0);
    completionList->repaint();
    completionList->setVisible (true);
    completionList->toFront (false);
}

// The list of completions stands below the beginning of the typed word, or above it if the window ends there.
void CCodeEditorCtrl::placeCompletionList (const juce::CodeDocument::Position& wordStart)
{
    const auto& window = *getParentComponent();
    const int numRows = completions->getNumRows();
    const int height = std::min (numRows, mostCompletions) * completionHeight + 2;
    const int scrollBarWidth = numRows > mostCompletions ? scrollBarThickness : 0;
    const int width = completions->getWidth() + 10 + scrollBarWidth;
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
    if (row < 0 || row >= completions->getNumRows())
        return;
    selectRegion (findTypedWordStart(), getCaretPos());
    insertTextAtCaret (completions->words[(size_t) row]->word);
}
