#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/MessageLoop.h"
#include "Mouse.h"
#include "constants/Literals.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/Table.h"

using testing::ElementsAre;

namespace
{
constexpr int ctrl = juce::ModifierKeys::ctrlModifier, shift = juce::ModifierKeys::shiftModifier,
              leftButton = juce::ModifierKeys::leftButtonModifier, rightButton = juce::ModifierKeys::rightButtonModifier;

std::vector<stTableColumn> makeColumns()
{
    return { { .key = "XuHao", .title = "序号"_s, .width = 50 },
             { .key = "DaiMa", .title = "代码"_s, .width = 80 },
             { .key = "MingCheng", .title = "名称"_s, .width = 100 },
             { .key = "ZhangFu", .title = "涨幅%"_s, .width = 300 },
             { .key = "ZuiXin", .title = "最新"_s, .width = 300, .marksChanges = true },
             { .key = "JieduanZiJiLiJingE", .title = "阶段"_s, .width = 300 } };
}

// 100 rows, of which 20 fit, in a table that writes down its events.
struct TableFixture : testing::Test, CTableView::Listener
{
    TableFixture()
    {
        table.setSize (800, 26 + 20 * 26 + 2);
        table.getView().setColumns (makeColumns());
        table.setRowCount (100);
        settle();
    }

    void settle()
    {
        runMessageLoop (20);
        events.clear();
    }

    std::vector<juce::String> takeEvents()
    {
        runMessageLoop (20);
        return std::exchange (events, {});
    }

    void note (const juce::String& name, int a, int b) { events.push_back (name + " " + juce::String (a) + " " + juce::String (b)); }
    void cellClicked (int row, int column) override         { note ("click", row, column); }
    void cellDoubleClicked (int row, int column) override   { note ("open", row, column); }
    void cellRightClicked (int row, int column) override    { note ("menu", row, column); }
    void returnKeyPressed (int row) override                { note ("return", row, 0); }
    void backgroundClicked (const juce::MouseEvent&) override { note ("background", 0, 0); }
    void visibleRangeChanged (int first, int end) override  { note ("range", first, end); }
    void rowMoved (int from, int to) override               { note ("moved", from, to); }
    void sortOrderChanged (int column, bool down) override  { note ("sort", column, down); }
    void rowSelected (int row) override                     { note ("row", row, 0); }
    void columnsMoved() override                            { note ("columns", 0, 0); }

    juce::Point<int> cell (int row, int column) { return view.getCellBounds (row, column).getCentre(); }

    std::vector<int> selected() const
    {
        std::vector<int> rows;
        for (int i = 0; i < table.getSelectedRows().size(); ++i)
            rows.push_back (table.getSelectedRows()[i]);
        return rows;
    }

    void store (int row, const juce::String& code, const juce::String& price)
    {
        std::vector<std::shared_ptr<CCellBase>> cells (6);
        cells[4] = std::make_shared<CCellBase>();
        cells[4]->text = price;
        cells[4]->textColour = juce::Colours::red;
        table.store ({ row, code, cells });
    }

    // The price cell shows the colour of a change behind its text.
    bool isMarked (int row)
    {
        const auto area = view.getCellBounds (row, 5);
        const auto picture = view.createComponentSnapshot (area);
        return picture.getPixelAt (3, 3) != view.createComponentSnapshot (view.getCellBounds (row, 4)).getPixelAt (3, 3);
    }

    std::vector<juce::String> events;
    CTableController table { this };
    CTableView& view = table.getView();
};
}

TEST_F (TableFixture, VisibleRangeIsReportedOnceWhenItDiffers)
{
    view.scrollToRow (4);
    view.scrollToRow (10);
    EXPECT_THAT (events, ElementsAre()) << "only on the next turn";
    EXPECT_THAT (takeEvents(), ElementsAre ("range 10 32"));

    table.setRowCount (100);
    EXPECT_THAT (takeEvents(), ElementsAre());

    view.requestVisibleRows();
    EXPECT_THAT (takeEvents(), ElementsAre ("range 10 32")) << "asked for";

    table.setRowCount (15);
    EXPECT_THAT (takeEvents(), ElementsAre ("range 0 15")) << "fewer rows than fit start at the top";
    table.setRowCount (0);
    EXPECT_THAT (takeEvents(), ElementsAre ("range 0 0"));

    view.setColumns ({});
    table.setRowCount (50);
    EXPECT_THAT (takeEvents(), ElementsAre()) << "no columns, no rows";
}

