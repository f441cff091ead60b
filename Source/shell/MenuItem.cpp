#include "shell/MenuItem.h"

#include "QZ_Common/Json.h"

// Reads the entries of a menu file, each with those below it. An entry without "funcid" is open to everybody, like an entry with "0".
MenuItems readMenuItems (const juce::var& array)
{
    MenuItems items;
    for (const auto& value : readElements (array))
    {
        const auto funcid = readText (value, "funcid");
        items.push_back ({ .funcid = funcid.isNotEmpty() ? funcid : "0",
                           .menu_name = readText (value, "menu_name"),
                           .menu_shortcut = readText (value, "menu_shortcut"),
                           .pic_name = readText (value, "pic_name"),
                           .page_name = readText (value, "page_name"),
                           .page_block = readText (value, "page_block"),
                           .page_stock = readText (value, "page_stock"),
                           .extend = readText (value, "extend"),
                           .important = readInt (value, "important"),
                           .eventLevel = readInt (value, "eventLevel"),
                           .visible = readBool (value, "visible"),
                           .children = readMenuItems (value["child"]) });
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

// The entry with this id, followed by the menus that it stands in, the innermost first. Empty: there is no such entry.
MenuItems findMenuPath (const MenuItems& items, int id)
{
    for (const auto& item : items)
    {
        if (item.id == id)
            return { item };
        auto path = findMenuPath (item.children, id);
        if (! path.empty())
        {
            path.push_back (item);
            return path;
        }
    }
    return {};
}
