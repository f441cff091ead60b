// Drawn objects: what their figures say, where they stay, and that nothing of them is lost.
#include "Market.h"

#include "K_Chart/drawing/Brush.h"
#include "K_Chart/drawing/DrawTools.h"
#include "K_Chart/drawing/Figures.h"
#include "K_Chart/drawing/LineManager.h"
#include "K_Chart/drawing/StyleControls.h"
#include "K_Chart/drawing/ToolTable.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "constants/Labels.h"
#include "tests/support/FindChild.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/QuickRenderer.h"

namespace
{
// 100 bars of 8 pixels. One yuan is 40 pixels high, and the top is at 20 yuan.
struct Scale
{
    static constexpr float step = 8;
    static constexpr int64_t day = 86400;
    static constexpr int bars = 100;

    static float yOf (double price) { return static_cast<float> ((20 - price) * 40); }

    FigureChart getChart() const
    {
        return { .width = 800, .height = 600, .barStep = step, .decimals = decimals,
                 .yOfPrice = [] (const KeyPoint&, double price) { return yOf (price); },
                 .priceAt = [] (juce::Point<float> place) { return 20 - place.y / 40.0; },
                 .barsBetween = [this] (auto from, auto to) { return getBars (from.x, to.x); } };
    }

    std::vector<_KLINEDATA> getBars (float from, float to) const
    {
        std::vector<_KLINEDATA> result;
        for (int i = std::max (0, static_cast<int> (from / step)); i <= std::min (bars - 1, static_cast<int> (to / step)); ++i)
        {
            const double close = closeOf (i);
            const float x = (static_cast<float> (i) + 0.5f) * step;
            result.push_back ({ .open = close, .high = close + 0.05, .low = close - 0.05, .close = close, .time = (i + 1) * day,
                                .openPoint = { x, yOf (close) }, .highPoint = { x, yOf (close + 0.05) },
                                .lowPoint = { x, yOf (close - 0.05) }, .closePoint = { x, yOf (close) } });
        }
        return result;
    }

    std::function<double (int)> closeOf = [] (int bar) { return 10 + 0.1 * (bar % 12); };
    float scrolled = 0;                                  // pixels
    int decimals = 2;
};

KeyPoint at (double price, float x)
{
    return { .x = x, .y = Scale::yOf (price), .price = price, .time = static_cast<int64_t> (x / Scale::step + 1) * Scale::day };
}

juce::StringArray labelsOf (int tool, std::vector<KeyPoint> points, const Scale& scale = {})
{
    const auto& record = *findTool (tool);
    Line_Data data;
    data.id = tool;
    const auto chart = scale.getChart();
    moveOtherPoints (record, points, points.back(), chart);
    if (record.completePoints != nullptr && points.size() == 2)
        points = record.completePoints ({ points, data, chart, true });
    juce::StringArray texts;
    for (const auto& label : record.draw ({ points, data, chart, false }).labels)
        texts.add (label.text);
    return texts;
}
}

TEST (Drawing, LabelsNamePricesRatiosAndBars)
{
    const struct { int tool; std::vector<KeyPoint> points; juce::StringArray expected; } cases[]
    {
        { 18, { at (12, 100), at (10, 100) }, { "0.382(11.24)", "0.618(10.76)", "1.618(8.76)" } },
        { 20, { at (10, 100), at (8, 300) }, { "0.236(9.53)", "2.000(6.00)" } },
        { 19, { at (3, 100), at (3, 300) }, { "0.191(0.57)", "2.618(7.85)" } },
        { 21, { at (10, 100), at (8, 100) }, { "0.100(9.80)", "1.500(7.00)" } },
        { 23, { at (12, 100), at (10, 300) }, { "-2.00", "-16.67%" } },
        { 23, { at (8, 100), at (7.95, 300) }, { "-0.05", "-0.63%" } },
        { 25, { at (10, 100), at (12, 300) }, { "100.00%(14.00)", "200.00%(16.00)" } },
        { 17, { at (10, 100), at (12, 200), at (11, 300) }, { "100.00% 13.00", "-50.00%" } },
        { 38, { at (10, 4), at (10, 44) }, { "0", "5", "10", "15", "25" } },
        { 43, { at (10, 4), at (10, 84), at (10, 164) }, { "4", "6", "10", "14", "16", "20", "24", "26" } },
        { 42, { at (10, 4), at (11, 108) }, { "13(T)" } },
        { 31, { at (15, 4), at (5, 92) }, { "K线:12 涨跌幅11.00% 振幅12.06% 均10.55"_s } },
        { 30, { at (10, 4), at (11, 44) }, { "5(T)", "1.00", "10.00%" } },
    };
    for (const auto& test : cases)
        for (const auto& expected : test.expected)
            EXPECT_TRUE (labelsOf (test.tool, test.points).contains (expected))
                << test.tool << ": " << expected << " in " << labelsOf (test.tool, test.points).joinIntoString (" ");

    // A Shanghai B share has three decimals.
    EXPECT_TRUE (labelsOf (18, { at (0.653, 100), at (0.621, 100) }, { .decimals = 3 }).contains ("0.382(0.641)"));
    EXPECT_TRUE (labelsOf (23, { at (0.653, 100), at (0.649, 300) }, { .decimals = 3 }).contains ("-0.004"));

    // Nothing is divided by zero.
    EXPECT_FALSE (labelsOf (23, { at (0, 100), at (10, 300) }).joinIntoString (" ").contains ("inf"));
    EXPECT_FALSE (labelsOf (17, { at (10, 100), at (10, 200), at (11, 300) }).joinIntoString (" ").containsAnyOf ("in"));
}

