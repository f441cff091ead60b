// The account server from the user's side: sign-in, codes, passwords, rights.
#include <filesystem>
#include <thread>

#include <sys/stat.h>

#include "library_support.h"

using namespace library_test;

class LibraryAccount : public LibraryTest
{
protected:
    static juce::var post (const std::string& request, const std::string& body)
    {
        const auto answer = answerOf ([&] (auto callback)
        {
            dvex::QZdata_postLogin ("https://account.tarnwick.test", 443, "/api/twk/v1/" + request, body, callback);
        });
        EXPECT_EQ (answer.status, Status::data);
        return parsed (answer.text);
    }
    static int codeOf (const juce::var& answer) { return static_cast<int> (answer["code"]); }
    static std::string text (const juce::var& value) { return value.toString().toStdString(); }

    static std::string samplePassword (const std::string& username)
    {
        for (const auto& account : rowsOf (parsed (control ("accounts").output)))
            if (text (account["username"]) == username)
                return text (account["password"]);
        return {};
    }
    static juce::var signIn (const std::string& username, const std::string& device)
    {
        return post ("login", "username=" + username + "&password=" + samplePassword (username) + "&deviceid=" + device);
    }
    static std::string messageCode (const std::string& phone)
    {
        const auto codes = parsed (control ("codes").output);
        for (const auto& code : rowsOf (codes["messages"]))
            if (text (code["phone"]) == phone)
                return text (code["code"]);
        return {};
    }
    static std::string newPhone()                        // each test its own: a phone gets one code a minute
    {
        static int count = 0;
        return "138" + std::to_string (10'000'000 + juce::Random::getSystemRandom().nextInt (80'000'000) + ++count);
    }
    static juce::var registered (const std::string& phone, const std::string& password)
    {
        EXPECT_EQ (static_cast<int> (post ("reg_send_code", "phone=" + phone)["data"]["wait"]), 60);
        return post ("register", "phone=" + phone + "&password=" + password + "&code=" + messageCode (phone) + "&deviceid=d1");
    }
};

TEST_F (LibraryAccount, SampleAccountsSignInByNameAndPhone)
{
    const auto byName = signIn ("demo16", "first");
    EXPECT_EQ (codeOf (byName), 200);
    EXPECT_EQ (static_cast<int> (byName["data"]["level"]), 16);
    EXPECT_EQ (text (byName["data"]["phone"]), "19900000016");
    EXPECT_FALSE (text (byName["data"]["service"]).empty());
    EXPECT_EQ (codeOf (post ("login", "username=19900000016&password=" + samplePassword ("demo16"))), 200);
    EXPECT_EQ (static_cast<int> (signIn ("demo1040", "first")["data"]["level"]), 1040);
    EXPECT_EQ (codeOf (post ("login", "username=demo16&password=wrong1")), 401);
    EXPECT_EQ (codeOf (post ("login", "username=demo16")), 400);
    EXPECT_EQ (codeOf (post ("unknown", "")), 404);

    for (const char* file : { "market/accounts/samples.txt", "market/accounts/accounts.json" })
    {
        struct stat info {};
        ASSERT_EQ (stat (file, &info), 0);
        EXPECT_EQ (info.st_mode & 0777, 0600u) << file;
    }
    std::ifstream accounts ("market/accounts/accounts.json");
    const std::string content (std::istreambuf_iterator<char> (accounts), {});
    EXPECT_THAT (content, testing::Not (testing::HasSubstr (samplePassword ("demo16"))));
    EXPECT_THAT (content, testing::Not (testing::HasSubstr (text (byName["data"]["token"]))));

    control ("clock 2031-01-02 10:30:00");
    EXPECT_EQ (text (signIn ("demo16", "first")["data"]["duotou_endtime"]), "2032-12-31") << "his service hasn't ended";
}

