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

// Tells the user that a combination couldn't be saved.
void showNoticeOfRefusal (const juce::String& name, const juce::String& reason)
{
    constexpr bool closesWhenUserLeaves = true;
    MessagePostDialog::getInstance()->showMessage ("提示"_s, buildNoticeHtml ("组合没有保存"_s, name + "："_s + reason, {}), closesWhenUserLeaves);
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

// The built-in combinations have the ids 20046, 20047 and so on. The window of past results numbers them from 0.
int getIdInPastResults (const juce::String& combinationId) { return combinationId.getIntValue() - 20046; }
}

// Creates a page that searches for shares. Its sidebar lists the searches that the user has saved, or that come with
// the program.
CYIJianSanDiao::CYIJianSanDiao (const PanelContext& context)
    : BaseComponent (context), sidebar ({ .componentName = "siderBar", .pageTitle = pageTitle })
{
    sidebar.entryHeight = entryHeight;
    sidebar.onItemSelected = [this] (const juce::String&, const juce::String& id) { return openEntry (id); };
    sidebar.onItemMouse = [this] (const juce::MouseEvent& click) { showMenuOnRightClick (click); };
    addAndMakeVisible (sidebar);
    createConditions();
    createShareList();
    subscriptions.push_back (combinations->listChanged.subscribe ([this] { showEntries(); }));
}

// Shows the search that the user has chosen in the sidebar. Returns whether the sidebar may mark its entry.
bool CYIJianSanDiao::openEntry (const juce::String& id)
{
    const bool isOnShowAlready = keepsConditions;
    return isOnShowAlready || showIfUsable (id);
}

void CYIJianSanDiao::showMenuOnRightClick (const juce::MouseEvent& click)
{
    if (click.mods.isPopupMenu())
        showMenuLater (click.eventComponent->getComponentID());
}

// Shows the menu of a combination that the user has made, after the present click, as the menu can delete what was clicked.
void CYIJianSanDiao::showMenuLater (const juce::String& id)
{
    if (Combination::isOwnEntry (id))
        callLater (*this, [this, id] { showGroupMenu (id); });
}

// Creates the list of the shares that the user's search has found. A button above it opens a window with past results:
// how far the prices of shares rose after the same search had found them.
void CYIJianSanDiao::createShareList()
{
    // Several pages have a list of this class. ListKind::signalCombination stands for the list of this page.
    results = showListIn (listPanel, { .componentName = getComponentName() + "List", .pageTitle = pageTitle }, ListKind::signalCombination);

    // The window shows the results of the search that is selected in the sidebar.
    results->offerPastResults ([this]
    {
        return PastResultsSource { .kind = ListKind::signalCombination, .combination = getIdInPastResults (sidebar.getSelectedId()) };
    });

    // The list shows the shares whenever the server sends them.
    subscriptions = results->subscribeTo (sharesFromServer);
}

// Creates the panel in which the user combines conditions for a search: in which parts of the market to look for
// shares, and which signals their prices must show.
void CYIJianSanDiao::createConditions()
{
    constexpr bool allowsOneSignalOnly = false;
    conditionPanel.createRangeRow();
    conditionPanel.createConditionRow (allowsOneSignalOnly);

    // ST: whether the search also finds shares that the exchange warns of.
    conditionPanel.createSTRow();

    // When the user confirms his choice, the page searches for the shares.
    conditionPanel.onConfirm = [this]
    {
        requestShares();

        // requestShares() has noted the confirmed conditions in `conditionsOfListedShares`. If no combination
        // has the same ones, a button appears with which the user can save them.
        const bool areSavedAlready = hasCombinationWith (conditionsOfListedShares);
        conditionPanel.setSaveButtonVisible (! areSavedAlready);
    };
    conditionPanel.createSaveButton();
    conditionPanel.onSaveCombination = [this] { saveCombination (conditionPanel.getChoices()); };

    // Another button brings back the conditions of the search that is selected in the sidebar.
    conditionPanel.onRestoreDefault = [this] { showSelectedCombination(); };
    addAndMakeVisible (conditionPanel);
}

