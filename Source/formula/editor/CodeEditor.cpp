#include "formula/editor/CodeEditor.h"

#include "formula/editor/KeywordTip.h"
#include "widgets/Fonts.h"

namespace
{
constexpr float fontHeight = 14.0f;
constexpr int completionHeight = 18, mostCompletions = 7, scrollBarThickness = 13, cursorWidth = 2;
constexpr uint32_t completionGround = 0xffadd8e6;

bool isWordCharacter (juce::juce_wchar c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); }

class SourceCaret final : public juce::CaretComponent
{
public:
    explicit SourceCaret (CCodeEditorCtrl& newOwner) : juce::CaretComponent (&newOwner), owner (newOwner) {}

    // The toolkit's own place for the cursor is wrong behind Chinese characters, which are wider than it believes.
    void setCaretPosition (const juce::Rectangle<int>&) override
    {
        juce::CaretComponent::setCaretPosition (owner.getCharacterArea (owner.getCaretPos()).withWidth (cursorWidth));
    }

private:
    CCodeEditorCtrl& owner;
};
}

class CCodeEditorCtrl::Look final : public FormulaLook
{
public:
    juce::CaretComponent* createCaretComponent (juce::Component* focusOwner) override
    {
        if (auto* editor = dynamic_cast<CCodeEditorCtrl*> (focusOwner))
            return new SourceCaret (*editor);
        return FormulaLook::createCaretComponent (focusOwner);
    }
};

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
        const auto area = juce::Rectangle<int> (width, height).reduced (3, 0);
        g.setFont (font);
        g.setColour (selected ? juce::Colours::white : juce::Colours::black);
        drawText (g, words[(size_t) row]->word, area, juce::Justification::centredLeft, true);
        g.setColour (juce::Colour (selected ? 0xffe3e3e3 : 0xff444444));
        drawText (g, words[(size_t) row]->brief, area, juce::Justification::centredRight, true);
    }

private:
    CCodeEditorCtrl& owner;
};

//======================================================================================================================
CCodeEditorCtrl::CCodeEditorCtrl (juce::CodeDocument& source, CCodeEditorTokeniser& newTokeniser)
    : juce::CodeEditorComponent (source, &newTokeniser), tokeniser (newTokeniser), look (std::make_unique<Look>()),
      completions (std::make_unique<Completions> (*this)), completionList (std::make_unique<juce::ListBox>())
{
    setLookAndFeel (look.get());
    setColour (backgroundColourId, juce::Colours::white);
    setColour (highlightColourId, look->findColour (juce::TextEditor::highlightColourId));
    setColour (defaultTextColourId, juce::Colours::black);
    setColour (lineNumberBackgroundId, juce::Colour (formulaColours::listGround));
    setColour (lineNumberTextId, juce::Colours::black);
    setFont (juce::Font ("SimSun", fontHeight, juce::Font::plain));
    setScrollbarThickness (scrollBarThickness);
    gutterWidth = getCharacterBounds ({ getDocument(), 0, 0 }).getX();
    getDocument().addListener (this);

    completionList->setModel (completions.get());
    completionList->setRowHeight (completionHeight);
    completionList->setOutlineThickness (1);
    completionList->setColour (juce::ListBox::backgroundColourId, juce::Colour (completionGround));
    completionList->setWantsKeyboardFocus (false);
}

CCodeEditorCtrl::~CCodeEditorCtrl()
{
    getDocument().removeListener (this);
    setLookAndFeel (nullptr);
}

// The list of completions is a child of the parent, so that it can reach beyond the editor.
void CCodeEditorCtrl::parentHierarchyChanged()
{
    if (auto* parent = getParentComponent(); parent != nullptr && completionList->getParentComponent() != parent)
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
    const int line = getCaretPos().getLineNumber();
    const auto& tokens = getLine (line).tokens;
    const auto comment = std::ranges::find (tokens, (int) CCodeEditorTokeniser::comment, &Token::type);
    moveCaretTo (comment != tokens.end() ? juce::CodeDocument::Position (getDocument(), line, comment->start) : getCaretPos(), false);
}

// Typed text is added to a line that is marked for its fault. It doesn't replace the line.
void CCodeEditorCtrl::insertTextAtCaret (const juce::String& text)
{
    if (isFaultyLineMarked)
        moveCaretBehindFaultyCode();
    CodeEditorComponent::insertTextAtCaret (text);
}

