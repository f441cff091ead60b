#include "RankList/Placeholders.h"

#include "constants/Literals.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int addPicture = 42, buttonTop = 15, textGap = 25, textHeight = 30;
constexpr juce::uint32 addTextColour = 0xff5b5f6a;
constexpr int stripIndent = 8;
}

CAddMyStockComponent::CAddMyStockComponent()
{
    button.onClick = [this] { runCallback (onAdd); };
    addAndMakeVisible (button);
    lookAndFeelChanged();
    setSize (200, 195);
}

// Shows the pictures of the new skin on the button, which gets their size.
void CAddMyStockComponent::lookAndFeelChanged()
{
    setPictures (button, addPicture);
    const auto picture = findPicture (addPicture);
    button.setSize (picture.getWidth(), picture.getHeight());
    resized();
}

void CAddMyStockComponent::resized() { button.setTopLeftPosition ((getWidth() - button.getWidth()) / 2, buttonTop); }

void CAddMyStockComponent::paint (juce::Graphics& g)
{
    g.setColour (juce::Colour (addTextColour));
    g.setFont (makeYaHeiFont (20.0f, juce::Font::bold));
    drawText (g, "暂无股票 点击添加"_s, 0, button.getBottom() + textGap, getWidth(), textHeight, juce::Justification::centred, true);
}

//======================================================================================================================
CTextLabel::CTextLabel (const juce::String& newText) : text (newText)
{
    setOpaque (true);
    setInterceptsMouseClicks (false, false);
}

void CTextLabel::setText (const juce::String& newText)
{
    text = newText;
    repaint();
}

void CTextLabel::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::pageTabs::strip));
    g.setColour (findColour (skin::pageTabs::text));
    g.setFont (makeYaHeiFont (18.0f));
    drawText (g, text, getLocalBounds().withTrimmedLeft (stripIndent), juce::Justification::centredLeft, true);
}
