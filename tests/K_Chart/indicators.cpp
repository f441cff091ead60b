// Indicators over the simulated market: which figures stand on which day, what a pane says when there are none, where
// drawings go, and the parameters.
#include "Market.h"

#include "K_Chart/indicators/IndicatorLegend.h"
#include "K_Chart/indicators/IndicatorNotices.h"
#include "K_Chart/indicators/IndicatorPane.h"
#include "K_Chart/indicators/IndicatorParams.h"
#include "K_Chart/indicators/IndicatorTabs.h"
#include "K_Chart/indicators/IndicatorTexts.h"
#include "K_Chart/indicators/TitleLegend.h"
#include "K_Chart/page/MainPane.h"
#include "K_Chart/series/ExtendData.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "constants/Labels.h"
#include "dvex/market/Signals.h"
#include "formula/FormulaStore.h"
#include "shell/framework/FeatureWindows.h"
#include "tests/dvex/market_support.h"
#include "widgets/SkinColourIds.h"

using library_test::control;

namespace
{
// Without a source, the formula has the text that is shipped.
std::shared_ptr<CFormula> addFormula (const juce::String& name, const juce::String& source = {}, int type = 0)
{
    auto text = source;
    if (text.isEmpty())
        text = juce::File (DATA_FOLDER).getChildFile ("Formula").getChildFile (name + ".txt").loadFileAsString()
                   .fromFirstOccurrenceOf ("\n\n", false, false);
    auto formula = makeFormula (type);
    formula->setName (name.toStdString());
    formula->setSource (text.toStdString());
    EXPECT_FALSE (formula->checkSource().isError()) << name;
    formula->isSystem = source.isEmpty();
    CFormulaMgr::getInstance()->addFormula (formula);
    return formula;
}

juce::String readTitle (const CFormula_Data& data)
{
    juce::StringArray texts;
    for (const auto& text : makeLegendValues (data))
        texts.add (text.text);
    return texts.joinIntoString (" ");
}

}

class IndicatorTest : public ChartTest
{
protected:
    static void open (CK_Data& bars, const char* code, int period = 5)
    {
        bars.setCode (code);
        bars.setPeriod (period);
        ASSERT_TRUE (bars.subscribe (80) && waitUntil ([&] { return bars.size() > 0; }));
    }
};

TEST_F (IndicatorTest, marginFiguresStandOnTheirDays)
{
    const auto answer = library_test::answerOf ([] (JsonCallback callback) { dvex::QZdata_getMTSSWithStock ("SH600000", callback); });
    std::map<juce::String, double> published;
    for (const auto& entry : readElements (parseJson (answer.text), "data"))
        published[readText (entry, "tdDate")] = readDouble (entry, "marginTradingBalance");
    ASSERT_GT (published.size(), 500u);

    addFormula ("融资余额"_s);
    addFormula ("融资净买"_s);
    CK_Data bars;
    open (bars, "SH600000");
    CFormulaBlock pane, second;
    ASSERT_TRUE (pane.attachFormulaByName (bars, "融资余额"_s, nullptr));
    ASSERT_TRUE (second.attachFormulaByName (bars, "融资净买"_s, nullptr));
    EXPECT_TRUE (getIndicatorNotice (pane.getData()).isEmpty());                 // no notice before the answer
    const auto balanceAt = [&] (int bar)
    {
        bars.setCrossHairSlot (bar - bars.getFirstIndex());
        return pane.getData().getLegend()[0].value;
    };
    const int shown = bars.getLastIndex() - 40;
    ASSERT_TRUE (waitUntil ([&] { return balanceAt (shown) > 0; }));
    const auto date = juce::Time (bars.getBarTime (shown) * 1000).formatted ("%Y-%m-%d");
    EXPECT_EQ (balanceAt (shown), published[date]) << date;
    const bool isBought = second.getData().getLegend()[0].value > 0;
    for (const size_t output : { 1u, 2u })
    {
        const auto& stick = *second.getData().getResults().at (output).draw;
        EXPECT_EQ (stick.series[0].getValue (shown) > 0, isBought == (stick.colour == 0xff0000)) << "red: bought, green: sold";
    }
    EXPECT_EQ (balanceAt (bars.getLastIndex()), invalidValue);                   // a day's balance is published the next day
    EXPECT_EQ (countCalls ("dvex::QZdata_getMTSSWithStock"), 2);                 // this test's and one for both panes
}

