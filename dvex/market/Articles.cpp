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
constexpr std::array folders { "10/xw/", "10/gg/", "10/yb/", "10/rd/", "10/sc/" };        // the beginnings of links, in the order of Subject

// Other articles may turn out to have nothing to tell, when their headline is looked for.
bool isNeverEmpty (Subject subject) { return subject == Subject::announcement || subject == Subject::research; }

constexpr int64_t lengthOfMonth = 31 * secondsPerDay, lengthOfYear = 365 * secondsPerDay;
constexpr size_t everything = ~size_t { 0 };
constexpr const char* allCompanies = "";                 // in place of a code
constexpr std::array newspapers { "塔恩财经", "市场早报", "证券观察", "资本日刊" };

constexpr std::array markets { "SZ", "SH", "QZ" };       // an id has the place of one of them: of Shenzhen, Shanghai, or the sectors

// "007" for 7 with three digits.
std::string withZeros (int64_t number, size_t digits)
{
    const auto text = std::to_string (number);
    return std::string (digits - std::min (digits, text.size()), '0') + text;
}

// The fifteen digits by which an article is known: "240510" for its date, the market, six digits of the security, and two for the kind of article.
std::string idOf (int64_t day, const std::string& code, ArticleKind kind)
{
    const auto market = std::ranges::find (markets, code.substr (0, 2)) - markets.begin();
    return compactDateText (day).substr (2) + std::to_string (market) + code.substr (2) + withZeros (static_cast<int> (kind), 2);
}

// The day in the id of an article, such as "240510"; 0: there is no such day.
int64_t dayOf (const std::string& id) { return parseTime ("20" + id.substr (0, 6)); }
bool isArticleId (const std::string& id) { return ! id.empty() && kindOf (id) <= lastArticleKind && dayOf (id) != 0; }

// The id in a link such as "10/xw/240510160000001.html": the fifteen characters up to the last digit.
std::string idIn (const std::string& text)
{
    const auto lastDigit = text.find_last_of ("0123456789");
    const bool isLongEnough = lastDigit != std::string::npos && lastDigit + 1 >= idLength;
    return isLongEnough ? text.substr (lastDigit + 1 - idLength, idLength) : std::string();
}

bool isNewer (const Article& a, const Article& b) { return a.time != b.time ? a.time > b.time : a.id < b.id; }

// Whether a security is an industry or a theme that articles are written about. Those that most shares belong to are too broad.
bool isSectorInNews (const Exchange& exchange, const v1::ObjInfo& security)
{
    const auto* sector = security.isBlock() ? exchange.findBlock (security.code) : nullptr;
    const bool isOfKind = sector != nullptr && (sector->kind == blockKinds::theme || sector->kind == blockKinds::industry);
    return isOfKind && sector->members.size() < membersOfBroadSector;
}
bool isCoveredByAnalysts (const Exchange& exchange, const std::string& code) { return exchange.hasResearch (code) || hasNewsOnFixedDaysOnly (code); }
} // namespace

// Finds the securities that articles on each subject can be about.
Articles::Articles (const Exchange& itsExchange, uint64_t itsSeed) : exchange (itsExchange), seed (itsSeed)
{
    for (const auto subject : { Subject::news, Subject::announcement, Subject::research, Subject::sectors, Subject::markets })
    {
        auto& possible = securities[subject];
        for (const auto& security : exchange.securities())
            if (canBeAbout (security, subject))
                possible.push_back (&security);
    }
}

bool Articles::canBeAbout (const v1::ObjInfo& security, Subject subject) const
{
    const bool isShare = security.type == securityTypes::share;
    switch (subject)
    {
        case Subject::news:         return isShare;
        case Subject::announcement: return isShare || security.type == securityTypes::bShare;
        case Subject::research:     return isShare && isCoveredByAnalysts (exchange, security.code);
        case Subject::sectors:      return isSectorInNews (exchange, security);
        case Subject::markets:      return std::ranges::count (reportedIndices, security.code) > 0;
    }
    return false;
}

