// What functions give, over ten known days.
#include "Market.h"

#include "formula/FunctionTable.h"
#include "formula/Inputs.h"
#include "formula/Signatures.h"

#include <random>

namespace {

constexpr double none = -1e300;                       // no valid value

void expectLine (Market& market, const std::string& source, const std::vector<double>& expected, double tolerance = 0.00006)
{
    ASSERT_EQ (market.evaluate (source), 0) << source;
    const auto& line = market.line (market.results.size() - 1);
    ASSERT_EQ (line.size, static_cast<int> (expected.size())) << source;
    for (int i = 0; i < line.size; ++i)
    {
        const double value = line.getValue (i), wanted = expected[static_cast<size_t> (i)];
        EXPECT_NEAR (value == invalidValue ? none : value, wanted, tolerance) << source << " bar " << i;
    }
}

// Bars whose closes are the given values.
std::vector<v1::HisQuote> makeCloses (const std::vector<double>& closes)
{
    std::vector<v1::HisQuote> bars;
    for (const double close : closes)
        bars.push_back (makeBar (firstDay + static_cast<int64_t> (bars.size()) * oneDay, close, close, close, close, 100));
    return bars;
}

}

TEST (Values, ofIndicators)
{
    Market market;
    struct Case { const char* source; std::vector<double> last; int firstValid; };
    const Case cases[] {
        { "DIFF:EMA(C,3)-EMA(C,6);DEA:EMA(DIFF,3);", { 0.2286, 0.1835 }, 0 },
        { "K:SMA((C-LLV(L,3))/(HHV(H,3)-LLV(L,3))*100,3,1);D:SMA(K,3,1);", { 74.0821, 67.4300 }, 2 },
        { "MA(C,5)+2*STD(C,5);", { 11.6699 }, 4 },
        { "WINNER(C);", { 0.9457 }, 0 },
        { "COST(50);", { 10.9247 }, 0 },
    };
    for (const auto& test : cases)
    {
        ASSERT_EQ (market.evaluate (test.source), 0) << test.source;
        ASSERT_EQ (market.results.size(), test.last.size());
        for (size_t i = 0; i < test.last.size(); ++i)
            EXPECT_NEAR (market.line (i).getLast(), test.last[i], 0.00005) << test.source;
        EXPECT_EQ (market.line (test.last.size() - 1).firstValid, test.firstValid) << test.source;
    }
    expectLine (market, "SAR(3,2,20);", { none, none, none, 10.8, 10.784, 10.7683, 10.0, 10.026, 10.0515, 10.1014 });
}

