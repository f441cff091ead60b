#include "login_support.h"

#include <dvex/lifecycle.h>

#include "Login/LoginDialog.h"
#include "Login/LoginPage.h"
#include "QZ_Common/Activities.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/TradeCalendar.h"
#include "QZ_Common/UserChange.h"
#include "constants/Product.h"
#include "web/Notices.h"

using namespace login_test;

namespace
{
using platform::fileInRunFolder;

class Login : public testing::Test
{
public:
    static void SetUpTestSuite()
    {
        for (const auto* bus : { "DBUS_SESSION_BUS_ADDRESS", "XDG_RUNTIME_DIR" })
            ::unsetenv (bus);                            // no secret store, least of all the developer's own
        fileInRunFolder ("dvex.ini").replaceWithText ("[net]\ndelay=1-3\n[ctl]\non=1\n");
        juce::File (juce::String (DATA_FOLDER) + "/system").copyDirectoryTo (fileInRunFolder ("system"));
        dvx_init ("");
        CUserMgr::getInstance();
    }

    static void TearDownTestSuite()
    {
        QZEvent_Mgr::deleteInstance();
        Function_Mgr::deleteInstance();
        TradeCalendar_Mgr::deleteInstance();
        CustomMgr::deleteInstance();
        CUserMgr::deleteInstance();
        dvx_fini();
    }

protected:
    Login() { openPage ({}); }

    void openPage (const LoginRequest& request)
    {
        succeeded = 0;
        page = std::make_unique<LoginPage> (request);
    }

    void openCodeForm()
    {
        auto* tabs = find<CTabBarComponent> (*page, [] (auto&) { return true; });
        ASSERT_NE (tabs, nullptr);
        tabs->setCurrentIndex (1);
    }

    bool waitForLogin() { return waitUntil ([this] { return succeeded > 0; }, serverTime); }

    // What was sent to a phone: a "code" among the "messages", or the digits of a "picture" among the "pictures".
    static juce::String waitForCode (const juce::String& phone, const char* list = "messages", const char* key = "code")
    {
        juce::String code;
        EXPECT_TRUE (waitUntil ([&]
        {
            for (const auto& message : readElements (parseJson (control ("codes")), list))
                if (readText (message, "phone") == phone)
                    code = readText (message, key);
            return code.isNotEmpty();
        }, serverTime)) << phone;
        return code;
    }

    // Presses the button beside the code and reads the text message.
    static juce::String getCode (juce::Component& form, const juce::String& phone)
    {
        press (form, "获取验证码"_s);
        return waitForCode (phone);
    }

    static juce::String getNewcomersCode()
    {
        for (const auto& offer : readElements (parseJson (control ("codes")), "wechat"))
            if (readText (offer, "user") == "somebody new")
                return readText (offer, "wxcode");
        ADD_FAILURE() << "WeChat has nobody new";
        return {};
    }

    static UserRecord currentUser()
    {
        const auto* user = CUserMgr::getInstance()->getCurrentUser();
        return user != nullptr ? *user : UserRecord();
    }

    std::unique_ptr<LoginPage> page;
    int succeeded = 0;
    const CallbackHandle signIns = subscribeToSignIns ([this] (bool) { ++succeeded; });
};
}

TEST_F (Login, WhatIsMissingIsToldBesideItsField)
{
    struct Case { const char* name; const char* password; juce::String problem; };
    const Case cases[] { { "", "", "请输入用户名或手机号"_s }, { "demo16", "", "请输入密码"_s } };
    for (const auto& [name, password, problem] : cases)
    {
        type (*page, "用户名"_s, name);
        type (*page, "密码"_s, password);
        press (*page, "登 录"_s);
        EXPECT_TRUE (shows (*page, problem)) << problem;
        EXPECT_EQ (find<juce::Button> (*page, [] (juce::Button& button) { return button.getButtonText() == "取消"_s; }), nullptr) << "nothing was sent";
    }
}

TEST_F (Login, WhoComesBackFindsNoFormerErrors)
{
    for (const auto& [link, dialog] : { std::pair ("忘记密码"_s, "找回密码"_s), std::pair ("立即注册"_s, "账号注册"_s) })
    {
        type (*page, "密码"_s, "typed");
        press (*page, "登 录"_s);
        ASSERT_TRUE (shows (*page, "请输入用户名或手机号"_s));
        const InDialog other (dialog, [] (juce::Component& open) { open.exitModalState (dialogCancel); });
        press (*page, link);
        EXPECT_FALSE (shows (*page, "请输入用户名或手机号"_s)) << link;
        EXPECT_EQ (textIn (*page, "密码"_s), link == "忘记密码"_s ? "" : "typed");
    }
}

