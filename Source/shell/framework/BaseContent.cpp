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

// A web panel finds its address and title in its settings. Without an address of its own it shows what the page was opened
// with: the address stands in place of the code, the title in place of the list.
void prepareWebPanel (juce::DynamicObject& settings, const std::function<void (juce::String&)>& urlFilter, ComponentParams& params,
                      const juce::var& extend)
{
    auto url = settings.getProperty ("url").toString();
    if (urlFilter)
        urlFilter (url);
    else if (extend.hasProperty ("switch"))
        url = url.replace ("#switch#", extend["switch"] ? "1" : "0");

    if (url.isEmpty())
    {
        url = std::exchange (params.code, {});
        settings.setProperty ("pageTitle", params.sourceLinkage);
    }
    settings.setProperty ("url", url);
}

void prepareCombinedPanel (juce::DynamicObject& settings, const ComponentParams& params)
{
    if (params.typeLinkage != -1)
        settings.setProperty ("typeLinkage", params.typeLinkage);

    if (const auto* contents = settings.getProperty ("CombineContent").getArray())
        for (const auto& content : *contents)
            if (auto* inner = content.getDynamicObject(); inner != nullptr && content["ContentName"] == "MyStockList")
                inner->setProperty ("SourceLinkage", params.sourceLinkage);
}
}

// A page that comes back brings the state it was left in along with its security.
static const juce::var& getPageParams (const ComponentParams& params, const juce::var& extend)
{
    return params.extend.isVoid() || params.extend.isUndefined() ? extend : params.extend;
}

// What a chart leaves of the keys is for the list that it follows, which may not be the page's first one.
static bool isFollowedByPanelInUse (const BaseComponent& list)
{
    const auto* part = BaseContent::getKeyboardContainer();
    return part != nullptr && part->getPanel() != nullptr && part->getPanel()->follows (list);
}

BaseContent* BaseContent::keyboardContainer = nullptr;

BaseContent::BaseContent (const juce::StringArray& openSource)
    : CBuriedPoint (openSource), groupName (openSource.isEmpty() ? juce::String() : openSource[openSource.size() - 1])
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
void BaseContent::buildFromLayout (const juce::var& node, const ComponentParams& params, const juce::var& extend)
{
    fixedWidth = std::max (0, readInt (node, "WIDTH"));
    fixedHeight = std::max (0, readInt (node, "HIGHT"));
    isStacked = static_cast<int> (node["RESIZEBAR"]) == 1;
    widthPercent = static_cast<float> (std::clamp (readDouble (node, "WIDTHPERCENT"), 0.0, 1.0));
    heightPercent = static_cast<float> (std::clamp (readDouble (node, "HIGHTPERCENT"), 0.0, 1.0));
    sizedPart = static_cast<Part> (static_cast<int> (node["RESIZEDCOMPONENT"]));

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

    const auto listInUse = readText (getPageParams (params, extend), "ListInUse");
    if (const auto* list = listInUse.isEmpty() ? nullptr : findPanel ([&] (auto& each) { return each.getComponentName() == listInUse; }))
        if (auto* part = list->findParentBaseContent(); part->isPlaceShown())
            part->takeKeyboard();
}

// What a page is opened with, for one of its panels: with the state that this panel was left in, not the main panel's.
static juce::var withOwnState (const juce::var& pageParams, const juce::String& panelName)
{
    const auto panels = pageParams["Panels"];
    if (! panels.isObject())
        return pageParams;
    auto own = pageParams.clone();
    auto& properties = *own.getDynamicObject();
    for (const auto* anothers : { "List", "ShownCode" })                         // values of the panel that stands for the page
        properties.removeProperty (anothers);
    if (auto* state = panels[juce::Identifier (panelName)].getDynamicObject())
        for (const auto& [name, value] : state->getProperties())
            properties.setProperty (name, value);
    return own;
}