// Makes an article from its plan. The headline is added later, as it takes longer to find.
Articles::Entry Articles::makeEntry (const PlannedArticle& planned) const
{
    const auto& code = planned.about->code;
    const auto id = idOf (beijingMidnight (planned.time), code, planned.kind);
    return { .article = { .id = id, .subject = subjectOf (planned.kind), .code = code, .time = planned.time } };
}

// Plans the news on a share's "seats": the brokers' offices that bought and sold most of the share on a day. The
// exchange publishes the seats of a day if the trade in the share was unusual.
static void planNewsOfSeatsBetween (int64_t first, int64_t last, const Exchange& exchange, const v1::ObjInfo& share,
                                    std::vector<PlannedArticle>& plan)
{
    // `buyers` knows who traded how much of a share. The seats of today are only published after the close of trade.
    const auto& buyers = exchange.buyers();
    const auto lastPublishedDay = std::min (last, buyers.newestDayWithSeats (exchange.now()));

    // If `first` is a Sunday, daysWithSeats() begins with the Friday before, which is left out.
    for (const auto& dayWithSeats : buyers.daysWithSeats (share.code, first, lastPublishedDay))
        if (dayWithSeats.day >= first)
            planNewsOfSeats (share, dayWithSeats.day, plan);
}

// Plans all articles on a subject, such as news, that are written about a share, a sector or an index from one day to
// another. Days are given by their midnight.
std::vector<PlannedArticle> Articles::planAbout (const v1::ObjInfo& about, Subject subject, int64_t firstDay, int64_t lastDay) const
{
    // Articles on events, such as a dividend
    std::vector<PlannedArticle> plan;
    planEvents (exchange, about.code, firstDay, lastDay, subject, plan);

    // Articles that need no event
    for (auto day = firstDay; day <= lastDay; day += secondsPerDay)
        planRegularArticles (about, PlannedDay (day), subject, seed, plan);

    // Articles on the brokers' offices ("seats") that traded most of a share
    if (subject == Subject::news)
        planNewsOfSeatsBetween (firstDay, lastDay, exchange, about, plan);
    return plan;
}

// Lists the articles on a subject, such as news, that have appeared about a share, a sector or an index from one day to
// another, the newest first. The program makes up all articles: each call makes up the same articles again.
std::vector<Articles::Entry> Articles::entriesAbout (const v1::ObjInfo* security, Subject subject, int64_t firstDay, int64_t lastDay) const
{
    std::vector<Entry> published;
    if (security == nullptr || ! canBeAbout (*security, subject))
        return published;

    // Leave out articles that are still to come, and days before the share was listed on the exchange.
    for (const auto& planned : planAbout (*security, subject, firstDay, lastDay))
        if (planned.time <= exchange.now() && exchange.wasListed (security->code, beijingMidnight (planned.time)))
            published.push_back (makeEntry (planned));
    std::ranges::sort (published, isNewer, &Entry::article);
    return published;
}

// Whether the announcements of a day are known. Some come only at the close of trade, and are looked up after it.
bool Articles::areAnnouncementsKnown (int64_t day) const
{
    const auto known = knownAnnouncements.find (day);
    if (known == knownAnnouncements.end())
        return false;
    const auto close = day + clock_times::close;
    return known->second.timeOfLookUp >= close || exchange.now() < close;
}

// Makes up what all companies announce from one day to another, and keeps it by day.
void Articles::makeUpAnnouncements (int64_t firstDay, int64_t lastDay) const
{
    for (auto day = firstDay; day <= lastDay; day += secondsPerDay)
        knownAnnouncements[day] = { .timeOfLookUp = exchange.now(), .articles = {} };
    std::vector<PlannedArticle> announcements;
    planEvents (exchange, allCompanies, firstDay, lastDay, Subject::announcement, announcements);
    for (const auto& announcement : announcements)
        knownAnnouncements[beijingMidnight (announcement.time)].articles.push_back (announcement);
}

