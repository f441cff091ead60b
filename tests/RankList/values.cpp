// What cells say, and the names of lists and columns.
#include "Lists.h"

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/PinYinTable.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "RankList/Blocks.h"
#include "RankList/CellValues.h"
#include "RankList/ColumnTitles.h"

namespace
{
void expectValue (const std::optional<CellValue>& value, const char* text, CellTone tone, const char* key)
{
    ASSERT_TRUE (value.has_value()) << key;
    EXPECT_EQ (value->text, juce::String::fromUTF8 (text)) << key;
    EXPECT_EQ (value->tone, tone) << key;
}
}

TEST (CellValues, QuotesInTheirNumberForms)
{
    v1::Dyna quote;
    quote.last = 10.125;
    quote.previousClose = 10;
    quote.open = 9.9;
    quote.change = 0.125;
    quote.changePercent = 1.25;
    quote.change5Minutes = -0.0123;
    quote.change3Days = 0.0345;
    quote.change5Days = -0.0456;
    quote.turnover = 2.345;
    quote.volumeRatio = 0.85;
    quote.speed = 0.02;
    quote.volume = 999999;
    quote.lastVolume = 1000100;
    quote.amount = 123456789;
    quote.totalValue = 2.5e12;
    quote.circulatingValue = 12345;
    quote.inner = 123460;
    quote.rising = 12;
    quote.orderRatio = -5;

    const struct { const char* key; const char* text; CellTone tone; } cases[] {
        { "ZuiXin", "10.125", CellTone::rise },      { "JinKai", "9.900", CellTone::fall },       { "ZhangDie", "0.125", CellTone::rise },
        { "ZhangFu%", "1.25", CellTone::rise },      { "ZhangFu", "1.25", CellTone::rise },       { "ZhangSu%", "-1.23", CellTone::fall },
        { "ZhangSu", "2.00", CellTone::rise },       { "ZongShou", "9999", CellTone::text },      { "XianShou", "1.00万", CellTone::text },
        { "ZongE", "1.23亿", CellTone::special },    { "ChengJiaoE", "1.23亿", CellTone::text },  { "ZongShiZhi", "2.50万亿", CellTone::text },
        { "LiuTongShiZhi", "1.23万", CellTone::text }, { "NeiPan", "1234", CellTone::text },      { "ZhangJiaShu", "12", CellTone::text },
        { "ZhangFu_3", "3.450", CellTone::rise },    { "ZhangFu_5", "-4.560", CellTone::fall },   { "HuanShouLv", "2.35", CellTone::text },
        { "LiangBi", "0.850", CellTone::text },      { "WeiBi", "-5.00", CellTone::rise } };      // the order ratio takes the colour of the price
    for (const auto& [key, text, tone] : cases)
        expectValue (getQuoteValue (key, quote, 3), text, tone, key);

    EXPECT_FALSE (getQuoteValue ("ZuiXin", {}, 2).has_value()) << "nothing traded yet";
    EXPECT_FALSE (getQuoteValue ("ZhangTing", {}, 2).has_value()) << "an index has no limits";
    expectValue (getQuoteValue ("ZhangDie", {}, 2), "0.00", CellTone::flat, "ZhangDie");
    EXPECT_FALSE (getQuoteValue ("JieduanZiJiLiJingE", quote, 2).has_value());
}

TEST (CellValues, SharesOfMoneyFlowsArePercentages)
{
    quote_data::stFullQuote quote;
    quote.dyna.amount = 1000000;
    quote.dyna.last = 9;
    quote.dyna.previousClose = 10;
    quote.flow.superLarge = { 56000, 44000 };
    quote.flow.small = { 30000, 10000 };

    expectValue (getFundFlowValue ("ChaoDaDanJingEZhanBi%", quote), "12.00", CellTone::fall, "follows the price");
    expectValue (getFundFlowValue ("XiaoDanJingEZhanBi%", quote), "50.00", CellTone::rise, "follows the flow");
    expectValue (getFundFlowValue ("ChaoDaDanZongEZhanBi%", quote), "10.00", CellTone::text, "of the turnover");
    expectValue (getFundFlowValue ("ChaoDaDanLiuChu", quote), "4.40万", CellTone::fall, "out");
    EXPECT_FALSE (getFundFlowValue ("DaDanJingEZhanBi%", quote).has_value()) << "no large order yet";
}

