// Articles: every place that shows one tells the same.
#include "market_support.h"

#include <dvex/market/AnalystView.h>
#include <dvex/market/ArticleNames.h>
#include <dvex/market/Articles.h>
#include <dvex/market/Buyers.h>
#include <dvex/market/NumberText.h>
#include <dvex/market/ShareFigures.h>
#include <dvex/market/TradeAt.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <map>
#include <ranges>
#include <regex>
#include <set>

using namespace market;
using namespace market_test;

constexpr auto allSubjects = { Subject::news, Subject::announcement, Subject::research, Subject::sectors, Subject::markets };

static std::string textOf (const Articles& articles, const Article& article)
{
    std::string text = article.title;
    for (const auto& passage : articles.passages (article))
    {
        text += "\n" + passage.heading + passage.text;
        if (! passage.exhibit)
            continue;
        for (const auto& row : passage.exhibit->rows)
        {
            EXPECT_EQ (row.cells.size(), passage.exhibit->columns.size()) << article.title;
            // Who fell leads no rise, and the other way round.
            const double sign = passage.exhibit->title == "涨幅居前" ? 1 : passage.exhibit->title == "跌幅居前" ? -1 : 0;
            EXPECT_GE (row.cells[2 % row.cells.size()].tone * sign, 0) << article.title;
            for (const auto& cell : row.cells)
                text += "|" + cell.text;
        }
    }
    return text;
}

// What a program error leaves in a text.
static void expectClean (const std::string& text)
{
    for (const auto* wrong : { "{", "}", "nan", "inf", "：\n", "。。", "，，", "（）", "||", " -", "元元", "净净", "11:31", "、0只" })
        EXPECT_EQ (text.find (wrong), std::string::npos) << wrong << ": " << text;
}

// A sentence that waits for something which nothing finds is never said, and nobody misses it.
TEST (ArticleNames, AreAllFoundSomewhere)
{
    std::string finders;
    for (const auto& file : std::filesystem::directory_iterator (DATA_FOLDER "/../dvex/market"))
        if (const auto name = file.path().filename().string(); name != "ArticleNames.h" && ! name.ends_with ("Texts.cpp"))
        {
            std::ifstream source (file.path());
            finders.append (std::istreambuf_iterator<char> (source), {});
        }
    ASSERT_FALSE (finders.empty());
    const auto found = std::regex_replace (finders, std::regex ("(has|textOf) \\(\"\\w+\"\\)"), "");         // those only ask for a name
    using Names = std::span<const std::string_view>;
    for (const auto names : { Names (flagNames), Names (wordNames), Names (exhibitNames) })
        for (const auto name : names)
            EXPECT_NE (found.find ('"' + std::string (name) + '"'), std::string::npos) << name;
}

TEST (NumberText, ASmallSumIsInYuan)
{
    EXPECT_EQ (signedMoney (-3220), "-3220元");
    EXPECT_EQ (signedMoney (730000), "+73万元");
}

class MarketArticles : public ::testing::Test
{
protected:
    Exchange exchange { settingsAt ("2024-05-10 10:30:00") };
    Articles articles { exchange, 1 };
};

TEST_F (MarketArticles, EachIsFoundAgainByItsLink)
{
    for (const auto subject : allSubjects)
    {
        const auto part = articles.latest (subject, 10, 40);
        ASSERT_EQ (part.articles.size(), 40u);
        int64_t previous = exchange.now();
        for (const auto& article : part.articles)
        {
            EXPECT_LE (article.time, previous);
            previous = article.time;
            EXPECT_EQ (article.link.find ("10/xw/") != std::string::npos, subject == Subject::news);
            const auto found = articles.find ("/soft_news/info_3.0.html?url=" + article.link);
            ASSERT_TRUE (found) << article.link;
            EXPECT_EQ (found->title, article.title);
            EXPECT_EQ (found->time, article.time);
            EXPECT_FALSE (articles.passages (article).empty());
        }
    }
    for (const auto* wrong : { "", "x", "10/xw/24051116000001.html", "24051000000000", "99999999999999", "10/xw/123.html" })
        EXPECT_FALSE (articles.find (wrong)) << wrong;
}

TEST_F (MarketArticles, WhoAsksForTheLastHoursGetsNothingOlder)
{
    constexpr size_t many = 60;
    const auto since = parseTime ("2024-05-09 15:00:00");
    for (const auto& codes : { std::vector<std::string>(), { "SH000001", "SH000300", "SH600000" } })
    {
        std::vector<std::string> expected, found;
        for (const auto& article : articles.latest (Subject::markets, 0, many, codes).articles)
            if (article.time >= since)
                expected.push_back (article.id);
        for (const auto& article : articles.latest (std::vector { Subject::markets }, 0, many, codes, since).articles)
            found.push_back (article.id);
        EXPECT_EQ (found, expected);
        EXPECT_GT (found.size(), 2u) << "of the evening before, too";
    }
}

