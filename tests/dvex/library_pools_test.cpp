// Pools, their stamps, and the combinations that users keep on the server.
#include <set>

#include <dvex/http.h>

#include "library_support.h"

using namespace library_test;

class LibraryPools : public LibraryTest
{
protected:
    using Codes = std::set<std::string>;

    static Codes codesIn (const juce::var& list)
    {
        Codes codes;
        for (const auto& item : rowsOf (list))
            codes.insert (item[item.hasProperty ("market_code") ? "market_code" : "marketCode"].toString().toStdString());
        return codes;
    }
    static Codes strategy (qzxg::ZiJinType type, const char* signal = "", const char* overlays = "")
    {
        qzxg::ZiJinRequest request;
        request.signal = signal;
        request.overlays = overlays;
        return codesIn (parsed (answerOf ([&] (JsonCallback callback)
        {
            qzxg::QZdata_getCeLueXuanGu (type, request, callback);
        }).text)["data"]["list"]);
    }
    static Codes combination (const char* blocks, const char* signals, bool excludeST = false)
    {
        return codesIn (parsed (answerOf ([&] (JsonCallback callback)
        {
            yjsd::getResult (blocks, signals, excludeST, callback, 1, 4000);
        }).text)["data"]["list"]);
    }
    static bool includes (const Codes& all, const Codes& some) { return std::includes (all.begin(), all.end(), some.begin(), some.end()); }
};

TEST_F (LibraryPools, ConditionsNarrowAPoolAndNothingElse)
{
    using enum qzxg::ZiJinType;
    size_t overlaid = 0, notOverlaid = 0;
    for (const auto type : { research, whiteHorse, forecast, basic, combined, technical, funds, choice })
    {
        const auto all = strategy (type), rising = strategy (type, "趋势共振"), both = strategy (type, "趋势共振", "资金增持");
        EXPECT_GT (all.size(), 5u) << static_cast<int> (type);
        EXPECT_TRUE (includes (all, rising) && includes (rising, both)) << static_cast<int> (type);
        overlaid += both.size();
        notOverlaid += rising.size();
        EXPECT_TRUE (strategy (type, "没有的信号").empty());
        for (const auto& code : all)
        {
            v1::ObjInfo info;
            EXPECT_TRUE (v1::QZdata_GetGoodsinfo (info, code, 0)) << code;
        }
    }
    EXPECT_LT (overlaid, notOverlaid);
    Codes inTwo;
    const std::array pools { strategy (research), strategy (whiteHorse), strategy (forecast) };
    for (const auto& pool : pools)
        for (const auto& code : pool)
            if (pools[0].contains (code) + pools[1].contains (code) + pools[2].contains (code) >= 2)
                inTwo.insert (code);
    EXPECT_EQ (strategy (combined), inTwo);

    Codes inAny = strategy (basic);
    for (const auto& pool : pools)
        inAny.insert (pool.begin(), pool.end());
    const auto chosenBefore = codesIn (parsed (answerOf ([] (JsonCallback callback)
    {
        qzxg::QZdata_get20CeLueXuanGu (choice, "", "", "", qzxg::TitleTech::gain20, true, callback, 1, 4000);
    }).text)["data"]["list"]);
    EXPECT_TRUE (! chosenBefore.empty() && includes (inAny, chosenBefore)) << "who is in none of them is never chosen";

    const auto wide = combination ("qz_1_sec_8", "orva蓝变粉"), narrow = combination ("qz_1_sec_8", "orva蓝变粉,操盘提醒站上中轨");
    EXPECT_TRUE (includes (wide, narrow));
    EXPECT_TRUE (! narrow.empty() && narrow.size() < wide.size());
    Codes shanghai (wide);
    std::erase_if (shanghai, [] (const auto& code) { return ! code.starts_with ("SH"); });
    EXPECT_EQ (combination ("SHind365", "orva蓝变粉"), shanghai);
    const auto withoutST = combination ("qz_1_sec_8", "orva蓝变粉", true);
    EXPECT_LT (withoutST.size(), wide.size());
    for (const auto& code : wide)
    {
        v1::Minimal share;
        v1::QZdata_GetCNName (share, code);
        EXPECT_EQ (withoutST.contains (code), share.name.find ("ST") == std::string::npos) << share.name;
    }
    EXPECT_EQ (combination ("SHind365,SZI00051", "orva蓝变粉"), wide);
}

