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

    static int countCalls (const char* call) { return static_cast<int> (library_test::callsOf (call).size()); }
};
