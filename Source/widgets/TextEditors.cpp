#include "widgets/TextEditors.h"

#include "constants/Literals.h"
#include "widgets/Fonts.h"

namespace
{
// A value that stays empty, whatever it is set to.
struct EmptyValue final : juce::Value::ValueSource
{
    juce::var getValue() const override { return {}; }
    void setValue (const juce::var&) override {}
};

// In a field of one line, the mouse counts as if it were on that line. For the toolkit, all that lies below it means the end of the text: a drag
// to the left that ends a little lower would mark the text at the right.
juce::MouseEvent moveOntoLine (const juce::TextEditor& editor, const juce::MouseEvent& event)
{
    return editor.isMultiLine() ? event : event.withNewPosition (juce::Point<float> (event.position.x, (float) editor.getHeight() / 2));
}
}

CCustomTextEditor::CCustomTextEditor (const juce::String& name, juce::juce_wchar hiddenBy)
    : juce::TextEditor (name, hiddenBy)
{
    // The toolkit also keeps the text in a value. A moment after setText, it would put it from there into the editor again, over what was typed
    // meanwhile.
    getTextValue().referTo (juce::Value (new EmptyValue));
    setFont (makeYaHeiFont (18.0f));
    setJustification (juce::Justification::centredLeft);
    setIndents (4, 0);                                   // the toolkit's own would put the line below the middle
}

void CCustomTextEditor::showSeveralLines()
{
    setMultiLine (true);
    setJustification (juce::Justification::topLeft);
    setIndents (4, 4);
}

void CCustomTextEditor::mouseDown (const juce::MouseEvent& event)        { TextEditor::mouseDown (moveOntoLine (*this, event)); }
void CCustomTextEditor::mouseDrag (const juce::MouseEvent& event)        { TextEditor::mouseDrag (moveOntoLine (*this, event)); }
void CCustomTextEditor::mouseUp (const juce::MouseEvent& event)          { TextEditor::mouseUp (moveOntoLine (*this, event)); }
void CCustomTextEditor::mouseDoubleClick (const juce::MouseEvent& event) { TextEditor::mouseDoubleClick (moveOntoLine (*this, event)); }

// From marked text, ← and → lead to its ends. The toolkit would go on from its cursor, which stands at the beginning after Ctrl+A.
bool CCustomTextEditor::keyPressed (const juce::KeyPress& key)
{
    const auto marked = getHighlightedRegion();
    const bool isLeft = key == juce::KeyPress::leftKey, isRight = key == juce::KeyPress::rightKey;
    if (marked.isEmpty() || isReadOnly() || (! isLeft && ! isRight))
        return TextEditor::keyPressed (key);
    setCaretPosition (isLeft ? marked.getStart() : marked.getEnd());
    return true;
}

// Copied text often has line ends or tabs around it, and characters without a width in it. In a field of one line, such as that of a password,
// nobody would see them and know why it is refused: there they are left out.
void CCustomTextEditor::insertTextAtCaret (const juce::String& text)
{
    if (isMultiLine())
        return juce::TextEditor::insertTextAtCaret (text);
    constexpr const char* lineEndsAndTabs = "\t\r\n";
    const auto withoutWidth = "\u200b\ufeff"_s;
    juce::TextEditor::insertTextAtCaret (text.removeCharacters (withoutWidth)
                                             .trimCharactersAtStart (lineEndsAndTabs).trimCharactersAtEnd (lineEndsAndTabs));
}

void CCustomTextEditor::addPopupMenuItems (juce::PopupMenu& menu, const juce::MouseEvent* event)
{
    if (contextMenuEnabled)
        TextEditor::addPopupMenuItems (menu, event);
}

// The toolkit takes away the hint of an empty field as soon as one can type there. Fields that keep it draw it themselves.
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

// The listener sees each key first. It may close the search, and this editor with it, as for Return.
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
