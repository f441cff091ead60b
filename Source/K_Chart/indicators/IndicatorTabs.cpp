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
    constexpr int lowestLevel = 1;
    const int levels = CFormulaMgr::getInstance()->getFormulaLevel (name.toStdString());
    return levels != 0 && (levels & lowestLevel) == 0 ? getEmbeddedImage (levelBadge) : juce::Image();
}
}

class CK_FormulaTools::TrapezoidBtn final : public juce::TextButton
{
public:
    TrapezoidBtn (Kind newKind, const juce::String& caption)
        : juce::TextButton (caption), kind (newKind), width (getTextWidth (font, caption) + textMargin)
    {
        setClickingTogglesState (true);
        setRadioGroupId (34567);
    }

    const Kind kind;
    const juce::Font font = makeYaHeiFont (fontHeight);
    const int width;
    bool isLast = false;

    void resized() override
    {
        const auto area = getLocalBounds().toFloat();
        const auto shape = [&] (std::initializer_list<juce::Point<float>> rightEdge)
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
        full = shape ({ { right - 14, area.getY() }, { right, area.getBottom() } });
        notched = isLast ? full : shape ({ { right - 14, area.getY() }, { right - 8, area.getCentreY() }, { right - 8, area.getBottom() } });
    }

    bool hitTest (int x, int y) override { return getOutline().contains ((float) x, (float) y); }

    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        const bool on = getToggleState();
        g.setColour (findColour (on ? skin::indicatorTabs::tabOn : skin::indicatorTabs::tab));
        g.fillPath (getOutline());
        g.setColour (findColour (on ? skin::indicatorTabs::textOn : over ? skin::indicatorTabs::textOver : skin::indicatorTabs::text));
        g.setFont (font);
        drawText (g, getButtonText(), getLocalBounds().withTrimmedLeft (6).withTrimmedRight (14), juce::Justification::centred, true);
    }

private:
    const juce::Path& getOutline() const { return getToggleState() ? full : notched; }

    juce::Path full, notched;                            // notched: leaves room for the next tab, unless this one is chosen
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

    constexpr int houseTab = 2;
    // The rights are read anew each day; only a changed list brings the user to the house indicators. The first one after he has
    // signed in leaves him on his own tab.
    knownRights = listRights();
    userChanged = keepUserChangeCallback (UserChangeStep::loadNewUser, [this] { knownRights.clear(); });
    rightsChanged = Function_Mgr::getInstance()->keepCallback ([this]
    {
        if (const auto former = std::exchange (knownRights, listRights()); former != knownRights)
            selectTab (former.isEmpty() ? getSelectedIndex() : houseTab);
    });
}

CK_FormulaTools::~CK_FormulaTools() = default;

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
        if (! tab.getToggleState())
            return;
        tab.toFront (false);
        fill();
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
    fill();
}

int CK_FormulaTools::getSelectedIndex() const
{
    for (size_t i = 0; i < tabs.size(); ++i)
        if (tabs[i]->getToggleState())
            return (int) i;
    return 0;
}

CK_FormulaTools::TrapezoidBtn* CK_FormulaTools::getActiveTab() const
{
    auto* tab = tabs[(size_t) getSelectedIndex()].get();
    return tab->getToggleState() ? tab : nullptr;
}

void CK_FormulaTools::refreshTabs()
{
    if (const auto* tab = getActiveTab(); tab != nullptr && tab->kind == Kind::common)
        fill();
}

//======================================================================================================================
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

void CK_FormulaTools::fill()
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

// The combination whose indicators are exactly those on show. Some combinations leave the one over the candles as it is.
juce::String CK_FormulaTools::findShownGroup() const
{
    const auto shown = listener->getShownFormulaNames();
    for (const auto& group : getGroups())
    {
        auto names = getNamesOfGroup (group);
        if (! shown.isEmpty() && names.size() == shown.size() - 1 && juce::StringArray ("陆股通"_s, "盈利预期"_s, "融资透视"_s).contains (group))
            names.add (shown[0]);
        const bool all = std::all_of (names.begin(), names.end(), [&shown] (const auto& name) { return shown.contains (name, true); });
        if (all && ! names.isEmpty() && names.size() == shown.size())
            return group;
    }
    return {};
}

void CK_FormulaTools::btnContentClicked (const juce::String& id)
{
    if (id == "指标视频"_s)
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
    else if (listener != nullptr)
    {
        if (id == "更多指标"_s || id == "设置常用"_s)
            listener->chooseIndicator();
        else if (getGroups().contains (id))
            listener->groupChosen (id);
        else
            listener->formulaChosen (id, true);
        updateTabs();                                    // also when the choice was refused
    }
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
