#include <dvex/lifecycle.h>
#include <dvex/lookups.h>
#include <gtest/gtest.h>

#include "shell/framework/WatchLists.h"

TEST (NeighbourStock, StepsThroughTheGroupThenTheListThenTheMarket)
{
    dvx_init ("");
    getWatchLists().getGroupStocks = [] (const GroupName& group)
    {
        return group.text == "mine"   ? juce::StringArray { "SH600000", "SZ000001", "SH600004" }
             : group.text == "single" ? juce::StringArray { "SH600000" }
                                      : juce::StringArray();
    };
    getWatchLists().getGroups = [] { return std::vector { GroupName ("mine"), GroupName ("single"), GroupName ("emptied") }; };

    const juce::StringArray list { "SZ000002", "SH600000", "SH601398" };
    v1::ObjInfo next, previous;
    ASSERT_TRUE (v1::QZdata_GetGoodsinfo (next, "SH600000", 1));
    ASSERT_TRUE (v1::QZdata_GetGoodsinfo (previous, "SH600000", -1));

    const struct { ComponentParams shown; int step; juce::String expected; } cases[] =
    {
        { { .code = "SH600000", .sourceLinkage = "mine", .typeLinkage = 1, .stockList = list }, 1, "SZ000001" },
        { { .code = "SH600000", .sourceLinkage = "mine", .typeLinkage = 1 }, -1, "SH600004" },               // wraps
        { { .code = "SH600000", .sourceLinkage = "single", .typeLinkage = 1 }, 1, "" },
        { { .code = "SH601398", .sourceLinkage = "mine", .typeLinkage = 1, .stockList = list }, 1, "SH600000" },     // taken out, like the next one
        { { .code = "SH601398", .sourceLinkage = "emptied", .typeLinkage = 1, .stockList = list }, 1, "" },
        { { .code = "SH601398", .sourceLinkage = "renamed", .typeLinkage = 1, .stockList = list }, 1, "SZ000002" },
        { { .code = "SH601398", .sourceLinkage = "mine", .typeLinkage = 1 }, 1, "" },
        { { .code = "SH600000", .sourceLinkage = "mine", .typeLinkage = 0, .stockList = list }, -1, "SZ000002" },
        { { .code = "SH600000" }, 1, next.code },
        { { .code = "SH600000" }, -1, previous.code },
        { { .code = "XX000000" }, 1, "" },
        { {}, 1, "" },
    };
    for (const auto& [shown, step, expected] : cases)
        EXPECT_EQ (getNeighbourStock (shown, step), expected) << shown.code << " " << shown.sourceLinkage << " " << step;
    getWatchLists() = {};
    dvx_fini();
}
