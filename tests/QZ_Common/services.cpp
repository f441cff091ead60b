// The services against the market data library's own account server, driven from outside by dvexctl.
#include <gtest/gtest.h>

#include <sys/stat.h>

#include <dvex/lifecycle.h>

#include "QZ_Common/AccountRequests.h"
#include "QZ_Common/Activities.h"
#include "QZ_Common/Analytics.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Files.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/MarketingData.h"
#include "QZ_Common/Network.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/TradeCalendar.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "tests/support/Exchange.h"
#include "tests/support/MessageLoop.h"

namespace
{
using platform::fileInRunFolder;

AccountAnswer ask (int id, const RequestFields& fields)
{
    const auto answers = std::make_shared<std::vector<AccountAnswer>>();
    sendAccountRequest (id, fields, [answers] (const AccountAnswer& answer) { answers->push_back (answer); });
    EXPECT_TRUE (answers->empty()) << "answered inside the call";
    EXPECT_TRUE (waitUntil ([&] { return ! answers->empty(); }));
    return answers->empty() ? AccountAnswer() : answers->front();
}

class Services : public testing::Test
{
public:
    static void SetUpTestSuite()
    {
        fileInRunFolder ("dvex.ini").replaceWithText ("[net]\ndelay=1-3\n[ctl]\non=1\n");
        fileInRunFolder ("system").createDirectory();
        const auto servers = juce::File (juce::String (DATA_FOLDER) + "/system/servers.ini").loadFileAsString();
        fileInRunFolder ("system/servers.ini").replaceWithText (servers.replace ("analytics=", "analytics=127.0.0.1"));
        dvx_init ("");
        users();
    }

    static void TearDownTestSuite()
    {
        QZBuriedMgr::deleteInstance();
        QZEvent_Mgr::deleteInstance();
        Function_Mgr::deleteInstance();
        TradeCalendar_Mgr::deleteInstance();
        CustomMgr::deleteInstance();
        CUserMgr::deleteInstance();
        EXPECT_EQ (CUserMgr::getInstance(), nullptr) << "nothing comes back after the end";
        EXPECT_EQ (userFolder(), fileInRunFolder ("UserCustom"));
        dvx_fini();
    }

    // The account of a level, with the password that the server made for it.
    static UserRecord logIn (int level)
    {
        const auto phone = juce::String (19900000000 + level);
        const auto answer = ask (10001, { { "username", phone }, { "password", passwordOf (phone) } });
        EXPECT_TRUE (answer.ok) << answer.message;
        return readUserRecord (answer.data, LoginType::password);
    }

    static Function_Mgr& rights() { return *Function_Mgr::getInstance(); }
    static CUserMgr& users() { return *CUserMgr::getInstance(); }
};
}

TEST_F (Services, EveryRequestIsAnsweredOnce)
{
    EXPECT_FALSE (ask (10012, {}).ok) << "a number without an address";
    const auto refused = ask (10001, { { "username", "19900000016" }, { "password", "wrong" } });
    EXPECT_FALSE (refused.ok);
    EXPECT_EQ (refused.code, 401);
    EXPECT_TRUE (refused.message.isNotEmpty());

    control ("next dvex::QZdata_postLogin fail");
    const auto failed = ask (10001, {});
    EXPECT_EQ (failed.code, 0);
    EXPECT_EQ (failed.message, "网络异常，请稍后重试！"_s);
}

TEST_F (Services, EachUserFindsHisOwnSettingsAndRights)
{
    const auto first = logIn (16), second = logIn (128);
    changeUser (first);
    const auto firstFolder = userFolder();
    CustomMgr::getInstance()->setValue ("audioId", 2);

    juce::File leftFolder;
    const auto callback = subscribeToUserChange (UserChangeStep::userLeaves, [&] { leftFolder = userFolder(); });
    EXPECT_TRUE (waitUntil ([&] { return rights().checkPermission ("10110") == FunctionRight::usable; }));
    EXPECT_EQ (rights().checkPermission ("10122"), FunctionRight::notUsable);
    EXPECT_EQ (rights().checkPermission ("1"), FunctionRight::notListed);
    EXPECT_EQ (rights().checkPermission ("qzp_min"), FunctionRight::usable);

    changeUser (second);
    EXPECT_EQ (leftFolder, firstFolder);
    EXPECT_EQ (rights().checkPermission ("10110"), FunctionRight::notListed) << "the former user's rights are gone at once";
    EXPECT_TRUE (CustomMgr::getInstance()->getValue ("audioId").isVoid());
    CustomMgr::getInstance()->setValue ("audioId", 1);
    EXPECT_TRUE (waitUntil ([&] { return rights().checkPermission ("10122") == FunctionRight::usable; }));

    leftFolder = juce::File();
    changeUser (second);
    EXPECT_EQ (leftFolder, juce::File()) << "the same user again";
    changeUser (first);
    EXPECT_EQ ((int) CustomMgr::getInstance()->getValue ("audioId"), 2);
    changeToVisitor();
    EXPECT_EQ (users().getCurrentUser()->nickName, "游客"_s) << "the title bar has a button of that name";
}