TEST (Values, ofSeriesFunctions)
{
    const std::vector<double> four { 1, 2, 3, 4 };
    struct Case { std::vector<double> closes; const char* source; std::vector<double> expected; };
    const Case cases[] {
        { four, "MA(C,3);", { none, none, 2, 3 } },
        { four, "MA(C,0);", { none, none, none, none } },
        { four, "MA(C,5);", { none, none, none, none } },
        { four, "MA(C,BARPOS);", { 1, 1.5, 2, 2.5 } },
        { four, "REF(C,1);", { none, 1, 2, 3 } },
        { four, "REF(C,4);", { none, none, none, none } },
        { four, "REF(C,0-1);", { none, none, none, none } },
        { four, "REF(C,1/0.0);", { 1, 2, 3, 4 } },                           // division by zero is 0
        { four, "REF(C,EXP(99));", { none, none, none, none } },
        { four, "REFX(C,1);", { 2, 3, 4, 4 } },
        { four, "REFX(C,0-3);", { none, none, none, none } },
        { four, "WMA(C,2);", { none, 5.0 / 3, 8.0 / 3, 11.0 / 3 } },
        { four, "EMA(C,1);", { 1, 2, 3, 4 } },
        { four, "SMA(C,3,3);", { none, none, none, none } },
        { four, "DMA(C,0.5);", { 1, 1.5, 2.25, 3.125 } },
        { four, "TMA(C,0.5,1);", { 1, 2.5, 4.25, 6.125 } },
        { four, "SUM(C,2);", { none, 3, 5, 7 } },
        { four, "SUM(C,0);", { 1, 3, 6, 10 } },
        { four, "SUMBARS(C,5);", { none, none, 2, 2 } },
        { four, "SUMBARS(C,100);", { none, none, none, none } },
        { four, "SLOPE(C,3);", { none, none, 1, 1 } },
        { four, "FORCAST(C,3);", { none, none, 3, 4 } },
        { four, "DEVSQ(C,3);", { none, none, 2, 2 } },
        { four, "AVEDEV(C,3);", { none, none, 2.0 / 3, 2.0 / 3 } },
        { four, "RELATE(C,C,3);", { none, none, 1, 1 } },
        { four, "RELATE(C,C,0-3);", { none, none, none, 1 } },               // the whole series
        { four, "COVAR(C,C,0-1);", { none, none, none, 1.25 } },
        { four, "BETA2(C,C,3);", { none, none, 1, 1 } },
        { { 1.1, 1.2, 1.3, 1.4 }, "RELATE(SIN(1.1)+0*C,C,3);", { none, none, 1, 1 } },      // equal values vary by exactly 0
        { { 1.1, 1.2, 1.3, 1.4 }, "BETA2(C,SIN(1.1)+0*C,3);", { none, none, 0, 0 } },
        { four, "ANY(C=1,0.4+0*C);", { 1, 0, 0, 0 } },
        { four, "CROSS(C,3);", { 0, 0, 1, 0 } },
        { four, "BETWEEN(C,3.5,1.5);", { 0, 1, 1, 0 } },
        { four, "MAX(C,2)*10+MIN(C,2);", { 21, 22, 32, 42 } },
        { four, "MAX(C,5-C)*10+MIN(C,5-C);", { 41, 32, 32, 41 } },
        { four, "BACKSET(C=3,2);", { 0, 1, 1, 0 } },
        { four, "BACKSET(C=2,2);", { 1, 1, 0, 0 } },
        { four, "BACKSET(C=3,1+0*C);", { 0, 0, 1, 0 } },
        { four, "BACKSET(C=3,0*C);", { 0, 0, 0, 0 } },
        { four, "FILTER(C>1,1);", { 0, 1, 0, 1 } },
        { four, "FILTER(C>1,0-5);", { 0, 1, 1, 1 } },
        { four, "FILTERX(C<4,1);", { 0, 0, 1, 0 } },
        { four, "COUNT(C-3,2);", { none, 2, 1, 1 } },                        // negative values count ...
        { four, "COUNT(C-3,2+0*C);", { 0, 0, 0, 1 } },                       // ... but not with a series
        { four, "VALUEWHEN(C=2,C);", { 0, 2, 2, 2 } },
        { four, "VALUEWHEN(C=1,REF(C,2));", { none, none, 0, 0 } },          // the condition held before there was a value
        { four, "Y:=REF(C,9);Y[2]:=7;X:Y;", { none, 7, 0, 0 } },
        { four, "MOD(C,0-3);", { 1, 2, 0, 1 } },
        { four, "IF(C>2,C,REF(C,1));", { none, 1, 3, 4 } },
        { four, "IF(C>2,C,O);", { 1, 2, 3, 4 } },
        { four, "LAST(C>1,2,1);", { 0, 0, 0, 1 } },
        { four, "SETVAL(C=2,0*C,2,C);", { 0, 0, 2, 2 } },
        { four, "SETVAL(C=2,0*C,EXP(99)*EXP(99),C);", { 0, 0, 2, 2 } },      // infinitely many bars are all that come
        { { 1, 2, 3, 4, 5, 6 }, "SETVAL(C>1,0*C,IF(C=2,3,0-2),C);", { 3, 4, 5, 6, 6, 0 } },       // the latest wins
        { four, "BARSLAST(C=2);", { none, 0, 1, 2 } },
        { four, "BARSSINCE(C>2);", { none, none, 0, 1 } },
        { four, "LONGCROSS(C,2.5+0*C,2);", { 0, 0, 1, 0 } },
        { four, "ANY(C=2,2);", { 0, 1, 1, 0 } },
        { four, "ALL(C>1,2);", { 0, 0, 1, 1 } },
        { four, "REF(C,3)>0 OR C>1;", { 0, 1, 1, 1 } },
        { four, "5/0.0000005+0*C;", { 0, 0, 0, 0 } },
        { { 3, 5, 4, 5 }, "HHVBARS(C,0);", { 0, 0, 1, 0 } },
        { { 3, 5, 4, 5 }, "HHVBARS(C,3);", { none, none, 1, 2 } },
        { { 3, 5, 4, 5 }, "HHV(C,0);", { 5, 5, 5, 5 } },
        { { 3, 5, 4, 2 }, "HHV(C,2);", { 3, 5, 5, 4 } },
        { { 3, 5, 4, 2 }, "LLV(C,2+0*C);", { 3, 3, 4, 2 } },
        { { 3, 5, 4, 2 }, "HOD(C,3);", { none, none, 2, 3 } },
        { { 3, 5, 4, 2 }, "LOD(C,0);", { 2, 4, 3, 1 } },
        { { 7, 7, 7, 7 }, "STD(C,3);", { none, none, 0, 0 } },
        { { 1, 3 }, "STD(C,2);", { none, std::sqrt (2.0) } },
        { { 1, 3 }, "STDP(C,2);", { none, 1 } },
        { four, "VOLO(C,1,9)<1 OR VOLO(C,1,9)>=1;", { none, 0, 0, 0 } },     // no number
        { { 1, 3, -2, 5 }, "MEDIAN(C);", { 3, 3, 3, 3 } },
        { { 1, 3, 2, 5 }, "MEDIAN(C);", { 3, 3, 3, 3 } },
        { { 0, 0.5, 2 }, "NOT(C);", { 1, 1, 0 } },
        { { 10, 12, 10.5, 13 }, "ZIG(3,10);", { 10, 12, 10.5, 13 } },
        { { 10, 12, 10.5, 13 }, "FLATZIG(3,10);", { 0, 1, 0, 1 } },
        { { 10, 11, 12, 11, 10.5, 13 }, "ZIG(3,10);", { 10, 11, 12, 11.25, 10.5, 13 } },
        { { 10, 10.2, 10.5, 10.4, 10.1 }, "ZIG(3,10);", { 10, 10.25, 10.5, 10.3, 10.1 } },         // never moved by 10 %
        { { 10, 12, 10.5, 13, 10 }, "PEAK(C,10,1);", { none, 12, 12, 13, 13 } },
        { { 10, 12, 10.5, 13, 10 }, "PEAKBARS(C,10,2);", { none, none, none, 2, 3 } },
        { { 10, 12, 10.5, 13, 10 }, "TROUGH(C,10,1);", { none, none, 10.5, 10.5, 10 } },
        { { 10, 12, 10.5, 13, 10 }, "PEAK(3,0.5,1);", { none, 12, 12, 13, 13 } },
        { { 10, 12, 10.5, 13, 10 }, "PEAK(C,0.5,1);", { none, none, none, none, none } },
        { { 10, 10, 10 }, "PEAK(C,5,1);", { none, none, none } },
        { { 1, 2, 3, 4 }, "WINNER(0);", { 0, 0, 0, 0 } },
        { { 1, 2, 3, 4 }, "WINNER(5);", { 1, 1, 1, 1 } },
    };
    for (const auto& test : cases)
    {
        Market market (makeCloses (test.closes));
        expectLine (market, test.source, test.expected);
    }

    // Between lows and highs: the last day falls below all before it, and its high is no new one.
    Market wide ({ makeBar (firstDay, 10, 10.2, 10, 10, 100),
                   makeBar (firstDay + oneDay, 10, 10.5, 10, 10, 100),
                   makeBar (firstDay + 2 * oneDay, 10, 10.5, 9.8, 10, 100) });
    expectLine (wide, "ZIG(4,10);", { 10, 9.9, 9.8 });
}

