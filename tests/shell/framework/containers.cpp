// Page containers: sizes, folding, keys, and what panels are made with.
#include "Probe.h"

#include "QZ_Common/CustomArchive.h"
#include "tests/widgets/Mouse.h"

namespace
{
juce::String split (const juce::String& keys, const juce::String& first = {}, const juce::String& second = {})
{
    return "{" + keys + ",\"FIRSTCOMPONENT\":{\"CONTENTNAME\":\"Probe_1\"" + first + "},"
                        "\"SECONDCOMPONENT\":{\"CONTENTNAME\":\"Probe_2\"" + second + "}}";
}

const juce::String foldable = R"("RESIZEBAR":0,"RESIZEDCOMPONENT":2,"EXTENDBUTTONTYPE":4,"Archive":{"ArchiveName":"side","extendButton":true})";

juce::ImageButton& foldButtonOf (BaseContent& page) { return getChild<juce::ImageButton> (page); }
}

using Containers = PageTest;

TEST_F (Containers, DivideTheirRoom)
{
    struct Case { const char* keys; const char* first; const char* second; juce::Rectangle<int> firstPlace, secondPlace; };
    const Case cases[] = {
        { R"("RESIZEBAR":0,"WIDTHPERCENT":0.3)", "", "", { 0, 0, 300, 600 }, { 301, 0, 699, 600 } },
        { R"("RESIZEBAR":0,"RESIZEDCOMPONENT":1)", R"(,"WIDTH":200)", "", { 0, 0, 200, 600 }, { 201, 0, 799, 600 } },
        { R"("RESIZEBAR":0,"RESIZEDCOMPONENT":2)", "", R"(,"WIDTH":1200)", {}, { 1, 0, 999, 600 } },
        { R"("RESIZEBAR":1,"HIGHTPERCENT":"0.5")", "", "", { 0, 0, 1000, 300 }, { 0, 301, 1000, 299 } },
        { R"("RESIZEBAR":1,"RESIZEDCOMPONENT":1)", R"(,"HIGHT":200)", "", { 0, 0, 1000, 200 }, { 0, 201, 1000, 399 } },
        { R"("RESIZEBAR":1,"RESIZEDCOMPONENT":2)", "", R"(,"HIGHT":200)", { 0, 0, 1000, 399 }, { 0, 400, 1000, 200 } },
        { R"("RESIZEBAR":0,"WIDTHPERCENT":1e308)", "", "", { 0, 0, 1000, 600 }, { 1000, 0, 0, 0 } },
        { R"("RESIZEBAR":1,"HIGHTPERCENT":1e308)", "", "", { 0, 0, 1000, 600 }, { 0, 600, 0, 0 } },
        { R"("RESIZEBAR":1,"RESIZEDCOMPONENT":1)", R"(,"HIGHT":-2000000000)", "", {}, { 0, 1, 1000, 599 } },
    };
    for (const auto& each : cases)
    {
        build (split (each.keys, each.first, each.second));
        EXPECT_EQ (placeOf ("Probe_1"), each.firstPlace) << each.keys;
        EXPECT_EQ (placeOf ("Probe_2"), each.secondPlace) << each.keys;
    }
}

TEST_F (Containers, MinimisedPanelGivesItsRoomToTheOther)
{
    build (split (R"("RESIZEBAR":1,"HIGHTPERCENT":0.5)"));
    probe ("Probe_2").minimize (true);
    EXPECT_EQ (placeOf ("Probe_1").getHeight(), 570);
    EXPECT_EQ (placeOf ("Probe_2").getHeight(), 29);

    probe ("Probe_2").minimize (false);
    EXPECT_EQ (placeOf ("Probe_1").getHeight(), 300);

    probe ("Probe_1").minimize (true);
    EXPECT_EQ (placeOf ("Probe_1").getHeight(), 30);
    EXPECT_EQ (placeOf ("Probe_2").getHeight(), 569);
}

