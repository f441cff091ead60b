#include "selection/pools/OneKeyPage.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/PopupMenu.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UsageRecords.h"
#include "web/Notices.h"
#include "widgets/Bubble.h"
#include "widgets/Dialogs.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int sidebarWidth = 120, entryHeight = 36;
const auto nameHint = "组合名称为汉字、字母、数字，12个字符"_s;

// Shows a message with one button and waits until the user has closed it.
void showMessageBox (const juce::String& message, const juce::String& button)
{
    showResizableMsgDialog ({ .message = message, .okText = button, .textHeight = 20.0f, .textColour = juce::Colour (0xff333333) });
}

// The combinations as the sidebar reads its entries.
juce::var writeEntries (const std::vector<Selector_Group>& combinations)
{
    juce::Array<juce::var> entries;
    for (const auto& group : combinations)
        entries.add (makeObject ({ { "id", group.getEntryId() }, { "title", group.name } }));
    return entries;
}

// The kept state of a page has a list of names as objects with a "name".
juce::var writeNames (const juce::StringArray& names)
{
    juce::Array<juce::var> list;
    for (const auto& name : names)
        list.add (makeObject ({ { "name", name } }));
    return list;
}

juce::StringArray readNames (const juce::var& list)
{
    juce::StringArray names;
    for (const auto& entry : readElements (list))
        names.add (readText (entry, "name"));
    return names;
}
}

CYIJianSanDiao::CYIJianSanDiao (const PanelContext& context)
    : BaseComponent (context), sidebar ({ .componentName = "siderBar", .groupName = "一箭三雕"_s })
{
    sidebar.entryHeight = entryHeight;
    sidebar.onItemSelected = [this] (const juce::String&, const juce::String& id) { return chooseEntry (id); };
    sidebar.onItemMouse = [this] (const juce::MouseEvent& event)
    {
        const auto id = event.eventComponent->getComponentID();
        if (event.mods.isPopupMenu() && Selector_Group::isOwnEntry (id))
            callLater (*this, [this, id] { showGroupMenu (id); });
    };
    addAndMakeVisible (sidebar);

    conditions.createRangeRow();
    conditions.createConditionRow (false);
    conditions.createSTRow();
    conditions.createSaveButton();
    conditions.setSaveButtonVisible (false);
    conditions.onConfirm = [this] { confirm(); };
    conditions.onRestoreDefault = [this] { restoreDefault(); };
    conditions.onSaveCombination = [this] { saveCombination (conditions.getChoices()); };
    addAndMakeVisible (conditions);

    listPanel.show ({ .componentName = getComponentName() + "List", .groupName = "一箭三雕"_s }, {}, [] (const PanelContext& inner)
    {
        return std::make_unique<CExtendSelectStockResult> (inner, ListKind::signalCombination);
    });
    list = static_cast<CExtendSelectStockResult*> (listPanel.get());

    list->offerPastResults ([this] { return PastResultsSource { .kind = ListKind::signalCombination, .combination = findPastResultsNumber() }; });

    callbacks = list->subscribeTo (shares);
    callbacks.push_back (combinations->changed.subscribe ([this] { showEntries(); }));
}

// Ends the record of how long the page was used, with the share that was selected last.
CYIJianSanDiao::~CYIJianSanDiao()
{
    if (auto* records = UsageRecords::getInstance())
    {
        records->recordStockOnShow ({ getStockCode(), getStockName() });
        records->leaveAllPages();
    }
}

//======================================================================================================================
void CYIJianSanDiao::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    UsageRecords::getInstance()->enterPage ("股票池-一箭三雕"_s);

    constexpr int usualFrozenColumns = 3;                // these stay while the other columns scroll sideways
    list->getShareList().getTable().getView().freezeColumns (readInt (settings, "columnIdStartScroll", usualFrozenColumns));

    sidebar.setEntries (writeEntries (combinations->getGroups()));
    const auto state = getStateToRestore();
    const auto entry = readText (state, "curId");
    if (entry.isEmpty())
        return selectFirstUsableEntry();

    // The page shows the conditions with which it was left, even if the combination has been changed since.
    conditions.setCommittedChoices ({ .ranges = readNames (state["range"]), .signals = readNames (state["formula"]),
                                      .includeST = readBool (state, "hasST") });
    conditions.setSaveButtonVisible (readBool (state, "isSaveBtnVisible"));
    list->getShareList().restoreListState (state["List"]);
    entryToSelect = entry;
    showEntries();
    requestShares();
}

// The selected combination, its conditions and the state of the list, for when the user comes back to the page.
juce::var CYIJianSanDiao::getPageState() const
{
    const auto selectedEntry = entryToSelect.isNotEmpty() ? entryToSelect : sidebar.getSelectedId();
    if (selectedEntry.isEmpty())
        return {};
    const auto& committed = conditions.getCommittedChoices();
    return makeObject ({ { "curId", selectedEntry }, { "range", writeNames (committed.ranges) }, { "formula", writeNames (committed.signals) },
                         { "hasST", committed.includeST }, { "isSaveBtnVisible", conditions.isSaveButtonVisible() },
                         { "List", list->getShareList().getListState() } });
}

