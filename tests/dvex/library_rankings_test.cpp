// The rankings of the web pages: what stands above and beside a table agrees with its rows, at any time of the day.
#include <numeric>
#include <span>

#include "library_support.h"

using namespace library_test;

namespace
{
juce::var figures (const std::string& path)
{
    return parsed (answerOf ([&] (auto callback) { dvex::QZdata_get ("https://web.tarnwick.test", 443, "/figures/" + path, callback); }).text);
}

class Ranking
{
public:
    explicit Ranking (const std::string& kindOfRanking) : kind (kindOfRanking), data (figures ("rank?kind=" + kind)), rows (rowsOf (data["rows"])) {}

    std::vector<double> column (const char* title) const                   // NaN where nothing is known
    {
        const auto columns = rowsOf (data["columns"]);
        const auto place = std::ranges::find (columns, juce::var (juce::String::fromUTF8 (title)),
                                              [] (const auto& column) { return column["title"]; }) - columns.begin();
        EXPECT_LT (place, std::ssize (columns)) << kind << " has no column " << title;
        std::vector<double> values;
        for (const auto& row : rows)
            values.push_back (row["cells"][(int) place].isVoid() ? std::nan ("") : (double) row["cells"][(int) place]);
        return values;
    }
    juce::var fact (const char* title) const
    {
        for (const auto& each : rowsOf (data["facts"]))
            if (each["title"] == juce::var (juce::String::fromUTF8 (title)))
                return each;
        ADD_FAILURE() << kind << " doesn't tell " << title;
        return {};
    }
    juce::var background (size_t row) const
    {
        return figures ("glance?code=" + rows.at (row)["code"].toString().toStdString() + "&ranking=" + kind)["background"];
    }

    const std::string kind;
    const juce::var data;
    const std::vector<juce::var> rows;
};

double sumOf (const std::vector<double>& values)
{
    return std::accumulate (values.begin(), values.end(), 0.0, [] (double sum, double value) { return std::isnan (value) ? sum : sum + value; });
}

int countAbove (const std::vector<double>& values, double limit)
{
    return (int) std::ranges::count_if (values, [limit] (double value) { return value > limit; });
}
}

class LibraryRankings : public LibraryTest {};

TEST_F (LibraryRankings, AreWholeAtAnyTime)
{
    for (const char* time : { "2024-05-06 09:45:00", "2024-05-10 09:05:00", "2024-05-10 10:30:00", "2024-05-10 16:30:00", "2024-05-11 12:00:00" })
    {
        dvx_fini();
        startMarket (time);
        EXPECT_FALSE (Ranking ("lh_yztp").rows.empty()) << time;
        for (const char* kind : { "lh_list", "lh_lhmm", "lh_jgzc", "ztzb_review", "gg_new", "gg_buy", "gg_sell", "dy_new", "dy_rank",
                                  "yq_up", "yq_growth", "jz_pool", "sd_reports", "yb_new", "yb_up", "yb_first" })
        {
            SCOPED_TRACE (std::string (kind) + " at " + time);
            const Ranking ranking (kind);
            ASSERT_FALSE (ranking.rows.empty());
            EXPECT_GE (ranking.data["facts"].size(), 2);
            EXPECT_FALSE (std::string (time).starts_with ("2024-05-11")
                          && juce::JSON::toString (ranking.data["facts"], true, 15).contains (juce::String::fromUTF8 ("今日")))
                << "a Saturday";
            EXPECT_TRUE (ranking.data["guide"].toString().isNotEmpty() && ranking.data["note"].toString().isNotEmpty());
            for (const auto& row : ranking.rows)
                ASSERT_EQ (row["cells"].size(), ranking.data["columns"].size()) << row["code"].toString();
            const auto background = rowsOf (ranking.background (0));
            ASSERT_FALSE (background.empty());
            for (const auto& table : background)
                for (const auto& row : rowsOf (table["rows"]))
                    EXPECT_EQ (row["cells"].size(), table["columns"].size()) << table["title"].toString();
        }
    }
}

TEST_F (LibraryRankings, ListedSharesAddUp)
{
    const Ranking listed ("lh_list"), institutions ("lh_jgzc");
    const auto nets = listed.column ("席位净买入");
    EXPECT_EQ (listed.fact ("上榜")["text"].toString().getIntValue(), (int) listed.rows.size());
    EXPECT_NEAR ((double) listed.fact ("机构净买入")["tone"], sumOf (listed.column ("机构净买入")), 1);
    EXPECT_NEAR ((double) institutions.fact ("机构净买入")["tone"], sumOf (institutions.column ("净买入")), 1);
    const auto most = std::ranges::max_element (nets) - nets.begin();
    EXPECT_EQ (listed.fact ("净买入最多")["code"], listed.rows[(size_t) most]["code"]);

    // Beside the table: its seats, and what the same share did after earlier lists.
    const auto background = rowsOf (listed.background ((size_t) most));
    double net = 0;
    for (const auto& seat : rowsOf (background.at (0)["rows"]))
        net += (double) seat["cells"][1];
    EXPECT_NEAR (net, nets[(size_t) most], 1);
    const auto newest = rowsOf (background.at (1)["rows"]).at (0);
    EXPECT_NEAR ((double) newest["cells"][3], listed.column ("次日涨跌")[(size_t) most], 0.01);

    // Of a share that was last listed some time ago, old seats don't stand first.
    const Ranking rising ("lh_yztp");
    const auto isListed = [&] (const juce::var& code)
    {
        return std::ranges::any_of (listed.rows, [&] (const auto& row) { return row["code"] == code; });
    };
    int found = 0;
    for (size_t i = 0; i < rising.rows.size() && found == 0; ++i)
        if (const auto tables = rowsOf (rising.background (i)); ! tables.empty() && ! isListed (rising.rows[i]["code"]))
        {
            ++found;
            EXPECT_EQ (tables[0]["columns"].size(), 5) << tables[0]["title"].toString();
        }
    EXPECT_EQ (found, 1);
}