TEST_F (Login, AWrongPasswordCostsOnlyThePassword)
{
    const auto password = passwordOf ("19900000016");
    type (*page, "用户名"_s, "19900000016");
    type (*page, "密码"_s, "wrong-one");
    press (*page, "登 录"_s);
    ASSERT_TRUE (waitUntil ([&] { return shows (*page, "用户名或密码错误"_s); }, serverTime));
    EXPECT_EQ (textIn (*page, "用户名"_s), "19900000016");
    EXPECT_EQ (textIn (*page, "密码"_s), "");
    EXPECT_EQ (find<juce::Component> (*page, [] (auto& part) { return ! part.isEnabled(); }), nullptr) << "all can be used again";
    press (*page, "登 录"_s);
    EXPECT_TRUE (shows (*page, "请输入密码"_s) && ! shows (*page, "用户名或密码错误"_s)) << "one fault at a time";

    type (*page, "密码"_s, password);
    press (*page, "登 录"_s);
    EXPECT_EQ (succeeded, 0) << "who listens may delete the page, so never from inside";
    ASSERT_TRUE (waitForLogin());
    EXPECT_EQ (currentUser().userName, "demo16");
    EXPECT_EQ (CUserMgr::getInstance()->getUserLevel(), 16);

    openPage ({});
    EXPECT_EQ (textIn (*page, "用户名"_s), "demo16");
    openCodeForm();
    EXPECT_EQ (textIn (*page, "手机号"_s), "19900000016");
    openPage ({ .asAnotherUser = true });
    EXPECT_EQ (textIn (*page, "用户名"_s), "") << "the cursor begins there";
}

struct LoginOwner final : login::Listener { void loginClosed() override {} };

static juce::Component* findLoginDialog()
{
    juce::Component* dialog = nullptr;
    EXPECT_TRUE (waitUntil ([&]
    {
        dialog = juce::TopLevelWindow::getActiveTopLevelWindow();
        return dialog != nullptr && dialog->getName() == juce::String (ProductDisplayName);
    }));
    return dialog;
}

// A password typed into the name's field could be read by everybody.
TEST_F (Login, TheCursorStandsWhereSomethingIsMissing)
{
    UserRecord known;
    known.userName = "demo16";
    LoginOwner owner;
    const auto window = showLoginDialog ({ .user = &known }, owner);
    auto* dialog = findLoginDialog();
    ASSERT_NE (dialog, nullptr);
    EXPECT_EQ (textIn (*dialog, "用户名"_s), "demo16");
    EXPECT_TRUE (waitUntil ([&] { return findField (*dialog, "密码"_s)->getEditor().hasKeyboardFocus (true); }));

    // Who goes on typing elsewhere while the server sends a code isn't led away.
    find<CTabBarComponent> (*dialog, [] (auto&) { return true; })->setCurrentIndex (1);
    type (*dialog, "手机号"_s, "19900000032");
    press (*dialog, "获取验证码"_s);
    EXPECT_TRUE (findField (*dialog, "验证码"_s)->getEditor().hasKeyboardFocus (true));
    findField (*dialog, "手机号"_s)->focus();
    EXPECT_TRUE (waitUntil ([&]
    {
        return find<juce::Button> (*dialog, [] (auto& button) { return button.getButtonText().contains ("秒后"_s); }) != nullptr;
    }, serverTime));
    EXPECT_TRUE (findField (*dialog, "手机号"_s)->getEditor().hasKeyboardFocus (true));
}

TEST_F (Login, WhatWasTypedStaysWhoeverAsksForTheLoginAgain)
{
    LoginOwner owner;
    const auto window = showLoginDialog ({ .source = "主菜单"_s }, owner);
    auto* dialog = findLoginDialog();
    ASSERT_NE (dialog, nullptr);
    EXPECT_TRUE (showRunningLogin (window.get(), { .source = "自选股"_s }));
    EXPECT_FALSE (showRunningLogin (window.get(), { .asAnotherUser = true })) << "nothing would be lost";
    type (*dialog, "用户名"_s, "d");
    EXPECT_TRUE (waitUntil ([&] { return showRunningLogin (window.get(), { .asAnotherUser = true }); }));
}