TEST_F (LibraryPools, APoolStaysUntilItsNextStamp)
{
    const auto stampOf = [] (const char* node)
    {
        return (juce::int64) parsed (answerOf ([] (JsonCallback callback) { qzxg::get (callback); }).text)[node];
    };
    const int64_t yesterday = 1715241600000, thisHour = 1715308200000;
    EXPECT_EQ (stampOf ("JingXuan"), yesterday) << "at 16:00";
    EXPECT_EQ (stampOf ("ZiJinQiangChouUpdateFlag"), thisHour) << "at 10:30";

    const auto before = strategy (qzxg::ZiJinType::technical);
    ASSERT_EQ (control ("clock 2024-05-10 14:50:00").exitCode, 0);
    EXPECT_EQ (strategy (qzxg::ZiJinType::technical), before);

    const Received<Answer> all, margin;
    qzxg::subscribe (into (all));
    lrcl::subscribeUpdate (into (margin));
    ASSERT_EQ (control ("stamp MuBiao_JS").exitCode, 0);
    ASSERT_TRUE (all.waitFor (1));
    EXPECT_THAT (all.items()[0].text, testing::HasSubstr ("/celue/MuBiao_JS"));
    EXPECT_NE (strategy (qzxg::ZiJinType::technical), before) << "of this afternoon";

    ASSERT_EQ (control ("clock 2024-05-10 16:00:10").exitCode, 0);
    ASSERT_TRUE (margin.waitFor (1));
    EXPECT_THAT (margin.items()[0].text, testing::HasSubstr ("1715328000000"));
    const auto picked = rowsOf (parsed (answerOf ([] (JsonCallback callback) { lrcl::getResult ("", callback); }).text)["data"]);
    const auto ranked = rowsOf (parsed (answerOf ([] (JsonCallback callback)
    {
        dvex::QZdata_getMTSSRank ("qz_1_sec_8", "", "marginTradingBalance", true, callback);
    }).text)["data"]);
    ASSERT_FALSE (picked.empty());
    const auto row = std::find_if (ranked.begin(), ranked.end(), [&] (const auto& each) { return each["marketCode"] == picked[0]["marketCode"]; });
    ASSERT_NE (row, ranked.end());
    EXPECT_DOUBLE_EQ ((double) picked[0]["marginTradingSellAmtRatio"], (double) (*row)["marginTradingSellAmtRatio"]) << "both of the day before";
    qzxg::unsubscribe();
    lrcl::unsubscribeUpdate();
    EXPECT_NE (control ("stamp Nothing").exitCode, 0);
}

// Also before the first trade of the next day, when nobody has bought anything yet.
TEST_F (LibraryPools, PicksOfAnIndicatorStandInTheOrderOfTheirDay)
{
    const auto pick = []
    {
        std::vector<juce::String> codes;
        const auto answer = answerOf ([] (JsonCallback callback)
        {
            qzxg::QZdata_getszbXg10 ("放量上攻", { "qz_1_sec_8" }, true, 10, callback, 3);
        });
        for (const auto& item : rowsOf (parsed (answer.text)["data"]["list"]))
            codes.push_back (item["marketCode"].toString());
        return codes;
    };
    ASSERT_EQ (control ("clock 2024-05-10 16:00:10").exitCode, 0);
    const auto evening = pick();
    std::map<juce::String, double> bought;
    const auto flows = parsed (answerOf ([] (JsonCallback callback)
    {
        dvex::QZdata_getFundFlow ("20240510", "20240510", dvex::SecType::stocks, callback);
    }).text);
    for (const auto& row : rowsOf (flows["data"]["share_huge_net_set"]))
        bought[row["seccode"].toString()] = row["hugenet"];
    ASSERT_GT (evening.size(), 5u);
    EXPECT_TRUE (std::ranges::is_sorted (evening, std::greater(), [&] (const auto& code) { return bought.at (code); }));

    for (const char* time : { "09:10:00", "10:30:00" })
    {
        ASSERT_EQ (control (std::string ("clock 2024-05-13 ") + time).exitCode, 0);
        EXPECT_EQ (pick(), evening) << time;
    }
}