//======================================================================================================================
// Places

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
    const float tab = getCharWidth() * (float) getTabSize();
    float width = 0;
    auto character = text.getCharPointer();
    for (int i = 0; i < end && ! character.isEmpty(); ++i)
    {
        const auto c = character.getAndAdvance();
        width = c == '\t' ? (std::floor (width / tab + roundingError) + 1) * tab : width + getCharacterWidth (c);
    }
    return width;
}

juce::Rectangle<int> CCodeEditorCtrl::getCharacterArea (const juce::CodeDocument::Position& position) const
{
    const int line = position.getLineNumber();
    const auto start = getCharacterBounds ({ getDocument(), line, 0 });          // moves with the scroll bars
    return start.translated (juce::roundToInt (getTextWidth (getDocument().getLine (line), position.getIndexInLine())), 0);
}

// The gap between two characters that is nearest to the mouse.
juce::CodeDocument::Position CCodeEditorCtrl::findPosition (juce::Point<int> place) const
{
    const int number = juce::jlimit (0, std::max (0, getDocument().getNumLines() - 1), getFirstLineOnScreen() + place.y / getLineHeight());
    const auto line = getDocument().getLine (number).trimCharactersAtEnd ("\r\n");
    const float x = (float) (place.x - getCharacterBounds ({ getDocument(), number, 0 }).getX());
    int index = 0;
    for (float left = 0; index < line.length(); ++index)
    {
        const float right = getTextWidth (line, index + 1);
        if (x < (left + right) / 2)
            break;
        left = right;
    }
    return { getDocument(), number, index };
}

juce::Rectangle<int> CCodeEditorCtrl::getCaretRectangleForCharIndex (int index) const { return getCharacterArea ({ getDocument(), index }); }

// The toolkit takes all characters for equally wide. So it gets the event at the place where it expects the character under the mouse.
juce::MouseEvent CCodeEditorCtrl::withToolkitPosition (const juce::MouseEvent& event) const
{
    return event.withNewPosition (juce::Point<int> (getCharacterBounds (findPosition (event.getPosition())).getX() + 1, event.y));
}

// ---------------------------------------------------------------------------------------------------------------------
// Text

// After a change, the tokens are read anew from the last line with text above it: a colon, for instance, recolours the name before it.
void CCodeEditorCtrl::textChanged (int index)
{
    int line = juce::CodeDocument::Position (getDocument(), index).getLineNumber();
    while (--line > 0 && getDocument().getLine (line).trim().isEmpty()) {}
    tokenisedLines.resize (std::min (tokenisedLines.size(), (size_t) std::max (0, line)));
    isLastTokenStale = true;
    hideKeywordTip();
    if (getDocument().getNumCharacters() == 0 || index == 0)
        repaint();                                       // an empty text shows a hint
}

// The tokens of a line. Lines are read from the top of the text down to this one, and kept until the text changes.
const CCodeEditorCtrl::Line& CCodeEditorCtrl::getLine (int number) const
{
    while ((int) tokenisedLines.size() <= number)
    {
        const int current = (int) tokenisedLines.size(), start = juce::CodeDocument::Position (getDocument(), current, 0).getPosition();
        const int end = start + getDocument().getLine (current).length();
        Line line;
        int position = start;
        const auto add = [&] (const Token& token)        // the part of it that lies in this line
        {
            line.last = token;
            line.tokens.push_back ({ std::max (token.start, start) - start, std::min (token.end, end) - start, token.type });
        };
        // A comment that began in a line above may go on in this one. After a change of the text, it is read again from its beginning.
        const auto former = tokenisedLines.empty() ? Token() : tokenisedLines.back().last;
        const bool goesOnHere = former.end > start;
        if (goesOnHere && isLastTokenStale)
            position = former.start;
        else if (goesOnHere)
        {
            add (former);
            position = former.end;
        }
        isLastTokenStale = false;

        juce::CodeDocument::Iterator source (juce::CodeDocument::Position (getDocument(), position));
        while (position < end)
        {
            const int type = tokeniser.readNextToken (source), next = source.getPosition();
            if (next <= position)
                break;
            if (next > start)
                add ({ position, next, type });
            position = next;
        }
        tokenisedLines.push_back (std::move (line));
    }
    return tokenisedLines[(size_t) number];
}

