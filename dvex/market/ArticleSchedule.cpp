#include "ArticleSchedule.h"

#include <algorithm>
#include <array>

#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
// One share has news on fixed days of each sixty: on one of each six trading days, at uneven distances. On the first of them, there is more.
constexpr const char* chosenShare = "SH600000";
constexpr int daysPerNews = 6, daysOfRound = 60;
constexpr int newsDaysOfRound[] { 3, 7, 16, 18, 29, 32, 39, 42, 53, 55 };

// For other securities, time is divided into stretches of some days. In some of them, a piece appears on one day that is drawn at random.
// The empty days at the end keep two pieces apart.
struct Stretch { uint64_t days, emptyDays; double chance; };
constexpr Stretch stories { 16, 0, 0.2 }, notices { 12, 3, 0.2 }, papers { 72, 36, 0.6 };
constexpr uint64_t storiesSeed = 1, noticesSeed = 2, papersSeed = 3;
constexpr uint64_t oneInClosedDays = 6, oneInAlerts = 8, oneInSectorsNow = 5, oneInSectorsClosed = 3;

constexpr int cycleOfBuybacks = 18, monthsOfBuybacks = 8, oneInBuybacks = 8;

// Days are counted from another one for each security, so that their stretches don't all begin together. `key` is the hash of its code.
uint64_t countedDay (const PlannedDay& day, const Stretch& stretch, uint64_t key) { return day.calendarDay + key % stretch.days; }

// Counts the stretches of a share: what its piece is about goes by this number, so that two in a row tell different things.
uint64_t numberOfStretch (const v1::ObjInfo& share, const Stretch& stretch, const PlannedDay& day)
{
    const auto key = hashText (share.code);
    return countedDay (day, stretch, key) / stretch.days + key % 100;
}

// The only day of a stretch on which a piece can appear, as countedDay() counts. `subject` stands for the kind of piece.
uint64_t chosenDay (const Stretch& stretch, uint64_t stretchNumber, uint64_t key, uint64_t subject)
{
    return stretchNumber * stretch.days + randomBits (key, subject, stretchNumber) % (stretch.days - stretch.emptyDays);
}

// Whether a piece on a security appears on this day. `key` is the hash of its code, `subject` stands for the kind of piece.
bool appearsOn (const PlannedDay& day, const Stretch& stretch, uint64_t key, uint64_t subject)
{
    const auto counted = countedDay (day, stretch, key);
    const auto stretchNumber = counted / stretch.days;
    if (counted != chosenDay (stretch, stretchNumber, key, subject))
        return false;
    const auto bits = randomBits (key, subject, stretchNumber);
    const bool isStretchWithoutPiece = randomFraction (randomBits (bits)) >= stretch.chance;
    if (isStretchWithoutPiece || day.isMiddleOfHoliday)
        return false;
    return day.hasTrade || (bits >> 32) % oneInClosedDays == 0;
}

bool buysBack (uint64_t key) { return randomBits (key, 0xb0b) / cycleOfBuybacks % oneInBuybacks == 0; }

// For how many months a company has been buying back its own shares, if it tells so on this day; 0: it doesn't. It tells once a month.
int buybackMonthsToldOn (const v1::ObjInfo& share, const PlannedDay& day)
{
    const auto key = hashText (share.code);
    const int tradingDayOfNews = 1 + static_cast<int> (key % 3);                 // one of the first three of each month
    const bool tellsToday = day.hasTrade && day.tradingDayOfMonth == tradingDayOfNews;
    if (! tellsToday || ! buysBack (key) || share.code == chosenShare)
        return 0;
    const int beginning = static_cast<int> (randomBits (key, 0xb0b) % cycleOfBuybacks);          // companies begin in different months
    const int monthOfCycle = (day.month + beginning) % cycleOfBuybacks;
    return monthOfCycle <= monthsOfBuybacks ? monthOfCycle : 0;
}

constexpr int minuteOfDay (int hour, int minute) { return hour * 60 + minute; }
} // namespace

// In the middle of a holiday, there is no trade on this day, nor on the one before and after it. An ordinary weekend has no such day.
PlannedDay::PlannedDay (int64_t day)
    : midnight (day),
      hasTrade (isTradingDay (day)),
      isMiddleOfHoliday (! hasTrade && ! isTradingDay (day - secondsPerDay) && ! isTradingDay (day + secondsPerDay)),
      calendarDay (static_cast<uint64_t> ((day + secondsPerDay / 2) / secondsPerDay)),           // Beijing's midnight lies within a day of UTC
      tradingDay (tradingDayNumber (day)),
      month (monthNumber (day)),
      dateOfMonth (std::stoi (dateText (day).substr (8))),
      tradingDayOfMonth (tradingDay - tradingDayNumber (day - dateOfMonth * secondsPerDay))     // counted from the last day of the month before
{
}

