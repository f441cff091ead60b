#include "shell/MenuItem.h"

#include "QZ_Common/Json.h"

// Reads the entries of a menu file, each with those below it. An entry without "funcid" is for everybody, which is written "0".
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

// Numbers the entries by where they stand: the third one at the top has 3, the second one below that 203, and the first one below that 10203.
void assignMenuIds (MenuItems& items, int factor, int parentId)
{
    int position = 1;
    for (auto& item : items)
    {
        item.id = position * factor + parentId;
        assignMenuIds (item.children, factor * 100, item.id);
        ++position;
    }
}

// The entry with this number, then the menu that it stands in, then the one above that, up to the top. Empty: there is no such entry.
MenuItems findMenuPath (const MenuItems& items, int id)
{
    for (const auto& item : items)
    {
        if (item.id == id)
            return { item };
        if (auto path = findMenuPath (item.children, id); ! path.empty())
        {
            path.push_back (item);
            return path;
        }
    }
    return {};
}
