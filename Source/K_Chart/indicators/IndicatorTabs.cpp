#include "K_Chart/indicators/IndicatorTabs.h"

#include "K_Chart/indicators/IndicatorRights.h"
#include "QZ_Common/UserChange.h"
#include "formula/FormulaStore.h"
#include "shell/framework/FeatureWindows.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr float fontHeight = 18.0f;
constexpr int overlap = 6, textMargin = 30;              // overlap: how far a tab reaches over the next one
constexpr int slopeWidth = 14, cutWidth = 8;             // of a tab's right edge
constexpr int videoIcon = 28, videoIconOver = 27, levelBadge = 26;
constexpr int tabWithRestrictedIndicators = 2;           // which depend on the account

const juce::StringArray defaultIndicators { "MACD", "KDJ", "RSI", "BOLL", "MA", "DMI", "BIAS", "ARBR", "BBI", "OBV", "CCI", "TRIX", "VR", "VOL" };

juce::StringArray getGroups()
{
    juce::StringArray groups;
    for (const auto& group : CFormulaMgr::getInstance()->getGroupNames())
        groups.add (juce::String (group));
    return groups;
}

juce::StringArray getNames (const std::vector<std::shared_ptr<CFormula>>& formulas)
{
    juce::StringArray names;
    for (const auto& formula : formulas)
        names.add (juce::String (formula->getName()));
    return names;
}

juce::StringArray getSpecialIndicators() { return getNames (CFormulaMgr::getInstance()->getListedFormulas()); }
juce::StringArray getNamesIn (const juce::String& group) { return getNames (CFormulaMgr::getInstance()->getFormulasOfGroup (group.toStdString())); }

// Returns the badge that marks an indicator if users of the lowest account level can't use it.
// Other indicators have none, which is an empty image.
juce::Image getBadge (const juce::String& name)
{
    // Each bit stands for an account level that may use the indicator. If no bit is set, everybody may use it.
    constexpr int lowestLevel = 1;
    const int levels = CFormulaMgr::getInstance()->getFormulaLevel (name.toStdString());
    const bool isForEverybody = levels == 0 || (levels & lowestLevel) != 0;
    return isForEverybody ? juce::Image() : getEmbeddedImage (levelBadge);
}

bool isIndicatorOfChart (const std::string& name)
{
    return CFormulaMgr::getInstance()->getFormula (name) != nullptr && ! CFormulaMgr::isMinuteChartFormula (name);
}

bool isButtonForVideos (const juce::String& text)         { return text == "指标视频"_s; }
bool isButtonToChooseIndicator (const juce::String& text) { return text == "更多指标"_s || text == "设置常用"_s; }
bool isGroup (const std::string& name) { return CFormulaMgr::getInstance()->hasGroup (name); }

juce::Path makeOutline (std::initializer_list<juce::Point<float>> corners)
{
    juce::Path outline;
    outline.startNewSubPath (*corners.begin());
    for (const auto& corner : corners)
        outline.lineTo (corner);
    outline.closeSubPath();
    return outline;
}

// Takes out the indicators or groups that the user's account doesn't have.
juce::StringArray keepThoseUserHas (juce::StringArray names)
{
    names.strings.removeIf ([] (const auto& name) { return checkIndicatorPermission (name) == FunctionRight::notListed; });
    return names;
}

// The user may have got indicators, or groups of indicators, as gifts. This function adds their names to a list
// that holds either indicators or groups, and `isOfWantedType` tells which gifts belong there.
juce::StringArray addGifts (juce::StringArray names, bool (*isOfWantedType) (const std::string& name))
{
    // collectFunctions() returns nothing but gifts.
    for (const auto& gift : Function_Mgr::getInstance()->collectFunctions())
        if (isOfWantedType (gift.name.toStdString()))
            names.addIfNotAlreadyThere (gift.name, /*ignoreCase*/ true);
    return names;
}

// Whether the indicators on show are those of a group. Some groups may have another indicator beside them.
bool isGroupShown (const juce::String& group, const juce::StringArray& shown)
{
    const juce::StringArray groupsWithAnother { "陆股通"_s, "盈利预期"_s, "融资透视"_s };
    const auto names = getNamesIn (group);
    const int numOthers = shown.size() - names.size();
    const bool isNumberRight = numOthers == 0 || (numOthers == 1 && groupsWithAnother.contains (group));
    return isNumberRight && std::all_of (names.begin(), names.end(), [&] (const auto& name) { return shown.contains (name, true); });
}
}

class CK_FormulaTools::TrapezoidBtn final : public juce::TextButton
{
public:
    TrapezoidBtn (Kind newKind, const juce::String& caption)
        : juce::TextButton (caption), kind (newKind), width (getTextWidth (font, caption) + textMargin)
    {
        setClickingTogglesState (true);
        constexpr int groupOfTabs = 34567;               // choosing one tab turns off the others of its group
        setRadioGroupId (groupOfTabs);
    }

