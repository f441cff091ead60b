#include "shell/MenuItem.h"

#include "QZ_Common/Json.h"

// Reads the entries of a menu from a menu file, and for each entry those of its sub-menu ("child").
MenuItems readMenuItems (const juce::var& array)
{
    MenuItems items;
    for (const auto& entry : readElements (array))
    {
        // The function of the program that the user needs a right to. "0" means that the entry is open to everybody.
        const auto funcid = readText (entry, "funcid");
        items.push_back ({ .funcid = funcid.isNotEmpty() ? funcid : "0",
                           .menu_name = readText (entry, "menu_name"),
                           .menu_shortcut = readText (entry, "menu_shortcut"),
                           .pic_name = readText (entry, "pic_name"),
                           .page_name = readText (entry, "page_name"),
                           .page_block = readText (entry, "page_block"),
                           .page_stock = readText (entry, "page_stock"),
                           .extend = readText (entry, "extend"),
                           .important = readInt (entry, "important"),
                           .eventLevel = readInt (entry, "eventLevel"),
                           .visible = readBool (entry, "visible"),
                           .children = readMenuItems (entry["child"]) });
    }
    return items;
}

// Gives each entry of a menu a number that tells its place. The entries at the top get 1, 2, 3 and so on. Those below
// entry 3 get 103, 203, 303 and so on, and those below entry 103 get 10103, 20103, 30103 and so on.
void assignMenuIds (MenuItems& items, int parentId, int distance)
{
    int id = parentId;
    for (auto& item : items)
    {
        id += distance;
        item.id = id;

        // The numbers one level below lie a hundred times as far apart.
        assignMenuIds (item.children, id, distance * 100);
    }
}

// The entries of a menu can be menus themselves. This finds the entry with the number `id`, and returns it together
// with the menus that contain it, the innermost first. The result is empty if there is no such entry.
MenuItems findMenuPath (const MenuItems& items, int id)
{
    for (const auto& item : items)
    {
        if (item.id == id)
            return { item };

        // If the entry is somewhere in this menu, the menu is a part of the path.
        auto path = findMenuPath (item.children, id);
        if (! path.empty())
        {
            path.push_back (item);
            return path;
        }
    }
    return {};
}