TEST (Drawing, TheTextOfABoxOrNoteInACornerStaysOnTheChart)
{
    CLookAndFeelMgr::getInstance();                      // has the fonts
    Scale scale;
    scale.closeOf = [] (int) { return 5.1; };
    const auto chart = scale.getChart();
    std::vector<KeyPoint> points { at (6, 740), at (5, 796) };
    figures::fitBox (points, chart);
    const auto labels = figures::boxWithText ({ points, {}, chart }).labels;
    ASSERT_EQ (labels.size(), 1u);
    EXPECT_TRUE (juce::Rectangle<float> (800, 600).contains (labels[0].area)) << labels[0].area.toString();

    Line_Data text;
    text.text = "the newest bar";
    for (const auto& place : { at (6, 740), at (5, 796), at (8, 900) })         // beside the bar, below it, beyond the edge
        EXPECT_TRUE (juce::Rectangle<float> (800, 600).contains (figures::note ({ { at (6, 796), place }, text, chart }).getBounds())) << place.x;
}

TEST (Drawing, EveryToolDrawsSomethingOnTheChart)
{
    const Scale scale;
    const auto chart = scale.getChart();
    int count = 0;
    for (const auto& entry : getPaletteEntries())
    {
        const auto* tool = findTool (entry.id);
        if (tool == nullptr)
            continue;
        ++count;
        std::vector<KeyPoint> points { at (12, 204), at (11, 300), at (13, 404) };
        points.resize (static_cast<size_t> (tool->pointsToPlace));
        Line_Data data;
        data.id = entry.id;
        moveOtherPoints (*tool, points, points.back(), chart);
        if (tool->completePoints != nullptr)
            points = tool->completePoints ({ points, data, chart, true });
        const auto figure = tool->draw ({ points, data, chart, false });
        ASSERT_FALSE (figure.pieces.empty()) << juce::String (entry.caption);

        juce::Image picture (juce::Image::RGB, 800, 600, true);
        juce::Graphics g (picture);
        figure.paint (g, {}, juce::Colours::white, { 0, 0, 800, 600 });
        int lit = 0;
        for (int y = 0; y < 600; y += 1)
            for (int x = 0; x < 800; x += 1)
                lit += picture.getPixelAt (x, y).getBrightness() > 0.3f;
        EXPECT_GT (lit, 20) << juce::String (entry.caption);
    }
    EXPECT_EQ (count, 59);
}

TEST (Drawing, RegressionPassesThroughAStraightMarket)
{
    Scale scale;
    scale.closeOf = [] (int bar) { return 10 + 0.02 * bar; };
    std::vector<KeyPoint> points { at (15, 404), at (5, 84) };                   // right to left
    figures::fitRegression (points, scale.getChart());
    EXPECT_NEAR (points[0].price, 11.0, 0.001);
    EXPECT_NEAR (points[1].price, 10.2, 0.001);
    EXPECT_GT (points[0].x, points[1].x) << "the stroke's direction stays";

    // A channel goes on to the edge of the chart, also when the chart was zoomed in and its points are out of view.
    const auto channel = figures::regressionChannel ({ { at (10, -4000), at (10.5, -2000) }, {}, scale.getChart() }).pieces;
    EXPECT_NEAR (channel.back().points.back().x, 800, 1);
}

// Also when the fence's points are out of view, or its lines hardly apart.
TEST (Drawing, FenceFillsTheChart)
{
    const Scale scale;
    struct Case { std::vector<KeyPoint> points; int least; };
    for (const auto& [points, least] : { Case { { at (10, -4000), at (10.5, -3900), at (12, -4000) }, 5 },
                                         { { at (10, 4), at (12, 4), at (10, 5.25f) }, 630 } })
    {
        Line_Data data;
        data.id = 68;
        int visible = 0;
        for (const auto& piece : findTool (68)->draw ({ points, data, scale.getChart(), false }).pieces)
            visible += juce::Rectangle<float> (0, 0, 800, 600).intersects (Line (piece.points[0], piece.points[1]));
        EXPECT_GT (visible, least);
    }
}

