// How the program draws windows, menus and the toolkit's own controls. LookAndFeel_S1 (dark) and LookAndFeel_S2 (light) are
// the skins that CLookAndFeelMgr switches between; the others belong to single windows and follow the skin where they
// set no colour themselves. Colours are asked for by id, while painting: findColour (skin::window::background).
#pragma once

#include "widgets/LookAndFeelManager.h"

// The colour of the current skin, for drawing outside of any component.
juce::Colour getSkinColour (int colourId);

class LookAndFeelBase : public juce::LookAndFeel_V3
{
public:
    LookAndFeelBase();                                   // the current skin's colours
    explicit LookAndFeelBase (Skin skin);

    virtual void setSkin (Skin skin);                    // all colours of that skin
    virtual juce::Image loadPicture (const juce::String& name) const;       // of title bars

    std::unique_ptr<juce::LowLevelGraphicsContext> createGraphicsContext (const juce::Image&, juce::Point<int> origin,
                                                                          const juce::RectangleList<int>& clip) override;
    juce::Typeface::Ptr getTypefaceForFont (const juce::Font&) override;

    void drawDocumentWindowTitleBar (juce::DocumentWindow&, juce::Graphics&, int width, int height, int titleSpaceX, int titleSpaceWidth,
                                     const juce::Image* icon, bool titleTextOnLeft) override;
    juce::Button* createDocumentWindowButton (int buttonType) override;
    void positionDocumentWindowButtons (juce::DocumentWindow&, int titleBarX, int titleBarY, int titleBarWidth, int titleBarHeight,
                                        juce::Button* minimise, juce::Button* maximise, juce::Button* close, bool buttonsOnLeft) override;
    void drawResizableWindowBorder (juce::Graphics&, int width, int height, const juce::BorderSize<int>&, juce::ResizableWindow&) override;

    void drawButtonBackground (juce::Graphics&, juce::Button&, const juce::Colour&, bool over, bool down) override;
    juce::Font getTextButtonFont (juce::TextButton&, int buttonHeight) override;
    void drawToggleButton (juce::Graphics&, juce::ToggleButton&, bool over, bool down) override;
    void drawTickBox (juce::Graphics&, juce::Component&, float x, float y, float width, float height, bool ticked, bool enabled, bool over,
                      bool down) override;

    void drawPopupMenuBackground (juce::Graphics&, int width, int height) override;
    void drawPopupMenuItem (juce::Graphics&, const juce::Rectangle<int>& area, bool separator, bool active, bool highlighted, bool ticked,
                            bool hasSubMenu, const juce::String& text, const juce::String& shortcut, const juce::Drawable* icon,
                            const juce::Colour* textColour) override;
    void preparePopupMenuWindow (juce::Component& window) override;
    juce::Font getPopupMenuFont() override;
    void getIdealPopupMenuItemSize (const juce::String& text, bool separator, int standardHeight, int& width, int& height) override;

    void drawTableHeaderBackground (juce::Graphics&, juce::TableHeaderComponent&) override;
    void drawTableHeaderColumn (juce::Graphics&, juce::TableHeaderComponent&, const juce::String& title, int columnId, int width, int height,
                                bool over, bool down, int columnFlags) override;

    void drawScrollbar (juce::Graphics&, juce::ScrollBar&, int x, int y, int width, int height, bool vertical, int thumbStart, int thumbSize,
                        bool over, bool down) override;
    bool areScrollbarButtonsVisible() override { return false; }
    int getDefaultScrollbarWidth() override { return 13; }
    int getMinimumScrollbarThumbSize (juce::ScrollBar&) override { return 20; }

    void fillTextEditorBackground (juce::Graphics&, int width, int height, juce::TextEditor&) override;
    void drawTextEditorOutline (juce::Graphics&, int width, int height, juce::TextEditor&) override;

    void drawComboBox (juce::Graphics&, int width, int height, bool down, int buttonX, int buttonY, int buttonWidth, int buttonHeight,
                       juce::ComboBox&) override;
    juce::Label* createComboBoxTextBox (juce::ComboBox&) override;
    juce::PopupMenu::Options getOptionsForComboBoxPopupMenu (juce::ComboBox&, juce::Label&) override;
    juce::Font getComboBoxFont (juce::ComboBox&) override;
    void positionComboBoxText (juce::ComboBox&, juce::Label&) override;

    juce::Rectangle<int> getTooltipBounds (const juce::String& text, juce::Point<int> position, juce::Rectangle<int> parentArea) override;
    void drawTooltip (juce::Graphics&, const juce::String& text, int width, int height) override;
    void drawTreeviewPlusMinusBox (juce::Graphics&, const juce::Rectangle<float>& area, juce::Colour background, bool open, bool over) override;
    void drawProgressBar (juce::Graphics&, juce::ProgressBar&, int width, int height, double progress, const juce::String& text) override;
};

class LookAndFeel_S1 : public LookAndFeelBase            // dark
{
public:
    LookAndFeel_S1() : LookAndFeelBase (Skin::black) {}
};

class LookAndFeel_S2 : public LookAndFeelBase            // light
{
public:
    LookAndFeel_S2() : LookAndFeelBase (Skin::white) {}
};

// Stand-alone web and video windows: a red title bar with larger text.
class LookAndFeel_S3 : public LookAndFeelBase
{
public:
    LookAndFeel_S3();

    void setSkin (Skin skin) override;
    juce::Image loadPicture (const juce::String& name) const override;      // the dark skin's, whichever is on
    void drawDocumentWindowTitleBar (juce::DocumentWindow&, juce::Graphics&, int width, int height, int titleSpaceX, int titleSpaceWidth,
                                     const juce::Image* icon, bool titleTextOnLeft) override;
    juce::Button* createDocumentWindowButton (int buttonType) override;
    void positionDocumentWindowButtons (juce::DocumentWindow&, int titleBarX, int titleBarY, int titleBarWidth, int titleBarHeight,
                                        juce::Button* minimise, juce::Button* maximise, juce::Button* close, bool buttonsOnLeft) override;

protected:
    static void drawTitle (juce::DocumentWindow&, juce::Graphics&, int height, int titleSpaceWidth, bool titleTextOnLeft);
};

// As S3, with a colour or a picture of the window's own behind the title.
class LookAndFeel_ImageTitleBar : public LookAndFeel_S3
{
public:
    void setTitleColour (juce::Colour colour);
    void setTitlePicture (const juce::Image& picture);   // stretched over the bar

    void drawDocumentWindowTitleBar (juce::DocumentWindow&, juce::Graphics&, int width, int height, int titleSpaceX, int titleSpaceWidth,
                                     const juce::Image* icon, bool titleTextOnLeft) override;

private:
    juce::Colour titleColour;                            // transparent: the skin's
    juce::Image titlePicture;
};

// A soft shadow in place of the window's border line.
class LookAndFeel_S4 : public LookAndFeelBase
{
public:
    void drawResizableWindowBorder (juce::Graphics&, int width, int height, const juce::BorderSize<int>&, juce::ResizableWindow&) override;
};

// Fields of the login dialogs: white, dark text, blue for what is chosen.
class LoginLookAndFeel : public LookAndFeel_S1
{
public:
    LoginLookAndFeel();

    void setSkin (Skin skin) override;
    juce::Font getPopupMenuFont() override;
    juce::Font getComboBoxFont (juce::ComboBox&) override;
};
