#include "stock/StockDetail.h"

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"
#include "constants/Literals.h"
#include "widgets/Images.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int sidebarWidth = 22, buttonWidth = 10, buttonHeight = 80, lineWidth = 1;
const juce::Identifier chartNames[] { "MinuteView", "KChart" };

// Whoever opens the stock page may ask for the analysis panel at the left of the page, or for an article that this panel shows.
bool asksForAnalysisPanel (const juce::var& openingOptions)
{
    const bool asksForPanel = readInt (openingOptions, "ex_button") > 0;
    const bool asksForArticle = readText (openingOptions, "ex_URL").isNotEmpty();
    return asksForPanel || asksForArticle;
}

// The same options without the article. The analysis panel shows the article, so the view beside that panel mustn't open it, too.
juce::var withoutArticle (const juce::var& openingOptions)
{
    const auto rest = openingOptions.clone();
    if (auto* object = rest.getDynamicObject())
    {
        object->removeProperty ("ex_URL");
        object->removeProperty ("ex_button");
    }
    return rest;
}

// Only users who have signed in may see the charts of several periods (周期共振). Returns true if the user must sign in before he can see this view.
bool requestLoginIfNeeded (const juce::String& viewName)
{
    const bool mustSignIn = viewName == "mult_period" && CUserMgr::getInstance()->isVisitor();
    if (mustSignIn)
        requestLoginDialog ("周期共振"_s);
    return mustSignIn;
}
}

Stock_Detail::Stock_Detail (const PanelContext& context) : BaseComponent (context)
{
    params = context.params;
    params.extend = juce::var();                         // the state of this page, which means nothing to its views
    setWantsKeyboardFocus (true);
    setFocusContainerType (FocusContainerType::keyboardFocusContainer);

    addAndMakeVisible (view);
    analysisButton.setAlwaysOnTop (true);
    analysisButton.onClick = [this]
    {
        setAnalysisOpen (! isAnalysisOpen);
        saveArchive();
    };
    addAndMakeVisible (analysisButton);
}

// Builds the page as its page file says. Whoever opens the page may ask for a view, and for an article in the analysis panel.
void Stock_Detail::applyLayoutParams (const juce::var& settings)
{
    const auto chosenSecurity = params;                  // the base class replaces it by what the page file says
    BaseComponent::applyLayoutParams (settings);
    params = chosenSecurity;

    // The analysis panel and the first view are made below. Both find in the request what they are to show.
    request.openingOptions = getStateToRestore();
    formerChartStates = request.openingOptions["Panels"];
    analysisSettings = settings["analysis"];
    restoreArchive (settings);                           // opens the analysis panel if the user had it open last time
    if (asksForAnalysisPanel (request.openingOptions))
        setAnalysisOpen (true);

    const auto& optionsWithView = request.openingOptions.isObject() ? request.openingOptions : settings["content"];
    createSidebar (settings["siderBar"], readInt (optionsWithView, "DetailType"));
    request = {};
}

// Makes the strip that leads to the views of this page, and opens the view with this index. If that view can't be shown, the first view opens.
void Stock_Detail::createSidebar (const juce::var& settings, int viewIndex)
{
    const auto viewName = readText (readElements (settings, "FUNCLIST")[viewIndex], "function");
    const bool mustSignIn = requestLoginIfNeeded (viewName);
    const bool canBeShown = viewName.isNotEmpty() && ! mustSignIn;
    const auto ownSettings = settings.clone();
    if (auto* object = ownSettings.getDynamicObject())
        object->setProperty ("current", canBeShown ? viewIndex : 0);             // the strip opens this view

    sidebar = std::make_unique<SidebarComponent> (PanelContext { .componentName = "siderBar", .groupName = "个股详情页"_s });
    sidebar->companyDataId = "qzp_f10";
    sidebar->onItemSelected = [this] (const juce::String& name, const juce::String& id) { return viewChosen (name, id); };
    sidebar->askWhetherPageFailed = [this] { return view.hasFailed(); };
    addAndMakeVisible (*sidebar);
    sidebar->applyLayoutParams (ownSettings);
    resized();
}

// Opens the analysis panel if the user had it open last time. If he has never opened or closed it, the defaults decide.
void Stock_Detail::restoreArchive (const juce::var& defaults)
{
    const auto savedState = UserSettings::getInstance()->getValue (archiveName);
    setAnalysisOpen (readBool (savedState.isVoid() ? defaults : savedState, "isExtended"));
}

void Stock_Detail::saveArchive()
{
    UserSettings::getInstance()->setValue (archiveName, makeObject ({ { "isExtended", isAnalysisOpen } }));
}

// Which view of the security is on show, for instance its K-lines. The strip at the left has them in the order of StockView.
StockView Stock_Detail::getDetailType() const
{
    const int viewIndex = sidebar != nullptr ? sidebar->getSelectedIndex() : 0;
    return static_cast<StockView> (std::max (0, viewIndex));
}

