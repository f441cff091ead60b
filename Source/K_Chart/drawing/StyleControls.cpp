#include "K_Chart/drawing/StyleControls.h"

#include <juce_gui_extra/juce_gui_extra.h>

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

void styleDialogButtons (CHvButton& ok, CHvButton& cancel)
{
    const juce::Colour grey (0xff999999);
    cancel.setColour (skin::button::fill, grey);
    cancel.setColour (skin::button::fillOver, grey.darker (0.4f));
    cancel.setColour (skin::button::text, juce::Colours::white);
    for (auto* button : { &ok, &cancel })
    {
        button->setFont (makeYaHeiFont (16.0f));
        button->setCornerSize (3.0f);
    }
}

void ColorButton::setColour (juce::Colour newColour)
{
    colour = newColour;
    repaint();
}

void ColorButton::paintButton (juce::Graphics& g, bool, bool)
{
    g.fillAll (colour);
    g.setColour (juce::Colour (0xff808080));
    g.drawRect (getLocalBounds());
}

void ColorButton::clicked()
{
    auto selector = std::make_unique<juce::ColourSelector>();
    selector->setColour (juce::ColourSelector::backgroundColourId, juce::Colours::transparentBlack);
    selector->setColour (juce::ColourSelector::labelTextColourId, juce::Colours::white);               // on the call-out's dark ground
    selector->setSize (200, 250);
    selector->setCurrentColour (colour.isTransparent() ? colour.withAlpha (1.0f) : colour, juce::dontSendNotification);       // what is chosen from here can be seen
    selector->addChangeListener (this);
    juce::CallOutBox::launchAsynchronously (std::move (selector), getScreenBounds(), nullptr);
}

void ColorButton::changeListenerCallback (juce::ChangeBroadcaster* source)
{
    if (const auto* selector = dynamic_cast<juce::ColourSelector*> (source))
    {
        setColour (selector->getCurrentColour());
        if (onColour)
            onColour (colour);
    }
}
