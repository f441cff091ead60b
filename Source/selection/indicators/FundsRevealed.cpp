#include "selection/indicators/FundsRevealed.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/UsageRecords.h"
#include "RankList/GroupedLists.h"
#include "constants/Tables.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int sidebarWidth = 26, conditionsHeight = 50, lineWidth = 1, largestUpperHeight = 424, leastUpperHeight = 200;
const auto pageTitle = "资金揭秘"_s, lowerTitle = "抢筹股票池"_s;
const juce::Identifier kindKey ("curFundsType"), serverChoosesKey ("complex"), largestFirstKey ("FundsTop"), lowerListUsedLastKey ("Chosen");

// The server's names for the kinds of funds, and its keys for the sums that they spend on a share. Numbered as in sharePools::StrategyPool.
struct FundsKind { int number; const char *name, *sumKey; FundsRecord::Buyer buyer; };
constexpr FundsKind fundsKinds[] { { 0, "gaoguan", "executiveFunds", FundsRecord::executives }, { 1, "longhu", "seatFouds", FundsRecord::seats },
                                   { 2, "zhuli", "daDanFouds", FundsRecord::mainForce } };

// Reads which kinds of investors buy a share. The server's record of the share has a 1 for each of them.
int readBuyers (const juce::var& record)
{
    int buyers = 0;
    for (const auto& kind : fundsKinds)
        if (readInt (record, kind.name) == 1)
            buyers |= kind.buyer;
    return buyers;
}

// Whether a share is also in one of the pools 目标股池 and 精选股池.
bool isInStrategyPool (const juce::var& record) { return readInt (record, "msjcMb") > 0 || readInt (record, "msjcJx") > 0; }

// Reads who buys each share of a pool, and for how much. `sumKey` is the server's key for the sum.
FundsTable readPurchases (const PoolData& pool, const juce::Identifier& sumKey)
{
    FundsTable purchases;
    for (const auto& code : pool.getCodes())
    {
        const auto record = pool.getItem (code);
        purchases[juce::String (code)] = { .amount = readDouble (record, sumKey), .buyers = readBuyers (record),
                                           .isInStrategy = isInStrategyPool (record) };
    }
    return purchases;
}
}

// The page has buttons for signals, kinds of funds and conditions, and two lists with the shares that are picked by them.
CFundsRevealed::CFundsRevealed (const PanelContext& context)
    : BaseComponent (context), sidebar ({ .componentName = "siderBar", .groupName = pageTitle })
{
    constexpr bool allowsOneSignalOnly = true;
    signals.createConditionRow (allowsOneSignalOnly);
    signals.setRestoreText ("清空已选"_s);
    signals.onConfirm = [this] { userChoice.signal = signals.getSelectedConditions(); requestBothLists(); };
    signals.onRestoreDefault = [this] { clearSignal(); };
    addAndMakeVisible (signals);
    addAndMakeVisible (sidebar);
    conditions.onChange = [this] (const CAppendCondition::State& state) { changeConditions (state); };
    addAndMakeVisible (conditions);
    createLists();
    subscribeToPools();
}

// Creates the list of shares that the chosen investors buy, and below it the list of shares that several kinds of investors buy.
void CFundsRevealed::createLists()
{
    upperList = showListIn (upperPanel, { .componentName = getComponentName() + "Funds", .groupName = pageTitle }, ListKind::fundsRevealed);
    lowerList = showListIn (lowerPanel, { .componentName = getComponentName() + "Contested", .groupName = lowerTitle }, ListKind::contested);
    lastUsedList = upperList;
    for (auto* list : { upperList, lowerList })
        showSelectionInOtherPanels (*this, list->getShareList(), [this, list] { shareSelected (*list); });

    lowerList->getHead().setCaption (lowerTitle);
    lowerList->onFundsTopChanged = [this] (bool /*isOn*/) { showUserChoice(); requestLowerList(); };
    offerPastResults();
}

// Remembers in which list the user has selected a share.
void CFundsRevealed::shareSelected (CExtendSelectStockResult& list)
{
    const bool isSelectedByUser = list.hasKeyboardFocus (true);
    if (isSelectedByUser)
        lastUsedList = &list;
}

// Adds a button to each list that shows how its shares did in the past.
void CFundsRevealed::offerPastResults()
{
    lowerList->offerPastResults ([] { return PastResultsSource { .pool = sharePools::StrategyPool::contested }; });
    upperList->offerPastResults ([this]
    {
        const auto poolOfKind = static_cast<sharePools::StrategyPool> (userChoice.kind);
        const auto conditionNames = CAppendCondition::getNamesOfChosen (userChoice.kind, userChoice.conditions[userChoice.kind]);
        return PastResultsSource { .pool = poolOfKind, .conditions = conditionNames };
    });
}

