#include "selection/conditions/BasicSelectStock.h"

#include <ranges>

#include "QZ_Common/Json.h"
#include "selection/InfoTip.h"
#include "selection/conditions/ChooserData.h"
#include "selection/conditions/ParameterBox.h"
#include "shell/framework/ComponentMgr.h"
#include "widgets/Bubble.h"
#include "widgets/SkinColourIds.h"

static constexpr int footerHeight = 96;

// Under these names, the page keeps what the user has chosen.
static const juce::Identifier markedEntryKey ("condition"), chosenConditionsKey ("conditionSel");

CBasicSelectStock::CBasicSelectStock (const PanelContext& context) : CBasicSelectStock (context, combine_condition_mgr::getInstance()) {}

// Makes the panel in which the user searches for shares: he chooses conditions, and the range of shares to look
// through. Another panel beside this one lists the shares that are found. `store` has the conditions to choose from.
CBasicSelectStock::CBasicSelectStock (const PanelContext& context, combine_condition_mgr& store)
    : BaseComponent (context), conditionStore (store), conditionTree (store)
{
    for (auto* part : std::initializer_list<juce::Component*> { &rangePanel, &conditionTree, &selectedConditions,
                                                                &saveButton, &clearButton, &executeButton })
        addAndMakeVisible (part);

    // In the tree, the user chooses a single condition, or a combination of several that he has saved.
    conditionTree.onConditionChosen = [this] (const st_condition& condition) { selectedConditions.addOrReplace (condition); };
    conditionTree.onCombinationChosen = [this] (const auto& combination) { selectedConditions.addList (combination.conditions); };

    saveButton.onClick = [this] { onSaveCombinationClicked(); };
    clearButton.onClick = [this] { onClearSelectedClicked(); };
    executeButton.onClick = [this] { onExecuteClicked(); };
    executeButton.styleAsAction();
    lookAndFeelChanged();

    // The exchange finds the shares, or fails. The panel with the list is told so.
    shareSearch.onSelectResult = [this] { sendResult(); };
    shareSearch.onFailure = [this] { sendToResultList (ComponentCommand (HubCommand::selectionEnded).set ("failed", true)); };

    // If the user has come back to the page, this panel looks as he left it.
    const auto statesOfPanels = getStateToRestore()["Panels"];
    restorePageState (statesOfPanels[juce::Identifier (getComponentName())]);
}

CBasicSelectStock::~CBasicSelectStock() { closeBox (nameBox); }

// Returns what the user has chosen for his search, so that he finds it again on his next visit: the range of shares to
// look through, the conditions that the shares must fulfil, and the marked entry in the tree of conditions.
juce::var CBasicSelectStock::getPageState() const
{
    juce::Array<juce::var> ranges, chosenConditions;
    for (const auto& block : rangePanel.getRanges())
        ranges.add (makeObject ({ { "code", juce::String (block.id) }, { "name", juce::String (block.name) } }));
    for (const auto& condition : selectedConditions.getConditions())
        chosenConditions.add (conditionToJson (condition));

    // The user chooses conditions from a tree, in which the entry that he has clicked last is marked.
    const auto entry = conditionTree.getSelection();
    const auto markedEntry = makeObject ({ { "conditionName", entry.text }, { "isOpen", entry.isOpen },
                                           { "conditionParentName", entry.parentText } });

    // A share must fulfil all conditions (isAllSatisfy), or at least one. Risky shares (ST) may be included or not.
    return makeObject ({ { "range", ranges }, { markedEntryKey, markedEntry }, { "isAllSatisfy", selectedConditions.isAllSatisfy() },
                         { "isIncludeST", selectedConditions.isIncludeST() }, { chosenConditionsKey, chosenConditions } });
}

// When the user comes back to this page, the panel shows again what he had chosen for his search: the range of shares
// to look through, and the conditions that the shares must fulfil. Then the search is repeated.
void CBasicSelectStock::restorePageState (const juce::var& state)
{
    // The user chooses conditions from a tree, in which the entry that he clicked last is marked. Each saved state
    // contains this entry. If the entry is missing, this is his first visit, and there is nothing to restore.
    const auto markedEntry = state[markedEntryKey];
    const bool isFirstVisit = ! markedEntry.isObject();
    if (isFirstVisit)
        return;

    // The range may contain the user's own lists of shares, which he may have renamed or deleted since.
    std::vector<v1::stBlock> ranges;
    for (const auto& item : readElements (state, "range"))
        if (const auto block = getPresentRange (readText (item, "code"), readText (item, "name")); rangeExists (block))
            ranges.push_back (block);
    if (! ranges.empty())
        rangePanel.setRanges (std::move (ranges));

    conditionTree.restoreSelection ({ readText (markedEntry, "conditionParentName"), readBool (markedEntry, "isOpen"),
                                      readText (markedEntry, "conditionName") });

    // Restores the conditions that he had chosen, and whether risky shares (ST) are included.
    selectedConditions.setOptions (readBool (state, "isIncludeST"), readBool (state, "isAllSatisfy", true));
    for (const auto& item : readElements (state, chosenConditionsKey))
        selectedConditions.addOrReplace (conditionFromJson (item));

    // The list that shows the result is made after this panel. The command arrives when the page has all its panels.
    if (! selectedConditions.getConditions().empty())
        postCommand (ComponentCommand (HubCommand::repeatSelection));
}

