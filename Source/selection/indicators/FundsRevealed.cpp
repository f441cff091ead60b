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
        choice.signal = signals.getSelectedConditions();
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
    lists[lower]->getHead().setCaption (contestedTitle);
    lists[lower]->onFundsTopChanged = [this] (bool) { request (true); };
    for (size_t i = 0; i < lists.size(); ++i)
        sendSelectionInNameOf (*this, lists[i]->getView(), [this, i]
        {
            if (lists[i]->hasKeyboardFocus (true))       // else new shares came, and the first was marked by itself
                speaking = i;
        });
    lists[upper]->offerPastResults ([this]
    {
        return PastResultsSource { .fundType = static_cast<sharePools::StrategyPool> (choice.kind),
                                   .pools = CAppendCondition::getNames (choice.kind, choice.conditions[choice.kind]) };
    });
    lists[lower]->offerPastResults ([] { return PastResultsSource { .fundType = sharePools::StrategyPool::contested }; });

    for (int kind = 0; kind < kinds; ++kind)
    {
        auto& pool = funds[kind];
        callbacks.push_back (pool.changed.keep ([this, kind] { showFunds (kind); }));
        callbacks.push_back (pool.failed.keep ([this, kind]
        {
            if (kind == choice.kind)
                lists[upper]->showFailure();
        }));
    }
    callbacks.push_back (contested.changed.keep ([this] { showContested(); }));
    callbacks.push_back (contested.failed.keep ([this] { lists[lower]->showFailure(); }));
    callbacks.push_back (contested.updateTimeChanged.keep ([this] { showTime(); }));
}

CFundsRevealed::~CFundsRevealed()
{
    if (auto* records = QZBuriedMgr::getInstance())
    {
        records->setPageStockInfo (pageTitle, { lists[upper]->getStockCode(), lists[upper]->getStockName() });
        records->setPageStockInfo (contestedTitle, { lists[lower]->getStockCode(), lists[lower]->getStockName() });
        records->leaveAllPages();
    }
}

void CFundsRevealed::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    QZBuriedMgr::getInstance()->enterPage (pageTitle);
    QZBuriedMgr::getInstance()->enterPage (contestedTitle);
    auto& head = lists[lower]->getHead();
    head.setShowFundsTop (readBool (settings, "ShowFundsTop"));

    const auto state = getStateToRestore();
    choice.signal = readText (state, "choiceFormula");
    for (const auto& set : readElements (state, "conditions"))
        if (const int kind = readInt (set, "fundsType"); kind >= 0 && kind < kinds)
            choice.conditions[kind] = { readBool (set, "firstCondition"), readBool (set, "secondCondition"), readBool (set, "complex") };
    head.setFundsTop (readBool (state, "FundsTop"));
    choice.kind = juce::jlimit (0, kinds - 1, readInt (state, "curFundsType", choice.kind));
    speaking = readInt (state, "Chosen") == lower ? lower : upper;

    // The entry of the kind on show is marked; choosing it is no choice of the user's.
    const auto bar = settings["siderBar"];
    const auto choose = std::exchange (sidebar.onItemSelected, [] (const juce::String&, const juce::String&) { return true; });
    sidebar.applyLayoutParams (bar);
    for (int i = 0; const auto& entry : readElements (bar, "FUNCLIST"))
    {
        if (readText (entry, "function") == fundsKinds[choice.kind].function)
            sidebar.selectItem (i);
        ++i;
    }
    sidebar.onItemSelected = choose;
    request();
    for (int i = 0; auto* list : lists)
        list->getView().restoreListState (readElements (state, "Lists")[i++]);
}

juce::var CFundsRevealed::getPageState() const
{
    juce::Array<juce::var> sets;
    for (int kind = 0; kind < kinds; ++kind)
    {
        const auto& [first, second, serverChooses] = choice.conditions[kind];
        sets.add (makeObject ({ { "fundsType", kind }, { "firstCondition", first }, { "secondCondition", second }, { "complex", serverChooses } }));
    }
    juce::NamedValueSet state {
        { "conditions", sets },
        { "Lists", juce::Array<juce::var> { lists[upper]->getView().getListState(), lists[lower]->getView().getListState() } },
        { "FundsTop", lists[lower]->getHead().isFundsTopOn() }, { "curFundsType", choice.kind }, { "Chosen", static_cast<int> (speaking) } };
    if (choice.signal.isNotEmpty())
        state.set ("choiceFormula", choice.signal);
    return makeObject (state);
}

