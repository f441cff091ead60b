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

// Tells a web panel which address to load: the one in the page file, else the one for which the page was opened. Whoever opens a page for an
// address gives it in place of a security's code, and the page's title in place of the name of a list.
void prepareWebPanel (juce::DynamicObject& settings, const std::function<void (juce::String&)>& urlFilter, ComponentParams& params,
                      const juce::var& openingOptions)
{
    auto url = settings.getProperty ("url").toString();
    if (urlFilter)
        urlFilter (url);
    else if (openingOptions.hasProperty ("switch"))
        url = url.replace ("#switch#", openingOptions["switch"] ? "1" : "0");    // 1: the user has chosen the page himself

    if (url.isEmpty())
    {
        url = params.code;
        params.code.clear();                             // so that the panel isn't told to show it as a security
        settings.setProperty ("pageTitle", params.sourceLinkage);
    }
    settings.setProperty ("url", url);
}

// A combined panel opens on the kind of list, and its watch list on the group, for which the page was opened.
void prepareCombinedPanel (juce::DynamicObject& settings, const ComponentParams& params)
{
    if (params.typeLinkage != ComponentParams::noList)
        settings.setProperty ("typeLinkage", params.typeLinkage);

    if (const auto* contents = settings.getProperty ("CombineContent").getArray())
        for (const auto& content : *contents)
            if (auto* inner = content.getDynamicObject(); inner != nullptr && content["ContentName"] == "MyStockList")
                inner->setProperty ("SourceLinkage", params.sourceLinkage);
}

// A page to which the user comes back brings the state in which he left it. A page that is opened anew gets what its opener asks for.
const juce::var& getStateToRestore (const ComponentParams& params, const juce::var& openingOptions)
{
    const bool comesBack = ! params.extend.isVoid() && ! params.extend.isUndefined();
    return comesBack ? params.extend : openingOptions;
}

// What one panel has to restore when the user comes back to a page. The state of a page holds the values of its main panel and, under "Panels",
// those of each panel by its name.
juce::var getStateOfPanel (const juce::var& pageState, const juce::String& panelName)
{
    const auto panelStates = pageState["Panels"];
    if (! panelStates.isObject())
        return pageState;

    auto state = pageState.clone();
    auto& values = *state.getDynamicObject();
    values.removeProperty ("List");                      // of the main panel, as is the security on show
    values.removeProperty ("ShownCode");

    const auto ownState = panelStates[juce::Identifier (panelName)];
    if (auto* ownValues = ownState.getDynamicObject())
        for (const auto& [name, value] : ownValues->getProperties())
            values.setProperty (name, value);
    return state;
}

// "LINKAGE" in a page file: the panel follows these commands of these other panels.
void followLinkedPanels (BaseComponent& panel, const juce::var& links)
{
    for (const auto& link : readElements (links))
        for (const auto& sender : readElements (link, "byComponentName"))
            panel.subscribe (link["funcno"], sender.toString());
}

// The share of the first part in the room of both, from 0 to 1.
float readShare (const juce::var& layout, const char* key) { return static_cast<float> (std::clamp (readDouble (layout, key), 0.0, 1.0)); }

// While the user is at a chart, this tells which list he chose its security in. Keys that the chart has no use for go to that list.
bool isListOfPanelInUse (const BaseComponent& list)
{
    const auto* part = BaseContent::getPartWithKeyboard();
    const auto* panelInUse = part != nullptr ? part->getPanel() : nullptr;
    return panelInUse != nullptr && panelInUse->showsStockChosenIn (list);
}
}

BaseContent* BaseContent::keyboardContainer = nullptr;

// The page's title is the last step of the path by which it was opened, until setGroupName gives it another.
BaseContent::BaseContent (const juce::StringArray& openSource)
    : RecordedPageView (openSource), groupName (openSource[openSource.size() - 1])  // empty without a path
{
    setOpaque (true);
    setSize (600, 400);
    setFocusContainerType (FocusContainerType::keyboardFocusContainer);
}