void BaseContent::buildPanel (const juce::var& node, const ComponentParams& params, const juce::var& extend)
{
    const auto name = node["CONTENTNAME"].toString();
    const auto kind = PanelFactory::kindOf (name);
    const auto settings = node["Archive"].clone();                               // the page file's description stays as it is
    auto panelParams = params;

    if (auto* object = settings.getDynamicObject())
    {
        if (params.sourceLinkage.isNotEmpty())
            object->setProperty ("defaultBlock", params.sourceLinkage);
        object->setProperty ("TypeLinkage", params.typeLinkage);
        object->setProperty ("SourceLinkage", params.sourceLinkage);

        if (kind == "WebBrowser")
            prepareWebPanel (*object, urlFilter, panelParams, extend);
        else if (kind == "CombineComponent")
            prepareCombinedPanel (*object, params);
    }

    const auto pageParams = withOwnState (getPageParams (params, extend), name);
    panel = PanelFactory::getInstance()->create ({ .componentName = name,
                                                   .groupName = groupName.isNotEmpty() ? groupName : pageTitleOf (pageName),
                                                   .eventId = pageParams["eventId"].toString(),
                                                   .pageParams = [pageParams] { return pageParams; },
                                                   .params = panelParams });
    if (panel == nullptr)
        return;

    panel->container = this;
    addChildComponent (*panel);
    panel->setVisible (isPlaceShown());                                          // a panel in a folded part asks for no data
    if (! settings.isVoid())
        panel->applyLayoutParams (settings);

    if (const auto* links = node["LINKAGE"].getArray())
        for (const auto& link : *links)
            if (const auto* senders = link["byComponentName"].getArray())
                for (const auto& sender : *senders)
                    panel->subscribe (link["funcno"], sender.toString());

    const auto ownCode = node["DefaultCode"].toString();
    const auto leftCode = pageParams["ShownCode"].toString();
    const auto& code = ownCode.isNotEmpty() ? ownCode : leftCode.isNotEmpty() ? leftCode : panelParams.code;
    if (code.isNotEmpty())
        panel->postToSelf (ComponentCommand (HubCommand::stockChosen).to (name)
                               .set ("Code", code)
                               .set ("extend", extend)
                               .set ("TypeLinkage", params.typeLinkage)
                               .set ("SourceLinkage", params.sourceLinkage)
                               .set ("StockList", params.stockList));
}

//======================================================================================================================
void BaseContent::createFoldButton (int type, const juce::var& archive)
{
    // 1 and 2 fold the parts of a stacked split, 3 and 4 those of a side-by-side one.
    if (type < 1 || type > 4 || isStacked != (type <= 2))
        return;

    foldingPart = type % 2 == 1 ? Part::first : Part::second;
    archiveName = archive["ArchiveName"].toString();

    foldDefaults = archive;
    isFolded = isKeptFolded();

    foldButton = std::make_unique<DoubleClickCountsOnce<juce::ImageButton>>();
    foldButton->setAlwaysOnTop (true);
    foldButton->setWantsKeyboardFocus (false);
    foldButton->onClick = [this] { foldButtonClicked(); };
    addAndMakeVisible (*foldButton);
    updateFoldButton();
}

// Whether the present user has folded the part away.
bool BaseContent::isKeptFolded() const
{
    auto state = archiveName.isNotEmpty() ? CustomMgr::getInstance()->getValue (archiveName) : juce::var();
    if (state.isVoid())
        state = foldDefaults;
    const bool isOpen = state.isObject() && static_cast<int> (state.getProperty ("extendButton", 1)) != 0;
    return ! isStacked && ! isOpen;
}

void BaseContent::foldButtonClicked()
{
    setFolded (! isFolded);

    if (archiveName.isNotEmpty())
        CustomMgr::getInstance()->setValue (archiveName, makeObject ({ { "extendButton", ! isFolded } }));
}

void BaseContent::setFolded (bool shouldBeFolded)
{
    isFolded = shouldBeFolded;
    auto& part = foldingPart == Part::first ? *firstContent : *secondContent;
    part.setVisible (! isFolded && ! part.isPlaceHidden);

    // While the part that has the page's keys is away, this split holds them for it.
    if (isFolded && keyboardContainer != nullptr && (keyboardContainer == &part || part.isParentOf (keyboardContainer)))
    {
        keyboardPart = keyboardContainer;
        takeKeyboard();
    }
    else if (! isFolded && keyboardContainer == this && keyboardPart != nullptr)
    {
        keyboardPart->takeKeyboard();
    }

    updateFoldButton();
    resized();
}

