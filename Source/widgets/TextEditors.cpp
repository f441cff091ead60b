#include "widgets/TextEditors.h"

#include "constants/Literals.h"
#include "widgets/Fonts.h"

namespace
{
constexpr int indent = 4;

// A value that ignores what it is set to, and so never reports a change.
struct UnchangingValue final : juce::Value::ValueSource
{
    juce::var getValue() const override { return {}; }
    void setValue (const juce::var&) override {}
};

// Keeps the toolkit from writing an earlier text over what the user has typed since.
void protectTypedText (juce::TextEditor& editor) { editor.getTextValue().referTo (juce::Value (new UnchangingValue)); }

// In a field of one line, the mouse counts as if it were on that line, even if it is a little lower.
juce::MouseEvent moveOntoLine (const juce::TextEditor& editor, const juce::MouseEvent& event)
{
    return editor.isMultiLine() ? event : event.withNewPosition (juce::Point<float> (event.position.x, (float) editor.getHeight() / 2));
}
}

CCustomTextEditor::CCustomTextEditor (const juce::String& name, juce::juce_wchar hiddenBy)
    : juce::TextEditor (name, hiddenBy)
{
    protectTypedText (*this);                            // Otherwise, the toolkit could write an earlier text over what the user has typed.
    setFont (makeYaHeiFont (18.0f));
    setJustification (juce::Justification::centredLeft);
    setIndents (indent, 0);
}

void CCustomTextEditor::showSeveralLines()
{
    setMultiLine (true);
    setJustification (juce::Justification::topLeft);
    setIndents (indent, indent);
}

void CCustomTextEditor::mouseDown (const juce::MouseEvent& event)        { TextEditor::mouseDown (moveOntoLine (*this, event)); }
void CCustomTextEditor::mouseDrag (const juce::MouseEvent& event)        { TextEditor::mouseDrag (moveOntoLine (*this, event)); }
void CCustomTextEditor::mouseUp (const juce::MouseEvent& event)          { TextEditor::mouseUp (moveOntoLine (*this, event)); }
void CCustomTextEditor::mouseDoubleClick (const juce::MouseEvent& event) { TextEditor::mouseDoubleClick (moveOntoLine (*this, event)); }

// While text is marked, ← moves the cursor to the beginning of that text, and → to its end.
bool CCustomTextEditor::keyPressed (const juce::KeyPress& key)
{
    const auto marked = getHighlightedRegion();
    const bool isLeft = key == juce::KeyPress::leftKey, isRight = key == juce::KeyPress::rightKey;
    if (marked.isEmpty() || isReadOnly() || (! isLeft && ! isRight))
        return juce::TextEditor::keyPressed (key);
    setCaretPosition (isLeft ? marked.getStart() : marked.getEnd());
    return true;
}

// Inserts typed or pasted text. What was copied elsewhere can bring characters that the user doesn't see, such as a
// line end behind a word. A field of one line leaves these out.
void CCustomTextEditor::insertTextAtCaret (const juce::String& text)
{
    if (isMultiLine())
        return juce::TextEditor::insertTextAtCaret (text);
    const auto charactersWithoutWidth = "\u200b\ufeff"_s;
    const auto visibleText = text.removeCharacters (charactersWithoutWidth);

    // Line ends and tabs are only left out at both ends of the text. Within it, they may stand between two words.
    constexpr const char* lineEndsAndTabs = "\t\r\n";
    juce::TextEditor::insertTextAtCaret (visibleText.trimCharactersAtStart (lineEndsAndTabs).trimCharactersAtEnd (lineEndsAndTabs));
}

void CCustomTextEditor::addPopupMenuItems (juce::PopupMenu& menu, const juce::MouseEvent* event)
{
    if (contextMenuEnabled)
        TextEditor::addPopupMenuItems (menu, event);
}

// The toolkit hides the hint of an empty field while the field has the keyboard. Some fields go on showing their hint: it is drawn here.
void CCustomTextEditor::paintOverChildren (juce::Graphics& g)
{
    juce::TextEditor::paintOverChildren (g);
    if (! showsHintWhileFocused || ! hasKeyboardFocus (false) || ! isEmpty())
        return;
    g.setColour (juce::Colour (0xff999999));
    g.setFont (getFont());
    drawText (g, getTextToShowWhenEmpty(),
              getLocalBounds().withTrimmedLeft (getLeftIndent()).withTrimmedTop (getTopIndent()), juce::Justification::centredLeft);
}

// Shows each key to the listener first. The listener may close the search, which deletes this editor.
bool CSearchEditor::keyPressed (const juce::KeyPress& key)
{
    const juce::Component::SafePointer<CSearchEditor> thisIfAlive (this);
    if (listener != nullptr)
        listener->editorKeyPressed (key);
    if (thisIfAlive == nullptr)
        return true;
    return CCustomTextEditor::keyPressed (key);
}

void CSearchEditor::focusLost (FocusChangeType cause)
{
    CCustomTextEditor::focusLost (cause);
    if (listener != nullptr)
        listener->editorFocusLost();
}
