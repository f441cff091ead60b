#include "selection/pools/TargetPage.h"

#include "QZ_Common/Json.h"
#include "constants/Tables.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int stripHeight = 50, buttonWidth = 100, buttonHeight = 34, buttonGap = 10, lineWidth = 1, radioGroup = 10000;

struct TargetPool { int type, buttonPicture; Pool name; };        // type: a sharePools::StrategyPool
constexpr TargetPool pools[] { { 6, 119, Pool::basic }, { 4, 123, Pool::whiteHorse }, { 3, 122, Pool::research },
                               { 5, 121, Pool::forecast }, { 7, 120, Pool::combined } };
}

// Offers a button for each pool: a list of shares that one strategy has chosen.
TeacherTarget::TeacherTarget (const PanelContext& context) : BaseComponent (context)
{
    for (const auto& pool : pools)
    {
        auto& button = *buttons.emplace_back (std::make_unique<CImageButton>());
        button.setClickingTogglesState (true);
        button.setRadioGroupId (radioGroup, juce::dontSendNotification);
        button.onClick = [this, type = pool.type] { showPool (type); };
        addAndMakeVisible (button);
    }
    addAndMakeVisible (introduction);
    lookAndFeelChanged();
}

// Each pool (a list of shares) has a button, which shows one picture while it is off, and another one while it is on.
void TeacherTarget::lookAndFeelChanged()
{
    for (size_t i = 0; i < buttons.size(); ++i)
        if (const auto images = findPictures (pools[i].buttonPicture); images.size() >= 2)
            buttons[i]->setImages (images[0], images[1]);
}

// Reads in which state the user left each pool (a list of shares), and shows the pool that he saw last. "type" is the number of a pool.
void TeacherTarget::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);

    const auto pageState = getStateToRestore();
    for (const auto& poolState : readElements (pageState, "selFormula"))
        formerStates[readInt (poolState, "type")] = poolState;
    showPool (readInt (pageState, "curType"));
}

// The notice on risks stands below the list of each pool. It comes with the next pool that is shown.
void TeacherTarget::showWarmPrompt (std::function<void()>) { hasRiskNotice = true; }

// The page shows one of several pools, which are lists of shares. Returns what is kept for the user's next visit: which
// pool is shown, and the state in which he left each of them.
juce::var TeacherTarget::getPageState() const
{
    auto states = formerStates;
    if (poolPanel)
        states[typeOfShownPool] = getStateOfShownPool();

    // Each state also contains the type of its pool.
    juce::Array<juce::var> statesOfPools;
    for (const auto& [type, state] : states)
        statesOfPools.add (state);
    return makeObject ({ { "curType", typeOfShownPool }, { "selFormula", statesOfPools } });
}

// The page shows one of several pools, which are lists of shares. Returns what is needed to open the shown pool again
// as the user leaves it now, such as the selected share. "type" is the number of the pool.
juce::var TeacherTarget::getStateOfShownPool() const
{
    auto state = poolPanel->getPageState();
    state.getDynamicObject()->setProperty ("type", typeOfShownPool);
    return state;
}

// The page shows one of several pools, which are lists of shares. Shows the pool with the number `type`, in the state
// in which the user left it.
void TeacherTarget::showPool (int type)
{
    // If there is no pool with this number, the first one is shown.
    const auto* knownPool = findRow (pools, &TargetPool::type, type);
    const auto& pool = knownPool != nullptr ? *knownPool : pools[0];
    if (pool.type == typeOfShownPool)
        return;

    // Keeps the state of the pool that was shown so far. When the page opens, no pool is shown yet.
    if (poolPanel)
        formerStates[typeOfShownPool] = getStateOfShownPool();

    // Each pool has a button. Only the button of the new pool is lit.
    typeOfShownPool = pool.type;
    for (size_t i = 0; i < buttons.size(); ++i)
        buttons[i]->setToggleState (pools[i].type == typeOfShownPool, juce::dontSendNotification);

    openPool (findPoolStyle (pool.name), formerStates[pool.type]);
    resized();
}

// Opens a pool, which is a list of shares, in the state in which the user left it.
void TeacherTarget::openPool (const PoolStyle& style, const juce::var& formerState)
{
    // Below the list, a notice may remind the user that investing is risky.
    const auto settings = makeObject ({ { "WarmPrompt", hasRiskNotice } });
    const auto makePage = [&style] (const PanelContext& context) { return std::make_unique<PoolPage> (context, style); };
    poolPanel.show ({ .componentName = getComponentName() + "Pool", .pageTitle = getPageTitle(), .stateToRestore = formerState }, settings, makePage);
}

// Places a strip with a button for each pool at the top, and below it the list of shares in the pool on show.
void TeacherTarget::resized()
{
    auto area = getLocalBounds();
    auto strip = area.removeFromTop (stripHeight);
    introduction.placeAtRightEndOf (strip);
    for (auto& button : buttons)
    {
        strip.removeFromLeft (buttonGap);
        button->setBounds (strip.removeFromLeft (buttonWidth).withSizeKeepingCentre (buttonWidth, buttonHeight));
    }

    area.removeFromTop (lineWidth);
    poolPanel.setBounds (area);
}

// Paints the strip behind the buttons at the top, and the narrow gap between the strip and the list of shares.
void TeacherTarget::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::pageGaps));
    g.setColour (findColour (skin::window::background));
    g.fillRect (getLocalBounds().withHeight (stripHeight));
}
