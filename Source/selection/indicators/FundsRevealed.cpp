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
const juce::Identifier kindKey ("curFundsType"), serverChoosesKey ("complex"), signalKey ("choiceFormula"),
                       largestPurchasesFirstKey ("FundsTop"), lowerListUsedLastKey ("Chosen");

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

// Creates a page with two lists of shares. The upper one has those that one kind of investors buys, such as executives,
// and the lower one those that any kind buys.
CFundsRevealed::CFundsRevealed (const PanelContext& context)
    : BaseComponent (context), sidebar ({ .componentName = "siderBar", .pageTitle = pageTitle })
{
    // An indicator is a rule that gives a signal for some shares. `signalButtons` has a button for each indicator. The
    // one that the user chooses is the "selected condition": the page then lists only the shares with its signal.
    constexpr bool allowsOneSignalOnly = true;
    signalButtons.createConditionRow (allowsOneSignalOnly);
    signalButtons.setRestoreText ("清空已选"_s);
    signalButtons.onConfirm = [this] { userChoice.signal = signalButtons.getSelectedConditions(); requestBothLists(); };
    signalButtons.onRestoreDefault = [this] { clearSignal(); };
    addAndMakeVisible (signalButtons);

    // In the sidebar, the user chooses the kind of investors.
    addAndMakeVisible (sidebar);

    // For each kind of investors, further buttons narrow down the list of the shares that they buy.
    buttonsForKind.onChange = [this] (const CAppendCondition::State& state) { changeConditions (state); };
    addAndMakeVisible (buttonsForKind);

    // The shares come from pools, which are lists that the server keeps up to date.
    createLists();
    subscribeToPools();
}

// Creates the two lists of the page. The upper one has the shares that the chosen kind of investors buys, such as
// company executives, and the lower one those that any of these kinds buy.
void CFundsRevealed::createLists()
{
    upperList = showListIn (upperPanel, { .componentName = getComponentName() + "Funds", .pageTitle = pageTitle }, ListKind::fundsRevealed);
    lowerList = showListIn (lowerPanel, { .componentName = getComponentName() + "Contested", .pageTitle = lowerTitle }, ListKind::contested);

    // When the user selects a share, other panels show it, too. `lastUsedList` is the list in which he last did so.
    lastUsedList = upperList;
    for (auto* list : { upperList, lowerList })
        showSelectionInOtherPanels (*this, list->getShareList(), [this, list] { shareSelected (*list); });

    // A switch above the lower list puts the largest purchases first. The server sorts the shares, and sends them anew.
    lowerList->getHead().setCaption (lowerTitle);
    lowerList->onFundsTopChanged = [this] (bool /*isOn*/)
    {
        // With other buttons, the user picks a signal that the shares must show, and confirms his pick. The new list
        // ignores a pick that he hasn't confirmed, so updateButtons() shows the confirmed signal again.
        updateButtons();
        requestLowerList();
    };

    offerPastResults();
}

// Remembers in which list the user has selected a share.
void CFundsRevealed::shareSelected (CExtendSelectStockResult& list)
{
    const bool isSelectedByUser = list.hasKeyboardFocus (true);
    if (isSelectedByUser)
        lastUsedList = &list;
}

// Adds a button to each of the two lists of shares. The button opens a window with past results: how far the prices of
// shares rose after the server had put them into a `pool`, a list of shares.
void CFundsRevealed::offerPastResults()
{
    // The lower list shows the pool `contested`.
    lowerList->offerPastResults ([] { return PastResultsSource { .pool = sharePools::StrategyPool::contested }; });

    // The upper list shows what one kind of investors buys, such as executives. Kind and pool have the same number.
    upperList->offerPastResults ([this]
    {
        const auto poolOfKind = static_cast<sharePools::StrategyPool> (userChoice.kind);

        // The user may have switched on conditions. Then, the window only counts shares that fulfilled them.
        const auto conditionNames = CAppendCondition::getNamesOfConditions (userChoice.kind, userChoice.conditions[userChoice.kind]);
        return PastResultsSource { .pool = poolOfKind, .conditions = conditionNames };
    });
}

