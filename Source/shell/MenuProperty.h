// The system menu (system/system_menu.json), reduced to what the user may use.
#pragma once

#include "QZ_Common/CallbackList.h"
#include "shell/MenuItem.h"

class MenuPropery
{
public:
    ~MenuPropery();

    MenuItems buildVisibleMenu();                        // by the user's rights
    static std::optional<stMenuItem> findById (const MenuItems& menu, int id);
    static MenuItems pathToId (const MenuItems& menu, int id) { return findMenuPath (menu, id); }  // the entry, then what is above it

    std::function<void()> onChanged;                     // the rights have changed

    JUCE_DECLARE_SINGLETON (MenuPropery, true)

private:
    MenuPropery();

    MenuItems menu;
    CallbackHandle rightsCallback;
};

using SystemMenu = MenuPropery;
