#include "Articles.h"

#include <algorithm>
#include <array>
#include <set>

#include "ArticleFacts.h"
#include "ArticleResearch.h"
#include "ArticleSchedule.h"
#include "ArticleTexts.h"
#include "Buyers.h"
#include "Parts.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr std::array folders { "10/xw/", "10/gg/", "10/yb/", "10/rd/", "10/sc/" };        // the beginnings of links, as Subject counts

// Those always have a headline, so that it can wait until somebody reads it. Others are only written when their facts are worth one.
bool isAlwaysWritten (Subject subject) { return subject == Subject::announcement || subject == Subject::research; }

constexpr int yearOfDays = 365, listedNotices = 31;      // days; nobody reads on through the announcements of the whole market
constexpr std::array reportedIndices { "SH000001", "SZ399001", "SZ399006", "SH000300", "SH000016", "SZ399005" };
constexpr std::array papers { "塔恩财经", "市场早报", "证券观察", "资本日刊" };

std::string idOf (int64_t day, const std::string& code, ArticleKind kind)
{
    const auto date = dateText (day);
    const char* market = code.starts_with ("SZ") ? "0" : code.starts_with ("SH") ? "1" : "2";
    const auto number = std::to_string (100 + static_cast<int> (kind)).substr (1);
    return date.substr (2, 2) + date.substr (5, 2) + date.substr (8, 2) + market + code.substr (2) + number;
}

bool isNewer (const Article& a, const Article& b) { return a.time != b.time ? a.time > b.time : a.id < b.id; }

// Industries and concepts. Regions and what most shares belong to have no articles.
bool hasArticles (const v1::stBlock& block)
{
    return (block.kind == blockKinds::theme || block.kind == blockKinds::industry) && block.members.size() < broadSector;
}
} // namespace

Articles::Articles (const Exchange& itsExchange, uint64_t itsSeed) : exchange (itsExchange), seed (itsSeed)
{
    for (const auto& info : exchange.securities())
    {
        if (info.type == securityTypes::share)
            shares.push_back (&info);
        if (info.type == securityTypes::share && (exchange.hasResearch (info.code) || hasOwnSchedule (info.code)))
            researched.push_back (&info);
        if (info.type == securityTypes::share || info.type == securityTypes::bShare)
            issuers.push_back (&info);
        else if (const auto* block = info.isBlock() ? exchange.findBlock (info.code) : nullptr; block != nullptr && hasArticles (*block))
            sectors.push_back (&info);
    }
    for (const auto* code : reportedIndices)
        if (const auto* info = exchange.find (code))
            indices.push_back (info);
}

const std::vector<const v1::ObjInfo*>& Articles::writtenAbout (Subject subject) const
{
    switch (subject)
    {
        case Subject::focus:        return sectors;
        case Subject::markets:      return indices;
        case Subject::announcement: return issuers;
        case Subject::research:     return researched;
        case Subject::news: break;
    }
    return shares;
}

//======================================================================================================================
// What appears on a day

Articles::Entry Articles::begin (const Planned& planned) const
{
    Entry entry;
    entry.article.id = idOf (beijingMidnight (planned.time), planned.about->code, planned.kind);
    entry.article.subject = subjectOf (planned.kind);
    entry.article.code = planned.about->code;
    entry.article.time = planned.time;
    return entry;
}

// On one security, newest first. Some may turn out to have no headline.
std::vector<Articles::Entry> Articles::planned (Subject subject, const v1::ObjInfo& about, int64_t first, int64_t last) const
{
    if (const auto& fitting = writtenAbout (subject); std::ranges::find (fitting, &about) == fitting.end())
        return {};
    std::vector<Planned> plan;
    planEvents (exchange, about.code, first, last, subject, plan);
    for (auto day = first; day <= last; day += secondsPerDay)
        planArticles (about, PlannedDay (day), subject, seed, plan);
    if (subject == Subject::news)
        for (const auto& listed : exchange.buyers().listed (about.code, first, std::min (last, exchange.buyers().newestListedDay (exchange.now()))))
            if (listed.day >= first)
                planSeats (about, listed.day, plan);
    std::vector<Entry> entries;
    for (const auto& each : plan)
        if (each.time <= exchange.now() && exchange.wasListed (about.code, beijingMidnight (each.time)))
            entries.push_back (begin (each));
    std::ranges::sort (entries, isNewer, &Entry::article);
    return entries;
}

