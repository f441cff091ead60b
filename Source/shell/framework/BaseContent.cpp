#include "shell/framework/BaseContent.h"

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "shell/framework/PageTitles.h"
#include "widgets/DoubleClicks.h"
#include "widgets/Images.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int foldButtonWidth = 10, foldButtonLength = 80, lineBetweenParts = 1;

// Tells a web server by the address whether the user has chosen the page himself: "#switch#" becomes 1 then, and 0 if the page has opened by itself.
juce::String fillInWhoChosePage (const juce::String& address, const juce::var& openingOptions)
{
    const bool hasUserChosenPage = openingOptions["switch"];
    return openingOptions.hasProperty ("switch") ? address.replace ("#switch#", hasUserChosenPage ? "1" : "0") : address;
}

// Tells a web panel which address to load: the one in the page file, or else the one for which the page was opened.
void prepareWebPanel (juce::DynamicObject& settings, const std::function<void (juce::String&)>& changeAddress, const ComponentParams& params,
                      const juce::var& openingOptions)
{
    auto address = settings.getProperty ("url").toString();
    if (changeAddress)
        changeAddress (address);                         // whoever opens the page completes its address himself
    else
        address = fillInWhoChosePage (address, openingOptions);

    // Whoever opens a page for an address passes it in place of a security's code, and the title of the page in place of the name of a list.
    if (address.isEmpty())
    {
        address = params.code;
        settings.setProperty ("pageTitle", params.sourceLinkage);
    }
    settings.setProperty ("url", address);
}

// A page can be opened for a list of securities. The panel then begins on the tab for this kind of list, and a watch list shows this group.
void prepareCombinedPanel (juce::DynamicObject& settings, const ComponentParams& params)
{
    const int kindOfList = params.typeLinkage;
    const auto& group = params.sourceLinkage;
    if (kindOfList != ComponentParams::noList)
        settings.setProperty ("typeLinkage", kindOfList);
    for (const auto& tab : readElements (settings.getProperty ("CombineContent")))
        if (tab["ContentName"] == "MyStockList")
            tab.getDynamicObject()->setProperty ("SourceLinkage", group);
}

// A page to which the user comes back brings the state in which he left it. A page that is opened anew gets what its opener asks for.
const juce::var& getStateToRestore (const ComponentParams& params, const juce::var& openingOptions)
{
    const bool comesBack = ! params.extend.isVoid() && ! params.extend.isUndefined();
    return comesBack ? params.extend : openingOptions;
}

// What one panel restores when the user comes back to a page. The page has kept the values of its main panel and, under "Panels", of all panels.
juce::var getStateOfPanel (const juce::var& pageState, const juce::String& panelName)
{
    const auto panelStates = pageState["Panels"];
    if (! panelStates.isObject())
        return pageState;

    auto state = pageState.clone();
    auto& values = *state.getDynamicObject();
    values.removeProperty ("List");                      // the order and the selected row of the main panel
    values.removeProperty ("ShownCode");                 // the security in the main panel

    const auto ownState = panelStates[juce::Identifier (panelName)];
    if (auto* ownValues = ownState.getDynamicObject())
        for (const auto& [name, value] : ownValues->getProperties())
            values.setProperty (name, value);
    return state;
}

// Under "LINKAGE", a page file names the commands of other panels that this panel follows.
void followLinkedPanels (BaseComponent& panel, const juce::var& links)
{
    for (const auto& link : readElements (links))
        for (const auto& sender : readElements (link, "byComponentName"))
            panel.subscribe (link["funcno"], sender.toString());
}

// The share of the first part in the room of both, from 0 to 1.
float readShare (const juce::var& layout, const char* key) { return static_cast<float> (std::clamp (readDouble (layout, key), 0.0, 1.0)); }

// Whether the panel that gets the user's keys, such as a chart, shows a security that he has chosen in this list.
bool hasShownStockBeenChosenIn (const BaseComponent& list)
{
    const auto* part = BaseContent::getPartWithKeyboard();
    const auto* panelWithKeyboard = part != nullptr ? part->getPanel() : nullptr;
    return panelWithKeyboard != nullptr && panelWithKeyboard->showsStockChosenIn (list);
}
}

BaseContent* BaseContent::keyboardContainer = nullptr;