TEST_F (TableFixture, RowsAreChosenWithMouseAndModifiers)
{
    click (table, cell (3, 2));
    EXPECT_THAT (takeEvents(), ElementsAre ("row 3 0", "click 3 2"));

    click (table, cell (6, 2), leftButton | shift);
    EXPECT_THAT (selected(), ElementsAre (3, 4, 5, 6));
    click (table, cell (4, 2), leftButton | ctrl);
    EXPECT_THAT (selected(), ElementsAre (3, 5, 6));

    events.clear();
    click (table, cell (5, 3), rightButton);
    EXPECT_THAT (selected(), ElementsAre (3, 5, 6)) << "the menu is for all of them";
    EXPECT_THAT (takeEvents(), ElementsAre ("menu 5 3"));
    click (table, cell (9, 3), rightButton);
    EXPECT_THAT (selected(), ElementsAre (9));

    table.setRowCount (5);
    EXPECT_THAT (selected(), ElementsAre());
    settle();
    click (table, { 100, 26 + 10 * 26 });
    EXPECT_THAT (takeEvents(), ElementsAre ("background 0 0"));
}

TEST_F (TableFixture, DoubleClickMeansWhatItsFirstHalfMarked)
{
    auto& body = *findAt (table, cell (3, 2));
    const auto place = body.getLocalPoint (&table, cell (3, 2));
    const auto second = makeMouseEvent (body, place, place, leftButton, 2);
    const auto clickAgain = [&]
    {
        settle();
        body.mouseDown (second);
        body.mouseDoubleClick (second);
        return takeEvents();
    };

    int rowOfClicked = -1;
    view.rowOfCode = [&] (const juce::String&) { return rowOfClicked; };
    click (table, cell (3, 2));
    EXPECT_THAT (clickAgain(), ElementsAre ("row 3 0", "click 3 2", "open 3 2")) << "a row without a code";

    store (3, "SH600000", "10.00");
    click (table, cell (3, 2));
    rowOfClicked = 7;
    EXPECT_THAT (clickAgain(), ElementsAre ("row 7 0", "click 7 2", "open 7 2")) << "the order changed between the clicks";

    click (table, cell (3, 2));
    body.mouseWheelMove (makeMouseEvent (body, place, place, {}), { 0, -0.1f, false, false, false });
    EXPECT_THAT (clickAgain(), ElementsAre ("row 6 0", "click 6 2", "open 6 2")) << "the user scrolled between them";
    view.scrollToRow (0);

    click (table, cell (3, 2));
    rowOfClicked = -1;
    EXPECT_THAT (clickAgain(), ElementsAre()) << "it left the list between them";

    click (table, cell (3, 2));
    body.mouseExit (second);
    EXPECT_THAT (clickAgain(), ElementsAre ("row 3 0", "click 3 2", "open 3 2")) << "the first one was meant for something else";
}

TEST_F (TableFixture, KeysMoveTheSelectionAndScroll)
{
    using Key = juce::KeyPress;
    view.selectRow (0, true);
    const std::pair<int, int> steps[] { { Key::downKey, 1 }, { Key::upKey, 0 }, { Key::upKey, 0 }, { Key::pageDownKey, 19 }, { Key::endKey, 99 },
                                        { Key::downKey, 99 }, { Key::pageUpKey, 80 }, { Key::homeKey, 0 } };
    for (const auto& [key, row] : steps)
    {
        EXPECT_TRUE (table.keyPressed (Key (key)));
        EXPECT_THAT (selected(), ElementsAre (row));
        EXPECT_FALSE (view.getCellBounds (row, 0).isEmpty()) << row << " is on screen";
    }
    table.keyPressed (Key (Key::downKey, shift, 0));
    EXPECT_THAT (selected(), ElementsAre (0, 1));

    settle();
    EXPECT_TRUE (table.keyPressed (Key (Key::returnKey)));
    EXPECT_THAT (takeEvents(), ElementsAre ("return 1 0"));
    for (int key : { (int) 'a', Key::escapeKey, Key::deleteKey, Key::leftKey })
        EXPECT_FALSE (table.keyPressed (Key (key))) << key;

    view.restoreSelection ({}, -1, 9);                   // where the choice began isn't marked any more
    table.keyPressed (Key (Key::downKey, shift, 0));
    EXPECT_THAT (selected(), ElementsAre (0));

    view.selectRow (19, true);                           // the lowest on screen
    table.setSize (table.getWidth(), table.getHeight() / 2);
    EXPECT_FALSE (view.getCellBounds (19, 0).isEmpty()) << "still on screen in a lower table";
}

