// When callbacks come, and when they don't any more.
#include <atomic>
#include <thread>

#include "library_support.h"

using namespace library_test;

class LibraryCalls : public LibraryTest {};

static std::vector<std::shared_ptr<IFullQuoteStock>> someQuotes()
{
    std::vector<std::shared_ptr<IFullQuoteStock>> objects;
    for (const char* code : { "SH600000", "SZ000001", "SH000001", "SH600519", "SZ300800" })
        objects.push_back (IFullQuoteStock::get (code));
    return objects;
}

TEST_F (LibraryCalls, EachCallbackFirstGetsTheWholeState)
{
    const Received<v1::Dyna> first, second;
    const auto quote = IFullQuoteStock::get ("SH600000");
    ASSERT_TRUE (quote);
    const auto keep = [] (const Received<v1::Dyna>& list)
    {
        return [list] (const norvek::GluedQuote& q, Status) { list.add (IFullQuoteStock::to_dyna (q)); };
    };
    const auto firstKey = quote->addCallback (keep (first));
    ASSERT_TRUE (first.waitFor (1));
    const auto secondKey = quote->addCallback (keep (second));
    ASSERT_TRUE (second.waitFor (1));
    EXPECT_FALSE (firstKey.empty());
    EXPECT_NE (firstKey, secondKey);
    EXPECT_EQ (second.items()[0].code, "SH600000");
    EXPECT_GT (second.items()[0].last, 0);

    EXPECT_EQ (IFullQuoteStock::get ("SZ000001")->removeCallback (firstKey), 0u) << "a key belongs to its object";
    EXPECT_EQ (quote->removeCallback (firstKey), 1u);
    EXPECT_EQ (quote->removeCallback (firstKey), 0u);
    EXPECT_EQ (quote->removeCallback (secondKey), 1u);
}

TEST_F (LibraryCalls, UnknownLabelsHaveNoObject)
{
    EXPECT_EQ (IFullQuoteStock::get (""), nullptr);
    EXPECT_EQ (IFullQuoteStock::get ("SH999999"), nullptr);
    EXPECT_EQ (IKStock::get ({ "SH600000", 9 }), nullptr);
    EXPECT_EQ (IBlockSort::get ({ "nothing" }), nullptr);
}

TEST_F (LibraryCalls, TheCallerMayHoldALockThatTheCallbackTakes)
{
    std::mutex mutex;
    std::atomic<bool> asking { false }, inside { false };
    const Received<int> answers;
    for (int i = 0; i < 50; ++i)
    {
        std::lock_guard lock (mutex);
        asking = true;
        IKStock::GetKline ({ "SH600000", 5 }, 3, 0x7fffffff, [&, answers] (const norvek::GluedK&, Status)
        {
            {
                std::lock_guard inner (mutex);
                inside = inside || asking;
            }
            answers.add (1);
        });
        asking = false;
    }
    EXPECT_TRUE (answers.waitFor (50));
    EXPECT_FALSE (inside);
}

TEST_F (LibraryCalls, RemovalWaitsForTheRunningCall)
{
    const Received<int> entered;
    std::atomic<bool> left { false };
    const auto quote = IFullQuoteStock::get ("SH600000");
    const auto key = quote->addCallback ([&left, entered] (const norvek::GluedQuote&, Status)
    {
        entered.add (1);
        std::this_thread::sleep_for (milliseconds (150));
        left = true;
    });
    ASSERT_TRUE (entered.waitFor (1));
    EXPECT_EQ (quote->removeCallback (key), 1u);
    EXPECT_TRUE (left);
}

TEST_F (LibraryCalls, ACallbackMayRemoveItself)
{
    struct Shared { std::mutex mutex; std::string key; };
    const auto shared = std::make_shared<Shared>();
    const Received<unsigned> removed;
    const auto ticks = ITick::get ("SH600000");              // its snapshot has several batches: the first must be the last call
    {
        std::lock_guard lock (shared->mutex);
        shared->key = ticks->addCallback ([=] (const norvek::Ticks&, Status)
        {
            std::lock_guard inner (shared->mutex);
            removed.add (ticks->removeCallback (shared->key));
        });
    }
    ASSERT_TRUE (removed.waitFor (1));
    std::this_thread::sleep_for (milliseconds (100));
    EXPECT_EQ (removed.items(), std::vector<unsigned> { 1 });
}

TEST_F (LibraryCalls, NothingComesAfterRemovalFromFourThreads)
{
    constexpr int rounds = 25'000;
    std::atomic<int> late { 0 }, overlapping { 0 };
    std::vector<std::thread> threads;
    for (int number = 0; number < 4; ++number)
        threads.emplace_back ([&]
        {
            const auto objects = someQuotes();
            for (int i = 0; i < rounds; ++i)
            {
                struct State { std::atomic<bool> removed { false }, running { false }; };
                const auto state = std::make_shared<State>();
                const auto& object = objects[static_cast<size_t> (i) % objects.size()];
                const auto key = object->addCallback ([&, state] (const norvek::GluedQuote&, Status)
                {
                    overlapping += state->running.exchange (true) ? 1 : 0;
                    late += state->removed ? 1 : 0;
                    state->running = false;
                });
                if (i % 50 == 0)
                    std::this_thread::sleep_for (milliseconds (3));        // some get their snapshot in the meantime
                object->removeCallback (key);
                state->removed = true;
            }
        });
    for (auto& thread : threads)
        thread.join();
    std::this_thread::sleep_for (milliseconds (50));
    EXPECT_EQ (late, 0);
    EXPECT_EQ (overlapping, 0);
}

