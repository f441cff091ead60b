// The watch lists of a user: his changes, those of his other devices, and a server that isn't always there.
#include "WatchListTest.h"

#include "QZ_Common/Renewal.h"

using library_test::control;
using R = WatchListResult;

class WatchLists_ : public WatchListTest
{
protected:
    void SetUp() override
    {
        WatchListTest::SetUp();
        signIn ("demo4", "10004");
        ASSERT_TRUE (waitUntil ([] { return onServer ("10004") == "自选股="_s; }));
    }
};

TEST_F (WatchLists_, CodesStandInTheOrderOfTheirChanges)
{
    EXPECT_EQ (manager().addStock ("SH600000", own), R::done);
    EXPECT_EQ (manager().addStock ("SH600001", own), R::done);
    EXPECT_EQ (manager().addStock ("sh600000", own), R::present);
    EXPECT_EQ (manager().addStocks ({ "SZ000001", "SH600000", "SZ000002" }, own), R::done);
    EXPECT_EQ (manager().getGroupCodes (own), "SZ000001,SZ000002,SH600001,SH600000");
    EXPECT_EQ (manager().getAdjacentStock ("SH600000", own, 1), "SZ000001");
    EXPECT_EQ (manager().getAdjacentStock ("SZ000001", own, -1), "SH600000");
    EXPECT_EQ (manager().removeStocks ({ "SZ000001", "SH600001" }, own), R::done);
    EXPECT_TRUE (waitUntil ([] { return onServer ("10004") == "自选股=SZ000002,SH600000"_s; }));
}

TEST_F (WatchLists_, LimitsOfCodesAndGroups)
{
    juce::StringArray codes;
    for (int i = 0; i < 198; ++i)
        codes.add ("SH" + juce::String (600000 + i));
    EXPECT_EQ (manager().addStocks (codes, own), R::done);
    EXPECT_EQ (manager().addStocks ({ "SZ000001", "SZ000002", "SH600000" }, own), R::full);
    EXPECT_EQ (manager().addStocks ({ "SZ000001", "SZ000002" }, own), R::done);
    EXPECT_EQ (manager().addStock ("SZ000004", own), R::full);

    EXPECT_EQ (manager().createGroup()->text, "新建组2"_s);
    for (int i = 0; i < 8; ++i)
        EXPECT_TRUE (manager().createGroup().has_value());
    EXPECT_FALSE (manager().createGroup().has_value());
}

TEST_F (WatchLists_, NamesOfGroups)
{
    const GroupName a ("甲a"_s), b ("乙"_s);
    EXPECT_EQ (manager().createGroup (a), R::done);
    EXPECT_EQ (manager().createGroup (GroupName ("甲A"_s)), R::present);
    EXPECT_EQ (manager().renameGroup (a, GroupName()), R::emptyName);
    EXPECT_EQ (manager().renameGroup (a, GroupName ("一二三四五六七八九十一"_s)), R::full);
    EXPECT_EQ (manager().renameGroup (a, own), R::present);
    EXPECT_EQ (manager().renameGroup (own, b), R::reservedName);
    EXPECT_EQ (manager().deleteGroup (own), R::reservedName);
    manager().addStock ("SH600000", a);
    EXPECT_EQ (manager().renameGroup (a, b), R::done);
    EXPECT_TRUE (waitUntil ([] { return onServer ("10004") == "自选股=;乙=SH600000"_s; })) << onServer ("10004");
    EXPECT_EQ (manager().deleteGroup (b), R::done);
    EXPECT_TRUE (waitUntil ([] { return onServer ("10004") == "自选股="_s; }));
}

TEST_F (WatchLists_, VisitorsAreSentToTheLogin)
{
    changeToVisitor();
    EXPECT_EQ (manager().checkUserRight(), R::signInNeeded);
    EXPECT_EQ (manager().addStock ("SH600000", own), R::signInNeeded);
    EXPECT_EQ (here(), "自选股="_s);
}

TEST_F (WatchLists_, AnotherDeviceIsFollowedAtOnce)
{
    juce::StringArray told;
    const auto handle = getWatchLists().changed.subscribe ([&] (WatchListChange change, const GroupName& group, const GroupName&)
    {
        told.add (juce::String ((int) change) + group.text);
        EXPECT_TRUE (manager().isChangedElsewhere());
    });
    const auto elsewhere = [] (const char* arguments) { ASSERT_EQ (control (std::string ("elsewhere group ") + arguments).exitCode, 0); };
    elsewhere ("新建组2 SH600000,SH999999");             // the second is unknown and stays
    elsewhere ("自选股 SZ000001");
    elsewhere ("新建组3 SZ000002");
    EXPECT_TRUE (waitUntil ([] { return here() == "自选股=SZ000001;新建组2=SH600000,SH999999;新建组3=SZ000002"_s; })) << here();
    EXPECT_TRUE (manager().isMyStock ("SZ000002")) << "other lists mark it";
    elsewhere ("新建组2");
    elsewhere ("自选股");                                // the default group is only emptied
    EXPECT_TRUE (waitUntil ([] { return here() == "自选股=;新建组3=SZ000002"_s; })) << here();
    EXPECT_EQ (told.joinIntoString (","), "0新建组2,2自选股,0新建组3,1新建组2,2自选股"_s);
}

