// 选择股票: one security out of a list of the market or of a watch list, or by a search.
#pragma once

#include "mystock/KeyboardSpirit.h"
#include "mystock/SearchEditor.h"
#include "shell/framework/WatchLists.h"
#include "widgets/Buttons.h"

class CStockSelect : public juce::Component, private juce::ListBoxModel, private MyEditor::Listener, private keyboardspirit::Listener
{
public:
    CStockSelect();
    ~CStockSelect() override;

    const ChosenStock& getResult() const { return result; }

    void showBlock (const juce::String& blockId);        // a new list starts without a choice
    void showGroup (const GroupName& group);
    void choose (int index);                             // in the list; beyond it: none
    bool confirm();                                      // false: nothing chosen

    bool keyPressed (const juce::KeyPress&) override;
    void paint (juce::Graphics&) override;
    void resized() override;

private:
    class BlockItem;

    void showCodes (const juce::StringArray& codes);
    void accept (const v1::ObjInfo& security);
    int  getIndexAt (int row, int x) const;
    void placeSearchList();

    int  getNumRows() override;
    void paintListBoxItem (int row, juce::Graphics&, int width, int height, bool selected) override;
    void listBoxItemClicked (int row, const juce::MouseEvent&) override;
    void listBoxItemDoubleClicked (int row, const juce::MouseEvent&) override;
    void returnKeyPressed (int) override { confirm(); }

    bool editorKeyPressed (const juce::KeyPress& key, const juce::String& text) override;
    void editorClicked() override;
    void onItemChosen (const v1::ObjInfo& item, const juce::String&) override { accept (item); }

    ChosenStock result;
    std::vector<v1::Minimal> listedSecurities;           // beside the tree
    int chosenIndex = -1;                                // of the listed securities; -1: none
    juce::Image icon;

    juce::TreeView tree;
    std::unique_ptr<BlockItem> root;
    juce::ListBox grid;
    keyboardspirit searchList;
    MyEditor editor;
    CHvButton okButton, cancelButton;
};
