// The dialogs around the watch lists, used without their windows.
#include "WatchListTest.h"

#include "mystock/AddStock.h"
#include "mystock/BatchOperation.h"
#include "mystock/ChooseGroup.h"
#include "mystock/CodeList.h"
#include "mystock/GroupTabs.h"
#include "mystock/HistoryIncome.h"
#include "mystock/SearchHistory.h"
#include "mystock/StockSelect.h"
#include "tests/support/FindChild.h"

class Dialogs : public WatchListTest
{
protected:
    void SetUp() override
    {
        WatchListTest::SetUp();
        signIn ("demo4", "10004");
    }
    static void press (juce::Component& panel, const juce::String& text)
    {
        getChild<juce::Button> (panel, [&] (auto& button) { return button.getButtonText() == text; }).onClick();
    }
};

TEST_F (Dialogs, GroupsChangeOnlyWhenConfirmed)
{
    const GroupName a ("甲"_s), b ("乙"_s);
    manager().createGroup (a);
    manager().createGroup (b);
    manager().addStock ("SH600000", a);
    manager().addStock ("SZ000001", b);

    ChooseBlockPanel panel;
    const auto select = [&] (int row)
    {
        const auto position = juce::Point<float> (20.0f, 20.0f + 31.0f * (float) row);
        panel.mouseDown ({ juce::Desktop::getInstance().getMainMouseSource(), position, juce::ModifierKeys::leftButtonModifier,
                           0, 0, 0, 0, 0, &panel, &panel, juce::Time(), position, juce::Time(), 1, false });
    };
    const auto rename = [&] (int row, const juce::String& name)
    {
        select (row);
        panel.startRenaming();
        panel.enterName (name);
    };
    panel.refresh (false);
    rename (0, "丙"_s);                                  // the names change places
    rename (1, "甲"_s);
    rename (0, "乙"_s);
    EXPECT_EQ (here(), "自选股=;甲=SH600000;乙=SZ000001"_s);
    panel.startNewGroup();
    panel.enterName ("丁"_s);
    panel.addCodes ({ "SH600519", "SZ000002" });
    panel.apply();
    EXPECT_EQ (here(), "自选股=;乙=SH600000;甲=SZ000001;丁=SH600519,SZ000002"_s);
    EXPECT_FALSE (panel.ranOutOfRoom());

    panel.refresh (true);
    EXPECT_EQ (panel.getSelectedGroupName().text, "丁"_s) << "the mark follows the name";
    panel.keyPressed (juce::KeyPress (juce::KeyPress::upKey));
    EXPECT_EQ (panel.getSelectedGroupName().text, "甲"_s);
    select (0);
    panel.deleteSelected();                              // the default group stays
    select (1);
    panel.deleteSelected();
    panel.apply();
    EXPECT_EQ (here(), "自选股=;甲=SZ000001;丁=SH600519,SZ000002"_s);

    while (manager().createGroup()) {}
    panel.refresh (false);
    bool isRefused = false;
    juce::MessageManager::callAsync ([&] { isRefused = juce::ModalComponentManager::getInstance()->cancelAllModalComponents(); });
    panel.startNewGroup();
    runMessageLoop (5);
    EXPECT_TRUE (isRefused) << "nobody names a group that can't be kept";
}

TEST_F (Dialogs, AGroupKeepsItsNameIfAnotherDeviceTookTheNewOneMeanwhile)
{
    manager().createGroup (GroupName ("甲"_s));
    ChooseBlockPanel panel;
    panel.refresh (false);
    panel.keyPressed (juce::KeyPress (juce::KeyPress::downKey));
    panel.startRenaming();
    panel.enterName ("乙"_s);
    manager().createGroup (GroupName ("乙"_s));
    panel.apply();
    EXPECT_EQ (here(), "自选股=;甲=;乙="_s);
}

TEST_F (Dialogs, ASecondReturnDeletesNoNewGroup)
{
    manager().createGroup (GroupName ("甲"_s));
    ChooseBlockPanel panel;
    panel.refresh (false);
    panel.keyPressed (juce::KeyPress (juce::KeyPress::downKey));
    panel.deleteSelected();
    panel.startNewGroup();
    panel.enterName ("甲"_s);
    panel.addCodes ({ "SH600519" });
    panel.apply();
    panel.apply();
    EXPECT_EQ (here(), "自选股=;甲=SH600519"_s);
}

