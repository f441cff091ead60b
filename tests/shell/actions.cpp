// What keys, typed shortcuts and entries of the menus lead to.
#include "Shell.h"

#include "constants/Formulas.h"
#include "constants/FunctionKeys.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/UserManager.h"
#include "constants/Pages.h"
#include "formula/FormulaStore.h"
#include "formula/editor/ManagerWindow.h"
#include "shell/AudioPlay.h"
#include "shell/Dialogs.h"
#include "shell/FrameActions.h"
#include "shell/NavigationData.h"
#include "shell/framework/WatchLists.h"
#include "web/BrowserPool.h"
#include "tests/formula/editor/Answers.h"
#include "web/WebWindows.h"

namespace
{
// Notes what the actions ask of it.
class Frame final : public FrameActions::Owner
{
public:
    void goBack() override {}
    void openUserCenter (const juce::String&) override { asked = "user centre"; }
    void openUrlWithToken (const juce::String&) override { asked = "personal page"; }
    void openUrlInStockDetail (const juce::String&) override {}
    void showLoginWindow (const LoginRequest&) override { asked = "login"; }
    void showRegisterWindow() override {}
    void refreshAfterLogin (bool) override {}
    void setCurrentTabTitle (const juce::String&) override {}
    void onMinuteTick (int) override {}
    void confirmExit() override { asked = "exit"; }
    MainMenuComponent& getMenuBar() override { throw std::logic_error ("no menu bar here"); }
    bool searchTakesKey (const juce::KeyPress& key) override { return key.getTextCharacter() == '6'; }

    juce::String asked;
};

struct WebWindowsEnd final : testing::Environment
{
    void TearDown() override
    {
        WebDialog::deleteInstance();
        CWebComponentMgr::deleteInstance();
    }
};
[[maybe_unused]] const auto* const webWindowsEnd = testing::AddGlobalTestEnvironment (std::make_unique<WebWindowsEnd>().release());   // which owns it

class Actions : public ShellTest
{
protected:
    Actions()
    {
        tabs.setSize (8000, 20);
        host.setVisible (true);
        host.setSize (1280, 630);
        writePage ("home");
        writePage ("stock_detail");
        host.openFirstPage();
    }

    ~Actions() override
    {
        host.closeOtherPages();
        runMessageLoop (5);
    }

    // "ranklist.json SHind365" for a page that is open now, "201 stock_detail.json SH000001 0" for a command.
    juce::String resultOf (const std::function<void()>& action)
    {
        host.openPage ({ .file = "home.json", .params = { .code = "SH600000" } });
        mainContent.commands.clear();
        frame.asked.clear();
        runMessageLoop (5);
        action();
        runMessageLoop (5);

        if (auto& window = *WebDialog::getInstance(); window.isVisible())
        {
            window.closeWindow();
            return "web window";
        }
        if (frame.asked.isNotEmpty())
            return frame.asked;
        if (! mainContent.commands.empty())
        {
            const auto& command = mainContent.commands.front();
            const auto view = command.get ("extend")["DetailType"].toString(), period = command.get ("extend")["Period"].toString();
            return juce::StringArray { juce::String (command.getNumber()), command.getText ("Page"), command.getText ("Code"),
                                       command.getText ("SourceLinkage"), view, period }
                .joinIntoString (" ").replace ("  ", " ").trimEnd();
        }
        if (host.getCurrentFile() == "home.json")
            return {};
        return host.getCurrentFile() + " " + CPageMgr::getInstance()->getPage (host.getCurrentFile()).params.sourceLinkage;
    }

    Probe mainContent { { .componentName = "MAINCOMPONENT" } };
    Frame frame;
    LabelPageComponent tabs;
    PageHost host { tabs };
    FrameActions actions { frame, host };
};
}

TEST_F (Actions, TypedShortcutsOpenTheirPages)
{
    const std::pair<const char*, const char*> cases[]
    {
        { "03", "201 stock_detail.json SH000001 0" }, { "04", "201 stock_detail.json SZ399001 0" },
        { "05", "201 stock_detail.json SH600000 0" }, { "10", "201 stock_detail.json SH600000 2" }, { "06", "201 mystock.json 自选股" },
        { "1", "ranklist.json qz_1_sec_8" }, { "7", "ranklist.json SZI00131" }, { "8", "" }, { "0", "" }, { "1x", "" }, { "", "" },
        { "60", "increase_ranks.json qz_1_sec_8" }, { "66", "increase_ranks.json SZI00131" }, { "67", "" },
        { "80", "rank_9.json qz_1_sec_8" }, { "84", "rank_9.json SZI00132" }, { "85", "" },
        { "802", "rank_9.json SZI00052" }, { "803", "rank_9.json SZI00131" },
        { "615", "block_rank.json " }, { "998", "hushen_list.json qz_1_sec_7" }, { "999", "hushen_list.json qz_1_sec_6" },
        { "K", "201 stock_detail.json SH600000 1" }, { "95", "201 stock_detail.json SH600000 1 4" }, { "99", "" },
    };
    for (const auto& [code, expected] : cases)
        EXPECT_EQ (resultOf ([&, code = code] { actions.runTypedShortcut (code); }), juce::String::fromUTF8 (expected)) << code;

    for (const auto& key : FunctionKeys)
        EXPECT_NE (resultOf ([&] { actions.runTypedShortcut (key.code); }), juce::String())
            << key.code.toStdString() << ": offered, but without effect";
}

