// What the library knows of a security beside its bars: everything must fit them and each other.
#include <dvex/hisdyna.h>

#include "library_support.h"
#include "market_support.h"

using namespace library_test;

class LibrarySeries : public LibraryTest
{
protected:
    template <typename Ask> static std::vector<juce::var> ask (Ask call, const char* list = "data")
    {
        return rowsOf (parsed (answerOf (call).text)[list]);
    }
};

TEST_F (LibrarySeries, RatiosFollowThePrices)
{
    const auto ratios = ask ([] (JsonCallback callback) { dvex::QZdata_getPE ("SH600000", 800, callback); });
    ASSERT_EQ (ratios.size(), 800u);
    EXPECT_EQ (ratios[0]["tdDate"].toString(), "2024-05-09") << "the last finished day comes first";

    const Received<norvek::GluedQuote> quotes;
    const auto quote = IFullQuoteStock::get ("SH600000");
    const auto key = quote->addCallback ([quotes] (const norvek::GluedQuote& message, Status) { quotes.add (message); });
    ASSERT_TRUE (quotes.waitFor (1));
    quote->removeCallback (key);
    const auto dyna = IFullQuoteStock::to_dyna (quotes.items()[0]);
    EXPECT_NEAR ((double) ratios[0]["ttmpe"] * dyna.last / dyna.previousClose, dyna.pe, 1e-6) << "today's quote goes on from there";

    const auto industry = dvex::QZdata_getIndustryBlockWithObj ("SH600000");
    v1::ObjInfo block;
    ASSERT_TRUE (v1::QZdata_GetGoodsinfo (block, industry.code, 0));
    const auto medians = ask ([&] (JsonCallback callback) { dvex::QZdata_getMedianPE (block.shortCode, 10, callback); });
    ASSERT_EQ (medians.size(), 10u);
    EXPECT_GT ((double) medians[0]["medianTtmpe"], 0);
    EXPECT_TRUE (ask ([] (JsonCallback callback) { dvex::QZdata_getPE ("SH900950", 10, callback); }).empty());
}

TEST_F (LibrarySeries, OnlyTheRightSharesHaveHoldingsAndMarginTrading)
{
    const auto holdings = [] (const char* code)
    {
        return rowsOf (parsed (answerOf ([code] (JsonCallback callback) { dvex::QZdata_getHodingVol (code, callback); }).text)["data"]["holdings"]);
    };
    const auto margin = ask ([] (JsonCallback callback) { dvex::QZdata_getMTSSWithStock ("SH600000", callback); });
    EXPECT_GT (holdings ("SH600000").size(), 700u);
    EXPECT_TRUE (holdings ("SZ000950").empty());
    EXPECT_TRUE (ask ([] (JsonCallback callback) { dvex::QZdata_getMTSSWithStock ("SZ000950", callback); }).empty());
    ASSERT_GT (margin.size(), 700u);
    EXPECT_DOUBLE_EQ ((double) margin[0]["netMarginTradingSellAmt"],
                      (double) margin[0]["marginTradingBalance"] - (double) margin[1]["marginTradingBalance"]);
    const auto suspended = ask ([] (JsonCallback callback) { dvex::QZdata_getMTSSWithStock ("SH600951", callback); });
    EXPECT_EQ (suspended[0]["tdDate"].toString(), "2024-05-09");
    EXPECT_EQ ((double) suspended[0]["netMarginTradingSellAmt"], 0) << "nobody can buy it";
}

TEST_F (LibrarySeries, ForecastsComeOnTradingDaysAndBuildOnAReportedYear)
{
    const auto answer = parsed (answerOf ([] (JsonCallback callback) { dvex::QZdata_getForecastData ("SH600000", callback); }).text);
    const auto years = rowsOf (answer["nianbao"]), forecasts = rowsOf (answer["yuce"]);
    ASSERT_GT (years.size(), 3u);
    ASSERT_GT (forecasts.size(), 6u);
    const auto ratios = ask ([] (JsonCallback callback) { dvex::QZdata_getPE ("SH600000", 800, callback); });
    for (const auto& forecast : forecasts)
    {
        const auto published = forecast["dt"].toString();
        const auto is = [] (const char* key, const juce::String& text)
        {
            return [key, text] (const juce::var& row) { return row[key].toString() == text; };
        };
        const bool held = published > ratios.back()["tdDate"].toString() && published <= ratios[0]["tdDate"].toString();
        EXPECT_TRUE (! held || std::any_of (ratios.begin(), ratios.end(), is ("tdDate", published))) << published;
        EXPECT_TRUE (std::any_of (years.begin(), years.end(), is ("sj", forecast["sj"].toString()))) << published;
        EXPECT_EQ (published.getIntValue(), forecast["sj"].toString().getIntValue() + 1) << "in the year that it expects";
    }
}

TEST_F (LibrarySeries, RotationNamesItsBuyers)
{
    const auto history = ask ([] (JsonCallback callback) { ldqk::getHistoryResult ("SH600000", callback); });
    ASSERT_GT (history.size(), 10u);
    for (const auto& entry : history)
        EXPECT_TRUE ((int) entry["flag"] > 0 && (int) entry["flag"] < 1024);
    const auto newest = parsed (answerOf ([] (JsonCallback callback) { ldqk::getNewestResult ("SH600000", callback); }).text)["data"];
    EXPECT_EQ (newest["dt"].toString(), "2024-05-10");
}

TEST_F (LibrarySeries, APastDayIsAsItWasShown)
{
    const market::Exchange thatDay (market_test::settingsAt ("2024-05-10 15:30:00"));
    control ("clock 2024-07-15 10:30:00");                   // most dividends are paid in between
    struct Figure { const char* key; double v1::Dyna::* value; };
    const auto compare = [&] (const std::vector<juce::var>& rows, std::initializer_list<Figure> figures)
    {
        for (const auto& row : rows)
        {
            const auto shown = thatDay.snapshot (row["stockCode"].toString().toStdString()).quote;
            const auto past = parsed (row["object"].toString().toStdString());
            for (const auto& [key, value] : figures)
                EXPECT_NEAR ((double) past[key], shown.*value, 0.0001) << shown.code << ' ' << key;
            EXPECT_EQ ((int) past["ai"], (int) shown.rising) << shown.code;
            EXPECT_EQ (past["aq"].toString().toStdString(), shown.leadingStock);
        }
    };
    const auto shares = ask ([] (JsonCallback callback)
    {
        hisdyna::getStockDynaWithBlockId ("qz_1_sec_8", "2024-05-10", 199, std::move (callback), 1, 10000);
    }, "object");
    EXPECT_GT (shares.size(), 4000u);
    compare (shares, { { "k", &v1::Dyna::last }, { "ac", &v1::Dyna::limitUp }, { "ad", &v1::Dyna::limitDown },
                       { "w", &v1::Dyna::outer }, { "v", &v1::Dyna::inner }, { "ao", &v1::Dyna::totalValue } });
    const auto sectors = ask ([] (JsonCallback callback)
    {
        hisdyna::getDynaWithBlockId ("qz_1_sec_5", "2024-05-10", 199, std::move (callback));
    }, "object");
    EXPECT_GT (sectors.size(), 50u);
    compare (sectors, { { "k", &v1::Dyna::last }, { "y", &v1::Dyna::changePercent }, { "w", &v1::Dyna::outer }, { "v", &v1::Dyna::inner } });
}