void CFundsRevealed::reloadData()
{
    BaseComponent::reloadData();
    for (auto& pool : funds)
        pool.reload();
    contested.reload();
}

//======================================================================================================================
bool CFundsRevealed::chooseKind (const juce::String& function)
{
    const auto* found = findRow (fundsKinds, &FundsKind::function, function);
    if (found == nullptr)
        return false;
    choice.kind = static_cast<int> (found - fundsKinds);
    for (auto& set : choice.conditions)                  // 综合优选 ends when another kind is chosen
        if (set.serverChooses)
            set = {};
    requestFunds();
    return true;
}

void CFundsRevealed::changeConditions (const CAppendCondition::State& state)
{
    if (state.serverChooses)                             // then no signal and no other condition counts
    {
        choice = { .kind = choice.kind };
        choice.conditions[choice.kind].serverChooses = true;
    }
    else
        choice.conditions[choice.kind] = state;
    requestFunds();
}

void CFundsRevealed::clearSignal()
{
    const SafePointer self (this);
    if (signals.getSelectedConditions().isEmpty() || ! confirmClearing() || self == nullptr)
        return;
    choice.signal.clear();
    request();
}

void CFundsRevealed::showChoice()
{
    const auto& own = choice.conditions[choice.kind];
    signals.setSelectedConditions (choice.signal, true);
    signals.setChoicesEnabled (! own.serverChooses);
    conditions.show (choice.kind, own);
}

// The kind and its conditions say what the upper list shows: the next keys are for the shares there.
void CFundsRevealed::requestFunds()
{
    speaking = upper;
    if (hasKeyboardFocus (true))
        lists[upper]->getView().grabKeyboardFocus();
    request();
}

// Each selection begins in its own order, whatever the reader made of the former one.
void CFundsRevealed::request (bool contestedOnly)
{
    showChoice();                                        // a signal that wasn't confirmed is no longer marked
    const auto& head = lists[lower]->getHead();
    PoolRequest wanted { .signal = choice.signal, .byFunds = head.isFundsTopOn() };
    for (int kind = 0; kind < kinds; ++kind)
    {
        const auto& [first, second, serverChooses] = choice.conditions[kind];
        auto& numbers = wanted.fundConditions[kind];
        for (int number = 0; const bool isOn : { first, second, serverChooses })             // as the exchange numbers them
        {
            if (isOn)
                numbers.push_back (number);
            ++number;
        }
    }
    if (! contestedOnly)
    {
        lists[upper]->setFundsType (choice.kind);
        lists[upper]->refreshList();
        for (auto& pool : funds)
            pool.request (wanted);
    }
    lists[lower]->setServerOrder (! head.isFundsTopShown() || head.isFundsTopOn());
    lists[lower]->refreshList();
    contested.request (wanted);
}

//======================================================================================================================
FundsTable CFundsRevealed::readTable (const PoolData& pool, const juce::Identifier& amount) const
{
    FundsTable table;
    for (const auto& code : pool.getCodes())
    {
        const auto item = pool.getItem (code);
        const auto flag = [&item] (const char* key, FundsRecord::Buyer buyer) { return readInt (item, key) == 1 ? buyer : 0; };
        const int buyers = flag ("longhu", FundsRecord::seats) | flag ("zhuli", FundsRecord::mainForce) | flag ("gaoguan", FundsRecord::executives);
        const bool isInTargetPool = readInt (item, "msjcMb") > 0, isInChoicePool = readInt (item, "msjcJx") > 0;
        table[juce::String (code)] = { readDouble (item, amount), buyers, isInTargetPool || isInChoicePool };
    }
    return table;
}

void CFundsRevealed::showFunds (int kind)
{
    if (kind != choice.kind)
        return;
    const auto& pool = funds[kind];
    lists[upper]->showFundsStocks (readTable (pool, fundsKinds[kind].amount), pool.getCodes());
    showTime();
}

void CFundsRevealed::showContested()
{
    lists[lower]->showFundsStocks (readTable (contested, "amount"), contested.getCodes());
    showTime();
}

void CFundsRevealed::showTime()
{
    for (auto* list : lists)
        list->setUpdateTime (contested.getUpdateTime());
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