// Each kind of funds has a pool of the shares that it buys. The upper list shows only the pool of the chosen kind.
void CFundsRevealed::subscribeToPools()
{
    for (const auto& kind : fundsKinds)
    {
        auto& pool = upperPools[kind.number];
        callbacks.push_back (pool.changed.subscribe ([this, &kind, &pool]
        {
            if (kind.number == userChoice.kind)
                showPurchases (*upperList, pool, kind.sumKey);
        }));
        callbacks.push_back (pool.failed.subscribe ([this, &kind] { if (kind.number == userChoice.kind) upperList->showFailure(); }));
    }
    callbacks.push_back (lowerPool.changed.subscribe ([this] { showPurchases (*lowerList, lowerPool, "amount"); }));
    callbacks.push_back (lowerPool.failed.subscribe ([this] { lowerList->showFailure(); }));
    callbacks.push_back (lowerPool.updateTimeChanged.subscribe ([this] { showUpdateTime(); }));
}

CFundsRevealed::~CFundsRevealed()
{
    if (auto* records = UsageRecords::getInstance())
    {
        records->setPageStockInfo (pageTitle, { upperList->getStockCode(), upperList->getStockName() });
        records->setPageStockInfo (lowerTitle, { lowerList->getStockCode(), lowerList->getStockName() });
        records->leaveAllPages();
    }
}

// Opens the page as the user left it.
void CFundsRevealed::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    for (const auto& titleOfList : { pageTitle, lowerTitle })
        UsageRecords::getInstance()->enterPage (titleOfList);
    lowerList->getHead().setShowFundsTop (readBool (settings, "ShowFundsTop"));

    const auto lastVisit = getStateToRestore();
    restoreChoice (lastVisit);
    fillSidebar (settings["siderBar"]);
    requestBothLists();
    restoreOrderOfLists (lastVisit);
}

// Gives both lists the order that they had when the user left the page.
void CFundsRevealed::restoreOrderOfLists (const juce::var& lastVisit)
{
    const auto listStates = readElements (lastVisit, "Lists");
    upperList->getShareList().restoreListState (listStates[0]);
    lowerList->getShareList().restoreListState (listStates[1]);
}

// Restores the user's choices from his last visit.
void CFundsRevealed::restoreChoice (const juce::var& state)
{
    userChoice.kind = juce::jlimit (0, kinds - 1, readInt (state, kindKey, userChoice.kind));
    userChoice.signal = readText (state, "choiceFormula");
    for (const auto& conditionsOfKind : readElements (state, "conditions"))
        restoreConditions (conditionsOfKind);
    lowerList->getHead().setFundsTop (readBool (state, largestFirstKey));
    lastUsedList = readInt (state, lowerListUsedLastKey) == 1 ? lowerList : upperList;
}

// Restores the conditions that the user had chosen for one kind of investors.
void CFundsRevealed::restoreConditions (const juce::var& state)
{
    const int kind = readInt (state, "fundsType");
    if (juce::isPositiveAndBelow (kind, kinds))
        userChoice.conditions[kind] = { .first = readBool (state, "firstCondition"), .second = readBool (state, "secondCondition"),
                                        .serverChooses = readBool (state, serverChoosesKey) };
}

// Keeps the user's choices for his next visit.
juce::var CFundsRevealed::getPageState() const
{
    juce::Array<juce::var> conditionsOfKinds;
    for (int kind = 0; kind < kinds; ++kind)
    {
        const auto& chosen = userChoice.conditions[kind];
        conditionsOfKinds.add (makeObject ({ { "fundsType", kind }, { "firstCondition", chosen.first }, { "secondCondition", chosen.second },
                                             { serverChoosesKey, chosen.serverChooses } }));
    }
    const juce::Array<juce::var> listStates { upperList->getShareList().getListState(), lowerList->getShareList().getListState() };
    juce::NamedValueSet state { { "conditions", conditionsOfKinds }, { "Lists", listStates },
                                { largestFirstKey, lowerList->getHead().isFundsTopOn() }, { kindKey, userChoice.kind },
                                { lowerListUsedLastKey, lastUsedList == lowerList ? 1 : 0 } };
    if (userChoice.signal.isNotEmpty())
        state.set ("choiceFormula", userChoice.signal);
    return makeObject (state);
}

// Lists the kinds of funds in the sidebar and selects the chosen kind. Only afterwards does the sidebar report what is selected.
void CFundsRevealed::fillSidebar (const juce::var& settings)
{
    sidebar.setEntries (settings["FUNCLIST"]);
    const auto entries = readElements (settings, "FUNCLIST");
    for (int i = 0; i < entries.size(); ++i)
        if (readText (entries[i], "function") == fundsKinds[userChoice.kind].name)
            sidebar.selectItem (i);
    sidebar.onItemSelected = [this] (const juce::String& function, const juce::String&) { return chooseKind (function); };
}

void CFundsRevealed::reloadData()
{
    BaseComponent::reloadData();
    for (auto& pool : upperPools)
        pool.reload();
    lowerPool.reload();
}