TEST_F (Containers, FoldedPartStaysFoldedUntilItsButtonIsClicked)
{
    auto& first = build (split (foldable, {}, R"(,"WIDTH":380)"));
    EXPECT_EQ (placeOf ("Probe_1").getWidth(), 620);
    foldButtonOf (first).onClick();
    EXPECT_EQ (placeOf ("Probe_1").getWidth(), foldButtonOf (first).getX()) << "the button covers what is shown";
    EXPECT_EQ (foldButtonOf (first).getRight(), 1000);

    // The page is left and shown again: hidden panels hear of it, the folded one too.
    first.setVisible (false);
    EXPECT_FALSE (probe ("Probe_1").told);
    first.setVisible (true);
    EXPECT_TRUE (probe ("Probe_1").told);
    EXPECT_FALSE (probe ("Probe_2").told);
    probe ("Probe_2").container->onPanelVisibilityChanged (true);
    EXPECT_EQ (placeOf ("Probe_1").getWidth(), 990);

    // The next page comes back as this one was left.
    auto& second = build (split (foldable, {}, R"(,"WIDTH":380)"));
    EXPECT_EQ (placeOf ("Probe_1").getWidth(), 990);
    foldButtonOf (second).onClick();
    EXPECT_EQ (placeOf ("Probe_1").getWidth(), 620);
    EXPECT_TRUE (static_cast<bool> (CustomMgr::getInstance()->getValue ("side")["extendButton"]));

    // Another user signs in, who has never folded it.
    foldButtonOf (second).onClick();
    CustomMgr::getInstance()->setValue ("side", {});
    second.onLoginChanged();
    EXPECT_EQ (placeOf ("Probe_1").getWidth(), 620);
}

TEST_F (Containers, PanelStateOfTheSameNameIsNotOverwritten)
{
    CustomMgr::getInstance()->setValue ("chart", "state of the chart");
    build (R"({"CONTENTNAME":"Probe","Archive":{"ArchiveName":"chart"}})");
    page = nullptr;
    EXPECT_EQ (CustomMgr::getInstance()->getValue ("chart").toString(), "state of the chart");
}

TEST_F (Containers, KeysGoFromPanelToPanelUntilOneTakesThem)
{
    const juce::KeyPress down (juce::KeyPress::downKey);
    auto& root = build (split (foldable, {}, R"(,"WIDTH":380,"FOCUSKEYBOARD":true)"));
    probe ("Probe_2").takesKeys = true;
    EXPECT_TRUE (root.dispatchToActive (down));
    EXPECT_EQ (probe ("Probe_1").keys.size(), 1u);

    // While the part with the keys is folded the split holds them, and still offers keys to what is on show.
    foldButtonOf (root).onClick();
    EXPECT_EQ (BaseContent::getPartWithKeyboard(), &root);
    EXPECT_FALSE (root.dispatchToActive (down));
    EXPECT_EQ (probe ("Probe_1").keys.size(), 2u);
    EXPECT_EQ (probe ("Probe_2").keys.size(), 1u);

    { BaseContent other; }
    EXPECT_EQ (BaseContent::getPartWithKeyboard(), &root) << "cleared by another container";
    foldButtonOf (root).onClick();
    EXPECT_EQ (BaseContent::getPartWithKeyboard(), probe ("Probe_2").findParentBaseContent());
    page = nullptr;
    EXPECT_EQ (BaseContent::getPartWithKeyboard(), nullptr);

    auto& linked = build (R"({"FIRSTCOMPONENT":{"CONTENTNAME":"Probe_sectors"},"SECONDCOMPONENT":{"FIRSTCOMPONENT":{"CONTENTNAME":"Probe_shares"},
                             "SECONDCOMPONENT":{"CONTENTNAME":"Probe_chart","FOCUSKEYBOARD":true}}})");
    probe ("Probe_sectors").takesKeys = probe ("Probe_shares").takesKeys = true;
    probe ("Probe_chart").handleMessage (CallsMessage (ComponentCommand (HubCommand::stockChosen).from ("Probe_shares").toJson()));
    EXPECT_TRUE (linked.dispatchToActive (down));
    EXPECT_EQ (probe ("Probe_shares").keys.size(), 1u) << "what a chart leaves is for the list that it follows";
}

