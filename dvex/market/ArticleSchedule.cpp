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
constexpr int tradingDaysOfCycle = 60, newsDaysOfCycle[] { 3, 7, 16, 18, 29, 32, 39, 42, 53, 55 };

// Articles on other shares come at random, but evenly: one day of each interval is drawn, and only on that day can there be an article.
struct Interval
{
    uint64_t days, quietDays;                            // the quiet days at the end are never drawn: they keep two articles apart
    double   chanceOfArticle;
    uint64_t seed;                                       // of its random numbers
};
constexpr Interval storyInterval { 16, 0, 0.2, 1 }, formalityInterval { 12, 3, 0.2, 2 }, paperInterval { 72, 36, 0.6, 3 };

// The number of the interval that a day belongs to. Each share has intervals of its own, so that they don't all begin together.
uint64_t numberOfInterval (uint64_t day, const Interval& interval, uint64_t shareHash) { return (day + shareHash % interval.days) / interval.days; }

// Numbers the articles of one kind on a share, so that two in a row tell different things.
uint64_t numberOfArticle (const v1::ObjInfo& share, const Interval& interval, const PlannedDay& day)
{
    const auto shareHash = hashText (share.code), firstNumber = shareHash % 100;
    return firstNumber + numberOfInterval (day.calendarDay, interval, shareHash);
}

// Draws the only day of an interval on which an article can appear.
uint64_t drawPossibleDay (const Interval& interval, uint64_t intervalNumber, uint64_t shareHash, uint64_t seed)
{
    const auto firstDay = intervalNumber * interval.days - shareHash % interval.days, possibleDays = interval.days - interval.quietDays;
    return firstDay + randomBits (shareHash, seed + interval.seed, intervalNumber) % possibleDays;
}

// While the exchange is closed, one of six articles appears, but none in the middle of a holiday.
bool appearsWithoutTrade (const PlannedDay& day, uint64_t random) { return ! day.isMiddleOfHoliday && (random >> 32) % 6 == 0; }

// Decides at random whether an article on a share appears on this day. The same `seed` gives the same answer.
// So that articles don't crowd together, each interval of days has only one possible day, and often no article at all.
bool appearsOn (const PlannedDay& day, const Interval& interval, uint64_t shareHash, uint64_t seed)
{
    const auto intervalNumber = numberOfInterval (day.calendarDay, interval, shareHash);
    if (day.calendarDay != drawPossibleDay (interval, intervalNumber, shareHash, seed))
        return false;

    // Fewer articles appear while the stock exchange is closed.
    const auto random = randomBits (shareHash, seed + interval.seed, intervalNumber);
    const bool canAppear = day.hasTrade || appearsWithoutTrade (day, random);

    // Turn `random` into another random number, so that this decision doesn't depend on the one before.
    return canAppear && randomFraction (randomBits (random)) < interval.chanceOfArticle;
}

// One company in eight buys back its own shares, again and again.
constexpr int monthsBetweenBuybacks = 18;
uint64_t randomOfBuyback (uint64_t shareHash) { return randomBits (shareHash, 0xb0b); }
bool buysBack (uint64_t shareHash) { return randomOfBuyback (shareHash) / monthsBetweenBuybacks % 8 == 0; }
int randomMonths (uint64_t shareHash) { return static_cast<int> (randomOfBuyback (shareHash) % monthsBetweenBuybacks); }

// How many months ago a company last began to buy back its own shares. The companies begin in different months.
int monthsSinceBuybackBegan (uint64_t shareHash, int month) { return (month + randomMonths (shareHash)) % monthsBetweenBuybacks; }

bool isDayOfBuybackNews (const PlannedDay& day, uint64_t shareHash) { return day.hasTrade && day.tradingDayOfMonth == 1 + int (shareHash % 3); }
bool isFixedNewsDay (const PlannedDay& day) { return day.hasTrade && std::ranges::count (newsDaysOfCycle, day.tradingDay % tradingDaysOfCycle) > 0; }
bool isEveryTenthNewsDay (const PlannedDay& day) { return day.hasTrade && day.tradingDay % tradingDaysOfCycle == newsDaysOfCycle[0]; }
uint64_t numberOfFixedNotice (const PlannedDay& day) { return static_cast<uint64_t> (day.tradingDay / tradingDaysOfCycle); }