BaseContent::~BaseContent()
{
    giveAwayKeyboardFocus();                             // else the toolkit would ask panels that are half destroyed who is to have it
    if (keyboardContainer == this)
        keyboardContainer = nullptr;
}

//======================================================================================================================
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

void BaseContent::buildParts (const juce::var& layout, const ComponentParams& params, const juce::var& openingOptions)
{
    createFoldButton (layout["EXTENDBUTTONTYPE"], layout["Archive"]);
    firstContent = buildPart (Part::first, layout["FIRSTCOMPONENT"], params, openingOptions);
    secondContent = buildPart (Part::second, layout["SECONDCOMPONENT"], params, openingOptions);
    returnKeyboardToList (readText (getStateToRestore (params, openingOptions), "ListInUse"));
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

// The user comes back to the page: his keys go to the list that had them when he left, unless it is folded away.
void BaseContent::returnKeyboardToList (const juce::String& listName)
{
    if (listName.isEmpty())
        return;
    const auto* list = findPanel ([&] (const auto& each) { return each.getComponentName() == listName; });
    if (list == nullptr)
        return;
    auto* part = list->findParentBaseContent();
    if (part->isPlaceShown())
        part->takeKeyboard();
}

// What the page file says about a panel, completed by the list or the web address for which the page was opened.
juce::var BaseContent::makePanelSettings (const juce::var& layout, ComponentParams& params, const juce::var& openingOptions) const
{
    const auto settings = layout["Archive"].clone();     // the page file's description stays as it is
    auto* values = settings.getDynamicObject();
    if (values == nullptr)
        return settings;

    if (params.sourceLinkage.isNotEmpty())
        values->setProperty ("defaultBlock", params.sourceLinkage);
    values->setProperty ("TypeLinkage", params.typeLinkage);
    values->setProperty ("SourceLinkage", params.sourceLinkage);

    const auto kind = PanelFactory::kindOf (layout["CONTENTNAME"].toString());
    if (kind == "WebBrowser")
        prepareWebPanel (*values, urlFilter, params, openingOptions);
    else if (kind == "CombineComponent")
        prepareCombinedPanel (*values, params);
    return settings;
}

// The security to begin with: the one that the page file names, else the one that was on show when the user left the page, else the one for
// which the page was opened.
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
    panel->setVisible (isPlaceShown());                  // a panel in a folded part asks for no data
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

//======================================================================================================================
// Makes the button on the line between the parts, which folds one of them away. Its type, from the page file, says which part that is. With any
// other type, there is no button.
void BaseContent::createFoldButton (int type, const juce::var& archive)
{
    enum { foldsUpperPart = 1, foldsLowerPart, foldsLeftPart, foldsRightPart };
    if (type == (isStacked ? foldsUpperPart : foldsLeftPart))
        foldablePart = Part::first;
    else if (type == (isStacked ? foldsLowerPart : foldsRightPart))
        foldablePart = Part::second;
    else
        return;

    archiveName = archive["ArchiveName"].toString();
    foldSettings = archive;
    isFolded = isFoldedByUser();

    foldButton = std::make_unique<DoubleClickCountsOnce<juce::ImageButton>>();
    foldButton->setAlwaysOnTop (true);
    foldButton->setWantsKeyboardFocus (false);
    foldButton->onClick = [this] { foldButtonClicked(); };
    addAndMakeVisible (*foldButton);
    updateFoldButton();
}

// Whether the present user has folded the part away. As long as he hasn't used the button, it is as the page file says. Parts that lie one
// above the other begin open.
bool BaseContent::isFoldedByUser() const
{
    if (isStacked)
        return false;
    auto state = archiveName.isNotEmpty() ? UserSettings::getInstance()->getValue (archiveName) : juce::var();
    if (state.isVoid())
        state = foldSettings;
    const bool isOpen = state.isObject() && static_cast<int> (state.getProperty ("extendButton", 1)) != 0;
    return ! isOpen;
}

void BaseContent::foldButtonClicked()
{
    setFolded (! isFolded);

    if (archiveName.isNotEmpty())
        UserSettings::getInstance()->setValue (archiveName, makeObject ({ { "extendButton", ! isFolded } }));
}

// Folds one part away or opens it. If the user's keys go to that part, they go to the whole split until the part is open again.
void BaseContent::setFolded (bool shouldBeFolded)
{
    isFolded = shouldBeFolded;
    auto& part = *getFoldablePart();
    part.setVisible (! isFolded && ! part.panelWantsNoRoom);

    const bool hasKeyboard = keyboardContainer == &part || part.isParentOf (keyboardContainer);
    if (isFolded && hasKeyboard)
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

//======================================================================================================================
// From now on, this part of the page gets the user's keys first. A text that he is typing is left alone: the page may have come up by itself.
void BaseContent::takeKeyboard()
{
    keyboardContainer = this;
    const auto* field = dynamic_cast<juce::TextEditor*> (getCurrentlyFocusedComponent());
    const bool isTypingText = field != nullptr && ! field->isEmpty();
    if (! isShowing() || isTypingText)
        return;

    const bool isKeyboardInside = hasKeyboardFocus (true);
    if (panel == nullptr || isKeyboardInside)
    {
        grabKeyboardFocus();                             // changes nothing if a control inside has the keyboard and is in sight
        return;
    }
    auto& mainPanel = panel->findInnermostMainPanel();
    if (mainPanel.isShowing())                           // it is hidden while another panel takes its place
        mainPanel.grabKeyboardFocus();
}

// Offers a key that the user has pressed to the panels in sight, until one has a use for it. Returns whether one had.
bool BaseContent::dispatchToActive (const juce::KeyPress& key)
{
    if (panel != nullptr)
        return panel->keyPressed (key);

    if (auto* list = findPanel (isListOfPanelInUse); list != nullptr && list->keyPressed (key))
        return true;
    for (auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr && part->isVisible() && part->dispatchToActive (key))
            return true;
    return false;
}

// The first panel of the page that is accepted, or null. The first part comes before the second.
BaseComponent* BaseContent::findPanel (const std::function<bool (BaseComponent&)>& accept) const
{
    if (firstContent != nullptr)
        if (auto* found = firstContent->findPanel (accept))
            return found;
    if (secondContent != nullptr)
        if (auto* found = secondContent->findPanel (accept))
            return found;
    return panel != nullptr && accept (*panel) ? panel.get() : nullptr;
}

void BaseContent::forEachPanel (const std::function<void (BaseComponent&)>& visit) const
{
    findPanel ([&] (auto& each)
    {
        visit (each);
        return false;                                    // go on
    });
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
    // The page file can name another panel than the main one, whose state then stands for the page.
    const auto* panelForPage = findActiveComponentEx();
    if (panelForPage == nullptr)
        panelForPage = findActiveComponent();
    auto state = panelForPage != nullptr ? panelForPage->getPageState().clone() : juce::var();

    const auto panelStates = getStatesOfPanels();
    if (panelStates.isEmpty())
        return state;

    if (! state.isObject())
        state = makeObject ({});
    auto& values = *state.getDynamicObject();
    values.setProperty ("Panels", makeObject (panelStates));
    values.setProperty ("ListInUse", getNameOfListInUse());
    return state;
}

// The states of all panels that keep one, by the names of the panels.
juce::NamedValueSet BaseContent::getStatesOfPanels() const
{
    juce::NamedValueSet states;
    forEachPanel ([&] (const auto& each)
    {
        if (const auto state = each.getPageState(); state.isObject())
            states.set (each.getComponentName(), state);
    });
    return states;
}

// The panel that is to get the user's keys when he comes back to the page: the one that he is using. Charts beside a list keep no state, and
// leave the keys to the list in which their security was chosen.
juce::String BaseContent::getNameOfListInUse() const
{
    const auto keepsState = [] (auto& each) { return each.findInnermostMainPanel().getPageState().isObject(); };
    const auto* list = findPanel ([&] (auto& each) { return each.findParentBaseContent() == keyboardContainer && keepsState (each); });
    if (list == nullptr)
        list = findPanel ([&] (auto& each) { return isListOfPanelInUse (each) && keepsState (each); });
    return list != nullptr ? list->getComponentName() : juce::String();
}

// Offers the formula to all panels of the page, and tells whether any of them shows it.
bool BaseContent::showFormula (const std::shared_ptr<CFormula>& formula)
{
    bool isShown = false;
    forEachPanel ([&] (auto& each)
    {
        if (each.showFormula (formula))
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

// Another user may have folded the part away or not, and the panels show what is his.
void BaseContent::onLoginChanged()
{
    if (archiveName.isNotEmpty() && isFoldedByUser() != isFolded)
        setFolded (! isFolded);
    for (auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr)
            part->onLoginChanged();
    if (panel != nullptr)
        panel->onLoginChanged();
}

//======================================================================================================================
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

// Some panels have windows of their own, so each must hear whether it is on show. What is folded away stays so.
void BaseContent::tellPanelsWhetherShown (bool isShown)
{
    for (auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr)
            part->tellPanelsWhetherShown (isShown && part->isVisible());
    if (panel != nullptr)
        panel->setVisible (isShown);
}

bool BaseContent::isPlaceShown() const
{
    const auto* outer = dynamic_cast<const BaseContent*> (getParentComponent());
    return isVisible() && (outer == nullptr || outer->isPlaceShown());
}

void BaseContent::lookAndFeelChanged() { updateFoldButton(); }

void paintFoldStrip (juce::Graphics& g, const juce::Component& button)
{
    g.setColour (getSkinColour (skin::window::background));
    g.fillRect (button.getBounds().withY (0).withHeight (button.getParentHeight()).withTrimmedLeft (1));
}

void BaseContent::paint (juce::Graphics& g)
{
    g.fillAll (getSkinColour (panel != nullptr ? skin::window::background : skin::window::pageGaps));    // seen while a panel without security hides
    if (foldButton != nullptr && ! isStacked)
        paintFoldStrip (g, *foldButton);
}

// The panel in this part of the page wants room, or none, as it has nothing to show. The other part then gets all of it.
void BaseContent::onPanelVisibilityChanged (bool visible)
{
    panelWantsNoRoom = ! visible;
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

//======================================================================================================================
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

// Of two parts side by side, the width of the left one. A part that is hidden leaves its room to the other.
int BaseContent::getLeftWidth (int wholeWidth) const
{
    if (! firstContent->isVisible())
        return 0;
    if (! secondContent->isVisible())
        return foldButton != nullptr ? wholeWidth - getLineThickness() : wholeWidth;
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

// One part above the other.
void BaseContent::layOutStacked (juce::Rectangle<int> area)
{
    const bool onlyOneVisible = ! firstContent->isVisible() || ! secondContent->isVisible();
    if (onlyOneVisible && foldButton == nullptr)
        (firstContent->isVisible() ? firstContent : secondContent)->setBounds (area);
    else if (sizedPart == Part::none)
        stackByShares (area);
    else if (sizedPart == Part::first)
        stackBelowFixedPart (area);
    else
        stackAboveFixedPart (area);
}

void BaseContent::stackByShares (juce::Rectangle<int> area)
{
    if (firstContent->isVisible())
        firstContent->setBounds (area.removeFromTop (getUpperHeight (area.getHeight())));
    const auto line = area.removeFromTop (getLineThickness());
    if (foldButton != nullptr)
        foldButton->setBounds (line.withSizeKeepingCentre (foldButtonLength, line.getHeight()));
    if (secondContent->isVisible())
        secondContent->setBounds (area);
}

// Of two parts that share the height, that of the upper one. A part that is minimised takes only what its tab bar needs.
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