TEST_F (LibraryAccount, AVisitorKeepsHisName)
{
    const auto first = post ("no_login", "deviceid=abc")["data"], again = post ("no_login", "deviceid=abc")["data"];
    EXPECT_EQ (text (first["username"]), text (again["username"]));
    EXPECT_EQ (static_cast<int> (first["level"]), 1);
    EXPECT_NE (text (first["username"]), text (post ("no_login", "deviceid=abd")["data"]["username"]));
}

TEST_F (LibraryAccount, RegistrationRecoveryAndChangeOfPassword)
{
    const auto phone = newPhone();
    EXPECT_EQ (codeOf (post ("sms", "type=login&phone=" + phone)), 404);
    const auto user = registered (phone, "first+pass%26")["data"];           // form-encoded: "first pass&"
    const auto token = text (user["token"]);
    ASSERT_FALSE (token.empty());
    EXPECT_EQ (codeOf (post ("reg_send_code", "phone=" + phone)), 409);
    EXPECT_EQ (codeOf (post ("sms", "type=forget&phone=" + phone)), 429) << "one code a minute";
    EXPECT_EQ (codeOf (post ("forget_pass", "password=another&code=000000&phone=" + phone)), 410);

    EXPECT_EQ (codeOf (post ("edit_pass", "token=" + token + "&old_password=wrong&password=second")), 401);
    const auto renewed = text (post ("get_power", "token=" + token)["data"]["token"]);
    EXPECT_EQ (codeOf (post ("edit_pass", "token=" + token + "&old_password=first+pass%26&password=second")), 200);
    EXPECT_EQ (codeOf (post ("login", "password=first+pass%26&username=" + phone)), 401);
    for (const auto& own : { token, renewed })
        EXPECT_EQ (codeOf (post ("login_info", "token=" + own)), 200) << "the device that changed it stays signed in";
    EXPECT_EQ (codeOf (post ("login", "password=second&deviceid=d1&username=" + phone)), 200);
}

TEST_F (LibraryAccount, TokensAreRenewedAndEnd)
{
    const auto user = signIn ("demo8", "one")["data"];
    const auto token = text (user["token"]), record = text (user["login_detail"]["detail"]);
    EXPECT_FALSE (record.empty());
    const auto renewed = post ("get_power", "token=" + token)["data"];
    EXPECT_EQ (static_cast<int> (renewed["level"]), 8);
    EXPECT_NE (text (renewed["token"]), token);
    EXPECT_EQ (codeOf (post ("login_info", "token=" + token)), 200) << "requests on their way still count";

    dvx_fini();
    SetUp();
    EXPECT_EQ (text (post ("login_info", "token=" + text (renewed["token"]))["data"]["login_detail"]["detail"]), record)
        << "of when the user signed in";
    EXPECT_EQ (codeOf (post ("get_power", "token=" + text (renewed["token"]))), 200) << "a token survives a restart";
    EXPECT_EQ (codeOf (post ("logout", "token=" + text (renewed["token"]))), 200);
    EXPECT_EQ (codeOf (post ("login_info", "token=" + text (renewed["token"]))), 401);
}

TEST_F (LibraryAccount, AnotherDeviceEndsTheSession)
{
    const auto user = signIn ("demo32", "here")["data"];
    const auto userid = text (user["userid"]);
    const Received<Answer> notices;
    sso::subscribe (userid, "here", into (notices));
    signIn ("demo32", "there");
    ASSERT_TRUE (notices.waitFor (1));
    const auto notice = parsed (notices.items()[0].text);
    EXPECT_EQ (static_cast<int> (notice["code"]), 1103);
    EXPECT_EQ (text (notice["data"]["nodePath"]), "/sso/" + userid);
    EXPECT_EQ (codeOf (post ("get_power", "token=" + text (user["token"]))), 401);
    sso::unsubscribe (userid, "here");
}

