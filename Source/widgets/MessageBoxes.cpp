// The functions that show a message and wait for the answer.
#include "widgets/AccidentalInputGuard.h"
#include "widgets/MessagePanels.h"

namespace
{
// The window has the keyboard itself. Tab leads into its content once nobody types any more.
class UnaskedDialog final : public CQZCommonDialog
{
public:
    UnaskedDialog (const juce::String& title, juce::Component& newContent) : CQZCommonDialog (title, &newContent), content (newContent)
    {
        setWantsKeyboardFocus (true);
    }

    bool keyPressed (const juce::KeyPress& key) override
    {
        const bool isMeantForThisWindow = inputGuard.isInputMeant();
        inputGuard.restartWait();
        if (! hasKeyboardFocus (false) || key != juce::KeyPress::tabKey)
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

int runComponentInDialog (juce::Component& content, const juce::String& title, juce::Point<int> windowSize, juce::Component* over)
{
    if (content.getLocalBounds().isEmpty())              // the toolkit wants a size before there is a window
        content.setSize (windowSize.x - 2, windowSize.y - 32);
    CQZCommonDialog dialog (title, &content);
    if (windowSize.isOrigin())
        windowSize = { content.getWidth() + 2, content.getHeight() + 32 };
    if (over != nullptr)
        dialog.centreAroundComponent (over, windowSize.x, windowSize.y);
    else
        dialog.centreWithSize (windowSize.x, windowSize.y);
    return dialog.runModal();
}

int runDialogThatOpensByItself (juce::Component& content, const juce::String& title, const std::function<void (CQZCommonDialog&)>& arrange)
{
    UnaskedDialog dialog (title, content);
    if (arrange != nullptr)
        arrange (dialog);
    return dialog.runModal();
}

static int showMessageWithButtons (const juce::String& title, const juce::String& message, PanelButtons buttons)
{
    CQZMessageBox panel (message, buttons);
    CQZCommonDialog dialog (title, &panel);
    dialog.centreAroundComponent (nullptr, 360, 200);    // null: around the active window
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