void Articles::learnEvents (int64_t first, int64_t last) const
{
    const auto now = exchange.now();
    const auto isKnown = [&] (int64_t day)               // the close of a day adds events to it
    {
        const auto known = events.find (day);
        const auto close = day + clock_times::close;
        return known != events.end() && (known->second.seen >= close || now < close);
    };
    last = std::min (last, beijingMidnight (now));
    while (first <= last && isKnown (first))
        first += secondsPerDay;
    while (first <= last && isKnown (last))
        last -= secondsPerDay;
    for (auto day = first; day <= last; day += secondsPerDay)
        events[day] = { now, {} };
    if (first > last)
        return;
    std::vector<Planned> plan;
    planEvents (exchange, {}, first, last, Subject::announcement, plan);
    for (const auto& each : plan)
        events[beijingMidnight (each.time)].planned.push_back (each);
}

const std::vector<Planned>& Articles::eventsOn (int64_t midnight) const
{
    const int next = monthNumber (midnight) + 1;
    const auto endOfMonth = timeOfDate (next / 12, next % 12 + 1, 1) - secondsPerDay;
    learnEvents (midnight, events.contains (midnight) ? midnight : endOfMonth);
    return events[midnight].planned;
}

Articles::Day& Articles::dayOf (Subject subject, int64_t midnight) const
{
    auto& day = days[{ subject, midnight }];
    const auto now = exchange.now(), until = std::min (now, midnight + secondsPerDay);
    if (day.until >= until)
        return day;

    std::vector<Planned> plan;
    for (const PlannedDay planned (midnight); const auto* about : writtenAbout (subject))
        planArticles (*about, planned, subject, seed, plan);
    if (subject == Subject::announcement)
        std::ranges::copy (eventsOn (midnight), std::back_inserter (plan));
    else
        planEvents (exchange, {}, midnight, midnight, subject, plan);
    if (subject == Subject::news && isTradingDay (midnight) && exchange.buyers().newestListedDay (now) >= midnight)
        for (const auto& listed : exchange.buyers().listed (midnight))
            planSeats (*exchange.find (listed.code), midnight, plan);
    std::erase_if (plan, [&] (const Planned& each)
    {
        const bool isNew = each.time > day.until && each.time <= until;
        return ! isNew || ! exchange.wasListed (each.about->code, midnight);
    });

    std::vector<Entry> newer;
    for (const auto& each : plan)
        newer.push_back (begin (each));
    if (! isAlwaysWritten (subject))
        inTurns (newer.size(), [&] (size_t i) { write (newer[i]); });
    std::erase_if (newer, [] (const Entry& entry) { return entry.isWritten && entry.article.title.empty(); });
    std::ranges::sort (newer, isNewer, &Entry::article);
    day.entries.insert (day.entries.begin(), std::make_move_iterator (newer.begin()), std::make_move_iterator (newer.end()));
    day.until = until;
    return day;
}

// Without its kind, so that a piece of news names the same sums as the announcement of that day.
uint64_t Articles::bitsOf (const Article& article) const { return mix (hashText (article.id.substr (0, idLength - 2)), seed); }

int64_t Articles::formerPaper (const std::string& code, int64_t time) const
{
    const auto* about = exchange.find (code);
    if (std::ranges::find (researched, about) == researched.end())
        return 0;
    const auto former = paperBefore (*about, beijingMidnight (time), seed);
    return exchange.wasListed (code, former) ? former : 0;
}

ArticleFacts Articles::factsOf (const Article& article, bool isWhole) const
{
    const auto bits = bitsOf (article);
    if (article.subject != Subject::research)
        return isWhole ? findFacts (exchange, article, bits) : findHeadlineFacts (exchange, article, bits);
    const auto& about = *exchange.find (article.code);
    const auto day = beijingMidnight (article.time);
    Background before { .paper = formerPaper (about.code, day), .newsDay = storyBefore (about, day, seed) };
    if (! exchange.wasListed (about.code, before.newsDay))
        before.newsDay = 0;
    before.findNews = [&]
    {
        std::vector<Planned> plan;
        planArticles (about, PlannedDay (before.newsDay), Subject::news, seed, plan);
        const auto story = begin (*std::ranges::find (plan, ArticleKind::company, &Planned::kind)).article;
        return findHeadlineFacts (exchange, story, bitsOf (story));
    };
    return findPaperFacts (exchange, article, before, bits, isWhole);
}

std::string Articles::titleOf (const Article& article) const
{
    std::unique_lock lock (titlesMutex);
    auto& title = titles[article.id];
    lock.unlock();
    std::call_once (title.once, [&] { title.text = sayFirst (headlinesOf (article.subject), factsOf (article, false)); });
    return title.text;
}

