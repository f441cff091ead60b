// The list of a selection, and the rows of conditions over it.
#include "tests/RankList/Lists.h"

#include "selection/ConditionPanel.h"
#include "selection/LastResult.h"
#include "selection/ResultList.h"
#include "shell/framework/BaseContent.h"

using Results = ListTest;

TEST_F (Results, TheFileHasTheSelectionBeforeTheOneOnShow)
{
    const auto file = juce::File::getCurrentWorkingDirectory().getChildFile ("UserCustom/SelectStockCode");
    file.deleteFile();
    auto list = makePanel<CSelectStockResult> ("{}");
    const auto tell = [&] (const ComponentCommand& command) { list->handleMessage (CallsMessage (command.toJson())); };
    const auto start = [&] { tell (ComponentCommand (213)); };
    const auto end = [&] (const juce::StringArray& codes) { tell (ComponentCommand (214).set ("codes", codes).set ("FoundsTop", true)); };

    BaseContent page;
    page.addChildComponent (*list);
    EXPECT_TRUE (list->keyPressed (juce::KeyPress (juce::KeyPress::returnKey))) << "no share was found, and the page would open any";
    start();
    EXPECT_EQ (BaseContent::getPartWithKeyboard(), &page) << "the next keys are for the shares found";
    EXPECT_FALSE (file.exists());
    end ({ "SH600000", "SZ000001" });
    EXPECT_EQ (codeAt (list->getShareList(), 1), "SZ000001") << "in the order received";
    start();
    EXPECT_EQ (list->getStockCode(), "");
    EXPECT_EQ (list->getComponentParams().code, "") << "F10 would open its figures";
    EXPECT_TRUE (list->keyPressed (juce::KeyPress (juce::KeyPress::returnKey))) << "the page would open another share";
    page.addToDesktop (0);
    page.setVisible (true);
    page.addAndMakeVisible (*list);
    EXPECT_TRUE (list->getShareList().isParentOf (list->createKeyboardFocusTraverser()->getDefaultComponent (list.get())))
        << "after a click there, Return would save";
    EXPECT_NO_THROW (getChild<juce::Button> (*list, [] (auto& button) { return button.getButtonText() == "保存"_s; }).onClick())
        << "asks for a group, though there is nothing to save yet";
    EXPECT_THAT (file.loadFileAsString().toStdString(), testing::MatchesRegex ("浦发银行,SH600000,[0-9/]*\r\r\n平安银行,SZ000001,[0-9/]*\r\r\n"));
    tell (ComponentCommand (214).set ("failed", true));
    EXPECT_EQ (list->getShareList().getModel().getNumRows(), 2) << "the former result is back";
    EXPECT_EQ (list->getStockCode(), "SH600000");

    start();
    list = nullptr;                                      // while a selection runs
    EXPECT_GT (file.getSize(), 20);

    CLastSelectStockResult last (readLastSelection());   // 查看上次结果
    getChild<juce::TableListBox> (last).selectRow (1);
    EXPECT_TRUE (waitUntil ([&] { return ! mainContent.commands.empty() && mainContent.commands.back().getText ("Code") == "SZ000001"; }));
}

TEST_F (Results, AResultComesBackInItsOrderWithItsShare)
{
    const auto tell = [] (CSelectStockResult& list, const ComponentCommand& command) { list.handleMessage (CallsMessage (command.toJson())); };
    const auto found = ComponentCommand (214).set ("codes", juce::StringArray { "SZ000001", "SH600000", "SH600519" });
    const auto comeBack = [&] (const CSelectStockResult& list)
    {
        auto again = std::make_unique<CSelectStockResult> (PanelContext {
            .componentName = "SelectStockResult", .stateToRestore = list.getPageState() });
        again->setVisible (true);
        again->setSize (1280, 800);
        tell (*again, ComponentCommand (213).set ("isPageReopened", true));
        return again;
    };
    const auto expectAsAnew = [&] (CSelectStockResult& list)
    {
        tell (list, ComponentCommand (213));
        tell (list, found);
        EXPECT_EQ (list.getShareList().getModel().getRequest().sortField, 199) << "another selection begins with those that rise most";
        EXPECT_TRUE (list.getShareList().getModel().getRequest().descending);
        EXPECT_EQ (list.getShareList().getListState()["Code"].toString(), juce::String());
    };
    const auto list = makePanel<CSelectStockResult> ("{}");
    tell (*list, ComponentCommand (213));
    tell (*list, found);
    list->getShareList().getModel().setSort (198, false);
    list->getShareList().selectStock ("SH600519");
    list->getShareList().getModel().removeRow ("SZ000001");

    const auto again = comeBack (*comeBack (*list));     // left once more before its shares were there
    tell (*again, found);
    EXPECT_EQ (again->getShareList().getModel().getRequest().sortField, 198);
    EXPECT_TRUE (waitUntil ([&] { return again->getStockCode() == "SH600519"; }));
    EXPECT_EQ (again->getShareList().getModel().getNumRows(), 2) << "without the removed one";
    expectAsAnew (*again);
    expectAsAnew (*comeBack (*list));                    // which was still on its way
}

TEST_F (Results, ConditionsAreWhatWasConfirmed)
{
    CSelectStockCondition panel;
    panel.createRangeRow();
    panel.createConditionRow (false);
    panel.createSTRow();
    EXPECT_EQ (panel.getPreferredHeight (1400), 18 + 2 * 36 + 36) << "one line each";
    EXPECT_GT (panel.getPreferredHeight (700), panel.getPreferredHeight (1400));

    CSelectStockCondition low;
    low.createRangeRow();
    low.createSTRow();
    EXPECT_EQ (low.getPreferredHeight (1140), 18 + 36 + 36) << "nothing to fold, and no room kept for the button that does";

    const SelectStockChoices choices { .ranges = { "SHind365" }, .signals = { "中期彩带维持粉色"_s }, .includeST = true };
    panel.setChoices (choices);
    EXPECT_EQ (panel.getChoices(), choices) << "two signals share a caption";
    EXPECT_EQ (panel.getCommittedChoices(), SelectStockChoices());
    panel.setCommittedChoices (choices);
    panel.setSelectedConditions ({});
    EXPECT_EQ (panel.getSelectedConditions(), "");
    EXPECT_EQ (panel.getCommittedChoices(), choices);
}
