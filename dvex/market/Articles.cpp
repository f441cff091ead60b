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

// These always have a headline, so it can wait until somebody reads it. Others only appear if their facts turn out to be worth one.
bool alwaysHasHeadline (Subject subject) { return subject == Subject::announcement || subject == Subject::research; }

constexpr int daysListed = 365, daysOfAllNotices = 31;   // nobody reads further back through the announcements of the whole market
constexpr size_t everything = ~size_t { 0 };
constexpr std::array papers { "塔恩财经", "市场早报", "证券观察", "资本日刊" };

constexpr std::array markets { "SZ", "SH", "QZ" };       // an id has the place of one of them: of Shenzhen, Shanghai, or the sectors

// Fifteen digits: the date, the market, the number of the security there, and the kind of article.
std::string idOf (int64_t day, const std::string& code, ArticleKind kind)
{
    const auto date = dateText (day);                    // "2024-05-10"
    const auto market = std::ranges::find (markets, code.substr (0, 2)) - markets.begin();
    const auto twoDigitsOfKind = std::to_string (100 + static_cast<int> (kind)).substr (1);
    return date.substr (2, 2) + date.substr (5, 2) + date.substr (8, 2) + std::to_string (market) + code.substr (2) + twoDigitsOfKind;
}

// The id in a link or another text: its last digits, whatever stands before and after them. Empty if there are too few.
std::string idIn (const std::string& text)
{
    const auto lastDigit = text.find_last_of ("0123456789");
    const bool hasId = lastDigit != std::string::npos && lastDigit + 1 >= idLength;
    return hasId ? text.substr (lastDigit + 1 - idLength, idLength) : std::string();
}

bool isNewer (const Article& a, const Article& b) { return a.time != b.time ? a.time > b.time : a.id < b.id; }

// Industries and concepts. Regions and what most shares belong to have no articles.
bool hasArticles (const v1::stBlock& block)
{
    return (block.kind == blockKinds::theme || block.kind == blockKinds::industry) && block.members.size() < membersOfBroadSector;
}
} // namespace

// Finds the securities that there can be articles about, subject by subject.
Articles::Articles (const Exchange& itsExchange, uint64_t itsSeed) : exchange (itsExchange), seed (itsSeed)
{
    for (const auto& info : exchange.securities())
    {
        const bool isShare = info.type == securityTypes::share;
        if (isShare)
            shares.push_back (&info);
        if (isShare && (exchange.hasResearch (info.code) || hasFixedNewsDays (info.code)))
            researched.push_back (&info);
        if (isShare || info.type == securityTypes::bShare)
            issuers.push_back (&info);
        const auto* block = info.isBlock() ? exchange.findBlock (info.code) : nullptr;
        if (block != nullptr && hasArticles (*block))
            sectors.push_back (&info);
    }
    for (const auto* code : reportedIndices)
        if (const auto* info = exchange.find (code))
            indices.push_back (info);
}

// The securities that articles on a subject are about.
const std::vector<const v1::ObjInfo*>& Articles::securitiesWith (Subject subject) const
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

// An article without its headline, which takes longer to find.
Articles::Entry Articles::makeEntry (const PlannedArticle& planned) const
{
    Entry entry;
    entry.article.id = idOf (beijingMidnight (planned.time), planned.about->code, planned.kind);
    entry.article.subject = subjectOf (planned.kind);
    entry.article.code = planned.about->code;
    entry.article.time = planned.time;
    return entry;
}

// All that one security may have articles about on some days, also what turns out not to be worth one.
std::vector<PlannedArticle> Articles::planAbout (const v1::ObjInfo& about, Subject subject, int64_t first, int64_t last) const
{
    std::vector<PlannedArticle> plan;
    planEvents (exchange, about.code, first, last, subject, plan);
    for (auto day = first; day <= last; day += secondsPerDay)
        planArticles (about, PlannedDay (day), subject, seed, plan);
    if (subject != Subject::news)
        return plan;
    const auto& buyers = exchange.buyers();
    const auto lastPublishedDay = std::min (last, buyers.newestDayWithSeats (exchange.now()));
    for (const auto& share : buyers.sharesWithSeats (about.code, first, lastPublishedDay))
        if (share.day >= first)                          // where `first` has no trade, the list begins with the trading day before
            planNewsOfSeats (about, share.day, plan);
    return plan;
}

