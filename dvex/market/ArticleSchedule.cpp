#include "ArticleSchedule.h"

#include <algorithm>
#include <array>

#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
// The program opens this share if the user hasn't chosen any. So that there is always news on it, ten days of each sixty trading days bring some.
constexpr const char* shareWithFixedDays = "SH600000";
constexpr int newsDaysOfSixty[] { 3, 7, 16, 18, 29, 32, 39, 42, 53, 55 };

// Articles on other shares come at random, but evenly: one day of each interval is drawn, and only on that day can there be an article.
struct Interval
{
    uint64_t days, quietDays;                            // the quiet days at the end are never drawn: they keep two articles apart
    double   chance;                                     // that it brings an article
    uint64_t seed;                                       // of its random numbers
};
constexpr Interval stories { 16, 0, 0.2, 1 }, formalities { 12, 3, 0.2, 2 }, papers { 72, 36, 0.6, 3 };

// The number of a day, counted from another day for each share, so that their intervals don't all begin together. `key` is the hash of its code.
uint64_t countedDay (const PlannedDay& day, const Interval& interval, uint64_t key) { return day.calendarDay + key % interval.days; }

// The number of the interval that a day belongs to. What an article tells follows from it, so that two in a row tell different things.
uint64_t numberOfInterval (const v1::ObjInfo& share, const Interval& interval, const PlannedDay& day)
{
    const auto key = hashText (share.code);
    const auto startOfShare = key % 100;                 // so that articles on two shares tell different things, too
    return startOfShare + countedDay (day, interval, key) / interval.days;
}

// Draws the only day of an interval on which there can be an article. The result is a number like those of countedDay().
uint64_t drawDay (const Interval& interval, uint64_t intervalNumber, uint64_t key, uint64_t seed)
{
    const auto possibleDays = interval.days - interval.quietDays;
    return intervalNumber * interval.days + randomBits (key, seed + interval.seed, intervalNumber) % possibleDays;
}

// Whether there is an article on a share on a day. Each interval brings one article at most, on a day drawn at random. `key` is the hash of its code.
bool appearsOn (const PlannedDay& day, const Interval& interval, uint64_t key, uint64_t seed)
{
    const auto today = countedDay (day, interval, key);
    const auto intervalNumber = today / interval.days;
    const bool isDrawnDay = today == drawDay (interval, intervalNumber, key, seed);
    if (! isDrawnDay || day.isMiddleOfHoliday)
        return false;
    const auto random = randomBits (key, seed + interval.seed, intervalNumber);
    const bool bringsArticle = randomFraction (randomBits (random)) < interval.chance;
    const bool isWrittenWithoutTrade = (random >> 32) % 6 == 0;          // little is written while the exchange is closed
    return bringsArticle && (day.hasTrade || isWrittenWithoutTrade);
}

// Some companies buy back their own shares, again and again. The number is random, but always the same for a company.
uint64_t bitsOfBuyback (uint64_t key) { return randomBits (key, 0xb0b); }
constexpr int monthsBetweenBuybacks = 18;
bool buysBack (uint64_t key) { return bitsOfBuyback (key) / monthsBetweenBuybacks % 8 == 0; }            // one company in eight

constexpr int minuteOfDay (int hour, int minute) { return hour * 60 + minute; }
} // namespace

// What is the same for all securities on a day that begins at `itsMidnight`.
PlannedDay::PlannedDay (int64_t itsMidnight) : midnight (itsMidnight)
{
    hasTrade = isTradingDay (midnight);
    isMiddleOfHoliday = ! hasTrade && ! isTradingDay (midnight - secondsPerDay) && ! isTradingDay (midnight + secondsPerDay);
    calendarDay = static_cast<uint64_t> ((midnight + secondsPerDay / 2) / secondsPerDay);        // at noon in Beijing, it is the same date in UTC
    tradingDay = tradingDayNumber (midnight);
    month = monthNumber (midnight);
    dateOfMonth = std::stoi (dateText (midnight).substr (8));            // "2024-05-10"
    const auto endOfMonthBefore = midnight - dateOfMonth * secondsPerDay;
    tradingDayOfMonth = tradingDay - tradingDayNumber (endOfMonthBefore);
}

bool hasFixedNewsDays (std::string_view code) { return code == shareWithFixedDays; }