TEST_F (LibraryAccount, WeChatNewcomersBindAPhone)
{
    const auto findNewcomer = []
    {
        std::string found;
        const auto codes = parsed (control ("codes").output);
        for (const auto& code : rowsOf (codes["wechat"]))
            if (text (code["user"]) == "somebody new")
                found += text (code["wxcode"]);
        return found;
    };
    const auto newcomer = findNewcomer();
    EXPECT_EQ (findNewcomer(), newcomer) << "who asks again finds nobody else";
    const auto user = post ("wx_login", "wxcode=" + newcomer)["data"];
    EXPECT_TRUE (static_cast<bool> (user["isNew"]));
    EXPECT_EQ (codeOf (post ("wx_login", "wxcode=" + newcomer)), 410) << "a code counts once";

    const auto phone = newPhone();
    post ("sms", "type=bind&phone=" + phone);
    const auto bound = post ("bind_phone", "token=" + text (user["token"]) + "&phone=" + phone + "&code=" + messageCode (phone))["data"];
    EXPECT_EQ (text (bound["phone"]), phone);
    EXPECT_EQ (text (bound["userid"]), text (user["userid"]));
}

TEST_F (LibraryAccount, ThePictureCheck)
{
    const auto picture = answerOf ([] (auto callback)
    {
        dvex::QZdata_get ("https://account.tarnwick.test", 443, "/captcha?phone=19900000064", callback);
    });
    const auto image = juce::ImageFileFormat::loadFrom (picture.text.data(), picture.text.size());
    ASSERT_TRUE (image.isValid());
    EXPECT_GT (image.getWidth(), 80);

    const auto shown = text (parsed (control ("codes").output)["pictures"][0]["picture"]);
    const auto send = [] (const std::string& value)
    {
        return codeOf (post ("send_ms", R"({"phone":"19900000064","type":"login","catid":"70","picture":")" + value + "\"}"));
    };
    EXPECT_EQ (send ("x" + shown), 410);
    EXPECT_EQ (send (shown), 410) << "a wrong text needs a new picture";
    answerOf ([] (auto callback) { dvex::QZdata_get ("https://account.tarnwick.test", 443, "/captcha?phone=19900000064", callback); });
    EXPECT_EQ (send (text (parsed (control ("codes").output)["pictures"][0]["picture"])), 200);
    EXPECT_EQ (codeOf (post ("loginByCode", "phone=19900000064&code=" + messageCode ("19900000064"))), 200);
}

TEST_F (LibraryAccount, RightsFollowLevelAndChanges)
{
    const auto user = signIn ("demo64", "here")["data"];
    const auto token = text (user["token"]), userid = text (user["userid"]);
    const auto right = [&] (const std::string& code, const std::string& whose)
    {
        const auto answer = parsed (answerOf ([&] (auto callback) { dvex::QZdata_getPermission (whose, "here", callback); }).text);
        for (const auto& function : rowsOf (answer["data"]))
            if (text (function["code"]) == code)
                return std::string (function["disabled"] ? "listed" : static_cast<int> (function["pfrom"]) == 2 ? "gifted" : "usable");
        return std::string ("none");
    };
    EXPECT_EQ (right ("10116", token), "usable");
    EXPECT_EQ (right ("10124", token), "listed");
    EXPECT_EQ (right ("10116", ""), "listed") << "a visitor";
    EXPECT_EQ (codeOf (parsed (answerOf ([&] (auto callback) { dvex::QZdata_getPermission ("wrong", "here", callback); }).text)), 401);

    const Received<bool> connected;
    WaitForConnected (userid, [connected] (bool is) { connected.add (is); }, 20, 1, false);
    ASSERT_TRUE (connected.waitFor (1));
    const Received<Answer> changes;
    yhqx::subscribe (userid, into (changes));
    ASSERT_EQ (control ("right 10116=none 10124=gifted").exitCode, 0);
    ASSERT_TRUE (changes.waitFor (1));
    EXPECT_EQ (right ("10116", token), "none");
    EXPECT_EQ (right ("10124", token), "gifted");
    EXPECT_EQ (control ("right 10116=perhaps").exitCode, 1);

    ASSERT_EQ (control ("user 19900000064 level=4").exitCode, 0);
    ASSERT_TRUE (changes.waitFor (2));
    EXPECT_EQ (text (parsed (changes.items()[1].text)["data"]["nodeContent"]), "4");
    control ("user 19900000064 level=64");
    control ("right 10116=usable 10124=listed");
    yhqx::unsubscribe (userid);
}