// What companies announced on a day, such as a dividend. Lists show many days, so two months are made up at once, up to today at most.
const std::vector<PlannedArticle>& Articles::announcementsOn (int64_t midnight) const
{
    if (! areAnnouncementsKnown (midnight))
        makeUpAnnouncements (midnight - lengthOfMonth, std::min (midnight + lengthOfMonth, beijingMidnight (exchange.now())));
    return knownAnnouncements[midnight].articles;
}

// Plans the news of a day on events, such as a company's financial report, and on who traded most of a share.
// The exchange publishes these traders for some shares, and calls them "seats": they are offices of brokers.
static void planNewsOnEvents (const Exchange& exchange, const PlannedDay& day, std::vector<PlannedArticle>& plan)
{
    // planEvents() expects a first and a last day. For a single day, both are the same.
    planEvents (exchange, allCompanies, day.midnight, day.midnight, Subject::news, plan);

    // The seats of a day are published when its trade is over.
    const auto& buyers = exchange.buyers();
    const bool areSeatsPublished = day.hasTrade && buyers.newestDayWithSeats (exchange.now()) >= day.midnight;
    if (areSeatsPublished)
        for (const auto& share : buyers.sharesWithSeats (day.midnight))
            planNewsOfSeats (*exchange.find (share.code), day.midnight, plan);
}

// Plans all articles of a day on a subject: the regular ones, and those on events such as a dividend.
std::vector<PlannedArticle> Articles::planOfDay (Subject subject, int64_t midnight) const
{
    std::vector<PlannedArticle> plan;
    const PlannedDay day (midnight);
    for (const auto* security : securities.at (subject))
        planRegularArticles (*security, day, subject, seed, plan);
    if (subject == Subject::announcement)
        std::ranges::copy (announcementsOn (midnight), std::back_inserter (plan));
    if (subject == Subject::news)
        planNewsOnEvents (exchange, day, plan);
    return plan;
}

// Makes the articles on a subject that appeared on one day, after the time `since` and up to the time `until`.
std::vector<Articles::Entry> Articles::newEntriesOfDay (Subject subject, int64_t midnight, int64_t since, int64_t until) const
{
    // Nothing is written about a share before it is listed, which means that it can be traded at the exchange.
    std::vector<Entry> entries;
    for (const auto& planned : planOfDay (subject, midnight))
        if (planned.time > since && planned.time <= until && exchange.wasListed (planned.about->code, midnight))
            entries.push_back (makeEntry (planned));

    // Some articles turn out to have nothing to tell. They don't appear.
    findOutWhichAreEmpty (entries);
    std::erase_if (entries, [] (const Entry& entry) { return entry.isEmpty(); });
    return entries;
}

// Lists the articles on a subject that have appeared on a day until now, newest first.
// The list is kept, and each call only adds what is new since the one before.
// All threads share the list, so the caller must have locked `marketMutex`.
std::vector<Articles::Entry>& Articles::entriesOfDay (Subject subject, int64_t midnight) const
{
    auto& keptDay = days[{ subject, midnight }];
    const auto nowOrEndOfDay = std::min (exchange.now(), midnight + secondsPerDay);
    if (keptDay.knownUntil >= nowOrEndOfDay)
        return keptDay.entries;

    // Put the new articles before the older ones.
    auto newEntries = newEntriesOfDay (subject, midnight, keptDay.knownUntil, nowOrEndOfDay);
    std::ranges::sort (newEntries, isNewer, &Entry::article);
    keptDay.entries.insert (keptDay.entries.begin(), std::make_move_iterator (newEntries.begin()), std::make_move_iterator (newEntries.end()));
    keptDay.knownUntil = nowOrEndOfDay;
    return keptDay.entries;
}

// Random numbers follow from the id without the kind, so that a piece of news names the same sums as the announcement of that day.
uint64_t Articles::seedOf (const Article& article) const { return randomBits (hashText (article.id.substr (0, idLength - 2)), seed); }

