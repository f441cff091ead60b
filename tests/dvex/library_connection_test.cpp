// A lost connection, ended subscriptions, answers that dvexctl spoils, and the day change.
#include <filesystem>
#include <thread>

#include <sys/stat.h>

#include "library_support.h"

using namespace library_test;

class LibraryConnection : public LibraryTest {};

TEST_F (LibraryConnection, LostAndBack)
{
    struct Event { std::string what; int64_t value; };
    const Received<std::string> events;                      // monitors and quotes in one list: their order counts
    const Received<Answer> family;
    AddGMonitor ([events] (bool connected) { events.add (connected ? "connected" : "lost"); });
    const auto quote = IFullQuoteStock::get ("SH600000");
    quote->addCallback ([events] (const norvek::GluedQuote&, Status) { events.add ("quote"); });
    tkhd::subscribe (into (family));
    ASSERT_TRUE (events.waitFor (1));
    EXPECT_EQ (events.items()[0], "quote") << "a monitor isn't told of the present state";

    ASSERT_EQ (control ("drop").exitCode, 0);
    ASSERT_TRUE (family.waitFor (1));
    EXPECT_EQ (family.items()[0].status, Status::ended);
    EXPECT_EQ (answerOf ([] (auto callback) { tkhd::get ("1", callback); }).status, Status::failed);
    v1::ObjInfo info;
    EXPECT_TRUE (v1::QZdata_GetGoodsinfo (info, "SH600000", 0)) << "look-ups work throughout";

    const Received<Answer> meanwhile;
    tkhd::subscribe (into (meanwhile));
    ASSERT_TRUE (meanwhile.waitFor (1));
    EXPECT_EQ (meanwhile.items()[0].status, Status::ended);

    const Received<Status> order;
    IBlockSort::get ({ "qz_1_sec_8", 199, true, 0, 10 })->addCallback (
        [order] (const norvek::FullSortResponse&, Status status) { order.add (status); });
    ASSERT_TRUE (order.waitFor (1)) << "who asks now hears that nothing comes";
    EXPECT_EQ (order.items()[0], Status::failed);

    const Received<bool> waiting;
    WaitForConnected ("", [waiting] (bool connected) { waiting.add (connected); }, 1, 1, false);
    ASSERT_TRUE (waiting.waitFor (1));
    EXPECT_FALSE (waiting.items()[0]);

    events.clear();
    ASSERT_EQ (control ("restore").exitCode, 0);
    ASSERT_TRUE (events.waitFor (2));
    EXPECT_EQ (events.items()[0], "quote") << "the new snapshot comes first";
    EXPECT_EQ (events.items()[1], "connected");
    ASSERT_TRUE (order.waitFor (2));
    EXPECT_EQ (order.items()[1], Status::data);
    EXPECT_EQ (answerOf ([] (auto callback) { tkhd::get ("1", callback); }).status, Status::data);
}

TEST_F (LibraryConnection, TheNextRequestConnectsAnew)
{
    const Received<bool> monitor;
    AddGMonitor ([monitor] (bool connected) { monitor.add (connected); });
    ClearGrpc();
    ASSERT_TRUE (monitor.waitFor (1));
    EXPECT_EQ (answerOf ([] (auto callback) { tkhd::get ("1", callback); }).status, Status::data);
    ASSERT_TRUE (monitor.waitFor (2));
    EXPECT_EQ (monitor.items(), (std::vector<bool> { false, true }));
}

TEST_F (LibraryConnection, AnEndedSubscriptionStaysSilent)
{
    const Received<Status> quotes;
    const auto quote = IFullQuoteStock::get ("SH600000");
    const auto key = quote->addCallback ([quotes] (const norvek::GluedQuote&, Status status) { quotes.add (status); });
    ASSERT_TRUE (quotes.waitFor (1));
    ASSERT_EQ (control ("end IFullQuoteStock SH600000").exitCode, 0);
    ASSERT_TRUE (quotes.waitFor (2));
    EXPECT_EQ (quotes.items()[1], Status::ended);
    EXPECT_EQ (control ("end IFullQuoteStock SH600000").exitCode, 1) << "it has ended already";
    control ("drop");
    control ("restore");
    std::this_thread::sleep_for (milliseconds (200));
    EXPECT_EQ (quotes.count(), 2u);
    EXPECT_EQ (quote->removeCallback (key), 1u);
}

