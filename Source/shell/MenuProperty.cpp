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

// Keeps the entries that the user may use, and those that lead to such entries. Functions that he got as a gift stand first in their menu.
MenuItems filterByRights (MenuItems items)
{
    for (auto& item : items)
        item.children = filterByRights (std::move (item.children));

    std::erase_if (items, [] (const stMenuItem& item)
    {
        const bool mayUse = ! item.needsRight() || hasFunction (item.funcid);
        return ! mayUse && item.children.empty();
    });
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

// Reads the menu file. If that fails, the menu stays empty, and the user is warned.
MenuPropery::MenuPropery()
{
    const auto file = platform::fileInRunFolder (SystemFolder).getChildFile ("system_menu.json");
    const auto json = parseJson (file.loadFileAsString());
    if (! file.existsAsFile())
        reportProblem (file, "菜单文件不存在"_s);
    else if (json.isVoid())
        reportProblem (file, "菜单文件格式错误"_s);
    else
        menu = keepVisible (readMenuItems (json.isArray() ? json : json["child"]));      // the file holds the entries, or an object with them

    rightsCallback = Function_Mgr::getInstance()->subscribeToNewRights ([this]
    {
        if (onChanged)
            onChanged();
    });
}

MenuPropery::~MenuPropery() { clearSingletonInstance(); }

// The menus of the menu bar, with the entries that the current user may use. A menu that has lost all its entries is left out.
MenuItems MenuPropery::buildVisibleMenu()
{
    auto menus = filterByRights (menu);
    std::erase_if (menus, hasLostAllEntries);
    assignMenuIds (menus);
    return menus;
}

std::optional<stMenuItem> MenuPropery::findById (const MenuItems& items, int id)
{
    auto path = findMenuPath (items, id);
    return path.empty() ? std::nullopt : std::optional (std::move (path.front()));
}
