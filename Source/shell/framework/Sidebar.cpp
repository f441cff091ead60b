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

constexpr size_t mostIdsToGoBackTo = 10;

constexpr std::pair<int, int> buttonColours[] =
{
    { juce::TextButton::textColourOnId, skin::sidebar::textOn },
    { skin::button::textOn, skin::sidebar::textOn },
    { skin::button::textHover, skin::sidebar::textHover },
    { skin::button::text, skin::sidebar::text },
    { skin::button::fill, skin::sidebar::entry },
    { skin::button::fillHover, skin::sidebar::entry },
    { skin::button::fillOn, skin::sidebar::entryOn }
};
}

SidebarComponent::SidebarComponent (const PanelContext& context, bool horizontalCaptions) : BaseComponent (context), horizontal (horizontalCaptions)
{
    rightsCallback = Function_Mgr::getInstance()->subscribeToNewRights ([this] { refreshSelection(); });
}

std::vector<SidebarComponent::SidebarItem> SidebarComponent::parseItems (const juce::var& list)
{
    std::vector<SidebarItem> items;
    for (const auto& entry : readElements (list))
        if (entry.isObject())
            items.push_back ({ readText (entry, "id"), readText (entry, "title"), readText (entry, "function"), parseItems (entry["child"]) });
    return items;
}

// Reads the entries of the list. In entryTree, headings contain their sub-entries. In allEntries, all stand in one row, as on the screen.
void SidebarComponent::readItems (const juce::var& list)
{
    entryTree = parseItems (list);
    allEntries.clear();
    addToAllEntries (entryTree);
}

// Each heading is followed by its sub-entries.
void SidebarComponent::addToAllEntries (const std::vector<SidebarItem>& items)
{
    for (const auto& item : items)
    {
        allEntries.push_back (&item);
        addToAllEntries (item.children);
    }
}

// Replaces the entries. The chosen one stays chosen if it is still there.
void SidebarComponent::setEntries (const juce::var& list)
{
    readItems (list);
    std::erase_if (idsToGoBackTo, [this] (const juce::String& id) { return findEntry (id) == nullptr; });
    rebuildButtons();
    const bool isStillThere = findEntry (selectedId) != nullptr;
    markSelected (isStillThere ? selectedId : juce::String());
    resized();
}

// Fills this side bar, a list in which the user chooses what the page shows, and chooses the entry to begin with.
void SidebarComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    readItems (settings["FUNCLIST"]);
    selectedId.clear();
    idsToGoBackTo.clear();
    rebuildButtons();
    selectItem (findInitialEntry (settings));
    resized();
}

// The number of the entry to begin with, counted from 0 at the top. The settings name one. If that is above the first
// entry that the user has a right to, he begins with the latter.
int SidebarComponent::findInitialEntry (const juce::var& settings) const
{
    const int entryInSettings = readInt (settings, "current");
    const int firstUsableEntry = findItem (getFirstUsableId());
    return entryInSettings < firstUsableEntry ? firstUsableEntry : entryInSettings;
}

void SidebarComponent::rebuildButtons()
{
    buttons.clear();
    addButtons (entryTree, horizontal ? juce::Justification::centredLeft : juce::Justification::centred);
    lookAndFeelChanged();                                // gives the buttons their colours
}

// Adds a button for each entry that the user may see.
void SidebarComponent::addButtons (const std::vector<SidebarItem>& items, juce::Justification justification)
{
    for (const auto& item : items)
    {
        if (Function_Mgr::getInstance()->checkPermission (item.id) == FunctionRight::notListed)
            continue;
        auto& button = addButton (item.title, justification);
        if (item.children.empty())
        {
            button.setComponentID (item.id);
            button.onClick = [this, id = item.id] { choose (id); };
        }
        else
            addButtons (item.children, juce::Justification::centredRight);
    }
}

CHvButton& SidebarComponent::addButton (const juce::String& title, juce::Justification justification)
{
    auto button = std::make_unique<CHvButton> (title, horizontal ? CHvButton::horizontalText : CHvButton::verticalText);
    button->setFont (getEntryFont (title, false));
    button->setJustification (justification);
    button->setWantsKeyboardFocus (false);               // keys go to the page
    button->addMouseListener (this, false);
    addAndMakeVisible (*button);
    return *buttons.emplace_back (std::move (button));
}