// The user has chosen a view in the strip at the left. If he has no right to it, an advertisement or a notice takes its place.
// Returns false if the former view stays, because he has to sign in first.
bool Stock_Detail::viewChosen (const juce::String& viewName, const juce::String& functionId)
{
    const bool mustSignIn = requestLoginIfNeeded (viewName);
    if (mustSignIn)
        return false;

    const auto& rights = *Function_Mgr::getInstance();
    const auto function = rights.getFunction (functionId);
    const bool hasRight = rights.checkPermission (functionId) != FunctionRight::notUsable;
    const bool hasAdvertisement = function.clickAction == ClickAction::address;
    const auto useAddressOfAdvertisement = [address = function.addressOrPhone] (juce::String& url) { url = address; };
    if (hasRight)
        loadView (viewName);
    else if (hasAdvertisement)
        loadView ("advert_page", useAddressOfAdvertisement);
    else
        loadView ("no_permission");
    return true;
}

// Shows another view of the security. Each view is a page file of its own. If the view is a web page, changeAddress may give it another address.
void Stock_Detail::loadView (const juce::String& name, const std::function<void (juce::String& url)>& changeAddress)
{
    if (name.isEmpty())
        return;

    // A chart in the new view looks as the user left it when he last saw it.
    formerChartStates = getChartStates();
    const auto options = request.openingOptions.isObject() ? withoutArticle (request.openingOptions) : makeObject ({});
    options.getDynamicObject()->setProperty ("Panels", formerChartStates);

    // The new view shows the same security, unless another part of the program has asked for the view and for another security.
    params = getComponentParams();
    if (request.code.isNotEmpty())
        params.code = request.code;

    view.showPage ({ .name = name + ".json", .groupName = getGroupName(), .params = params, .openingOptions = options, .urlFilter = changeAddress });
    letFollowView (sidebar.get());
    letFollowView (analysis.get());
}

// When the user chooses another security in the view, the panel beside the view is told of the choice. The panel may not exist yet.
void Stock_Detail::letFollowView (BaseComponent* panelBeside)
{
    const auto* mainPanel = getMainInnerPanel();
    if (mainPanel != nullptr && panelBeside != nullptr)
        panelBeside->subscribe (HubCommand::stockChosen, mainPanel->getComponentName());
}

// Another part of the program asks for a certain view of a certain security.
void Stock_Detail::switchView (const ComponentCommand& command)
{
    if (sidebar == nullptr)
        return;

    constexpr bool evenIfSelected = true;
    request = { command.get ("extend"), command.getText ("stock") };
    sidebar->selectItem (command.getInt ("DetailType"), evenIfSelected);         // calls loadView, which reads the request
    request = {};
}

// The minute chart on this page shows the indicator with this name.
void Stock_Detail::showMinuteFormula (const juce::String& name)
{
    handleMessage (CallsMessage (ComponentCommand (HubCommand::showFormula).to ("MinuteView").set ("FormulaKey", name).toJson()));
}

// A command has come from another part of the program. The page itself only changes its view; all else is for the panels on it.
void Stock_Detail::handleMessage (const juce::Message& message)
{
    BaseComponent::handleMessage (message);              // reads the message into lastCommand
    if (! commandValid)
        return;

    auto command = lastCommand;                          // a copy: the panels may send commands that replace lastCommand
    if (command.is (HubCommand::switchStockPage))
    {
        switchView (command);
        return;
    }
    if (sidebar != nullptr)
        sidebar->handleMessage (message);
    if (analysis != nullptr)
        analysis->handleMessage (message);
    if (command.get ("extend").isObject())
        command.set ("extend", withoutArticle (command.get ("extend")));         // the analysis panel has opened the article
    if (auto* panel = getMainInnerPanel())
        panel->handleMessage (CallsMessage (command.toJson()));
}

// Opens or closes the analysis panel at the left of the view. The panel is made when it is opened for the first time.
void Stock_Detail::setAnalysisOpen (bool shouldBeOpen)
{
    isAnalysisOpen = shouldBeOpen;
    if (isAnalysisOpen && analysis == nullptr)
        createAnalysis();
    if (analysis != nullptr)
        analysis->setVisible (isAnalysisOpen);
    updateAnalysisButton();
    resized();
}

// Makes the analysis panel at the left of the view. The panel opens the article that is asked for, and is told which security the page shows.
void Stock_Detail::createAnalysis()
{
    analysis = std::make_unique<AnalysisComponent> (PanelContext { .componentName = "AnalysisComponent", .stateToRestore = request.openingOptions });
    analysis->container = this;
    letFollowView (analysis.get());
    addAndMakeVisible (*analysis);
    analysis->applyLayoutParams (analysisSettings);
    const auto shown = getComponentParams();
    if (shown.code.isNotEmpty())
        analysis->postCommand (ComponentCommand (HubCommand::stockChosen).set ("Code", shown.code).set ("TypeLinkage", shown.typeLinkage)
                                  .set ("SourceLinkage", shown.sourceLinkage));
}