TEST_F (IndicatorTest, ratiosStandOnTheirDaysAlsoBeforeASuspension)
{
    addFormula ("估值顶底"_s);
    for (const char* code : { "SH605027", "SH600951" })  // suspended until 6 May 2024; since 23 April
    {
        const auto answer = library_test::answerOf ([code] (JsonCallback callback) { dvex::QZdata_getPE (code, 800, callback); });
        std::map<juce::String, double> published;
        for (const auto& entry : readElements (parseJson (answer.text), "data"))
            published[readText (entry, "tdDate")] = readDouble (entry, "ttmpe");
        CK_Data bars;
        open (bars, code);
        CFormulaBlock pane;
        pane.attachFormulaByName (bars, "估值顶底"_s, nullptr);
        ASSERT_TRUE (waitUntil ([&] { return pane.getData().getLegend().size() == 4; }));
        const auto& ratios = *pane.getData().getResults()[0].line->data;
        for (const int ago : { 1, 20, 100 })
        {
            const int bar = bars.size() - 1 - ago;
            const auto date = juce::Time (bars.getBarTime (bar) * 1000).formatted ("%Y-%m-%d");
            EXPECT_EQ (ratios.getValue (bar), published[date]) << code << " " << date;
        }
    }
}

TEST_F (IndicatorTest, growthBuildsOnTheNewestReportOfAYear)
{
    const juce::TemporaryFile answer;
    answer.getFile().replaceWithText (R"({"nianbao":[{"sj":"2022-12-31","dt":"2023-08-20","zysr":100,"jlr":200},)"
                                      R"({"sj":"2022-12-31","dt":"2023-04-20","zysr":1,"jlr":1},)"
                                      R"({"sj":"2021-12-31","dt":"2022-04-20","zysr":100,"jlr":-200}],)"
                                      R"("yuce":[{"sj":"2022-12-31","dt":"2024-05-08","zysr":110,"jlr":300},)"
                                      R"({"sj":"2022-12-31","dt":"2024-05-09","zysr":90,"jlr":-300},)"
                                      R"({"sj":"2021-12-31","dt":"2024-05-10","zysr":100,"jlr":-50}]})");
    control ("next dvex::QZdata_getForecastData json=" + answer.getFile().getFullPathName().toStdString());
    CK_Data bars;
    open (bars, "SH600000");
    CForecast_F10 forecasts;
    forecasts.request ("SH600000");
    ASSERT_TRUE (waitUntil ([&] { return forecasts.isAnswered(); }));
    const auto growth = forecasts.alignGrowth (bars.getBars());
    ASSERT_GE (growth.income.firstValid, 0);
    EXPECT_DOUBLE_EQ (growth.income.values[(size_t) growth.income.firstValid], 10);
    EXPECT_DOUBLE_EQ (growth.profit.values[(size_t) growth.profit.firstValid], 50);
    EXPECT_DOUBLE_EQ (growth.income.values[(size_t) growth.income.firstValid + 1], -10);
    EXPECT_EQ (growth.profit.values[(size_t) growth.profit.firstValid + 1], invalidValue) << "a profit turns into a loss by no percentage";
    EXPECT_DOUBLE_EQ (growth.profit.values[(size_t) growth.profit.firstValid + 2], 75) << "a smaller loss is a rise";
}

TEST_F (IndicatorTest, neverShowsTheFormerSecuritysFigures)
{
    addFormula ("融资余额"_s);
    CK_Data bars;
    open (bars, "SH600000");
    CFormulaBlock pane;
    pane.attachFormulaByName (bars, "融资余额"_s, nullptr);
    bars.changed.add ([&pane] (int event) { pane.refresh (event); });
    control ("next dvex::QZdata_getMTSSWithStock delay=300");
    open (bars, "SZ000950");                             // not on the margin list
    pane.updateView();
    EXPECT_EQ (readTitle (pane.getData()), "--");
    EXPECT_EQ (getIndicatorNotice (pane.getData()), juce::String());             // no notice yet
    ASSERT_TRUE (waitUntil ([&] { return getIndicatorNotice (pane.getData()) == "本指标无相关数据"_s; }));
    EXPECT_EQ (readTitle (pane.getData()), "--");
}

TEST_F (IndicatorTest, ownFormulasReadNoIndicatorWithoutItsRight)
{
    addFormula ("主力资金"_s);
    CFormulaMgr::getInstance()->setFormulaIdRecords ({ { "10115", "主力资金", false, 224, 0 } });
    addFormula ("MINE", "A:\"主力资金.净额\";"_s);
    addFormula ("ASKED", "A:STKINDI('SH600000','主力资金.净额()',0,5);"_s);
    addFormula ("TWICE", "A:\"MINE.A\";"_s);
    CK_Data bars;
    open (bars, "SH600000");
    CFormulaBlock pane;
    const auto expectValues = [&] (bool expected)
    {
        for (const auto* name : { "MINE", "ASKED", "TWICE" })
        {
            pane.attachFormulaByName (bars, name, nullptr);
            EXPECT_EQ (readTitle (pane.getData()) != "--", expected) << name;
        }
    };
    expectValues (false);
    CFormulaMgr::getInstance()->setFormulaIdRecords ({});                        // open to everybody
    expectValues (true);
}