// During trade, titles tell of the trade so far, and in the evening of the day.
TEST_F (MarketArticles, ATitleTellsOfTheTradeOfItsTime)
{
    std::map<std::string, int> compared;
    for (const auto& article : articles.latest (Subject::news, 0, 1500).articles)
        for (const std::string when : { "盘中", "" })
        {
            const auto day = beijingMidnight (article.time);
            const auto text = article.title.substr (std::min (article.title.size(), article.name.size() + when.size()));
            if (! article.title.starts_with (article.name + when) || ! (text.starts_with ("涨") || text.starts_with ("跌"))
                || std::isdigit (static_cast<unsigned char> (text[3])) == 0)
                continue;
            const double change = std::stod (text.substr (3)) * (text.starts_with ("涨") ? 1 : -1);
            double expected = 0;
            if (when == "盘中")
            {
                const auto trade = exchange.minutes (article.code, day);
                for (const auto& minute : trade.minutes)
                    if (minute.time <= article.time)
                        expected = 100 * (minute.close / trade.head.previousClose - 1);
            }
            else
            {
                const auto bars = exchange.bars (article.code, 5, 2, day + secondsPerDay, Adjustment::forward);
                expected = 100 * (bars[1].close / bars[0].close - 1);
                EXPECT_EQ (bars[1].time, day) << "suspended: " << article.title;
            }
            EXPECT_DOUBLE_EQ (change, std::round (expected * 100 + std::copysign (1e-6, expected)) / 100) << article.title;     // halves go up
            EXPECT_GE (std::abs (change), 1.99) << "worth a line";
            ++compared[when];
        }
    for (const auto* when : { "盘中", "" })
        EXPECT_GT (compared[when], 5) << when;
}

TEST_F (MarketArticles, SayWhatTheirFiguresSay)
{
    for (const auto subject : allSubjects)
        for (const size_t first : { size_t { 0 }, size_t { 60 } })
            for (const auto& article : articles.latest (subject, first, 20).articles)
            {
                const auto text = textOf (articles, article);
                expectClean (text);
                EXPECT_FALSE (std::regex_search (text, std::regex ("上证50[^。]*。其中"))) << "whose shares: " << text;
                EXPECT_GT (article.title.size(), article.name.size() + 6) << "nothing but a name";
            }

    // After some days at the limit, the sum is that of these days.
    int sums = 0;
    for (const auto& article : articles.latest (Subject::news, 0, 400).articles)
        if (article.title.find ("连板") != std::string::npos)
        {
            const auto text = textOf (articles, article);
            std::smatch found;
            ASSERT_TRUE (std::regex_search (text, found, std::regex ("连续第([0-9]+)个交易日，期间累计涨([0-9.]+)%"))) << text;
            const auto bars = exchange.bars (article.code, dayPeriod, std::stoul (found[1]) + 1,
                                             beijingMidnight (article.time) + secondsPerDay, Adjustment::forward);
            EXPECT_NEAR (std::stod (found[2]), 100 * (bars.back().close / bars.front().close - 1), 0.011) << text;
            ++sums;
        }
    EXPECT_GT (sums, 3);
}

