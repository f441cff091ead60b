#include "services/PageFigures.h"

#include "services/AccountServer.h"

#include <algorithm>

namespace service
{
using runtime::Fields;

static std::string fieldOf (const Fields& fields, std::string_view name)
{
    const auto found = fields.find (name);
    return found != fields.end() ? found->second : std::string();
}

static json::Object articleRecord (const market::Article& article)
{
    return { { "id", article.id }, { "code", article.code }, { "name", article.name }, { "title", article.title }, { "time", market::timeText (article.time).substr (0, 16) },
             { "source", article.source }, { "author", article.author }, { "link", article.link } };
}

// ?kind=news, notice, report, focus&codes=SH600000,...&first=0&count=50
static json::Value makeArticles (Library& library, const Fields& fields)
{
    const auto kind = fieldOf (fields, "kind");
    const auto subject = kind == "notice" ? market::Subject::announcement : kind == "report" ? market::Subject::research
                       : kind == "focus" ? market::Subject::focus : market::Subject::news;
    const auto codes = runtime::split (fieldOf (fields, "codes"), ',');
    const auto number = [&] (const char* name, size_t missing) { const auto text = fieldOf (fields, name); return text.empty() ? missing : std::strtoul (text.c_str(), nullptr, 10); };

    json::Array list;
    market::Articles::Part part;
    if (fields.find ("codes") == fields.end() || ! codes.empty())                // an empty list of codes has no articles
        part = library.articles.latest (subject, number ("first", 0), std::min<size_t> (number ("count", 50), 200), codes);
    for (const auto& article : part.articles)
        list.add (articleRecord (article));
    return json::Object { { "total", part.total }, { "list", list } };
}

static json::Value makeArticle (Library& library, const Fields& fields)
{
    const auto article = library.articles.find (fieldOf (fields, "id"));
    if (! article)
        return json::Object();
    auto record = articleRecord (*article);
    record.add ("paragraphs", json::Array (library.articles.paragraphs (*article)));
    return record;
}

// Days around today: trading days, ex-rights and holidays as far as they are known.
static json::Value makeCalendar (Library& library, const Fields&)
{
    const auto& exchange = library.exchange;
    const auto today = exchange.currentDay();
    const auto days = exchange.tradingDays();
    json::Array list;
    for (int i = -7; i < 35; ++i)
    {
        const auto day = today + i * market::secondsPerDay;
        const bool open = std::binary_search (days.begin(), days.end(), day);
        const auto announcements = i > 0 ? 0 : library.articles.countOfDay (market::Subject::announcement, day);
        list.add (json::Object { { "date", market::dateText (day) }, { "open", open }, { "today", i == 0 }, { "announcements", announcements } });
    }
    return json::Object { { "days", list } };
}

// Who may sign in by WeChat, with codes for it.
static json::Value makeWeChatUsers (Library& library)
{
    offerWeChatCodes (library);
    return library.codes.listWeChat();
}

std::string answerFigures (Library& library, const std::string& name, const Fields& fields)
{
    if (name == "articles")   return makeArticles (library, fields).text;
    if (name == "article")    return makeArticle (library, fields).text;
    if (name == "calendar")   return makeCalendar (library, fields).text;
    if (name == "rank")       return makeRanking (library, fieldOf (fields, "kind")).toJson().text;
    if (name == "company")    return makeCompany (library, fieldOf (fields, "code")).text;
    if (name == "analysis")   return makeAnalysis (library, fieldOf (fields, "code")).text;
    if (name == "lesson")     return makeLesson (library, fieldOf (fields, "level")).text;
    if (name == "strategies") return makeStrategies (library, fieldOf (fields, "kind")).text;
    if (name == "wechat")     return makeWeChatUsers (library).text;
    throw std::runtime_error ("no such figures");
}

json::Value FigureTable::toJson() const
{
    constexpr const char* kinds[] { "text", "price", "percent", "money", "number", "share" };
    json::Array titles, lines;
    for (const auto& column : columns)
        titles.add (json::Object { { "title", column.title }, { "kind", kinds[static_cast<size_t> (column.kind)] } });
    for (const auto& row : rows)
        lines.add (json::Object { { "code", row.code }, { "name", row.name }, { "link", row.link }, { "cells", json::Array (row.cells) } });
    return json::Object { { "columns", titles }, { "rows", lines }, { "note", note } };
}
}
