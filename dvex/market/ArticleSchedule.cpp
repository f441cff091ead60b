#include "ArticleSchedule.h"

#include <algorithm>
#include <array>

#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
// One share has news on fixed days: one of each six trading days, at uneven distances. On the first of these within sixty days, there is more.
constexpr const char* chosenShare = "SH600000";
constexpr int daysPerNews = 6, daysPerBusyDay = 60;
constexpr int placesOfNews[daysPerBusyDay / daysPerNews] { 3, 1, 4, 0, 5, 2, 3, 0, 5, 1 };               // on which of the six

// Of other securities, a piece of each kind appears by chance on one day of a stretch of days, in some of the stretches. The empty days at the end
// keep two pieces apart.
struct Stretch { uint64_t days, emptyDays; double chance; };
constexpr Stretch stories { 16, 0, 0.2 }, notices { 12, 3, 0.2 }, papers { 72, 36, 0.6 };
constexpr uint64_t storiesSeed = 1, noticesSeed = 2, papersSeed = 3;
constexpr uint64_t oneInClosedDays = 6, oneInAlerts = 8, oneInSectorsNow = 5, oneInSectorsClosed = 3;

constexpr int cycleOfBuybacks = 18, monthsOfBuybacks = 8, oneInBuybacks = 8;

// Days are counted from another one for each security, so that their stretches don't all begin together. `key` stands for the security.
uint64_t countedDay (const PlannedDay& day, const Stretch& stretch, uint64_t key) { return day.calendarDay + key % stretch.days; }

// Counts the stretches of a share: what its piece is about goes by this number, so that two in a row tell different things.
uint64_t numberOfStretch (const v1::ObjInfo& share, const Stretch& stretch, const PlannedDay& day)
{
    const auto key = hashText (share.code);
    return countedDay (day, stretch, key) / stretch.days + key % 100;
}

// Whether a piece appears on this day. `key` stands for the security, `subject` for the kind of piece.
bool appearsOn (const PlannedDay& day, const Stretch& stretch, uint64_t key, uint64_t subject)
{
    const auto counted = countedDay (day, stretch, key);
    const auto bits = mix (key, subject, counted / stretch.days);                // the same on all days of the stretch
    const bool isChosenDay = counted % stretch.days == bits % (stretch.days - stretch.emptyDays);
    if (! isChosenDay)
        return false;
    const bool isStretchWithoutPiece = unitOf (mix (bits)) >= stretch.chance;
    if (isStretchWithoutPiece || day.isMiddleOfHoliday)
        return false;
    return day.hasTrade || (bits >> 32) % oneInClosedDays == 0;
}

bool buysBack (uint64_t key) { return mix (key, 0xb0b) / cycleOfBuybacks % oneInBuybacks == 0; }

// For how many months a company has been buying back its own shares, if it tells so on this day; 0: it doesn't. It tells once a month.
int buybackMonthsToldOn (const v1::ObjInfo& share, const PlannedDay& day)
{
    const auto key = hashText (share.code);
    const int dayOfMonth = 1 + static_cast<int> (key % 3);
    if (! day.hasTrade || day.tradingDayOfMonth != dayOfMonth || ! buysBack (key) || share.code == chosenShare)
        return 0;
    const int beginning = static_cast<int> (mix (key, 0xb0b) % cycleOfBuybacks);                 // companies begin in different months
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
      tradingDay (dayNumber (day)),
      month (monthNumber (day)),
      dateOfMonth (std::stoi (dateText (day).substr (8))),
      tradingDayOfMonth (tradingDay - dayNumber (day - dateOfMonth * secondsPerDay))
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
    // There is one in each six trading days, and a second one on a busy day, which appears before the other.
    const auto number = static_cast<uint64_t> (day.tradingDay / daysPerNews + day.tradingDay / daysPerBusyDay);
    const bool isFirstOfTwo = kind == ArticleKind::company2;
    return isFirstOfTwo ? number - 1 : number;
}

bool isStoryAboutInvestors (uint64_t number) { return number % 4 == 0; }

// Counts the announcements of a company, so that each is about something else than the one before.
uint64_t numberOfNotice (const v1::ObjInfo& share, int64_t day)
{
    if (hasFixedNewsDays (share.code))
        return static_cast<uint64_t> (dayNumber (day) / daysPerBusyDay);         // it has one on each busy day
    return numberOfStretch (share, notices, PlannedDay (day));
}