TEST_F (TableFixture, DraggedRowReportsItsNewPlace)
{
    const struct { int from, before; juce::String event; } cases[] { { 2, 6, "moved 2 5" }, { 6, 2, "moved 6 2" }, { 2, 3, {} } };
    for (const auto& [from, before, event] : cases)
    {
        view.setRowDragEnabled (true);
        settle();
        press (table, { cell (from, 2), view.getCellBounds (before, 2).getTopLeft() });
        auto reported = takeEvents();
        std::erase_if (reported, [] (const auto& text) { return ! text.startsWith ("moved"); });
        EXPECT_EQ (reported, event.isEmpty() ? std::vector<juce::String>() : std::vector<juce::String> { event });
    }

    // A row that goes meanwhile leaves the others where they are.
    auto& body = *findAt (table, cell (2, 2));
    const auto down = body.getLocalPoint (&table, cell (2, 2)), up = body.getLocalPoint (&table, cell (6, 2));
    const juce::ModifierKeys left (juce::ModifierKeys::leftButtonModifier);
    body.mouseDown (makeMouseEvent (body, down, down, left));
    body.mouseDrag (makeMouseEvent (body, up, down, left));
    table.setRowCount (99);
    settle();
    body.mouseUp (makeMouseEvent (body, up, down, left));
    EXPECT_THAT (takeEvents(), ElementsAre());

    // Another order meanwhile, and a turn of the wheel before the mouse moves: the row that was taken is meant.
    store (2, "SH600000", "10.00");
    view.rowOfCode = [] (const juce::String&) { return 4; };
    body.mouseDown (makeMouseEvent (body, down, down, left));
    body.mouseWheelMove (makeMouseEvent (body, down, down, left), { 0, -0.1f, false, false, false });
    body.mouseDrag (makeMouseEvent (body, up, down, left));
    body.mouseUp (makeMouseEvent (body, up, down, left));
    EXPECT_THAT (takeEvents(), testing::Contains ("moved 4 9"));

    const auto soon = makeMouseEvent (body, down, down, left, 2);
    body.mouseDown (soon);
    body.mouseDrag (makeMouseEvent (body, up, down, left, 2));
    body.mouseUp (soon);
    EXPECT_THAT (takeEvents(), testing::Contains ("moved 5 9")) << "a second drag from there, so soon that it counts as a double click";
}

TEST_F (TableFixture, EscapeGivesUpADrag)
{
    view.setRowDragEnabled (true);
    const auto keys = view.getColumnKeys().joinIntoString (" ");
    const int edge = view.getCellBounds (0, 3).getRight();
    const struct { juce::Point<int> from, to; } drags[] { { { 180, 10 }, { 90, 10 } }, { { edge, 10 }, { edge + 25, 10 } },
                                                          { cell (2, 2), cell (6, 2) } };
    for (const auto& [from, to] : drags)
    {
        auto& area = *findAt (table, from);
        const auto down = area.getLocalPoint (&table, from), there = area.getLocalPoint (&table, to);
        const juce::ModifierKeys left (leftButton);
        area.mouseDown (makeMouseEvent (area, down, down, left));
        area.mouseDrag (makeMouseEvent (area, there, down, left));
        settle();
        EXPECT_TRUE (table.keyPressed (juce::KeyPress (juce::KeyPress::escapeKey)));
        EXPECT_FALSE (table.keyPressed (juce::KeyPress (juce::KeyPress::escapeKey))) << "nothing is held any more";
        area.mouseDrag (makeMouseEvent (area, there, down, left));
        area.mouseUp (makeMouseEvent (area, there, down, left));
        EXPECT_THAT (takeEvents(), ElementsAre());
        EXPECT_EQ (view.getColumnKeys().joinIntoString (" "), keys);
        EXPECT_EQ (view.getCellBounds (0, 3).getRight(), edge);
    }
    press (table, { cell (2, 2), view.getCellBounds (6, 2).getTopLeft() });
    EXPECT_THAT (takeEvents(), testing::Contains ("moved 2 5")) << "the next drag counts";
}