TEST_F (LibraryConnection, NextAnswersCanBeSpoilt)
{
    struct Case { const char* how; Status status; const char* text; };
    std::ofstream ("answer.json") << "{\"mine\":1}";
    const Case cases[] { { "fail", Status::failed, "" },
                         { "empty", Status::data, "{\"code\":200,\"data\":[]}" },
                         { "json=answer.json", Status::data, "{\"mine\":1}" } };
    for (const auto& c : cases)
    {
        ASSERT_EQ (control (std::string ("next tkhd::get ") + c.how).exitCode, 0);
        const auto spoilt = answerOf ([] (auto callback) { tkhd::get ("1", callback); });
        EXPECT_EQ (spoilt.status, c.status) << c.how;
        EXPECT_EQ (spoilt.text, c.text) << c.how;
        EXPECT_TRUE (parsed (answerOf ([] (auto callback) { tkhd::get ("1", callback); }).text)["data"].size() > 0) << "only one answer is spoilt";
    }

    control ("next '*' garbage times=2");
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE (parsed (answerOf ([] (auto callback) { pzgx::get ("1", callback); }).text).isVoid());

    const Received<int> order;
    control ("next tkhd::get delay=400");
    tkhd::get ("1", [order] (auto&&...) { order.add (1); });
    tkhd::get ("1", [order] (auto&&...) { order.add (2); });
    ASSERT_TRUE (order.waitFor (2));
    EXPECT_EQ (order.items(), (std::vector<int> { 2, 1 }));
}

TEST_F (LibraryConnection, ASpoiltSnapshotIsFollowedByTheState)
{
    control ("next IFullQuoteStock::addCallback fail");
    const Received<std::pair<Status, double>> quotes;
    const auto quote = IFullQuoteStock::get ("SH600000");
    const auto key = quote->addCallback ([quotes] (const auto& message, Status status)
    {
        quotes.add ({ status, IFullQuoteStock::to_dyna (message).last });
    });
    ASSERT_TRUE (quotes.waitFor (2));
    EXPECT_EQ (quotes.items()[0].first, Status::failed);
    EXPECT_EQ (quotes.items()[1].first, Status::data);
    EXPECT_GT (quotes.items()[1].second, 0);
    quote->removeCallback (key);
}

TEST_F (LibraryConnection, StatusCountsRegistrationsAndHidesSecrets)
{
    const auto quote = IFullQuoteStock::get ("SH600000");
    const auto first = quote->addCallback ([] (auto&&...) {}), second = quote->addCallback ([] (auto&&...) {});
    dvex::QZdata_getPermission ("very-secret-token", "device", [] (auto&&...) {});
    dvex::QZdata_post ("https://account.tarnwick.test", 443, "/v1/login?token=very-secret-token",
                       "username=a&password=very-secret", [] (auto&&...) {});
    const auto status = control ("status");
    EXPECT_EQ (static_cast<int> (parsed (status.output)["registrations"]["IFullQuoteStock"]["SH600000"]), 2);
    EXPECT_THAT (status.output, testing::HasSubstr ("QZdata_post"));
    EXPECT_THAT (status.output, testing::Not (testing::HasSubstr ("very-secret")));
    quote->removeCallback (first);
    quote->removeCallback (second);
    EXPECT_TRUE (parsed (control ("status").output)["registrations"]["IFullQuoteStock"].isVoid());
}

TEST_F (LibraryConnection, ANewDayClearsAndEndsLongPeriods)
{
    ASSERT_EQ (control ("clock 2024-05-13 09:31:00 0").exitCode, 0);        // the clock stands: no trade comes between the snapshots and the new day
    const Received<bool> quotes, ticks;
    const Received<Status> weeks, days;
    const auto quote = IFullQuoteStock::get ("SH600000");
    quote->addCallback ([quotes] (const norvek::GluedQuote& q, Status) { quotes.add (IFullQuoteStock::is_time2clear (q)); });
    ITick::get ("SH600000")->addCallback ([ticks] (const norvek::Ticks& t, Status) { ticks.add (ITick::to_tickhead (t).clear); });
    IKStock::get ({ "SH600000", 6 })->addCallback ([weeks] (const norvek::GluedK&, Status status) { weeks.add (status); });
    IKStock::get ({ "SH600000", 5 })->addCallback ([days] (const norvek::GluedK&, Status status) { days.add (status); });
    ASSERT_TRUE (quotes.waitFor (1) && ticks.waitFor (1) && weeks.waitFor (1) && days.waitFor (1));
    EXPECT_FALSE (quotes.items()[0]);
    quotes.clear();
    ticks.clear();
    weeks.clear();
    days.clear();

    ASSERT_EQ (control ("clock nextday").exitCode, 0);
    ASSERT_TRUE (quotes.waitFor (1) && ticks.waitFor (1) && weeks.waitFor (1));
    EXPECT_TRUE (quotes.items()[0]);
    EXPECT_TRUE (ticks.items()[0]);
    EXPECT_EQ (weeks.items(), std::vector<Status> { Status::ended });
    EXPECT_THAT (days.items(), testing::Not (testing::Contains (Status::ended)));
    EXPECT_EQ (control ("clock 2024-05-10 10:00:00").exitCode, 1) << "never backwards";
}

