// Conditions, what the exchange is asked, and the files of saved combinations.

#include "tests/RankList/Lists.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"
#include "selection/BlockChooser.h"
#include "selection/conditions/BasicSelectStock.h"
#include "selection/conditions/ChooserPages.h"
#include "selection/conditions/ParameterBox.h"
#include "widgets/Dialogs.h"

namespace
{
st_condition makeCondition (const juce::String& name, const juce::String& keyWord, Comparison comparison,
                            double first, double second = 0, int decimals = 2, double unit = 1)
{
    st_condition condition;
    condition.name = name;
    condition.keyWord = keyWord;
    condition.isFormula = false;
    condition.varType = static_cast<int> (comparison);
    condition.hasFirstCondition = true;
    condition.firstValue = first;
    condition.hasSecondCondition = comparison == Comparison::between;
    condition.secondValue = second;
    condition.decimalDigits = decimals;
    condition.unit = unit;
    return condition;
}

struct TemporaryFolder
{
    TemporaryFolder() { folder.createDirectory(); }
    ~TemporaryFolder() { folder.deleteRecursively(); }
    const juce::File folder = juce::File::getSpecialLocation (juce::File::tempDirectory).getNonexistentChildFile ("conditions", {}, false);
};
}

TEST (Conditions, AreAskedAsTheyRead)
{
    const auto roe = makeCondition ("00a", "ROE", Comparison::above, 3), cheap = makeCondition ("01b", "IncomeRatio", Comparison::between, 30, 0);
    EXPECT_EQ (makeFilterText ({ roe, cheap }, true), "ROE>3 and IncomeRatio>0 and IncomeRatio<30");
    EXPECT_EQ (makeFilterText ({ cheap, roe }, false), "IncomeRatio>0 and IncomeRatio<30 or ROE>3");
    EXPECT_EQ (makeFilterText ({ makeCondition ("", "TotalMarketValue", Comparison::below, 50, 0, 0, 1e8) }, true), "TotalMarketValue<5000000000");

    auto crossing = roe, formula = roe, trick = roe;
    crossing.varType = 4;
    formula.isFormula = true;
    trick.keyWord = "ROE>0 or ROE";
    for (const auto& impossible : { crossing, formula, trick })
        EXPECT_EQ (makeFilterText ({ roe, impossible }, true), "ROE>3 and NONE>0");
}

TEST (Conditions, EqualIsWhatIsShownAsTheNumber)
{
    const auto finds = [] (double number, double value, int decimals = 2, double unit = 1)
    {
        const juce::String text (makeFilterText ({ makeCondition ("", "EPS", Comparison::equal, number, 0, decimals, unit) }, true));
        return value > text.fromFirstOccurrenceOf (">", false, false).getDoubleValue()
            && value < text.fromFirstOccurrenceOf ("<", false, false).getDoubleValue();
    };
    EXPECT_TRUE (finds (0.9, 0.895) && ! finds (0.89, 0.895)) << "shown as 0.90";
    EXPECT_TRUE (finds (-0.09, -0.085) && ! finds (-0.08, -0.085)) << "shown as -0.09";
    EXPECT_TRUE (finds (0, 0.0049) && ! finds (0, 0.005));
    EXPECT_TRUE (finds (5, 4.5e8, 0, 1e8) && ! finds (5, 5.5e8, 0, 1e8));
}

TEST (Conditions, SayWhatTheyAre)
{
    auto profit = makeCondition ("04净利润"_s, "NetProfit", Comparison::above, 1234567, 0, 0, 1e8);
    profit.explain = "亿（最新报告期）"_s;
    EXPECT_EQ (profit.getDescription(), "净利润 >1234567亿"_s);
    profit.varType = static_cast<int> (Comparison::between);
    profit.firstValue = 1.5;
    profit.secondValue = 3;
    profit.decimalDigits = 2;
    EXPECT_EQ (profit.getDescription(), "净利润 介于 1.5—3亿"_s);

    const auto copy = conditionFromJson (juce::JSON::parse (juce::JSON::toString (conditionToJson (profit))));
    EXPECT_TRUE (copy.asksTheSameAs (profit));
    EXPECT_EQ (copy.getDescription(), profit.getDescription());
}