// What was written about one security on some days, newest first. Some of it may turn out not to be worth a headline.
std::vector<Articles::Entry> Articles::entriesAbout (const v1::ObjInfo& about, Subject subject, int64_t first, int64_t last) const
{
    const auto& securities = securitiesWith (subject);
    if (std::ranges::find (securities, &about) == securities.end())
        return {};
    std::vector<Entry> entries;
    for (const auto& planned : planAbout (about, subject, first, last))
        if (planned.time <= exchange.now() && exchange.wasListed (about.code, beijingMidnight (planned.time)))
            entries.push_back (makeEntry (planned));
    std::ranges::sort (entries, isNewer, &Entry::article);
    return entries;
}

// Whether all that has happened to companies on a day was looked up. The close of trade brings more, so a look before it isn't enough after it.
bool Articles::areEventsKnown (int64_t day) const
{
    const auto known = events.find (day);
    if (known == events.end())
        return false;
    const auto close = day + clock_times::close;
    return known->second.seen >= close || exchange.now() < close;
}

// Looks up what happened to companies on some days, as far as it isn't known. Many days at once cost little more than one.
void Articles::learnEvents (int64_t first, int64_t last) const
{
    const auto now = exchange.now();
    last = std::min (last, beijingMidnight (now));
    while (first <= last && areEventsKnown (first))
        first += secondsPerDay;
    while (first <= last && areEventsKnown (last))
        last -= secondsPerDay;
    if (first > last)
        return;
    for (auto day = first; day <= last; day += secondsPerDay)
        events[day] = { now, {} };
    std::vector<PlannedArticle> plan;
    planEvents (exchange, {}, first, last, Subject::announcement, plan);
    for (const auto& planned : plan)
        events[beijingMidnight (planned.time)].planned.push_back (planned);
}

// What happened to all companies on a day. Who asks for one day soon asks for others, so the rest of its month is looked up at once.
const std::vector<PlannedArticle>& Articles::eventsOn (int64_t midnight) const
{
    const auto endOfMonth = firstDayOfMonth (monthNumber (midnight) + 1) - secondsPerDay;
    const bool isKnown = events.contains (midnight);
    learnEvents (midnight, isKnown ? midnight : endOfMonth);
    return events[midnight].planned;
}

// All articles on a subject that a day may bring, also those that are still to come.
std::vector<PlannedArticle> Articles::planOfDay (Subject subject, int64_t midnight) const
{
    std::vector<PlannedArticle> plan;
    const PlannedDay day (midnight);
    for (const auto* about : securitiesWith (subject))
        planArticles (*about, day, subject, seed, plan);
    if (subject == Subject::announcement)
        std::ranges::copy (eventsOn (midnight), std::back_inserter (plan));
    else
        planEvents (exchange, {}, midnight, midnight, subject, plan);
    if (subject != Subject::news)
        return plan;

    // In the evening, the exchange publishes whose trading seats bought and sold most.
    const auto& buyers = exchange.buyers();
    const bool areSeatsPublished = day.hasTrade && buyers.newestDayWithSeats (exchange.now()) >= midnight;
    if (areSeatsPublished)
        for (const auto& share : buyers.sharesWithSeats (midnight))
            planNewsOfSeats (*exchange.find (share.code), midnight, plan);
    return plan;
}

// What has been written on a subject on a day, newest first. What came since the last call is added.
std::vector<Articles::Entry>& Articles::entriesOfDay (Subject subject, int64_t midnight) const
{
    auto& day = days[{ subject, midnight }];
    const auto until = std::min (exchange.now(), midnight + secondsPerDay);
    if (day.until >= until)
        return day.entries;

    std::vector<Entry> newEntries;
    for (const auto& planned : planOfDay (subject, midnight))
    {
        const bool cameSince = planned.time > day.until && planned.time <= until;
        if (cameSince && exchange.wasListed (planned.about->code, midnight))
            newEntries.push_back (makeEntry (planned));
    }
    if (! alwaysHasHeadline (subject))                   // only the search for a headline shows whether there is anything to tell
    {
        parallelFor (newEntries.size(), [&] (size_t i) { write (newEntries[i]); });
        std::erase_if (newEntries, [] (const Entry& entry) { return entry.hasNothingToTell(); });
    }
    std::ranges::sort (newEntries, isNewer, &Entry::article);
    day.entries.insert (day.entries.begin(), std::make_move_iterator (newEntries.begin()), std::make_move_iterator (newEntries.end()));
    day.until = until;
    return day.entries;
}

