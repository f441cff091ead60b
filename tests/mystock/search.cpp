// Searching by what is typed, today's picks, and the import of lists.
#include "WatchListTest.h"

#include "mystock/KeyboardSpirit.h"
#include "mystock/SearchBar.h"
#include "mystock/SearchHistory.h"
#include "mystock/StockImport.h"
#include "QZ_Common/Text.h"
#include "platform/paths/Paths.h"
#include "tests/support/FindChild.h"

using Key = juce::KeyPress;

class Search : public WatchListTest
{
protected:
    static v1::ObjInfo security (const char* code)
    {
        v1::ObjInfo info;
        v1::QZdata_GetGoodsinfo (info, code, 0);
        return info;
    }
    static juce::String codesOf (const std::vector<v1::ObjInfo>& list)
    {
        juce::StringArray codes;
        for (const auto& info : list)
            codes.add (info.code);
        return codes.joinIntoString (",");
    }
};

TEST_F (Search, HistoryIsKeptPerUserForADay)
{
    auto now = juce::Time (2024, 4, 10, 20, 0);
    KeyboardSpiritHistory history;
    history.getNow = [&] { return now; };
    history.addRecord (security ("SH600000"), 1);
    history.addRecord (security ("SZ000001"), 2);
    history.addRecord (security ("SH000001"), 1);
    history.addRecord (security ("SH600000"), 1);        // to the front
    EXPECT_EQ (codesOf (history.getRecords (1, 0)), "SH600000,SH000001");
    EXPECT_EQ (codesOf (history.getRecords (1, 1)), "SH600000");
    EXPECT_EQ (codesOf (history.getRecords (2, 15)), "SZ000001");

    KeyboardSpiritHistory afterCrash;                    // written after each pick
    afterCrash.getNow = history.getNow;
    EXPECT_EQ (codesOf (afterCrash.getRecords (1, 0)), "SH600000,SH000001");
    signIn ("demo4", "10004");
    EXPECT_EQ (codesOf (afterCrash.getRecords (1, 0)), "");
    changeToVisitor();

    now += juce::RelativeTime::hours (12);               // the program stayed open over night
    EXPECT_EQ (codesOf (history.getRecords (1, 0)), "");
    history.addRecord (security ("SZ000002"), 1);
    EXPECT_EQ (codesOf (history.getRecords (1, 0)), "SZ000002");
}

struct Choices : keyboardspirit::Listener
{
    void onItemChosen (const v1::ObjInfo& item, const juce::String& typed) override { texts.add (typed + ">" + item.code); }
    void onNothingChosen (const juce::String& typed) override { texts.add (typed + ">"); }
    juce::StringArray texts;
};

TEST_F (Search, ListFollowsTheTypedTextAndItsKeys)
{
    keyboardspirit list { {} };
    Choices choices;
    list.listener = &choices;
    const Key down (Key::downKey), up (Key::upKey), enter (Key::returnKey), back (Key::backspaceKey);

    EXPECT_FALSE (list.handleKey (back, {}));
    EXPECT_TRUE (list.handleKey (Key ('0'), "600"));
    EXPECT_TRUE (list.isVisible());
    EXPECT_EQ (list.getSelectedRow(), 0);
    list.setSize (300, 300);
    auto& view = *getChild<juce::ListBox> (list).getViewport();
    view.setViewPosition (0, 100);
    list.handleKey (back, "60");
    list.handleKey (Key ('0'), "600");
    EXPECT_EQ (view.getViewPositionY(), 0);
    list.handleKey (up, "600");
    list.handleKey (down, "600");
    EXPECT_EQ (list.getSelectedRow(), 1);
    const auto second = juce::String (list.getRow (1).code);
    list.handleKey (enter, "600");
    EXPECT_EQ (choices.texts.joinIntoString (" "), "600>" + second);
    EXPECT_FALSE (list.isVisible());
    list.handleKey (Key ('0'), "600");
    EXPECT_EQ (list.getSelectedRow(), 0) << "the same text typed anew";

    choices.texts.clear();
    for (const auto* text : { "pfyh", "PFYX" })
    {
        list.handleKey (Key ('h'), text);
        EXPECT_EQ (juce::String (list.getRow (0).code), "SH600000") << text;
    }
    list.handleKey (Key ('2'), "000002");
    list.handleKey (enter, "000002");
    list.handleKey (Key ('q'), "qqqq");
    EXPECT_EQ (list.getNumRows(), 0);
    list.handleKey (enter, "qqqq");
    EXPECT_EQ (choices.texts.joinIntoString (" "), "000002>SZ000002 qqqq>");

    list.handleKey (Key ('6'), "6");
    EXPECT_TRUE (list.handleKey (back, {}));
    EXPECT_FALSE (list.isVisible());
}

