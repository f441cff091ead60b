// What stands in for content that is missing or on its way, and small explaining texts.
#pragma once

#include <functional>

#include <juce_gui_basics/juce_gui_basics.h>

#include "widgets/Buttons.h"

const juce::String& getFailureText();                   // "数据获取失败，请稍后重试"

// That text, where there is no room for the picture. Transparent: in the skin's colour.
void drawFailure (juce::Graphics& g, juce::Rectangle<int> area, juce::Colour colour = {});

// Picture and text instead of content.
class emptyData_Component : public juce::Component
{
public:
    emptyData_Component();

    juce::String text;                                   // "没有您所需要的数据"

    void paint (juce::Graphics&) override;
    void lookAndFeelChanged() override;

protected:
    explicit emptyData_Component (int pictureId);

private:
    int pictureId;
    juce::Image picture;
    juce::Font font;
};

class emptyData_ComponentEx : public emptyData_Component
{
public:
    enum Kind { noData, nothingFound };
    explicit emptyData_ComponentEx (int kind);
};

class Loading_Component : public juce::Component, private juce::Timer
{
public:
    Loading_Component();

    void startLoading();                                 // shows the spinner
    void stopLoading();

    bool textBelowSpinner = false;                       // else right of the spinner
    juce::String text;                                   // "努力加载中..."

    void paint (juce::Graphics&) override;
    void lookAndFeelChanged() override;

private:
    void timerCallback() override;

    float halfTurns = 0.0f;                              // by which the spinner is turned
    juce::Image spinner;
    juce::Font font;
};

// Small text beside something, gone after a moment or with its target.
class TipComponent : public juce::Component, private juce::Timer
{
public:
    explicit TipComponent (const juce::String& text = {});

    void showTip (juce::Component* target, const juce::String& text);        // nothing without target or text
    juce::Component* getTarget() const { return target; }

    void paint (juce::Graphics&) override;

private:
    void followTarget();
    void timerCallback() override;

    juce::String text;
    juce::Font font;
    juce::Component::SafePointer<juce::Component> target;
    int remainingTime = 0;                               // milliseconds until the tip goes
};

// An explanation below its anchor, until it is hidden or the anchor disappears. Colour id skin::tip::fill: its background.
class TipComponentEx : public juce::Component, private juce::Timer
{
public:
    explicit TipComponentEx (const juce::String& text);

    void showTip (juce::Component& anchor, const juce::String& text);

    void paint (juce::Graphics&) override;
    void visibilityChanged() override;

private:
    void timerCallback() override;
    void setText (const juce::String& text);

    juce::StringArray lines;
    juce::Font font;
    juce::Component::SafePointer<juce::Component> anchor;
};

// A "?" that explains while the mouse is over it.
class QuestionComponent : public juce::Button
{
public:
    explicit QuestionComponent (const juce::String& tip);

    void setTipText (const juce::String& tip);

    void mouseEnter (const juce::MouseEvent&) override;
    void mouseExit (const juce::MouseEvent&) override;
    void paintButton (juce::Graphics&, bool over, bool down) override;

private:
    juce::String tipText;
    TipComponentEx tip;
};

// The risk notice. With an action it has a link to the teacher's qualification.
class CWarmPrompt : public juce::Component
{
public:
    CWarmPrompt();

    std::function<void()> onClick;                       // set before the first layout

    void paint (juce::Graphics&) override;
    void resized() override;
    void lookAndFeelChanged() override { updateLinkColours(); }

private:
    void updateLinkColours();

    juce::Font font;
    CLinkButton link;
};
