// Panels that hold one other panel and change it: by the tabs of a bar ("CombineContent"), or by the kind of the page's
// security ("AssociateWithStock"). The panel inside behaves as if it stood on the page itself.
#pragma once

#include "shell/framework/BaseComponent.h"

class CombineComponent : public BaseComponent
{
public:
    explicit CombineComponent (const PanelContext& context);

    BaseComponent* getContent() const { return childPanel.get(); }

    void applyLayoutParams (const juce::var& settings) override;
    void handleMessage (const juce::Message& message) override;
    void onLoginChanged() override;
    void reloadData() override;
    bool showFormula (const std::shared_ptr<CFormula>& formula) override;
    juce::String getStockCode() const override;
    juce::String getStockName() const override;
    const ComponentParams& getComponentParams() override;
    int getMinimizeMode() const override;
    int getCollapsedHeight() const override;

    void tabClicked (const TabEvent& tab, TabClickKind kind) override;
    void tabChanged (const TabEvent& tab) override;
    bool wantsMinimizeButton() const override;

    void setVisible (bool shouldBeVisible) override;
    bool keyPressed (const juce::KeyPress& key) override;
    void resized() override;

protected:
    virtual void setUpTabs (const juce::var& settings);                          // the bar and the first panel

    void showContentAt (int index, bool primary);                                // primary false: waits for its group
    void showGroup (const juce::String& group);                                  // in the watch list inside
    void selectTab (int index);                                                  // reports nothing
    void setMenuTabBar (const juce::var& settings);

    juce::Array<juce::var> contents;                                             // settings of the panels, one a tab

private:
    enum class SecurityKind { none = -1, index = 0, stock = 1, block = 2 };

    static SecurityKind getKind (const juce::String& code);
    void showAssociatedContent (const juce::var& entry);
    std::unique_ptr<BaseComponent> createContent (const juce::String& name, bool primary);
    void replaceContent (std::unique_ptr<BaseComponent> newPanel, const juce::var& settings);
    CombineComponent* getNestedCombination() const;
    void toggleMinimized();
    bool isNameAround (const juce::String& name) const;

    const PanelContext ownContext;
    std::unique_ptr<BaseComponent> childPanel;
    std::map<int, juce::var> associations;                                       // by kind of security
    SecurityKind securityKind = SecurityKind::none;
    ComponentCommand stockCommand;                                               // the last 200, for panels made later
    juce::String myStockGroup;                                                   // the one that the watch list shows
};

// The one that page files name: it may have a tab for each watch-list group, and opens on the list that the page asks for.
class CombineComponentEx : public CombineComponent
{
public:
    using CombineComponent::CombineComponent;

    void tabClicked (const TabEvent& tab, TabClickKind kind) override;

protected:
    void setUpTabs (const juce::var& settings) override;
};
