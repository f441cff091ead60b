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

// A copy of the options, without those that open the analysis panel and an article in it. Other panels would open this article, too.
juce::var withoutAnalysisOptions (const juce::var& openingOptions)
{
    const auto rest = openingOptions.clone();
    if (auto* object = rest.getDynamicObject())
        for (const auto* analysisOption : { "ex_URL", "ex_button" })
            object->removeProperty (analysisOption);
    return rest;
}

// A copy of the command, without the options that open the analysis panel and an article in it.
ComponentCommand withoutAnalysisOptions (const ComponentCommand& command)
{
    const auto options = command.get ("extend");
    return options.isObject() ? ComponentCommand (command).set ("extend", withoutAnalysisOptions (options)) : command;
}

void passOn (const juce::String& command, BaseComponent* panel)
{
    if (panel != nullptr)
        panel->handleMessage (CallsMessage (command));
}

// Whether the user must sign in before he can see this view.
bool needsLogin (const juce::String& viewName) { return viewName == "mult_period" && CUserMgr::getInstance()->isVisitor(); }
void askToSignIn() { requestLoginDialog ("周期共振"_s); }

bool hasRightTo (const juce::String& functionId) { return Function_Mgr::getInstance()->checkPermission (functionId) != FunctionRight::notUsable; }
auto withAddress (const juce::String& address) { return [address] (juce::String& usualAddress) { usualAddress = address; }; }

// The number of the view that the page begins with. If no state is wanted, the settings name the usual view.
int getFirstView (const juce::var& settings, const juce::var& wantedState)
{
    return readInt (wantedState.isObject() ? wantedState : settings["content"], "DetailType");
}

// Returns the wanted view, or else 0, the first one. If the user must sign in for the wanted view, he is asked to.
int chooseView (const juce::var& sidebarSettings, int wantedView)
{
    const auto viewName = readText (readElements (sidebarSettings, "FUNCLIST")[wantedView], "function");
    if (needsLogin (viewName))
        askToSignIn();
    else if (viewName.isNotEmpty())
        return wantedView;
    return 0;
}

// The page of one share has several views, such as charts, which are numbered from 0. The strip at the left opens the
// view whose number its settings call "current". This returns a copy of the settings with the number of another view.
juce::var withCurrentView (const juce::var& settings, int view)
{
    const auto changedSettings = settings.clone();
    if (auto* object = changedSettings.getDynamicObject())
        object->setProperty ("current", view);
    return changedSettings;
}
}