// openSource names the menu entries that have led the user here. The last of them is the title of the page, until setGroupName changes it.
BaseContent::BaseContent (const juce::StringArray& openSource)
    : RecordedPageView (openSource), groupName (openSource[openSource.size() - 1])
{
    setOpaque (true);
    setSize (600, 400);
    setFocusContainerType (FocusContainerType::keyboardFocusContainer);
}

BaseContent::~BaseContent()
{
    giveAwayKeyboardFocus();                             // Otherwise the toolkit would offer the keyboard to panels that are half destroyed.
    if (keyboardContainer == this)
        keyboardContainer = nullptr;
}

// Builds what a page file describes: two parts, side by side or one above the other, or a single panel.
void BaseContent::buildFromLayout (const juce::var& layout, const ComponentParams& params, const juce::var& openingOptions)
{
    isStacked = static_cast<int> (layout["RESIZEBAR"]) == 1;                     // 1: one part above the other, 0: side by side
    sizedPart = static_cast<Part> (static_cast<int> (layout["RESIZEDCOMPONENT"]));         // the one that has a fixed size
    fixedWidth = std::max (0, readInt (layout, "WIDTH"));
    fixedHeight = std::max (0, readInt (layout, "HIGHT"));
    widthPercent = readShare (layout, "WIDTHPERCENT");
    heightPercent = readShare (layout, "HIGHTPERCENT");

    if (layout["FIRSTCOMPONENT"].isObject() && layout["SECONDCOMPONENT"].isObject())
        buildParts (layout, params, openingOptions);
    else if (layout["CONTENTNAME"].toString().isNotEmpty())
        buildPanel (layout, params, openingOptions);

    if (layout["FOCUSKEYBOARD"])
        takeKeyboard();
}

// Builds both parts. When the user comes back to the page, his keys go to the panel that had them when he left.
void BaseContent::buildParts (const juce::var& layout, const ComponentParams& params, const juce::var& openingOptions)
{
    createFoldButton (layout["EXTENDBUTTONTYPE"], layout["Archive"]);
    firstContent = buildPart (Part::first, layout["FIRSTCOMPONENT"], params, openingOptions);
    secondContent = buildPart (Part::second, layout["SECONDCOMPONENT"], params, openingOptions);
    const auto formerPanelWithKeyboard = readText (getStateToRestore (params, openingOptions), "ListInUse");
    returnKeyboardTo (formerPanelWithKeyboard);
}

// Builds the first or the second part of this split, with all that is inside.
std::unique_ptr<BaseContent> BaseContent::buildPart (Part part, const juce::var& layout, const ComponentParams& params,
                                                     const juce::var& openingOptions)
{
    auto content = std::make_unique<BaseContent>();
    content->setPageName (pageName);
    content->setGroupName (groupName);
    content->urlFilter = urlFilter;

    const bool isFoldedAway = isFolded && foldablePart == part;
    content->setVisible (! isFoldedAway);
    addChildComponent (*content);
    content->buildFromLayout (layout, params, openingOptions);
    return content;
}

// The panel had the user's keys when he left the page. Now that he is back, it gets them again, unless it is folded away.
void BaseContent::returnKeyboardTo (const juce::String& panelName)
{
    const auto* formerPanel = findPanel ([&] (const auto& candidate) { return candidate.getComponentName() == panelName; });
    auto* part = formerPanel != nullptr ? formerPanel->findParentBaseContent() : nullptr;
    if (part != nullptr && part->isVisibleOnPage())
        part->takeKeyboard();
}

// What the page file says about a panel, and the list or web address for which the page was opened.
juce::var BaseContent::makePanelSettings (const juce::var& layout, const ComponentParams& params, const juce::var& openingOptions) const
{
    const auto settings = layout["Archive"].clone();
    auto* values = settings.getDynamicObject();
    if (values == nullptr)
        return settings;

    values->setProperty ("TypeLinkage", params.typeLinkage);
    values->setProperty ("SourceLinkage", params.sourceLinkage);
    if (params.sourceLinkage.isNotEmpty())
        values->setProperty ("defaultBlock", params.sourceLinkage);              // Panels that list the shares of a sector look for it here.

    const auto kind = PanelFactory::kindOf (layout["CONTENTNAME"].toString());
    if (kind == "WebBrowser")
        prepareWebPanel (*values, urlFilter, params, openingOptions);
    else if (kind == "CombineComponent")
        prepareCombinedPanel (*values, params);
    return settings;
}

