#include "selection/conditions/ConditionFrame.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

// One of the panels on the page where the user searches for shares by conditions. The title of the panel stands in a
// strip at its top, which looks like a single tab, but can't be clicked.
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

// Opens this tip, a small window with a text. It takes neither clicks nor keys, so that the user can go on working. Its
// colours are those that `owner` has in the present skin.
void CTipBar::showAt (juce::Point<int> screenPosition, const juce::Component& owner)
{
    textColour = owner.findColour (skin::selection::treeText);
    fill = owner.findColour (skin::selection::dialog);
    outline = owner.findColour (skin::selection::dialogOutline);

    constexpr int height = 28, margin = 8;
    const int width = getTextWidth (makeYaHeiFont (18.0f), text) + 2 * margin;
    setBounds (screenPosition.x, screenPosition.y, width, height);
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
