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
    void saveMenus();                                    // for the user whose navigation was loaded; before the user changes

    const MenuItems& getNavigation() const { return current; }
    const MenuItems& getBaseline() const { return baseline; }                    // as last loaded or brought in step with the rights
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

    void applyFunctionRights();
    void removeEntriesWithoutRight (const Functions& functions);
    void addMissingEntries (const Functions& functions);
    void addGrowthPage();
    RoomRule getRoomRule() const;
    void addToItsGroup (const stMenuItem& entry, const RoomRule& hasRoom);
    void insertEntry (stMenuItem entry, stMenuItem& group, const RoomRule& hasRoom);
    std::optional<MenuItems> loadSavedNavigation() const;

    MenuItems defaults, current, baseline;
    MenuItems stored;                                    // nothing to write while the navigation is like this
    juce::File file;                                     // of the user whose navigation was loaded
    int level = 1;
    CallbackHandle rightsCallback;
};
