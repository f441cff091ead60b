// Keyboard search and what the library remembers between two runs.
#include "library_support.h"

#include <filesystem>
#include <thread>

#include <dvex/market/Listings.h>

#include "constants/FunctionKeys.h"

using namespace library_test;

class LibrarySearch : public LibraryTest
{
protected:
    static std::vector<std::string> search (const std::string& text, int mask = 63, int max = 10)
    {
        int calls = 0;
        std::vector<std::string> codes;
        v1::QZdata_SpiritChange (text, max, [&] (const std::vector<v1::ObjInfo>& found)
        {
            ++calls;
            for (const auto& row : found)
                codes.push_back (row.code);
        }, mask);
        EXPECT_EQ (calls, 1) << text;
        return codes;
    }
};

TEST_F (LibrarySearch, ExactMatchesComeFirst)
{
    struct Case { const char* text; const char* first; };
    for (const auto& c : { Case { "600000", "SH600000" }, { "PFYX", "SH600000" }, { "pfyx", "SH600000" }, { "pfyh", "SH600000" },
                           { "PAYH", "SZ000001" }, { "浦发", "SH600000" }, { "茅台", "SH600519" }, { "sh6000", "SH600000" },
                           { "000001", "SZ000001" } })
    {
        const auto found = search (c.text);
        ASSERT_FALSE (found.empty()) << c.text;
        EXPECT_EQ (found[0], c.first) << c.text;
    }
    EXPECT_EQ (search ("000001")[1], "SH000001") << "the index after the stock";
    const auto banks = search ("银行", 63, 50);
    EXPECT_EQ (banks[0].substr (0, 2), "QZ") << "the sector of that name before its shares";
    EXPECT_TRUE (std::ranges::find (banks, "SH600000") != banks.end());
    v1::ObjInfo share;
    v1::QZdata_GetGoodsinfo (share, search ("*ST")[0], 0);
    EXPECT_EQ (search (share.name.substr (1))[0], share.code) << share.name << " without its *";
    EXPECT_EQ (search ("*" + market::initialsOfText (share.name)), std::vector<std::string> { share.code });
    EXPECT_TRUE (search ("600000\n").empty());
    EXPECT_TRUE (search (" 600000").empty());
    EXPECT_TRUE (search ("").empty());
    EXPECT_EQ (search ("000001", 32), std::vector<std::string> { "SH000001" });
    EXPECT_EQ (search ("60", 1, 3).size(), 3u);
    EXPECT_GT (v1::QZdata_SpiritChange ("60", 3, {}, 1), 1000) << "the number of matches, not of rows";
}

TEST_F (LibrarySearch, FunctionsAndIndicatorsOfTheProgram)
{
    v1::QZdata_updateFunctionKeyInfo ({ "60", "F5", "7" }, { "涨幅排行", "切换", "创业板报价" }, 9001);
    v1::QZdata_updateFormulaInfo ({ "MACD", "ZSL" }, { "MACD", "主升浪" }, 9002);
    EXPECT_EQ (search ("60")[0], "60") << "an exact match";
    EXPECT_EQ (search ("f5"), std::vector<std::string> { "F5" });
    EXPECT_EQ (search ("zfph", 2), std::vector<std::string> { "60" });
    EXPECT_EQ (search ("cyb")[0], "7") << "before the shares that begin like that";
    EXPECT_EQ (search ("zsl", 4), std::vector<std::string> { "主升浪" });
    EXPECT_TRUE (search ("zsl", 2).empty());
    v1::QZdata_updateFormulaInfo ({}, {}, 9002);
    EXPECT_TRUE (search ("macd").empty());

    for (const auto& function : FunctionKeys)
        EXPECT_EQ (market::initialsOfText (function.name).size(), static_cast<size_t> (juce::String (function.name).length()))
            << function.name.utf8();
}

TEST_F (LibrarySearch, RememberedForTheNextStart)
{
    const auto record = [] (const char* code) { v1::ObjInfo info; info.code = code; return info; };
    v1::QZdata_putRecentBrowseInfo ({ record ("SZ000001"), record ("SH600000") });
    v1::QZdata_putMyStockInfo ("../张三", "自选股", { record ("SH600000"), record ("XX123456") });
    v1::QZdata_putMyStockInfo ("../张三", "新建组2", {});
    v1::QZdata_putMyStockInfo (" ", "自选股", {});
    std::filesystem::create_directories ("market/remembered.json.tmp/x");        // as on a full disk, until after the first try
    std::this_thread::sleep_for (milliseconds (1200));
    std::filesystem::remove_all ("market/remembered.json.tmp");
    dvx_fini();
    SetUp();

    std::vector<v1::ObjInfo> list;
    EXPECT_EQ (v1::QZdata_getRecentBrowse (list, 1), 1);
    EXPECT_EQ (list[0].name, "平安银行");
    std::vector<std::string> groups;
    EXPECT_EQ (v1::QZdata_getMyStockGroups ("../张三", groups), 2);
    EXPECT_EQ (groups, (std::vector<std::string> { "自选股", "新建组2" }));
    EXPECT_EQ (v1::QZdata_getMyStockInfoWithName ("../张三", "自选股", 100, list), 2);
    EXPECT_EQ (list[1].code, "XX123456");
    EXPECT_TRUE (list[1].shortCode.empty());
    v1::QZdata_clearMyStockInfo ("../张三");
    EXPECT_EQ (v1::QZdata_getMyStockGroups ("../张三", groups), 0);
    EXPECT_EQ (v1::QZdata_getMyStockGroups (" ", groups), 1);
}