TEST_F (TableFixture, ChangedPriceIsMarkedForTheSameSecurityOnly)
{
    store (0, "SH600000", "10.00");
    store (1, "SH600001", "一"_s);
    store (2, "SH600002", "7.00");
    store (4, "SH600004", "3.00");
    EXPECT_FALSE (isMarked (0));

    store (0, "SH600000", "10.01");
    store (1, "SH600001", "5.00");
    store (2, "SH600003", "8.00");
    store (4, "SH600004", "一"_s);
    store (4, "SH600004", "3.00");
    EXPECT_TRUE (isMarked (0));
    EXPECT_FALSE (isMarked (1)) << "its first price";
    EXPECT_FALSE (isMarked (2)) << "another security took the row";
    EXPECT_FALSE (isMarked (4)) << "the same price came back";

    store (3, "SH600000", "10.01");
    EXPECT_TRUE (isMarked (3)) << "the mark follows the security to its new row";
    EXPECT_TRUE (waitUntil ([this] { return ! isMarked (3); }));
}

TEST_F (TableFixture, TheLastRowStaysUnderTheMouseWhenItIsCut)
{
    table.setSize (table.getWidth(), table.getHeight() + 10);
    settle();
    for (int half = 0; half < 2; ++half)                 // of a double click
    {
        click (table, { 100, table.getHeight() - 5 });
        EXPECT_THAT (takeEvents(), ElementsAre ("row 20 0", "click 20 2"));
    }
}

TEST_F (TableFixture, ScrolledAwayPricesAreNotMarkedWhenTheyComeBack)
{
    store (0, "SH600000", "10.00");
    view.scrollToRow (50);
    settle();
    view.scrollToRow (0);
    settle();
    store (0, "SH600000", "11.00");
    EXPECT_FALSE (isMarked (0));
}

TEST_F (TableFixture, HeaderSortsAndTellsDirection)
{
    const juce::Point<int> changeColumn (300, 10);
    click (table, changeColumn);
    EXPECT_THAT (takeEvents(), ElementsAre ("sort 4 1")) << "descending first";
    click (table, changeColumn);
    EXPECT_THAT (takeEvents(), ElementsAre ("sort 4 0"));

    view.showSortArrow (5, true);
    EXPECT_THAT (takeEvents(), ElementsAre()) << "a mark set by the program";

    view.setAllowedColumnFlags (3);
    view.setColumns (makeColumns());
    settle();
    click (table, changeColumn);
    EXPECT_THAT (takeEvents(), ElementsAre()) << "not sortable under the mask";
}

TEST_F (TableFixture, HeaderMovesAndResizesColumns)
{
    press (table, { { 180, 10 }, { 90, 10 } });          // 名称 before 代码
    EXPECT_THAT (takeEvents(), ElementsAre ("columns 0 0"));
    EXPECT_EQ (view.getColumnKeys().joinIntoString (" "), "XuHao MingCheng DaiMa ZhangFu ZuiXin JieduanZiJiLiJingE");
    press (table, { { 90, 10 }, { 2000, 10 } });
    EXPECT_THAT (takeEvents(), ElementsAre ("columns 0 0"));
    EXPECT_EQ (view.getColumnKeys().joinIntoString (" "), "XuHao DaiMa ZhangFu MingCheng ZuiXin JieduanZiJiLiJingE") << "not out of sight";

    const int edge = view.getCellBounds (0, 3).getRight();
    press (table, { { edge, 10 }, { edge + 25, 10 } });
    EXPECT_EQ (view.getCellBounds (0, 3).getWidth(), 125);
    press (table, { { edge + 25, 10 }, { 0, 10 } });
    EXPECT_EQ (view.getCellBounds (0, 3).getWidth(), 30) << "its least width";
    EXPECT_THAT (takeEvents(), ElementsAre()) << "no sorting, no moving";
}

