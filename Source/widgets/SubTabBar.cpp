#include "widgets/SubTabBar.h"

#include "widgets/Fonts.h"

namespace
{
constexpr int underline = (int) 0xa200060d, topLine = (int) 0xa200060e;
constexpr int underlineInset = 10;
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
    for (int i = 0; i < getNumTabs(); ++i)
        setTabOn (i, ids.contains (getTab (i).id));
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
    report (index);
}

void subTabBarComponent::handleAsyncUpdate()
{
    const auto on = getToggledTexts();
    for (const auto& text : on)
    {
        if (selectedTexts.contains (text))
            continue;

        juce::StringArray dropped;
        for (const auto& former : selectedTexts)
            if (! on.contains (former))
                dropped.add (former);
        for (const auto& former : dropped)
            selectedTexts.erase (former);
        selectedTexts.insert (text);
        if (onSelectionChanged)
            onSelectionChanged (text, dropped.size() == 1 ? dropped[0] : juce::String());
    }
}

std::vector<CTabBarComponent::ColourMapping> subTabBarComponent::getTabColours() const
{
    return { { 0x0a000010, (int) 0xa2000607 }, { 0x0a000011, (int) 0xa2000608 }, { 0x0a000012, (int) 0xa2000609 },
             { 0x0a000013, (int) 0xa200060a }, { 0x0a000014, (int) 0xa200060b }, { 0x0a000015, (int) 0xa200060c } };
}

void subTabBarComponent::paintOverChildren (juce::Graphics& g)
{
    g.setColour (findColour (underline));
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
    extraButton.setImages (image, imageOver, 1);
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
    g.setColour (findColour (topLine));
    g.fillRect (0, 0, getWidth(), 1);
}

void BtnContent::lookAndFeelChanged()
{
    constexpr struct { int id; uint32_t skinId; } colours[] = {
        { juce::TextButton::textColourOnId, 0xa1015005 }, { 0x0a000010, 0xa1015000 }, { 0x0a000011, 0xa1015002 }, { 0x0a000012, 0xa1015001 },
        { 0x0a000013, 0xa1015003 },                       { 0x0a000014, 0xa1015004 }, { 0x0a000018, 0xa1015006 }
    };
    for (const auto& [id, skinId] : colours)
        extraButton.setColour (id, findColour ((int) skinId));
    extraButton.setColour (0x0a000019, juce::Colours::transparentBlack);
}
