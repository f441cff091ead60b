// The list under every table: what is subscribed, and in which order the rows stand.
#include "Lists.h"

#include "RankList/ColumnTitles.h"
#include "constants/Blocks.h"

namespace
{
struct Recorder : ns_quote::CQuotationData::Listener
{
    explicit Recorder (ns_quote::CQuotationData& list) : data (list) { data.listener = this; }
    ~Recorder() override { data.listener = nullptr; }

    void listChanged() override
    {
        ++changes;
        firstCodes.add (data.getRow (0) != nullptr ? juce::String (data.getRow (0)->code) : juce::String());
    }

    void failedOrRecovered() override { failures += data.hasFailed(); }

    ns_quote::CQuotationData& data;
    int changes = 0, failures = 0;
    juce::StringArray firstCodes;
};

std::vector<std::string> codesOf (const std::vector<v1::Minimal>& rows)
{
    std::vector<std::string> codes;
    for (const auto& row : rows)
        codes.push_back (row.code);
    return codes;
}
}

class QuotationData : public ListTest
{
protected:
    std::shared_ptr<ns_quote::CQuotationData> data = std::make_shared<ns_quote::CQuotationData>();
};

TEST_F (QuotationData, OnlyRowsOnShowAreSubscribed)
{
    data->request ({ .blockId = AllSharesBlock.toStdString() });
    data->setRange (0, 32);
    ASSERT_TRUE (waitUntil ([&] { return data->getRow (0) != nullptr; }));
    EXPECT_GT (data->getNumRows(), 4000);
    EXPECT_EQ (countQuotes(), 32);
    EXPECT_EQ (countOrders(), 1);

    data->setRange (5, 32);
    EXPECT_EQ (countQuotes(), 32);
    data->setActive (false);
    EXPECT_EQ (countQuotes() + countOrders(), 0);
    data->setActive (true);
    EXPECT_EQ (countQuotes(), 32);
    data = nullptr;
    EXPECT_EQ (countQuotes() + countOrders(), 0);
}

TEST_F (QuotationData, OrderAgreesWithTheQuotes)
{
    data->request ({ .blockId = AllSharesBlock.toStdString(), .sortField = 43, .count = 10 });
    ASSERT_TRUE (waitUntil ([&]
    {
        const auto rows = data->getVisibleRows();
        return rows.size() == 10
            && std::ranges::all_of (rows, [&] (const auto& row) { return data->findQuote (row.code) != nullptr; });
    }));
    EXPECT_EQ (data->getNumRows(), 10);
    EXPECT_GT (data->getQuote (data->getRow (0)->code)->amount, data->getQuote (data->getRow (9)->code)->amount);
}

// The answers to the first requests come last.
TEST_F (QuotationData, LateAnswersOfFormerRequestsAreDropped)
{
    library_test::control ("next IBlockSort::addCallback delay=300 times=3");
    Recorder recorder (*data);
    for (const auto* block : { "SHind365", "SZI00051", "SZI00131", "SHind366" })
        data->request ({ .blockId = block });
    runMessageLoop (500);

    EXPECT_EQ (recorder.changes, 1);
    ASSERT_NE (data->getRow (0), nullptr);
    EXPECT_TRUE (juce::String (data->getRow (0)->code).startsWith ("SH9"));
}