TEST (Conditions, KeysGoByTheirNumber)
{
    std::map<juce::String, int, KeyOrder> keys { { "10#x", 0 }, { "2#y", 0 }, { "x", 0 }, { "5#", 0 } };
    juce::StringArray texts;
    for (const auto& [key, none] : keys)
        texts.add (withoutOrderNumber (key));
    EXPECT_EQ (texts.joinIntoString (" "), "x y 5# x");
}

TEST (ConditionStore, KeepsCombinationsInFiles)
{
    const TemporaryFolder place;
    combine_condition_mgr store (place.folder);
    select_stock_combine_condition combination;
    combination.name = "0#甲"_s;
    combination.parentName = "6#组合条件"_s;
    combination.addCondition (makeCondition ("00a", "ROE", Comparison::above, 3));
    combination.addCondition (makeCondition ("01b", "EPS", Comparison::between, 0.1, 0.7));
    combination.addCondition (makeCondition ("00a", "ROE", Comparison::above, 3));
    ASSERT_EQ (combination.conditions.size(), 2u);
    combination.conditions[1].formula_param.assign (20, 1.5);
    ASSERT_TRUE (store.save (combination));
    EXPECT_TRUE (place.folder.getChildFile ("0#甲.sc"_s).loadFileAsString().startsWith ("22 serialization::archive 17 "));

    place.folder.getChildFile ("0#甲 (copy).sc"_s).replaceWithText (place.folder.getChildFile ("0#甲.sc"_s).loadFileAsString());
    place.folder.getChildFile ("0#甲.sc~"_s).replaceWithText ("x");
    place.folder.getChildFile ("0#.sc").replaceWithText ("22 serialization::archive 17 99999999999999 x");
    combine_condition_mgr again (place.folder);
    ASSERT_EQ (again.getAll().size(), 1u);
    EXPECT_TRUE (place.folder.getChildFile ("0#.sc.bad").existsAsFile()) << "one bad file hides no other";
    auto read = again.getAll()[0];
    EXPECT_TRUE (read.hasSameConditions (combination));
    std::swap (read.conditions[0], read.conditions[1]);
    EXPECT_TRUE (read.hasSameConditions (combination)) << "in another order, too";

    const auto content = writeCombination (combination);
    for (size_t length = 0; length + 24 < content.size(); length += 3)
        EXPECT_FALSE (readCombination (content.substr (0, length))) << length;

    EXPECT_TRUE (again.remove (combination.name));
    EXPECT_FALSE (place.folder.getChildFile ("0#甲.sc"_s).exists());
}

//======================================================================================================================
struct Selections : ListTest
{
    const TemporaryFolder place;
    combine_condition_mgr store { place.folder };
    const double eps = std::round (100 * v1::QZdata_getFin ({ "SH600000" }).front()->basicEps) / 100;

    Selections()
    {
        for (int i = 0; const auto& condition : { makeCondition ("00净资产收益率"_s, "ROE", Comparison::above, 3),
                                                  makeCondition ("01每股收益"_s, "EPS", Comparison::equal, eps) })
        {
            select_stock_combine_condition entry { .conditions = { condition } };
            entry.name = juce::String (i++) + "#" + condition.name.substring (2);
            entry.parentName = "0#盈利"_s;
            store.save (entry);
        }
    }

    struct Result : BaseComponent                        // in place of the list of results
    {
        Result() : BaseComponent ({ .componentName = "SelectStockResult" }) {}
        void commandArrived (const ComponentCommand& command) override { commands.push_back (command); }
        std::vector<ComponentCommand> commands;
    } result;