TEST (Values, ofNumbersAndTexts)
{
    Market market;
    struct Case { const char* expression; double expected; };
    const Case cases[] {
        { "MOD(7,3)", 1 }, { "MOD(7,0)", 0 }, { "MAX(2,5)", 5 }, { "MIN(2,5)", 2 }, { "SGN(0.0000005)", 0 }, { "NOT(0.5)", 1 },
        { "POW(2,20000)", 3.4028234663852886e38 },
        { "COLORRGB(255,0,0)", 16711680 }, { "RAND(0)", 1 }, { "1=1.0000005", 1 }, { "1>1.0000005", 0 }, { "1.00001>1", 1 }, { "0x1F", 31 },
        { "-3+5", 2 }, { "2-3-4", -5 }, { "-(2+3)*2", -10 }, { "1+2*3>6&&1", 1 }, { "IF(1,2,3)", 2 }, { "SYSPARAM(3)", 30 }, { "SYSPARAM(99)", 60 },
        { "DATEDIFF(1180227,1180301)", 2 }, { "D1970TODATE(DATETOD1970(1180305))", 1180305 },
        { "T0TOTIME(34200)", 93000 }, { "TIMETOT0(93000)", 34200 },
        { "CAPITAL", 10000 }, { "DATACOUNT", 10 }, { "DATATYPE", 5 }, { "LBOUND(MA(C,5))", 5 }, { "UBOUND(C)", 10 },
        { "OPTION(0,100,22,20,6,15,0)", 2.38708 }, { "OPTION(1,100,22,20,6,15,0)", 0.05777 },
        { "STRLEN('ABC')", 3 }, { "STRLEN('中国A')", 5 }, { "STRFIND('ABC','B',1)", 2 }, { "STRFIND('ABCABC','C',4)", 6 },
        { "STRFIND('ABC','X',1)", 0 }, { "STRFIND('中国','国',1)", 3 }, { "STRTONUM('1,234.5')", 1234.5 }, { "STRTONUM('x')", 0 },
        { "STRCMP('A','AB')", -1 },
        { "STRNCMP('ABCDE','ABCED',3)", 0 }, { "STRLEFT('ABCDE',2)='AB'", 1 }, { "STRRIGHT('ABCDE',2)='DE'", 1 }, { "STRMID('ABCDE',2,0)='BCDE'", 1 },
        { "STRMID('ABCDE',9,2)=''", 1 }, { "STRLEFT('中国',3)='中'", 1 }, { "STRMID('中国',2,3)='国'", 1 }, { "LTRIM('  A ')+'|'='A |'", 1 },
        { "NUMTOSTR(3.14159,2)='3.14'", 1 }, { "NUMTOSTR(2,0-5)='2'", 1 }, { "NUMTOSTR(REF(C,99),2)=''", 1 }, { "NUMTOSTR(C,1)='11.5'", 1 },
        { "'ABAB'-'A'='BB'", 1 }, { "'A'+'BCDEFGH'-'C'='ABDEFGH'", 1 }, { "'ABC'-'X'='ABC'", 1 },
        { "STKLABEL='SH600000'", 1 }, { "STKNAME='浦发银行'", 1 }, { "INDINOTE('NOBODY',0)='无此指标。'", 1 },
        { "UPPERSTR('ab中')='AB中'", 1 },
    };
    for (const auto& test : cases)
    {
        ASSERT_EQ (market.evaluate (std::string ("X:") + test.expression + ";"), 0) << test.expression;
        EXPECT_NEAR (market.line().getLast(), test.expected, std::abs (test.expected) * 1e-9 + 0.00006) << test.expression;
    }

    // Functions of one number, and the same of a series
    const struct { const char* function; double argument, expected; } functions[] {
        { "ABS", -2.5, 2.5 }, { "REVERSE", 2.5, -2.5 }, { "ROUND", 2.5, 3 }, { "INTPART", -2.5, -2 }, { "FRACPART", 2.25, 0.25 },
        { "CEILING", 2.3, 3 }, { "FLOOR", -2.3, -3 }, { "SQRT", 9, 3 }, { "LOG", 100, 2 }, { "LN", 2, 0.693147 }, { "EXP", 1, 2.718282 },
        { "SIN", 1, 0.841471 }, { "COS", 1, 0.540302 }, { "TAN", 1, 1.557408 },
        { "ASIN", 1, 1.570796 }, { "ACOS", 0, 1.570796 }, { "ATAN", 1, 0.785398 } };
    for (const auto& [function, argument, expected] : functions)
    {
        const auto call = function + ("(" + std::to_string (argument));
        ASSERT_EQ (market.evaluate ("X:" + call + ");Y:" + call + "+0*C);"), 0) << function;
        for (const size_t line : { 0u, 1u })
            EXPECT_NEAR (market.line (line).getLast(), expected, 0.00006) << function << " line " << line;
    }
}

