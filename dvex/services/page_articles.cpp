// Lists of articles, and one article with its tables and charts.
#include <algorithm>
#include <ranges>

#include "services/PageFigures.h"

namespace service
{
namespace
{
using market::Subject;

// The flash list tells of the market, not of companies, which have a list of their own.
struct ArticleList
{
    const char* kind;
    std::vector<Subject> subjects;
    std::optional<v1::eBlockType> sectors {};            // pieces on these only
};

// Which subjects a page's list of articles has. An unknown kind gets the news.
const ArticleList& findList (std::string_view kind)
{
    static const ArticleList lists[]
    {
        { "news",       { Subject::news } },
        { "notice",     { Subject::announcement } },
        { "report",     { Subject::research } },
        { "focus",      { Subject::focus } },
        { "markets",    { Subject::markets } },
        { "flash",      { Subject::focus, Subject::markets } },
        { "industries", { Subject::focus }, v1::eBlockType::industry },
        { "concepts",   { Subject::focus }, v1::eBlockType::conceptBlock },
        { "press",      { Subject::news, Subject::research, Subject::focus, Subject::markets } },
        { "all",        { Subject::news, Subject::announcement, Subject::research, Subject::focus, Subject::markets } },
    };
    const auto found = std::ranges::find (lists, kind, &ArticleList::kind);
    return found != std::end (lists) ? *found : lists[0];
}

// The newest articles that fit a page's choice, without the `first` newest ones.
market::Articles::Part newestArticles (Library& library, const ArticleChoice& choice, int first, int count)
{
    if (choice.codes && choice.codes->empty())           // the page asks for articles on the user's shares, and he has none
        return {};
    auto codes = choice.codes.value_or (std::vector<std::string>());                     // no codes: articles on all securities
    const auto& list = findList (choice.kind);
    if (list.sectors)
        for (const auto* block : library.exchange.sectorsOfType (*list.sectors))
            codes.push_back (block->code);
    return library.articles.latest (list.subjects, static_cast<size_t> (first), static_cast<size_t> (count), codes, choice.since);
}

// A table or chart within an article, as pages draw it. The tone of a cell says whether it tells of a gain or a loss.
json::Value exhibitRecord (const market::Exhibit& exhibit)
{
    json::Array rows;
    for (const auto& row : exhibit.rows)
    {
        json::Array cells;
        for (const auto& [text, tone] : row.cells)
            cells.add (json::Object { { "text", text }, { "tone", tone } });
        rows.add (json::Object { { "code", row.code }, { "cells", cells } });
    }
    json::Array lines;
    for (const auto& line : exhibit.lines)
        lines.add (json::Object { { "name", line.name }, { "values", json::Array (line.values) } });
    return json::Object { { "title", exhibit.title }, { "columns", json::Array (exhibit.columns) }, { "rows", rows }, { "hasBars", exhibit.hasBars },
                          { "lines", lines }, { "from", exhibit.from }, { "to", exhibit.to }, { "decimals", exhibit.decimals } };
}

// A part of an article: its heading, its text, and the table or chart that belongs to it, if there is one.
json::Value passageRecord (const market::Passage& passage)
{
    const auto exhibit = passage.exhibit ? exhibitRecord (*passage.exhibit) : json::Value();
    return json::Object { { "heading", passage.heading }, { "text", passage.text }, { "exhibit", exhibit } };
}
}

// What lists show of an article, without its text.
json::Object articleCard (const market::Article& article)
{
    const auto time = market::timeText (article.time).substr (0, 16);
    return { { "id", article.id }, { "code", article.code }, { "name", article.name }, { "title", article.title }, { "time", time },
             { "source", article.source }, { "author", article.author }, { "link", article.link } };
}

// "某某股份：业绩增长" becomes "业绩增长". It is for lists that show the name of the company in a column of its own.
std::string titleWithoutName (const market::Article& article)
{
    constexpr std::string_view colon = "：";
    const auto place = article.title.find (colon);
    return place == std::string::npos ? article.title : article.title.substr (place + colon.size());
}

// One part of a page's list of articles. The page may ask for at most 200 at once.
json::Value makeArticles (Library& library, const ArticleChoice& choice, int first, int count)
{
    constexpr int most = 200;
    const auto found = newestArticles (library, choice, first, std::min (count, most));
    return json::Object { { "total", found.total }, { "list", json::Array (found.articles | std::views::transform (articleCard)) } };
}

// One article with its text, and the newest others on the same securities. Without an id it is the newest article of the page's choice.
json::Value makeArticle (Library& library, const std::string& id, const ArticleChoice& choice)
{
    auto article = library.articles.find (id);
    if (id.empty())
    {
        const auto newest = newestArticles (library, choice, 0, 1).articles;
        article = newest.empty() ? std::nullopt : std::optional (newest.front());
    }
    if (! article)
        return json::Object();

    constexpr int mostOthers = 9;
    const ArticleChoice onSameSecurities { "all", runtime::split (article->code, ",") };
    json::Array others;
    for (const auto& other : newestArticles (library, onSameSecurities, 0, mostOthers).articles)
        if (other.id != article->id)
            others.add (articleCard (other));
    const json::Array passages (library.articles.passages (*article) | std::views::transform (passageRecord));
    return articleCard (*article).add ("passages", passages).add ("more", others);
}
}