// The toolkit would go on with a dash from one line to the next and draw the way between them.
TEST (Drawing, DashesEndWithTheirLine)
{
    Figure figure;
    for (int i = 0; i < 20; ++i)
        figure.addLine ({ 10, 10 + 10 * static_cast<float> (i), 10 + 31 + static_cast<float> (i), 10 + 10 * static_cast<float> (i) });
    for (const auto mode : { LineMode::dashDot, LineMode::dashed })
    {
        juce::Image image (juce::Image::ARGB, 80, 220, true);
        juce::Graphics g (image);
        figure.paint (g, { .lineMode = mode }, juce::Colours::red, { 0, 0, 80, 220 });
        int between = 0;
        for (int x = 0; x < 80; ++x)
            for (int y = 5; y < 210; y += 10)
                between += image.getPixelAt (x, y).getAlpha();
        EXPECT_EQ (between, 0);
    }
}

TEST (Drawing, ANoteCanBeReadOnItsGroundInBothSkins)
{
    constexpr juce::uint32 white = 0xffffffff, dark = 0xff333333, orange = 0xffff6600, ownGrey = 0xffdddddd, faint = 0x80dddddd;
    struct Case { juce::uint32 ink, ground, onBlack, onWhite; };
    for (const auto& [ink, ground, onBlack, onWhite] : { Case { white, 0, white, dark }, { dark, 0, white, dark },
                                                         { dark, white, dark, dark }, { white, white, dark, dark },
                                                         { white, orange, white, white }, { ownGrey, white, ownGrey, ownGrey },
                                                         { faint, 0, faint, faint } })
        for (const auto& [style, seen] : { std::pair (Skin::white, onWhite), { Skin::black, onBlack } })
        {
            CLookAndFeelMgr::getInstance()->setStyle (style);
            EXPECT_EQ (getInk ({ .colour = ink, .backgroundColour = ground }).getARGB(), seen) << std::hex << ink << " on " << ground;
        }
}

TEST (Drawing, TheColourSelectorGoesWithItsSwatch)
{
    auto swatch = std::make_unique<ColorButton>();
    swatch->setSize (24, 24);
    swatch->addToDesktop (0);
    swatch->setVisible (true);
    swatch->clicked();
    auto* box = juce::Component::getCurrentlyModalComponent();
    ASSERT_NE (box, nullptr);
    auto& selector = dynamic_cast<juce::ColourSelector&> (*box->getChildComponent (0));
    selector.setCurrentColour (juce::Colours::red, juce::sendNotificationSync);
    EXPECT_EQ (swatch->getColour(), juce::Colours::red);

    swatch = nullptr;                                    // its dialog was ended
    selector.setCurrentColour (juce::Colours::blue, juce::sendNotificationSync);
    runMessageLoop (50);
    EXPECT_EQ (juce::Component::getCurrentlyModalComponent(), nullptr);
}

//======================================================================================================================
class DrawnLayer : public ChartTest
{
protected:
    // A chart of 100 days that can be scrolled.
    std::unique_ptr<CLine_Manager> makeLayer (const juce::String& code = "SH600000")
    {
        auto layer = std::make_unique<CLine_Manager>();
        layer->requestBarStep = [] { return BarStep { Scale::step, 2 }; };
        layer->requestScreenPoint = [this] (KeyPoint& point)
        {
            point.x = (static_cast<float> (point.time / Scale::day - 1 + point.barsAhead) + 0.5f) * Scale::step - scale.scrolled;
            point.y = Scale::yOf (point.price);
        };
        layer->requestChartPoint = [this] (KeyPoint& point, bool)
        {
            const int bar = static_cast<int> (std::floor ((point.x + scale.scrolled) / Scale::step));
            point.barsAhead = std::max (0, bar - Scale::bars + 1);
            point.time = (std::min (bar, Scale::bars - 1) + 1) * Scale::day;
            point.price = 20 - point.y / 40.0;
            point.x = (static_cast<float> (bar) + 0.5f) * Scale::step - scale.scrolled;
        };
        layer->requestBarPoint = [] (KeyPoint&) {};
        layer->requestBarsBetween = [this] (auto from, auto to) { return scale.getBars (from.x + scale.scrolled, to.x + scale.scrolled); };
        layer->setSize (800, 600);
        layer->setPeriod (dayBars);
        layer->setRecoveryRight (1);
        layer->switchSecurity (code);
        return layer;
    }

    // The left button, held over a component.
    class MouseDrag
    {
    public:
        MouseDrag (juce::Component& component, juce::Point<float> place) : target (component), start (place), now (place)
        {
            target.mouseDown (getEvent());
        }
        void moveTo (juce::Point<float> place) { now = place; target.mouseDrag (getEvent()); }
        void release() { target.mouseUp (getEvent()); }
        void releaseAt (juce::Point<float> place) { now = place; release(); }

    private:
        juce::MouseEvent getEvent() const
        {
            constexpr float farEnough = 4;               // pixels; the toolkit takes less for a click
            return { juce::Desktop::getInstance().getMainMouseSource(), now, juce::ModifierKeys::leftButtonModifier, 0, 0, 0, 0, 0, &target, &target,
                     juce::Time::getCurrentTime(), start, juce::Time::getCurrentTime(), 1, now.getDistanceFrom (start) >= farEnough };
        }

