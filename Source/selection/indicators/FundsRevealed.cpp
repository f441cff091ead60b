#include "selection/indicators/FundsRevealed.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/UsageRecords.h"
#include "RankList/GroupedLists.h"
#include "constants/Tables.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int sidebarWidth = 26, conditionsHeight = 50;
constexpr int upperHeight = 424, leastUpperHeight = 200;
const auto pageTitle = "资金揭秘"_s, contestedTitle = "抢筹股票池"_s;

struct FundsKind { const char *function, *amount; };     // in the order of sharePools::StrategyPool; the names are the server's own
constexpr FundsKind fundsKinds[] { { "gaoguan", "executiveFunds" }, { "longhu", "seatFouds" }, { "zhuli", "daDanFouds" } };
}

CFundsRevealed::CFundsRevealed (const PanelContext& context)
    : BaseComponent (context), sidebar ({ .componentName = "siderBar", .groupName = pageTitle })
{
    signals.createConditionRow (true);
    signals.setRestoreText ("清空已选"_s);
    signals.onConfirm = [this]
    {
        userChoice.signal = signals.getSelectedConditions();
        request();
    };
    signals.onRestoreDefault = [this] { clearSignal(); };
    addAndMakeVisible (signals);

    sidebar.onItemSelected = [this] (const juce::String& function, const juce::String&) { return chooseKind (function); };
    addAndMakeVisible (sidebar);
    conditions.onChange = [this] (const CAppendCondition::State& state) { changeConditions (state); };
    addAndMakeVisible (conditions);

    const auto makeList = [this] (InnerPanel& panel, const char* suffix, const juce::String& title, ListKind kind)
    {
        panel.show ({ .componentName = getComponentName() + suffix, .groupName = title }, {},
                    [kind] (const PanelContext& inner) { return std::make_unique<CExtendSelectStockResult> (inner, kind); });
        return static_cast<CExtendSelectStockResult*> (panel.get());
    };
    lists = { makeList (upperPanel, "Funds", pageTitle, ListKind::fundsRevealed),
              makeList (lowerPanel, "Contested", contestedTitle, ListKind::contested) };
    lists[contestedList]->getHead().setCaption (contestedTitle);
    lists[contestedList]->onFundsTopChanged = [this] (bool) { requestContested(); };
    for (size_t i = 0; i < lists.size(); ++i)
        showSelectionInPanelsLinkedTo (*this, lists[i]->getShareList(), [this, i]
        {
            // Without the keyboard it wasn't the user who selected the share: the list selects its first share when new ones come.
            if (lists[i]->hasKeyboardFocus (true))
                lastUsedList = i;
        });
    lists[fundsList]->offerPastResults ([this]
    {
        return PastResultsSource { .pool = static_cast<sharePools::StrategyPool> (userChoice.kind),
                                   .conditions = CAppendCondition::getNames (userChoice.kind, userChoice.conditions[userChoice.kind]) };
    });
    lists[contestedList]->offerPastResults ([] { return PastResultsSource { .pool = sharePools::StrategyPool::contested }; });

    for (int kind = 0; kind < kinds; ++kind)
    {
        auto& pool = fundsPools[kind];
        callbacks.push_back (pool.changed.subscribe ([this, kind] { showFunds (kind); }));
        callbacks.push_back (pool.failed.subscribe ([this, kind]
        {
            if (kind == userChoice.kind)
                lists[fundsList]->showFailure();
        }));
    }
    callbacks.push_back (contestedPool.changed.subscribe ([this] { showContested(); }));
    callbacks.push_back (contestedPool.failed.subscribe ([this] { lists[contestedList]->showFailure(); }));
    callbacks.push_back (contestedPool.updateTimeChanged.subscribe ([this] { showUpdateTime(); }));
}

// Ends the usage records of both lists, each with the share that was selected last.
CFundsRevealed::~CFundsRevealed()
{
    if (auto* records = UsageRecords::getInstance())
    {
        records->setPageStockInfo (pageTitle, { lists[fundsList]->getStockCode(), lists[fundsList]->getStockName() });
        records->setPageStockInfo (contestedTitle, { lists[contestedList]->getStockCode(), lists[contestedList]->getStockName() });
        records->leaveAllPages();
    }
}

