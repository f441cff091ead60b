#include <gtest/gtest.h>

#include "constants/Blocks.h"
#include "constants/Columns.h"
#include "constants/Formulas.h"
#include "constants/Labels.h"
#include "constants/Pages.h"
#include "constants/Product.h"
#include "constants/Servers.h"

TEST (ConstantText, MeetsTheToolkitsStrings)
{
    juce::String text = ProductDisplayName, other (ProductDisplayName);
    EXPECT_EQ (text, "塔恩维克"_s);
    EXPECT_TRUE (ProductDisplayName == text && other == ProductDisplayName && ProductId == "70" && ProductId == std::string ("70"));
    EXPECT_EQ ("x" + text + ProductId, "x塔恩维克70"_s);
    EXPECT_EQ (juce::String (ProgramVersion), "1.6.6.166");
}

TEST (Columns, AKeyThatOccursTwiceMeansItsFirstRowAndAFieldAllItsRows)
{
    EXPECT_EQ (std::size (QuoteColumnCatalogue), 130u);
    EXPECT_EQ (findQuoteColumn ("ZhangSu%")->fieldId, 200);
    EXPECT_EQ (findQuoteColumn ("ZhangSu%")->width, 60);
    EXPECT_EQ (findQuoteColumn ("zhangsu%"), nullptr);

    std::vector<std::string> keys;
    for (auto& column : QuoteColumnCatalogue)
        if (column.fieldId == 231)
            keys.push_back (column.key.toStdString());
    EXPECT_EQ (keys, (std::vector<std::string> { "DieFu_5_min%", "ZhangFu_5_min%", "ZhangSu%" }));
}

TEST (Columns, OnlyColumnsWithAFieldCanBeSorted)
{
    for (auto& column : QuoteColumnCatalogue)
        EXPECT_FALSE (column.fieldId == 0 && (column.flags & juce::TableHeaderComponent::sortable) != 0) << column.key.utf8();
    for (auto& column : QuoteColumnCatalogue)
        EXPECT_TRUE (column.category != marginColumn || findRow (MarginSortFieldNames, &stMarginSortField::fieldId, column.fieldId))
            << column.key.utf8();
}

TEST (Columns, EveryTableTypeHasColumnsOfTheCatalogue)
{
    EXPECT_EQ (std::size (TableTypeColumnKeys), 34u);
    EXPECT_EQ (findRow (TableTypeColumnKeys, &stTableColumnKeys::tableType, 28), nullptr);
    for (auto& type : TableTypeColumnKeys)
        for (auto& key : type.keys)
            EXPECT_NE (findQuoteColumn (key), nullptr) << type.tableType << " " << key.utf8();

    for (int type : { 0, 26, 27 })
        EXPECT_EQ (findRow (TableTypeColumnKeys, &stTableColumnKeys::tableType, type)->keys.data(), DefaultColumnKeys);
    EXPECT_EQ (std::size (DefaultColumnKeys), 27u);
    EXPECT_EQ (findRow (TableTypeColumnKeys, &stTableColumnKeys::tableType, 5)->keys.size(), 36u);
}

TEST (Pages, EveryPageFileHasATitle)
{
    auto expectTitle = [] (const juce::String& page)
    {
        const auto* title = findRow (PageFileTitles, &stPageFileTitle::page, page);
        EXPECT_TRUE (title != nullptr && title->title.isNotEmpty()) << page;
    };
    for (auto& entry : NavigationPageTable)
        if (entry.page.isNotEmpty())
            expectTitle (entry.page);

    const juce::File pages (juce::String (DATA_FOLDER) + "/Page");
    for (auto& file : pages.findChildFiles (juce::File::findFiles, false, "*.json"))
        expectTitle (file.getFileName());

    // Pages that the build writes from a table.
    juce::StringArray lines;
    pages.getChildFile ("web_pages.tsv").readLines (lines);
    for (auto& line : lines)
        if (line.isNotEmpty() && ! line.startsWithChar ('#'))
            expectTitle (line.upToFirstOccurrenceOf ("\t", false, false) + ".json");
}

TEST (Pages, NavigationHasSevenGroups)
{
    std::string groups;
    for (auto& entry : NavigationPageTable)
        if (entry.group)
            groups += entry.title.toStdString() + " ";
    EXPECT_EQ (groups, "首页 自选股 成长 看势 观点 打榜 选股 ");
    EXPECT_EQ (std::size (NavigationPageTable), 61u);
}

TEST (Functions, EveryCodeOfTheTablesHasAName)
{
    const auto names = juce::JSON::parse (juce::File (juce::String (DATA_FOLDER) + "/system/functions.json"));
    ASSERT_TRUE (names.isArray());
    auto expectName = [&] (ConstantText code)
    {
        const bool found = std::any_of (names.getArray()->begin(), names.getArray()->end(),
                                        [&] (auto& entry) { return code == entry["code"].toString(); });
        EXPECT_TRUE (found || code == "0") << code.utf8();
    };
    for (auto& entry : NavigationPageTable)
        expectName (entry.id);
    for (auto& indicator : SpecialIndicators)
        expectName (indicator.id);
}

TEST (Servers, AddressesAreMadeOfTheConfiguredHosts)
{
    // Hosts are read once, so this test writes them before anything asks.
    const auto file = juce::File::getCurrentWorkingDirectory().getChildFile ("system/servers.ini");
    file.create();
    file.replaceWithText ("[other]\nweb=wrong\n"
                          "[hosts]\naccount = account.example \nweb=web.example\nlive=a b\nhome=home.example\nchat=\n"
                          "analytics=events.example\n"
                          "[analytics]\ntoken=3b8e0c6a9d2f7145\n");

    EXPECT_EQ (AccountApiBaseUrl.toString(), "https://account.example");
    EXPECT_EQ (WebPageBaseUrlHttp.toString(), "http://web.example");
    EXPECT_EQ (HomeSiteUrl.toString(), "https://home.example/");
    EXPECT_EQ (getAnalyticsUrl(), "http://events.example/sa?project=tewkzs&token=3b8e0c6a9d2f7145");
    EXPECT_EQ (LiveVideoPageUrl.toString(), "") << "a value that is no host name is no host";
    EXPECT_EQ (F10PageUrl.toString(), "") << "no address is made up for a missing host";
    EXPECT_TRUE (isConfiguredHost ("WEB.example"));
    EXPECT_FALSE (isConfiguredHost ("evil.example") || isConfiguredHost (""));

    EXPECT_EQ (findRow (RequestEndpoints, &ServerEndpoint::id, 10012), nullptr);
    for (auto& endpoint : RequestEndpoints)
        EXPECT_TRUE (endpoint.base.scheme == "https://" && endpoint.port == 443) << endpoint.id;
}

TEST (Labels, AreFoundByTheirNumbers)
{
    EXPECT_TRUE (WeekdayNames[0] == "星期日" && WeekdayChars[6] == "六" && KlinePeriodNames[4] == "小时线" && PriceFormats[2] == "%.2f");
    EXPECT_TRUE (findRow (SearchCategories, &stSearchCategory::kind, 9900)->caption == "板块");
    EXPECT_EQ (findRow (SearchCategories, &stSearchCategory::kind, 2), nullptr);
    EXPECT_TRUE (findRow (FormulaTypeNames, &stFormulaType::type, 20)->name == "秋泽指标");
    EXPECT_TRUE (findRow (MarketListBlockCodes, &stMarketList::blockId, "qz_1_sec_101")->key == "SZ_KC");
    EXPECT_EQ (findRow (MarketListBlockCodes, &stMarketList::key, "hs_a"), nullptr);
}