TEST_F (Search, TodaysPicksAreMarkedUnderTheMouse)
{
    keyboardspirit list { { .historyKind = 4, .background = juce::Colours::white, .text = juce::Colours::black,
                            .clickableHistory = true, .marksHistory = false } };
    list.setHelpText ({});
    list.setSize (200, 200);
    list.addToDesktop (0);
    list.loadHistory (0);
    EXPECT_FALSE (list.isVisible()) << "an empty box";
    KeyboardSpiritHistory::getInstance()->addRecord (security ("SH600000"), 4);
    KeyboardSpiritHistory::getInstance()->addRecord (security ("SZ000001"), 4);
    list.loadHistory (0);
    EXPECT_TRUE (list.isVisible());

    auto& rows = *list.getChildComponent (0);
    const auto getGround = [&] (int row)
    {
        return list.createComponentSnapshot (list.getLocalBounds()).getPixelAt (4, rows.getY() + 24 * row + 2).toString();
    };
    const auto plain = getGround (1);
    const auto moveToSecond = [&] (float x)
    {
        list.getPeer()->handleMouseEvent (juce::MouseInputSource::InputSourceType::mouse, { x, (float) rows.getY() + 30 }, {},
                                          0, 0, juce::Time::currentTimeMillis());
    };
    moveToSecond (20);
    EXPECT_EQ (getGround (0), plain);
    EXPECT_NE (getGround (1), plain);
    list.search ("6000");
    moveToSecond (21);
    EXPECT_EQ (getGround (1), plain) << "matches wait for Return or a double click";
}

TEST_F (Search, TheBarShowsWhatWasChosenAsItWasTyped)
{
    CSearchBar bar;
    bar.setSize (400, 60);
    juce::StringArray events;
    bar.onStockChosen = [&] (const v1::ObjInfo& info) { events.add (info.code); };
    bar.onSearchEnded = [&] { events.add ("emptied"); };
    bar.onCleared = [&] { events.add ("cleared"); };
    auto& editor = getChild<MyEditor> (bar);
    const auto enter = [&] (const char* text)
    {
        editor.setText (text);
        runMessageLoop (20);
        editor.keyPressed (Key (Key::returnKey));
        runMessageLoop (20);                             // what the field shows now is not searched again
        return editor.getText();
    };
    EXPECT_EQ (enter ("600000"), "600000");
    const auto leave = [&]
    {
        editor.focusLost (juce::Component::focusChangedByMouseClick);
        return editor.getText();
    };
    editor.setText ("pf");                               // the user begins another search, and turns to something else
    runMessageLoop (20);
    EXPECT_EQ (leave(), "600000");
    EXPECT_EQ (enter ("pfyh"), "浦发银行"_s);
    getChild<CHvButton> (bar).onClick();                 // 重置
    EXPECT_EQ (leave(), "");
    EXPECT_EQ (enter ("qqqq"), "qqqq");
    EXPECT_EQ (enter (""), "");
    EXPECT_FALSE (editor.keyPressed (Key (Key::escapeKey))) << "with nothing to end, it leaves the page";
    editor.setText ("000002");
    editor.keyPressed (Key (Key::returnKey));            // both at once, when the program was busy
    editor.showText ({});
    editor.listener->editorClicked();                    // lists today's picks
    editor.keyPressed (Key (Key::returnKey));
    editor.keyPressed (Key (Key::escapeKey));
    EXPECT_EQ (events.joinIntoString (" "), "SH600000 SH600000 emptied cleared SZ000002 emptied SZ000002 emptied");
}

