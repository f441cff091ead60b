#include "selection/conditions/ConditionFrame.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

// A panel of the page 基本面选股: its title stands in a strip at the top, which looks like a single tab.
CBaseConditionCom::CBaseConditionCom (const juce::String& title)
{
    titleBar.addTab ({ .id = title, .text = title });
    titleBar.setInterceptsMouseClicks (false, false);
    addAndMakeVisible (titleBar);
}

void CBaseConditionCom::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    g.setColour (findColour (skin::selection::outline));
    g.drawRect (getLocalBounds());
}

void CBaseConditionCom::resized() { titleBar.setBounds (0, 0, getWidth(), titleBar.height); }

juce::Rectangle<int> CBaseConditionCom::getContentArea() const { return getLocalBounds().reduced (1).withTop (titleBar.height); }

// Opens the tip as a small window that takes neither clicks nor keys. Its colours are those that `owner` has in the present skin.
void CTipBar::showAt (juce::Point<int> screenPosition, const juce::Component& owner)
{
    constexpr int height = 28, margin = 8;
    textColour = owner.findColour (skin::selection::treeText);
    fill = owner.findColour (skin::selection::dialog);
    outline = owner.findColour (skin::selection::dialogOutline);
    setBounds (screenPosition.x, screenPosition.y, getTextWidth (makeYaHeiFont (18.0f), text) + 2 * margin, height);
    setInterceptsMouseClicks (false, false);
    addToDesktop (juce::ComponentPeer::windowIsTemporary | juce::ComponentPeer::windowIgnoresKeyPresses
                  | juce::ComponentPeer::windowIgnoresMouseClicks);
    setVisible (true);
}

void CTipBar::paint (juce::Graphics& g)
{
    g.fillAll (fill);
    g.setColour (outline);
    g.drawRect (getLocalBounds());
    g.setColour (textColour);
    g.setFont (makeYaHeiFont (18.0f));
    drawText (g, text, getLocalBounds(), juce::Justification::centred);
}
