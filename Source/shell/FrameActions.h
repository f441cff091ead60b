// What the entries of the menus, the title buttons, the function keys and the typed shortcuts do.
#pragma once

#include "shell/FormulaWindows.h"
#include "shell/MainMenu.h"
#include "shell/NavigationData.h"
#include "shell/PageHost.h"
#include "shell/framework/MainContent.h"

bool maySeePage (const juce::String& file);              // the current user

class FrameActions
{
public:
    struct Owner : public MainContent
    {
        virtual void confirmExit() = 0;
        virtual MainMenuComponent& getMenuBar() = 0;
        virtual bool searchTakesKey (const juce::KeyPress& key) = 0;
    };

    FrameActions (Owner& mainContent, PageHost& pageHost) : owner (mainContent), pages (pageHost), formulas (pageHost) {}

    using MenuPath = std::vector<stMenuItem>;            // the entry, then what is above it

    void runMenuEntry (const stMenuItem& entry, const MenuPath& path);           // of the menu bar
    void runNavigationEntry (const stMenuItem& entry, const MenuPath& path);     // of the navigation
    void runTitleButton (TitleButton button);
    bool mayOpen (const stMenuItem& entry);
    void runTypedShortcut (const juce::String& typedText);                       // "03", "802"
    bool keyPressed (const juce::KeyPress& key);
    void showIndicator (const juce::String& name, const juce::StringArray& menuTitles = {});          // on the K-line chart

private:
    // menuTitles: from the top of the menu down to the entry, for usage records.
    void openEntryPage (const stMenuItem& entry, const juce::StringArray& menuTitles);
    ComponentParams chooseParams (const stMenuItem& entry) const;
    void showStockView (StockView view, const juce::String& code, const juce::StringArray& menuTitles);
    void recordNewVisit (const juce::StringArray& menuTitles);
    void runEntryAction (const stMenuItem& entry, const MenuPath& path);
    void showIndicatorOf (const juce::String& title, const juce::StringArray& menuTitles);
    void showMinuteIndicator (const juce::String& formula, const juce::StringArray& menuTitles);
    void openRankingOrBarPeriod (int shortcut);
    void openKLine (const juce::var& chartSettings);
    void openRanking (const juce::String& page, size_t board);
    void showBarPeriod (int shortcut);                   // 91 ... 98
    bool takeKeyForPanelInUse (int keyCode);             // true: the key is dealt with, as in the next function
    bool takeKeyForMainWindow (const juce::KeyPress& key);
    void openWatchListCharts (const juce::String& page, const juce::StringArray& menuTitles);
    void switchMinuteAndKLine();
    void showCompanyData (BaseComponent& panel);         // of the security that it shows
    void showRiseFallHistory();
    void showSkinMenu();
    void toggleMaximised();

    Owner& owner;
    PageHost& pages;
    FormulaWindows formulas;
    std::shared_ptr<juce::Component> serviceWindow;
};