// The security to begin with: that of the page file, else that which the user saw last on the page, else that for which the page was opened.
static juce::String chooseFirstCode (const juce::var& layout, const juce::var& formerState, const ComponentParams& params)
{
    if (const auto codeOfPageFile = layout["DefaultCode"].toString(); codeOfPageFile.isNotEmpty())
        return codeOfPageFile;
    if (const auto formerCode = formerState["ShownCode"].toString(); formerCode.isNotEmpty())
        return formerCode;
    return params.code;
}

// Makes the panel that the page file names, and tells it which security to show.
void BaseContent::buildPanel (const juce::var& layout, ComponentParams params, const juce::var& openingOptions)
{
    const auto name = layout["CONTENTNAME"].toString();
    const auto settings = makePanelSettings (layout, params, openingOptions);
    if (params.code == settings["url"].toString())
        params.code.clear();                             // The page was opened for a web address, and not for a security.
    const auto stateToRestore = getStateOfPanel (getStateToRestore (params, openingOptions), name);

    panel = PanelFactory::getInstance()->create ({ .componentName = name,
                                                   .groupName = groupName.isNotEmpty() ? groupName : pageTitleOf (pageName),
                                                   .eventId = stateToRestore["eventId"].toString(),
                                                   .stateToRestore = stateToRestore,
                                                   .params = params });
    if (panel == nullptr)
        return;

    panel->container = this;
    addChildComponent (*panel);
    panel->setVisible (isVisibleOnPage());               // A panel that is folded away asks for no data.
    if (! settings.isVoid())
        panel->applyLayoutParams (settings);
    followLinkedPanels (*panel, layout["LINKAGE"]);

    params.code = chooseFirstCode (layout, stateToRestore, params);
    if (params.code.isNotEmpty())
        tellPanelFirstStock (params, openingOptions);
}

// Tells the new panel which security to begin with, and from which list that was chosen.
void BaseContent::tellPanelFirstStock (const ComponentParams& params, const juce::var& openingOptions)
{
    panel->postCommand (ComponentCommand (HubCommand::stockChosen).to (panel->getComponentName())
                           .set ("Code", params.code)
                           .set ("extend", openingOptions)
                           .set ("TypeLinkage", params.typeLinkage)
                           .set ("SourceLinkage", params.sourceLinkage)
                           .set ("StockList", params.stockList));
}

// Makes the button between the two parts, which folds one of them away. The page file says by the type which part that is, if any.
void BaseContent::createFoldButton (int type, const juce::var& settings)
{
    enum { foldsUpperPart = 1, foldsLowerPart, foldsLeftPart, foldsRightPart };
    if (type == (isStacked ? foldsUpperPart : foldsLeftPart))
        foldablePart = Part::first;
    else if (type == (isStacked ? foldsLowerPart : foldsRightPart))
        foldablePart = Part::second;
    else
        return;

    archiveName = settings["ArchiveName"].toString();
    settingsForNewUsers = settings;
    isFolded = isFoldedInSettings();

    foldButton = std::make_unique<DoubleClickCountsOnce<juce::ImageButton>>();
    foldButton->setAlwaysOnTop (true);
    foldButton->setWantsKeyboardFocus (false);
    foldButton->onClick = [this] { foldButtonClicked(); };
    addAndMakeVisible (*foldButton);
    updateFoldButton();
}

// Whether the user has left the part folded away. If he has never used the button, the page file decides.
bool BaseContent::isFoldedInSettings() const
{
    if (isStacked)                                       // A part above or below the other one always begins open.
        return false;
    const auto settingsOfUser = UserSettings::getInstance()->getValue (archiveName);
    const auto& settings = settingsOfUser.isVoid() ? settingsForNewUsers : settingsOfUser;
    const bool isOpen = settings.isObject() && static_cast<int> (settings.getProperty ("extendButton", 1)) != 0;
    return ! isOpen;
}

// Folds the part away or opens it, and keeps that for the next time the user comes to the page.
void BaseContent::foldButtonClicked()
{
    setFolded (! isFolded);
    const bool isOpen = ! isFolded;
    UserSettings::getInstance()->setValue (archiveName, makeObject ({ { "extendButton", isOpen } }));
}