// Has the two lists of the page show their shares whenever the server sends new ones. The server sends several lists of
// shares, which are called pools here.
void CFundsRevealed::subscribeToPools()
{
    // For each kind of investors, such as company executives, there is a pool with the shares that they buy. The upper
    // list only shows the pool of the kind that the user has chosen.
    for (const auto& kind : fundsKinds)
    {
        auto& pool = upperPools[kind.number];
        const auto isChosen = [this, &kind] { return kind.number == userChoice.kind; };

        // `sumKey` is the server's name for the money that these investors have spent on a share.
        callbacks.push_back (pool.changed.subscribe ([this, &kind, &pool, isChosen]
        {
            if (isChosen())
                showPurchases (*upperList, pool, kind.sumKey);
        }));
        callbacks.push_back (pool.failed.subscribe ([this, isChosen] { if (isChosen()) upperList->showFailure(); }));
    }

    // The lower list shows a single pool: the shares that investors of any kind buy.
    callbacks.push_back (lowerPool.changed.subscribe ([this] { showPurchases (*lowerList, lowerPool, "amount"); }));
    callbacks.push_back (lowerPool.failed.subscribe ([this] { lowerList->showFailure(); }));

    // Both lists show when the server last updated the pools. All these pools share one update time, so it is enough to
    // watch the pool of the lower list.
    callbacks.push_back (lowerPool.updateTimeChanged.subscribe ([this] { showUpdateTime(); }));
}

// Records which share was selected last in each list. The upper list is recorded under the title of the page, the lower one under its own.
CFundsRevealed::~CFundsRevealed()
{
    if (auto* records = UsageRecords::getInstance())
    {
        records->setPageStockInfo (pageTitle, { upperList->getStockCode(), upperList->getStockName() });
        records->setPageStockInfo (lowerTitle, { lowerList->getStockCode(), lowerList->getStockName() });
        records->endAllVisits();
    }
}

// Opens the page as the user left it. `settings` come from the file that describes the page.
void CFundsRevealed::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);

    // The page has two lists of shares. The usage statistics count the lower one as a page of its own.
    for (const auto& title : { pageTitle, lowerTitle })
        UsageRecords::getInstance()->enterPage (title);

    // Whether the lower list has a switch that puts those shares first that were bought for the most money.
    lowerList->getHead().setShowFundsTop (readBool (settings, "ShowFundsTop"));

    const auto lastVisit = getStateToRestore();
    restoreChoice (lastVisit);
    fillSidebar (settings["siderBar"]);
    requestBothLists();

    // This comes last, because requestBothLists() gives the lists their usual order.
    restoreSortOrders (lastVisit);
}

// Gives both lists the order that they had when the user left the page.
void CFundsRevealed::restoreSortOrders (const juce::var& lastVisit)
{
    const auto listStates = readElements (lastVisit, "Lists");
    upperList->getShareList().restoreListState (listStates[0]);
    lowerList->getShareList().restoreListState (listStates[1]);
}

// Restores the user's choices from his last visit.
void CFundsRevealed::restoreChoice (const juce::var& lastVisit)
{
    userChoice.kind = juce::jlimit (0, kinds - 1, readInt (lastVisit, kindKey, userChoice.kind));
    userChoice.signal = readText (lastVisit, signalKey);
    for (const auto& conditionsOfKind : readElements (lastVisit, "conditions"))
        restoreConditions (conditionsOfKind);
    lowerList->getHead().setLargestPurchasesFirst (readBool (lastVisit, largestPurchasesFirstKey));
    lastUsedList = readInt (lastVisit, lowerListUsedLastKey) == 1 ? lowerList : upperList;
}

