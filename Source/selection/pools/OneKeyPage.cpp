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
constexpr int sidebarWidth = 120, entryHeight = 36, lineWidth = 1;
const auto pageTitle = "一箭三雕"_s, nameHint = "组合名称为汉字、字母、数字，12个字符"_s;
const juce::Colour darkText (0xff333333), blueText (0xff169dff);

// Shows a message with one button and waits until the user has closed it.
void showMessageBox (const juce::String& message, const juce::String& button = "知道了"_s)
{
    showResizableMsgDialog ({ .message = message, .okText = button, .textHeight = 20.0f, .textColour = darkText });
}

// The state that a page keeps has an object for each name: [{"name":"A"},{"name":"B"}]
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

// The page has a sidebar with combinations of conditions, the conditions of the selected combination, and the shares that meet them.
CYIJianSanDiao::CYIJianSanDiao (const PanelContext& context)
    : BaseComponent (context), sidebar ({ .componentName = "siderBar", .groupName = pageTitle })
{
    sidebar.entryHeight = entryHeight;
    sidebar.onItemSelected = [this] (const juce::String&, const juce::String& id) { return chooseEntry (id); };
    sidebar.onItemMouse = [this] (const juce::MouseEvent& event)
    {
        // The menu can delete the entry. So the menu opens after the entry has handled the click.
        const auto id = event.eventComponent->getComponentID();
        if (event.mods.isPopupMenu() && Combination::isOwnEntry (id))
            callLater (*this, [this, id] { showGroupMenu (id); });
    };
    addAndMakeVisible (sidebar);

    createConditions();
    results = showListIn (listPanel, { .componentName = getComponentName() + "List", .groupName = pageTitle }, ListKind::signalCombination);
    results->offerPastResults ([this]
    {
        // The button 历史表现 shows only for built-in combinations. The exchange numbers them from 0, in the order of their functions.
        constexpr int firstFunction = 20046;
        const int function = sidebar.getSelectedId().getIntValue();
        return PastResultsSource { .kind = ListKind::signalCombination, .combination = function - firstFunction };
    });
    callbacks = results->subscribeTo (shares);
    callbacks.push_back (combinations->listChanged.subscribe ([this] { showEntries(); }));
}

// The user combines ranges of the market with signals, and includes or excludes ST shares, whose companies are in trouble.
void CYIJianSanDiao::createConditions()
{
    constexpr bool allowsOneSignalOnly = false;
    conditions.createRangeRow();
    conditions.createConditionRow (allowsOneSignalOnly);
    conditions.createSTRow();
    conditions.createSaveButton();
    conditions.setSaveButtonVisible (false);
    conditions.onConfirm = [this]
    {
        requestShares();
        conditions.setSaveButtonVisible (! hasCombinationWith (requestedConditions));
    };
    conditions.onRestoreDefault = [this] { showSelectedCombination(); };
    conditions.onSaveCombination = [this] { saveCombination (conditions.getChoices()); };
    addAndMakeVisible (conditions);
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

// Opens the page as the user left it, or else with the first combination that he may use.
void CYIJianSanDiao::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    UsageRecords::getInstance()->enterPage ("股票池-一箭三雕"_s);

    constexpr int usualFrozenColumns = 3;                // these stay while the other columns scroll sideways
    results->getShareList().getTable().getView().freezeColumns (readInt (settings, "columnIdStartScroll", usualFrozenColumns));

    const auto state = getStateToRestore();
    const bool isPageReopened = readText (state, "curId").isNotEmpty();
    if (isPageReopened)
        restoreState (state);
    showEntries();
}

// Shows the shares for which the user had asked when he left the page. He may have confirmed other conditions than those of the selected entry.
void CYIJianSanDiao::restoreState (const juce::var& state)
{
    awaitedEntry = readText (state, "curId");
    conditions.setCommittedChoices ({ .ranges = readNames (state["range"]), .signals = readNames (state["formula"]),
                                      .includeST = readBool (state, "hasST") });
    conditions.setSaveButtonVisible (readBool (state, "isSaveBtnVisible"));
    results->getShareList().restoreListState (state["List"]);
    requestShares();
}

// Keeps the selected combination, even if it hasn't reached the sidebar since the last visit, the confirmed conditions, and the state of the list.
juce::var CYIJianSanDiao::getPageState() const
{
    const auto selectedEntry = awaitedEntry.isNotEmpty() ? awaitedEntry : sidebar.getSelectedId();
    if (selectedEntry.isEmpty())
        return {};
    const auto& confirmed = conditions.getCommittedChoices();
    return makeObject ({ { "curId", selectedEntry }, { "range", writeNames (confirmed.ranges) }, { "formula", writeNames (confirmed.signals) },
                         { "hasST", confirmed.includeST }, { "isSaveBtnVisible", conditions.isSaveButtonVisible() },
                         { "List", results->getShareList().getListState() } });
}

void CYIJianSanDiao::reloadData()
{
    BaseComponent::reloadData();
    combinations->reload();
    shares.reload();
}

