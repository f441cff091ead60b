#include "shell/framework/BaseContent.h"

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "shell/framework/PageTitles.h"
#include "widgets/DoubleClicks.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int foldButtonWidth = 10, foldButtonLength = 80, lineBetweenParts = 1;

// Completes a web address: with the given function or, if there is none, by filling in "#switch#".
juce::String completeAddress (juce::String address, const std::function<void (juce::String&)>& complete, const juce::var& openingOptions)
{
    if (complete)
        complete (address);
    else if (openingOptions.hasProperty ("switch"))
        address = address.replace ("#switch#", openingOptions["switch"] ? "1" : "0");
    return address;
}

// Tells a panel which web page to load. The address comes from the file that describes the panel or, if there is none,
// from whoever has opened the panel's page.
void prepareWebPanel (const juce::var& settings, const juce::String& addressInPageFile, const ComponentParams& params)
{
    auto& values = *settings.getDynamicObject();
    if (addressInPageFile.isNotEmpty())
        return values.setProperty ("url", addressInPageFile);

    // For a web page, `sourceLinkage` holds the title and `code` the address. For other panels, they name a list of
    // shares and a share.
    const auto &requestedTitle = params.sourceLinkage, &requestedAddress = params.code;
    values.setProperty ("pageTitle", requestedTitle);
    values.setProperty ("url", requestedAddress);
}

// Tells a panel with tabs which kind of list to open first, and its watch list which group of stocks to show.
void preparePanelWithTabs (const juce::var& settings, const ComponentParams& params)
{
    const int kindOfList = params.typeLinkage;
    const auto& groupToShow = params.sourceLinkage;
    if (kindOfList != ComponentParams::noList)
        settings.getDynamicObject()->setProperty ("typeLinkage", kindOfList);
    for (const auto& tab : readElements (settings["CombineContent"]))
        if (tab["ContentName"] == "MyStockList")
            tab.getDynamicObject()->setProperty ("SourceLinkage", groupToShow);
}

// Tells a panel for which list the page was opened. Rankings read the name of the list from "defaultBlock".
void setRequestedList (const juce::var& settings, const ComponentParams& params)
{
    auto& values = *settings.getDynamicObject();
    const int kindOfList = params.typeLinkage;
    const auto& nameOfList = params.sourceLinkage;
    values.setProperty ("TypeLinkage", kindOfList);
    values.setProperty ("SourceLinkage", nameOfList);
    if (nameOfList.isNotEmpty())
        values.setProperty ("defaultBlock", nameOfList);
}

// A page to which the user comes back brings the state in which he left it. A page that is opened anew gets what its opener asks for.
const juce::var& getStateToRestore (const ComponentParams& params, const juce::var& openingOptions)
{
    const bool comesBack = ! params.extend.isVoid() && ! params.extend.isUndefined();
    return comesBack ? params.extend : openingOptions;
}

// When the user comes back to a page, it looks as he left it. `pageState` holds what is needed for that. This function
// returns the part of it that counts for all panels of the page.
juce::var getCommonState (const juce::var& pageState)
{
    auto state = pageState.clone();

    // The place in a list and the share in a chart only concern the panel that shows them.
    state.getDynamicObject()->removeProperty ("List");
    state.getDynamicObject()->removeProperty ("ShownCode");
    return state;
}

void copyValues (const juce::var& source, const juce::var& target)
{
    if (auto* values = source.getDynamicObject())
        for (const auto& property : values->getProperties())
            target.getDynamicObject()->setProperty (property.name, property.value);
}

// Returns what a panel needs to begin as the user left it when he was on this page before.
juce::var getStateOfPanel (const juce::var& pageState, const juce::String& panelName)
{
    // On a page that is opened anew, `pageState` is what the opener of the page asks for, and is for all panels.
    const auto panelStates = pageState["Panels"];
    const bool isOpenedAnew = ! panelStates.isObject();
    if (isOpenedAnew)
        return pageState;

    // The panel's own values are added to those that all panels have in common.
    auto state = getCommonState (pageState);
    copyValues (panelStates[juce::Identifier (panelName)], state);
    return state;
}