// The day of the last simulated research paper on a company before a time, or 0 if there was none.
int64_t Articles::dayOfLastPaper (const std::string& code, int64_t time) const
{
    const auto* company = exchange.find (code);
    if (company == nullptr || ! canBeAbout (*company, Subject::research))
        return 0;
    const auto day = dayOfPaperBefore (*company, beijingMidnight (time), seed);
    return exchange.wasListed (code, day) ? day : 0;
}

// Finds the facts in the headline of a company's news from an earlier day, so that a research paper can mention the
// news. The program makes up all news. The same `seed` makes up the same news again.
ArticleFacts Articles::factsOfNews (const v1::ObjInfo& company, int64_t day) const
{
    std::vector<PlannedArticle> newsOnCompany;
    planRegularArticles (company, PlannedDay (day), Subject::news, seed, newsOnCompany);

    // News of the kind `company` tells what the company does, or who buys its share. Other news is about the share's price.
    for (const auto& news : newsOnCompany)
        if (news.kind == ArticleKind::company)
            return factsOf (makeEntry (news).article, Extent::headline);
    return {};
}

// The day of the last news on a company before a time, or 0 if there was none.
int64_t Articles::dayOfLastNews (const v1::ObjInfo& company, int64_t time) const
{
    const auto day = dayOfNewsBefore (company, beijingMidnight (time), seed);
    return exchange.wasListed (company.code, day) ? day : 0;
}

// Finds the facts for a research paper on a company, including the latest news on the company, and its last paper.
ArticleFacts Articles::factsOfPaper (const Article& paper, Extent extent) const
{
    const auto& company = *exchange.find (paper.code);
    const auto newsDay = dayOfLastNews (company, paper.time);

    // It takes long to find what the news told, so this is only called if the paper may mention the news.
    const auto findNews = [&] { return factsOfNews (company, newsDay); };
    const Background background { .lastResearchDay = dayOfLastPaper (paper.code, paper.time), .newsDay = newsDay, .findNews = findNews };
    return findPaperFacts (exchange, paper, background, seedOf (paper), extent);
}

ArticleFacts Articles::factsOf (const Article& article, Extent extent) const
{
    if (article.subject == Subject::research)
        return factsOfPaper (article, extent);
    return findFacts (exchange, article, seedOf (article), extent);
}

Articles::Headline& Articles::keptHeadline (const std::string& id) const
{
    const std::lock_guard lock (headlinesMutex);
    return headlines[id];
}

// The headline of an article. It is found only once, even if several threads ask for it.
std::string Articles::headlineOf (const Article& article) const
{
    auto& headline = keptHeadline (article.id);
    const auto possibleHeadlines = textsOf (article.subject).headlines;
    std::call_once (headline.once, [&] { headline.text = firstSentenceThatFits (possibleHeadlines, factsOf (article, Extent::headline)); });
    return headline.text;
}

// Headlines of announcements and research papers begin with the name of the company.
static std::string startOfHeadline (const Article& article, const v1::ObjInfo& about)
{
    if (article.subject == Subject::announcement)
        return article.name + "：";
    if (article.subject == Subject::research)
        return article.name + "（" + about.shortCode + "）：";
    return {};
}

// Makes up who has published an article: the stock exchange of the company, an analyst and his house, or one of some newspapers.
static void findSource (Article& article, const Exchange& exchange)
{
    if (article.subject == Subject::announcement)
        article.source = article.code.starts_with ("SH") ? "上海证券交易所" : "深圳证券交易所";
    else if (article.subject == Subject::research)
    {
        const auto analyst = analystOf (exchange, article.code);
        article.author = analyst.name;
        article.source = analyst.house;
    }
    else
        article.source = newspapers[randomBits (hashText (article.id)) % newspapers.size()];
}