TEST_F (Containers, LeaveTheKeyboardWithAListAfterAClickOnAnythingElse)
{
    auto& root = build (R"({"CONTENTNAME":"Probe"})");
    juce::TextButton button;
    juce::TextEditor search;
    juce::TreeView conditions;
    juce::Component ground, list;
    list.setWantsKeyboardFocus (true);
    Probe explanation { PanelContext { .componentName = "WebBrowser" } };
    explanation.setWantsKeyboardFocus (true);
    for (auto* part : std::initializer_list<juce::Component*> { &button, &search, &conditions, &ground, &list, &explanation })
    {
        part->setBounds (100 * probe ("Probe").getNumChildComponents(), 0, 100, 100);
        probe ("Probe").addAndMakeVisible (part);
    }
    root.addToDesktop (0);
    for (auto* clicked : std::initializer_list<juce::Component*> { &button, &ground })
        for (auto* former : std::initializer_list<juce::Component*> { &search, &conditions, &explanation })
        {
            ASSERT_TRUE (waitUntil ([&] { clickOnScreen (*former); return former->hasKeyboardFocus (true); }));
            clickOnScreen (*clicked);
            EXPECT_TRUE (list.hasKeyboardFocus (false));
        }
    probe ("Probe").setEnabled (false);
    clickOnScreen (list);
    EXPECT_FALSE (list.hasKeyboardFocus (false)) << "nor is somebody else looked for without end";
}

TEST_F (Containers, TellPanelsWhatThePageIsOpenedWith)
{
    const auto extend = juce::JSON::parse (R"({"eventId":"e1"})");
    build (split (R"("RESIZEBAR":0,"WIDTHPERCENT":0.5)",
                  R"(,"Archive":{"defaultBlock":"HS_A","mainModule":true},"LINKAGE":[{"funcno":200,"byComponentName":["Probe_2","Other"]},7])",
                  R"(,"DefaultCode":"SH000001","Archive":{"initModule":false,"TypeLinkage":9})"),
           { .code = "SH600000", .sourceLinkage = "SHind365", .typeLinkage = 1, .stockList = { "SH600000" } }, extend);

    auto &first = probe ("Probe_1"), &second = probe ("Probe_2");
    EXPECT_EQ (first.context.pageTitle, "沪深排名"_s);
    EXPECT_EQ (first.context.eventId, "e1");
    EXPECT_EQ (first.context.stateToRestore["eventId"].toString(), "e1");
    EXPECT_EQ (first.settings["defaultBlock"].toString(), "SHind365");
    EXPECT_EQ (second.params.typeLinkage, 1);
    EXPECT_TRUE (first.isSubscribed (200, "Probe_2") && first.isSubscribed (200, "Other"));
    EXPECT_EQ (page->findActiveComponent(), &first);
    EXPECT_EQ (page->findActiveComponentEx(), &second);

    ASSERT_TRUE (waitUntil ([&] { return ! first.commands.empty() && ! second.commands.empty(); }));
    EXPECT_EQ (first.commands[0].getText ("Code"), "SH600000");
    EXPECT_EQ (first.commands[0].getTexts ("StockList").size(), 1);
    EXPECT_EQ (second.commands[0].getText ("Code"), "SH000001");
}

