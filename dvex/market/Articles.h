// What is written about the market: news, announcements, research papers and pieces on a sector. The one source of
// headlines, chart marks, lists and article pages, so that all of them tell of the same things on the same days.
#pragma once

#include <optional>

#include "Exchange.h"

namespace market
{
enum class Subject { news, announcement, research, focus, markets };         // markets: how an index closed

struct Article
{
    std::string id;                       // digits
    Subject     subject = Subject::news;
    std::string code, name;               // the security; for `focus` a sector block, for `markets` an index
    std::string title;
    int64_t     time = 0;                 // seconds
    std::string source, author;           // paper, exchange or research house; author of research only
    std::string link;                     // "10/xw/<id>.html" for news, "10/gg/..." announcements, "10/yb/...", "10/rd/..."
};

// A table or a line chart that goes with a text.
struct Exhibit
{
    struct Cell { std::string text {}; double tone = 0; bool operator== (const Cell&) const = default; };                // tone: above 0 a gain, below a loss
    struct Row { std::string code; std::vector<Cell> cells; bool operator== (const Row&) const = default; };          // code: the security that the first cell names
    struct Line { std::string name; std::vector<double> values; bool operator== (const Line&) const = default; };

    std::string title {};
    std::vector<std::string> columns {};
    std::vector<Row> rows {};
    bool hasBars = false;                 // the tones of a row are also drawn
    std::vector<Line> lines {};
    std::string from {}, to {};           // days of the lines' ends
    int decimals = 2;                     // of the lines' values
    bool operator== (const Exhibit&) const = default;
};

// A part of what an article says: a heading, a paragraph or an exhibit.
struct Passage
{
    std::string heading {}, text {};
    std::optional<Exhibit> exhibit {};
    bool operator== (const Passage&) const = default;
};

class Articles
{
public:
    Articles (const Exchange& exchange, uint64_t seed);

    // Of one security over the last year, newest first: news and announcements, or whatever is asked for.
    std::vector<Article> ofSecurity (const std::string& code, const std::vector<Subject>& subjects = { Subject::news, Subject::announcement }) const;

    // A part of everything written in the last year, newest first. No codes: the whole market.
    struct Part { std::vector<Article> articles; size_t total = 0; };
    Part latest (Subject subject, size_t first, size_t count, const std::vector<std::string>& codes = {}) const;
    size_t countOfDay (Subject subject, int64_t day) const;                 // in the whole market, up to now
    // Codes with an article of this subject since then.
    std::vector<std::string> codesSince (Subject subject, int64_t time) const;

    std::optional<Article>   find (const std::string& idOrLink) const;      // none: nothing of that name has appeared yet
    std::vector<Passage>     passages (const Article& article) const;       // what it says, the same at any later time

private:
    struct Entry { int64_t time; const v1::ObjInfo* about; int number; };   // number: which article of the day

    void     collect (const v1::ObjInfo& about, uint64_t key, int64_t day, unsigned subjects, std::vector<Entry>& out) const;
    Article  write (const Entry& entry) const;

    const Exchange& exchange;
    const uint64_t  seed;
    struct Known { const v1::ObjInfo* info; uint64_t key; };
    std::vector<Known> shares, sectors, indices;

    const std::vector<Known>& writtenAbout (Subject subject) const;
};

} // namespace market
