// Shares at their limit, and the lessons of the live rooms.
#include <set>
#include <thread>

#include <dvex/market/LimitUps.h>

#include "library_support.h"
#include "market_support.h"

using namespace library_test;

class LimitUpTest : public LibraryTest {};

namespace
{
std::vector<juce::var> membersOf (const juce::var& object)
{
    std::vector<juce::var> values;
    if (auto* members = object.getDynamicObject())
        for (const auto& member : members->getProperties())
            values.push_back (member.value);
    return values;
}

std::vector<juce::var> eventsOf (const std::vector<juce::var>& rows, const juce::String& code)
{
    std::vector<juce::var> found;
    std::copy_if (rows.begin(), rows.end(), std::back_inserter (found), [&] (const auto& row) { return row["stockCode"] == code; });
    return found;
}

juce::var contentOf (const Answer& push) { return juce::JSON::parse (parsed (push.text)["data"]["nodeContent"].toString()); }
}

TEST_F (LimitUpTest, tellsWhoReachesTheLimitAndWhoBreaksAway)
{
    const auto rows = membersOf (parsed (answerOf (ztzb::get).text));
    for (size_t i = 0; i < rows.size(); ++i)
    {
        EXPECT_EQ (static_cast<int> (rows[i]["rowNum"]), static_cast<int> (i) + 1);
        EXPECT_GE (static_cast<juce::int64> (rows[i]["tradeDateTime"]), static_cast<juce::int64> (rows[i > 0 ? i - 1 : 0]["tradeDateTime"]));
    }
    const auto run = eventsOf (rows, "SH600952"), broken = eventsOf (rows, "SH600953");
    ASSERT_EQ (run.size(), 1u);
    EXPECT_EQ (run[0]["status"].toString(), juce::String::fromUTF8 ("涨停"));
    EXPECT_EQ (run[0]["combat"].toString(), "3");
    ASSERT_GE (broken.size(), 2u);                       // each event has its own row, with its own time
    EXPECT_EQ (broken.front()["status"].toString(), juce::String::fromUTF8 ("涨停"));
    EXPECT_LT (static_cast<juce::int64> (broken.front()["tradeDateTime"]), static_cast<juce::int64> (broken.back()["tradeDateTime"]));
    EXPECT_EQ (broken.back()["status"].toString(), juce::String::fromUTF8 ("炸板"));
    EXPECT_LT (static_cast<double> (broken.back()["incRatio"]), 10);
}

TEST (LimitUps, endTheDayWithThoseThatCloseThere)
{
    const market::Exchange exchange (market_test::settingsAt ("2024-05-10 15:00:00"));
    const auto day = market::LimitUps (exchange).today();
    std::map<std::string, bool> latest;
    for (const auto& event : day->events)
        latest[event.code] = event.atLimit;
    EXPECT_GT (latest.size(), 20u);
    for (const auto& [code, atLimit] : latest)
    {
        const auto quote = exchange.snapshot (code).quote;
        EXPECT_EQ (atLimit, quote.last > quote.limitUp - 0.001) << code;
    }
}

TEST_F (LimitUpTest, areReviewedOnTheNextDay)
{
    dvx_fini();
    startMarket ("2023-12-12 15:00:00");
    std::map<juce::String, juce::String> latest;
    for (const auto& row : membersOf (parsed (answerOf (ztzb::get).text)))
        latest[row["stockCode"].toString()] = row["status"].toString();
    std::set<juce::String> closed, reviewed;
    for (const auto& [code, status] : latest)
        if (status == juce::String::fromUTF8 ("涨停"))
            closed.insert (code);

    ASSERT_EQ (control ("clock 2023-12-13 10:30:00").exitCode, 0);       // SZ300384 trades again, suspended since its limit-up of 4 December
    const auto figures = [] (const std::string& name)
    {
        return parsed (answerOf ([&] (auto callback) { dvex::QZdata_get ("https://web.tarnwick.test", 443, "/figures/" + name, callback); }).text);
    };
    for (const auto& row : rowsOf (figures ("rank?kind=ztzb_review")["rows"]))
        reviewed.insert (row["code"].toString());
    EXPECT_EQ (reviewed, closed);

    closed.erase ("SH600952");                           // an example isn't counted
    EXPECT_EQ (figures ("summary?date=2023-12-12")["breadth"]["limitUp"], juce::var (static_cast<int> (closed.size())));
}