TEST_F (IndicatorTest, asksOnceAfterAnEmptyAnswerAndAgainAfterAFailure)
{
    addFormula ("估值顶底"_s);
    CK_Data bars;
    control ("next dvex::QZdata_getPE empty times=50");
    open (bars, "SH600000");
    CFormulaBlock pane;
    pane.attachFormulaByName (bars, "估值顶底"_s, nullptr);
    EXPECT_TRUE (waitUntil ([&] { return getIndicatorNotice (pane.getData()) == "本指标无相关数据"_s; }));
    pane.updateView();
    runMessageLoop (300);
    EXPECT_EQ (countCalls ("dvex::QZdata_getPE"), 1);

    openMarket ("2024-05-10 10:30:00");
    control ("next dvex::QZdata_getPE fail");
    CK_Data others;
    open (others, "SZ000001");
    CFormulaBlock later;
    later.attachFormulaByName (others, "估值顶底"_s, nullptr);
    EXPECT_TRUE (waitUntil ([&] { return later.getData().getLegend().size() == 4; }));
    EXPECT_EQ (countCalls ("dvex::QZdata_getPE"), 2);

    // A value for each day that the indicator looks back.
    const auto& line = *later.getData().getResults()[0].line->data;
    EXPECT_EQ (std::count_if (line.values.begin() + line.firstValid, line.values.begin() + line.size, [] (double v) { return v != 0; }), 240);
    later.setRangeText ("2年"_s);
    EXPECT_EQ (others.size() - later.getData().getResults()[0].line->data->firstValid, 480);
}

TEST_F (IndicatorTest, saysWhyItShowsNothing)
{
    struct Case { const char *indicator, *code; int period; juce::String notice; };
    const juce::String notThisOne = "本指标不适用于当前品种"_s, notThisPeriod = "本指标不适用于当前周期"_s;
    const Case cases[] = {
        { "北向净买", "SZ000950", 5, "本指标不适用于非沪股通（深股通）成分股"_s },
        { "北向净买", "SZ000950", 6, notThisPeriod },
        { "主力资金", "SH900950", 5, notThisOne },
        { "主力资金", "SH000001", 5, {} },
        { "资金雷达", "SH000001", 5, notThisOne },
        { "融资余额", "SH000001", 6, notThisOne },
        { "技术策略", "SH000001", 6, notThisPeriod },
        { "MACD", "SH900950", 6, {} },
    };
    addFormula ("MA");                                   // which 技术策略 reads
    for (const auto& test : cases)
    {
        const auto name = juce::String::fromUTF8 (test.indicator);
        addFormula (name)->setOnMainChart (name == "技术策略"_s);
        CK_Data bars;
        open (bars, test.code, test.period);
        CFormulaBlock pane;
        pane.attachFormulaByName (bars, name, nullptr);
        EXPECT_EQ (getIndicatorNotice (pane.getData()), test.notice) << test.indicator << " " << test.code << " " << test.period;
        pane.setFormula (addFormula ("KDJ"));            // another one in the same pane
        EXPECT_EQ (getIndicatorNotice (pane.getData()), juce::String());
    }
}

TEST_F (IndicatorTest, loadsOtherPeriodsOnce)
{
    addFormula ("MA");
    addFormula ("周月"_s, "A:\"MA.MA1#WEEK\"+\"MA.MA1#MONTH\"+INDEXC;");
    CK_Data bars;
    open (bars, "SH600000");
    const int before = countCalls ("IKStock::GetKline");
    CFormulaBlock pane;
    pane.attachFormulaByName (bars, "周月"_s, nullptr);
    ASSERT_TRUE (waitUntil ([&] { return pane.getData().getLegend()[0].value > invalidValue; }));
    pane.updateView();
    runMessageLoop (300);
    EXPECT_LE (countCalls ("IKStock::GetKline") - before, 3);
}

TEST_F (IndicatorTest, otherPeriodsAndSecuritiesAreAdjustedAsTheChartIs)
{
    openMarket ("2024-05-22 10:30:00");                  // SH603944 went ex-rights the day before
    addFormula ("BAR", "A:CLOSE;");
    addFormula ("周收"_s, "A:STKINDI('SH603944','BAR.A()',0,6);");
    constexpr int ago = 10;
    CK_Data weeks;
    open (weeks, "SH603944", weekBars);
    for (const int mode : { notAdjusted, adjustedForward, adjustedBackward })
    {
        CK_Data days;
        days.setAdjustMode (mode);
        open (days, "SH603944");
        const int week = weeks.indexCovering (days.getBarTime (days.size() - 1 - ago));
        const auto expected = days.getBar (days.indexCovering (weeks.getBarTime (week)))->close;   // of the week's last day
        for (const char* code : { "SH603944", "SH600000" })
        {
            CK_Data bars;
            bars.setAdjustMode (mode);
            open (bars, code);
            bars.setCrossHairSlot (bars.getLastIndex() - bars.getFirstIndex() - ago);
            CFormulaBlock pane;
            pane.attachFormulaByName (bars, "周收"_s, nullptr);
            ASSERT_TRUE (waitUntil ([&] { return pane.getData().getLegend()[0].value > invalidValue; }));
            EXPECT_NEAR (pane.getData().getLegend()[0].value, expected, 0.0001) << code << " " << mode;
        }
    }
}

