#include "mystock/ChooseGroup.h"

#include "mystock/GroupNames.h"
#include "mystock/MyStockManager.h"
#include "shell/framework/WatchListActions.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

JUCE_IMPLEMENT_SINGLETON (ChooseBlockPanel)

namespace
{
constexpr juce::uint32 textColour = 0xff333333, selectedGround = 0xffe6e6e6;
constexpr int rowPitch = 31, rowHeight = 30, buttonColumn = 120;

void showNotice (const juce::String& text) { showQZMessageBox ("提示"_s, text); }
}

ChooseBlockPanel::ChooseBlockPanel()
    : newButton ("新增板块"_s), renameButton ("板块改名"_s), deleteButton ("删除板块"_s), okButton ("确 定"_s), cancelButton ("取 消"_s)
{
    newButton.onClick = [this] { startNewGroup(); };
    renameButton.onClick = [this] { startRenaming(); };
    deleteButton.onClick = [this] { deleteSelected(); };
    okButton.onClick = [this] { confirm(); };
    cancelButton.onClick = [this] { endDialog (*this, dialogClosed); };
    cancelButton.styleAsCancel();
    for (auto* button : { &newButton, &renameButton, &deleteButton, &okButton, &cancelButton })
    {
        button->setFont (makeYaHeiFont (16.0f));
        button->setMouseClickGrabsKeyboardFocus (false); // otherwise a name that is being typed would be lost
        addAndMakeVisible (button);
    }
    nameField.setInputFilter (new CInputMyStockBlockFilter, true);       // the field owns it
    nameField.setFont (makeYaHeiFont (16.0f));
    nameField.setColour (juce::TextEditor::backgroundColourId, juce::Colours::white);
    nameField.setColour (juce::TextEditor::textColourId, juce::Colour (textColour));
    nameField.setColour (juce::CaretComponent::caretColourId, juce::Colour (textColour));
    nameField.addListener (this);
    addChildComponent (nameField);
    setWantsKeyboardFocus (true);
    setSize (360, 380);
}

ChooseBlockPanel::~ChooseBlockPanel() { clearSingletonInstance(); }

// Opens the dialog in which the user edits his groups, which are lists of shares, or chooses one of them. Returns
// whether he has confirmed the dialog.
bool ChooseBlockPanel::showPanel (bool includeDefaultGroup)
{
    refresh (includeDefaultGroup);

    // The default group can't be edited. So the dialog lists the default group only if the user must choose a group.
    mustChooseGroup = isOpenedForChoice (includeDefaultGroup);
    const bool wasConfirmed = runComponentInDialog (*this, "选择板块"_s) == dialogOk;
    clearInput();
    return wasConfirmed;
}

// Whether the user has to choose a group, for instance because he wants to add shares to it. The default group can't be
// edited, and is only listed so that he can choose it.
bool ChooseBlockPanel::isOpenedForChoice (bool includesDefaultGroup) const { return includesDefaultGroup || ! codesToAdd.isEmpty(); }

// Lets the user choose a group, and adds these shares to it. Returns false if he has chosen none, or if the group is full.
bool ChooseBlockPanel::addToChosenGroup (const juce::StringArray& codes, bool includeDefaultGroup)
{
    addCodes (codes);
    return showPanel (includeDefaultGroup) && hasSelectedGroup() && ! ranOutOfRoom();
}

// 确 定: carries out what the user did in the dialog, unless he still has to choose a group for his shares.
void ChooseBlockPanel::confirm()
{
    finishEditing();
    if (mustChooseGroup && findRow (selectedName) < 0)
        return showNotice ("请选择板块"_s);
    apply();
    endDialog (*this, dialogOk);
}

GroupName ChooseBlockPanel::getSelectedGroupName() const { return GroupName (findRow (selectedName) >= 0 ? selectedName : juce::String()); }

void ChooseBlockPanel::addCodes (const juce::StringArray& codes) { codesToAdd.addArray (codes); }

// Lists the user's groups, which are his watch lists, as they are now.
void ChooseBlockPanel::refresh (bool includeDefaultGroup)
{
    forgetChanges();
    for (const auto& group : CMyStockMgr::getInstance()->getGroups())
        if (includeDefaultGroup || ! isDefaultGroup (group.name.text))
            rows.push_back (makeUnchangedRow (group.name.text));

    // The group that was selected before stays selected if it still exists.
    select (findRow (selectedName));
}

// Forgets what the user did in this dialog earlier, and didn't confirm.
void ChooseBlockPanel::forgetChanges()
{
    rows.clear();
    deletedGroups.clear();
    editedRow = noRow;
    nameField.setVisible (false);
    wasChosenGroupFull = false;
}

int ChooseBlockPanel::findRow (const juce::String& name) const
{
    for (size_t i = 0; i < rows.size(); ++i)
        if (rows[i].name.equalsIgnoreCase (name))
            return (int) i;
    return noRow;
}