// Lets a panel follow other panels. Each link in the page file has the number of a command, and the names of the panels that send it.
void followLinkedPanels (BaseComponent& panel, const juce::var& links)
{
    for (const auto& link : readElements (links))
        for (const auto& senderName : readElements (link, "byComponentName"))
            panel.subscribe (link["funcno"], senderName.toString());
}

// The share of the first part in the room of both, from 0 to 1.
float readShare (const juce::var& layout, const char* key) { return static_cast<float> (std::clamp (readDouble (layout, key), 0.0, 1.0)); }

// Whether the panel that the user works with shows a stock that he has chosen in this list.
bool isSourceOfShownStock (const BaseComponent& list)
{
    const auto* panelInUse = BaseContent::getPanelWithKeyboard();
    return panelInUse != nullptr && panelInUse->showsStockChosenIn (list);
}

bool hasKeyboard (const BaseComponent& panel) { return panel.findParentBaseContent() == BaseContent::getPartWithKeyboard(); }
bool hasStateToKeep (BaseComponent& panel) { return panel.findPanelForKeyboard().getPageState().isObject(); }
}

BaseContent* BaseContent::keyboardContainer = nullptr;

// Makes an empty page of the main window, or a part of a page. `openedFrom` names the menu entries that have led the
// user here, for statistics. The last of them is the title of the page, which is empty if there are none.
BaseContent::BaseContent (const juce::StringArray& openedFrom) : RecordedPageView (openedFrom), groupName (openedFrom[openedFrom.size() - 1])
{
    setOpaque (true);

    // The window changes this size when it shows the page.
    setSize (600, 400);

    // The Tab key doesn't lead out of this part of the page.
    setFocusContainerType (FocusContainerType::keyboardFocusContainer);
}

BaseContent::~BaseContent()
{
    giveAwayKeyboardFocus();                             // Otherwise the toolkit would offer the keyboard to panels that are half destroyed.
    if (keyboardContainer == this)
        keyboardContainer = nullptr;
}

// Reads from a page file how a page is divided into two parts, one of which may have a fixed size.
void BaseContent::readDivision (const juce::var& layout)
{
    // With any other value, the parts stand side by side.
    constexpr int oneAboveTheOther = 1;
    isStacked = static_cast<int> (layout["RESIZEBAR"]) == oneAboveTheOther;

    // In spite of its name, "RESIZEDCOMPONENT" is the part that keeps its size.
    sizedPart = static_cast<Part> (static_cast<int> (layout["RESIZEDCOMPONENT"]));

    // If neither part has a fixed size, the first one gets this fraction of the width or height.
    widthPercent = readShare (layout, "WIDTHPERCENT");
    heightPercent = readShare (layout, "HIGHTPERCENT");
}

// Builds a page, or a part of it, as the page file describes it: divided into two parts, or with a single panel.
void BaseContent::buildFromLayout (const juce::var& layout, const ComponentParams& params, const juce::var& openingOptions)
{
    fixedWidth = std::max (0, readInt (layout, "WIDTH"));
    fixedHeight = std::max (0, readInt (layout, "HIGHT"));
    readDivision (layout);
    if (layout["FIRSTCOMPONENT"].isObject() && layout["SECONDCOMPONENT"].isObject())
        buildParts (layout, params, openingOptions);
    else if (layout["CONTENTNAME"].toString().isNotEmpty())
        buildPanel (layout, params, openingOptions);

    if (layout["FOCUSKEYBOARD"])
        takeKeyboard();
}

// Builds the two parts into which a page is divided, as the page file (`layout`) describes them.
void BaseContent::buildParts (const juce::var& layout, const ComponentParams& params, const juce::var& openingOptions)
{
    // A button may fold one part away. This comes first, as it finds out whether that part begins folded.
    createFoldButton (layout["EXTENDBUTTONTYPE"], layout["Archive"]);
    firstContent = buildPart (Part::first, layout["FIRSTCOMPONENT"], params, openingOptions);
    secondContent = buildPart (Part::second, layout["SECONDCOMPONENT"], params, openingOptions);

    // If the user comes back to the page, the panel that had the keyboard when he left gets it again.
    const auto formerPanelWithKeyboard = readText (getStateToRestore (params, openingOptions), "ListInUse");
    returnKeyboardTo (formerPanelWithKeyboard);
}

