// Commands between panels.
#include "Probe.h"

#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchLists.h"

namespace
{
std::unique_ptr<Probe> makePanel (const juce::String& name) { return std::make_unique<Probe> (PanelContext { .componentName = name }); }
}

TEST (Hub, NewerPanelKeepsItsNameWhenTheOlderOneGoes)
{
    auto older = makePanel ("Panel"), newer = makePanel ("Panel");
    older = nullptr;
    EXPECT_TRUE (CComponentMgr::getInstance()->postToComponent (ComponentCommand (1).to ("Panel")));
    EXPECT_TRUE (waitUntil ([&] { return newer->commands.size() == 1; }));

    newer = nullptr;
    EXPECT_FALSE (CComponentMgr::getInstance()->postToComponent (ComponentCommand (1).to ("Panel")));
}

TEST (Hub, BroadcastReachesExactlyTheFollowers)
{
    auto follower = makePanel ("A1"), otherCase = makePanel ("A2"), otherNumber = makePanel ("A3");
    follower->subscribe (200, "List");
    otherCase->subscribe (200, "list");
    otherNumber->subscribe (204, "List");

    EXPECT_TRUE (CComponentMgr::getInstance()->broadcast (ComponentCommand (200).from ("List").set ("Code", "SH600000")));
    EXPECT_FALSE (CComponentMgr::getInstance()->broadcast (ComponentCommand (201).from ("List")));
    EXPECT_TRUE (waitUntil ([&] { return ! follower->commands.empty(); }));
    runMessageLoop (20);

    EXPECT_EQ (follower->commands.size(), 1u);
    EXPECT_EQ (follower->lastCommand.getText ("Code"), "SH600000");
    EXPECT_TRUE (otherCase->commands.empty());
    EXPECT_TRUE (otherNumber->commands.empty());
}

TEST (Hub, CommandForAPanelThatGoesIsDropped)
{
    auto panel = makePanel ("Gone");
    CComponentMgr::getInstance()->postToComponent (ComponentCommand (1).to ("Gone"));
    panel = nullptr;
    runMessageLoop (20);
}

TEST (Hub, WhatIsDeliveredBeforeItsTurnComesOnceAndInOrder)
{
    auto panel = makePanel ("Panel");
    auto& hub = *CComponentMgr::getInstance();
    const auto post = [&] (int number) { hub.postToComponent (ComponentCommand (number).to ("Panel")); };
    post (1);
    post (2);
    EXPECT_TRUE (panel->commands.empty());
    hub.deliverNow();
    EXPECT_EQ (panel->commands.size(), 2u);
    post (3);
    EXPECT_EQ (panel->commands.size(), 2u);
    runMessageLoop (20);
    ASSERT_EQ (panel->commands.size(), 3u);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ (panel->commands[(size_t) i].getNumber(), i + 1);
}

TEST (Hub, ReadsNumbersWrittenAsTexts)
{
    const auto command = ComponentCommand::parse (R"({"FunctionNo":"412","Time":"1715328000123","Level":3,"codes":["SH600000","SZ000001"]})");
    ASSERT_TRUE (command.has_value());
    EXPECT_EQ (command->getNumber(), 412);
    EXPECT_EQ (command->getInt64 ("Time"), 1715328000123);
    EXPECT_EQ (command->getInt ("Missing", 16), 16);
    EXPECT_EQ (command->getTexts ("codes").joinIntoString (","), "SH600000,SZ000001");

    for (const auto* text : { "", "[]", "12", "{\"a\":", "text" })
        EXPECT_FALSE (ComponentCommand::parse (text).has_value()) << text;
}

TEST (PageCommands, ASecurityOfAWatchListBringsItsNeighbours)
{
    auto mainContent = makePanel ("MAINCOMPONENT");
    getWatchLists().getGroupStocks = [] (const GroupName& group) { return juce::StringArray { group.text, "SZ000001" }; };
    openStockMinute ({ .params = { .code = "SZ000001", .sourceLinkage = "mine", .typeLinkage = 1 } });      // as small charts ask: without a list
    openStockMinute ({ .params = { .code = "SZ000001", .typeLinkage = 2 } });
    EXPECT_TRUE (waitUntil ([&] { return mainContent->commands.size() == 2; }));
    EXPECT_EQ (mainContent->commands.front().getTexts ("StockList").joinIntoString (","), "mine,SZ000001");
    EXPECT_TRUE (mainContent->commands.back().getTexts ("StockList").isEmpty());
    getWatchLists() = {};
}

TEST (PageCommands, SayWhatTheMainContentReads)
{
    auto mainContent = makePanel ("MAINCOMPONENT");
    const StockPageRequest request { .sender = "List", .params = { .code = "SH600000", .sourceLinkage = "HS_A", .stockList = { "SH600000" } } };
    const auto extend = makeKChartParams (5, "MACD");

    postOpenStockCommand ({ .sender = "List", .code = "SZ000001", .time = 1715328000123 });
    openStockKLine (request, extend);
    openStockMinute ({ .sender = "List", .params = { .code = "SH600000" } });
    openWebPage ({ .url = "https://a", .title = "标题"_s, .inSecondTab = true });
    requestLoginDialog ("status");
    ASSERT_TRUE (waitUntil ([&] { return mainContent->commands.size() == 5; }));
    const auto& sent = mainContent->commands;

    EXPECT_EQ (sent[0].getNumber(), 200);
    EXPECT_EQ (sent[0].getInt64 ("Time"), 1715328000123);

    EXPECT_EQ (sent[1].getNumber(), 201);
    EXPECT_EQ (sent[1].getText ("Page"), "stock_detail.json");
    EXPECT_EQ (sent[1].getSender(), "List");
    EXPECT_EQ (static_cast<int> (sent[1].get ("extend")["DetailType"]), 1);
    EXPECT_EQ (sent[1].get ("extend")["Formula"].toString(), "MACD");
    EXPECT_EQ (sent[1].getTexts ("StockList").size(), 1);
    EXPECT_FALSE (extend.hasProperty ("DetailType")) << "the caller's object was changed";

    EXPECT_TRUE (sent[2].get ("StockList").isVoid());
    EXPECT_FALSE (sent[2].get ("extend").hasProperty ("Formula"));

    EXPECT_EQ (sent[3].getText ("Page"), "web_blank2.json");
    EXPECT_EQ (sent[3].getText ("PageTitle"), "标题"_s);

    EXPECT_EQ (sent[4].getNumber(), 408);
    EXPECT_FALSE (static_cast<bool> (sent[4].get ("BackToHome")));
}
