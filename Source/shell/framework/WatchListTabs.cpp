#include "shell/framework/WatchListTabs.h"

#include "QZ_Common/PopupMenu.h"

WatchListTabs& getWatchListTabs()
{
    static WatchListTabs tabs;
    return tabs;
}

void showGroupMenu (juce::Component& owner, const TabEvent& tab, std::function<void (const juce::String& group)> onChosen)
{
    const auto& tabs = getWatchListTabs();
    const auto groups = tabs.getGroups ? tabs.getGroups() : juce::StringArray();
    if (groups.isEmpty() || tab.index < 0)
        return;

    const auto shown = std::max (0, groups.indexOf (tab.text));
    CBuryPopupMenu menu (&owner);
    menu.recordedText = "分组"_s;
    for (int i = 0; i < groups.size(); ++i)
        menu.addItem (i + 1, groups[i], true, i == shown);

    const auto options = juce::PopupMenu::Options()
                             .withDeletionCheck (owner)
                             .withTargetScreenArea (tab.bar.getTabScreenBounds (tab.index))
                             .withPreferredPopupDirection (tab.bar.position == 2 ? juce::PopupMenu::Options::PopupDirection::upwards
                                                                             : juce::PopupMenu::Options::PopupDirection::downwards)
                             .withMaximumNumColumns (1)
                             .withStandardItemHeight (23)
                             .withMinimumWidth (100);
    menu.showAsync (options, [safeOwner = juce::Component::SafePointer (&owner), groups, onChosen] (int id)
    {
        if (safeOwner != nullptr && id > 0)
            onChosen (groups[id - 1]);
    });
}