TEST_F (LibraryAccount, AnAgreementWaitsUntilItsPageSignsIt)
{
    const auto token = text (signIn ("demo16", "first")["data"]["token"]);
    const auto waits = [&]
    {
        return static_cast<bool> (parsed (answerOf ([&] (auto callback)
        {
            dvex::QZdata_hasAgreement (token, "demo16", "19900000016", callback);
        }).text)["message"]["is_sign"]);
    };
    const auto page = [] (const std::string& fields)
    {
        return static_cast<bool> (parsed (answerOf ([&] (auto callback)
        {
            dvex::QZdata_get ("https://web.tarnwick.test", 443, "/figures/agreement?" + fields, callback);
        }).text)["waits"]);
    };
    EXPECT_TRUE (page ("sign=&token=" + token));
    EXPECT_FALSE (page ("sign=1&token=nobody"));
    EXPECT_TRUE (waits());
    EXPECT_FALSE (page ("sign=1&token=" + token));
    EXPECT_FALSE (waits());
}

TEST_F (LibraryAccount, AnnouncementsOnTheUsersSharesAreUnreadUntilHeHasSeenThem)
{
    const auto token = text (signIn ("demo16", "first")["data"]["token"]);
    const auto unread = [&]
    {
        const auto info = post ("login_info", "token=" + token)["data"];
        return static_cast<int> (info["unRead_notice"]) + static_cast<int> (info["unRead_message"]);
    };
    EXPECT_GT (unread(), 10);
    answerOf ([&] (auto callback) { dvex::QZdata_get ("https://web.tarnwick.test", 443, "/figures/unread?count=1&token=" + token, callback); });
    EXPECT_EQ (unread(), 1);
    ASSERT_EQ (control ("clock 2024-06-28 20:00:00").exitCode, 0);
    EXPECT_GT (unread(), 1);
    answerOf ([] (auto callback) { zxg::remove ("10016", "自选股", callback); });
    EXPECT_EQ (unread(), 0);
    EXPECT_EQ (static_cast<int> (signIn ("demo16", "second")["data"]["unRead_notice"]), 0);
}

// Half a file, one whose content is of another type somewhere, and a folder, which nobody can read as a file.
TEST_F (LibraryAccount, UnreadableFilesAreSetAside)
{
    const auto useAll = []
    {
        EXPECT_EQ (codeOf (signIn ("demo2", "here")), 200);
        answerOf ([] (auto callback) { zxg::get ("10016", callback); });
        answerOf ([] (auto callback) { yjsd::get ("10016", callback); });
        v1::QZdata_putRecentBrowseInfo ({ {} });
    };
    const std::pair<const char*, const char*> files[] {
        { "market/accounts/accounts.json", R"({"lastUserId":7,"accounts":[{"userid":["7"]}]})" },
        { "market/accounts/watchlists.json", R"({"7":[{"name":"a","codes":"SH600000"}],"8":"SH600000"})" },
        { "market/accounts/combinations.json", R"({"7":[{"key":"1","customName":"a","isST":"no"}]})" },
        { "market/remembered.json", R"({"recent":[],"groups":{"7":[{"name":"a","codes":[["SH600000"]]}]}})" } };
    for (const auto& [file, wrong] : files)
        for (const std::string content : { "{\"accounts\":[{\"userid\":", wrong, "" })
        {
            useAll();
            dvx_fini();
            const auto kept = std::string (file) + ".bad";
            std::filesystem::remove_all (kept);
            std::filesystem::remove_all (file);
            if (content.empty())
                std::filesystem::create_directory (file);
            else
                std::ofstream (file) << content;
            SetUp();
            useAll();
            dvx_fini();
            EXPECT_TRUE (std::filesystem::is_regular_file (file)) << file << " is made anew";
            EXPECT_EQ (std::filesystem::is_directory (kept), content.empty()) << file;
            if (std::ifstream in (kept); ! content.empty())
            {
                EXPECT_EQ (std::string (std::istreambuf_iterator<char> (in), {}), content) << file;
            }
            SetUp();
        }
}