// Restores the conditions that the user had chosen for one kind of investors.
void CFundsRevealed::restoreConditions (const juce::var& state)
{
    const int kind = readInt (state, "fundsType");
    if (juce::isPositiveAndBelow (kind, kinds))
        userChoice.conditions[kind] = { .isFirstOn = readBool (state, "firstCondition"), .isSecondOn = readBool (state, "secondCondition"),
                                        .serverChoosesShares = readBool (state, serverChoosesKey) };
}

// Returns the user's choices, which are restored at his next visit.
juce::var CFundsRevealed::getPageState() const
{
    juce::Array<juce::var> conditionsOfKinds;
    for (int kind = 0; kind < kinds; ++kind)
    {
        const auto& chosen = userChoice.conditions[kind];
        conditionsOfKinds.add (makeObject ({ { "fundsType", kind }, { "firstCondition", chosen.isFirstOn }, { "secondCondition", chosen.isSecondOn },
                                             { serverChoosesKey, chosen.serverChoosesShares } }));
    }
    juce::NamedValueSet state;
    state.set ("conditions", conditionsOfKinds);
    state.set ("Lists", juce::Array<juce::var> { upperList->getShareList().getListState(), lowerList->getShareList().getListState() });
    state.set (largestPurchasesFirstKey, lowerList->getHead().areLargestPurchasesFirst());
    state.set (kindKey, userChoice.kind);
    state.set (lowerListUsedLastKey, lastUsedList == lowerList ? 1 : 0);
    if (userChoice.signal.isNotEmpty())
        state.set (signalKey, userChoice.signal);
    return makeObject (state);
}

// The page shows which shares a kind of investors buys, such as company executives. Lists these kinds in the sidebar,
// and selects the one that the user has chosen.
void CFundsRevealed::fillSidebar (const juce::var& settings)
{
    sidebar.setEntries (settings["FUNCLIST"]);
    const auto entries = readElements (settings, "FUNCLIST");
    for (int i = 0; i < entries.size(); ++i)
        if (readText (entries[i], "function") == fundsKinds[userChoice.kind].name)
            sidebar.selectItem (i);

    // This comes last: the selection above is no new choice of the user, and must not change his other choices.
    sidebar.onItemSelected = [this] (const juce::String& function, const juce::String&) { return chooseKind (function); };
}

void CFundsRevealed::reloadData()
{
    BaseComponent::reloadData();
    for (auto& pool : upperPools)
        pool.reload();
    lowerPool.reload();
}

// The user has chosen another kind of investors, such as company executives. The upper list now shows the shares that
// they buy. The lower list still shows what all kinds buy. Returns false if there is no kind with this name.
bool CFundsRevealed::chooseKind (const juce::String& name)
{
    const auto* chosenKind = findRow (fundsKinds, &FundsKind::name, name);
    if (chosenKind == nullptr)
        return false;
    userChoice.kind = chosenKind->number;

    // Instead of setting conditions for the shares, the user can let the server pick some of them. He must ask for this
    // anew for each kind of investors.
    stopLettingServerChoose();
    moveKeyboardToUpperList();

    // The server may have picked the shares of the lower list, too, so both lists are loaded anew.
    requestBothLists();
    return true;
}

// The page lists the shares that one kind of investors buys, such as executives. For each kind, the user can let the
// server choose the shares. This ends that: such a kind then has no conditions, until he switches some on.
void CFundsRevealed::stopLettingServerChoose()
{
    for (auto& conditionsOfKind : userChoice.conditions)
        if (conditionsOfKind.serverChoosesShares)
            conditionsOfKind = {};
}

// Takes over the conditions that the user has changed.
void CFundsRevealed::changeConditions (const CAppendCondition::State& state)
{
    if (state.serverChoosesShares)
        letServerChoose();
    else
        userChoice.conditions[userChoice.kind] = state;
    moveKeyboardToUpperList();
    requestBothLists();
}