TEST_F (LibraryPools, FiguresOfThePoolsFitTheirShares)
{
    const auto margin = rowsOf (parsed (answerOf ([] (JsonCallback callback) { lrcl::getResult ("", callback); }).text)["data"]);
    ASSERT_GT (margin.size(), 20u);
    const auto code = margin[0]["marketCode"].toString().toStdString();
    const auto days = rowsOf (parsed (answerOf ([&] (JsonCallback callback) { dvex::QZdata_getMTSSWithStock (code, callback); }).text)["data"]);
    double sum = 0;
    for (size_t i = 1; i <= 5; ++i)                      // the newest day wasn't published when the pool was computed
        sum += (double) days[i]["netMarginTradingSellAmt"];
    EXPECT_DOUBLE_EQ ((double) margin[0]["netMarginTradingSellAmt5"], sum);

    for (int type = 0; type < 5; ++type)
    {
        const auto held = rowsOf (parsed (answerOf ([&] (JsonCallback callback)
        {
            jgcc::getResult (static_cast<jgcc::PositionType> (type), "", callback);
        }).text)["data"]["list"]);
        EXPECT_GT (held.size(), 50u) << type;
        EXPECT_LT ((double) held[0]["endHeldNum"], (double) held[0]["totalShares"]);
    }
    const auto newcomer = parsed (answerOf ([] (JsonCallback callback)
    {
        dvex::QZdata_get ("https://f10.tarnwick.test", 443, "/figures/company?code=SZ002950", callback);
    }).text);
    EXPECT_EQ (newcomer["holders"]["list"].size(), 0) << "the quarter ended before it was listed";
    EXPECT_GT (codesIn (parsed (answerOf ([] (JsonCallback callback) { bxzj::getYouXuan ("", callback); }).text)["data"]["list"]).size(), 20u);
    EXPECT_EQ (answerOf ([] (JsonCallback callback) { bxzj::getUpdate (callback); }).text, R"({"date":"2024-05-09","time":"16:00"})");

    ASSERT_EQ (control ("clock 2024-06-21 10:30:00").exitCode, 0);
    const auto forecasts = rowsOf (parsed (answerOf ([] (JsonCallback callback)
    {
        qzxg::QZdata_getCeLueXuanGu (qzxg::ZiJinType::forecast, {}, callback);
    }).text)["data"]["list"]);
    const auto forecast = std::ranges::find (forecasts, juce::var ("SH688215"), [] (const auto& item) { return item["marketCode"]; });
    ASSERT_NE (forecast, forecasts.end());
    EXPECT_NEAR ((double) (*forecast)["epe"] * (double) (*forecast)["eps"],
                 (double) parsed (control ("show SH688215").output)["quote"]["previousClose"], 0.02)
        << "today it got five new shares for ten";

    int rated = 0;
    const auto raises = answerOf ([] (auto callback)
    {
        dvex::QZdata_get ("https://web.tarnwick.test", 443, "/figures/rank?kind=yb_up", callback);
    });
    for (const auto& raise : rowsOf (parsed (raises.text)["rows"]))
        // The pool is of the evening before, and there is none after it.
        if (const auto date = raise["cells"][4].toString(); date > "2024-05-22" && date < "2024-06-20")
            if (const auto item = std::ranges::find (forecasts, raise["code"], [] (const auto& each) { return each["marketCode"]; });
                item != forecasts.end())
            {
                EXPECT_TRUE (raise["cells"][0].toString().endsWith ((*item)["compreRatingCn"].toString()))
                    << raise["name"].toString() << ": as in its last research paper";
                ++rated;
            }
    EXPECT_GT (rated, 3);
}

TEST_F (LibraryPools, PublishedSeatsAreTheSameEverywhere)
{
    const auto rank = [] (const char* kind)
    {
        const auto path = std::string ("/figures/rank?kind=") + kind;
        return rowsOf (parsed (answerOf ([&] (auto callback) { dvex::QZdata_get ("https://web.tarnwick.test", 443, path, callback); }).text)["rows"]);
    };
    std::map<juce::String, double> bought, institutions;         // by code; institutions: net
    std::map<juce::String, std::vector<double>> sides[2];
    for (const auto& row : rank ("lh_lhmm"))
    {
        const double money = row["cells"][2];
        const auto code = row["code"].toString();
        sides[money > 0][code].push_back (std::abs (money));
        bought[code] += std::max (money, 0.0);
        if (row["cells"][0].toString() == juce::String::fromUTF8 ("机构专用"))
            institutions[code] += money;
    }
    ASSERT_GT (bought.size(), 20u);
    for (const auto& side : sides)
        for (const auto& [code, amounts] : side)
        {
            EXPECT_EQ (amounts.size(), 5u) << code;
            EXPECT_TRUE (std::ranges::is_sorted (amounts, std::greater())) << code;
            EXPECT_EQ (std::set<double> (amounts.begin(), amounts.end()).size(), 5u) << code;
        }
    const auto special = rank ("lh_jgzc");
    EXPECT_EQ (special.size(), institutions.size());
    for (const auto& row : special)
        EXPECT_EQ ((double) row["cells"][4], institutions[row["code"].toString()]) << row["code"].toString();

    // What the seats bought on that day, unless the condition speaks of 20 days.
    const auto funds = [] (std::vector<int> conditions)
    {
        qzxg::ZiJinRequest request;
        request.conditions[1] = std::move (conditions);
        return rowsOf (parsed (answerOf ([&] (JsonCallback callback)
        {
            qzxg::QZdata_getCeLueXuanGu (qzxg::ZiJinType::seats, request, callback);
        }).text)["data"]["list"]);
    };
    for (const auto& conditions : std::vector<std::vector<int>> { {}, { 0 }, { 2 } })
    {
        const auto list = funds (conditions);
        EXPECT_FALSE (list.empty());
        for (const auto& item : list)
            EXPECT_EQ ((double) item["seatFouds"], bought[item["marketCode"].toString()]) << item["marketCode"].toString();
    }
    EXPECT_GT (funds ({ 1 }).size(), funds ({}).size());
}

