// The page of one security. A strip at the left leads to its views. Beside it, the user's lists or the expert analysis fold out.
#pragma once

#include "shell/framework/Analysis.h"
#include "shell/framework/PageArea.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/Sidebar.h"
#include "widgets/DoubleClicks.h"

class Stock_Detail : public BaseComponent, private BaseComponent::Listener
{
public:
    explicit Stock_Detail (const PanelContext& context);

    StockView getDetailType() const;                                             // the view on show
    void showMinuteFormula (const juce::String& name);                           // on the minute chart of that view

    void applyLayoutParams (const juce::var& settings) override;
    void restoreArchive (const juce::var& defaults) override;
    void saveArchive() override;
    void commandArrived (const ComponentCommand& command) override;
    void onLoginChanged() override;
    void reloadData() override;
    bool showFormula (const std::shared_ptr<CFormula>& formula) override { return view.getContent().showFormula (formula); }

    juce::String getStockCode() const override;                                  // of the view's main panel, like the next one
    const ComponentParams& getComponentParams() override;
    juce::var getPageState() const override;

    bool keyPressed (const juce::KeyPress& key) override;
    void focusGained (FocusChangeType cause) override;
    void setVisible (bool shouldBeVisible) override;
    void lookAndFeelChanged() override { updateAnalysisButton(); }
    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    void readCommonSettings (const juce::var& settings);
    void buildPage (const juce::var& settings, const juce::var& wantedState);
    void restoreAnalysis (const juce::var& settings, const juce::var& wantedState);
    void createSidebar (const juce::var& settings, int wantedView);
    bool viewChosen (const juce::String& viewName, const juce::String& functionId);
    void showAdvertisement (const juce::String& functionId);
    void loadView (const juce::String& name, const std::function<void (juce::String& url)>& changeAddress = {});
    juce::var makeOptionsWith (const juce::var& chartStates) const;
    void switchView (const ComponentCommand& command);
    void tellWhenSecurityChanges (BaseComponent* panelBeside);
    void setAnalysisOpen (bool shouldBeOpen);
    void createAnalysis();
    void updateAnalysisButton();
    juce::var getChartStates() const;
    BaseComponent* getMainInnerPanel() const override { return view.getContent().findActiveComponent(); }

    void onPanelLayoutChanged() override { resized(); }
    void onPanelWidthChanged (int width) override;

    std::unique_ptr<SidebarComponent> sidebar;
    PageArea view;
    std::unique_ptr<AnalysisComponent> analysis;                                 // made when it is first opened
    DoubleClickCountsOnce<juce::ImageButton> analysisButton;

    juce::var analysisSettings;
    struct { juce::var options; juce::String code; } openingRequest;             // what another part of the program asks for, until it is on show
    juce::var lastChartStates;                                                   // how the user left minutes and K-lines, for the next look at them
    bool isAnalysisOpen = false;                                                 // true: the panel has been made
    int analysisWidth = 270;

    JUCE_DECLARE_NON_COPYABLE (Stock_Detail)
};
