// The functions that show a message and wait for the answer.
#include "widgets/AccidentalInputGuard.h"
#include "widgets/MessagePanels.h"

namespace
{
// Keeps the keyboard in the window itself, where keys do nothing, until Tab leads into the content.
class DialogThatOpensByItself final : public CQZCommonDialog
{
public:
    DialogThatOpensByItself (const juce::String& title, juce::Component& newContent) : CQZCommonDialog (title, &newContent), content (newContent)
    {
        setWantsKeyboardFocus (true);
    }

    // This dialog opens by itself, perhaps while the user is typing in another window. So that he doesn't press a
    // button by accident, keys don't reach the dialog's content (its buttons and fields) at first. The Tab key gives
    // the keyboard to the content, but only after a second without any key.
    bool keyPressed (const juce::KeyPress& key) override
    {
        // Each key begins a new second.
        const bool mayStillBeTyping = inputGuard.isBlocking();
        inputGuard.blockForASecond();

        // All other keys do what they do in any dialog.
        const bool leadsIntoContent = key == juce::KeyPress::tabKey && ! isKeyboardInContent();
        if (! leadsIntoContent)
            return CQZCommonDialog::keyPressed (key);

        // A Tab that comes too early does nothing.
        if (! mayStillBeTyping)
            content.grabKeyboardFocus();
        return true;
    }
    bool isKeyboardInContent() const { return ! hasKeyboardFocus (false); }

    // A press alone must not give a button the keyboard: the keys that follow may be meant for another window.
    void mouseDown (const juce::MouseEvent& event) override { CQZCommonDialog::mouseDown (event); grabKeyboardFocus(); }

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

// Shows the content in a dialog and waits for the answer. If no size is given, the dialog is as large as its content needs.
int runComponentInDialog (juce::Component& content, const juce::String& title, juce::Point<int> dialogSize, juce::Component* over)
{
    constexpr int borders = 2, bordersAndTitle = 32;
    const bool isSizeGiven = dialogSize.x > 0;
    if (isSizeGiven && content.getLocalBounds().isEmpty())
        content.setSize (dialogSize.x - borders, dialogSize.y - bordersAndTitle);
    CQZCommonDialog dialog (title, &content);
    if (! isSizeGiven)
        dialogSize = { content.getWidth() + borders, content.getHeight() + bordersAndTitle };
    if (over != nullptr)
        dialog.centreAroundComponent (over, dialogSize.x, dialogSize.y);
    else
        dialog.centreWithSize (dialogSize.x, dialogSize.y);
    return dialog.runModal();
}

// Runs a dialog that the user didn't ask for. Keys and clicks that were meant for another window don't answer it. The caller may arrange its window.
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
    dialog.centreAroundComponent (nullptr, 360, 200);    // over the active window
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

void showPrompt (const juce::String& message) { PromptComp panel (message); runComponentInDialog (panel, "提示"_s, { 420, 260 }); }

void showOkTip (const juce::String& message) { showMsgComponentDialog ({ .message = message, .icon = MessageIcon::success }); }
void showWarningTip (const juce::String& message) { showMsgComponentDialog ({ .message = message, .icon = MessageIcon::warning }); }
void showRedWarningTip (const juce::String& message) { showMsgComponentDialog ({ .message = message, .icon = MessageIcon::fail }); }