// The usage records learn that the user has left the page, and which share he looked at last.
CYIJianSanDiao::~CYIJianSanDiao()
{
    if (auto* records = UsageRecords::getInstance())
    {
        records->recordStockOnShow ({ getStockCode(), getStockName() });
        records->endAllVisits();
    }
}

// Opens the page as the user left it.
void CYIJianSanDiao::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    UsageRecords::getInstance()->enterPage ("股票池-一箭三雕"_s);

    constexpr int usualFrozenColumns = 3;                // these stay while the other columns scroll sideways
    results->getShareList().getTable().getView().freezeColumns (readInt (settings, "columnIdStartScroll", usualFrozenColumns));

    const auto state = getStateToRestore();
    if (readText (state, "curId").isNotEmpty())
        restoreState (state);
    showEntries();
}

// Shows what the user saw on his last visit: the conditions that he had chosen, and the shares that meet them.
void CYIJianSanDiao::restoreState (const juce::var& state)
{
    // The sidebar is still empty, so the entry that was selected there is selected later.
    entryToSelectLater = readText (state, "curId");

    // "hasST": whether he also wants ST shares, those that the exchange warns of.
    conditionPanel.setCommittedChoices ({ .ranges = readNames (state["range"]), .signals = readNames (state["formula"]),
                                          .includeST = readBool (state, "hasST") });
    conditionPanel.setSaveButtonVisible (readBool (state, "isSaveBtnVisible"));

    // The list gets its former order now, and its shares when the server has sent them.
    results->getShareList().restoreListState (state["List"]);
    requestShares();
}

// Returns what is kept for the user's next visit to the page: the search for shares that he has chosen in the sidebar,
// its conditions, and the state of the list of shares.
juce::var CYIJianSanDiao::getPageState() const
{
    const auto chosenEntry = getShownEntry();
    if (chosenEntry.isEmpty())
        return {};

    // He may have changed the conditions since he chose the search, so they are kept, too. "hasST" tells whether he
    // also wants ST shares, those that the exchange warns of.
    const auto& confirmed = conditionPanel.getCommittedChoices();
    return makeObject ({ { "curId", chosenEntry }, { "range", writeNames (confirmed.ranges) }, { "formula", writeNames (confirmed.signals) },
                         { "hasST", confirmed.includeST }, { "isSaveBtnVisible", conditionPanel.isSaveButtonVisible() },
                         { "List", results->getShareList().getListState() } });
}

// Loads the content of this page anew: the searches for shares that the user has saved (his combinations), and the
// shares that the selected search finds.
void CYIJianSanDiao::reloadData()
{
    BaseComponent::reloadData();
    combinations->reload();
    sharesFromServer.reload();
}

// Fills the sidebar with the combinations that the user can choose. If the page shows none yet, the first is selected.
void CYIJianSanDiao::showEntries()
{
    juce::Array<juce::var> entries;
    for (const auto& combination : combinations->getGroups())
        entries.add (makeObject ({ { "id", combination.getEntryId() }, { "title", combination.name } }));
    sidebar.setEntries (entries);
    selectEntryOfLastVisit();
    if (getShownEntry().isEmpty())
        selectFirstUsableEntry();
    showOrHideControls();
}

// When the user comes back to the page, it shows the same search for shares as on his last visit. The search also has
// an entry in the sidebar, which may come later from the server. As soon as it is there, it is selected.
void CYIJianSanDiao::selectEntryOfLastVisit()
{
    const bool canBeSelected = sidebar.findItem (entryToSelectLater) >= 0 && isUsable (entryToSelectLater);
    if (canBeSelected)
        selectEntryAndKeepConditions (entryToSelectLater);

    // If the entry is selected now, or will never come, there is nothing left to wait for.
    if (canBeSelected || ! mayComeLater (entryToSelectLater))
        entryToSelectLater.clear();
}

// The entry that is selected in the sidebar, or the one that will be selected when the server has sent it. Empty: there is neither.
juce::String CYIJianSanDiao::getShownEntry() const { return entryToSelectLater.isNotEmpty() ? entryToSelectLater : sidebar.getSelectedId(); }

