// What a chart computes without a window: ranges on show, merged bars, scales and labels.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "K_Chart/pane/AxisTicks.h"
#include "K_Chart/series/BarPeriods.h"
#include "K_Chart/series/HeldBars.h"
#include "K_Chart/series/ValueRange.h"
#include "K_Chart/series/VisibleRange.h"
#include "tests/support/MessageLoop.h"

using testing::ElementsAre;

static int64_t beijing (int year, int month, int day, int hour = 0, int minute = 0)
{
    return juce::Time (year, month - 1, day, hour, minute).toMilliseconds() / 1000;
}

static v1::HisQuote bar (int64_t time, double price)
{
    v1::HisQuote result;
    result.time = time;
    result.open = result.high = result.low = result.close = price;
    return result;
}

static std::vector<double> closes (const HeldBars& bars)
{
    std::vector<double> result;
    for (const auto& one : bars.get())
        result.push_back (one.close);
    return result;
}

// ---------------------------------------------------------------------------------------------------------------------
TEST (VisibleRange, zoomingKeepsTheNewestBarTheMiddleOrTheBarUnderTheCrossHair)
{
    struct Case { bool in; BarWindow before; int first, last, crossHairSlot; };
    const Case cases[] = {
        { true,  { 420, 499, 80 },      450, 499, -1 },      // newest bar at the edge
        { true,  { 100, 179, 80 },      115, 164, -1 },
        { true,  { 100, 179, 80, 10 },  100, 149, 10 },
        { true,  { 100, 179, 80, 70 },  130, 179, 40 },
        { false, { 200, 279, 80 },      175, 304, -1 },
        { false, { 200, 279, 80, 40 },  175, 304, 65 },
        { false, { 420, 499, 80 },      370, 499, -1 },
        { false, { 0, 79, 80 },         0,   129, -1 },
        { false, { 110, 449, 340 },     0,   499, -1 },      // all bars there are
    };
    for (const auto& test : cases)
    {
        CalcKRang zoom;
        auto window = test.before;
        EXPECT_TRUE (test.in ? zoom.zoomIn (window, 500) : zoom.zoomOut (window, 500, 80));
        EXPECT_EQ (std::tie (window.first, window.last, window.crossHairSlot), std::tie (test.first, test.last, test.crossHairSlot))
            << (test.in ? "in from " : "out from ") << test.before.first << "..." << test.before.last;
        EXPECT_EQ (std::min (window.barCapacity, 500), window.size()) << "the next step starts there";
    }
}

TEST (VisibleRange, aSpanThatWasZoomedToLeadsBack)
{
    CalcKRang zoom;
    BarWindow window { 100, 179, 80, 7 };
    ASSERT_TRUE (zoom.zoomToMarkedBars (window, 3, 5));      // at least ten bars
    EXPECT_EQ (window.crossHairSlot, 4) << "the cross-hair stays on its bar";
    EXPECT_EQ (std::tie (window.first, window.last, window.barCapacity), std::make_tuple (103, 112, 10));
    zoom.earlierBarsAdded (600);
    window.first += 600;
    window.last += 600;
    ASSERT_TRUE (zoom.zoomOut (window, 1100, 80));
    EXPECT_EQ (std::tie (window.first, window.last, window.barCapacity), std::make_tuple (700, 779, 80));
}

TEST (VisibleRange, theConfiguredCountIsAStep)
{
    CalcKRang zoom;
    zoom.addStep (100);
    zoom.addStep (130);
    EXPECT_EQ (zoom.nextStep (80), 100);
    EXPECT_EQ (zoom.nextStep (100), 130);
    EXPECT_EQ (zoom.nextStep (130), 210);
}

// ---------------------------------------------------------------------------------------------------------------------
TEST (BarPeriods, followTheCalendarOfBeijing)
{
    const auto same = [] (int period, int64_t a, int64_t b) { return getPeriodNumber (period, a) == getPeriodNumber (period, b); };
    EXPECT_TRUE  (same (weekBars, beijing (2024, 5, 5), beijing (2024, 5, 11)));         // Sunday to Saturday
    EXPECT_FALSE (same (weekBars, beijing (2024, 5, 11), beijing (2024, 5, 12)));
    EXPECT_FALSE (same (dayBars, beijing (2024, 5, 10), beijing (2024, 5, 11)));
    EXPECT_TRUE  (same (dayBars, beijing (2024, 5, 10), beijing (2024, 5, 10, 15)));
    EXPECT_TRUE  (same (quarterBars, beijing (2024, 1, 1), beijing (2024, 3, 31)));
    EXPECT_FALSE (same (quarterBars, beijing (2024, 2, 1), beijing (2024, 4, 1)));
    EXPECT_FALSE (same (monthBars, beijing (2023, 5, 1), beijing (2024, 5, 1)));
}