TEST (CellValues, MissingCompanyFiguresStayEmpty)
{
    v1::Financial record;
    record.profitGrowth = -12.345;
    record.incomeGrowth = 8;
    EXPECT_FALSE (getFinancialValue ("MeiGuShouYi", record, 2).has_value());
    expectValue (getFinancialValue ("YingYeLiRunZengZhangLv", record, 2), "-12.35", CellTone::text, "profit growth");
    expectValue (getFinancialValue ("YingYeShouRuZengZhangLv", record, 2), "8.00", CellTone::text, "income growth");
}

TEST (CellValues, ProvidedNumbersInTheFormOfTheirColumn)
{
    const struct { const char* key; const char* given; const char* text; CellTone tone; } cases[] {
        { "net_buy_vol", "123456", "12.35万", CellTone::rise },            { "net_buy_vol", "-5000", "-5000", CellTone::fall },
        { "ccass_holding", "123456", "12.35万", CellTone::text },          { "holding_ratio", "3.456", "3.46", CellTone::text },
        { "lidu5", "0.5", "0.50", CellTone::rise },                        { "lidu5", "0.001", "0.00", CellTone::flat },
        { "YuQiMeiGuShouYi", "1.23456", "1.2346", CellTone::special },     { "YuQiShiYingLv", "12.5", "12.50", CellTone::special },
        { "MarginTradingSellAmtRatio", "-1.5", "-1.50", CellTone::fall },  { "TouZiPingJi", "买入", "买入", CellTone::text } };
    for (const auto& [key, given, text, tone] : cases)
        expectValue (getProvidedValue (key, juce::String::fromUTF8 (given)), text, tone, key);
}

TEST (QuoteFields, ChangeIsRoundedAsItIsShown)
{
    v1::Dyna quote;
    quote.change = 0.12549;
    quote.previousClose = 10;
    EXPECT_EQ (dynaFieldValue (quote, 199), 1.25);
    EXPECT_EQ (dynaFieldValue ({}, 199), 0.0) << "no close yet";
}

using BlockNames = ListTest;

TEST_F (BlockNames, KeysIdsAndCodes)
{
    EXPECT_EQ (blockIdOfListKey ("quanbu"), "qz_1_sec_1");
    EXPECT_EQ (listKeyOfBlockId ("qz_1_sec_1"), "quanbu");
    EXPECT_EQ (blockIdOfListKey ("unknown"), "");
    EXPECT_EQ (toBlockId ("HS_A"), toBlockId ("qz_1_sec_8"));

    std::vector<v1::stBlock> concepts;
    v1::QZdata_GetBlockInfoWithType (v1::eBlockType::conceptBlock, concepts);
    ASSERT_FALSE (concepts.empty());
    EXPECT_EQ (toBlockId (juce::String (concepts[0].code)), juce::String (concepts[0].id));
    EXPECT_EQ (sectorListOfBlock (juce::String (concepts[0].code)), "qz_1_sec_3");
    EXPECT_EQ (sectorListOfBlock ("SH000300"), "");
    EXPECT_EQ (PinYinTable::getInstance()->getInitials (juce::String::fromUTF8 ("*ST重庆 银行-Ａ")), juce::String::fromUTF8 ("*STCQYHＡ"));
}

using Columns = ListTest;

TEST_F (Columns, OrderBelongsToTheUserAndOnlyCountsIfItIsOne)
{
    const auto signIn = [] (const char* name)
    {
        UserRecord user;
        user.userName = name;
        changeUser (user);
    };
    signIn ("first");
    auto& titles = *CQuotationTitleMgr::getInstance();
    const auto original = titles.getTitles (2);
    auto reversed = original;
    std::ranges::reverse (reversed);
    titles.setTitles (2, reversed);

    signIn ("second");
    EXPECT_EQ (titles.getTitles (2), original);
    titles.setTitles (0, titles.getTitles (0));          // must not write the first user's order into the second user's file
    signIn ("first");
    EXPECT_EQ (titles.getTitles (2), reversed);
    EXPECT_EQ (titles.getColumns (2).front().key, reversed.front());

    for (const auto* saved : { R"({"2":["XuHao","DaiMa"]})", R"({"2":"text"})", "[]", R"({"x":[]})" })
    {
        CustomMgr::getInstance()->setValue ("quote_title", juce::JSON::parse (saved));
        signIn ("second");
        signIn ("first");
        EXPECT_EQ (titles.getTitles (2), original) << saved;
    }

    titles.setTitles (2, reversed);
    titles.resetTitles (2);
    EXPECT_EQ (CustomMgr::getInstance()->getValue ("quote_title").getDynamicObject()->getProperties().size(), 0) << "the default is not stored";
    EXPECT_TRUE (titles.getTitles (28).empty());
}