TEST_F (Login, NobodyIsPromisedWhatTheDesktopCannotKeep)
{
    UserRecord known;
    known.userName = "demo16";
    known.autoLogin = true;
    for (const bool wasPromised : { false, true })
    {
        openPage ({ .user = wasPromised ? &known : nullptr });
        if (! wasPromised)
            press (*page, "自动登录"_s);
        EXPECT_TRUE (waitUntil ([&] { return shows (*page, "系统没有可用的密钥环，无法自动登录"_s); }, serverTime));
        EXPECT_EQ (find<juce::ToggleButton> (*page, [] (auto& box) { return box.getToggleState(); }), nullptr);
    }
}

TEST_F (Login, TheTickBoxTakesReturnAndIsTheSameForACode)
{
    juce::Component* tickBox = find<juce::ToggleButton> (*page, [] (auto&) { return true; });
    ASSERT_NE (tickBox, nullptr);
    type (*page, "用户名"_s, "demo16");
    EXPECT_TRUE (tickBox->keyPressed (juce::KeyPress (juce::KeyPress::returnKey)));
    EXPECT_TRUE (shows (*page, "请输入密码"_s));
    press (*page, "自动登录"_s);
    openCodeForm();
    EXPECT_NE (find<juce::ToggleButton> (*page, [] (auto& box) { return box.getToggleState(); }), nullptr) << "it counts there, too";
}

TEST_F (Login, ACancelledLoginSignsNobodyIn)
{
    const auto before = currentUser().userName;
    control ("next dvex::QZdata_postLogin delay=300");
    type (*page, "用户名"_s, "demo32");
    type (*page, "密码"_s, passwordOf ("19900000032"));
    press (*page, "登 录"_s);
    press (*page, "取消"_s);
    runMessageLoop (600);
    EXPECT_EQ (succeeded, 0);
    EXPECT_EQ (currentUser().userName, before);
    press (*page, "登 录"_s);
    EXPECT_TRUE (waitForLogin()) << "and can be tried again";
}

TEST_F (Login, ACancelledLoginNoLongerWaitsForOpenWindows)
{
    const UserChangeBlocker window;
    const auto waiting = "请先关闭公式窗口"_s;
    openCodeForm();
    press (*page, "游客登录"_s);
    ASSERT_TRUE (waitUntil ([&] { return shows (*page, waiting); }, serverTime));
    press (*page, "取消"_s);
    EXPECT_FALSE (shows (*page, waiting));
}

TEST_F (Login, AnAnswerWithoutAUserSignsNobodyIn)
{
    const auto before = currentUser().userName;
    for (const auto* data : { "{}", R"({"userid":"1","username":"without a token"})" })
    {
        openPage ({});
        fileInRunFolder ("nobody.json").replaceWithText (R"({"code":200,"data":)" + juce::String (data) + "}");
        control ("next dvex::QZdata_postLogin json=" + fileInRunFolder ("nobody.json").getFullPathName());
        type (*page, "用户名"_s, "demo16");
        type (*page, "密码"_s, "any");
        press (*page, "登 录"_s);
        ASSERT_TRUE (waitUntil ([&] { return shows (*page, "服务器返回的用户信息有误，请稍后重试！"_s); }, serverTime)) << data;
        EXPECT_EQ (succeeded, 0);
        EXPECT_EQ (currentUser().userName, before);
    }
}

TEST_F (Login, WithoutAMarketConnectionASecondPressOnlyWaits)
{
    const juce::String phone = "19900000064";
    passwordOf (phone);                                  // waits until the accounts are there
    const auto before = currentUser();
    openCodeForm();
    type (*page, "手机号"_s, phone);
    type (*page, "验证码"_s, getCode (*page, phone));
    control ("drop");
    press (*page, "登 录"_s);
    runMessageLoop (1000);
    EXPECT_EQ (currentUser().userName, before.userName) << "he isn't in before the market is there";
    press (*page, "取消"_s);

    control ("restore");
    press (*page, "登 录"_s);
    ASSERT_TRUE (waitForLogin()) << "the code is good for one request";
    EXPECT_EQ (currentUser().phone, phone);
}

TEST_F (Login, AVisitorNeedsNothing)
{
    press (*page, "游客登录"_s);
    ASSERT_TRUE (waitForLogin());
    EXPECT_TRUE (CUserMgr::getInstance()->isVisitor());
    EXPECT_TRUE (currentUser().userName.startsWith ("visitor_"));

    const auto visitor = currentUser();
    openPage ({ .user = &visitor });
    EXPECT_EQ (textIn (*page, "用户名"_s), "") << "a visitor's name is not for typing";
}