        juce::Component& target;
        juce::Point<float> start, now;
    };

    static void drag (CLine_Manager& layer, juce::Point<float> from, juce::Point<float> to, std::optional<juce::Point<float>> release = {})
    {
        MouseDrag mouse (layer, from);
        if (from != to)
            mouse.moveTo (to);
        mouse.releaseAt (release.value_or (to));
    }

    static juce::File fileOf (const juce::String& code) { return userFolder().getChildFile ("DrawLine/" + code + ".json"); }

    void TearDown() override
    {
        choose (-1);
        ChartTest::TearDown();
    }

    static void choose (int tool)
    {
        CDrawLineTools::getInstance()->releaseAllTools();
        if (tool != -1)
            CDrawLineTools::getInstance()->pressTool (tool);
    }

    Scale scale;
};

TEST_F (DrawnLayer, ALineStaysOnItsBarsIsSharedAndComesBack)
{
    auto layer = makeLayer(), other = makeLayer();
    choose (1);
    drag (*layer, { 100, 300 }, { 300, 200 });
    choose (-1);
    ASSERT_EQ (layer->getCurrentLines().size(), 1u);
    EXPECT_EQ (other->getCurrentLines().size(), 1u) << "both charts have it";
    EXPECT_TRUE (fileOf ("SH600000").existsAsFile()) << "kept at once";
    EXPECT_TRUE (layer->hitTest (94, 294)) << "a hand may miss the corner of its handle by a pixel";

    // A click changes nothing, however far the chart is scrolled.
    const auto before = fileOf ("SH600000").loadFileAsString();
    scale.scrolled = 80;
    layer->relayoutLines();
    EXPECT_TRUE (layer->hitTest (120, 250));
    EXPECT_FALSE (layer->hitTest (600, 100)) << "the mouse is the chart's there";
    for (int i = 0; i < 10; ++i)
        drag (*layer, { 120, 250 }, { 120, 250 });
    EXPECT_EQ (fileOf ("SH600000").loadFileAsString(), before);

    // Other periods and adjustments don't show the line, and don't lose it; weeks know no adjustment.
    layer->setRecoveryRight (0);
    EXPECT_TRUE (layer->getCurrentLines().empty());
    layer->setPeriod (weekBars);
    scale.scrolled = 0;
    choose (2);
    drag (*layer, { 100, 300 }, { 300, 200 });
    choose (-1);
    layer->setRecoveryRight (1);
    EXPECT_EQ (layer->getCurrentLines().size(), 1u);

    layer = nullptr;
    other = nullptr;
    layer = makeLayer();
    ASSERT_EQ (layer->getCurrentLines().size(), 1u);
    EXPECT_EQ (layer->getCurrentLines()[0]->keyPoints[0].time, 13 * Scale::day);

    // The file goes with the last line.
    for (const int period : { dayBars, weekBars })
    {
        layer->setPeriod (period);
        drag (*layer, { 200, 250 }, { 200, 250 });
        ASSERT_TRUE (layer->hasSelectedLine());
        layer->onToolCommand (deleteOneLine);
    }
    EXPECT_FALSE (fileOf ("SH600000").exists());
}

TEST_F (DrawnLayer, HiddenOnesPressTheButtonAndAStyleIsForAllPeriods)
{
    fileOf ("SH600000").deleteFile();
    juce::Component page;
    const auto layer = makeLayer();
    for (const int period : { weekBars, dayBars })
    {
        layer->setPeriod (period);
        choose (1);
        drag (*layer, { 100, 100 }, { 300, 200 });
    }
    auto& palette = *CDrawLineTools::getInstance();
    palette.openOver (page, *layer, {});
    EXPECT_FALSE (palette.isHidePressed());

    auto like = *layer->getCurrentLines().front();
    like.style.colour = 0xff123456;
    like.isHidden = true;
    layer->restyleAllOfTool (like, true);
    layer->saveLines();
    EXPECT_TRUE (palette.isHidePressed());
    layer->setPeriod (weekBars);
    ASSERT_EQ (layer->getCurrentLines().size(), 1u);
    EXPECT_EQ (layer->getCurrentLines().front()->style.colour, 0xff123456u);

    palette.pressTool (hideOrShowLines);                 // pressed already: stays so
    EXPECT_TRUE (layer->getCurrentLines().front()->isHidden);

    choose (1);
    drag (*layer, { 100, 300 }, { 300, 400 });
    juce::MessageManager::callAsync ([]
    {
        for (const juce::String& text : { juce::String (LineWidthNames[2]), "确 定"_s })
            getChild<juce::Button> (*juce::Component::getCurrentlyModalComponent(), [&] (auto& button) { return button.getButtonText() == text; })
                .setToggleState (true, juce::sendNotificationSync);
    });
    layer->onToolCommand (lineSettings);
    for (const auto& line : layer->getCurrentLines())
    {
        EXPECT_EQ (line->style.thick, 3);
        EXPECT_EQ (line->isHidden, line == layer->getCurrentLines().front()) << "only a tick at 隐藏线 changes that";
    }
    page.removeAllChildren();
    fileOf ("SH600000").deleteFile();
}

