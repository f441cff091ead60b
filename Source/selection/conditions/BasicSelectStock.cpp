#include "selection/conditions/BasicSelectStock.h"

#include <ranges>

#include "QZ_Common/Json.h"
#include "selection/InfoTip.h"
#include "selection/conditions/ChooserData.h"
#include "selection/conditions/ParameterBox.h"
#include "shell/framework/ComponentMgr.h"
#include "widgets/Bubble.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int footerHeight = 96;
}

CBasicSelectStock::CBasicSelectStock (const PanelContext& context) : CBasicSelectStock (context, combine_condition_mgr::getInstance()) {}

// The panel 基本面选股: the user chooses a range of shares and conditions, and runs the selection. A list beside this panel shows the shares found.
CBasicSelectStock::CBasicSelectStock (const PanelContext& context, combine_condition_mgr& conditionStore)
    : BaseComponent (context), store (conditionStore), tree (conditionStore)
{
    for (auto* panel : std::initializer_list<juce::Component*> { &range, &tree, &selected, &saveButton, &clearButton, &executeButton })
        addAndMakeVisible (panel);
    tree.onConditionChosen = [this] (const st_condition& condition) { selected.addOrReplace (condition); };
    tree.onCombinationChosen = [this] (const select_stock_combine_condition& combination) { selected.addList (combination.conditions); };

    saveButton.onClick = [this] { onSaveCombinationClicked(); };
    clearButton.onClick = [this] { onClearSelectedClicked(); };
    executeButton.onClick = [this] { onExecuteClicked(); };
    executeButton.styleAsAction();
    CBasicSelectStock::lookAndFeelChanged();

    data.onSelectResult = [this] { sendResult(); };
    data.onFailure = [this] { sendToResultList (ComponentCommand (HubCommand::selectionEnded).set ("failed", true)); };
    restorePageState (getStateToRestore()["Panels"][juce::Identifier (getComponentName())]);     // the page keeps the states of all its panels
}

CBasicSelectStock::~CBasicSelectStock() { closeNameBox(); }

//======================================================================================================================
// The page is found as it was left

// Range, conditions and options, and the entry that is marked in the tree: kept for when the user comes back to the page.
juce::var CBasicSelectStock::getPageState() const
{
    juce::Array<juce::var> ranges, conditions;
    for (const auto& block : range.getRanges())
        ranges.add (makeObject ({ { "code", juce::String (block.id) }, { "name", juce::String (block.name) } }));
    for (const auto& condition : selected.getConditions())
        conditions.add (conditionToJson (condition));

    const auto marked = tree.getSelection();
    const auto position = makeObject ({ { "conditionName", marked.text }, { "isOpen", marked.isOpen },
                                        { "conditionParentName", marked.parentText } });
    return makeObject ({ { "range", ranges }, { "condition", position }, { "isAllSatisfy", selected.isAllSatisfy() },
                         { "isIncludeST", selected.isIncludeST() }, { "conditionSel", conditions } });
}

// Shows range and conditions as the user left them, and repeats the selection.
void CBasicSelectStock::restorePageState (const juce::var& state)
{
    const bool wasHereBefore = state["condition"].isObject();
    if (! wasHereBefore)
        return;

    std::vector<v1::stBlock> ranges;
    for (const auto& item : readElements (state, "range"))
        if (const auto block = findRange (readText (item, "code"), readText (item, "name")); isKnownRange (block))
            ranges.push_back (block);
    if (! ranges.empty())
        range.setRanges (std::move (ranges));

    const auto position = state["condition"];
    tree.restoreSelection ({ readText (position, "conditionParentName"), readBool (position, "isOpen"), readText (position, "conditionName") });
    selected.setOptions (readBool (state, "isIncludeST"), readBool (state, "isAllSatisfy", true));
    for (const auto& item : readElements (state, "conditionSel"))
        selected.addOrReplace (conditionFromJson (item));
    if (! selected.getConditions().empty())
        postCommand (ComponentCommand (HubCommand::runSelection));               // later: the list that shows the result isn't there yet
}

// Another user has logged in. If the selection looks through watch lists of the former user, they go, and it is repeated.
void CBasicSelectStock::onLoginChanged()
{
    const bool containsWatchLists = ! std::ranges::all_of (range.getRanges(), isLibraryBlock);
    if (! containsWatchLists)
        return;
    range.dropUnknown();
    if (range.getRanges().empty())
        range.chooseAllShares();
    if (! selected.getConditions().empty())
        executeSelection();
}

//======================================================================================================================
// The run

// When the user comes back to this page, it sends this command to itself, and repeats its last selection.
void CBasicSelectStock::commandArrived (const ComponentCommand& command)
{
    constexpr bool isPageReopened = true;
    if (command.is (HubCommand::runSelection))
        executeSelection (isPageReopened);
}

// 执行选股 was clicked.
void CBasicSelectStock::onExecuteClicked()
{
    range.dropUnknown();
    if (selected.getConditions().empty())
        showNotice ("请添加选股条件"_s);
    else if (range.getRanges().empty())
        showNotice ("请添加选股范围"_s);
    else
        executeSelection();
}

// Asks the exchange for the shares that fulfil the conditions. When the user comes back to the page, their list looks as he left it.
void CBasicSelectStock::executeSelection (bool isPageReopened)
{
    sendToResultList (ComponentCommand (HubCommand::selectionStarted).set ("isPageReopened", isPageReopened));
    data.runFilter (resolveRange (range.getRanges()), makeFilterText (selected.getConditions(), selected.isAllSatisfy()), selected.isIncludeST());
}

