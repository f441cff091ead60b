#include "Login/LoginPage.h"

#include "Login/LoginDialog.h"
#include "QZ_Common/SecretStore.h"
#include "QZ_Common/UserChange.h"
#include "constants/Product.h"
#include "web/WebWindows.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"
#include "widgets/Toggles.h"

namespace
{
constexpr int pageWidth = 600, pageHeight = 460, pictureWidth = 220, pagePicture = 71, tabMargin = 10;
constexpr int passwordRequest = 10001, visitorRequest = 10002, codeRequest = 10003, weChatRequest = 10004;

// Only a desktop with a secret store keeps somebody signed in. Where there is none, nobody is promised it.
class AutoLogin final : public CToggleButton
{
public:
    // Once it is ticked, the desktop is asked for its secret store.
    AutoLogin() : CToggleButton ("自动登录"_s)
    {
        onClick = [this]
        {
            if (! getToggleState())
                return;
            findSecretStore ([self = SafePointer (this)] (bool isFound)
            {
                if (self != nullptr && ! isFound)
                    self->untickAndSayWhy();
            });
        };
    }

    void restore (bool wasTicked) { setToggleState (wasTicked, juce::sendNotificationSync); }         // asks the desktop again, like a click
    void tickTogetherWith (AutoLogin& other) { getToggleStateValue().referTo (other.getToggleStateValue()); }

private:
    void untickAndSayWhy()
    {
        setToggleState (false, juce::dontSendNotification);
        if (auto* form = findParentComponentOfClass<AccountForm>())
            form->showError ("系统没有可用的密钥环，无法自动登录"_s);
    }
};
}

class LoginPage::PasswordForm final : public AccountForm
{
public:
    // Makes the form in which the user types his name and password. The name of the last user is filled in.
    PasswordForm (LoginPage& loginPage, const UserRecord* lastUser) : AccountForm ("登 录"_s), page (loginPage)
    {
        if (lastUser != nullptr && lastUser->loginType != LoginType::visitor)
            fillIn (*lastUser);
        addFields ({ &name, &password });
        autoLogin.onReturnKey = button.onClick;
        makeLink (forgottenPassword);
        forgottenPassword.onClick = [this]
        {
            password.setText ({});
            prepareForTyping();
            showRecoverPasswordDialog();
        };
        lineBelowFields.addAndMakeVisible (autoLogin);
        lineBelowFields.addAndMakeVisible (forgottenPassword);
        addRow (lineBelowFields, 30);
    }

    void resized() override
    {
        AccountForm::resized();
        constexpr int autoLoginWidth = 120;
        autoLogin.setBounds (lineBelowFields.getLocalBounds().withWidth (autoLoginWidth));
        placeLinkAtRight (forgottenPassword, lineBelowFields);
    }

    void submit() override
    {
        const bool isFilledIn = require (name.getText().isNotEmpty(), name, "请输入用户名或手机号"_s)
                             && require (password.getPassword().isNotEmpty(), password, "请输入密码"_s);
        if (isFilledIn)
            page.signIn ({ .requestId = passwordRequest, .fields = { { "username", name.getText() }, { "password", password.getPassword() } },
                           .type = LoginType::password, .autoLogin = autoLogin.getToggleState() });
    }

    // Tells the user why he couldn't sign in with his name and password. If the server has refused them, he has to type
    // the password again.
    void showRefusal (int reason, const juce::String& message) override
    {
        AccountForm::showRefusal (reason, message);

        // Without an answer from the server, the password may be right, and stays.
        constexpr int serverNotReached = 0;
        if (reason == serverNotReached)
            return;
        password.setText ({});

        // If the server doesn't know the name, which can be a phone number, the cursor goes there first.
        const bool isNameUnknown = reason == unknownPhone;
        auto& fieldToRetype = isNameUnknown ? name : password;
        fieldToRetype.focus();
    }

private:
    friend CodeForm;

    void fillIn (const UserRecord& user)
    {
        name.setText (user.userName.isNotEmpty() ? user.userName : user.phone);
        autoLogin.restore (user.autoLogin);
    }

    LoginPage& page;
    FormField name { "用户名/手机号"_s }, password { "密码"_s, true };
    juce::Component lineBelowFields;
    AutoLogin autoLogin;
    CHvButton forgottenPassword { "忘记密码"_s };
};

class LoginPage::CodeForm final : public AccountForm
{
public:
    // Makes the form in which the user types his phone number and the code that is sent to it.
    CodeForm (LoginPage& loginPage, const UserRecord* lastUser) : AccountForm ("登 录"_s), page (loginPage)
    {
        if (lastUser != nullptr)
            phone.setText (lastUser->phone);
        addFields ({ &phone, &code });
        wrongFieldForError = { { unknownPhone, &phone }, { wrongCode, &code } };
        autoLogin.tickTogetherWith (page.passwordForm->autoLogin);
        autoLogin.onReturnKey = [this] { button.onClick(); };
        constexpr int height = 30;
        addRow (autoLogin, height);
    }

