// 选择板块: makes, renames and deletes watch-list groups and lets the user choose one. Nothing changes before 确 定.
#pragma once

#include "shell/framework/WatchLists.h"
#include "widgets/Buttons.h"
#include "widgets/DoubleClicks.h"
#include "widgets/TextEditors.h"

class ChooseBlockPanel : public juce::Component, private juce::TextEditor::Listener
{
public:
    ChooseBlockPanel();
    ~ChooseBlockPanel() override;

    bool showPanel (bool includeDefaultGroup);           // true: the user pressed 确 定
    bool addToChosenGroup (const juce::StringArray& codes, bool includeDefaultGroup);
    GroupName getSelectedGroupName() const;
    bool hasSelectedGroup() const { return getSelectedGroupName().text.isNotEmpty(); }
    void addCodes (const juce::StringArray& codes);      // added to the chosen group on 确 定; forgotten otherwise
    bool ranOutOfRoom() const { return wasChosenGroupFull; }   // the codes didn't fit into the group

    void refresh (bool includeDefaultGroup);             // the groups as they are now

    // What the buttons do
    void startNewGroup();
    void startRenaming();
    void deleteSelected();
    void apply();
    void enterName (const juce::String& name);           // into the row being named

    bool keyPressed (const juce::KeyPress&) override;
    void mouseDown (const juce::MouseEvent&) override;
    void mouseDoubleClick (const juce::MouseEvent&) override;
    void paint (juce::Graphics&) override;
    void resized() override;

    JUCE_DECLARE_SINGLETON (ChooseBlockPanel, true)

private:
    struct Row                                           // currentName: by which the group exists; empty: it is to be made
    {
        juce::String currentName, name;
        bool isNew() const { return currentName.isEmpty(); }
    };
    static Row makeUnchangedRow (const juce::String& name) { return { .currentName = name, .name = name }; }

    int  findRow (const juce::String& name) const;
    bool isFreeFor (int row, const juce::String& name) const;
    void select (int row);
    void editName (int row);
    juce::Rectangle<int> getRowBounds (int row) const;
    void finishEditing();
    void clearInput() { nameField.setVisible (false); codesToAdd.clear(); }
    bool isOpenedForChoice (bool includesDefaultGroup) const;
    void forgetChanges();
    void confirm();
    void changeGroups();
    void renameGroups();
    std::vector<Row*> findRenamedRows();
    std::vector<Row*> renameWherePossible (const std::vector<Row*>& rowsToRename);
    static bool isCurrentNameOfAny (const GroupName& name, const std::vector<Row*>& groups)
    {
        return std::ranges::any_of (groups, [&] (const Row* group) { return group->currentName.equalsIgnoreCase (name.text); });
    }
    bool giveTemporaryName (Row& row);
    void textEditorReturnKeyPressed (juce::TextEditor&) override { finishEditing(); }
    void textEditorEscapeKeyPressed (juce::TextEditor&) override;
    void textEditorFocusLost (juce::TextEditor&) override;

    std::vector<Row> rows;
    juce::StringArray deletedGroups, codesToAdd;
    juce::String selectedName;                           // the mark follows the name
    static constexpr int noRow = -1;
    int editedRow = noRow;                               // whose name is being typed
    bool wasChosenGroupFull = false;
    bool mustChooseGroup = false;                        // the shares need a group to go to; else the dialog only manages groups
    CCustomTextEditor nameField;
    DoubleClickCountsOnce<CHvButton> newButton, renameButton, deleteButton, okButton, cancelButton;
};