    const Kind kind;
    const juce::Font font = makeYaHeiFont (fontHeight);
    const int width;
    bool isLast = false;

    // Makes two outlines for a tab. When the tab is chosen, its right edge slopes all the way down to the lower corner.
    // Otherwise, the slope ends at half the height, and the edge runs straight down from there.
    void resized() override
    {
        const auto area = getLocalBounds().toFloat();
        const auto topLeft = area.getTopLeft(), topRight = area.getTopRight().translated (-slopeWidth, 0);
        const auto bottomLeft = area.getBottomLeft(), bottomRight = area.getBottomRight();
        const juce::Point<float> endOfSlope (area.getRight() - cutWidth, area.getCentreY());
        const auto belowEndOfSlope = endOfSlope.withY (area.getBottom());
        outlineWhenChosen = makeOutline ({ topLeft, topRight, bottomRight, bottomLeft });
        outlineWhenNotChosen = makeOutline ({ topLeft, topRight, endOfSlope, belowEndOfSlope, bottomLeft });
    }
    bool hitTest (int x, int y) override { return getOutline().contains ((float) x, (float) y); }
    void paintButton (juce::Graphics& g, bool isMouseOver, bool) override
    {
        const bool isChosen = getToggleState();
        int textColour = isMouseOver ? skin::indicatorTabs::textHover : skin::indicatorTabs::text;
        if (isChosen)
            textColour = skin::indicatorTabs::textOn;
        g.setColour (findColour (isChosen ? skin::indicatorTabs::tabOn : skin::indicatorTabs::tab));
        g.fillPath (getOutline());
        g.setColour (findColour (textColour));
        g.setFont (font);
        drawText (g, getButtonText(), getLocalBounds().withTrimmedLeft (overlap).withTrimmedRight (slopeWidth), juce::Justification::centred, true);
    }

private:
    const juce::Path& getOutline() const { return getToggleState() || isLast ? outlineWhenChosen : outlineWhenNotChosen; }

    juce::Path outlineWhenNotChosen, outlineWhenChosen;  // the last tab always has the second: it has no neighbour to cover
};

// Creates the tabs: usual indicators (默认), the user's common ones (常用), special ones of this program (秋泽特色), and groups of them (组合).
CK_FormulaTools::CK_FormulaTools()
{
    addTab (Kind::defaults, "默认"_s);
    addTab (Kind::common, "常用"_s);
    const bool hasSpecialIndicators = ! CFormulaMgr::getInstance()->getListedFormulas().empty();
    if (hasSpecialIndicators)
        addTab (Kind::special, "秋泽特色"_s);
    if (! getGroups().isEmpty())
        addTab (Kind::groups, "组合"_s);
    tabs.back()->isLast = true;
    content.owner = this;
    addAndMakeVisible (content);
    updateWhenUserRightsChange();
}

CK_FormulaTools::~CK_FormulaTools() = default;

// Updates the tabs whenever the user's rights change. His last rights are kept for comparison, and forgotten when another user signs in.
void CK_FormulaTools::updateWhenUserRightsChange()
{
    lastRights = listRights();
    userSubscription = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { lastRights.clear(); });
    rightsSubscription = Function_Mgr::getInstance()->subscribeToNewRights ([this] { updateIfRightsChanged(); });
}

// The server has told what the user may use (his rights). If this has changed, the tabs are updated.
void CK_FormulaTools::updateIfRightsChanged()
{
    const auto rights = listRights();
    if (rights == lastRights)
        return;

    // Signing in clears lastRights.
    const bool hasJustSignedIn = lastRights.isEmpty();
    lastRights = rights;

    // After signing in, the chosen tab stays. After a later change, the tab with the indicators that need rights opens.
    if (hasJustSignedIn)
        showEntriesOfActiveTab();
    else
        selectTab (tabWithRestrictedIndicators);
}

// The user's rights as texts: "+" marks what he may use, "-" what he may not use.
juce::StringArray CK_FormulaTools::listRights()
{
    juce::StringArray rights;
    for (const auto& function : Function_Mgr::getInstance()->getFunctions())
        rights.add (function.code + (function.usable ? "+" : "-"));
    return rights;
}

void CK_FormulaTools::addTab (Kind kind, const juce::String& text)
{
    auto& tab = *tabs.emplace_back (std::make_unique<TrapezoidBtn> (kind, text));
    tab.onClick = [this, &tab]
    {
        if (! tab.getToggleState())                      // the toolkit also calls the former tab, which it has turned off
            return;
        tab.toFront (false);
        showEntriesOfActiveTab();
        if (listener != nullptr)
            listener->tabChosen();
    };
    addAndMakeVisible (tab);
}

