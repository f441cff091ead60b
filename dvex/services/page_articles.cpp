// Lists of articles, and one article with its tables and charts.
#include <algorithm>
#include <ranges>

#include "services/PageFigures.h"

namespace service
{
namespace
{
using market::Subject;

struct ArticleList
{
    const char* kind;
    std::vector<Subject> types;
    std::optional<v1::eBlockType> sectorType {};
};

// What a page's list of articles has: their types, and for some lists the type of sector that the articles are about. An unknown kind gets the news.
const ArticleList& findList (std::string_view kind)
{
    static const ArticleList lists[]
    {
        { "news",       { Subject::news } },
        { "notice",     { Subject::announcement } },
        { "report",     { Subject::research } },
        { "focus",      { Subject::sectors } },
        { "markets",    { Subject::markets } },
        { "flash",      { Subject::sectors, Subject::markets } },
        { "industries", { Subject::sectors }, v1::eBlockType::industry },
        { "concepts",   { Subject::sectors }, v1::eBlockType::conceptBlock },
        { "press",      { Subject::news, Subject::research, Subject::sectors, Subject::markets } },
        { "all",        { Subject::news, Subject::announcement, Subject::research, Subject::sectors, Subject::markets } },
    };
    const auto found = std::ranges::find (lists, kind, &ArticleList::kind);
    return found != std::end (lists) ? *found : lists[0];
}

// A table within an article, or a chart with lines from one day to another. The tone of a cell says whether it tells of a gain or a loss.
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

// The codes of the shares or sectors that a list of articles is about. Some lists are about all sectors of a type, such as all industries.
static std::vector<std::string> securitiesOf (const market::Exchange& exchange, const ArticleChoice& choice)
{
    auto codes = choice.codes.value_or (std::vector<std::string>());
    if (const auto sectorType = findList (choice.kind).sectorType)
        for (const auto* sector : exchange.sectorsOfType (*sectorType))
            codes.push_back (sector->code);
    return codes;
}

// Finds the next articles for a list on a page, the newest first: at most `count`, after the `skipped` ones that the
// page already has.
market::Articles::Part newestArticles (Library& library, const ArticleChoice& choice, int skipped, int count)
{
    // The page wants articles on certain shares, but there are none, as when a user has no shares on his list. This
    // must be found out first: below, an empty list of codes stands for the whole market.
    const bool isAboutNoSecurity = choice.codes && choice.codes->empty();
    if (isAboutNoSecurity)
        return {};
    const auto codes = securitiesOf (library.exchange, choice);
    return library.articles.latest (findList (choice.kind).types, static_cast<size_t> (skipped), static_cast<size_t> (count), codes, choice.since);
}

// What lists show of an article, without its text.
json::Object articleCard (const market::Article& article)
{
    const auto time = market::timeText (article.time).substr (0, 16);    // "2024-05-10 10:30"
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

// The next part of a page's list of articles, after those that the page has already. It gets at most 200 at once.
json::Value makeArticles (Library& library, const ArticleChoice& choice, int skipped, int count)
{
    const auto found = newestArticles (library, choice, skipped, std::min (count, 200));
    return json::Object { { "total", found.total }, { "list", json::Array (found.articles | std::views::transform (articleCard)) } };
}

// Gives a page one article with its text, and a list of the newest other articles on the same company or sector.
json::Value makeArticle (Library& library, const std::string& id, const ArticleChoice& choice)
{
    auto article = library.articles.find (id);

    // A page that names no article gets the newest one of the list that it has chosen.
    if (id.empty())
    {
        const auto newest = newestArticles (library, choice, 0, 1).articles;
        if (! newest.empty())
            article = newest.front();
    }

    // From an empty answer, the page sees that there is no such article.
    if (! article)
        return json::Object();

    // The article itself may be among the newest ones on its company or sector, and is left out.
    constexpr int mostOthers = 9;
    const ArticleChoice onSameSecurity { .kind = "all", .codes = std::vector { article->code } };
    json::Array others;
    for (const auto& other : newestArticles (library, onSameSecurity, 0, mostOthers).articles)
        if (other.id != article->id)
            others.add (articleCard (other));

    // The text consists of passages: headings, paragraphs, tables and charts.
    const json::Array passages (library.articles.passages (*article) | std::views::transform (passageRecord));
    return articleCard (*article).add ("passages", passages).add ("more", others);
}
}
