// What is listed, and which blocks it belongs to.
#include "market_support.h"

#include <algorithm>
#include <map>
#include <set>

using namespace market;
using namespace market_test;

class MarketLists : public ::testing::Test
{
protected:
    std::set<std::string> members (const char* id) const
    {
        const auto* block = exchange.findBlock (id);
        EXPECT_NE (block, nullptr) << id;
        return block == nullptr ? std::set<std::string>() : std::set<std::string> (block->members.begin(), block->members.end());
    }
    Exchange exchange { settingsAt ("2024-05-10 10:30:00") };
};

TEST_F (MarketLists, ListsAreMadeOfEachOther)
{
    const auto all = members ("qz_1_sec_8");
    EXPECT_NEAR (static_cast<double> (all.size()), 5000, 400);
    const auto join = [&] (std::initializer_list<const char*> ids)
    {
        std::set<std::string> sum;
        size_t count = 0;
        for (const auto* id : ids)
        {
            const auto part = members (id);
            count += part.size();
            sum.insert (part.begin(), part.end());
        }
        EXPECT_EQ (sum.size(), count);   // no overlap
        return sum;
    };
    EXPECT_EQ (join ({ "SHind365", "SZI00051" }), all);
    EXPECT_EQ (join ({ "qz_1_sec_3", "qz_1_sec_4", "qz_1_sec_5" }), members ("qz_1_sec_1"));
    EXPECT_EQ (join ({ "QZ885520", "QZ885694" }), members ("qz_1_sec_10"));
    EXPECT_EQ (members ("qz_1_sec_4").size(), 31u);
    EXPECT_NEAR (static_cast<double> (members ("qz_1_sec_5").size()), 80, 8);
    EXPECT_NEAR (static_cast<double> (members ("qz_1_sec_3").size()), 250, 20);

    const auto shanghai = members ("SHind365"), shenzhen = members ("SZI00051");
    for (const auto& code : members ("qz_1_sec_101"))
        EXPECT_TRUE (shanghai.contains (code) && exchange.find (code)->isSciTechInno() && exchange.find (code)->limit == 0.20);
    for (const auto& code : members ("SZI00052"))
        EXPECT_TRUE (shenzhen.contains (code) && code.starts_with ("SZ002"));
    for (const auto& code : members ("SZI00131"))
        EXPECT_TRUE (shenzhen.contains (code) && code.starts_with ("SZ30") && exchange.find (code)->limit == 0.20);
    for (const auto* id : { "SHind366", "SZI00132" })
        for (const auto& code : members (id))
            EXPECT_EQ (exchange.find (code)->type, 10);
    EXPECT_EQ (members ("SH000300").size(), 300u);
    EXPECT_EQ (exchange.findBlock ("sh000300"), exchange.findBlock ("SH000300"));
    EXPECT_EQ (exchange.findBlock ("SH600000"), nullptr);
    for (const auto* id : { "qz_1_sec_1", "qz_1_sec_2", "qz_1_sec_6", "qz_1_sec_7", "qz_1_sec_8", "qz_1_sec_10", "SHind366" })
        for (const auto& code : members (id))
            EXPECT_NE (exchange.find (code), nullptr);
}

TEST_F (MarketLists, SharesAndSectorsKnowEachOther)
{
    std::map<std::string, std::set<std::string>> sectors;
    std::set<char> letters;
    for (const auto type : { v1::eBlockType::industry, v1::eBlockType::conceptBlock, v1::eBlockType::region })
    {
        std::string_view before;
        for (const auto* block : exchange.sectorsOfType (type))
        {
            EXPECT_FALSE (block->members.empty()) << block->name;
            EXPECT_EQ (block->id, block->code);
            for (const auto& code : block->members)
                sectors[code].insert (block->code);
            const auto initials = exchange.initialsOf (block->code);
            ASSERT_FALSE (initials.empty());
            EXPECT_LE (before, initials);
            before = initials;
            letters.insert (initials[0]);
        }
    }
    EXPECT_GE (letters.size(), 15u);
    EXPECT_TRUE (exchange.sectorsOfType (static_cast<v1::eBlockType> (0)).empty());

    for (const auto& code : exchange.findBlock ("qz_1_sec_8")->members)
    {
        std::map<int, int> kinds;
        std::set<std::string> own;
        for (const auto* block : exchange.sectorsOf (code))
        {
            ++kinds[block->kind];
            own.insert (block->code);
        }
        EXPECT_EQ (own, sectors[code]) << code;
        EXPECT_EQ (kinds[4], 1) << code;
        EXPECT_EQ (kinds[3], 1) << code;
        EXPECT_TRUE (kinds[2] >= 1 && kinds[2] <= 8) << code << " " << kinds[2];
    }
}

TEST_F (MarketLists, NamesAndKinds)
{
    std::set<std::string> names;
    for (const auto& info : exchange.securities())
    {
        EXPECT_EQ (info.shortCode, info.code.substr (2));
        EXPECT_FALSE (exchange.initialsOf (info.code).empty()) << info.name;
        if (info.type == 9)
        {
            EXPECT_TRUE (names.insert (info.name).second) << info.name;
        }
    }
    const std::pair<const char*, const char*> known[] = {
        { "SH600000", "浦发银行" }, { "SZ000001", "平安银行" }, { "SZ000002", "万科A" },    { "SH600519", "贵州茅台" }, { "SH000001", "上证指数" },
        { "SH000016", "上证50" },   { "SH000300", "沪深300" },  { "SH000688", "科创50" },   { "SZ399001", "深证成指" }, { "SZ399005", "中小板指" },
        { "SZ399006", "创业板指" }, { "SZ399106", "深证综指" }
    };
    for (const auto& [code, name] : known)
        EXPECT_EQ (exchange.find (code)->name, name);
    EXPECT_EQ (exchange.initialsOf ("SH600000"), "PFYX");
    EXPECT_EQ (exchange.initialsOf ("SZ000002"), "WKA");
    EXPECT_TRUE (exchange.find ("SH600950")->name.starts_with ("ST"));
    EXPECT_EQ (exchange.find ("SH600950")->limit, 0.05);
    EXPECT_EQ (exchange.find ("SH900950")->decimals, 3);
    EXPECT_EQ (exchange.find ("SZ200950")->decimals, 2);
    EXPECT_EQ (exchange.find ("SH600000")->connect, 3);
    EXPECT_EQ (exchange.find ("SZ000950")->connect, 0);
    EXPECT_EQ (exchange.find ("SZ123456"), nullptr);

    // Neighbours come from lists that are sorted by code.
    for (const auto* code : { "SH000001", "QZ881101", "QZ882001", "QZ885301", "SH600000", "SZ000001" })
    {
        const auto& list = exchange.codesOfSameKind (code);
        EXPECT_TRUE (std::is_sorted (list.begin(), list.end()));
        EXPECT_TRUE (std::binary_search (list.begin(), list.end(), code)) << code;
    }
}