TEST_F (Services, RightsAndLevelFollowTheServer)
{
    changeUser (logIn (64));
    bool connected = false;
    connectMarketForCurrentUser ([&] (bool answer) { connected = answer; });
    ASSERT_TRUE (waitUntil ([&] { return connected; }));
    ASSERT_TRUE (waitUntil ([&] { return rights().checkPermission ("10116") == FunctionRight::usable; }));

    control ("right 10116=none");
    EXPECT_TRUE (waitUntil ([&] { return rights().checkPermission ("10116") == FunctionRight::notListed; }));

    std::vector<std::pair<int, int>> changes;
    const int callback = users().addCallback ([&] (int oldLevel, int newLevel) { changes.emplace_back (oldLevel, newLevel); });
    control ("user 19900000064 level=128");
    EXPECT_TRUE (waitUntil ([&] { return ! changes.empty(); }));
    EXPECT_EQ (changes, (std::vector<std::pair<int, int>> { { 64, 128 } }));
    users().removeCallback (callback);

    const auto token = users().getToken();
    control ("drop");
    runMessageLoop (50);
    Renewal::runAllScheduled();                          // so it tries at once
    runMessageLoop (100);
    EXPECT_EQ (users().getToken(), token) << "a new one can't be used yet";
    control ("user 19900000064 level=64");
    control ("restore");
    Renewal::runAllScheduled();
    EXPECT_TRUE (waitUntil ([] { return users().getUserLevel() == 64; })) << "what changed meanwhile";

    // Nothing vanishes from the menus because an answer failed.
    const auto before = rights().getFunctions().size();
    for (auto* fate : { "fail", "garbage", "empty" })
    {
        control (juce::String ("next dvex::QZdata_getPermission ") + fate);
        rights().requestPermission();
        runMessageLoop (100);
        EXPECT_EQ (rights().getFunctions().size(), before) << fate;
    }

    // A new user has no former rights to keep: they are asked for again.
    fileInRunFolder ("refusal.json").replaceWithText (R"({"code":401,"msg":"登录已失效"})"_s);
    for (auto* fate : { "fail", "empty", "json=refusal.json" })
    {
        control (juce::String ("next dvex::QZdata_getPermission ") + fate);
        rights().reloadRights();
        EXPECT_TRUE (waitUntil ([&] { return rights().getFunctions().size() == before; })) << fate;
    }
}

TEST_F (Services, TheUserListHoldsNoSecretsAndAtMostTenUsers)
{
    for (int i = 1; i <= 12; ++i)
    {
        UserRecord user;
        user.userName = "user" + juce::String (i);
        user.token = "secret-token";
        user.loginType = LoginType::password;
        user.autoLogin = i == 12;
        users().signIn (user);
    }
    users().saveLastExitTime();

    const auto file = fileInRunFolder ("UserCustom/set.xml");
    EXPECT_FALSE (file.loadFileAsString().contains ("secret-token"));
    struct stat status {};
    stat (file.getFullPathName().toRawUTF8(), &status);
    EXPECT_EQ (status.st_mode & 0777, 0600u);

    const CUserMgr next;
    ASSERT_EQ (next.getUsers().size(), 10u);
    EXPECT_EQ (next.getUsers().front().userName, "user12");
    EXPECT_TRUE (next.getUsers().front().autoLogin && next.getUsers().front().lastExitTime.isNotEmpty());
    EXPECT_EQ (next.getLoginState(), LoginState::nobody);
}

TEST_F (Services, AUserListOfNothingButBracketsIsSetAside)
{
    const auto file = fileInRunFolder ("UserCustom/set.xml"), kept = fileInRunFolder ("UserCustom/set.xml.bad");
    file.create();
    file.replaceWithText (juce::String::repeatedString ("<a>", 100000));
    EXPECT_TRUE (CUserMgr().getUsers().empty());
    EXPECT_TRUE (kept.existsAsFile() && ! file.exists());
}

