// The navigation below the menu bar: what the program offers the user by his level and rights, arranged as he likes it.
#pragma once

#include "QZ_Common/CallbackList.h"
#include "shell/MenuItem.h"

class CNavigationData
{
public:
    ~CNavigationData();

    void loadMenus (int userLevel);

    const MenuItems& getNavigation() const { return current; }
    const MenuItems& getNavigationToRestore() const { return navigationBeforeChanges; }
    stMenuItem findParentById (int id) const;            // id -1: none, or a top entry

    bool fitsTotalLimit (const stMenuItem& changedGroup) const;
    bool editGroup (const juce::String& groupName, const MenuItems& choice);     // saved at once; false: too many columns

    std::function<void()> onChanged;                     // the rights have changed the navigation

    JUCE_DECLARE_SINGLETON (CNavigationData, true)

private:
    CNavigationData();
    using Functions = std::set<juce::String>;            // their codes

    void saveMenus();                                    // for the user whose navigation was loaded
    void applyFunctionRights();
    void removeEntriesWithoutRight (const Functions& functions);
    void removeRepeatedEntries();
    void addMissingEntries (const Functions& functions);
    void addGrowthPageIfMissing();
    void addToItsGroup (const stMenuItem& entry);
    void insertEntry (const stMenuItem& entry, stMenuItem& group);
    bool hasRoomFor (const stMenuItem& entry, const stMenuItem& group) const;
    std::optional<MenuItems> loadSavedNavigation() const;

    MenuItems defaults, current;
    MenuItems navigationBeforeChanges;                   // by 恢复默认: as last loaded, without what the user has changed since then
    juce::File file;                                     // of the user whose navigation was loaded
    int accountLevel = 1;
    bool isArrangedByUser = false;                       // he has changed the navigation at least once
    CallbackHandle rightsCallback;
};