// A page of the main window can be divided into two parts. This builds one of them from its description in a file
// (`layout`). The part can be divided again.
std::unique_ptr<BaseContent> BaseContent::buildPart (Part part, const juce::var& layout, const ComponentParams& params,
                                                     const juce::var& openingOptions)
{
    auto content = std::make_unique<BaseContent>();
    content->setPageName (pageName);
    content->setGroupName (groupName);
    content->urlFilter = urlFilter;

    // The part may begin folded away. The button between the two parts opens it.
    const bool isPartFolded = isFolded && foldablePart == part;
    content->setVisible (! isPartFolded);
    addChildComponent (*content);
    content->buildFromLayout (layout, params, openingOptions);
    return content;
}

// When the user comes back to a page, the panel that had the keyboard gets the keyboard again.
void BaseContent::returnKeyboardTo (const juce::String& panelName)
{
    const auto* namedPanel = findPanelWhere ([&] (const auto& candidate) { return candidate.getComponentName() == panelName; });
    auto* part = namedPanel != nullptr ? namedPanel->findParentBaseContent() : nullptr;

    // The part of the page that contains the panel hands the keyboard on to the panel. The user may have folded this
    // part away: then the keyboard stays where it is.
    if (part != nullptr && part->isVisibleOnPage())
        part->takeKeyboard();
}

// Returns the settings of a panel: those in the page file (`layout`), and what the page was opened for.
juce::var BaseContent::makePanelSettings (const juce::var& layout, const ComponentParams& params, const juce::var& openingOptions) const
{
    auto settings = layout["Archive"].clone();
    if (settings.getDynamicObject() == nullptr)
        return settings;
    setRequestedList (settings, params);
    const auto kindOfPanel = PanelFactory::kindOf (layout["CONTENTNAME"].toString());
    if (kindOfPanel == "WebBrowser")
        setWebAddress (settings, params, openingOptions);
    else if (kindOfPanel == "CombineComponent")
        preparePanelWithTabs (settings, params);
    return settings;
}