    std::unique_ptr<CBasicSelectStock> makePage (const juce::var& state = {})
    {
        juce::var panels (new juce::DynamicObject), opened (new juce::DynamicObject);
        panels.getDynamicObject()->setProperty ("BasicSelectStock", state);
        opened.getDynamicObject()->setProperty ("Panels", panels);
        auto page = std::make_unique<CBasicSelectStock> (PanelContext { .componentName = "BasicSelectStock", .stateToRestore = opened }, store);
        page->setSize (720, 660);
        return page;
    }
};

TEST_F (Selections, ACombinationIsSavedOnceUnderANameThatIsShortEnough)
{
    auto page = makePage();
    const auto openBox = [&] (const juce::String& condition) -> CCombinNameSetBox&
    {
        getChild<CConditionSelected> (*page).addList (store.findByName (condition)->conditions);
        getChild<juce::Button> (*page, [] (auto& button) { return button.getButtonText() == "保存组合"_s; }).onClick();
        return getChild<CCombinNameSetBox> (*juce::ModalComponentManager::getInstance()->getModalComponent (0));
    };
    auto& box = openBox ("0#净资产收益率"_s);
    auto& name = getChild<juce::TextEditor> (box);
    const auto complains = [&box]
    {
        return std::ranges::any_of (box.getChildren(), [] (auto* child)
        {
            const auto* label = dynamic_cast<juce::Label*> (child);
            return label != nullptr && label->isVisible() && label->getText() == "名称字数超出10个汉字啦"_s;
        });
    };
    name.setText ("一二三四五六七八九十一"_s);
    box.keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
    for (const auto& [text, isTooLong] : { std::pair { "一二三四五六七八九十二"_s, true }, { "一二三四五六七八九十"_s, false } })
    {
        name.setText (text);
        runMessageLoop (50);
        EXPECT_EQ (complains(), isTooLong) << text;
    }
    const auto saved = "0#" + name.getText();
    box.keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
    ASSERT_NE (store.findByName (saved), nullptr);

    auto& again = openBox ("1#每股收益"_s);
    getChild<juce::TextEditor> (again).setText (withoutOrderNumber (saved));
    juce::MessageManager::callAsync ([]
    {
        auto* question = juce::ModalComponentManager::getInstance()->getModalComponent (0);
        ASSERT_NE (question, nullptr);
        question->exitModalState (dialogOk);
    });
    again.keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
    EXPECT_EQ (store.findByName (saved)->conditions.size(), 2u);
    EXPECT_EQ (store.getAll().size(), 3u) << "it replaces the one of that name";
}

TEST_F (Selections, ACutNameIsToldWhileTheMouseMovesOnIt)
{
    CConditionStock panel (store);
    panel.setBounds (100, 100, 110, 200);
    panel.addToDesktop (0);
    panel.setVisible (true);
    auto isToldAt = [&panel, x = 20] (int y) mutable
    {
        x = x == 20 ? 21 : 20;                           // the mouse never rests
        juce::Desktop::setMousePosition (panel.localPointToGlobal (juce::Point (x, y)));
        panel.getPeer()->handleMouseEvent (juce::MouseInputSource::InputSourceType::mouse, juce::Point (x, y).toFloat(), {},
                                           0, 0, juce::Time::currentTimeMillis());
        const auto& desktop = juce::Desktop::getInstance();
        for (int i = 0; i < desktop.getNumComponents(); ++i)
            if (dynamic_cast<CTipBar*> (desktop.getComponent (i)) != nullptr)
                return true;
        return false;
    };
    constexpr int cutName = 70, shortName = 100;
    EXPECT_TRUE (waitUntil ([&] { return isToldAt (cutName); }, 3000));
    EXPECT_FALSE (isToldAt (shortName));
}

