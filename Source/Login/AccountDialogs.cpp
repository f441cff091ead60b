// Registration and passwords.
#include "Login/AccountForm.h"
#include "Login/LoginDialog.h"
#include "Login/LoginFlow.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "shell/framework/PageCommands.h"
#include "web/Notices.h"
#include "web/WebWindows.h"
#include "widgets/Dialogs.h"
#include "widgets/Toggles.h"

namespace
{
constexpr int registerRequest = 10013, recoverRequest = 10014, bindRequest = 10018, changeRequest = 10022;
constexpr int wantsLogin = 2;
const auto textForChangedPassword = "密码修改成功，请重新登录"_s;

// The dialogs show their form in the middle of a white page.
class FormPage final : public juce::Component
{
public:
    FormPage (AccountForm& accountForm, int width, int height) : form (accountForm)
    {
        addAndMakeVisible (form);
        setSize (width, height);
    }
    void paint (juce::Graphics& g) override { g.fillAll (juce::Colours::white); }
    void resized() override
    {
        const auto area = getLocalBounds().withTrimmedTop (36);
        form.setBounds (area.withSizeKeepingCentre (380, area.getHeight()));
    }

private:
    AccountForm& form;
};

class RegisterForm final : public AccountForm
{
public:
    explicit RegisterForm (bool showHomePage) : AccountForm ("立即注册"_s), loginFlow (showHomePage)
    {
        addFields ({ &phone, &code, &password, &repeated });
        wrongFieldForError = { { takenPhone, &phone }, { wrongCode, &code }, { unsuitablePassword, &password } };
        addConsentAndLinks();
    }

    void resized() override
    {
        AccountForm::resized();
        placeLinkAtRight (loginLink, lastRow);
        consentBox.setBounds (lastRow.getLocalBounds().withWidth (consentWidth));
        termsLink.setBounds (lastRow.getLocalBounds().withX (consentWidth - linkMargin).withWidth (termsLink.getWidth()));
    }

private:
    // Adds the box by which the user accepts the terms of use, a link to these terms, and a link to the login.
    void addConsentAndLinks()
    {
        consentBox.onClick = [this] { showError ({}); }; // An error may have asked the user to tick this box.
        consentBox.onReturnKey = [this] { button.onClick(); };
        makeLink (termsLink);
        termsLink.onClick = [] { WebDialog::getInstance()->showUrl ("#addr#/agreement?style=white", BaseAddress::none, "用户协议"_s); };
        makeLink (loginLink);
        loginLink.onClick = [this] { endDialog (*this, wantsLogin); };
        lastRow.addAndMakeVisible (consentBox);
        lastRow.addAndMakeVisible (termsLink);
        lastRow.addAndMakeVisible (loginLink);
        addRow (lastRow, 30);
    }

    void submit() override
    {
        if (! checkPhone (phone) || ! checkCode (code) || ! checkNewPassword (password, repeated))
            return;
        if (! consentBox.getToggleState())
            return showError ("请先阅读并同意用户协议"_s);
        setBusy (true);                                  // until the server has registered the user and signed him in
        const RequestFields content { { "phone", phone.getText() }, { "code", code.getText() }, { "password", password.getPassword() } };
        loginFlow.signIn ({ .requestId = registerRequest, .fields = content, .type = LoginType::password }, [this] (const LoginFlow::Result& result)
        {
            setBusy (false);
            if (result.ok)
                endDialog (*this, dialogOk);
            else
                showRefusal (result.code, result.message);
        });
    }

    LoginFlow loginFlow;
    FormField phone { "手机号"_s };
    CodeField code { phone, CodeField::Purpose::registration };
    FormField password { "密码（6到20个字符）"_s, true }, repeated { "再次输入密码"_s, true };
    juce::Component lastRow;
    static constexpr int consentWidth = 124;
    CToggleButton consentBox { "我已阅读并同意"_s };
    CHvButton termsLink { "用户协议"_s }, loginLink { "已有账号，去登录"_s };
};

// A form that sends one request and closes when it was done.
class RequestForm : public AccountForm
{
public:
    using AccountForm::AccountForm;

protected:
    // Sends what the user has typed. If he closes the form before the answer comes, a notice confirms his new password.
    void send (int request, const RequestFields& content)
    {
        setBusy (true);
        const bool changesPassword = request != bindRequest;
        sendAccountRequest (request, content, [form = SafePointer (this), changesPassword] (const AccountAnswer& answer)
        {
            if (form != nullptr)
                form->answered (answer);
            else if (answer.ok && changesPassword)
                MessagePostDialog::getInstance()->showMessage ("提示"_s, buildNoticeHtml ("密码已修改"_s, textForChangedPassword, {}));
        });
    }

private:
    virtual void requestSucceeded (const juce::var&) {}

