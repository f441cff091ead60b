// The simulated market in the middle of a trading day, for everything that draws minutes.
#pragma once

#include "minute/MinuteData.h"
#include "tests/dvex/library_support.h"
#include "tests/support/MessageLoop.h"
#include "widgets/LookAndFeelManager.h"

class ChartTest : public testing::Test
{
protected:
    static void startMarket (const std::string& time = "2024-05-10 10:30:00")
    {
        library_test::startMarket (time);
    }
    static void SetUpTestSuite()
    {
        CLookAndFeelMgr::getInstance();
        juce::File (DATA_FOLDER).getChildFile ("system").copyDirectoryTo (juce::File::getCurrentWorkingDirectory().getChildFile ("system"));
        startMarket();
    }
    static void TearDownTestSuite() { dvx_fini(); }

    static void control (const std::string& command)
    {
        const auto result = library_test::control (command);
        EXPECT_EQ (result.exitCode, 0) << command << ": " << result.output;
    }

    static int countSubscriptions() { return library_test::countRegistrations ("IMinStock"); }

    static std::vector<int> datesOf (const MinuteData& data)
    {
        std::vector<int> dates;
        for (const auto& [date, minutes] : data.getShownDays())
            dates.push_back (date);
        return dates;
    }
    static size_t countMinutes (const MinuteData& data)
    {
        size_t count = 0;
        for (const auto& [date, minutes] : data.getShownDays())
            count += minutes.size();
        return count;
    }
};