// The length of a window is a number: with a series, WMA gives nothing.
TEST (Values, areNumbersWhereTheCompilerExpectsThem)
{
    Market market;
    for (const auto& function : getFormulaFunctions())
    {
        const auto types = getArgumentTypes (function.id);
        const auto takesNumber = [] (int type) { return (type & typeNumber) != 0; };
        if (types.empty() || ! std::ranges::all_of (types, takesNumber)
            || getResultType (function.id, std::vector<int> (types.size(), typeNumber)) != typeNumber)
            continue;
        std::string call = std::string (function.name) + "(1";
        for (size_t i = 1; i < types.size(); ++i)
            call += ",1";
        call += ")";
        ASSERT_EQ (market.evaluate ("WMA(C,1+0*" + call + ");"), 0) << call;
        EXPECT_EQ (market.line().firstValid, 0) << call;
    }
}

TEST (Values, ofBars)
{
    // 2018-03-05 10:00 Beijing, a five-minute bar.
    Market market;
    market.series[{ "SH600000", 1 }] = { makeBar (1520215200, 10, 11, 9, 9, 100) };
    struct Case { const char* source; double expected; };
    for (const auto& test : { Case { "DATE;", 1180305 }, Case { "TIME;", 100000 }, Case { "YEAR;", 2018 }, Case { "MONTH;", 3 },
                              Case { "DAY;", 5 }, Case { "WEEKDAY;", 1 }, Case { "HOUR;", 10 }, Case { "DAYS1970;", 17595 },
                              Case { "TIME0;", 36000 }, Case { "ISEQUAL;", 0 }, Case { "ISDOWN;", 1 } })
    {
        ASSERT_EQ (market.evaluate (test.source, 0, 1), 0);
        EXPECT_EQ (market.line().getLast(), test.expected) << test.source;
    }

    // The newest extra values belong to the newest bars.
    market.extra = { std::vector<double> (8, 5.0), std::vector<double> (15, 6.0) };
    ASSERT_EQ (market.evaluate ("PE;INDEXMPE;"), 0);
    EXPECT_EQ (market.line (0).firstValid, 2);
    EXPECT_EQ (market.line (1).firstValid, 0);
}

