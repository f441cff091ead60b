// The narrow panel beside the stock page: a watch list, the recently browsed securities or the expert analysis.
#pragma once

#include "shell/framework/InnerPanel.h"
#include "shell/framework/WatchLists.h"

class AnalysisComponent : public BaseComponent
{
public:
    explicit AnalysisComponent (const PanelContext& context);

    void applyLayoutParams (const juce::var& settings) override;
    juce::var getPageState() const override;                                     // its tab, the group of the list, and the article
    void onLoginChanged() override;
    void showPanel (const juce::String& name);                                   // of the panel that belongs to a tab

    void tabClicked (const TabEvent& tab, TabClickKind kind) override;
    void tabChanged (const TabEvent& tab) override;

    void resized() override;

private:
    void prepareWebPage (const juce::String& usualAddress, const juce::var& initialState);
    void returnToTab (const juce::String& tab, const juce::String& group);
    void showList (const PanelContext& list);
    void showWatchList (const juce::String& group);
    void showWebPage();
    void replacePanel (const juce::String& kind, const PanelContext& context, const juce::var& settings);
    void makeRoomForPanel();
    void openGroup (int tabIndex, const juce::String& group);
    bool showsWebPage() const;

    InnerPanel content { *this };
    juce::String webPageUrl;
    juce::var webPageStateWhenLeft;                                              // for when the user comes back to the web page
    ShownGroup shownGroup { tabBar };                                            // in the watch list
};