// Folds one of the two parts away, or opens it. While a part that gets the user's keys is folded away, this component gets them.
void BaseContent::setFolded (bool shouldBeFolded)
{
    isFolded = shouldBeFolded;
    auto& part = *getFoldablePart();
    part.setVisible (! isFolded && ! part.hasNothingToShow);

    const bool getsKeys = keyboardContainer == &part || part.isParentOf (keyboardContainer);
    if (isFolded && getsKeys)
    {
        formerKeyboardContainer = keyboardContainer;
        takeKeyboard();
    }
    else if (! isFolded && keyboardContainer == this && formerKeyboardContainer != nullptr)
    {
        formerKeyboardContainer->takeKeyboard();
    }

    updateFoldButton();
    resized();
}

BaseContent* BaseContent::getFoldablePart() const { return (foldablePart == Part::first ? firstContent : secondContent).get(); }

// The button shows an arrow that points where the dividing line will go. Between parts that lie one above the other it has no picture.
void BaseContent::updateFoldButton()
{
    if (foldButton == nullptr || isStacked)
        return;

    const bool pointsLeft = (foldablePart == Part::first) != isFolded;
    const juce::String name (pointsLeft ? "extend_btn_left" : "extend_btn_right");
    const auto image = loadImageFile (name);
    foldButton->setImages (false, true, true, image, 1.0f, {}, loadImageFile (name + "_hover"), 1.0f, {}, image, 1.0f, {});
}

// From now on, this part of the page gets the user's keys first. A text that he is typing is left alone: the page may have come up by itself.
void BaseContent::takeKeyboard()
{
    keyboardContainer = this;
    const auto* field = dynamic_cast<juce::TextEditor*> (getCurrentlyFocusedComponent());
    const bool isTypingText = field != nullptr && ! field->isEmpty();
    if (! isShowing() || isTypingText)
        return;

    const bool isKeyboardInside = hasKeyboardFocus (true);
    if (panel != nullptr && ! isKeyboardInside)
    {
        auto& mainPanel = panel->findInnermostMainPanel();
        if (mainPanel.isShowing())
            mainPanel.grabKeyboardFocus();
        return;
    }
    grabKeyboardFocus();                                 // The toolkit leaves the keyboard to a control inside that has it and can be seen.
}

// Offers a key to the panels in sight until one of them uses it. The list in which the user has chosen the security on show comes first.
bool BaseContent::dispatchToActive (const juce::KeyPress& key)
{
    if (panel != nullptr)
        return panel->keyPressed (key);

    auto* listOfShownStock = findPanel (hasShownStockBeenChosenIn);
    if (listOfShownStock != nullptr && listOfShownStock->keyPressed (key))
        return true;
    for (auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr && part->isVisible() && part->dispatchToActive (key))
            return true;
    return false;
}

// The first panel of the page that is accepted, or null. The first part comes before the second.
BaseComponent* BaseContent::findPanel (const std::function<bool (BaseComponent&)>& accept) const
{
    for (const auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr)
            if (auto* found = part->findPanel (accept))
                return found;
    return panel != nullptr && accept (*panel) ? panel.get() : nullptr;
}

void BaseContent::forEachPanel (const std::function<void (BaseComponent&)>& visit) const
{
    for (const auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr)
            part->forEachPanel (visit);
    if (panel != nullptr)
        visit (*panel);
}

// The panel that stands for the page: its security and its title are those of the page.
BaseComponent* BaseContent::findActiveComponent() const
{
    return findPanel ([] (auto& candidate) { return candidate.isMainModule; });
}

// The panel whose state is kept as that of the page, where the page file names another than the main one.
BaseComponent* BaseContent::findActiveComponentEx() const
{
    return findPanel ([] (auto& candidate) { return candidate.isInitModule; });
}

// What the page needs to look the same when the user comes back to it: the state of its main panel, and under "Panels" that of each panel.
juce::var BaseContent::getPageState() const
{
    const auto* panelNamedByPageFile = findActiveComponentEx();
    const auto* mainPanel = panelNamedByPageFile != nullptr ? panelNamedByPageFile : findActiveComponent();
    auto state = mainPanel != nullptr ? mainPanel->getPageState().clone() : juce::var();

    const auto panelStates = getStatesOfPanels();
    if (panelStates.isEmpty())
        return state;

    if (! state.isObject())
        state = makeObject ({});
    auto& values = *state.getDynamicObject();
    values.setProperty ("Panels", makeObject (panelStates));
    values.setProperty ("ListInUse", getNameOfPanelToReturnTo());
    return state;
}