// What the headlines of research papers claim, and how the figures of that time must be.
TEST_F (MarketArticles, AThesisFollowsFromTheFigures)
{
    using View = AnalystView;
    const auto growth = [] (const View& view) { return view.periods[0].profitGrowth(); };
    const auto former = [] (const View& view) { return view.periods[1].profitGrowth(); };
    const auto ahead = [] (const View& view) { return view.periods[0].profitGrowth() - view.peers().medianGrowth; };
    const struct { const char* claim; std::function<bool (const View&)> isSo; } claims[] {
        { "季度利润(提速|增速升至|增长加快)", [&] (const View& view) { return growth (view) > former (view) && former (view) > 0; } },
        { "季度利润(增速降至|增长放慢|仅增)", [&] (const View& view) { return growth (view) < former (view) && growth (view) > 0; } },
        { "恢复增长|止跌|由降转增", [&] (const View& view) { return growth (view) > 0 && former (view) < 0; } },
        { "季度提速", [&] (const View& view) { return growth (view) > former (view); } },
        { "季度放缓", [&] (const View& view) { return growth (view) < former (view); } },
        { "由增转降|掉头|转跌", [&] (const View& view) { return growth (view) < 0 && former (view) > 0; } },
        { "增收不增利", [&] (const View& view) { return growth (view) < 0 && view.periods[0].incomeGrowth() > 0; } },
        { "领先同业|快于多数同业|降幅小于同业|增速(却|也)更高", [&] (const View& view) { return ahead (view) > 0; } },
        { "慢于同业|弱于同业|落后同业|增速(却|也)更低", [&] (const View& view) { return ahead (view) < 0; } },
        { "亏损(仍在)?扩大", [] (const View& view) { return ! view.isProfitable() && view.periods[0].profit < view.periods[0].profitYearBefore; } },
        { "亏损(正在|已|却在)?收窄", [] (const View& view) { return ! view.isProfitable() && view.periods[0].profit > view.periods[0].profitYearBefore; } },
        { "扭亏", [] (const View& view) { return view.isProfitable() && view.yearToDate.changedSign(); } },
        { "转亏", [] (const View& view) { return ! view.isProfitable() && view.yearToDate.changedSign(); } },
        { "净利率(却)?升至", [] (const View& view) { return view.periods[0].margin() > view.periods[0].marginYearBefore(); } },
        { "净利率(却)?降至", [] (const View& view) { return view.periods[0].margin() < view.periods[0].marginYearBefore(); } },
        { "倍，低于同业|估值(比同业低|仍?低于同业)", [] (const View& view) { return view.isPeComparable() && view.percentAboveMedianPe() < 0; } },
        { "倍，高于同业|估值(比同业高|仍?高于同业)", [] (const View& view) { return view.isPeComparable() && view.percentAboveMedianPe() > 0; } },
    };
    const std::pair<const char*, const char*> deeds[] {
        { "新中标", "中标" }, { "海外订单", "海外订单" }, { "供货合同", "供货合同" }, { "减单", "削减订单" },
        { "收购", "收购" }, { "增发", "增发" }, { "扩产", "扩建" }, { "提价", "上调主要产品价格" },
        { "检修", "检修" }, { "索赔", "索赔" }, { "新药", "新药" } };
    std::map<std::string, int> made;
    for (const auto* time : { "2024-05-10 18:00:00", "2024-09-02 18:00:00", "2024-11-04 18:00:00", "2024-12-30 18:00:00", "2025-04-18 18:00:00" })
    {
        exchange.moveClock (parseTime (time));
        std::vector<std::string> screen;
        for (const auto& paper : articles.latest (Subject::research, 0, 250).articles)
        {
            const auto thesis = paper.title.substr (paper.title.find ("：") + 3);
            EXPECT_EQ (std::ranges::count (screen, thesis), 0) << "twice on a screen: " << paper.title << " " << timeText (paper.time);
            screen.push_back (thesis);
            constexpr size_t lines = 25;
            if (screen.size() == lines)
                screen.erase (screen.begin());

            const View view (exchange, paper.code, paper.time);
            for (const auto& [claim, isSo] : claims)
                if (std::regex_search (thesis, std::regex (claim)))
                {
                    EXPECT_TRUE (isSo (view)) << paper.title << " " << timeText (paper.time);
                    ++made[claim];
                }
            // What a company did was in its news.
            for (const auto& [deed, news] : deeds)
                if (thesis.find (deed) != std::string::npos)
                {
                    EXPECT_TRUE (std::ranges::any_of (articles.ofSecurity (paper.code, { Subject::news }), [&] (const Article& each)
                    {
                        return each.time < paper.time && each.time > paper.time - 50 * secondsPerDay
                            && each.title.find (news) != std::string::npos;
                    })) << paper.title << " " << timeText (paper.time);
                    ++made["deeds"];
                }
            if (std::smatch found;
                std::regex_search (thesis, found, std::regex ("(季度|年)利润[^，]*(增|升|降|跌)[^，0-9增升降跌]*([0-9.]+)%"))
                && thesis.find ("预计") == std::string::npos)
            {
                const bool isFall = (found[2] == "降" || found[2] == "跌") && thesis.find ("增速降") == std::string::npos;
                const bool isYearSoFar = thesis.find ("上半年利润") != std::string::npos || thesis.find ("前三季度利润") != std::string::npos;
                const double told = isYearSoFar ? view.yearToDate.profitGrowth() : growth (view);
                EXPECT_NEAR (std::stod (found[3]), std::abs (told), 0.51) << paper.title << " " << timeText (paper.time);
                EXPECT_EQ (isFall, told < 0) << paper.title << " " << timeText (paper.time);
            }
        }
    }
    for (const auto& [claim, isSo] : claims)
        EXPECT_GT (made[claim], 0) << claim;
    EXPECT_GT (made["deeds"], 20);
}

// On the morning of a paper, lists and F10 showed the figures that it builds on.
TEST_F (MarketArticles, APaperKnowsWhatWasKnown)
{
    const auto papers = articles.latest (Subject::research, 0, 600).articles;
    Exchange then { settingsAt ("2024-04-15 09:20:00") };
    int compared = 0;
    for (const auto& paper : papers)
        if (beijingMidnight (paper.time) == then.currentDay())
        {
            const AnalystView view (exchange, paper.code, paper.time);
            const auto report = then.financial (paper.code);
            const auto quote = then.snapshot (paper.code).quote;
            EXPECT_EQ (view.yearToDate.profit, report->supplement()->netProfit) << paper.title;
            EXPECT_EQ (view.yearToDate.income, report->supplement()->primeOperationIncome) << paper.title;
            EXPECT_EQ (view.yearToDate.changedSign(), std::isnan (report->profitGrowth)) << paper.title;
            EXPECT_FALSE (std::abs (view.yearToDate.profitGrowth() - report->profitGrowth) > 0.01) << paper.title;
            EXPECT_NEAR (view.valuation().pe, quote.pe, 0.01) << paper.title;
            EXPECT_NEAR (view.valuation().pb, quote.pb, 0.01) << paper.title;
            std::string text;
            for (const auto& passage : articles.passages (paper))
                text += passage.text;
            EXPECT_NE (text.find (fixedText (std::abs (report->incomeGrowth), 2) + "%"), std::string::npos) << text;
            EXPECT_NE (text.find (fixedText (quote.pe > 0 && ! view.hasLossAndProfit() ? quote.pe : quote.pb, 2) + "倍"), std::string::npos) << text;
            ++compared;
        }
    EXPECT_GE (compared, 10);
}