// Selects the group in this row, or none if the number is negative. Groups are the user's watch lists.
void ChooseBlockPanel::select (int row)
{
    selectedName = row >= 0 ? rows[(size_t) row].name : juce::String();

    // The default group can't be renamed or deleted. If no group is selected, the buttons stay enabled: a click on them
    // then asks the user to select one.
    const bool areButtonsEnabled = ! isDefaultGroup (selectedName);
    renameButton.setEnabled (areButtonsEnabled);
    deleteButton.setEnabled (areButtonsEnabled);
    repaint();
}

// 新增板块: lists a new group with a proposed name, over which the user can type another name.
void ChooseBlockPanel::startNewGroup()
{
    finishEditing();
    auto* manager = CMyStockMgr::getInstance();
    if (manager->checkUserRight() != WatchListResult::done)
        return showNotice ("请先登录！"_s);
    const auto numOwnGroups = std::ranges::count_if (rows, [] (const Row& row) { return ! isDefaultGroup (row.name); });
    constexpr int mostOwnGroups = CMyStockMgr::maxGroups - 1;            // beside the default group
    if (numOwnGroups >= mostOwnGroups)
        return showNotice ("最多只能创建9个组合，谢谢！"_s);
    juce::StringArray takenNames;
    for (const auto& row : rows)
        takenNames.add (row.name);
    rows.push_back ({ .currentName = {}, .name = manager->proposeGroupName (takenNames) });
    const int newRow = (int) rows.size() - 1;
    select (newRow);
    editName (newRow);
}

void ChooseBlockPanel::startRenaming()
{
    finishEditing();
    if (const int row = findRow (selectedName); row >= 0)
        editName (row);
    else
        showNotice ("请选择板块"_s);
}

void ChooseBlockPanel::deleteSelected()
{
    finishEditing();
    const int row = findRow (selectedName);
    if (row < 0)
        return showNotice ("请选择板块"_s);
    if (isDefaultGroup (selectedName))
        return;
    if (! rows[(size_t) row].isNew())
        deletedGroups.add (rows[(size_t) row].currentName);
    rows.erase (rows.begin() + row);
    select (noRow);
}

// Lets the user type a name into the row.
void ChooseBlockPanel::editName (int row)
{
    editedRow = row;
    nameField.setBounds (getRowBounds (row));
    nameField.setText (rows[(size_t) row].name, false);
    nameField.setVisible (true);
    nameField.grabKeyboardFocus();
    nameField.selectAll();
}

// Escape leaves the group with the name that it had.
void ChooseBlockPanel::textEditorEscapeKeyPressed (juce::TextEditor&)
{
    if (editedRow >= 0)
        nameField.setText (rows[(size_t) editedRow].name, false);
    finishEditing();
}

// The toolkit reports the loss of the keyboard a moment late. If the user types the next name by then, the field has the keyboard again.
void ChooseBlockPanel::textEditorFocusLost (juce::TextEditor&)
{
    if (! nameField.hasKeyboardFocus (true))
        finishEditing();
}

// The row takes the name that the user has typed.
void ChooseBlockPanel::finishEditing()
{
    if (editedRow < 0)
        return;                                          // no name is being typed
    nameField.setVisible (false);
    enterName (nameField.getText());
}

// Gives a group, which is a list of shares, the name that the user has typed into its row. If another group has this
// name, the group keeps the name that it had.
void ChooseBlockPanel::enterName (const juce::String& name)
{
    // From now on, no row is being edited.
    const int row = std::exchange (editedRow, noRow);
    if (name.isEmpty())
        return showNotice ("名称不能为空！"_s);
    if (isFreeFor (row, name))
    {
        rows[(size_t) row].name = name;
        return select (row);
    }

    // Another group has this name. The user is told so, unless the group is new: then it silently keeps the name that it
    // had.
    if (! rows[(size_t) row].isNew())
        showNotice ("板块名称已存在！"_s);
}

// Whether a group can have this name, since no other group has it.
bool ChooseBlockPanel::isFreeFor (int row, const juce::String& name) const
{
    const int owner = findRow (name);
    return (owner == noRow || owner == row) && ! isDefaultGroup (name);
}

// Called when the user confirms the dialog with his groups, which are lists of shares. Carries out what he did there.
// If the dialog was opened to add shares to a group, they go to the one that he has selected.
void ChooseBlockPanel::apply()
{
    changeGroups();

    // The shares are taken out of codesToAdd, so that they can't be added twice.
    const auto codes = std::exchange (codesToAdd, {});
    if (codes.isEmpty() || ! hasSelectedGroup())
        return;
    const auto result = CMyStockMgr::getInstance()->addStocks (codes, getSelectedGroupName());

    // If the group had no room for all shares, none was added, and addToChosenGroup() returns false.
    wasChosenGroupFull = result == WatchListResult::full;
    reportGroupChange (*this, result, GroupChange::add, listsFullMessage);
}

