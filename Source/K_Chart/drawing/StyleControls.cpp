#include "K_Chart/drawing/StyleControls.h"

#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

// Adds the buttons that confirm and cancel a dialog. Either closes it; whoever opened it gets dialogOk or dialogCancel as the answer.
void addDialogButtons (juce::Component& dialog, CHvButton& ok, CHvButton& cancel, float fontHeight)
{
    cancel.styleAsCancel();
    for (auto* button : { &ok, &cancel })
    {
        button->setFont (makeYaHeiFont (fontHeight));
        button->setCornerSize (3.0f);
        dialog.addAndMakeVisible (button);
    }
    ok.onClick = [&dialog] { endDialog (dialog, dialogOk); };
    cancel.onClick = [&dialog] { endDialog (dialog, dialogCancel); };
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

// Closes the colour selector, which may still be open.
ColorButton::~ColorButton()
{
    if (selector != nullptr)
        selector->removeChangeListener (this);
    if (box != nullptr)
        box->dismiss();
}

// Opens a colour selector beside this button. The button shows each colour that the user tries there.
void ColorButton::clicked()
{
    const juce::Colour ground (0xfffafafa), ink (0xff333333), outline (0xff808080);
    auto content = std::make_unique<juce::ColourSelector>();
    content->setColour (juce::ColourSelector::backgroundColourId, ground);
    content->setColour (juce::ColourSelector::labelTextColourId, ink);
    content->setSize (200, 250);
    const auto visibleColour = colour.isTransparent() ? colour.withAlpha (1.0f) : colour;
    content->setCurrentColour (visibleColour, juce::dontSendNotification);
    content->addChangeListener (this);
    selector = content.get();
    box = CFixDockCallOutBox::launch (std::move (content), { .target = getScreenBounds(), .placement = CallOut::rightLower,
                                                             .fill = ground, .outline = outline, .inset = 6 });
}

void ColorButton::changeListenerCallback (juce::ChangeBroadcaster*)
{
    if (selector == nullptr)
        return;
    setColour (selector->getCurrentColour());
    if (onColour)
        onColour (colour);
}