TEST_F (IndicatorTest, theCapitalOfAnotherSecurityIsKnown)
{
    addFormula ("OWN", "A:CAPITAL;");
    addFormula ("OTHER", "A:\"SH600000$CAPITAL\";B:STKINDI('SH600000','OWN.A()',0,5);");
    CK_Data bars;
    open (bars, "SZ000001");
    CFormulaBlock pane;
    pane.attachFormulaByName (bars, "OTHER", nullptr);
    ASSERT_TRUE (waitUntil ([&] { return pane.getData().getLegend()[0].value > invalidValue; }));
    const double capital = v1::QZdata_getFin ({ "SH600000" }).front()->CirculateEquityA;
    for (const auto& entry : pane.getData().getLegend())
        EXPECT_EQ (entry.value, capital) << entry.name;
}

TEST_F (IndicatorTest, otherPeriodsFollowAnExRightsDay)
{
    openMarket ("2024-05-20 14:50:00");
    addFormula ("BAR", "A:CLOSE;");
    addFormula ("周收"_s, "A:\"BAR.A#WEEK\";");
    CK_Data bars;
    open (bars, "SH603944");
    CFormulaBlock pane;
    pane.attachFormulaByName (bars, "周收"_s, nullptr);
    bars.changed.add ([&pane] (int event) { pane.refresh (event); });
    const auto isLevel = [&] { return std::abs (pane.getData().getLegend()[0].value / bars.lastBar().close - 1) < 0.001; };
    ASSERT_TRUE (waitUntil (isLevel));
    const auto before = bars.lastBar().close;
    control ("clock nextday");
    EXPECT_TRUE (waitUntil ([&] { return bars.lastBar().close < 0.7 * before && isLevel(); }));
}

TEST_F (IndicatorTest, survivesTheFormulaItShows)
{
    addFormula ("临时"_s, "A:CLOSE;");
    CK_Data bars;
    open (bars, "SH600000");
    CFormulaBlock pane;
    pane.attachFormulaByName (bars, "临时"_s, nullptr);
    CFormulaMgr::getInstance()->removeFormula ("临时");
    pane.updateView();
    EXPECT_EQ (pane.getData().getLegend()[0].value, bars.lastBar().close);
    EXPECT_FALSE (pane.reloadFormula());
    EXPECT_FALSE (CFormulaBlock().attachFormulaByName (bars, "临时"_s, nullptr));
}

