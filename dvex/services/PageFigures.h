// Figures of the web pages as JSON, at /figures/<name>?<fields> on every simulated host. They are the exchange's own, so a
// ranking or an article agrees with the program's lists whatever the seed and the day.
#pragma once

#include <optional>

#include "services/Service.h"

namespace service
{
std::string answerFigures (Library& library, const std::string& name, const runtime::Fields& fields);    // throws for an unknown name

// A table that pages show as it is: a row belongs to a security, or opens a link.
struct FigureTable
{
    // percent, points (between two percentages) and money are signed and coloured; share: of a whole, in percent. Cells of the others are lists:
    // closes, which for minutes begin with the one before; money of some days; how many shares rise, fall and are there; cards of shares.
    enum class Kind { text, price, percent, points, money, number, share, minutes, curve, flows, breadth, stocks };
    struct Column { std::string title; Kind kind = Kind::text; };
    struct Row { std::string code, name, link; std::vector<json::Value> cells; std::string reason {}; };         // reason: why the share is in the table

    // What the table tells today: a few figures above it. tone: above 0 a gain, below a loss; none: neither. code: the security that the text names.
    struct Fact { std::string title, text, note {}; std::optional<double> tone {}; std::string code {}; };

    std::vector<Column> columns;
    std::vector<Row> rows;
    std::string note;                                    // of which time the figures are
    std::string guide;                                   // how to read them
    std::vector<Fact> facts;
    std::string title {};                                // of a table that stands among others
    json::Value picture {};                              // above the rows, as `rankingPicture` of the pages draws it

    json::Value toJson() const;
};

json::Value toJson (const std::vector<FigureTable::Fact>& facts);
FigureTable::Fact moneyFact (const char* title, double yuan, std::string note = {});                 // signed
FigureTable::Fact percentFact (const char* title, double percent, std::string note = {});            // signed

FigureTable makeRanking (Library& library, const std::string& kind);
json::Value makeCompany (Library& library, const std::string& code);
std::vector<FigureTable> makeBackground (Library& library, const std::string& kind, const std::string& code);    // what a ranking knows of one share
json::Value makeGlance (Library& library, const std::string& code, const std::string& ranking);      // beside lists: its last months, where it stands, what was written
json::Value makeOutlook (Library& library, const std::string& code);             // 专家分析: its trend, money, sectors and results now
FigureTable makePeers (const market::Exchange& exchange, const std::string& code);
json::Value makeAnalysis (Library& library, const std::string& code);            // 智能诊股: a score in five parts, each with its evidence
json::Value makeScores (Library& library, const std::vector<std::string>& codes);
json::Value makeCalendar (Library& library, int64_t month);                      // its first day; 0: this one
FigureTable makeDay (Library& library, int64_t day);                             // what happened then, or will; 0: today
json::Value makeAdvisers (Library& library);                                     // who writes papers, and how their shares did since
json::Value makeAccount (Library& library, const std::string& token);               // of nobody: what visitors may use
json::Value makePapers (Library& library);                                       // the latest papers by industry
json::Value makeLesson (Library& library, const std::string& userLevel);         // of the live room
json::Value makeRotation (const market::Exchange& exchange, const std::string& kind);                // the strongest sectors of the latest days: theme, or hot: industries
json::Value makeTiles (const market::Exchange& exchange);                        // all industries for a heat map

// For several of them.
inline bool        hasBegun (const market::Exchange& exchange) { return exchange.now() - exchange.currentDay() >= market::clock_times::auctionEnd; }       // the day: shares have a price
json::Object       articleCard (const market::Article& article);
json::Value        stockCard (const market::Exchange& exchange, const std::string& code);
json::Object       dayRecord (const v1::HisQuote& bar, const v1::ObjInfo& info);                     // a bar as charts take it, the volume in lots
inline double      changeOf (const v1::HisQuote& bar) { return 100 * (bar.close / bar.previousClose - 1); }      // percent of its day
json::Array        movesOf (const std::vector<double>& changes);                                     // how many lie up to -9, -7, ... 7, 9 percent, and above
const v1::stBlock* industryOf (const market::Exchange& exchange, const std::string& code);           // null: none
std::string        titleWithoutName (const market::Article& article);                                // where the name stands beside it
int64_t            lastClosedDay (const market::Exchange& exchange);                                 // Beijing midnight of the last day that is over

// What lessons and introductions show of the market: days that are over.
json::Value makeRecord (Library& library, const std::string& source);            // of signals or a strategy: what became of a month's picks in 20 trading days, and two of them
json::Value makeBars (Library& library, const std::string& code, int64_t day, int after, int before = 60);    // days up to then and those after it, with all that charts show below them
json::Value makeHistory (Library& library);                                      // the same of the share that was traded most and that all kinds of investors may buy
json::Value makeAdvice (Library& library);                                       // the share of one's capital to hold, day by day, and today's northbound channels
json::Value makeHoldings (Library& library);                                     // of which shares funds hold most
json::Value makeGroup (Library& library);                                        // shares of one industry, of which one moved apart
json::Value makeScreening (Library& library);                                    // how many shares each further condition leaves
json::Value makeMinutes (Library& library, const std::string& code);             // empty: the share that was traded most
json::Value makeIndustryDays (Library& library);

// Shares that fulfil the first conditions of an example on a day; the last step has all of them.
struct ScreeningStep { std::string condition; std::vector<std::string> codes; };
std::vector<ScreeningStep> screened (const market::Exchange& exchange, int64_t day);
json::Value makeDaySummary (Library& library, int64_t day);                      // of 每日特刊, and of films about a day; 0: the latest one
json::Value makeTurnover (const market::Exchange& exchange, int64_t day);
}
