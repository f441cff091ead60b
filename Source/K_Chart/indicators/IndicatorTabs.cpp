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
constexpr int overlap = 6, textMargin = 30;
constexpr int filmIcon = 28, filmIconOver = 27, levelBadge = 26;

const juce::StringArray usualIndicators { "MACD", "KDJ", "RSI", "BOLL", "MA", "DMI", "BIAS", "ARBR", "BBI", "OBV", "CCI", "TRIX", "VR", "VOL" };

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

juce::StringArray getNamesOfGroup (const juce::String& group)
{
    return getNames (CFormulaMgr::getInstance()->getFormulasOfGroup (group.toStdString()));
}

// Indicators that accounts of the lowest level can't use carry a badge.
juce::Image getBadge (const juce::String& name)
{
    constexpr int everyLevel = 0, lowestLevel = 1;       // bits of the account levels that may use an indicator
    const int levels = CFormulaMgr::getInstance()->getFormulaLevel (name.toStdString());
    const bool needsHigherLevel = levels != everyLevel && (levels & lowestLevel) == 0;
    return needsHigherLevel ? getEmbeddedImage (levelBadge) : juce::Image();
}
}

class CK_FormulaTools::TrapezoidBtn final : public juce::TextButton
{
public:
    TrapezoidBtn (Kind newKind, const juce::String& caption)
        : juce::TextButton (caption), kind (newKind), width (getTextWidth (font, caption) + textMargin)
    {
        setClickingTogglesState (true);
        setRadioGroupId (34567);                         // the same for all tabs: choosing one turns the others off
    }

    const Kind kind;
    const juce::Font font = makeYaHeiFont (fontHeight);
    const int width;
    bool isLast = false;

    // The right edge of a tab slopes outwards, over the next tab. Only the chosen tab shows all of it.
    void resized() override
    {
        const auto area = getLocalBounds().toFloat();
        const auto makeOutline = [&] (std::initializer_list<juce::Point<float>> rightEdge)
        {
            juce::Path path;
            path.startNewSubPath (area.getTopLeft());
            for (const auto& point : rightEdge)
                path.lineTo (point);
            path.lineTo (area.getBottomLeft());
            path.closeSubPath();
            return path;
        };
        const float right = area.getRight();
        const juce::Point<float> topRight { right - 14, area.getY() };
        wholeOutline = makeOutline ({ topRight, { right, area.getBottom() } });
        coveredOutline = isLast ? wholeOutline : makeOutline ({ topRight, { right - 8, area.getCentreY() }, { right - 8, area.getBottom() } });
    }

    bool hitTest (int x, int y) override { return getOutline().contains ((float) x, (float) y); }

    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        const bool on = getToggleState();
        g.setColour (findColour (on ? skin::indicatorTabs::tabOn : skin::indicatorTabs::tab));
        g.fillPath (getOutline());
        g.setColour (findColour (on ? skin::indicatorTabs::textOn : over ? skin::indicatorTabs::textHover : skin::indicatorTabs::text));
        g.setFont (font);
        drawText (g, getButtonText(), getLocalBounds().withTrimmedLeft (6).withTrimmedRight (14), juce::Justification::centred, true);
    }

private:
    const juce::Path& getOutline() const { return getToggleState() ? wholeOutline : coveredOutline; }

    juce::Path wholeOutline, coveredOutline;             // covered: by the next tab
};

//======================================================================================================================
CK_FormulaTools::CK_FormulaTools()
{
    addTab (Kind::usual, "默认"_s);
    addTab (Kind::common, "常用"_s);
    if (! CFormulaMgr::getInstance()->getListedFormulas().empty())
        addTab (Kind::house, "秋泽特色"_s);
    if (! getGroups().isEmpty())
        addTab (Kind::groups, "组合"_s);
    tabs.back()->isLast = true;

    content.owner = this;
    addAndMakeVisible (content);

    knownRights = listRights();
    userChanged = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { knownRights.clear(); });
    rightsChanged = Function_Mgr::getInstance()->subscribeToNewRights ([this] { rightsRead(); });
}

CK_FormulaTools::~CK_FormulaTools() = default;

// The user's rights were read anew, as happens every day. If they have changed, the tab with the program's own indicators opens.
void CK_FormulaTools::rightsRead()
{
    constexpr int houseTab = 2;
    const auto formerRights = std::exchange (knownRights, listRights());
    if (formerRights == knownRights)
        return;
    const bool hasJustSignedIn = formerRights.isEmpty(); // then the user stays on his tab, which is brought up to date
    selectTab (hasJustSignedIn ? getSelectedIndex() : houseTab);
}

