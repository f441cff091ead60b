#include "mystock/ChooseGroup.h"

#include "mystock/GroupNames.h"
#include "mystock/MyStockManager.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchListActions.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

JUCE_IMPLEMENT_SINGLETON (ChooseBlockPanel)

namespace
{
constexpr juce::uint32 textColour = 0xff333333, selectedGround = 0xffe6e6e6;
constexpr int rowPitch = 31, rowHeight = 30, buttonColumn = 120;

bool isDefault (const juce::String& name) { return name.equalsIgnoreCase (getMyStockGroupName()); }
}

ChooseBlockPanel::ChooseBlockPanel()
    : newButton ("新增板块"_s), renameButton ("板块改名"_s), deleteButton ("删除板块"_s), okButton ("确 定"_s), cancelButton ("取 消"_s)
{
    newButton.onClick = [this] { startNewGroup(); };
    renameButton.onClick = [this] { startRenaming(); };
    deleteButton.onClick = [this] { deleteSelected(); };
    okButton.onClick = [this]
    {
        finishEditing();
        if (mustChoose && findRow (selectedName) < 0)
        {
            showQZMessageBox ("提示"_s, "请选择板块"_s);
            return;
        }
        apply();
        endDialog (*this, dialogOk);
    };
    cancelButton.onClick = [this] { endDialog (*this, dialogClosed); };
    cancelButton.styleAsCancel();
    for (auto* button : { &newButton, &renameButton, &deleteButton, &okButton, &cancelButton })
    {
        button->setFont (makeYaHeiFont (16.0f));
        button->setMouseClickGrabsKeyboardFocus (false); // a name being typed is finished by the button, not lost
        addAndMakeVisible (button);
    }

    editor.setInputFilter (new CInputMyStockBlockFilter, true);          // the editor owns it
    editor.setFont (makeYaHeiFont (16.0f));
    editor.setColour (juce::TextEditor::backgroundColourId, juce::Colours::white);
    editor.setColour (juce::TextEditor::textColourId, juce::Colour (textColour));
    editor.setColour (juce::CaretComponent::caretColourId, juce::Colour (textColour));
    editor.addListener (this);
    addChildComponent (editor);
    setWantsKeyboardFocus (true);                        // for the list
    setSize (360, 380);
}

ChooseBlockPanel::~ChooseBlockPanel() { clearSingletonInstance(); }

bool ChooseBlockPanel::showPanel (bool includeDefault)
{
    refresh (includeDefault);
    mustChoose = includeDefault || ! queuedCodes.isEmpty();
    const bool chosen = runComponentInDialog (*this, "选择板块"_s) == dialogOk;
    editor.setVisible (false);
    queuedCodes.clear();
    return chosen;
}

GroupName ChooseBlockPanel::getSelectedGroupName() const { return GroupName (findRow (selectedName) >= 0 ? selectedName : juce::String()); }

void ChooseBlockPanel::addCodes (const juce::StringArray& codes) { queuedCodes.addArray (codes); }

void ChooseBlockPanel::refresh (bool includeDefault)
{
    rows.clear();
    deleted.clear();
    editedRow = -1;
    groupWasFull = false;
    editor.setVisible (false);
    for (const auto& group : CMyStockMgr::getInstance()->getGroups())
        if (includeDefault || ! isDefault (group.name.text))
            rows.push_back ({ group.name.text, group.name.text });
    select (findRow (selectedName));
}

int ChooseBlockPanel::findRow (const juce::String& name) const
{
    for (size_t i = 0; i < rows.size(); ++i)
        if (rows[i].name.equalsIgnoreCase (name))
            return (int) i;
    return -1;
}

void ChooseBlockPanel::select (int row)
{
    selectedName = row >= 0 ? rows[(size_t) row].name : juce::String();
    renameButton.setEnabled (! isDefault (selectedName));                // the default group always exists
    deleteButton.setEnabled (! isDefault (selectedName));
    repaint();
}

//======================================================================================================================
void ChooseBlockPanel::startNewGroup()
{
    finishEditing();
    auto* manager = CMyStockMgr::getInstance();
    if (manager->checkUserRight() != WatchListResult::done)
    {
        showQZMessageBox ("提示"_s, "请先登录！"_s);
        return;
    }
    const bool isDefaultListed = findRow (getMyStockGroupName()) >= 0;
    const int total = (int) rows.size() + (isDefaultListed ? 0 : 1);
    if (total >= CMyStockMgr::maxGroups)
    {
        showQZMessageBox ("提示"_s, "最多只能创建9个组合，谢谢！"_s);
        return;
    }
    juce::StringArray shown;
    for (const auto& row : rows)
        shown.add (row.name);
    rows.push_back ({ {}, manager->proposeGroupName (shown) });
    select ((int) rows.size() - 1);
    editName ((int) rows.size() - 1);
}

void ChooseBlockPanel::startRenaming()
{
    finishEditing();
    if (const int row = findRow (selectedName); row >= 0)
        editName (row);
    else
        showQZMessageBox ("提示"_s, "请选择板块"_s);
}

