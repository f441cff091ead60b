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
    double   chance;                                     // that it brings an article
    uint64_t seed;                                       // of its random numbers
};
constexpr Interval storyInterval { 16, 0, 0.2, 1 }, formalityInterval { 12, 3, 0.2, 2 }, paperInterval { 72, 36, 0.6, 3 };

// The number of a day. It is shifted for each share, so that their intervals don't all begin together.
uint64_t shiftedDay (const PlannedDay& day, const Interval& interval, uint64_t shareKey) { return day.calendarDay + shareKey % interval.days; }

// Numbers the articles of one kind on a share, so that two in a row tell different things.
uint64_t numberOfArticle (const v1::ObjInfo& share, const Interval& interval, const PlannedDay& day)
{
    const auto shareKey = hashText (share.code), firstNumber = shareKey % 100;
    return firstNumber + shiftedDay (day, interval, shareKey) / interval.days;
}

// Draws the only day of an interval on which an article can appear.
uint64_t drawDay (const Interval& interval, uint64_t intervalNumber, uint64_t shareKey, uint64_t seed)
{
    const auto firstDay = intervalNumber * interval.days, possibleDays = interval.days - interval.quietDays;
    return firstDay + randomBits (shareKey, seed + interval.seed, intervalNumber) % possibleDays;
}

// While the exchange is closed, one of six articles appears, but none in the middle of a holiday.
bool canAppear (const PlannedDay& day, uint64_t random) { return day.hasTrade || (! day.isMiddleOfHoliday && (random >> 32) % 6 == 0); }

// Decides at random whether an article on a share appears on this day. Only one day of each interval can bring one.
bool appearsOn (const PlannedDay& day, const Interval& interval, uint64_t shareKey, uint64_t seed)
{
    const auto today = shiftedDay (day, interval, shareKey), intervalNumber = today / interval.days;
    if (today != drawDay (interval, intervalNumber, shareKey, seed))
        return false;
    const auto random = randomBits (shareKey, seed + interval.seed, intervalNumber);
    const bool isWritten = randomFraction (randomBits (random)) < interval.chance;
    return isWritten && canAppear (day, random);
}

// One company in eight buys back its own shares, again and again.
constexpr int monthsBetweenBuybacks = 18;
uint64_t randomOfBuyback (uint64_t shareKey) { return randomBits (shareKey, 0xb0b); }
bool buysBack (uint64_t shareKey) { return randomOfBuyback (shareKey) / monthsBetweenBuybacks % 8 == 0; }

// For how many months a company has been buying back its own shares, or 0 if it isn't doing so.
int monthsOfBuyback (uint64_t shareKey, int month)
{
    constexpr int longestBuyback = 8;
    const int randomMonths = static_cast<int> (randomOfBuyback (shareKey) % monthsBetweenBuybacks);
    const int monthsSinceBeginning = (month + randomMonths) % monthsBetweenBuybacks;
    return monthsSinceBeginning <= longestBuyback ? monthsSinceBeginning : 0;
}

// Numbers the stories on the share with fixed news days. Some of these days have two, and the extra one comes first.
int numberOfFixedStory (const PlannedDay& day, ArticleKind kind)
{
    const int latest = day.tradingDay / 6 + day.tradingDay / tradingDaysOfCycle;
    return kind == ArticleKind::companyExtra ? latest - 1 : latest;
}

constexpr const char* openingArticleIndex = "SH000001";
constexpr int minuteOfDay (int hour, int minute) { return hour * 60 + minute; }
} // namespace

// Finds the place of a day in the calendar of the stock exchange.
PlannedDay::PlannedDay (int64_t itsMidnight) : midnight (itsMidnight)
{
    const auto yesterday = midnight - secondsPerDay, noon = midnight + secondsPerDay / 2, tomorrow = midnight + secondsPerDay;
    hasTrade = isTradingDay (midnight);
    isMiddleOfHoliday = ! hasTrade && ! isTradingDay (yesterday) && ! isTradingDay (tomorrow);
    calendarDay = static_cast<uint64_t> (noon / secondsPerDay);
    tradingDay = tradingDayNumber (midnight);
    month = monthNumber (midnight);
    const auto firstOfMonth = firstDayOfMonth (month);
    const int lastTradingDayBeforeMonth = tradingDayNumber (firstOfMonth - secondsPerDay);
    dateOfMonth = 1 + static_cast<int> ((midnight - firstOfMonth) / secondsPerDay);
    tradingDayOfMonth = tradingDay - lastTradingDayBeforeMonth;
}

bool hasFixedNewsDays (std::string_view code) { return code == shareWithFixedDays; }

// For how many months a company has been buying back its own shares, or 0 if it announces nothing about that on this day.
int monthsOfAnnouncedBuyback (const v1::ObjInfo& share, const PlannedDay& day)
{
    const auto shareKey = hashText (share.code);
    const int dayOfAnnouncement = 1 + static_cast<int> (shareKey % 3);
    const bool announcesToday = day.hasTrade && day.tradingDayOfMonth == dayOfAnnouncement;
    if (! announcesToday || ! buysBack (shareKey) || hasFixedNewsDays (share.code))
        return 0;
    return monthsOfBuyback (shareKey, day.month);
}

