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
constexpr int foldButtonWidth = 10, foldButtonLength = 80;

// Tells a web panel what to load. If the page file names no address, it is that for which the page was opened: the opener puts the address
// in place of the security's code, and the title in place of the list.
void prepareWebPanel (juce::DynamicObject& settings, const std::function<void (juce::String&)>& urlFilter, ComponentParams& params,
                      const juce::var& extend)
{
    auto url = settings.getProperty ("url").toString();
    if (urlFilter)
        urlFilter (url);
    else if (extend.hasProperty ("switch"))
        url = url.replace ("#switch#", extend["switch"] ? "1" : "0");            // 1: the user has chosen the page himself

    if (url.isEmpty())
    {
        url = params.code;
        params.code.clear();                             // it is no security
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

// A page that comes back brings the state in which the user left it along with its security. Any other gets what its opener asks for.
const juce::var& getStateToRestore (const ComponentParams& params, const juce::var& askedByOpener)
{
    const bool comesBack = ! params.extend.isVoid() && ! params.extend.isUndefined();
    return comesBack ? params.extend : askedByOpener;
}

// The part of a page's state that one of its panels is to restore. A page keeps the values of its main panel, and in "Panels", by name, those
// of each panel.
juce::var getStateOfPanel (const juce::var& pageState, const juce::String& panelName)
{
    const auto panelStates = pageState["Panels"];
    if (! panelStates.isObject())
        return pageState;

    auto state = pageState.clone();
    auto& properties = *state.getDynamicObject();
    for (const auto* ofMainPanel : { "List", "ShownCode" })
        properties.removeProperty (ofMainPanel);
    if (auto* ownState = panelStates[juce::Identifier (panelName)].getDynamicObject())
        for (const auto& [name, value] : ownState->getProperties())
            properties.setProperty (name, value);
    return state;
}

// "LINKAGE" in a page file: the panel follows these commands of these other panels.
void followLinkedPanels (BaseComponent& panel, const juce::var& links)
{
    for (const auto& link : readElements (links))
        for (const auto& sender : readElements (link, "byComponentName"))
            panel.subscribe (link["funcno"], sender.toString());
}

// While the user is at a chart, this tells which list he chose its security in. Keys that the chart has no use for go to that list.
bool isListOfPanelInUse (const BaseComponent& list)
{
    const auto* part = BaseContent::getKeyboardContainer();
    const auto* panelInUse = part != nullptr ? part->getPanel() : nullptr;
    return panelInUse != nullptr && panelInUse->showsStockChosenIn (list);
}
}

BaseContent* BaseContent::keyboardContainer = nullptr;

// The page's title is the last step of the path by which it was opened, until setGroupName gives it another.
BaseContent::BaseContent (const juce::StringArray& openSource)
    : CBuriedPoint (openSource), groupName (openSource[openSource.size() - 1])   // empty without a path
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
// Builds what the node of a page file describes: two parts, side by side or one above the other, or a single panel.
void BaseContent::buildFromLayout (const juce::var& node, const ComponentParams& params, const juce::var& extend)
{
    constexpr int levelLine = 1;                         // "RESIZEBAR": the line between the parts lies level; 0: it is upright
    isStacked = static_cast<int> (node["RESIZEBAR"]) == levelLine;
    sizedPart = static_cast<Part> (static_cast<int> (node["RESIZEDCOMPONENT"]));
    fixedWidth = std::max (0, readInt (node, "WIDTH"));
    fixedHeight = std::max (0, readInt (node, "HIGHT"));
    widthPercent = static_cast<float> (std::clamp (readDouble (node, "WIDTHPERCENT"), 0.0, 1.0));
    heightPercent = static_cast<float> (std::clamp (readDouble (node, "HIGHTPERCENT"), 0.0, 1.0));

    if (node["FIRSTCOMPONENT"].isObject() && node["SECONDCOMPONENT"].isObject())
        buildParts (node, params, extend);
    else if (node["CONTENTNAME"].toString().isNotEmpty())
        buildPanel (node, params, extend);

    if (node["FOCUSKEYBOARD"])
        takeKeyboard();
}

void BaseContent::buildParts (const juce::var& node, const ComponentParams& params, const juce::var& extend)
{
    createFoldButton (node["EXTENDBUTTONTYPE"], node["Archive"]);

    const auto build = [&] (const char* key, Part part)
    {
        auto content = std::make_unique<BaseContent>();
        content->setPageName (pageName);
        content->setGroupName (groupName);
        content->urlFilter = urlFilter;
        if (isFolded && foldingPart == part)
            addChildComponent (*content);
        else
            addAndMakeVisible (*content);
        content->buildFromLayout (node[key], params, extend);
        return content;
    };
    firstContent = build ("FIRSTCOMPONENT", Part::first);
    secondContent = build ("SECONDCOMPONENT", Part::second);

    returnKeyboardToList (readText (getStateToRestore (params, extend), "ListInUse"));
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

// What the page file says about a panel, completed by the list for which the page was opened.
juce::var BaseContent::makePanelSettings (const juce::var& node, ComponentParams& params, const juce::var& extend) const
{
    const auto settings = node["Archive"].clone();       // the page file's description stays as it is
    auto* object = settings.getDynamicObject();
    if (object == nullptr)
        return settings;

    if (params.sourceLinkage.isNotEmpty())
        object->setProperty ("defaultBlock", params.sourceLinkage);
    object->setProperty ("TypeLinkage", params.typeLinkage);
    object->setProperty ("SourceLinkage", params.sourceLinkage);

    const auto kind = PanelFactory::kindOf (node["CONTENTNAME"].toString());
    if (kind == "WebBrowser")
        prepareWebPanel (*object, urlFilter, params, extend);
    else if (kind == "CombineComponent")
        prepareCombinedPanel (*object, params);
    return settings;
}

// The security to begin with: the one that the page file names, else the one that was on show when the user left the page, else the one for
// which the page was opened.
static juce::String chooseFirstCode (const juce::var& node, const juce::var& formerState, const ComponentParams& params)
{
    if (const auto codeOfPageFile = node["DefaultCode"].toString(); codeOfPageFile.isNotEmpty())
        return codeOfPageFile;
    if (const auto formerCode = formerState["ShownCode"].toString(); formerCode.isNotEmpty())
        return formerCode;
    return params.code;
}

// Makes the panel that the page file names, and tells it which security to show.
void BaseContent::buildPanel (const juce::var& node, const ComponentParams& params, const juce::var& extend)
{
    const auto name = node["CONTENTNAME"].toString();
    auto panelParams = params;
    const auto settings = makePanelSettings (node, panelParams, extend);
    const auto formerState = getStateOfPanel (getStateToRestore (params, extend), name);

    panel = PanelFactory::getInstance()->create ({ .componentName = name,
                                                   .groupName = groupName.isNotEmpty() ? groupName : pageTitleOf (pageName),
                                                   .eventId = formerState["eventId"].toString(),
                                                   .pageParams = [formerState] { return formerState; },
                                                   .params = panelParams });
    if (panel == nullptr)
        return;

    panel->container = this;
    addChildComponent (*panel);
    panel->setVisible (isPlaceShown());                  // a panel in a folded part asks for no data
    if (! settings.isVoid())
        panel->applyLayoutParams (settings);
    followLinkedPanels (*panel, node["LINKAGE"]);

    if (const auto code = chooseFirstCode (node, formerState, panelParams); code.isNotEmpty())
        panel->postToSelf (ComponentCommand (HubCommand::stockChosen).to (name)
                               .set ("Code", code)
                               .set ("extend", extend)
                               .set ("TypeLinkage", params.typeLinkage)
                               .set ("SourceLinkage", params.sourceLinkage)
                               .set ("StockList", params.stockList));
}

//======================================================================================================================
// The button on the line between the parts, which folds one of them away. No button, if the page file's type doesn't fit how the parts lie.
void BaseContent::createFoldButton (int type, const juce::var& archive)
{
    enum { foldsUpperPart = 1, foldsLowerPart, foldsLeftPart, foldsRightPart };
    const bool foldsFirst = type == (isStacked ? foldsUpperPart : foldsLeftPart);
    const bool foldsSecond = type == (isStacked ? foldsLowerPart : foldsRightPart);
    if (! foldsFirst && ! foldsSecond)
        return;

    foldingPart = foldsFirst ? Part::first : Part::second;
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
    auto state = archiveName.isNotEmpty() ? CustomMgr::getInstance()->getValue (archiveName) : juce::var();
    if (state.isVoid())
        state = foldSettings;
    const bool isOpen = state.isObject() && static_cast<int> (state.getProperty ("extendButton", 1)) != 0;
    return ! isOpen;
}

void BaseContent::foldButtonClicked()
{
    setFolded (! isFolded);

    if (archiveName.isNotEmpty())
        CustomMgr::getInstance()->setValue (archiveName, makeObject ({ { "extendButton", ! isFolded } }));
}

// Folds one part away or opens it. If the user's keys go to that part, this split holds them until it is open again.
void BaseContent::setFolded (bool shouldBeFolded)
{
    isFolded = shouldBeFolded;
    auto& part = *getFoldingPart();
    part.setVisible (! isFolded && ! part.panelWantsNoRoom);

    const bool hasKeyboard = keyboardContainer == &part || part.isParentOf (keyboardContainer);
    if (isFolded && hasKeyboard)
    {
        foldedKeyboardContainer = keyboardContainer;
        takeKeyboard();
    }
    else if (! isFolded && keyboardContainer == this && foldedKeyboardContainer != nullptr)
    {
        foldedKeyboardContainer->takeKeyboard();
    }

    updateFoldButton();
    resized();
}

BaseContent* BaseContent::getFoldingPart() const { return (foldingPart == Part::first ? firstContent : secondContent).get(); }

// The button shows an arrow that points where the dividing line will go. Between parts that lie one above the other it has no picture.
void BaseContent::updateFoldButton()
{
    if (foldButton == nullptr || isStacked)
        return;

    const bool pointsLeft = (foldingPart == Part::first) != isFolded;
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

    if (panel == nullptr || hasKeyboardFocus (true))
        grabKeyboardFocus();                             // the toolkit leaves the keyboard with a control in here that has it and is in sight
    else if (auto& mainPanel = panel->findInnermostMainPanel(); mainPanel.isShowing())       // not while that is being replaced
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

// What the page needs to look the same when the user comes back to it: the state of its main panel, with that of each panel under "Panels".
juce::var BaseContent::getPageState() const
{
    const auto* mainPanel = findActiveComponentEx();
    if (mainPanel == nullptr)
        mainPanel = findActiveComponent();
    auto state = mainPanel != nullptr ? mainPanel->getPageState().clone() : juce::var();

    juce::NamedValueSet panelStates;
    forEachPanel ([&] (const auto& each)
    {
        if (const auto own = each.getPageState(); own.isObject())
            panelStates.set (each.getComponentName(), own);
    });
    if (panelStates.isEmpty())
        return state;

    if (! state.isObject())
        state = makeObject ({});
    state.getDynamicObject()->setProperty ("Panels", makeObject (panelStates));
    state.getDynamicObject()->setProperty ("ListInUse", getNameOfListInUse());
    return state;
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
    const bool isFoldedAway = split != nullptr && split->isFolded && split->getFoldingPart() == this;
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
int BaseContent::getLineThickness() const { return foldButton != nullptr ? foldButtonWidth : 1; }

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
    else
        stackAroundFixedPart (area);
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

// One part has a fixed height, the other gets the rest. Where there is no room for the fixed one, both stay as they were.
void BaseContent::stackAroundFixedPart (juce::Rectangle<int> area)
{
    const bool isUpperFixed = sizedPart == Part::first;
    auto& fixedPart = isUpperFixed ? *firstContent : *secondContent;
    auto& otherPart = isUpperFixed ? *secondContent : *firstContent;
    if (area.getHeight() <= fixedPart.fixedHeight)
        return;

    constexpr int lineHeight = 1;
    if (isUpperFixed)
    {
        fixedPart.setBounds (area.removeFromTop (fixedPart.getMinimizedHeight().value_or (fixedPart.fixedHeight)));
        area.removeFromTop (lineHeight);
    }
    else
    {
        fixedPart.setBounds (area.removeFromBottom (fixedPart.fixedHeight));
        area.removeFromBottom (lineHeight);
    }
    otherPart.setBounds (area);
}