// Whoever is sent a text with a damaged letter refuses all of it, and nobody could sign in.
TEST_F (LibraryAccount, ADamagedLetterCostsNothingElse)
{
    const char* const file = "market/accounts/accounts.json";
    signIn ("demo2", "here");
    dvx_fini();
    std::ifstream in (file);
    std::string content (std::istreambuf_iterator<char> (in), {});
    content.replace (content.find ("体验用户2\""), 2, "\xe4=");
    std::ofstream (file) << content;
    SetUp();
    EXPECT_EQ (text (signIn ("demo2", "here")["data"]["nickName"]), "\ufffd=\ufffd验用户2");
}

// When the accounts are lost, the lists and combinations are still there: a new user with an old number would get them.
TEST_F (LibraryAccount, NobodyGetsTheNumberOfAnother)
{
    const auto first = registered (newPhone(), "secret1")["data"];
    dvx_fini();
    std::filesystem::remove ("market/accounts/accounts.json");
    std::this_thread::sleep_for (std::chrono::seconds (1));
    SetUp();
    const auto second = registered (newPhone(), "secret1")["data"], third = registered (newPhone(), "secret1")["data"];
    EXPECT_TRUE (text (first["userid"]) != text (second["userid"]) && text (second["userid"]) != text (third["userid"]));
    EXPECT_NE (text (first["username"]), text (second["username"]));
}

// Both users wait for the accounts, which are made at the first start.
TEST_F (LibraryAccount, OfTwoUsersTheLaterOneIsPresent)
{
    for (int i = 0; i < 6; ++i)
    {
        dvx_fini();
        std::filesystem::remove ("market/accounts/accounts.json");
        SetUp();
        const Received<bool> connected;
        for (const auto* user : { "10002", "10004" })
        {
            WaitForConnected (user, [connected] (bool is) { connected.add (is); }, 20, 1, false);
            std::this_thread::sleep_for (milliseconds (10));
        }
        ASSERT_TRUE (connected.waitFor (2));
        EXPECT_EQ (text (parsed (control ("status").output)["user"]), "10004");
    }
}

TEST_F (LibraryAccount, TheCalendarComesAtOnce)
{
    const Received<Answer> calendars;
    calendar::subscribe (into (calendars));
    ASSERT_TRUE (calendars.waitFor (1));
    const auto days = parsed (text (parsed (calendars.items()[0].text)["data"]["nodeContent"]));
    ASSERT_GT (days.size(), 2400);
    for (int i = 0; i < days.size(); ++i)
        ASSERT_EQ (static_cast<juce::int64> (days[i]) % 86400, 4 * 3600) << "noon in Beijing";
    EXPECT_TRUE (days.getArray()->contains (juce::var (juce::int64 { 1715313600 })));       // 10 May 2024

    control ("clock 2025-01-01 00:00:00");
    ASSERT_TRUE (calendars.waitFor (2)) << "a new year has new days";
    EXPECT_TRUE (parsed (text (parsed (calendars.items()[1].text)["data"]["nodeContent"]))
                     .getArray()->contains (juce::var (juce::int64 { 1767153600 })));
    calendar::unsubscribe();
}