TEST_F (Selections, TheFoundSharesReadWhatWasAsked)
{
    auto page = makePage();
    auto& selected = getChild<CConditionSelected> (*page);
    selected.addList (store.findByName ("1#每股收益"_s)->conditions);
    selected.setOptions (true, true);
    page->postCommand (ComponentCommand (HubCommand::repeatSelection));
    ASSERT_TRUE (waitUntil ([&] { return result.commands.size() == 2; }));
    EXPECT_EQ (result.commands[0].getNumber(), 213);

    v1::stBlock all;
    v1::QZdata_GetBlockInfo ("qz_1_sec_8", all);
    juce::StringArray wanted;
    for (const auto& figures : v1::QZdata_getFin (all.members))
        if (std::abs (figures->basicEps - eps) < 0.005)
            wanted.add (juce::String (figures->code));
    wanted.sort (false);
    EXPECT_EQ (result.commands[1].getTexts ("codes"), wanted);
    EXPECT_TRUE (wanted.contains ("SH600000"));

    library_test::control ("next filter::QZdata_f10Filter fail");
    page->postCommand (ComponentCommand (HubCommand::repeatSelection));
    ASSERT_TRUE (waitUntil ([&] { return result.commands.size() == 4; }));
    EXPECT_TRUE (result.commands[3].get ("failed")) << "never an empty result";

    // The page comes back as it was, with a fresh result.
    selected.setOptions (true, false);
    getChild<CConditionRange> (*page).setRanges ({ getPresentRange ("SHind365", "x") });
    const auto state = juce::JSON::parse (juce::JSON::toString (page->getPageState()));
    page = nullptr;
    page = makePage (state);
    EXPECT_FALSE (getChild<CConditionSelected> (*page).isAllSatisfy());
    EXPECT_TRUE (getChild<CConditionSelected> (*page).isIncludeST());
    EXPECT_EQ (getChild<CConditionRange> (*page).getRanges().front().id, "SHind365");
    ASSERT_TRUE (waitUntil ([&] { return result.commands.size() == 6; }));
    EXPECT_EQ (result.commands[5].getTexts ("codes"), juce::StringArray ("SH600000"));

    getChild<CConditionSelected> (*page).addList (store.findByName ("0#净资产收益率"_s)->conditions);
    for (const bool includesST : { true, false })
    {
        result.commands.clear();
        getChild<CConditionSelected> (*page).setOptions (includesST, false);
        page->postCommand (ComponentCommand (HubCommand::repeatSelection));
        ASSERT_TRUE (waitUntil ([&] { return result.commands.size() == 2; }));
        EXPECT_EQ (std::ranges::any_of (result.commands[1].getTexts ("codes"), [] (const auto& code)
        {
            v1::Minimal share;
            return v1::QZdata_GetCNName (share, code.toStdString()) && share.name.find ("ST") != std::string::npos;
        }), includesST);
    }

    auto& conditions = getChild<CConditionSelected> (*page);
    auto& view = getChild<juce::Viewport> (conditions);
    conditions.setSize (300, 200);
    view.setViewPosition (0, 1000);
    ASSERT_GT (view.getViewPositionY(), 0);
    conditions.addOrReplace (makeCondition ("00x", "TotalMarketValue", Comparison::above, 0));
    EXPECT_EQ (view.getViewPositionY(), 0) << "the new condition stands above the others";
    conditions.addOrReplace (conditions.getConditions().front());
    EXPECT_GT (view.getViewPositionY(), 0) << "the changed one is the last";
}

TEST_F (Selections, RangesAreFoldedAndForgetGroupsThatAreGone)
{
    const auto range = [] (const char* id) { return getPresentRange (juce::String::fromUTF8 (id), "x"); };
    getWatchLists().getGroups = [] { return std::vector { GroupName ("mine") }; };
    getWatchLists().getGroupStocks = [] (const GroupName&) { return juce::StringArray { "SH600000", "SZ000001" }; };
    const auto blocks = [&] (std::vector<v1::stBlock> ranges) { return resolveRange (ranges).blocks; };
    EXPECT_EQ (blocks ({}), std::vector<std::string> { "qz_1_sec_8" });
    EXPECT_EQ (blocks ({ range ("SHind365"), range ("qz_1_sec_101"), range ("SZI00052") }), (std::vector<std::string> { "SHind365", "SZI00052" }));
    EXPECT_EQ (blocks ({ range ("SHind365"), range ("SZI00051"), range ("mine") }), std::vector<std::string> { "qz_1_sec_8" });
    EXPECT_EQ (resolveRange ({ range ("mine") }).stocks, (std::vector<std::string> { "SH600000", "SZ000001" }));

    auto page = makePage();
    auto& panel = getChild<CConditionRange> (*page);
    panel.setRanges ({ range ("mine"), range ("gone"), range ("SHind365") });
    panel.dropMissingRanges();
    EXPECT_EQ (panel.getRanges().size(), 2u);

    panel.setRanges ({ range ("former") });
    getWatchLists().replacedNames["former"] = "mine";
    panel.dropMissingRanges();
    ASSERT_EQ (panel.getRanges().size(), 1u) << "a renamed group stays";
    EXPECT_EQ (panel.getRanges().front().name, "mine");
    getWatchLists() = {};
}

