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

// The user can choose between two skins, a dark and a light one. Windows of this look, such as those for web pages,
// follow his choice, but have a red title bar in both.
void LookAndFeel_S3::setSkin (Skin skin)
{
    // This sets all colours. A few are replaced afterwards.
    LookAndFeelBase::setSkin (skin);
    setColour (skin::window::titleBar, juce::Colour (0xffcc0000));
    setColour (skin::window::titleText, juce::Colour (0xfff2f2f2));
    setColour (skin::window::border, juce::Colour (0xff3a486d));
    setColour (juce::ScrollBar::trackColourId, juce::Colour (0xffe1e1e1));
}

// Loads a picture for the title bar of a web window. This bar is the same in all skins of the program: its pictures are
// those of the dark skin. Only a picture that is missing there is taken from the present skin.
juce::Image LookAndFeel_S3::loadPicture (const juce::String& name) const
{
    const auto darkSkinFolder = platform::fileInRunFolder ("res");
    const auto picture = readPicture (darkSkinFolder.getChildFile (name + ".png"));
    return picture.isValid() ? picture : loadImageFile (name);
}

// Draws the title bar of a window, with the window's name. The buttons in the bar are drawn elsewhere. They leave
// titleSpaceWidth for the name.
void LookAndFeel_S3::drawDocumentWindowTitleBar (juce::DocumentWindow& window, juce::Graphics& g, int /*width*/, int height, int /*titleSpaceX*/,
                                                 int titleSpaceWidth, const juce::Image* /*icon*/, bool titleTextOnLeft)
{
    // The toolkit has limited `g` to the title bar, so this doesn't fill the rest of the window.
    g.fillAll (findColour (skin::window::titleBar));
    g.setColour (findColour (skin::window::titleText));
    drawTitle (window, g, height, titleSpaceWidth, titleTextOnLeft);
}

// Draws a window's name at the left or in the middle of its title bar. titleSpaceWidth is the room that the buttons
// leave for the name.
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

// Places the buttons that minimise, maximise and close a window in its title bar. Any of them may be missing (null).
void LookAndFeel_S3::positionDocumentWindowButtons (juce::DocumentWindow&, int titleBarX, int titleBarY, int titleBarWidth,
                                                    int titleBarHeight, juce::Button* minimise, juce::Button* maximise, juce::Button* close,
                                                    bool buttonsOnLeft)
{
    // The buttons are as high as the bar, but not larger than this.
    constexpr int largestSize = 30;
    const int buttonSize = std::min (titleBarHeight, largestSize);
    const juce::Rectangle<int> titleBar (titleBarX, titleBarY, titleBarWidth, titleBarHeight);
    placeTitleBarButtons (titleBar, buttonSize, { minimise, maximise, close }, buttonsOnLeft);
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
// Surrounds a window with a soft shadow. For that, a part of the window must be transparent. Where the desktop can't
// show such windows, an ordinary border is drawn.
void LookAndFeel_S4::drawResizableWindowBorder (juce::Graphics& g, int width, int height, const juce::BorderSize<int>& border,
                                                juce::ResizableWindow& window)
{
    if (! juce::Desktop::canUseSemiTransparentWindows())
        return LookAndFeelBase::drawResizableWindowBorder (g, width, height, border, window);

    // The shadow spreads to both sides of a rectangle's edge. So this edge runs along the middle of the border.
    const int thickness = border.getTop();
    const auto middleOfBorder = window.getLocalBounds().reduced (thickness / 2);
    const auto shadowColour = juce::Colour (0xff3a4052).withAlpha (0.3f);
    juce::DropShadow (shadowColour, thickness, {}).drawForRectangle (g, middleOfBorder);
}

//======================================================================================================================
LoginLookAndFeel::LoginLookAndFeel() { LoginLookAndFeel::setSkin (Skin::black); }

// Sets the colours of the login dialogs. They look the same in all skins of the program, so it doesn't matter which
// skin is passed: the fields are white, with dark text.
void LoginLookAndFeel::setSkin (Skin)
{
    // What isn't listed below has the colours of the dark skin.
    LookAndFeel_S1::setSkin (Skin::black);

    constexpr uint32_t white = 0xffffffff, darkGrey = 0xff333333, lightGrey = 0xffe1e1e1, blue = 0xff2289e7;
    const struct { int id; uint32_t colour; } ownColours[] = {
        { juce::TextEditor::backgroundColourId, white },      { juce::TextEditor::textColourId, darkGrey },
        { juce::TextEditor::outlineColourId, lightGrey },     { juce::TextEditor::focusedOutlineColourId, blue },
        { juce::ComboBox::backgroundColourId, white },        { juce::ComboBox::textColourId, darkGrey },
        { juce::ComboBox::outlineColourId, lightGrey },       { juce::PopupMenu::backgroundColourId, white },
        { juce::ToggleButton::textColourId, darkGrey },       { skin::window::menuOutline, lightGrey },
        { skin::window::menuFill, white },                    { skin::window::menuHover, blue },
        { skin::window::menuText, darkGrey },                 { skin::window::menuTextHover, white }
    };
    for (const auto& [id, colour] : ownColours)
        setColour (id, juce::Colour (colour));
}

juce::Font LoginLookAndFeel::getPopupMenuFont() { return makeYaHeiFont (18.0f); }
juce::Font LoginLookAndFeel::getComboBoxFont (juce::ComboBox&) { return makeYaHeiFont (18.0f); }