//======================================================================================================================
TEST_F (IndicatorTest, drawsWhereTheFormulaSays)
{
    CK_Data bars;
    open (bars, "SH600000");
    const auto paint = [&] (const juce::String& source, int type = 0, int width = 1000)
    {
        CFormula_Data data (bars);
        data.setFormula (addFormula ("试画"_s, source, type));
        data.calculate();
        CFormula_View view (data);
        view.leavesRoomForLegend = false;
        view.setBounds ({ 0, 0, width, 406 });           // 400 high without its margins
        EXPECT_EQ (view.getArea().getHeight(), 400);
        juce::Image image (juce::Image::ARGB, 1000, 406, true);
        juce::Graphics g (image);
        view.paint (g);
        return std::pair (image, view.getSlots());
    };
    const auto findColumns = [] (const juce::Image& image, int y)
    {
        std::vector<int> columns;
        for (int x = 0; x < image.getWidth(); ++x)
            if (image.getPixelAt (x, y).getAlpha() > 127)
                columns.push_back (x);
        return columns;
    };

    // PLANELINEEX takes thousandths of the pane
    const auto plane = findColumns (paint ("PLANELINEEX(1,0,500,500),COLORRED;").first, 201);      // 200 above the bottom
    ASSERT_EQ (plane.size(), 500u);
    EXPECT_EQ (plane.front(), 1);

    // A narrow stick is one pixel in the middle of its slot, wherever its ends are
    const auto [sticks, slots] = paint ("A:CLOSE,COLORBLACK;STICKLINE(ISLASTBAR,HHV(HIGH,80),LLV(LOW,80),0.5,0),COLORRED;");
    const int centre = (int) slots.getCentre (79);
    EXPECT_GT (sticks.getPixelAt (centre, 200).getAlpha(), 0);
    EXPECT_EQ (sticks.getPixelAt (centre + 1, 150).getAlpha() + sticks.getPixelAt (centre - 1, 150).getAlpha(), 0);

    // Between equal prices it is a line of the thickness given
    const auto level = paint ("STICKLINE(ISLASTBAR,10,10,10,0),PXUP9;").first;
    int thick = 0;
    for (int y = 0; y < level.getHeight(); ++y)
        thick += level.getPixelAt (centre, y).getAlpha() > 127;
    EXPECT_EQ (thick, 9);

    // Those of MACD have the colour of their sign
    const auto signs = paint ("A:1-2*ISLASTBAR,COLORSTICK;").first;
    EXPECT_EQ (signs.getPixelAt ((int) slots.getCentre (40), 100), getSkinColour (skin::kline::rise));
    EXPECT_EQ (signs.getPixelAt (centre, 300), getSkinColour (skin::kline::fall));

    // Dots of 3 pixels, each with a gap of 5
    const auto dotted = paint ("VERTLINE(ISLASTBAR),LINEDOT;").first;
    int lit = 0;
    for (int y = 0; y < dotted.getHeight(); ++y)
        lit += dotted.getPixelAt (centre, y).getAlpha() > 127;
    EXPECT_EQ (lit, 400 * 3 / 8);

    // With three bars to a pixel, none of those marked is lost
    for (const char* condition : { "BARPOS=DATACOUNT", "BARPOS=DATACOUNT-1" })
        EXPECT_FALSE (findColumns (paint (juce::String ("VERTLINE(") + condition + ");", 0, 25).first, 200).empty()) << condition;

    // PXDN hides lines only
    const auto isEmpty = [&] (const juce::String& source)
    {
        const auto image = paint (source).first;
        for (int y = 0; y < image.getHeight(); ++y)
            if (! findColumns (image, y).empty())
                return false;
        return true;
    };
    EXPECT_TRUE (isEmpty ("POLYLINE(1,CLOSE),PXDN3;"));
    EXPECT_FALSE (isEmpty ("POLYLINE(1,CLOSE),PXUP3;"));
    EXPECT_FALSE (isEmpty ("STICKLINE(1,HIGH,LOW,5,0),PXDN3;"));

    // At the edges, icons, texts and circles stay whole; far beyond them, they stay out of sight
    for (const juce::String mark : { "DRAWICON(ISLASTBAR,%,1),NOAXIS;",
                                     "DRAWTEXT(ISLASTBAR,%,'the newest bar of them all'),NOAXIS;",
                                     "DRAWNUMBER(ISLASTBAR,%,123456789,2),NOAXIS;",
                                     "B:IF(ISLASTBAR,%,DRAWNULL),CIRCLEDOT,NOAXIS;" })
    {
        const auto countLit = [&] (const char* price)
        {
            const auto image = paint ("A:1-2*ISLASTBAR,PXDN1;" + mark.replace ("%", price)).first;
            int all = 0;
            for (int y = 0; y < image.getHeight(); ++y)
                all += (int) findColumns (image, y).size();
            return all;
        };
        const int whole = countLit ("0");
        EXPECT_GT (whole, 0) << mark;
        EXPECT_NEAR (countLit ("1"), whole, 1) << mark;
        EXPECT_NEAR (countLit ("-1"), whole, 1) << mark;
        EXPECT_EQ (countLit ("9"), 0) << mark;
    }

    // A buy signal: an arrow that ends at the low, in the colour of its kind
    const auto signal = paint ("ENTERLONG:ISLASTBAR;", 2).first;
    CK_View<CK_Data> candles (bars);
    candles.leavesRoomForLegend = false;
    candles.setBounds ({ 0, 0, 1000, 406 });
    const int low = (int) candles.getBars().back().lowPoint.y;
    EXPECT_EQ (signal.getPixelAt (centre, std::min (low + 5, 400)), juce::Colours::red);
    EXPECT_EQ (signal.getPixelAt (centre, low - 3).getAlpha(), 0);

    // The small mark of a closed short sale, as close as it can be to the lowest price
    const auto lowest = std::ranges::max_element (candles.getBars(), {}, [] (const auto& bar) { return bar.lowPoint.y; });
    EXPECT_EQ (paint ("EXITSHORT:LOW=LLV(LOW,80);", 2).first.getPixelAt ((int) lowest->lowPoint.x, 404).getAlpha(), 255);

    // The flag of a selection, whole also under the lowest price
    const auto flags = paint ("A:LOW=LLV(LOW,5);", 1).first;
    int length = 0;
    for (int y = 0; y < flags.getHeight(); ++y)
        length += flags.getPixelAt ((int) lowest->lowPoint.x, y).getAlpha() > 127;
    EXPECT_EQ (length, 20);
    const auto newest = findColumns (paint ("A:ISLASTBAR;", 1, 100).first, low + 11);
    EXPECT_TRUE (newest.size() > 8 && newest.back() < 100) << "whole also beside the edge";
}

TEST_F (IndicatorTest, outputsKeepToTheirAttributes)
{
    CK_Data bars;
    open (bars, "SH600000");
    CFormula_Data data (bars);
    data.setFormula (addFormula ("属性"_s, "A:CLOSE;B:CLOSE,SHIFT3,PRECISION4;TOP:1000000,NOAXIS;"));
    ASSERT_TRUE (data.calculate());
    const auto& results = data.getResults();
    const int last = bars.getLastIndex();
    EXPECT_EQ (results[1].line->data->getValue (last), results[0].line->data->getValue (last - 3));
    EXPECT_EQ (results[1].line->data->getValue (2), invalidValue);
    EXPECT_LT (data.getMaxMin().getEnd(), 1000);
    EXPECT_TRUE (readTitle (data).contains ("B:" + juce::String (results[1].line->data->getValue (last), 4))) << readTitle (data);
}