void CFundsRevealed::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    UsageRecords::getInstance()->enterPage (pageTitle);
    UsageRecords::getInstance()->enterPage (contestedTitle);
    lists[contestedList]->getHead().setShowFundsTop (readBool (settings, "ShowFundsTop"));

    const auto state = getStateToRestore();
    restoreChoice (state);
    markChosenKind (settings["siderBar"]);
    request();
    const auto listStates = readElements (state, "Lists");
    lists[fundsList]->getShareList().restoreListState (listStates[fundsList]);
    lists[contestedList]->getShareList().restoreListState (listStates[contestedList]);
}

// Brings back what the user had chosen when he left the page.
void CFundsRevealed::restoreChoice (const juce::var& state)
{
    userChoice.signal = readText (state, "choiceFormula");
    for (const auto& set : readElements (state, "conditions"))
        if (const int kind = readInt (set, "fundsType"); kind >= 0 && kind < kinds)
            userChoice.conditions[kind] = { readBool (set, "firstCondition"), readBool (set, "secondCondition"), readBool (set, "complex") };
    lists[contestedList]->getHead().setFundsTop (readBool (state, "FundsTop"));
    userChoice.kind = juce::jlimit (0, kinds - 1, readInt (state, "curFundsType", userChoice.kind));
    lastUsedList = readInt (state, "Chosen") == contestedList ? contestedList : fundsList;
}

// Fills the sidebar and marks the kind of funds on show. Meanwhile the sidebar reports nothing, as the user has chosen nothing.
void CFundsRevealed::markChosenKind (const juce::var& sidebarSettings)
{
    const auto reportChoice = sidebar.onItemSelected;
    sidebar.onItemSelected = [] (const juce::String&, const juce::String&) { return true; };

    sidebar.applyLayoutParams (sidebarSettings);
    const auto entries = readElements (sidebarSettings, "FUNCLIST");
    for (int i = 0; i < entries.size(); ++i)
        if (readText (entries[i], "function") == fundsKinds[userChoice.kind].function)
            sidebar.selectItem (i);

    sidebar.onItemSelected = reportChoice;
}

juce::var CFundsRevealed::getPageState() const
{
    juce::Array<juce::var> sets;
    for (int kind = 0; kind < kinds; ++kind)
    {
        const auto& [first, second, serverChooses] = userChoice.conditions[kind];
        sets.add (makeObject ({ { "fundsType", kind }, { "firstCondition", first }, { "secondCondition", second }, { "complex", serverChooses } }));
    }
    juce::NamedValueSet state {
        { "conditions", sets },
        { "Lists", juce::Array<juce::var> { lists[fundsList]->getShareList().getListState(), lists[contestedList]->getShareList().getListState() } },
        { "FundsTop", lists[contestedList]->getHead().isFundsTopOn() }, { "curFundsType", userChoice.kind },
        { "Chosen", static_cast<int> (lastUsedList) } };
    if (userChoice.signal.isNotEmpty())
        state.set ("choiceFormula", userChoice.signal);
    return makeObject (state);
}

void CFundsRevealed::reloadData()
{
    BaseComponent::reloadData();
    for (auto& pool : fundsPools)
        pool.reload();
    contestedPool.reload();
}

//======================================================================================================================
// The user has chosen executives, seats or the main force in the sidebar. False: there is no such entry.
bool CFundsRevealed::chooseKind (const juce::String& function)
{
    const auto* chosenKind = findRow (fundsKinds, &FundsKind::function, function);
    if (chosenKind == nullptr)
        return false;
    userChoice.kind = static_cast<int> (chosenKind - fundsKinds);

    // 综合优选, with which the server chooses the shares, ends when the user chooses a kind.
    for (auto& conditionsOfKind : userChoice.conditions)
        if (conditionsOfKind.serverChooses)
            conditionsOfKind = {};
    requestChosenFunds();
    return true;
}

// The user has changed the conditions of the kind on show. If the server is to choose the shares, all other conditions and the signal end.
void CFundsRevealed::changeConditions (const CAppendCondition::State& state)
{
    if (state.serverChooses)
    {
        userChoice = { .kind = userChoice.kind };
        userChoice.conditions[userChoice.kind].serverChooses = true;
    }
    else
        userChoice.conditions[userChoice.kind] = state;
    requestChosenFunds();
}

// 清空已选: after a question, no signal is chosen.
void CFundsRevealed::clearSignal()
{
    if (signals.getSelectedConditions().isEmpty())
        return;
    const SafePointer self (this);
    if (! confirmClearing() || self == nullptr)
        return;
    userChoice.signal.clear();
    request();
}

