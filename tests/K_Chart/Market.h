// The library with a market of its own.
#pragma once

#include "tests/dvex/library_support.h"
#include "tests/support/MessageLoop.h"
#include "widgets/LookAndFeelManager.h"

class ChartTest : public testing::Test
{
protected:
    static void SetUpTestSuite() { CLookAndFeelMgr::getInstance(); }
    void SetUp() override { openMarket ("2024-05-10 10:30:00"); }
    void TearDown() override { dvx_fini(); }

    static void openMarket (const std::string& time)
    {
        dvx_fini();
        library_test::startMarket (time);
    }

    static int countCalls (const char* call)
    {
        const auto calls = library_test::rowsOf (library_test::parsed (library_test::control ("status").output)["calls"]);
        return static_cast<int> (std::count_if (calls.begin(), calls.end(), [call] (const juce::var& one) { return one["call"] == call; }));
    }
};