// Numbers the stories on the share with fixed news days: one for six trading days, and an extra one in each cycle, which comes first on its day.
uint64_t numberOfFixedStory (const PlannedDay& day, ArticleKind kind)
{
    const int storiesUntilToday = day.tradingDay / 6 + day.tradingDay / tradingDaysOfCycle;
    return static_cast<uint64_t> (kind == ArticleKind::companyExtra ? storiesUntilToday - 1 : storiesUntilToday);
}

constexpr const char* indexWithOpeningArticle = "SH000001";
constexpr int minuteOfDay (int hour, int minute) { return hour * 60 + minute; }
} // namespace

// Numbers all days, also those without trade, from 1970 on. At noon in Beijing, it is the same date in Greenwich, where time is counted from.
static uint64_t calendarDayOf (int64_t midnight) { return static_cast<uint64_t> ((midnight + secondsPerDay / 2) / secondsPerDay); }

// Finds what the schedule of articles needs to know of a day: its place in the calendar, and whether shares are traded.
// `midnight` is the time in seconds at which the day begins in Beijing.
PlannedDay::PlannedDay (int64_t itsMidnight) : midnight (itsMidnight)
{
    const auto yesterday = midnight - secondsPerDay, tomorrow = midnight + secondsPerDay;
    hasTrade = isTradingDay (midnight);
    isMiddleOfHoliday = ! hasTrade && ! isTradingDay (yesterday) && ! isTradingDay (tomorrow);

    // These numbers count on from year to year: all days, the days with trade, and the months.
    calendarDay = calendarDayOf (midnight);
    tradingDay = tradingDayNumber (midnight);
    month = monthNumber (midnight);

    // The date, such as 31, and how many trading days the month has had up to this day, such as 21.
    const auto lastDayOfPreviousMonth = firstDayOfMonth (month) - secondsPerDay;
    dateOfMonth = static_cast<int> ((midnight - lastDayOfPreviousMonth) / secondsPerDay);
    tradingDayOfMonth = tradingDay - tradingDayNumber (lastDayOfPreviousMonth);
}

static int64_t midnightOfCalendarDay (uint64_t day) { return beijingMidnight (static_cast<int64_t> (day) * secondsPerDay); }
bool hasNewsOnFixedDaysOnly (std::string_view code) { return code == shareWithFixedDays; }

// For how many months a company has been buying back its own shares; 0 if it announces nothing about that on this day.
// Buybacks are made up: `shareHash`, a number that follows from the share's code, decides who buys back, and when.
int monthsOfAnnouncedBuyback (const v1::ObjInfo& share, const PlannedDay& day)
{
    constexpr int longestBuyback = 8;
    const auto shareHash = hashText (share.code);

    // Companies announce their buybacks on one day of each month. One share has fixed days for other news instead.
    if (hasNewsOnFixedDaysOnly (share.code) || ! buysBack (shareHash) || ! isDayOfBuybackNews (day, shareHash))
        return 0;
    const int months = monthsSinceBuybackBegan (shareHash, day.month);
    return months <= longestBuyback ? months : 0;
}

// Numbers the news stories on a company, so that each tells something else than the one before.
uint64_t numberOfStory (const v1::ObjInfo& share, int64_t midnight, ArticleKind kind)
{
    const PlannedDay day (midnight);
    return hasNewsOnFixedDaysOnly (share.code) ? numberOfFixedStory (day, kind) : numberOfArticle (share, storyInterval, day);
}

bool isStoryAboutInvestors (uint64_t number) { return number % 4 == 0; }

// Numbers a company's ordinary notices, such as invitations to a meeting.
uint64_t numberOfNotice (const v1::ObjInfo& share, int64_t midnight)
{
    const PlannedDay day (midnight);
    return hasNewsOnFixedDaysOnly (share.code) ? numberOfFixedNotice (day) : numberOfArticle (share, formalityInterval, day);
}

