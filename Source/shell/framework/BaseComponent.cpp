#include "shell/framework/BaseComponent.h"

#include "QZ_Common/UsageRecords.h"
#include "shell/framework/BaseContent.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/InnerPanel.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

// In the main window, the keyboard belongs to a list or chart, or to the text field, tree or web page that was clicked.
namespace
{
bool isFieldOrTree (const juce::Component* component)
{
    return dynamic_cast<const juce::TextEditor*> (component) != nullptr || dynamic_cast<const juce::TreeView*> (component) != nullptr;
}

bool isUsedByMouseOnly (const juce::Component* component)
{
    return dynamic_cast<const juce::Button*> (component) != nullptr || dynamic_cast<const juce::ComboBox*> (component) != nullptr
        || dynamic_cast<const juce::Viewport*> (component) != nullptr;
}

bool isInWebPage (const juce::Component* component)
{
    const auto* panel = dynamic_cast<const BaseComponent*> (component);
    if (panel == nullptr && component != nullptr)
        panel = component->findParentComponentOfClass<BaseComponent>();
    return panel != nullptr && PanelFactory::kindOf (panel->getComponentName()) == "WebBrowser";
}

bool isListOrChartInSight (const juce::Component* component)
{
    return component->getWantsKeyboardFocus() && component->isEnabled() && component->isShowing()
        && ! isFieldOrTree (component) && ! isUsedByMouseOnly (component);
}

// Tells the toolkit which part of a panel gets the keyboard.
struct LeadsToListOrChart : juce::KeyboardFocusTraverser
{
    // When `parent`, a panel of the main window, gets the keyboard, the toolkit asks here which component in it takes
    // the keys. It is the first list or chart, or null. Buttons and text fields take them only after a click.
    juce::Component* getDefaultComponent (juce::Component* parent) override
    {
        // A panel may contain another one that gets its keys.
        auto* panel = dynamic_cast<BaseComponent*> (parent);
        auto* searched = panel != nullptr ? &panel->findPanelForKeyboard() : parent;

        // The searched component can itself be a list or chart, so it comes before those inside.
        auto candidates = getAllComponents (searched);
        candidates.insert (candidates.begin(), searched);
        const auto found = std::ranges::find_if (candidates, isListOrChartInSight);
        return found != candidates.end() ? *found : nullptr;
    }
};

// Whether a component keeps the keyboard after a click. Text fields, trees and web pages keep it only if the click was inside.
bool keepsKeyboard (const juce::Component& focused, const juce::Component& clicked)
{
    const bool wasClickInside = &clicked == &focused || focused.isParentOf (&clicked);
    if (isFieldOrTree (&focused) || isInWebPage (&focused))
        return wasClickInside;
    return ! isUsedByMouseOnly (&focused);
}

// Listens to the mouse in all panels, as the toolkit would leave the keyboard with whatever was clicked last.
struct ClicksMoveKeyboard : juce::MouseListener
{
    // A button under the mouse must not take the keyboard when it is clicked next.
    void mouseEnter (const juce::MouseEvent& event) override
    {
        if (isUsedByMouseOnly (event.eventComponent))
            event.eventComponent->setWantsKeyboardFocus (false);
    }

    // Called for each click in a panel of the main window. The list or chart in the clicked panel gets the keyboard, unless
    // the component that has the keyboard now keeps it.
    void mouseDown (const juce::MouseEvent& event) override
    {
        auto* clickedPanel = event.eventComponent->findParentComponentOfClass<BaseComponent>();
        const auto* focused = juce::Component::getCurrentlyFocusedComponent();
        if (clickedPanel == nullptr || focused == nullptr || keepsKeyboard (*focused, *event.eventComponent))
            return;

        // Without this, a button or field inside the clicked panel would keep the keyboard.
        juce::Component::unfocusAllComponents();

        // The panel hands the keyboard to its list or chart.
        clickedPanel->grabKeyboardFocus();
    }
} focusOnClickListener;
}

// The main window consists of panels, such as lists and charts. This is the base of all of them. A panel begins as the
// user left it last time, which `stateToRestore` describes.
BaseComponent::BaseComponent (const PanelContext& context) : componentName (context.componentName), groupName (context.pageTitle)
{
    setStateToRestore (context.stateToRestore);
    setOpaque (true);

    // After each click, this listener decides which part of the window gets the user's keys.
    constexpr bool alsoForClicksInside = true;
    addMouseListener (&focusOnClickListener, alsoForClicksInside);

    // The hub delivers commands from one panel to another. It finds the panels by their names.
    if (auto* hub = CComponentMgr::getInstance())
        hub->registerComponent (componentName, *this);
}

