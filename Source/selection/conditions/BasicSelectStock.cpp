#include "selection/conditions/BasicSelectStock.h"

#include "QZ_Common/Json.h"
#include "selection/InfoTip.h"
#include "selection/conditions/ChooserData.h"
#include "selection/conditions/ParameterBox.h"
#include "shell/framework/ComponentMgr.h"
#include "widgets/Bubble.h"
#include "widgets/SkinColourIds.h"

namespace
{
const auto resultPanel = "SelectStockResult"_s;
constexpr int footerHeight = 96;
}

CBasicSelectStock::CBasicSelectStock (const PanelContext& context) : CBasicSelectStock (context, combine_condition_mgr::getInstance()) {}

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

    data.onSelectResult = [this] { sendResult (false); };
    data.onFailure = [this] { sendResult (true); };
    restorePageState (getStateToRestore()["Panels"][juce::Identifier (getComponentName())]);
}

CBasicSelectStock::~CBasicSelectStock() { closeNameBox(); }

//======================================================================================================================
// The page is found as it was left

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

void CBasicSelectStock::restorePageState (const juce::var& state)
{
    if (! state["condition"].isObject())                 // opened anew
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
        postToSelf (ComponentCommand (HubCommand::runSelection));                // once the result list is there, too
}

// Watch lists, and with them the result, are those of the new user.
void CBasicSelectStock::onLoginChanged()
{
    if (std::ranges::all_of (range.getRanges(), isLibraryBlock))
        return;
    range.dropUnknown();
    if (range.getRanges().empty())
        range.chooseAllShares();
    if (! selected.getConditions().empty())
        executeSelection();
}

//======================================================================================================================
// The run

void CBasicSelectStock::commandArrived (const ComponentCommand& command)
{
    if (command.getFunctionNo() == HubCommand::runSelection)
        executeSelection (true);
}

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

void CBasicSelectStock::executeSelection (bool comesBack)
{
    CComponentMgr::getInstance()->postToComponent (ComponentCommand (HubCommand::selectionStarted).from (getComponentName())
                                                       .to (resultPanel).set ("comesBack", comesBack));
    data.runFilter (resolveRange (range.getRanges()), makeFilterText (selected.getConditions(), selected.isAllSatisfy()), selected.isIncludeST());
}

void CBasicSelectStock::sendResult (bool failed)
{
    auto command = ComponentCommand (HubCommand::selectionEnded).from (getComponentName()).to (resultPanel);
    if (failed)
    {
        CComponentMgr::getInstance()->postToComponent (command.set ("failed", true));
        return;
    }
    juce::Array<juce::var> codes;
    for (const auto& code : data.getResult())
        codes.add (juce::String (code));
    CComponentMgr::getInstance()->postToComponent (command.set ("codes", codes));
}

void CBasicSelectStock::onClearSelectedClicked()
{
    const SafePointer alive (this);
    if (! selected.getConditions().empty() && showInfoTip ("清空所有选股条件？"_s, true) == dialogOk && alive != nullptr)
        selected.clear();
}

void CBasicSelectStock::showNotice (const juce::String& text)
{
    const auto* page = getParentComponent() != nullptr ? getParentComponent()->getParentComponent() : nullptr;
    showBubbleOver (page != nullptr ? *page : *this, text);
}

//======================================================================================================================
// Saving the chosen conditions under a name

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

bool CBasicSelectStock::isSystemName (const juce::String& name) const
{
    const auto isNamed = [&] (const auto& entry) { return getKeyText (entry.first) == name; };
    return name == combinationGroup || std::ranges::any_of (tree.getGroups(), [&] (const auto& group)
    {
        return ! CConditionStock::isCombinationGroup (group.first) && (isNamed (group) || std::ranges::any_of (group.second, isNamed));
    });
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
    return std::ranges::any_of (getOwnCombinations(), [&] (const auto& own) { return getKeyText (own.name) == name; });
}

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

// The key of the combination with this name, which is replaced, or a new one after the last.
juce::String CBasicSelectStock::getKeyFor (const juce::String& name) const
{
    int lastNumber = -1;
    for (const auto& own : getOwnCombinations())
    {
        if (getKeyText (own.name) == name)
            return own.name;
        lastNumber = std::max (lastNumber, getKeyNumber (own.name));
    }
    return juce::String (lastNumber + 1) + "#" + name;
}

bool CBasicSelectStock::storeCombination (select_stock_combine_condition combination, const juce::String& name)
{
    int lastGroup = -1;
    for (const auto& [groupKey, entries] : tree.getGroups())
    {
        lastGroup = std::max (lastGroup, getKeyNumber (groupKey));
        if (CConditionStock::isCombinationGroup (groupKey))
            combination.parentName = groupKey;
    }
    if (combination.parentName.isEmpty())
        combination.parentName = juce::String (lastGroup + 1) + "#" + combinationGroup;
    combination.name = getKeyFor (name);
    if (! store.save (combination))
        return false;
    tree.showStored (combination.name);
    return true;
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