TEST_F (IndicatorTest, columnsWithoutVolumeHaveNoHeight)
{
    CK_Data bars;
    open (bars, "SH000001");
    CFormula_Data data (bars);
    data.setFormula (addFormula ("无量"_s, "A:VOL*0,VOLSTICK;"));
    ASSERT_TRUE (data.calculate());
    EXPECT_EQ (data.getMaxMin().getStart(), 0);
    EXPECT_GT (data.getMaxMin().getEnd(), 0);

    data.setFormula (addFormula ("换手"_s, "A:0.0005,VOLSTICK;"));               // low ones reach the top as well
    ASSERT_TRUE (data.calculate());
    EXPECT_NEAR (data.getMaxMin().getEnd(), 0.0005, 1e-9);
}

TEST_F (IndicatorTest, todayIsTheExchangesDay)
{
    CK_Data bars;
    open (bars, "SH600000");
    CFormula_Data data (bars);
    data.setFormula (addFormula ("今日"_s, "A:DATE=CURRENTDATE;B:FLOOR(CURRENTTIME/10000);"));
    ASSERT_TRUE (data.calculate());
    EXPECT_EQ (readTitle (data), "A:1.00 B:10.00");
}

// Selections by signal and the chart are computed apart from each other.
TEST (IndicatorSignals, listsPickWhatTheChartMarks)
{
    struct Case { const char *signal, *indicator; size_t output; std::shared_ptr<CFormula> formula {}; int marked = 0; };
    std::vector<Case> cases { { "蓝变粉", "orva", 4 }, { "中期彩带蓝变粉", "中期彩带", 4 }, { "站上中轨", "操盘提醒", 1 },
                              { "吸筹完毕", "底部出击", 1 }, { "放量金柱", "量能黄金", 1 }, { "开始进场", "多空资金", 1 } };
    for (auto& each : cases)
        each.formula = addFormula (juce::String::fromUTF8 (each.indicator));

    const market::Exchange exchange (market_test::settingsAt ("2024-08-30 16:00:00"));           // after most dividends
    constexpr int numDays = 60;
    const auto calendar = exchange.tradingDays();
    const auto end = std::ranges::upper_bound (calendar, exchange.now());
    const auto& shares = exchange.findBlock ("qz_1_sec_8")->members;
    CFormulaRunner runner;
    for (size_t share = 0; share < shares.size(); share += 20)
    {
        const auto given = exchange.signals().signalsByDay (shares[share], exchange.now(), numDays);
        const auto bars = exchange.bars (shares[share], 5, 200, exchange.now(), market::Adjustment::forward);
        runner.setBars (bars);
        for (auto& [signal, indicator, output, formula, marked] : cases)
        {
            ASSERT_EQ (runner.runFormula (*formula), 0);
            const auto& result = runner.getResults().at (output);
            const auto& marks = result.draw != nullptr ? result.draw->series[0] : *result.line->data;
            for (size_t i = 0; i < bars.size(); ++i)
                if (const auto daysAgo = end - std::ranges::upper_bound (calendar, bars[i].time); daysAgo < numDays)
                {
                    const bool isMarked = marks.getValue (static_cast<int> (i)) > 0;
                    marked += isMarked;
                    EXPECT_EQ ((given[static_cast<size_t> (numDays - 1 - daysAgo)] & market::Signals::named (signal)) != 0, isMarked)
                        << signal << ' ' << shares[share] << ' ' << market::dateText (bars[i].time);
                }
        }
    }
    for (const auto& each : cases)
        EXPECT_GT (each.marked, 10) << each.signal;
}

TEST (IndicatorTexts, valuesInTitles)
{
    struct Case { const char* indicator; juce::String name; double value; juce::String text; };
    const Case cases[] = {
        { "VOL", "VOL", 5e6, "VOL:5万"_s },
        { "AMOUNT", "AMOUNT", 2.5e8, "AMOUNT:2.50亿"_s },
        { "预期同比", "营收同比"_s, 12.5, "营收同比:12.50%"_s },
        { "预期同比", "营收同比"_s, invalidValue, "营收同比:--"_s },
        { "资金博弈", "大单"_s, -123456789, "大单:-1.23亿"_s },
        { "MACD", "DIFF", -0.126, "DIFF:-0.13" },
        { "MACD", {}, invalidValue, "--" },
        { "MACD", "DIFF", DBL_MAX, "DIFF:--" },          // DRAWNULL
    };
    for (const auto& [indicator, name, value, text] : cases)
    {
        CIndicator formula;
        formula.setName (indicator);
        EXPECT_EQ (formatIndicatorValue (formula, name, value), text);
    }

    CIndicator macd;
    macd.setName ("MACD");
    macd.params = { { .name = "S", .defaultValue = 12 }, { .name = "L", .defaultValue = 26, .userValue = 30 } };
    EXPECT_EQ (formatIndicatorTitle (macd, 2), "MACD(12.00,30.00)");
    EXPECT_EQ (formatIndicatorTitle (macd, 0), "MACD(12,30)");
}