TEST_F (WatchLists_, ChangesWithoutConnectionReachTheServerLater)
{
    manager().addStocks ({ "SH600000", "SZ000001" }, own);
    manager().createGroup (GroupName ("甲"_s));
    ASSERT_TRUE (waitUntil ([] { return onServer ("10004") == "自选股=SH600000,SZ000001;甲="_s; }));

    control ("drop");
    runMessageLoop (50);
    manager().addStock ("SH600519", own);
    manager().removeStock ("SZ000001", own);
    manager().addStock ("SZ000002", GroupName ("甲"_s));
    manager().renameGroup (GroupName ("甲"_s), GroupName ("乙"_s));
    restart();                                           // connected again
    EXPECT_EQ (here(), "自选股=SH600519,SH600000;乙=SZ000002"_s);
    EXPECT_TRUE (waitUntil ([] { return onServer ("10004") == "自选股=SH600519,SH600000;乙=SZ000002"_s; })) << onServer ("10004");
}

TEST_F (WatchLists_, ExchangedNamesAndRefusedRequestsLoseNothing)
{
    const GroupName a ("长线"_s), b ("观察"_s), other ("tmp"_s);
    for (const auto& [name, code] : { std::pair (a, "SH600000"), std::pair (b, "SZ000001") })
    {
        manager().createGroup (name);
        manager().addStock (code, name);
    }
    ASSERT_TRUE (waitUntil ([] { return onServer ("10004") == here(); }));

    manager().renameGroup (a, other);
    manager().renameGroup (b, a);
    manager().renameGroup (other, b);
    EXPECT_EQ (here(), "自选股=;观察=SH600000;长线=SZ000001"_s);
    EXPECT_TRUE (waitUntil ([] { return onServer ("10004") == here(); })) << onServer ("10004");

    juce::File::getCurrentWorkingDirectory().getChildFile ("refused.json").replaceWithText ("{\"code\":500}");
    control ("next zxg::replace times=2 json=refused.json");
    manager().addStock ("SZ000002", a);
    manager().createGroup (other);
    EXPECT_TRUE (waitUntil ([] { return onServer ("10004") == "自选股=;观察=SH600000;长线=SZ000001;tmp="_s; })) << "one that is refused holds up no other";
    EXPECT_TRUE (waitUntil ([] { return onServer ("10004") == here(); })) << onServer ("10004");
}

TEST_F (WatchLists_, AServerWithAFullDiskGetsTheChangesLater)
{
    const auto block = juce::File::getCurrentWorkingDirectory().getChildFile ("market/accounts/watchlists.json.tmp");
    ASSERT_TRUE (block.getChildFile ("x").create().wasOk());                     // nothing can be written beside the old file
    manager().addStock ("SH600000", own);
    runMessageLoop (100);
    EXPECT_EQ (onServer ("10004"), "自选股="_s) << "what isn't stored isn't told as stored";
    block.deleteRecursively();
    EXPECT_TRUE (waitUntil ([] { return onServer ("10004") == "自选股=SH600000"_s; })) << onServer ("10004");
}

// Whatever the user does, whenever the connection goes: his groups stay as he left them, and the server gets the same.
TEST_F (WatchLists_, AnyOrderOfChangesReachesTheServer)
{
    const auto sorted = [] (const juce::String& groups)                          // a request that was carried out late may change their order
    {
        auto list = juce::StringArray::fromTokens (groups, ";", {});
        list.sort (false);
        return list.joinIntoString (";");
    };
    const juce::StringArray names { "甲"_s, "乙"_s, "丙"_s, "丁"_s }, codes { "SH600000", "SZ000001", "SZ000002", "SH600519" };
    for (int seed = 1; seed <= 25; ++seed)
    {
        juce::Random random (seed);
        const auto anyOf = [&] (const juce::StringArray& list) { return list[random.nextInt (list.size())]; };
        for (int step = 0; step < 40; ++step)
        {
            const GroupName group (anyOf (names));
            switch (random.nextInt (12))
            {
                case 0: case 1: manager().createGroup (group); break;
                case 2:         manager().deleteGroup (group); break;
                case 3: case 4: case 5: case 6: manager().renameGroup (group, GroupName (anyOf (names))); break;
                case 7: case 8: manager().addStock (anyOf (codes), group); break;
                case 9:         manager().removeStock (anyOf (codes), group); break;
                case 10:        runMessageLoop (random.nextInt (30)); break;
                case 11:
                    if (const int what = random.nextInt (6); what == 0)
                        control ("drop");
                    else if (what == 1 && control ("restore").exitCode == 0)
                        Renewal::runAllScheduled();
                    else if (what == 2 && seed % 5 == 0)
                        restart();
                    break;
            }
        }
        const auto wanted = here();
        control ("restore");
        runMessageLoop (20);
        Renewal::runAllScheduled();
        ASSERT_TRUE (waitUntil ([] { return onServer ("10004") == here(); })) << "seed " << seed << "\n" << here() << "\n" << onServer ("10004");
        ASSERT_EQ (sorted (here()), sorted (wanted)) << "seed " << seed;
    }
}