// Finds the day before `midnight` on which an article on a share appeared in one interval, or 0 if there was none.
// An interval is a number of days in a row, of which at most one, drawn at random, has an article.
static int64_t dayWithArticleIn (uint64_t intervalNumber, int64_t midnight, const Interval& interval, uint64_t shareHash, uint64_t seed)
{
    const auto drawnDay = midnightOfCalendarDay (drawPossibleDay (interval, intervalNumber, shareHash, seed));
    const bool hasArticle = drawnDay < midnight && appearsOn (PlannedDay (drawnDay), interval, shareHash, seed);
    return hasArticle ? drawnDay : 0;
}

// Finds the last day before `midnight` on which an article on a share appeared. The search goes back `daysToSearch`
// days or a little more, and the result is 0 if it finds nothing. Time is divided into intervals of, for example, 16
// days, and each interval has one article or none.
static int64_t lastDayWithArticle (int64_t midnight, const Interval& interval, const v1::ObjInfo& share, uint64_t seed, uint64_t daysToSearch)
{
    const auto shareHash = hashText (share.code), today = calendarDayOf (midnight);
    const auto newestInterval = numberOfInterval (today, interval, shareHash);
    const auto oldestInterval = numberOfInterval (today - daysToSearch, interval, shareHash);

    // The first article found is the newest one, as the search goes back in time.
    for (auto number = newestInterval; number >= oldestInterval; --number)
        if (const auto day = dayWithArticleIn (number, midnight, interval, shareHash, seed); day != 0)
            return day;
    return 0;
}

// Finds the day of the last research paper on a company. The result is 0 if there was none within a year.
int64_t dayOfPaperBefore (const v1::ObjInfo& share, int64_t midnight, uint64_t seed)
{
    constexpr int daysOfYear = 365;
    const auto dayOfPaper = lastDayWithArticle (midnight, paperInterval, share, seed, daysOfYear);        // may be a little older than a year
    return dayOfPaper > midnight - daysOfYear * secondsPerDay ? dayOfPaper : 0;
}

// The last day before this one with a news story on the company; 0: there was none within about a month.
int64_t dayOfNewsBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    const auto aboutOneMonth = 2 * storyInterval.days;
    return hasNewsOnFixedDaysOnly (share.code) ? 0 : lastDayWithArticle (day, storyInterval, share, seed, aboutOneMonth);
}

namespace
{
// What is written about one security on one day.
class DayPlan
{
public:
    DayPlan (const v1::ObjInfo& itsAbout, const PlannedDay& itsDay, uint64_t itsSeed, std::vector<PlannedArticle>& out)
        : about (itsAbout), day (itsDay), seed (itsSeed), shareHash (hashText (about.code)),
          randomOfDay (randomBits (shareHash, seed + 0xa7, day.calendarDay)), plan (out) {}

    // Plans the news on a company: its stories, and on one of eight trading days an article on its price.
    void addNews() const
    {
        if (hasStory())
            addStory();
        if (day.hasTrade && randomOfDay % 8 == 0)
            addDuringTrade (ArticleKind::alert);
    }

    // Plans what a company announces on a day. An `affair` is something that it does, such as taking a large order.
    // A `formality` is, for example, an invitation to a meeting, or the monthly report on buying back its own shares.
    void addAnnouncements() const
    {
        // If newspapers have a story on an affair today, the company must have announced the affair before.
        const bool hasStoryOnAffair = hasStory() && ! isStoryAboutInvestors();
        if (hasStoryOnAffair)
            addAt (minuteOfAnnouncement(), ArticleKind::affair);
        if (announcesBuyback() || announcesFormality())
            addBetween (minuteOfDay (16, 0), minuteOfDay (21, 0), ArticleKind::formality);
    }

    void addPapers() const
    {
        if (appearsOn (day, paperInterval, shareHash, seed))
            addBetween (minuteOfDay (7, 0), minuteOfDay (19, 0), ArticleKind::research);
    }