juce::String SidebarComponent::getFirstUsableId() const
{
    for (const auto& button : buttons)
    {
        const auto id = button->getComponentID();
        const bool isHeading = id.isEmpty();
        if (! isHeading && Function_Mgr::getInstance()->checkPermission (id) == FunctionRight::usable)
            return id;
    }
    return {};
}

// Shows the entries that the user may see. The chosen one stays marked if it is among them. If none was chosen, the first usable one is.
void SidebarComponent::refreshSelection()
{
    rebuildButtons();
    if (selectedId.isEmpty())
        select (getFirstUsableId());
    else if (findButton (selectedId) != nullptr)
        markSelected (selectedId);
    else
        markSelected ({});
    resized();
}

const SidebarComponent::SidebarItem* SidebarComponent::findEntry (const juce::String& id) const
{
    const int index = findItem (id);
    return index >= 0 ? allEntries[static_cast<size_t> (index)] : nullptr;
}

CHvButton* SidebarComponent::findButton (const juce::String& id) const
{
    const auto button = std::ranges::find_if (buttons, [&] (const auto& entry) { return id.isNotEmpty() && entry->getComponentID() == id; });
    return button != buttons.end() ? button->get() : nullptr;
}

int SidebarComponent::findItem (const juce::String& id) const
{
    const auto item = std::ranges::find_if (allEntries, [&] (const auto* entry) { return id.isNotEmpty() && entry->id == id; });
    return item != allEntries.end() ? static_cast<int> (item - allEntries.begin()) : -1;
}

juce::String SidebarComponent::getSelectedTitle() const
{
    const auto* item = findEntry (selectedId);
    return item != nullptr ? item->title : juce::String();
}

void SidebarComponent::selectItem (int index, bool notifyAgain)
{
    if (index >= 0 && index < getItemCount())
        select (allEntries[static_cast<size_t> (index)]->id, notifyAgain);
}

void SidebarComponent::selectItemByTitle (const juce::String& title)
{
    for (const auto* item : allEntries)
        if (item->title == title)
            return select (item->id);
}

// Chooses an entry of this side bar. With `notifyAgain`, the owner of the side bar, usually the page around it, is told
// even if the entry is chosen already.
void SidebarComponent::select (const juce::String& id, bool notifyAgain)
{
    // Entries that the user may not see have no button.
    const bool isOffered = findButton (id) != nullptr;
    if (! isOffered)
        return;

    if (selectedId.isEmpty())
        beginWithEntry (id);
    else if (id != selectedId)
        goToEntry (id);
    else if (notifyAgain)
        tellOwner (id);
}

// Chooses an entry while none is chosen, as when the page opens. Unlike later choices, this never opens another page.
void SidebarComponent::beginWithEntry (const juce::String& id)
{
    markSelected (id);
    tellOwner (id);
}

// The user has clicked an entry. If it is on show already but could not be loaded, the owner tries again.
void SidebarComponent::choose (juce::String id)          // a copy, as the owner may replace the entries meanwhile
{
    if (id != selectedId)
        goToEntry (id);
    else if (askWhetherPageFailed && askWhetherPageFailed())
        tellOwner (id);
}

// Marks another entry as chosen, unless the owner of this list refuses it. False: the owner has refused it, or has deleted this list.
bool SidebarComponent::markUnlessRefused (const juce::String& id)
{
    const auto formerId = selectedId;
    markSelected (id);
    const SafePointer self (this);
    const bool isAccepted = tellOwner (id);
    if (self != nullptr && ! isAccepted)
        markSelected (formerId);
    return self != nullptr && isAccepted;
}

// Goes to another entry, unless the owner of this list refuses it.
void SidebarComponent::goToEntry (juce::String id)       // a copy, as the owner may replace the entries meanwhile
{
    const auto formerId = selectedId;
    if (! markUnlessRefused (id))
        return;
    addToHistory (formerId);
    if (opensPagesItself())
        openPage (id);
}

// Remembers an entry, so that the user can go back to it.
void SidebarComponent::addToHistory (const juce::String& id)
{
    if (findEntry (id) != nullptr)
        idsToGoBackTo.push_back (id);
    if (idsToGoBackTo.size() > mostIdsToGoBackTo)
        idsToGoBackTo.pop_front();
}

