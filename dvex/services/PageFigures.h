// Figures of the web pages as JSON, at /figures/<name>?<fields> on every simulated host: the exchange's own, as in the program's lists.
#pragma once

#include <algorithm>
#include <optional>

#include "services/Service.h"

namespace service
{
std::string answerFigures (Library& library, const std::string& name, const runtime::Fields& fields);    // throws for an unknown name

// A table that pages show as it is: a row belongs to a security, or opens a link.
struct FigureTable
{
    enum class Kind
    {
        text, price, number,
        percent, points, money,           // signed and coloured; points: between two percentages
        part,                             // of a whole, in percent
        // Cells of these are lists:
        curve,                            // closes
        flows,                            // money of some days
        breadth,                          // how many shares rise, fall and are there
        stocks                            // cards of shares
    };
    struct Column { std::string title; Kind kind = Kind::text; };
    struct Row
    {
        std::string code, name, link;
        std::vector<json::Value> cells;
        std::string reason {};            // why the share is in the table
    };

    // What the table tells today: a few figures above it.
    struct Fact
    {
        std::string title, text, note {};
        std::optional<double> tone {};    // above 0 a gain, below a loss; none: neither
        std::string code {};              // of the security that the text names
    };

    json::Value toJson() const;

    std::vector<Column> columns;
    std::vector<Row> rows;
    std::string note;                     // of which time the figures are
    std::string guide;                    // how to read them
    std::vector<Fact> facts;
    std::string title {};                 // of a table that stands among others
    json::Value picture {};               // above the rows, as `rankingPicture` of the pages draws it
};

json::Value toJson (const std::vector<FigureTable::Fact>& facts);
FigureTable::Fact moneyFact (const char* title, double yuan, std::string note = {});                 // signed
FigureTable::Fact percentFact (const char* title, double percent, std::string note = {});            // signed

// One security. Of an unknown one, the answer is empty.
json::Value makeCompany (Library& library, const std::string& code);             // F10
FigureTable makePeers (const market::Exchange& exchange, const std::string& code);
json::Value makeAnalysis (Library& library, const std::string& code);            // 智能诊股: a score in five parts, each with its evidence
json::Value makeScores (Library& library, const std::vector<std::string>& codes);
json::Value makeOutlook (Library& library, const std::string& code);             // 专家分析: its trend, money, sectors and results now

// Beside lists: its last months, where it stands, what was written, and what the ranking knows of it.
json::Value makeGlance (Library& library, const std::string& code, const std::string& ranking);
std::vector<FigureTable> makeBackgroundTables (Library& library, const std::string& ranking, const std::string& code);

// The market. `day` and `month` are Beijing midnights, 0 the present one.
FigureTable makeRanking (Library& library, const std::string& kind);
json::Value makeRotation (const market::Exchange& exchange, const std::string& kind);    // the strongest themes of the latest days; hot: industries
json::Value makeTiles (const market::Exchange& exchange);                        // all industries for a heat map
json::Value makeDaySummary (Library& library, int64_t day);                      // of 每日特刊, and of films about a day
json::Value makeTurnover (const market::Exchange& exchange, int64_t day);
json::Value makeCalendar (Library& library, int64_t timeInMonth);
FigureTable makeDay (Library& library, int64_t day);                             // what happened then, or will

// Which articles: those of a list by its name, on these securities only, and none from before `since`. Without a word on securities: on all.
struct ArticleChoice { std::string kind; std::optional<std::vector<std::string>> codes; int64_t since = 0; };
market::Articles::Part newestArticles (Library& library, const ArticleChoice& choice, int skipped, int count);
json::Value makeArticles (Library& library, const ArticleChoice& choice, int skipped, int count);
json::Value makeArticle (Library& library, const std::string& id, const ArticleChoice& choice);              // no id: the newest one of the choice
json::Value makeAdvisers (Library& library);                                     // who writes research papers, and how their shares did since
json::Value makePapers (Library& library);                                       // the latest papers by industry

// The user.
json::Value makeAccount (Library& library, const std::string& token);            // of nobody: what visitors may use
json::Value answerAgreement (Library& library, const std::string& token, bool signsNow); // whether one waits for his signature; he may give it
json::Value makeWeChatUsers (Library& library);                                  // who may sign in by WeChat, with codes for it
json::Value makeLesson (Library& library, const std::string& userLevel);         // of the live room
json::Value noteLookAtMessages (Library& library, const std::string& token, std::optional<int> unreadAnnouncements);
json::Value keepFeedback (const Library& library, const std::string& text, const std::string& contact);

// What lessons and introductions show of the market: days that are over.
json::Value makeTrackRecord (Library& library, const std::string& source);       // how a month's picks of signals or a strategy did in 20 days
json::Value makeExampleShare (Library& library);                                 // the busiest share that all kinds of investors may buy
json::Value makeAdvice (Library& library);                                       // the part of one's capital to hold; today's northbound money
json::Value makeHoldings (Library& library);                                     // of which shares funds hold most
json::Value makeGroup (Library& library);                                        // shares of one industry, of which one moved apart
json::Value makeScreening (Library& library);                                    // how many shares each further condition leaves
json::Value makeMinutes (Library& library, const std::string& code);             // no code: the share that was traded most
json::Value makeIndustryDays (Library& library);

// What several of them are made with.
json::Object articleCard (const market::Article& article);
std::string  titleWithoutName (const market::Article& article);                  // where the name stands beside it
json::Object stockCard (const v1::Dyna& quote);
json::Object stockCard (const market::Exchange& exchange, const std::string& code);
json::Object dayRecord (const v1::HisQuote& bar, const v1::ObjInfo& info);       // a bar as charts take it, the volume in lots
std::string  periodText (const v1::Financial& figures);                          // "2026年前三季度"

// Leaves the `count` elements of a list that have the largest figures, the largest first.
template <typename Element, typename FigureOf> void keepLargest (std::vector<Element>& list, size_t count, FigureOf figureOf)
{
    count = std::min (count, list.size());
    std::ranges::partial_sort (list, list.begin() + static_cast<std::ptrdiff_t> (count), std::greater(), figureOf);
    list.resize (count);
}

// How much the price changed on the day of this bar, in percent of the close before.
inline double changeOf (const v1::HisQuote& bar) { return 100 * (bar.close / bar.previousClose - 1); }
json::Array   histogramOf (const std::vector<double>& changes);                  // how many lie up to -9, -7, ... 7, 9 percent, and above

bool    hasTradeBegun (const market::Exchange& exchange);                        // the day: shares have a price
int64_t lastClosedDay (const market::Exchange& exchange);                        // Beijing midnight of the last day that is over

json::Value makeBars (Library& library, const std::string& code, int64_t day, int daysAfter, int barsUntilDay = 60);

// Shares that fulfil the first conditions of an example on a day; the last step has all of them.
struct ScreeningStep { std::string condition; std::vector<std::string> codes; };
std::vector<ScreeningStep> screenShares (const market::Exchange& exchange, int64_t day);
}
