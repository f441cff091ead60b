#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/TitleBarButton.h"

#include "platform/paths/Paths.h"
#include "widgets/Images.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/SkinColourIds.h"

//======================================================================================================================
// The title bar is the same in both skins, but a page that is still loading shows the skin's background.
LookAndFeel_S3::LookAndFeel_S3() { LookAndFeel_S3::setSkin (CLookAndFeelMgr::getInstance()->getStyle()); }

// Windows of this look have a red title bar in both skins.
void LookAndFeel_S3::setSkin (Skin skin)
{
    LookAndFeelBase::setSkin (skin);
    setColour (skin::window::titleBar, juce::Colour (0xffcc0000));
    setColour (skin::window::titleText, juce::Colour (0xfff2f2f2));
    setColour (skin::window::border, juce::Colour (0xff3a486d));
    setColour (juce::ScrollBar::trackColourId, juce::Colour (0xffe1e1e1));
}

// Loads a picture of the title bar. The bar looks the same in both skins, so the dark skin's picture is taken, or the
// present skin's if the dark skin has none.
juce::Image LookAndFeel_S3::loadPicture (const juce::String& name) const
{
    const auto darkSkinFolder = platform::fileInRunFolder ("res");
    const auto picture = readPicture (darkSkinFolder.getChildFile (name + ".png"));
    return picture.isValid() ? picture : loadImageFile (name);
}

void LookAndFeel_S3::drawDocumentWindowTitleBar (juce::DocumentWindow& window, juce::Graphics& g, int, int height, int,
                                                 int titleSpaceWidth, const juce::Image*, bool titleTextOnLeft)
{
    g.fillAll (findColour (skin::window::titleBar));
    g.setColour (findColour (skin::window::titleText));
    drawTitle (window, g, height, titleSpaceWidth, titleTextOnLeft);
}

// Draws the window's name at the left of the bar, or halfway between the bar's left end and the buttons.
void LookAndFeel_S3::drawTitle (juce::DocumentWindow& window, juce::Graphics& g, int height, int titleSpaceWidth, bool titleTextOnLeft)
{
    constexpr int margin = 20, textInset = 2;
    const auto font = makeYaHeiFont (22.0f);
    const int width = std::min (getTextWidth (font, window.getName()), titleSpaceWidth);
    const int x = titleTextOnLeft ? margin : std::max (margin, (titleSpaceWidth - width) / 2);
    g.setFont (font);
    drawText (g, window.getName(), juce::Rectangle<int> (x + textInset, 0, width, height), juce::Justification::centredLeft);
}

juce::Button* LookAndFeel_S3::createDocumentWindowButton (int buttonType)
{
    return new LookAndFeel_S3_DocumentWindowButton (*this, buttonType);
}

void LookAndFeel_S3::positionDocumentWindowButtons (juce::DocumentWindow&, int titleBarX, int titleBarY, int titleBarWidth,
                                                    int titleBarHeight, juce::Button* minimise, juce::Button* maximise, juce::Button* close,
                                                    bool buttonsOnLeft)
{
    constexpr int largestButton = 30;
    placeTitleBarButtons ({ titleBarX, titleBarY, titleBarWidth, titleBarHeight }, std::min (titleBarHeight, largestButton),
                          { minimise, maximise, close }, buttonsOnLeft);
}

//======================================================================================================================
void LookAndFeel_ImageTitleBar::setTitleColour (juce::Colour colour) { titleColour = colour; }
void LookAndFeel_ImageTitleBar::setTitlePicture (const juce::Image& picture) { titlePicture = picture; }

void LookAndFeel_ImageTitleBar::drawDocumentWindowTitleBar (juce::DocumentWindow& window, juce::Graphics& g, int width, int height, int,
                                                            int titleSpaceWidth, const juce::Image*, bool titleTextOnLeft)
{
    if (titlePicture.isValid())
        g.drawImage (titlePicture, juce::Rectangle<int> (width, height).toFloat());
    else
        g.fillAll (titleColour.isTransparent() ? findColour (skin::window::titleBar) : titleColour);
    g.setColour (findColour (skin::window::titleText));
    drawTitle (window, g, height, titleSpaceWidth, titleTextOnLeft);
}

//======================================================================================================================
// Surrounds the window with a soft shadow, or with an ordinary border where the desktop can't show transparent windows.
void LookAndFeel_S4::drawResizableWindowBorder (juce::Graphics& g, int width, int height, const juce::BorderSize<int>& border,
                                                juce::ResizableWindow& window)
{
    if (! juce::Desktop::canUseSemiTransparentWindows())
        return LookAndFeelBase::drawResizableWindowBorder (g, width, height, border, window);
    const int thickness = border.getTop();
    const auto middleOfBorder = window.getLocalBounds().reduced (thickness / 2);         // the shadow spreads to both sides
    juce::DropShadow (juce::Colour (0xff3a4052).withAlpha (0.3f), thickness, {}).drawForRectangle (g, middleOfBorder);
}

//======================================================================================================================
LoginLookAndFeel::LoginLookAndFeel() { LoginLookAndFeel::setSkin (Skin::black); }

// The login dialogs look the same in all skins: white fields with dark text.
void LoginLookAndFeel::setSkin (Skin)
{
    LookAndFeel_S1::setSkin (Skin::black);
    constexpr uint32_t white = 0xffffffff, text = 0xff333333, outline = 0xffe1e1e1, blue = 0xff2289e7;
    const struct { int id; uint32_t colour; } own[] = {
        { juce::TextEditor::backgroundColourId, white },    { juce::TextEditor::textColourId, text },
        { juce::TextEditor::outlineColourId, outline },     { juce::TextEditor::focusedOutlineColourId, blue },
        { juce::ComboBox::backgroundColourId, white },      { juce::ComboBox::textColourId, text },
        { juce::ComboBox::outlineColourId, outline },       { juce::PopupMenu::backgroundColourId, white },
        { juce::ToggleButton::textColourId, text },         { skin::window::menuOutline, outline },
        { skin::window::menuFill, white },                              { skin::window::menuHover, blue },
        { skin::window::menuText, text },                               { skin::window::menuTextHover, white }
    };
    for (auto& colour : own)
        setColour (colour.id, juce::Colour (colour.colour));
}

juce::Font LoginLookAndFeel::getPopupMenuFont() { return makeYaHeiFont (18.0f); }
juce::Font LoginLookAndFeel::getComboBoxFont (juce::ComboBox&) { return makeYaHeiFont (18.0f); }
