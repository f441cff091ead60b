#include "widgets/SubTabBar.h"

#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

static juce::StringArray without (juce::StringArray texts, const juce::StringArray& others)
{
    for (const auto& text : others)
        texts.removeString (text);
    return texts;
}

subTabBarComponent::subTabBarComponent()  = default;
subTabBarComponent::~subTabBarComponent() { cancelPendingUpdate(); }

int subTabBarComponent::setTabs (const std::vector<TabItem>& items) { replaceTabs (items); return -1; }

// Turns on exactly the tabs with these ids, and scrolls to each that was off: from the last to the first, which so stays in view.
void subTabBarComponent::updateToggles (const juce::StringArray& ids)
{
    for (int i = getNumTabs() - 1; i >= 0; --i)
    {
        const bool wasOn = isTabOn (i);
        setTabOn (i, ids.contains (getTab (i).id));
        if (isTabOn (i) && ! wasOn)
            keepInView (i);
    }
    repaint();
    tellOwnerLater();
}

juce::StringArray subTabBarComponent::getToggledTexts() const
{
    juce::StringArray texts;
    for (int i = 0; i < getNumTabs(); ++i)
        if (isTabOn (i))
            texts.add (getTab (i).text);
    return texts;
}

// A click turns a tab on, but never off. Only the owner turns tabs off, by updateToggles.
void subTabBarComponent::handleTabClick (int index)
{
    if (isTabOn (index))
        return;
    setTabOn (index, true);
    repaint();
    tellOwnerLater();
    tellListener (index);
}

// Below a chart, each tab stands for an indicator, such as a curve of average prices. Several can be on at once.
// This tells the owner of the tabs which ones were turned on since the last report. If exactly one was turned off,
// the report names it as replaced.
void subTabBarComponent::handleAsyncUpdate()
{
    const auto textsOn = getToggledTexts();
    const auto turnedOn = without (textsOn, textsOnAtLastReport), turnedOff = without (textsOnAtLastReport, textsOn);

    // If the user has only turned off a tab, A, there is no report yet, and textsOnAtLastReport keeps A on purpose. So
    // when he turns on another tab, B, the report will say that B has replaced A.
    if (turnedOn.isEmpty())
        return;
    textsOnAtLastReport = textsOn;

    // Only the first new tab has replaced the former one.
    auto replaced = turnedOff.size() == 1 ? turnedOff[0] : juce::String();
    for (const auto& tab : turnedOn)
    {
        runCallback (onSelectionChanged, tab, replaced);
        replaced.clear();
    }
}

// Tells for each colour of a tab's button which colour of the skin it is.
std::vector<CTabBarComponent::ColourMapping> subTabBarComponent::getTabColours() const
{
    using namespace skin;
    return { { button::fill, indicatorTabs::entry },           { button::text, indicatorTabs::entryText },
             { button::fillHover, indicatorTabs::entryHover }, { button::textHover, indicatorTabs::entryTextHover },
             { button::fillOn, indicatorTabs::entryOn },       { button::textOn, indicatorTabs::entryTextOn } };
}

// Underlines the tabs that are on. The bounds of a tab that is scrolled away are empty.
void subTabBarComponent::paintOverChildren (juce::Graphics& g)
{
    constexpr int underlineInset = 10;
    g.setColour (findColour (skin::indicatorTabs::frameOn));
    for (int i = 0; i < getNumTabs(); ++i)
        if (isTabOn (i))
            g.fillRect (getTabBounds (i).reduced (underlineInset, 0).withY (getHeight() - 2).withHeight (1));
}

// A strip of tabs for indicators, and a button at its end for whatever the owner offers besides.
BtnContent::BtnContent()
{
    tabBar.setListener (this);
    tabBar.onSelectionChanged = [this] (auto& selected, auto& replaced) { runCallback (onSelectionChanged, selected, replaced); };
    extraButton.setFont (makeYaHeiFont (18.0f));
    extraButton.setWantsKeyboardFocus (false);
    extraButton.onClick = [this]
    {
        if (owner != nullptr)
            owner->btnContentClicked (extraButton.getButtonText());
    };
    addAndMakeVisible (tabBar);
    addChildComponent (extraButton);
    updateButtonColours();
}

// Shows these tabs, and behind them a button with the extra text. Without such a text there is no button.
void BtnContent::setContent (const std::vector<TabItem>& items, const juce::String& extraText, const juce::Image& image, const juce::Image& imageOver)
{
    tabBar.setTabs (items);
    extraButton.setVisible (extraText.isNotEmpty());
    extraButton.setButtonText (extraText);
    extraButton.setImages (image, imageOver);
    resized();
}

// An indicator was chosen. A click beside the tabs comes here, too, but has no id.
void BtnContent::tabChanged (const TabEvent& tab)
{
    if (owner != nullptr && tab.id.isNotEmpty())
        owner->btnContentClicked (juce::String (tab.id));
}

void BtnContent::resized()
{
    constexpr int gap = 1;
    auto area = getLocalBounds();
    if (extraButton.isVisible())
    {
        extraButton.setBounds (area.removeFromRight (extraButton.getPreferredWidth()));
        area.removeFromRight (gap);
    }
    tabBar.setBounds (area);
}

void BtnContent::paint (juce::Graphics& g)
{
    if (! drawTopLine)
        return;
    g.setColour (findColour (skin::indicatorTabs::topLine));
    g.fillRect (0, 0, getWidth(), 1);
}

// The button behind the tabs has the colours of 学指标 and 换指标 in the chart's title.
void BtnContent::updateButtonColours()
{
    constexpr struct { int buttonId, skinId; } colours[] = {
        { skin::button::fill, skin::learnButton::fill },           { skin::button::text, skin::learnButton::text },
        { skin::button::fillHover, skin::learnButton::fillHover }, { skin::button::textHover, skin::learnButton::textHover },
        { skin::button::fillOn, skin::learnButton::fillOn },       { skin::button::frame, skin::learnButton::frame }
    };
    for (const auto& [buttonId, skinId] : colours)
        extraButton.setColour (buttonId, findColour (skinId));
}