// For how many months a company has been buying back its own shares, if it announces that on this day; otherwise 0. It does so once a month.
int buybackMonthsToldOn (const v1::ObjInfo& share, const PlannedDay& day)
{
    const auto key = hashText (share.code);
    const int tradingDayOfAnnouncement = 1 + static_cast<int> (key % 3);         // in the month
    const bool announcesToday = day.hasTrade && day.tradingDayOfMonth == tradingDayOfAnnouncement;
    if (! announcesToday || ! buysBack (key) || hasFixedNewsDays (share.code))
        return 0;
    constexpr int longestBuyback = 8;                    // months
    const int monthsAhead = static_cast<int> (bitsOfBuyback (key) % monthsBetweenBuybacks);      // so that companies don't all begin together
    const int monthsSinceBeginning = (day.month + monthsAhead) % monthsBetweenBuybacks;
    return monthsSinceBeginning <= longestBuyback ? monthsSinceBeginning : 0;
}

// Numbers the stories that the news tells of a company, so that each tells something else than the one before.
uint64_t numberOfStory (const v1::ObjInfo& share, int64_t midnight, ArticleKind kind)
{
    const PlannedDay day (midnight);
    if (! hasFixedNewsDays (share.code))
        return numberOfInterval (share, stories, day);
    // There is a story in each six trading days, and an additional one in each sixty, which appears just before the other story of its day.
    const int storiesUntilToday = day.tradingDay / 6 + day.tradingDay / 60;
    const bool isAdditionalStory = kind == ArticleKind::companyExtra;
    return static_cast<uint64_t> (isAdditionalStory ? storiesUntilToday - 1 : storiesUntilToday);
}

bool isStoryAboutInvestors (uint64_t number) { return number % 4 == 0; }

// Numbers the formalities that a company announces, such as a meeting, so that each is about something else than the one before.
uint64_t numberOfFormality (const v1::ObjInfo& share, int64_t day)
{
    if (hasFixedNewsDays (share.code))
        return static_cast<uint64_t> (tradingDayNumber (day) / 60);      // there is one in each sixty trading days
    return numberOfInterval (share, formalities, PlannedDay (day));
}

// The last day before `midnight` with an article on a share; 0: there was none in the present interval, and none in some intervals before it.
static int64_t lastDayWithArticle (int64_t midnight, const Interval& interval, const v1::ObjInfo& share, uint64_t seed, uint64_t earlierIntervals)
{
    const auto key = hashText (share.code);
    const auto today = countedDay (PlannedDay (midnight), interval, key);
    const auto presentInterval = today / interval.days;
    for (uint64_t intervalsAgo = 0; intervalsAgo <= earlierIntervals; ++intervalsAgo)
    {
        const auto drawnDay = drawDay (interval, presentInterval - intervalsAgo, key, seed);
        if (drawnDay >= today)
            continue;
        const PlannedDay day (midnight - static_cast<int64_t> (today - drawnDay) * secondsPerDay);
        if (appearsOn (day, interval, key, seed))        // many intervals bring no article, not even on the drawn day
            return day.midnight;
    }
    return 0;
}

// The last day before this one with a research paper on the company; 0: there was none within a year.
int64_t dayOfPaperBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    constexpr uint64_t intervalsOfYear = 1 + 365 / papers.days;
    const auto dayOfPaper = lastDayWithArticle (day, papers, share, seed, intervalsOfYear);
    const bool isWithinYear = dayOfPaper > day - 365 * secondsPerDay;
    return isWithinYear ? dayOfPaper : 0;
}

// The last day before this one with news on what the company does; 0: there was none within a month.
int64_t dayOfStoryBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    constexpr uint64_t intervalsOfMonth = 1 + 30 / stories.days;
    return hasFixedNewsDays (share.code) ? 0 : lastDayWithArticle (day, stories, share, seed, intervalsOfMonth);
}

namespace
{
// What is written about one security on one day.
class DayPlan
{
public:
    DayPlan (const v1::ObjInfo& itsAbout, const PlannedDay& itsDay, uint64_t itsSeed, std::vector<PlannedArticle>& out)
        : about (itsAbout), day (itsDay), seed (itsSeed), key (hashText (about.code)),
          randomOfDay (randomBits (key, seed + 0xa7, day.calendarDay)), plan (out) {}

    // Plans the news on a company: its stories, and on one of eight trading days an article on its price.
    void addNews() const
    {
        if (hasStory())
            addStory();
        if (day.hasTrade && randomOfDay % 8 == 0)
            addDuringTrade (ArticleKind::alert);
    }

