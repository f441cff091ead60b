// The chart's menus: that of the right button, and those of the title buttons with the same entries. They do what is chosen.
#pragma once

#include "K_Chart/page/IndicatorMenu.h"
#include "K_Chart/page/TitleButtons.h"
#include "shell/framework/WatchListActions.h"

class QZ_KChart;

class ChartMenus final : public Title_Buttons::Listener
{
public:
    explicit ChartMenus (QZ_KChart& chart);

    void showAt (juce::Point<int> position);             // position: in the page. The menu is for the pane there
    bool changeGroup (const juce::StringArray& codes, const GroupName& group, GroupChange change);
    bool changeMyStock (GroupChange change);             // adds the chart's security to 自选股 or removes it

    void fillButtonMenu (ChartButton button, PopupMenu& menu) override;
    void buttonMenuChosen (int menuId) override { choose (menuId); }
    void chartButtonClicked (ChartButton button) override;
    void indexChosen (const juce::String& code) override;

private:
    void fillContextMenu (PopupMenu& menu, bool isOnCandles);
    void addDisplayMenus (PopupMenu& menu);
    void choose (int id);
    void chooseFromList (int id);
    void askStyles();

    QZ_KChart& chart;
    IndicatorMenu indicatorMenu;
    GroupMenus groupMenus;                               // of the last menu
};
