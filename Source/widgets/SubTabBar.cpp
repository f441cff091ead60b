#include "widgets/SubTabBar.h"

#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
juce::StringArray without (juce::StringArray texts, const juce::StringArray& others)
{
    for (const auto& text : others)
        texts.removeString (text);
    return texts;
}

// Where several texts went off at once, none of them counts as replaced.
juce::String getReplaced (const juce::StringArray& wentOff) { return wentOff.size() == 1 ? wentOff[0] : juce::String(); }
}

subTabBarComponent::subTabBarComponent()  = default;
subTabBarComponent::~subTabBarComponent() { cancelPendingUpdate(); }

int subTabBarComponent::setTabs (const std::vector<TabItem>& items)
{
    replaceTabs (items);
    return -1;
}

void subTabBarComponent::updateToggles (const juce::StringArray& ids)
{
    for (int i = getNumTabs(); --i >= 0;)                // of several tabs that come on, the first is kept in view
    {
        const bool wasOn = isTabOn (i);
        setTabOn (i, ids.contains (getTab (i).id));
        if (isTabOn (i) && ! wasOn)
            keepInView (i);
    }
    repaint();
    triggerAsyncUpdate();
}

juce::StringArray subTabBarComponent::getToggledTexts() const
{
    juce::StringArray texts;
    for (int i = 0; i < getNumTabs(); ++i)
        if (isTabOn (i))
            texts.add (getTab (i).text);
    return texts;
}

void subTabBarComponent::handleTabClick (int index)
{
    if (isTabOn (index))
        return;
    setTabOn (index, true);
    repaint();
    triggerAsyncUpdate();
    tellListener (index);
}

// Tells the owner which texts have come on. The first of them has replaced the one that went off.
void subTabBarComponent::handleAsyncUpdate()
{
    const auto textsOn = getToggledTexts();
    const auto cameOn = without (textsOn, reportedTexts), wentOff = without (reportedTexts, textsOn);
    if (cameOn.isEmpty())
        return;                                          // what went off is told with the next text that comes on

    reportedTexts = textsOn;
    for (const auto& text : cameOn)
        runCallback (onSelectionChanged, text, text == cameOn[0] ? getReplaced (wentOff) : juce::String());
}

std::vector<CTabBarComponent::ColourMapping> subTabBarComponent::getTabColours() const
{
    return { { skin::button::fill, skin::indicatorTabs::entry },
             { skin::button::fillOver, skin::indicatorTabs::entryOver },
             { skin::button::fillOn, skin::indicatorTabs::entryOn },
             { skin::button::text, skin::indicatorTabs::entryText },
             { skin::button::textOver, skin::indicatorTabs::entryTextOver },
             { skin::button::textOn, skin::indicatorTabs::entryTextOn } };
}

void subTabBarComponent::paintOverChildren (juce::Graphics& g)
{
    constexpr int underlineInset = 10;
    g.setColour (findColour (skin::indicatorTabs::frameOn));
    for (int i = 0; i < getNumTabs(); ++i)
        if (const auto bounds = getTabBounds (i); isTabOn (i) && ! bounds.isEmpty())
            g.fillRect (bounds.reduced (underlineInset, 0).withY (getHeight() - 2).withHeight (1));
}

//======================================================================================================================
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

void BtnContent::setContent (const std::vector<TabItem>& items, const juce::String& extraText, const juce::Image& image, const juce::Image& imageOver)
{
    tabBar.setTabs (items);
    extraButton.setVisible (extraText.isNotEmpty());
    extraButton.setButtonText (extraText);
    extraButton.setImages (image, imageOver);
    resized();
}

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

void BtnContent::lookAndFeelChanged()
{
    constexpr struct { int id, skinId; } colours[] = {
        { juce::TextButton::textColourOnId, skin::learnButton::textOn },
        { skin::button::fill, skin::learnButton::fill },
        { skin::button::fillOver, skin::learnButton::fillOver },
        { skin::button::fillOn, skin::learnButton::fillOn },
        { skin::button::text, skin::learnButton::text },
        { skin::button::textOver, skin::learnButton::textOver },
        { skin::button::frame, skin::learnButton::frame }
    };
    for (const auto& [id, skinId] : colours)
        extraButton.setColour (id, findColour (skinId));
    extraButton.setColour (skin::button::frameOn, juce::Colours::transparentBlack);
}