// The states of the panels, by the names of the panels. Some panels have nothing to keep.
juce::NamedValueSet BaseContent::getStatesOfPanels() const
{
    juce::NamedValueSet states;
    forEachPanel ([&] (const auto& visited)
    {
        if (const auto state = visited.getPageState(); state.isObject())
            states.set (visited.getComponentName(), state);
    });
    return states;
}

// When the user comes back to the page, his keys go to the panel that gets them now. A chart that keeps no state (getPageState) leaves them to the
// list in which he has chosen the chart's security.
juce::String BaseContent::getNameOfPanelToReturnTo() const
{
    auto* panelWithKeyboard = findPanel ([] (auto& candidate) { return candidate.findParentBaseContent() == keyboardContainer; });
    auto* listOfShownStock = findPanel (hasShownStockBeenChosenIn);
    for (auto* candidate : { panelWithKeyboard, listOfShownStock })
        if (candidate != nullptr && candidate->findInnermostMainPanel().getPageState().isObject())
            return candidate->getComponentName();
    return {};
}

// Offers the formula to all panels of the page, and tells whether any of them shows it.
bool BaseContent::showFormula (const std::shared_ptr<CFormula>& formula)
{
    bool isShown = false;
    forEachPanel ([&] (auto& visited)
    {
        if (visited.showFormula (formula))
            isShown = true;
    });
    return isShown;
}

// Asks for the data of all panels again, as after a lost connection. A hidden page does so once it is looked at.
void BaseContent::reloadData()
{
    if (! isVisible())
    {
        needsReload = true;
        return;
    }
    for (auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr)
            part->reloadData();
    if (panel != nullptr)
        panel->reloadData();
}

// Another user has signed in. The foldable part of the page is as he has left it, and the panels show his own data.
void BaseContent::onLoginChanged()
{
    const bool isFoldingKept = archiveName.isNotEmpty();
    if (isFoldingKept && isFoldedInSettings() != isFolded)
        setFolded (! isFolded);
    for (auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr)
            part->onLoginChanged();
    if (panel != nullptr)
        panel->onLoginChanged();
}

void BaseContent::setVisible (bool shouldBeVisible)
{
    Component::setVisible (shouldBeVisible);
    tellPanelsWhetherShown (shouldBeVisible);
    if (shouldBeVisible && needsReload)
    {
        needsReload = false;
        reloadData();
    }
}

// Some panels have windows of their own, so each panel must hear whether the user can see it. A part that is folded away stays hidden.
void BaseContent::tellPanelsWhetherShown (bool isShown)
{
    for (auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr)
            part->tellPanelsWhetherShown (isShown && part->isVisible());
    if (panel != nullptr)
        panel->setVisible (isShown);
}

bool BaseContent::isVisibleOnPage() const
{
    const auto* outer = dynamic_cast<const BaseContent*> (getParentComponent());
    return isVisible() && (outer == nullptr || outer->isVisibleOnPage());
}

void BaseContent::lookAndFeelChanged() { updateFoldButton(); }

void paintFoldStrip (juce::Graphics& g, const juce::Component& button)
{
    g.setColour (getSkinColour (skin::window::background));
    g.fillRect (button.getBounds().withY (0).withHeight (button.getParentHeight()).withTrimmedLeft (1));
}

// Fills the gap between two parts, or the place of a panel that is hidden because it has no security to show.
void BaseContent::paint (juce::Graphics& g)
{
    const int background = panel != nullptr ? skin::window::background : skin::window::pageGaps;
    g.fillAll (getSkinColour (background));
    if (foldButton != nullptr && ! isStacked)
        paintFoldStrip (g, *foldButton);
}

// The panel tells whether it has anything to show. If not, this part of the page is hidden, and the other part gets its room.
void BaseContent::onPanelVisibilityChanged (bool visible)
{
    hasNothingToShow = ! visible;
    if (getParentComponent() == nullptr)
        return;

    const auto* split = dynamic_cast<BaseContent*> (getParentComponent());
    const bool isFoldedAway = split != nullptr && split->isFolded && split->getFoldablePart() == this;
    setVisible (visible && ! isFoldedAway);
    layOutParent();
}

void BaseContent::onPanelLayoutChanged() { layOutParent(); }

void BaseContent::onPanelWidthChanged (int width)
{
    fixedWidth = width;
    layOutParent();
}

void BaseContent::layOutParent()
{
    if (auto* parent = getParentComponent())
        parent->resized();
}

