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

void say (const juce::String& message, const juce::String& button)
{
    showResizableMsgDialog ({ .message = message, .okText = button, .textHeight = 20.0f, .textColour = juce::Colour (0xff333333) });
}

juce::var writeEntries (const std::vector<Selector_Group>& groups)
{
    juce::Array<juce::var> entries;
    for (const auto& group : groups)
        entries.add (makeObject ({ { "id", group.getEntryId() }, { "title", group.name } }));
    return entries;
}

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
        if (const auto id = event.eventComponent->getComponentID(); event.mods.isPopupMenu() && Selector_Group::isOwnEntry (id))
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
        return std::make_unique<CExtendSelectStockResult> (inner, ListKind::oneKey);
    });
    list = static_cast<CExtendSelectStockResult*> (listPanel.get());

    list->offerPastResults ([this] { return PastResultsSource { .kind = ListKind::oneKey, .group = findHistoryGroup() }; });

    callbacks = list->follow (data);
    callbacks.push_back (groups->changed.keep ([this] { groupsChanged(); }));
}

CYIJianSanDiao::~CYIJianSanDiao()
{
    if (auto* records = QZBuriedMgr::getInstance())
    {
        records->setStockInfo ({ getStockCode(), getStockName() });
        records->leaveAllPages();
    }
}

//======================================================================================================================
void CYIJianSanDiao::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    QZBuriedMgr::getInstance()->enterPage ("股票池-一箭三雕"_s);
    list->getView().getTable().getView().setScrollBarMode (readInt (settings, "columnIdStartScroll", 3));

    sidebar.setEntries (writeEntries (groups->getGroups()));
    const auto state = getStateToRestore();
    const auto entry = readText (state, "curId");
    if (entry.isEmpty())
        return selectUsable();

    // As it was left, whatever the combination is now
    conditions.setChoices ({ .ranges = readNames (state["range"]), .signals = readNames (state["formula"]),
                             .includeST = readBool (state, "hasST") }, true);
    conditions.setSaveButtonVisible (readBool (state, "isSaveBtnVisible"));
    list->getView().restoreListState (state["List"]);
    awaitedEntry = entry;
    groupsChanged();
    request();
}

juce::var CYIJianSanDiao::getPageState() const
{
    const auto id = awaitedEntry.isNotEmpty() ? awaitedEntry : sidebar.getSelectedId();
    if (id.isEmpty())
        return {};
    const auto& committed = conditions.getCommittedChoices();
    return makeObject ({ { "curId", id }, { "range", writeNames (committed.ranges) }, { "formula", writeNames (committed.signals) },
                         { "hasST", committed.includeST }, { "isSaveBtnVisible", conditions.isSaveButtonVisible() },
                         { "List", list->getView().getListState() } });
}

void CYIJianSanDiao::reloadData()
{
    BaseComponent::reloadData();
    groups->reload();
    data.reload();
}

//======================================================================================================================
bool CYIJianSanDiao::chooseEntry (const juce::String& id)
{
    const auto group = groups->find (id);
    if (! group || ! isUsable (id))
        return false;
    if (std::exchange (awaitedEntry, {}) != id)          // else its shares are on show or on their way
    {
        conditions.setChoices (group->conditions, true);
        conditions.setSaveButtonVisible (false);
        request();
    }
    showContent();
    return true;
}

// Whatever was done elsewhere: the entries follow, and what the user is doing here stays.
void CYIJianSanDiao::groupsChanged()
{
    sidebar.setEntries (writeEntries (groups->getGroups()));
    if (const int entry = sidebar.findItem (awaitedEntry); entry >= 0 && isUsable (awaitedEntry))
        sidebar.selectItem (entry);
    else if (! isStillAwaited())
        awaitedEntry.clear();
    if (sidebar.getSelectedIndex() < 0 && awaitedEntry.isEmpty())
        selectUsable();
    showContent();
}

bool CYIJianSanDiao::isUsable (const juce::String& id) const { return Function_Mgr::getInstance()->checkPermission (id) == FunctionRight::usable; }

// Rights and combinations may be on their way. Once they are there, an entry that they lack was deleted, or the user has lost it.
bool CYIJianSanDiao::isStillAwaited() const
{
    return Selector_Group::isOwnEntry (awaitedEntry) ? ! groups->isLoaded() : Function_Mgr::getInstance()->getFunctions().empty();
}

void CYIJianSanDiao::selectUsable()
{
    for (const auto& group : groups->getGroups())
        if (isUsable (group.getEntryId()))
        {
            sidebar.selectItem (sidebar.findItem (group.getEntryId()));
            break;
        }
    showContent();
}

void CYIJianSanDiao::showContent()
{
    conditions.setContentVisible (sidebar.getSelectedIndex() >= 0 || awaitedEntry.isNotEmpty());
    list->getHead().setHistoryButtonVisible (findHistoryGroup() >= 0);
}

int CYIJianSanDiao::findHistoryGroup() const
{
    constexpr int first = 20046, last = 20051;           // functions of the ready-made combinations, in their order
    const int function = sidebar.getSelectedId().getIntValue();
    return function >= first && function <= last ? function - first : -1;
}