    void submit() override
    {
        if (checkPhone (phone) && checkCode (code))
            page.signIn ({ .requestId = codeRequest, .fields = { { "phone", phone.getText() }, { "code", code.getText() } },
                           .type = LoginType::code, .autoLogin = autoLogin.getToggleState() });
    }

private:
    LoginPage& page;
    FormField phone { "手机号"_s };
    CodeField code { phone, CodeField::Purpose::login };
    AutoLogin autoLogin;
};

// The user shows who he is on a page of its own.
class LoginPage::WeChatForm final : public AccountForm
{
public:
    explicit WeChatForm (LoginPage& loginPage) : AccountForm ("打开微信登录"_s), page (loginPage) {}

    void submit() override { page.openWeChatPage(); }

private:
    LoginPage& page;
};

// Returns the user whose name and phone number stand in the login page when it opens. Null: its fields are empty.
static const UserRecord* findUserToShow (const LoginRequest& request)
{
    // Whoever opens the login page can say which user it is for, or that it is for somebody new.
    if (request.user != nullptr)
        return request.user;
    if (request.asAnotherUser)
        return nullptr;

    // Usually, the page is for the user who signed in last. He is the first in the list.
    const auto& users = CUserMgr::getInstance()->getUsers();
    return users.empty() ? nullptr : &users.front();
}

// Makes the page on which the user signs in: by his password, by a code that is sent to his phone, or through WeChat.
// He can also go on as a visitor, without an account.
LoginPage::LoginPage (const LoginRequest& request)
    // `flow` carries out the login. Afterwards, it opens the home page if the request wants that.
    : flow (request.showHomePage), picture (findPicture (pagePicture)), titleFont (makeYaHeiFont (24.0f, juce::Font::bold))
{
    // There is a form for each way to sign in. If the program knows the user, his name or phone number is filled in.
    const auto* user = findUserToShow (request);
    passwordForm = std::make_unique<PasswordForm> (*this, user);
    codeForm = std::make_unique<CodeForm> (*this, user);
    weChatForm = std::make_unique<WeChatForm> (*this);

    // Components with a number get the keyboard first. So the cursor begins in the form, not at the tabs above it.
    for (auto* form : std::initializer_list<juce::Component*> { passwordForm.get(), codeForm.get(), weChatForm.get() })
        form->setExplicitFocusOrder (1);

    // The form for the password is open. The tabs lead to the other two.
    setUpTabs();
    setUpButtons();
    addAndMakeVisible (*passwordForm);
    addChildComponent (*codeForm);
    addChildComponent (*weChatForm);
    setSize (pageWidth, pageHeight);

    // The request can ask to sign the user in at once. This is possible if he was a visitor, who needs no password.
    const bool wasVisitor = user != nullptr && user->loginType == LoginType::visitor;
    if (request.directLogin && wasVisitor)
        signInAsVisitor();
}

// A tab for each way to sign in. They are white in both skins, as the whole page is.
void LoginPage::setUpTabs()
{
    for (const int background : { skin::tabBar::background, skin::tabBar::tab, skin::tabBar::tabHover, skin::tabBar::tabOn })
        tabs.setColour (background, juce::Colours::white);
    tabs.setColour (skin::tabBar::text, juce::Colour (0xff666666));
    for (const int text : { skin::tabBar::textHover, skin::tabBar::textOn })
        tabs.setColour (text, juce::Colour (0xff2289e7));
    tabs.setTabs ({ { .id = "password", .text = "密码登录"_s }, { .id = "code", .text = "验证码登录"_s }, { .id = "weChat", .text = "微信登录"_s } });
    for (auto* tab : tabs.getChildren())
    {
        tab->setWantsKeyboardFocus (true);
        tab->setMouseClickGrabsKeyboardFocus (false);    // the cursor stays in its field
        tab->setColour (skin::button::disabledFill, juce::Colours::white);
    }
    addAndMakeVisible (tabs);
}

// Below the forms, the user can register or go on as a visitor. While the servers are asked, there is a button to cancel the login instead.
void LoginPage::setUpButtons()
{
    for (auto* button : { &registerButton, &visitorButton, &cancelButton })
        makeLink (*button);
    registerButton.onClick = [this]
    {
        passwordForm->prepareForTyping();                // The forms show no old errors when the user comes back.
        codeForm->prepareForTyping();
        showRegisterDialog (flow.showHomePage);
    };
    visitorButton.onClick = [this] { signInAsVisitor(); };
    cancelButton.onClick = [this] { cancel(); };
    addAndMakeVisible (registerButton);
    addAndMakeVisible (visitorButton);
    addChildComponent (cancelButton);
}

LoginPage::~LoginPage() = default;

void LoginPage::tabChanged (const TabEvent& tab)
{
    const bool isClickBesideTabs = tab.id.isEmpty();
    if (isClickBesideTabs)
        return;
    passwordForm->setVisible (tab.id == "password");
    codeForm->setVisible (tab.id == "code");
    weChatForm->setVisible (tab.id == "weChat");
    if (tab.id == "weChat")
        openWeChatPage();
}

