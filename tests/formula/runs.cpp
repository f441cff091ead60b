// Whole runs: what a formula gets, what it delivers, and how it ends when it can't.
#include "formula/FunctionTable.h"
#include "formula/Signatures.h"

#include "Market.h"

#include <malloc.h>
#include <thread>

TEST (Runs, endInTime)
{
    Market market (makeDays (5000));
    for (const auto* source : { "X:=0;WHILE 1 DO X:=1;Y:X;", "VARIABLE:A[65535]=1;X:=0;WHILE 1 DO X:=SORT(A,1,65535,0);Y:X;",
                                "X:=0;WHILE 1 DO X:=SUMBARS(V,1000000000);Y:X;", "X:=0;WHILE 1 DO X:=SETVAL(C>0,C,5000,O);Y:X;",
                                "X:=0;WHILE 1 DO X:=HOD(C,0);Y:X;", "X:=0;WHILE 1 DO X:=POW(C,1.5);Y:X;",
                                "S:='a';FOR I=1 TO 20 DO S:=S+S;X:=0;WHILE 1 DO X:=STRFIND(S,'b',1);Y:X;" })
    {
        const auto start = juce::Time::getMillisecondCounter();
        EXPECT_EQ (market.evaluate (source), 108) << source;
        EXPECT_LT (juce::Time::getMillisecondCounter() - start, 10000u) << source;
    }
    EXPECT_EQ (market.evaluate ("S:='a';FOR I=1 TO 99 DO S:=S+S;Y:STRLEN(S);"), 108);
    EXPECT_EQ (market.evaluate ("FOR I=1 TO 100000 DO D:=DRAWICON(C>O,L,1);Y:C;"), 108);
    EXPECT_EQ (market.evaluate ("X:=0;FOR I=1 TO 100000 DO X:=AVEDEV(C,2000);Y:X;"), 108);
    EXPECT_EQ (market.answers, 0);
}

// The result of a call is kept for the next call that is the same, but not from every turn of a loop.
TEST (Runs, repeatCallsInLongLoops)
{
    Market market;
    ASSERT_EQ (market.evaluate ("X:=C;FOR I=1 TO 20000 DO X:=(MA(X,1)+MA(X,1))/2;Y:X;"), 0);
    EXPECT_EQ (market.line().getLast(), 11.5);
}

TEST (Runs, executeStatements)
{
    Market market;
    struct Case { const char* source; int code; double expected; };
    const Case cases[] {
        { "S:=0;FOR I=1 TO 10 DO S:=S+I;X:S;", 0, 55 },
        { "S:=0;FOR I=10 DOWNTO 1 DO BEGIN IF(1,2,3);S:=S+I;IF(S,1,2); END;X:S;", 0, 55 },
        { "S:=0;WHILE S<5 DO BEGIN S:=S+1;BREAK; END;X:S;", 0, 1 },
        { "VARIABLE:A[5]=2,T[2]='a';A[3]:=7;T[1]:=T[2]+'b';X:A[3]+A[5]+STRLEN(T[1]);", 0, 11 },
        { "VARIABLE:A[4]=0;FOR I=1 TO 4 DO A[I]:=5-I;N:=SORT(A,1,4,0);X:A[1]*10+N;", 0, 14 },
        { "VARIABLE:A[4]=0;FOR I=1 TO 4 DO A[I]:=5-I;X:SORTPOS(A,1,4,2);", 0, 3 },
        { "VARIABLE:A[5]=2;X:A[6];", 114, 0 },
        { "VARIABLE:A[5]=2;A[0]:=1;X:1;", 114, 0 },
        { "Y[5]:=1;Y[3]:=1;X:1;", 114, 0 },
        { "Y:=MA(C,5);X:Y[4];", 114, 0 },
        { "Y:=C;N:=SETLBOUND(Y,0);X:N;", 0, 0 },
        { "X:2;EXIT;Y:3;", 0, 2 },
    };
    for (const auto& test : cases)
    {
        ASSERT_EQ (market.evaluate (test.source), test.code) << test.source << market.error.code;
        if (test.code == 0)
        {
            const auto result = std::find_if (market.results.begin(), market.results.end(), [] (auto& entry) { return entry.line->name == "X"; });
            ASSERT_NE (result, market.results.end());
            EXPECT_EQ (result->line->data->getLast(), test.expected) << test.source;
        }
    }
}

