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
const auto pageTitle = "资金揭秘"_s, contestedTitle = "抢筹股票池"_s;

// The server's names for the kinds of funds, and for the sum that each kind has spent on a share. The numbers are those of
// sharePools::StrategyPool.
struct FundsKind { int number; const char *name, *sum; FundsRecord::Buyer buyer; };
constexpr FundsKind fundsKinds[] { { 0, "gaoguan", "executiveFunds", FundsRecord::executives }, { 1, "longhu", "seatFouds", FundsRecord::seats },
                                   { 2, "zhuli", "daDanFouds", FundsRecord::mainForce } };

// Reads from a pool who buys each share, and for how much. `sum` is the server's name for the sum.
FundsTable readPurchases (const PoolData& pool, const juce::Identifier& sum)
{
    FundsTable purchases;
    for (const auto& code : pool.getCodes())
    {
        const auto record = pool.getItem (code);
        int buyers = 0;
        for (const auto& kind : fundsKinds)
            if (readInt (record, kind.name) == 1)
                buyers |= kind.buyer;
        const bool isInTargetPool = readInt (record, "msjcMb") > 0, isInChoicePool = readInt (record, "msjcJx") > 0;
        purchases[juce::String (code)] = { .amount = readDouble (record, sum), .buyers = buyers, .isInStrategy = isInTargetPool || isInChoicePool };
    }
    return purchases;
}

// The numbers that the exchange gives to the conditions that are on.
std::vector<int> numberConditions (const CAppendCondition::State& state)
{
    const bool areOn[] { state.first, state.second, state.serverChooses };
    std::vector<int> numbers;
    for (int number = 0; number < 3; ++number)
        if (areOn[number])
            numbers.push_back (number);
    return numbers;
}
}

// The upper list shows what the chosen kind of funds buys, the lower list what several kinds buy.
CFundsRevealed::CFundsRevealed (const PanelContext& context)
    : BaseComponent (context), sidebar ({ .componentName = "siderBar", .groupName = pageTitle })
{
    constexpr bool allowsOneSignalOnly = true;
    signals.createConditionRow (allowsOneSignalOnly);
    signals.setRestoreText ("清空已选"_s);
    signals.onConfirm = [this]
    {
        userChoice.signal = signals.getSelectedConditions();
        requestBothLists();
    };
    signals.onRestoreDefault = [this] { clearSignal(); };
    addAndMakeVisible (signals);
    addAndMakeVisible (sidebar);
    conditions.onChange = [this] (const CAppendCondition::State& state) { changeConditions (state); };
    addAndMakeVisible (conditions);

    const auto makeList = [this] (InnerPanel& panel, const char* suffix, const juce::String& title, ListKind kind)
    {
        panel.show ({ .componentName = getComponentName() + suffix, .groupName = title }, {},
                    [kind] (const PanelContext& inner) { return std::make_unique<CExtendSelectStockResult> (inner, kind); });
        return static_cast<CExtendSelectStockResult*> (panel.get());
    };
    fundsList = makeList (upperPanel, "Funds", pageTitle, ListKind::fundsRevealed);
    contestedList = makeList (lowerPanel, "Contested", contestedTitle, ListKind::contested);
    lastUsedList = fundsList;
    for (auto* list : { fundsList, contestedList })
        showSelectionInPanelsLinkedTo (*this, list->getShareList(), [this, list]
        {
            // A list without the keyboard has selected its first share by itself, because new shares have come.
            if (list->hasKeyboardFocus (true))
                lastUsedList = list;
        });

    contestedList->getHead().setCaption (contestedTitle);
    contestedList->onFundsTopChanged = [this] (bool)
    {
        showChoice();
        requestContested();
    };
    contestedList->offerPastResults ([] { return PastResultsSource { .pool = sharePools::StrategyPool::contested }; });
    fundsList->offerPastResults ([this]
    {
        const int kind = userChoice.kind;
        return PastResultsSource { .pool = static_cast<sharePools::StrategyPool> (kind),
                                   .conditions = CAppendCondition::getNamesOfChosen (kind, userChoice.conditions[kind]) };
    });

    for (int kind = 0; kind < kinds; ++kind)
    {
        callbacks.push_back (fundsPools[kind].changed.subscribe ([this, kind] { showFunds (kind); }));
        callbacks.push_back (fundsPools[kind].failed.subscribe ([this, kind]
        {
            if (kind == userChoice.kind)
                fundsList->showFailure();
        }));
    }
    callbacks.push_back (contestedPool.changed.subscribe ([this] { showContested(); }));
    callbacks.push_back (contestedPool.failed.subscribe ([this] { contestedList->showFailure(); }));
    callbacks.push_back (contestedPool.updateTimeChanged.subscribe ([this] { showUpdateTime(); }));
}

// Ends the usage records of both lists, each with the share that was selected last.
CFundsRevealed::~CFundsRevealed()
{
    if (auto* records = UsageRecords::getInstance())
    {
        records->setPageStockInfo (pageTitle, { fundsList->getStockCode(), fundsList->getStockName() });
        records->setPageStockInfo (contestedTitle, { contestedList->getStockCode(), contestedList->getStockName() });
        records->leaveAllPages();
    }
}