// Completes an article with its title, its link, and who has published it. This is done only when the article is
// needed, as it takes long to find the headline.
void Articles::addHeadline (Entry& entry) const
{
    if (entry.isHeadlineKnown)
        return;
    entry.isHeadlineKnown = true;

    // The article is about this share, sector or index. The headline needs its name.
    auto& article = entry.article;
    const auto& about = *exchange.find (article.code);
    article.name = nameInText (exchange, about);
    article.link = folders[static_cast<size_t> (article.subject)] + article.id + ".html";

    // Announcements and research papers begin with the name of the company: "甲：...". For other articles, `start`
    // is empty. If their headline is empty as well, they have no title, and aren't shown.
    const auto start = startOfHeadline (article, about);
    article.title = start + headlineOf (article);
    findSource (article, exchange);
}

void Articles::addHeadlines (std::vector<Entry*> entries) const
{
    std::erase_if (entries, [] (const Entry* entry) { return entry->isHeadlineKnown; });
    parallelFor (entries.size(), [&] (size_t i) { addHeadline (*entries[i]); });
}

std::vector<Article> Articles::ofSecurity (const std::string& code, const std::vector<Subject>& wanted) const
{
    return latest (wanted, 0, everything, { code }).articles;
}

// How many articles to look for, so that a page of a list is full, and it is known whether another page follows. On
// subjects whose articles are found quickly, all are looked for: the list then also knows its whole length.
static size_t countToLookFor (const std::vector<Subject>& subjects, size_t first, size_t count)
{
    const bool areAllWanted = count >= everything - first, areFoundQuickly = std::ranges::all_of (subjects, isNeverEmpty);
    return areAllWanted || areFoundQuickly ? everything : first + count + 1;
}

// Finds one page of a list of articles, newest first: `count` articles from the place `first` on. The list has the
// articles on some subjects, such as research, that appeared at the time `since` or later. They are about the
// securities with these codes or, if `codes` is empty, about the whole market.
Articles::Part Articles::latest (const std::vector<Subject>& subjects, size_t first, size_t count,
    const std::vector<std::string>& codes, int64_t since) const
{
    if (codes.empty())
        return latestOfMarket (subjects, first, count, since);
    auto entries = entriesSince (codes, subjects, since);
    return makePage (newestOf (entries, countToLookFor (subjects, first, count)), first, count);
}

// Finds one page of the list of articles on the whole market.
Articles::Part Articles::latestOfMarket (const std::vector<Subject>& subjects, size_t first, size_t count, int64_t since) const
{
    // All threads share this list, so only one of them may use it at a time.
    const std::lock_guard lock (marketMutex);
    return makePage (newestOfMarket (subjects, since, countToLookFor (subjects, first, count)), first, count);
}

// Cuts one page out of a list: `count` articles from the place `first` on, or fewer at the end of the list.
Articles::Part Articles::makePage (const std::vector<Entry*>& list, size_t first, size_t count) const
{
    std::vector<Entry*> page;
    for (size_t place = first; place < list.size() && page.size() < count; ++place)
        page.push_back (list[place]);
    return { .articles = articlesOf (page), .total = list.size() };
}

// Completes articles with their headlines.
std::vector<Article> Articles::articlesOf (const std::vector<Entry*>& entries) const
{
    addHeadlines (entries);
    std::vector<Article> articles;
    for (const auto* entry : entries)
        articles.push_back (entry->article);
    return articles;
}

// The first `count` articles of a list, without those that turn out to be empty.
std::vector<Articles::Entry*> Articles::newestOf (std::span<Entry> list, size_t count) const
{
    std::vector<Entry*> found;
    while (found.size() < count && ! list.empty())
    {
        const auto next = list.first (std::min (count - found.size(), list.size()));
        findOutWhichAreEmpty (next);
        for (auto& entry : next)
            if (! entry.isEmpty())
                found.push_back (&entry);
        list = list.subspan (next.size());
    }
    return found;
}

// Looks for the headline of each article that may have none. An article without a headline is empty.
void Articles::findOutWhichAreEmpty (std::span<Entry> entries) const
{
    std::vector<Entry*> uncertain;
    for (auto& entry : entries)
        if (! isNeverEmpty (entry.article.subject))
            uncertain.push_back (&entry);
    addHeadlines (uncertain);
}

