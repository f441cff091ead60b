// The search field of the block chooser. Matches hang below it over the rest of the chooser.
#pragma once

#include <functional>

#include <dvex/records.h>

#include "widgets/TextEditors.h"

namespace block_chooser
{
class SrchEditor : public CSearchEditor
{
public:
    SrchEditor();
    void resized() override;

private:
    juce::ImageComponent icon;
};

class CBlockLookComponent : public juce::Component, private juce::ListBoxModel, private CSearchEditor::CListener
{
public:
    CBlockLookComponent();

    void attachTo (juce::Component& chooser);            // adds the list and the note to it, too
    std::function<void (const v1::stBlock& block)> onChosen;

    void resized() override;

private:
    void search();
    void showMatches();
    void showThatNothingWasFound();
    void choose (int row);
    void moveInList (const juce::KeyPress& key);

    void editorFocusLost() override;
    void editorKeyPressed (const juce::KeyPress& key) override;
    int getNumRows() override { return static_cast<int> (matches.size()); }
    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool isSelected) override;
    void listBoxItemDoubleClicked (int row, const juce::MouseEvent&) override { choose (row); }

    SrchEditor editor;
    juce::ListBox list;
    juce::Label note;
    juce::String searchedText;
    std::vector<v1::ObjInfo> matches;
};
}
