// The days of a chart: which are shown, and what happens while answers are late, missing or refused.
#include "Chart.h"

#include "QZ_Common/BeijingTime.h"
#include "minute/MinuteTips.h"
#include "minute/PaneAxes.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{
struct Changes final : MinuteData::Listener
{
    void minDataChanged() override { ++count; }
    void minDataEmpty (bool dataBack) override { notice = ! dataBack; }
    int count = 0;
    bool notice = false;
};

class Minutes : public ChartTest
{
protected:
    Minutes() { data.listener = &changes; }
    bool show (const char* code)
    {
        data.setCode (code);
        return waitUntil ([&] { return countMinutes (data) > 0; });
    }

    MinuteData data;
    Changes changes;
};
}

TEST_F (Minutes, DaysStayWithTheChart)
{
    ASSERT_TRUE (show ("SH600000"));
    EXPECT_THAT (datesOf (data), ElementsAre (20240510));
    data.setDays (3);                                    // before the calendar has come
    ASSERT_TRUE (waitUntil ([&] { return data.getNumShownDays() == 3; }));
    EXPECT_THAT (datesOf (data), ElementsAre (20240508, 20240509, 20240510));

    ASSERT_TRUE (show ("SZ000001"));
    EXPECT_TRUE (waitUntil ([&] { return data.getNumShownDays() == 3; })) << "the next security has as many";
    for (const int ignored : { 0, 6 })
        data.setDays (ignored);
    EXPECT_EQ (data.getNumDays(), 3);
    data.setDays (1);
    EXPECT_THAT (datesOf (data), ElementsAre (20240510));
}

TEST_F (Minutes, APastDayStandsAlone)
{
    data.setCodeForDate ("SH600000", 20230103);
    ASSERT_TRUE (waitUntil ([&] { return changes.notice; })) << "too long ago";
    data.setCodeForDate ("SH600000", 20240509);
    EXPECT_FALSE (changes.notice);
    ASSERT_TRUE (waitUntil ([&] { return countMinutes (data) == 241; }));
    EXPECT_EQ (countSubscriptions(), 0);

    data.setCode ("SH600000");
    EXPECT_THAT (datesOf (data), IsEmpty());
    ASSERT_TRUE (waitUntil ([&] { return countMinutes (data) > 0; })) << "the same security, but its live day";
    EXPECT_THAT (datesOf (data), ElementsAre (20240510));
}

TEST_F (Minutes, FailuresLeaveTheChartAndAreMadeUpFor)
{
    control ("next IMinStock::addCallback fail");
    data.setCode ("SH600000");
    EXPECT_TRUE (waitUntil ([&] { return data.hasFailed(); }));
    ASSERT_TRUE (waitUntil ([&] { return countMinutes (data) > 0; }));
    EXPECT_FALSE (data.hasFailed());

    control ("next IMinStock::getHisMin fail");
    data.setDays (3);
    runMessageLoop (200);
    EXPECT_THAT (datesOf (data), ElementsAre (20240510)) << "no blank column";
    EXPECT_TRUE (waitUntil ([&] { return data.getNumShownDays() == 3; }));

    control ("end IMinStock SH600000");
    runMessageLoop (1500);                               // asking the library takes long on a busy machine
    EXPECT_EQ (data.getNumShownDays(), 3);
    EXPECT_TRUE (waitUntil ([&] { return countSubscriptions() == 1; }));
}

TEST_F (Minutes, LateAnswersNeverShowAnotherSecurity)
{
    control ("next '*' delay=150 times=40");
    for (const auto* code : { "SH600000", "SZ000001", "SZ300480", "SZ000002", "SH603785" })
    {
        data.setCode (code);
        data.setDays (2);
        runMessageLoop (30);
    }
    ASSERT_TRUE (waitUntil ([&] { return data.getNumShownDays() == 2; }));
    for (const auto& [date, minutes] : data.getShownDays())
        for (const auto& minute : minutes)
            ASSERT_EQ (std::string (minute.code), "SH603785");
    EXPECT_EQ (countSubscriptions(), 1);
}

TEST_F (Minutes, StarMarketGoesOnAfterTheClose)
{
    data.setCodeForDate ("SH688100", 20240509);
    ASSERT_TRUE (waitUntil ([&] { return countMinutes (data) > 241; }));
    EXPECT_EQ (data.getTradingPeriods().size(), 3u);
    const auto late = makeBeijingTime (20240509, 1530);
    ASSERT_NE (data.getRecordAt (late), nullptr);
    EXPECT_EQ (data.getRecordAt (late)->time, late);
    EXPECT_GE (data.getRecordAt (late)->volume, data.getRecordAt (late)->afterHoursVolume);

    MinFormulaData flows (data, IndicatorPlace::ownPane);                  // these end with the auction
    flows.setFormula ("FIFLOW");
    flows.compute();
    for (const auto time : { int64_t (-1), late })
    {
        ASSERT_EQ (flows.valuesAt (time).size(), 3u);
        for (const auto& value : flows.valuesAt (time))
            EXPECT_GT (value.value, -DBL_MAX) << value.name;
    }

    data.setDays (2);
    ASSERT_TRUE (waitUntil ([&] { return data.getNumShownDays() == 2; }));
    EXPECT_EQ (data.getTradingPeriods().size(), 2u);
}