TEST (IndicatorParams, typedNumbers)
{
    const FormulaParam days { .name = "N", .defaultValue = 20, .minimum = 5, .maximum = 250 },
                       wide { .name = "N", .defaultValue = 120, .minimum = 0, .maximum = 100 };
    struct Case { const FormulaParam& param; const char* text; TypedNumber::Result result; float value; };
    const Case cases[] = {
        { days, "30", TypedNumber::accepted, 30 },  { days, "3", TypedNumber::unfinished, 0 },    { days, "", TypedNumber::unfinished, 0 },
        { days, "300", TypedNumber::refused, 20 },  { days, "a5", TypedNumber::refused, 0 },   { days, "1.2.3", TypedNumber::refused, 0 },
        { days, "12.", TypedNumber::accepted, 12 }, { days, ".", TypedNumber::refused, 0 },    { days, "-6", TypedNumber::refused, 0 },
        { wide, "120", TypedNumber::accepted, 120 }, { wide, "121", TypedNumber::refused, 120 },
    };
    for (const auto& test : cases)
    {
        const auto typed = readTypedNumber (test.param, test.text);
        EXPECT_EQ (typed.result, test.result) << test.text;
        EXPECT_EQ (typed.value, test.value) << test.text;
    }

    EXPECT_EQ (changeNumber (days, "30", 1).value, 31);
    EXPECT_EQ (changeNumber (days, "", 1).value, 5);
    EXPECT_EQ (changeNumber (wide, "120", -1).value, 100);
    EXPECT_EQ (changeNumber (days, "5", -1).complaint, "超出了允许输入的最小值5,请重新输入"_s);
}

TEST (IndicatorParams, averagesKeepTheirDaysWhenALineGoesOff)
{
    CIndicator averages;
    for (const float days : { 5.0f, 10.0f, 20.0f, 60.0f, 120.0f, 250.0f, 4.0f })
        averages.params.push_back ({ .name = "M", .defaultValue = days });

    auto rows = readAverages (averages);
    ASSERT_EQ (rows.size(), 6u);
    rows[1].isOn = false;
    writeAverages (averages, rows);
    rows[2].days = 30;
    writeAverages (averages, rows);

    std::vector<float> days;
    for (const auto& param : averages.params)
        days.push_back (param.getValue());
    EXPECT_THAT (days, testing::ElementsAre (5, 30, 60, 10, 120, 250, 3));
    EXPECT_FALSE (readAverages (averages)[3].isOn);
}

TEST_F (IndicatorTest, theStripMarksWhatIsShown)
{
    for (const auto* name : { "MACD", "KDJ", "VOL", "MA" })
        addFormula (name);
    CFormulaMgr::getInstance()->setGroupCatalogue ({ { "两个", { "MACD", "KDJ" } }, { "陆股通", { "VOL" } } });

    struct Chart : CK_FormulaTools::Listener
    {
        juce::StringArray getShownFormulaNames() override { return shown; }
        void formulaChosen (const juce::String& name, bool) override { chosen = name; }
        void groupChosen (const juce::String& group) override { chosen = group; }
        void chooseIndicator() override { chosen = "?"; }
        juce::StringArray shown { "MA", "MACD" };
        juce::String chosen;
    };
    Chart chart;
    CK_FormulaTools tools;
    tools.listener = &chart;
    tools.setSize (1200, 20);
    auto& strip = dynamic_cast<BtnContent&> (*tools.getChildComponent (tools.getNumChildComponents() - 1));

    tools.selectTab (0);
    EXPECT_EQ (strip.getToggledTexts(), juce::StringArray ("MACD", "MA"));
    tools.selectTab (9);                                 // the last one: combinations
    EXPECT_EQ (strip.getToggledTexts(), juce::StringArray());
    chart.shown = { "KDJ", "MACD" };
    tools.updateTabs();
    EXPECT_EQ (strip.getToggledTexts(), juce::StringArray ("两个"_s));
    chart.shown = { "MA", "VOL" };                       // this combination keeps the indicator over the candles
    tools.updateTabs();
    EXPECT_EQ (strip.getToggledTexts(), juce::StringArray ("陆股通"_s));

    juce::StringArray films;
    getFeatureWindows().showVideosAboutIndicators = [&films] (const auto& names) { films = names; };
    strip.owner->btnContentClicked ("指标视频"_s);
    getFeatureWindows().showVideosAboutIndicators = nullptr;
    EXPECT_EQ (films, juce::StringArray ("陆股通"_s, "VOL"));

    tools.selectTab (1);
    changeUser ({ .userName = "demo16", .userId = "10016", .loginType = LoginType::password, .level = 16 });
    ASSERT_TRUE (waitUntil ([] { return ! Function_Mgr::getInstance()->getFunctions().empty(); }));
    EXPECT_EQ (tools.getSelectedIndex(), 1) << "his first rights aren't new to him";
}

