#include "QZ_Common/PopupMenu.h"

#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/Waiting.h"

CBuryPopupMenu::CBuryPopupMenu (juce::Component* owner) : ownerName (owner != nullptr ? owner->getName() : juce::String()) {}

void CBuryPopupMenu::addItem (int id, const juce::String& text, bool enabled, bool ticked)
{
    menu.addItem (id, text, enabled, ticked);
    itemTexts[id] = text;
}

void CBuryPopupMenu::addItemWithKey (int id, const juce::String& text, const juce::String& key, bool ticked)
{
    juce::PopupMenu::Item item (text);
    item.itemID = id;
    item.isTicked = ticked;
    item.shortcutKeyDescription = key;
    menu.addItem (std::move (item));
    itemTexts[id] = text;
}

// Adds an item that opens another menu.
void CBuryPopupMenu::addSubMenu (const juce::String& text, const CBuryPopupMenu& subMenu, const juce::String& shortcut)
{
    juce::PopupMenu::Item item (text);
    item.itemID = 0;                                     // with another number, a click on the item would close the menu
    item.isEnabled = ! subMenu.isEmpty();
    item.shortcutKeyDescription = shortcut;
    item.subMenu = std::make_unique<juce::PopupMenu> (subMenu.menu);
    menu.addItem (std::move (item));
    for (auto& [id, itemText] : subMenu.itemTexts)
        itemTexts[id] = subMenu.replaceIfPrivate (itemText);     // for the usage records, which must not contain private texts
}

void CBuryPopupMenu::clear() { menu.clear(); itemTexts.clear(); }

// Adds the text of the chosen item and the name of the menu's owner to the usage records.
void CBuryPopupMenu::addToUsageRecords (int chosenId) const
{
    if (const auto text = itemTexts.find (chosenId); text != itemTexts.end())
        reportClick (replaceIfPrivate (text->second), { ownerName });
}

// Shows the menu, and returns the id of the item that the user chooses, or 0. While another user signs in, no menu opens.
int CBuryPopupMenu::show()
{
    constexpr int nothingChosen = 0;
    if (isUserChanging())
        return nothingChosen;
    const ModalCall closesMenuWhenUserChanges ([] { juce::PopupMenu::dismissAllActiveMenus(); });
    auto copyThatStaysAlive = *this;
    const int chosenId = copyThatStaysAlive.menu.showMenu ({});
    copyThatStaysAlive.addToUsageRecords (chosenId);
    return chosenId;
}

// Shows the menu and returns at once. Later, onClosed gets the id of the chosen item, or 0.
void CBuryPopupMenu::showAndRecord (const juce::PopupMenu::Options& options, std::function<void (int)> onClosed)
{
    menu.showMenuAsync (options, [shownMenu = *this, onClosed = std::move (onClosed)] (int chosenId)
    {
        shownMenu.addToUsageRecords (chosenId);
        onClosed (chosenId);
    });
}