TEST_F (QuotationData, GivenListsAreSortedOnceAllQuotesAreHere)
{
    // Suspended and unknown codes have no value: last in both directions.
    const std::vector<std::string> codes { "SH600951", "SH600519", "SH000000", "SZ000001", "SZ000002" };
    data->setRange (0, 2);
    for (const bool descending : { true, false })
    {
        data->setStockListSorted (codes, 33, descending);
        EXPECT_TRUE (waitUntil ([&] { return countQuotes() == 2; })) << "only those on show stay subscribed";
        const auto sorted = codesOf (data->getAllRows());
        EXPECT_EQ (sorted[descending ? 0 : 2], "SH600519");
        EXPECT_EQ (sorted[3], "SH000000");
        EXPECT_EQ (sorted[4], "SH600951");
    }

    data->setStockListSorted (codes, 261, false);        // a suspended share has its market value all the same
    EXPECT_TRUE (waitUntil ([&] { return countQuotes() == 2; }));
    EXPECT_EQ (codesOf (data->getAllRows()).front(), "SH600951");

    data->sortRows (-2, false);                          // by code, without the market's two letters
    EXPECT_EQ (codesOf (data->getAllRows()), (std::vector<std::string> { "SH000000", "SZ000001", "SZ000002", "SH600519", "SH600951" }));
    data->setStockListSorted ({ "SH600000", "SH600519", "SZ000001" }, -3, false);
    EXPECT_EQ (codesOf (data->getAllRows()), (std::vector<std::string> { "SH600519", "SZ000001", "SH600000" })) << "GZMT, PAYH, PFYH";

    for (int list = 0; list < 2; ++list)
    {
        data->reset();
        data->setStockList ({ "SH600951" });
        EXPECT_TRUE (waitUntil ([&] { return data->findQuote ("SH600951") != nullptr; })) << "no trade would bring its quote to the second list";
    }
}

TEST_F (QuotationData, RowsAreRemovedWhileScrolled)
{
    std::vector<std::string> codes;
    v1::stBlock block;
    v1::QZdata_GetBlockInfo ("SH000016", block);
    data->setRange (20, 10);
    data->setStockList (block.members);
    const auto removed = data->getRow (25)->code, next = data->getRow (26)->code;
    data->removeRow (removed);

    EXPECT_EQ (data->getNumRows(), static_cast<int> (block.members.size()) - 1);
    EXPECT_EQ (data->getRow (25)->code, next);
    EXPECT_EQ (data->rowOfCode (next), 25);
    EXPECT_EQ (data->rowOfCode (removed), -1);
    EXPECT_EQ (countQuotes(), 10);
}

TEST_F (QuotationData, CompanyFiguresAreSortedHereForAllRows)
{
    v1::stBlock all;
    ASSERT_TRUE (v1::QZdata_GetBlockInfo (AllSharesBlock.toStdString(), all));
    const std::vector<std::string> codes (all.members.begin(), all.members.begin() + 60);
    data->columnCategories = columnCategoryOfKey ("JingLiRunLv");
    data->setRange (0, 5);
    for (const bool descending : { true, false })
    {
        data->setStockListSorted (codes, fieldOfColumn ("JingLiRunLv"), descending);
        std::vector<double> values;
        for (const auto& row : data->getAllRows())
            if (const auto record = data->getFinancial (row.code); record != nullptr && ! std::isnan (record->jlr()))
                values.push_back (descending ? -record->jlr() : record->jlr());
        EXPECT_GT (values.size(), 50u);
        EXPECT_TRUE (std::ranges::is_sorted (values));
        EXPECT_EQ (countQuotes(), 5);
    }
}

TEST_F (QuotationData, AnOrderThatCannotBeHadIsSaidUntilItComes)
{
    library_test::control ("next IBlockSort::addCallback fail times=2");
    Recorder recorder (*data);
    data->request ({ .blockId = "SHind365" });
    EXPECT_FALSE (data->hasFailed());
    ASSERT_TRUE (waitUntil ([&] { return recorder.failures == 1; }));
    EXPECT_TRUE (data->hasFailed());
    ASSERT_TRUE (waitUntil ([&] { return recorder.changes == 1; }));
    EXPECT_FALSE (data->hasFailed());
    EXPECT_EQ (recorder.failures, 1) << "told once";
}

TEST_F (QuotationData, CompanyFiguresAreNewerAfterAReload)
{
    const std::string code = "SH600000";
    data->columnCategories = columnCategoryOfKey ("JingLiRunLv");
    data->setRange (0, 1);
    data->setStockList ({ code });
    const auto former = data->getFinancial (code)->basicEps;
    library_test::control ("clock 2024-09-02 10:30:00");
    data->reload();
    EXPECT_NE (data->getFinancial (code)->basicEps, former);
}