void Articles::write (Entry& entry) const
{
    auto& article = entry.article;
    if (entry.isWritten)
        return;
    entry.isWritten = true;
    const auto& about = *exchange.find (article.code);
    article.name = nameInText (exchange, about);
    article.link = folders[static_cast<size_t> (article.subject)] + article.id + ".html";
    article.title = titleOf (article);
    if (article.subject == Subject::announcement)
    {
        article.source = about.code.starts_with ("SH") ? "上海证券交易所" : "深圳证券交易所";
        article.title = article.name + "：" + article.title;
    }
    else if (article.subject == Subject::research)
    {
        const auto analyst = analystOf (exchange, about.code);
        article.author = analyst.name;
        article.source = analyst.house;
        article.title = article.name + "（" + about.shortCode + "）：" + article.title;
    }
    else
        article.source = papers[mix (hashText (article.id)) % papers.size()];
}

//======================================================================================================================
// Lists

std::vector<Article> Articles::ofSecurity (const std::string& code, const std::vector<Subject>& wanted) const
{
    return latest (wanted, 0, ~size_t { 0 }, { code }).articles;
}

// Takes what comes, newest first, and writes the headlines of the part that is asked for.
class Articles::PartWriter
{
public:
    PartWriter (const Articles& itsArticles, const std::vector<Subject>& wanted, size_t firstPlace, size_t count)
        : articles (itsArticles), first (firstPlace), end (first + std::min (count, ~first)),            // as far as a number can go
          isCounted (std::ranges::all_of (wanted, isAlwaysWritten)) {}

    bool isFull() const { return part.total > end && ! isCounted; }
    size_t missing() const                               // how many are still of use
    {
        if (part.total < end)
            return end - part.total;
        return isCounted ? ~size_t { 0 } : 1;
    }
    void add (std::span<Entry*> next);

    Part part;

private:
    bool isAsked (size_t place) const { return place >= first && place < end; }
    bool needsHeadline (const Entry& entry, size_t place) const { return isAsked (place) || ! isAlwaysWritten (entry.article.subject); }

    const Articles& articles;
    const size_t first, end;
    const bool isCounted;                                // to the last one
};

void Articles::PartWriter::add (std::span<Entry*> next)
{
    // Headlines that will probably be shown are written at once.
    std::vector<Entry*> awaited;
    for (size_t i = 0; i < next.size(); ++i)
        if (! next[i]->isWritten && needsHeadline (*next[i], part.total + i))
            awaited.push_back (next[i]);
    inTurns (awaited.size(), [&] (size_t i) { articles.write (*awaited[i]); });

    for (auto* entry : next)
    {
        if (needsHeadline (*entry, part.total))
            articles.write (*entry);
        if (entry->isWritten && entry->article.title.empty())
            continue;
        if (isAsked (part.total))
            part.articles.push_back (entry->article);
        ++part.total;
    }
}

Articles::Part Articles::latest (const std::vector<Subject>& wanted, size_t first, size_t count,
    const std::vector<std::string>& codes, int64_t since) const
{
    PartWriter writer (*this, wanted, first, count);
    const bool areNotices = std::ranges::all_of (wanted, [] (Subject subject) { return subject == Subject::announcement; });
    const int daysBack = codes.empty() && areNotices ? listedNotices : yearOfDays;
    const auto today = beijingMidnight (exchange.now());
    const auto oldest = std::max (beijingMidnight (since), today - (daysBack - 1) * secondsPerDay);
    if (! codes.empty())
    {
        auto entries = plannedFor (codes, wanted, oldest, today);
        std::erase_if (entries, [since] (const Entry& entry) { return entry.article.time < since; });
        std::vector<Entry*> all;
        for (auto& entry : entries)
            all.push_back (&entry);
        for (auto rest = std::span (all); ! rest.empty() && ! writer.isFull();)
        {
            const auto next = rest.first (std::min (rest.size(), writer.missing()));
            writer.add (next);
            rest = rest.subspan (next.size());
        }
        return writer.part;
    }

    const std::lock_guard lock (mutex);
    if (areNotices)
        learnEvents (oldest, today);
    for (auto day = today; day >= oldest && ! writer.isFull(); day -= secondsPerDay)
    {
        std::vector<Entry*> entries;
        for (const auto subject : wanted)
            for (auto& entry : dayOf (subject, day).entries)
                if (entry.article.time >= since)
                    entries.push_back (&entry);
        std::ranges::sort (entries, [] (const Entry* a, const Entry* b) { return isNewer (a->article, b->article); });
        writer.add (entries);
    }
    return writer.part;
}

std::vector<Articles::Entry> Articles::plannedFor (const std::vector<std::string>& codes, const std::vector<Subject>& wanted,
    int64_t first, int64_t last) const
{
    std::vector<Entry> entries;
    for (const auto& code : codes)
        if (const auto* about = exchange.find (code))
            for (const auto subject : wanted)
                std::ranges::move (planned (subject, *about, first, last), std::back_inserter (entries));
    std::ranges::sort (entries, isNewer, &Entry::article);
    return entries;
}

