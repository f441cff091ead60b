#include "shell/MenuProperty.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "constants/Product.h"
#include "platform/paths/Paths.h"
#include "widgets/Dialogs.h"

namespace
{
// All other menus are commands themselves, and have no entries.
constexpr ConstantText menusWithEntries[] { "系统", "报价", "数据", "分析", "策略", "投顾", "资讯", "工具" };

// Whether the server has listed this function for the user.
bool hasFunction (const juce::String& code) { return Function_Mgr::getInstance()->getFunction (code).code.isNotEmpty(); }
bool isGift (const juce::String& code)      { return Function_Mgr::getInstance()->getFunction (code).isGift(); }

// Removes the menu entries that the user has no right to. Functions of the program that he got as a gift come first in
// their menu.
MenuItems filterByRights (MenuItems items)
{
    // The sub-menus have their turn first: an entry without a right stays if anything is left in its sub-menu.
    for (auto& item : items)
        item.children = filterByRights (std::move (item.children));

    std::erase_if (items, [] (const stMenuItem& item)
    {
        const bool mayUse = ! item.needsRight() || hasFunction (item.funcid);
        return ! mayUse && item.children.empty();
    });

    // Apart from the gifts, the order stays the same.
    std::ranges::stable_partition (items, [] (const stMenuItem& item) { return isGift (item.funcid); });
    return items;
}

// Leaves out the entries that the menu file marks as not visible.
MenuItems keepVisible (MenuItems items)
{
    std::erase_if (items, [] (const stMenuItem& item) { return ! item.visible; });
    for (auto& item : items)
        item.children = keepVisible (std::move (item.children));
    return items;
}

bool hasLostAllEntries (const stMenuItem& menu) { return menu.children.empty() && isOneOf (menu.menu_name, menusWithEntries); }

// The warning comes later, since the main window is still being made.
void reportProblem (const juce::File& file, const juce::String& problem)
{
    getLogger().error ("<load_menu>::{}: {}", file.getFullPathName().toStdString(), problem.toStdString());
    juce::MessageManager::callAsync ([problem] { showWarningTip (problem); });
}
}

JUCE_IMPLEMENT_SINGLETON (MenuPropery)

// Reads the menus of the menu bar from their file. If that fails, there are none, and the user is warned.
MenuPropery::MenuPropery()
{
    const auto file = platform::fileInRunFolder (SystemFolder).getChildFile ("system_menu.json");
    const auto json = parseJson (file.loadFileAsString());

    // A valid file holds either a list of the menus, or an object with this list as its "child".
    if (! file.existsAsFile())
        reportProblem (file, "菜单文件不存在"_s);
    else if (json.isVoid())
        reportProblem (file, "菜单文件格式错误"_s);
    else
        menu = keepVisible (readMenuItems (json.isArray() ? json : json["child"]));

    // Which entries the user sees depends on his rights. When these change, onChanged tells the menu bar.
    rightsCallback = Function_Mgr::getInstance()->subscribeToNewRights ([this]
    {
        if (onChanged)
            onChanged();
    });
}

MenuPropery::~MenuPropery() { clearSingletonInstance(); }

// Returns what the menu bar shows to the current user: he only sees the entries that he has a right to.
MenuItems MenuPropery::buildVisibleMenu()
{
    auto menus = filterByRights (menu);

    // A menu without any entry left is of no use. Menus that never had entries stay, as they are commands themselves.
    std::erase_if (menus, hasLostAllEntries);

    // Each entry gets a number, by which it is found when the user chooses it.
    assignMenuIds (menus);
    return menus;
}

std::optional<stMenuItem> MenuPropery::findById (const MenuItems& items, int id)
{
    auto path = findMenuPath (items, id);
    return path.empty() ? std::nullopt : std::optional (std::move (path.front()));
}