TEST_F (LimitUpTest, pushesWhatIsNewAndItsSectors)
{
    ASSERT_EQ (control ("clock 2024-05-10 10:40:30 0").exitCode, 0);     // the clock stands still: no other share reaches its limit
    const Received<Answer> events, sectors;
    ztzb::subscribe (into (events));
    ztzb::subscribeUpdate (into (sectors));
    const auto before = membersOf (parsed (answerOf (ztzb::get).text));
    const auto sectorsBefore = membersOf (parsed (answerOf (ztzb::getList).text));

    const auto quote = parsed (control ("show SH600000").output)["quote"];
    ASSERT_EQ (control ("trade SH600000 " + quote["limitUp"].toString().toStdString()).exitCode, 0);
    ASSERT_TRUE (events.waitFor (1) && sectors.waitFor (1));

    const auto fresh = eventsOf (membersOf (contentOf (events.items()[0])), "SH600000");
    ASSERT_EQ (fresh.size(), 1u);
    EXPECT_GT (static_cast<int> (fresh[0]["rowNum"]), static_cast<int> (before.size()));

    const auto industry = juce::String (dvex::QZdata_getIndustryBlockWithObj ("SH600000").code);
    const auto countOf = [&] (const std::vector<juce::var>& list)
    {
        const auto row = std::find_if (list.begin(), list.end(), [&] (const auto& sector) { return sector["indexCode"] == industry; });
        return row == list.end() ? 0 : static_cast<int> ((*row)["limitUpCounter"]);
    };
    EXPECT_EQ (countOf (membersOf (contentOf (sectors.items()[0]))), countOf (sectorsBefore) + 1);
    ztzb::unsubscribe();
    ztzb::unsubscribeUpdate();
}

TEST_F (LimitUpTest, beginsAnewWithTheDay)
{
    answerOf (ztzb::get);
    control ("clock nextday");
    EXPECT_TRUE (membersOf (parsed (answerOf (ztzb::get).text)).empty());
    control ("clock 2024-05-13 10:30:00");
    const auto quote = parsed (control ("show SH600519").output)["quote"];
    ASSERT_EQ (control ("trade SH600519 " + quote["limitUp"].toString().toStdString()).exitCode, 0);
    size_t found = 0;
    for (int i = 0; i < 50 && found == 0; ++i)           // the trade is part of the next three seconds
    {
        std::this_thread::sleep_for (milliseconds (100));
        found = eventsOf (membersOf (parsed (answerOf (ztzb::get).text)), "SH600519").size();
    }
    EXPECT_EQ (found, 1u);
}

TEST_F (LimitUpTest, eachLiveRoomIsAtAnotherPointOfItsLesson)
{
    std::vector<std::pair<int, int>> states;
    for (const std::string room : { "twkzbj", "TwkZbjFourMarketing", "TwkZbjSixMarketing", "TwkZbjSixService", "elsewhere" })
    {
        const auto lesson = parsed (answerOf ([&] (JsonCallback callback) { zbjkc::get (callback, room); }).text)["lesson"];
        states.emplace_back (lesson["status"], lesson["hasvod"]);
    }
    EXPECT_EQ (states, (std::vector<std::pair<int, int>> { { 1, 0 }, { 2, 0 }, { 3, 0 }, { 3, 1 }, { 4, 0 } }));

    // The web page asks by the user's level, and gets the lesson of the room for that level.
    const std::pair<const char*, const char*> levels[] {
        { "0", "twkzbj" }, { "6", "twkzbj" }, { "3", "TwkZbjFourMarketing" }, { "4", "TwkZbjSixMarketing" },
        { "5", "TwkZbjSixMarketing" }, { "66", "TwkZbjSixService" } };
    for (const auto& [level, room] : levels)
    {
        const auto path = std::string ("/figures/lesson?level=") + level;
        const auto onPage = parsed (answerOf ([&] (JsonCallback callback)
        {
            dvex::QZdata_get ("http://live.tarnwick.test", 80, path, callback);
        }).text);
        const auto lesson = parsed (answerOf ([&, channel = room] (JsonCallback callback) { zbjkc::get (callback, channel); }).text)["lesson"];
        EXPECT_TRUE (lesson["title"].toString().isNotEmpty());
        EXPECT_EQ (onPage["title"].toString(), lesson["title"].toString()) << level;
    }
    EXPECT_TRUE (rowsOf (parsed (answerOf (zbjkc::getCover).text)["data"])[0]["cover"].toString().startsWith ("https://"));
}