TEST_F (Minutes, RecordAtATime)
{
    data.setCodeForDate ("SH600000", 20240509);
    ASSERT_TRUE (waitUntil ([&] { return countMinutes (data) == 241; }));
    const auto timeAt = [&] (int hhmm)
    {
        const auto* record = data.getRecordAt (makeBeijingTime (20240509, hhmm));
        return record != nullptr ? getBeijingTimeOfDay (record->time) : 0;
    };
    EXPECT_EQ (timeAt (1000), 1000);
    EXPECT_EQ (timeAt (1215), 1130) << "in the lunch break";
    EXPECT_EQ (timeAt (1600), 0);
    EXPECT_EQ (getBeijingTimeOfDay (data.getRecordAt (-1)->time), 1500);
}

TEST_F (Minutes, FiguresAndBreakthroughsOfADay)
{
    const auto file = juce::File::getCurrentWorkingDirectory().getChildFile ("market/bars/SZ000001-20240509.csv");
    file.create();
    juce::String lines ("time,price,volume,amount\n");
    for (int i = 0; i <= 240; ++i)
    {
        const int minutes = (i <= 120 ? 570 : 660) + i, time = minutes / 60 * 100 + minutes % 60;
        double price = i % 2 == 0 ? 15.74 : 15.76;
        int volume = 20'000'000;
        if (time >= 1030)
            price = i % 2 == 0 ? 15.98 : 16.00;
        if (time >= 1110)
            price = time < 1450 ? 16.02 : 15.00;
        if (time == 1030)
            std::tie (price, volume) = std::tuple (16.05, 100'000'000);
        if (time == 1110)
            std::tie (price, volume) = std::tuple (16.08, 120'000'000);
        lines << juce::String::formatted ("%02d:%02d,%.2f,%d,%.0f\n", time / 100, time % 100, price, volume, price * volume);
    }
    file.replaceWithText (lines);
    dvx_fini();
    startMarket();

    data.setCodeForDate ("SZ000001", 20240509);
    ASSERT_TRUE (waitUntil ([&] { return countMinutes (data) == 241; }));
    MinuteTips tips (data);
    tips.update (makeBeijingTime (20240509, 1030));
    juce::StringArray figures;
    for (const auto& row : tips.getRows())
        figures.add (row.text);
    EXPECT_EQ (figures.joinIntoString (" "), "10:30 价位 16.05 均价 15.77 涨跌 0.31 涨幅 1.97% 成交量 100.00万 成交额 16.05亿"_s) << "after a close of 15.74";
    MinFormulaData average (data, IndicatorPlace::overPriceLine);
    average.setFormula ("AVERAGE");
    average.compute();
    EXPECT_NEAR (average.valuesAt (makeBeijingTime (20240509, 1030)).at (0).value, 15.773, 0.001);

    const auto findMarks = [this]
    {
        MinFormulaData breakthroughs (data, IndicatorPlace::overPriceLine);
        breakthroughs.setFormula ("STZF");
        breakthroughs.compute();
        juce::StringArray marks;
        const auto& day = breakthroughs.getResults().at (20240509);
        for (const auto& output : day.outputs)
            for (size_t i = 0; i < output.draw->values.size(); ++i)
                if (output.draw->values[i] > 0)
                    marks.add (juce::String (output.draw->label) + juce::String (getBeijingTimeOfDay (day.times[i])));
        return marks.joinIntoString (" ");
    };
    EXPECT_EQ (findMarks(), "★一冲1030 ★双冲1110"_s);
    data.setDays (2);
    ASSERT_TRUE (waitUntil ([&] { return data.getNumShownDays() == 2; }));
    EXPECT_EQ (findMarks(), "★一冲1030 ★双冲1110"_s) << "beside the next day, whose previous close is lower";
    file.deleteFile();
}

TEST_F (Minutes, DayBeginsEmpty)
{
    dvx_fini();
    startMarket ("2024-05-10 09:10:00");
    data.setCode ("SH600000");
    ASSERT_TRUE (waitUntil ([&] { return data.getPreviousClose() > 0; }));
    EXPECT_THAT (datesOf (data), ElementsAre (20240510));
    EXPECT_NEAR (data.getRange().max, data.getPreviousClose() * 1.1, 1e-9) << "the limits";
    EXPECT_NEAR (data.getRange().min, data.getPreviousClose() * 0.9, 1e-9);
    EXPECT_FALSE (changes.notice);

    control ("clock \"2024-05-10 09:32:00\"");
    EXPECT_TRUE (waitUntil ([&] { return countMinutes (data) > 0; }));
    control ("clock nextday");
    EXPECT_TRUE (waitUntil ([&] { return datesOf (data) == std::vector { 20240513 }; })) << "yesterday's line is gone";
    dvx_fini();
    startMarket();
}