// Draws the characters of a line from `start` to `end`. Blanks in front are skipped, and the text behind a tab is drawn by a further call.
void CCodeEditorCtrl::drawToken (juce::Graphics& g, const juce::String& line, int start, int end, juce::Point<int> lineStart) const
{
    while (start < end && juce::CharacterFunctions::isWhitespace (line[start]))
        ++start;
    if (start == end)
        return;
    const auto text = line.substring (start, end).upToFirstOccurrenceOf ("\t", false, false);
    drawText (g, text.trimEnd(), { (float) (lineStart.x + juce::roundToInt (getTextWidth (line, start))), (float) lineStart.y });
    drawToken (g, line, start + text.length(), end, lineStart);
}

void CCodeEditorCtrl::paint (juce::Graphics& g)
{
    g.fillAll (findColour (backgroundColourId));
    const auto clip = g.getClipBounds();
    const int first = std::max (0, clip.getY() / getLineHeight()),
              last = std::min (clip.getBottom() / getLineHeight(), getDocument().getNumLines() - 1 - getFirstLineOnScreen());
    const auto marked = getHighlightedRegion();
    const int baseline = juce::roundToInt (getFont().getAscent());
    g.setFont (getFont());

    for (int row = first; row <= last; ++row)
    {
        const int number = getFirstLineOnScreen() + row;
        const juce::CodeDocument::Position start (getDocument(), number, 0);
        const auto text = getDocument().getLine (number);
        const int left = getCharacterBounds (start).getX(), y = row * getLineHeight();

        if (const auto part = marked.getIntersectionWith ({ start.getPosition(), start.getPosition() + text.length() }); ! part.isEmpty())
        {
            const auto from = getTextWidth (text, part.getStart() - start.getPosition()),
                       to = getTextWidth (text, part.getEnd() - start.getPosition());
            g.setColour (findColour (highlightColourId));
            g.fillRect ((float) left + from, (float) y, to - from, (float) getLineHeight());
        }
        for (const auto& token : getLine (number).tokens)
        {
            g.setColour (getColourForTokenType (token.type));
            drawToken (g, text, token.start, token.end, { left, y + baseline });
        }
    }
}

void CCodeEditorCtrl::paintOverChildren (juce::Graphics& g)
{
    if (getDocument().getNumCharacters() > 0 || hasKeyboardFocus (true))
        return;
    g.setColour (juce::Colour (formulaColours::hint));
    g.setFont (makeYaHeiFont (16.0f));
    drawText (g, "请在此输入公式算法"_s,
              getLocalBounds().withTrimmedLeft (getCharacterBounds ({ getDocument(), 0, 0 }).getX() + 2).withHeight (18),
              juce::Justification::centredLeft, true);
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
    isFaultyLineMarked = false;
    const int right = getWidth() - getScrollbarThickness() - juce::roundToInt (getCharWidth());
    const int hiddenPixels = getCharacterArea (getCaretPos()).getX() - right;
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

//======================================================================================================================
// Mouse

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
        scrollToLine (juce::jlimit (0, std::max (0, getDocument().getNumLines() - getNumLinesOnScreen()),
                                    getFirstLineOnScreen() - juce::roundToInt (wheel.deltaY * 10)));
    else
        CodeEditorComponent::mouseWheelMove (event, wheel);
    hideKeywordTip();
}

// Shows an explanation of the function under the mouse.
void CCodeEditorCtrl::mouseMove (const juce::MouseEvent& event)
{
    auto* parent = getParentComponent();
    // The toolkit also reports a mouse that stands still, after each key that changed something: the tip would lie over the completions.
    const bool hasMoved = std::exchange (lastMousePlace, event.getScreenPosition()) != event.getScreenPosition();
    if (parent == nullptr || ! hasMoved || event.mods.isAnyMouseButtonDown())
        return;
    const int row = event.y / getLineHeight(), number = getFirstLineOnScreen() + row;
    if (number >= getDocument().getNumLines() || event.x < gutterWidth)
        return hideKeywordTip();

    auto position = findPosition (event.getPosition());
    if (getCharacterArea (position).getX() > event.x)                            // the gap right of the character under the mouse
        position = position.movedBy (-1);
    juce::Range<int> placeInLine;
    const auto* word = position.getLineNumber() == number
                     ? findWordAt (getDocument().getLine (number).trimCharactersAtEnd ("\r\n"),
                                   position.getIndexInLine(), placeInLine)
                     : nullptr;
    if (word == nullptr || event.x > getCharacterArea ({ getDocument(), number, placeInLine.getEnd() }).getX())
        return hideKeywordTip();

    const juce::CodeDocument::Position start (getDocument(), number, placeInLine.getStart());
    const auto placeInText = placeInLine + (start.getPosition() - placeInLine.getStart());
    const bool isAlreadyExplained = tip != nullptr && placeInText == tipWord;
    if (isAlreadyExplained)
        return;
    tipWord = placeInText;
    tip = std::make_unique<CKeyWordTip> (*word);
    parent->addAndMakeVisible (*tip);
    tip->placeAt (getCharacterArea (start) + getPosition(), getBounds(), parent->getLocalBounds());
}