TEST_F (Login, AKeptLoginLeavesWhoTypesAlone)
{
    press (*page, "游客登录"_s);
    ASSERT_TRUE (waitForLogin());
    const auto known = currentUser();
    for (const bool types : { true, false })
    {
        openPage ({});
        if (types)
            type (*page, "用户名"_s, "d");
        runMessageLoop (50);
        page->resumeLogin (known);
        EXPECT_EQ (waitUntil ([this] { return succeeded > 0; }, types ? 500 : serverTime), ! types);
    }
}

TEST_F (Login, ACodeSignsIn)
{
    passwordOf ("19900000008");
    openCodeForm();
    type (*page, "手机号"_s, "1990000");
    press (*page, "获取验证码"_s);
    EXPECT_TRUE (shows (*page, "请输入正确的手机号"_s));

    type (*page, "手机号"_s, "13900000000");             // nobody's
    press (*page, "获取验证码"_s);
    const auto mayAskAgain = [] (juce::Button& button) { return button.getButtonText() == "获取验证码"_s && button.isEnabled(); };
    ASSERT_TRUE (waitUntil ([&] { return find<juce::Button> (*page, mayAskAgain) != nullptr; }, serverTime));
    type (*page, "手机号"_s, "19900000008");

    // The server wants the digits of a picture first. Return behind them asks for the code.
    fileInRunFolder ("picture.json").replaceWithText (R"({"code":410,"msg":"picture"})");
    control ("next dvex::QZdata_post json=" + fileInRunFolder ("picture.json").getFullPathName());
    press (*page, "获取验证码"_s);
    type (*page, "验证码"_s, waitForCode ("19900000008", "pictures", "picture"));
    press (*page, "登 录"_s);
    const auto code = waitForCode ("19900000008");
    EXPECT_TRUE (waitUntil ([&] { return shows (*page, "短信是模拟的：用程序文件夹里的 dvexctl codes 查看"_s); }, serverTime)) << "no phone will ring";
    EXPECT_EQ (find<juce::Button> (*page, mayAskAgain), nullptr);
    type (*page, "手机号"_s, "19900000016");
    EXPECT_TRUE (waitUntil ([&] { return find<juce::Button> (*page, mayAskAgain) != nullptr; }, serverTime)) << "this number has no code yet";
    type (*page, "手机号"_s, "19900000008");
    type (*page, "验证码"_s, code == "111111" ? "222222" : "111111");
    press (*page, "登 录"_s);
    EXPECT_TRUE (waitUntil ([&] { return shows (*page, "验证码错误或已过期"_s); }, serverTime));

    type (*page, "验证码"_s, code);
    press (*page, "登 录"_s);
    ASSERT_TRUE (waitForLogin());
    EXPECT_EQ (currentUser().phone, "19900000008");
}

