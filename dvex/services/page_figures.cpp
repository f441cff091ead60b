#include "services/PageFigures.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "market/ChartRecords.h"
#include "market/NumberText.h"

namespace service
{
using runtime::Fields;

// Reads a number that a page sent, if it sent one. Anything else is refused: a page with a typing error must not get the figures of something else.
static std::optional<int> readCount (const std::string& text)
{
    if (text.empty())
        return std::nullopt;
    int count = 0;
    const auto* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars (text.data(), end, count);
    if (error != std::errc() || stop != end || count < 0)
        throw std::runtime_error ("no such count: " + text);
    return count;
}

// Reads the day for which a web page wants figures, such as "2024-05-10". 0: the page names none.
static int64_t readDay (const std::string& text)
{
    if (text.empty())
        return 0;

    // Charts need the 60 trading days before. As these are numbered from 0 on, the number of a day tells how many there
    // are before it.
    const auto day = market::parseTime (text);
    const int daysBefore = market::tradingDayNumber (day), neededDaysBefore = 60;

    // 0: the text isn't a date. The exception makes the request of the page fail.
    if (day == 0 || daysBefore < neededDaysBefore)
        throw std::runtime_error ("no such day: " + text);
    return day;
}

// The first day of a month such as "2026-12"; 0 if the page names none.
static int64_t readMonth (const std::string& text) { return text.empty() ? 0 : readDay (text + "-01"); }

// The exchange's time. `traded` tells whether today's trade has begun: from then on, a share without a price is suspended.
static json::Value makeClock (const market::Exchange& exchange)
{
    return json::Object { { "now", market::timeText (exchange.now()) }, { "traded", hasTradeBegun (exchange) } };
}

// Makes the figures that a web page asks for by their name. `fields` are the page's further wishes, such as a code or a day.
static json::Value makeFigures (Library& library, const std::string& name, const Fields& fields)
{
    const auto field = [&] (const char* key) { return runtime::fieldOf (fields, key); };
    const auto codes = [&] { return runtime::split (field ("codes"), ","); };
    const auto count = [&] (const char* key) { return readCount (field (key)); };
    const auto choice = [&]
    {
        const bool hasCodes = fields.contains ("codes");
        return ArticleChoice { field ("kind"), hasCodes ? std::optional (codes()) : std::nullopt, readDay (field ("since")) };
    };

    if (name == "clock")      return makeClock (library.exchange);
    if (name == "company")    return makeCompany (library, field ("code"));
    if (name == "peers")      return makePeers (library.exchange, field ("code")).toJson();
    if (name == "analysis")   return makeAnalysis (library, field ("code"));
    if (name == "scores")     return makeScores (library, codes());
    if (name == "outlook")    return makeOutlook (library, field ("code"));
    if (name == "glance")     return makeGlance (library, field ("code"), field ("ranking"));

    if (name == "rank")       return makeRanking (library, field ("kind")).toJson();
    if (name == "rotation")   return makeRotation (library.exchange, field ("kind"));
    if (name == "tiles")      return makeTiles (library.exchange);
    if (name == "summary")    return makeDaySummary (library, readDay (field ("date")));
    if (name == "turnover")   return makeTurnover (library.exchange, readDay (field ("date")));
    if (name == "calendar")   return makeCalendar (library, readMonth (field ("month")));
    if (name == "day")        return makeDay (library, readDay (field ("date"))).toJson();

    if (name == "articles")   return makeArticles (library, choice(), count ("first").value_or (0), count ("count").value_or (50));
    if (name == "article")    return makeArticle (library, field ("id"), choice());
    if (name == "advisers")   return makeAdvisers (library);
    if (name == "papers")     return makePapers (library);

    if (name == "account")    return makeAccount (library, field ("token"));
    if (name == "agreement")  return answerAgreement (library, field ("token"), ! field ("sign").empty());
    if (name == "wechat")     return makeWeChatUsers (library);
    if (name == "lesson")     return makeLesson (library, field ("level"));
    if (name == "unread")     return noteLookAtMessages (library, field ("token"), count ("count"));
    if (name == "feedback")   return keepFeedback (library, field ("text"), field ("contact"));

    if (name == "record")     return makeTrackRecord (library, field ("signals"));
    if (name == "history")    return makeExampleShare (library);
    if (name == "advice")     return makeAdvice (library);
    if (name == "holdings")   return makeHoldings (library);
    if (name == "group")      return makeGroup (library);
    if (name == "screening")  return makeScreening (library);
    if (name == "minutes")    return makeMinutes (library, field ("code"));
    if (name == "industries") return makeIndustryDays (library);
    throw std::runtime_error ("no such figures: " + name);
}

std::string answerFigures (Library& library, const std::string& name, const Fields& fields) { return makeFigures (library, name, fields).text; }

// A sum of money above a table, coloured as a gain or a loss.
FigureTable::Fact moneyFact (const char* title, double yuan, std::string note)
{
    return { title, market::signedMoney (yuan), std::move (note), yuan };
}

// A change in percent above a table, coloured as a gain or a loss. If it is shown as 0.00%, it has neither colour.
FigureTable::Fact percentFact (const char* title, double percent, std::string note)
{
    return { title, market::signedPercent (percent), std::move (note), market::roundsToZero (percent) ? 0 : percent };
}

// The figures above a table, for pages. The tone is above 0 for a gain, below 0 for a loss, and null for a figure that is neither.
json::Value toJson (const std::vector<FigureTable::Fact>& facts)
{
    json::Array list;
    for (const auto& fact : facts)
    {
        const auto tone = fact.tone ? json::Value (*fact.tone) : json::null();
        list.add (json::Object { { "title", fact.title }, { "text", fact.text }, { "note", fact.note }, { "tone", tone }, { "code", fact.code } });
    }
    return list;
}

// The word that tells a web page how to draw a column of a table: as prices, as coloured percentages, as small curves, and so on.
static const char* nameForPages (FigureTable::Kind kindOfColumn)
{
    constexpr const char* names[] { "text", "price", "number", "percent", "points", "money", "part", "curve", "flows", "breadth", "stocks" };
    return names[static_cast<size_t> (kindOfColumn)];
}

// The table for pages. A row may tell the reason for which its security is in the table. The guide says how to read the figures.
json::Value FigureTable::toJson() const
{
    json::Array columnRecords, rowRecords;
    for (const auto& column : columns)
        columnRecords.add (json::Object { { "title", column.title }, { "kind", nameForPages (column.kind) } });
    for (const auto& row : rows)
        rowRecords.add (json::Object { { "code", row.code }, { "name", row.name }, { "link", row.link }, { "cells", json::Array (row.cells) },
                                       { "reason", row.reason } });
    return json::Object { { "columns", columnRecords }, { "rows", rowRecords }, { "note", note }, { "guide", guide },
                          { "facts", service::toJson (facts) }, { "title", title }, { "picture", picture } };
}

json::Object stockCard (const v1::Dyna& quote)
{
    return { { "code", quote.code }, { "name", quote.name }, { "last", quote.last }, { "change", quote.changePercent } };
}

json::Object stockCard (const market::Exchange& exchange, const std::string& code) { return stockCard (exchange.snapshot (code).quote); }

// A day bar as the charts of web pages take it. Companies' trade is counted in lots; `net` is the money of large orders.
json::Object dayRecord (const v1::HisQuote& bar, const v1::ObjInfo& info)
{
    return { { "date", market::dateText (bar.time) }, { "open", bar.open }, { "high", bar.high }, { "low", bar.low }, { "close", bar.close },
             { "volume", bar.volume / info.sharesPerLot }, { "amount", bar.amount }, { "net", market::mainForceNetOf (bar) } };
}

// How many shares fell by more than 9 percent, by 7 to 9, and so on up to those that rose by more than 9.
json::Array histogramOf (const std::vector<double>& changes)
{
    constexpr std::array limits { -9.0, -7.0, -5.0, -3.0, -1.0, 1.0, 3.0, 5.0, 7.0, 9.0 };
    std::array<int, limits.size() + 1> counts {};
    for (const double change : changes)
        ++counts[static_cast<size_t> (std::ranges::upper_bound (limits, change) - limits.begin())];
    return json::Array (counts);
}

// Whether shares have a price today: the first auction is over.
bool hasTradeBegun (const market::Exchange& exchange) { return exchange.now() - exchange.currentDay() >= market::clock_times::auctionEnd; }

// The latest trading day that is over: today from the close on, before that the trading day before.
int64_t lastClosedDay (const market::Exchange& exchange)
{
    const auto today = exchange.currentDay();
    return exchange.now() - today >= market::clock_times::close ? today : market::midnightOf (market::tradingDayNumber (today) - 1);
}
}