void ChooseBlockPanel::deleteSelected()
{
    finishEditing();
    const int row = findRow (selectedName);
    if (row < 0)
    {
        showQZMessageBox ("提示"_s, "请选择板块"_s);
        return;
    }
    if (isDefault (selectedName))
        return;
    if (const auto& former = rows[(size_t) row].formerName; former.isNotEmpty())
        deleted.add (former);
    rows.erase (rows.begin() + row);
    select (-1);
}

void ChooseBlockPanel::editName (int row)
{
    editedRow = row;
    editor.setBounds (getRowBounds (row));
    editor.setText (rows[(size_t) row].name, false);
    editor.setVisible (true);
    editor.grabKeyboardFocus();
    editor.selectAll();
}

void ChooseBlockPanel::textEditorEscapeKeyPressed (juce::TextEditor&)
{
    if (editedRow >= 0)
        editor.setText (rows[(size_t) editedRow].name, false);
    finishEditing();
}

void ChooseBlockPanel::textEditorFocusLost (juce::TextEditor&)
{
    if (! editor.hasKeyboardFocus (true))                // the toolkit tells this a moment later: the next name may be being typed
        finishEditing();
}

void ChooseBlockPanel::finishEditing()
{
    if (editedRow < 0)
        return;
    editor.setVisible (false);                           // the editor loses the focus, which calls this function again
    enterName (editor.getText());
}

void ChooseBlockPanel::enterName (const juce::String& name)
{
    const int row = std::exchange (editedRow, -1);
    if (! juce::isPositiveAndBelow (row, (int) rows.size()))
        return;
    auto& target = rows[(size_t) row];
    const int owner = findRow (name);
    if (name.isNotEmpty() && (owner < 0 || owner == row) && ! isDefault (name))
    {
        target.name = name;
        select (row);
        return;
    }
    repaint();
    if (name.isEmpty())
        showQZMessageBox ("提示"_s, "名称不能为空！"_s);
    else if (target.formerName.isNotEmpty())             // a new group just keeps its proposed name
        showQZMessageBox ("提示"_s, "板块名称已存在！"_s);
}

//======================================================================================================================
void ChooseBlockPanel::apply()
{
    applyGroups();
    const auto codes = std::exchange (queuedCodes, {});
    const auto target = getSelectedGroupName();
    if (codes.isEmpty() || target.text.isEmpty())
        return;

    const auto result = CMyStockMgr::getInstance()->addStocks (codes, target);
    groupWasFull = result == WatchListResult::full;
    reportGroupChange (*this, result, GroupChange::add, listsAreFull);
}

// Deletions first, so that their names are free. Groups that swap their names go through a third one.
void ChooseBlockPanel::applyGroups()
{
    auto* manager = CMyStockMgr::getInstance();
    for (const auto& name : std::exchange (deleted, {}))
        manager->deleteGroup (GroupName (name));

    std::vector<Row*> renamed;
    for (auto& row : rows)
        if (row.formerName.isNotEmpty() && row.formerName != row.name)
            renamed.push_back (&row);
    while (! renamed.empty())
    {
        const auto done = std::erase_if (renamed, [&] (Row* row)
        {
            return manager->renameGroup (GroupName (row->formerName), GroupName (row->name)) != WatchListResult::present;
        });
        if (done > 0)
            continue;
        const auto between = manager->proposeGroupName();
        if (between.isEmpty() || manager->renameGroup (GroupName (renamed.front()->formerName), GroupName (between)) != WatchListResult::done)
            break;
        renamed.front()->formerName = between;
    }

    for (const auto& row : rows)
        if (row.formerName.isEmpty())
            manager->createGroup (GroupName (row.name));
}

//======================================================================================================================
juce::Rectangle<int> ChooseBlockPanel::getRowBounds (int row) const { return { 5, 5 + rowPitch * row, getWidth() - buttonColumn - 10, rowHeight }; }

bool ChooseBlockPanel::keyPressed (const juce::KeyPress& key)
{
    const int row = findRow (selectedName), last = (int) rows.size() - 1;
    if (key == juce::KeyPress::returnKey)
        okButton.triggerClick();
    else if (last >= 0 && key == juce::KeyPress::downKey)
        select (juce::jmin (row + 1, last));
    else if (last >= 0 && key == juce::KeyPress::upKey)
        select (row < 0 ? last : juce::jmax (row - 1, 0));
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

void ChooseBlockPanel::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (const int row = findRow (selectedName); row >= 0 && ! isDefault (selectedName) && getRowBounds (row).contains (event.getPosition()))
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
    int i = 0;
    for (auto* button : { &newButton, &renameButton, &deleteButton, &okButton, &cancelButton })
    {
        constexpr int places[] { 30, 70, 110, 280, 320 };
        button->setBounds (getWidth() - 110, places[i++], 100, 30);
    }
}