// Equal averages cross nowhere, whichever way their sums were made. What is expected is computed in whole cents.
TEST (Values, crossOnlyWherePricesDo)
{
    constexpr int count = 20000;
    std::mt19937 random (11);
    std::vector<v1::HisQuote> bars;
    std::vector<int64_t> sums { 0 };                     // of the closes before, in cents
    for (int i = 0, price = 2534; i < count; ++i)
    {
        price = std::clamp (price + (random() % 3 == 0 ? static_cast<int> (random() % 5) - 2 : 0), 2300, 2800);
        sums.push_back (sums.back() + price);
        bars.push_back (makeBar (firstDay + i * oneDay, price / 100.0, price / 100.0, price / 100.0, price / 100.0, 100));
    }
    Market market (bars);
    constexpr std::pair<int, int> windows[] { { 1, 5 }, { 5, 1 }, { 5, 10 }, { 10, 20 }, { 12, 60 } };
    for (const auto& [fast, slow] : windows)
    {
        const auto slowLine = "MA(C," + std::to_string (slow) + ")", sum = "SUM(C," + std::to_string (slow) + ")",
                   fastLine = fast == 1 ? "C" : "MA(C," + std::to_string (fast) + ")";
        ASSERT_EQ (market.evaluate ("CROSS(" + fastLine + "," + slowLine + ");"
                                    "CROSS(" + fastLine + ",MA(C," + std::to_string (slow) + "+0*C));"
                                    "CROSS(" + sum + ",REF(" + sum + ",1));"), 0);
        const auto getSum = [&] (int bar, int length) { return sums[static_cast<size_t> (bar + 1)] - sums[static_cast<size_t> (bar + 1 - length)]; };
        for (int i = 62; i < count; ++i)
        {
            const auto lead = [&] (int bar) { return getSum (bar, fast) * slow - getSum (bar, slow) * fast; };
            const auto rise = [&] (int bar) { return getSum (bar, slow) - getSum (bar - 1, slow); };
            const double crossing = lead (i - 1) < 0 && lead (i) >= 0 ? 1 : 0, turn = rise (i - 1) < 0 && rise (i) >= 0 ? 1 : 0;
            for (size_t line = 0; line < 3; ++line)
                ASSERT_EQ (market.line (line).getValue (i), line < 2 ? crossing : turn)
                    << fastLine << " and " << slowLine << " line " << line << " bar " << i;
        }
    }
}

