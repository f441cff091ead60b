#include "shell/MenuProperty.h"

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "constants/Product.h"
#include "platform/paths/Paths.h"
#include "widgets/Dialogs.h"

namespace
{
constexpr ConstantText hiddenWhenEmpty[] { "系统", "报价", "数据", "分析", "策略", "投顾", "资讯", "工具" };

// Whether the functions that the server has listed for the user contain this one.
bool hasFunction (const juce::String& code) { return Function_Mgr::getInstance()->getFunction (code).code.isNotEmpty(); }
bool isGift (const juce::String& code)      { return Function_Mgr::getInstance()->getFunction (code).isGift(); }

// The entries that the user gets, with those below them. Functions that he got as a gift stand first.
MenuItems filterByRights (const MenuItems& items)
{
    MenuItems gifts, others;
    for (auto item : items)
    {
        item.children = filterByRights (item.children);
        if (! item.needsRight())
            others.push_back (std::move (item));
        else if (isGift (item.funcid))
            gifts.push_back (std::move (item));
        else if (hasFunction (item.funcid) || ! item.children.empty())
            others.push_back (std::move (item));
    }
    gifts.insert (gifts.end(), std::make_move_iterator (others.begin()), std::make_move_iterator (others.end()));
    return gifts;
}

// Leaves out the entries that the menu file marks as not visible.
MenuItems keepVisible (MenuItems items)
{
    std::erase_if (items, [] (const stMenuItem& item) { return ! item.visible; });
    for (auto& item : items)
        item.children = keepVisible (std::move (item.children));
    return items;
}
}

JUCE_IMPLEMENT_SINGLETON (MenuPropery)

// Reads the menu file. Without it the menu stays empty, and the user is warned.
MenuPropery::MenuPropery()
{
    const auto file = platform::fileInRunFolder (SystemFolder).getChildFile ("system_menu.json");
    const auto json = parseJson (file.loadFileAsString());
    juce::String problem;
    if (! file.existsAsFile())
        problem = "菜单文件不存在"_s;
    else if (json.isVoid())
        problem = "菜单文件格式错误"_s;

    if (problem.isEmpty())
    {
        menu = keepVisible (readMenuItems (json.isArray() ? json : json["child"]));
    }
    else
    {
        getLogger().error ("<load_menu>::{}: {}", file.getFullPathName().toStdString(), problem.toStdString());
        juce::MessageManager::callAsync ([problem] { showWarningTip (problem); });       // later, since the main window is still being made
    }

    rightsCallback = Function_Mgr::getInstance()->subscribeToNewRights ([this]
    {
        if (onChanged)
            onChanged();
    });
}

MenuPropery::~MenuPropery() { clearSingletonInstance(); }

// The menu with what the current user may use. Of the menus at the top, those that would open without any entry are left out.
MenuItems MenuPropery::buildVisibleMenu()
{
    auto visible = filterByRights (menu);
    std::erase_if (visible, [] (const stMenuItem& item)
    {
        return item.children.empty() && std::any_of (std::begin (hiddenWhenEmpty), std::end (hiddenWhenEmpty),
                                                     [&] (ConstantText name) { return name == item.menu_name; });
    });
    assignMenuIds (visible);
    return visible;
}

std::optional<stMenuItem> MenuPropery::findById (const MenuItems& items, int id)
{
    auto path = findMenuPath (items, id);
    return path.empty() ? std::nullopt : std::optional (std::move (path.front()));
}
