#include "widgets/SubTabBar.h"

#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
// The texts that aren't among the others.
juce::StringArray without (juce::StringArray texts, const juce::StringArray& others)
{
    for (const auto& text : others)
        texts.removeString (text);
    return texts;
}
}

subTabBarComponent::subTabBarComponent()  = default;
subTabBarComponent::~subTabBarComponent() { cancelPendingUpdate(); }

int subTabBarComponent::setTabs (const std::vector<TabItem>& items)
{
    replaceTabs (items);
    return -1;
}

// Turns on exactly the tabs with these ids. If some of them were off, the first of those is scrolled into view.
void subTabBarComponent::updateToggles (const juce::StringArray& ids)
{
    for (int i = getNumTabs(); --i >= 0;)                // backwards, as the last one that is scrolled into view stays there
    {
        const bool wasOn = isTabOn (i);
        setTabOn (i, ids.contains (getTab (i).id));
        if (isTabOn (i) && ! wasOn)
            keepInView (i);
    }
    repaint();
    tellSelectionLater();
}

juce::StringArray subTabBarComponent::getToggledTexts() const
{
    juce::StringArray texts;
    for (int i = 0; i < getNumTabs(); ++i)
        if (isTabOn (i))
            texts.add (getTab (i).text);
    return texts;
}

// A click turns a tab on, but never off: the owner does that when another one replaces it.
void subTabBarComponent::handleTabClick (int index)
{
    if (isTabOn (index))
        return;
    setTabOn (index, true);
    repaint();
    tellSelectionLater();
    tellListener (index);
}

// Tells the owner which texts have come on since the last time, and with the first of them, which one it has replaced. That is known only if
// exactly one went off. While none has come on, nothing is told: the next one may still replace what went off.
void subTabBarComponent::handleAsyncUpdate()
{
    const auto textsOn = getToggledTexts();
    const auto cameOn = without (textsOn, reportedTexts), wentOff = without (reportedTexts, textsOn);
    if (cameOn.isEmpty())
        return;

    reportedTexts = textsOn;
    const auto replaced = wentOff.size() == 1 ? wentOff[0] : juce::String();
    for (const auto& text : cameOn)
        runCallback (onSelectionChanged, text, text == cameOn[0] ? replaced : juce::String());
}

// The colours of a tab's button in each state, and where the skin has them.
std::vector<CTabBarComponent::ColourMapping> subTabBarComponent::getTabColours() const
{
    return { { skin::button::fill, skin::indicatorTabs::entry },
             { skin::button::fillHover, skin::indicatorTabs::entryHover },
             { skin::button::fillOn, skin::indicatorTabs::entryOn },
             { skin::button::text, skin::indicatorTabs::entryText },
             { skin::button::textHover, skin::indicatorTabs::entryTextHover },
             { skin::button::textOn, skin::indicatorTabs::entryTextOn } };
}

// Underlines the tabs that are on, as far as they aren't scrolled away.
void subTabBarComponent::paintOverChildren (juce::Graphics& g)
{
    constexpr int underlineInset = 10;
    g.setColour (findColour (skin::indicatorTabs::frameOn));
    for (int i = 0; i < getNumTabs(); ++i)
        if (const auto bounds = getTabBounds (i); isTabOn (i) && ! bounds.isEmpty())
            g.fillRect (bounds.reduced (underlineInset, 0).withY (getHeight() - 2).withHeight (1));
}

//======================================================================================================================
// A strip of tabs for indicators, and a button at its end for whatever the owner offers besides.
BtnContent::BtnContent()
{
    tabBar.setListener (this);
    tabBar.onSelectionChanged = [this] (auto& selected, auto& replaced)
    {
        if (onSelectionChanged)
            onSelectionChanged (selected, replaced);
    };
    extraButton.setFont (makeYaHeiFont (18.0f));
    extraButton.setWantsKeyboardFocus (false);
    extraButton.onClick = [this]
    {
        if (owner != nullptr)
            owner->btnContentClicked (extraButton.getButtonText());
    };
    addAndMakeVisible (tabBar);
    addChildComponent (extraButton);
    BtnContent::lookAndFeelChanged();
}

// Without an extra text there is no button behind the tabs.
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
    auto area = getLocalBounds();
    if (extraButton.isVisible())
        extraButton.setBounds (area.removeFromRight (extraButton.getPreferredWidth()));
    tabBar.setBounds (extraButton.isVisible() ? area.withTrimmedRight (1) : area);
}

void BtnContent::paint (juce::Graphics& g)
{
    if (! drawTopLine)
        return;
    g.setColour (findColour (skin::indicatorTabs::topLine));
    g.fillRect (0, 0, getWidth(), 1);
}

// The button behind the tabs looks like 学指标 and 换指标 in the chart's title, which have colours of their own in each skin.
void BtnContent::lookAndFeelChanged()
{
    constexpr struct { int buttonId, skinId; } colours[] = {
        { juce::TextButton::textColourOnId, skin::learnButton::textOn },
        { skin::button::fill, skin::learnButton::fill },
        { skin::button::fillHover, skin::learnButton::fillHover },
        { skin::button::fillOn, skin::learnButton::fillOn },
        { skin::button::text, skin::learnButton::text },
        { skin::button::textHover, skin::learnButton::textHover },
        { skin::button::frame, skin::learnButton::frame }
    };
    for (const auto& [buttonId, skinId] : colours)
        extraButton.setColour (buttonId, findColour (skinId));
    extraButton.setColour (skin::button::frameOn, juce::Colours::transparentBlack);
}
