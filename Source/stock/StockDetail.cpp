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
const char* const advertView = "advert_page";
const juce::Identifier chartNames[] { "MinuteView", "KChart" };

// Whoever opens the stock page may ask for an article, which the analysis panel at the left of the page shows.
bool asksForArticle (const juce::var& request)
{
    return readInt (request, "ex_button", -1) > 0 || readText (request, "ex_URL").isNotEmpty();
}

// The same request without the article. The analysis panel shows the article, so the view beside that panel mustn't open it, too.
juce::var withoutArticleForAnalysis (const juce::var& request)
{
    const auto rest = request.clone();
    if (auto* object = rest.getDynamicObject())
    {
        object->removeProperty ("ex_URL");
        object->removeProperty ("ex_button");
    }
    return rest;
}

// Only users who have signed in may see the charts of several periods (周期共振). All other views are open to visitors.
bool needsLogin (const juce::String& viewName) { return viewName == "mult_period" && CUserMgr::getInstance()->isVisitor(); }

void offerLogin() { requestLoginDialog ("周期共振"_s); }
}

Stock_Detail::Stock_Detail (const PanelContext& context) : BaseComponent (context)
{
    params = context.params;
    params.extend = juce::var();                         // each view gets a state of its own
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

// Builds the page by its settings. It opens with the view and the article that its opener asks for, if any.
void Stock_Detail::applyLayoutParams (const juce::var& settings)
{
    const auto chosenSecurity = params;                                          // the base class replaces it by what the page file says
    BaseComponent::applyLayoutParams (settings);
    params = chosenSecurity;

    restoreArchive (settings);                           // reads whether the user had the analysis panel open
    requestedState = getStateToRestore();                // what the opener of this page asks for
    analysisSettings = settings["analysis"];
    setAnalysisOpen (isAnalysisOpen || asksForArticle (requestedState));

    const auto defaultState = settings["content"];
    const int viewIndex = readInt (requestedState.isObject() ? requestedState : defaultState, "DetailType");
    if (settings["siderBar"].isObject())
        createSidebar (settings["siderBar"], viewIndex);
    requestedState = juce::var();
}

// Makes the strip that leads to the views of this page, and opens one of them. If that view can't be shown, the first one opens.
void Stock_Detail::createSidebar (const juce::var& settings, int viewIndex)
{
    const auto viewName = readText (readElements (settings, "FUNCLIST")[viewIndex], "function");
    const bool mustSignIn = needsLogin (viewName);
    if (mustSignIn)
        offerLogin();

    const bool canBeShown = viewName.isNotEmpty() && ! mustSignIn;
    const auto ownSettings = settings.clone();
    if (auto* object = ownSettings.getDynamicObject())
        object->setProperty ("current", canBeShown ? viewIndex : 0);             // the strip opens this view

    sidebar = std::make_unique<SidebarComponent> (PanelContext { .componentName = "siderBar", .groupName = "个股详情页"_s });
    sidebar->companyDataId = "qzp_f10";
    sidebar->onItemSelected = [this] (const juce::String& name, const juce::String& id) { return viewChosen (name, id); };
    sidebar->hasShownPageFailed = [this] { return view.hasFailed(); };
    addAndMakeVisible (*sidebar);
    sidebar->applyLayoutParams (ownSettings);
    resized();
}

// Reads whether the user had the analysis panel open. If he never changed that, the page's settings say it.
void Stock_Detail::restoreArchive (const juce::var& defaults)
{
    auto state = archiveName.isNotEmpty() ? UserSettings::getInstance()->getValue (archiveName) : juce::var();
    if (state.isVoid())
        state = defaults;
    isAnalysisOpen = readBool (state, "isExtended");
}

void Stock_Detail::saveArchive()
{
    if (archiveName.isNotEmpty())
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
bool Stock_Detail::viewChosen (const juce::String& viewName, const juce::String& id)
{
    if (needsLogin (viewName))
    {
        offerLogin();
        return false;
    }

    const auto& rights = *Function_Mgr::getInstance();
    const auto function = rights.getFunction (id);
    const bool hasRight = rights.checkPermission (id) != FunctionRight::notUsable;
    if (hasRight)
        loadView (viewName);
    else if (function.clickAction == ClickAction::address)
        loadView (advertView, function.addressOrPhone);
    else
        loadView ("no_permission");
    return true;
}

// Shows another view of the security. Each view is a page file of its own. Only the view with an advertisement needs an address.
void Stock_Detail::loadView (const juce::String& name, const juce::String& advertAddress)
{
    if (name.isEmpty())
        return;

    formerChartStates = getChartStates();                // a chart in the new view looks as the user left it when he last saw it
    const auto viewState = requestedState.isObject() ? withoutArticleForAnalysis (requestedState) : makeObject ({});
    viewState.getDynamicObject()->setProperty ("Panels", formerChartStates);

    params = getComponentParams();                       // the security on show
    params.extend = juce::var();                         // the new view gets viewState
    if (requestedCode.isNotEmpty())
        params.code = requestedCode;                     // whoever asks for this view may want another security

    PageFile page { .name = name + ".json", .groupName = getGroupName(), .params = params, .extend = viewState };
    if (name == advertView)
        page.urlFilter = [advertAddress] (juce::String& url) { url = advertAddress; };
    view.showPage (page);

    letFollowView (sidebar.get());
    letFollowView (analysis.get());
    analysisButton.toFront (false);
}

// When the user chooses another security in the view, this panel beside the view hears of the choice. The panel may not exist yet.
void Stock_Detail::letFollowView (BaseComponent* panelBeside)
{
    const auto* mainPanel = getMainInnerPanel();
    if (mainPanel != nullptr && panelBeside != nullptr)
        panelBeside->subscribe (HubCommand::stockChosen, mainPanel->getComponentName());
}

// Another part of the program asks for a certain view of a certain security.
void Stock_Detail::switchView (const ComponentCommand& command)
{
    requestedState = command.get ("extend");
    requestedCode = command.getText ("stock");
    constexpr bool evenIfSelected = true;
    if (sidebar != nullptr)
        sidebar->selectItem (command.getInt ("DetailType"), evenIfSelected);     // calls loadView, which reads requestedState and requestedCode
    requestedState = juce::var();
    requestedCode.clear();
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
        return switchView (command);

    if (sidebar != nullptr)
        sidebar->handleMessage (message);
    if (analysis != nullptr)
        analysis->handleMessage (message);
    if (command.get ("extend").isObject())
        command.set ("extend", withoutArticleForAnalysis (command.get ("extend")));         // the analysis panel has opened the article
    if (auto* panel = getMainInnerPanel())
        panel->handleMessage (CallsMessage (command.toJson()));
}

// Opens or closes the analysis panel at the left of the view. It is made when it is first opened.
void Stock_Detail::setAnalysisOpen (bool shouldBeOpen)
{
    isAnalysisOpen = shouldBeOpen;
    if (isAnalysisOpen && analysis == nullptr && analysisSettings.isObject())
        createAnalysis();
    if (analysis != nullptr)
        analysis->setVisible (isAnalysisOpen);
    updateAnalysisButton();
    resized();
}

// Makes the analysis panel at the left of the view, and tells it which security the page shows.
void Stock_Detail::createAnalysis()
{
    analysis = std::make_unique<AnalysisComponent> (
        PanelContext { .componentName = "AnalysisComponent", .pageParams = [values = requestedState] { return values; } });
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

// Another user has signed in. The panel at the left opens if he had it open last time. It is never closed: he may have signed in from there.
void Stock_Detail::onLoginChanged()
{
    const bool wasOpen = isAnalysisOpen;
    restoreArchive ({});
    setAnalysisOpen (isAnalysisOpen || wasOpen);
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

// The security on show, and the list that it was chosen from. A view that has just been made doesn't know them yet: then the page answers.
const ComponentParams& Stock_Detail::getComponentParams()
{
    auto* panel = getMainInnerPanel();
    if (panel == nullptr)
        return params;
    const auto& shown = panel->getComponentParams();
    return shown.code.isNotEmpty() ? shown : params;
}

// How the user left the minute chart and the K-lines, for instance their period. Only one of them is on show, or none.
// What the opener of the page asks for replaces what is kept from earlier views, and the chart on show replaces both.
juce::var Stock_Detail::getChartStates() const
{
    const auto shownPanels = view.getContent().getPageState()["Panels"];
    juce::NamedValueSet states;
    for (const auto& panels : { formerChartStates, requestedState["Panels"], shownPanels })
        for (const auto& chartName : chartNames)
            if (panels[chartName].isObject())
                states.set (chartName, panels[chartName]);
    return makeObject (states);
}

// What the page needs in order to look the same when the user comes back to it.
juce::var Stock_Detail::getPageState() const
{
    const auto state = analysis != nullptr && isAnalysisOpen ? analysis->getPageState() : makeObject ({});
    state.getDynamicObject()->setProperty ("DetailType", static_cast<int> (getDetailType()));
    state.getDynamicObject()->setProperty ("Panels", getChartStates());
    return state;
}

// A click on an empty place of the page gives the page the keyboard. The main panel of the view gets it instead.
void Stock_Detail::focusGained (FocusChangeType)
{
    auto* mainPanel = getMainInnerPanel();
    if (mainPanel != nullptr && mainPanel->isShowing())  // it isn't showing while another view takes its place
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
    if (analysis != nullptr)
        analysis->setVisible (shouldBeVisible && isAnalysisOpen);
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
    if (analysis != nullptr && isAnalysisOpen)
        analysis->setBounds (area.removeFromLeft (lineWidth + analysisWidth).withTrimmedLeft (lineWidth));
    analysisButton.setBounds (area.removeFromLeft (buttonWidth).withSizeKeepingCentre (buttonWidth, buttonHeight));
    view.setBounds (area);
}