TEST_F (LibraryConnection, ATradeReachesQuoteAndOrder)
{
    const Received<double> prices;
    const Received<std::string> leaders;
    const auto quote = IFullQuoteStock::get ("SH600000");
    const auto keep = [prices] (const norvek::GluedQuote& q, Status) { prices.add (IFullQuoteStock::to_dyna (q).last); };
    quote->addCallback (keep);
    IBlockSort::get ({ "qz_1_sec_8", 199, true, 0, 10 })->addCallback ([leaders] (const norvek::FullSortResponse& r, Status)
    {
        for (const auto& row : IBlockSort::to_minimal (r))
            leaders.add (row.code);
    });
    ASSERT_TRUE (prices.waitFor (1) && leaders.waitFor (10));
    EXPECT_THAT (leaders.items(), testing::Not (testing::Contains ("SZ300800")));

    const auto before = parsed (control ("show SZ300800").output)["quote"];
    ASSERT_EQ (control ("trade SZ300800 " + before["limitUp"].toString().toStdString()).exitCode, 0);
    ASSERT_TRUE (leaders.waitFor (20));
    EXPECT_THAT (leaders.items(), testing::Contains ("SZ300800"));

    EXPECT_EQ (control ("trade SH600000 1000000").exitCode, 1);
    EXPECT_EQ (control ("trade nobody 1").exitCode, 1);
}

TEST (LibrarySettings, UnreadableLinesAreNamedAndSkipped)
{
    std::remove ("market/log.txt");
    std::ofstream ("dvex.ini") << "[market]\nseed=abc\nstart=2024-05-10 10:30:00\nnonsense\n[ctl]\non=1\n";
    dvx_init ("");
    std::remove ("dvex.ini");
    EXPECT_NEAR (static_cast<double> (dvex::marketTime()), 1715308200.0, 5.0);
    std::ifstream log ("market/log.txt");
    const std::string text (std::istreambuf_iterator<char> (log), {});
    EXPECT_THAT (text, testing::HasSubstr ("Line 2 of dvex.ini is skipped: seed=abc"));
    EXPECT_THAT (text, testing::HasSubstr ("Line 4 of dvex.ini is skipped: nonsense"));

    // The socket of dvexctl is the owner's alone, also in a folder deeper than a socket address is long.
    struct stat socket {};
    ASSERT_EQ (stat ("market/control", &socket), 0);
    EXPECT_EQ (socket.st_mode & 0777, 0600u);
    dvx_fini();
    EXPECT_NE (control ("status").exitCode, 0);

    const auto folder = juce::File::getCurrentWorkingDirectory();
    const auto deep = folder.getChildFile (juce::String::repeatedString ("deep_folder/", 15));
    deep.createDirectory();
    deep.setAsCurrentWorkingDirectory();
    dvx_init ("[ctl]\non=1\n");
    EXPECT_EQ (control ("status").exitCode, 0);
    dvx_fini();
    folder.setAsCurrentWorkingDirectory();
}

TEST (LibrarySettings, AFullDiskIsReportedAndEndsNothing)
{
    std::filesystem::create_directories ("market");
    std::filesystem::remove ("market/log.txt");
    std::filesystem::create_symlink ("/dev/full", "market/log.txt");
    testing::internal::CaptureStderr();
    dvx_init ("[ctl]\non=0\n");
    v1::ObjInfo info;
    EXPECT_TRUE (v1::QZdata_GetGoodsinfo (info, "SH600000", 0));
    dvx_fini();
    EXPECT_THAT (testing::internal::GetCapturedStderr(), testing::HasSubstr ("market/log.txt can't be written"));
    std::filesystem::remove ("market/log.txt");
}