TEST_F (Services, WhoSignsInOnAFullDiskIsWrittenOnceThereIsSpace)
{
    const auto file = fileInRunFolder ("UserCustom/set.xml"), block = fileInRunFolder ("UserCustom/set.xml.tmp");
    block.getChildFile ("x").create();
    UserRecord user;
    user.userName = "latecomer";
    user.loginType = LoginType::password;
    users().signIn (user);
    EXPECT_FALSE (file.loadFileAsString().contains ("latecomer"));
    block.deleteRecursively();
    EXPECT_TRUE (waitUntil ([&] { return file.loadFileAsString().contains ("latecomer"); }));
}

TEST_F (Services, AUserNameNeverLeavesItsFolder)
{
    const std::pair<const char*, const char*> cases[] = { { "../x", "UserCustom/.._x" }, { "..", "UserCustom" },
                                                          { "", "UserCustom" }, { "a\\b", "UserCustom/a_b" } };
    for (auto& [name, folder] : cases)
    {
        UserRecord user;
        user.userName = name;
        user.loginType = LoginType::visitor;
        users().signIn (user);
        EXPECT_EQ (userFolder(), fileInRunFolder (folder)) << name;
    }
}

TEST_F (Services, TheCalendarCountsBeijingDays)
{
    auto& calendar = *TradeCalendar_Mgr::getInstance();
    calendar.subscribe();
    constexpr int64_t friday = 1704412800 + 8 * 3600;                // 2024-01-05 16:00 in Beijing
    ASSERT_TRUE (waitUntil ([&] { return ! calendar.getTradingDays (friday, friday).empty(); }));

    EXPECT_EQ (calendar.getTradingDays (friday, friday + 3 * 86400).size(), 2u) << "Friday and Monday";
}

TEST_F (Services, ActivitiesTellTheirChanges)
{
    auto& activities = *QZEvent_Mgr::getInstance();
    control ("next tkhd::get empty");
    activities.reload();
    ASSERT_TRUE (waitUntil ([&] { return activities.getEventId (1024).isNotEmpty(); }));
    const auto id = activities.getEventId (1024);
    const int newState = activities.getEventState (id) == 3 ? 2 : 3;

    std::vector<int> states;
    const int callback = activities.addCallback ([&] (const juce::String&, int state) { states.push_back (state); });
    const auto push = juce::JSON::escapeString (R"({"eventId":")" + id + R"(","status":)" + juce::String (newState) + "}");
    fileInRunFolder ("push.json").replaceWithText (R"({"code":1101,"data":{"success":true,"nodePath":"/activity","nodeContent":")" + push + "\"}}");
    control ("push tkhd @push.json");
    control ("push tkhd @push.json");
    EXPECT_TRUE (waitUntil ([&] { return activities.getEventState (id) == newState; }));
    runMessageLoop (50);
    EXPECT_EQ (states, std::vector<int> { newState }) << "once a change";
    activities.removeCallback (callback);
}

TEST_F (Services, OnlyTheLatestMarketingAnswerCounts)
{
    struct Counter final : CMarketingDataBase::Listener
    {
        void dataArrived() override { ++arrived; }
        int arrived = 0;
    } counter;

    auto data = std::make_unique<CMarketingDataNews>();
    data->listener = &counter;
    control ("next yxhd::QZdata_getDaoHang fail");
    data->request();
    runMessageLoop (50);
    EXPECT_EQ (counter.arrived, 0);
    Renewal::runAllScheduled();                          // a failure is repeated
    data->request();
    EXPECT_TRUE (waitUntil ([&] { return counter.arrived > 0; }));
    runMessageLoop (50);
    EXPECT_EQ (counter.arrived, 1);
    EXPECT_TRUE (data->getResult().isObject());

    data->request();
    data.reset();                                                    // the late answer finds nobody
    runMessageLoop (50);
    EXPECT_EQ (counter.arrived, 1);
}