// Random numbers follow from the id without the kind, so that a piece of news names the same sums as the announcement of that day.
uint64_t Articles::randomBitsOf (const Article& article) const { return randomBits (hashText (article.id.substr (0, idLength - 2)), seed); }

// The last day before `time` with a research paper on a company; 0: none within a year.
int64_t Articles::dayOfFormerPaper (const std::string& code, int64_t time) const
{
    const auto* about = exchange.find (code);
    if (std::ranges::find (researched, about) == researched.end())
        return 0;
    const auto day = dayOfPaperBefore (*about, beijingMidnight (time), seed);
    return exchange.wasListed (code, day) ? day : 0;
}

// What the news told of a company's doings on a day. There must have been such news.
ArticleFacts Articles::factsOfNews (const v1::ObjInfo& about, int64_t day) const
{
    std::vector<PlannedArticle> plan;
    planArticles (about, PlannedDay (day), Subject::news, seed, plan);
    const auto& planned = *std::ranges::find (plan, ArticleKind::company, &PlannedArticle::kind);
    const auto news = makeEntry (planned).article;
    return findFacts (exchange, news, randomBitsOf (news), Extent::headline);
}

// Finds what an article can tell. A research paper also looks back at the paper and at the news before it.
ArticleFacts Articles::factsOf (const Article& article, Extent extent) const
{
    const auto bits = randomBitsOf (article);
    if (article.subject != Subject::research)
        return findFacts (exchange, article, bits, extent);

    const auto& about = *exchange.find (article.code);
    const auto day = beijingMidnight (article.time);
    const auto newsDay = dayOfStoryBefore (about, day, seed);
    Background before;
    before.formerPaperDay = dayOfFormerPaper (about.code, day);
    before.newsDay = exchange.wasListed (about.code, newsDay) ? newsDay : 0;
    before.findNews = [&] { return factsOfNews (about, newsDay); };
    return findPaperFacts (exchange, article, before, bits, extent);
}

// Several lists show the same article, also at the same time: the first one finds the title, and the others wait for it.
std::string Articles::titleOf (const Article& article) const
{
    std::unique_lock lock (titlesMutex);
    auto& title = titles[article.id];
    lock.unlock();
    std::call_once (title.once, [&] { title.text = sayFirst (textsOf (article.subject).headlines, factsOf (article, Extent::headline)); });
    return title.text;
}

// Adds the headline, and who has published the article.
void Articles::write (Entry& entry) const
{
    if (entry.isWritten)
        return;
    entry.isWritten = true;
    auto& article = entry.article;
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
        article.source = papers[randomBits (hashText (article.id)) % papers.size()];
}

std::vector<Article> Articles::ofSecurity (const std::string& code, const std::vector<Subject>& wanted) const
{
    return latest (wanted, 0, everything, { code }).articles;
}

// Cuts one part out of a long list of articles: `count` of them from the place `first` on. The list comes in pieces, newest first.
class Articles::PartWriter
{
public:
    PartWriter (const Articles& itsArticles, const std::vector<Subject>& wanted, size_t firstPlace, size_t count)
        : articles (itsArticles), first (firstPlace), end (count < everything - first ? first + count : everything),
          countsAll (std::ranges::all_of (wanted, alwaysHasHeadline)) {}

    bool isFull() const { return part.total > end && ! countsAll; }

    // How many further entries are of use. Behind the part, either all are counted, or one more shows that the list goes on.
    size_t countWanted() const
    {
        if (part.total < end)
            return end - part.total;
        return countsAll ? everything : 1;
    }

    // Takes the next piece of the list. Articles without a headline have nothing to tell: they aren't counted.
    void add (std::span<Entry*> next)
    {
        // Headlines take long to find: several threads write those that will probably be needed.
        std::vector<Entry*> entriesToWrite;
        for (size_t i = 0; i < next.size(); ++i)
            if (! next[i]->isWritten && needsHeadline (*next[i], part.total + i))
                entriesToWrite.push_back (next[i]);
        parallelFor (entriesToWrite.size(), [&] (size_t i) { articles.write (*entriesToWrite[i]); });

        for (auto* entry : next)
        {
            if (needsHeadline (*entry, part.total))      // entries that aren't counted have moved others into the part
                articles.write (*entry);
            if (entry->hasNothingToTell())
                continue;
            if (isInPart (part.total))
                part.articles.push_back (entry->article);
            ++part.total;
        }
    }

