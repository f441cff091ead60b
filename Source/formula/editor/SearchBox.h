// The search field of the windows for formulas: a list of hits opens below it while the user types.
#pragma once

#include "formula/editor/FormulaWidgets.h"

class CLookComponent final : public juce::Component, private CSearchEditor::CListener
{
public:
    CLookComponent();
    ~CLookComponent() override;

    void addToParent (juce::Component& parent);          // the list lies over the parent, below the field
    void clearKeyword();
    juce::TextEditor& getEditor() { return editor; }

    std::function<juce::StringArray (const juce::String& keyword)> findMatches = [] (auto&) { return juce::StringArray(); };
    std::function<void (const juce::String& match)> onChosen = [] (auto&) {};

    void resized() override;
    void focusOfChildComponentChanged (FocusChangeType) override;

private:
    class Matches;

    void editorFocusLost() override { hideResults(); }
    void editorKeyPressed (const juce::KeyPress& key) override;
    void search();
    void chooseTypedName();
    void choose (juce::String match);
    void tellNothingFound();
    void hideResults();

    juce::Label notFound;                                // first: the field gives the keyboard away when it goes, and that hides this note
    CSearchEditor editor;
    CFormulaDrawButton button;
    juce::StringArray matches;
    juce::String lastText;
    std::unique_ptr<Matches> model;
    juce::ListBox list;
};