// Written numbers are stored in single precision, but a limit is the price that was written.
TEST (Values, meetTheNumbersThatWereWritten)
{
    for (const double price : { 300.1, 0.07, 1234.56, 16777216.0 })
    {
        Market market (makeCloses ({ price }));
        const auto text = formatParamValue (price);
        ASSERT_EQ (market.evaluate ("INPUT:P(" + text + ",0,99999999);C>=" + text + ";C=" + text + ";C=P;C<=" + text + ";0-C=-" + text + ";"), 0);
        for (size_t line = 0; line < 5; ++line)
            EXPECT_EQ (market.line (line).getLast(), 1) << text << " line " << line;
    }
    EXPECT_EQ (formatParamValue (300.1f), "300.1");
    EXPECT_EQ (formatParamValue (2.9999998f), "3");   // it was "3.", which no formula can contain
    EXPECT_EQ (formatParamValue (13.999999f), "13.999999");
}

// Every window gives what its own values give, added up one by one: whatever stood before them, no trace of it is left.
TEST (Values, dependOnTheirOwnWindowAlone)
{
    constexpr int count = 3000;
    std::mt19937 random (7);
    std::vector<v1::HisQuote> bars;
    std::vector<int64_t> cents;                          // of C; 0: none
    for (int i = 0, price = 1234, other = 300000; i < count; ++i)
    {
        price = std::max (price + static_cast<int> (random() % 21) - 10, 100);
        other += static_cast<int> (random() % 2001) - 1000;
        const auto event = random() % 200;
        const double close = event == 0 ? DBL_MAX : event == 1 ? invalidValue : event == 2 ? 1e13 : price / 100.0;
        cents.push_back (event < 2 ? 0 : event == 2 ? 1000000000000000 : price);
        bars.push_back (makeBar (firstDay + i * oneDay, close, other / 100.0, close, close, 100));
    }
    Market market (bars);
    for (const int length : { 2, 3, 5, 20, 64, 250 })
    {
        std::string source;
        for (const char* name : { "MA", "SUM", "WMA", "SLOPE", "FORCAST", "STD", "STDP", "VAR", "VARP", "DEVSQ" })
            source += std::string (name) + "(C," + std::to_string (length) + ");";
        for (const char* name : { "COVAR", "RELATE", "BETA2" })
            source += std::string (name) + "(C,H," + std::to_string (length) + ");";
        ASSERT_EQ (market.evaluate (source), 0);
        for (int last = length - 1; last < count; ++last)
        {
            const int first = last + 1 - length;
            if (std::find (cents.begin() + first, cents.begin() + last + 1, 0) != cents.begin() + last + 1)
            {
                ASSERT_FALSE (std::isfinite (market.line (2).getValue (last))) << "bar " << last << " length " << length;
                for (const size_t line : { 3u, 4u, 5u, 6u, 7u, 8u, 9u, 10u, 11u, 12u })
                    ASSERT_TRUE (std::isnan (market.line (line).getValue (last)))
                        << market.line (line).getValue (last) << " line " << line << " bar " << last << " length " << length;
                continue;
            }
            long double sum = 0, weighted = 0, sumH = 0, largest = 0;
            int64_t rise = 0;                            // has the sign of the slope
            for (int i = first; i <= last; ++i)
            {
                const auto& bar = bars[static_cast<size_t> (i)];
                sum += bar.close;
                sumH += bar.high;
                weighted += bar.close * (i - first + 1.0L);
                largest = std::max<long double> (largest, bar.close);
                rise += cents[static_cast<size_t> (i)] * (2 * (i - first) - length + 1);
            }
            long double cc = 0, hh = 0, ch = 0, ct = 0, tt = 0;
            for (int i = first; i <= last; ++i)
            {
                const auto& bar = bars[static_cast<size_t> (i)];
                const long double c = bar.close - sum / length, h = bar.high - sumH / length, t = i - (first + last) / 2.0L;
                cc += c * c;
                hh += h * h;
                ch += c * h;
                ct += c * t;
                tt += t * t;
            }
            const long double slope = ct / tt, n = length, closeness = 1e-13L * largest, spread = std::sqrt (cc * hh);
            const std::pair<long double, long double> expected[] {
                { sum / n, closeness }, { sum, closeness * n }, { weighted / (n * (n + 1) / 2), closeness },
                { slope, closeness }, { sum / n + slope * (n - 1) / 2, closeness * 4 },
                { std::sqrt (cc / (n - 1)), std::sqrt (cc) * 1e-9L }, { std::sqrt (cc / n), std::sqrt (cc) * 1e-9L },
                { cc / (n - 1), cc * 1e-9L }, { cc / n, cc * 1e-9L }, { cc, cc * 1e-9L },
                { ch / n, spread * 1e-9L }, { cc > 0 ? ch / spread : 1, 1e-9L }, { ch / hh, spread / hh * 1e-9L } };
            for (size_t line = 0; line < std::size (expected); ++line)
                ASSERT_NEAR (static_cast<double> (market.line (line).getValue (last) - expected[line].first), 0,
                             static_cast<double> (expected[line].second))
                    << "line " << line << " bar " << last << " length " << length;
            const double found = market.line (3).getValue (last);
            ASSERT_TRUE (largest > 1e12L || (found > 0) - (found < 0) == (rise > 0) - (rise < 0)) << found << " bar " << last << " length " << length;
        }
    }

    // A window with a missing value gives NaN, also when its length is a series. NaN is neither above nor below a limit.
    for (const char* name : { "STD", "STDP", "VAR", "VARP", "DEVSQ", "AVEDEV", "SLOPE", "FORCAST" })
        for (const char* length : { "2", "5", "2+0*C", "5+0*C" })
        {
            const auto result = std::string (name) + "(X," + length + ")";
            ASSERT_EQ (market.evaluate ("X:=IF(BARPOS=DATACOUNT-1,DRAWNULL,H);" + result + ">0;" + result + "<=0;"), 0);
            EXPECT_EQ (market.line (0).getLast() + market.line (1).getLast(), 0) << result;
        }

    Market nothing (std::vector<v1::HisQuote> (20, makeBar (firstDay, DBL_MAX, DBL_MAX, DBL_MAX, DBL_MAX, 100)));
    ASSERT_EQ (nothing.evaluate ("STD(C,5)<0.1;RELATE(C,C,5)>0.9;BETA2(C,C,5)=0;STD(C,1)<0.1;"), 0);
    for (size_t line = 0; line < 4; ++line)
        EXPECT_EQ (nothing.line (line).getLast(), 0) << line;
}