TEST_F (LibraryCalls, TheSameWhileTheConnectionComesAndGoes)
{
    std::atomic<bool> finished { false };
    std::atomic<int> late { 0 }, afterTheEnd { 0 };
    std::thread trouble ([&]
    {
        while (! finished)
        {
            ClearGrpc();
            tkhd::get ("1", [] (auto&&...) {});              // connects anew
            std::this_thread::sleep_for (milliseconds (40));
        }
    });
    std::vector<std::thread> threads;
    for (int number = 0; number < 3; ++number)
        threads.emplace_back ([&, name = std::to_string (number)]
        {
            const auto ticks = ITick::get ("SH600000");
            for (int i = 0; i < 60; ++i)
            {
                struct State { std::atomic<bool> removed { false }, ended { false }; };
                const auto state = std::make_shared<State>();
                const auto key = ticks->addCallback ([&, state] (const norvek::Ticks&, Status) { late += state->removed ? 1 : 0; });
                pzgx::subscribe (name, [&, state] (auto&&, auto&&, Status status)
                {
                    late += state->removed ? 1 : 0;
                    afterTheEnd += state->ended ? 1 : 0;
                    state->ended = status == Status::ended;
                });
                std::this_thread::sleep_for (milliseconds (i % 30));
                ticks->removeCallback (key);
                pzgx::unsubscribe (name);
                state->removed = true;
            }
        });
    for (auto& thread : threads)
        thread.join();
    finished = true;
    trouble.join();
    EXPECT_EQ (late, 0);
    EXPECT_EQ (afterTheEnd, 0);
}

TEST_F (LibraryCalls, PushesKeepTheirOrder)
{
    const Received<Answer> pushes;
    tkhd::subscribe (into (pushes));
    for (int i = 0; i < 20; ++i)
        ASSERT_EQ (control ("push tkhd '" + std::to_string (i) + "'").exitCode, 0);
    ASSERT_TRUE (pushes.waitFor (20));
    for (int i = 0; i < 20; ++i)
        EXPECT_EQ (pushes.items()[static_cast<size_t> (i)].text, std::to_string (i));
    tkhd::unsubscribe();
}

TEST_F (LibraryCalls, SubscribingAgainReplacesTheCallback)
{
    const Received<Answer> first, second, other;
    pzgx::subscribe ("1.0", into (first));
    pzgx::subscribe ("1.0", into (second));
    pzgx::subscribe ("2.0", into (other));
    control ("push pzgx 1.0 '{}'");
    EXPECT_TRUE (second.waitFor (1));
    pzgx::unsubscribe ("1.0");
    control ("push pzgx '{}'");
    EXPECT_TRUE (other.waitFor (1));
    EXPECT_EQ (first.count(), 0u);
    EXPECT_EQ (second.count(), 1u);
}

TEST (LibraryEnd, CallsAreHarmlessBeforeTheStartAndAfterTheEnd)
{
    const auto tryEverything = []
    {
        v1::ObjInfo info;
        std::vector<v1::stBlock> blocks;
        EXPECT_FALSE (v1::QZdata_GetGoodsinfo (info, "SH600000", 0));
        EXPECT_EQ (v1::QZdata_GetBlockInfoWithType (v1::eBlockType::region, blocks), 0);
        EXPECT_EQ (IFullQuoteStock::get ("SH600000"), nullptr);
        const auto forbidden = [] (auto&&...) { ADD_FAILURE() << "called"; };
        IKStock::GetAllKline ({ "SH600000", 5 }, forbidden);
        tkhd::get ("1", forbidden);
        tkhd::subscribe (forbidden);
        tkhd::unsubscribe();
        WaitForConnected ("", forbidden, 1, 1, false);
        AddGMonitor (forbidden);
        ClearGrpc();
        EXPECT_EQ (v1::QZdata_SpiritChange ("6", 10, [] (const auto& found) { EXPECT_TRUE (found.empty()); }, 63), 0);
        dvx_fini();
    };
    tryEverything();

    dvx_init ("[net]\ndelay=0\n");
    const auto quote = IFullQuoteStock::get ("SH600000");
    const Received<int> entered;
    std::atomic<bool> left { false }, ended { false }, late { false };
    const auto key = quote->addCallback ([&, entered] (const norvek::GluedQuote&, Status)
    {
        late = late || ended;
        entered.add (1);
        std::this_thread::sleep_for (milliseconds (100));
        left = true;
    });
    ASSERT_TRUE (entered.waitFor (1));
    for (int i = 0; i < 100; ++i)
        tkhd::get ("1", [&] (auto&&...) { late = late || ended; });
    dvx_fini();
    ended = true;
    EXPECT_TRUE (left) << "the end waits for a running call";
    EXPECT_EQ (quote->removeCallback (key), 0u);
    EXPECT_FALSE (quote->addCallback ([] (auto&&...) {}).empty());
    tryEverything();
    EXPECT_FALSE (late);
}