// The last day before `midnight` with a piece of some kind; 0: none in so many stretches. Only one day of each stretch comes into question.
static int64_t lastDayWithPiece (int64_t midnight, const Stretch& stretch, uint64_t key, uint64_t subject, int stretchesLookedAt)
{
    const PlannedDay today (midnight);
    auto number = countedDay (today, stretch, key) / stretch.days;
    for (int i = 0; i <= stretchesLookedAt; ++i, --number)
    {
        const auto dayInStretch = mix (key, subject, number) % (stretch.days - stretch.emptyDays);
        const auto calendarDay = number * stretch.days + dayInStretch - key % stretch.days;      // countedDay() had added the last part
        if (calendarDay >= today.calendarDay)
            continue;
        const PlannedDay day (midnight - static_cast<int64_t> (today.calendarDay - calendarDay) * secondsPerDay);
        if (appearsOn (day, stretch, key, subject))
            return day.midnight;
    }
    return 0;
}

// The last day before this one with a research paper on the company; 0: none within a year.
int64_t dayOfPaperBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    constexpr int64_t year = 364 * secondsPerDay;        // as long as a company's papers are listed
    constexpr int stretchesOfYear = 6;                   // of 72 days
    const auto before = lastDayWithPiece (day, papers, hashText (share.code), seed + papersSeed, stretchesOfYear);
    return before >= day - year ? before : 0;
}

int64_t dayOfStoryBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    constexpr int stretchesOfMonth = 2;                  // of 16 days
    return hasFixedNewsDays (share.code) ? 0 : lastDayWithPiece (day, stories, hashText (share.code), seed + storiesSeed, stretchesOfMonth);
}

namespace
{
// What is written about one security on one day.
class DayPlan
{
public:
    DayPlan (const v1::ObjInfo& itsAbout, const PlannedDay& itsDay, uint64_t itsSeed, std::vector<PlannedArticle>& itsPlan)
        : about (itsAbout), day (itsDay), seed (itsSeed), key (hashText (about.code)), bits (mix (key, seed + 0xa7, day.calendarDay)), plan (itsPlan)
    {
    }

    void addNews() const;
    void addNotices() const;
    void addPapers() const;
    void addSectorPieces() const;
    void addMarketPieces() const;
    void addToChosenShare (Subject subject) const;

private:
    void addAt (int minute, ArticleKind kind) const { plan.push_back ({ day.midnight + minute * 60, &about, kind }); }
    uint64_t bitsOf (ArticleKind kind) const { return mix (bits, static_cast<uint64_t> (kind)); }
    void addBetween (int first, int last, ArticleKind kind) const
    {
        addAt (first + static_cast<int> (bitsOf (kind) % static_cast<uint64_t> (last - first)), kind);
    }
    void addDuringTrade (ArticleKind kind) const;

    // What a company does, it announces before the trade of a day or after it; a paper takes it up soon.
    bool hasStory() const { return appearsOn (day, stories, key, seed + storiesSeed); }
    bool isStoryAnnounced() const { return hasStory() && ! isStoryAboutInvestors (numberOfStretch (about, stories, day)); }
    uint64_t bitsOfAnnouncement() const { return mix (bits, 0xaf); }
    int minuteOfAnnouncement() const;