TEST (HeldBars, newBarsReplaceTheirPeriodAndFollow)
{
    HeldBars days;
    days.addNewest ({ bar (beijing (2024, 5, 8), 8), bar (beijing (2024, 5, 9), 9) }, dayBars);
    days.addNewest ({ bar (beijing (2024, 5, 9), 9.5) }, dayBars);
    days.addNewest ({ bar (beijing (2024, 5, 10), 10) }, dayBars);
    EXPECT_EQ (days.addEarlier ({ bar (beijing (2024, 5, 7), 7), bar (beijing (2024, 5, 8), 8) }, dayBars), 1);
    EXPECT_THAT (closes (days), ElementsAre (7, 8, 9.5, 10));
    EXPECT_EQ (days.get()[0].previousClose, 7);              // the first bar's own open
    EXPECT_EQ (days.get()[1].previousClose, 7);
    EXPECT_EQ (days.get()[3].previousClose, 9.5);
    EXPECT_EQ (days.indexOfTime (beijing (2024, 5, 9)), 2);
    EXPECT_EQ (days.indexOfTime (beijing (2024, 5, 9, 10)), -1);

    // The newest bar of a week takes a new time each day.
    HeldBars weeks;
    weeks.addNewest ({ bar (beijing (2024, 4, 30), 1), bar (beijing (2024, 5, 8), 2) }, weekBars);
    weeks.addNewest ({ bar (beijing (2024, 4, 30), 1), bar (beijing (2024, 5, 9), 3) }, weekBars);
    EXPECT_THAT (closes (weeks), ElementsAre (1, 3));
    EXPECT_EQ (weeks.indexCovering (beijing (2024, 5, 6), weekBars), 1);
    EXPECT_EQ (weeks.indexCovering (beijing (2024, 5, 13), weekBars), -1);
}

TEST (HeldBars, noticeThatEarlierOnesNoLongerFit)
{
    HeldBars days;
    days.addNewest ({ bar (beijing (2024, 5, 7), 10), bar (beijing (2024, 5, 8), 10), bar (beijing (2024, 5, 9), 10) }, dayBars);
    EXPECT_FALSE (days.areContinuedBy ({ bar (beijing (2024, 5, 8), 5), bar (beijing (2024, 5, 9), 5) }, dayBars));
    EXPECT_TRUE (days.areContinuedBy ({ bar (beijing (2024, 5, 8), 10), bar (beijing (2024, 5, 9), 5) }, dayBars));
}

// ---------------------------------------------------------------------------------------------------------------------
TEST (ValueRange, mergesIndicatorsByValueAndSecuritiesByChange)
{
    CCalc_MaxMinValue range;
    range.reset (10, 8, 9);
    range.setSeries ({ .name = "MA", .maximum = 11, .minimum = 7 });
    EXPECT_EQ (range.getRange(), juce::Range<double> (7, 11));
    range.removeSeries ("MA");
    range.setSeries ({ .name = "SH600001", .type = 2, .maximum = 22, .minimum = 18, .firstClose = 20 });
    EXPECT_EQ (range.getRange(), juce::Range<double> (8, 10));                       // ten percent, the candles have eleven
    range.setSeries ({ .name = "SH600001", .type = 2, .maximum = 40, .minimum = 18, .firstClose = 20 });
    EXPECT_EQ (range.getRange(), juce::Range<double> (8, 18));
    range.setSeries ({ .name = "x", .maximum = DBL_MAX, .minimum = 0 });
    EXPECT_EQ (range.getRange(), juce::Range<double> (8, 18));
}

TEST (ValueRange, tellsOnceWhenWhatIsInItWidensOrNarrows)
{
    struct Pane : CCalc_MaxMinValue::Listener
    {
        int calls = 0;
        void onMaxMinChanged (CCalc_MaxMinValue&) override { ++calls; }
    } pane;
    CCalc_MaxMinValue range;
    range.listener = &pane;
    range.reset (10, 8, 9);
    range.markChangeAsHandled();
    for (const double maximum : { 11, 12, 9 })
    {
        pane.calls = 0;
        for (int i = 0; i < 2; ++i)
            range.setSeries ({ .name = "MA", .maximum = maximum, .minimum = 8 });
        ASSERT_TRUE (waitUntil ([&] { return pane.calls > 0; })) << maximum;
        runMessageLoop (20);
        EXPECT_EQ (pane.calls, 1) << maximum;
    }
}