TEST_F (DrawnLayer, TheBoxHasItsHandlesAtItsCorners)
{
    auto layer = makeLayer ("SH600002");
    choose (31);
    drag (*layer, { 100, 30 }, { 300, 40 });             // far above the bars
    ASSERT_EQ (layer->getCurrentLines().size(), 1u);
    EXPECT_NEAR (layer->getCurrentLines()[0]->keyPoints[0].price, 11.15, 1e-6);
    EXPECT_NEAR (layer->getCurrentLines()[0]->keyPoints[1].price, 9.95, 1e-6);

    scale.closeOf = [] (int bar) { return 8 + 0.1 * (bar % 12); };               // prices adjusted meanwhile
    layer->relayoutLines();
    EXPECT_TRUE (layer->hitTest (100, (int) Scale::yOf (9.15)));
    EXPECT_FALSE (layer->hitTest (100, (int) Scale::yOf (11.15)));
}

TEST_F (DrawnLayer, AReleaseRightOfTheBarsIsWhatItsToolMakesOfIt)
{
    auto layer = makeLayer ("SH600004");
    const auto& palette = *CDrawLineTools::getInstance();
    for (const int box : { 30, 31 })
    {
        const auto before = layer->getCurrentLines().size();
        choose (box);
        drag (*layer, { 100, 300 }, { 300, 200 }, juce::Point (900.0f, 200.0f));
        EXPECT_EQ (layer->getCurrentLines().size(), before);
        EXPECT_EQ (palette.getActiveToolId(), box);
        drag (*layer, { 500, 200 }, { 500, 200 });
        ASSERT_EQ (layer->getCurrentLines().size(), before + 1);
        EXPECT_EQ (layer->getCurrentLines().back()->keyPoints[1].time, 63 * Scale::day);
    }
    choose (52);
    drag (*layer, { 100, 300 }, { 300, 200 }, juce::Point (900.0f, 200.0f));
    EXPECT_EQ (layer->getCurrentLines().size(), 3u);

    for (const int fan : { 56, 63 })                     // these tools end where the mouse is, however fast it went there
    {
        choose (fan);
        drag (*layer, { 100, 300 }, { 300, 200 }, juce::Point (900.0f, 200.0f));
        EXPECT_EQ (layer->getCurrentLines().back()->keyPoints[1].barsAhead, 13);
        drag (*layer, { 300, 275 }, { 340, 275 });
        EXPECT_EQ (layer->getCurrentLines().back()->keyPoints[1].barsAhead, 18);
    }
}

// Boxes and channels keep to the bars in view.
TEST_F (DrawnLayer, AFanMovesAlsoWithItsCornerOutOfView)
{
    const auto layer = makeLayer ("SH600005");
    for (const auto& [tool, bars] : { std::pair (63, 5), { 11, 5 }, { 30, 0 } })
    {
        scale.scrolled = 0;
        choose (tool);
        drag (*layer, { 100, 300 }, { 300, 200 });
        scale.scrolled = 160;
        layer->relayoutLines();
        drag (*layer, { 40, 200 }, { 80, 200 });
        EXPECT_EQ (layer->getCurrentLines().back()->keyPoints[0].time, (13 + bars) * Scale::day) << tool;
    }
}

// A label may be wider than the space that its tool gives it.
TEST_F (DrawnLayer, PricesOfAnyLengthAreShownWhole)
{
    auto layer = makeLayer ("SH600006");
    constexpr double dear = 1000;
    layer->requestScreenPoint = [toScreen = layer->requestScreenPoint] (KeyPoint& point)
    {
        auto cheap = point;
        cheap.price /= dear;
        toScreen (cheap);
        point.x = cheap.x;
        point.y = cheap.y;
    };
    layer->requestChartPoint = [toChart = layer->requestChartPoint] (KeyPoint& point, bool snap)
    {
        toChart (point, snap);
        point.price *= dear;
    };
    choose (25);
    drag (*layer, { 100, 400 }, { 300, 300 });

    const auto picture = layer->createComponentSnapshot (layer->getLocalBounds());
    const auto& font = layer->getCurrentLines().at (0)->style.font;
    const int end = 100 + static_cast<int> (getExactTextWidth (font, "100.00%(15000.00)"));
    int last = 0;
    for (int y = 204; y < 216; ++y)                      // below the line at that price
        for (int x = 0; x < 800; ++x)
            if (picture.getPixelAt (x, y).getAlpha() > 0)
                last = std::max (last, x);
    EXPECT_NEAR (last, end, 6);
}

