// Typing the name of a group: in its tab, in the dialog 选择板块, in the dialog 板块改名.
#pragma once

#include "shell/framework/WatchLists.h"
#include "widgets/Buttons.h"
#include "widgets/Placeholders.h"
#include "widgets/TextEditors.h"

// At most four characters; no blanks, and no slashes, which separate names on the server.
class CInputMyStockBlockFilter : public juce::TextEditor::InputFilter
{
public:
    juce::String filterNewText (juce::TextEditor& editor, const juce::String& newText) override;
};

// "最多为4个汉字", above a tab while its name is typed.
class CInputMyStockBlockTip : public juce::Component
{
public:
    CInputMyStockBlockTip() { setSize (100, 20); }
    void paint (juce::Graphics&) override;
};

// The content of 板块改名.
class CRenameMyStockBlock : public juce::Component, private juce::KeyListener
{
public:
    CRenameMyStockBlock (const juce::String& oldName, std::function<bool (const juce::String& name)> isTaken);

    juce::String getText() const { return editor.getText(); }

    void paint (juce::Graphics&) override;
    void resized() override;
    void parentHierarchyChanged() override;

private:
    void confirm();
    bool keyPressed (const juce::KeyPress& key, juce::Component*) override;

    std::function<bool (const juce::String&)> isNameTaken;
    CCustomTextEditor editor;
    CHvButton okButton, cancelButton;
    TipComponent tip;
};

// Asks for a new name; empty: cancelled.
juce::String askForGroupName (const juce::String& oldName, std::function<bool (const juce::String& name)> isTaken);
