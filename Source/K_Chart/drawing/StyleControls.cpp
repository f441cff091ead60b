#include "K_Chart/drawing/StyleControls.h"

#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

// Adds the buttons that confirm and cancel a dialog. Either closes it, and whoever has opened the dialog gets dialogOk
// or dialogCancel as the answer.
void addDialogButtons (juce::Component& dialog, CHvButton& ok, CHvButton& cancel, float fontHeight)
{
    cancel.styleAsCancel();
    for (auto* button : { &ok, &cancel })
    {
        button->setFont (makeYaHeiFont (fontHeight));
        button->setCornerSize (3.0f);
        dialog.addAndMakeVisible (button);
    }

    // The buttons are members of the dialog, so they never outlive it.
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

// The user has clicked on this button, which shows a colour that he can change. A box with a colour selector opens
// beside it. The button shows each colour that he tries there, because it listens to the selector.
void ColorButton::clicked()
{
    const juce::Colour background (0xfffafafa), textColour (0xff333333), outline (0xff808080);
    auto content = std::make_unique<juce::ColourSelector>();
    content->setColour (juce::ColourSelector::backgroundColourId, background);
    content->setColour (juce::ColourSelector::labelTextColourId, textColour);
    content->setSize (200, 250);

    // The selector keeps the transparency of its first colour. If that were invisible, all others that the user chooses
    // would be, too.
    const auto visibleColour = colour.isTransparent() ? colour.withAlpha (1.0f) : colour;
    content->setCurrentColour (visibleColour, juce::dontSendNotification);
    content->addChangeListener (this);

    // The box owns the selector from now on. The button remembers both, to close them when it is deleted itself.
    selector = content.get();
    box = CFixDockCallOutBox::launch (std::move (content), { .target = getScreenBounds(), .placement = CallOut::rightLower,
                                                             .fill = background, .outline = outline, .inset = 6 });
}

void ColorButton::changeListenerCallback (juce::ChangeBroadcaster*)
{
    if (selector == nullptr)
        return;
    setColour (selector->getCurrentColour());
    if (onColour)
        onColour (colour);
}