// Another device deleted a group just before it was written anew from here, and the message about that comes last.
TEST_F (WatchLists_, AMessageOvertakenByALaterChangeLosesNothing)
{
    manager().createGroup (GroupName ("甲"_s));
    manager().addStock ("SH600000", GroupName ("甲"_s));
    const auto wanted = "自选股=;甲=SH600000"_s;
    ASSERT_TRUE (waitUntil ([&] { return onServer ("10004") == wanted; }));
    runMessageLoop (100);                                // the answer has come, too
    control (R"(push zxg 10004 '{"code":1102,"data":{"success":true,"nodePath":"/10004/OptionalStock/甲","nodeContent":""}}')");
    ASSERT_TRUE (waitUntil ([&] { return here() != wanted; }));
    EXPECT_TRUE (waitUntil ([&] { return here() == wanted; })) << here();
    EXPECT_EQ (onServer ("10004"), wanted);
}

TEST_F (WatchLists_, BothSidesOfALostConnectionAreJoined)
{
    manager().addStocks ({ "SH600000", "SZ000001" }, own);
    ASSERT_TRUE (waitUntil ([] { return onServer ("10004") == "自选股=SH600000,SZ000001"_s; }));
    control ("drop 2");
    runMessageLoop (50);
    manager().addStock ("SH600519", own);
    control ("elsewhere group 自选股 SZ000002,SH600000");
    EXPECT_TRUE (waitUntil ([] { return here() == "自选股=SH600519,SZ000002,SH600000"_s; })) << here();
    EXPECT_TRUE (waitUntil ([] { return onServer ("10004") == here(); }));
}

// On a new machine the user may be faster than the server.
TEST_F (WatchLists_, WhatIsAddedBeforeTheFirstAnswerJoinsTheServersCodes)
{
    control ("next zxg::get delay=300");
    signIn ("demo16", "10016");
    manager().addStock ("SZ000002", own);
    EXPECT_TRUE (waitUntil ([] { return manager().getGroups().size() == 3; }));
    EXPECT_EQ (manager().getGroupCodes (own), "SZ000002,SH600000,SZ000001,SH600519");
    EXPECT_EQ (manager().getGroups().back().codes.size(), 200);
    EXPECT_TRUE (waitUntil ([] { return onServer ("10016").startsWith ("自选股=SZ000002,SH600000,SZ000001,SH600519;"_s); }));
}

TEST_F (WatchLists_, WhatIsDeletedWhileTheListIsReadStaysDeleted)
{
    manager().createGroup (GroupName ("甲"_s));
    ASSERT_TRUE (waitUntil ([] { return onServer ("10004") == "自选股=;甲="_s; }));
    runMessageLoop (100);                                // the answer has come, too
    control ("next zxg::get delay=500");
    manager().createGroup (GroupName ("乙"_s));          // the server makes it, but its answer comes to nobody
    manager().reload();
    manager().deleteGroup (GroupName ("乙"_s));
    ASSERT_EQ (control ("elsewhere group 甲").exitCode, 0);
    manager().addStock ("SH600000", own);                // sent once the list is there
    EXPECT_TRUE (waitUntil ([] { return onServer ("10004").contains ("SH600000"); }));
    EXPECT_EQ (onServer ("10004"), "自选股=SH600000"_s);
    EXPECT_EQ (here(), "自选股=SH600000"_s);
}

TEST_F (WatchLists_, ALateAnswerNeverFillsTheNextUsersGroups)
{
    control ("next zxg::get delay=300");
    signIn ("demo16", "10016");
    signIn ("demo2", "10002", 2);
    runMessageLoop (500);
    EXPECT_EQ (here(), "自选股="_s);
    EXPECT_EQ (onServer ("10002"), "自选股="_s);
}

TEST (JoinedChanges, KeepWhatBothSidesDid)
{
    const struct { const char *before, *here, *there, *result; } cases[] {
        { "A,B", "A,B", "C", "C" },                      // changed only there
        { "A,B", "B,A", "A,B", "B,A" },                  // changed only here
        { "A,B", "C,A,B", "D,A,B", "C,D,A,B" },
        { "A,B,C", "A,C", "A,B,C,D", "A,C,D" },          // removed here
        { "A,B,C", "A,B,C,D", "B,C", "D,B,C" },          // removed there
        { "A,B,C", "C,A,B", "D,A,B,C", "D,C,A,B" },      // dragged here
        { "", "A", "A,B", "A,B" } };
    const auto list = [] (const char* text) { return juce::StringArray::fromTokens (text, ",", {}); };
    for (const auto& c : cases)
        EXPECT_EQ (joinChanges (list (c.before), list (c.here), list (c.there)).joinIntoString (","), c.result)
            << c.before << " | " << c.here << " | " << c.there;
}
