#include "widgets/TextEditors.h"

#include "constants/Literals.h"
#include "widgets/Fonts.h"

namespace
{
// The toolkit keeps the text in a value, too, and a moment after setText puts it from there into the editor again, over what was typed meanwhile.
struct NoValue final : juce::Value::ValueSource
{
    juce::var getValue() const override { return {}; }
    void setValue (const juce::var&) override {}
};

// For the toolkit, all that lies below a line means the end of the text: a drag to the left that ends a little lower would mark the right part.
juce::MouseEvent moveOntoLine (const juce::TextEditor& editor, const juce::MouseEvent& event)
{
    return editor.isMultiLine() ? event : event.withNewPosition (juce::Point<float> (event.position.x, (float) editor.getHeight() / 2));
}
}

CCustomTextEditor::CCustomTextEditor (const juce::String& name, juce::juce_wchar hiddenBy)
    : juce::TextEditor (name, hiddenBy)
{
    getTextValue().referTo (juce::Value (new NoValue));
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
    const bool isLeft = key == juce::KeyPress::leftKey;
    if (marked.isEmpty() || isReadOnly() || ! (isLeft || key == juce::KeyPress::rightKey))
        return TextEditor::keyPressed (key);
    setCaretPosition (isLeft ? marked.getStart() : marked.getEnd());
    return true;
}

// Leaves out what nobody sees in a password, or can type: line ends and tabs around the copied text, and characters without a width.
void CCustomTextEditor::insertTextAtCaret (const juce::String& text)
{
    constexpr const char* around = "\t\r\n";
    juce::TextEditor::insertTextAtCaret (isMultiLine() ? text
                                                       : text.removeCharacters ("\u200b\ufeff"_s)
                                                             .trimCharactersAtStart (around).trimCharactersAtEnd (around));
}

void CCustomTextEditor::addPopupMenuItems (juce::PopupMenu& menu, const juce::MouseEvent* event)
{
    if (contextMenuEnabled)
        TextEditor::addPopupMenuItems (menu, event);
}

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

bool CSearchEditor::keyPressed (const juce::KeyPress& key)
{
    const juce::Component::SafePointer<CSearchEditor> alive (this);
    if (listener != nullptr)
        listener->editorKeyPressed (key);
    return alive == nullptr || CCustomTextEditor::keyPressed (key);    // Return may have closed the search
}

void CSearchEditor::focusLost (FocusChangeType cause)
{
    CCustomTextEditor::focusLost (cause);
    if (listener != nullptr)
        listener->editorFocusLost();
}
