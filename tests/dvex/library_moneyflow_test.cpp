// Money flows, margin trading, northbound funds and position advice: each figure has to fit what the rest of the library says.
#include "library_support.h"

#include <map>
#include <set>
#include <thread>

using namespace library_test;

class LibraryMoneyFlow : public LibraryTest
{
protected:
    static std::map<juce::String, double> flowsOf (const char* start, const char* end, dvex::SecType type)
    {
        const auto answer = parsed (answerOf ([&] (JsonCallback callback) { dvex::QZdata_getFundFlow (start, end, type, callback); }).text);
        std::map<juce::String, double> flows;
        double former = -1e300;
        for (const auto& row : rowsOf (answer["data"][type == dvex::SecType::sectors ? "sector_huge_net_set" : "share_huge_net_set"]))
        {
            EXPECT_GE ((double) row["hugenet"], former) << "smallest first";
            former = flows[row["seccode"].toString()] = row["hugenet"];
        }
        return flows;
    }

    static v1::FundFlow todayOf (const std::string& code)
    {
        const Received<norvek::GluedQuote> quotes;
        const auto quote = IFullQuoteStock::get (code);
        const auto key = quote->addCallback ([quotes] (const norvek::GluedQuote& message, Status) { quotes.add (message); });
        quotes.waitFor (1);
        quote->removeCallback (key);
        return IFullQuoteStock::to_fundflow (quotes.items().at (0));
    }

    static std::vector<juce::var> marginRank (const std::string& list, const std::string& sector, const std::string& key = "marginTradingBalance")
    {
        return rowsOf (parsed (answerOf ([&] (JsonCallback callback)
        {
            dvex::QZdata_getMTSSRank (list, sector, key, true, callback);
        }).text)["data"]);
    }

    static std::vector<std::string> membersOf (const std::string& block)
    {
        v1::stBlock record;
        v1::QZdata_GetBlockInfo (block, record);
        return record.members;
    }

    static juce::var rowOf (const std::vector<juce::var>& rows, const char* key, const juce::String& code)
    {
        const auto row = std::find_if (rows.begin(), rows.end(), [&] (const juce::var& candidate) { return candidate[key].toString() == code; });
        return row != rows.end() ? *row : juce::var();
    }
};

TEST_F (LibraryMoneyFlow, APeriodIsTheSumOfItsDaysAndASectorThatOfItsShares)
{
    using dvex::SecType;
    const auto nineDays = flowsOf ("20240424", "20240509", SecType::stocks);
    ASSERT_GT (nineDays.size(), 4500u);
    for (const char* code : { "SH600000", "SZ000001", "SH688100" })
    {
        const auto today = todayOf (code);
        EXPECT_EQ (nineDays.at (code), (double) (today.mainForceNet10Days - today.mainForceNet)) << code;
    }
    EXPECT_EQ (nineDays.count ("SH900950"), 0u) << "B shares have no money flows";

    const auto sectors = flowsOf ("20240424", "20240509", SecType::sectors);
    const auto industry = dvex::QZdata_getIndustryBlockWithObj ("SH600000");
    double sum = 0;
    for (const auto& member : membersOf (industry.code))
        if (const auto found = nineDays.find (juce::String (member)); found != nineDays.end())
            sum += found->second;
    EXPECT_EQ (sectors.at (juce::String (industry.code)), sum);

    EXPECT_TRUE (flowsOf ("20240504", "20240505", SecType::stocks).empty()) << "a weekend";
}

TEST_F (LibraryMoneyFlow, MarginFiguresAgreeWithEachSharesOwn)
{
    const auto all = marginRank ("qz_1_sec_8", {});
    ASSERT_GT (all.size(), 1000u);
    for (size_t i = 1; i < all.size(); ++i)
        ASSERT_GE ((double) all[i - 1]["marginTradingBalance"], (double) all[i]["marginTradingBalance"]);
    EXPECT_TRUE (rowOf (all, "marketCode", "SZ000950").isVoid());
    for (const auto& row : all)
        ASSERT_LT (std::abs ((double) row["marginTradingSellAmtRatio"]), 40)
            << row["marketCode"].toString() << ": most of a day's trade isn't on margin";

    const auto days = rowsOf (parsed (answerOf ([] (JsonCallback callback) { dvex::QZdata_getMTSSWithStock ("SH600000", callback); }).text)["data"]);
    const auto row = rowOf (all, "marketCode", "SH600000");
    EXPECT_EQ ((double) row["marginTradingBalance"], (double) days[0]["marginTradingBalance"]);
    EXPECT_EQ ((double) row["netMarginTradingSellAmt"], (double) days[0]["netMarginTradingSellAmt"]);
    EXPECT_EQ ((double) row["netMarginTradingSellAmt5"], (double) days[0]["marginTradingBalance"] - (double) days[5]["marginTradingBalance"]);
    EXPECT_EQ ((double) row["marginTradingSellAmt"] - (double) row["marginTradingPayAmt"], (double) row["netMarginTradingSellAmt"]);

    // With or without its first letters, a sector gives its shares; their sum is its own row.
    const auto industry = dvex::QZdata_getIndustryBlockWithObj ("SH600000").code;
    const auto members = marginRank ("qz_1_sec_5", industry);
    EXPECT_EQ (members.size(), marginRank ("qz_1_sec_5", industry.substr (2)).size());
    double sum = 0;
    for (const auto& member : members)
        sum += (double) member["marginTradingBalance"];
    EXPECT_EQ ((double) rowOf (marginRank ("qz_1_sec_5", {}), "marketCode", industry)["marginTradingBalance"], sum);

    EXPECT_EQ (answerOf ([] (JsonCallback callback)
    {
        dvex::QZdata_getMTSSRank ("qz_1_sec_8", "", "no such figure", true, callback);
    }).status, Status::failed);
}