TEST_F (Containers, GiveEachPanelBackWhatItWasLeftWith)
{
    class Keeper : public Probe
    {
    public:
        using Probe::Probe;
        juce::var getPageState() const override
        {
            auto* state = new juce::DynamicObject;
            state->setProperty ("List", getComponentName());
            state->setProperty ("ShownCode", "SZ000001");
            return state;
        }
    };
    PanelFactory::getInstance()->add<Keeper> ("Keeper");
    const juce::String layout = R"({"RESIZEBAR":0,"WIDTHPERCENT":0.5,"FIRSTCOMPONENT":{"RESIZEBAR":0,
        "FIRSTCOMPONENT":{"CONTENTNAME":"Keeper_main","Archive":{"mainModule":true}},"SECONDCOMPONENT":{"CONTENTNAME":"Probe_other"}},
        "SECONDCOMPONENT":{"CONTENTNAME":"Keeper_driving","FOCUSKEYBOARD":true}})";
    const auto holderOfKeys = [] { return BaseContent::getPartWithKeyboard()->getPanel()->getComponentName(); };
    build (layout);
    probe ("Keeper_main").takeKeyboard();
    const auto state = page->getPageState();
    EXPECT_EQ (state["List"], "Keeper_main");

    build (layout, { .code = "SH000001", .extend = state });
    EXPECT_EQ (probe ("Keeper_driving").context.stateToRestore["List"], "Keeper_driving");
    EXPECT_EQ (probe ("Keeper_main").context.stateToRestore["List"], "Keeper_main");
    EXPECT_TRUE (probe ("Probe_other").context.stateToRestore["List"].isVoid());
    ASSERT_TRUE (waitUntil ([&] { return ! probe ("Keeper_main").commands.empty() && ! probe ("Probe_other").commands.empty(); }));
    EXPECT_EQ (probe ("Keeper_main").commands[0].getText ("Code"), "SZ000001");
    EXPECT_EQ (probe ("Probe_other").commands[0].getText ("Code"), "SH000001");

    // The keys, too, unless a chart had them.
    EXPECT_EQ (holderOfKeys(), "Keeper_main");
    probe ("Probe_other").takeKeyboard();
    build (layout, { .extend = page->getPageState() });
    EXPECT_EQ (holderOfKeys(), "Keeper_driving");
    probe ("Probe_other").handleMessage (CallsMessage (ComponentCommand (HubCommand::stockChosen).from ("Keeper_main").toJson()));
    probe ("Probe_other").takeKeyboard();
    build (layout, { .extend = page->getPageState() });
    EXPECT_EQ (holderOfKeys(), "Keeper_main") << "the list that the chart followed";
}

TEST_F (Containers, WebPanelsGetTheirAddress)
{
    PanelFactory::getInstance()->add ("WebBrowser", [] (const PanelContext& context) { return std::make_unique<Probe> (context); });
    build (R"({"CONTENTNAME":"WebBrowser","Archive":{"url":"#addr#/a?user=#switch#"}})", {}, juce::JSON::parse (R"({"switch":true})"));
    EXPECT_EQ (probe ("WebBrowser").settings["url"].toString(), "#addr#/a?user=1");

    // Without an address of its own: the page's code is one, and no security.
    build (R"({"CONTENTNAME":"WebBrowser","Archive":{}})", { .code = "https://a.test/x", .sourceLinkage = "标题"_s });
    EXPECT_EQ (probe ("WebBrowser").settings["url"].toString(), "https://a.test/x");
    EXPECT_EQ (probe ("WebBrowser").settings["pageTitle"].toString(), "标题"_s);
    runMessageLoop (20);
    EXPECT_TRUE (probe ("WebBrowser").commands.empty());
}

TEST_F (Containers, BrokenLayoutsGiveEmptyAreas)
{
    for (const auto* json : { "[]", "12", "{}", R"({"CONTENTNAME":"NoSuchPanel"})", R"({"CONTENTNAME":"Whole_x"})",
                              R"({"FIRSTCOMPONENT":7,"SECONDCOMPONENT":{}})", R"({"CONTENTNAME":"Probe","LINKAGE":{},"Archive":[]})" })
    {
        auto& root = build (json);
        EXPECT_EQ (root.findActiveComponent(), nullptr) << json;
    }
    build (R"({"CONTENTNAME":"Whole"})");
    EXPECT_NE (findProbe (*page, "Whole"), nullptr);
}
