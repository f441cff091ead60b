// The functions that show a message and wait for the answer.
#include "widgets/AccidentalInputGuard.h"
#include "widgets/MessagePanels.h"

namespace
{
// Keys may still be meant for what the user did before the dialog opened. So the window keeps the keyboard itself, where keys do nothing, until Tab
// leads into the content.
class DialogThatOpensByItself final : public CQZCommonDialog
{
public:
    DialogThatOpensByItself (const juce::String& title, juce::Component& newContent) : CQZCommonDialog (title, &newContent), content (newContent)
    {
        setWantsKeyboardFocus (true);
    }

    // Tab leads to the content's buttons, but only after a pause: otherwise it was typed for another window, as were the keys before it.
    bool keyPressed (const juce::KeyPress& key) override
    {
        const bool isMeantForThisWindow = inputGuard.isInputMeantForWindow();
        inputGuard.restartWait();
        const bool isFirstTab = key == juce::KeyPress::tabKey && hasKeyboardFocus (false);
        if (! isFirstTab)
            return CQZCommonDialog::keyPressed (key);
        if (isMeantForThisWindow)
            content.grabKeyboardFocus();
        return true;
    }

    // A press alone must not give a button the keyboard: the keys that follow may be meant for another window.
    void mouseDown (const juce::MouseEvent& event) override
    {
        CQZCommonDialog::mouseDown (event);
        grabKeyboardFocus();
    }

private:
    juce::Component& content;
    AccidentalInputGuard inputGuard { *this };
};
}

void endDialog (juce::Component& content, int result)
{
    if (auto* dialog = content.findParentComponentOfClass<juce::DocumentWindow>())
        dialog->exitModalState (result);
}

// Shows the content in a dialog and waits for the answer. The window has the given size, or the size that the content needs if none is given.
int runComponentInDialog (juce::Component& content, const juce::String& title, juce::Point<int> windowSize, juce::Component* over)
{
    const juce::Point<int> frameSize (2, 32);            // borders and title bar
    const bool hasOwnSize = ! content.getLocalBounds().isEmpty();
    if (! hasOwnSize)                                    // the toolkit wants one before there is a window
        content.setSize (windowSize.x - frameSize.x, windowSize.y - frameSize.y);

    CQZCommonDialog dialog (title, &content);
    const bool fitsContent = windowSize.isOrigin();
    const auto size = fitsContent ? juce::Point (content.getWidth(), content.getHeight()) + frameSize : windowSize;
    if (over != nullptr)
        dialog.centreAroundComponent (over, size.x, size.y);
    else
        dialog.centreWithSize (size.x, size.y);
    return dialog.runModal();
}

// For a dialog that the user didn't ask for. It ignores keys and clicks that were meant for something else. The caller may arrange its window.
int runDialogThatOpensByItself (juce::Component& content, const juce::String& title, const std::function<void (CQZCommonDialog&)>& arrange)
{
    DialogThatOpensByItself dialog (title, content);
    if (arrange != nullptr)
        arrange (dialog);
    return dialog.runModal();
}

static int showMessageWithButtons (const juce::String& title, const juce::String& message, PanelButtons buttons)
{
    CQZMessageBox panel (message, buttons);
    CQZCommonDialog dialog (title, &panel);
    dialog.centreAroundComponent (nullptr, 360, 200);    // without a component, the toolkit takes the active window
    return dialog.runModal();
}

int showQZMessageBox (const juce::String& title, const juce::String& message) { return showMessageWithButtons (title, message, PanelButtons::ok); }
int askOkOrCancel (const juce::String& title, const juce::String& question)
{
    return showMessageWithButtons (title, question, PanelButtons::okAndCancel);
}

int showClearMessageBox (const juce::String& title, const juce::String& message)
{
    CclearMessageBox panel (message);
    return runComponentInDialog (panel, title, { 360, 220 });
}

int showMessageComponentDialog (const MessageText& text)
{
    CMessageComponent panel (text);
    return runComponentInDialog (panel, text.title, { 360, 200 });
}

int showMsgComponentDialog (const MessageText& text)
{
    MsgComponent panel (text);
    CQZCommonDialog dialog (text.title, &panel);
    return dialog.runModal();
}

int showResizableMsgDialog (const MessageText& text)
{
    CResizableMsgComponent panel (text);
    return runComponentInDialog (panel, text.title, { 360, 236 });
}

void showLargeMsgDialog (const juce::String& message, const juce::String& okText)
{
    MsgComponent panel ({ .message = message, .okText = okText, .icon = MessageIcon::success });
    runComponentInDialog (panel, "提示"_s, { 500, 360 });
}

void showPrompt (const juce::String& message)
{
    PromptComp panel (message);
    runComponentInDialog (panel, "提示"_s, { 420, 260 });
}

void showOkTip (const juce::String& message) { showMsgComponentDialog ({ .message = message, .icon = MessageIcon::success }); }
void showWarningTip (const juce::String& message) { showMsgComponentDialog ({ .message = message, .icon = MessageIcon::warning }); }
void showRedWarningTip (const juce::String& message) { showMsgComponentDialog ({ .message = message, .icon = MessageIcon::fail }); }