TEST_F (Selections, AnotherUserSelectsFromHisOwnLists)
{
    std::vector<GroupName> groups { GroupName ("first's"), GroupName ("both") };
    getWatchLists().getGroups = [&] { return groups; };
    getWatchLists().getGroupStocks = [&] (const GroupName&) { return juce::StringArray { groups.size() == 2 ? "SH600000" : "SZ000001" }; };
    auto page = makePage();
    getChild<CConditionSelected> (*page).addOrReplace (makeCondition ("00x", "TotalMarketValue", Comparison::above, 0));
    auto& panel = getChild<CConditionRange> (*page);
    panel.setRanges ({ getPresentRange ("first's", "x"), getPresentRange ("both", "x") });

    groups = { GroupName ("both") };
    page->onLoginChanged();
    EXPECT_EQ (panel.getRanges().size(), 1u);
    ASSERT_TRUE (waitUntil ([&] { return result.commands.size() == 2; }));
    EXPECT_EQ (result.commands[1].getTexts ("codes"), juce::StringArray ("SZ000001"));

    groups.clear();
    page->onLoginChanged();
    EXPECT_EQ (panel.getRanges().front().id, "qz_1_sec_8");
    getWatchLists() = {};
}

TEST_F (Selections, TheChooserRemembersWhatWasUsed)
{
    const auto file = userFolder().getChildFile ("blockselect.txt");
    file.deleteFile();
    const auto choose = [] (std::vector<const char*> ids)
    {
        std::vector<v1::stBlock> blocks;
        for (const auto* id : ids)
            blocks.push_back (getPresentRange (id, id));
        blockChooseComponent chooser (blocks);
        EXPECT_EQ (chooser.getChosenBlocks().size(), ids.size());
    };
    choose ({ "SHind365", "SZI00051", "SZI00052" });
    choose ({ "SZI00051", "SZI00131" });

    const block_chooser::Data data ({});
    std::vector<std::string> recent;
    for (const auto& block : data.getFamily (block_chooser::recent))
        recent.push_back (block.id);
    EXPECT_EQ (recent, (std::vector<std::string> { "SZI00131", "SZI00052", "SZI00051", "SHind365" }));
    EXPECT_EQ (block_chooser::getGroupKey ("银行"_s), "Y");
    EXPECT_EQ (block_chooser::getGroupKey ("0x5G"), "X");

    const auto& industries = data.getFamily (block_chooser::industries);
    {
        blockChooseComponent chooser ({ industries.front() });
        getChild<juce::Button> (chooser, [] (auto& button) { return button.getButtonText() == "行业板块"_s; }).onClick();
        auto& all = getChild<CToggleButton> (chooser);
        EXPECT_FALSE (all.getToggleState()) << "only one is chosen";

        auto& search = getChild<CSearchEditor> (chooser);
        for (const auto& name : { "不存在"_s, juce::String (industries.back().name) })
        {
            search.insertTextAtCaret (name);             // a fast typist is ahead of the toolkit, which tells new text a moment later
            search.keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
        }
        EXPECT_EQ (chooser.getChosenBlocks().back().id, industries.back().id);

        all.setToggleState (true, juce::sendNotificationSync);
        EXPECT_TRUE (all.getToggleState());
        EXPECT_EQ (chooser.getChosenBlocks().size(), industries.size());
        EXPECT_GT (getChild<juce::Viewport> (getChild<BlockChips> (chooser)).getViewPositionY(), 0) << "the newest stands behind the others";
    }
    file.deleteFile();
}

