#include "K_Chart/page/ChartMenus.h"

#include "constants/Labels.h"

namespace
{
constexpr ConstantText adjustModeNames[] { "除权", "前复权", "后复权" };
constexpr const char* adjustModeKeys[] { "Ctrl+N", "Ctrl+V", "Ctrl+B" };
constexpr ConstantText paneCountNames[] { "一图", "二图", "三图", "四图", "五图", "六图", "七图", "八图", "九图" };
constexpr ConstantText coordinateNames[] { "数值坐标", "百分比坐标", "对数坐标" };
}

namespace chartMenu
{
void addItem (CBuryPopupMenu& menu, int id, const juce::String& text, const juce::String& shortcut, bool ticked)
{
    juce::PopupMenu::Item item (text);
    item.itemID = id;
    item.isTicked = ticked;
    item.shortcutKeyDescription = shortcut;
    menu.addItem (item);
}

void addAdjustModes (CBuryPopupMenu& menu, int current)
{
    for (int i = 0; i < (int) std::size (adjustModeNames); ++i)
        addItem (menu, adjustModes + i, adjustModeNames[i], adjustModeKeys[i], i == current);
}

void addPaneCounts (CBuryPopupMenu& menu, int current)
{
    for (int i = 0; i < (int) std::size (paneCountNames); ++i)
        addItem (menu, paneCounts + i, paneCountNames[i], "Alt+" + juce::String (i + 1), i == current);
}

void addPeriods (CBuryPopupMenu& menu, int current)
{
    for (int i = 0; i < (int) std::size (KlinePeriodNames); ++i)
        addItem (menu, periods + i, KlinePeriodNames[i], {}, i == current);
}

void addCoordinateTypes (CBuryPopupMenu& menu, int current)
{
    for (int i = 0; i < (int) std::size (coordinateNames); ++i)
        addItem (menu, coordinateTypes + i + 1, coordinateNames[i], {}, i + 1 == current);
}

void addOverlays (CBuryPopupMenu& menu, const juce::StringArray& names)
{
    if (names.size() == 1)
        return addItem (menu, overlays, "删除叠加品种"_s, {});
    if (names.isEmpty())
        return;

    CBuryPopupMenu subMenu;
    addItem (subMenu, overlays, "删除全部品种"_s, {});
    subMenu.addSeparator();
    for (int i = 0; i < names.size(); ++i)
        addItem (subMenu, overlays + i + 1, names[i], {});
    menu.addSubMenu ("删除叠加品种"_s, subMenu);
}
}
