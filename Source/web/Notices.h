// Notices of the message centre, which slide in at the lower right corner of the screen.
#pragma once

#include "QZ_Common/DataFeed.h"
#include "web/WebWindows.h"

// The window. A new notice takes the place of the one on show.
class MessagePostDialog final : public WebWindow, private juce::ChangeListener
{
public:
    ~MessagePostDialog() override;

    void showMessage (const juce::String& title, const juce::String& html);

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
    void slideTo (int top);

    bool leaving = false;
};

// The notices of the current user.
class PushedNotices
{
public:
    void follow();                                       // also after a change of user or level
    void stop() { feed = nullptr; }
    void show (const juce::var& notice);                 // {"id", "type", "title", "content"}
    void checkAgreement();                               // whether there is one to sign

    std::function<void()> onUnread;                      // the user has a message to read
    std::function<void()> onNotice;                      // one slides in: it rings

private:
    std::unique_ptr<DataFeed<std::string, std::string>> feed;

    JUCE_DECLARE_WEAK_REFERENCEABLE (PushedNotices)
};

int messageCentreType (int level);
juce::String buildNoticeHtml (const juce::String& title, const juce::String& content, const juce::String& script);   // texts from outside