TEST_F (LibraryRankings, LimitUpsAreFollowedThroughTheNextDay)
{
    const Ranking review ("ztzb_review");
    const auto changes = review.column ("今日涨跌");
    const auto traded = std::ranges::count_if (changes, [] (double change) { return ! std::isnan (change); });
    EXPECT_EQ (review.fact ("今日上涨")["text"].toString().getIntValue(), countAbove (changes, 0));
    EXPECT_NEAR ((double) review.fact ("今日平均涨跌")["tone"], sumOf (changes) / (double) traded, 0.001);
    int drawn = 0;
    for (const auto& step : rowsOf (review.data["picture"]["steps"]))
        drawn += (int) step;
    EXPECT_EQ (drawn, traded);
    for (size_t i = 0; i < review.rows.size(); ++i)
        if (const auto code = review.rows[i]["code"].toString().toStdString(); ! std::isnan (changes[i]))
        {
            EXPECT_NEAR (changes[i], (double) parsed (control ("show " + code).output)["quote"]["changePercent"], 1.5)
                << code << "; the clock runs on";
        }
}

TEST_F (LibraryRankings, ValuesAreFoundInAnySeason)
{
    const auto count = [] { return Ranking ("jz_pool").fact ("入选")["text"].toString().getIntValue(); };
    const int spring = count();
    ASSERT_EQ (control ("clock 2024-12-10 10:30:00").exitCode, 0);
    EXPECT_NEAR (count(), spring, 0.5 * spring);
}

TEST_F (LibraryRankings, ExecutivesBuyAndSellWhatTheDaysShow)
{
    for (const auto& [kind, title, days] : { std::tuple ("gg_buy", "近30日增持", "bought"), std::tuple ("gg_sell", "近30日减持", "sold") })
    {
        const Ranking ranking (kind);
        double drawn = 0;
        for (const auto& day : rowsOf (ranking.data["picture"][days]))
            drawn += (double) day;
        EXPECT_NEAR ((double) ranking.fact (title)["tone"], drawn, 1) << kind;
        const auto money = ranking.column ("金额");
        EXPECT_TRUE (std::ranges::is_sorted (money, std::greater(), [] (double value) { return std::abs (value); })) << kind;
        EXPECT_LE (std::abs (sumOf (money)), std::abs (drawn) + 1) << kind;
    }
}

// What a forecast is compared with was on show before it came.
TEST_F (LibraryRankings, FormerForecastsWereTheNewestOnesOnce)
{
    ASSERT_EQ (control ("clock 2024-06-10 10:30:00").exitCode, 0);
    const Ranking before ("yq_growth");
    ASSERT_EQ (control ("clock 2024-09-10 10:30:00").exitCode, 0);
    const Ranking after ("yq_growth");
    const auto expected = before.column ("预期净利增速"), former = after.column ("上次预期");
    size_t compared = 0;
    for (size_t i = 0; i < after.rows.size(); ++i)
        for (size_t k = 0; k < before.rows.size(); ++k)
            if (after.rows[i]["code"] == before.rows[k]["code"])
            {
                EXPECT_NEAR (former[i], expected[k], 0.01) << after.rows[i]["name"].toString();
                ++compared;
            }
    EXPECT_GT (compared, 20u);
}

// Beside the table stand all papers on the share: the older ones count from their own day, too.
TEST_F (LibraryRankings, FirstPapersCountFromTheirOwnDay)
{
    const Ranking first ("yb_first");
    const auto changes = first.column ("至今涨跌");
    size_t compared = 0;
    for (size_t i = first.rows.size() - 20; i < first.rows.size(); ++i)
        for (const auto& paper : rowsOf (first.background (i)[0]["rows"]))
            if (paper["cells"][0] == first.rows[i]["cells"][3])
            {
                EXPECT_NEAR ((double) paper["cells"][3], changes[i], 0.5) << first.rows[i]["name"].toString() << "; the clock runs on";
                ++compared;
            }
    EXPECT_GE (compared, 10u);
}

// Each of these papers says itself that it raises the rating, and from which one to which.
TEST_F (LibraryRankings, RaisedRatingsAreThoseOfThePapers)
{
    const Ranking raised ("yb_up");
    ASSERT_GE (raised.rows.size(), 20u);
    for (const auto& row : std::span (raised.rows).first (20))
    {
        const auto ratings = juce::StringArray::fromTokens (row["cells"][0].toString(), juce::String::fromUTF8 ("→"), {});
        ASSERT_EQ (ratings.size(), 2);
        juce::String text;
        for (const auto& passage : rowsOf (figures ("article?id=" + row["link"].toString().toStdString())["passages"]))
            text += passage["text"].toString();
        EXPECT_TRUE (text.contains (juce::String::fromUTF8 ("由“") + ratings[0] + juce::String::fromUTF8 ("”上调至“") + ratings[1]))
            << row["name"].toString() << text;
    }
}
