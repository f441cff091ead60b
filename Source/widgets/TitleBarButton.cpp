#include "widgets/TitleBarButton.h"

#include "widgets/LookAndFeels.h"

namespace
{
juce::String getPictureName (int type)
{
    switch (type)
    {
        case juce::DocumentWindow::minimiseButton: return "system_menu_minimize";
        case juce::DocumentWindow::maximiseButton: return "system_menu_maximize";
        default:                                   return "system_menu_close";
    }
}
}

LookAndFeelBase_DocumentWindowButton::LookAndFeelBase_DocumentWindowButton (const LookAndFeelBase& look, int type) : juce::Button ({})
{
    const auto name = getPictureName (type);
    const auto onName = type == juce::DocumentWindow::maximiseButton ? name + "_reduce" : name;
    normal = look.loadPicture (name + "_normal");
    over = look.loadPicture (name);
    onNormal = look.loadPicture (onName + "_normal");
    onOver = look.loadPicture (onName);
    setMouseCursor (juce::MouseCursor::PointingHandCursor);
    setWantsKeyboardFocus (false);
}

void LookAndFeelBase_DocumentWindowButton::paintButton (juce::Graphics& g, bool isOver, bool down)
{
    const bool lit = isOver || down;
    const auto& picture = getToggleState() ? (lit ? onOver : onNormal) : (lit ? over : normal);
    if (picture.isValid())
        g.drawImage (picture, getLocalBounds().toFloat());
}

LookAndFeel_S3_DocumentWindowButton::LookAndFeel_S3_DocumentWindowButton (const LookAndFeelBase& look, int type)
    : LookAndFeelBase_DocumentWindowButton (look, type)
{
    if (type == juce::DocumentWindow::closeButton)
        over = onOver = normal;
}

void LookAndFeel_S3_DocumentWindowButton::paintButton (juce::Graphics& g, bool, bool down)
{
    LookAndFeelBase_DocumentWindowButton::paintButton (g, false, down);
}

void placeTitleBarButtons (juce::Rectangle<int> titleBar, int size, const TitleBarButtons& buttons, bool onLeft)
{
    auto row = titleBar.withSizeKeepingCentre (titleBar.getWidth(), size);
    const auto order = onLeft ? std::array { buttons.close, buttons.minimise, buttons.maximise }
                              : std::array { buttons.close, buttons.maximise, buttons.minimise };
    for (auto* button : order)
        if (button != nullptr)
            button->setBounds (onLeft ? row.removeFromLeft (size) : row.removeFromRight (size));
}
