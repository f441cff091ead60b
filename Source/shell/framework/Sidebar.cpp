#include "shell/framework/Sidebar.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
// Seven characters fit between the margins only in a smaller size.
juce::Font getEntryFont (const juce::String& title, bool on)
{
    return makeYaHeiFont (title.length() > 6 ? 16.0f : 19.0f, on ? juce::Font::bold : juce::Font::plain);
}

constexpr size_t historyLength = 10;

constexpr std::pair<int, int> buttonColours[] =
{
    { juce::TextButton::textColourOnId, skin::sidebar::textOn },
    { skin::button::textOn, skin::sidebar::textOn },
    { skin::button::textOver, skin::sidebar::textOver },
    { skin::button::text, skin::sidebar::text },
    { skin::button::fill, skin::sidebar::entry },
    { skin::button::fillOver, skin::sidebar::entry },
    { skin::button::fillOn, skin::sidebar::entryOn }
};
}

SidebarComponent::SidebarComponent (const PanelContext& context) : SidebarComponent (context, false) {}

SidebarComponent::SidebarComponent (const PanelContext& context, bool horizontalCaptions) : BaseComponent (context), horizontal (horizontalCaptions)
{
    rightsCallback = Function_Mgr::getInstance()->keepCallback ([this] { refreshSelection(); });
}

//======================================================================================================================
std::vector<SidebarComponent::SidebarItem> SidebarComponent::parseItems (const juce::var& list)
{
    std::vector<SidebarItem> items;
    for (const auto& entry : readElements (list))
        if (entry.isObject())
            items.push_back ({ readText (entry, "id"), readText (entry, "title"), readText (entry, "function"), parseItems (entry["child"]) });
    return items;
}

void SidebarComponent::readItems (const juce::var& list)
{
    entries = parseItems (list);
    positions.clear();
    const std::function<void (const std::vector<SidebarItem>&)> addPositions = [&] (const auto& items)
    {
        for (const auto& item : items)
        {
            positions.push_back (&item);
            addPositions (item.children);
        }
    };
    addPositions (entries);
}

void SidebarComponent::setEntries (const juce::var& list)
{
    readItems (list);
    std::erase_if (history, [this] (const juce::String& id) { return findItem (id) < 0; });
    const auto kept = findItem (selectedId) >= 0 ? selectedId : juce::String();
    rebuildButtons();
    markSelected (kept);
    resized();
}

void SidebarComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);

    readItems (settings["FUNCLIST"]);
    selectedId.clear();
    history.clear();
    const auto first = findItem (rebuildButtons());
    selectItem (std::max (first, readInt (settings, "current")));
    resized();
}

juce::String SidebarComponent::rebuildButtons()
{
    buttons.clear();
    return addButtons (entries, horizontal ? juce::Justification::centredLeft : juce::Justification::centred);
}

juce::String SidebarComponent::addButtons (const std::vector<SidebarItem>& items, juce::Justification justification)
{
    juce::String firstUsable;
    for (const auto& item : items)
    {
        const auto right = Function_Mgr::getInstance()->checkPermission (item.id);
        if (right == FunctionRight::notListed)
            continue;

        auto& button = buttons.emplace_back (std::make_unique<CHvButton> (item.title, horizontal ? 0 : 1));         // 1: upright
        button->setFont (getEntryFont (item.title, false));
        button->setJustification (justification);
        button->setWantsKeyboardFocus (false);                                   // keys go to the page
        button->addMouseListener (this, false);
        addAndMakeVisible (*button);

        if (! item.children.empty())                                             // a heading
        {
            const auto first = addButtons (item.children, juce::Justification::centredRight);
            if (firstUsable.isEmpty())
                firstUsable = first;
            continue;
        }

        button->setComponentID (item.id);
        button->onClick = [this, id = item.id] { choose (id); };
        if (firstUsable.isEmpty() && right == FunctionRight::usable)
            firstUsable = item.id;
    }
    lookAndFeelChanged();
    return firstUsable;
}

void SidebarComponent::refreshSelection()
{
    const auto first = rebuildButtons();
    if (selectedId.isEmpty())
        select (first, false);
    else
        markSelected (findButton (selectedId) != nullptr ? selectedId : juce::String());
    resized();
}

//======================================================================================================================
const SidebarComponent::SidebarItem* SidebarComponent::findRecord (const juce::String& id) const
{
    const auto position = findItem (id);
    return position >= 0 ? positions[static_cast<size_t> (position)] : nullptr;
}

CHvButton* SidebarComponent::findButton (const juce::String& id) const
{
    const auto button = std::ranges::find_if (buttons, [&] (const auto& entry) { return id.isNotEmpty() && entry->getComponentID() == id; });
    return button != buttons.end() ? button->get() : nullptr;
}

int SidebarComponent::findItem (const juce::String& id) const
{
    const auto item = std::ranges::find_if (positions, [&] (const auto* entry) { return id.isNotEmpty() && entry->id == id; });
    return item != positions.end() ? static_cast<int> (item - positions.begin()) : -1;
}