BaseComponent::~BaseComponent()
{
    if (auto* hub = CComponentMgr::getInstance())
        hub->unregisterComponent (componentName, *this);
}

void BaseComponent::subscribe (int commandNumber, const juce::String& sender) { subscriptions[commandNumber].insert (sender); }

bool BaseComponent::isSubscribed (int commandNumber, const juce::String& sender) const
{
    const auto senders = subscriptions.find (commandNumber);
    return senders != subscriptions.end() && senders->second.contains (sender);
}

BaseContent* BaseComponent::findParentBaseContent() const { return findParentComponentOfClass<BaseContent>(); }

BaseComponent& BaseComponent::findPanelForKeyboard()
{
    auto* inner = getMainInnerPanel();
    return inner != nullptr ? inner->findPanelForKeyboard() : *this;
}

juce::String BaseComponent::getCurrentTabText() const
{
    return tabBar != nullptr && tabBar->isVisible() ? tabBar->getCurrentTabText() : juce::String();
}

void BaseComponent::postCommand (const ComponentCommand& command)
{
    if (auto* hub = CComponentMgr::getInstance())
        hub->post (*this, command);
}

// Carries out a command from another panel, and passes it on to the panels inside.
void BaseComponent::handleMessage (const juce::Message& message)
{
    const SafePointer self (this);
    readCommand (message);
    if (commandValid)
        carryOutLastCommand();
    for (size_t i = 0; self != nullptr && i < innerPanels.size(); ++i)
        innerPanels[i]->handleMessage (message);
}

// Passes on a copy, as the next command may come while this one is carried out.
void BaseComponent::carryOutLastCommand()
{
    if (lastCommand.is (HubCommand::stockChosen))
        rememberChosenStock (lastCommand);
    commandArrived (ComponentCommand (lastCommand));
}

void BaseComponent::readCommand (const juce::Message& message)
{
    commandValid = false;
    const auto* call = dynamic_cast<const CallsMessage*> (&message);
    if (call == nullptr)
        return;
    if (auto command = ComponentCommand::parse (call->text))
    {
        lastCommand = std::move (*command);
        commandValid = true;
    }
}

// Keeps the kind, name and securities of the list in which the user has chosen a security, so that he can step through it.
void BaseComponent::rememberSourceList (const ComponentCommand& stockChosen)
{
    params.typeLinkage = stockChosen.getInt ("TypeLinkage");
    params.sourceLinkage = stockChosen.getText ("SourceLinkage");
    if (stockChosen.get ("StockList").isArray())
        params.stockList = stockChosen.getTexts ("StockList");
    else
        copyListOfSender (stockChosen);
}

// Copies the list from the panel in which the user has chosen a security.
void BaseComponent::copyListOfSender (const ComponentCommand& stockChosen)
{
    auto* sender = CComponentMgr::getInstance()->find (stockChosen.getSender());
    if (sender == nullptr || sender == this)
        return;
    const auto& shownList = sender->getComponentParams().stockList;
    if (shownList.contains (stockChosen.getText ("Code")))
        params.stockList = shownList;
}

void BaseComponent::forEachPanelInside (const std::function<void (BaseComponent&)>& visit) const
{
    for (const auto* innerPanel : innerPanels)
        if (auto* panel = innerPanel->get())
            visit (*panel);
}

// The user, his level or his rights have changed. This panel has nothing that depends on them, but panels inside may.
void BaseComponent::onLoginChanged() { forEachPanelInside ([] (auto& panel) { panel.onLoginChanged(); }); }

// Asks for all data again, as after a lost connection. This panel has none itself, but panels inside may.
void BaseComponent::reloadData() { forEachPanelInside ([] (auto& panel) { panel.reloadData(); }); }

// Offers the formula to all charts inside, and tells whether any of them shows it.
bool BaseComponent::showFormula (const std::shared_ptr<CFormula>& formula)
{
    bool isShown = false;
    forEachPanelInside ([&] (auto& panel) { isShown |= panel.showFormula (formula); });
    return isShown;
}

// What the main inner panel answers counts for this one.
juce::String BaseComponent::getStockCode() const { return getMainInnerPanel() != nullptr ? getMainInnerPanel()->getStockCode() : juce::String(); }
juce::String BaseComponent::getStockName() const { return getMainInnerPanel() != nullptr ? getMainInnerPanel()->getStockName() : juce::String(); }
bool BaseComponent::keyPressed (const juce::KeyPress& key) { return getMainInnerPanel() != nullptr && getMainInnerPanel()->keyPressed (key); }

const ComponentParams& BaseComponent::getComponentParams()
{
    auto* inner = getMainInnerPanel();
    return inner != nullptr ? inner->getComponentParams() : params;
}