// Only what moves is painted anew, with all that belongs to it.
TEST_F (DrawnLayer, WhatMovesLeavesNothingBehind)
{
    auto layer = makeLayer ("SH600007");
    juce::Component window, pane;
    pane.setSize (800, 600);
    pane.addAndMakeVisible (*layer);
    window.setSize (800, 600);
    window.addAndMakeVisible (pane);
    cachePaintedContent (pane);
    const auto paint = [&]
    {
        juce::Image picture (juce::Image::ARGB, 800, 600, true, juce::SoftwareImageType());
        juce::Graphics g (picture);
        window.paintEntireComponent (g, true);
        return picture;
    };
    const auto expectWhole = [&] (const PaletteEntry& tool, const char* when)
    {
        const auto partly = paint();
        pane.repaint();
        const auto whole = paint();
        int wrong = 0;
        for (int y = 0; y < 600; ++y)
            for (int x = 0; x < 800; ++x)
                wrong += std::abs (partly.getPixelAt (x, y).getAlpha() - whole.getPixelAt (x, y).getAlpha()) > 16;
        EXPECT_EQ (wrong, 0) << juce::String (tool.caption) << ' ' << when;
    };

    for (const auto& tool : getPaletteEntries())
    {
        if (findTool (tool.id) == nullptr || tool.id == textNote)
            continue;
        choose (tool.id);
        MouseDrag placing (*layer, { 300, 300 });
        placing.moveTo ({ 380, 260 });
        paint();
        placing.moveTo ({ 420, 220 });
        expectWhole (tool, "while it is placed");
        placing.release();
        for (int i = 2; i < findTool (tool.id)->pointsToPlace; ++i)
            drag (*layer, { 460, 340 }, { 460, 340 });

        ASSERT_NE (layer->getSelectedLine(), nullptr) << juce::String (tool.caption);
        auto handle = layer->getSelectedLine()->keyPoints[0];
        layer->requestScreenPoint (handle);
        paint();
        MouseDrag moving (*layer, { handle.x, handle.y });
        moving.moveTo ({ handle.x + 40, handle.y + 30 });
        expectWhole (tool, "while it is moved");
        moving.release();
        layer->onToolCommand (deleteOneLine);
        paint();
    }
}

TEST_F (DrawnLayer, AShortStrokeOfTheBrushStays)
{
    Brush brush;
    brush.setSize (100, 100);
    const auto draw = [&] (juce::Point<float> from, juce::Point<float> to)
    {
        MouseDrag stroke (brush, from);
        if (from != to)
            stroke.moveTo (to);
        stroke.release();
    };
    draw ({ 20, 20 }, { 20, 20 });
    draw ({ 50, 50 }, { 53, 50 });
    const auto picture = brush.createComponentSnapshot (brush.getLocalBounds());
    EXPECT_TRUE (picture.getPixelAt (20, 20).isTransparent());
    EXPECT_FALSE (picture.getPixelAt (51, 50).isTransparent());
}

TEST_F (DrawnLayer, ANoteTakesWhatIsTypedRightAfterItsRelease)
{
    const auto layer = makeLayer ("SH600011");
    bool isOpen = false;
    juce::MessageManager::callAsync ([&]
    {
        auto* settings = juce::Component::getCurrentlyModalComponent();
        isOpen = settings != nullptr;
        if (isOpen)
            settings->exitModalState (0);
    });
    choose (textNote);
    drag (*layer, { 100, 300 }, { 300, 200 });
    EXPECT_TRUE (isOpen) << "the next keys would be the chart's";
    ASSERT_EQ (layer->getCurrentLines().size(), 1u);
    EXPECT_EQ (layer->getCurrentLines()[0]->text, "输入文字"_s);
}

TEST_F (DrawnLayer, AnItalicFontStaysItalic)
{
    const UserRecord user { .userName = "demo4", .userId = "10004", .loginType = LoginType::password, .level = 4 };
    auto& options = *LineOptionMgr::getInstance();
    changeUser (user);
    const auto file = userFolder().getChildFile ("DrawLine/LineOption.json");
    file.create();
    file.replaceWithText (R"([{"LINEID":34,"FONTITALIC":true}])");
    for (int i = 0; i < 2; ++i)
    {
        changeToVisitor();
        changeUser (user);                               // reads the file
        ASSERT_TRUE (options.getOption (textNote));
        EXPECT_TRUE (options.getOption (textNote)->font.isItalic());
        options.setOption (1, {});                       // writes it anew
    }
    changeToVisitor();
}

