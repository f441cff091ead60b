#include "formula/Compressor.h"
#include "formula/FunctionTable.h"
#include "formula/Signatures.h"

#include "Market.h"

namespace {

std::string toHex (std::string_view bytes)
{
    return juce::String::toHexString (bytes.data(), static_cast<int> (bytes.size()), 0).toStdString();
}

std::string getBytes (const std::vector<Instruction>& instructions)
{
    return { reinterpret_cast<const char*> (instructions.data()), instructions.size() * sizeof (Instruction) };
}

}

TEST (Compiler, makesTheStoredForm)
{
    Market market;
    const auto formula = market.compile ("TEST", "MA1:MA(CLOSE,5);");
    EXPECT_EQ (toHex (getBytes (formula->instructions)), "0500000000000000410000000000a04017000000000000004400000000000000");
    EXPECT_EQ (toHex (lzhufCompress (getBytes (formula->instructions))), "20000000c8e323c01cd8e029673347200fe85e81c0");
    EXPECT_EQ (market.compile ("TEST", "MA1:MA(收盘价,5);")->instructions, formula->instructions);

    // Parameters come first, wherever INPUT stands.
    const auto late = market.compile ("TEST", "X:=CLOSE;INPUT:N(3),M(4);Y:X*N;");
    ASSERT_EQ (late->instructions.size(), 6u);
    EXPECT_EQ (late->instructions[1].index(), 2);
    EXPECT_EQ (late->variableSlots, (std::vector<int32_t> { 0x10000, 0 }));
    EXPECT_EQ (late->instructions[3], Instruction::withVariable (opLoadParameter, 0, false, false));
}

TEST (Compiler, findsTheFirstError)
{
    struct Case { const char* source; int code; int type = 0; };
    const std::string longName (15, 'X'), tooLongName (16, 'X');
    const std::string deep = "X:" + std::string (150, '(') + "1" + std::string (150, ')') + ";";
    const std::string tooDeep = "X:" + std::string (250, '(') + "1" + std::string (250, ')') + ";";
    std::string parameters = "INPUT:P0(1)";
    for (int i = 1; i < 17; ++i)
        parameters += ",P" + std::to_string (i) + "(1)";
    std::string loops = "X:=0;", large = "X:1";
    for (int i = 0; i < 31; ++i)
        loops += "WHILE X<1 DO ";
    for (int i = 0; i < 33000; ++i)
        large += "+1";
    const std::string longText = "X:=C;Y:STRLEN('" + std::string (1001, 'a') + "');";

    const Case cases[] {
        { "X:=C>O;", 2 }, { "A:1;A:2;", 23 }, { "c:=close;", 19 }, { "X:VAR1;", 22 }, { "X:IF(C>O,1,'A');", 15 },
        { "WHILE C>O DO X:=1;", 3 }, { "A:C>O;B:C<O;", 34, 1 }, { "X:C>O;", 38, 2 }, { "ENTERLONG:CROSS(C,MA(C,5));", 0, 2 },
        { "A:=1;A:=2;B:A;", 0 }, { "A:1", 4 }, { "A:1 B:2;", 4 }, { "A:(1;", 6 }, { "A:MA(C;", 17 }, { "A:MA(C,5;", 6 }, { "A:MA C;", 17 },
        { "A:1.;", 16 }, { "A:.5;", 16 }, { "A:1+'x';", 15 }, { "A:'x';", 42 }, { "A:=1;B:A[1];", 49 }, { "A:=C;B:A[1];", 0 },
        { "INPUT:N(5,6,9);A:N;", 31 }, { "INPUT:N(5,1,9,0.00001);A:N;", 32 }, { "INPUT:N(5,1,9,1,1);A:N;", 46 }, { "A:\"NOBODY.X\";", 29 },
        { "A:\"TEST.A\";", 51 }, { "A:\"MA.MA1#DECADE\";", 27 }, { "A:\"MA.MA1#WEEK;", 8 }, { "A:\"MA;", 3 },
        { "A:\"SH600000$COLOUR\";", 39 }, { "A:\"LIB@\";", 35 },
        { "DRAWICON(C>O,L,1);", 41, 1 }, { "A:C>O>L;", 4 }, { "BREAK;", 3 }, { "BEGIN A:1;", 3 }, { "BEGIN A:1; END;", 0 },
        { "IF C>O THEN A:1;", 17 }, { "A:!1;", 3 }, { "A:SORT(1,1,2,0);", 50 }, { "VARIABLE:A[3]=0;A[1]:=C;B:1;", 48 },
        { "VARIABLE:A[70000]=0;B:1;", 3 }, { "A:C{ this is no comment };", 4 }, { "A:C; // http://x\nB:O;", 0 }, { "A:=STRLEN('http://x');B:A;", 0 },
        { "\ufeffA:=C>O;\n\u00a0\u00a0B:=A\u3000AND\u3000A;\u200b\nD:B;", 0 },
        { "STICK;", 3 }, { "A:DATA2.CLOSE;", 0 }, { "A:DATA2.NAME;", 3 }, { "中间变量名七字:1;", 0 }, { "中间变量名八个字:1;", 20 },
        { deep.c_str(), 0 }, { tooDeep.c_str(), 3 }, { parameters.append (";A:1;").c_str(), 11 }, { loops.append ("X:=1;").c_str(), 3 },
        { large.append (";").c_str(), 40 }, { longText.c_str(), 40 },
    };
    Market market;
    market.add ("MA", "MA1:MA(C,5);");
    for (const auto& test : cases)
    {
        market.compile ("TEST", test.source, test.type);
        EXPECT_EQ (market.error.code, test.code) << std::string (test.source).substr (0, 100);
    }
    auto lines = std::dynamic_pointer_cast<CIndicator> (market.compile ("TEST", "REFLINE:20,-80;A:1;"));
    EXPECT_EQ (lines->refLineValues, (std::vector<float> { 20, -80 }));
    lines->setSource ("A:1;");
    lines->checkSource (&market.store);
    EXPECT_TRUE (lines->refLineValues.empty());
    for (const auto& [name, code] : { std::pair (longName, 0), std::pair (tooLongName, 20) })
    {
        market.compile ("TEST", name + ":1;");
        EXPECT_EQ (market.error.code, code);
    }

    market.compile ("TEST", "A:1;\n\tB:=2;\n  C1:D1;");
    EXPECT_EQ (market.error.line, 2);
    EXPECT_EQ (market.error.column, 5);
}