void CCodeEditorCtrl::mouseExit (const juce::MouseEvent&) { hideKeywordTip(); }
void CCodeEditorCtrl::hideKeywordTip() { tip = nullptr; }

//======================================================================================================================
// Keys and completion

void CCodeEditorCtrl::focusGained (FocusChangeType cause)
{
    CodeEditorComponent::focusGained (cause);
    completionList->setVisible (false);
    repaint();
}

void CCodeEditorCtrl::focusLost (FocusChangeType cause)
{
    CodeEditorComponent::focusLost (cause);
    completionList->setVisible (false);
    repaint();
}

// While the list of completions is open, the arrow keys, Return and Escape belong to it. All other keys edit the text.
bool CCodeEditorCtrl::keyPressed (const juce::KeyPress& key)
{
    hideKeywordTip();
    if (completionList->isVisible())
    {
        const int count = completions->getNumRows(), row = completionList->getSelectedRow();
        if (key == juce::KeyPress::downKey || key == juce::KeyPress::upKey)
            completionList->selectRow ((row + (key == juce::KeyPress::downKey ? 1 : count - 1)) % count);
        else if (key == juce::KeyPress::returnKey)
            acceptCompletion();
        else if (key == juce::KeyPress::escapeKey)
            completionList->setVisible (false);
        else
        {
            const bool used = CodeEditorComponent::keyPressed (key);
            updateCompletions();
            return used;
        }
        return true;
    }

    if (key == juce::KeyPress::escapeKey)
        return false;                                    // closes the window
    if (isFaultyLineMarked && key == juce::KeyPress::backspaceKey)
        moveCaretBehindFaultyCode();                                     // deletes the last character, not the marked line
    const bool used = CodeEditorComponent::keyPressed (key);
    if ((isWordCharacter (key.getTextCharacter()) && ! key.getModifiers().isCommandDown()) || key == juce::KeyPress::backspaceKey)
        updateCompletions();
    return used;
}

int CCodeEditorCtrl::findWordStart (const juce::String& line, int end) const
{
    int start = std::min (end, line.length());
    while (start > 0 && isWordCharacter (line[start - 1]))
        --start;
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
    const auto place = getCaretPos();
    const auto line = place.getLineText();
    const int end = place.getIndexInLine(), start = findWordStart (line, end);
    auto* parent = getParentComponent();
    const bool isCursorAtWordEnd = start < end && ! isWordCharacter (line[end]);
    if (parent == nullptr || ! isCursorAtWordEnd)
        return;
    completions->words = findCompletions (line.substring (start, end));
    if (completions->words.empty())
        return;

    const int rows = std::min (completions->getNumRows(), mostCompletions), height = rows * completionHeight + 2;
    const int width = completions->getWidth() + 10 + (completions->getNumRows() > mostCompletions ? scrollBarThickness : 0);
    const auto caretArea = getCharacterArea (place) + getPosition();
    int x = getCharacterArea ({ getDocument(), place.getLineNumber(), start }).getX() + getX();
    if (x + width > parent->getWidth())
        x = std::max (0, caretArea.getX() - width);
    const int yBelow = caretArea.getBottom() + 3, yAbove = caretArea.getY() - height - 1;
    const bool fitsBelow = yBelow + height <= parent->getHeight();
    completionList->setBounds (x, fitsBelow ? yBelow : yAbove, width, height);
    completionList->updateContent();
    completionList->selectRow (0);
    completionList->getViewport()->setViewPosition (0, 0);
    completionList->repaint();
    completionList->setVisible (true);
    completionList->toFront (false);
}

// The word chosen in the list takes the place of its typed beginning.
void CCodeEditorCtrl::acceptCompletion()
{
    completionList->setVisible (false);
    grabKeyboardFocus();
    const int row = completionList->getSelectedRow();
    if (row < 0 || row >= completions->getNumRows())
        return;
    const auto place = getCaretPos();
    const int start = findWordStart (place.getLineText(), place.getIndexInLine());
    selectRegion ({ getDocument(), place.getLineNumber(), start }, place);
    insertTextAtCaret (completions->words[(size_t) row]->word);
}