bool hasFixedNewsDays (std::string_view code) { return code == chosenShare; }
int buybackMonthsToldOn (const v1::ObjInfo& share, int64_t day) { return buybackMonthsToldOn (share, PlannedDay (day)); }

// Counts the pieces of news on a company, so that each tells something else than the one before.
uint64_t numberOfStory (const v1::ObjInfo& share, int64_t midnight, ArticleKind kind)
{
    const PlannedDay day (midnight);
    if (! hasFixedNewsDays (share.code))
        return numberOfStretch (share, stories, day);
    // Such a share has a piece in each six trading days, and one more in each sixty, which appears just before the usual one.
    const auto number = static_cast<uint64_t> (day.tradingDay / daysPerNews + day.tradingDay / daysOfRound);
    const bool isFirstOfTwo = kind == ArticleKind::companyExtra;
    return isFirstOfTwo ? number - 1 : number;
}

bool isStoryAboutInvestors (uint64_t number) { return number % 4 == 0; }

// Counts the announcements of a company, so that each is about something else than the one before.
uint64_t numberOfNotice (const v1::ObjInfo& share, int64_t day)
{
    if (hasFixedNewsDays (share.code))
        return static_cast<uint64_t> (tradingDayNumber (day) / daysOfRound);     // there is one in each sixty trading days
    return numberOfStretch (share, notices, PlannedDay (day));
}

// The last day before `midnight` with a piece of some kind on a security; 0: none in this stretch of days and so many before it.
static int64_t lastDayWithPiece (int64_t midnight, const Stretch& stretch, uint64_t key, uint64_t subject, uint64_t earlierStretches)
{
    const auto today = countedDay (PlannedDay (midnight), stretch, key);
    const auto presentStretch = today / stretch.days;
    for (uint64_t stretchesAgo = 0; stretchesAgo <= earlierStretches; ++stretchesAgo)
    {
        const auto chosen = chosenDay (stretch, presentStretch - stretchesAgo, key, subject);
        if (chosen >= today)
            continue;
        const auto daysAgo = static_cast<int64_t> (today - chosen);
        const PlannedDay day (midnight - daysAgo * secondsPerDay);
        if (appearsOn (day, stretch, key, subject))
            return day.midnight;
    }
    return 0;
}

// The last day before this one with a research paper on the company; 0: none within a year.
int64_t dayOfPaperBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    constexpr int64_t year = 364 * secondsPerDay;        // as long as a company's papers are listed
    constexpr uint64_t stretchesOfYear = 6;              // of 72 days
    const auto before = lastDayWithPiece (day, papers, hashText (share.code), seed + papersSeed, stretchesOfYear);
    return before >= day - year ? before : 0;
}