// Whether the server may yet add this entry to the sidebar.
bool CYIJianSanDiao::mayComeLater (const juce::String& id) const
{
    return Combination::isOwnEntry (id) ? ! combinations->isLoaded() : Function_Mgr::getInstance()->getFunctions().empty();
}

void CYIJianSanDiao::selectFirstUsableEntry()
{
    for (const auto& combination : combinations->getGroups())
        if (isUsable (combination.getEntryId()))
            return selectEntry (combination.getEntryId());
}

bool CYIJianSanDiao::isUsable (const juce::String& id) const { return Function_Mgr::getInstance()->checkPermission (id) == FunctionRight::usable; }

void CYIJianSanDiao::selectEntry (const juce::String& id) { sidebar.selectItem (sidebar.findItem (id)); }

// Each entry of the sidebar is a search for shares. This selects one whose conditions the page shows already.
void CYIJianSanDiao::selectEntryAndKeepConditions (const juce::String& id)
{
    // Usually, the page shows the conditions of a selected entry, and searches for its shares. While `keepsConditions`
    // is true, the page does neither.
    keepsConditions = true;
    selectEntry (id);
    keepsConditions = false;
}

// The user has selected a combination in the sidebar, that is, a search for shares with several conditions. Shows the
// conditions and the shares. Returns false if the combination no longer exists, or if he has no right to it.
bool CYIJianSanDiao::showIfUsable (const juce::String& selectedId)
{
    if (! combinations->find (selectedId) || ! isUsable (selectedId))
        return false;

    // The page may still be waiting for the server to send the entry that the user saw on his last visit, to select it.
    // As he has selected an entry himself now, the page stops waiting.
    entryToSelectLater.clear();

    // showSelectedCombination() reads from the sidebar which combination is selected now.
    showSelectedCombination();
    showOrHideControls();
    return true;
}

// The page shows a combination: a search for shares that comes with the program, or that the user has saved. This hides
// the panel with its conditions if no combination is shown, and the button for past results unless there are any.
void CYIJianSanDiao::showOrHideControls()
{
    // When the page opens, it shows the combination of the user's last visit at once, even if the sidebar doesn't list
    // that combination yet. getShownEntry() knows this.
    const bool isCombinationShown = getShownEntry().isNotEmpty();
    conditionPanel.setContentVisible (isCombinationShown);

    // The button opens the past results of the entry that is selected in the sidebar. Only combinations that come with
    // the program have past results.
    const auto selectedEntry = sidebar.getSelectedId();
    const bool isBuiltIn = selectedEntry.isNotEmpty() && ! Combination::isOwnEntry (selectedEntry);
    results->getHead().setHistoryButtonVisible (isBuiltIn);
}

// Shows the combination that is selected in the sidebar. It is a search for shares: the page shows its conditions, and
// lists the shares that fulfil them.
void CYIJianSanDiao::showSelectedCombination()
{
    const auto combination = combinations->find (sidebar.getSelectedId());
    if (! combination)
        return;
    conditionPanel.setCommittedChoices (combination->conditions);

    // These conditions are saved already.
    conditionPanel.setSaveButtonVisible (false);
    requestShares();
}