TEST_F (Actions, KeysGoToTheSearchFieldThePageAndTheFrameInThisOrder)
{
    using Key = juce::KeyPress;
    const std::pair<int, const char*> cases[]
    {
        { Key::F1Key, "201 stock_detail.json SH600000 3" }, { Key::F2Key, "201 stock_detail.json SH600000 4" },
        { Key::F3Key, "201 stock_detail.json SH000001 0" }, { Key::F4Key, "201 stock_detail.json SZ399001 0" },
        { Key::F5Key, "201 stock_detail.json SH600000 0" }, { Key::returnKey, "201 stock_detail.json SH600000 0" },
        { Key::F6Key, "201 mystock.json 自选股" }, { Key::F10Key, "201 stock_detail.json SH600000 2" }, { Key::F7Key, "" },
    };
    for (const auto& [key, expected] : cases)
        EXPECT_EQ (resultOf ([&, code = key] { EXPECT_TRUE (actions.keyPressed (Key (code))); }), juce::String::fromUTF8 (expected)) << key;

    auto& panel = *dynamic_cast<Probe*> (host.getMainPanel());
    panel.keys.clear();
    EXPECT_TRUE (actions.keyPressed (Key ('6', {}, '6')));
    EXPECT_TRUE (panel.keys.empty()) << "typed digits belong to the search field";
    panel.takesKeys = true;
    EXPECT_EQ (resultOf ([&]
    {
        dynamic_cast<Probe*> (host.getMainPanel())->takesKeys = true;
        actions.keyPressed (Key (Key::F3Key));
    }), juce::String());

    ASSERT_EQ (resultOf ([&] { actions.runTypedShortcut ("1"); }), "ranklist.json qz_1_sec_8");
    EXPECT_TRUE (actions.keyPressed (Key (Key::escapeKey)));
    EXPECT_EQ (host.getCurrentFile(), "home.json");
}

TEST_F (Actions, PagesWithoutTheirRightStayClosedWhoeverAsks)
{
    auto& users = *CUserMgr::getInstance();
    for (const bool visitor : { false, true })
    {
        users.signIn ({ .userName = "user", .loginType = visitor ? LoginType::visitor : LoginType::password, .level = 2 });
        const auto expectClosed = [&]
        {
            for (const auto* file : { "institutional_positions.json", "lh.json", "lh_list.json" })
            {
                const stMenuItem entry { .page_name = file };
                const juce::String expected (visitor ? "login" : "");
                EXPECT_EQ (resultOf ([&] { actions.runMenuEntry (entry, {}); }), expected) << file;
                EXPECT_EQ (resultOf ([&] { actions.runNavigationEntry (entry, { entry }); }), expected) << file;
            }
        };
        giveRights ({ "10135", "10138" }, false);
        expectClosed();
        giveRights ({ "10132" });                        // the others aren't even listed
        expectClosed();
        for (const auto* file : { "stock_detail.json", "web_blank.json", "ranklist.json", "home.json", "" })
            EXPECT_TRUE (actions.mayOpen ({ .page_name = file })) << file;
        EXPECT_EQ (actions.mayOpen ({ .page_name = "dy_new.json" }), ! visitor) << "as the page whose sidebar has it";
    }
    users.signOut();
    giveRights ({});
}

TEST_F (Actions, F10KnowsNothingOfAnIndex)
{
    host.openPage ({ .file = "home.json", .params = { .code = "SH000001" } });
    runMessageLoop (5);
    mainContent.commands.clear();
    EXPECT_TRUE (actions.keyPressed (juce::KeyPress (juce::KeyPress::F10Key)));
    runMessageLoop (5);
    EXPECT_TRUE (mainContent.commands.empty());
}