TEST_F (IndicatorTest, theTitleFollowsParametersAndSecurity)
{
    const auto bands = addFormula ("带"_s, "INPUT:N(20,2,99);A:MA(CLOSE,N);");
    const auto strategy = addFormula ("技术策略"_s, "A:CLOSE;");
    const auto system = addFormula ("买卖"_s, "INPUT:N(5,2,99);ENTERLONG:CROSS(CLOSE,MA(CLOSE,N));", 2);
    CK_Data bars;
    open (bars, "SH600000");
    CFormula_Data data (bars);
    Title_Legend legend;
    legend.setSize (800, 20);
    const auto readLabel = [&]
    {
        for (auto* child : legend.getChildren())
            if (auto* label = dynamic_cast<juce::Label*> (child); label != nullptr && label->isVisible())
                return label->getText();
        return juce::String();
    };

    data.setFormula (system);
    legend.showFormulaTitle (data);
    EXPECT_EQ (readLabel(), "买卖"_s);
    legend.removeTitle (2);

    data.setFormula (bands);
    data.calculate();
    legend.showFormulaTitle (data);
    EXPECT_EQ (readLabel(), "带(20)"_s);
    bands->params[0].userValue = 25;
    legend.updateLegend();
    EXPECT_EQ (readLabel(), "带(25)"_s);

    data.setFormula (strategy);                          // not for indices
    legend.updateLegend();
    EXPECT_EQ (readLabel(), "技术策略"_s);
    open (bars, "SH000001");
    legend.updateLegend();
    EXPECT_EQ (readLabel(), "");
    open (bars, "SZ000001");
    legend.updateLegend();
    EXPECT_EQ (readLabel(), "技术策略"_s);
}

TEST_F (IndicatorTest, panesOfOneIndicatorShareItsRange)
{
    addFormula ("资金雷达"_s);
    struct Chart final : CFormulaBlock::CListener
    {
        void setRangeInAllPanes (const juce::String& range) override
        {
            for (auto& pane : panes)
                pane.setRangeText (range);
        }
        std::array<CFormulaBlock, 2> panes;
    };
    CK_Data bars;
    open (bars, "SH600000");
    Chart chart;
    for (auto& pane : chart.panes)
    {
        pane.listener = &chart;
        pane.attachFormulaByName (bars, "资金雷达"_s, nullptr);
    }
    const auto getSum = [&] (size_t pane) { return chart.panes[pane].getData().getLegend()[0].value; };
    const double before = getSum (1);
    for (auto* child : chart.panes[0].getChildren())
        if (auto* choice = dynamic_cast<NumberButton*> (child))
            choice->onChosen ("60");
    EXPECT_EQ (chart.panes[1].getRangeText(), "60");
    EXPECT_NE (getSum (1), before);
    EXPECT_EQ (getSum (1), getSum (0));
    for (auto& pane : chart.panes)
        pane.listener = nullptr;
}

TEST_F (IndicatorTest, averagesOverTheCandlesHaveTheDecimalsOfThePrice)
{
    CK_Data bars;
    open (bars, "SH900950");
    CCalc_MaxMinValue range;
    CFormula_Data data (bars, &range);
    addFormula ("MA");
    ASSERT_TRUE (data.setFormulaByName ("MA") && data.calculate());
    const auto title = readTitle (data);
    EXPECT_EQ (title.fromLastOccurrenceOf (".", false, false).length(), 3) << title;
}

TEST_F (IndicatorTest, nothingOfTheFormerSecurityStaysWhileTheNextOneLoads)
{
    addFormula ("VOL");
    addFormula ("MA");
    struct Pane : CK_MainBlock { Pane() { createChildren(); } };
    Pane price;
    price.setSize (800, 400);
    price.setVisibleBarCount (80);
    price.setStockPeriod ("SH600000", 5);
    ASSERT_TRUE (waitUntil ([&] { return price.getData().size() > 0; }));
    price.showFormulaByName ("MA");
    CFormulaBlock volume;
    volume.attachFormulaByName (price.getData(), "VOL", nullptr);
    const int listener = price.getData().changed.add ([&volume] (int event) { volume.refresh (event); });
    ASSERT_FALSE (volume.getData().getLegend().empty());

    control ("drop 1");
    price.setStockPeriod ("SZ000950", 5);
    EXPECT_TRUE (volume.getData().getLegend().empty());
    EXPECT_TRUE (price.getIndicators()[0]->getData().getLegend().empty());
    price.getData().changed.remove (listener);
}
