// What is written about the market: news, announcements, research papers and articles on sectors.
#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "Exchange.h"

namespace market
{
enum class Subject { news, announcement, research, sectors, markets };         // markets: how an index closed

struct Article
{
    std::string id {};                    // digits: day, security and ArticleKind
    Subject     subject = Subject::news;
    std::string code {}, name {};         // the security; for `sectors` a sector, for `markets` an index
    std::string title {};
    int64_t     time = 0;                 // seconds
    std::string source {}, author {};     // paper, exchange or research house; author of research only
    std::string link {};                  // "10/xw/<id>.html" for news, "10/gg/..." announcements, "10/yb/...", "10/rd/..."
};

// A table or a line chart that goes with a text.
struct Exhibit
{
    struct Cell
    {
        std::string text {};
        double tone = 0;                  // above 0 a gain, below a loss
        bool operator== (const Cell&) const = default;
    };
    struct Row
    {
        std::string code;                 // of the security that the first cell names
        std::vector<Cell> cells;
        bool operator== (const Row&) const = default;
    };
    struct Line
    {
        std::string name;
        std::vector<double> values;
        bool operator== (const Line&) const = default;
    };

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

struct ArticleFacts;
enum class ArticleKind : uint8_t;         // ArticleFacts.h
enum class Extent;
struct PlannedArticle { int64_t time; const v1::ObjInfo* about; ArticleKind kind; };

class Articles
{
public:
    Articles (const Exchange& exchange, uint64_t seed);

    // Of one security over the last year, newest first: news and announcements, or whatever is asked for.
    std::vector<Article> ofSecurity (const std::string& code, const std::vector<Subject>& subjects = { Subject::news, Subject::announcement }) const;

    // One page of what was written in the last year, or since a time, newest first; no codes: on the whole market. `total` may leave out later pages.
    struct Part { std::vector<Article> articles; size_t total = 0; };
    Part latest (const std::vector<Subject>& subjects, size_t first, size_t count,
        const std::vector<std::string>& codes = {}, int64_t since = 0) const;
    Part latest (Subject subject, size_t first, size_t count, const std::vector<std::string>& codes = {}) const
    {
        return latest (std::vector { subject }, first, count, codes);
    }
    std::vector<Article> between (Subject subject, int64_t first, int64_t end) const;      // in the whole market, newest first; not at `end`
    int64_t dayOfLastPaper (const std::string& code, int64_t time) const;   // the last day before with research on the company; 0: none within a year
    bool isFirstPaper (const Article& paper) const;                         // there was no research on its company in the year before
    std::vector<Article> firstPapers (int64_t until, size_t count) const;   // the newest ones up to then, newest first
    size_t countOfDay (Subject subject, int64_t day) const;                 // in the whole market, up to now
    std::vector<std::string> codesSince (Subject subject, int64_t time) const;            // with an article on this subject since then
    std::optional<Article>   find (const std::string& idOrLink) const;      // none: nothing of that name has appeared yet
    std::vector<Passage>     passages (const Article& article) const;       // what it says, the same at any later time

private:
    // Its headline takes long to find. If there is none in the end, the article doesn't appear.
    struct Entry { Article article; bool isHeadlineKnown = false; bool isEmpty() const { return isHeadlineKnown && article.title.empty(); } };
    struct Day { int64_t knownUntil = 0; std::vector<Entry> entries; };     // newest first
    struct Announcements { int64_t timeOfLookUp = 0; std::vector<PlannedArticle> articles; };

    bool     canBeAbout (const v1::ObjInfo& security, Subject subject) const;
    Entry    makeEntry (const PlannedArticle& planned) const;
    std::vector<PlannedArticle> planAbout (const v1::ObjInfo& about, Subject subject, int64_t first, int64_t last) const;
    std::vector<Entry> entriesAbout (const v1::ObjInfo* about, Subject subject, int64_t first, int64_t last) const;     // up to now
    std::vector<Entry> entriesSince (const std::vector<std::string>& codes, const std::vector<Subject>& wanted, int64_t since) const;
    void     addHeadline (Entry& entry) const;
    void     addHeadlines (std::vector<Entry*> entries) const;
    void     findOutWhichAreEmpty (std::span<Entry> entries) const;
    std::vector<Entry*> newestOf (std::span<Entry> list, size_t count) const;
    std::vector<Article> articlesOf (const std::vector<Entry*>& entries) const;
    Part     makePage (const std::vector<Entry*>& list, size_t first, size_t count) const;
    ArticleFacts factsOf (const Article& article, Extent extent) const;
    Part latestOfMarket (const std::vector<Subject>& subjects, size_t first, size_t count, int64_t since) const;
    int64_t dayOfLastNews (const v1::ObjInfo& company, int64_t time) const;
    ArticleFacts factsOfPaper (const Article& paper, Extent extent) const;
    ArticleFacts factsOfNews (const v1::ObjInfo& company, int64_t day) const;
    std::string headlineOf (const Article& article) const;
    const v1::ObjInfo* securityOf (const std::string& id) const;
    std::string numberOfAnnouncement (const Article& article) const;
    uint64_t seedOf (const Article& article) const;

    // Of the whole market. `marketMutex` is held.
    bool     areAnnouncementsKnown (int64_t day) const;
    void     makeUpAnnouncements (int64_t firstDay, int64_t lastDay) const;
    const std::vector<PlannedArticle>& announcementsOn (int64_t midnight) const;
    std::vector<PlannedArticle> planOfDay (Subject subject, int64_t midnight) const;
    std::vector<Entry>  newEntriesOfDay (Subject subject, int64_t midnight, int64_t since, int64_t until) const;
    std::vector<Entry>& entriesOfDay (Subject subject, int64_t midnight) const;
    std::vector<Entry*> newestOfMarket (const std::vector<Subject>& wanted, int64_t since, size_t enough) const;
    std::vector<Entry*> newestOfDay (const std::vector<Subject>& subjects, int64_t day, int64_t since) const;

    const Exchange& exchange;
    const uint64_t  seed;
    std::map<Subject, std::vector<const v1::ObjInfo*>> securities;           // that articles can be about
    mutable std::mutex marketMutex;
    mutable std::map<std::pair<Subject, int64_t>, Day> days;
    mutable std::map<int64_t, Announcements> knownAnnouncements;             // by day
    mutable std::mutex headlinesMutex;
    struct Headline { std::once_flag once; std::string text; };
    Headline& keptHeadline (const std::string& id) const;
    mutable std::map<std::string, Headline> headlines;                      // by id: several lists show the same article
};
} // namespace market