    // Plans articles on a sector, on some days during trade and on some days after it.
    void addArticlesOnSector() const
    {
        if (day.hasTrade && randomOfDay % 5 == 0)        // on one trading day of five
            addDuringTrade (ArticleKind::sectorDuringTrade);
        if (day.hasTrade && (randomOfDay >> 8) % 3 == 0) // on one trading day of three
            addBetween (minuteOfDay (15, 5), minuteOfDay (18, 0), ArticleKind::sectorClose);
    }

    // Plans the articles on a stock index: one after trade and, for the best-known indices, another one during trade.
    void addArticlesOnIndex() const
    {
        if (! day.hasTrade)
            return;
        if (about.code == indexWithOpeningArticle)
            addDuringAndAfterTrade (minuteOfDay (9, 31), minuteOfDay (15, 2));
        else if (about.code == indexWithMorningArticle)
            addDuringAndAfterTrade (minuteOfDay (10, 0), minuteOfDay (15, 35));
        else if (about.code == indexWithNoonArticle)
            addDuringAndAfterTrade (minuteOfDay (11, 31), minuteOfDay (16, 35));
        else
            addAt (minuteOfDay (15, 12), ArticleKind::marketClose);
    }

    // Plans the articles on a company with fixed news days: a story on each of them, and on every tenth also an extra story and an announcement.
    void addOnFixedDays (Subject subject) const
    {
        if (subject == Subject::news && isFixedNewsDay (day))
            addAt (minuteOfDay (7, 40), ArticleKind::company);
        if (subject == Subject::news && isEveryTenthNewsDay (day))
            addAt (minuteOfDay (7, 30), ArticleKind::companyExtra);
        if (subject == Subject::announcement && isEveryTenthNewsDay (day))
            addAt (minuteOfDay (7, 0), ArticleKind::formality);
    }

private:
    void addAt (int minute, ArticleKind kind) const { plan.push_back ({ day.midnight + minute * 60, &about, kind }); }
    void addDuringAndAfterTrade (int minuteDuringTrade, int minuteAfterTrade) const
    {
        addAt (minuteDuringTrade, ArticleKind::marketDuringTrade);
        addAt (minuteAfterTrade, ArticleKind::marketClose);
    }
    uint64_t randomFor (ArticleKind kind) const { return randomBits (randomOfDay, static_cast<uint64_t> (kind)); }
    void addBetween (int first, int last, ArticleKind kind) const
    {
        addAt (first + static_cast<int> (randomFor (kind) % static_cast<uint64_t> (last - first)), kind);
    }
    // Plans an article at a random minute of trade. In the first minutes after an opening, there is little to tell yet.
    void addDuringTrade (ArticleKind kind) const
    {
        constexpr int start = minuteOfDay (9, 36), noon = minuteOfDay (11, 30), afternoon = minuteOfDay (13, 2), end = minuteOfDay (14, 50);
        constexpr int lunchBreak = afternoon - noon, minutesOfTrade = end - start - lunchBreak;
        const int minute = start + static_cast<int> (randomFor (kind) % minutesOfTrade);
        addAt (minute < noon ? minute : minute + lunchBreak, kind);
    }

    bool hasStory() const { return appearsOn (day, storyInterval, shareHash, seed); }
    bool isStoryAboutInvestors() const { return market::isStoryAboutInvestors (numberOfArticle (about, storyInterval, day)); }
    bool announcesBuyback() const { return monthsOfAnnouncedBuyback (about, day) > 0; }
    // Companies that buy back their own shares announce formalities only in the second half of a month, far from news of the buyback.
    bool announcesFormality() const
    {
        const bool isFarFromBuyback = ! buysBack (shareHash) || (day.dateOfMonth >= 16 && day.dateOfMonth <= 27);
        return isFarFromBuyback && appearsOn (day, formalityInterval, shareHash, seed);
    }

    // Plans a news story on a company: who buys its share, or what the company has just announced.
    void addStory() const
    {
        if (isStoryAboutInvestors())
            addBetween (minuteOfDay (7, 0), minuteOfDay (20, 0), ArticleKind::company);
        else
            addAt (minuteOfAnnouncement() + minutesOfWriting(), ArticleKind::company);
    }