void CYIJianSanDiao::reloadData()
{
    BaseComponent::reloadData();
    combinations->reload();
    shares.reload();
}

//======================================================================================================================
// An entry of the sidebar was selected: the page shows the shares that meet its combination. False: the user has no right to it.
bool CYIJianSanDiao::chooseEntry (const juce::String& id)
{
    const auto group = combinations->find (id);
    if (! group || ! isUsable (id))
        return false;

    // When the page is opened again, and after a combination was saved, the shares are requested before the entry is selected.
    const bool areSharesRequested = id == entryToSelect;
    entryToSelect.clear();
    if (! areSharesRequested)
    {
        conditions.setCommittedChoices (group->conditions);
        conditions.setSaveButtonVisible (false);
        requestShares();
    }
    showOrHideControls();
    return true;
}

// Lists the combinations that there are now in the sidebar, at first and when combinations or rights have changed. The selected entry
// and the conditions that the user is choosing stay.
void CYIJianSanDiao::showEntries()
{
    sidebar.setEntries (writeEntries (combinations->getGroups()));

    const int entry = sidebar.findItem (entryToSelect);
    if (entry >= 0 && isUsable (entryToSelect))
        sidebar.selectItem (entry);
    else if (! canEntryToSelectArrive())
        entryToSelect.clear();

    if (sidebar.getSelectedIndex() < 0 && entryToSelect.isEmpty())
        selectFirstUsableEntry();
    showOrHideControls();
}

bool CYIJianSanDiao::isUsable (const juce::String& id) const { return Function_Mgr::getInstance()->checkPermission (id) == FunctionRight::usable; }

// Whether the entry may still appear in the sidebar. The user's own combinations come from the server, and the ready-made ones appear
// when his rights have come. After that, a missing entry was deleted, or the user has lost the right to it.
bool CYIJianSanDiao::canEntryToSelectArrive() const
{
    if (Selector_Group::isOwnEntry (entryToSelect))
        return ! combinations->isLoaded();
    return Function_Mgr::getInstance()->getFunctions().empty();
}

void CYIJianSanDiao::selectFirstUsableEntry()
{
    for (const auto& group : combinations->getGroups())
        if (isUsable (group.getEntryId()))
        {
            sidebar.selectItem (sidebar.findItem (group.getEntryId()));
            break;
        }
    showOrHideControls();
}

// The conditions show while there is a combination. The button for past results shows while the combination is a ready-made one.
void CYIJianSanDiao::showOrHideControls()
{
    const bool hasCombination = sidebar.getSelectedIndex() >= 0 || entryToSelect.isNotEmpty();
    conditions.setContentVisible (hasCombination);
    list->getHead().setHistoryButtonVisible (findPastResultsNumber() != noPastResults);
}

// The exchange numbers the past results of the ready-made combinations from 0, in the order of their functions.
int CYIJianSanDiao::findPastResultsNumber() const
{
    constexpr int firstFunction = 20046, lastFunction = 20051;
    const int function = sidebar.getSelectedId().getIntValue();
    const bool isReadyMade = function >= firstFunction && function <= lastFunction;
    return isReadyMade ? function - firstFunction : noPastResults;
}

//======================================================================================================================
// Asks for the shares that meet the chosen conditions. If the user has chosen no range or no signal, the last confirmed ones are
// used and marked again.
void CYIJianSanDiao::requestShares()
{
    shownConditions = conditions.getChoices();
    const auto& committed = conditions.getCommittedChoices();
    if (shownConditions.ranges.isEmpty())
        shownConditions.ranges = committed.ranges;
    if (shownConditions.signals.isEmpty())
        shownConditions.signals = committed.signals;
    conditions.setChoices (shownConditions);

    list->refreshList();
    shares.request ({ .conditions = shownConditions.signals, .blocks = toStdStrings (shownConditions.ranges),
                      .includesST = shownConditions.includeST });
}

// The user has confirmed his conditions. He can save them unless a combination has the same.
void CYIJianSanDiao::confirm()
{
    requestShares();
    const auto existing = combinations->getGroups();
    const bool isSaved = std::ranges::any_of (existing, [this] (const Selector_Group& group) { return group.hasConditions (shownConditions); });
    conditions.setSaveButtonVisible (! isSaved);
}

// The conditions of the selected combination count again, instead of those that the user has chosen since.
void CYIJianSanDiao::restoreDefault()
{
    const auto group = combinations->find (sidebar.getSelectedId());
    if (! group)
        return;
    conditions.setCommittedChoices (group->conditions);
    conditions.setSaveButtonVisible (false);
    requestShares();
}

//======================================================================================================================
// Asks for the name of a combination until the user types a valid one. Empty: he has cancelled, or the page is gone.
juce::String CYIJianSanDiao::askForName (CInputComponent& input, const juce::String& title, const juce::String& typed)
{
    const SafePointer self (this);
    input.setText (typed);
    while (self != nullptr && runComponentInDialog (input, title) == dialogOk && self != nullptr)
        switch (combinations->checkName (input.getText()))
        {
            case GroupNameFault::none: return input.getText();
            case GroupNameFault::taken: showMessageBox ("该组合名称已存在"_s, "知道了"_s); break;
            case GroupNameFault::empty: showMessageBox ("组合名称不能为空"_s, "知道了"_s); break;
            case GroupNameFault::badFormat: showMessageBox ("该组合名称格式不正确"_s, "知道了"_s); break;
        }
    return {};
}