void BaseContent::updateFoldButton()
{
    if (foldButton == nullptr || isStacked)
        return;

    // The arrow points where the dividing line goes.
    const bool pointsLeft = (foldingPart == Part::first) != isFolded;
    const juce::String name (pointsLeft ? "extend_btn_left" : "extend_btn_right");
    const auto image = loadImageFile (name);
    foldButton->setImages (false, true, true, image, 1.0f, {}, loadImageFile (name + "_hover"), 1.0f, {}, image, 1.0f, {});
}

//======================================================================================================================
void BaseContent::takeKeyboard()
{
    keyboardContainer = this;
    const auto* typing = dynamic_cast<juce::TextEditor*> (getCurrentlyFocusedComponent());
    if (! isShowing() || (typing != nullptr && ! typing->isEmpty()))             // a page that comes up leaves the user's text alone
        return;
    if (panel == nullptr || hasKeyboardFocus (true))
        grabKeyboardFocus();                                                     // a control in here that has the keyboard, in sight, keeps it
    else if (auto& speaker = panel->findInnermostSpeaker(); speaker.isShowing()) // not while it is being replaced
        speaker.grabKeyboardFocus();
}

bool BaseContent::dispatchToActive (const juce::KeyPress& key)
{
    if (panel != nullptr)
        return panel->keyPressed (key);

    if (auto* list = findPanel (isFollowedByPanelInUse); list != nullptr && list->keyPressed (key))
        return true;
    for (auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr && part->isVisible() && part->dispatchToActive (key))
            return true;
    return false;
}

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

BaseComponent* BaseContent::findActiveComponent() const
{
    return findPanel ([] (auto& candidate) { return candidate.isMainModule; });
}

BaseComponent* BaseContent::findActiveComponentEx() const
{
    return findPanel ([] (auto& candidate) { return candidate.isInitModule; });
}

juce::var BaseContent::getPageState() const
{
    const auto* owner = findActiveComponentEx();
    if (owner == nullptr)
        owner = findActiveComponent();

    auto state = owner != nullptr ? owner->getPageState().clone() : juce::var();
    juce::NamedValueSet panels;
    juce::String listInUse;
    findPanel ([&] (auto& each)
    {
        if (const auto own = each.getPageState(); own.isObject())
            panels.set (each.getComponentName(), own);
        const bool isInUse = each.findParentBaseContent() == keyboardContainer || (listInUse.isEmpty() && isFollowedByPanelInUse (each));
        if (isInUse && each.findInnermostSpeaker().getPageState().isObject())
            listInUse = each.getComponentName();         // charts beside a list keep nothing: after a look at one, the keys belong to its list
        return false;
    });
    if (panels.isEmpty())
        return state;
    if (! state.isObject())
        state = makeObject ({});
    state.getDynamicObject()->setProperty ("Panels", makeObject (panels));
    state.getDynamicObject()->setProperty ("ListInUse", listInUse);
    return state;
}

bool BaseContent::showFormula (const std::shared_ptr<CFormula>& formula)
{
    bool taken = false;
    findPanel ([&] (auto& chart) { taken |= chart.showFormula (formula); return false; });
    return taken;
}

void BaseContent::reloadData()
{
    if (! isVisible())
    {
        needsReload = true;                                                      // reloads once it is looked at
        return;
    }
    for (auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr)
            part->reloadData();
    if (panel != nullptr)
        panel->reloadData();
}

void BaseContent::onLoginChanged()
{
    if (archiveName.isNotEmpty() && isKeptFolded() != isFolded)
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
    tellPanels (shouldBeVisible);
    if (shouldBeVisible && std::exchange (needsReload, false))
        reloadData();
}

// Some panels have windows of their own, so each must hear whether it is on show. Parts keep their state: a folded one stays so.
void BaseContent::tellPanels (bool visible)
{
    for (auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr)
            part->tellPanels (visible && part->isVisible());
    if (panel != nullptr)
        panel->setVisible (visible);
}

bool BaseContent::isPlaceShown() const
{
    const auto* outer = dynamic_cast<const BaseContent*> (getParentComponent());
    return isVisible() && (outer == nullptr || outer->isPlaceShown());
}

void BaseContent::minimisationStateChanged (bool isNowMinimised)
{
    for (auto* part : { firstContent.get(), secondContent.get() })
        if (part != nullptr)
            part->minimisationStateChanged (isNowMinimised);
    if (panel != nullptr && panel->getComponentName().contains ("CombineComponent"))
        panel->minimisationStateChanged (isNowMinimised);
}