// Over more bars than a window has, where sums are carried on from one window to the next.
TEST (Values, correlateEveryWindowByItself)
{
    constexpr size_t length = 7;
    const auto bars = makeDays (60, 3000);
    Market market (bars);
    ASSERT_EQ (market.evaluate ("X:RELATE(C,H,7);Y:COVAR(C,H,7);Z:BETA2(C,H,7);"), 0);
    for (size_t last = length - 1; last < bars.size(); ++last)
    {
        double meanC = 0, meanH = 0, cc = 0, hh = 0, ch = 0;
        for (size_t i = last + 1 - length; i <= last; ++i)
        {
            meanC += bars[i].close / length;
            meanH += bars[i].high / length;
        }
        for (size_t i = last + 1 - length; i <= last; ++i)
        {
            const double c = bars[i].close - meanC, h = bars[i].high - meanH;
            cc += c * c / length;
            hh += h * h / length;
            ch += c * h / length;
        }
        const int bar = static_cast<int> (last);
        EXPECT_NEAR (market.line (0).getValue (bar), ch / std::sqrt (cc * hh), 1e-9) << last;
        EXPECT_NEAR (market.line (1).getValue (bar), ch, 1e-9) << last;
        EXPECT_NEAR (market.line (2).getValue (bar), ch / hh, 1e-9) << last;
    }
}