//======================================================================================================================
// Without a range or a signal the last confirmed ones count, and the buttons say so.
void CYIJianSanDiao::request()
{
    used = conditions.getChoices();
    const auto& committed = conditions.getCommittedChoices();
    if (used.ranges.isEmpty())
        used.ranges = committed.ranges;
    if (used.signals.isEmpty())
        used.signals = committed.signals;
    conditions.setChoices (used, false);
    list->refreshList();
    data.request ({ .conditions = used.signals, .blocks = toStdStrings (used.ranges), .withST = used.includeST });
}

void CYIJianSanDiao::confirm()
{
    request();
    const auto all = groups->getGroups();
    conditions.setSaveButtonVisible (std::ranges::none_of (all, [this] (const Selector_Group& group) { return group.hasConditions (used); }));
}

void CYIJianSanDiao::restoreDefault()
{
    const auto group = groups->find (sidebar.getSelectedId());
    if (! group)
        return;
    conditions.setChoices (group->conditions, true);
    conditions.setSaveButtonVisible (false);
    request();
}

//======================================================================================================================
juce::String CYIJianSanDiao::askForName (CInputComponent& input, const juce::String& title, const juce::String& typed)
{
    const SafePointer self (this);
    input.setText (typed);
    while (self != nullptr && runComponentInDialog (input, title) == dialogOk && self != nullptr)
        switch (groups->checkName (input.getText()))
        {
            case GroupNameFault::none: return input.getText();
            case GroupNameFault::taken: say ("该组合名称已存在"_s, "知道了"_s); break;
            case GroupNameFault::empty: say ("组合名称不能为空"_s, "知道了"_s); break;
            case GroupNameFault::badCharacters: say ("该组合名称格式不正确"_s, "知道了"_s); break;
        }
    return {};
}

void CYIJianSanDiao::saveCombination (const SelectStockChoices& wanted, const juce::String& typed)
{
    if (groups->isFull())
        return say ("最多可保存5个自定义组合"_s, "确定"_s);
    for (const auto& group : groups->getGroups())
        if (group.hasConditions (wanted))
            return say ("该筛选条件您已保存，请变更筛选条件后再保存"_s, "知道了"_s);

    const SafePointer self (this);
    CInputComponent input ("保存"_s, nameHint);
    input.setLabelColour (juce::Colour (0xff169dff));
    input.setOkText ("保存"_s);
    const auto name = askForName (input, "提示"_s, typed);
    if (name.isEmpty() || self == nullptr)
        return;
    groups->add (name, wanted, [self, name, wanted] (const juce::String& refusal, const juce::String& entry)
    {
        if (refusal.isNotEmpty() && self == nullptr)     // the user has gone on to another page
            MessagePostDialog::getInstance()->showMessage ("提示"_s, buildNoticeHtml ("组合没有保存"_s, name + "："_s + refusal, {}), true);
        else if (refusal.isNotEmpty())
        {
            say (refusal, "知道了"_s);
            if (self != nullptr)
                self->saveCombination (wanted, name);
        }
        else if (self != nullptr)
        {
            if (self->conditions.getChoices() == wanted) // else the user has gone on to other conditions
            {
                if (self->used == wanted)
                    self->awaitedEntry = entry;          // its shares are on show: selecting the entry doesn't ask again
                self->sidebar.selectItem (self->sidebar.findItem (entry));
                self->conditions.setSaveButtonVisible (false);
            }
            showBubbleOver (*self, "已添加组合"_s, BubbleIcon::success);
        }
    });
}

void CYIJianSanDiao::showGroupMenu (const juce::String& id)
{
    enum { remove = 1, rename };
    const SafePointer self (this);
    sidebar.selectItem (sidebar.findItem (id));
    CBuryPopupMenu menu (this);
    menu.addItem (remove, "删除"_s);
    menu.addItem (rename, "名称修改"_s);
    const int chosen = menu.show();
    if (chosen == 0 || self == nullptr)
        return;
    if (const auto group = groups->find (id))
    {
        if (chosen == remove)
            removeCombination (*group);
        else
            renameCombination (group->key);
    }
}

void CYIJianSanDiao::removeCombination (const Selector_Group& group)
{
    const SafePointer self (this);
    if (showResizableMsgDialog ({ .message = "确定要删除自定义组合吗 ?"_s, .cancelText = "取消"_s,
                                  .textHeight = 20.0f, .textColour = juce::Colour (0xff333333) }) != dialogOk || self == nullptr)
        return;
    groups->remove (group.key, [self] (const juce::String& refusal, const juce::String&)
    {
        if (self == nullptr)
            return;
        if (refusal.isNotEmpty())
            return say (refusal, "知道了"_s);
        showBubbleOver (*self, "已删除组合"_s, BubbleIcon::warning);
    });
}

void CYIJianSanDiao::renameCombination (const juce::String& key, const juce::String& typed)
{
    const SafePointer self (this);
    CInputComponent input ("请输入新自定义组合名称"_s, nameHint);
    input.setLabelColour (juce::Colour (0xff333333));
    const auto name = askForName (input, "名称修改"_s, typed);
    if (name.isEmpty() || self == nullptr)
        return;
    groups->rename (key, name, [self, key, name] (const juce::String& refusal, const juce::String&)
    {
        if (refusal.isEmpty() || self == nullptr)
            return;
        say (refusal, "知道了"_s);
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
