// Dialog windows and message boxes. The boxes are modal and answer how they were ended.
#pragma once

#include <functional>

#include <juce_gui_basics/juce_gui_basics.h>

#include "constants/Literals.h"
#include "widgets/Buttons.h"
#include "widgets/TextEditors.h"
#include "widgets/Toolkit.h"

class LookAndFeel_S4;

enum DialogResult { dialogClosed = 0, dialogOk = 1, dialogCancel = 2 };

struct DialogOptions { int buttons = juce::DocumentWindow::closeButton; bool addToDesktop = true, border = true; };

enum class MessageIcon { none = 0, success = 1, fail = 2, warning = 3 };

struct MessageText                                       // for all message boxes; each shows the fields it has room for
{
    juce::String title { "提示"_s }, heading {}, message {};
    juce::String okText { "确定"_s }, cancelText {};  // no cancelText: no such button
    MessageIcon  icon = MessageIcon::warning;
    float        textHeight = 24.0f;                     // of the heading, or of a message without one
    juce::Colour textColour {};                          // transparent: the skin's
    bool         centreSingleOk = false;
};

// A window beside the dialogs, which takes clicks and keys while one of them waits for its answer.
struct WindowBesideDialogs
{
    virtual ~WindowBesideDialogs() = default;
};

// The common dialog: a title bar, a close button, and content that the dialog doesn't own.
class CQZCommonDialog : public juce::DocumentWindow, private juce::FocusChangeListener
{
public:
    CQZCommonDialog (const juce::String& title, juce::Component* content, const DialogOptions& options = {});
    ~CQZCommonDialog() override;

    int runModal();
    void showNonModal();                                 // the close button then hides it and calls onClose

    std::function<void()> onClose;
    bool escapeCloses = true;
    bool dragFromContent = false;                        // by the content's free areas too

    bool keyPressed (const juce::KeyPress&) override;
    void mouseDown (const juce::MouseEvent&) override;
    void mouseDrag (const juce::MouseEvent&) override;
    bool canModalEventBeSentToComponent (const juce::Component* target) override;
    juce::BorderSize<int> getBorderThickness() CONST_SINCE_JUCE_8 override;
    void closeButtonPressed() override;
    void paintOverChildren (juce::Graphics&) override;

protected:
    void globalFocusChanged (juce::Component*) override { repaint(); }

private:
    void joinDesktop();
    void takeKeyboardFromOtherWindow();

    juce::Component::SafePointer<juce::Component> content;
    juce::ComponentDragger dragger;
    const bool belongsOnDesktop;                         // in a window of its own
    bool border, modal = true, isDragged = false;
};

// With a soft shadow around it in place of a line.
class ShadowDialogEx : public CQZCommonDialog
{
public:
    ShadowDialogEx (const juce::String& title, juce::Component* content);
    ~ShadowDialogEx() override;

    juce::BorderSize<int> getBorderThickness() CONST_SINCE_JUCE_8 override;
    void lookAndFeelChanged() override;

private:
    std::unique_ptr<LookAndFeel_S4> shadowLook;
};

// A window with a pin that keeps it above the others.
class DocumentTopWindow : public juce::DocumentWindow
{
public:
    DocumentTopWindow (const juce::String& name, juce::Colour background, int buttons, bool addToDesktop);

    void setPinVisible (bool visible);

    void resized() override;
    void lookAndFeelChanged() override;

private:
    void togglePin();
    void keepOnTop (bool isOnTop);
    void showPinState();

    juce::ImageButton pinButton;
    bool pinned = true;
};

enum class PanelButtons { none, ok, okAndCancel };

// White content of a dialog with its row of buttons, which end the dialog.
class CBaseMessageComponent : public juce::Component
{
public:
    explicit CBaseMessageComponent (PanelButtons buttons, bool centreSingleOk = false);

    void setOkText (const juce::String& text) { ok.setButtonText (text); }
    void setCancelText (const juce::String& text) { cancel.setButtonText (text); }

    void paint (juce::Graphics&) override;
    void resized() override;

protected:
    CHvButton ok, cancel;

private:
    bool centreSingleOk;
};

// Prompt, editor, hint, OK and cancel.
class CInputComponent : public CBaseMessageComponent
{
public:
    CInputComponent (const juce::String& prompt, const juce::String& hint);      // an empty text is left out

    juce::String getText() const;
    void setText (const juce::String& text);
    void setLabelColour (juce::Colour colour);           // of the prompt

    void resized() override;

private:
    CCustomTextEditor editor;
    juce::Label prompt, hint;
};

void endDialog (juce::Component& content, int result);   // ends the dialog around the component

bool isAnyWindowOnTop();                                 // a window of this program is kept above the others

// No size: the content's. In the middle of the screen, or over another window.
int runComponentInDialog (juce::Component& content, const juce::String& title, juce::Point<int> windowSize = {}, juce::Component* over = nullptr);

// For a dialog that the user didn't ask for. Without `arrange`, it opens in the middle of the screen.
int runDialogThatOpensByItself (juce::Component& content, const juce::String& title, const std::function<void (CQZCommonDialog&)>& arrange = {});

int showQZMessageBox (const juce::String& title, const juce::String& message);
int askOkOrCancel (const juce::String& title, const juce::String& question);
int showClearMessageBox (const juce::String& title, const juce::String& message);   // 是 and 否
int showMessageComponentDialog (const MessageText& text);                           // heading and message, 360 x 200
int showMsgComponentDialog (const MessageText& text);                               // large icon and message, 500 x 360
int showResizableMsgDialog (const MessageText& text);                               // message in its own size and colour, 360 x 236
void showLargeMsgDialog (const juce::String& message, const juce::String& okText);
void showPrompt (const juce::String& message);                                      // 420 x 260
void showOkTip (const juce::String& message);
void showWarningTip (const juce::String& message);
void showRedWarningTip (const juce::String& message);