// Numbers the news stories on a company, so that each tells something else than the one before.
uint64_t numberOfStory (const v1::ObjInfo& share, int64_t midnight, ArticleKind kind)
{
    const PlannedDay day (midnight);
    if (hasFixedNewsDays (share.code))
        return static_cast<uint64_t> (numberOfFixedStory (day, kind));
    return numberOfArticle (share, storyInterval, day);
}

bool isStoryAboutInvestors (uint64_t number) { return number % 4 == 0; }

// Numbers a company's routine announcements, so that two in a row are about different things.
uint64_t numberOfFormality (const v1::ObjInfo& share, int64_t day)
{
    const PlannedDay today (day);
    if (hasFixedNewsDays (share.code))
        return static_cast<uint64_t> (today.tradingDay / tradingDaysOfCycle);
    return numberOfArticle (share, formalityInterval, today);
}

// Finds the last day before `midnight` with an article on a share. The result is 0 if there was none for at least `days`.
static int64_t lastDayWithArticle (int64_t midnight, const Interval& interval, const v1::ObjInfo& share, uint64_t seed, uint64_t days)
{
    const auto shareKey = hashText (share.code);
    const auto today = shiftedDay (PlannedDay (midnight), interval, shareKey);
    const auto intervalsToSearch = days / interval.days + 2;
    for (uint64_t i = 0; i < intervalsToSearch; ++i)
    {
        const auto drawnDay = drawDay (interval, today / interval.days - i, shareKey, seed);
        const auto daysAgo = static_cast<int64_t> (today) - static_cast<int64_t> (drawnDay);
        const auto possibleDay = midnight - daysAgo * secondsPerDay;
        if (daysAgo > 0 && appearsOn (PlannedDay (possibleDay), interval, shareKey, seed))
            return possibleDay;
    }
    return 0;
}

// Finds the day of the last research paper on a company. The result is 0 if there was none within a year.
int64_t dayOfPaperBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    constexpr int daysOfYear = 365;
    const auto dayOfPaper = lastDayWithArticle (day, paperInterval, share, seed, daysOfYear);
    return dayOfPaper > day - daysOfYear * secondsPerDay ? dayOfPaper : 0;
}

// The last day before this one with news on what the company does; 0: there was none within a month.
int64_t dayOfStoryBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    return hasFixedNewsDays (share.code) ? 0 : lastDayWithArticle (day, storyInterval, share, seed, 30);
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

    // Plans what a company announces: its news, and routine such as a meeting.
    void addAnnouncements() const
    {
        if (hasStory() && ! isStoryAboutInvestors())
            addAt (minuteOfAnnouncement(), ArticleKind::affair);
        if (announcesBuyback() || announcesRoutine())
            addBetween (minuteOfDay (16, 0), minuteOfDay (21, 0), ArticleKind::formality);
    }

    void addPapers() const
    {
        if (appearsOn (day, paperInterval, key, seed))
            addBetween (minuteOfDay (7, 0), minuteOfDay (19, 0), ArticleKind::research);
    }

    // Plans articles on a sector, on some days during trade and on some days after it.
    void addArticlesOnSector() const
    {
        const auto randomDuringTrade = randomOfDay, randomAfterTrade = randomOfDay >> 8;
        if (day.hasTrade && randomDuringTrade % 5 == 0)
            addDuringTrade (ArticleKind::sectorDuringTrade);
        if (day.hasTrade && randomAfterTrade % 3 == 0)
            addBetween (minuteOfDay (15, 5), minuteOfDay (18, 0), ArticleKind::sectorClose);
    }

    // Plans the articles on a stock index: one after trade and, for the best-known indices, another one during trade.
    void addArticlesOnIndex() const
    {
        if (! day.hasTrade)
            return;
        if (about.code == openingArticleIndex)
            addTwoOnIndex (minuteOfDay (9, 31), minuteOfDay (15, 2));
        else if (about.code == morningArticleIndex)
            addTwoOnIndex (minuteOfDay (10, 0), minuteOfDay (15, 35));
        else if (about.code == noonArticleIndex)
            addTwoOnIndex (minuteOfDay (11, 31), minuteOfDay (16, 35));
        else
            addAt (minuteOfDay (15, 12), ArticleKind::marketClose);
    }

    // Plans what is written about the share that has news on fixed days.
    void addOnFixedDays (Subject subject) const
    {
        const int dayOfCycle = day.tradingDay % tradingDaysOfCycle;
        const bool isNewsDay = day.hasTrade && std::ranges::count (newsDaysOfCycle, dayOfCycle) > 0;
        if (! isNewsDay)
            return;
        const bool isFirstNewsDay = dayOfCycle == newsDaysOfCycle[0];
        if (subject == Subject::news)
            addAt (minuteOfDay (7, 40), ArticleKind::company);
        if (subject == Subject::news && isFirstNewsDay)
            addAt (minuteOfDay (7, 30), ArticleKind::companyExtra);
        if (subject == Subject::announcement && isFirstNewsDay)
            addAt (minuteOfDay (7, 0), ArticleKind::formality);
    }

