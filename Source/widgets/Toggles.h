// Check boxes, radio buttons and removable captions.
#pragma once

#include <functional>
#include <memory>

#include <juce_gui_basics/juce_gui_basics.h>

#include "widgets/Buttons.h"
#include "widgets/DoubleClicks.h"

struct ToggleImages { juce::Image on {}, off {}, offOver {}; };

// What a row that breaks into lines asks its widgets.
class CSuitSize
{
public:
    virtual ~CSuitSize() = default;
    virtual int getSuitWidth() const { return 0; }
    virtual void setSuitBounds (int x, int y, int width, int height) = 0;
};

// A check box: picture, caption, and a smaller second caption.
class CToggleButton : public juce::ToggleButton, public CSuitSize
{
public:
    explicit CToggleButton (const juce::String& text, const juce::String& secondText = {}, const juce::String& key = {});
    CToggleButton (const ToggleImages& images, const juce::String& text);

    void setFont (const juce::Font& newFont);
    juce::String getSubText() const { return secondText; }
    juce::String getKey() const { return key; }

    int getSuitWidth() const override;
    void setSuitBounds (int x, int y, int width, int height) override { setBounds (x, y, width, height); }
    void paintButton (juce::Graphics&, bool over, bool down) override;
    bool keyPressed (const juce::KeyPress&) override;    // the space bar ticks it
    void lookAndFeelChanged() override { loadPictures(); }

    std::function<void()> onReturnKey;                   // empty: Return ticks it, too

private:
    void loadPictures();

    ToggleImages images;
    bool hasImagesOfOwner = false;                       // else they are the skin's
    juce::Font font, fontOfSecondText;
    juce::String secondText, key;
};

// A radio mark and its caption, placed into a parent of the owner's choice. Those of one group and parent exclude each other.
class CRadioButton : private juce::MouseListener
{
public:
    CRadioButton (int groupId, bool isOnAtFirst, const juce::String& caption);
    ~CRadioButton() override;

    std::function<void()> onClick;                       // after a click that leaves it on
    juce::String key;                                    // kept for the owner

    virtual void addToParent (juce::Component* parent);
    virtual void setBounds (int x, int y, int width, int height);
    virtual int getPreferredWidth() const;
    virtual juce::Rectangle<int> getBounds() const;

    juce::String getText() const;
    void setEnabled (bool enabled);
    void setToggleState (bool on);                       // reports nothing
    bool getToggleState() const;
    void triggerClick();
    void setTextColour (juce::Colour colour);            // transparent: the skin's
    void setFont (const juce::Font& font);

private:
    struct Caption;

    void loadMarkPictures();
    void mouseEnter (const juce::MouseEvent&) override;
    void mouseExit (const juce::MouseEvent&) override;

    std::unique_ptr<juce::ImageButton> mark;
    std::unique_ptr<Caption> caption;
    int markSize = 0;
};

// With a small picture after the caption that names the kind of the choice: 技术, 上涨状态, 下跌状态, 震荡状态, 资金 or 组合.
class CImgRadioButton : public CRadioButton, public CSuitSize
{
public:
    CImgRadioButton (int groupId, bool isOnAtFirst, const juce::String& caption, const juce::String& kind);

    void addToParent (juce::Component* parent) override;
    void setBounds (int x, int y, int width, int height) override;
    int getPreferredWidth() const override;
    juce::Rectangle<int> getBounds() const override;
    int getSuitWidth() const override { return getPreferredWidth(); }
    void setSuitBounds (int x, int y, int width, int height) override { setBounds (x, y, width, height); }

private:
    struct KindPicture : juce::ImageComponent
    {
        void lookAndFeelChanged() override;
        int id = 0;
    };
    KindPicture kindPicture;
    int kindWidth = 60, kindHeight = 17;
};

// A caption that can be taken away: it shows a cross for that while the mouse is over it.
class COffButton : public juce::Component
{
public:
    COffButton (const juce::String& caption, juce::Colour textColour);
    ~COffButton() override;

    int getPreferredWidth() const;
    void showCross (bool shown);                         // also while the mouse is elsewhere
    std::function<void (const juce::String& caption)> onOff;

    void resized() override;
    void mouseEnter (const juce::MouseEvent&) override;  // also over its parts
    void mouseExit (const juce::MouseEvent&) override;

private:
    void updateCross();

    CHvButton captionButton;
    DoubleClickCountsOnce<juce::ImageButton> cross;      // the next caption's cross may take its place under the mouse
    int crossWidth = 0;
    bool isCrossKept = false;
};