TEST_F (Dialogs, SharesAreNotForgottenWhereNoGroupIsChosen)
{
    ChooseBlockPanel panel;
    int dialogs = 0;
    juce::MessageManager::callAsync ([&] { press (panel, "确 定"_s); });
    juce::MessageManager::callAsync ([&]
    {
        dialogs = juce::ModalComponentManager::getInstance()->getNumModalComponents();
        juce::ModalComponentManager::getInstance()->cancelAllModalComponents();
    });
    EXPECT_FALSE (panel.showPanel (true));
    EXPECT_EQ (dialogs, 2) << "请选择板块";
}

TEST (GroupNames, HaveFourCharactersAndNoBlank)
{
    juce::TextEditor field;
    field.setInputFilter (new CInputMyStockBlockFilter, true);
    for (const auto& [copied, name] : { std::pair ("\t\u3000科技 板块\n"_s, "科技板块"_s), { "科\u200b技/板块"_s, "科技板块"_s }, { "\u3000"_s, ""_s },
                                        { "新能源汽车"_s, "新能源汽"_s } })
    {
        field.setText ("新建组2"_s);
        field.selectAll();
        field.insertTextAtCaret (copied);
        EXPECT_EQ (field.getText(), name);
    }
}

TEST_F (Dialogs, BatchCountsItsTicks)
{
    juce::StringArray codes;
    for (int i = 0; i < 25; ++i)
        codes.add ("SH" + juce::String (600000 + i));
    manager().addStocks (codes, own);
    BatchOperationPanel panel;
    panel.setStocks (codes, { "SH600002", "SH600005", "SH600007" }, own);
    EXPECT_EQ (panel.getTitle(), "代码批量操作[3/25]"_s);
    press (panel, "反 选"_s);
    EXPECT_EQ (panel.getTitle(), "代码批量操作[22/25]"_s);
    press (panel, "从板块中删除"_s);
    EXPECT_EQ (panel.getTitle(), "代码批量操作[0/3]"_s);
    EXPECT_EQ (manager().getGroupCodes (own), "SH600002,SH600005,SH600007");

    manager().addStocks (codes, own);
    panel.setStocks (codes, {}, own);
    auto& list = getChild<juce::ListBox> (panel);
    // The wheel brings another row under the mouse
    for (const auto& [row, inSeries] : { std::pair (3, 1), { 3, 2 }, { 4, 3 }, { 4, 4 }, { 5, 1 }, { 6, 1 }, { 6, 1 } })
        list.getModel()->listBoxItemClicked (row, { juce::Desktop::getInstance().getMainMouseSource(), {}, juce::ModifierKeys::leftButtonModifier,
                                                    0, 0, 0, 0, 0, &list, &list, {}, {}, {}, inSeries, false });
    EXPECT_EQ (panel.getTitle(), "代码批量操作[3/25]"_s);

    list.getViewport()->setViewPosition (0, 2 * 24 + 18);                // of the third row, only the lower edge is in sight
    press (panel, "选中本屏"_s);
    press (panel, "从板块中删除"_s);
    for (const auto& [code, isLeft] : { std::pair ("SH600002", true), { "SH600003", false }, { "SH600016", false }, { "SH600017", true } })
        EXPECT_EQ (manager().getGroupCodes (own).contains (code), isLeft) << code;
}

TEST_F (Dialogs, AShareIsChosenByItsCodeAndTheButtonOrInTheListByReturn)
{
    CStockSelect dialog;
    getChild<MyEditor> (dialog).setText ("600036");      // on a busy machine, the click comes before its search
    juce::MessageManager::callAsync ([] { juce::ModalComponentManager::getInstance()->cancelAllModalComponents(); });      // "请先选择股票"
    press (dialog, "确 定"_s);
    EXPECT_EQ (dialog.getResult().code, "SH600036");

    dialog.showBlock ("SZI00131");
    dialog.choose (0);
    getChild<juce::ListBox> (dialog).getModel()->returnKeyPressed (0);
    EXPECT_TRUE (dialog.getResult().code.startsWith ("SZ30")) << dialog.getResult().code;
    getChild<MyEditor> (dialog).showText ({});
    dialog.keyPressed (juce::KeyPress ('6', {}, '6'));
    EXPECT_EQ (getChild<MyEditor> (dialog).getText(), "6") << "typed while the list has the keyboard";
}

