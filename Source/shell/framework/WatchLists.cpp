#include "shell/framework/WatchLists.h"

#include <dvex/lookups.h>

#include "QZ_Common/PopupMenu.h"
#include "shell/framework/PageCommands.h"

WatchLists& getWatchLists()
{
    static WatchLists watchLists;
    return watchLists;
}

namespace
{
// Deleted or renamed, perhaps on another device, or the former user's.
bool isGone (const juce::String& name)
{
    const auto& getGroups = getWatchLists().getGroups;
    return getGroups && std::ranges::none_of (getGroups(), [&] (const GroupName& group) { return group.text == name; });
}
}

juce::String getPresentName (juce::String group)
{
    const auto& newNames = getWatchLists().newNames;
    for (auto renamed = newNames.find (group); renamed != newNames.end() && isGone (group); renamed = newNames.find (group))
        group = renamed->second;
    return group;
}

ShownGroup::ShownGroup (std::unique_ptr<CTabBarComponent>& panelTabBar) : tabBar (panelTabBar), name (getMyStockGroupName())
{
    changes = getWatchLists().changed.keep ([this] (WatchListChange change, const GroupName& group, const GroupName& previousName)
    {
        if (previousName.text == name && change != WatchListChange::created)
            rename (change == WatchListChange::deleted ? getMyStockGroupName() : group.text);
    });
}

void ShownGroup::restore (const juce::String& group)
{
    if (group.isEmpty())
        return;
    rename (getPresentName (group));
    onLoginChanged();                                    // it may be gone since
}

void ShownGroup::onLoginChanged()
{
    if (isGone (name))
        rename (getMyStockGroupName());
}

void ShownGroup::rename (const juce::String& newName)
{
    if (auto* bar = dynamic_cast<CTabBarButtonWithPopupMenu*> (tabBar.get()))
        bar->renameTab (name, newName);
    name = newName;
}

namespace
{
juce::String getNeighbour (const juce::StringArray& codes, const juce::String& code, int step)
{
    const int place = codes.indexOf (code), count = codes.size();
    return place < 0 || count < 2 ? juce::String() : codes[((place + step) % count + count) % count];
}
}

juce::String getNeighbourStock (const ComponentParams& shown, int step)
{
    if (shown.code.isEmpty() || step == 0)
        return {};

    if (const auto& getGroupStocks = getWatchLists().getGroupStocks;
        shown.typeLinkage == ComponentParams::watchListGroup && getGroupStocks && ! isGone (shown.sourceLinkage))
    {
        const auto group = getGroupStocks (GroupName (shown.sourceLinkage));
        if (group.contains (shown.code))
            return getNeighbour (group, shown.code, step);

        auto former = shown.stockList;                   // the security was taken out: go on from where it stood
        former.strings.removeIf ([&] (const juce::String& code) { return code != shown.code && ! group.contains (code); });
        return getNeighbour (former, shown.code, step);
    }
    if (shown.stockList.contains (shown.code))
        return getNeighbour (shown.stockList, shown.code, step);

    v1::ObjInfo info;
    const bool found = v1::QZdata_GetGoodsinfo (info, shown.code.toStdString(), step);
    const auto code = found ? juce::String (info.code) : juce::String();
    return code == shown.code ? juce::String() : code;
}

void showGroupMenu (juce::Component& owner, const TabEvent& tab, std::function<void (const juce::String& group)> onChosen)
{
    juce::StringArray groups;
    if (const auto& getGroups = getWatchLists().getGroups)
        for (const auto& group : getGroups())
            groups.add (group.text);
    if (groups.isEmpty() || tab.index < 0)
        return;

    const auto shown = std::max (0, groups.indexOf (tab.text));
    CBuryPopupMenu menu (&owner);
    menu.recordedText = "分组"_s;
    for (int i = 0; i < groups.size(); ++i)
        menu.addItem (i + 1, groups[i], true, i == shown);

    const bool isBelowContent = tab.bar.position == 2;
    const auto options = juce::PopupMenu::Options()
                             .withDeletionCheck (owner)
                             .withTargetScreenArea (tab.bar.getTabScreenBounds (tab.index))
                             .withPreferredPopupDirection (isBelowContent ? juce::PopupMenu::Options::PopupDirection::upwards
                                                                          : juce::PopupMenu::Options::PopupDirection::downwards)
                             .withMaximumNumColumns (1)
                             .withStandardItemHeight (23)
                             .withMinimumWidth (100);
    menu.showAsync (options, owner, [groups, onChosen] (juce::Component&, int id)
    {
        if (id > 0 && ! isGone (groups[id - 1]))
            onChosen (groups[id - 1]);
    });
}