// Shows or hides this panel, as the page around it wants. As long as the panel has no stock to show, it stays hidden.
void BaseComponent::setVisible (bool shouldBeVisible)
{
    isShownByPage = shouldBeVisible;
    Component::setVisible (isShownByPage && ! isHiddenWithoutStock);

    // The panels inside come last, as web pages load only where they can be seen.
    forEachPanelInside ([shouldBeVisible] (auto& panel) { panel.setVisible (shouldBeVisible); });
}

// Remembers which stock was chosen, and hides the panel while there is none to show.
void BaseComponent::rememberChosenStock (const ComponentCommand& stockChosen)
{
    lastStockChosen = stockChosen;
    const bool wasHidden = isHiddenWithoutStock;
    isHiddenWithoutStock = isStockMissing (stockChosen);
    if (isHiddenWithoutStock != wasHidden)
        updateVisibility();
}

// Whether the panel shows what is chosen in a list, and nothing is chosen there.
bool BaseComponent::isStockMissing (const ComponentCommand& stockChosen) const
{
    const bool followsList = needsStock && ! isMainModule && isSubscribed (HubCommand::stockChosen, stockChosen.getSender());
    return followsList && stockChosen.getText ("Code").isEmpty();
}

// Reads what the page file says about this panel. Such a file describes one page of the program with all its panels.
void BaseComponent::applyLayoutParams (const juce::var& settings)
{
    if (! settings.isObject())
        return;

    readSourceList (settings);

    // The main panel gives the page its title, and the share or other security that the page is about.
    isMainModule = settings["mainModule"];

    // If "initModule" is there, whatever its value, the state of this panel is kept as that of the page, so that the
    // user finds it again when he comes back.
    isInitModule = settings.hasProperty ("initModule");

    // Under this name, the user's own choices in this panel are stored.
    archiveName = settings["ArchiveName"].toString();

    if (const auto& description = settings["TabBar"]; description.isObject())
        setTabBar (std::make_unique<CTabBarComponent> (this), description);

    // A reminder that investing is risky.
    if (settings["WarmPrompt"])
        showRiskNoticeWithoutLink();
}

// Reads the kind and the name of the list of securities to which this panel belongs.
void BaseComponent::readSourceList (const juce::var& settings)
{
    params.typeLinkage = settings["TypeLinkage"];
    params.sourceLinkage = settings["SourceLinkage"].toString();
}

// Puts the risk notice under the content. With onClick, it has a link that calls this.
void BaseComponent::showWarmPrompt (std::function<void()> onClick)
{
    auto prompt = std::make_unique<CWarmPrompt>();
    prompt->onClick = std::move (onClick);
    addAndMakeVisible (*prompt);
    riskNotice = std::move (prompt);
    resized();
}

void BaseComponent::setTabBar (std::unique_ptr<CTabBarComponent> newBar, const juce::var& description)
{
    tabBar = std::move (newBar);
    tabBar->setName (componentName);
    tabBar->loadTabs (description);
    addAndMakeVisible (*tabBar);
}

// Puts the tab bar above or below the content, and returns the area that is left for the content.
juce::Rectangle<int> BaseComponent::placeTabBarAndGetRest()
{
    auto area = getLocalBounds();
    if (tabBar == nullptr)
        return area;
    tabBar->setBounds (tabBar->isAboveContent() ? area.removeFromTop (tabBar->height) : area.removeFromBottom (tabBar->height));
    return area;
}

void BaseComponent::paint (juce::Graphics& g) { g.fillAll (getSkinColour (skin::window::background)); }

// A click anywhere in the panel sends the user's next keys to its list or chart, if it has one.
void BaseComponent::mouseDown (const juce::MouseEvent&)
{
    const auto traverser = createKeyboardFocusTraverser();
    const bool hasListOrChart = traverser != nullptr && traverser->getDefaultComponent (this) != nullptr;
    if (hasListOrChart)
        takeKeyboard();
}

std::unique_ptr<juce::ComponentTraverser> BaseComponent::createKeyboardFocusTraverser() { return std::make_unique<LeadsToListOrChart>(); }

void BaseComponent::takeKeyboard()
{
    if (auto* content = findParentBaseContent())
        content->takeKeyboard();
}

// If this panel is on the home page, a click in it goes into the usage records, which tell what users do with the
// program. `module` is a heading there, and `clicked` says what was clicked.
void BaseComponent::countHomePageClick (const juce::String& module, const juce::String& clicked) const
{
    const auto titleOfHomePage = "全景图"_s;
    if (getPageTitle() != titleOfHomePage)
        return;

    reportElementClick ({ .page = "pc首页"_s, .element = titleOfHomePage, .firstModule = module, .secondModule = clicked });

    // The click also counts as a view of what was clicked.
    reportPageView (clicked);
}