TEST_F (Services, OpenPagesFormAStackAndWaitInAFile)
{
    const auto file = fileInRunFolder ("UserCustom/qz.temp");
    file.deleteFile();
    auto& records = *QZBuriedMgr::getInstance();
    records.enterPage ("");
    records.enterPage ("K线浏览"_s);
    records.enterPage ("K线浏览"_s);
    records.enterPage ("分时冲关"_s);
    records.setStockInfo ({ "SH600000", "浦发银行"_s });
    records.updatePage ("K线浏览"_s, R"({"from":"list"})");
    records.closePage ("nowhere");
    records.closePage ("K线浏览"_s);
    records.endAllVisits();
    records.writeRecordText ("no json");
    records.writeRecordText (R"({"x":")" + juce::String::repeatedString ("x", 20000) + "\"}");

    finishBackgroundWriting();
    juce::StringArray lines;
    file.readLines (lines);
    lines.removeEmptyStrings();
    ASSERT_EQ (lines.size(), 2);
    const auto first = parseJson (lines[0]), second = parseJson (lines[1]);
    EXPECT_EQ (readText (first, "page") + readText (first, "from") + readText (first, "code"), "K线浏览listSH600000"_s);
    EXPECT_EQ (readText (second, "page"), "分时冲关"_s);
    EXPECT_GE (readInt64 (second, "end"), readInt64 (second, "start"));
}

TEST_F (Services, EventsBelongToWhoIsSignedIn)
{
    const auto queue = fileInRunFolder ("UserCustom/events.temp");
    auto& analytics = *Analytics::getInstance();
    analytics.start ({ queue, "http://127.0.0.1:1/sa", "device" });
    for (const auto type : { LoginType::password, LoginType::visitor })
    {
        changeUser ({ .userName = "user" + juce::String ((int) type), .userId = "10016", .loginType = type });
        analytics.track ("Event");
    }
    Analytics::deleteInstance();

    juce::StringArray lines, owners;
    queue.readLines (lines);
    for (const auto& line : lines)
        if (const auto event = parseJson (line); readText (event, "event") == "Event")
            owners.add (readText (event, "distinct_id"));
    EXPECT_EQ (owners, juce::StringArray ("10016", users().getDeviceId()));
}

TEST_F (Services, EventsSurviveAMissingCollectionServer)
{
    const auto queue = fileInRunFolder ("UserCustom/sensor.temp");
    juce::StreamingSocket server;
    ASSERT_TRUE (server.createListener (0, "127.0.0.1"));
    const auto address = "http://127.0.0.1:" + juce::String (server.getBoundPort()) + "/sa?project=x";

    {
        Analytics analytics;
        analytics.start ({ queue, "http://127.0.0.1:1/sa", "device" });
        analytics.registerProperties ({ { "app_name", "塔恩维克"_s } });
        for (int i = 0; i < 1002; ++i)
            analytics.track ("Event" + juce::String (i), { { "number", i } });
    }
    juce::StringArray lines;
    queue.readLines (lines);
    ASSERT_EQ (lines.size(), 1000);
    EXPECT_EQ (readText (parseJson (lines[0]), "event"), "Event2") << "the oldest are dropped";

    Analytics analytics;
    analytics.start ({ queue, address, "device" });
    analytics.flush();
    std::unique_ptr<juce::StreamingSocket> connection (server.waitForNextConnection());
    ASSERT_NE (connection, nullptr);

    juce::String request;
    while (! request.contains ("data_list=") || request.fromFirstOccurrenceOf ("\r\n\r\n", false, false).length()
                                                    < request.fromFirstOccurrenceOf ("Content-Length: ", false, true).getIntValue())
    {
        char buffer[4096];
        const int bytes = connection->waitUntilReady (true, 5000) != 1 ? 0 : connection->read (buffer, sizeof (buffer), false);
        if (bytes <= 0)
            break;
        request += juce::String (buffer, (size_t) bytes);
    }
    const char answer[] = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\nConnection: close\r\n\r\n";
    connection->write (answer, sizeof (answer) - 1);
    connection.reset();

    const auto body = request.fromFirstOccurrenceOf ("\r\n\r\n", false, false)
                          .substring (0, request.fromFirstOccurrenceOf ("Content-Length: ", false, true).getIntValue());
    juce::MemoryOutputStream content;
    for (const auto& field : juce::StringArray::fromTokens (body, "&", ""))
        if (field.startsWith ("data_list="))
            juce::Base64::convertFromBase64 (content, urlDecode (field.fromFirstOccurrenceOf ("=", false, false)));
    const auto events = readElements (parseJson (content.toString()));
    ASSERT_EQ (events.size(), 50);
    EXPECT_EQ (readText (events[0], "distinct_id"), "device");
    EXPECT_EQ (readText (readNested (events[0], "properties"), "app_name"), "塔恩维克"_s);
    server.close();
}