// The arrow on the button shows whether it opens or closes the panel at the left.
void Stock_Detail::updateAnalysisButton()
{
    constexpr bool resizesButton = false, fillsButton = true, keepsShape = true;
    constexpr float opaque = 1.0f;
    const juce::Colour noTint;
    const juce::String name (isAnalysisOpen ? "extend_btn_left" : "extend_btn_right");
    const auto image = loadImageFile (name), imageUnderMouse = loadImageFile (name + "_hover");
    analysisButton.setImages (resizesButton, fillsButton, keepsShape, image, opaque, noTint, imageUnderMouse, opaque, noTint, image, opaque, noTint);
}

// The analysis panel at the left wants another width.
void Stock_Detail::onPanelWidthChanged (int width)
{
    analysisWidth = width;
    resized();
}

// Another user has signed in. The analysis panel opens if he had it open last time. An open panel stays open: he may have signed in from there.
void Stock_Detail::onLoginChanged()
{
    const bool hadAnalysisOpen = readBool (UserSettings::getInstance()->getValue (archiveName), "isExtended");
    if (hadAnalysisOpen)
        setAnalysisOpen (true);
    if (analysis != nullptr)
        analysis->onLoginChanged();
    view.getContent().onLoginChanged();
}

void Stock_Detail::reloadData()
{
    if (analysis != nullptr)
        analysis->reloadData();
    view.getContent().reloadData();
}

juce::String Stock_Detail::getStockCode() const
{
    const auto* panel = getMainInnerPanel();
    return panel != nullptr ? panel->getStockCode() : params.code;
}

// The security on show, and the list that it was chosen from. Until a new view knows its security, the security with which the page opened it counts.
const ComponentParams& Stock_Detail::getComponentParams()
{
    auto* panel = getMainInnerPanel();
    if (panel == nullptr)
        return params;
    const auto& shown = panel->getComponentParams();
    return shown.code.isNotEmpty() ? shown : params;
}

// The states of the minute chart and the K-lines, for instance their period. A chart that isn't on show has the state in which the user left it.
juce::var Stock_Detail::getChartStates() const
{
    const auto shownPanels = view.getContent().getPageState()["Panels"];
    juce::NamedValueSet states;
    for (const auto& panels : { formerChartStates, shownPanels })                // a chart on show replaces its former state
    {
        for (const auto& chartName : chartNames)
        {
            if (panels[chartName].isObject())
                states.set (chartName, panels[chartName]);
        }
    }
    return makeObject (states);
}

// What the page needs in order to look the same when the user comes back to it.
juce::var Stock_Detail::getPageState() const
{
    const auto state = isAnalysisOpen ? analysis->getPageState() : makeObject ({});
    state.getDynamicObject()->setProperty ("DetailType", static_cast<int> (getDetailType()));
    state.getDynamicObject()->setProperty ("Panels", getChartStates());
    return state;
}

// A click on an empty place of the page gives the page the keyboard. The page hands the keyboard on to the main panel of the view.
void Stock_Detail::focusGained (FocusChangeType)
{
    auto* mainPanel = getMainInnerPanel();
    if (mainPanel != nullptr && mainPanel->isShowing())
        mainPanel->grabKeyboardFocus();
}

// Escape leads back to the view that was open before. All other keys are for the view.
bool Stock_Detail::keyPressed (const juce::KeyPress& key)
{
    if (sidebar != nullptr && key == juce::KeyPress (juce::KeyPress::escapeKey))
        return sidebar->goBack();
    return view.getContent().dispatchToActive (key);
}

void Stock_Detail::setVisible (bool shouldBeVisible)
{
    BaseComponent::setVisible (shouldBeVisible);
    view.setVisible (shouldBeVisible);
    if (isAnalysisOpen)
        analysis->setVisible (shouldBeVisible);
}

void Stock_Detail::paint (juce::Graphics& g)
{
    g.fillAll (getSkinColour (skin::window::pageGaps));
    paintFoldStrip (g, analysisButton);
}

// From left to right: the strip that leads to the views, the analysis panel if it is open, the button that opens it, and the view.
void Stock_Detail::resized()
{
    auto area = getLocalBounds();
    if (sidebar != nullptr)
        sidebar->setBounds (area.removeFromLeft (sidebarWidth));
    if (isAnalysisOpen)
    {
        area.removeFromLeft (lineWidth);
        analysis->setBounds (area.removeFromLeft (analysisWidth));
    }
    analysisButton.setBounds (area.removeFromLeft (buttonWidth).withSizeKeepingCentre (buttonWidth, buttonHeight));
    view.setBounds (area);
}
