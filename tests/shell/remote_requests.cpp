// Requests of customer service: who is asked, once at a time, and what the agent hears.
#include "Shell.h"

#include <dvex/dvex.h>

#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "QZ_Common/ProgramReceiver.h"
#include "shell/RemoteRequests.h"

TEST_F (ShellTest, CustomerServiceAsksTheUserOnceAtATime)
{
    changeUser ({ .userName = "demo16", .userId = "10016", .phone = "19900000016", .loginType = LoginType::password, .level = 16 });
    bool present = false;
    WaitForConnected ("10016", toMessageThread (getProgramReceiver(), [&] (auto&, bool connected) { present = connected; }), 20, 1, false);
    ASSERT_TRUE (waitUntil ([&] { return present; }));

    int asked = 0, started = 0, invited = 0;
    juce::String demonstrated;
    auto& sessions = getRemoteSessions();
    sessions.isControlRunning = [] { return false; };
    sessions.askConsent = [&]
    {
        ++asked;
        control ("agent control");                       // a second request while the user still reads the first one
        runMessageLoop (200);
        return true;
    };
    sessions.startControl = [&] (const RoomLogin& room, auto onReady)
    {
        EXPECT_TRUE (room.roomId.isNotEmpty() && room.token.isNotEmpty());
        ++started;
        onReady ("client", "session");
    };
    sessions.askInvitation = [&] { return ++invited > 1; };                      // the first one is refused
    sessions.showDemonstration = [&] (const RoomLogin& room) { demonstrated = room.userId; };

    {
        RemoteRequests requests;
        requests.followUser();
        runMessageLoop (100);
        control ("agent control");
        EXPECT_TRUE (waitUntil ([&] { return started == 1; }));
        EXPECT_EQ (asked, 1);

        juce::String offered;                            // by the window of customer service, while it is open
        const auto offer = demonstrationInvitations().subscribe ([&] (const RoomLogin& room) { offered = room.userId; });
        control ("agent demo");
        EXPECT_TRUE (waitUntil ([&] { return invited == 1; }));
        EXPECT_EQ (demonstrated, "");
        EXPECT_EQ (offered, "10016");
        control ("agent demo");
        EXPECT_TRUE (waitUntil ([&] { return demonstrated == "10016"; }));

        changeUser ({ .userName = "demo32", .userId = "10032", .phone = "19900000032", .loginType = LoginType::password, .level = 32 });
        control ("agent demo");                          // still meant for user 10016
        runMessageLoop (200);
        EXPECT_EQ (invited, 2) << "the former user's number is no longer listened to";
    }
    sessions = {};
}

TEST_F (ShellTest, RequestsDuringAQuestionGoToTheRightUser)
{
    const auto signIn = [] (const juce::String& level)
    {
        changeUser ({ .userName = "demo" + level, .userId = "100" + level, .phone = "199000000" + level,
                      .loginType = LoginType::password, .level = level.getIntValue() });
    };
    signIn ("16");
    bool present = false;
    WaitForConnected ("10016", toMessageThread (getProgramReceiver(), [&] (auto&, bool connected) { present = connected; }), 20, 1, false);
    ASSERT_TRUE (waitUntil ([&] { return present; }));

    juce::StringArray steps;
    auto& sessions = getRemoteSessions();
    RemoteRequests requests;
    sessions.isControlRunning = [] { return false; };
    sessions.askInvitation = [&]
    {
        steps.add ("invited");
        control ("agent control 19900000016");           // a request of the other kind: waits for its turn
        runMessageLoop (200);
        return true;
    };
    sessions.showDemonstration = [&] (const RoomLogin&) { steps.add ("shown"); };
    sessions.askConsent = [&]
    {
        steps.add ("asked");
        if (steps.size() > 3)
            return false;
        signIn ("32");                                   // while the former user's question is open
        requests.followUser();
        runMessageLoop (100);
        control ("agent control 19900000032");
        runMessageLoop (200);
        return true;
    };
    sessions.startControl = [&] (const RoomLogin&, auto) { steps.add ("started"); };

    requests.followUser();
    runMessageLoop (100);
    control ("agent demo");
    EXPECT_TRUE (waitUntil ([&] { return steps.size() >= 4; }));
    runMessageLoop (100);
    EXPECT_EQ (steps.joinIntoString (" ").toStdString(), "invited shown asked asked") << "a yes counts for the user who gave it";
    sessions = {};
}
