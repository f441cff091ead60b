#include "selection/StrategyFrame.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UsageRecords.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int sidebarWidth = 120, entryHeight = 36;
const char* const advertPage = "advert_page";
}

// A page with a sidebar, whose entries open sub-pages such as strategies and rankings.
TeacherSelector::TeacherSelector (const PanelContext& context, const juce::String& itsTitle)
    : BaseComponent (context), title (itsTitle)
{
    addAndMakeVisible (page);
}

// The usage records learn that the user has left the sub-page, and which share he looked at last.
TeacherSelector::~TeacherSelector()
{
    auto* usageRecords = UsageRecords::getInstance();
    if (usageRecords != nullptr && shownEntryId.isNotEmpty())
    {
        usageRecords->recordStockOnShow ({ getStockCode(), getStockName() });
        usageRecords->leaveAllPages();
    }
}

// If the user was on this page before, its sub-pages get back the state that they had then. The state of the last one is kept apart.
void TeacherSelector::restoreSubPageStates (const juce::var& pageState)
{
    if (auto* pages = pageState["pages"].getDynamicObject())
        for (const auto& [entryId, state] : pages->getProperties())
            subPageStates[entryId.toString()] = state;
    const auto stateOfLastSubPage = pageState["pageInfo"];
    if (! stateOfLastSubPage.isVoid())
        subPageStates[pageState["curPageId"].toString()] = stateOfLastSubPage;
}

// Makes the sidebar, which opens its first sub-page, or the one that the user left open when he was here before.
void TeacherSelector::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    if (! settings["siderBar"].isObject())
        return;

    const auto stateToRestore = getStateToRestore();
    restoreSubPageStates (stateToRestore);
    const auto entries = settings["siderBar"].clone();
    const int lastEntry = readInt (stateToRestore, "curPageType", -1);
    const bool wasHereBefore = lastEntry >= 0;
    if (wasHereBefore)
    {
        entries.getDynamicObject()->setProperty ("current", lastEntry);
        isChosenByUser = true;
    }

    sidebar = std::make_unique<CSideBarComponentHorizontal> (PanelContext { .componentName = "siderBar", .groupName = title });
    sidebar->entryHeight = entryHeight;
    sidebar->onItemSelected = [this] (const juce::String& subPage, const juce::String& entryId) { return entryChosen (subPage, entryId); };
    sidebar->hasShownPageFailed = [this] { return page.hasFailed(); };
    addAndMakeVisible (*sidebar);
    sidebar->applyLayoutParams (entries);                // opens the first sub-page
    if (sidebar->getSelectedIndex() < 0)                 // the user has lost the right to the sub-page that he left open
        sidebar->refreshSelection();
    isChosenByUser = true;                               // from now on, only the user opens sub-pages
    resized();
}

// Keeps the state of the sub-page on show for when the user comes back to it, and tells the usage records that he leaves it.
void TeacherSelector::leaveSubPage()
{
    const auto state = page.getContent().getPageState();
    if (! state.isVoid())
        subPageStates[shownEntryId] = state;
    auto& usageRecords = *UsageRecords::getInstance();
    usageRecords.recordStockOnShow ({ getStockCode(), getStockName() });
    usageRecords.leavePage();
}

// An entry of the sidebar was chosen: shows its sub-page. A user without the right to it sees an advert or a notice in its place.
bool TeacherSelector::entryChosen (const juce::String& subPage, const juce::String& entryId)
{
    constexpr bool isChoiceAccepted = true;
    const auto entryTitle = sidebar->getSelectedTitle();
    if (shownEntryId.isNotEmpty())
        leaveSubPage();
    UsageRecords::getInstance()->enterPage (entryTitle);
    shownEntryId = entryId;

    const auto& rights = *Function_Mgr::getInstance();
    if (rights.checkPermission (entryId) == FunctionRight::notUsable)
    {
        const auto function = rights.getFunction (entryId);
        const bool hasAdvert = function.clickAction == ClickAction::address;
        loadSubPage (hasAdvert ? advertPage : "no_permission", {}, hasAdvert ? function.addressOrPhone : juce::String());
        return isChoiceAccepted;
    }

    auto state = subPageStates[entryId];
    const bool isFirstVisit = state.isVoid();
    if (isFirstVisit)
        state = makeObject ({ { "switch", isChosenByUser } });                   // the sub-page may open differently if it came up by itself
    loadSubPage (subPage, state);
    return isChoiceAccepted;
}

// Shows a page beside the sidebar. In web addresses, "#switch#" becomes 1 if the user has chosen the page himself. An advert has its own address.
void TeacherSelector::loadSubPage (const juce::String& name, const juce::var& state, const juce::String& advertAddress)
{
    if (name.isEmpty())
        return;
    const auto changeAddress = [advertAddress, byUser = isChosenByUser] (juce::String& address)
    {
        address = advertAddress.isNotEmpty() ? advertAddress : address.replace ("#switch#", byUser ? "1" : "0");
    };
    page.showPage ({ .name = name + ".json", .groupName = getGroupName(), .entryTitle = sidebar->getSelectedTitle(),
                     .extend = state, .urlFilter = changeAddress });
}

// Commands from other panels are for the sidebar and the sub-page, too.
void TeacherSelector::handleMessage (const juce::Message& message)
{
    BaseComponent::handleMessage (message);
    const bool isCommand = commandValid;                 // the call above has found out
    if (! isCommand)
        return;
    for (auto* panel : { static_cast<BaseComponent*> (sidebar.get()), getMainInnerPanel() })
        if (panel != nullptr)
            panel->handleMessage (message);
}

// Which sub-page is open, and the state of each that the user has opened.
juce::var TeacherSelector::getPageState() const
{
    juce::NamedValueSet pages;
    for (const auto& [entryId, state] : subPageStates)
        pages.set (entryId, state);
    return makeObject ({ { "curPageType", sidebar != nullptr ? sidebar->getSelectedIndex() : -1 },
                         { "curPageId", sidebar != nullptr ? sidebar->getSelectedId() : juce::String() },
                         { "pageInfo", page.getContent().getPageState() }, { "pages", makeObject (pages) } });
}

// Escape leads back to the sub-page that was open before, if there was one. All other keys are for the sub-page on show.
bool TeacherSelector::keyPressed (const juce::KeyPress& key)
{
    const bool hasGoneBack = key == juce::KeyPress::escapeKey && sidebar != nullptr && sidebar->goBack();
    return hasGoneBack || page.getContent().dispatchToActive (key);
}

void TeacherSelector::setVisible (bool shouldBeVisible)
{
    BaseComponent::setVisible (shouldBeVisible);
    page.setVisible (shouldBeVisible);
}

void TeacherSelector::resized()
{
    auto area = getLocalBounds();
    if (sidebar != nullptr)
    {
        sidebar->setBounds (area.removeFromLeft (sidebarWidth));
        area.removeFromLeft (1);
    }
    page.setBounds (area);
}

void TeacherSelector::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::pageGaps)); }