TEST_F (Search, TheNextSearchIsTypedOverTheOneOnShow)
{
    CSearchBar bar;
    bar.setSize (400, 60);
    bar.addToDesktop (0);
    bar.setVisible (true);
    auto& editor = getChild<MyEditor> (bar);
    editor.grabKeyboardFocus();
    ASSERT_TRUE (waitUntil ([&] { return editor.hasKeyboardFocus (false); }));
    bar.showText ("浦发银行"_s);
    editor.insertTextAtCaret ("000002");
    EXPECT_EQ (bar.getText(), "000002");
}

TEST_F (Search, ListsInFiles)
{
    const auto folder = juce::File::getCurrentWorkingDirectory();
    const auto import = [&] (const char* name, const std::string& bytes)
    {
        const auto file = folder.getChildFile (juce::String::fromUTF8 (name));
        file.getParentDirectory().createDirectory();
        file.create();
        if (! bytes.empty())
            file.replaceWithData (bytes.data(), bytes.size());
        std::vector<v1::ObjInfo> found;
        const auto result = importStocks (file, found, [] { return false; });
        return juce::String ((int) result) + " " + codesOf (found);
    };
    juce::MemoryOutputStream utf16;
    utf16.writeText ("浦发银行,平安银行"_s, true, true, nullptr);
    const struct { const char* name; std::string bytes; const char* result; } cases[] {
        { "a.txt", "600000\n000001\n600000", "5 SH600000,SZ000001" },
        { "b.txt", "6000001", "3 " },
        { "c.csv", encodeGbk ("浦发银行,平安银行"_s), "5 SH600000,SZ000001" },
        { "d.txt", std::string (static_cast<const char*> (utf16.getData()), utf16.getDataSize()), "5 SH600000,SZ000001" },
        { "e.png/f.txt", "SH600000", "5 SH600000" },
        { "g.xlsx", "600000", "1 " }, { "h.TXT", "600000", "5 SH600000" }, { "中文.txt", "000002", "5 SZ000002" },
        { "i.txt", "", "3 " }, { "j.xls", "no workbook", "0 " }, { "k.png", "no picture", "0 " },
        { "l.txt", "羽通银行", "3 " }, { "m.txt", "银行板块,浦发银行", "5 QZ881101,SH600000" }, { "n.txt", "浦发银行银行", "5 QZ881101,SH600000" } };
    for (const auto& c : cases)
        EXPECT_EQ (import (c.name, c.bytes), c.result) << c.name;
    std::vector<v1::ObjInfo> none;
    EXPECT_EQ (importStocks (folder.getChildFile ("missing.txt"), none, {}), parseStockFromFile::unreadable);
}

TEST_F (Search, ADamagedWorkbookEndsItsReaderOnly)
{
    const auto folder = juce::File::getCurrentWorkingDirectory();
    const auto program = platform::runFolder().getSiblingFile ("Tarnwick/read_workbook");
    ASSERT_TRUE (program.createSymbolicLink (folder.getChildFile ("read_workbook"), true));

    juce::MemoryBlock workbook;
    ASSERT_TRUE (juce::File (TEST_DATA).getChildFile ("list.xls").loadFileAsData (workbook));
    const auto file = folder.getChildFile ("list.xls");
    std::vector<v1::ObjInfo> found;
    file.replaceWithData (workbook.getData(), workbook.getSize());
    EXPECT_EQ (importStocks (file, found, {}), parseStockFromFile::recognised);
    EXPECT_EQ (codesOf (found), "SH600000,SH600036,SZ000001");

    workbook[1365] = (char) 213;                         // the reader crashes on these two bytes
    workbook[1648] = (char) 191;
    file.replaceWithData (workbook.getData(), workbook.getSize());
    EXPECT_EQ (importStocks (file, found, {}), parseStockFromFile::unreadable);
}

TEST_F (Search, ALaterImportReplacesTheEarlier)
{
    const auto write = [] (const char* name, const juce::String& text)
    {
        const auto file = juce::File::getCurrentWorkingDirectory().getChildFile (name);
        file.replaceWithText (text);
        return file;
    };
    parseStockFromFile importer;
    juce::StringArray answers;
    for (const auto* code : { "600000", "000001" })
        importer.start (write ((juce::String (code) + ".txt").toRawUTF8(), code), [&] (auto, const auto& found) { answers.add (codesOf (found)); });
    EXPECT_TRUE (waitUntil ([&] { return ! answers.isEmpty(); }));
    runMessageLoop (50);
    EXPECT_EQ (answers.joinIntoString (" "), "SZ000001");
}