// The first day of a list that goes back to the time `since`, but only as long as `length`.
static int64_t oldestDay (int64_t since, int64_t today, int64_t length) { return std::max (beijingMidnight (since), today - length + secondsPerDay); }

// What was written about some securities since a time, but no longer ago than a year, newest first.
std::vector<Articles::Entry> Articles::entriesSince (const std::vector<std::string>& codes, const std::vector<Subject>& wanted, int64_t since) const
{
    const auto today = beijingMidnight (exchange.now());
    const auto firstDay = oldestDay (since, today, lengthOfYear);
    std::vector<Entry> entries;
    for (const auto& code : codes)
        for (const auto subject : wanted)
            std::ranges::move (entriesAbout (exchange.find (code), subject, firstDay, today), std::back_inserter (entries));
    std::erase_if (entries, [since] (const Entry& entry) { return entry.article.time < since; });
    std::ranges::sort (entries, isNewer, &Entry::article);
    return entries;
}

// What was written in the whole market since a time, day by day, until there is enough. Lists of announcements go back only a month.
std::vector<Articles::Entry*> Articles::newestOfMarket (const std::vector<Subject>& wanted, int64_t since, size_t enough) const
{
    const bool hasOnlyAnnouncements = std::ranges::all_of (wanted, [] (Subject subject) { return subject == Subject::announcement; });
    const auto today = beijingMidnight (exchange.now());
    const auto firstDay = oldestDay (since, today, hasOnlyAnnouncements ? lengthOfMonth : lengthOfYear);
    std::vector<Entry*> list;
    for (auto day = today; day >= firstDay && list.size() < enough; day -= secondsPerDay)
        std::ranges::copy (newestOfDay (wanted, day, since), std::back_inserter (list));
    return list;
}

// What was written on some subjects on a day since a time, newest first.
std::vector<Articles::Entry*> Articles::newestOfDay (const std::vector<Subject>& subjects, int64_t day, int64_t since) const
{
    std::vector<Entry*> entries;
    for (const auto subject : subjects)
        for (auto& entry : entriesOfDay (subject, day))
            if (entry.article.time >= since)
                entries.push_back (&entry);
    std::ranges::sort (entries, [] (const Entry* a, const Entry* b) { return isNewer (a->article, b->article); });
    return entries;
}

// What was written on a subject in the whole market from the time `first` up to the time `end`, but not at `end` itself, newest first.
std::vector<Article> Articles::between (Subject subject, int64_t first, int64_t end) const
{
    const std::lock_guard lock (marketMutex);
    std::vector<Entry*> entries;
    const auto lastDay = beijingMidnight (std::min (end - 1, exchange.now()));
    for (auto day = lastDay; day >= beijingMidnight (first); day -= secondsPerDay)
        for (auto& entry : entriesOfDay (subject, day))
            if (entry.article.time >= first && entry.article.time < end)
                entries.push_back (&entry);
    return articlesOf (entries);
}

bool Articles::isFirstPaper (const Article& paper) const { return dayOfLastPaper (paper.code, paper.time) == 0; }

// Lists research papers on companies that analysts have just begun to write about: no other paper on the company had
// appeared in the year before. The list has up to `count` papers, from the time `until` backwards.
std::vector<Article> Articles::firstPapers (int64_t until, size_t count) const
{
    // `papers` points into lists that all threads share, so they stay locked until the articles are copied.
    const std::lock_guard lock (marketMutex);
    std::vector<Entry*> papers;

    // Go back day by day until there are enough papers, but no further than a year before `until`.
    for (auto day = beijingMidnight (until); day > until - lengthOfYear && papers.size() < count; day -= secondsPerDay)
        for (auto& entry : entriesOfDay (Subject::research, day))
            if (papers.size() < count && entry.article.time <= until && isFirstPaper (entry.article))
                papers.push_back (&entry);
    return articlesOf (papers);
}

