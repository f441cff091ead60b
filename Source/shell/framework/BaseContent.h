// Page container: a split in two parts, or one panel. A page is a tree of these, built from its page file.
#pragma once

#include "QZ_Common/UsageRecords.h"
#include "shell/framework/BaseComponent.h"

// Fills the strip above and below a button that folds a part of the page, except for the dividing line of one pixel.
void paintFoldStrip (juce::Graphics& g, const juce::Component& button);

class BaseContent : public juce::Component, public BaseComponent::Listener, public RecordedPageView
{
public:
    explicit BaseContent (const juce::StringArray& openedFrom = {});             // path the page was opened by, for usage records
    ~BaseContent() override;

    void setPageName (const juce::String& file) { pageName = file; }             // before building
    void setGroupName (const juce::String& title) { groupName = title; }         // before building
    // Called once. openingOptions: what the opener of the page asks for, such as the view to begin with
    void buildFromLayout (const juce::var& layout, const ComponentParams& params, const juce::var& openingOptions);

    BaseComponent* findActiveComponent() const;                                  // the page's main panel, or null
    BaseComponent* findActiveComponentEx() const;                                // the panel whose state is the page's, or null

    juce::var getPageState() const;                                              // of its main panel, and under "Panels" of all panels

    bool dispatchToActive (const juce::KeyPress& key);                           // offers a key to the panels
    void takeKeyboard();                                                         // the page's keys go to this part first
    static BaseContent* getPartWithKeyboard() { return keyboardContainer; }      // the part that has the keys, or null
    static BaseComponent* getPanelWithKeyboard() { return keyboardContainer != nullptr ? keyboardContainer->getPanel() : nullptr; }
    BaseComponent* getPanel() const { return panel.get(); }                      // null: this part is split in two

    bool showFormula (const std::shared_ptr<CFormula>& formula);                 // on every panel, like the next two functions
    void reloadData();
    void onLoginChanged();

    std::function<void (juce::String& url)> urlFilter;                           // may change the address of a web panel before it loads

    void setVisible (bool shouldBeVisible) override;
    void lookAndFeelChanged() override { updateFoldButton(); }
    std::unique_ptr<juce::ComponentTraverser> createKeyboardFocusTraverser() override { return {}; }       // only the panels lead the keyboard on
    void paint (juce::Graphics& g) override;
    void resized() override;

    void onPanelVisibilityChanged (bool visible) override;
    void onPanelLayoutChanged() override { layOutParent(); }
    void onPanelWidthChanged (int width) override;

private:
    enum class Part { none, first, second };

    void readDivision (const juce::var& layout);
    void buildParts (const juce::var& layout, const ComponentParams& params, const juce::var& openingOptions);
    std::unique_ptr<BaseContent> buildPart (Part part, const juce::var& layout, const ComponentParams& params, const juce::var& openingOptions);
    void buildPanel (const juce::var& layout, ComponentParams params, const juce::var& openingOptions);
    juce::var makePanelSettings (const juce::var& layout, const ComponentParams& params, const juce::var& openingOptions) const;
    void setWebAddress (const juce::var& settings, const ComponentParams& params, const juce::var& openingOptions) const;
    std::unique_ptr<BaseComponent> makePanel (const juce::String& name, const ComponentParams& params, const juce::var& formerState) const;
    void addPanelToPage (const juce::var& settings);
    void showStockInPanel (const juce::String& code, const ComponentParams& params, const juce::var& openingOptions);
    juce::NamedValueSet getStatesOfPanels() const;
    void returnKeyboardTo (const juce::String& panelName);
    juce::var getStateOfMainPanel() const;
    juce::String getNameOfPanelInUse() const;
    Part getPartFoldedBy (int buttonType) const;
    bool hasArrowButton() const { return foldButton != nullptr && ! isStacked; }
    void createFoldButton (int type, const juce::var& settings);
    bool isFoldedInSettings() const;
    BaseContent* getFoldablePart() const;
    void setFolded (bool shouldBeFolded);
    bool isFoldedAway() const;
    void takeKeyboardFrom (const BaseContent& foldedPart);
    void returnKeyboard();
    void foldButtonClicked();
    void updateFoldButton();
    void tellPanelsWhetherShown (bool isShown);
    bool isVisibleOnPage() const;                                                // neither this part nor one around it is folded

    void layOutSideBySide (juce::Rectangle<int> area);
    int  getLeftWidth (int wholeWidth) const;
    int  getLineThickness() const;                                               // between the parts
    void layOutStacked (juce::Rectangle<int> area);
    void divideHeight (juce::Rectangle<int> area);
    int  getUpperHeight (int wholeHeight) const;
    void stackBelowFixedPart (juce::Rectangle<int> area);
    void stackAboveFixedPart (juce::Rectangle<int> area);
    void layOutParent();
    std::optional<int> getMinimizedHeight() const;                               // none: not minimised

    BaseComponent* findPanelWhere (const std::function<bool (BaseComponent&)>& accept) const;
    void forEachPanel (const std::function<void (BaseComponent&)>& visit) const;

    static BaseContent* keyboardContainer;

    juce::String pageName, groupName, archiveName;
    std::unique_ptr<BaseContent> firstContent, secondContent;
    std::unique_ptr<BaseComponent> panel;

    bool isStacked = false;                                                      // else side by side
    Part sizedPart = Part::none;                                                 // has its fixed size; none: the first part gets a share of the room
    int fixedWidth = 0, fixedHeight = 0;
    float widthPercent = 0, heightPercent = 0;                                   // of the first part, from 0 to 1

    std::unique_ptr<juce::ImageButton> foldButton;
    Part foldablePart = Part::none;                                              // the one that the button folds
    juce::var defaultSettings;                                                   // whether the part begins folded, until the user folds or opens it
    bool isFolded = false;
    SafePointer<BaseContent> formerKeyboardContainer;                            // had the keys before it was folded away
    bool needsReload = false;                                                    // missed reloadData while it was hidden
    bool hasContent = true;                                                      // false: its panel has nothing to show

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR (BaseContent)
};