// Fills the sidebar with the combinations, when the page opens and when combinations or the user's rights have changed. The selected entry
// stays. If there is none, the entry of the last visit is selected, once it has arrived, or else the first usable one.
void CYIJianSanDiao::showEntries()
{
    juce::Array<juce::var> entries;
    for (const auto& combination : combinations->getGroups())
        entries.add (makeObject ({ { "id", combination.getEntryId() }, { "title", combination.name } }));
    sidebar.setEntries (entries);

    selectAwaitedEntry();
    const bool isStillOnItsWay = awaitedEntry.isNotEmpty();
    if (! isStillOnItsWay && sidebar.getSelectedId().isEmpty())
        selectFirstUsableEntry();
    showOrHideControls();
}

// The user has come back to the page. The entry that he had selected may reach the sidebar later than others, because his own combinations and
// his rights to the built-in ones come from the server.
void CYIJianSanDiao::selectAwaitedEntry()
{
    const bool isOwn = Combination::isOwnEntry (awaitedEntry);
    const bool areEntriesLoaded = isOwn ? combinations->isLoaded() : ! Function_Mgr::getInstance()->getFunctions().empty();
    if (sidebar.findItem (awaitedEntry) >= 0 && isUsable (awaitedEntry))
        markEntry (awaitedEntry);
    else if (areEntriesLoaded)
        awaitedEntry.clear();                            // It no longer exists, or the user has lost the right to it.
}

void CYIJianSanDiao::selectFirstUsableEntry()
{
    for (const auto& combination : combinations->getGroups())
        if (isUsable (combination.getEntryId()))
            return selectEntry (combination.getEntryId());
}

bool CYIJianSanDiao::isUsable (const juce::String& id) const { return Function_Mgr::getInstance()->checkPermission (id) == FunctionRight::usable; }

// The sidebar selects the entry and calls chooseEntry, as if the user had clicked it.
void CYIJianSanDiao::selectEntry (const juce::String& id) { sidebar.selectItem (sidebar.findItem (id)); }

// The sidebar selects the entry without calling chooseEntry, so conditions and shares stay.
void CYIJianSanDiao::markEntry (const juce::String& id)
{
    const auto usualCallback = std::exchange (sidebar.onItemSelected, [] (auto&, auto&) { return true; });
    selectEntry (id);
    sidebar.onItemSelected = usualCallback;
    awaitedEntry.clear();
}

// An entry of the sidebar was selected, so the page shows its combination. False: the user has no right to this combination.
bool CYIJianSanDiao::chooseEntry (const juce::String& id)
{
    if (! combinations->find (id) || ! isUsable (id))
        return false;
    awaitedEntry.clear();
    showSelectedCombination();
    showOrHideControls();
    return true;
}

// Shows the conditions only while there is a combination, and the button for past results only for a built-in combination.
void CYIJianSanDiao::showOrHideControls()
{
    const auto selectedEntry = sidebar.getSelectedId();
    const bool hasCombination = selectedEntry.isNotEmpty() || awaitedEntry.isNotEmpty();
    const bool isBuiltIn = selectedEntry.isNotEmpty() && ! Combination::isOwnEntry (selectedEntry);
    conditions.setContentVisible (hasCombination);
    results->getHead().setHistoryButtonVisible (isBuiltIn);
}

// Shows the conditions with which the selected combination was saved, and the shares that meet them.
void CYIJianSanDiao::showSelectedCombination()
{
    const auto combination = combinations->find (sidebar.getSelectedId());
    if (! combination)
        return;
    conditions.setCommittedChoices (combination->conditions);
    conditions.setSaveButtonVisible (false);
    requestShares();
}

// Asks for the shares that meet the chosen conditions. Where the user has chosen no range or no signal, those that he confirmed last are
// marked again.
void CYIJianSanDiao::requestShares()
{
    auto wanted = conditions.getChoices();
    const auto& confirmed = conditions.getCommittedChoices();
    if (wanted.ranges.isEmpty())
        wanted.ranges = confirmed.ranges;
    if (wanted.signals.isEmpty())
        wanted.signals = confirmed.signals;
    conditions.setChoices (wanted);
    requestedConditions = wanted;

    results->refreshList();
    shares.request ({ .conditions = wanted.signals, .blocks = toStdStrings (wanted.ranges), .includesST = wanted.includeST });
}

bool CYIJianSanDiao::hasCombinationWith (const SelectStockChoices& wanted) const
{
    const auto existing = combinations->getGroups();
    return std::ranges::any_of (existing, [&] (const Combination& combination) { return combination.hasConditions (wanted); });
}

// Asks for the name of a combination until the user types a valid one. Empty: he has cancelled, or the page was closed.
juce::String CYIJianSanDiao::askForName (CInputComponent& input, const juce::String& title)
{
    const SafePointer self (this);
    while (self != nullptr)
    {
        if (runComponentInDialog (input, title) != dialogOk || self == nullptr)
            return {};
        switch (combinations->checkName (input.getText()))
        {
            case GroupNameFault::none: return input.getText();
            case GroupNameFault::taken: showMessageBox ("该组合名称已存在"_s); break;
            case GroupNameFault::empty: showMessageBox ("组合名称不能为空"_s); break;
            case GroupNameFault::badFormat: showMessageBox ("该组合名称格式不正确"_s); break;
        }
    }
    return {};
}

