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
constexpr int sidebarWidth = 22, buttonWidth = 10, buttonHeight = 80;
const char* const multiPeriodView = "mult_period";
const char* const advertView = "advert_page";
const juce::Identifier charts[] { "MinuteView", "KChart" };

// An article is for the panel at the left, not for the web pages of a view.
juce::var withoutArticle (const juce::var& extend)
{
    const auto rest = extend.clone();
    if (auto* object = rest.getDynamicObject())
        for (const auto* key : { "ex_URL", "ex_button" })
            object->removeProperty (key);
    return rest;
}

bool mayShow (const juce::String& function) { return function != multiPeriodView || ! CUserMgr::getInstance()->isVisitor(); }
}

Stock_Detail::Stock_Detail (const PanelContext& context) : BaseComponent (context)
{
    params = context.params;
    params.extend = juce::var();
    setWantsKeyboardFocus (true);
    setFocusContainerType (FocusContainerType::keyboardFocusContainer);

    addAndMakeVisible (view);
    extendButton.setAlwaysOnTop (true);
    extendButton.onClick = [this]
    {
        setExtended (! isExtended);
        saveArchive();
    };
    addAndMakeVisible (extendButton);
}

//======================================================================================================================
void Stock_Detail::applyLayoutParams (const juce::var& settings)
{
    const auto linkage = params;                                                 // the base knows only what the file says
    BaseComponent::applyLayoutParams (settings);
    params = linkage;
    restoreArchive (settings);

    int position = readInt (settings["content"], "DetailType");
    opening = getStateToRestore();
    if (opening.isObject())
    {
        position = readInt (opening, "DetailType");
        // An article to read opens the panel, whatever the user chose for it.
        isExtended = isExtended || readInt (opening, "ex_button", -1) > 0 || readText (opening, "ex_URL").isNotEmpty();
    }

    analysisSettings = settings["analysis"];
    setExtended (isExtended);
    if (settings["siderBar"].isObject())
        createSidebar (settings["siderBar"], position);
    opening = juce::var();
}

void Stock_Detail::createSidebar (const juce::var& settings, int position)
{
    const auto function = readText (readElements (settings, "FUNCLIST")[position], "function");
    if (function.isEmpty())                                                      // no such view
        position = 0;
    if (! mayShow (function))
    {
        requestLoginDialog ("周期共振"_s);
        position = 0;
    }
    const auto ownSettings = settings.clone();
    if (auto* object = ownSettings.getDynamicObject())
        object->setProperty ("current", position);                               // opens first, so that Escape leads to no view before it

    sidebar = std::make_unique<SidebarComponent> (PanelContext { .componentName = "siderBar", .groupName = "个股详情页"_s });
    sidebar->hiddenForIndex = "qzp_f10";
    sidebar->onItemSelected = [this] (const juce::String& name, const juce::String& id) { return viewChosen (name, id); };
    sidebar->hasShownPageFailed = [this] { return view.hasFailed(); };
    addAndMakeVisible (*sidebar);
    sidebar->applyLayoutParams (ownSettings);
    resized();
}

void Stock_Detail::restoreArchive (const juce::var& defaults)
{
    auto state = archiveName.isNotEmpty() ? CustomMgr::getInstance()->getValue (archiveName) : juce::var();
    if (state.isVoid())
        state = defaults;
    isExtended = readBool (state, "isExtended");
}

void Stock_Detail::saveArchive()
{
    if (archiveName.isNotEmpty())
        CustomMgr::getInstance()->setValue (archiveName, makeObject ({ { "isExtended", isExtended } }));
}

//======================================================================================================================
StockView Stock_Detail::getDetailType() const
{
    return static_cast<StockView> (sidebar != nullptr ? std::max (0, sidebar->getSelectedIndex()) : 0);
}

bool Stock_Detail::viewChosen (const juce::String& function, const juce::String& id)
{
    if (! mayShow (function))
    {
        requestLoginDialog ("周期共振"_s);
        return false;
    }

    const auto& rights = *Function_Mgr::getInstance();
    if (rights.checkPermission (id) != FunctionRight::notUsable)
        loadView (function);
    else if (const auto record = rights.getFunction (id); record.clickAction == ClickAction::address)
        loadView (advertView, record.clickText);
    else
        loadView ("no_permission");
    return true;
}

void Stock_Detail::loadView (const juce::String& name, const juce::String& advertLink)
{
    if (name.isEmpty())
        return;

    keptCharts = getChartStates();
    const auto extend = withoutArticle (opening.isObject() ? opening : makeObject ({}));
    extend.getDynamicObject()->setProperty ("Panels", keptCharts);

    params = getComponentParams();
    params.extend = juce::var();
    if (wantedCode.isNotEmpty())
        params.code = wantedCode;

    PageFile page { .name = name + ".json", .groupName = getGroupName(), .params = params, .extend = extend };
    if (name == advertView)
        page.urlFilter = [advertLink] (juce::String& url) { url = advertLink; };
    view.showPage (page);

    if (const auto* panel = getMainInnerPanel())
        for (auto* follower : { static_cast<BaseComponent*> (sidebar.get()), static_cast<BaseComponent*> (analysis.get()) })
            if (follower != nullptr)
                follower->subscribe (HubCommand::stockChosen, panel->getComponentName());
    extendButton.toFront (false);
}

void Stock_Detail::switchView (const ComponentCommand& command)
{
    opening = command.get ("extend");
    wantedCode = command.getText ("stock");
    if (sidebar != nullptr)
        sidebar->selectItem (command.getInt ("DetailType"), true);               // calls loadView, which reads opening and wantedCode
    opening = juce::var();
    wantedCode.clear();
}

