// The narrow panel beside the stock page: a watch list, the recently browsed securities or the expert analysis.
#pragma once

#include "shell/framework/BaseComponent.h"

class AnalysisComponent : public BaseComponent
{
public:
    explicit AnalysisComponent (const PanelContext& context);

    // "LiteQuotationComponent-mystock", "LiteQuotationComponent-recent" or "WebBrowser"; others are ignored.
    void showPanel (const juce::String& name);

    void applyLayoutParams (const juce::var& settings) override;
    void handleMessage (const juce::Message& message) override;
    void onLoginChanged() override;
    void reloadData() override;

    void tabClicked (const TabEvent& tab, TabClickKind kind) override;
    void tabChanged (const TabEvent& tab) override;

    void setVisible (bool shouldBeVisible) override;
    void resized() override;

private:
    void showTab (int index);
    void showGroup();

    std::unique_ptr<BaseComponent> childPanel;
    juce::String url, myStockGroup;
    ComponentCommand stockCommand;                                               // the last 200, for a panel made later
};