// Saves conditions under a name for which the user is asked. If the server refuses, he is asked again and finds this name in the box.
void CYIJianSanDiao::saveCombination (const SelectStockChoices& wanted, const juce::String& refusedName)
{
    if (combinations->isLimitReached())
        return showMessageBox ("最多可保存5个自定义组合"_s, "确定"_s);
    if (hasCombinationWith (wanted))
        return showMessageBox ("该筛选条件您已保存，请变更筛选条件后再保存"_s);

    const SafePointer self (this);
    CInputComponent input ("保存"_s, nameHint);
    input.setLabelColour (blueText);
    input.setOkText ("保存"_s);
    input.setText (refusedName);
    const auto name = askForName (input, "提示"_s);
    if (name.isEmpty() || self == nullptr)
        return;

    const auto onSaved = [self, wanted] (const juce::String& entry)
    {
        if (self != nullptr)
            self->showSavedCombination (wanted, entry);
    };
    const auto onRefused = [self, wanted, name] (const juce::String& reason)
    {
        const bool hasPageClosed = self == nullptr;
        if (hasPageClosed)
        {
            constexpr bool closesWhenUserLeaves = true;
            const auto notice = buildNoticeHtml ("组合没有保存"_s, name + "："_s + reason, {});
            return MessagePostDialog::getInstance()->showMessage ("提示"_s, notice, closesWhenUserLeaves);
        }
        showMessageBox (reason);
        if (self != nullptr)
            self->saveCombination (wanted, name);
    };
    combinations->add (name, wanted, onSaved, onRefused);
}

// The server has saved a combination. Its entry is selected, unless the user has gone on to other conditions meanwhile.
void CYIJianSanDiao::showSavedCombination (const SelectStockChoices& saved, const juce::String& entry)
{
    if (conditions.getChoices() == saved)
    {
        markEntry (entry);
        conditions.setSaveButtonVisible (false);
        if (requestedConditions != saved)                // The user has saved them without having confirmed them first.
            showSelectedCombination();
        showOrHideControls();
    }
    showBubbleOver (*this, "已添加组合"_s, BubbleIcon::success);
}

// The user can delete or rename one of his own combinations in a menu.
void CYIJianSanDiao::showGroupMenu (const juce::String& id)
{
    enum { remove = 1, rename };
    const SafePointer self (this);
    selectEntry (id);
    PopupMenu menu (this);
    menu.addItem (remove, "删除"_s);
    menu.addItem (rename, "名称修改"_s);
    const int chosen = menu.show();
    if (self == nullptr)
        return;

    const auto combination = combinations->find (id);
    if (combination && chosen == remove)
        removeCombination (combination->key);
    else if (combination && chosen == rename)
        renameCombination (combination->key);
}

void CYIJianSanDiao::removeCombination (const juce::String& key)
{
    const SafePointer self (this);
    const int answer = showResizableMsgDialog ({ .message = "确定要删除自定义组合吗 ?"_s, .cancelText = "取消"_s,
                                                 .textHeight = 20.0f, .textColour = darkText });
    if (answer != dialogOk || self == nullptr)
        return;

    const auto onRemoved = [self]
    {
        if (self != nullptr)
            showBubbleOver (*self, "已删除组合"_s, BubbleIcon::warning);
    };
    const auto onRefused = [self] (const juce::String& reason)
    {
        if (self != nullptr)
            showMessageBox (reason);
    };
    combinations->remove (key, onRemoved, onRefused);
}

// Asks for a new name for a combination. If the server refuses, the user is asked again and finds this name in the box.
void CYIJianSanDiao::renameCombination (const juce::String& key, const juce::String& refusedName)
{
    const SafePointer self (this);
    CInputComponent input ("请输入新自定义组合名称"_s, nameHint);
    input.setLabelColour (darkText);
    input.setText (refusedName);
    const auto name = askForName (input, "名称修改"_s);
    if (name.isEmpty() || self == nullptr)
        return;

    combinations->rename (key, name, [self, key, name] (const juce::String& reason)
    {
        if (self == nullptr)
            return;
        showMessageBox (reason);
        if (self != nullptr)
            self->renameCombination (key, name);
    });
}

void CYIJianSanDiao::resized()
{
    auto area = getLocalBounds();
    sidebar.setBounds (area.removeFromLeft (sidebarWidth));
    area.removeFromLeft (lineWidth);
    const int conditionsHeight = conditions.setBoundsForWidth (area.getX(), area.getY(), area.getWidth());
    area.removeFromTop (conditionsHeight + lineWidth);
    listPanel.setBounds (area);
}

void CYIJianSanDiao::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::separator)); }
