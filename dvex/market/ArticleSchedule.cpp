#include "ArticleSchedule.h"

#include <algorithm>
#include <array>

#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
// The news of one share appears on fixed days: ten of each sixty trading days, at uneven distances. On the first of them, there is more.
constexpr const char* shareWithFixedDays = "SH600000";
constexpr int daysOfRound = 60, daysPerNews = 6;
constexpr int newsDaysOfRound[] { 3, 7, 16, 18, 29, 32, 39, 42, 53, 55 };

// What is written about all other shares comes at random, but evenly: time is divided into stretches of some days, and each brings one piece at most.
struct Stretch
{
    uint64_t days, emptyDays;                            // the empty ones at its end keep two pieces apart
    double   chance;                                     // that it brings a piece
    uint64_t seed;                                       // of its random numbers
};
constexpr Stretch stories { 16, 0, 0.2, 1 }, notices { 12, 3, 0.2, 2 }, papers { 72, 36, 0.6, 3 };

// The number of a day, counted from another day for each share, so that their stretches don't all begin together. `key` is the hash of its code.
uint64_t countedDay (const PlannedDay& day, const Stretch& stretch, uint64_t key) { return day.calendarDay + key % stretch.days; }

// Counts the stretches of a share. What a piece is about follows from this number, so that two in a row tell different things.
uint64_t numberOfStretch (const v1::ObjInfo& share, const Stretch& stretch, const PlannedDay& day)
{
    const auto key = hashText (share.code);
    return countedDay (day, stretch, key) / stretch.days + key % 100;
}

// The only day of a stretch on which a piece can appear, in the numbers of countedDay().
uint64_t dayOfPiece (const Stretch& stretch, uint64_t stretchNumber, uint64_t key, uint64_t seed)
{
    const auto possibleDays = stretch.days - stretch.emptyDays;
    return stretchNumber * stretch.days + randomBits (key, seed + stretch.seed, stretchNumber) % possibleDays;
}

// Whether a piece on a share appears on a day. Each stretch of days has one day on which it can. `key` is the hash of the share's code.
bool appearsOn (const PlannedDay& day, const Stretch& stretch, uint64_t key, uint64_t seed)
{
    const auto dayNumber = countedDay (day, stretch, key), stretchNumber = dayNumber / stretch.days;
    if (dayNumber != dayOfPiece (stretch, stretchNumber, key, seed) || day.isMiddleOfHoliday)
        return false;
    const auto bits = randomBits (key, seed + stretch.seed, stretchNumber);
    const bool hasPiece = randomFraction (randomBits (bits)) < stretch.chance;
    const bool appearsWithoutTrade = (bits >> 32) % 6 == 0;              // little is written while the exchange is closed
    return hasPiece && (day.hasTrade || appearsWithoutTrade);
}

// Some companies buy back their own shares, again and again. The number is random, but always the same for a company.
uint64_t bitsOfBuyback (uint64_t key) { return randomBits (key, 0xb0b); }
constexpr int monthsBetweenBuybacks = 18;
bool buysBack (uint64_t key) { return bitsOfBuyback (key) / monthsBetweenBuybacks % 8 == 0; }

// For how many months a company has been buying back its own shares, if it announces that on this day; otherwise 0. It does so once a month.
int buybackMonthsToldOn (const v1::ObjInfo& share, const PlannedDay& day)
{
    const auto key = hashText (share.code);
    const int tradingDayOfAnnouncement = 1 + static_cast<int> (key % 3);         // in the month
    const bool announcesToday = day.hasTrade && day.tradingDayOfMonth == tradingDayOfAnnouncement;
    if (! announcesToday || ! buysBack (key) || hasFixedNewsDays (share.code))
        return 0;
    constexpr int longestBuyback = 8;                    // months
    const int firstMonth = static_cast<int> (bitsOfBuyback (key) % monthsBetweenBuybacks);       // companies begin in different months
    const int monthsSinceBeginning = (day.month + firstMonth) % monthsBetweenBuybacks;
    return monthsSinceBeginning <= longestBuyback ? monthsSinceBeginning : 0;
}

constexpr int minuteOfDay (int hour, int minute) { return hour * 60 + minute; }
} // namespace

// What is the same for all securities on a day that begins at `itsMidnight`.
PlannedDay::PlannedDay (int64_t itsMidnight) : midnight (itsMidnight)
{
    hasTrade = isTradingDay (midnight);
    isMiddleOfHoliday = ! hasTrade && ! isTradingDay (midnight - secondsPerDay) && ! isTradingDay (midnight + secondsPerDay);
    const auto noon = midnight + secondsPerDay / 2;      // at noon in Beijing, it is the same date in UTC
    calendarDay = static_cast<uint64_t> (noon / secondsPerDay);
    tradingDay = tradingDayNumber (midnight);
    month = monthNumber (midnight);
    dateOfMonth = std::stoi (dateText (midnight).substr (8));            // "2024-05-10"
    const auto endOfMonthBefore = midnight - dateOfMonth * secondsPerDay;
    tradingDayOfMonth = tradingDay - tradingDayNumber (endOfMonthBefore);
}

