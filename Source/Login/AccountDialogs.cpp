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
    // The form by which somebody registers. He types his phone number, the code that he gets there, and a password
    // twice. showHomePage: whether the program shows its first page after that.
    explicit RegisterForm (bool showHomePage) : AccountForm ("立即注册"_s), loginFlow (showHomePage)
    {
        addFields ({ &phone, &code, &password, &repeated });

        // If the server refuses the form, the cursor goes to the field that is wrong.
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
    // Adds the last row of the form in which a new user registers: a box by which he accepts the terms of use, a link
    // to these terms, and a link to the login, for somebody who has an account already.
    void addConsentAndLinks()
    {
        // An error may have asked the user to tick this box. A click on the box removes the error.
        consentBox.onClick = [this] { showError ({}); };

        // While the box has the keyboard, Return sends the form, as it does in the text fields.
        consentBox.onReturnKey = [this] { button.onClick(); };

        // "#addr#" stands for the address of the web server.
        makeLink (termsLink);
        termsLink.onClick = [] { WebDialog::getInstance()->showUrl ("#addr#/agreement?style=white", BaseAddress::none, "用户协议"_s); };

        // This closes the form. Its result `wantsLogin` tells whoever has opened the form to show the login.
        makeLink (loginLink);
        loginLink.onClick = [this] { endDialog (*this, wantsLogin); };

        lastRow.addAndMakeVisible (consentBox);
        lastRow.addAndMakeVisible (termsLink);
        lastRow.addAndMakeVisible (loginLink);
        constexpr int height = 30;
        addRow (lastRow, height);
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
    // Sends what the user has typed into this form, for instance a new password, to the account server.
    void send (int request, const RequestFields& content)
    {
        // The form is locked until the answer comes.
        setBusy (true);

        // bindRequest only adds a phone number to an account. All other requests of such forms set a new password.
        const bool changesPassword = request != bindRequest;
        sendAccountRequest (request, content, [form = SafePointer (this), changesPassword] (const AccountAnswer& answer)
        {
            // The user may have closed the form meanwhile. Then a notice still confirms his new password.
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
    // The form by which a new user adds his phone number to his account. He also types the code that he gets there.
    explicit BindForm (const UserRecord& newUser) : RequestForm ("绑 定"_s), user (newUser)
    {
        // By this link, he closes the form without a number.
        makeLink (skip);
        skip.onClick = [this] { endDialog (*this, dialogCancel); };
        lastRow.addAndMakeVisible (skip);
        addFields ({ &phone, &code });

        // If the server refuses the form, the cursor goes to the field that is wrong.
        wrongFieldForError = { { takenPhone, &phone }, { wrongCode, &code } };

        constexpr int heightOfLastRow = 24;
        addRow (lastRow, heightOfLastRow);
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

    // The server has accepted the phone number of a new user. If the number belongs to an older account, the server
    // answers with that account, and the user goes on with it.
    void requestSucceeded (const juce::var& accountData) override
    {
        auto account = readUserRecord (accountData, user.loginType);

        // The server doesn't know whether the user wants to be signed in automatically.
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

// Lets somebody register, which also signs him in. With showHomePage, the program then goes to its home page. The
// result is dialogOk if he has registered, or wantsLogin if he has an account already.
int showRegisterDialog (bool showHomePage)
{
    RegisterForm form (showHomePage);
    const int result = runForm (form, "账号注册"_s, 600, 460);

    // An open formula window may hold unsaved work of the former user. The program changes to the new user only when it
    // is closed, so he is asked to close it.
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