// Lets the server choose the shares. The user's own conditions can't be combined with this, so none of them stays.
void CFundsRevealed::letServerChoose()
{
    userChoice = Choice { .kind = userChoice.kind };
    userChoice.conditions[userChoice.kind].serverChoosesShares = true;
}

// Clears the chosen signal, if the user confirms this.
void CFundsRevealed::clearSignal()
{
    if (signalButtons.getSelectedConditions().isEmpty())
        return;
    const SafePointer self (this);
    if (! confirmClearing() || self == nullptr)
        return;
    userChoice.signal.clear();
    requestBothLists();
}

// Lets the user's next keys go to the upper list.
void CFundsRevealed::moveKeyboardToUpperList()
{
    lastUsedList = upperList;
    if (hasKeyboardFocus (true))
        upperList->getShareList().grabKeyboardFocus();
}

// Asks the server for the shares of both lists. The upper list shows those that the chosen kind of investors buys, such
// as company executives, and the lower list those that any of these kinds buy.
void CFundsRevealed::requestBothLists()
{
    updateButtons();

    // refreshList() empties the upper list until the new shares arrive.
    upperList->setFundsType (userChoice.kind);
    upperList->refreshList();

    // The shares of all kinds of investors are requested, but the upper list only shows those of the chosen kind.
    const auto request = buildRequest();
    for (auto& sharesOfKind : upperPools)
        sharesOfKind.request (request);

    requestLowerList();
}

// Asks the server for the shares of the lower list: those that executives, large traders or other investors buy.
void CFundsRevealed::requestLowerList()
{
    // If the user wants the largest purchases first, the server sorts the shares. A list without a switch for this also
    // keeps the server's order. Otherwise, the shares that rise most come first.
    const auto& head = lowerList->getHead();
    lowerList->keepServerOrder (head.areLargestPurchasesFirst() || ! head.hasOrderSwitch());

    // Empty the list until the new shares arrive.
    lowerList->refreshList();
    lowerPool.request (buildRequest());
}

// Shows in the buttons which shares the user wants to see: those for which an indicator gives a certain signal, and
// those that fulfil further conditions. While he lets the server choose the shares, he can't choose a signal.
void CFundsRevealed::updateButtons()
{
    // There are conditions for each kind of investors. The buttons show those for the chosen kind.
    const auto& chosenConditions = userChoice.conditions[userChoice.kind];
    signalButtons.setSelectedConditions (userChoice.signal);
    signalButtons.setChoicesEnabled (! chosenConditions.serverChoosesShares);
    buttonsForKind.show (userChoice.kind, chosenConditions);
}

// Makes the request to the server. Each kind of investors has two conditions, with the numbers 0 and 1. The number 2 lets the server choose.
PoolRequest CFundsRevealed::buildRequest() const
{
    PoolRequest request { .signal = userChoice.signal, .largestSumFirst = lowerList->getHead().areLargestPurchasesFirst() };
    for (int kind = 0; kind < kinds; ++kind)
    {
        const auto& conditions = userChoice.conditions[kind];
        auto& conditionNumbers = request.fundConditions[kind];
        if (conditions.isFirstOn)
            conditionNumbers.push_back (0);
        if (conditions.isSecondOn)
            conditionNumbers.push_back (1);
        if (conditions.serverChoosesShares)
            conditionNumbers.push_back (2);
    }
    return request;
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
    const int signalsHeight = signalButtons.setBoundsForWidth (0, 0, getWidth());
    area.removeFromTop (signalsHeight + lineWidth);

    auto upperArea = area.removeFromTop (juce::jlimit (leastUpperHeight, largestUpperHeight, area.getHeight() * 3 / 5));
    sidebar.setBounds (upperArea.removeFromLeft (sidebarWidth));
    upperArea.removeFromLeft (lineWidth);
    buttonsForKind.setBounds (upperArea.removeFromTop (conditionsHeight));
    upperPanel.setBounds (upperArea);
    area.removeFromTop (lineWidth);
    lowerPanel.setBounds (area);
}

void CFundsRevealed::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::separator)); }
