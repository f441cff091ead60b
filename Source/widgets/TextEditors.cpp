#include "widgets/TextEditors.h"

#include "constants/Literals.h"
#include "widgets/Fonts.h"

CCustomTextEditor::CCustomTextEditor (const juce::String& name, juce::juce_wchar hiddenBy)
    : juce::TextEditor (name, hiddenBy)
{
    setFont (makeYaHeiFont (18.0f));
    setJustification (juce::Justification::centredLeft);
}

// Leaves out what nobody sees in a password, or can type: line ends and tabs around the copied text, and characters without a width.
void CCustomTextEditor::insertTextAtCaret (const juce::String& text)
{
    constexpr const char* around = "\t\r\n";
    juce::TextEditor::insertTextAtCaret (isMultiLine() ? text : text.removeCharacters ("\u200b\ufeff"_s).trimCharactersAtStart (around).trimCharactersAtEnd (around));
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
    drawText (g, getTextToShowWhenEmpty(), getLocalBounds().withTrimmedLeft (getLeftIndent()).withTrimmedTop (getTopIndent()), juce::Justification::centredLeft);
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