// Companies turn from a profit to a loss and back. Their reports and previews say so, and what follows from a loss comes true.
TEST_F (MarketArticles, TellWhichCompaniesTurned)
{
    std::map<bool, int> turned;
    for (const auto& company : exchange.securities())
    {
        const auto years = exchange.annualReports (company.code, 2);
        if (years.size() < 2 || (years[0].profit > 0) == (years[1].profit > 0))
            continue;
        const bool isProfitable = years[0].profit > 0;
        ++turned[isProfitable];
        std::string titles;
        for (const auto& article : articles.ofSecurity (company.code))
            titles += article.title + "\n";
        for (const std::string words : { isProfitable ? "2023年扭亏为盈" : "由盈转亏，2023年", isProfitable ? "2023年年度业绩预告（预计扭亏为盈）" : "2023年年度业绩预告（预计亏损" })
            EXPECT_NE (titles.find (words), std::string::npos) << words << "\n" << titles;
        EXPECT_EQ (years[0].equity > years[1].equity, isProfitable) << company.name;
        for (const auto& payment : exchange.dividends (company.code, 1))
            EXPECT_FALSE (isProfitable && dateText (payment.day).starts_with ("2023")) << company.name << " paid after a loss";

        // Analysts saw it coming, but not before the year's first report. They wait for it each year: else a missing forecast would tell who turns.
        int foreseen = 0;
        int64_t former = 0;
        for (const auto& forecast : exchange.figures().forecasts (company.code))
        {
            const auto firstQuarter = exchange.figures().publishedOn (company.code, yearOf (forecast.lastDay) + 1, 1);
            EXPECT_GT (forecast.published, firstQuarter) << company.name;
            EXPECT_LT (forecast.published, forecast.lastDay == former ? newest : firstQuarter + 45 * secondsPerDay) << company.name;
            former = forecast.lastDay;
            if (yearOf (forecast.lastDay) == years[1].year)
            {
                EXPECT_NEAR (forecast.profit / years[0].profit, 1, 0.2) << company.name;
                EXPECT_NEAR (forecast.income / years[1].income, 1, 0.5) << company.name;
                ++foreseen;
            }
        }
        EXPECT_GT (foreseen, 0) << company.name;
    }
    EXPECT_GT (turned[true], 10);
    EXPECT_GT (turned[false], 10);
}

// A profit grows by no percentage out of a loss: papers tell the sums of both years.
TEST_F (MarketArticles, PapersTellOfATurnBySums)
{
    std::map<std::pair<int, bool>, int> told;
    for (const auto* time : { "2024-05-10 18:00:00", "2024-09-10 18:00:00", "2024-11-20 18:00:00", "2025-04-18 18:00:00" })
    {
        exchange.moveClock (parseTime (time));
        for (const auto& paper : articles.between (Subject::research, exchange.now() - 40 * secondsPerDay, exchange.now()))
        {
            const AnalystView view (exchange, paper.code, paper.time);
            if (! view.hasFinancialReport() || ! view.yearToDate.changedSign())
                continue;
            const auto text = textOf (articles, paper);
            expectClean (text);
            if (std::smatch found; std::regex_search (text, found, std::regex ("毛利率([0-9.]+)%，上年(?:同期)?为([0-9.]+)%，相差不大")))
            {
                EXPECT_NEAR (std::stod (found[1]), std::stod (found[2]), 2) << text;
            }
            for (const double sum : { view.lastQuarter.profit, view.lastQuarter.profitYearBefore })
            {
                const auto result = (sum > 0 ? "净利润" : "净亏损") + moneyText (std::abs (sum));
                EXPECT_NE (text.find (result), std::string::npos) << text;
                for (const auto* growth : { "，同比增长", "，同比下降", "，亏损同比" })
                    EXPECT_EQ (text.find (result + growth), std::string::npos) << text;
            }
            EXPECT_NE (text.find (view.isProfitable() ? "扭亏为盈" : "由盈转亏"), std::string::npos) << text;
            if (const auto drawback = text.find ("时间还短"); drawback != std::string::npos)
            {
                EXPECT_LT (text.find ("净亏损", drawback), text.find ("。", drawback)) << "a profit is none: " << text;
            }

            // Companies that turned, too, count among those that earn money.
            if (std::smatch found; std::regex_search (text, found, std::regex ("([0-9]+)家公司中，([0-9]+)家盈利")))
            {
                const auto& figures = exchange.figures();
                const int year = view.latest().year, quarter = view.latest().quarter;
                const auto isProfitable = [&] (const std::string& code)
                {
                    if (exchange.showsRareEvent (code) || figures.publishedOn (code, year, quarter) > paper.time)
                        return false;
                    return figures.ofQuarter (code, year, quarter)->supplement()->netProfit > 0;
                };
                EXPECT_EQ (std::stoi (found[2]), std::ranges::count_if (view.industry->members, isProfitable)) << text;
            }
            ++told[{ view.latest().quarter, view.isProfitable() }];
        }
    }
    for (int quarter = 1; quarter <= 4; ++quarter)
        for (const bool isProfitable : { true, false })
            EXPECT_GT ((told[{ quarter, isProfitable }]), 0) << quarter << isProfitable;
}