    void answered (const AccountAnswer& answer)
    {
        setBusy (false);
        if (! answer.ok)
            return showRefusal (answer.code, answer.message);
        requestSucceeded (answer.data);
        endDialog (*this, dialogOk);
    }
};

class RecoverForm final : public RequestForm
{
public:
    RecoverForm() : RequestForm ("确 定"_s)
    {
        addFields ({ &phone, &code, &password, &repeated });
        wrongFieldForError = { { unknownPhone, &phone }, { wrongCode, &code }, { unsuitablePassword, &password } };
    }

private:
    void submit() override
    {
        if (checkPhone (phone) && checkCode (code) && checkNewPassword (password, repeated))
            send (recoverRequest, { { "phone", phone.getText() }, { "code", code.getText() }, { "password", password.getPassword() } });
    }

    FormField phone { "手机号"_s };
    CodeField code { phone, CodeField::Purpose::recover };
    FormField password { "新密码（6到20个字符）"_s, true }, repeated { "再次输入新密码"_s, true };
};

class ChangeForm final : public RequestForm
{
public:
    ChangeForm() : RequestForm ("确 定"_s)
    {
        addFields ({ &old, &password, &repeated });
        wrongFieldForError = { { wrongPassword, &old }, { unsuitablePassword, &password } };
    }

private:
    void submit() override
    {
        if (require (old.getPassword().isNotEmpty(), old, "请输入原密码"_s) && checkNewPassword (password, repeated))
            send (changeRequest, { { "token", CUserMgr::getInstance()->getToken() },
                                   { "old_password", old.getPassword() }, { "password", password.getPassword() } });
    }

    FormField old { "原密码"_s, true }, password { "新密码（6到20个字符）"_s, true }, repeated { "再次输入新密码"_s, true };
};

// Who signed in through WeChat for the first time has no phone yet. The phone may belong to an account, which he then uses.
class BindForm final : public RequestForm
{
public:
    // A form for the phone number of a new user, who may skip it.
    explicit BindForm (const UserRecord& newUser) : RequestForm ("绑 定"_s), user (newUser)
    {
        makeLink (skip);
        skip.onClick = [this] { endDialog (*this, dialogCancel); };
        lastRow.addAndMakeVisible (skip);
        addFields ({ &phone, &code });
        wrongFieldForError = { { takenPhone, &phone }, { wrongCode, &code } };
        addRow (lastRow, 24);
    }

    const UserRecord& getUser() const { return user; }

    void resized() override
    {
        AccountForm::resized();
        placeLinkAtRight (skip, lastRow);
    }

private:
    void submit() override
    {
        if (checkPhone (phone) && checkCode (code))
            send (bindRequest, { { "token", user.token }, { "phone", phone.getText() }, { "code", code.getText() } });
    }

    // The server has accepted the phone number. If it answers with a complete account, the user goes on with this account.
    void requestSucceeded (const juce::var& accountData) override
    {
        auto account = readUserRecord (accountData, user.loginType);
        account.autoLogin = user.autoLogin;
        if (account.isComplete())
            user = account;
    }

    UserRecord user;
    FormField phone { "手机号"_s };
    CodeField code { phone, CodeField::Purpose::bind };
    juce::Component lastRow;
    CHvButton skip { "跳过"_s };
};

// Shows the form in a dialog over the window in use. The result is that of the button that ended it.
int runForm (AccountForm& form, const juce::String& title, int width, int height)
{
    FormPage page (form, width, height);
    return runComponentInDialog (page, title, {}, juce::TopLevelWindow::getActiveTopLevelWindow());
}
}

// Lets the user register. The program can't change to the new user while a formula window is open, so he is told to close it.
int showRegisterDialog (bool showHomePage)
{
    RegisterForm form (showHomePage);
    const int result = runForm (form, "账号注册"_s, 600, 460);
    const bool isFormulaWindowOpen = UserChangeBlocker::isActive();
    if (result == dialogOk && isFormulaWindowOpen)
        showWarningTip ("请先关闭公式窗口"_s);
    return result;
}

void showRecoverPasswordDialog()
{
    RecoverForm form;
    if (runForm (form, "找回密码"_s, 460, 360) == dialogOk)
        showOkTip (textForChangedPassword);
}

// Asks a new user from WeChat for his phone number. If the number belongs to another account, the user of that account is returned.
UserRecord showBindPhoneDialog (const UserRecord& user)
{
    BindForm form (user);
    runForm (form, "绑定手机号"_s, 460, 260);
    return form.getUser();
}

// Lets the user change his password, and then sign in with the new one. A visitor uses the program without an account,
// and so without a password: he is asked to sign in. `source` tells the usage records who has opened the dialog.
void showChangePasswordDialog (const juce::String& source)
{
    if (CUserMgr::getInstance()->isVisitor())
        return requestLoginDialog (source);
    ChangeForm form;
    const bool isPasswordChanged = runForm (form, "修改密码"_s, 460, 300) == dialogOk;
    if (! isPasswordChanged)
        return;
    showOkTip (textForChangedPassword);
    requestLoginDialog (source);
}