TEST_F (TableFixture, TheLastTitleStandsOverItsColumnWhenTheScrollBarComes)
{
    auto& header = *view.getChildComponent (0);
    for (const int ground : { skin::list::header, skin::list::headerLine })
        header.setColour (ground, juce::Colours::black);
    header.setColour (skin::list::text, juce::Colours::white);
    header.setBufferedToImage (true);                    // as on the screen, what isn't repainted stays
    const auto findEndOfText = [&]
    {
        const auto picture = view.createComponentSnapshot (header.getBounds());
        for (int x = picture.getWidth(); --x >= 0;)
            for (int y = 0; y < picture.getHeight(); ++y)
                if (picture.getPixelAt (x, y).getBrightness() > 0.5f)
                    return x;
        return -1;
    };
    table.setRowCount (5);
    const int end = findEndOfText();
    table.setRowCount (100);
    EXPECT_EQ (findEndOfText(), end - CTableView::scrollBarThickness);
}

TEST_F (TableFixture, FrozenColumnsStayWhileTheOthersScroll)
{
    view.setScrollBarMode (3);
    const auto name = view.getCellBounds (0, 3), change = view.getCellBounds (0, 4);
    view.mouseWheelMove (makeMouseEvent (view, {}, {}, shift),
                         { .deltaX = 0, .deltaY = -0.2f, .isReversed = false, .isSmooth = false, .isInertial = false });
    EXPECT_EQ (view.getCellBounds (0, 3), name);
    EXPECT_LT (view.getCellBounds (0, 4).getX(), change.getX());

    settle();
    click (table, cell (0, 3));
    EXPECT_THAT (takeEvents(), ElementsAre ("row 0 0", "click 0 3")) << "not the column that slid under it";

    view.scrollSideways (1000);
    press (table, { { 600, 10 }, { 60, 10 } });          // 阶段 between 序号 and 代码
    EXPECT_EQ (view.getColumnKeys().joinIntoString (" "), "XuHao JieduanZiJiLiJingE DaiMa MingCheng ZhangFu ZuiXin");
}

TEST_F (TableFixture, ColumnsAreFoundByTitleAndKey)
{
    EXPECT_EQ (view.findColumn ({ "没有"_s, "最新"_s }), 5);
    EXPECT_EQ (view.findColumn ({ "没有"_s }), -1);
    EXPECT_EQ (view.findKeyColumn(), 6);

    view.setColumnVisible (4, false);
    EXPECT_TRUE (view.getCellBounds (0, 4).isEmpty());

    // New records keep a width that the user chose.
    const int edge = view.getCellBounds (0, 2).getRight();
    press (table, { { edge, 10 }, { edge + 11, 10 } });
    view.updateColumns (makeColumns());
    EXPECT_EQ (view.getCellBounds (0, 2).getWidth(), 91);
    EXPECT_FALSE (view.getCellBounds (0, 4).isEmpty());
    view.setColumns (makeColumns());
    EXPECT_EQ (view.getCellBounds (0, 2).getWidth(), 80);
}

TEST (TableCells, ANumberIsWholeUpToTheLeftEdgeOfItsCell)
{
    const auto font = makeYaHeiFont (16.0f);
    CCellBase cell;
    cell.text = "1118.26万"_s;
    cell.textColour = juce::Colours::white;
    const auto draw = [&] (int width)
    {
        const juce::Image picture (juce::Image::ARGB, width, 26, true);
        juce::Graphics g (picture);
        cell.paint (g, picture.getBounds(), font, juce::Justification::centredRight);
        return picture;
    };
    const int width = getTextWidth (font, cell.text) + 4, spare = 50;
    const auto narrow = draw (width), wide = draw (width + spare);
    int differences = 0;
    for (int y = 0; y < 26; ++y)
        for (int x = 0; x < width; ++x)
            differences += narrow.getPixelAt (x, y) != wide.getPixelAt (x + spare, y);
    EXPECT_EQ (differences, 0);
}