TEST (Runs, needBars)
{
    Market market;
    ASSERT_EQ (market.evaluate ("C;"), 0);
    EXPECT_EQ (market.answers, 1);
    const auto formula = market.compile ("TEST", "C;");
    market.run (formula, "SH600001", 5);              // a security without bars must not show the former one's
    market.run (formula, "", 5);
    market.run (nullptr, "SH600000", 5);
    EXPECT_EQ (market.answers, 1);

    formula->usageFlags |= CFormula::dayOnly;
    market.series[{ "SH600000", 6 }] = getTenDays();
    market.run (formula, "SH600000", 6);
    EXPECT_EQ (market.getResultCode(), 105);
}

TEST (Runs, deliverLinesOfTheirOwn)
{
    Market market;
    ASSERT_EQ (market.evaluate ("A:C;B:C;D:3;E:REF(C,20);X:=DRAWICON(C>O,L,'sun');DRAWNUMBER(C>O,H,C,2),COLORRED;"), 0);
    ASSERT_EQ (market.results.size(), 6u);
    market.results[0].line->data->fill (1);
    EXPECT_NE (market.line (1).getLast(), 1);
    EXPECT_EQ (market.line (2).getValue (0), 3);
    EXPECT_FALSE (market.line (3).isValid());

    const auto &number = *market.results[4].draw, &icon = *market.results[5].draw;        // intermediate drawings follow
    EXPECT_EQ (number.drawCode, 12);
    EXPECT_EQ (number.colour, 0xff0000);
    EXPECT_EQ (number.numbers[0], 2);
    EXPECT_EQ (number.series[2].getLast(), 11.5);
    EXPECT_EQ (icon.drawCode, 1);
    EXPECT_EQ (icon.text, "sun");
    EXPECT_EQ (icon.numbers[0], -1);

    const auto kept = market.results;
    ASSERT_EQ (market.evaluate ("A:0*C;B:0*C;D:0*C;E:0*C;"), 0);
    EXPECT_EQ (kept[1].line->data->getLast(), 11.5);
}

TEST (Runs, dropRepeatedSignals)
{
    Market market;
    const auto count = [&] { double sum = 0; for (const double value : market.line().values) sum += value; return sum; };
    ASSERT_EQ (market.evaluate ("ENTERLONG:C>O;EXITLONG:BARPOS=6;", 2), 0);
    EXPECT_EQ (count(), 2);                           // days 1 and 9: day 6 ends the first position
    EXPECT_EQ (market.results[0].line->thickness, 2.0f);

    const auto formula = market.compile ("TEST", "ENTERLONG:C>O;EXITLONG:BARPOS=6;", 2);
    formula->outputs[0].colour = 0;
    market.run (formula, "SH600000", 5);
    EXPECT_EQ (count(), 6);
}

