// The questions and forms around remote help and demonstrations. All of them are white in both skins.
#pragma once

#include "widgets/Dialogs.h"
#include "widgets/Placeholders.h"

struct RemotePrompt { int pictureId = 0; juce::String title {}, content {}, declineText {}, acceptText {}; };

// A large picture, a text and two buttons: to decline and to accept.
class RemoteAssist : public juce::Component
{
public:
    explicit RemoteAssist (const RemotePrompt& prompt);

    void paint (juce::Graphics& g) override;
    void resized() override;

protected:
    struct Measures { int contentWidth, buttonWidth, bothButtonsWidth; };
    void measurePicture();
    void layOut (const Measures& measures);

    bool isTextCentred = false;

private:
    const juce::String title, content;
    const juce::Image picture, logo;
    const juce::Font contentFont, titleFont;
    juce::Rectangle<int> pictureArea, contentArea;
    GradientHvButton accept;
    CHvButton decline;
    juce::ImageButton close;
};

class RemoteDisplayApply final : public RemoteAssist
{
public:
    using RemoteAssist::RemoteAssist;
    void resized() override;
};

// The form of somebody who can't sign in.
class RemoteAssist_Apply final : public juce::Component, private juce::Timer
{
public:
    RemoteAssist_Apply (const juce::String& number, std::function<bool()> maySendNumber);

    juce::String getPhoneNumber() const { return phone.getText().trim(); }

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    void confirm();
    void timerCallback() override { ok.setEnabled (maySend()); }                 // a help may begin or end meanwhile

    const std::function<bool()> maySend;
    GradientHvButton ok { "确 定"_s };
    juce::ImageComponent picture;
    juce::ImageButton close;
    CCustomTextEditor phone;
    TipComponent tip;
};

bool askRemoteOperationConsent();
bool showRemoteDemoInvitation();                         // true: enter
bool confirmRemoteAssistDisconnect (juce::Component& asker);
bool confirmLeaveRemoteDemo (juce::Component& asker);
void showInvalidPhoneNotice();
bool showRemoteAssistMessage (const juce::String& content, const juce::String& okText, const juce::String& cancelText = {},
                              juce::Component* asker = nullptr);
void closeQuestionOf (const juce::Component& asker);     // answers no, as the asker's question is void
juce::String askForPhoneNumber (std::function<bool()> maySendNumber);            // shows the form; empty: the user changed his mind

// The small window of a running help. It stays above all others and answers at any moment.
std::shared_ptr<juce::Component> showRemoteAssistSuspension (std::function<void()> onEnd);