// Opens the page as the user left it. A usage record begins for each of the two lists.
void CFundsRevealed::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    UsageRecords::getInstance()->enterPage (pageTitle);
    UsageRecords::getInstance()->enterPage (contestedTitle);
    contestedList->getHead().setShowFundsTop (readBool (settings, "ShowFundsTop"));

    const auto state = getStateToRestore();
    restoreChoice (state);
    fillSidebar (settings["siderBar"]);
    requestBothLists();
    const auto listStates = readElements (state, "Lists");
    fundsList->getShareList().restoreListState (listStates[0]);
    contestedList->getShareList().restoreListState (listStates[1]);
}

void CFundsRevealed::restoreChoice (const juce::var& state)
{
    userChoice.kind = juce::jlimit (0, kinds - 1, readInt (state, "curFundsType", userChoice.kind));
    userChoice.signal = readText (state, "choiceFormula");
    for (const auto& entry : readElements (state, "conditions"))
        if (const int kind = readInt (entry, "fundsType"); juce::isPositiveAndBelow (kind, kinds))
            userChoice.conditions[kind] = { readBool (entry, "firstCondition"), readBool (entry, "secondCondition"), readBool (entry, "complex") };
    contestedList->getHead().setFundsTop (readBool (state, "FundsTop"));
    lastUsedList = readInt (state, "Chosen") == 1 ? contestedList : fundsList;
}

// What the user has chosen, and the place in both lists, for when he comes back to the page.
juce::var CFundsRevealed::getPageState() const
{
    juce::Array<juce::var> conditionsOfKinds;
    for (int kind = 0; kind < kinds; ++kind)
    {
        const auto& [first, second, serverChooses] = userChoice.conditions[kind];
        conditionsOfKinds.add (makeObject ({ { "fundsType", kind }, { "firstCondition", first }, { "secondCondition", second },
                                             { "complex", serverChooses } }));
    }
    const juce::Array<juce::var> listStates { fundsList->getShareList().getListState(), contestedList->getShareList().getListState() };
    juce::NamedValueSet state { { "conditions", conditionsOfKinds }, { "Lists", listStates },
                                { "FundsTop", contestedList->getHead().isFundsTopOn() }, { "curFundsType", userChoice.kind },
                                { "Chosen", lastUsedList == contestedList ? 1 : 0 } };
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
    for (auto& pool : fundsPools)
        pool.reload();
    contestedPool.reload();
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
    requestBothLists();
}

// The user has made a choice for the upper list. If the page has the keyboard, this list gets it.
void CFundsRevealed::requestChosenFunds()
{
    lastUsedList = fundsList;
    if (hasKeyboardFocus (true))
        fundsList->getShareList().grabKeyboardFocus();
    requestBothLists();
}

void CFundsRevealed::requestBothLists()
{
    fundsList->setFundsType (userChoice.kind);
    fundsList->refreshList();
    const auto wanted = buildRequest();
    for (auto& pool : fundsPools)
        pool.request (wanted);
    showChoice();
    requestContested();
}

// Asks for the shares of the lower list, which several kinds of funds buy. The switch 资金Top puts the largest sums first. While the switch
// is off, the shares that rise most come first.
void CFundsRevealed::requestContested()
{
    const auto& head = contestedList->getHead();
    const bool isFundsTopOff = head.isFundsTopShown() && ! head.isFundsTopOn();
    contestedList->keepServerOrder (! isFundsTopOff);
    contestedList->refreshList();
    contestedPool.request (buildRequest());
}

// Marks the signal and the conditions with which the page asks for shares. A signal that the user hasn't confirmed loses its mark.
void CFundsRevealed::showChoice()
{
    const auto& conditionsOfKind = userChoice.conditions[userChoice.kind];
    signals.setSelectedConditions (userChoice.signal);
    signals.setChoicesEnabled (! conditionsOfKind.serverChooses);
    conditions.show (userChoice.kind, conditionsOfKind);
}

// All pools of funds are asked for with the signal and the conditions of all kinds.
PoolRequest CFundsRevealed::buildRequest() const
{
    PoolRequest wanted { .signal = userChoice.signal, .largestSumFirst = contestedList->getHead().isFundsTopOn() };
    for (int kind = 0; kind < kinds; ++kind)
        wanted.fundConditions[kind] = numberConditions (userChoice.conditions[kind]);
    return wanted;
}

// New shares of a kind of funds have come. The upper list shows them if the user has chosen this kind.
void CFundsRevealed::showFunds (int kind)
{
    if (kind != userChoice.kind)
        return;
    const auto& pool = fundsPools[kind];
    fundsList->showFundsStocks (readPurchases (pool, fundsKinds[kind].sum), pool.getCodes());
    showUpdateTime();
}

void CFundsRevealed::showContested()
{
    contestedList->showFundsStocks (readPurchases (contestedPool, "amount"), contestedPool.getCodes());
    showUpdateTime();
}

// The server updates the pools of both lists together, so both show the same time.
void CFundsRevealed::showUpdateTime()
{
    for (auto* list : { fundsList, contestedList })
        list->setUpdateTime (contestedPool.getUpdateTime());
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
