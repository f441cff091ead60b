#include "widgets/TextEditors.h"

#include "widgets/Fonts.h"

CCustomTextEditor::CCustomTextEditor (const juce::String& name, juce::juce_wchar hiddenBy)
    : juce::TextEditor (name, hiddenBy)
{
    setFont (makeYaHeiFont (18.0f));
    setJustification (juce::Justification::centredLeft);
}

void CCustomTextEditor::addPopupMenuItems (juce::PopupMenu& menu, const juce::MouseEvent*)
{
    if (! contextMenuEnabled)
        return;

    // The editor carries these standard commands out itself.
    const bool writable = ! isReadOnly() && isEnabled();
    if (getPasswordCharacter() == 0)
    {
        menu.addItem (juce::StandardApplicationCommandIDs::cut, "剪切"_s, writable);
        menu.addItem (juce::StandardApplicationCommandIDs::copy, "复制"_s, ! getHighlightedRegion().isEmpty());
    }
    menu.addItem (juce::StandardApplicationCommandIDs::paste, "粘贴"_s, writable);
    menu.addItem (juce::StandardApplicationCommandIDs::del, "删除"_s, writable);
    menu.addSeparator();
    menu.addItem (juce::StandardApplicationCommandIDs::selectAll, "全选"_s);

    // Only the toolkit's own menu knows what can be taken back.
    juce::PopupMenu original;
    juce::TextEditor::addPopupMenuItems (original, nullptr);
    for (juce::PopupMenu::MenuItemIterator item (original); writable && item.next();)
    {
        const int id = item.getItem().itemID;
        if (id == juce::StandardApplicationCommandIDs::undo)
            menu.addSeparator();
        if (id == juce::StandardApplicationCommandIDs::undo || id == juce::StandardApplicationCommandIDs::redo)
            menu.addItem (id, id == juce::StandardApplicationCommandIDs::undo ? "撤销"_s : "重做"_s, item.getItem().isEnabled);
    }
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