bool hasFixedNewsDays (std::string_view code) { return code == shareWithFixedDays; }
int buybackMonthsToldOn (const v1::ObjInfo& share, int64_t day) { return buybackMonthsToldOn (share, PlannedDay (day)); }

// Counts the pieces of news on a company, so that each tells something else than the piece before.
uint64_t numberOfStory (const v1::ObjInfo& share, int64_t midnight, ArticleKind kind)
{
    const PlannedDay day (midnight);
    if (! hasFixedNewsDays (share.code))
        return numberOfStretch (share, stories, day);
    const int usualPieces = day.tradingDay / daysPerNews;
    const int additionalPieces = day.tradingDay / daysOfRound;   // on some days, one appears before the usual piece
    const auto number = static_cast<uint64_t> (usualPieces + additionalPieces);
    const bool isBeforeUsualPiece = kind == ArticleKind::companyExtra;
    return isBeforeUsualPiece ? number - 1 : number;
}

bool isStoryAboutInvestors (uint64_t number) { return number % 4 == 0; }

// Counts the announcements of a company, so that each is about something else than the one before.
uint64_t numberOfNotice (const v1::ObjInfo& share, int64_t day)
{
    if (hasFixedNewsDays (share.code))
        return static_cast<uint64_t> (tradingDayNumber (day) / daysOfRound);     // there is one in each sixty trading days
    return numberOfStretch (share, notices, PlannedDay (day));
}

// The last day before `midnight` with a piece on a share, or 0. Looks at this stretch of days and some before it: each has one possible day.
static int64_t lastDayWithPiece (int64_t midnight, const Stretch& stretch, const v1::ObjInfo& share, uint64_t seed, uint64_t earlierStretches)
{
    const auto key = hashText (share.code);
    const auto dayNumber = countedDay (PlannedDay (midnight), stretch, key);
    const auto presentStretch = dayNumber / stretch.days;
    for (uint64_t stretchesAgo = 0; stretchesAgo <= earlierStretches; ++stretchesAgo)
    {
        const auto possibleDay = dayOfPiece (stretch, presentStretch - stretchesAgo, key, seed);
        if (possibleDay >= dayNumber)
            continue;
        const auto daysAgo = static_cast<int64_t> (dayNumber - possibleDay);
        const PlannedDay day (midnight - daysAgo * secondsPerDay);
        if (appearsOn (day, stretch, key, seed))
            return day.midnight;
    }
    return 0;
}

// The last day before this one with a research paper on the company; 0: there was none within a year.
int64_t dayOfPaperBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    constexpr uint64_t stretchesOfYear = 1 + 365 / papers.days;
    const auto dayOfPaper = lastDayWithPiece (day, papers, share, seed, stretchesOfYear);
    const bool isWithinYear = dayOfPaper > day - 365 * secondsPerDay;
    return isWithinYear ? dayOfPaper : 0;
}

// The last day before this one with news on what the company does; 0: there was none within a month.
int64_t dayOfStoryBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    constexpr uint64_t stretchesOfMonth = 1 + 30 / stories.days;
    return hasFixedNewsDays (share.code) ? 0 : lastDayWithPiece (day, stories, share, seed, stretchesOfMonth);
}

namespace
{
// What is written about one security on one day.
class DayPlan
{
public:
    DayPlan (const v1::ObjInfo& itsAbout, const PlannedDay& itsDay, uint64_t itsSeed, std::vector<PlannedArticle>& out)
        : about (itsAbout), day (itsDay), seed (itsSeed), key (hashText (about.code)),
          bits (randomBits (key, seed + 0xa7, day.calendarDay)), plan (out)
    {
    }

    // Plans the news on a company: what it has announced some minutes before, or who buys its share. On one of eight days, its price is also watched.
    void addNews() const
    {
        if (isStoryAnnounced())
        {
            const int minutesOfWriting = 12 + static_cast<int> ((bitsOfAnnouncement() >> 16) % 32);
            addAt (minuteOfAnnouncement() + minutesOfWriting, ArticleKind::company);
        }
        else if (hasStory())                             // who buys its share, which no company announces
            addBetween (minuteOfDay (7, 0), minuteOfDay (20, 0), ArticleKind::company);
        if (day.hasTrade && bits % 8 == 0)
            addDuringTrade (ArticleKind::alert);
    }

    // Plans the announcements of a company: what it does, how far it has bought back its own shares, and other formalities.
    void addNotices() const
    {
        if (isStoryAnnounced())
            addAt (minuteOfAnnouncement(), ArticleKind::affair);
        // A company that buys back its shares tells so early in the month. It announces other formalities in the second half.
        const bool mayAnnounceOthers = ! buysBack (key) || (day.dateOfMonth >= 16 && day.dateOfMonth <= 27);
        const bool hasOtherFormality = mayAnnounceOthers && appearsOn (day, notices, key, seed);
        if (buybackMonthsToldOn (about, day) > 0 || hasOtherFormality)
            addBetween (minuteOfDay (16, 0), minuteOfDay (21, 0), ArticleKind::formality);
    }

