// A page with a sidebar of sub-pages: strategies, rankings, northbound funds.
#pragma once

#include "constants/Literals.h"
#include "shell/framework/PageArea.h"
#include "shell/framework/Sidebar.h"

class TeacherSelector : public BaseComponent
{
public:
    explicit TeacherSelector (const PanelContext& context, const juce::String& title = "策略精选"_s);
    ~TeacherSelector() override;

    void applyLayoutParams (const juce::var& settings) override;                 // "siderBar"
    void handleMessage (const juce::Message& message) override;                  // also for the sub-page
    void onLoginChanged() override { page.getContent().onLoginChanged(); }
    void reloadData() override { page.getContent().reloadData(); }
    bool showFormula (const std::shared_ptr<CFormula>& formula) override { return page.getContent().showFormula (formula); }

    juce::var getPageState() const override;

    bool keyPressed (const juce::KeyPress& key) override;
    std::unique_ptr<juce::ComponentTraverser> createKeyboardFocusTraverser() override { return {}; }     // the sub-page has the keyboard
    void setVisible (bool shouldBeVisible) override;
    void resized() override;
    void paint (juce::Graphics& g) override;

private:
    void restoreSubPageStates (const juce::var& pageState);
    void createSidebar();
    void openLastSubPage (const juce::var& sidebarSettings, int lastSubPage);
    void openFirstSubPage() { sidebar->refreshSelection(); }
    void entryChosen (const juce::String& subPage, const juce::String& entryId);
    void leaveSubPage();
    void loadSubPage (const juce::String& name, const juce::var& state);
    void showAdvert (const juce::String& advertAddress);
    void showPage (const juce::String& name, const juce::var& state, const std::function<void (juce::String&)>& changeAddress);
    BaseComponent* getMainInnerPanel() const override { return page.getContent().findActiveComponent(); }

    const juce::String title;
    std::unique_ptr<SidebarComponent> sidebar;
    PageArea page;
    std::map<juce::String, juce::var> subPageStates;     // by the id of the entry
    juce::String shownEntryId;
    bool isSubPageChosenByUser = true;                   // false while the first sub-page opens by itself

    JUCE_DECLARE_NON_COPYABLE (TeacherSelector)
};