std::vector<Article> Articles::between (Subject subject, int64_t first, int64_t end) const
{
    const std::lock_guard lock (mutex);
    std::vector<Entry*> entries;
    for (auto day = beijingMidnight (std::min (end - 1, exchange.now())); day >= beijingMidnight (first); day -= secondsPerDay)
        for (auto& entry : dayOf (subject, day).entries)
            if (entry.article.time >= first && entry.article.time < end)
                entries.push_back (&entry);
    inTurns (entries.size(), [&] (size_t i) { write (*entries[i]); });
    std::vector<Article> articles;
    for (const auto* entry : entries)
        if (! entry->article.title.empty())
            articles.push_back (entry->article);
    return articles;
}

bool Articles::isFirstPaper (const Article& paper) const { return formerPaper (paper.code, paper.time) == 0; }

std::vector<Article> Articles::firstPapers (int64_t until, size_t count) const
{
    const std::lock_guard lock (mutex);
    std::vector<Article> articles;
    for (auto day = beijingMidnight (until); day > until - yearOfDays * secondsPerDay && articles.size() < count; day -= secondsPerDay)
        for (auto& entry : dayOf (Subject::research, day).entries)
            if (entry.article.time <= until && articles.size() < count && isFirstPaper (entry.article))
            {
                write (entry);
                articles.push_back (entry.article);
            }
    return articles;
}

size_t Articles::countOfDay (Subject subject, int64_t day) const
{
    const std::lock_guard lock (mutex);
    return dayOf (subject, beijingMidnight (day)).entries.size();
}

std::vector<std::string> Articles::codesSince (Subject subject, int64_t time) const
{
    const std::lock_guard lock (mutex);
    std::set<std::string> codes;
    for (auto day = beijingMidnight (time); day <= exchange.now(); day += secondsPerDay)
        for (const auto& entry : dayOf (subject, day).entries)
            if (entry.article.time >= time)
                codes.insert (entry.article.code);
    return { codes.begin(), codes.end() };
}

//======================================================================================================================
// One article

std::optional<Article> Articles::find (const std::string& idOrLink) const
{
    // The id is the last digits of the text, whatever stands before and after them.
    auto end = idOrLink.size();
    while (end > 0 && (idOrLink[end - 1] < '0' || idOrLink[end - 1] > '9'))
        --end;
    if (end < idLength)
        return {};
    const auto id = idOrLink.substr (end - idLength, idLength);
    if (! std::all_of (id.begin(), id.end(), [] (char c) { return c >= '0' && c <= '9'; }))
        return {};
    const auto day = parseTime ("20" + id.substr (0, 6));
    const auto* about = exchange.find ((id[6] == '0' ? "SZ" : id[6] == '1' ? "SH" : "QZ") + id.substr (7, 6));
    if (day == 0 || about == nullptr || kindOf (id) >= ArticleKind::count)
        return {};
    for (auto& entry : planned (subjectOf (kindOf (id)), *about, day, day))
        if (entry.article.id == id)
        {
            write (entry);
            return entry.article.title.empty() ? std::nullopt : std::optional (entry.article);
        }
    return {};
}

std::vector<Passage> Articles::passages (const Article& article) const
{
    if (exchange.find (article.code) == nullptr)
        return {};
    auto facts = factsOf (article, true);
    if (article.subject == Subject::announcement)        // a company counts them through the year
    {
        const auto day = beijingMidnight (article.time);
        const auto ofYear = planned (article.subject, *exchange.find (article.code), timeOfDate (yearOf (day), 1, 1), day);
        const auto number = std::ranges::count_if (ofYear, [&] (const Entry& entry) { return ! isNewer (entry.article, article); });
        facts.tell ("number", std::to_string (yearOf (day)) + "-" + std::to_string (1000 + number).substr (1));
    }

    std::vector<Passage> passages;
    for (auto& paragraph : say (sentencesOf (article.subject), facts, bitsOf (article), static_cast<unsigned> (kindOf (article))))
        if (paragraph[0] == '#')
            passages.push_back ({ .heading = paragraph.substr (1) });
        else if (paragraph[0] != '@')
            passages.push_back ({ .text = std::move (paragraph) });
        else if (const auto exhibit = facts.exhibits.find (std::string_view (paragraph).substr (1)); exhibit != facts.exhibits.end())
            passages.push_back ({ .exhibit = std::move (exhibit->second) });
    return passages;
}

} // namespace market
