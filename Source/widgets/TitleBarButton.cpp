#include "widgets/TitleBarButton.h"

#include "widgets/LookAndFeels.h"

namespace
{
juce::String getPictureName (int buttonType)
{
    switch (buttonType)
    {
        case juce::DocumentWindow::minimiseButton: return "system_menu_minimize";
        case juce::DocumentWindow::maximiseButton: return "system_menu_maximize";
        default:                                   return "system_menu_close";
    }
}
}

// Makes a button of a window's title bar, which closes, minimises or maximises the window. It has a normal picture,
// and an active one for when it is under the mouse or pressed. Two more pictures are for a maximised window.
LookAndFeelBase_DocumentWindowButton::LookAndFeelBase_DocumentWindowButton (const LookAndFeelBase& look, int buttonType) : juce::Button ({})
{
    const auto name = getPictureName (buttonType);

    // In a maximised window, only the maximise button looks different, as it makes the window smaller again.
    const bool isMaximiseButton = buttonType == juce::DocumentWindow::maximiseButton;
    const auto nameWhenMaximised = isMaximiseButton ? name + "_reduce" : name;
    normalPicture = look.loadPicture (name + "_normal");
    activePicture = look.loadPicture (name);
    maximisedNormalPicture = look.loadPicture (nameWhenMaximised + "_normal");
    maximisedActivePicture = look.loadPicture (nameWhenMaximised);
    setMouseCursor (juce::MouseCursor::PointingHandCursor);
    setWantsKeyboardFocus (false);
}

// Draws a button in the title bar of a window, such as the one that closes the window. The button has another picture
// while it is active: under the mouse or pressed.
void LookAndFeelBase_DocumentWindowButton::paintButton (juce::Graphics& g, bool isUnderMouse, bool isPressed)
{
    // While a window is maximised, the toolkit turns its maximise button on. The button has other pictures then, as it
    // makes the window smaller again.
    const bool isActive = isUnderMouse || isPressed, isWindowMaximised = getToggleState();
    const auto& normal = isWindowMaximised ? maximisedNormalPicture : normalPicture;
    const auto& active = isWindowMaximised ? maximisedActivePicture : activePicture;
    const auto& picture = isActive ? active : normal;
    if (picture.isValid())
        g.drawImage (picture, getLocalBounds().toFloat());
}

// Makes a button for the title bar of a web window, such as "minimise". The buttons there show their active pictures
// only while they are pressed. The close button doesn't change even then.
LookAndFeel_S3_DocumentWindowButton::LookAndFeel_S3_DocumentWindowButton (const LookAndFeelBase& look, int buttonType)
    : LookAndFeelBase_DocumentWindowButton (look, buttonType)
{
    if (buttonType == juce::DocumentWindow::closeButton)
        activePicture = maximisedActivePicture = normalPicture;
}

// In these windows, a button doesn't change under the mouse, but only while it is pressed.
void LookAndFeel_S3_DocumentWindowButton::paintButton (juce::Graphics& g, bool, bool down)
{
    LookAndFeelBase_DocumentWindowButton::paintButton (g, false, down);
}

// Places the square buttons of a window side by side in its title bar, at the left or right end.
void placeTitleBarButtons (juce::Rectangle<int> titleBar, int size, const TitleBarButtons& buttons, bool onLeft)
{
    // The first button stands at the window's corner, and the others follow towards the middle.
    auto freeRoom = titleBar.withSizeKeepingCentre (titleBar.getWidth(), size);
    const auto order = onLeft ? std::array { buttons.close, buttons.minimise, buttons.maximise }
                              : std::array { buttons.close, buttons.maximise, buttons.minimise };

    // Some windows lack a button. The next one takes its place.
    for (auto* button : order)
        if (button != nullptr)
            button->setBounds (onLeft ? freeRoom.removeFromLeft (size) : freeRoom.removeFromRight (size));
}