void Stock_Detail::showMinuteFormula (const juce::String& name)
{
    handleMessage (CallsMessage (ComponentCommand (HubCommand::showFormula).to ("MinuteView").set ("FormulaKey", name).toJson()));
}

void Stock_Detail::handleMessage (const juce::Message& message)
{
    BaseComponent::handleMessage (message);
    if (! commandValid)
        return;
    if (lastCommand.getFunctionNo() == HubCommand::switchStockPage)
        return switchView (ComponentCommand (lastCommand));

    auto command = lastCommand;                                                  // a copy: a panel may send a command that replaces lastCommand
    for (auto* panel : { static_cast<BaseComponent*> (sidebar.get()), static_cast<BaseComponent*> (analysis.get()) })
        if (panel != nullptr)
            panel->handleMessage (message);
    if (command.get ("extend").isObject())
        command.set ("extend", withoutArticle (command.get ("extend")));
    if (auto* panel = getMainInnerPanel())
        panel->handleMessage (CallsMessage (command.toJson()));
}

//======================================================================================================================
void Stock_Detail::setExtended (bool shouldBeExtended)
{
    isExtended = shouldBeExtended;
    if (isExtended && analysis == nullptr && analysisSettings.isObject())
    {
        analysis = std::make_unique<AnalysisComponent> (
            PanelContext { .componentName = "AnalysisComponent", .pageParams = [values = opening] { return values; } });
        analysis->container = this;
        if (const auto* panel = getMainInnerPanel())
            analysis->subscribe (HubCommand::stockChosen, panel->getComponentName());
        addAndMakeVisible (*analysis);
        analysis->applyLayoutParams (analysisSettings);

        if (const auto shown = getComponentParams(); shown.code.isNotEmpty())
            analysis->postToSelf (ComponentCommand (HubCommand::stockChosen).set ("Code", shown.code).set ("TypeLinkage", shown.typeLinkage)
                                      .set ("SourceLinkage", shown.sourceLinkage));
    }
    if (analysis != nullptr)
        analysis->setVisible (isExtended);
    updateExtendButton();
    resized();
}

void Stock_Detail::updateExtendButton()
{
    const juce::String name (isExtended ? "extend_btn_left" : "extend_btn_right");
    const auto image = loadImageFile (name);
    extendButton.setImages (false, true, true, image, 1.0f, {}, loadImageFile (name + "_hover"), 1.0f, {}, image, 1.0f, {});
}

void Stock_Detail::onPanelWidthChanged (int width)
{
    analysisWidth = width;
    resized();
}

//======================================================================================================================
void Stock_Detail::onLoginChanged()
{
    const bool isOpen = isExtended;                      // perhaps the user signed in from there
    restoreArchive ({});
    setExtended (isExtended || isOpen);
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

bool Stock_Detail::showFormula (const std::shared_ptr<CFormula>& formula) { return view.getContent().showFormula (formula); }

juce::String Stock_Detail::getStockCode() const
{
    const auto* panel = getMainInnerPanel();
    return panel != nullptr ? panel->getStockCode() : params.code;
}

// A view that has just been made hears of its security on the next turn; until then, and without a view, the page knows it.
const ComponentParams& Stock_Detail::getComponentParams()
{
    if (auto* panel = getMainInnerPanel())
        if (const auto& shown = panel->getComponentParams(); shown.code.isNotEmpty())
            return shown;
    return params;
}

// How the user left each of them, whatever view is on show now.
juce::var Stock_Detail::getChartStates() const
{
    juce::NamedValueSet states;
    for (const auto& panels : { keptCharts, opening["Panels"], view.getContent().getPageState()["Panels"] })
        for (const auto& chart : charts)
            if (panels[chart].isObject())
                states.set (chart, panels[chart]);
    return makeObject (states);
}

juce::var Stock_Detail::getPageState() const
{
    const auto state = analysis != nullptr && isExtended ? analysis->getPageState() : makeObject ({});
    state.getDynamicObject()->setProperty ("DetailType", static_cast<int> (getDetailType()));
    state.getDynamicObject()->setProperty ("Panels", getChartStates());
    return state;
}

// Clicks beside the lists at the left and right of the view give the page the keyboard, which is for the view.
void Stock_Detail::focusGained (FocusChangeType)
{
    if (auto* panel = getMainInnerPanel(); panel != nullptr && panel->isShowing())      // not while the view is being replaced
        panel->grabKeyboardFocus();
}

bool Stock_Detail::keyPressed (const juce::KeyPress& key)
{
    if (sidebar != nullptr && key == juce::KeyPress (juce::KeyPress::escapeKey))
        return sidebar->goBack();
    return view.getContent().dispatchToActive (key);
}

//======================================================================================================================
void Stock_Detail::setVisible (bool shouldBeVisible)
{
    BaseComponent::setVisible (shouldBeVisible);
    view.setVisible (shouldBeVisible);
    if (analysis != nullptr)
        analysis->setVisible (shouldBeVisible && isExtended);
}

void Stock_Detail::lookAndFeelChanged() { updateExtendButton(); }

void Stock_Detail::paint (juce::Graphics& g)
{
    g.fillAll (getSkinColour (skin::window::pageGaps));
    paintFoldStrip (g, extendButton);
}

void Stock_Detail::resized()
{
    auto area = getLocalBounds();
    if (sidebar != nullptr)
        sidebar->setBounds (area.removeFromLeft (sidebarWidth));
    if (analysis != nullptr && isExtended)
        analysis->setBounds (area.removeFromLeft (1 + analysisWidth).withTrimmedLeft (1));
    extendButton.setBounds (area.removeFromLeft (buttonWidth).withSizeKeepingCentre (buttonWidth, buttonHeight));
    view.setBounds (area);
}
