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

TeacherSelector::TeacherSelector (const PanelContext& context, const juce::String& itsTitle)
    : BaseComponent (context), title (itsTitle)
{
    addAndMakeVisible (page);
}

TeacherSelector::~TeacherSelector()
{
    if (auto* records = QZBuriedMgr::getInstance(); records != nullptr && shownEntry.isNotEmpty())
    {
        records->setStockInfo ({ getStockCode(), getStockName() });
        records->leaveAllPages();
    }
}

void TeacherSelector::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    if (! settings["siderBar"].isObject())
        return;

    const auto kept = getStateToRestore();
    if (auto* pages = kept["pages"].getDynamicObject())
        for (const auto& [id, state] : pages->getProperties())
            states[id.toString()] = state;
    if (const auto state = kept["pageInfo"]; ! state.isVoid())
        states[kept["curPageId"].toString()] = state;

    // The entry that was on is opened at once.
    const auto entries = settings["siderBar"].clone();
    if (const int keptEntry = readInt (kept, "curPageType", -1); keptEntry >= 0)
    {
        entries.getDynamicObject()->setProperty ("current", keptEntry);
        chosenByUser = true;
    }

    sidebar = std::make_unique<CSideBarComponentHorizontal> (PanelContext { .componentName = "siderBar", .groupName = title });
    sidebar->entryHeight = entryHeight;
    sidebar->onItemSelected = [this] (const juce::String& function, const juce::String& id) { return entryChosen (function, id); };
    sidebar->hasShownPageFailed = [this] { return page.hasFailed(); };
    addAndMakeVisible (*sidebar);
    sidebar->applyLayoutParams (entries);                // chooses an entry
    if (sidebar->getSelectedIndex() < 0)
        sidebar->refreshSelection();                     // the user has lost the right to the kept entry
    chosenByUser = true;
    resized();
}

bool TeacherSelector::entryChosen (const juce::String& function, const juce::String& id)
{
    const auto entryTitle = sidebar->getSelectedTitle();
    auto& records = *QZBuriedMgr::getInstance();
    if (shownEntry.isNotEmpty())
    {
        if (const auto state = page.getContent().getPageState(); ! state.isVoid())
            states[shownEntry] = state;
        records.setStockInfo ({ getStockCode(), getStockName() });
        records.leavePage();
    }
    records.enterPage (entryTitle);
    shownEntry = id;

    const auto& rights = *Function_Mgr::getInstance();
    if (rights.checkPermission (id) == FunctionRight::notUsable)
    {
        const auto record = rights.getFunction (id);
        const bool hasAdvert = record.clickAction == ClickAction::address;
        loadSubPage (hasAdvert ? advertPage : "no_permission", {}, hasAdvert ? record.clickText : juce::String());
        return true;
    }

    auto state = states[id];
    if (state.isVoid())
        state = makeObject ({ { "switch", chosenByUser } });
    loadSubPage (function, state);
    return true;
}

void TeacherSelector::loadSubPage (const juce::String& name, const juce::var& state, const juce::String& advertAddress)
{
    if (name.isEmpty())
        return;
    page.showPage ({ .name = name + ".json", .groupName = getGroupName(), .entryTitle = sidebar->getSelectedTitle(),
                     .extend = state, .urlFilter = [advertAddress, byUser = chosenByUser] (juce::String& url)
    {
        url = advertAddress.isNotEmpty() ? advertAddress : url.replace ("#switch#", byUser ? "1" : "0");
    } });
}

void TeacherSelector::handleMessage (const juce::Message& message)
{
    BaseComponent::handleMessage (message);
    if (! commandValid)
        return;
    for (auto* panel : { static_cast<BaseComponent*> (sidebar.get()), getMainInnerPanel() })
        if (panel != nullptr)
            panel->handleMessage (message);
}

juce::var TeacherSelector::getPageState() const
{
    juce::NamedValueSet pages;
    for (const auto& [id, state] : states)
        pages.set (id, state);
    return makeObject ({ { "curPageType", sidebar != nullptr ? sidebar->getSelectedIndex() : -1 },
                         { "curPageId", sidebar != nullptr ? sidebar->getSelectedId() : juce::String() },
                         { "pageInfo", page.getContent().getPageState() }, { "pages", makeObject (pages) } });
}

bool TeacherSelector::keyPressed (const juce::KeyPress& key)
{
    return (key == juce::KeyPress::escapeKey && sidebar != nullptr && sidebar->goBack()) || page.getContent().dispatchToActive (key);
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