TEST_F (MarketArticles, ARatingFollowsTheLastOneOfItsHouse)
{
    std::map<std::string, int> said;
    for (const auto& code : sampleOfShares (exchange, 20))
    {
        std::string before;
        auto papers = articles.ofSecurity (code, { Subject::research });
        for (const auto& paper : std::ranges::reverse_view (papers))
        {
            std::string rating, text;
            for (const auto& passage : articles.passages (paper))
            {
                text += passage.text;
                if (rating.empty() && passage.exhibit)
                    rating = passage.exhibit->rows[0].cells[0].text;
            }
            EXPECT_NE (text.find (rating + "”"), std::string::npos) << text;
            EXPECT_EQ (text.find ("首次给予") != std::string::npos, articles.isFirstPaper (paper)) << text;
            EXPECT_FALSE (std::regex_search (text, std::regex ("由([-0-9.]+%)变为\\1"))) << "nothing changed: " << text;
            for (const auto* word : { "维持", "上调", "下调" })
                if (! before.empty() && text.find (std::string (word == std::string ("维持") ? "维持“" : word + std::string ("至“"))) != std::string::npos)
                {
                    const std::vector<std::string> order { "减持", "中性", "增持", "买入" };
                    const auto change = std::ranges::find (order, rating) - std::ranges::find (order, before);
                    EXPECT_TRUE (word == std::string ("维持") ? change == 0 : word == std::string ("上调") ? change > 0 : change < 0)
                        << before << " " << text;
                    ++said[word];
                }
            before = rating;
        }
    }
    EXPECT_GT (said["维持"], 10);
    EXPECT_GT (said["上调"], 3);
    EXPECT_GT (said["下调"], 3);
}

TEST_F (MarketArticles, ACompanyDoesntSayTheSameTwice)
{
    constexpr auto soon = 35 * secondsPerDay;
    size_t buybacks = 0;
    for (const auto& code : sampleOfShares (exchange, 25))
    {
        std::map<std::string, int64_t> said;
        std::string laterNumber = "9999-999";
        double laterShares = std::numeric_limits<double>::max();
        int64_t laterTime = 0;
        for (const auto& article : articles.ofSecurity (code, { Subject::news, Subject::announcement, Subject::research }))
        {
            const auto [former, isNew] = said.emplace (article.title, article.time);
            EXPECT_TRUE (isNew || former->second - article.time > soon) << article.title << " " << timeText (article.time);
            former->second = article.time;
            if (article.subject != Subject::announcement)
                continue;
            const auto passages = articles.passages (article);
            const auto number = passages[0].text.substr (passages[0].text.rfind ("：") + 3);
            EXPECT_LT (number, laterNumber) << article.title << " " << timeText (article.time);
            laterNumber = number;
            if (std::smatch year; std::regex_search (article.title, year, std::regex ("召开([0-9]+年)第")))
            {
                EXPECT_NE (passages[3].text.find ("定于" + year[1].str()), std::string::npos) << "held in another year: " << passages[3].text;
            }
            // The total of a buyback grows as long as it lasts.
            const std::string words = "累计回购股份";
            for (const auto& passage : passages)
                if (const auto place = passage.text.find (words); place != std::string::npos)
                {
                    const double shares = std::stod (passage.text.substr (place + words.size()));
                    EXPECT_TRUE (laterTime - article.time > 2 * soon || shares < laterShares) << article.title << " " << timeText (article.time);
                    laterShares = shares;
                    laterTime = article.time;
                    ++buybacks;
                }
        }
    }
    EXPECT_GT (buybacks, 50u);
}