//======================================================================================================================
TEST_F (Minutes, TimeAxis)
{
    const auto textsAt = [this] (int dayWidth)
    {
        XCoordinate axis (data);
        axis.setSize (dayWidth + 2 * axisWidth, 25);
        axis.refreshDates();
        juce::StringArray texts;
        for (const auto& mark : axis.getDays()[0].marks)
            texts.add (mark.text);
        return texts.joinIntoString (" ");
    };
    EXPECT_EQ (textsAt (399), "09:30 13:00 15:00");
    EXPECT_EQ (textsAt (400), "09:30 10:30 13:00 14:00 15:00");
    EXPECT_EQ (textsAt (1000), "09:30 10:00 10:30 11:00 13:00 13:30 14:00 14:30 15:00");

    data.setCodeForDate ("SH600000", 20240509);
    ASSERT_TRUE (waitUntil ([&] { return countMinutes (data) == 241; }));
    XCoordinate axis (data);
    axis.setSize (582, 25);                              // nearly two pixels a minute
    axis.refreshDates();
    for (const int hhmm : { 930, 931, 1129, 1130, 1301, 1330, 1500 })
    {
        const auto time = makeBeijingTime (20240509, hhmm);
        EXPECT_EQ (axis.timeAtX (axis.xOfTime (time)), time) << hhmm;
    }
    EXPECT_EQ (axis.xOfTime (makeBeijingTime (20240510, 1000)), -1.0);

    axis.setSize (598, 25);                              // exactly two pixels a minute
    const double noon = axis.xOfTime (makeBeijingTime (20240509, 1130));
    EXPECT_EQ (axis.timeAtX (noon + 1), makeBeijingTime (20240509, 1301)) << "nobody trades at 11:31";
}

// Shanghai's B shares have a smaller tick than all others. An index has whole numbers as long as all lines differ.
TEST_F (Minutes, NoTwoLinesOfAQuietDayHaveTheSamePrice)
{
    constexpr struct { const char *code, *history, *marks; } quietDays[]
    {
        { "SH900950", "2024-05-08,0.5,0.5,0.5,0.5,1000,500\n2024-05-09,0.5,0.501,0.499,0.5,90000,45000\n", "0.498 0.499 0.500 0.501 0.502" },
        { "SZ200030", "2024-05-08,5,5,5,5,1000,5000\n2024-05-09,5,5.01,4.99,5,90000,450000\n", "4.98 4.99 5.00 5.01 5.02" },
        { "SH000003", "2024-05-08,300,300,300,300,1000,5000\n2024-05-09,300,301,299,301,90000,450000\n", "299.00 299.50 300.00 300.50 301.00" },
        { "SH000016", "2024-05-08,3000,3000,3000,3000,1000,5000\n2024-05-09,3000,3004,2996,3004,90000,450000\n", "2996 2998 3000 3002 3004" },
    };
    const auto folder = juce::File::getCurrentWorkingDirectory().getChildFile ("market/bars");
    folder.createDirectory();
    for (const auto& day : quietDays)
        folder.getChildFile (juce::String (day.code) + ".csv")
            .replaceWithText (juce::String ("date,open,high,low,close,volume,amount\n") + day.history);
    dvx_fini();
    startMarket();

    for (const auto& day : quietDays)
    {
        folder.getChildFile (juce::String (day.code) + ".csv").deleteFile();
        data.setCodeForDate (day.code, 20240509);
        ASSERT_TRUE (waitUntil ([&] { return countMinutes (data) == 241; })) << day.code;
        MainPercentY changeAxis (data);
        MainNumberY priceAxis (data, changeAxis);
        for (auto* axis : std::initializer_list<BasicYCoodinate*> { &changeAxis, &priceAxis })
        {
            axis->setSize (axisWidth, 120);
            axis->computeRange();
        }
        juce::StringArray texts;
        for (const auto& mark : priceAxis.getMarks())
            texts.add (mark.text);
        texts.sort (false);
        EXPECT_EQ (texts.joinIntoString (" "), day.marks);
    }
    dvx_fini();
    startMarket();
}

TEST (Ranges, SecuritiesMeetInPercent)
{
    CalcMaxMinValue ranges;
    ranges.setRange ("SH600001", { 22, 19 }, 20);
    EXPECT_FALSE (ranges.getRange().isSet()) << "without the main security";
    ranges.setRange ({}, { 10.5, 9.5 }, 10);
    EXPECT_NEAR (ranges.getRange().max, 11.0, 1e-9);
    EXPECT_NEAR (ranges.getRange().min, 9.5, 1e-9);
    ranges.setRange ("SH600002", {}, 5);                 // nothing has come yet
    ranges.setRange ("SH600003", { 5, 4 }, 0);           // no previous close
    EXPECT_NEAR (ranges.getRange().max, 11.0, 1e-9);
    ranges.removeRange ("SH600001");
    EXPECT_NEAR (ranges.getRange().max, 10.5, 1e-9);

    const auto even = ValueRange { 10.30, 9.80 }.symmetricAround (10.0);
    EXPECT_NEAR (even.max, 10.30, 1e-9);
    EXPECT_NEAR (even.min, 9.70, 1e-9);
}