// Deletes, renames and makes groups, in this order: a name that was deleted can be given to another group.
void ChooseBlockPanel::changeGroups()
{
    auto* manager = CMyStockMgr::getInstance();
    for (const auto& name : std::exchange (deletedGroups, {}))
        manager->deleteGroup (GroupName (name));
    renameGroups();
    for (const auto& row : rows)
        if (row.isNew())
            manager->createGroup (GroupName (row.name));
}

// Gives the groups their new names. If groups wait for each other's names, one of them first gets a temporary name.
void ChooseBlockPanel::renameGroups()
{
    auto rowsToRename = findRenamedRows();
    while (! rowsToRename.empty())
    {
        const auto waitingRows = renameWherePossible (rowsToRename);
        const bool waitForEachOther = waitingRows == rowsToRename;
        if (waitForEachOther && ! giveTemporaryName (*waitingRows.front()))
            return;
        rowsToRename = waitingRows;
    }
}

// The existing groups for which the user has typed a new name.
std::vector<ChooseBlockPanel::Row*> ChooseBlockPanel::findRenamedRows()
{
    std::vector<Row*> renamedRows;
    for (auto& row : rows)
        if (! row.isNew() && row.currentName != row.name)
            renamedRows.push_back (&row);
    return renamedRows;
}

// Gives the user's groups, which are lists of shares, their new names, as far as these are free. Returns the groups
// that have to wait, because another one of `rowsToRename` still has the name.
std::vector<ChooseBlockPanel::Row*> ChooseBlockPanel::renameWherePossible (const std::vector<Row*>& rowsToRename)
{
    std::vector<Row*> waitingRows;
    for (auto* row : rowsToRename)
    {
        const GroupName oldName (row->currentName), newName (row->name);
        const auto result = CMyStockMgr::getInstance()->renameGroup (oldName, newName);

        // If another group has the new name, but will be renamed itself, this group waits until the name is free. If
        // the other group keeps the name, this group isn't renamed.
        const bool isNameTaken = result == WatchListResult::present;
        const bool mustWait = isNameTaken && isCurrentNameOfAny (newName, rowsToRename);
        if (mustWait)
            waitingRows.push_back (row);
    }
    return waitingRows;
}

// Gives a group a temporary name, so that another group can take its name. Returns false if that is impossible.
bool ChooseBlockPanel::giveTemporaryName (Row& row)
{
    const GroupName temporaryName (CMyStockMgr::getInstance()->proposeGroupName());
    if (CMyStockMgr::getInstance()->renameGroup (GroupName (row.currentName), temporaryName) != WatchListResult::done)
        return false;
    row.currentName = temporaryName.text;
    return true;
}

juce::Rectangle<int> ChooseBlockPanel::getRowBounds (int row) const { return { 5, 5 + rowPitch * row, getWidth() - buttonColumn - 10, rowHeight }; }

// Return confirms the dialog. Up and Down select another group. Without a selected group, Up begins at the bottom.
bool ChooseBlockPanel::keyPressed (const juce::KeyPress& key)
{
    const int selectedRow = findRow (selectedName);
    const int lastRow = (int) rows.size() - 1;
    if (key == juce::KeyPress::returnKey)
        okButton.triggerClick();
    else if (key == juce::KeyPress::downKey && ! rows.empty())
        select (juce::jmin (selectedRow + 1, lastRow));
    else if (key == juce::KeyPress::upKey && ! rows.empty())
        select (selectedRow < 0 ? lastRow : juce::jmax (selectedRow - 1, 0));
    else
        return false;
    return true;
}

void ChooseBlockPanel::mouseDown (const juce::MouseEvent& event)
{
    finishEditing();
    for (int row = 0; row < (int) rows.size(); ++row)
        if (getRowBounds (row).contains (event.getPosition()))
            select (row);
}

// A double click on a group lets the user rename it.
void ChooseBlockPanel::mouseDoubleClick (const juce::MouseEvent& event)
{
    const int row = findRow (selectedName);
    if (row >= 0 && ! isDefaultGroup (selectedName) && getRowBounds (row).contains (event.getPosition()))
        startRenaming();
}

void ChooseBlockPanel::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colour (0xfffafafa));
    g.setColour (juce::Colours::grey);
    g.fillRect (getWidth() - buttonColumn, 0, 1, getHeight());

    g.setFont (makeYaHeiFont (16.0f));
    for (int row = 0; row < (int) rows.size(); ++row)
    {
        const auto area = getRowBounds (row);
        if (rows[(size_t) row].name == selectedName)
        {
            g.setColour (juce::Colour (selectedGround));
            g.fillRect (area);
            g.setColour (juce::Colours::black);
            g.drawRect (area);
        }
        g.setColour (juce::Colour (textColour));
        drawText (g, rows[(size_t) row].name, area.reduced (6, 0), juce::Justification::centredLeft, true);
    }
}

void ChooseBlockPanel::resized()
{
    const struct { juce::Component& button; int y; } places[] {
        { newButton, 30 }, { renameButton, 70 }, { deleteButton, 110 }, { okButton, 280 }, { cancelButton, 320 } };
    for (const auto& place : places)
        place.button.setBounds (getWidth() - 110, place.y, 100, 30);
}