int SidebarComponent::getItemCount() const { return static_cast<int> (positions.size()); }
int SidebarComponent::getSelectedIndex() const { return findItem (selectedId); }
juce::String SidebarComponent::getSelectedId() const { return selectedId; }
juce::String SidebarComponent::getPreviousId() const { return history.empty() ? juce::String() : history.back(); }

juce::String SidebarComponent::getSelectedTitle() const
{
    const auto* item = findRecord (selectedId);
    return item != nullptr ? item->title : juce::String();
}

void SidebarComponent::selectItem (int index, bool notifyAgain)
{
    if (index >= 0 && index < getItemCount())
        select (positions[static_cast<size_t> (index)]->id, notifyAgain);
}

void SidebarComponent::selectItemByTitle (const juce::String& title)
{
    for (const auto* item : positions)
        if (item->title == title)
            return select (item->id, false);
}

//======================================================================================================================
void SidebarComponent::select (const juce::String& id, bool notifyAgain)
{
    if (findButton (id) == nullptr)
        return;

    if (selectedId.isEmpty())
    {
        markSelected (id);
        report (id);
    }
    else if (id != selectedId)
    {
        choose (id);
    }
    else if (notifyAgain)
    {
        report (id);
    }
}

void SidebarComponent::choose (const juce::String& chosenId)
{
    const auto id = chosenId;                                                    // it may belong to a button that goes away below
    const auto former = selectedId;
    if (id == former)
    {
        if (hasFailed && hasFailed())
            report (id);
        return;
    }

    if (former.isNotEmpty())
        history.push_back (former);
    markSelected (id);

    const juce::Component::SafePointer<SidebarComponent> self (this);
    const bool accepted = report (id);
    if (self == nullptr)
        return;

    if (! accepted)
    {
        if (former.isNotEmpty() && ! history.empty())
            history.pop_back();
        markSelected (former);
        return;
    }
    if (history.size() > historyLength)
        history.pop_front();
    if (! onItemSelected)
        openPage (id);
}

bool SidebarComponent::report (const juce::String& id)
{
    const auto callOwner = onItemSelected;
    const auto* item = findRecord (id);
    if (! callOwner || item == nullptr)
        return true;
    const auto function = item->function;
    return callOwner (function, id);
}

void SidebarComponent::openPage (const juce::String& id)
{
    if (const auto* item = findRecord (id); item != nullptr && item->function.isNotEmpty())
        postOpenPageCommand ({ .sender = getComponentName(), .page = item->function + ".json",
                               .params = { .code = params.code, .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage } });
}

void SidebarComponent::markSelected (const juce::String& id)
{
    selectedId = id;
    for (const auto& button : buttons)
    {
        const bool on = id.isNotEmpty() && button->getComponentID() == id;
        button->setToggleState (on, juce::dontSendNotification);
        button->setFont (getEntryFont (button->getButtonText(), on));
    }
}

bool SidebarComponent::goBack()
{
    if (history.empty())
        return false;
    const auto id = history.back();
    history.pop_back();
    if (findButton (id) == nullptr)
        return false;

    const auto former = selectedId;
    markSelected (id);
    const juce::Component::SafePointer<SidebarComponent> self (this);
    if (! report (id) && self != nullptr)                                        // the user may have lost the right to it
        markSelected (former);
    return true;
}

//======================================================================================================================
void SidebarComponent::commandArrived (const ComponentCommand& command)
{
    if (command.getFunctionNo() != HubCommand::stockChosen)
        return;

    params.code = command.getText ("Code");
    params.typeLinkage = command.getInt ("TypeLinkage");
    params.sourceLinkage = command.getText ("SourceLinkage");

    showsIndex = findSecurity (params.code).isIndex();
    resized();
}

void SidebarComponent::mouseDown (const juce::MouseEvent& event)
{
    BaseComponent::mouseDown (event);
    if (onItemMouse)
        onItemMouse (event);
}

void SidebarComponent::lookAndFeelChanged()
{
    for (const auto& button : buttons)
        for (const auto& [own, skin] : buttonColours)
            button->setColour (own, getSkinColour (skin));
}

void SidebarComponent::paint (juce::Graphics& g)
{
    g.fillAll (getSkinColour (skin::sidebar::background));

    int end = 0;                                                                 // filled from here: the lines between the entries stay visible
    for (const auto& button : buttons)
        if (button->isVisible())
            end = button->getBottom() + 1;
    g.setColour (getSkinColour (skin::sidebar::entry));
    g.fillRect (getLocalBounds().withTrimmedTop (end));
}

void SidebarComponent::resized()
{
    auto area = getLocalBounds();
    for (const auto& button : buttons)
    {
        const bool hidden = showsIndex && hiddenForIndex.isNotEmpty() && button->getComponentID() == hiddenForIndex;
        button->setVisible (! hidden);
        if (hidden)
            continue;

        // Upright captions: a line for each character and room above and below.
        const auto height = horizontal ? entryHeight : button->getButtonText().length() * button->lineHeight + button->topMargin * 5 / 2;
        button->setBounds (area.removeFromTop (height));
        area.removeFromTop (1);
    }
    repaint();
}