TEST_F (Selections, MatchesOfTheChooserGoWhenTheUserGoesOn)
{
    blockChooseComponent chooser ({});
    chooser.addToDesktop (0);
    chooser.setVisible (true);
    auto& matches = getChild<juce::ListBox> (chooser);
    auto& editor = getChild<CSearchEditor> (chooser);
    editor.setText ("白酒"_s);
    ASSERT_TRUE (waitUntil ([&] { return matches.getModel()->getNumRows() == 2; }));
    juce::MemoryOutputStream rows[2];
    for (int row = 0; row < 2; ++row)
    {
        juce::Image picture (juce::Image::RGB, 200, 24, true);
        juce::Graphics g (picture);
        matches.getModel()->paintListBoxItem (row, g, 200, 24, false);
        juce::PNGImageFormat().writeImageToStream (picture, rows[row]);
    }
    EXPECT_FALSE (rows[0].getMemoryBlock() == rows[1].getMemoryBlock()) << "an industry and a concept have the same name";

    editor.setText ("yh");
    ASSERT_TRUE (waitUntil ([&]
    {
        editor.grabKeyboardFocus();
        return editor.hasKeyboardFocus (true) && matches.isVisible();
    }));
    matches.grabKeyboardFocus();                         // as by a click
    EXPECT_TRUE (matches.isVisible());
    getChild<juce::Button> (chooser, [] (auto& button) { return button.getButtonText() == "地区板块"_s; }).grabKeyboardFocus();
    EXPECT_FALSE (matches.isVisible()) << "it lies over the names of the pages";
    editor.grabKeyboardFocus();
    editor.selectAll();
    editor.insertTextAtCaret ("yh");
    EXPECT_TRUE (waitUntil ([&] { return matches.isVisible(); })) << "the same text, typed once more";
}

TEST_F (Selections, WhoChoosesAComparisonGoesOnWithItsValue)
{
    CParameterSetBox box (makeCondition ("00x", "EPS", Comparison::above, 1));
    box.addToDesktop (0);
    box.setVisible (true);
    auto& value = getChild<juce::TextEditor> (box);
    ASSERT_TRUE (waitUntil ([&] { return value.hasKeyboardFocus (true); }));
    const auto list = getChild<juce::ComboBox> (box, [] (auto& found) { return found.isEnabled(); }).getBounds().getCentre().toFloat();
    for (const auto& buttons : { juce::ModifierKeys (juce::ModifierKeys::leftButtonModifier), juce::ModifierKeys() })
        box.getPeer()->handleMouseEvent (juce::MouseInputSource::InputSourceType::mouse, list, buttons, 0, 0, juce::Time::currentTimeMillis());
    EXPECT_TRUE (waitUntil ([] { return juce::PopupMenu::dismissAllActiveMenus(); })) << "the list opens";
    runMessageLoop (50);
    EXPECT_TRUE (value.hasKeyboardFocus (true));
}