// The last day before this one with news on what the company does; 0: none within a month.
int64_t dayOfStoryBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    if (hasFixedNewsDays (share.code))
        return 0;
    constexpr uint64_t stretchesOfMonth = 2;             // of 16 days
    return lastDayWithPiece (day, stories, hashText (share.code), seed + storiesSeed, stretchesOfMonth);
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

    // News on a company: what it has just announced, or who buys its share; and on some days, that the price moves strongly.
    void addNews() const
    {
        if (isStoryAnnounced())
        {
            const int minutesUntilNews = 12 + static_cast<int> ((bitsOfAnnouncement() >> 16) % 32);  // a newspaper needs some time to write about it
            addAt (minuteOfAnnouncement() + minutesUntilNews, ArticleKind::company);
        }
        else if (hasStory())
            addBetween (minuteOfDay (7, 0), minuteOfDay (20, 0), ArticleKind::company);
        if (day.hasTrade && bits % oneInAlerts == 0)
            addDuringTrade (ArticleKind::alert);
    }

    // Announcements of a company: what it does, how far it has bought back its own shares, and other formalities.
    void addNotices() const
    {
        if (about.type != securityTypes::share)          // of B shares only the events are told
            return;
        if (isStoryAnnounced())
            addAt (minuteOfAnnouncement(), ArticleKind::affair);
        // Other formalities keep away from the beginning of a month, when a company tells of its buyback.
        const bool isFarFromBuyback = (day.dateOfMonth >= 16 && day.dateOfMonth <= 27) || ! buysBack (key);
        const bool hasOtherFormality = appearsOn (day, notices, key, seed + noticesSeed) && isFarFromBuyback;
        if (buybackMonthsToldOn (about, day) > 0 || hasOtherFormality)
            addBetween (minuteOfDay (16, 0), minuteOfDay (21, 0), ArticleKind::formality);
    }

    void addPapers() const
    {
        if (appearsOn (day, papers, key, seed + papersSeed))
            addBetween (minuteOfDay (7, 0), minuteOfDay (19, 0), ArticleKind::research);
    }

    void addSectorPieces() const
    {
        if (! day.hasTrade)
            return;
        if (bits % oneInSectorsNow == 0)
            addDuringTrade (ArticleKind::sectorDuringTrade);
        if ((bits >> 8) % oneInSectorsClosed == 0)
            addBetween (minuteOfDay (15, 5), minuteOfDay (18, 0), ArticleKind::sectorClose);
    }

    // The main index has a piece on its opening and one on its close, two others have two on the whole market, the rest one on their close.
    void addMarketPieces() const
    {
        if (! day.hasTrade)
            return;
        struct Times { std::string_view code; int duringTrade, afterTrade; };
        constexpr Times timesOfThree[] {
            { "SH000001", minuteOfDay (9, 31), minuteOfDay (15, 2) },
            { morningPieceIndex, minuteOfDay (10, 0), minuteOfDay (15, 35) },
            { noonPieceIndex, minuteOfDay (11, 31), minuteOfDay (16, 35) }
        };
        const auto* times = std::ranges::find (timesOfThree, about.code, &Times::code);
        if (times == std::end (timesOfThree))
            return addAt (minuteOfDay (15, 12), ArticleKind::marketClose);
        addAt (times->duringTrade, ArticleKind::marketOpen);
        addAt (times->afterTrade, ArticleKind::marketClose);
    }

    // One share has news on fixed days of each sixty trading days. The first of them is busy: it has two pieces of news, and an announcement.
    void addToChosenShare (Subject subject) const
    {
        const int dayOfRound = day.tradingDay % daysOfRound;
        const bool isNewsDay = day.hasTrade && std::ranges::count (newsDaysOfRound, dayOfRound) > 0;
        if (! isNewsDay)
            return;
        const bool isBusyDay = dayOfRound == newsDaysOfRound[0];
        if (subject == Subject::news)
            addAt (minuteOfDay (7, 40), ArticleKind::company);
        if (subject == Subject::news && isBusyDay)
            addAt (minuteOfDay (7, 30), ArticleKind::companyExtra);
        if (subject == Subject::announcement && isBusyDay)
            addAt (minuteOfDay (7, 0), ArticleKind::formality);
    }

private:
    void addAt (int minute, ArticleKind kind) const { plan.push_back ({ day.midnight + minute * 60, &about, kind }); }
    uint64_t bitsOf (ArticleKind kind) const { return randomBits (bits, static_cast<uint64_t> (kind)); }
    void addBetween (int first, int last, ArticleKind kind) const
    {
        addAt (first + static_cast<int> (bitsOf (kind) % static_cast<uint64_t> (last - first)), kind);
    }
    // Plans a piece at a random minute of trade, but for the first minutes, which say little.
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
    bool hasStory() const { return appearsOn (day, stories, key, seed + storiesSeed); }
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

// Plans what is written about a security on a day, apart from what happens to its company then.
void planArticles (const v1::ObjInfo& about, const PlannedDay& day, Subject subject, uint64_t seed, std::vector<PlannedArticle>& out)
{
    const DayPlan plan (about, day, seed, out);
    if (about.code == chosenShare && subject != Subject::research)
        return plan.addToChosenShare (subject);
    switch (subject)
    {
        case Subject::news:         return plan.addNews();
        case Subject::announcement: return plan.addNotices();
        case Subject::research:     return plan.addPapers();
        case Subject::focus:        return plan.addSectorPieces();
        case Subject::markets:      return plan.addMarketPieces();
    }
}

// In the evening, the news tells of a share whose largest trading seats the exchange has published.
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
    // The industries are divided among pairs of analysts, in the order of their table: neighbours are related, and often have the same pair.
    const auto industries = industryTable();
    const auto row = static_cast<size_t> (std::ranges::find (industries, industry->name, &Industry::name) - industries.begin());
    constexpr size_t pairs = names.size() / 2;
    const size_t pair = row * pairs / industries.size();
    const size_t analyst = 2 * pair + randomBits (hashText (code), 4) % 2;
    return { names[analyst], researchHouses[analyst % researchHouses.size()] };
}
} // namespace market
