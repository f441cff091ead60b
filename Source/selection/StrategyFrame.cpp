#include "selection/StrategyFrame.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UsageRecords.h"
#include "widgets/SkinColourIds.h"

static constexpr int sidebarWidth = 120, entryHeight = 36;
static constexpr const char* sidebarName = "siderBar";

// A page with a sidebar, whose entries open sub-pages such as strategies and rankings.
TeacherSelector::TeacherSelector (const PanelContext& context, const juce::String& itsTitle)
    : BaseComponent (context), title (itsTitle)
{
    addAndMakeVisible (page);
}

// The user leaves this page. Tells the usage records, which note how long he was here and which share he saw last.
TeacherSelector::~TeacherSelector()
{
    // When the program ends, the usage records may be gone before this page.
    auto* usageRecords = UsageRecords::getInstance();
    if (usageRecords == nullptr)
        return;

    // The user's visit is only recorded once a sub-page has opened.
    const bool wasSubPageOpened = shownEntryId.isNotEmpty();
    if (! wasSubPageOpened)
        return;
    usageRecords->recordStockOnShow ({ getStockCode(), getStockName() });
    usageRecords->endAllVisits();
}

// Reads how the user left each sub-page, so that it opens in the same state. The one that he saw last is stored apart from the others.
void TeacherSelector::restoreSubPageStates (const juce::var& pageState)
{
    if (auto* states = pageState["pages"].getDynamicObject())
        for (const auto& [entryId, state] : states->getProperties())
            subPageStates[entryId.toString()] = state;
    const auto lastSubPage = pageState["curPageId"].toString();
    const auto stateOfLastSubPage = pageState["pageInfo"];
    if (! stateOfLastSubPage.isVoid())
        subPageStates[lastSubPage] = stateOfLastSubPage;
}

// Creates the sidebar, and opens the sub-page that the user saw last.
void TeacherSelector::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    const auto sidebarSettings = settings[sidebarName];
    if (! sidebarSettings.isObject())
        return;
    const auto lastVisit = getStateToRestore();
    restoreSubPageStates (lastVisit);
    createSidebar();
    openLastSubPage (sidebarSettings, readInt (lastVisit, "curPageType", -1));
    resized();
}

// Creates the sidebar. A click on its selected entry loads the sub-page again if that has failed before.
void TeacherSelector::createSidebar()
{
    sidebar = std::make_unique<CSideBarComponentHorizontal> (PanelContext { .componentName = sidebarName, .pageTitle = title });
    sidebar->entryHeight = entryHeight;
    constexpr bool staysSelected = true;
    sidebar->onItemSelected = [this] (const auto& subPage, const auto& entryId) { entryChosen (subPage, entryId); return staysSelected; };
    sidebar->askWhetherPageFailed = [this] { return page.hasFailed(); };
    addAndMakeVisible (*sidebar);
}

// Fills the sidebar, whose entries open sub-pages, and opens the sub-page that the user saw on his last visit.
// `lastSubPage` is the number of its entry, or -1 on his first visit. Then, the sidebar chooses an entry.
void TeacherSelector::openLastSubPage (const juce::var& sidebarSettings, int lastSubPage)
{
    const auto settings = sidebarSettings.clone();

    // A sub-page from the web is told whether the user has chosen it himself. On his first visit, he hasn't.
    const bool isFirstVisit = lastSubPage < 0;
    isSubPageChosenByUser = ! isFirstVisit;
    if (! isFirstVisit)
        settings.getDynamicObject()->setProperty ("current", lastSubPage);

    // Opens the sub-page with the number "current", or the first one to which the user has a right, if that comes
    // later.
    sidebar->applyLayoutParams (settings);

    // If the sidebar has become shorter since the last visit, no entry may have the number "current".
    const bool isSubPageOpen = sidebar->getSelectedIndex() >= 0;
    if (! isSubPageOpen)
        openFirstSubPage();

    // From now on, sub-pages open because the user clicks their entries.
    isSubPageChosenByUser = true;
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

// An entry of the sidebar was chosen: shows its sub-page. Without the right to it, the user sees an advert or a notice.
void TeacherSelector::entryChosen (const juce::String& subPage, const juce::String& entryId)
{
    if (shownEntryId.isNotEmpty())
        leaveSubPage();
    shownEntryId = entryId;
    UsageRecords::getInstance()->enterPage (sidebar->getSelectedTitle());

    const auto& rights = *Function_Mgr::getInstance();
    const bool hasRight = rights.checkPermission (entryId) != FunctionRight::notUsable;
    if (hasRight)
        return loadSubPage (subPage, subPageStates[entryId]);

    // If the server has sent a web address for a function that the user can't use, it is that of an advert.
    const auto function = rights.getFunction (entryId);
    const bool hasAdvert = function.clickAction == ClickAction::address;
    if (hasAdvert)
        showAdvert (function.addressOrPhone);
    else
        loadSubPage ("no_permission", {});
}

// Shows a sub-page as the user left it. In the address of a web page, "#switch#" is replaced: by 1 if the user has chosen the page, else by 0.
void TeacherSelector::loadSubPage (const juce::String& name, const juce::var& state)
{
    const juce::String openedByUser = isSubPageChosenByUser ? "1" : "0";
    if (name.isNotEmpty())
        showPage (name, state, [openedByUser] (juce::String& address) { address = address.replace ("#switch#", openedByUser); });
}

void TeacherSelector::showAdvert (const juce::String& advertAddress)
{
    showPage ("advert_page", {}, [advertAddress] (juce::String& address) { if (advertAddress.isNotEmpty()) address = advertAddress; });
}

// Shows a page beside the sidebar. If it is a web page, `changeAddress` may change its address before it loads.
void TeacherSelector::showPage (const juce::String& name, const juce::var& state, const std::function<void (juce::String&)>& changeAddress)
{
    page.showPage ({ .fileName = name + ".json", .titleOfOuterPage = getPageTitle(), .chosenEntry = sidebar->getSelectedTitle(),
                     .openingOptions = state, .changeAddress = changeAddress });
}

// Passes the commands of other panels on to the sidebar, and to the panel in which the user works.
void TeacherSelector::handleMessage (const juce::Message& message)
{
    BaseComponent::handleMessage (message);              // sets commandValid to whether the message is a command
    if (! commandValid)
        return;
    if (sidebar != nullptr)
        sidebar->handleMessage (message);
    if (auto* activePanel = getMainInnerPanel())
        activePanel->handleMessage (message);
}

// Returns which sub-page is open, its state ("pageInfo"), and how the user left the sub-pages that he opened before ("pages").
juce::var TeacherSelector::getPageState() const
{
    if (sidebar == nullptr)
        return {};
    juce::NamedValueSet states;
    for (const auto& [entryId, state] : subPageStates)
        states.set (entryId, state);
    return makeObject ({ { "curPageType", sidebar->getSelectedIndex() }, { "curPageId", sidebar->getSelectedId() },
                         { "pageInfo", page.getContent().getPageState() }, { "pages", makeObject (states) } });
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