    // Plans the announcements of a company: what it does, how far it has bought back its own shares, and formalities such as a meeting.
    void addAnnouncements() const
    {
        if (hasStory() && ! isStoryAboutInvestors())
            addAt (minuteOfAnnouncement(), ArticleKind::affair);
        // A buyback is told of in the first days of a month. The company's other formalities keep some days away from these.
        const bool isFarFromBuyback = ! buysBack (key) || (day.dateOfMonth >= 16 && day.dateOfMonth <= 27);
        const bool hasOtherFormality = isFarFromBuyback && appearsOn (day, formalities, key, seed);
        if (buybackMonthsToldOn (about, day) > 0 || hasOtherFormality)
            addBetween (minuteOfDay (16, 0), minuteOfDay (21, 0), ArticleKind::formality);
    }

    void addPapers() const
    {
        if (appearsOn (day, papers, key, seed))
            addBetween (minuteOfDay (7, 0), minuteOfDay (19, 0), ArticleKind::research);
    }

    // Plans articles on a sector: on one of five trading days while there is trade, and on one of three after it.
    void addArticlesOnSector() const
    {
        if (day.hasTrade && randomOfDay % 5 == 0)
            addDuringTrade (ArticleKind::sectorDuringTrade);
        if (day.hasTrade && (randomOfDay >> 8) % 3 == 0)
            addBetween (minuteOfDay (15, 5), minuteOfDay (18, 0), ArticleKind::sectorClose);
    }

    // Plans articles on an index: three indices have one during trade and one after it, all others only one on their close.
    void addArticlesOnIndex() const
    {
        if (! day.hasTrade)
            return;
        struct Times { std::string_view code; int duringTrade, afterTrade; };
        constexpr Times indicesWithTwo[] {
            { "SH000001", minuteOfDay (9, 31), minuteOfDay (15, 2) },
            { morningPieceIndex, minuteOfDay (10, 0), minuteOfDay (15, 35) },
            { noonPieceIndex, minuteOfDay (11, 31), minuteOfDay (16, 35) }
        };
        const auto* times = std::ranges::find (indicesWithTwo, about.code, &Times::code);
        const bool hasTwo = times != std::end (indicesWithTwo);
        if (hasTwo)
            addAt (times->duringTrade, ArticleKind::marketOpen);
        addAt (hasTwo ? times->afterTrade : minuteOfDay (15, 12), ArticleKind::marketClose);
    }

    // Plans the articles on the share with fixed news days. The first news day of each sixty trading days has two stories, and an announcement.
    void addOnFixedDays (Subject subject) const
    {
        const int dayOfSixty = day.tradingDay % 60;
        const bool isNewsDay = day.hasTrade && std::ranges::count (newsDaysOfSixty, dayOfSixty) > 0;
        const bool isBusyDay = day.hasTrade && dayOfSixty == newsDaysOfSixty[0];
        if (isNewsDay && subject == Subject::news)
            addAt (minuteOfDay (7, 40), ArticleKind::company);
        if (isBusyDay && subject == Subject::news)
            addAt (minuteOfDay (7, 30), ArticleKind::companyExtra);
        if (isBusyDay && subject == Subject::announcement)
            addAt (minuteOfDay (7, 0), ArticleKind::formality);
    }

private:
    void addAt (int minute, ArticleKind kind) const { plan.push_back ({ day.midnight + minute * 60, &about, kind }); }
    uint64_t randomFor (ArticleKind kind) const { return randomBits (randomOfDay, static_cast<uint64_t> (kind)); }
    void addBetween (int first, int last, ArticleKind kind) const
    {
        addAt (first + static_cast<int> (randomFor (kind) % static_cast<uint64_t> (last - first)), kind);
    }
    // Plans an article at a random minute of trade. In the first minutes after an opening, there is little to tell yet.
    void addDuringTrade (ArticleKind kind) const
    {
        constexpr int morning = minuteOfDay (9, 36), noon = minuteOfDay (11, 30), afternoon = minuteOfDay (13, 2), end = minuteOfDay (14, 50);
        constexpr int minutesBeforeNoon = noon - morning, minutesAfterNoon = end - afternoon;
        const int minuteOfTrade = static_cast<int> (randomFor (kind) % (minutesBeforeNoon + minutesAfterNoon));
        if (minuteOfTrade < minutesBeforeNoon)
            addAt (morning + minuteOfTrade, kind);
        else
            addAt (afternoon + minuteOfTrade - minutesBeforeNoon, kind);
    }