// What the calendar, the rankings and F10 tell of a company, it has announced, in the same figures.
TEST (Announcements, TellWhatHappens)
{
    using Kind = CompanyEvent::Kind;
    std::map<std::string, int> told;
    for (const std::string date : { "2026-04-28", "2026-06-10", "2026-08-27" })
    {
        Exchange exchange { settingsAt (date + " 08:30:00") };
        const Articles articles { exchange, 1 };
        articles.latest (Subject::announcement, 0, 1);                   // somebody looks in the morning, when some have come already
        exchange.moveClock (parseTime (date + " 21:30:00"));
        const auto today = beijingMidnight (exchange.now());
        std::multimap<std::string, std::string> texts;                   // of the last days, by share and day
        for (const auto& article : articles.between (Subject::announcement, today - 12 * secondsPerDay, exchange.now() + 1))
        {
            const auto text = textOf (articles, article);
            expectClean (text);
            EXPECT_TRUE (articles.find (article.id)) << article.title;
            EXPECT_NE (text.find ("特此公告。\n" + article.name + "董事会　　20"), std::string::npos) << text;
            texts.emplace (article.code + dateText (article.time), text);
            if (std::smatch growth; std::regex_search (text, growth, std::regex ("净利润(?:\\|[^|]+){2}\\|([+-][0-9.]+)%\\|"
                                                                                 "基本每股收益(?:\\|[^|]+){2}\\|([+-][0-9.]+)%")))
            {
                EXPECT_NEAR (std::stod (growth[1]), std::stod (growth[2]), 5) << "bonus shares: " << text;
            }
        }
        const auto expect = [&] (const std::string& code, int64_t day, const std::vector<std::string>& words)
        {
            if (code == "SH600000")
                return;
            const auto [first, last] = texts.equal_range (code + dateText (day));
            EXPECT_TRUE (std::any_of (first, last, [&] (const auto& text)
            {
                return std::ranges::all_of (words, [&] (const auto& word) { return text.second.find (word) != std::string::npos; });
            })) << code << " " << dateText (day) << " " << words[0] << " " << words.back();
            ++told[words[0]];
        };

        for (const auto& event : exchange.events (today - 4 * secondsPerDay, today))
            if (event.kind == Kind::suspension)
                expect (event.code, event.day, { "停牌公告" });
            else if (event.kind == Kind::resumption)
                expect (event.code, event.day, { "复牌", "停牌" + std::to_string (event.daysSuspended) + "个交易日" });
            else if (const auto latest = exchange.financial (event.code); event.kind == Kind::report && latest != nullptr
                && latest->supplement()->period == std::to_string (event.year) + (event.quarter == 2 ? "-06-30" : "-03-31"))
                expect (event.code, event.day, { "报告", "资产负债率" + fixedText (latest->debtRatio, 2) + "%",
                                                 "|" + fixedText (latest->roe, 2) + "%",
                                                 "|" + fixedText (latest->basicEps, 2) + "元" });
        for (const auto& event : exchange.events (today + secondsPerDay, today + 7 * secondsPerDay))
            if (event.kind == Kind::exRights && event.dividend.cash > 0)
                expect (event.code, midnightOf (tradingDayNumber (event.day) - 5),
                        { "权益分派", "除权除息日为", "派" + fixedText (10 * event.dividend.cash, 2) + "元" });
        for (const auto& trade : exchange.buyers().executiveTrades (today - 4 * secondsPerDay, exchange.now()))
            expect (trade.code, trade.day, { trade.shares > 0 ? "增持公司股份的公告" : "减持公司股份结果的公告",
                                             trade.post + trade.name, "|" + fixedText (trade.price, 2) + "|" });

        // What a company has done, its own announcement tells before the papers do, with the same sum.
        for (const auto& news : articles.between (Subject::news, today - 4 * secondsPerDay, exchange.now()))
            if (std::smatch found;
                std::regex_search (news.title, found, std::regex ("(中标|收购|扩建|索赔|海外订单|合资公司|供货合同|许可合同|拿下|募资)"))
                && news.code != "SH600000")
            {
                std::smatch sum;
                ASSERT_TRUE (std::regex_search (news.title, sum, std::regex ("[0-9.]+(万|亿)元"))) << news.title;
                expect (news.code, news.time, { "公司", sum[0] });
                // The same as in research papers.
                if (const auto text = textOf (articles, news); text.find ("行业中位数为") != std::string::npos)
                {
                    EXPECT_NE (text.find ("行业中位数为" + fixedText (AnalystView (exchange, news.code, news.time).medianPe(), 2) + "倍"),
                               std::string::npos) << text;
                }
                if (std::smatch year; std::regex_search (news.title, year, std::regex ("相当于(.*)营收")))
                {
                    EXPECT_NE (textOf (articles, news).find ("公司" + year[1].str() + "营业收入"), std::string::npos) << news.title;
                }
                EXPECT_TRUE (std::ranges::any_of (articles.ofSecurity (news.code, { Subject::announcement }), [&] (const Article& notice)
                {
                    return notice.time < news.time && notice.time > news.time - 3600;
                })) << news.title;
            }

        // Whatever moved by 20 % within three days, or 30 %, measured against the index.
        const auto days = today - 4 * secondsPerDay;
        for (const auto& swing : exchange.buyers().swings (days, today))
        {
            const auto bars = exchange.bars (swing.code, dayPeriod, static_cast<size_t> (swing.days) + 1,
                                             swing.day + secondsPerDay, Adjustment::forward);
            const double change = 100 * (bars.back().close / bars.front().close - 1);
            EXPECT_GT (std::abs (change),
                       exchange.find (swing.code)->limit < 0.07 ? 8 : exchange.find (swing.code)->limit > 0.15 ? 22 : 14)
                << swing.code;
            EXPECT_GT (change * swing.deviation, 0) << swing.code;
            expect (swing.code, swing.day, { "异常波动", fixedText (std::abs (swing.deviation), 2) + "%" });
        }
    }
    for (const auto* each : { "停牌公告", "复牌", "报告", "权益分派", "增持公司股份的公告", "减持公司股份结果的公告", "异常波动", "公司" })
        EXPECT_GT (told[each], 3) << each;
    EXPECT_GT (told["报告"], 300);
}

// Four shares have the names of companies that exist.
TEST (Announcements, MakeUpNothingBadAboutRealCompanies)
{
    const Exchange exchange { settingsAt ("2026-12-31 10:30:00") };
    const Articles articles { exchange, 1 };
    for (const auto* code : { "SH600000", "SZ000001", "SZ000002", "SH600519" })
        for (const auto& article : articles.ofSecurity (code))
            EXPECT_FALSE (std::regex_search (article.title, std::regex ("罚|索赔|削减订单|停产"))) << article.title;
}

// Months before its report, a company with a loss or a very different profit gives a range that the report keeps to.
TEST (Announcements, AReportKeepsToItsPreview)
{
    const Exchange exchange { settingsAt ("2026-07-20 12:00:00") };
    const Articles articles { exchange, 1 };
    int previews = 0, reports = 0;
    for (const auto& code : sampleOfShares (exchange, 9))
    {
        const auto result = exchange.figures().ofQuarter (code, 2025, 4), before = exchange.figures().ofQuarter (code, 2024, 4);
        if (result == nullptr || code == "SH600000")
            continue;
        ++reports;
        const double profit = result->supplement()->netProfit, former = before->supplement()->netProfit;
        const bool isExpected = profit <= 0 || former <= 0 || std::abs (profit / former - 1) >= 0.5;
        const auto notices = articles.ofSecurity (code, { Subject::announcement });
        const auto preview = std::ranges::find_if (notices, [] (const Article& notice)
        {
            return notice.title.find ("2025年年度业绩预告") != std::string::npos;
        });
        ASSERT_EQ (preview != notices.end(), isExpected) << code;
        if (! isExpected)
            continue;
        ++previews;
        const auto text = textOf (articles, *preview);
        expectClean (text);
        std::smatch range;
        ASSERT_TRUE (std::regex_search (text, range, std::regex ("为([0-9.]+)(万|亿)元至([0-9.]+)(万|亿)元"))) << text;
        const auto yuan = [&] (size_t i) { return std::stod (range[i]) * (range[i + 1] == "万" ? 1e4 : 1e8); };
        EXPECT_LE (yuan (1), std::abs (profit)) << text;
        EXPECT_GE (yuan (3), std::abs (profit)) << text;
        EXPECT_EQ (text.find ("净亏损为") != std::string::npos, profit <= 0) << text;
        if (profit <= 0)
        {
            EXPECT_NEAR (result->equity - before->equity, profit, -0.3 * profit) << "a loss eats up as much of the equity: " << code;
        }
    }
    EXPECT_GT (previews, 30);
    EXPECT_GT (reports, 2 * previews);
}