TEST_F (DrawnLayer, ToolsGoAndComeBackWithWhatTheyServe)
{
    juce::Component page;
    page.setSize (600, 420);
    const auto layer = makeLayer ("SH600003");
    auto& palette = *CDrawLineTools::getInstance();
    const auto click = [&] (const char* caption)
    {
        for (auto* child : palette.getChildren())
            if (auto* item = dynamic_cast<juce::TooltipClient*> (child); item != nullptr && item->getTooltip() == juce::String::fromUTF8 (caption))
                child->mouseDown ({ juce::Desktop::getInstance().getMainMouseSource(), { 3, 3 }, juce::ModifierKeys::leftButtonModifier,
                                    0, 0, 0, 0, 0, child, child,
                                    juce::Time::getCurrentTime(), { 3, 3 }, juce::Time::getCurrentTime(), 1, false });
    };

    palette.openOver (page, *layer, { 0, 18 });
    click ("随笔");
    click ("隐藏|显示");
    EXPECT_EQ (palette.getActiveToolId(), -1);
    click ("隐藏|显示");
    EXPECT_EQ (palette.getActiveToolId(), freeBrush);

    click ("删除线");
    click ("样式切换");
    EXPECT_EQ (palette.getActiveToolId(), freeBrush);
    auto& brush = getChild<Brush> (page);
    MouseDrag stroke (brush, { 300, 200 });
    stroke.moveTo ({ 340, 200 });
    stroke.release();
    EXPECT_FALSE (brush.createComponentSnapshot (brush.getLocalBounds()).getPixelAt (320, 200).isTransparent()) << "the eraser went with its button";
    palette.setTopLeftPosition (page.getWidth() - palette.getWidth(), 300);
    page.setSize (500, 410);
    for (const auto* child : page.getChildren())
        EXPECT_TRUE (page.getLocalBounds().contains (child->getBounds())) << child->getBounds().toString();
    click ("样式切换");
    page.removeAllChildren();
}

TEST_F (DrawnLayer, TheMenuOfAToolLeavesItInSightAlsoAtTheBottomOfTheScreen)
{
    const auto screen = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->totalArea;
    juce::Component page;
    page.setBounds (screen.withTop (screen.getBottom() - 300));
    page.addToDesktop (0);
    const auto layer = makeLayer ("SH600003");
    auto& palette = *CDrawLineTools::getInstance();
    palette.openOver (page, *layer, { 0, 200 });

    for (const int x : { 31, 43 })                       // its arrow begins at 33 and ends at 39
    {
        auto& tool = *palette.getComponentAt (x, 50);
        const auto place = tool.getLocalPoint (&palette, juce::Point (x, 50)).toFloat();
        tool.mouseDown ({ juce::Desktop::getInstance().getMainMouseSource(), place, juce::ModifierKeys::leftButtonModifier,
                          0, 0, 0, 0, 0, &tool, &tool,
                          juce::Time::getCurrentTime(), place, juce::Time::getCurrentTime(), 1, false });
        const auto* menu = juce::Component::getCurrentlyModalComponent();
        ASSERT_TRUE (menu != nullptr) << "a hand doesn't hit the arrow itself";
        EXPECT_FALSE (menu->getScreenBounds().intersects (tool.getScreenBounds())) << menu->getScreenBounds().toString();
        juce::PopupMenu::dismissAllActiveMenus();
        runMessageLoop (50);
    }
    page.removeAllChildren();
}

TEST_F (DrawnLayer, TheNextToolEndsWhatTheLastOneLeft)
{
    juce::Component page;
    page.setSize (800, 600);
    const auto layer = makeLayer ("SH600008");
    CDrawLineTools::getInstance()->openOver (page, *layer, {});
    for (const int next : { 29, (int) deleteOneLine, (int) freeBrush })
    {
        choose (1);
        drag (*layer, { 100, 300 }, { 300, 200 });
        ASSERT_TRUE (layer->hasSelectedLine());
        choose (next);
        EXPECT_FALSE (layer->hasSelectedLine()) << "Delete would remove it";

        choose (5);
        drag (*layer, { 100, 300 }, { 300, 300 });       // and a third point is missing
        ASSERT_TRUE (layer->isEditingLine());
        choose (next);
        choose (-1);
        EXPECT_FALSE (layer->isEditingLine());
    }
    page.removeAllChildren();
}

// The chart may be zoomed, or get a new bar, while the next point is awaited.
TEST_F (DrawnLayer, WhatIsBeingPlacedStaysOnItsBars)
{
    const auto layer = makeLayer ("SH600010");
    choose (threeWaves);                                 // the last two of its points follow from the others
    MouseDrag mouse (*layer, { 180, 300 });
    scale.scrolled = 80;
    layer->relayoutLines();
    mouse.releaseAt ({ 220, 200 });
    choose (threeWaves);
    drag (*layer, { 100, 300 }, { 220, 200 });

    const auto lines = layer->getCurrentLines();
    ASSERT_EQ (lines.size(), 2u);
    ASSERT_EQ (lines[0]->keyPoints.size(), 4u);
    for (size_t i = 0; i < 4; ++i)
        EXPECT_EQ (lines[0]->keyPoints[i].time, lines[1]->keyPoints[i].time) << i;
}

