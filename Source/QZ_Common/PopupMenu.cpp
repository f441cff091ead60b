#include "QZ_Common/PopupMenu.h"

#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/Waiting.h"

CBuryPopupMenu::CBuryPopupMenu (juce::Component* owner) : ownerName (owner != nullptr ? owner->getName() : juce::String()) {}

void CBuryPopupMenu::addItem (int id, const juce::String& text, bool enabled, bool ticked)
{
    menu.addItem (id, text, enabled, ticked);
    recordedTexts[id] = text;
}

void CBuryPopupMenu::addItemWithKey (int id, const juce::String& text, const juce::String& key, bool ticked)
{
    juce::PopupMenu::Item item (text);
    item.itemID = id;
    item.isTicked = ticked;
    item.shortcutKeyDescription = key;
    menu.addItem (std::move (item));
    recordedTexts[id] = text;
}

void CBuryPopupMenu::addSubMenu (const juce::String& text, const CBuryPopupMenu& subMenu, const juce::String& shortcut)
{
    constexpr int notChoosable = 0;                      // a click on the item keeps the menu open
    juce::PopupMenu::Item item (text);
    item.itemID = notChoosable;
    item.isEnabled = ! subMenu.isEmpty();
    item.shortcutKeyDescription = shortcut;
    item.subMenu = std::make_unique<juce::PopupMenu> (subMenu.menu);
    menu.addItem (std::move (item));
    for (auto& [id, itemText] : subMenu.recordedTexts)
        recordedTexts[id] = subMenu.recordedText.isNotEmpty() ? subMenu.recordedText : itemText;
}

void CBuryPopupMenu::clear()
{
    menu.clear();
    recordedTexts.clear();
}

// The usage records get the text of the chosen item and the menu's owner.
void CBuryPopupMenu::record (int chosenId) const
{
    if (const auto text = recordedTexts.find (chosenId); text != recordedTexts.end())
        reportClick (recordedText.isNotEmpty() ? recordedText : text->second, { ownerName });
}

// Returns the id of the chosen item.
int CBuryPopupMenu::show()
{
    constexpr int nothingChosen = 0;
    if (isUserLeaving())
        return nothingChosen;
    const ModalCall openMenu ([] { juce::PopupMenu::dismissAllActiveMenus(); });
    auto shownMenu = *this;                              // whoever owns this object may be gone when the menu closes
    const int chosenId = shownMenu.menu.showMenu ({});
    shownMenu.record (chosenId);
    return chosenId;
}

// Returns at once, unlike show().
void CBuryPopupMenu::showRecorded (const juce::PopupMenu::Options& options, std::function<void (int)> onClosed)
{
    menu.showMenuAsync (options, [shownMenu = *this, onClosed = std::move (onClosed)] (int chosenId)
    {
        shownMenu.record (chosenId);
        onClosed (chosenId);
    });
}
