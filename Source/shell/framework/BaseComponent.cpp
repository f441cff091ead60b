#include "shell/framework/BaseComponent.h"

#include "shell/framework/BaseContent.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/InnerPanel.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

// In the main window, the keyboard belongs to a list or chart, or to the text field, tree or web page that was clicked. A click on
// anything else gives it to the list, chart or page that this is about, and closes an open search.
namespace
{
bool isFieldOrTree (const juce::Component* component)
{
    return dynamic_cast<const juce::TextEditor*> (component) != nullptr || dynamic_cast<const juce::TreeView*> (component) != nullptr;
}

bool isControl (const juce::Component* component)
{
    return isFieldOrTree (component) || dynamic_cast<const juce::Button*> (component) != nullptr
        || dynamic_cast<const juce::ComboBox*> (component) != nullptr || dynamic_cast<const juce::Viewport*> (component) != nullptr;
}

bool isInWebPage (const juce::Component* component)
{
    const auto* panel = dynamic_cast<const BaseComponent*> (component);
    if (panel == nullptr && component != nullptr)
        panel = component->findParentComponentOfClass<BaseComponent>();
    return panel != nullptr && PanelFactory::kindOf (panel->getComponentName()) == "WebBrowser";
}

// Who gets the keyboard when a panel is to have it.
struct ListsOnly : juce::KeyboardFocusTraverser
{
    juce::Component* getDefaultComponent (juce::Component* parent) override
    {
        if (auto* panel = dynamic_cast<BaseComponent*> (parent))
            parent = &panel->findInnermostSpeaker();
        auto all = getAllComponents (parent);
        all.insert (all.begin(), parent);
        const auto list = std::ranges::find_if (all, [] (auto* each)
        {
            return each->getWantsKeyboardFocus() && each->isEnabled() && each->isShowing() && ! isControl (each);
        });
        return list != all.end() ? *list : nullptr;
    }
};

// The toolkit would give the keyboard to a clicked control, and leaves it in a text field, tree or web page that is in the same panel.
struct ClickedControls : juce::MouseListener
{
    void mouseEnter (const juce::MouseEvent& event) override
    {
        if (isControl (event.eventComponent) && ! isFieldOrTree (event.eventComponent))
            event.eventComponent->setWantsKeyboardFocus (false);
    }

    void mouseDown (const juce::MouseEvent& event) override
    {
        auto* panel = event.eventComponent->findParentComponentOfClass<BaseComponent>();
        auto* focused = juce::Component::getCurrentlyFocusedComponent();
        const bool isPage = isInWebPage (focused);
        const bool isListOrNobody = ! isPage && ! isControl (focused);
        const bool isClicked = focused == event.eventComponent || (focused != nullptr && focused->isParentOf (event.eventComponent));
        const bool mayKeepIt = isClicked && (isPage || isFieldOrTree (focused));
        if (panel == nullptr || isListOrNobody || mayKeepIt)
            return;
        juce::Component::unfocusAllComponents();
        panel->grabKeyboardFocus();
    }
} clickedControls;
}

BaseComponent::BaseComponent (const PanelContext& context)
    : callback (context.pageParams), componentName (context.componentName), groupName (context.groupName)
{
    setOpaque (true);
    addMouseListener (&clickedControls, true);
    if (auto* hub = CComponentMgr::getInstance())
        hub->registerComponent (componentName, *this);
}

BaseComponent::~BaseComponent()
{
    if (auto* hub = CComponentMgr::getInstance())
        hub->unregisterComponent (componentName, *this);
}

void BaseComponent::subscribe (int functionNo, const juce::String& sender)
{
    subscriptions[functionNo].insert (sender);
}

bool BaseComponent::isSubscribed (int functionNo, const juce::String& sender) const
{
    const auto senders = subscriptions.find (functionNo);
    return senders != subscriptions.end() && senders->second.contains (sender);
}

BaseContent* BaseComponent::findParentBaseContent() const
{
    return findParentComponentOfClass<BaseContent>();
}

juce::String BaseComponent::getCurrentTabText() const
{
    return tabBar != nullptr && tabBar->isVisible() ? tabBar->getCurrentTabText() : juce::String();
}

void BaseComponent::postToSelf (const ComponentCommand& command)
{
    if (auto* hub = CComponentMgr::getInstance())
        hub->post (*this, command);
}

void BaseComponent::handleMessage (const juce::Message& message)
{
    commandValid = false;
    if (const auto* call = dynamic_cast<const CallsMessage*> (&message))
        if (auto command = ComponentCommand::parse (call->text))
        {
            lastCommand = std::move (*command);
            commandValid = true;
        }

    const SafePointer self (this);
    if (commandValid)
    {
        if (lastCommand.getFunctionNo() == HubCommand::stockChosen)
        {
            stockCommand = lastCommand;
            followSelection();
        }
        const auto command = lastCommand;                                        // carrying it out may bring the next command
        commandArrived (command);
    }
    for (size_t i = 0; self != nullptr && i < innerPanels.size(); ++i)
        innerPanels[i]->handleMessage (message);
}

