#include "services/PageFigures.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "market/NumberText.h"
#include "market/TradeAt.h"
#include "runtime/Files.h"
#include "services/AccountServer.h"

namespace service
{
using runtime::Fields, runtime::fieldOf;

json::Object articleCard (const market::Article& article)
{
    return { { "id", article.id }, { "code", article.code }, { "name", article.name }, { "title", article.title }, { "time", market::timeText (article.time).substr (0, 16) },
             { "source", article.source }, { "author", article.author }, { "link", article.link } };
}

std::string titleWithoutName (const market::Article& article)
{
    constexpr std::string_view colon = "：";
    const auto place = article.title.find (colon);
    return place == std::string::npos ? article.title : article.title.substr (place + colon.size());
}

int64_t lastClosedDay (const market::Exchange& exchange)
{
    const auto today = exchange.currentDay();
    return exchange.now() - today >= market::clock_times::close ? today : market::midnightOf (market::dayNumber (today) - 1);
}

// What can't be read is refused: a page with a typing error must not get the figures of something else.
static int readCount (const std::string& text, int missing)
{
    if (text.empty())
        return missing;
    int count = 0;
    const auto* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars (text.data(), end, count);
    if (error != std::errc() || stop != end || count < 0)
        throw std::runtime_error ("no such count: " + text);
    return count;
}

static int64_t readDay (const std::string& text)         // 0: none is named
{
    constexpr int daysBefore = 60;                       // what is told of a day looks back on some, and the calendar has a beginning
    const auto day = market::parseTime (text);
    if (day < market::midnightOf (daysBefore) && ! text.empty())
        throw std::runtime_error ("no such day: " + text);
    return day;
}

static int64_t readMonth (const std::string& text) { return text.empty() ? 0 : readDay (text + "-01"); }       // "2026-12"

// The lists of articles by their names. The flash list tells of the market, not of companies, which have a list of their own.
struct ArticleList
{
    const char* kind;
    std::vector<market::Subject> subjects;
    v1::eBlockType blocks = v1::eBlockType {};           // pieces on these sectors only
};

static const ArticleList& findList (std::string_view kind)
{
    using market::Subject;
    static const ArticleList lists[] { { "news", { Subject::news } }, { "notice", { Subject::announcement } }, { "report", { Subject::research } }, { "focus", { Subject::focus } },
                                       { "markets", { Subject::markets } }, { "flash", { Subject::focus, Subject::markets } },
                                       { "industries", { Subject::focus }, v1::eBlockType::industry }, { "concepts", { Subject::focus }, v1::eBlockType::conceptBlock },
                                       { "press", { Subject::news, Subject::research, Subject::focus, Subject::markets } },
                                       { "all", { Subject::news, Subject::announcement, Subject::research, Subject::focus, Subject::markets } } };
    const auto found = std::find_if (std::begin (lists), std::end (lists), [&] (const ArticleList& list) { return kind == list.kind; });
    return found != std::end (lists) ? *found : lists[0];
}

// ?kind=news&codes=SH600000,...
static market::Articles::Part newestArticles (Library& library, const Fields& fields, size_t first, size_t count)
{
    const auto& wanted = findList (fieldOf (fields, "kind"));
    auto codes = runtime::split (fieldOf (fields, "codes"), ",");
    const bool noCodes = fields.find ("codes") != fields.end() && codes.empty();                 // an empty list of codes has no articles
    if (wanted.blocks != v1::eBlockType {})
        for (const auto* block : library.exchange.blocksOfType (wanted.blocks))
            codes.push_back (block->code);

    return noCodes ? market::Articles::Part() : library.articles.latest (wanted.subjects, first, count, codes);
}

// ?first=0&count=50, and what newestArticles reads
static json::Value makeArticles (Library& library, const Fields& fields)
{
    constexpr int most = 200;
    const int first = readCount (fieldOf (fields, "first"), 0);
    const int count = std::min (readCount (fieldOf (fields, "count"), 50), most);
    const auto part = newestArticles (library, fields, static_cast<size_t> (first), static_cast<size_t> (count));
    json::Array list;
    for (const auto& article : part.articles)
        list.add (articleCard (article));
    return json::Object { { "total", part.total }, { "list", list } };
}

static json::Value exhibitRecord (const market::Exhibit& exhibit)
{
    json::Array columns (exhibit.columns), rows, lines;
    for (const auto& row : exhibit.rows)
    {
        json::Array cells;
        for (const auto& [text, tone] : row.cells)
            cells.add (json::Object { { "text", text }, { "tone", tone } });
        rows.add (json::Object { { "code", row.code }, { "cells", cells } });
    }
    for (const auto& line : exhibit.lines)
        lines.add (json::Object { { "name", line.name }, { "values", json::Array (line.values) } });
    return json::Object { { "title", exhibit.title }, { "columns", columns }, { "rows", rows }, { "hasBars", exhibit.hasBars }, { "lines", lines },
                          { "from", exhibit.from }, { "to", exhibit.to }, { "decimals", exhibit.decimals } };
}

// ?id=..., or the fields of a list, whose newest article is meant
static json::Value makeArticle (Library& library, const Fields& fields)
{
    auto article = library.articles.find (fieldOf (fields, "id"));
    if (fieldOf (fields, "id").empty())
        for (auto& newest : newestArticles (library, fields, 0, 1).articles)
            article = std::move (newest);
    if (! article)
        return json::Object();
    auto record = articleCard (*article);
    json::Array passages;
    for (const auto& passage : library.articles.passages (*article))
        passages.add (json::Object { { "heading", passage.heading }, { "text", passage.text }, { "exhibit", passage.exhibit ? exhibitRecord (*passage.exhibit) : json::Value() } });
    record.add ("passages", passages);

    json::Array more;
    for (const auto& other : newestArticles (library, { { "kind", "all" }, { "codes", article->code } }, 0, 9).articles)
        if (other.id != article->id)
            more.add (articleCard (other));
    record.add ("more", more);
    return record;
}

// Who may sign in by WeChat, with codes for it.
static json::Value makeWeChatUsers (Library& library)
{
    offerWeChatCodes (library);
    return library.codes.listWeChat();
}

// traded: before the day's first trade no share has a price; afterwards those without one are suspended.
static json::Value makeClock (const market::Exchange& exchange)
{
    return json::Object { { "now", market::timeText (exchange.now()) }, { "traded", hasBegun (exchange) } };
}

// Whether an agreement waits for the user's signature; with "sign" he gives it.
static json::Value makeAgreement (Library& library, const Fields& fields)
{
    const auto account = library.accounts.byToken (fieldOf (fields, "token"));
    if (! account)
        throw std::runtime_error ("nobody is signed in");
    const bool signs = account->agreement && ! fieldOf (fields, "sign").empty();
    if (signs)
        library.accounts.change (account->userid, [] (Account& a) { a.agreement = false; });
    return json::Object { { "waits", account->agreement && ! signs } };
}

// The message centre tells how many announcements on the user's shares it shows as unread; no count: it shows those of the whole market.
static json::Value keepUnread (Library& library, const Fields& fields)
{
    const int shown = readCount (fieldOf (fields, "count"), -1);
    if (const auto account = library.accounts.byToken (fieldOf (fields, "token")))
        library.accounts.change (account->userid, [&] (Account& a)
        {
            a.unreadMessages = 0;
            if (shown < 0)
                return;
            a.unreadNotices = shown;
            a.unreadSince = library.exchange.now();
        });
    return json::Object();
}

// What users write on 意见反馈 stays on this computer, a line each.
static json::Value keepFeedback (const Library& library, const Fields& fields)
{
    constexpr size_t sizeLimit = 1'000'000;
    const json::Value entry = json::Object { { "time", market::timeText (library.exchange.now()) }, { "text", fieldOf (fields, "text") }, { "contact", fieldOf (fields, "contact") } };
    return json::Object { { "kept", runtime::appendLine ("market/feedback.txt", entry.text, sizeLimit) } };
}

std::string answerFigures (Library& library, const std::string& name, const Fields& fields)
{
    if (name == "articles")   return makeArticles (library, fields).text;
    if (name == "article")    return makeArticle (library, fields).text;
    if (name == "clock")      return makeClock (library.exchange).text;
    if (name == "calendar")   return makeCalendar (library, readMonth (fieldOf (fields, "month"))).text;
    if (name == "day")        return makeDay (library, readDay (fieldOf (fields, "date"))).toJson().text;
    if (name == "advisers")   return makeAdvisers (library).text;
    if (name == "papers")     return makePapers (library).text;
    if (name == "tiles")      return makeTiles (library.exchange).text;
    if (name == "rank")       return makeRanking (library, fieldOf (fields, "kind")).toJson().text;
    if (name == "company")    return makeCompany (library, fieldOf (fields, "code")).text;
    if (name == "peers")      return makePeers (library.exchange, fieldOf (fields, "code")).toJson().text;
    if (name == "outlook")    return makeOutlook (library, fieldOf (fields, "code")).text;
    if (name == "glance")     return makeGlance (library, fieldOf (fields, "code"), fieldOf (fields, "ranking")).text;
    if (name == "analysis")   return makeAnalysis (library, fieldOf (fields, "code")).text;
    if (name == "scores")     return makeScores (library, runtime::split (fieldOf (fields, "codes"), ",")).text;
    if (name == "lesson")     return makeLesson (library, fieldOf (fields, "level")).text;
    if (name == "rotation")   return makeRotation (library.exchange, fieldOf (fields, "kind")).text;
    if (name == "record")     return makeRecord (library, fieldOf (fields, "signals")).text;
    if (name == "history")    return makeHistory (library).text;
    if (name == "advice")     return makeAdvice (library).text;
    if (name == "holdings")   return makeHoldings (library).text;
    if (name == "group")      return makeGroup (library).text;
    if (name == "screening")  return makeScreening (library).text;
    if (name == "minutes")    return makeMinutes (library, fieldOf (fields, "code")).text;
    if (name == "industries") return makeIndustryDays (library).text;
    if (name == "turnover")   return makeTurnover (library.exchange, readDay (fieldOf (fields, "date"))).text;
    if (name == "summary")    return makeDaySummary (library, readDay (fieldOf (fields, "date"))).text;
    if (name == "account")    return makeAccount (library, fieldOf (fields, "token")).text;
    if (name == "agreement")  return makeAgreement (library, fields).text;
    if (name == "unread")     return keepUnread (library, fields).text;
    if (name == "wechat")     return makeWeChatUsers (library).text;
    if (name == "feedback")   return keepFeedback (library, fields).text;
    throw std::runtime_error ("no such figures");
}

json::Value toJson (const std::vector<FigureTable::Fact>& facts)
{
    json::Array list;
    for (const auto& fact : facts)
        list.add (json::Object { { "title", fact.title }, { "text", fact.text }, { "note", fact.note }, { "tone", fact.tone ? json::Value (*fact.tone) : json::raw ("null") }, { "code", fact.code } });
    return list;
}

static std::string signOf (double value) { return value > 0 ? "+" : value < 0 ? "-" : ""; }

FigureTable::Fact moneyFact (const char* title, double yuan, std::string note)
{
    return { title, signOf (yuan) + market::moneyText (std::abs (yuan)), std::move (note), yuan };
}

FigureTable::Fact percentFact (const char* title, double percent, std::string note)
{
    const double shown = std::abs (percent) < 0.005 ? 0 : percent;
    return { title, signOf (shown) + market::fixedText (std::abs (shown), 2) + "%", std::move (note), shown };
}

json::Value FigureTable::toJson() const
{
    constexpr const char* kinds[] { "text", "price", "percent", "points", "money", "number", "share", "minutes", "curve", "flows", "breadth", "stocks" };
    json::Array titles, lines;
    for (const auto& column : columns)
        titles.add (json::Object { { "title", column.title }, { "kind", kinds[static_cast<size_t> (column.kind)] } });
    for (const auto& row : rows)
        lines.add (json::Object { { "code", row.code }, { "name", row.name }, { "link", row.link }, { "cells", json::Array (row.cells) }, { "reason", row.reason } });
    return json::Object { { "columns", titles }, { "rows", lines }, { "note", note }, { "guide", guide }, { "facts", service::toJson (facts) }, { "title", title }, { "picture", picture } };
}
}
