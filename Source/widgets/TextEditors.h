// Text editors with the Chinese context menu.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// One line, in the middle of its height, unless it is to show several.
class CCustomTextEditor : public juce::TextEditor
{
public:
    explicit CCustomTextEditor (const juce::String& name = {}, juce::juce_wchar hiddenBy = 0);
    void showSeveralLines();                             // from the top down

    bool contextMenuEnabled = true;
    bool showsHintWhileFocused = false;                  // the text for an empty field; otherwise it goes when the field gets the focus

    void mouseDown (const juce::MouseEvent&) override;
    void mouseDrag (const juce::MouseEvent&) override;
    void mouseUp (const juce::MouseEvent&) override;
    void mouseDoubleClick (const juce::MouseEvent&) override;
    bool keyPressed (const juce::KeyPress&) override;
    void insertTextAtCaret (const juce::String&) override;
    void addPopupMenuItems (juce::PopupMenu&, const juce::MouseEvent*) override;
    void paintOverChildren (juce::Graphics&) override;
};

// Lets its owner see keys first, to move in a list of hits.
class CSearchEditor : public CCustomTextEditor
{
public:
    class CListener
    {
    public:
        virtual ~CListener() = default;
        virtual void editorFocusLost() {}
        virtual void editorKeyPressed (const juce::KeyPress& /*key*/) {}      // before the editor uses it
    };

    using CCustomTextEditor::CCustomTextEditor;

    CListener* listener = nullptr;

    bool keyPressed (const juce::KeyPress&) override;
    void focusLost (FocusChangeType) override;
};