TEST_F (Login, RegistrationSignsInAndThePasswordCanBeRecovered)
{
    const juce::String phone = "13912345678";
    {
        const InDialog registration ("账号注册"_s, [&] (juce::Component& dialog)
        {
            type (dialog, "手机号"_s, phone);
            type (dialog, "验证码"_s, getCode (dialog, phone));
            type (dialog, "密码"_s, "first-one");
            type (dialog, "再次输入"_s, "first-two");
            press (dialog, "立即注册"_s);
            EXPECT_TRUE (shows (dialog, "两次输入的密码不一致"_s));
            type (dialog, "再次输入"_s, "first-one");
            press (dialog, "立即注册"_s);
            EXPECT_TRUE (shows (dialog, "请先阅读并同意用户协议"_s));
            EXPECT_NE (find<juce::Button> (dialog, [] (auto& button) { return button.getButtonText() == "用户协议"_s; }), nullptr);
            press (dialog, "我已阅读并同意"_s);
            EXPECT_FALSE (shows (dialog, "请先阅读并同意用户协议"_s)) << "he has";
            press (dialog, "立即注册"_s);
        });
        EXPECT_EQ (showRegisterDialog (true), 1);
    }
    ASSERT_TRUE (waitForLogin()) << "the user changes after the dialog that asked for it";
    EXPECT_EQ (currentUser().phone, phone);

    const juce::String known = "19900000128";            // a phone gets one code a minute
    succeeded = 0;
    type (*page, "用户名"_s, known);
    type (*page, "密码"_s, passwordOf (known));
    control ("drop");                                    // he is accepted, but not in
    press (*page, "登 录"_s);
    runMessageLoop (1000);
    press (*page, "取消"_s);
    control ("restore");
    {
        const InDialog recovery ("找回密码"_s, [&] (juce::Component& dialog)
        {
            type (dialog, "手机号"_s, known);
            const auto code = getCode (dialog, known);
            type (dialog, "验证码"_s, code == "111111" ? "222222" : "111111");
            type (dialog, "新密码"_s, "a new one");
            type (dialog, "再次输入"_s, "a new one");
            press (dialog, "确 定"_s);
            auto& editor = findField (dialog, "验证码"_s)->getEditor();
            EXPECT_TRUE (waitUntil ([&] { return shows (dialog, "验证码错误或已过期"_s) && editor.hasKeyboardFocus (true); }, serverTime));
            EXPECT_EQ (editor.getHighlightedText(), editor.getText()) << "the next key begins another code";
            type (dialog, "验证码"_s, code);
            press (dialog, "确 定"_s);
        });
        const InDialog confirmation ("提示"_s, [] (juce::Component& dialog) { dialog.exitModalState (dialogOk); });
        showRecoverPasswordDialog();
    }
    press (*page, "登 录"_s);
    ASSERT_TRUE (waitUntil ([&] { return shows (*page, "用户名或密码错误"_s); }, serverTime)) << "the former password";
    type (*page, "密码"_s, "a new one");
    press (*page, "登 录"_s);
    ASSERT_TRUE (waitForLogin());
    EXPECT_EQ (CUserMgr::getInstance()->getUserLevel(), 128);
    openPage ({});
    EXPECT_EQ (textIn (*page, "用户名"_s), "demo128") << "not who registered before";

    const InDialog change ("修改密码"_s, [&] (juce::Component& dialog)
    {
        type (dialog, "原密码"_s, "a new one");
        type (dialog, "新密码"_s, "a third one");
        type (dialog, "再次输入"_s, "a third one");
        EXPECT_EQ (find<FormField> (dialog, [] (auto& field) { return field.getEditor().getPasswordCharacter() == 0; }), nullptr)
            << "nobody else reads them";
        press (dialog, "确 定"_s);
    });
    const InDialog confirmation ("提示"_s, [] (juce::Component& dialog) { dialog.exitModalState (dialogOk); });
    showChangePasswordDialog ({});

    control ("next dvex::QZdata_post delay=300");
    const InDialog closed ("修改密码"_s, [&] (juce::Component& dialog)
    {
        type (dialog, "原密码"_s, "a third one");
        type (dialog, "新密码"_s, "a fourth one");
        type (dialog, "再次输入"_s, "a fourth one");
        press (dialog, "确 定"_s);
        dialog.exitModalState (dialogClosed);
    });
    showChangePasswordDialog ({});
    EXPECT_TRUE (waitUntil ([] { return MessagePostDialog::getInstance()->isVisible(); }, serverTime)) << "it has changed all the same";
    MessagePostDialog::deleteInstance();
}

TEST_F (Login, WhoBindsHisPhoneStaysHimselfWhenTheAnswerNamesNobody)
{
    const InDialog binding ("绑定手机号"_s, [&] (juce::Component& dialog)
    {
        type (dialog, "手机号"_s, "13987654322");
        type (dialog, "验证码"_s, "123456");
        fileInRunFolder ("nobody.json").replaceWithText (R"({"code":200,"data":{}})");
        control ("next dvex::QZdata_post json=" + fileInRunFolder ("nobody.json").getFullPathName());
        press (dialog, "绑 定"_s);
    });
    page->signInByWeChat (getNewcomersCode());
    ASSERT_TRUE (waitForLogin());
    EXPECT_TRUE (currentUser().isComplete());
}

TEST_F (Login, WeChatsNewcomersMayBindTheirPhone)
{
    const InDialog binding ("绑定手机号"_s, [&] (juce::Component& dialog)
    {
        type (dialog, "手机号"_s, "13987654321");
        type (dialog, "验证码"_s, getCode (dialog, "13987654321"));
        press (dialog, "绑 定"_s);
    });
    page->signInByWeChat (getNewcomersCode());
    ASSERT_TRUE (waitForLogin());
    EXPECT_EQ (currentUser().phone, "13987654321");
    EXPECT_EQ (currentUser().loginType, LoginType::weChat);
}