private:
    void addAt (int minute, ArticleKind kind) const { plan.push_back ({ day.midnight + minute * 60, &about, kind }); }
    void addTwoOnIndex (int minuteDuringTrade, int minuteAfterTrade) const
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
        constexpr int morning = minuteOfDay (9, 36), noon = minuteOfDay (11, 30), afternoon = minuteOfDay (13, 2), end = minuteOfDay (14, 50);
        constexpr int minutesBeforeNoon = noon - morning, minutesAfterNoon = end - afternoon;
        const int minuteOfTrade = static_cast<int> (randomFor (kind) % (minutesBeforeNoon + minutesAfterNoon));
        if (minuteOfTrade < minutesBeforeNoon)
            addAt (morning + minuteOfTrade, kind);
        else
            addAt (afternoon + minuteOfTrade - minutesBeforeNoon, kind);
    }

    bool hasStory() const { return appearsOn (day, storyInterval, key, seed); }
    bool isStoryAboutInvestors() const { return market::isStoryAboutInvestors (numberOfArticle (about, storyInterval, day)); }
    bool announcesBuyback() const { return monthsOfAnnouncedBuyback (about, day) > 0; }
    // Companies that buy back their own shares announce routine only in the second half of a month, far from news of the buyback.
    bool announcesRoutine() const
    {
        const bool isFarFromBuyback = ! buysBack (key) || (day.dateOfMonth >= 16 && day.dateOfMonth <= 27);
        return isFarFromBuyback && appearsOn (day, formalityInterval, key, seed);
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
    // When a company announces its news: in the morning or in the evening, while there is no trade.
    int minuteOfAnnouncement() const
    {
        const bool isInTheMorning = randomOfAnnouncement() % 3 == 0;
        const int earliest = isInTheMorning ? minuteOfDay (7, 0) : minuteOfDay (16, 0);
        const uint64_t possibleMinutes = isInTheMorning ? 64 : 256;
        return earliest + static_cast<int> ((randomOfAnnouncement() >> 8) % possibleMinutes);
    }

    const v1::ObjInfo& about;
    const PlannedDay& day;
    const uint64_t seed, key, randomOfDay;
    std::vector<PlannedArticle>& plan;
};
} // namespace

// Plans what is written about a security on a day.
void planArticles (const v1::ObjInfo& about, const PlannedDay& day, Subject subject, uint64_t seed, std::vector<PlannedArticle>& out)
{
    if (about.type == securityTypes::bShare)
        return;
    DayPlan plan (about, day, seed, out);
    if (hasFixedNewsDays (about.code) && subject != Subject::research)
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

// Plans an article on the largest buyers and sellers of a share, for the evening on which the exchange publishes them.
void planNewsOfBuyers (const v1::ObjInfo& about, int64_t day, std::vector<PlannedArticle>& out)
{
    if (hasFixedNewsDays (about.code))                   // its news appears on fixed days only
        return;
    constexpr int earliest = minuteOfDay (16, 30), latest = minuteOfDay (19, 0);
    constexpr uint64_t seatsSeed = 9;
    const auto bits = randomBits (hashText (about.code), seatsSeed, static_cast<uint64_t> (day));
    const auto minute = earliest + static_cast<int64_t> (bits % (latest - earliest));
    out.push_back ({ day + minute * 60, &about, ArticleKind::publishedSeats });
}

constexpr std::array analysts { "陈知远", "林以安", "周克明", "许听澜", "何沐", "沈砚秋", "陆行简", "顾南乔", "宋怀瑾", "梁书白", "程晏", "叶明礼", "傅清和", "江以宁", "秦望舒",
                                "苏景行", "谢临川", "韩牧之", "方砚青", "罗以棠", "唐见深", "魏承泽", "姜知微", "袁慕云", "贺知秋", "薛怀安", "邵星野", "孟书宁", "董云起", "白亦非" };

// Chooses one of the two analysts who write about an industry. Neighbours in the list of industries share them.
static size_t chooseAnalyst (const std::string& code, std::string_view industry)
{
    const auto industries = industryTable();
    const auto place = static_cast<size_t> (std::ranges::find (industries, industry, &Industry::name) - industries.begin());
    const size_t numPairs = analysts.size() / 2, pair = place * numPairs / industries.size();
    return 2 * pair + randomBits (hashText (code), 4) % 2;
}

// Who writes the research papers on a company.
Analyst analystOf (const Exchange& exchange, const std::string& code)
{
    const auto* industry = exchange.industryOf (code);
    const size_t analyst = industry != nullptr ? chooseAnalyst (code, industry->name) : 0;
    return { analysts[analyst], researchHouses[analyst % researchHouses.size()] };
}
} // namespace market
