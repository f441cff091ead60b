#include "selection/indicators/FundsRevealed.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/UsageRecords.h"
#include "RankList/GroupedLists.h"
#include "constants/Tables.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int sidebarWidth = 26, conditionsHeight = 50, lineWidth = 1;
constexpr int largestUpperHeight = 424, leastUpperHeight = 200;
const auto pageTitle = "资金揭秘"_s, lowerTitle = "抢筹股票池"_s;

// The server's names for the kinds of funds, and its keys for the sums that they spend on a share. Numbered as in sharePools::StrategyPool.
struct FundsKind { int number; const char *name, *sumKey; FundsRecord::Buyer buyer; };
constexpr FundsKind fundsKinds[] { { 0, "gaoguan", "executiveFunds", FundsRecord::executives }, { 1, "longhu", "seatFouds", FundsRecord::seats },
                                   { 2, "zhuli", "daDanFouds", FundsRecord::mainForce } };

// Reads from the records of a pool who buys each share, and for how much. `sumKey` is the server's key for the sum in a record.
FundsTable readPurchases (const PoolData& pool, const juce::Identifier& sumKey)
{
    FundsTable purchases;
    for (const auto& code : pool.getCodes())
    {
        const auto record = pool.getItem (code);
        int buyers = 0;
        for (const auto& kind : fundsKinds)
            if (readInt (record, kind.name) == 1)
                buyers |= kind.buyer;
        const bool isInStrategy = readInt (record, "msjcMb") > 0 || readInt (record, "msjcJx") > 0;              // of 目标股池 or 精选股池
        purchases[juce::String (code)] = { .amount = readDouble (record, sumKey), .buyers = buyers, .isInStrategy = isInStrategy };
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
    signals.onConfirm = [this]
    {
        userChoice.signal = signals.getSelectedConditions();
        request();
    };
    signals.onRestoreDefault = [this] { clearSignal(); };
    addAndMakeVisible (signals);
    addAndMakeVisible (sidebar);
    conditions.onChange = [this] (const CAppendCondition::State& state) { changeConditions (state); };
    addAndMakeVisible (conditions);
    createLists();
    subscribeToPools();
}

// The upper list shows what the chosen kind of funds buys, the lower list what several kinds buy.
void CFundsRevealed::createLists()
{
    upperList = showListIn (upperPanel, { .componentName = getComponentName() + "Funds", .groupName = pageTitle }, ListKind::fundsRevealed);
    lowerList = showListIn (lowerPanel, { .componentName = getComponentName() + "Contested", .groupName = lowerTitle }, ListKind::contested);
    lastUsedList = upperList;
    for (auto* list : { upperList, lowerList })
        showSelectionInPanelsLinkedTo (*this, list->getShareList(), [this, list]
        {
            // A list without the keyboard has selected its first share by itself, because new shares have come.
            if (list->hasKeyboardFocus (true))
                lastUsedList = list;
        });

    lowerList->getHead().setCaption (lowerTitle);
    lowerList->onFundsTopChanged = [this] (bool)
    {
        markChoice();
        requestLowerList();
    };
    lowerList->offerPastResults ([] { return PastResultsSource { .pool = sharePools::StrategyPool::contested }; });
    upperList->offerPastResults ([this]
    {
        const int kind = userChoice.kind;
        return PastResultsSource { .pool = static_cast<sharePools::StrategyPool> (kind),
                                   .conditions = CAppendCondition::getNamesOfChosen (kind, userChoice.conditions[kind]) };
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
        callbacks.push_back (pool.failed.subscribe ([this, &kind]
        {
            if (kind.number == userChoice.kind)
                upperList->showFailure();
        }));
    }
    callbacks.push_back (lowerPool.changed.subscribe ([this] { showPurchases (*lowerList, lowerPool, "amount"); }));
    callbacks.push_back (lowerPool.failed.subscribe ([this] { lowerList->showFailure(); }));
    callbacks.push_back (lowerPool.updateTimeChanged.subscribe ([this] { showUpdateTime(); }));
}

// Ends the usage records of both lists, each with the share that was selected last.
CFundsRevealed::~CFundsRevealed()
{
    if (auto* records = UsageRecords::getInstance())
    {
        records->setPageStockInfo (pageTitle, { upperList->getStockCode(), upperList->getStockName() });
        records->setPageStockInfo (lowerTitle, { lowerList->getStockCode(), lowerList->getStockName() });
        records->leaveAllPages();
    }
}

// Opens the page as the user left it. A usage record begins for each of the two lists.
void CFundsRevealed::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    UsageRecords::getInstance()->enterPage (pageTitle);
    UsageRecords::getInstance()->enterPage (lowerTitle);
    lowerList->getHead().setShowFundsTop (readBool (settings, "ShowFundsTop"));

    const auto state = getStateToRestore();
    restoreChoice (state);
    fillSidebar (settings["siderBar"]);
    request();
    const auto listStates = readElements (state, "Lists");
    upperList->getShareList().restoreListState (listStates[0]);
    lowerList->getShareList().restoreListState (listStates[1]);
}

// The user has come back to the page, and finds what he had chosen. "complex" is 综合优选: the server chooses the shares.
void CFundsRevealed::restoreChoice (const juce::var& state)
{
    userChoice.kind = juce::jlimit (0, kinds - 1, readInt (state, "curFundsType", userChoice.kind));
    userChoice.signal = readText (state, "choiceFormula");
    for (const auto& entry : readElements (state, "conditions"))
        if (const int kind = readInt (entry, "fundsType"); juce::isPositiveAndBelow (kind, kinds))
            userChoice.conditions[kind] = { .first = readBool (entry, "firstCondition"), .second = readBool (entry, "secondCondition"),
                                            .serverChooses = readBool (entry, "complex") };

    const bool areLargestSumsFirst = readBool (state, "FundsTop"), wasLowerListUsedLast = readInt (state, "Chosen") == 1;
    lowerList->getHead().setFundsTop (areLargestSumsFirst);
    lastUsedList = wasLowerListUsedLast ? lowerList : upperList;
}

// What the user has chosen, and the place in both lists, for when he comes back to the page. "complex" is 综合优选: the server chooses the shares.
juce::var CFundsRevealed::getPageState() const
{
    juce::Array<juce::var> conditionsOfKinds;
    for (int kind = 0; kind < kinds; ++kind)
    {
        const auto& chosen = userChoice.conditions[kind];
        conditionsOfKinds.add (makeObject ({ { "fundsType", kind }, { "firstCondition", chosen.first }, { "secondCondition", chosen.second },
                                             { "complex", chosen.serverChooses } }));
    }
    const juce::Array<juce::var> listStates { upperList->getShareList().getListState(), lowerList->getShareList().getListState() };
    const bool areLargestSumsFirst = lowerList->getHead().isFundsTopOn(), wasLowerListUsedLast = lastUsedList == lowerList;
    juce::NamedValueSet state { { "conditions", conditionsOfKinds }, { "Lists", listStates }, { "FundsTop", areLargestSumsFirst },
                                { "curFundsType", userChoice.kind }, { "Chosen", wasLowerListUsedLast ? 1 : 0 } };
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

// The user has chosen a kind of funds in the sidebar, by the server's name. False: there is no such kind.
bool CFundsRevealed::chooseKind (const juce::String& name)
{
    const auto* chosenKind = findRow (fundsKinds, &FundsKind::name, name);
    if (chosenKind == nullptr)
        return false;
    userChoice.kind = chosenKind->number;

    // With 综合优选 the server chooses the shares of one kind of funds. This ends when the user goes on to another kind.
    for (auto& conditionsOfKind : userChoice.conditions)
        if (conditionsOfKind.serverChooses)
            conditionsOfKind = {};
    requestChosenFunds();
    return true;
}

// The user has changed the conditions of the kind on show. If the server is to choose the shares, all other conditions and the signal are cleared.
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

// 清空已选: the chosen signal is cleared, if the user confirms this.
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

// The user has chosen other funds or conditions for the upper list. If the page has the keyboard, this list gets it.
void CFundsRevealed::requestChosenFunds()
{
    lastUsedList = upperList;
    if (hasKeyboardFocus (true))
        upperList->getShareList().grabKeyboardFocus();
    request();
}

// Asks for the shares that meet the user's choice. The pools of all kinds of funds are asked for, though the upper list shows only one.
void CFundsRevealed::request()
{
    markChoice();
    upperList->setFundsType (userChoice.kind);
    upperList->refreshList();
    const auto wanted = buildRequest();
    for (auto& pool : upperPools)
        pool.request (wanted);
    requestLowerList();
}

// Asks for the shares that several kinds of funds buy. With the switch 资金Top, the server sends the largest sums first. If the user has
// switched it off, the list puts the shares first that rise most.
void CFundsRevealed::requestLowerList()
{
    const auto& head = lowerList->getHead();
    const bool isSortedByServer = head.isFundsTopOn() || ! head.isFundsTopShown();
    lowerList->keepServerOrder (isSortedByServer);
    lowerList->refreshList();
    lowerPool.request (buildRequest());
}

// Marks the signal and the conditions with which the page asks for shares. A signal that the user hasn't confirmed loses its mark.
void CFundsRevealed::markChoice()
{
    const auto& conditionsOfKind = userChoice.conditions[userChoice.kind];
    signals.setSelectedConditions (userChoice.signal);
    signals.setChoicesEnabled (! conditionsOfKind.serverChooses);
    conditions.show (userChoice.kind, conditionsOfKind);
}

// What the server is asked for: the chosen signal, and for each kind of funds the numbers of the conditions that are on.
PoolRequest CFundsRevealed::buildRequest() const
{
    PoolRequest wanted { .signal = userChoice.signal, .largestSumFirst = lowerList->getHead().isFundsTopOn() };
    for (int kind = 0; kind < kinds; ++kind)
    {
        const auto& chosen = userChoice.conditions[kind];
        const bool areOn[] { chosen.first, chosen.second, chosen.serverChooses };
        for (int number = 0; number < 3; ++number)
            if (areOn[number])
                wanted.fundConditions[kind].push_back (number);
    }
    return wanted;
}

// Shows who buys the shares of a pool, and for how much. `sumKey` is the server's key for the sum.
void CFundsRevealed::showPurchases (CExtendSelectStockResult& list, const PoolData& pool, const juce::Identifier& sumKey)
{
    list.showFundsStocks (readPurchases (pool, sumKey), pool.getCodes());
    showUpdateTime();
}

// The server updates the pools of both lists together, so both show the same time.
void CFundsRevealed::showUpdateTime()
{
    for (auto* list : { upperList, lowerList })
        list->setUpdateTime (lowerPool.getUpdateTime());
}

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