// Over many bars, the steps of a formula are collected and run block by block; over few they aren't. The first bars have the
// same values.
TEST (Values, dontDependOnTheNumberOfBars)
{
    auto bars = makeDays (9000);
    bars[1200].close = 1e7;
    for (int i = 2000; i < 2400; ++i)
        bars[static_cast<size_t> (i)].close = 12.34;     // equal values after a leap
    Market few (std::vector<v1::HisQuote> (bars.begin(), bars.begin() + 4000)), many (bars);
    for (const char* source : {
        "LC:=REF(C,1);VA:=IF(C>LC,V,IF(C<LC,0-V,0));OBV:SUM(VA,0);X:LC;",
        "X:100*(C-REF(C,12))/REF(C,12);Y:REF(C*2+REF(H,3),5);",
        "MID:MA(C,20);UP:MID+2*STD(C,20);DN:MID-2*STD(C,20);W:WMA(C,20);",
        "A:IF(REF(C,9)>C,REF(C,30),5);B:IF(C>10,1,O)/(C-C);D:(C>O)+(C>=O)*(L<H)-(C=O);E:C>O OR REF(C,3)>O;F:C>O AND C<H;",
        "P:=REF(C,1);Q:=P;Q[5]:=3;X:P+Q;Y:Q;Z:P;", "X:STDP(C,250);Y:VAR(C,7);Z:DEVSQ(C,3);", "N:=C;X:MA(N,5)+MA(N,5);N:=O;Y:MA(N,5);" })
    {
        ASSERT_EQ (few.evaluate (source), 0) << source;
        ASSERT_EQ (many.evaluate (source), 0) << source;
        for (size_t line = 0; line < few.results.size(); ++line)
            for (int i = 0; i < 4000; ++i)
            {
                const double expected = few.line (line).getValue (i), value = many.line (line).getValue (i);
                ASSERT_NEAR (value, expected, std::abs (expected) * 1e-9) << source << " line " << line << " bar " << i;
            }
    }
    ASSERT_EQ (many.evaluate ("X:STD(C,20);"), 0);
    EXPECT_EQ (many.line (0).getValue (2100), 0);
    bars[3000].close = std::numeric_limits<double>::infinity();                  // harms its own windows only
    Market damaged (bars);
    ASSERT_EQ (damaged.evaluate ("X:WMA(C,20);Y:STD(C,20);Z:SLOPE(C,20);"), 0);
    ASSERT_EQ (many.evaluate ("X:WMA(C,20);Y:STD(C,20);Z:SLOPE(C,20);"), 0);
    for (size_t line = 0; line < 3; ++line)
        for (const int i : { 2999, 3040, 3100 })
            EXPECT_NEAR (damaged.line (line).getValue (i), many.line (line).getValue (i), 1e-9) << line << " bar " << i;
    ASSERT_EQ (many.evaluate ("X:MA(C,20)-MA(O,20);Y:MA(C,20);"), 0);
    const double meanOpen = [&]
    {
        double sum = 0;
        for (int i = 7981; i <= 8000; ++i)
            sum += bars[static_cast<size_t> (i)].open;
        return sum / 20;
    }();
    EXPECT_NEAR (many.line (0).getValue (8000), many.line (1).getValue (8000) - meanOpen, 1e-9);
}