Stock_Detail::Stock_Detail (const PanelContext& context) : BaseComponent (context)
{
    // The panels on this page will get a copy of `params`, which names the share on show. `extend` only says how the
    // page itself is to open, and so is removed.
    params = context.params;
    params.extend = juce::var();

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

// Builds the page of one share. The page looks as the user left it, or as another part of the program asks.
void Stock_Detail::applyLayoutParams (const juce::var& settings)
{
    readCommonSettings (settings);
    analysisSettings = settings["analysis"];
    buildPage (settings, getStateToRestore());
}

// Makes the panels of the page: the analysis, the strip at the left, and the view, such as a chart.
void Stock_Detail::buildPage (const juce::var& settings, const juce::var& wantedState)
{
    lastChartStates = wantedState["Panels"];

    // Panels that are made here begin in the wanted state, which they find in openingRequest. Later panels don't.
    openingRequest = { .options = wantedState };
    restoreAnalysis (settings, wantedState);
    createSidebar (settings["siderBar"], getFirstView (settings, wantedState));
    openingRequest = {};
}

// Opens the analysis panel if the panel or an article in it is wanted, or if the user had the panel open last time.
void Stock_Detail::restoreAnalysis (const juce::var& settings, const juce::var& wantedState)
{
    const bool isPanelWanted = readInt (wantedState, "ex_button") > 0;
    const bool isArticleWanted = readText (wantedState, "ex_URL").isNotEmpty();
    if (isPanelWanted || isArticleWanted)
        setAnalysisOpen (true);
    else
        restoreArchive (settings);
}

// Reads the settings that all panels have. They don't change which security the page shows, and from which list.
void Stock_Detail::readCommonSettings (const juce::var& settings)
{
    const auto securityAndList = params;
    BaseComponent::applyLayoutParams (settings);
    params = securityAndList;
}

// The page of one share has several views, such as charts and company data, which are numbered from 0. This adds the
// strip at the left, in which the user chooses a view, and opens the wanted view.
void Stock_Detail::createSidebar (const juce::var& settings, int wantedView)
{
    // If the wanted view doesn't exist or needs a login, view 0 opens.
    const int viewToOpen = chooseView (settings, wantedView);
    sidebar = std::make_unique<SidebarComponent> (PanelContext { .componentName = "siderBar", .pageTitle = "个股详情页"_s });

    // The entry with this id leads to company data. The strip hides it while the page shows a market index.
    sidebar->companyDataId = "qzp_f10";

    // Opens the view that the user chooses. If he has to sign in first, the result is false, and the former view stays.
    sidebar->onItemSelected = [this] (const juce::String& name, const juce::String& id) { return viewChosen (name, id); };

    // If a view has failed to load, another click on its entry opens it again.
    sidebar->askWhetherPageFailed = [this] { return view.hasFailed(); };
    addAndMakeVisible (*sidebar);

    // When the strip gets its settings, it selects and opens the view that they call "current".
    sidebar->applyLayoutParams (withCurrentView (settings, viewToOpen));
    resized();
}

// Opens the analysis panel if the user had it open last time. If he has never opened or closed it, the defaults decide.
void Stock_Detail::restoreArchive (const juce::var& defaults)
{
    const auto savedState = UserSettings::getInstance()->getValue (archiveName);
    setAnalysisOpen (readBool (savedState.isVoid() ? defaults : savedState, "isExtended"));
}

void Stock_Detail::saveArchive() { UserSettings::getInstance()->setValue (archiveName, makeObject ({ { "isExtended", isAnalysisOpen } })); }

// Which view of the security is on show, for instance its K-lines. The strip at the left has them in the order of StockView.
StockView Stock_Detail::getDetailType() const
{
    const int viewIndex = sidebar != nullptr ? sidebar->getSelectedIndex() : 0;
    return static_cast<StockView> (std::max (0, viewIndex));
}

// Shows the view that the user has chosen. Returns false if he has to sign in first.
bool Stock_Detail::viewChosen (const juce::String& viewName, const juce::String& functionId)
{
    const bool mustSignIn = needsLogin (viewName);
    if (mustSignIn)
        askToSignIn();
    else if (hasRightTo (functionId))
        loadView (viewName);
    else
        showAdvertisement (functionId);
    return ! mustSignIn;
}

// Shows the advertisement for a function that the user has no right to. If there is none, a notice says that he has no right.
void Stock_Detail::showAdvertisement (const juce::String& functionId)
{
    const auto function = Function_Mgr::getInstance()->getFunction (functionId);
    if (function.clickAction == ClickAction::address)
        loadView ("advert_page", withAddress (function.addressOrPhone));
    else
        loadView ("no_permission");
}

// The page of one share has several views, such as charts and company data. Each view is described by a file: the name
// "advert_page" opens the view in advert_page.json. If the view is a web page, changeAddress may change its address.
void Stock_Detail::loadView (const juce::String& name, const std::function<void (juce::String& url)>& changeAddress)
{
    if (name.isEmpty())
        return;

    // Charts in the new view begin as the user leaves them now, for instance with the same period.
    lastChartStates = getChartStates();

    // The new view shows the same share as the present view, unless openingRequest names another share.
    params = getComponentParams();
    if (openingRequest.code.isNotEmpty())
        params.code = openingRequest.code;
    view.showPage ({ .fileName = name + ".json", .titleOfOuterPage = getPageTitle(), .params = params,
                     .openingOptions = makeOptionsWith (lastChartStates), .changeAddress = changeAddress });

    // Both panels beside the view are told when the user chooses another share in the view.
    tellWhenSecurityChanges (sidebar.get());
    tellWhenSecurityChanges (analysis.get());
}

// The page of one share has several views, such as charts. A view that opens gets these options: how the user left the
// charts ("Panels"), and what is wanted of the view (openingRequest).
juce::var Stock_Detail::makeOptionsWith (const juce::var& chartStates) const
{
    // The options may name an article, which opens in the analysis panel beside the view. withoutAnalysisOptions()
    // takes the article out, so that the view doesn't open the same article a second time.
    const bool areOptionsGiven = openingRequest.options.getDynamicObject() != nullptr;
    const auto options = areOptionsGiven ? withoutAnalysisOptions (openingRequest.options) : makeObject ({});
    options.getDynamicObject()->setProperty ("Panels", chartStates);
    return options;
}

// Lets a panel beside the view know when the user chooses another security in the view. The panel may not exist yet.
void Stock_Detail::tellWhenSecurityChanges (BaseComponent* panelBeside)
{
    const auto* mainPanel = getMainInnerPanel();
    if (mainPanel != nullptr && panelBeside != nullptr)
        panelBeside->subscribe (HubCommand::stockChosen, mainPanel->getComponentName());
}

// Opens the view of a security that another part of the program asks for. selectItem() leads to loadView(), which reads the request.
void Stock_Detail::switchView (const ComponentCommand& command)
{
    if (sidebar == nullptr)
        return;
    constexpr bool evenIfOpen = true;
    openingRequest = { .options = command.get ("extend"), .code = command.getText ("stock") };
    sidebar->selectItem (command.getInt ("DetailType"), evenIfOpen);
    openingRequest = {};
}

// The minute chart on this page shows the indicator with this name.
void Stock_Detail::showMinuteFormula (const juce::String& name)
{
    handleMessage (CallsMessage (ComponentCommand (HubCommand::showFormula).to ("MinuteView").set ("FormulaKey", name).toJson()));
}

// The panels of the program send each other commands, for instance when the user chooses another share. This page shows
// another view if a command asks for it, and passes all other commands on to its panels.
void Stock_Detail::commandArrived (const ComponentCommand& command)
{
    if (command.is (HubCommand::switchStockPage))
        return switchView (command);

    const auto text = command.toJson();
    passOn (text, sidebar.get());
    passOn (text, analysis.get());

    // A command may name an article, which opens in the analysis panel. The view beside it must not open it, too.
    passOn (withoutAnalysisOptions (command).toJson(), getMainInnerPanel());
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

// The page of one share can show a panel with analyses and lists beside its view. This makes the panel, and tells it
// which share the page shows, now and after each change.
void Stock_Detail::createAnalysis()
{
    // The options may name an article, with which the panel begins.
    const PanelContext context { .componentName = "AnalysisComponent", .stateToRestore = openingRequest.options };
    analysis = std::make_unique<AnalysisComponent> (context);

    // The panel tells its container how wide it wants to be.
    analysis->container = this;
    tellWhenSecurityChanges (analysis.get());
    addAndMakeVisible (*analysis);
    analysis->applyLayoutParams (analysisSettings);

    // The panel gets the same command as when the user chooses a share in a list, for instance in a watch list.
    // SourceLinkage names the list in which he has found the share of this page, and TypeLinkage the kind of that list.
    const auto security = getComponentParams();
    const auto choice = ComponentCommand (HubCommand::stockChosen).set ("Code", security.code).set ("TypeLinkage", security.typeLinkage)
                            .set ("SourceLinkage", security.sourceLinkage);
    if (security.code.isNotEmpty())
        analysis->postCommand (choice);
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
void Stock_Detail::onPanelWidthChanged (int width) { analysisWidth = width; resized(); }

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

// The security on show, or else the one with which the page was opened.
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
    for (const auto& panels : { lastChartStates, shownPanels })                  // a chart on show replaces its former state
        for (const auto& chartName : chartNames)
            if (panels[chartName].isObject())
                states.set (chartName, panels[chartName]);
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
