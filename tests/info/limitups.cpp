// Shares at their limit, and the sectors they come from.
#include "info/LimitUpData.h"
#include "tests/info/Info.h"
#include "tests/widgets/Mouse.h"

using namespace library_test;

namespace
{
struct Watcher final : LimitUp_InfoData::CListener
{
    explicit Watcher (LimitUp_InfoData& data) { data.listener = this; }
    void limitUpDataChanged() override { ++changes; }
    int changes = 0;
};

bool holds (const LimitUp_InfoData& data, const juce::String& code)
{
    return std::ranges::find (data.getStocks(), code, &LimitUp_StockRecord::stockCode) != data.getStocks().end();
}
}

class LimitUpPanels : public InfoTest {};

TEST_F (LimitUpPanels, APushKeepsTheOtherRowsAndEveryPanelGetsIt)
{
    LimitUp_InfoData first;
    auto second = std::make_unique<LimitUp_InfoData>();
    first.requestStockList();
    second->requestStockList();
    ASSERT_TRUE (waitUntil ([&] { return holds (first, "SH600952") && holds (*second, "SH600952"); }));
    EXPECT_EQ (std::ranges::find (first.getStocks(), juce::String ("SH600952"), &LimitUp_StockRecord::stockCode)->combat,
               juce::String::fromUTF8 ("3连板"));

    // Two pushes before the message thread takes either.
    control ("push ztzb '{\"code\":1103,\"data\":{\"success\":true,\"nodePath\":\"/\","
             "\"nodeContent\":\"{\\\"1\\\":{\\\"rowNum\\\":901,\\\"stockCode\\\":\\\"SH600001\\\"}}\"}}'");
    control ("push ztzb '{\"code\":1103,\"data\":{\"success\":true,\"nodePath\":\"/\","
             "\"nodeContent\":\"{\\\"1\\\":{\\\"rowNum\\\":902,\\\"stockCode\\\":\\\"SH600004\\\"}}\"}}'");
    second = nullptr;
    ASSERT_TRUE (waitUntil ([&] { return holds (first, "SH600001") && holds (first, "SH600004"); }));
    EXPECT_EQ (first.getStocks().front().rowNum, 902);
    EXPECT_TRUE (holds (first, "SH600952"));

    // What happened while the subscription was gone is asked for.
    control ("end ztzb");
    reachLimit ("SH600000");
    EXPECT_TRUE (waitUntil ([&] { return holds (first, "SH600000"); }));
}

TEST_F (LimitUpPanels, ANewDayClearsOnce)
{
    LimitUp_InfoData data;
    Watcher watcher (data);
    data.requestStockList();
    ASSERT_TRUE (waitUntil ([&] { return ! data.getStocks().empty(); }));
    control ("clock nextday");
    ASSERT_TRUE (waitUntil ([&] { return data.getStocks().empty(); }));
    const int changes = watcher.changes;
    runMessageLoop (7000);                               // two more quotes before the first trade
    EXPECT_EQ (watcher.changes, changes);
}

TEST_F (LimitUpPanels, RowsOfTheDayBeforeGoAlsoWhenTheOpeningWasMissed)
{
    LimitUp_InfoData data;
    data.requestStockList();
    const auto isOfDay = [&] (int day)
    {
        return ! data.getStocks().empty() && std::ranges::all_of (data.getStocks(), [&] (const auto& stock)
        {
            return juce::Time (stock.tradeDateTime * 1000).getDayOfMonth() == day;
        });
    };
    const auto newDay = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([&] { data.askAgain(); });  // as the page does
    control ("clock '2024-05-13 14:58:00'");
    ASSERT_TRUE (waitUntil ([&] { return isOfDay (13); }));
    control ("clock '2024-05-14 10:30:00'");
    EXPECT_TRUE (waitUntil ([&] { return isOfDay (14); }));
}