// The buttons show what counts. A signal that the user hasn't confirmed is no longer marked.
void CFundsRevealed::showChoice()
{
    const auto& conditionsOfKind = userChoice.conditions[userChoice.kind];
    signals.setSelectedConditions (userChoice.signal);
    signals.setChoicesEnabled (! conditionsOfKind.serverChooses);
    conditions.show (userChoice.kind, conditionsOfKind);
}

// The user has chosen other funds or conditions for the upper list. So this list gets the keyboard.
void CFundsRevealed::requestChosenFunds()
{
    lastUsedList = fundsList;
    if (hasKeyboardFocus (true))
        lists[fundsList]->getShareList().grabKeyboardFocus();
    request();
}

// Asks for both lists anew. Each begins in its own order, even if the user had sorted the former shares by a column.
void CFundsRevealed::request()
{
    lists[fundsList]->setFundsType (userChoice.kind);
    lists[fundsList]->refreshList();
    const auto wanted = buildRequest();
    for (auto& pool : fundsPools)
        pool.request (wanted);
    requestContested();
}

// Asks for the lower list: the shares that several kinds of funds are buying. With 资金Top the server sends the largest sums first.
void CFundsRevealed::requestContested()
{
    showChoice();
    const auto& head = lists[contestedList]->getHead();
    const bool isSortedByServer = head.isFundsTopOn() || ! head.isFundsTopShown();
    lists[contestedList]->keepServerOrder (isSortedByServer);
    lists[contestedList]->refreshList();
    contestedPool.request (buildRequest());
}

PoolRequest CFundsRevealed::buildRequest() const
{
    enum ConditionNumber { firstCondition, secondCondition, serverChoice };      // as the exchange numbers them
    PoolRequest wanted { .signal = userChoice.signal, .largestSumFirst = lists[contestedList]->getHead().isFundsTopOn() };
    for (int kind = 0; kind < kinds; ++kind)
    {
        const auto& [isFirstOn, isSecondOn, serverChooses] = userChoice.conditions[kind];
        auto& numbers = wanted.fundConditions[kind];
        if (isFirstOn)
            numbers.push_back (firstCondition);
        if (isSecondOn)
            numbers.push_back (secondCondition);
        if (serverChooses)
            numbers.push_back (serverChoice);
    }
    return wanted;
}

//======================================================================================================================
// Who buys each share of a pool, and for how much. `amount` is the server's name for the sum.
FundsTable CFundsRevealed::readPurchases (const PoolData& pool, const juce::Identifier& amount) const
{
    FundsTable table;
    for (const auto& code : pool.getCodes())
    {
        const auto item = pool.getItem (code);
        const auto findBuyer = [&item] (const char* key, FundsRecord::Buyer buyer) { return readInt (item, key) == 1 ? buyer : 0; };
        const int buyers = findBuyer ("longhu", FundsRecord::seats) | findBuyer ("zhuli", FundsRecord::mainForce)
                           | findBuyer ("gaoguan", FundsRecord::executives);
        const bool isInTargetPool = readInt (item, "msjcMb") > 0, isInChoicePool = readInt (item, "msjcJx") > 0;
        table[juce::String (code)] = { readDouble (item, amount), buyers, isInTargetPool || isInChoicePool };
    }
    return table;
}

// New shares of a kind of funds have come. The upper list shows them if the user has chosen this kind.
void CFundsRevealed::showFunds (int kind)
{
    if (kind != userChoice.kind)
        return;
    const auto& pool = fundsPools[kind];
    lists[fundsList]->showFundsStocks (readPurchases (pool, fundsKinds[kind].amount), pool.getCodes());
    showUpdateTime();
}

void CFundsRevealed::showContested()
{
    lists[contestedList]->showFundsStocks (readPurchases (contestedPool, "amount"), contestedPool.getCodes());
    showUpdateTime();
}

// Both lists show when the shares of the lower one were picked.
void CFundsRevealed::showUpdateTime()
{
    for (auto* list : lists)
        list->setUpdateTime (contestedPool.getUpdateTime());
}

//======================================================================================================================
void CFundsRevealed::resized()
{
    auto area = getLocalBounds();
    area.removeFromTop (signals.setBoundsForWidth (0, 0, getWidth()) + 1);
    auto top = area.removeFromTop (juce::jlimit (leastUpperHeight, upperHeight, area.getHeight() * 3 / 5));
    sidebar.setBounds (top.removeFromLeft (sidebarWidth));
    top.removeFromLeft (1);
    conditions.setBounds (top.removeFromTop (conditionsHeight));
    upperPanel.setBounds (top);
    area.removeFromTop (1);
    lowerPanel.setBounds (area);
}

void CFundsRevealed::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::separator)); }
