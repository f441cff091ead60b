#include "selection/pools/TargetPage.h"

#include "QZ_Common/Json.h"
#include "constants/Tables.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int stripHeight = 50, buttonWidth = 100, buttonHeight = 34, buttonGap = 10, radioGroup = 10000;

struct TargetPool { int type, picture; Pool pool; };      // type: a sharePools::StrategyPool
constexpr TargetPool pools[] =
{
    { 6, 119, Pool::basic }, { 4, 123, Pool::whiteHorse }, { 3, 122, Pool::research },
    { 5, 121, Pool::forecast }, { 7, 120, Pool::combined }
};
}

TeacherTarget::TeacherTarget (const PanelContext& context) : BaseComponent (context)
{
    for (const auto& target : pools)
    {
        auto& button = *buttons.emplace_back (std::make_unique<CImageButton>());
        button.setClickingTogglesState (true);
        button.setRadioGroupId (radioGroup, juce::dontSendNotification);
        button.onClick = [this, type = target.type] { showPool (type); };
        addAndMakeVisible (button);
    }
    addAndMakeVisible (introduction);
    TeacherTarget::lookAndFeelChanged();
}

void TeacherTarget::lookAndFeelChanged()
{
    for (size_t i = 0; i < buttons.size(); ++i)
        if (const auto images = findPictures (pools[i].picture); images.size() >= 2)
            buttons[i]->setImages (images[0], images[1]);
}

// Shows the pool that was on when the page was left; each pool keeps the conditions that the user had chosen for it.
void TeacherTarget::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);

    const auto pageState = getStateToRestore();
    for (const auto& poolState : readElements (pageState, "selFormula"))
        poolStates[readInt (poolState, "type")] = poolState;
    showPool (readInt (pageState, "curType"));
}

// The risk notice stands under the list of each pool, so the pools that are shown later get it.
void TeacherTarget::showWarmPrompt (std::function<void()>) { hasRiskNotice = true; }

// Remembers the conditions and the place in the list of the pool on show, for when the user comes back to this pool.
void TeacherTarget::rememberStateOfPool()
{
    if (! pool)
        return;
    auto state = pool->getPageState();
    state.getDynamicObject()->setProperty ("type", shownType);
    poolStates[shownType] = state;
}

juce::var TeacherTarget::getPageState() const
{
    const_cast<TeacherTarget*> (this)->rememberStateOfPool();
    juce::Array<juce::var> all;
    for (const auto& [type, state] : poolStates)
        all.add (state);
    return makeObject ({ { "curType", shownType }, { "selFormula", all } });
}

// Shows the pool of a strategy in place of the former one; the first pool if the type is unknown, as on a new page.
void TeacherTarget::showPool (int type)
{
    const auto* target = findRow (pools, &TargetPool::type, type);
    if (target == nullptr)
        target = &pools[0];
    if (target->type == shownType)
        return;

    rememberStateOfPool();
    shownType = target->type;
    buttons[static_cast<size_t> (target - pools)]->setToggleState (true, juce::dontSendNotification);

    pool.show ({ .componentName = getComponentName() + "Pool", .groupName = getGroupName(),
                 .pageParams = [state = poolStates[shownType]] { return state; } },
               makeObject ({ { "WarmPrompt", hasRiskNotice } }), [target] (const PanelContext& context)
    {
        return std::make_unique<PoolPage> (context, findPoolStyle (target->pool));
    });
    resized();
}

void TeacherTarget::resized()
{
    auto area = getLocalBounds();
    auto strip = area.removeFromTop (stripHeight);
    introduction.placeIn (strip);
    for (auto& button : buttons)
    {
        strip.removeFromLeft (buttonGap);
        button->setBounds (strip.removeFromLeft (buttonWidth).withSizeKeepingCentre (buttonWidth, buttonHeight));
    }
    area.removeFromTop (1);
    pool.setBounds (area);
}

void TeacherTarget::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::pageGaps));
    g.setColour (findColour (skin::window::background));
    g.fillRect (getLocalBounds().withHeight (stripHeight));
}