TEST_F (LibraryPools, CombinationsAreKeptAndTold)
{
    const auto all = [] { return parsed (answerOf ([] (JsonCallback callback) { yjsd::get ("77", callback); }).text); };
    const auto add = [] (const char* name)
    {
        return parsed (answerOf ([&] (JsonCallback callback)
        {
            yjsd::add ("77", name, "qz_1_sec_8", "orva%E8%93%9D%E5%8F%98%E7%B2%89", true, callback);
        }).text);
    };
    const auto codeOf = [] (const Answer& answer) { return (int) parsed (answer.text)["code"]; };
    const auto former = all();
    for (const auto& entry : former.getDynamicObject()->getProperties())       // of an earlier run
        answerOf ([&] (JsonCallback callback) { yjsd::remove ("77", entry.name.toString().toStdString(), callback); });

    const Received<Answer> changes;
    yjsd::subscribe ("77", into (changes));
    const auto key = add ("First")["data"]["key"].toString().toStdString();
    EXPECT_EQ ((int) add ("First")["code"], 409);
    EXPECT_EQ ((int) add ("")["code"], 400);
    EXPECT_EQ (codeOf (answerOf ([&] (JsonCallback callback) { yjsd::rename ("77", key, "SHind365", "a,b", "Second", false, callback); })), 200);
    EXPECT_EQ (codeOf (answerOf ([&] (JsonCallback callback) { yjsd::rename ("77", "1", "SHind365", "a,b", "Third", false, callback); })), 404);

    dvx_fini();
    dvx_init ("[market]\nstart=2024-05-10 10:30:00\n[net]\ndelay=0-5\n[ctl]\non=1\n");
    const auto kept = all()[juce::Identifier (key)];
    EXPECT_EQ (kept["customName"].toString(), "Second");
    EXPECT_EQ (kept["tszb"].toString(), "a,b");

    ASSERT_EQ (changes.count(), 2u);
    EXPECT_THAT (changes.items()[0].text, testing::AllOf (testing::HasSubstr ("1103"), testing::HasSubstr (key)));
    EXPECT_THAT (changes.items()[1].text, testing::AllOf (testing::HasSubstr ("1101"), testing::HasSubstr ("YiJianSanDiao/" + key)));
    EXPECT_EQ (codeOf (answerOf ([&] (JsonCallback callback) { yjsd::remove ("77", key, callback); })), 200);
    EXPECT_EQ (codeOf (answerOf ([&] (JsonCallback callback) { yjsd::remove ("", key, callback); })), 401);
}

TEST_F (LibraryPools, WhatWasDeletedStaysDeleted)
{
    const auto all = [] (const std::string& user) { return parsed (answerOf ([&] (JsonCallback callback) { yjsd::get (user, callback); }).text); };
    const juce::File file = juce::File::getCurrentWorkingDirectory().getChildFile ("market/accounts/combinations.json");
    file.deleteFile();
    dvx_fini();
    startMarket();
    all ("77");
    const auto lists = juce::JSON::parse (file);         // of the one account that has some from the beginning
    ASSERT_TRUE (lists.isObject());
    const auto user = lists.getDynamicObject()->getProperties().getName (0).toString().toStdString();
    const auto samples = all (user);
    ASSERT_GT (samples.getDynamicObject()->getProperties().size(), 0);
    for (const auto& entry : samples.getDynamicObject()->getProperties())
        answerOf ([&] (JsonCallback callback) { yjsd::remove (user, entry.name.toString().toStdString(), callback); });

    dvx_fini();
    startMarket();
    EXPECT_EQ (all (user).getDynamicObject()->getProperties().size(), 0);
}