    uint64_t randomOfAnnouncement() const { return randomBits (randomOfDay, 0xaf); }
    int minutesOfWriting() const { return 12 + static_cast<int> ((randomOfAnnouncement() >> 16) % 32); }
    // Draws the minute at which a company announces its news: in one of three cases in the morning, otherwise in the evening.
    int minuteOfAnnouncement() const
    {
        const auto random = randomOfAnnouncement(), anotherRandom = random >> 8;
        if (random % 3 == 0)
            return minuteOfDay (7, 0) + static_cast<int> (anotherRandom % 64);
        return minuteOfDay (16, 0) + static_cast<int> (anotherRandom % 256);
    }

    const v1::ObjInfo& about;
    const PlannedDay& day;
    const uint64_t seed, shareHash, randomOfDay;
    std::vector<PlannedArticle>& plan;
};
} // namespace

// Adds to `plan` the articles of a day on a security that need no special event.
// Those on events, such as a dividend, are planned elsewhere.
void planRegularArticles (const v1::ObjInfo& about, const PlannedDay& day, Subject subject, uint64_t seed, std::vector<PlannedArticle>& plan)
{
    // On B shares, which are traded in foreign money, there are only articles about events.
    if (about.type == securityTypes::bShare)
        return;

    const DayPlan planner (about, day, seed, plan);

    // One share has articles on fixed days, so that users always find some. Only its research appears at random.
    if (hasNewsOnFixedDaysOnly (about.code) && subject != Subject::research)
        return planner.addOnFixedDays (subject);
    switch (subject)
    {
        case Subject::news:         return planner.addNews();
        case Subject::announcement: return planner.addAnnouncements();
        case Subject::research:     return planner.addPapers();
        case Subject::sectors:      return planner.addArticlesOnSector();
        case Subject::markets:      return planner.addArticlesOnIndex();
    }
}

// Plans an article on the "seats", or offices of brokers, that traded most of a share, for the evening on which the exchange publishes them.
void planNewsOfSeats (const v1::ObjInfo& share, int64_t day, std::vector<PlannedArticle>& out)
{
    if (hasNewsOnFixedDaysOnly (share.code))
        return;
    constexpr int earliest = minuteOfDay (16, 30), latest = minuteOfDay (19, 0);
    constexpr uint64_t seatsSeed = 9;
    const auto random = randomBits (hashText (share.code), seatsSeed, static_cast<uint64_t> (day));
    const auto minute = earliest + static_cast<int64_t> (random % (latest - earliest));
    out.push_back ({ day + minute * 60, &share, ArticleKind::publishedSeats });
}

constexpr std::array analysts { "陈知远", "林以安", "周克明", "许听澜", "何沐", "沈砚秋", "陆行简", "顾南乔", "宋怀瑾", "梁书白", "程晏", "叶明礼", "傅清和", "江以宁", "秦望舒",
                                "苏景行", "谢临川", "韩牧之", "方砚青", "罗以棠", "唐见深", "魏承泽", "姜知微", "袁慕云", "贺知秋", "薛怀安", "邵星野", "孟书宁", "董云起", "白亦非" };

// Each pair of analysts writes about several industries. This is the place of the pair's first analyst in the list of analysts.
static size_t firstAnalystOf (std::string_view industry)
{
    const auto industries = industryTable();
    const auto placeOfIndustry = static_cast<size_t> (std::ranges::find (industries, industry, &Industry::name) - industries.begin());
    const size_t pairsOfAnalysts = analysts.size() / 2, pair = placeOfIndustry * pairsOfAnalysts / industries.size();
    return 2 * pair;
}

// Who writes the research papers on a company: one of the two analysts of its industry.
Analyst analystOf (const Exchange& exchange, const std::string& code)
{
    constexpr uint64_t seedOfChoice = 4;
    size_t analyst = 0;
    if (const auto* industry = exchange.industryOf (code))
        analyst = firstAnalystOf (industry->name) + randomBits (hashText (code), seedOfChoice) % 2;
    return { analysts[analyst], researchHouses[analyst % researchHouses.size()] };
}
} // namespace market