void BaseContent::lookAndFeelChanged() { updateFoldButton(); }

void paintFoldStrip (juce::Graphics& g, const juce::Component& button)
{
    g.setColour (getSkinColour (skin::window::background));
    g.fillRect (button.getBounds().withY (0).withHeight (button.getParentHeight()).withTrimmedLeft (1));
}

void BaseContent::paint (juce::Graphics& g)
{
    g.fillAll (getSkinColour (panel != nullptr ? skin::window::background : skin::window::pageGaps));    // seen when a panel without a share hides
    if (foldButton != nullptr && ! isStacked)
        paintFoldStrip (g, *foldButton);
}

void BaseContent::onPanelVisibilityChanged (bool visible)
{
    isPlaceHidden = ! visible;
    if (getParentComponent() == nullptr)
        return;

    const auto* split = dynamic_cast<BaseContent*> (getParentComponent());
    const bool isFoldedAway = split != nullptr && split->isFolded
                           && this == (split->foldingPart == Part::first ? split->firstContent : split->secondContent).get();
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
    int width = 0;
    if (sizedPart == Part::none)
        width = static_cast<int> (static_cast<float> (area.getWidth()) * widthPercent);
    else if (sizedPart == Part::first)
        width = firstContent->fixedWidth;
    else if (sizedPart == Part::second)
        width = area.getWidth() - secondContent->fixedWidth;

    const int lineWidth = foldButton != nullptr ? foldButtonWidth : 1;           // wide enough for the button, which covers nothing of the parts
    if (! firstContent->isVisible())
        width = 0;
    else if (! secondContent->isVisible())
        width = area.getWidth() - (foldButton != nullptr ? lineWidth : 0);

    firstContent->setBounds (area.removeFromLeft (std::max (0, width)));
    const auto line = area.removeFromLeft (lineWidth);
    if (foldButton != nullptr)
        foldButton->setBounds (line.withSizeKeepingCentre (foldButtonWidth, foldButtonLength));
    if (secondContent->isVisible())
        secondContent->setBounds (area);
}

std::optional<int> BaseContent::getMinimizedHeight() const
{
    if (panel != nullptr && panel->getMinimizeMode() == BaseComponent::minimized)
        return panel->getCollapsedHeight();
    return {};
}

void BaseContent::layOutStacked (juce::Rectangle<int> area)
{
    const auto height = area.getHeight();
    const bool onlyOne = ! firstContent->isVisible() || ! secondContent->isVisible();
    const auto firstMinimized = firstContent->getMinimizedHeight(), secondMinimized = secondContent->getMinimizedHeight();

    if (onlyOne && foldButton == nullptr)
    {
        (firstContent->isVisible() ? firstContent : secondContent)->setBounds (area);
    }
    else if (sizedPart == Part::none)
    {
        if (firstContent->isVisible())
        {
            int firstHeight = static_cast<int> (static_cast<float> (height) * heightPercent);
            if (! secondContent->isVisible())
                firstHeight = height - foldButtonWidth;
            else if (firstMinimized)
                firstHeight = *firstMinimized;
            else if (secondMinimized)
                firstHeight = height - *secondMinimized;
            firstContent->setBounds (area.removeFromTop (firstHeight));
        }

        const auto line = area.removeFromTop (foldButton != nullptr ? foldButtonWidth : 1);
        if (foldButton != nullptr)
            foldButton->setBounds (line.withSizeKeepingCentre (foldButtonLength, line.getHeight()));
        if (secondContent->isVisible())
            secondContent->setBounds (area);
    }
    else if (sizedPart == Part::first && height > firstContent->fixedHeight)     // without room for the fixed part, both stay as they were
    {
        firstContent->setBounds (area.removeFromTop (firstMinimized.value_or (firstContent->fixedHeight)));
        area.removeFromTop (1);
        secondContent->setBounds (area);
    }
    else if (sizedPart == Part::second && height > secondContent->fixedHeight)
    {
        secondContent->setBounds (area.removeFromBottom (secondContent->fixedHeight));
        area.removeFromBottom (1);
        firstContent->setBounds (area);
    }
}