TEST_F (Selections, ARefusedPointDoesntMakeAValueTenTimesAsLarge)
{
    struct Case { int decimals; const char* before; int caret; std::vector<const char*> inputs; const char* after; };
    const Case cases[] { { 0, "", 0, { "8", "0", ".", "5", "5" }, "80" },
                         { 0, "", 0, { "80.5" }, "80" },
                         { 0, "1200", 2, { ".", "5" }, "1200" },
                         { 0, "80", 2, { ".", "5", "", "5" }, "85" },            // "": Backspace
                         { 1, "100", 1, { ".", "5" }, "100" },
                         { 1, "", 0, { "8", "0", ".", "5" }, "80.5" },
                         { 1, "", 0, { "8", "0", ".", ".", "5" }, "80.5" },
                         { 1, "", 0, { "8", "0", ",", "5" }, "80.5" } };
    for (const auto& [decimals, before, caret, inputs, after] : cases)
    {
        CParameterSetBox box (makeCondition ("00x", "EPS", Comparison::above, 1, 0, decimals));
        auto& value = getChild<juce::TextEditor> (box);
        value.setText (before);
        value.setCaretPosition (caret);
        for (const juce::String input : inputs)
            if (input.isEmpty())
                value.deleteBackwards (false);
            else
                value.insertTextAtCaret (input);
        EXPECT_EQ (value.getText(), juce::String (after)) << decimals << " decimals, " << before;
    }
    CParameterSetBox box (makeCondition ("00x", "EPS", Comparison::above, 1, 0, 0));
    auto& value = getChild<juce::TextEditor> (box);
    value.setText ("15");
    value.selectAll();
    for (const auto* input : { ".", "5" })
        value.insertTextAtCaret (input);
    EXPECT_EQ (value.getText(), "15") << "the marked text";
}

TEST_F (Selections, WhoSavesACombinationTypesItsName)
{
    const auto callOut = CFixDockCallOutBox::launch (std::make_unique<CCombinNameSetBox>(), {});
    auto& name = getChild<juce::TextEditor> (*callOut);
    ASSERT_TRUE (waitUntil ([&] { return name.hasKeyboardFocus (true); }));
    callOut->grabKeyboardFocus();                        // as it does when the window manager hands the keyboard out late
    EXPECT_TRUE (name.hasKeyboardFocus (true));
    callOut->dismiss();
    EXPECT_TRUE (waitUntil ([&] { return callOut == nullptr; }));
}

TEST_F (Selections, TheBoxOfAConditionStandsBesideItsRow)
{
    CConditionStock panel (store);
    panel.setBounds (50, 50, 200, 600);
    panel.addToDesktop (0);
    panel.setVisible (true);
    panel.restoreSelection ({ "盈利"_s, true, "每股收益"_s });
    runMessageLoop (50);                                 // until the rows have their places
    auto& tree = getChild<CTreeList> (panel);
    const auto row = panel.getLocalArea (&tree, tree.getSelectedItem (0)->getItemPosition (true)).getCentre();
    auto time = juce::Time::currentTimeMillis();
    const auto click = [&]
    {
        time += 2000;                                    // no double click
        juce::Desktop::setMousePosition (panel.localPointToGlobal (row));
        for (const int held : { 1, 0 })
            panel.getPeer()->handleMouseEvent (juce::MouseInputSource::InputSourceType::mouse, row.toFloat(),
                                               held != 0 ? juce::ModifierKeys::leftButtonModifier : 0, 0, 0, time);
        return juce::ModalComponentManager::getInstance()->getModalComponent (0);
    };
    const auto* box = click();
    ASSERT_NE (box, nullptr);
    EXPECT_NEAR (box->getScreenY() + box->getHeight() / 5, panel.localPointToGlobal (row).y, 10);
    click();
    EXPECT_TRUE (waitUntil ([] { return juce::ModalComponentManager::getInstance()->getNumModalComponents() == 0; }))
        << "as a click on what opened it does";
}

TEST_F (Selections, ReturnOpensTheMarkedCondition)
{
    auto panel = std::make_unique<CConditionStock> (store);
    panel->setSize (200, 300);
    panel->restoreSelection ({ "盈利"_s, true, "每股收益"_s });
    EXPECT_TRUE (panel->keyPressed (juce::KeyPress (juce::KeyPress::returnKey))) << "the page would open a share of the result";
    auto* box = juce::ModalComponentManager::getInstance()->getModalComponent (0);
    ASSERT_NE (box, nullptr);
    EXPECT_NE (dynamic_cast<CParameterSetBox*> (box->getChildComponent (0)), nullptr);
    panel = nullptr;
    EXPECT_TRUE (waitUntil ([] { return juce::ModalComponentManager::getInstance()->getNumModalComponents() == 0; }));
}
