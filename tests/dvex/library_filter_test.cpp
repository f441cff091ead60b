// Shares by conditions, against the same figures read one by one.
#include "library_support.h"

using namespace library_test;

class LibraryFilter : public LibraryTest
{
protected:
    struct Result { std::string id; std::vector<std::string> codes; Status status; };

    static Result run (const std::string& text, std::vector<std::string> blocks = { "qz_1_sec_8" }, std::vector<std::string> stocks = {},
                       std::map<int, std::function<bool (double)>> predicates = {}, bool all = true)
    {
        const Received<Result> received;
        filter::QZdata_f10Filter ("run", std::move (blocks), { text, std::move (predicates), all }, std::move (stocks),
            [received] (const std::string& id, const std::vector<std::string>& codes, Status status)
            {
                received.add ({ id, codes, status });
            });
        return received.waitFor (1) ? received.items()[0] : Result { "no answer", {}, Status::failed };
    }

    // What the library should find.
    static std::vector<std::string> choose (const std::function<bool (const v1::Financial&)>& accept)
    {
        v1::stBlock all;
        v1::QZdata_GetBlockInfo ("qz_1_sec_8", all);
        std::vector<std::string> codes;
        for (const auto& record : v1::QZdata_getFin (all.members))
            if (accept (*record))
                codes.push_back (record->code);
        std::sort (codes.begin(), codes.end());
        return codes;
    }
};

TEST_F (LibraryFilter, JoinsTermsAsTheyAreRead)
{
    const auto both = run ("ROE>3 and GrossMargin>30"), any = run ("ROE>3 or GrossMargin>30");
    EXPECT_EQ (both.id, "run");
    EXPECT_EQ (both.codes, choose ([] (const v1::Financial& f) { return f.roe > 3 && f.grossMargin > 30; }));
    EXPECT_EQ (any.codes, choose ([] (const v1::Financial& f) { return f.roe > 3 || f.grossMargin > 30; }));
    EXPECT_EQ (run ("EPS>0.5 and EPS<0.6 or ROE>8").codes,
               choose ([] (const v1::Financial& f) { return (f.basicEps > 0.5 && f.basicEps < 0.6) || f.roe > 8; }));
    EXPECT_EQ (run ("ROE>3 and  and GrossMargin>30").codes, both.codes) << "an empty term is none";
    EXPECT_TRUE (run ("ROE>3 and Unknown>1").codes.empty());
    EXPECT_EQ (run ("ROE>3 or ROE>x").codes, run ("ROE>3").codes);
    EXPECT_FALSE (both.codes.empty());
}

TEST_F (LibraryFilter, MissingFiguresFulfilNothing)
{
    const auto cheap = run ("IncomeRatio<30", {}, { "SZ002950", "SH600000", "SH000001", "XX1" }).codes;
    EXPECT_EQ (cheap, std::vector<std::string> { "SH600000" });
    EXPECT_EQ (run ("", { "nothing" }, { "SZ002950", "SH600000", "SH600000" }).codes,
               (std::vector<std::string> { "SH600000", "SZ002950" })) << "no condition, each once";
}

TEST_F (LibraryFilter, PredicatesTestQuotes)
{
    const std::vector<std::string> stocks { "SH600000", "SH600519" };
    const auto expensive = [] (double price) { return price > 500; };
    EXPECT_EQ (run ("", {}, stocks, { { 0, expensive } }).codes, std::vector<std::string> { "SH600519" });
    EXPECT_TRUE (run ("NewPrice<100", {}, stocks, { { 0, expensive } }).codes.empty());
    EXPECT_EQ (run ("NewPrice<100", {}, stocks, { { 0, expensive } }, false).codes, stocks);

    control ("next filter::QZdata_f10Filter fail");
    EXPECT_EQ (run ("").status, Status::failed);
}
