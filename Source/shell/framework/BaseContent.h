// Page container: a split in two parts, or one panel. A page is a tree of these, built from its page file.
#pragma once

#include "QZ_Common/UsageRecords.h"
#include "shell/framework/BaseComponent.h"

class BaseContent : public juce::Component, public BaseComponent::Listener, public CBuriedPoint
{
public:
    explicit BaseContent (const juce::StringArray& openSource = {});             // path the page was opened by, for usage records
    ~BaseContent() override;

    void setPageName (const juce::String& file) { pageName = file; }             // before building
    void setGroupName (const juce::String& title) { groupName = title; }         // before building
    void buildFromLayout (const juce::var& node, const ComponentParams& params, const juce::var& extend);   // once

    BaseComponent* findActiveComponent() const;                                  // the page's main panel, or null
    BaseComponent* findActiveComponentEx() const;                                // the panel whose state is the page's, or null

    bool dispatchToActive (const juce::KeyPress& key);                           // offers a key to the panels
    void takeKeyboard();                                                         // the page's keys go to this part first
    static BaseContent* getKeyboardContainer() { return keyboardContainer; }     // the part that has the keys, or null

    bool showFormula (const std::shared_ptr<CFormula>& formula);                 // on every panel; also the next two
    void reloadData();
    void onLoginChanged();

    std::function<void (juce::String& url)> urlFilter;                           // may change the address of a web panel before it loads

    void setVisible (bool shouldBeVisible) override;
    void minimisationStateChanged (bool isNowMinimised) override;
    void lookAndFeelChanged() override;
    void paint (juce::Graphics& g) override;
    void resized() override;

    void onPanelVisibilityChanged (bool visible) override;
    void onPanelLayoutChanged() override;
    void onPanelWidthChanged (int width) override;

private:
    enum class FoldButton { none = 0, stackedFirst, stackedSecond, first, second };     // the part that the button folds
    enum class Orientation { sideBySide = 0, stacked = 1 };
    enum class SizedPart { byShare = 0, first, second };

    void buildParts (const juce::var& node, const ComponentParams& params, const juce::var& extend);
    void buildPanel (const juce::var& node, const ComponentParams& params, const juce::var& extend);
    void createFoldButton (const juce::var& archive);
    void setFolded (bool folded);
    void updateFoldButton();
    BaseContent* getFoldedPart() const;
    bool isStackedFold() const;
    void layOutSideBySide (juce::Rectangle<int> area);
    void layOutStacked (juce::Rectangle<int> area);
    int getMinimizedHeight() const;                                              // -1: not minimised
    void layOutParent();
    template <typename Function> bool findPanel (Function accept) const;         // first part, second part, panel

    static BaseContent* keyboardContainer;

    juce::String pageName, groupName, archiveName;
    std::unique_ptr<BaseContent> firstContent, secondContent;
    std::unique_ptr<BaseComponent> panel;
    std::unique_ptr<juce::ImageButton> foldButton;
    FoldButton foldType = FoldButton::none;
    bool isFolded = false;
    int orientation = 0, sizedPart = 0;
    int fixedWidth = 0, fixedHeight = 0;
    float widthPercent = 0, heightPercent = 0;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR (BaseContent)
};