TEST_F (LibraryMoneyFlow, HoldingsAreThoseOfTheConnectShares)
{
    const auto rows = rowsOf (parsed (answerOf ([] (JsonCallback callback) { dvex::QZdata_getGeGuJiHui ("lidu5", true, callback); }).text)["data"]);
    EXPECT_EQ (rows.size(), membersOf ("qz_1_sec_10").size());
    double former = -1e300;
    for (const auto& row : rows)
        if (row.hasProperty ("lidu5"))
        {
            ASSERT_GE ((double) row["lidu5"], former);
            former = row["lidu5"];
        }

    const auto days = rowsOf (parsed (answerOf ([] (JsonCallback callback)
    {
        dvex::QZdata_getHodingVol ("SH600000", callback);
    }).text)["data"]["holdings"]);
    const auto row = rowOf (rows, "stock_code", "SH600000");
    EXPECT_EQ ((double) row["ccass_holding"], (double) days[0]["holding_vol"]);
    EXPECT_EQ ((double) row["net_buy_vol"], (double) days[0]["holding_vol"] - (double) days[1]["holding_vol"]);
    EXPECT_NEAR ((double) row["lidu5"], (double) days[0]["holding_ratio"] - (double) days[5]["holding_ratio"], 1e-9);
}

TEST_F (LibraryMoneyFlow, NorthboundAmountsFitEachOtherAndTheirLine)
{
    const auto ask = [] (auto call)
    {
        const Received<Answer> received;
        call (true, [received] (const std::string& text, bool, Status status) { received.add ({ text, status }); });
        received.waitFor (1);
        return parsed (received.items().at (0).text);
    };
    const auto text = ask (bxzj::getText);
    const auto line = rowsOf (ask (bxzj::getLine)["data"]);
    const auto value = [&] (const char* key) { return (double) text[key]; };
    EXPECT_GT (value ("total_amount"), 1e8);
    EXPECT_EQ (value ("net_buy"), value ("buy_amount") - value ("sell_amount"));
    EXPECT_EQ (value ("total_amount"), value ("buy_amount") + value ("sell_amount"));
    EXPECT_EQ (value ("net_in"), value ("daily_amount_limit") - value ("daily_amount_balance"));
    EXPECT_EQ (value ("used_amt"), value ("net_in"));

    ASSERT_EQ (line.size(), 61u) << "09:30 to 10:30";
    EXPECT_EQ ((double) line[0]["p"]["net_buy"], value ("net_buy"));
    EXPECT_GT ((double) line[0]["p"]["unix_trade_time"], (double) line[1]["p"]["unix_trade_time"]) << "newest first";

    // The next minute is pushed to both subscribers.
    const Received<Answer> texts, points;
    bxzj::subscribeText (true, [texts] (const std::string& json, bool, Status status) { texts.add ({ json, status }); });
    bxzj::subscribeLine (true, [points] (const std::string& json, bool, Status status) { points.add ({ json, status }); });
    control ("clock 2024-05-10 10:31:02");
    const auto minuteOf = [] (const Received<Answer>& pushes)
    {
        return parsed (parsed (pushes.items().back().text)["data"]["nodeContent"].toString().toStdString());
    };
    const auto arrived = [&]
    {
        return points.count() > 0 && texts.count() > 0
            && (double) minuteOf (points)["unix_trade_time"] == (double) line[0]["p"]["unix_trade_time"] + 60
            && (double) minuteOf (points)["net_buy"] == (double) minuteOf (texts)["net_buy"];
    };
    for (int i = 0; i < 100 && ! arrived(); ++i)
        std::this_thread::sleep_for (milliseconds (100));
    EXPECT_TRUE (arrived());
}

TEST_F (LibraryMoneyFlow, AdviceIsGivenOnceADay)
{
    const auto now = parsed (answerOf (cwkz::get).text);
    const auto history = rowsOf (parsed (parsed (answerOf (cwkz::getHistory).text)["object"].toString().toStdString()));
    ASSERT_EQ (history.size(), 250u);
    std::set<int> weights;
    for (size_t i = 0; i < history.size(); ++i)
    {
        weights.insert (history[i]["weightScore"]);
        const auto dayOf = [&] (size_t at) { return juce::Time ((juce::int64) history[at]["modifyTime"] * 1000).formatted ("%Y%m%d"); };
        ASSERT_TRUE (i == 0 || dayOf (i - 1) < dayOf (i));
    }
    EXPECT_GT (weights.size(), 4u);
    EXPECT_TRUE (*weights.begin() >= 0 && *weights.rbegin() <= 10);
    EXPECT_EQ ((double) now["weightScores"]["modifyTime"], (double) history.back()["modifyTime"]);

    const auto money = now["zijinmian"];
    int sum = 0;
    for (const char* key : { "balanceScores", "purchaseScores", "shMeasuringVolScores", "szMeasuringVolScores" })
        sum += (int) money[key];
    EXPECT_LE (std::abs (sum), 100);
    EXPECT_EQ ((int) now["dapanzoushi"]["score"] % 100, 0);

    // The advice follows from the scores of its reasons.
    const int reasons = sum + (int) now["dapanzoushi"]["score"] + (int) now["qingxumian"]["emotionalFinalScores"] + (int) now["jibenmian"]["score"];
    EXPECT_NEAR ((int) now["weightScores"]["weightScore"], 5 + reasons / 80.0, 0.51);
}