    Part part;

private:
    bool isInPart (size_t place) const { return place >= first && place < end; }
    bool needsHeadline (const Entry& entry, size_t place) const { return isInPart (place) || ! alwaysHasHeadline (entry.article.subject); }

    const Articles& articles;
    const size_t first, end;
    const bool countsAll;                                // to the last one
};

Articles::Part Articles::latest (const std::vector<Subject>& wanted, size_t first, size_t count,
    const std::vector<std::string>& codes, int64_t since) const
{
    PartWriter writer (*this, wanted, first, count);
    if (codes.empty())
        addOfWholeMarket (writer, wanted, since);
    else
        addOfSecurities (writer, codes, wanted, since);
    return writer.part;
}

// Adds what was written about some securities. All of it is found first; then the headlines are written until the part is full.
void Articles::addOfSecurities (PartWriter& writer, const std::vector<std::string>& codes, const std::vector<Subject>& wanted, int64_t since) const
{
    const auto today = beijingMidnight (exchange.now());
    const auto oldestDay = std::max (beijingMidnight (since), today - (daysListed - 1) * secondsPerDay);
    auto entries = entriesAboutAll (codes, wanted, oldestDay, today);
    std::erase_if (entries, [since] (const Entry& entry) { return entry.article.time < since; });

    std::vector<Entry*> all;
    for (auto& entry : entries)
        all.push_back (&entry);
    auto rest = std::span (all);
    while (! rest.empty() && ! writer.isFull())
    {
        const auto next = rest.first (std::min (rest.size(), writer.countWanted()));
        writer.add (next);
        rest = rest.subspan (next.size());
    }
}

// Goes back through the whole market day by day, until the part is full.
void Articles::addOfWholeMarket (PartWriter& writer, const std::vector<Subject>& wanted, int64_t since) const
{
    const bool areAllNotices = std::ranges::all_of (wanted, [] (Subject subject) { return subject == Subject::announcement; });
    const int daysBack = areAllNotices ? daysOfAllNotices : daysListed;
    const auto today = beijingMidnight (exchange.now());
    const auto oldestDay = std::max (beijingMidnight (since), today - (daysBack - 1) * secondsPerDay);

    const std::lock_guard lock (mutex);
    if (areAllNotices)                                   // much sooner than one day after the other
        learnEvents (oldestDay, today);
    for (auto day = today; day >= oldestDay && ! writer.isFull(); day -= secondsPerDay)
    {
        std::vector<Entry*> entries;
        for (const auto subject : wanted)
            for (auto& entry : entriesOfDay (subject, day))
                if (entry.article.time >= since)
                    entries.push_back (&entry);
        std::ranges::sort (entries, [] (const Entry* a, const Entry* b) { return isNewer (a->article, b->article); });
        writer.add (entries);
    }
}

std::vector<Articles::Entry> Articles::entriesAboutAll (const std::vector<std::string>& codes, const std::vector<Subject>& wanted,
    int64_t first, int64_t last) const
{
    std::vector<Entry> entries;
    for (const auto& code : codes)
        if (const auto* about = exchange.find (code))
            for (const auto subject : wanted)
                std::ranges::move (entriesAbout (*about, subject, first, last), std::back_inserter (entries));
    std::ranges::sort (entries, isNewer, &Entry::article);
    return entries;
}

// What was written on a subject in the whole market from `first` up to `end`, newest first.
std::vector<Article> Articles::between (Subject subject, int64_t first, int64_t end) const
{
    const std::lock_guard lock (mutex);
    std::vector<Entry*> entries;
    const auto lastDay = beijingMidnight (std::min (end - 1, exchange.now()));
    for (auto day = lastDay; day >= beijingMidnight (first); day -= secondsPerDay)
        for (auto& entry : entriesOfDay (subject, day))
            if (entry.article.time >= first && entry.article.time < end)
                entries.push_back (&entry);

    parallelFor (entries.size(), [&] (size_t i) { write (*entries[i]); });             // several threads share the work
    std::vector<Article> articles;
    for (const auto* entry : entries)
        if (! entry->hasNothingToTell())
            articles.push_back (entry->article);
    return articles;
}