// The user, his level or his rights have changed. If the last search looked through watch lists (users' own lists of
// shares), it is repeated without those that the present user doesn't have.
void CBasicSelectStock::onLoginChanged()
{
    // A range to look through is either a block of the exchange, such as all shares of an industry, or a watch list.
    const bool containsWatchLists = ! std::ranges::all_of (rangePanel.getRanges(), isExchangeBlock);
    if (! containsWatchLists)
        return;
    rangePanel.dropMissingRanges();
    if (rangePanel.getRanges().empty())
        rangePanel.chooseAllShares();
    if (! selectedConditions.getConditions().empty())
        executeSelection();
}

// Repeats the user's last selection when he has come back to the page.
void CBasicSelectStock::commandArrived (const ComponentCommand& command)
{
    constexpr bool isPageReopened = true;
    if (command.is (HubCommand::repeatSelection))
        executeSelection (isPageReopened);
}

// 执行选股 was clicked. Watch lists that no longer exist are dropped from the range first.
void CBasicSelectStock::onExecuteClicked()
{
    rangePanel.dropMissingRanges();
    if (selectedConditions.getConditions().empty())
        showNotice ("请添加选股条件"_s);
    else if (rangePanel.getRanges().empty())
        showNotice ("请添加选股范围"_s);
    else
        executeSelection();
}

// Asks the exchange for the shares that fulfil the conditions. The list of results is told whether the user has come back to the page.
void CBasicSelectStock::executeSelection (bool isPageReopened)
{
    sendToResultList (ComponentCommand (HubCommand::selectionStarted).set ("isPageReopened", isPageReopened));
    const auto filter = makeFilterText (selectedConditions.getConditions(), selectedConditions.isAllSatisfy());
    shareSearch.runFilter (resolveRange (rangePanel.getRanges()), filter, selectedConditions.isIncludeST());
}

// The exchange has found the shares: the list beside this panel gets their codes.
void CBasicSelectStock::sendResult()
{
    juce::Array<juce::var> codes;
    for (const auto& code : shareSearch.getResult())
        codes.add (juce::String (code));
    sendToResultList (ComponentCommand (HubCommand::selectionEnded).set ("codes", codes));
}

// The list of the shares found is a panel of its own beside this one.
void CBasicSelectStock::sendToResultList (ComponentCommand command)
{
    CComponentMgr::getInstance()->postToComponent (command.from (getComponentName()).to ("SelectStockResult"));
}

void CBasicSelectStock::onClearSelectedClicked()
{
    if (selectedConditions.getConditions().empty())
        return;
    const SafePointer self (this);
    if (askToConfirm ("清空所有选股条件？"_s) && self != nullptr)
        selectedConditions.clear();
}

// Shows a notice in the middle of the whole page. The page has this panel in a frame.
void CBasicSelectStock::showNotice (const juce::String& text)
{
    const auto* frame = getParentComponent();
    const auto* page = frame != nullptr ? frame->getParentComponent() : nullptr;
    showBubbleOver (page != nullptr ? *page : *this, text);
}

// 保存组合: asks for a name in a small box beside the link.
void CBasicSelectStock::onSaveCombinationClicked()
{
    if (selectedConditions.getConditions().empty())
        return showNotice ("请添加选股条件"_s);
    auto box = std::make_unique<CCombinNameSetBox>();
    box->onResult = [self = SafePointer (this)] (bool confirmed, const juce::String& name)
    {
        if (confirmed && self != nullptr)
            self->onCombinationNameEntered (name);
    };
    nameBox = CFixDockCallOutBox::launch (std::move (box), { .target = saveButton.getScreenBounds(), .placement = CallOut::aboveFromLeft,
                                                             .fill = findColour (skin::selection::dialog),
                                                             .outline = findColour (skin::selection::dialogOutline), .inset = 16 });
}

// The user can save several conditions together, as a combination with a name. Returns true if he can't use this name,
// because a condition or a group of conditions that comes with the program has it.
bool CBasicSelectStock::isSystemName (const juce::String& name) const
{
    // This is the name of the group with the user's combinations.
    if (name == combinationGroup)
        return true;

    // A key is a name with a number in front, as in "2#盈利", which only puts the names in order.
    const auto hasThisName = [&] (const juce::String& key) { return withoutOrderNumber (key) == name; };
    for (const auto& [groupKey, conditions] : conditionTree.getGroups())
    {
        const bool isGroupOfUser = CConditionStock::isCombinationGroup (groupKey);
        if (! isGroupOfUser && (hasThisName (groupKey) || std::ranges::any_of (std::views::keys (conditions), hasThisName)))
            return true;
    }
    return false;
}

