// The large web pages of sectors, research papers and events: what they count, against the bars and lists that they count.
#include <set>

#include <dvex/http.h>

#include "library_support.h"

using namespace library_test;

class Boards : public LibraryTest
{
protected:
    static std::string get (const std::string& address)
    {
        return answerOf ([&] (auto callback) { dvex::QZdata_get ("https://web.tarnwick.test", 443, address, callback); }).text;
    }
    static juce::var figures (const std::string& address) { return parsed (get ("/figures/" + address)); }
    static std::vector<juce::var> barsOf (const juce::String& code) { return rowsOf (figures ("glance?code=" + code.toStdString())["bars"]); }
};

TEST_F (Boards, HotSectorsRiseForAsLongAsTheirChart)
{
    const auto rows = rowsOf (figures ("rank?kind=hotspots")["rows"]);
    ASSERT_EQ (rows.size(), 30u);
    for (const size_t place : { 0u, 3u, 10u, 20u })
    {
        const auto& row = rows[place];
        const auto bars = barsOf (row["code"]);
        int days = 0;
        auto bar = bars.rbegin();
        for (; static_cast<double> ((*bar)["close"]) > static_cast<double> ((*std::next (bar))["close"]); ++bar)
            ++days;
        EXPECT_EQ (static_cast<int> (row["cells"][2]), days) << row["name"].toString();
        if (days > 0)
        {
            EXPECT_NEAR (static_cast<double> (row["cells"][3]),
                         100 * (static_cast<double> (bars.back()["close"]) / static_cast<double> ((*bar)["close"]) - 1), 0.02)
                << row["name"].toString();
        }
    }
    const auto days = rowsOf (figures ("rotation?kind=hot")["days"]);
    EXPECT_EQ (days.at (0)["leaders"][0]["code"], rows[0]["code"]) << "industries come first";
    EXPECT_EQ (days.size(), 20u) << "so many days are meant by 20日居前五";
}

// Before the first trade, sectors stand as they closed, with the note that says so.
TEST_F (Boards, SectorsKeepTheirCloseUntilTheNextDayBegins)
{
    dvx_fini();
    startMarket ("2024-05-10 15:30:00");
    const auto evening = figures ("rank?kind=hot");
    const auto moneyOf = [] (const juce::var& ranking)
    {
        return figures ("outlook?code=" + ranking["rows"][0]["code"].toString().toStdString())["money"].toString();
    };
    const auto moneyThen = moneyOf (evening);
    dvx_fini();
    startMarket ("2024-05-13 09:20:00");                 // a Monday
    const auto morning = figures ("rank?kind=hot");
    EXPECT_EQ (moneyOf (morning), moneyThen.fromFirstOccurrenceOf (juce::String::fromUTF8 ("；"), false, false)) << "of the same five days";
    EXPECT_TRUE (evening["note"].toString().isEmpty());
    EXPECT_TRUE (morning["note"].toString().contains (juce::String::fromUTF8 ("5月10日")));
    ASSERT_EQ (morning["rows"].size(), evening["rows"].size());
    for (int i = 0; i < evening["rows"].size(); ++i)
    {
        const auto before = evening["rows"][i]["cells"], after = morning["rows"][i]["cells"];
        for (const int column : { 0, 1, 3, 7, 8, 9 })    // changes, money and amount
            EXPECT_NEAR (static_cast<double> (after[column]), static_cast<double> (before[column]),
                         1e-4 * std::abs (static_cast<double> (before[column])) + 1e-4)
                << evening["rows"][i]["name"].toString() << ' ' << column;
        EXPECT_EQ (juce::JSON::toString (after[5]), juce::JSON::toString (before[5]));             // how many rose, fell and are there
    }
    dvx_fini();
    startMarket ("2024-05-13 08:20:00");                 // the exchange still shows the day before
    EXPECT_EQ (figures ("rank?kind=hot")["note"], morning["note"]);
}