size_t Articles::countOfDay (Subject subject, int64_t day) const
{
    const std::lock_guard lock (marketMutex);
    return entriesOfDay (subject, beijingMidnight (day)).size();
}

// The codes of all securities with an article on a subject since a time.
std::vector<std::string> Articles::codesSince (Subject subject, int64_t time) const
{
    const std::lock_guard lock (marketMutex);
    std::set<std::string> codes;
    for (auto day = beijingMidnight (time); day <= exchange.now(); day += secondsPerDay)
        for (const auto& entry : entriesOfDay (subject, day))
            if (entry.article.time >= time)
                codes.insert (entry.article.code);
    return { codes.begin(), codes.end() };
}

// The security that an article is about, from the id of the article; null: there is no such security.
const v1::ObjInfo* Articles::securityOf (const std::string& id) const
{
    const auto market = static_cast<size_t> (id[6] - '0');
    return market < markets.size() ? exchange.find (markets[market] + id.substr (7, 6)) : nullptr;
}

// Finds an article by its id, or by a link that has the id in it.
std::optional<Article> Articles::find (const std::string& idOrLink) const
{
    const auto id = idIn (idOrLink);
    if (! isArticleId (id))
        return {};
    for (auto& entry : entriesAbout (securityOf (id), subjectOf (kindOf (id)), dayOf (id), dayOf (id)))
        if (entry.article.id == id)
        {
            addHeadline (entry);                         // finds none if there was nothing to write about: the article is then empty
            return entry.isEmpty() ? std::nullopt : std::optional (entry.article);
        }
    return {};
}

// Counts the announcements of a company from January up to this one: "2024-017" is the seventeenth of 2024.
std::string Articles::numberOfAnnouncement (const Article& announcement) const
{
    const auto lastDay = beijingMidnight (announcement.time), firstDay = timeOfDate (yearOf (lastDay), 1, 1);
    int64_t number = 0;
    for (const auto& entry : entriesAbout (exchange.find (announcement.code), Subject::announcement, firstDay, lastDay))
        if (! isNewer (entry.article, announcement))     // others may follow on the last day
            ++number;
    return std::to_string (yearOf (lastDay)) + "-" + withZeros (number, 3);
}

// Adds a part of an article: a heading after "#", the table or chart that is named after "@" (if there are figures for it), or a paragraph.
static void addPassage (std::vector<Passage>& passages, std::string text, std::map<std::string_view, Exhibit>& exhibits)
{
    if (text[0] == '#')
        passages.push_back ({ .heading = text.substr (1) });
    else if (text[0] == '@')
    {
        const auto exhibit = exhibits.find (std::string_view (text).substr (1));
        if (exhibit != exhibits.end())
            passages.push_back ({ .exhibit = std::move (exhibit->second) });
    }
    else
        passages.push_back ({ .text = std::move (text) });
}

// Writes the sentences of an article: fills the facts into the templates for its subject, such as "{price}".
static std::vector<std::string> writeSentences (const Article& article, const ArticleFacts& facts, uint64_t random)
{
    // Articles of different kinds on the same security and day have the same random numbers. This makes them differ in words.
    const auto choiceOfWords = static_cast<unsigned> (kindOf (article));
    return say (textsOf (article.subject).sentences, facts, random, choiceOfWords);
}

// Writes the text of an article as a list of passages: headings, paragraphs, tables and charts.
std::vector<Passage> Articles::passages (const Article& article) const
{
    if (exchange.find (article.code) == nullptr)
        return {};
    auto facts = factsOf (article, Extent::wholeText);
    if (article.subject == Subject::announcement)
        facts.tell ("number", numberOfAnnouncement (article));

    std::vector<Passage> passages;
    for (auto& sentence : writeSentences (article, facts, seedOf (article)))
        addPassage (passages, std::move (sentence), facts.tablesAndCharts);
    return passages;
}
} // namespace market
