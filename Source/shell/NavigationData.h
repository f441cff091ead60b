// The navigation below the menu bar: what the program offers at the user's level, arranged as he likes it, and kept in step
// with his rights.
#pragma once

#include "QZ_Common/CallbackList.h"
#include "shell/MenuItem.h"

class CNavigationData
{
public:
    ~CNavigationData();

    void loadMenus (int userLevel);

    const MenuItems& getNavigation() const { return current; }
    const MenuItems& getNavigationToRestore() const { return navigationToRestore; }
    stMenuItem findParentById (int id) const;            // id -1: none, or a top entry

    bool fitsTotalLimit (const stMenuItem& changedGroup) const;
    // The user's new order and choice for a group, saved at once. Entries that came meanwhile stay. False: too many columns.
    bool editGroup (const juce::String& groupName, const MenuItems& children);

    std::function<void()> onChanged;                     // the rights have changed the navigation

    JUCE_DECLARE_SINGLETON (CNavigationData, true)

private:
    CNavigationData();
    using Functions = std::set<juce::String>;            // their codes
    using RoomRule = std::function<bool (const stMenuItem& changedGroup)>;

    void saveMenus();                                    // for the user whose navigation was loaded
    void applyFunctionRights();
    void removeEntriesWithoutRight (const Functions& functions);
    void addMissingEntries (const Functions& functions);
    void addGrowthPage();
    RoomRule getRoomRule() const;
    void addToItsGroup (const stMenuItem& entry, const RoomRule& hasRoom);
    void insertEntry (const stMenuItem& entry, stMenuItem& group, const RoomRule& hasRoom);
    std::optional<MenuItems> loadSavedNavigation() const;

    MenuItems defaults, current;
    MenuItems navigationToRestore;                       // by 恢复默认: as last loaded, without what the user has changed since then
    juce::File file;                                     // of the user whose navigation was loaded
    int level = 1;
    CallbackHandle rightsCallback;
};