TEST_F (LimitUpPanels, TheListComesBackWithItsPlaceAndMark)
{
    const auto left = makePanel ("Limitup");
    left->setSize (400, 80);                             // lower than its rows
    auto& list = getChild<juce::ListBox> (*left);
    ASSERT_TRUE (waitUntil ([&] { return list.getModel()->getNumRows() > 3; }));
    list.getViewport()->setViewPosition (0, 35);
    list.getModel()->listBoxItemClicked (2, makeMouseEvent (list, {}, {}, juce::ModifierKeys::leftButtonModifier));

    control ("next ztzb::get fail");                     // the question is repeated
    const auto back = PanelFactory::getInstance()->create ({ .componentName = "Limitup", .stateToRestore = left->getPageState() });
    back->setSize (400, 80);
    auto& same = getChild<juce::ListBox> (*back);
    EXPECT_TRUE (waitUntil ([&] { return same.getSelectedRow() == 2; }));
    EXPECT_EQ (same.getViewport()->getViewPositionY(), 35);

    const auto place = same.getRowPosition (2, true);
    const int rows = same.getModel()->getNumRows();
    reachLimit ("SH600000");
    ASSERT_TRUE (waitUntil ([&] { return same.getModel()->getNumRows() > rows; }));
    EXPECT_EQ (same.getRowPosition (same.getSelectedRow(), true), place) << "a new row at the top moves nothing under the reader";
}

TEST_F (LimitUpPanels, TheMarkFollowsItsSector)
{
    auto panel = makePanel ("LimitUpBlockAnalysis");
    auto& table = getChild<juce::TableListBox> (*panel);
    LimitUp_InfoData data;
    data.requestBlockList();
    ASSERT_TRUE (waitUntil ([&] { return table.getSelectedRow() == 0; }));
    const auto countCommands = [&]
    {
        return std::ranges::count_if (frame.commands, [] (const auto& command) { return command.getNumber() == 200; });
    };
    ASSERT_TRUE (waitUntil ([&] { return countCommands() == 1; }));

    table.selectRow (3);
    ASSERT_TRUE (waitUntil ([&] { return countCommands() == 2; }));
    const auto chosen = frame.commands.back().getText ("Code");
    const auto event = makeMouseEvent (table, {}, {}, juce::ModifierKeys::leftButtonModifier);
    table.getModel()->cellClicked (3, 2, event);

    // The sectors of these shares move up, past the marked one.
    const auto rows = data.getBlocks().size();
    for (const auto* code : { "SH600000", "SH600519", "SZ000001", "SZ000002" })
        reachLimit (code);
    ASSERT_TRUE (waitUntil ([&] { return data.getBlocks().size() > rows; }));
    runMessageLoop (3500);
    EXPECT_EQ (countCommands(), 2);
    EXPECT_TRUE (waitUntil ([&]
    {
        const auto& blocks = data.getBlocks();
        const int row = table.getSelectedRow();
        return juce::isPositiveAndBelow (row, (int) blocks.size()) && blocks[static_cast<size_t> (row)].indexCode == chosen;
    }));
    table.getModel()->cellDoubleClicked (3, 2, event);
    EXPECT_TRUE (waitUntil ([&] { return frame.commands.back().getNumber() == 201; }));
    EXPECT_EQ (frame.commands.back().getText ("Code"), chosen) << "a double click during which they moved";
    table.selectRow (0);
    ASSERT_TRUE (waitUntil ([&] { return countCommands() == 3; }));
    EXPECT_NE (frame.commands.back().getText ("Code"), chosen);

    table.selectRow (3);
    ASSERT_TRUE (waitUntil ([&] { return countCommands() == 4; }));
    const auto left = frame.commands.back().getText ("Code");
    table.keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
    EXPECT_TRUE (waitUntil ([&] { return frame.commands.back().getNumber() == 201; })) << "Return opens it, too";
    const auto again = PanelFactory::getInstance()->create ({ .componentName = "LimitUpBlockAnalysis", .stateToRestore = panel->getPageState() });
    EXPECT_EQ (again->getPageState()["Sector"].toString(), left) << "also when it is left again at once";
    ASSERT_TRUE (waitUntil ([&] { return countCommands() == 5; }));
    EXPECT_EQ (frame.commands.back().getText ("Code"), left) << "the page comes back with it";

    const auto state = panel->getPageState();
    control ("clock nextday");
    const auto early = PanelFactory::getInstance()->create ({ .componentName = "LimitUpBlockAnalysis", .stateToRestore = state });
    EXPECT_TRUE (waitUntil ([&] { return early->getPageState()["Sector"].toString().isEmpty(); }))
        << "a day without sectors yet begins with its first one";
}