bool Articles::isFirstPaper (const Article& paper) const { return dayOfFormerPaper (paper.code, paper.time) == 0; }

// The newest research papers up to some time that are the first on their company within a year, newest first.
std::vector<Article> Articles::firstPapers (int64_t until, size_t count) const
{
    const std::lock_guard lock (mutex);
    std::vector<Article> articles;
    const auto yearBefore = until - daysListed * secondsPerDay;
    for (auto day = beijingMidnight (until); day > yearBefore && articles.size() < count; day -= secondsPerDay)
        for (auto& entry : entriesOfDay (Subject::research, day))
        {
            const bool isWanted = articles.size() < count && entry.article.time <= until && isFirstPaper (entry.article);
            if (! isWanted)
                continue;
            write (entry);
            articles.push_back (entry.article);
        }
    return articles;
}

size_t Articles::countOfDay (Subject subject, int64_t day) const
{
    const std::lock_guard lock (mutex);
    return entriesOfDay (subject, beijingMidnight (day)).size();
}

std::vector<std::string> Articles::codesSince (Subject subject, int64_t time) const
{
    const std::lock_guard lock (mutex);
    std::set<std::string> codes;
    for (auto day = beijingMidnight (time); day <= exchange.now(); day += secondsPerDay)
        for (const auto& entry : entriesOfDay (subject, day))
            if (entry.article.time >= time)
                codes.insert (entry.article.code);
    return { codes.begin(), codes.end() };
}

// Finds an article by its id, or by a link that has the id in it. The digits of an id are the date, the market, the security's number and the kind.
std::optional<Article> Articles::find (const std::string& idOrLink) const
{
    const auto id = idIn (idOrLink);
    if (id.empty() || kindOf (id) > lastArticleKind)
        return {};
    const auto day = parseTime ("20" + id.substr (0, 6));
    const auto market = static_cast<size_t> (id[6] - '0');
    const auto* about = market < markets.size() ? exchange.find (markets[market] + id.substr (7, 6)) : nullptr;
    if (day == 0 || about == nullptr)
        return {};
    auto entries = entriesAbout (*about, subjectOf (kindOf (id)), day, day);
    const auto found = std::ranges::find (entries, id, [] (const Entry& entry) { return entry.article.id; });
    if (found == entries.end())
        return {};
    write (*found);
    return found->hasNothingToTell() ? std::nullopt : std::optional (found->article);
}

// "2024-017": a company counts its announcements through the year.
std::string Articles::numberOfAnnouncement (const Article& article) const
{
    const auto day = beijingMidnight (article.time);
    const auto ofThisYear = entriesAbout (*exchange.find (article.code), article.subject, timeOfDate (yearOf (day), 1, 1), day);
    const auto number = std::ranges::count_if (ofThisYear, [&] (const Entry& entry) { return ! isNewer (entry.article, article); });
    return std::to_string (yearOf (day)) + "-" + std::to_string (1000 + number).substr (1);
}

// What an article says. A text that begins with # is a heading, and @ names a table or chart.
std::vector<Passage> Articles::passages (const Article& article) const
{
    if (exchange.find (article.code) == nullptr)
        return {};
    auto facts = factsOf (article, Extent::wholeText);
    if (article.subject == Subject::announcement)
        facts.tell ("number", numberOfAnnouncement (article));

    std::vector<Passage> passages;
    const auto wording = static_cast<unsigned> (kindOf (article));               // two articles of a day don't use the same sentences
    for (auto& text : say (textsOf (article.subject).sentences, facts, randomBitsOf (article), wording))
    {
        if (text[0] == '#')
            passages.push_back ({ .heading = text.substr (1) });
        else if (text[0] != '@')
            passages.push_back ({ .text = std::move (text) });
        else if (const auto exhibit = facts.exhibits.find (std::string_view (text).substr (1)); exhibit != facts.exhibits.end())
            passages.push_back ({ .exhibit = std::move (exhibit->second) });
    }
    return passages;
}
} // namespace market
