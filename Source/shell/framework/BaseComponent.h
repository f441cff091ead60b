// Base of every panel. Other panels reach it by its name, and it follows the commands of those to which its page links it.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <vector>

#include "shell/framework/ComponentCommand.h"
#include "shell/framework/ComponentParams.h"
#include "shell/framework/PanelFactory.h"
#include "widgets/TabBarListener.h"

class BaseContent;
class CFormula;
class CTabBarComponent;
class InnerPanel;

class BaseComponent : public juce::Component, public juce::MessageListener, public TabBarListener
{
public:
    struct Listener                                                              // whoever holds the panel: a page, or another panel
    {
        virtual ~Listener() = default;
        virtual void onPanelVisibilityChanged (bool /*visible*/) {}              // show or hide the panel's place
        virtual void onPanelLayoutChanged() {}                                   // lay out again, e.g. minimised
        virtual void onPanelWidthChanged (int /*width*/) {}                      // the panel wants this width
    };

    explicit BaseComponent (const PanelContext& context);
    ~BaseComponent() override;

    const juce::String& getComponentName() const { return componentName; }       // in the hub
    const juce::String& getPageTitle() const { return groupName; }               // of the page around this panel

    void subscribe (int commandNumber, const juce::String& sender);              // follows that sender's broadcasts
    bool isSubscribed (int commandNumber, const juce::String& sender) const;     // exact name
    BaseContent* findParentBaseContent() const;                                  // the container above, or null
    BaseComponent& findPanelForKeyboard();                                       // the one that gets the keys; this panel when none is inside
    juce::String getCurrentTabText() const;                                      // empty without a visible tab bar
    void postCommand (const ComponentCommand& command);                          // arrives in handleMessage later

    void handleMessage (const juce::Message& message) override;                  // calls commandArrived, here and in the panels inside
    virtual void commandArrived (const ComponentCommand& /*command*/) {}         // what the panel does with a valid command

    // The layout node's Archive, once after construction. Overrides call it first.
    virtual void applyLayoutParams (const juce::var& settings);
    virtual void restoreArchive (const juce::var& /*defaults*/) {}               // the state kept under archiveName, else the defaults
    virtual void saveArchive() {}
    virtual void refreshSelection() {}                                           // selects the current entry again
    virtual void onLoginChanged();                                               // user, level or rights changed
    virtual bool hasFailed() const { return false; }                             // its content could not be had: choosing the panel again retries
    virtual void reloadData();                                                   // connection is back, pre-market data came, or another day has begun
    virtual bool showFormula (const std::shared_ptr<CFormula>& formula);         // a chart shows it; true when taken

    virtual void setStockCode (const juce::String& /*code*/) {}                  // shows the security
    virtual juce::String getStockCode() const;
    virtual juce::String getStockName() const;
    bool showsStockChosenIn (const BaseComponent& list) const { return lastStockChosen.getSender() == list.componentName; }
    virtual const ComponentParams& getComponentParams();                         // lists fill it from the current row
    virtual juce::var getPageState() const { return {}; }                        // kept for when the user comes back to the page; void: nothing
    juce::var getStateToRestore() const { return callback(); }                        // from getPageState, or what the opener asks for

    virtual void showWarmPrompt (std::function<void()> onClick);                 // the risk notice under the content

    enum MinimizeMode { noMinimizeButton = 0, notMinimized = 1, minimized = 2 };
    virtual int getMinimizeMode() const { return minimizeMode; }
    virtual int getCollapsedHeight() const { return 0; }                         // when minimised
    virtual int getPreferredHeight() const { return 20; }                        // in stacked panels

    bool keyPressed (const juce::KeyPress& key) override;
    void setVisible (bool shouldBeVisible) override;
    void paint (juce::Graphics& g) override;                                     // the panel background
    void mouseDown (const juce::MouseEvent& event) override;                     // takes the keyboard for its list or chart, if there is one
    std::unique_ptr<juce::ComponentTraverser> createKeyboardFocusTraverser() override;       // leads the keyboard to a list or chart
    void takeKeyboard();                                                         // the page's keys go to this panel's part

    ComponentParams params;
    juce::String archiveName;                                                    // "ArchiveName"
    bool isMainModule = false;                                                   // stands for its page
    bool isInitModule = false;                                                   // its state is the page's
    std::unique_ptr<CTabBarComponent> tabBar;                                    // null without a tab bar in the settings
    Listener* container = nullptr;                                // set by whoever holds the panel
    std::function<juce::var()> callback;                                         // read by getStateToRestore
    ComponentCommand lastCommand;
    bool commandValid = false;

protected:
    // The inner panel that stands for this one: its security, its parameters and what it does with keys count. Null: none does.
    virtual BaseComponent* getMainInnerPanel() const { return nullptr; }

    void rememberSourceList (const ComponentCommand& stockChosen);               // in params
    void countHomePageClick (const juce::String& module, const juce::String& clicked) const;   // for the usage records
    void setTabBar (std::unique_ptr<CTabBarComponent> newBar, const juce::var& description);   // loads and shows it
    juce::Rectangle<int> placeTabBarAndGetRest();                                // returns what is left for the content

    int minimizeMode = noMinimizeButton;
    bool needsStock = true;                                                      // hidden while the list that it follows has no security chosen
    std::unique_ptr<juce::Component> riskNotice;                                 // placed by the panel
    ComponentCommand lastStockChosen;                                            // told to panels that are made inside later

private:
    friend class InnerPanel;

    void setStateToRestore (const juce::var& state) { callback = [state] { return state; }; }
    void readCommand (const juce::Message& message);
    void carryOutLastCommand();
    void rememberChosenStock (const ComponentCommand& stockChosen);
    bool isStockMissing (const ComponentCommand& stockChosen) const;
    void readSourceList (const juce::var& settings);
    void showRiskNoticeWithoutLink() { showWarmPrompt ({}); }
    void updateVisibility() { setVisible (isShownByPage); }
    void copyListOfSender (const ComponentCommand& stockChosen);
    void forEachPanelInside (const std::function<void (BaseComponent&)>& visit) const;

    const juce::String componentName, groupName;
    std::vector<InnerPanel*> innerPanels;                                        // each enters itself
    bool isShownByPage = false, isHiddenWithoutStock = false;
    std::map<int, std::set<juce::String>> subscriptions;                         // by command number: the senders

    JUCE_DECLARE_WEAK_REFERENCEABLE (BaseComponent)
    JUCE_DECLARE_NON_COPYABLE (BaseComponent)
};