// The exchange has found the shares: the list beside this panel gets their codes.
void CBasicSelectStock::sendResult()
{
    juce::Array<juce::var> codes;
    for (const auto& code : data.getResult())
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
    const SafePointer alive (this);
    if (! selected.getConditions().empty() && showInfoTip ("清空所有选股条件？"_s, true) == dialogOk && alive != nullptr)
        selected.clear();
}

// The notice stands in the middle of the whole page, which has this panel in a frame.
void CBasicSelectStock::showNotice (const juce::String& text)
{
    const auto* frame = getParentComponent();
    const auto* page = frame != nullptr ? frame->getParentComponent() : nullptr;
    showBubbleOver (page != nullptr ? *page : *this, text);
}

//======================================================================================================================
// Saving the chosen conditions under a name

// 保存组合: asks for a name in a small box beside the link.
void CBasicSelectStock::onSaveCombinationClicked()
{
    if (selected.getConditions().empty())
        return showNotice ("请添加选股条件"_s);

    auto box = std::make_unique<CCombinNameSetBox>();
    box->onResult = [self = SafePointer (this)] (bool confirmed, const juce::String& name)
    {
        if (self == nullptr)
            return;
        if (confirmed)
            self->onCombinationNameEntered (name);
        else
            self->closeNameBox();
    };
    nameBox = CFixDockCallOutBox::launch (std::move (box), { .target = saveButton.getScreenBounds(), .placement = CallOut::aboveFromLeft,
                                                             .fill = findColour (skin::selection::dialog),
                                                            .outline = findColour (skin::selection::dialogOutline), .inset = 16 });
}

void CBasicSelectStock::closeNameBox()
{
    if (nameBox != nullptr)
        nameBox->dismiss();
}

// The groups and conditions that come with the program: the user can't give their names to his combinations.
bool CBasicSelectStock::isSystemName (const juce::String& name) const
{
    if (name == combinationGroup)
        return true;
    const auto hasThisName = [&] (const juce::String& key) { return withoutOrderNumber (key) == name; };
    for (const auto& [groupKey, entries] : tree.getGroups())
    {
        const bool isOfUser = CConditionStock::isCombinationGroup (groupKey);
        if (! isOfUser && (hasThisName (groupKey) || std::ranges::any_of (std::views::keys (entries), hasThisName)))
            return true;
    }
    return false;
}

// The user's own combinations, without those of the program.
std::vector<select_stock_combine_condition> CBasicSelectStock::getOwnCombinations() const
{
    std::vector<select_stock_combine_condition> combinations;
    for (const auto& [groupKey, entries] : tree.getGroups())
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
    {
        showInfoTip ("与系统组合重名！"_s);
        return;
    }

    select_stock_combine_condition combination;
    for (const auto& condition : selected.getConditions())
        combination.addCondition (condition);
    if (isStored (combination))
    {
        showNotice ("保持组合中已存在所选条件"_s);
        return closeNameBox();
    }

    const SafePointer page (this);
    if (isNameInUse (name) && showInfoTip ("名称已存在，需要替换吗？"_s, true) != dialogOk)
        return;
    const bool wasClosedMeanwhile = page == nullptr;
    if (wasClosedMeanwhile)
        return;

    if (storeCombination (combination, name))
        closeNameBox();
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

// Stores a combination of the user, and marks it in the tree. All of his combinations are in one group, which is made for the first of them.
bool CBasicSelectStock::storeCombination (select_stock_combine_condition combination, const juce::String& name)
{
    int lastGroup = -1;
    for (const auto& [groupKey, entries] : tree.getGroups())
    {
        lastGroup = std::max (lastGroup, getOrderNumber (groupKey));
        if (CConditionStock::isCombinationGroup (groupKey))
            combination.parentName = groupKey;
    }
    if (combination.parentName.isEmpty())
        combination.parentName = juce::String (lastGroup + 1) + "#" + combinationGroup;
    combination.name = getKeyFor (name);
    const bool isSaved = store.save (combination);
    if (isSaved)
        tree.showStored (combination.name);
    return isSaved;
}

//======================================================================================================================
void CBasicSelectStock::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    g.setColour (findColour (skin::window::separator));
    g.fillRect (0, selected.getBottom(), getWidth(), 1);
}

void CBasicSelectStock::lookAndFeelChanged()
{
    for (auto* link : { &saveButton, &clearButton })
        link->setColour (juce::HyperlinkButton::textColourId, findColour (skin::selection::text));
}

void CBasicSelectStock::resized()
{
    constexpr double rangeShare = 1.0 / 3.4, treeShare = 0.28;
    auto area = getLocalBounds();
    auto footer = area.removeFromBottom (footerHeight);
    range.setBounds (area.removeFromTop (juce::roundToInt (area.getHeight() * rangeShare)));
    tree.setBounds (area.removeFromLeft (juce::roundToInt (getWidth() * treeShare)));
    selected.setBounds (area);

    auto links = footer.removeFromTop (42).withTrimmedTop (12).withHeight (24);
    links.removeFromRight (16);
    clearButton.setBounds (links.removeFromRight (80));
    links.removeFromRight (40);
    saveButton.setBounds (links.removeFromRight (80));
    executeButton.setBounds (footer.withSizeKeepingCentre (100, 40));
}
