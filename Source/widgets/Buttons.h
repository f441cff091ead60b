// The program's buttons: text buttons in the colours of their state, and what derives from them.
//
// Colour ids of CHvButton, set on the button or by the skin: skin::button.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

// Reports each click of the button it listens to as the usage event "pcClick".
class CButtonBury : public juce::Button::Listener
{
public:
    CButtonBury() = default;
    CButtonBury (const juce::String& eventName, const juce::StringArray& entrance);

    void buttonClicked (juce::Button*) override;

private:
    juce::String eventName;
    juce::StringArray entrance;                          // the way to the button: page, panel, tab
};

class CHvButton : public juce::TextButton, private juce::Value::Listener
{
public:
    enum Style { horizontalText, verticalText };
    explicit CHvButton (const juce::String& text = {}, int style = horizontalText);
    CHvButton (const juce::String& text, const juce::StringArray& entrance); // clicks are recorded under that path

    void setFont (const juce::Font& font);
    const juce::Font& getFont() const { return font; }
    void setCornerSize (float size);                     // 0: plain rectangle
    void setJustification (juce::Justification justification);
    void setSecondText (const juce::String& text);       // at the right edge
    void styleAsCancel (float darkerUnderMouse = 0.4f);  // grey, beside a button that does something
    void styleAsAction();                                // orange, for what its page is there for

    // Called through the message loop, perhaps while the owner is being destroyed: hold a weak reference in it.
    std::function<void (bool on)> onToggleChanged;

    virtual int getPreferredWidth() const;
    virtual int getPreferredHeight() const;

    void paintButton (juce::Graphics&, bool over, bool down) override;

    // Of vertical text.
    int topMargin = 16, sideMargin = 5, lineHeight = 16;

protected:
    virtual void drawText (juce::Graphics&, bool over, bool down);
    virtual juce::Colour getBackgroundColour (bool over, bool down = false) const;
    virtual juce::Colour getTextColour (bool over, bool down = false) const;

    float cornerSize = 0.0f;

private:
    void valueChanged (juce::Value&) override;           // the toggle state
    void drawVerticalText (juce::Graphics&);

    CButtonBury clickReporter;
    juce::Value toggleState;
    juce::Font font { 20.0f };
    juce::Justification justification = juce::Justification::centred;
    juce::String secondText;
    int style = horizontalText;
};

// Looks switched on while it is held down.
class CHvButtonEx : public CHvButton
{
public:
    using CHvButton::CHvButton;

protected:
    juce::Colour getBackgroundColour (bool over, bool down) const override;
    juce::Colour getTextColour (bool over, bool down) const override;
};

// A background that runs from one colour at the left to another at the right.
class GradientHvButton : public CHvButton
{
public:
    using CHvButton::CHvButton;
    void setGradientColours (std::array<juce::Colour, 2> normal, std::array<juce::Colour, 2> over, std::array<juce::Colour, 2> down);
    void styleAsMainButton();                            // large, from red to orange: for the most important button
    void paintButton (juce::Graphics&, bool over, bool down) override;

private:
    std::array<juce::Colour, 2> normalColours, overColours, downColours;
};

// A text with a picture beside it, in one of several shapes.
class SubHvButton : public CHvButton
{
public:
    enum Shape { plain, roundedOutline = 2, tab, underline, lineWhenOn, rectangle };     // tab: with round lower corners
    enum ImagePlacement { leftOfText = 1, rightOfText };
    SubHvButton (const juce::String& text, int shape);

    void setImages (const juce::Image& normal, const juce::Image& over, int imagePlacement = leftOfText);
    int getPreferredWidth() const override;
    void paintButton (juce::Graphics&, bool over, bool down) override;

private:
    void paintShape (juce::Graphics&, bool over, bool down);

    juce::Image normalImage, overImage;
    int shape, imagePlacement = leftOfText;
};

class LearnFormulaButton : public SubHvButton
{
public:
    enum Kind { learn, change };                         // 学指标: videos about the indicator; 换指标: another indicator in its place
    explicit LearnFormulaButton (Kind kind);
    void lookAndFeelChanged() override;

private:
    Kind kind;
};

// A small button in chart titles. Named "zixuan", it is the watch-list button, in colours of its own.
class titleButton : public juce::Button
{
public:
    explicit titleButton (const juce::String& componentName);

    void setText (const juce::String& newText);
    const juce::String& getText() const { return text; }
    enum Style { blueTextWhenOn = 1, orangeWhenOn = 2 }; // orange: text and frame
    int style = blueTextWhenOn;

    void paintButton (juce::Graphics&, bool over, bool down) override;

private:
    void paintWatchListButton (juce::Graphics&, bool isLit);
    void paintContent (juce::Graphics&, bool isLit, bool isOrange);

    juce::String text;
};

// A row of small buttons, one for each text, the first one at the right end.
class NumberButton : public juce::Component
{
public:
    NumberButton (const juce::StringArray& texts, const juce::String& chosenText);

    void refreshToggles();                               // turns on the button with the chosen text
    std::function<void (const juce::String& text)> onChosen;
    std::function<juce::String()> getChosenText;         // the owner's answer

    void resized() override;

private:
    std::vector<std::unique_ptr<titleButton>> buttons;
};

// A toggle with two pictures.
class CImageButton : public juce::ImageButton
{
public:
    CImageButton();

    void setImages (const juce::Image& off, const juce::Image& on);
    std::function<void (bool on)> onToggleChanged;

    void buttonStateChanged() override;

private:
    void showImageOfState();

    juce::Image offImage, onImage;
    bool wasOn = false;
};

enum class ArrowDirection { right, down, left, up };     // each a quarter turn further

class CArrowButton : public juce::Button                 // a filled arrow
{
public:
    CArrowButton (const juce::String& name, ArrowDirection direction);

    void setColour (juce::Colour newColour);             // transparent: the skin's menu text
    void paintButton (juce::Graphics&, bool over, bool down) override;

private:
    ArrowDirection direction;
    juce::Colour colour;
};

// A text that lights up; acts through onClick. Colour ids: skin::link.
class CLinkButton : public juce::Button
{
public:
    explicit CLinkButton (const juce::String& text);

    void setFont (const juce::Font& newFont);
    const juce::Font& getFont() const { return font; }
    juce::String url;                                    // kept for the owner

    void paintButton (juce::Graphics&, bool over, bool down) override;

private:
    juce::Font font;
};

// Opens an address in the user's browser.
class CHyperlinkButton : public juce::HyperlinkButton
{
public:
    CHyperlinkButton (const juce::String& text, const juce::URL& url, const juce::StringArray& entrance = {});

    void paintButton (juce::Graphics&, bool over, bool down) override;

private:
    juce::Font font;
    CButtonBury clickReporter;
};

// An underlined choice; acts through onClick.
class CFormulaHyperlinkButton : public juce::HyperlinkButton
{
public:
    explicit CFormulaHyperlinkButton (const juce::String& text, const juce::URL& url = {});

    void setFont (const juce::Font& newFont, juce::Justification newJustification = juce::Justification::centred);
    void paintButton (juce::Graphics&, bool over, bool down) override;

private:
    juce::Font font;
    juce::Justification justification = juce::Justification::centred;
};
