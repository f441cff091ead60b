#include "widgets/TextEditors.h"

#include "widgets/Fonts.h"

CCustomTextEditor::CCustomTextEditor (const juce::String& name, juce::juce_wchar hiddenBy)
    : juce::TextEditor (name, hiddenBy)
{
    setFont (makeYaHeiFont (18.0f));
    setJustification (juce::Justification::centredLeft);
}

// Line ends around what was copied would become blanks, which nobody sees in a password.
void CCustomTextEditor::insertTextAtCaret (const juce::String& text)
{
    juce::TextEditor::insertTextAtCaret (isMultiLine() ? text : text.trimCharactersAtStart ("\r\n").trimCharactersAtEnd ("\r\n"));
}

void CCustomTextEditor::addPopupMenuItems (juce::PopupMenu& menu, const juce::MouseEvent* event)
{
    if (contextMenuEnabled)
        TextEditor::addPopupMenuItems (menu, event);
}

void CCustomTextEditor::paintOverChildren (juce::Graphics& g)
{
    juce::TextEditor::paintOverChildren (g);
    if (! keepsHint || ! hasKeyboardFocus (false) || ! isEmpty())
        return;
    g.setColour (juce::Colour (0xff999999));
    g.setFont (getFont());
    g.drawText (getTextToShowWhenEmpty(), getLocalBounds().withTrimmedLeft (getLeftIndent()).withTrimmedTop (getTopIndent()), juce::Justification::centredLeft);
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