    bool hasStory() const { return appearsOn (day, stories, key, seed); }
    bool isStoryAboutInvestors() const { return market::isStoryAboutInvestors (numberOfInterval (about, stories, day)); }
    // Plans a story on a company: who buys its share, or what the company has announced some minutes before.
    void addStory() const
    {
        if (isStoryAboutInvestors())
            return addBetween (minuteOfDay (7, 0), minuteOfDay (20, 0), ArticleKind::company);
        const auto randomForWriting = randomOfAnnouncement() >> 16;      // the lower bits decide when the company announces it
        const int minutesOfWriting = 12 + static_cast<int> (randomForWriting % 32);
        addAt (minuteOfAnnouncement() + minutesOfWriting, ArticleKind::company);
    }

    uint64_t randomOfAnnouncement() const { return randomBits (randomOfDay, 0xaf); }
    // Companies announce news while there is no trade: until 8:03 in the morning, or from 16:00 to 20:15.
    int minuteOfAnnouncement() const
    {
        const auto randomMinute = randomOfAnnouncement() >> 8;
        const bool isInTheMorning = randomOfAnnouncement() % 3 == 0;
        if (isInTheMorning)
            return minuteOfDay (7, 0) + static_cast<int> (randomMinute % 64);
        return minuteOfDay (16, 0) + static_cast<int> (randomMinute % 256);
    }

    const v1::ObjInfo& about;
    const PlannedDay& day;
    const uint64_t seed, key, randomOfDay;
    std::vector<PlannedArticle>& plan;
};
} // namespace

// Plans what is written about a security on a day, but for what happens to its company, such as a report: that is up to planEvents().
void planArticles (const v1::ObjInfo& about, const PlannedDay& day, Subject subject, uint64_t seed, std::vector<PlannedArticle>& out)
{
    if (about.type == securityTypes::bShare)             // nothing else is written about B shares
        return;
    const DayPlan plan (about, day, seed, out);
    if (hasFixedNewsDays (about.code) && subject != Subject::research)   // its research papers come at random, as those on other shares
        return plan.addOnFixedDays (subject);
    switch (subject)
    {
        case Subject::news:         return plan.addNews();
        case Subject::announcement: return plan.addAnnouncements();
        case Subject::research:     return plan.addPapers();
        case Subject::focus:        return plan.addArticlesOnSector();
        case Subject::markets:      return plan.addArticlesOnIndex();
    }
}

// Plans the news on a share whose largest buyers and sellers the exchange publishes in the evening. The caller knows that it does so on this day.
void planNewsOfSeats (const v1::ObjInfo& about, int64_t day, std::vector<PlannedArticle>& out)
{
    if (hasFixedNewsDays (about.code))                   // its news appears on fixed days only
        return;
    constexpr int earliest = minuteOfDay (16, 30), latest = minuteOfDay (19, 0);
    constexpr uint64_t seatsSeed = 9;
    const auto bits = randomBits (hashText (about.code), seatsSeed, static_cast<uint64_t> (day));
    const auto minute = earliest + static_cast<int64_t> (bits % (latest - earliest));
    out.push_back ({ day + minute * 60, &about, ArticleKind::publishedSeats });
}

// Who writes the research papers on a company: always the same analyst, as long as the company stays in its industry.
Analyst analystOf (const Exchange& exchange, const std::string& code)
{
    constexpr std::array names { "陈知远", "林以安", "周克明", "许听澜", "何沐", "沈砚秋", "陆行简", "顾南乔", "宋怀瑾", "梁书白", "程晏", "叶明礼", "傅清和", "江以宁", "秦望舒",
                                 "苏景行", "谢临川", "韩牧之", "方砚青", "罗以棠", "唐见深", "魏承泽", "姜知微", "袁慕云", "贺知秋", "薛怀安", "邵星野", "孟书宁", "董云起", "白亦非" };
    const auto* industry = exchange.industryOf (code);
    if (industry == nullptr)
        return { names[0], researchHouses[0] };

    // Two analysts share some industries that stand together in the table, as these are related. A random number decides which of them writes.
    const auto industries = industryTable();
    const auto row = static_cast<size_t> (std::ranges::find (industries, industry->name, &Industry::name) - industries.begin());
    constexpr size_t numPairs = names.size() / 2;
    const size_t pair = row * numPairs / industries.size();
    const size_t analyst = 2 * pair + randomBits (hashText (code), 4) % 2;
    return { names[analyst], researchHouses[analyst % researchHouses.size()] };
}
} // namespace market