// Banks have no gross margin. That of others is told even if it is the same as a year before.
TEST_F (MarketArticles, AReportTellsAGrossMarginThatStayed)
{
    const auto marginOf = [&] (const std::string& code, int year)
    {
        const auto report = exchange.figures().ofQuarter (code, year, 2);
        return report != nullptr ? report->grossMargin : std::nan ("");
    };
    const auto steady = std::ranges::find_if (exchange.securities(), [&] (const v1::ObjInfo& info)
    {
        return info.type == securityTypes::share && marginOf (info.code, 2023) == marginOf (info.code, 2022);
    });
    ASSERT_NE (steady, exchange.securities().end());
    const std::string bank = "SZ000001";
    for (const auto& code : { steady->code, bank })
    {
        const auto notices = articles.ofSecurity (code, { Subject::announcement });
        const auto report = std::ranges::find_if (notices, [] (const Article& each) { return each.title.find ("2023年半年度报告") != std::string::npos; });
        ASSERT_NE (report, notices.end()) << code;
        EXPECT_EQ (textOf (articles, *report).find ("|毛利率|") != std::string::npos, code != bank) << code;
    }
}

TEST (Announcements, FitTheBusinessOfTheCompany)
{
    const Exchange exchange { settingsAt ("2024-05-10 18:00:00") };
    const Articles articles { exchange, 1 };
    const std::map<std::string, const char*> unfit { { "房地产", "海外订单|专利" }, { "银行", "担保|补助" }, { "软件开发", "供货合同|工业用地" }, { "医疗服务", "新药|门店" } };
    for (const auto* industry : exchange.sectorsOfType (v1::eBlockType::industry))
        for (const auto& code : unfit.contains (industry->name) ? industry->members : std::vector<std::string>())
            for (const auto& notice : articles.ofSecurity (code, { Subject::announcement }))
                EXPECT_FALSE (std::regex_search (notice.title, std::regex (unfit.at (industry->name)))) << notice.title;
}

TEST_F (MarketArticles, ATitleSaysWhichSectorItIsAbout)
{
    std::map<std::string, std::string> codes;
    for (const auto& article : articles.latest (Subject::sectors, 0, 200).articles)
        EXPECT_EQ (codes.emplace (article.title.substr (0, article.title.find ("板块")), article.code).first->second, article.code) << article.title;
}

// In a trade with large incomes and low prices, too.
TEST_F (MarketArticles, NewSharesAreAtMostThreeTenthsOfTheOldOnes)
{
    for (const auto* industry : exchange.sectorsOfType (v1::eBlockType::industry))
        for (const auto& code : industry->name == "钢铁" || industry->name == "建筑装饰" ? industry->members : std::vector<std::string>())
            for (const auto& news : articles.ofSecurity (code, { Subject::news }))
                if (std::smatch sum; std::regex_search (news.title, sum, std::regex ("募资([0-9.]+)(万|亿)元")))
                {
                    EXPECT_LE (std::stod (sum[1]) * (sum[2] == "亿" ? 1e8 : 1e4),
                               0.3 * exchange.figures().valuation (code, news.time).value) << news.title;
                }
}

TEST_F (MarketArticles, StayAsTheyWereWritten)
{
    std::map<std::string, std::vector<Passage>> texts;
    for (const auto* time : { "2024-05-10 10:30:00", "2024-05-10 18:00:00", "2024-05-11 16:00:00" })             // a Saturday
    {
        exchange.moveClock (parseTime (time));
        for (const auto subject : allSubjects)
            for (const auto& article : articles.latest (subject, 0, 30).articles)
                texts[article.id] = articles.passages (article);
    }
    exchange.moveClock (parseTime ("2024-07-22 10:30:00"));                      // most shares went ex-rights meanwhile
    for (const auto& [id, text] : texts)
        EXPECT_EQ (articles.passages (*articles.find (id)), text) << articles.find (id)->title;
}

TEST_F (MarketArticles, TheFirstBankHasNewsOnTenOfSixtyDays)
{
    const auto days = exchange.tradingDays();
    const auto today = std::find (days.begin(), days.end(), exchange.currentDay());
    std::map<int64_t, int> items;
    for (const auto& article : articles.ofSecurity ("SH600000"))
        if (const auto day = beijingMidnight (article.time); day > *(today - 60))
            ++items[day];
    EXPECT_EQ (items.size(), 10u);
    EXPECT_EQ (std::count_if (items.begin(), items.end(), [] (const auto& day) { return day.second == 3; }), 1);
    std::set<int> distances;
    for (auto day = std::next (items.begin()); day != items.end(); ++day)
        distances.insert (tradingDayNumber (day->first) - tradingDayNumber (std::prev (day)->first));
    EXPECT_GT (distances.size(), 3u) << "news doesn't come by the clock";
}

