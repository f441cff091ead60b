#include "QZ_Common/PopupMenu.h"

#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/Waiting.h"

CBuryPopupMenu::CBuryPopupMenu (juce::Component* owner) : entrance (owner != nullptr ? owner->getName() : juce::String()) {}

void CBuryPopupMenu::addItem (int id, const juce::String& text, bool enabled, bool ticked)
{
    menu.addItem (id, text, enabled, ticked);
    texts[id] = text;
}

void CBuryPopupMenu::addItemWithKey (int id, const juce::String& text, const juce::String& key, bool ticked)
{
    juce::PopupMenu::Item item (text);
    item.itemID = id;
    item.isTicked = ticked;
    item.shortcutKeyDescription = key;
    menu.addItem (std::move (item));
    texts[id] = text;
}

void CBuryPopupMenu::addSubMenu (const juce::String& text, const CBuryPopupMenu& subMenu, const juce::String& shortcut)
{
    juce::PopupMenu::Item item (text);
    item.itemID = 0;                                     // a click on it keeps the menu open
    item.isEnabled = ! subMenu.isEmpty();
    item.shortcutKeyDescription = shortcut;
    item.subMenu = std::make_unique<juce::PopupMenu> (subMenu.menu);
    menu.addItem (std::move (item));
    for (auto& [id, itemText] : subMenu.texts)
        texts[id] = subMenu.recordedText.isNotEmpty() ? subMenu.recordedText : itemText;
}

void CBuryPopupMenu::clear()
{
    menu.clear();
    texts.clear();
}

void CBuryPopupMenu::record (int id) const
{
    if (const auto text = texts.find (id); text != texts.end())
        reportClick (recordedText.isNotEmpty() ? recordedText : text->second, { entrance });
}

int CBuryPopupMenu::show()
{
    if (isUserLeaving())
        return 0;
    const WaitingCode waiting ([] { juce::PopupMenu::dismissAllActiveMenus(); });
    auto shown = *this;                                  // its owner may be gone when the menu closes
    const int id = shown.menu.showMenu ({});
    shown.record (id);
    return id;
}

void CBuryPopupMenu::showRecorded (const juce::PopupMenu::Options& options, std::function<void (int)> onClosed)
{
    menu.showMenuAsync (options, [shown = *this, onClosed = std::move (onClosed)] (int id)
    {
        shown.record (id);
        onClosed (id);
    });
}
