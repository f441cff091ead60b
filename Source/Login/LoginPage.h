// The page on which a user signs in: by password, by a code sent to his phone, through WeChat, or as a visitor.
#pragma once

#include "Login/AccountForm.h"
#include "Login/LoginFlow.h"
#include "shell/framework/MainContent.h"
#include "widgets/TabBars.h"

class LoginPage final : public juce::Component, private TabBarListener
{
public:
    explicit LoginPage (const LoginRequest& request);
    ~LoginPage() override;

    void resumeLogin (const UserRecord& user);           // whose kept login was accepted; nothing once another login has begun
    void signInByWeChat (const juce::String& code);      // which the WeChat page has given
    void cancel();                                       // the user stays who he is
    bool isUserSigningIn() const;                        // by whatever way
    void setShowHomePage (bool showHomePage) { flow.showHomePage = showHomePage; }

    void resized() override;
    void paint (juce::Graphics& g) override;

private:
    class PasswordForm;
    class CodeForm;
    class WeChatForm;

    void tabChanged (const TabEvent& tab) override;
    void setUpTabs();
    void setUpButtons();
    void signIn (const LoginFlow::Request& request);
    void signInAsVisitor();
    void openWeChatPage();
    void showResult (const LoginFlow::Result& result);
    void setBusy (bool busy);
    bool isBusy() const { return cancelButton.isVisible(); }

    LoginFlow flow;
    CTabBarComponent tabs { this };
    std::unique_ptr<PasswordForm> passwordForm;
    std::unique_ptr<CodeForm> codeForm;
    std::unique_ptr<WeChatForm> weChatForm;
    CHvButton registerButton { "立即注册"_s }, visitorButton { "游客登录"_s }, cancelButton { "取消"_s };
    juce::Image picture;
    juce::Font titleFont;
};
