#include <gtest/gtest.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/PinYinTable.h"
#include "QZ_Common/Text.h"

TEST (Text, AmountsTakeTheUnitOfTheirSize)
{
    struct Case { double value; int decimals; bool keepDecimals; const char* text; };
    const Case cases[] = {
        { 12345678, 2, false, "1234.57万" }, { 123456789, 0, false, "1亿" },    { 9999.6, 2, false, "10000" },  { -25000, 1, false, "-2.5万" },
        { 2.5e12, 0, false, "2.50万亿" },    { -1.23456789e8, 2, false, "-1.23亿" }, { 12.345, 2, true, "12.35" },   { -0.3, 0, false, "0" },
        { -DBL_MAX, 2, false, "--" },        { NAN, 2, false, "--" },             { -9223372036854775808.0, 2, false, "--" },
        { -34050, 2, false, "-3.41万" },
    };
    for (auto& test : cases)
        EXPECT_EQ (formatAmount (test.value, test.decimals, test.keepDecimals).toStdString(), test.text);
}

TEST (Text, QuoteValuesAreRoundedAsTheyAreShown)
{
    EXPECT_EQ (roundQuoteValue (1.25499999), 1.25);
    EXPECT_EQ (roundQuoteValue (-9.996), -10.0);
    for (const double change : { (7.95 - 8.0) / 8.0 * 100, 100 * (7.95 - 8.0) / 8.0, (7.95 / 8.0 - 1) * 100, -0.625 })
        EXPECT_EQ (formatFixed (change, 2), "-0.63");
}

TEST (Text, QueriesSurviveEncoding)
{
    EXPECT_EQ (urlEncode ("自选股 a+b&c=~"_s), "%E8%87%AA%E9%80%89%E8%82%A1+a%2Bb%26c%3D~");
    EXPECT_EQ (urlDecode (urlEncode ("自选股 a+b&c=100%"_s)), "自选股 a+b&c=100%"_s);
    for (auto* text : { "100%", "%4", "%zz", "%00", "%ff" })                 // no escapes, or no text
        EXPECT_EQ (urlDecode (text), text);
    EXPECT_EQ (urlDecode ("%4a%4A"), "JJ");
}

TEST (Text, SearchesAreFreeOfBlanksAndFullWidthLetters)
{
    EXPECT_EQ (toSearchText ("６００　５１９\t\u00a0\u200b"_s), "600519"_s);
    EXPECT_EQ (toSearchText (" gz'mt Ａ万科*"_s), "gzmtA万科*"_s);
}

TEST (Text, PhoneNumbers)
{
    EXPECT_TRUE (isPhoneNumber ("19900000016"));
    for (auto* text : { "", "1990000001", "199000000166", "12900000016", "29900000016", "1990000001a", " 19900000016" })
        EXPECT_FALSE (isPhoneNumber (text)) << text;
}

TEST (Text, GbkLeavesOutWhatItLacks)
{
    EXPECT_EQ (encodeGbk ("浦A"_s), "\xc6\xd6" "A");
    EXPECT_EQ (decodeGbk ("\xc6\xd6" "A\xff" "B"), "浦AB"_s);
    EXPECT_EQ (encodeGbk ("a😀b"_s), "ab");
    EXPECT_EQ (decodeGbk (encodeGbk ("塔恩维克"_s)), "塔恩维克"_s);
}

TEST (Json, NumbersMayBeTextsAndObjectsToo)
{
    const auto json = parseJson (std::string (R"({"a":"12","b":7.9,"c":"true","d":"x","e":9007199254740993,"f":"9007199254740993","g":1e300,
                                                "data":"{\"k\":[1,2]}","list":[{"n":1}]})"));
    EXPECT_EQ (readInt (json, "a"), 12);
    EXPECT_EQ (readInt (json, "b"), 7);
    EXPECT_TRUE (readBool (json, "c"));
    EXPECT_EQ (readInt (json, "d", -1), -1);
    EXPECT_EQ (readInt (json, "missing", 5), 5);
    EXPECT_EQ (readInt64 (json, "e"), 9007199254740993);
    EXPECT_EQ (readInt64 (json, "f"), 9007199254740993);
    EXPECT_EQ (readInt (json, "e"), std::numeric_limits<int>::max());
    EXPECT_EQ (readInt (json, "g", 3), 3);
    EXPECT_EQ (readText (json, "a") + readText (json, "data2") + readText (json, "list"), "12");
    EXPECT_EQ (readElements (readNested (json, "data"), "k").size(), 2);
    EXPECT_EQ (readInt (readElements (json, "list")[0], "n"), 1);
    EXPECT_EQ (readElements (json, "a").size(), 0);
}

TEST (Json, WhatIsNoJsonIsVoid)
{
    for (auto* text : { "", "abc", "{\"a\":", "[1,2", "12" })
        EXPECT_TRUE (parseJson (std::string (text)).isVoid()) << text;
    EXPECT_EQ (readInt ({}, "a", 4), 4);

    const auto brackets = juce::String::repeatedString ("[", 200'000);
    for (auto* start : { "", "['\"',", "[\"\\\"\",", "{\"a\":" })
        EXPECT_TRUE (parseJson (start + brackets).isVoid()) << start << "[[[...";
    EXPECT_EQ (readText (parseJson ("{\"a\":\"\\\"" + brackets + "\"}"), "a"), "\"" + brackets);
}

TEST (Json, EveryLetterOutlivesTheFile)
{
    juce::var kept (new juce::DynamicObject);
    kept.getDynamicObject()->setProperty ("names", juce::Array<juce::var> { "涨🚀𠮷"_s });
    EXPECT_EQ (readTexts (parseJson (juce::JSON::toString (kept))["names"])[0], "涨🚀𠮷"_s);
}

TEST (Json, PushesCarryTheirContentInEitherForm)
{
    const auto object = parsePush (R"({"code":1101,"data":{"success":true,"nodePath":"/a/b","nodeContent":"{\"x\":1}"}})");
    EXPECT_EQ (object.kind, NodePush::changed);
    EXPECT_EQ (object.path, "/a/b");
    EXPECT_EQ (readInt (parseJson (object.content), "x"), 1);

    const auto text = parsePush (R"({"code":"1103","data":"{\"nodePath\":\"/p\",\"nodeContent\":16}"})");
    EXPECT_EQ (text.content, "16");
    for (auto* broken : { "", "{}", R"({"code":200,"data":{}})", R"({"code":1101})" })
        EXPECT_EQ (parsePush (broken).kind, NodePush::none);
}

TEST (Initials, ComeFromTheTable)
{
    const auto file = juce::File::getCurrentWorkingDirectory().getChildFile ("system/PinYin.txt");
    ASSERT_TRUE (file.create().wasOk() && file.replaceWithText ("浦 pu\n发 F\n银  yin\n行 \n"_s));
    EXPECT_EQ (PinYinTable().getInitials ("*ST浦发银行-Ａａ"_s), "*STpFＡ"_s) << "two blanks: none";
    file.deleteFile();
}