// While the servers are asked, the user can only cancel. The page takes the keyboard, so that Tab leads to the cancel button.
void LoginPage::setBusy (bool busy)
{
    const bool hadKeyboard = hasKeyboardFocus (true);
    passwordForm->setBusy (busy);
    codeForm->setBusy (busy);
    weChatForm->setBusy (busy);
    registerButton.setEnabled (! busy);
    visitorButton.setEnabled (! busy);
    tabs.setEnabled (! busy);
    cancelButton.setVisible (busy);
    setWantsKeyboardFocus (busy);
    if (busy && hadKeyboard)
        grabKeyboardFocus();
}

void LoginPage::cancel() { flow.cancel(); setBusy (false); }

void LoginPage::signIn (const LoginFlow::Request& request)
{
    setBusy (true);
    flow.signIn (request, [this] (const LoginFlow::Result& result) { showResult (result); });
}

void LoginPage::signInAsVisitor()
{
    const auto& users = CUserMgr::getInstance()->getUsers();
    const auto lastUseOfProgram = users.empty() ? juce::String() : users.front().lastExitTime;           // The list begins with the latest user.
    signIn ({ .requestId = visitorRequest, .fields = { { "last_time", lastUseOfProgram } }, .type = LoginType::visitor });
}

void LoginPage::signInByWeChat (const juce::String& code)
{
    signIn ({ .requestId = weChatRequest, .fields = { { "wxcode", code } }, .type = LoginType::weChat });
}

void LoginPage::openWeChatPage()
{
    auto& dialog = *WebDialog::getInstance();
    dialog.open ("#addr#/wechat?style=white", { .width = 600, .height = 540, .title = "微信登录"_s });
    dialog.onWeChatLogin = [self = SafePointer (this)] (bool success, const juce::String& code)
    {
        if (self != nullptr && success)
            self->signInByWeChat (code);
    };
}

// True: the user has typed something, the servers are asked, or a dialog is open that belongs to this page, for instance to register.
bool LoginPage::isUserSigningIn() const
{
    const bool isInAnotherDialog = isShowing() && isCurrentlyBlockedByAnotherModalComponent();
    return isInAnotherDialog || isBusy() || passwordForm->isTyped() || codeForm->isTyped() || weChatForm->isVisible();
}

// Signs in somebody whose login was kept from last time, unless he has begun to sign in himself.
void LoginPage::resumeLogin (const UserRecord& user)
{
    if (isUserSigningIn())
        return;
    setBusy (true);
    flow.connectAs (user, [this] (const LoginFlow::Result& result) { showResult (result); });
}

// An attempt to sign in is over. If it has failed, the login page says why. Otherwise, the program closes this page by
// itself, but the user first has to close the window in which he edits formulas, as he might lose his work there.
void LoginPage::showResult (const LoginFlow::Result& result)
{
    // One of the three forms is always visible.
    AccountForm* const forms[] { passwordForm.get(), codeForm.get(), weChatForm.get() };
    auto* openForm = *std::ranges::find_if (forms, &AccountForm::isVisible);
    const bool isFormulaWindowOpen = UserChangeBlocker::isActive();
    if (! result.ok)
    {
        setBusy (false);
        openForm->showRefusal (result.code, result.message);
    }
    else if (isFormulaWindowOpen)
        openForm->showError ("请先关闭公式窗口"_s);
}

void LoginPage::resized()
{
    auto area = getLocalBounds().withTrimmedLeft (pictureWidth).reduced (30, 0);
    area.removeFromTop (70);
    tabs.setBounds (area.removeFromTop (30).expanded (tabMargin, 0));
    area.removeFromTop (24);
    const auto bottom = area.removeFromBottom (60).removeFromTop (30).expanded (linkMargin, 0);
    registerButton.setBounds (bottom.withWidth (registerButton.getWidth()));
    visitorButton.setBounds (bottom.withLeft (bottom.getRight() - visitorButton.getWidth()));
    cancelButton.setBounds (bottom.withSizeKeepingCentre (cancelButton.getWidth(), bottom.getHeight()));
    passwordForm->setBounds (area);
    codeForm->setBounds (area);
    weChatForm->setBounds (area);
}

// Paints the page. White behind the picture would shine through at its edges.
void LoginPage::paint (juce::Graphics& g)
{
    g.setColour (juce::Colours::white);
    g.fillRect (getLocalBounds().withTrimmedLeft (pictureWidth));
    {
        const juce::Graphics::ScopedSaveState clipped (g);
        const auto area = getLocalBounds().removeFromLeft (pictureWidth);
        g.reduceClipRegion (area);
        g.drawImage (picture, area.toFloat(), juce::RectanglePlacement::fillDestination);
    }
    g.setColour (juce::Colour (0xff333333));
    g.setFont (titleFont);
    drawText (g, "欢迎使用"_s + juce::String (ProductDisplayName),
              getLocalBounds().withTrimmedLeft (pictureWidth + 30).removeFromTop (64), juce::Justification::centredLeft);
}