TEST_F (Dialogs, AddingAllAddsWhatFits)
{
    juce::StringArray codes;
    for (int i = 0; i < 190; ++i)
        codes.add ("SH" + juce::String (600000 + i));
    manager().addStocks (codes, own);
    std::vector<v1::ObjInfo> found;
    for (const auto* code : { "SZ000001", "SH600000", "SZ000002" })
        v1::QZdata_GetGoodsinfo (found.emplace_back(), code, 0);
    CCodeList list (own);
    list.setResults (found);
    int changes = 0;
    const auto handle = getWatchLists().changed.subscribe ([&] (auto...) { ++changes; });
    EXPECT_TRUE (list.addAll());
    EXPECT_EQ (changes, 1);
    EXPECT_EQ (manager().getGroupStocks (own).size(), 192);
    EXPECT_TRUE (KeyboardSpiritHistory::getInstance()->getRecords (2, 0).empty());
    EXPECT_TRUE (list.removeAll());
    EXPECT_EQ (manager().getGroupStocks (own).size(), 189);
    list.toggle (0);
    EXPECT_TRUE (list.isInGroup (0));
    EXPECT_EQ (KeyboardSpiritHistory::getInstance()->getRecords (2, 0).size(), 1u);
}

TEST_F (Dialogs, TheNextCodeIsTypedOverTheFormerOne)
{
    CodeListComponent panel (own);
    panel.addToDesktop (0);
    panel.setVisible (true);
    auto& field = getChild<juce::TextEditor> (panel);
    EXPECT_TRUE (waitUntil ([&] { return field.hasKeyboardFocus (false); }));
    for (const auto* code : { "000002", "699999", "600036" })                   // nobody has the second
    {
        field.insertTextAtCaret (code);                  // the keys of a fast typist come before the toolkit tells the new text
        panel.getPeer()->handleKeyPress (juce::KeyPress (juce::KeyPress::returnKey));
    }
    EXPECT_EQ (manager().getGroupCodes (own), "SH600036,SZ000002");

    runMessageLoop (20);
    getChild<juce::ImageButton> (panel, [] (auto& button) { return button.isVisible() && button.getWidth() < 30; }).onClick();       // ×
    EXPECT_TRUE (waitUntil ([&] { return panel.getState() == CodeListComponent::State::history; }));
}

TEST_F (Dialogs, AFileIsChosenWithoutLeavingTheRunFolder)
{
    const auto here = juce::File::getCurrentWorkingDirectory(), list = here.getChildFile ("my list.txt"),
               zenity = here.getChildFile ("programs/zenity");
    list.replaceWithText ("600000\n000001");
    zenity.create();
    zenity.replaceWithText ("#!/bin/sh\necho '" + list.getFullPathName() + "'\n", false, false, "\n");      // in place of the desktop's dialog
    zenity.setExecutePermission (true);
    const auto path = juce::SystemStats::getEnvironmentVariable ("PATH", {});
    setenv ("PATH", (zenity.getParentDirectory().getFullPathName() + ":" + path).toRawUTF8(), 1);
    unsetenv ("KDE_FULL_SESSION");                       // KDE has a dialog of its own

    CodeListComponent panel (own);
    press (panel, "上传"_s);
    EXPECT_EQ (juce::File::getCurrentWorkingDirectory(), here);
    EXPECT_TRUE (waitUntil ([&] { return panel.getState() == CodeListComponent::State::imported; }));
    EXPECT_EQ (panel.getList().getNumResults(), 2);
    here.setAsCurrentWorkingDirectory();
    setenv ("PATH", path.toRawUTF8(), 1);
}

TEST_F (Dialogs, StatisticsComeFromTheSecuritysOwnBars)
{
    selfStockIncome panel ("SH600000"), ofBShare ("SH900950");
    EXPECT_EQ (panel.getText ("attackTimes"), "一"_s);
    ASSERT_TRUE (waitUntil ([&] { return panel.hasFigures(); }));
    EXPECT_GT (panel.getText ("attackTimes").getIntValue(), 10);
    EXPECT_TRUE (panel.getText ("winRatio").endsWith ("%"));
    const double won = panel.getText ("winRatio").getDoubleValue() / 100 * panel.getText ("attackTimes").getIntValue();
    EXPECT_NEAR (won, std::round (won), 0.005);
    EXPECT_EQ (ofBShare.getText ("winRatio"), "一"_s);

    const auto total = panel.createComponentSnapshot ({ 0, 62, panel.getWidth(), 48 });
    bool isRed = false;
    for (int i = 0; i < total.getWidth() * total.getHeight(); ++i)
        isRed |= total.getPixelAt (i % total.getWidth(), i / total.getWidth()) == juce::Colours::red;
    EXPECT_EQ (isRed, panel.getText ("totalEarning").getDoubleValue() > 0) << "a loss is green";
}