    const v1::ObjInfo& about;
    const PlannedDay& day;
    const uint64_t seed, key, bits;
    std::vector<PlannedArticle>& plan;
};

// Companies announce news while there is no trade: until 8:03 in the morning, or from 16:00 to 20:15.
int DayPlan::minuteOfAnnouncement() const
{
    const auto bitsOfMinute = bitsOfAnnouncement() >> 8;
    const bool isInTheMorning = bitsOfAnnouncement() % 3 == 0;
    if (isInTheMorning)
        return minuteOfDay (7, 0) + static_cast<int> (bitsOfMinute % 64);
    return minuteOfDay (16, 0) + static_cast<int> (bitsOfMinute % 256);
}

// Plans a piece at a random minute of trade, but for the first minutes, which say little.
void DayPlan::addDuringTrade (ArticleKind kind) const
{
    constexpr int morning = minuteOfDay (9, 36), noon = minuteOfDay (11, 30), afternoon = minuteOfDay (13, 2), end = minuteOfDay (14, 50);
    constexpr int minutesBeforeNoon = noon - morning, minutesAfterNoon = end - afternoon;
    const int minute = static_cast<int> (bitsOf (kind) % (minutesBeforeNoon + minutesAfterNoon));
    addAt (minute < minutesBeforeNoon ? morning + minute : afternoon + minute - minutesBeforeNoon, kind);
}

void DayPlan::addNews() const
{
    if (isStoryAnnounced())
    {
        const int minutesUntilNews = 12 + static_cast<int> (bitsOfAnnouncement() >> 16 & 31);    // a newspaper needs some time to write about it
        addAt (minuteOfAnnouncement() + minutesUntilNews, ArticleKind::company);
    }
    else if (hasStory())
        addBetween (minuteOfDay (7, 0), minuteOfDay (20, 0), ArticleKind::company);
    if (day.hasTrade && bits % oneInAlerts == 0)
        addDuringTrade (ArticleKind::alert);
}

void DayPlan::addNotices() const
{
    if (about.type != securityTypes::share)              // of B shares only the events are told
        return;
    if (isStoryAnnounced())
        addAt (minuteOfAnnouncement(), ArticleKind::affair);
    // A company tells of its buyback at the beginning of a month. Other formalities keep away from that.
    const bool isFarFromBuyback = (day.dateOfMonth >= 16 && day.dateOfMonth <= 27) || ! buysBack (key);
    const bool hasOtherFormality = appearsOn (day, notices, key, seed + noticesSeed) && isFarFromBuyback;
    if (buybackMonthsToldOn (about, day) > 0 || hasOtherFormality)
        addBetween (minuteOfDay (16, 0), minuteOfDay (21, 0), ArticleKind::formality);
}

void DayPlan::addPapers() const
{
    if (appearsOn (day, papers, key, seed + papersSeed))
        addBetween (minuteOfDay (7, 0), minuteOfDay (19, 0), ArticleKind::research);
}

void DayPlan::addSectorPieces() const
{
    if (! day.hasTrade)
        return;
    if (bits % oneInSectorsNow == 0)
        addDuringTrade (ArticleKind::sectorNow);
    if ((bits >> 8) % oneInSectorsClosed == 0)
        addBetween (minuteOfDay (15, 5), minuteOfDay (18, 0), ArticleKind::sectorClose);
}

// The main index has a piece on its opening, and all have one on their close, but for two that carry the pieces on the whole market instead.
void DayPlan::addMarketPieces() const
{
    if (! day.hasTrade)
        return;
    struct Times { std::string_view code; int duringTrade, afterTrade; };
    constexpr Times times[] {
        { "SH000001", minuteOfDay (9, 31), minuteOfDay (15, 2) },
        { morningPieceIndex, minuteOfDay (10, 0), minuteOfDay (15, 35) },
        { noonPieceIndex, minuteOfDay (11, 31), minuteOfDay (16, 35) }
    };
    const auto* own = std::ranges::find (times, about.code, &Times::code);
    if (own == std::end (times))
        return addAt (minuteOfDay (15, 12), ArticleKind::marketClose);
    addAt (own->duringTrade, ArticleKind::marketOpen);
    addAt (own->afterTrade, ArticleKind::marketClose);
}

// There is a piece of news on one of each six trading days. The first such day of each sixty has two, and an announcement.
void DayPlan::addToChosenShare (Subject subject) const
{
    const int place = placesOfNews[day.tradingDay % daysPerBusyDay / daysPerNews];
    if (! day.hasTrade || day.tradingDay % daysPerNews != place)
        return;
    const bool isBusyDay = day.tradingDay % daysPerBusyDay == placesOfNews[0];
    if (subject == Subject::news)
        addAt (minuteOfDay (7, 40), ArticleKind::company);
    if (subject == Subject::news && isBusyDay)
        addAt (minuteOfDay (7, 30), ArticleKind::company2);
    if (subject == Subject::announcement && isBusyDay)
        addAt (minuteOfDay (7, 0), ArticleKind::formality);
}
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
    constexpr int firstMinute = minuteOfDay (16, 30), minutes = 150;
    constexpr uint64_t seatsSeed = 9;
    const auto minute = firstMinute + static_cast<int64_t> (mix (hashText (about.code), seatsSeed, static_cast<uint64_t> (day)) % minutes);
    out.push_back ({ day + minute * 60, &about, ArticleKind::publishedSeats });
}

// Who writes the research papers on a company: always the same analyst, as long as the company stays in its industry.
Analyst analystOf (const Exchange& exchange, const std::string& code)
{
    constexpr std::array names { "陈知远", "林以安", "周克明", "许听澜", "何沐", "沈砚秋", "陆行简", "顾南乔", "宋怀瑾", "梁书白", "程晏", "叶明礼", "傅清和", "江以宁", "秦望舒",
                                 "苏景行", "谢临川", "韩牧之", "方砚青", "罗以棠", "唐见深", "魏承泽", "姜知微", "袁慕云", "贺知秋", "薛怀安", "邵星野", "孟书宁", "董云起", "白亦非" };
    const auto industries = industryTable();
    const auto* industry = exchange.industryOf (code);
    const auto found = std::ranges::find_if (industries, [industry] (const auto& row) { return industry != nullptr && row.name == industry->name; });
    if (found == industries.end())
        return { names[0], researchHouses[0] };
    // Two analysts share an industry, and the one beside it in the table, which is related.
    const auto row = static_cast<size_t> (found - industries.begin());
    const size_t pairs = names.size() / 2, pair = row * pairs / industries.size();
    const size_t analyst = 2 * pair + mix (hashText (code), 4) % 2;
    return { names[analyst], researchHouses[analyst % researchHouses.size()] };
}
} // namespace market