// Asks for the shares that meet the chosen conditions.
void CYIJianSanDiao::requestShares()
{
    const auto wanted = conditionPanel.completeChoices();
    conditionsOfListedShares = wanted;
    results->refreshList();                              // The list waits for new shares.
    sharesFromServer.request ({ .conditions = wanted.signals, .blocks = toStdStrings (wanted.ranges), .includesST = wanted.includeST });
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

// Saves conditions as a new combination. The user is asked for its name.
void CYIJianSanDiao::saveCombination (const SelectStockChoices& wanted, const juce::String& suggestedName)
{
    if (combinations->isLimitReached())
        return showMessageBox ("最多可保存5个自定义组合"_s, "确定"_s);
    if (hasCombinationWith (wanted))
        return showMessageBox ("该筛选条件您已保存，请变更筛选条件后再保存"_s);

    CInputComponent input ("保存"_s, nameHint);
    input.setLabelColour (blueText);
    input.setOkText ("保存"_s);
    input.setText (suggestedName);
    const auto name = askForName (input, "提示"_s);
    if (name.isNotEmpty())
        sendToServer (name, wanted);
}

// Saves a search for shares at the server, under this name. `wanted` are the conditions that the shares must fulfil.
void CYIJianSanDiao::sendToServer (const juce::String& name, const SelectStockChoices& wanted)
{
    // The user may close the page before the server answers. Then, `page` is null.
    const SafePointer page (this);
    const auto onSaved = [page, wanted] (const juce::String& entry) { if (page != nullptr) page->showSavedCombination (wanted, entry); };
    const auto onRefused = [page, wanted, name] (const juce::String& reason)
    {
        if (page != nullptr)
            page->askForOtherName (name, wanted, reason);
        else
            showNoticeOfRefusal (name, reason);
    };
    combinations->add (name, wanted, onSaved, onRefused);
}

// The server has refused to save a search for shares. Tells the user why, and then asks him for another name.
void CYIJianSanDiao::askForOtherName (const juce::String& refusedName, const SelectStockChoices& wanted, const juce::String& reason)
{
    showRefusal (reason, [this, refusedName, wanted] { saveCombination (wanted, refusedName); });
}

// Tells the user why the server has refused a combination or its name, and lets him try again.
void CYIJianSanDiao::showRefusal (const juce::String& reason, const std::function<void()>& tryAgain)
{
    const SafePointer page (this);
    showMessageBox (reason);
    if (page != nullptr)
        tryAgain();
}

// Tells the user that his combination is saved, and selects it, unless he has chosen other conditions meanwhile.
void CYIJianSanDiao::showSavedCombination (const SelectStockChoices& saved, const juce::String& entry)
{
    if (conditionPanel.getChoices() == saved)
        selectNewCombination (entry, saved);
    showBubbleOver (*this, "已添加组合"_s, BubbleIcon::success);
}

// The user has saved the conditions on show as a new search for shares. Selects its `entry` in the sidebar, and lists
// the shares that it finds, unless they are listed already.
void CYIJianSanDiao::selectNewCombination (const juce::String& entry, const SelectStockChoices& itsConditions)
{
    selectEntryAndKeepConditions (entry);

    // The entry of the user's last visit needn't be selected any more.
    entryToSelectLater.clear();
    conditionPanel.setSaveButtonVisible (false);

    // He may have saved the conditions without searching for their shares.
    if (conditionsOfListedShares != itsConditions)
        showSelectedCombination();
    showOrHideControls();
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

    const auto onRemoved = [self] { if (self != nullptr) showBubbleOver (*self, "已删除组合"_s, BubbleIcon::warning); };
    const auto onRefused = [self] (const juce::String& reason) { if (self != nullptr) showMessageBox (reason); };
    combinations->remove (key, onRemoved, onRefused);
}

// Asks for a new name for a combination.
void CYIJianSanDiao::renameCombination (const juce::String& key, const juce::String& suggestedName)
{
    CInputComponent input ("请输入新自定义组合名称"_s, nameHint);
    input.setLabelColour (darkText);
    input.setText (suggestedName);
    const auto name = askForName (input, "名称修改"_s);
    if (name.isEmpty())
        return;
    combinations->rename (key, name, [page = SafePointer (this), key, name] (const juce::String& reason)
    {
        if (page != nullptr)
            page->showRefusal (reason, [page, key, name] { page->renameCombination (key, name); });
    });
}

void CYIJianSanDiao::resized()
{
    auto area = getLocalBounds();
    sidebar.setBounds (area.removeFromLeft (sidebarWidth));
    area.removeFromLeft (lineWidth);
    const int conditionsHeight = conditionPanel.setBoundsForWidth (area.getX(), area.getY(), area.getWidth());
    area.removeFromTop (conditionsHeight + lineWidth);
    listPanel.setBounds (area);
}

void CYIJianSanDiao::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::separator)); }