// Asks for a name and saves the conditions under it. If the server refuses, the user is asked again, with the name that he has typed.
void CYIJianSanDiao::saveCombination (const SelectStockChoices& wanted, const juce::String& typed)
{
    if (combinations->isLimitReached())
        return showMessageBox ("最多可保存5个自定义组合"_s, "确定"_s);
    for (const auto& group : combinations->getGroups())
        if (group.hasConditions (wanted))
            return showMessageBox ("该筛选条件您已保存，请变更筛选条件后再保存"_s, "知道了"_s);

    const SafePointer self (this);
    CInputComponent input ("保存"_s, nameHint);
    input.setLabelColour (juce::Colour (0xff169dff));
    input.setOkText ("保存"_s);
    const auto name = askForName (input, "提示"_s, typed);
    if (name.isEmpty() || self == nullptr)
        return;
    combinations->add (name, wanted, [self, name, wanted] (const juce::String& refusal, const juce::String& entry)
    {
        const bool isSaved = refusal.isEmpty();
        const bool hasLeftPage = self == nullptr;
        if (isSaved && ! hasLeftPage)
            self->showSavedCombination (wanted, entry);
        else if (! isSaved && hasLeftPage)
            MessagePostDialog::getInstance()->showMessage ("提示"_s, buildNoticeHtml ("组合没有保存"_s, name + "："_s + refusal, {}), true);
        else if (! isSaved)
        {
            showMessageBox (refusal, "知道了"_s);
            if (self != nullptr)
                self->saveCombination (wanted, name);
        }
    });
}

// Selects the entry of a combination that was just saved, unless the user has gone on to other conditions meanwhile.
void CYIJianSanDiao::showSavedCombination (const SelectStockChoices& saved, const juce::String& entry)
{
    if (conditions.getChoices() == saved)
    {
        const bool areSharesShown = shownConditions == saved;
        if (areSharesShown)
            entryToSelect = entry;                       // so chooseEntry doesn't request the same shares again
        sidebar.selectItem (sidebar.findItem (entry));
        conditions.setSaveButtonVisible (false);
    }
    showBubbleOver (*this, "已添加组合"_s, BubbleIcon::success);
}

// The menu of one of the user's own combinations: to delete or rename it.
void CYIJianSanDiao::showGroupMenu (const juce::String& id)
{
    enum { remove = 1, rename };
    const SafePointer self (this);
    sidebar.selectItem (sidebar.findItem (id));
    PopupMenu menu (this);
    menu.addItem (remove, "删除"_s);
    menu.addItem (rename, "名称修改"_s);
    const int chosen = menu.show();
    if (chosen == 0 || self == nullptr)
        return;

    const auto group = combinations->find (id);
    if (group && chosen == remove)
        removeCombination (*group);
    else if (group)
        renameCombination (group->key);
}

void CYIJianSanDiao::removeCombination (const Selector_Group& group)
{
    const SafePointer self (this);
    const int answer = showResizableMsgDialog ({ .message = "确定要删除自定义组合吗 ?"_s, .cancelText = "取消"_s,
                                                 .textHeight = 20.0f, .textColour = juce::Colour (0xff333333) });
    if (answer != dialogOk || self == nullptr)
        return;

    combinations->remove (group.key, [self] (const juce::String& refusal, const juce::String&)
    {
        if (self == nullptr)
            return;
        if (refusal.isNotEmpty())
            return showMessageBox (refusal, "知道了"_s);
        showBubbleOver (*self, "已删除组合"_s, BubbleIcon::warning);
    });
}

// Asks for a new name. If the server refuses, the user is asked again, with the name that he has typed.
void CYIJianSanDiao::renameCombination (const juce::String& key, const juce::String& typed)
{
    const SafePointer self (this);
    CInputComponent input ("请输入新自定义组合名称"_s, nameHint);
    input.setLabelColour (juce::Colour (0xff333333));
    const auto name = askForName (input, "名称修改"_s, typed);
    if (name.isEmpty() || self == nullptr)
        return;
    combinations->rename (key, name, [self, key, name] (const juce::String& refusal, const juce::String&)
    {
        if (refusal.isEmpty() || self == nullptr)
            return;
        showMessageBox (refusal, "知道了"_s);
        if (self != nullptr)
            self->renameCombination (key, name);
    });
}

//======================================================================================================================
void CYIJianSanDiao::resized()
{
    auto area = getLocalBounds();
    sidebar.setBounds (area.removeFromLeft (sidebarWidth));
    area.removeFromLeft (1);
    area.removeFromTop (conditions.setBoundsForWidth (area.getX(), area.getY(), area.getWidth()) + 1);
    listPanel.setBounds (area);
}

void CYIJianSanDiao::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::separator)); }