TEST (Compiler, describesOutputs)
{
    Market market;
    const auto formula = market.compile ("TEST", "VOL,STICK,COLORRED,LINETHICK2;A:C,COLORFF66CC,SHIFT3;"
                                                 "B:O COLOR LINETHICK0;DRAWICON(C>O,L,1),ALIGN3;");
    ASSERT_EQ (market.error.code, 0);
    ASSERT_EQ (formula->outputs.size(), 4u);
    const auto& volume = formula->outputs[0];
    EXPECT_EQ (volume.name, "");
    EXPECT_EQ (volume.style, 2);
    EXPECT_EQ (volume.colour, 0xff0000);
    EXPECT_EQ (volume.thickness, 2.0f);
    EXPECT_EQ (formula->outputs[1].colour, 0xff66cc);
    EXPECT_EQ (formula->outputs[1].shift, 3);
    EXPECT_EQ (formula->outputs[2].colour, 0x000001);
    EXPECT_LT (formula->outputs[2].thickness, 0.0f);
    EXPECT_EQ (formula->outputs[3].style, -3);
    EXPECT_EQ (formula->usageFlags, CFormula::usesVolume);

    struct LineStyle { const char *name, *chineseName; };
    int style = 2;
    for (const auto& [name, chineseName] : { LineStyle { "STICK", "棒状线" }, { "COLORSTICK", "彩色棒状线" },
                                             { "VOLSTICK", "成交量柱状线" }, { "LINESTICK", "棒状指标线" },
                                             { "CROSSDOT", "叉状线或x状线" }, { "CIRCLEDOT", "小圆圈线" }, { "POINTDOT", "点状线" },
                                             { "LINEDASH", "长虚线" }, { "LINEDOT", "短虚线" }, { "LINEDASHDOT", "长短虚线" } })
    {
        for (const auto* word : { name, chineseName })
        {
            const auto styled = market.compile ("TEST", std::string ("收盘价,") + word + ";");
            ASSERT_EQ (styled->outputs.size(), 1u) << word;
            EXPECT_EQ (styled->outputs[0].style, style) << word;
        }
        ++style;
    }
}

TEST (Compiler, keepsTheUsersParameterValues)
{
    Market market;
    auto formula = market.compile ("TEST", "INPUT:N(5,2,300),P(-2);A:MA(C,N);");
    ASSERT_EQ (formula->params.size(), 2u);
    EXPECT_EQ (formula->params[0].maximum, 300.0f);
    EXPECT_EQ (formula->params[1].minimum, -2.0f);
    formula->params[0].userValue = 9;
    EXPECT_EQ (formula->checkSource (&market.store).code, 0);
    EXPECT_EQ (formula->params.size(), 2u);
    EXPECT_EQ (formula->params[0].getValue(), 9.0f);
}

TEST (FunctionTable, knowsEveryNameOnce)
{
    std::set<std::string_view> names;
    std::set<int> ids;
    size_t count = 0;
    for (const auto& function : getFormulaFunctions())
    {
        ++count;
        EXPECT_FALSE (function.help.empty()) << function.name;
        if (function.id == FormulaFunction::documentationOnly)
        {
            EXPECT_NE (findFunction (function.name), &function);
            continue;
        }
        EXPECT_TRUE (ids.insert (function.id).second) << function.name;
        EXPECT_EQ (findFunction (function.id), &function);
        for (const auto name : { function.name, function.alias, function.chineseName })
            if (! name.empty())
            {
                EXPECT_TRUE (names.insert (name).second) << name;
                EXPECT_EQ (findFunction (name), &function) << name;
            }
        EXPECT_EQ (getArgumentTypes (function.id).size(), static_cast<size_t> (function.argumentCount)) << function.name;
    }
    EXPECT_EQ (count, 299u);
    EXPECT_EQ (findFunction ("EXIST")->name, "ANY");
    EXPECT_EQ (findFunction ("COLORRED"), nullptr);
}

TEST (Compressor, givesBackWhatItGot)
{
    juce::Random random (7);
    for (const int size : { 0, 1, 59, 60, 61, 1000, 70000, 512000 })
        for (const int symbols : { 1, 3, 256 })
        {
            std::string source;
            for (int i = 0; i < size; ++i)
                source += static_cast<char> (random.nextInt (symbols));
            EXPECT_TRUE (lzhufExpand (lzhufCompress (source)) == source) << size << " " << symbols;
        }
    EXPECT_LT (lzhufCompress (std::string (1000, ' ')).size(), 50u);
    EXPECT_EQ (lzhufExpand (std::string ("\xff\xff\xff\x7f", 4)).size(), maxStoredBytes);
    EXPECT_EQ (lzhufExpand ({}), "");
}