    void addPapers() const
    {
        if (appearsOn (day, papers, key, seed))
            addBetween (minuteOfDay (7, 0), minuteOfDay (19, 0), ArticleKind::research);
    }

    // Plans articles on a sector: on one of five trading days while there is trade, and on one of three after it.
    void addSectorPieces() const
    {
        if (day.hasTrade && bits % 5 == 0)
            addDuringTrade (ArticleKind::sectorDuringTrade);
        if (day.hasTrade && (bits >> 8) % 3 == 0)
            addBetween (minuteOfDay (15, 5), minuteOfDay (18, 0), ArticleKind::sectorClose);
    }

    // Plans articles on an index: three indices have one during trade and one after it, all others only one on their close.
    void addMarketPieces() const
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

    // Plans the articles on the share with fixed news days. The first day of each sixty is busy: it has two pieces of news, and an announcement.
    void addToShareWithFixedDays (Subject subject) const
    {
        const int dayOfRound = day.tradingDay % daysOfRound;
        const bool isNewsDay = day.hasTrade && std::ranges::count (newsDaysOfRound, dayOfRound) > 0;
        const bool isBusyDay = day.hasTrade && dayOfRound == newsDaysOfRound[0];
        if (isNewsDay && subject == Subject::news)
            addAt (minuteOfDay (7, 40), ArticleKind::company);
        if (isBusyDay && subject == Subject::news)
            addAt (minuteOfDay (7, 30), ArticleKind::companyExtra);
        if (isBusyDay && subject == Subject::announcement)
            addAt (minuteOfDay (7, 0), ArticleKind::formality);
    }

private:
    void addAt (int minute, ArticleKind kind) const { plan.push_back ({ day.midnight + minute * 60, &about, kind }); }
    uint64_t bitsOf (ArticleKind kind) const { return randomBits (bits, static_cast<uint64_t> (kind)); }
    void addBetween (int first, int last, ArticleKind kind) const
    {
        addAt (first + static_cast<int> (bitsOf (kind) % static_cast<uint64_t> (last - first)), kind);
    }
    // Plans an article at a random minute of trade. In the first minutes after an opening, there is little to tell yet.
    void addDuringTrade (ArticleKind kind) const
    {
        constexpr int morning = minuteOfDay (9, 36), noon = minuteOfDay (11, 30), afternoon = minuteOfDay (13, 2), end = minuteOfDay (14, 50);
        constexpr int minutesBeforeNoon = noon - morning, minutesAfterNoon = end - afternoon;
        const int minuteOfTrade = static_cast<int> (bitsOf (kind) % (minutesBeforeNoon + minutesAfterNoon));
        if (minuteOfTrade < minutesBeforeNoon)
            addAt (morning + minuteOfTrade, kind);
        else
            addAt (afternoon + minuteOfTrade - minutesBeforeNoon, kind);
    }

    // What a company does, it announces before the trade of a day or after it; a paper takes it up soon.
    bool hasStory() const { return appearsOn (day, stories, key, seed); }
    bool isStoryAnnounced() const { return hasStory() && ! isStoryAboutInvestors (numberOfStretch (about, stories, day)); }
    uint64_t bitsOfAnnouncement() const { return randomBits (bits, 0xaf); }
    // Companies announce news while there is no trade: until 8:03 in the morning, or from 16:00 to 20:15.
    int minuteOfAnnouncement() const
    {
        const auto bitsOfMinute = bitsOfAnnouncement() >> 8;
        const bool isInTheMorning = bitsOfAnnouncement() % 3 == 0;
        if (isInTheMorning)
            return minuteOfDay (7, 0) + static_cast<int> (bitsOfMinute % 64);
        return minuteOfDay (16, 0) + static_cast<int> (bitsOfMinute % 256);
    }

    const v1::ObjInfo& about;
    const PlannedDay& day;
    const uint64_t seed, key, bits;
    std::vector<PlannedArticle>& plan;
};
} // namespace

// Plans a day's articles on a security. planEvents() plans those on events of its company, such as a new report; B shares have no others.
void planArticles (const v1::ObjInfo& about, const PlannedDay& day, Subject subject, uint64_t seed, std::vector<PlannedArticle>& out)
{
    if (about.type == securityTypes::bShare)
        return;
    const DayPlan plan (about, day, seed, out);
    if (hasFixedNewsDays (about.code) && subject != Subject::research)
        return plan.addToShareWithFixedDays (subject);
    switch (subject)
    {
        case Subject::news:         return plan.addNews();
        case Subject::announcement: return plan.addNotices();
        case Subject::research:     return plan.addPapers();
        case Subject::focus:        return plan.addSectorPieces();
        case Subject::markets:      return plan.addMarketPieces();
    }
}

// Plans the news on a share whose largest trading seats the exchange has published in the evening.
void planNewsOfSeats (const v1::ObjInfo& about, int64_t day, std::vector<PlannedArticle>& out)
{
    if (hasFixedNewsDays (about.code))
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