void BaseContent::resized()
{
    const auto area = getLocalBounds();
    if (area.isEmpty())
        return;

    if (panel != nullptr)
        panel->setBounds (area);
    else if (firstContent == nullptr || secondContent == nullptr)
        return;
    else if (isStacked)
        layOutStacked (area);
    else
        layOutSideBySide (area);
}

void BaseContent::layOutSideBySide (juce::Rectangle<int> area)
{
    firstContent->setBounds (area.removeFromLeft (std::max (0, getLeftWidth (area.getWidth()))));
    const auto line = area.removeFromLeft (getLineThickness());
    if (foldButton != nullptr)
        foldButton->setBounds (line.withSizeKeepingCentre (foldButtonWidth, foldButtonLength));
    if (secondContent->isVisible())
        secondContent->setBounds (area);
}

// The width of the left part. A hidden part leaves its room to the other part, except for the button with which the user opens it again.
int BaseContent::getLeftWidth (int wholeWidth) const
{
    if (! firstContent->isVisible())
        return 0;
    if (! secondContent->isVisible())
        return foldButton != nullptr ? wholeWidth - foldButtonWidth : wholeWidth;
    if (sizedPart == Part::first)
        return firstContent->fixedWidth;
    if (sizedPart == Part::second)
        return wholeWidth - secondContent->fixedWidth;
    return static_cast<int> (static_cast<float> (wholeWidth) * widthPercent);
}

// The line between the parts has room for the fold button, which must cover nothing of them.
int BaseContent::getLineThickness() const { return foldButton != nullptr ? foldButtonWidth : lineBetweenParts; }

// The height of a part whose panel the user has minimised to its tab bar. None: it isn't minimised.
std::optional<int> BaseContent::getMinimizedHeight() const
{
    if (panel != nullptr && panel->getMinimizeMode() == BaseComponent::minimized)
        return panel->getCollapsedHeight();
    return {};
}

// Puts one part above the other. A hidden part leaves its room to the other part, except for the button with which the user opens it again.
void BaseContent::layOutStacked (juce::Rectangle<int> area)
{
    const bool hasFoldButton = foldButton != nullptr;
    if (! hasFoldButton && ! firstContent->isVisible())
        secondContent->setBounds (area);
    else if (! hasFoldButton && ! secondContent->isVisible())
        firstContent->setBounds (area);
    else if (sizedPart == Part::none)
        divideHeight (area);
    else if (sizedPart == Part::first)
        stackBelowFixedPart (area);
    else
        stackAboveFixedPart (area);
}

// Divides the height between both parts, with the fold button between them. A hidden part gets nothing.
void BaseContent::divideHeight (juce::Rectangle<int> area)
{
    if (firstContent->isVisible())
        firstContent->setBounds (area.removeFromTop (getUpperHeight (area.getHeight())));
    const auto line = area.removeFromTop (getLineThickness());
    if (foldButton != nullptr)
        foldButton->setBounds (line.withSizeKeepingCentre (foldButtonLength, line.getHeight()));
    if (secondContent->isVisible())
        secondContent->setBounds (area);
}

// The height of the upper part, where neither part has a fixed height. A part that is minimised takes only what its tab bar needs.
int BaseContent::getUpperHeight (int wholeHeight) const
{
    if (! secondContent->isVisible())
        return wholeHeight - getLineThickness();
    if (const auto minimized = firstContent->getMinimizedHeight())
        return *minimized;
    if (const auto minimized = secondContent->getMinimizedHeight())
        return wholeHeight - *minimized;
    return static_cast<int> (static_cast<float> (wholeHeight) * heightPercent);
}

// The upper part has a fixed height, or that of its tab bar while the user has minimised it. The lower one gets the rest.
void BaseContent::stackBelowFixedPart (juce::Rectangle<int> area)
{
    if (area.getHeight() <= firstContent->fixedHeight)                           // no room: both parts stay as they were
        return;
    firstContent->setBounds (area.removeFromTop (firstContent->getMinimizedHeight().value_or (firstContent->fixedHeight)));
    area.removeFromTop (lineBetweenParts);
    secondContent->setBounds (area);
}

// The lower part has a fixed height. The upper one gets the rest.
void BaseContent::stackAboveFixedPart (juce::Rectangle<int> area)
{
    if (area.getHeight() <= secondContent->fixedHeight)                          // no room: both parts stay as they were
        return;
    secondContent->setBounds (area.removeFromBottom (secondContent->fixedHeight));
    area.removeFromBottom (lineBetweenParts);
    firstContent->setBounds (area);
}