// Tells the owner of this side bar, usually the page around it, which entry was chosen. Returns false if the owner
// refuses the entry, for instance because the user has to sign in first.
bool SidebarComponent::tellOwner (const juce::String& id)
{
    const auto* entry = findEntry (id);
    if (! onItemSelected || entry == nullptr)
        return true;

    // During the call, the owner may replace the entries and even `onItemSelected`, so the call works with copies.
    const auto callOwner = onItemSelected;
    const auto contentToShow = entry->function;
    return callOwner (contentToShow, id);
}

// Opens the page of an entry, for the security on show and the list in which the user has chosen it.
void SidebarComponent::openPage (const juce::String& id)
{
    if (const auto* item = findEntry (id); item != nullptr && item->function.isNotEmpty())
        postOpenPageCommand ({ .sender = getComponentName(), .page = item->function + ".json",
                               .params = { .code = params.code, .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage } });
}

// Shows the chosen entry in bold. With an empty id, no entry is chosen.
void SidebarComponent::markSelected (const juce::String& id)
{
    selectedId = id;
    for (const auto& button : buttons)
    {
        const bool isChosen = id.isNotEmpty() && button->getComponentID() == id;
        button->setToggleState (isChosen, juce::dontSendNotification);
        button->setFont (getEntryFont (button->getButtonText(), isChosen));
    }
}

// Goes back to the entry of this side bar that was chosen before the present one. Returns false if no entry was chosen
// before, or if the user may not see that entry any more.
bool SidebarComponent::goBack()
{
    if (idsToGoBackTo.empty())
        return false;

    // Each former entry is used only once.
    const auto previousId = idsToGoBackTo.back();
    idsToGoBackTo.pop_back();

    // Entries that the user may not see have no button.
    if (findButton (previousId) == nullptr)
        return false;

    // If the page around this side bar refuses the former entry, the present one stays chosen.
    markUnlessRefused (previousId);
    return true;
}

// Another part of the program sends a command to this side bar. Only one matters here: the page around the side bar now
// shows another security, such as a share or a stock index.
void SidebarComponent::commandArrived (const ComponentCommand& command)
{
    if (! command.is (HubCommand::stockChosen))
        return;

    // Pages that the entries open will show this security, too. They also learn in which list the user has found it:
    // "TypeLinkage" is the kind of the list, such as a watch list, and "SourceLinkage" its name.
    params.code = command.getText ("Code");
    params.typeLinkage = command.getInt ("TypeLinkage");
    params.sourceLinkage = command.getText ("SourceLinkage");

    // An index sums up many shares. It has no company, so placeEntries() hides the entry for data on the company.
    showsMarketIndex = findSecurity (params.code).isIndex();
    placeEntries();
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
        for (const auto& [colourOfButton, colourInSkin] : buttonColours)
            button->setColour (colourOfButton, getSkinColour (colourInSkin));
}

// The entries paint themselves, with a line of one pixel between them. The rest below them is filled here.
void SidebarComponent::paint (juce::Graphics& g)
{
    g.fillAll (getSkinColour (skin::sidebar::background));

    int endOfEntries = 0;
    for (const auto& button : buttons)
        if (button->isVisible())
            endOfEntries = button->getBottom() + 1;
    g.setColour (getSkinColour (skin::sidebar::entry));
    g.fillRect (getLocalBounds().withTrimmedTop (endOfEntries));
}

// Puts the entries one below the other. A market index has no company data, so the entry for these is hidden while the page shows one.
void SidebarComponent::placeEntries()
{
    const bool hidesCompanyData = showsMarketIndex && companyDataId.isNotEmpty();
    auto area = getLocalBounds();
    for (const auto& button : buttons)
    {
        const bool isHidden = hidesCompanyData && button->getComponentID() == companyDataId;
        button->setVisible (! isHidden);
        if (isHidden)
            continue;
        button->setBounds (area.removeFromTop (getHeightOf (*button)));
        area.removeFromTop (1);                          // the line between two entries
    }
    repaint();
}

// An upright caption takes a line for each character, and room above and below.
int SidebarComponent::getHeightOf (const CHvButton& button) const
{
    return horizontal ? entryHeight : button.getButtonText().length() * button.lineHeight + button.topMargin * 5 / 2;
}