TEST (BarSlots, shareTheWidthAndLeaveTwoBesideTheNewest)
{
    const BarSlots slots ({ 0, 700 }, 98, true);
    EXPECT_FLOAT_EQ (slots.body, 5);
    EXPECT_FLOAT_EQ (slots.gap, 2);
    EXPECT_FLOAT_EQ (slots.getCentre (1), 9.5f);
    EXPECT_EQ (slots.getSlot (7), 1);
    EXPECT_EQ (slots.getSlot (-0.5f), -1);
    EXPECT_EQ (slots.getPixels (1), juce::Range<int> (7, 12));
}

// ---------------------------------------------------------------------------------------------------------------------
static std::vector<juce::String> labels (double minimum, double maximum, const AxisSettings& settings, int height = 400)
{
    const juce::Rectangle<int> area (0, 0, 60, height);
    const auto inner = getDrawingArea (area, true);
    std::vector<juce::String> texts;
    for (const auto& tick : makeValueTicks ({ (float) inner.getY(), (float) inner.getHeight(), maximum, minimum }, area, settings))
        texts.push_back (tick.text);
    return texts;
}

TEST (ValueAxis, namesEvenSteps)
{
    EXPECT_THAT (labels (10, 12, {}),
                 ElementsAre ("12.00", "11.80", "11.60", "11.40", "11.20", "11.00", "10.80", "10.60", "10.40", "10.20", "10.00"));
    const auto across = labels (-5, 15, {});
    EXPECT_EQ (std::count (across.begin(), across.end(), "0.00"), 1);
    EXPECT_THAT (labels (-140, 150, {}, 112), ElementsAre ("0.00", "100.00", "-100.00"));
    EXPECT_THAT (labels (-0.015, 0.036, {}, 120), ElementsAre ("0.00", "0.03"));
    EXPECT_THAT (labels (-0.185, 0.191, {}, 100), ElementsAre ("0.00", "0.19"));
    EXPECT_EQ (makeValueTicks ({ 1, 25, 230, -60 }, { 60, 28 }, {}).size(), 1u) << "no room for a second label";
    EXPECT_THAT (labels (9, 11, { .type = 2, .percentBase = 10 }),
                 testing::AllOf (testing::Contains ("10.00%").Times (2), testing::Contains ("0.00%")));
    EXPECT_THAT (labels (0, 5e6, {}, 150), testing::AllOf (testing::Contains ("X100"), testing::Contains ("50000")));
    EXPECT_THAT (labels (0, 1e30, {}), testing::Contains ("X1000000000000000000亿"_s));
    EXPECT_THAT (labels (10, 10, {}), ElementsAre());
    EXPECT_THAT (labels (9, 11, { .type = 2, .percentBase = 0 }), ElementsAre());
    EXPECT_THAT (labels (300.4, 306.4, { .prefersWholeNumbers = true }, 150), ElementsAre ("306", "304", "302", "300"));
    EXPECT_THAT (labels (300.4, 301.4, { .prefersWholeNumbers = true }, 150), ElementsAre ("301.40", "301.00", "300.60"));

    struct Step { double hundredths, rounded; };
    for (const auto& [hundredths, rounded] : { Step { 345, 300 }, { 350, 400 }, { 7, 10 }, { 3, 5 }, { 16, 20 }, { 100, 100 } })
        EXPECT_EQ (roundStep (hundredths), rounded) << hundredths;
}

TEST (ValueScale, leadsBack)
{
    for (const bool logarithmic : { false, true })
    {
        const ValueScale scale { 20, 400, 12, 10, logarithmic };
        EXPECT_FLOAT_EQ (scale.getY (12), 20);
        EXPECT_FLOAT_EQ (scale.getY (10), 420);
        EXPECT_NEAR (scale.getValue (scale.getY (11.3)), 11.3, 0.0001);
    }
    EXPECT_EQ (ValueScale().getValue (5), invalidValue);
    EXPECT_NEAR ((ValueScale { 20, 400, 12, 10 }).getY (-1e300), 1e6, 1);        // still a number of pixels
}