TEST (Runs, readOtherFormulasAndSecurities)
{
    Market market;
    market.add ("MACD", "INPUT:N(1);DIFF:C*N;");
    market.add ("orva", "FAST:C;");
    market.series[{ "SH600000", 1 }] = makeDays (48);
    market.series[{ "SZ000001", 5 }] = makeDays (4, 20);

    // The newest bar shows the newest day's value, not a week's, nor that of the own bars, which A reads first.
    ASSERT_EQ (market.evaluate ("A:=C;X:\"MACD.DIFF#DAY\";", 0, 1), 0);
    EXPECT_EQ (market.line().getLast(), 11.5);
    ASSERT_EQ (market.evaluate ("X:\"MACD.DIFF\"(3);Y:\"MACD.DIFF\"(1);Z:\"MACD.DIFF##DAY\"(1);W:\"orva.FAST\";"), 0);
    EXPECT_EQ (market.line (0).getLast(), 34.5);
    EXPECT_EQ (market.line (1).getLast(), 11.5);
    EXPECT_EQ (market.line (2).getLast(), 11.2);
    EXPECT_EQ (market.line (2).firstValid, 1);
    EXPECT_EQ (market.store.getFormula ("MACD")->params[0].userValue, FormulaParam::unset);
    ASSERT_EQ (market.evaluate ("X:STKINDI('SH600000','macd.diff(2)',0,5);"), 0);
    EXPECT_EQ (market.line().getLast(), 23);

    ASSERT_EQ (market.evaluate ("X:\"SZ000001$CLOSE\";Y:\"SZ000001$CAPITAL\";"), 0);
    EXPECT_EQ (market.line (0).getLast(), market.series[std::pair (std::string ("SZ000001"), 5)].back().close);
    EXPECT_EQ (market.line (1).getLast(), 77);
    EXPECT_EQ (market.evaluate ("X:\"MACD.DIFF#MONTH\";"), 39);

    // Formulas that read each other in a ring.
    market.add ("A", "X:C;");
    market.add ("B", "X:\"A.X\";");
    market.add ("A", "X:\"B.X\";");
    EXPECT_EQ (market.evaluate ("X:\"A.X\";"), 101);
}

// A chart runs its formulas with every new price.
TEST (Runs, takeNoMoreMemoryEachTime)
{
    Market market (makeDays (2000));
    market.add ("MA", "MA1:MA(C,5);");
    const auto formula = market.compile ("TEST", "X:\"MA.MA1\";");
    const auto runSome = [&] { for (int i = 0; i < 20; ++i) market.run (formula, "SH600000", 5); return mallinfo2().uordblks; };
    const auto before = runSome();
    EXPECT_LT (runSome(), before + 2000 * sizeof (double));
}

TEST (Runs, placeOtherPeriodsByTime)
{
    constexpr int64_t minute = 60, hour = 3600;
    Market market;
    market.add ("MA", "MA1:C;");
    auto& hours = market.series[{ "SH600000", 4 }];
    for (const auto& day : getTenDays())
        for (const double end : { 10.5, 11.5, 14.0, 15.0 })
            hours.push_back (makeBar (day.time + static_cast<int64_t> (end * hour), 1, 1, 1, end, 1));
    hours.resize (38);                                // the newest day isn't over
    ASSERT_EQ (market.evaluate ("X:\"MA.MA1#DAY\";", 0, 4), 0);
    EXPECT_EQ (market.line().getValue (0), 10.2);
    EXPECT_EQ (market.line().getValue (3), 10.2);
    EXPECT_EQ (market.line().getValue (4), 10.5);
    EXPECT_EQ (market.line().getLast(), 11.5);
    ASSERT_EQ (market.evaluate ("X:\"MA.MA1##DAY\";", 0, 4), 0);                // the day before
    EXPECT_EQ (market.line().firstValid, 4);
    EXPECT_EQ (market.line().getValue (7), 10.2);
    EXPECT_EQ (market.line().getLast(), 11.2);

    market.add ("NEW", "X:REF(C,9);");                // has a value on the newest day only, so the day before has none
    ASSERT_EQ (market.evaluate ("X:\"NEW.X##DAY\";", 0, 4), 0);
    EXPECT_FALSE (market.line().isValid());

    // Bars within a day are stamped with their end.
    auto& minutes = market.series[{ "SH600000", 1 }];
    for (const int64_t end : { 10 * hour, 10 * hour + 30 * minute, 10 * hour + 35 * minute, 13 * hour + 5 * minute })
        minutes.push_back (makeBar (firstDay + end, 1, 1, 1, 1, 1));
    ASSERT_EQ (market.evaluate ("X:\"MA.MA1#MIN60\";", 0, 1), 0);
    const auto first = market.line().values.begin();
    EXPECT_EQ (std::vector (first, first + 4), (std::vector<double> { 10.5, 10.5, 11.5, 14 }));
}