// After a lost connection, a chart loads its bars anew: first those on show, and later those under a drawing that was begun further left.
TEST_F (DrawnLayer, WhatIsBeingPlacedWaitsForItsBars)
{
    const auto layer = makeLayer ("SH600012");
    const auto toScreen = layer->requestScreenPoint;
    for (const int tool : { 52, (int) threeWaves, (int) doubleTopOrBottom })
    {
        LineOptionMgr::getInstance()->setOption (tool, { .lineMode = LineMode::dashed });
        choose (tool);
        MouseDrag mouse (*layer, { 180, 300 });
        mouse.moveTo ({ 220, 200 });
        layer->requestScreenPoint = [] (KeyPoint& point) { point.x = point.y = -FLT_MAX; };
        layer->relayoutLines();
        mouse.moveTo ({ 260, 200 });
        layer->createComponentSnapshot (layer->getLocalBounds());                // endless dashes would take all memory
        mouse.releaseAt ({ 260, 200 });
        EXPECT_TRUE (layer->isPlacingLine()) << tool;

        layer->requestScreenPoint = toScreen;
        layer->relayoutLines();
        mouse.releaseAt ({ 260, 200 });
        ASSERT_FALSE (layer->isPlacingLine()) << tool;
        EXPECT_EQ (layer->getCurrentLines().back()->keyPoints[0].time, 23 * Scale::day) << tool;
        EXPECT_EQ (layer->getCurrentLines().back()->keyPoints[1].time, 33 * Scale::day) << tool;
    }
}

TEST_F (DrawnLayer, DamagedAndUnknownEntriesCostNothingElse)
{
    const juce::String line (R"({"Id":"1","Color":"4294901760","Thick":"1","LineMode":"1",)"
                             R"("timePeriod":"5","recoveryRight":"1","IsHide":"false",)"
                             R"("KeyPoints":[{"Time":"864000","Price":"12.34","Offset":"0"},)"
                             R"({"Time":"1728000","Price":"11","Offset":"0"}]})");
    fileOf ("SZ000001").getParentDirectory().createDirectory();
    fileOf ("SZ000001").replaceWithText (R"({"version":"1","qz_lines":[)"
                                         R"({"Id":"3","timePeriod":"5","recoveryRight":"1","KeyPoints":[{"Time":"864000"}]},)" + line
                                         + R"(,{"Id":"99","new":"thing","KeyPoints":[{"Time":"1"}]},)" + line + "]}");

    auto layer = makeLayer ("SZ000001");
    ASSERT_EQ (layer->getCurrentLines().size(), 2u);
    EXPECT_EQ (layer->getCurrentLines()[0]->keyPoints[0].price, 12.34);

    choose (7);
    drag (*layer, { 100, 300 }, { 100, 300 });
    choose (-1);
    const auto saved = juce::JSON::parse (fileOf ("SZ000001"))["qz_lines"];
    ASSERT_EQ (saved.size(), 5);
    EXPECT_EQ (saved[2]["new"].toString(), "thing");
}

TEST_F (DrawnLayer, AnotherUserHasHisOwn)
{
    changeUser ({ .userName = "demo16", .userId = "10016", .loginType = LoginType::password, .level = 16 });
    auto layer = makeLayer();
    choose (1);
    drag (*layer, { 100, 300 }, { 300, 200 });
    choose (-1);
    changeUser ({ .userName = "demo2", .userId = "10002", .loginType = LoginType::password, .level = 2 });
    EXPECT_TRUE (layer->getCurrentLines().empty());
    changeUser ({ .userName = "demo16", .userId = "10016", .loginType = LoginType::password, .level = 16 });
    EXPECT_EQ (layer->getCurrentLines().size(), 1u);
}

TEST_F (DrawnLayer, RegressionStaysOnTheBarsAndThreePointsNeedThree)
{
    auto layer = makeLayer ("SH600001");
    choose (52);
    drag (*layer, { 100, 300 }, { 100, 300 });           // no stroke
    drag (*layer, { 900, 300 }, { 950, 300 });           // right of the newest bar
    EXPECT_TRUE (layer->getCurrentLines().empty());
    drag (*layer, { 100, 300 }, { 900, 300 });           // past it, too quickly for a report from there
    ASSERT_EQ (layer->getCurrentLines().size(), 1u);
    EXPECT_EQ (layer->getCurrentLines()[0]->keyPoints[1].time, Scale::bars * Scale::day);
    layer->onToolCommand (deleteOneLine);

    choose (5);
    drag (*layer, { 100, 300 }, { 300, 300 });
    EXPECT_TRUE (layer->getCurrentLines().empty());
    drag (*layer, { 300, 200 }, { 300, 200 });
    ASSERT_EQ (layer->getCurrentLines().size(), 1u);
    EXPECT_EQ (layer->getCurrentLines()[0]->keyPoints.size(), 3u);

    choose (5);                                          // a line begun over days isn't finished over weeks
    drag (*layer, { 100, 300 }, { 300, 300 });
    layer->setPeriod (weekBars);
    drag (*layer, { 300, 200 }, { 300, 200 });
    EXPECT_TRUE (layer->getCurrentLines().empty());
}
