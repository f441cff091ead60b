// The narrow list of a watch-list group beside a chart, and what a list writes to a file.
#include "Lists.h"

#include "RankList/ColumnTitles.h"
#include "RankList/ExportWizard.h"
#include "RankList/LiteList.h"
#include "RankList/StockLists.h"
#include "shell/framework/WatchLists.h"
#include "tests/widgets/Mouse.h"

class NarrowList : public ListTest
{
protected:
    void SetUp() override
    {
        getWatchLists().getGroupStocks = [this] (const GroupName& group) { return groups[group.text]; };
    }
    void TearDown() override { getWatchLists().getGroupStocks = nullptr; }

    std::map<juce::String, juce::StringArray> groups;
};

TEST_F (NarrowList, FollowsItsGroupAndTellsTheRowThatIsChosen)
{
    groups["A"] = { "SH600000", "SZ000001", "SH600036" };
    CLiteQuotationComponent list (PanelContext { .componentName = "Lite", .pageTitle = "Page", .params = { .sourceLinkage = "A" } });
    list.setSize (270, 900);
    list.setVisible (true);
    runMessageLoop (50);
    EXPECT_EQ (countQuotes(), 3);
    EXPECT_EQ (list.getStockCode(), "SH600000") << "the first one, until a security is chosen";

    list.handleMessage (CallsMessage (ComponentCommand (200).set ("Code", "SZ000001").toJson()));
    EXPECT_EQ (list.getStockCode(), "SZ000001");
    EXPECT_TRUE (list.keyPressed (juce::KeyPress (juce::KeyPress::downKey)));
    runMessageLoop (20);
    EXPECT_EQ (announced()[announced().size() - 1], "SH600036");

    // The chosen row stays with its security while others come and go.
    groups["A"] = { "SH600519", "SH600000", "SZ000001", "SH600036" };
    getWatchLists().changed.call (WatchListChange::changed, GroupName ("A"), GroupName ("A"));
    EXPECT_EQ (list.getStockCode(), "SH600036");
    EXPECT_TRUE (list.keyPressed (juce::KeyPress (juce::KeyPress::upKey)));
    EXPECT_EQ (list.getStockCode(), "SZ000001");

    // ↓ doesn't pass over the one that takes the place of a share that was taken out.
    groups["A"] = { "SH600519", "SH600000", "SH600036", "SZ000002" };
    getWatchLists().changed.call (WatchListChange::changed, GroupName ("A"), GroupName ("A"));
    EXPECT_TRUE (list.keyPressed (juce::KeyPress (juce::KeyPress::downKey)));
    EXPECT_EQ (list.getStockCode(), "SH600036");
    EXPECT_TRUE (list.keyPressed (juce::KeyPress (juce::KeyPress::downKey)));
    EXPECT_EQ (list.getStockCode(), "SZ000002");
    groups["A"].insert (2, "SZ000001");
    getWatchLists().changed.call (WatchListChange::changed, GroupName ("A"), GroupName ("A"));
    list.handleMessage (CallsMessage (ComponentCommand (200).set ("Code", "SZ000001").toJson()));

    // The chosen row also stays when the group is renamed, or another one deleted.
    groups["B"] = std::exchange (groups["A"], {});
    getWatchLists().changed.call (WatchListChange::changed, GroupName ("B"), GroupName ("A"));
    getWatchLists().changed.call (WatchListChange::deleted, GroupName ("C"), GroupName ("C"));
    EXPECT_EQ (list.getStockCode(), "SZ000001");

    // A look at the menu of another share changes nothing, also where the chosen one is out of sight.
    list.setSize (270, 100);
    auto& view = *getChild<juce::ListBox> (list).getViewport();
    view.setViewPosition (0, view.getViewedComponent()->getHeight());
    const int place = view.getViewPositionY();
    juce::MessageManager::callAsync ([] { juce::PopupMenu::dismissAllActiveMenus(); });
    press (list, { { 100, 80 }, { 100, 80 }, juce::ModifierKeys::rightButtonModifier });
    EXPECT_EQ (list.getStockCode(), "SZ000001");
    EXPECT_EQ (view.getViewPositionY(), place);

    // Nor does a share that comes or goes above it. Only another one on show comes into sight, as soon as the list has it.
    view.setViewPosition (0, 0);
    groups["B"].insert (0, "SH600028");
    getWatchLists().changed.call (WatchListChange::changed, GroupName ("B"), GroupName ("B"));
    EXPECT_EQ (view.getViewPositionY(), 0);
    list.handleMessage (CallsMessage (ComponentCommand (200).set ("Code", "SH600030").toJson()));
    groups["B"].add ("SH600030");
    getWatchLists().changed.call (WatchListChange::changed, GroupName ("B"), GroupName ("B"));
    EXPECT_GT (view.getViewPositionY(), 0);

    list.setVisible (false);
    runMessageLoop (20);
    EXPECT_EQ (countQuotes(), 0) << "a list out of sight costs nothing";
}

TEST_F (NarrowList, AFileHoldsEveryCodeButOnlyTheFiguresOnScreen)
{
    auto list = makePanel<StockListComponent> (R"({"defaultBlock":"HS_A","QuotationViewType":27,"sortTitleId":199})");
    ASSERT_TRUE (waitUntil ([&] { return textAt (*list, 0, "ZhangFu%").isNotEmpty(); }));

    const auto all = juce::StringArray::fromLines (makeExportText (*list, { "DaiMa", "MingCheng" }, juce::File ("/list.csv")));
    EXPECT_EQ (all[0], "代码,名称,"_s);
    EXPECT_EQ (all.size() - 2, list->getModel().getNumRows()) << "titles, and an end of line behind the last row";

    const auto shown = juce::StringArray::fromLines (makeExportText (*list, { "DaiMa", "ZhangFu%" }, juce::File ("/list.txt")));
    EXPECT_LT (shown.size(), 40);
    EXPECT_EQ (shown[1], codeAt (*list, 0) + "\t" + textAt (*list, 0, "ZhangFu%") + "\t");

    // The columns are offered as they stand on the screen.
    press (list->getTable(), { { 70, 10 }, { 190, 10 } });
    ASSERT_EQ (list->getTable().getView().getColumnKeys()[1], "MingCheng");
    juce::MessageManager::callAsync ([]
    {
        auto* dialog = juce::Component::getCurrentlyModalComponent();
        EXPECT_EQ (getChild<juce::ToggleButton> (*dialog).getButtonText(), "名称"_s);
        dialog->exitModalState (0);
    });
    showExportWizard (*list);
    CQuotationTitleMgr::getInstance()->resetTitles (27);
}