TEST_F (Boards, PicksCountFromTheFirstCloseAfterTheirPaper)
{
    const auto answer = figures ("rank?kind=picks");
    const auto rows = rowsOf (answer["rows"]);
    ASSERT_GT (rows.size(), 50u);
    double sum = 0;
    size_t fell = 0;
    for (const auto& row : rows)
    {
        sum += static_cast<double> (row["cells"][6]);
        fell += static_cast<double> (row["cells"][6]) < 0 ? 1u : 0u;
    }
    EXPECT_GT (fell, rows.size() / 10) << "losses count, too";
    EXPECT_NEAR (answer["facts"][1]["text"].toString().getDoubleValue(), sum / static_cast<double> (rows.size()), 0.006);
    for (size_t i = 0; i < rows.size(); i += rows.size() / 5)
    {
        const auto cells = rows[i]["cells"];
        const auto bars = barsOf (rows[i]["code"]);
        const auto first = std::ranges::find_if (bars, [&] (const juce::var& bar) { return bar["date"].toString() >= cells[0].toString(); });
        ASSERT_NE (first, bars.end());
        const auto next = std::next (first) == bars.end() ? first : std::next (first);           // of a paper that was written after the close
        const double price = cells[4];
        EXPECT_TRUE (price == static_cast<double> ((*first)["close"]) || price == static_cast<double> ((*next)["close"]))
            << rows[i]["name"].toString();
        EXPECT_NEAR (static_cast<double> (cells[6]), 100 * (static_cast<double> (bars.back()["close"]) / price - 1), 0.2)
            << rows[i]["name"].toString();
    }
}

TEST_F (Boards, AMonthCountsWhatItsDaysList)
{
    for (const auto& day : rowsOf (figures ("calendar?month=2024-04")["days"]))
    {
        const auto date = day["date"].toString();
        if (! date.endsWith ("0") && ! date.endsWith ("6"))
            continue;
        std::map<juce::String, int> listed, counted;
        for (const auto& row : rowsOf (figures ("day?date=" + date.toStdString())["rows"]))
            ++listed[row["cells"][0].toString()];
        for (const auto& event : rowsOf (day["events"]))
            counted[event["name"].toString()] = event["count"];
        if (const int notices = day["announcements"])
            counted[juce::String::fromUTF8 ("公告")] = notices;
        EXPECT_EQ (listed, counted) << date;
    }
    const auto rows = rowsOf (figures ("day?date=2024-04-17")["rows"]);
    const auto suspended = std::ranges::find (rows, juce::var ("SZ200613"), [] (const juce::var& row) { return row["code"]; });
    ASSERT_NE (suspended, rows.end());
    EXPECT_TRUE ((*suspended)["cells"][1].toString().endsWith (juce::String::fromUTF8 ("港元")));
}

// Its file has the whole day from the morning on.
TEST_F (Boards, AnIndexWithItsOwnHistoryDoesntBeginTheDay)
{
    dvx_fini();
    const auto history = juce::File::getCurrentWorkingDirectory().getChildFile ("market/bars/SH000001.csv");
    history.create();
    history.replaceWithText ("2024-05-09,3000,3010,2990,3005,30000000000,400000000000\n2024-05-10,3005,3020,3000,3010,30000000000,400000000000\n");
    startMarket ("2024-05-10 09:05:00");
    EXPECT_FALSE (static_cast<bool> (figures ("clock")["traded"]));
    EXPECT_EQ (figures ("summary")["state"].toString(), "before");
    EXPECT_EQ (figures ("calendar")["days"].size(), 31);
    history.getParentDirectory().deleteRecursively();
}

TEST_F (Boards, EachPageOfTheMenuIsThere)
{
    const juce::File data (DATA_FOLDER), here = juce::File::getCurrentWorkingDirectory().getChildFile ("market/www/web.tarnwick.test");
    ASSERT_TRUE (data.getSiblingFile ("dvex/www/web.tarnwick.test").copyDirectoryTo (here));
    const auto missing = get ("/nothing");
    std::set<std::string> pages;
    for (const auto& line : juce::StringArray::fromLines (data.getChildFile ("Page/web_pages.tsv").loadFileAsString()))
        if (line.contains ("#addr#"))
        {
            const auto page = get (line.fromFirstOccurrenceOf ("#addr#", false, false).upToFirstOccurrenceOf ("\t", false, false).toStdString());
            EXPECT_TRUE (page.find ("<title>") != std::string::npos && page != missing) << line;
            if (line.startsWith ("invest_"))
                pages.insert (page);
        }
    EXPECT_EQ (pages.size(), 4u) << "each kind has a page of its own";
    for (const char* outside : { "/invest?kind=..%2Fhome", "/invest?kind=.", "/invest?kind=none" })
        EXPECT_EQ (get (outside), missing) << outside;
    here.deleteRecursively();                            // other tests expect that nothing is there
}