// Selects the tab with this index, or the last one if there are fewer tabs.
void CK_FormulaTools::selectTab (int index)
{
    auto& tab = *tabs[(size_t) juce::jlimit (0, (int) tabs.size() - 1, index)];
    tab.setToggleState (true, juce::dontSendNotification);
    tab.toFront (false);
    showEntriesOfActiveTab();
}

int CK_FormulaTools::getSelectedIndex() const
{
    for (size_t i = 0; i < tabs.size(); ++i)
        if (tabs[i]->getToggleState())
            return (int) i;
    return 0;
}

// Null: no tab has been chosen yet.
CK_FormulaTools::TrapezoidBtn* CK_FormulaTools::getActiveTab() const
{
    const auto active = std::find_if (tabs.begin(), tabs.end(), [] (const auto& tab) { return tab->getToggleState(); });
    return active != tabs.end() ? active->get() : nullptr;
}

// The user has changed his list of common indicators, which the tab 常用 shows.
void CK_FormulaTools::refreshTabs()
{
    const auto* tab = getActiveTab();
    if (tab != nullptr && tab->kind == Kind::common)
        showEntriesOfActiveTab();
}

// Lists what a tab below the chart offers: indicators, or groups of indicators.
// The default indicators are the same for all users. In the other tabs, a user finds only what his account has,
// or what he got as a gift.
juce::StringArray CK_FormulaTools::listEntries (Kind kind)
{
    if (kind == Kind::common)
        return keepThoseUserHas (getNames (CFormulaMgr::getInstance()->collectCommonFormulas()));
    if (kind == Kind::special)
        return addGifts (keepThoseUserHas (getSpecialIndicators()), isIndicatorOfChart);
    if (kind == Kind::groups)
        return addGifts (keepThoseUserHas (getGroups()), isGroup);
    return defaultIndicators;
}

// Shows what the chosen tab offers. Its last button opens videos (指标视频), further indicators (更多指标), or the choice of common ones (设置常用).
void CK_FormulaTools::showEntriesOfActiveTab()
{
    const auto* tab = getActiveTab();
    if (tab == nullptr)
        return;
    std::vector<TabItem> items;
    for (const auto& name : listEntries (tab->kind))
        items.push_back ({ .id = name, .text = name, .badge = getBadge (name) });
    if (tab->kind == Kind::groups && getFeatureWindows().showVideosAboutIndicators != nullptr)
        content.setContent (items, "指标视频"_s, getEmbeddedImage (videoIcon), getEmbeddedImage (videoIconOver));
    else if (tab->kind == Kind::defaults)
        content.setContent (items, "更多指标"_s);
    else if (tab->kind == Kind::common)
        content.setContent (items, "设置常用"_s);
    else
        content.setContent (items);
    updateTabs();
}

// Marks the indicators that the chart shows, or their group.
void CK_FormulaTools::updateTabs()
{
    const auto* tab = getActiveTab();
    if (tab == nullptr || listener == nullptr)
        return;
    if (tab->kind == Kind::groups)
        content.updateToggles (findShownGroup());
    else
        content.updateToggles (listener->getShownFormulaNames());
}

// The group of indicators that the chart shows. Empty: there is none.
juce::String CK_FormulaTools::findShownGroup() const
{
    const auto shown = listener->getShownFormulaNames();
    if (! shown.isEmpty())
        for (const auto& group : getGroups())
            if (isGroupShown (group, shown))
                return group;
    return {};
}

// Opens the videos about the group of indicators on show, or about the first group if there is none.
void CK_FormulaTools::showVideosOfGroup()
{
    auto group = findShownGroup();
    if (group.isEmpty())
        group = getGroups()[0];
    auto names = getNamesIn (group);
    names.insert (0, group);
    getFeatureWindows().showVideosAboutIndicators (names);
}

// Shows the indicator or the group on which the user clicked, or opens what a button beside them offers.
void CK_FormulaTools::btnContentClicked (const juce::String& clickedText)
{
    if (isButtonForVideos (clickedText))
        return showVideosOfGroup();
    if (isButtonToChooseIndicator (clickedText))
        listener->chooseIndicator();
    else if (getGroups().contains (clickedText))
        listener->groupChosen (clickedText);
    else
        listener->formulaChosen (clickedText, /*fromTabBar*/ true);
    updateTabs();                                        // the click has marked the entry, but the chart may have refused it
}

// Places the tabs side by side, and to the right of the last one what the chosen tab offers.
void CK_FormulaTools::resized()
{
    int x = 0;
    for (size_t i = 0; i < tabs.size(); ++i)
    {
        tabs[i]->setBounds (x, 0, tabs[i]->width, getHeight());
        x += tabs[i]->width - overlap;
    }
    content.setBounds (getLocalBounds().withTrimmedLeft (tabs.back()->getRight()));
}