// Every function with fitting arguments, over few and many bars: an answer or a code.
TEST (Runs, callEveryFunction)
{
    for (const int bars : { 1, 2, 3, 500 })
    {
        Market market (makeDays (bars));
        market.series[{ "SH000001", 5 }] = makeDays (bars / 2 + 1);
        for (const auto& function : getFormulaFunctions())
        {
            if (function.id == FormulaFunction::documentationOnly || (function.id >= 674 && function.id <= 683))
                continue;
            for (const char* number : { "3", "0", "0-2", "1000000", "EXP(99)*0.1", "0/0.0-0.5" })
            {
                const auto types = getArgumentTypes (function.id);
                std::string numbers, series;          // a call with as many numbers, and one with as many series as possible
                for (const auto type : types)
                {
                    const std::string separator = numbers.empty() ? "(" : ",";
                    const auto getArgument = [&] (bool preferSeries) -> std::string
                    {
                        if (type == variableInsteadOfValue)
                            return "V1";
                        if ((type & typeSeries) != 0 && (preferSeries || (type & typeNumber) == 0))
                            return preferSeries && ! numbers.empty() ? "(C-10)*3" : "MA(C,2)";
                        return (type & typeNumber) != 0 ? number : "'SH600000'";
                    };
                    series += separator + getArgument (true);
                    numbers += separator + getArgument (false);
                }
                const std::string end = types.empty() ? ";" : ");";
                for (const auto& arguments : { numbers, series })
                {
                    const std::string source = "V1:=C;X:=" + std::string (function.name) + arguments + end + "Y:1;Z:=X;";
                    const int code = market.evaluate (source);
                    EXPECT_TRUE (code == 0 || code == 101 || (code == 15 && function.name == "VALUEWHEN")
                                 || (code == 15 && getDrawCode (function.id) != 0)) << source << code;
                }
            }
        }
    }
}

TEST (Runs, doNotDisturbEachOther)
{
    Market shared;
    shared.add ("MACD", "INPUT:S(12),N(26),M(9);DIFF:EMA(C,S)-EMA(C,N);DEA:EMA(DIFF,M);MACD:2*(DIFF-DEA);");
    shared.add ("BOTH", "X:\"MACD.DIFF\"+INDEXC+WINNER(C);");
    const auto formula = shared.store.getFormula ("BOTH");

    class Runner : public CFormulaExecuter
    {
    public:
        using CFormulaExecuter::CFormulaExecuter;
        std::vector<v1::HisQuote> getBarSeries (const std::string& code, int) override
        {
            return makeDays (300, code == "SH000001" ? 3000 : std::stod (code));
        }
        SecurityRecord getSecurityInfo (const std::string& code) override { return { code, code, "SH000001", 1e6 }; }
        void onResults (const CFormula&, const CResults& results) override { last = results.at (0).line->data->getLast(); }
        double last = 0;
    };
    const auto calculate = [&] (int security)
    {
        Runner runner (&shared.store);
        runner.run (formula, std::to_string (security), 5);
        return runner.last;
    };
    std::array<std::vector<double>, 8> answers;
    std::vector<std::thread> threads;
    for (auto& own : answers)
        threads.emplace_back ([&] { for (int i = 1; i <= 40; ++i) own.push_back (calculate (i)); });
    for (auto& thread : threads)
        thread.join();
    for (int i = 1; i <= 40; ++i)
        for (const auto& own : answers)
            EXPECT_EQ (own[static_cast<size_t> (i) - 1], calculate (i));
    EXPECT_NE (answers[0][0], 0);
}
