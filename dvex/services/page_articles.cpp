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

// Finds which articles belong into a list on a web page. The page names the list by its `kind`. Some lists only have
// articles about sectors of one type, such as industries.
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

    // A page that asks for an unknown kind gets the news.
    const auto found = std::ranges::find (lists, kind, &ArticleList::kind);
    return found != std::end (lists) ? *found : lists[0];
}

// Writes an exhibit of an article for a web page: a table, which has rows, or a chart, which has
// lines from one day to another.
json::Value exhibitRecord (const market::Exhibit& exhibit)
{
    json::Array rows;
    for (const auto& row : exhibit.rows)
    {
        // The tone colours a cell: it is above 0 for a gain, and below 0 for a loss.
        json::Array cells;
        for (const auto& [text, tone] : row.cells)
            cells.add (json::Object { { "text", text }, { "tone", tone } });
        rows.add (json::Object { { "code", row.code }, { "cells", cells } });
    }
    json::Array lines;
    for (const auto& line : exhibit.lines)
        lines.add (json::Object { { "name", line.name }, { "values", json::Array (line.values) } });

    // With "hasBars", the page also draws the tones of the rows as bars.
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

// Finds what a page's list of articles is about: the codes of shares, of stock indices, or of sectors such as an
// industry. If there are none, the list is about the whole market.
static std::vector<std::string> securitiesOf (const market::Exchange& exchange, const ArticleChoice& choice)
{
    // The page may have named some.
    auto codes = choice.codes.value_or (std::vector<std::string>());

    // Some kinds of lists are about all sectors of one type, such as all industries.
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

// Writes what the lists of web pages show of an article: all but its text. `code` and `name` are those of the share
// or sector that it is about.
json::Object articleCard (const market::Article& article)
{
    // Leaves out the seconds: "2024-05-10 10:30".
    const auto time = market::timeText (article.time).substr (0, 16);
    return { { "id", article.id }, { "code", article.code }, { "name", article.name }, { "title", article.title }, { "time", time },
             { "source", article.source }, { "author", article.author }, { "link", article.link } };
}

// The title of an article may begin with the name of a company and a colon. Some lists show this name in a column of
// its own, and the title without it: "某某股份：业绩增长" becomes "业绩增长".
std::string titleWithoutName (const market::Article& article)
{
    // This is the Chinese colon, which has several bytes.
    constexpr std::string_view colon = "：";
    const auto placeOfColon = article.title.find (colon);
    return placeOfColon == std::string::npos ? article.title : article.title.substr (placeOfColon + colon.size());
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