TEST_F (Actions, ADiagnosisBeginsWithAShareWhateverIsOnShow)
{
    writePage ("diagnose_stock");
    auto& getStocks = getWatchLists().getGroupStocks;
    const juce::ScopedValueSetter<std::decay_t<decltype (getStocks)>> watched (getStocks, [] (const GroupName&)
    {
        return juce::StringArray { "SZ399001", "SZ000002", "SH600000" };
    });
    const juce::String sector ("QZ881105"), member (findBlock (sector).members.at (0));
    for (const auto& [shown, expected] : { std::pair<juce::String, juce::String> { "SH600519", "SH600519" },
                                           { "SH000001", "SZ000002" }, { "", "SZ000002" }, { sector, member } })
    {
        host.openPage ({ .file = "home.json", .params = { .code = shown } });
        runMessageLoop (5);
        actions.runMenuEntry ({ .menu_name = "智能诊股"_s, .page_name = "diagnose_stock.json" }, {});
        runMessageLoop (5);
        EXPECT_EQ (host.getCurrentFile(), "diagnose_stock.json");
        EXPECT_EQ (host.getParamsOfShownPage().code, expected) << shown;
    }
}

TEST_F (Actions, KeysForASecurityAreMeantForThePartInUse)
{
    fileInRunFolder ("Page/pair.json").replaceWithText (R"({"FIRSTCOMPONENT":{"CONTENTNAME":"Probe_list","Archive":{"mainModule":true}},
                                                            "SECONDCOMPONENT":{"CONTENTNAME":"Probe_chart"}})");
    host.openPage ({ .file = "pair.json" });
    auto *list = findProbe (host, "Probe_list"), *chart = findProbe (host, "Probe_chart");
    ASSERT_TRUE (list != nullptr && chart != nullptr);
    list->takesKeys = true;                              // and would act on its own row
    chart->findParentBaseContent()->takeKeyboard();
    EXPECT_TRUE (actions.keyPressed (juce::KeyPress (juce::KeyPress::deleteKey)));
    chart->params.code = "SH000001";
    EXPECT_TRUE (actions.keyPressed (juce::KeyPress (juce::KeyPress::F10Key)));
    EXPECT_TRUE (list->keys.empty());
}

// The manager is modal: the key press is over before it opens.
TEST_F (Actions, CtrlFOpensTheFormulaManager)
{
    auto formula = makeFormula (0);
    formula->setName ("均线");
    formula->setGroupText ("我的");
    CFormulaMgr::getInstance()->addFormula (formula);
    const auto close = [] (CQZCommonDialog& dialog) { dialog.exitModalState (dialogClosed); };
    Answers answers ({ [&] (CQZCommonDialog& dialog)
    {
        auto& manager = dynamic_cast<CFormulaMainComponent&> (*dialog.getContentComponent());
        EXPECT_TRUE (manager.selectItem ("均线"_s, formulaLevel));
        manager.preview();
        close (dialog);
    }, close });
    EXPECT_TRUE (actions.keyPressed ({ 'f', juce::ModifierKeys::ctrlModifier, 0 }));
    EXPECT_TRUE (waitUntil ([&] { return answers.said.size() == 2 && juce::Component::getCurrentlyModalComponent() == nullptr; }));
    EXPECT_EQ (answers.said[1], "预览失败K线图无法打开！"_s);                       // no chart is on the pages here
    EXPECT_TRUE (isStockDetailPage (host.getCurrentFile()));
    CFormulaMgr::getInstance()->removeFormula ("均线");
}

TEST_F (Actions, TheChosenSoundIsKept)
{
    for (const auto sound : { NoticeSound::none, NoticeSound::standard })
    {
        Answers answers ({ [&] (CQZCommonDialog& dialog)
        {
            getChild<juce::ComboBox> (dialog).setSelectedId ((int) sound);
            dialog.exitModalState (dialogOk);
        } });
        showSystemSettings();
        EXPECT_EQ (getNoticeSound(), sound);
    }
}

TEST_F (Actions, EveryNavigationEntryLeadsSomewhere)
{
    auto& store = *CFormulaMgr::getInstance();
    std::map<std::string, std::vector<std::string>> groups;
    for (const auto& group : SpecialIndicatorGroups)
        groups[group.name.toStdString()] = {};
    store.setGroupCatalogue (groups);

    for (const auto& row : NavigationPageTable)
    {
        const juce::String title = row.title;
        const stMenuItem entry { .menu_name = title, .page_name = row.page, .extend = row.address };
        if ((row.group && entry.page_name.isEmpty() && title != "成长"_s) || isHomePage (entry.page_name))
            continue;
        if (juce::File (DATA_FOLDER "/Formula").getChildFile (title + ".txt").existsAsFile())
            continue;                                    // an indicator, which the chart shows
        EXPECT_NE (resultOf ([&] { actions.runNavigationEntry (entry, { entry }); }), juce::String()) << title;
    }
}
