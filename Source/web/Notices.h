// Notices of the message centre, which slide in at the lower right corner of the screen.
#pragma once

#include "QZ_Common/DataFeed.h"
#include "QZ_Common/LibraryQuestion.h"
#include "web/WebWindows.h"

// The window. A new notice takes the place of the one on show.
class MessagePostDialog final : public WebWindow, private juce::ChangeListener
{
public:
    ~MessagePostDialog() override;

    void showMessage (const juce::String& title, const juce::String& html, bool closesWhenUserLeaves = false);
    void takeBack (const juce::String& html) { if (html == shownHtml) closeWindow(); }

    void closeWindow() override;
    void mouseEnter (const juce::MouseEvent& event) override;
    void toMessageCenter() override;
    int getDesktopWindowStyleFlags() const override;
    void activeWindowStatusChanged() override;

    JUCE_DECLARE_SINGLETON (MessagePostDialog, true)

private:
    MessagePostDialog();
    void requestArrived (const juce::String& text) override;
    void changeListenerCallback (juce::ChangeBroadcaster*) override;
    void bringIntoView();
    void slideTo (int top);
    void closeAtOnce() { WebWindow::closeWindow(); }     // without sliding out

    bool isSlidingOut = false;
    juce::String shownHtml;
    CallbackHandle userChangeCallback;                   // of a notice that is meant for the current user alone
};

// The notices of the current user.
class PushedNotices
{
public:
    void subscribeForCurrentUser();                      // again after a change of user or level
    void stop();                                         // the user goes; what is on its way for him is void
    void show (const juce::var& notice);                 // {"id", "type", "title", "content"}
    void checkAgreement();                               // whether there is an agreement to sign; a failure waits for the next time

    std::function<void()> onUnread;                      // the user has a message to read
    std::function<void()> onNotice;                      // a notice slides in: time for its sound

private:
    void slideIn (const juce::String& caption, const juce::String& html);
    void readAgreement (const juce::var& answer);
    void remindOfAgreement();

    LibraryQuestion agreementQuestion { [this] (const juce::var& answer) { readAgreement (answer); } };
    std::unique_ptr<JsonFeed> feed;
};

int messageCentreType (int level);                       // as the server numbers readers: 0 visitor, 1 registered, 2 trial, or the paid edition
juce::String buildNoticeHtml (const juce::String& title, const juce::String& content, const juce::String& script);   // escapes texts from outside