std::vector<select_stock_combine_condition> CBasicSelectStock::getOwnCombinations() const
{
    std::vector<select_stock_combine_condition> combinations;
    for (const auto& [groupKey, entries] : conditionTree.getGroups())
        if (CConditionStock::isCombinationGroup (groupKey))
            for (const auto& [key, combination] : entries)
                combinations.push_back (combination);
    return combinations;
}

bool CBasicSelectStock::isNameInUse (const juce::String& name) const
{
    return std::ranges::any_of (getOwnCombinations(), [&] (const auto& own) { return withoutOrderNumber (own.name) == name; });
}

// Is there a combination of the user with the same conditions, perhaps under another name?
bool CBasicSelectStock::isStored (const select_stock_combine_condition& combination) const
{
    return std::ranges::any_of (getOwnCombinations(), [&] (const auto& own) { return own.hasSameConditions (combination); });
}

// Saves the selected conditions as a combination, unless there is one with the same conditions.
void CBasicSelectStock::onCombinationNameEntered (const juce::String& name)
{
    if (isSystemName (name))
        return showInfoTip ("与系统组合重名！"_s);
    select_stock_combine_condition combination;
    for (const auto& condition : selectedConditions.getConditions())
        combination.addCondition (condition);
    if (isStored (combination))
    {
        showNotice ("保持组合中已存在所选条件"_s);
        return closeBox (nameBox);
    }

    const SafePointer self (this);
    if (isNameInUse (name) && ! askToConfirm ("名称已存在，需要替换吗？"_s))
        return;
    if (self == nullptr)                                 // the page was closed while the question was open
        return;
    if (storeCombination (combination, name))
        closeBox (nameBox);
    else
        showInfoTip ("保存失败"_s);
}

// The key under which a combination is stored, such as "3#高增长". A new combination gets the next number, and one that is replaced keeps its key.
juce::String CBasicSelectStock::getKeyFor (const juce::String& name) const
{
    int lastNumber = -1;
    for (const auto& own : getOwnCombinations())
    {
        if (withoutOrderNumber (own.name) == name)
            return own.name;
        lastNumber = std::max (lastNumber, getOrderNumber (own.name));
    }
    return juce::String (lastNumber + 1) + "#" + name;
}

// The user can save combinations of conditions, which form a group of their own. Returns the key of this group, such as
// "5#组合条件". The number in front puts the groups in order.
juce::String CBasicSelectStock::getKeyOfOwnGroup() const
{
    // Each combination has the key of its group in `parentName`, so any of them can tell the key.
    const auto ownCombinations = getOwnCombinations();
    if (! ownCombinations.empty())
        return ownCombinations.back().parentName;

    // The user has no combinations yet. Their group will be the last one, so it gets the next number.
    int lastNumber = -1;
    for (const auto& groupKey : std::views::keys (conditionTree.getGroups()))
        lastNumber = std::max (lastNumber, getOrderNumber (groupKey));
    return juce::String (lastNumber + 1) + "#" + combinationGroup;
}

// Stores a combination under the name that the user has typed, and marks it in the tree.
bool CBasicSelectStock::storeCombination (select_stock_combine_condition combination, const juce::String& name)
{
    combination.parentName = getKeyOfOwnGroup();
    combination.name = getKeyFor (name);
    const bool isSaved = conditionStore.save (combination);
    if (isSaved)
        conditionTree.showCombinations (combination.name);
    return isSaved;
}

void CBasicSelectStock::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    g.setColour (findColour (skin::window::separator));
    g.fillRect (0, getHeight() - footerHeight, getWidth(), 1);
}

void CBasicSelectStock::lookAndFeelChanged()
{
    for (auto* link : { &saveButton, &clearButton })
        link->setColour (juce::HyperlinkButton::textColourId, findColour (skin::selection::text));
}

void CBasicSelectStock::resized()
{
    constexpr double rangeHeight = 1.0 / 3.4, treeWidth = 0.28;          // as parts of the whole
    auto area = getLocalBounds();
    placeButtons (area.removeFromBottom (footerHeight));
    rangePanel.setBounds (area.removeFromTop (juce::roundToInt (area.getHeight() * rangeHeight)));
    conditionTree.setBounds (area.removeFromLeft (juce::roundToInt (getWidth() * treeWidth)));
    selectedConditions.setBounds (area);
}

// Places two links at the right, and below them a button in the middle.
void CBasicSelectStock::placeButtons (juce::Rectangle<int> footer)
{
    constexpr int linkWidth = 80, linkHeight = 24, linkGap = 40, rightMargin = 16, gapAbove = 12, gapBelow = 6;
    footer.removeFromTop (gapAbove);
    auto links = footer.removeFromTop (linkHeight);
    footer.removeFromTop (gapBelow);
    links.removeFromRight (rightMargin);
    clearButton.setBounds (links.removeFromRight (linkWidth));
    links.removeFromRight (linkGap);
    saveButton.setBounds (links.removeFromRight (linkWidth));
    executeButton.setBounds (footer.withSizeKeepingCentre (100, 40));
}