// Shows what another kind of investors buys. Returns false if there is no kind with this name.
bool CFundsRevealed::chooseKind (const juce::String& name)
{
    const auto* chosenKind = findRow (fundsKinds, &FundsKind::name, name);
    if (chosenKind == nullptr)
        return false;
    userChoice.kind = chosenKind->number;
    letUserChooseConditions();
    requestForUpperList();
    return true;
}

// Lets the user choose the conditions himself again, where he had left this to the server.
void CFundsRevealed::letUserChooseConditions()
{
    for (auto& conditionsOfKind : userChoice.conditions)
        if (conditionsOfKind.serverChooses)
            conditionsOfKind = {};
}

// Takes over the conditions that the user has changed.
void CFundsRevealed::changeConditions (const CAppendCondition::State& state)
{
    if (state.serverChooses)
        letServerChoose();
    else
        userChoice.conditions[userChoice.kind] = state;
    requestForUpperList();
}

// Lets the server choose the shares. The user's own conditions can't be combined with this, so none of them stays.
void CFundsRevealed::letServerChoose()
{
    userChoice = Choice { .kind = userChoice.kind };
    userChoice.conditions[userChoice.kind].serverChooses = true;
}

// Clears the chosen signal, if the user confirms this.
void CFundsRevealed::clearSignal()
{
    if (signals.getSelectedConditions().isEmpty())
        return;
    const SafePointer self (this);
    if (! confirmClearing() || self == nullptr)
        return;
    userChoice.signal.clear();
    requestBothLists();
}

// Asks for the shares that the user wants to see in the upper list. His next keys are for this list.
void CFundsRevealed::requestForUpperList()
{
    lastUsedList = upperList;
    if (hasKeyboardFocus (true))
        upperList->getShareList().grabKeyboardFocus();
    requestBothLists();
}

// Asks for the shares that meet the user's choice.
void CFundsRevealed::requestBothLists()
{
    showUserChoice();
    upperList->setFundsType (userChoice.kind);
    upperList->refreshList();
    const auto wanted = buildRequest();
    for (auto& pool : upperPools)
        pool.request (wanted);
    requestLowerList();
}

// Asks for the shares that several kinds of investors buy. The largest purchases come first, unless the user has switched this off.
void CFundsRevealed::requestLowerList()
{
    const auto& head = lowerList->getHead();
    const bool isSwitchedOff = head.isFundsTopShown() && ! head.isFundsTopOn();
    lowerList->keepServerOrder (! isSwitchedOff);
    lowerList->refreshList();
    lowerPool.request (buildRequest());
}

// Shows in the buttons what the user has chosen.
void CFundsRevealed::showUserChoice()
{
    const auto& conditionsOfKind = userChoice.conditions[userChoice.kind];
    signals.setSelectedConditions (userChoice.signal);
    signals.setChoicesEnabled (! conditionsOfKind.serverChooses);
    conditions.show (userChoice.kind, conditionsOfKind);
}

// Puts all that the user has chosen into a request to the server.
PoolRequest CFundsRevealed::buildRequest() const
{
    PoolRequest wanted { .signal = userChoice.signal, .largestSumFirst = lowerList->getHead().isFundsTopOn() };
    for (int kind = 0; kind < kinds; ++kind)
    {
        const auto& chosen = userChoice.conditions[kind];
        auto& numbersForServer = wanted.fundConditions[kind];
        if (chosen.first)
            numbersForServer.push_back (0);
        if (chosen.second)
            numbersForServer.push_back (1);
        if (chosen.serverChooses)
            numbersForServer.push_back (2);
    }
    return wanted;
}

// Shows who buys the shares of a pool, and for how much. `sumKey` is the server's key for the sum.
void CFundsRevealed::showPurchases (CExtendSelectStockResult& list, const PoolData& pool, const juce::Identifier& sumKey)
{
    list.showFundsStocks (readPurchases (pool, sumKey), pool.getCodes());
    showUpdateTime();
}

void CFundsRevealed::showUpdateTime() { for (auto* list : { upperList, lowerList }) list->setUpdateTime (lowerPool.getUpdateTime()); }

void CFundsRevealed::resized()
{
    auto area = getLocalBounds();
    const int signalsHeight = signals.setBoundsForWidth (0, 0, getWidth());
    area.removeFromTop (signalsHeight + lineWidth);

    auto upperArea = area.removeFromTop (juce::jlimit (leastUpperHeight, largestUpperHeight, area.getHeight() * 3 / 5));
    sidebar.setBounds (upperArea.removeFromLeft (sidebarWidth));
    upperArea.removeFromLeft (lineWidth);
    conditions.setBounds (upperArea.removeFromTop (conditionsHeight));
    upperPanel.setBounds (upperArea);
    area.removeFromTop (lineWidth);
    lowerPanel.setBounds (area);
}

void CFundsRevealed::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::separator)); }
