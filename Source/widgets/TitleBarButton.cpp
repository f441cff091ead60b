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

// Loads the pictures of a title bar's button. In a maximised window, the maximise button makes the window smaller again, and looks different.
LookAndFeelBase_DocumentWindowButton::LookAndFeelBase_DocumentWindowButton (const LookAndFeelBase& look, int buttonType) : juce::Button ({})
{
    const auto name = getPictureName (buttonType);
    const auto nameWhenMaximised = buttonType == juce::DocumentWindow::maximiseButton ? name + "_reduce" : name;
    normalPicture = look.loadPicture (name + "_normal");
    activePicture = look.loadPicture (name);
    maximisedNormalPicture = look.loadPicture (nameWhenMaximised + "_normal");
    maximisedActivePicture = look.loadPicture (nameWhenMaximised);
    setMouseCursor (juce::MouseCursor::PointingHandCursor);
    setWantsKeyboardFocus (false);
}

void LookAndFeelBase_DocumentWindowButton::paintButton (juce::Graphics& g, bool isOver, bool down)
{
    const bool isActive = isOver || down, isWindowMaximised = getToggleState();
    const auto& normal = isWindowMaximised ? maximisedNormalPicture : normalPicture;
    const auto& active = isWindowMaximised ? maximisedActivePicture : activePicture;
    const auto& picture = isActive ? active : normal;
    if (picture.isValid())
        g.drawImage (picture, getLocalBounds().toFloat());
}

// In windows of this look, the close button keeps its normal picture while it is active, that is, pressed.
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

// Places the buttons side by side in the title bar. Each is as wide as high, and the close button stands at the window's corner.
void placeTitleBarButtons (juce::Rectangle<int> titleBar, int size, const TitleBarButtons& buttons, bool onLeft)
{
    auto row = titleBar.withSizeKeepingCentre (titleBar.getWidth(), size);
    const auto order = onLeft ? std::array { buttons.close, buttons.minimise, buttons.maximise }
                              : std::array { buttons.close, buttons.maximise, buttons.minimise };
    for (auto* button : order)
        if (button != nullptr)
            button->setBounds (onLeft ? row.removeFromLeft (size) : row.removeFromRight (size));
}