TEST_F (MarketArticles, OnlyWhatHasHappenedIsKnown)
{
    Exchange later { settingsAt ("2024-05-10 23:00:00") };
    Articles evening { later, 1 };
    const auto before = articles.latest (Subject::announcement, 0, 1), after = evening.latest (Subject::announcement, 0, 1);
    EXPECT_GT (after.total, before.total + 20);
    EXPECT_FALSE (articles.find (after.articles[0].id));

    std::set<std::string> researched;
    const auto month = exchange.now() - 30 * secondsPerDay;
    for (const auto& article : articles.latest (Subject::research, 0, 3000).articles)
        if (article.time >= month)
            researched.insert (article.code);
    const auto codes = articles.codesSince (Subject::research, month);
    EXPECT_EQ (std::set<std::string> (codes.begin(), codes.end()), researched);
}

TEST_F (MarketArticles, AFirstPaperHasNoneBeforeIt)
{
    std::vector<std::string> first;
    for (int day = 0; day < 20; ++day)
    {
        exchange.moveClock (exchange.now() + secondsPerDay);
        for (const auto& paper : articles.between (Subject::research, exchange.now() - secondsPerDay, exchange.now()))
        {
            const bool isAlone = articles.ofSecurity (paper.code, { Subject::research }).size() == 1;
            EXPECT_EQ (articles.isFirstPaper (paper), isAlone) << paper.title;
            if (isAlone)
                first.push_back (paper.id);
        }
    }
    ASSERT_GT (first.size(), 5u);
    const auto found = articles.firstPapers (exchange.now(), first.size());
    EXPECT_TRUE (std::ranges::is_permutation (first, found, {}, {}, &Article::id));
    EXPECT_TRUE (std::ranges::is_sorted (found, std::greater(), &Article::time));

    for (const auto& code : exchange.findBlock ("SH000300")->members)
        EXPECT_TRUE (articles.dayOfLastPaper (code, exchange.now()) == 0 || ! articles.ofSecurity (code, { Subject::research }).empty()) << code;
}

TEST_F (MarketArticles, NothingIsWrittenInTheMiddleOfAHoliday)
{
    const auto first = parseTime ("2024-05-01"), last = parseTime ("2024-05-05");
    for (const auto subject : allSubjects)
        EXPECT_TRUE (articles.between (subject, first + secondsPerDay, last).empty());
    EXPECT_FALSE (articles.between (Subject::announcement, last, last + secondsPerDay).empty());
}

TEST_F (MarketArticles, NothingIsWrittenAboutAShareBeforeItIsListed)
{
    for (const auto& code : sampleOfShares (exchange, 50))
    {
        const auto list = articles.ofSecurity (code, { Subject::news, Subject::announcement, Subject::research });
        EXPECT_TRUE (list.empty() || ! exchange.bars (code, dayPeriod, 1, list.back().time + secondsPerDay, Adjustment::none).empty()) << code;
    }
}

TEST_F (MarketArticles, ATrendBeginsWithTheFirstDayOfAYoungShare)
{
    const auto& share = *exchange.find ("SZ002950");
    const auto first = exchange.dayBars (share.code, 60, exchange.now())[0].time, second = midnightOf (tradingDayNumber (first) + 1);
    EXPECT_EQ (Trend (exchange, share, TradeAt (exchange, share, second + clock_times::open + 3600)).firstDay, first);
}

TEST_F (MarketArticles, AnEveningKnowsOneSumOfTheMarketsMoney)
{
    std::map<int64_t, std::string> sums;
    for (const auto& article : articles.latest (Subject::markets, 0, 40).articles)
    {
        const auto day = beijingMidnight (article.time);
        const auto text = article.time < day + clock_times::close ? "" : textOf (articles, article);
        if (std::smatch sum; std::regex_search (text, sum, std::regex ("(^|。)主力资金全天(净流[^，]*)")))
        {
            EXPECT_EQ (sums.emplace (day, sum[2]).first->second, sum[2]) << article.title << " " << timeText (article.time);
        }
    }
    EXPECT_GT (sums.size(), 5u);
}

// Who looks in the morning finds what has happened since the opening, as the lists showed it at that time.
TEST_F (MarketArticles, TellHowTheMorningGoes)
{
    const auto today = articles.latest ({ Subject::markets, Subject::sectors }, 0, 2).articles;
    for (const auto& article : today)
        EXPECT_EQ (beijingMidnight (article.time), exchange.currentDay()) << article.title;

    Exchange then { settingsAt ("2024-05-10 10:00:00") };
    int rising = 0;
    for (const auto& info : then.securities())
        if (info.type == 9 && ! then.showsRareEvent (info.code))
        {
            const auto quote = then.snapshot (info.code).quote;
            rising += quote.last > quote.previousClose;
        }
    const auto newest = articles.latest (Subject::markets, 0, 1).articles[0];
    EXPECT_NE (articles.passages (newest)[0].text.find (std::to_string (rising) + "只股票上涨"), std::string::npos) << newest.title << " " << rising;
}