// Tells a panel which web page to load. Whoever opened the page can change the address in the page file: by the function
// `urlFilter`, or by the option "switch", which fills a gap in the address.
void BaseContent::setWebAddress (const juce::var& settings, const ComponentParams& params, const juce::var& openingOptions) const
{
    const auto addressInPageFile = settings["url"].toString();
    const auto completeAddressOfPage = completeAddress (addressInPageFile, urlFilter, openingOptions);
    prepareWebPanel (settings, completeAddressOfPage, params);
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

// A page is opened for a share or for a web page: `params.code` is the code of the share, or the address of the page.
// Clears an address, which the settings already contain, so that no panel takes the address for a share.
static void removeWebAddress (ComponentParams& params, const juce::var& settings)
{
    const bool isWebAddress = params.code == settings["url"].toString();
    if (isWebAddress)
        params.code.clear();
}

// Makes the panel that the page file (`layout`) describes, and shows a share there. `params` name the share or the web
// page for which the page was opened, and `openingOptions` are further wishes of whoever opened the page.
void BaseContent::buildPanel (const juce::var& layout, ComponentParams params, const juce::var& openingOptions)
{
    const auto name = layout["CONTENTNAME"].toString();
    const auto settings = makePanelSettings (layout, params, openingOptions);

    // When the user comes back to a page, the panel looks as he left it.
    const auto formerState = getStateOfPanel (getStateToRestore (params, openingOptions), name);

    // `params.code` may be the address of a web page. The panel would take the address for the code of a share.
    removeWebAddress (params, settings);
    panel = makePanel (name, params, formerState);
    if (panel == nullptr)
        return;
    addPanelToPage (settings);
    followLinkedPanels (*panel, layout["LINKAGE"]);
    showStockInPanel (chooseFirstCode (layout, formerState, params), params, openingOptions);
}

std::unique_ptr<BaseComponent> BaseContent::makePanel (const juce::String& name, const ComponentParams& params, const juce::var& formerState) const
{
    return PanelFactory::getInstance()->create ({ .componentName = name, .pageTitle = groupName.isNotEmpty() ? groupName : pageTitleOf (pageName),
                                                  .eventId = formerState["eventId"].toString(), .stateToRestore = formerState, .params = params });
}

void BaseContent::addPanelToPage (const juce::var& settings)
{
    panel->container = this;
    addChildComponent (*panel);
    panel->setVisible (isVisibleOnPage());
    if (! settings.isVoid())
        panel->applyLayoutParams (settings);
}

// Tells a new panel which stock to show, if there is one. It gets the same command as when the user chooses a stock.
void BaseContent::showStockInPanel (const juce::String& code, const ComponentParams& params, const juce::var& openingOptions)
{
    if (code.isEmpty())
        return;

    // The last three values are the list that the stock is from: its kind, its name and its stocks.
    panel->postCommand (ComponentCommand (HubCommand::stockChosen).to (panel->getComponentName())
                           .set ("Code", code).set ("extend", openingOptions).set ("TypeLinkage", params.typeLinkage)
                           .set ("SourceLinkage", params.sourceLinkage).set ("StockList", params.stockList));
}

// Which part of the page this type of button folds away, if any. The first part is the upper or the left one.
BaseContent::Part BaseContent::getPartFoldedBy (int buttonType) const
{
    enum { foldsUpperPart = 1, foldsLowerPart, foldsLeftPart, foldsRightPart };
    if (buttonType == (isStacked ? foldsUpperPart : foldsLeftPart))
        return Part::first;
    if (buttonType == (isStacked ? foldsLowerPart : foldsRightPart))
        return Part::second;
    return Part::none;
}

// Makes the button that folds one part of the page away, if the page file asks for it.
void BaseContent::createFoldButton (int type, const juce::var& settings)
{
    foldablePart = getPartFoldedBy (type);
    if (foldablePart == Part::none)
        return;
    archiveName = settings["ArchiveName"].toString();
    defaultSettings = settings;
    isFolded = isFoldedInSettings();
    foldButton = std::make_unique<DoubleClickCountsOnce<juce::ImageButton>>();
    foldButton->setAlwaysOnTop (true);
    foldButton->setWantsKeyboardFocus (false);
    foldButton->onClick = [this] { foldButtonClicked(); };
    addAndMakeVisible (*foldButton);
    updateFoldButton();
}

// A page can have a button that folds a part of the page away. Returns whether this part is folded when the page opens.
bool BaseContent::isFoldedInSettings() const
{
    // If the parts stand one above the other, both always begin open.
    if (isStacked)
        return false;

    // The user's last choice is stored under the name `archiveName`. Until he uses the button, the page file decides.
    const auto settingsOfUser = UserSettings::getInstance()->getValue (archiveName);
    const auto& settings = settingsOfUser.isVoid() ? defaultSettings : settingsOfUser;

    // If the page file has no settings either, the part begins folded.
    if (! settings.isObject())
        return true;

    // "extendButton" is 0 for a folded part, and 1 for an open one. Settings without "extendButton" count as 1.
    constexpr int folded = 0, open = 1;
    return static_cast<int> (settings.getProperty ("extendButton", open)) == folded;
}

// Folds the part away or opens it, and keeps that for the next time the user comes to the page.
void BaseContent::foldButtonClicked()
{
    setFolded (! isFolded);
    const bool isOpen = ! isFolded;
    UserSettings::getInstance()->setValue (archiveName, makeObject ({ { "extendButton", isOpen } }));
}

// Folds a part of the page away, or opens it. The keyboard leaves the part, and comes back with it.
void BaseContent::setFolded (bool shouldBeFolded)
{
    isFolded = shouldBeFolded;
    auto& part = *getFoldablePart();
    part.setVisible (! isFolded && part.hasContent);
    if (isFolded)
        takeKeyboardFrom (part);
    else
        returnKeyboard();
    updateFoldButton();
    resized();
}

// The user has folded a part of the page away. If the keyboard was there, this larger part around it takes over.
void BaseContent::takeKeyboardFrom (const BaseContent& foldedPart)
{
    const bool wasThere = keyboardContainer == &foldedPart || foldedPart.isParentOf (keyboardContainer);
    if (! wasThere)
        return;

    // The former part gets the keyboard back when the user opens the folded part again.
    formerKeyboardContainer = keyboardContainer;
    takeKeyboard();
}

// Gives the keyboard back to the part from which it was taken, unless the user has moved it elsewhere.
void BaseContent::returnKeyboard()
{
    if (keyboardContainer == this && formerKeyboardContainer != nullptr)
        formerKeyboardContainer->takeKeyboard();
}

BaseContent* BaseContent::getFoldablePart() const { return (foldablePart == Part::first ? firstContent : secondContent).get(); }

// Lets the arrow on the fold button point to where a click will move the line between the left and the right part.
void BaseContent::updateFoldButton()
{
    if (! hasArrowButton())
        return;
    const bool isLeftPart = foldablePart == Part::first;
    const bool movesLineLeft = isLeftPart ? ! isFolded : isFolded;
    const juce::String arrow (movesLineLeft ? "extend_btn_left" : "extend_btn_right");
    const auto picture = loadImageFile (arrow);
    setPictures (*foldButton, picture, loadImageFile (arrow + "_hover"), picture);
}

static bool isUserTypingText()
{
    const auto* field = dynamic_cast<juce::TextEditor*> (juce::Component::getCurrentlyFocusedComponent());
    return field != nullptr && ! field->isEmpty();
}

// A page is divided into parts. This makes the present one the part that gets the user's keys (`keyboardContainer`).
void BaseContent::takeKeyboard()
{
    keyboardContainer = this;

    // The focus stays where it is if this part is out of sight or has it already, or if the user is typing a text.
    if (! isShowing() || hasKeyboardFocus (true) || isUserTypingText())
        return;

    // This part of the page usually has a panel, which gets the focus. If the panel contains a smaller panel, that one
    // gets the focus instead. Without any panel, the part itself does.
    juce::Component* receiver = this;
    if (panel != nullptr)
        receiver = &panel->findPanelForKeyboard();
    if (receiver->isShowing())
        receiver->grabKeyboardFocus();
}

// Offers a key that the user has pressed to the panels of this page, such as lists and charts, until one of them uses
// the key. Returns whether one did. A page has either a single panel, or two parts that are pages themselves.
bool BaseContent::dispatchToActive (const juce::KeyPress& key)
{
    if (panel != nullptr)
        return panel->keyPressed (key);

    // In a page with two parts, one panel comes first: the list in which the user has chosen the stock on show.
    auto* listWithShownStock = findPanelWhere (isSourceOfShownStock);
    if (listWithShownStock != nullptr && listWithShownStock->keyPressed (key))
        return true;

    // Then each visible part offers the key to its own panels. The list from above may be among them, and is asked again.
    for (auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr && part->isVisible() && part->dispatchToActive (key))
            return true;
    return false;
}

// The first panel of the page that is accepted, or null. The first part comes before the second.
BaseComponent* BaseContent::findPanelWhere (const std::function<bool (BaseComponent&)>& accept) const
{
    for (const auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr)
            if (auto* found = part->findPanelWhere (accept))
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
BaseComponent* BaseContent::findActiveComponent() const { return findPanelWhere ([] (auto& candidate) { return candidate.isMainModule; }); }

// The panel whose state is kept as that of the page, where the page file names another than the main one.
BaseComponent* BaseContent::findActiveComponentEx() const { return findPanelWhere ([] (auto& candidate) { return candidate.isInitModule; }); }

// Returns what the page needs to look the same when the user comes back to the page. A page consists of panels, and one
// of the panels is the main one.
juce::var BaseContent::getPageState() const
{
    // The state of the page begins with the values of its main panel.
    auto state = getStateOfMainPanel();
    const auto panelStates = getStatesOfPanels();
    if (panelStates.isEmpty())
        return state;

    // Under "Panels", the state also contains the values of each single panel.
    if (! state.isObject())
        state = makeObject ({});
    auto& values = *state.getDynamicObject();
    values.setProperty ("Panels", makeObject (panelStates));

    // "ListInUse" is the panel, often a list, that gets the keyboard when the user comes back.
    values.setProperty ("ListInUse", getNameOfPanelInUse());
    return state;
}

juce::var BaseContent::getStateOfMainPanel() const
{
    const auto* panelNamedByPageFile = findActiveComponentEx();
    const auto* mainPanel = panelNamedByPageFile != nullptr ? panelNamedByPageFile : findActiveComponent();
    return mainPanel != nullptr ? mainPanel->getPageState().clone() : juce::var();
}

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

// The user is leaving this page. Returns the name of the panel that gets the keyboard when he comes back. Empty: none.
juce::String BaseContent::getNameOfPanelInUse() const
{
    // The first choice is the panel that has the keyboard now, and the second is the list in which the user has chosen
    // the stock on show. Either must have a state to keep for his return, such as the selected row.
    for (const auto isInUse : { hasKeyboard, isSourceOfShownStock })
        if (auto* found = findPanelWhere (isInUse); found != nullptr && hasStateToKeep (*found))
            return found->getComponentName();
    return {};
}

// Offers the formula to all panels of the page, and tells whether any of them shows it.
bool BaseContent::showFormula (const std::shared_ptr<CFormula>& formula)
{
    bool isShown = false;
    forEachPanel ([&] (auto& visited) { isShown |= visited.showFormula (formula); });
    return isShown;
}

// Asks for the data of all panels again, as after a lost connection. A hidden page does so once it is looked at.
void BaseContent::reloadData()
{
    needsReload = ! isVisible();
    if (needsReload)
        return;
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
        reloadData();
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

void paintFoldStrip (juce::Graphics& g, const juce::Component& button)
{
    g.setColour (getSkinColour (skin::window::background));
    g.fillRect (button.getBounds().withY (0).withHeight (button.getParentHeight()).withTrimmedLeft (1));
}

// Fills what the panels leave free.
void BaseContent::paint (juce::Graphics& g)
{
    const bool isDivided = panel == nullptr;             // A part of the page has either one panel, or two smaller parts.
    g.fillAll (getSkinColour (isDivided ? skin::window::pageGaps : skin::window::background));
    if (hasArrowButton())
        paintFoldStrip (g, *foldButton);
}

// Shows this part of the page only while its panel has something to show.
void BaseContent::onPanelVisibilityChanged (bool visible)
{
    hasContent = visible;
    if (getParentComponent() == nullptr)
        return;
    setVisible (hasContent && ! isFoldedAway());
    layOutParent();
}

bool BaseContent::isFoldedAway() const
{
    const auto* outer = dynamic_cast<const BaseContent*> (getParentComponent());
    return outer != nullptr && outer->isFolded && outer->getFoldablePart() == this;
}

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

// Returns the width of the left one (`firstContent`) of two parts that stand side by side. Either part can be hidden.
int BaseContent::getLeftWidth (int wholeWidth) const
{
    if (! firstContent->isVisible())
        return 0;

    // If the right part is hidden, the left part gets the whole width. Only the button that shows the right part again,
    // if there is one, needs some room at the right edge.
    if (! secondContent->isVisible())
        return foldButton != nullptr ? wholeWidth - foldButtonWidth : wholeWidth;

    // If both parts are visible, the button takes its room from the right part, so it doesn't count here.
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

// Places the two parts of a page, one above the other.
void BaseContent::layOutStacked (juce::Rectangle<int> area)
{
    // If one part is hidden, the other one gets the whole area. But if there is a button that opens the hidden part,
    // the button needs its place between them.
    const bool isOneHidden = ! firstContent->isVisible() || ! secondContent->isVisible();
    if (isOneHidden && foldButton == nullptr)
    {
        const auto& otherPart = firstContent->isVisible() ? firstContent : secondContent;
        otherPart->setBounds (area);
    }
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

// Two parts of the page stand one above the other, with a thin line between them. Returns the height of the upper part,
// `firstContent`. The lower part, `secondContent`, gets what remains below the line.
int BaseContent::getUpperHeight (int wholeHeight) const
{
    // If the lower part is hidden, the upper part leaves room only for the line.
    if (! secondContent->isVisible())
        return wholeHeight - getLineThickness();

    // The user can minimise a part, so that only its tab bar remains. The other part gets the rest.
    if (const auto minimized = firstContent->getMinimizedHeight())
        return *minimized;
    if (const auto minimized = secondContent->getMinimizedHeight())
        return wholeHeight - *minimized;

    // Otherwise, the page file says which fraction of the height the upper part gets, such as 0.6.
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