// A list of thousands isn't sent along with each of its securities: the panel that shows it is asked here.
void BaseComponent::takeOrigin (const ComponentCommand& stockChosen)
{
    params.typeLinkage = stockChosen.getInt ("TypeLinkage");
    params.sourceLinkage = stockChosen.getText ("SourceLinkage");
    if (stockChosen.get ("StockList").isArray())
        params.stockList = stockChosen.getTexts ("StockList");
    else if (auto* sender = CComponentMgr::getInstance()->find (stockChosen.getSender()); sender != nullptr && sender != this)
        if (const auto& list = sender->getComponentParams().stockList; list.contains (stockChosen.getText ("Code")))
            params.stockList = list;
}

void BaseComponent::onLoginChanged()
{
    for (auto* inner : innerPanels)
        if (*inner)
            inner->get()->onLoginChanged();
}

void BaseComponent::reloadData()
{
    for (auto* inner : innerPanels)
        if (*inner)
            inner->get()->reloadData();
}

bool BaseComponent::showFormula (const std::shared_ptr<CFormula>& formula)
{
    bool taken = false;
    for (auto* inner : innerPanels)
        taken |= *inner && inner->get()->showFormula (formula);
    return taken;
}

juce::String BaseComponent::getStockCode() const { return getSpeaker() != nullptr ? getSpeaker()->getStockCode() : juce::String(); }
juce::String BaseComponent::getStockName() const { return getSpeaker() != nullptr ? getSpeaker()->getStockName() : juce::String(); }
const ComponentParams& BaseComponent::getComponentParams() { return getSpeaker() != nullptr ? getSpeaker()->getComponentParams() : params; }
bool BaseComponent::keyPressed (const juce::KeyPress& key) { return getSpeaker() != nullptr && getSpeaker()->keyPressed (key); }

void BaseComponent::setVisible (bool shouldBeVisible)
{
    isPlaceVisible = shouldBeVisible;
    Component::setVisible (shouldBeVisible && ! followsNothing);
    for (auto* inner : innerPanels)                      // only now: a web page loads once it can be seen
        if (*inner)
            inner->get()->setVisible (shouldBeVisible);
}

void BaseComponent::followSelection()
{
    const bool isEmpty = needsStock && ! isMainModule && isSubscribed (HubCommand::stockChosen, lastCommand.getSender())
                         && lastCommand.getText ("Code").isEmpty();
    if (std::exchange (followsNothing, isEmpty) != isEmpty)
        setVisible (isPlaceVisible);
}

void BaseComponent::applyLayoutParams (const juce::var& settings)
{
    if (! settings.isObject())
        return;

    params.typeLinkage = settings["TypeLinkage"];
    params.sourceLinkage = settings["SourceLinkage"].toString();
    isMainModule = settings["mainModule"];
    isInitModule = settings.hasProperty ("initModule");
    archiveName = settings["ArchiveName"].toString();

    if (const auto& description = settings["TabBar"]; description.isObject())
        setTabBar (std::make_unique<CTabBarComponent> (this), description);
    if (settings["WarmPrompt"])
        showWarmPrompt ({});
}

void BaseComponent::showWarmPrompt (std::function<void()> onClick)
{
    auto prompt = std::make_unique<CWarmPrompt>();
    prompt->onClick = std::move (onClick);
    addAndMakeVisible (*prompt);
    warmPrompt = std::move (prompt);
    resized();
}

void BaseComponent::setTabBar (std::unique_ptr<CTabBarComponent> newBar, const juce::var& description)
{
    tabBar = std::move (newBar);
    tabBar->setName (componentName);
    tabBar->loadTabs (description);
    addAndMakeVisible (*tabBar);
}

juce::Rectangle<int> BaseComponent::placeTabBar()
{
    auto area = getLocalBounds();
    if (tabBar != nullptr)
        tabBar->setBounds (tabBar->position == 1 ? area.removeFromTop (tabBar->height) : area.removeFromBottom (tabBar->height));
    return area;
}

void BaseComponent::paint (juce::Graphics& g)
{
    g.fillAll (getSkinColour (skin::window::background));
}

void BaseComponent::mouseDown (const juce::MouseEvent&)
{
    if (const auto lists = createKeyboardFocusTraverser(); lists != nullptr && lists->getDefaultComponent (this) != nullptr)
        takeKeyboard();
}

std::unique_ptr<juce::ComponentTraverser> BaseComponent::createKeyboardFocusTraverser() { return std::make_unique<ListsOnly>(); }

void BaseComponent::takeKeyboard()
{
    if (auto* content = findParentBaseContent())
        content->takeKeyboard();
}