// What the user may use and what not, in a form that can be compared with a later list.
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
        const bool isChosen = tab.getToggleState();      // the former tab is called, too, when it goes off
        if (! isChosen)
            return;
        tab.toFront (false);
        showEntriesOfActiveTab();
        if (listener != nullptr)
            listener->tabChosen();
    };
    addAndMakeVisible (tab);
}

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

//======================================================================================================================
// The names of the indicators or combinations that a tab offers to the present user.
juce::StringArray CK_FormulaTools::listEntries (Kind kind)
{
    if (kind == Kind::usual)
        return usualIndicators;

    auto* store = CFormulaMgr::getInstance();
    auto names = kind == Kind::common ? getNames (store->collectCommonFormulas())
               : kind == Kind::house  ? getNames (store->getListedFormulas())
                                      : getGroups();
    for (int i = names.size(); --i >= 0;)
        if (checkIndicatorPermission (names[i]) == FunctionRight::notListed)
            names.remove (i);

    // Also those that the user got as presents, if they belong to the K-line chart.
    if (kind != Kind::common)
        for (const auto& function : Function_Mgr::getInstance()->collectFunctions())
        {
            const auto name = function.name.toStdString();
            const bool fits = kind == Kind::groups ? store->hasGroup (name)
                                                   : store->getFormula (name) != nullptr && ! CFormulaMgr::isMinuteChartFormula (name);
            if (fits)
                names.addIfNotAlreadyThere (function.name, true);
        }
    return names;
}

// Shows what the chosen tab offers, with one more button at the end: for films, more indicators, or the choice of common ones.
void CK_FormulaTools::showEntriesOfActiveTab()
{
    const auto* tab = getActiveTab();
    if (tab == nullptr)
        return;

    std::vector<TabItem> items;
    for (const auto& name : listEntries (tab->kind))
        items.push_back ({ .id = name, .text = name, .badge = getBadge (name) });

    const auto& windows = getFeatureWindows();
    if (tab->kind == Kind::groups && windows.showUsageFilms != nullptr)
        content.setContent (items, "指标视频"_s, getEmbeddedImage (filmIcon), getEmbeddedImage (filmIconOver));
    else if (tab->kind == Kind::usual)
        content.setContent (items, "更多指标"_s);
    else if (tab->kind == Kind::common)
        content.setContent (items, "设置常用"_s);
    else
        content.setContent (items);
    updateTabs();
}

// Marks the indicators that the chart shows, or the combination of them.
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

// The combination whose indicators are exactly those on show. Empty: there is none.
juce::String CK_FormulaTools::findShownGroup() const
{
    const juce::StringArray groupsWithoutMainIndicator { "陆股通"_s, "盈利预期"_s, "融资透视"_s };
    const auto shown = listener->getShownFormulaNames();
    for (const auto& group : getGroups())
    {
        auto names = getNamesOfGroup (group);
        // These combinations leave the indicator over the candles as it is, so any is right there.
        if (! shown.isEmpty() && names.size() == shown.size() - 1 && groupsWithoutMainIndicator.contains (group))
            names.add (shown[0]);
        const bool areAllShown = std::all_of (names.begin(), names.end(), [&shown] (const auto& name) { return shown.contains (name, true); });
        if (areAllShown && ! names.isEmpty() && names.size() == shown.size())
            return group;
    }
    return {};
}

// Opens the films on the combination that the chart shows and on its indicators; without one, on the first combination.
void CK_FormulaTools::showFilmsOfGroup()
{
    const auto groups = getGroups();
    auto group = groups[0];
    for (const auto& text : content.getToggledTexts())
        if (groups.contains (text))
            group = text;
    auto names = getNamesOfGroup (group);
    names.insert (0, group);
    getFeatureWindows().showUsageFilms (names);
}

// The user clicked on an indicator, on a combination, or on the button behind them. `id` is its text.
void CK_FormulaTools::btnContentClicked (const juce::String& id)
{
    if (id == "指标视频"_s)
        return showFilmsOfGroup();
    if (listener == nullptr)
        return;

    if (id == "更多指标"_s || id == "设置常用"_s)
        listener->chooseIndicator();
    else if (getGroups().contains (id))
        listener->groupChosen (id);
    else
        listener->formulaChosen (id, true);
    updateTabs();                                        // a click has marked the entry, even if the chart refused it
}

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
