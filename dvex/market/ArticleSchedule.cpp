#include "ArticleSchedule.h"

#include <algorithm>
#include <array>

#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr const char* chosenShare = "SH600000";          // has news on ten of sixty trading days, three items on one of them
constexpr int chosenDays = 6, busyDays = 60;
// One day of each six, at uneven distances; the first is the busy one.
constexpr int chosenPlaces[busyDays / chosenDays] { 3, 1, 4, 0, 5, 2, 3, 0, 5, 1 };

// A piece appears on one day of a stretch of days, in some of the stretches.
struct Stretch { int days, rest; double chance; };       // rest: days at the end on which nothing appears
constexpr Stretch stories { 16, 0, 0.2 }, notices { 12, 3, 0.2 }, papers { 72, 36, 0.6 };
constexpr uint64_t storiesSeed = 1, noticesSeed = 2, papersSeed = 3;
constexpr uint64_t oneInClosedDays = 6, oneInAlerts = 8, oneInSectorsNow = 5, oneInSectorsClosed = 3;

constexpr int cycleOfBuybacks = 18, monthsOfBuybacks = 8, oneInBuybacks = 8;

// Each security has stretches of its own.
uint64_t dateFor (uint64_t key, const Stretch& stretch, const PlannedDay& day) { return day.date + key % static_cast<uint64_t> (stretch.days); }
uint64_t numberFor (const v1::ObjInfo& share, const Stretch& stretch, const PlannedDay& day)
{
    const auto key = hashText (share.code);
    return dateFor (key, stretch, day) / static_cast<uint64_t> (stretch.days) + key % 100;
}

bool falls (const Stretch& stretch, uint64_t key, uint64_t subject, const PlannedDay& day)
{
    const auto length = static_cast<uint64_t> (stretch.days);
    const auto date = dateFor (key, stretch, day);
    const auto bits = mix (key, subject, date / length);
    if (date % length != bits % (length - static_cast<uint64_t> (stretch.rest)) || unitOf (mix (bits)) >= stretch.chance)
        return false;
    return ! day.isHoliday && (day.isOpen || (bits >> 32) % oneInClosedDays == 0);
}

bool buysBack (uint64_t key) { return mix (key, 0xb0b) / cycleOfBuybacks % oneInBuybacks == 0; }

int buybackToldOn (const v1::ObjInfo& share, const PlannedDay& day)
{
    const auto key = hashText (share.code);
    if (! day.isOpen || day.tradingDayOfMonth != 1 + static_cast<int> (key % 3) || ! buysBack (key) || share.code == chosenShare)
        return 0;
    const int month = (day.month + static_cast<int> (mix (key, 0xb0b) % cycleOfBuybacks)) % cycleOfBuybacks;
    return month <= monthsOfBuybacks ? month : 0;
}

constexpr int minuteOfDay (int hour, int minute) { return hour * 60 + minute; }
} // namespace

PlannedDay::PlannedDay (int64_t day)
    : midnight (day),
      isOpen (isTradingDay (day)),
      isHoliday (! isOpen && ! isTradingDay (day - secondsPerDay) && ! isTradingDay (day + secondsPerDay)),
      date (static_cast<uint64_t> ((day + secondsPerDay / 2) / secondsPerDay)),
      number (dayNumber (day)),
      month (monthNumber (day)),
      dateOfMonth (std::stoi (dateText (day).substr (8))),
      tradingDayOfMonth (number - dayNumber (day - dateOfMonth * secondsPerDay))
{
}

bool hasOwnSchedule (std::string_view code) { return code == chosenShare; }

int buybackToldOn (const v1::ObjInfo& share, int64_t day) { return buybackToldOn (share, PlannedDay (day)); }

uint64_t storyNumber (const v1::ObjInfo& share, int64_t midnight, ArticleKind kind)
{
    const PlannedDay day (midnight);
    if (share.code == chosenShare)                       // counts all its pieces
        return static_cast<uint64_t> (day.number / chosenDays + day.number / busyDays - (kind == ArticleKind::company2 ? 1 : 0));
    return numberFor (share, stories, day);
}
bool isAboutInvestors (uint64_t number) { return number % 4 == 0; }
uint64_t noticeNumber (const v1::ObjInfo& share, int64_t day)
{
    if (share.code == chosenShare)
        return static_cast<uint64_t> (dayNumber (day) / busyDays);
    return numberFor (share, notices, PlannedDay (day));
}

// The last day before this one on which a piece of a kind appeared; 0: none in so many stretches.
// There is at most one in each, on a day that is known without the others.
static int64_t dayBefore (int64_t midnight, const Stretch& stretch, uint64_t key, uint64_t subject, int stretches)
{
    const PlannedDay today (midnight);
    const auto length = static_cast<uint64_t> (stretch.days);
    auto number = dateFor (key, stretch, today) / length;
    for (int i = 0; i <= stretches; ++i, --number)
    {
        const auto place = mix (key, subject, number) % (length - static_cast<uint64_t> (stretch.rest));
        const auto date = number * length + place - key % length;
        if (date >= today.date)
            continue;
        const PlannedDay day (midnight - static_cast<int64_t> (today.date - date) * secondsPerDay);
        if (falls (stretch, key, subject, day))
            return day.midnight;
    }
    return 0;
}

int64_t paperBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    constexpr int64_t year = 364 * secondsPerDay;        // as long as a company's papers are listed
    const auto before = dayBefore (day, papers, hashText (share.code), seed + papersSeed, 6);
    return before >= day - year ? before : 0;
}
int64_t storyBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed)
{
    return share.code == chosenShare ? 0 : dayBefore (day, stories, hashText (share.code), seed + storiesSeed, 2);
}

namespace
{
// What is written about one security on one day.
class DayPlan
{
public:
    DayPlan (const v1::ObjInfo& itsAbout, const PlannedDay& itsDay, uint64_t itsSeed, std::vector<Planned>& itsPlan)
        : about (itsAbout), day (itsDay), seed (itsSeed), key (hashText (about.code)), bits (mix (key, seed + 0xa7, day.date)), plan (itsPlan) {}

    void addNews() const;
    void addNotices() const;
    void addPapers() const;
    void addSectorPieces() const;
    void addMarketPieces() const;
    void addToChosenShare (Subject subject) const;

private:
    void at (int minute, ArticleKind kind) const { plan.push_back ({ day.midnight + minute * 60, &about, kind }); }
    uint64_t bitsOf (ArticleKind kind) const { return mix (bits, static_cast<uint64_t> (kind)); }
    void between (int first, int last, ArticleKind kind) const
    {
        at (first + static_cast<int> (bitsOf (kind) % static_cast<uint64_t> (last - first)), kind);
    }
    void duringTrade (ArticleKind kind) const;

    // What a company does, it announces before the trade of a day or after it; a paper takes it up soon.
    bool hasStory() const { return falls (stories, key, seed + storiesSeed, day); }
    bool hasAffair() const { return hasStory() && ! isAboutInvestors (numberFor (about, stories, day)); }
    uint64_t affairBits() const { return mix (bits, 0xaf); }
    int  affairMinute() const
    {
        const auto bitsOfMinute = affairBits() >> 8;
        const bool isEarly = affairBits() % 3 == 0;          // before trade, until 8:03; else after it, until 20:15
        return isEarly ? minuteOfDay (7, 0) + static_cast<int> (bitsOfMinute % 64) : minuteOfDay (16, 0) + static_cast<int> (bitsOfMinute % 256);
    }

    const v1::ObjInfo& about;
    const PlannedDay& day;
    const uint64_t seed, key, bits;
    std::vector<Planned>& plan;
};

// Somewhere within trade, of which the first minutes say little.
void DayPlan::duringTrade (ArticleKind kind) const
{
    constexpr int morning = minuteOfDay (9, 36), noon = minuteOfDay (11, 30), afternoon = minuteOfDay (13, 2), end = minuteOfDay (14, 50);
    const int minute = static_cast<int> (bitsOf (kind) % (noon - morning + end - afternoon));
    at (minute < noon - morning ? morning + minute : afternoon + minute - (noon - morning), kind);
}

void DayPlan::addNews() const
{
    if (hasAffair())
        at (affairMinute() + 12 + static_cast<int> (affairBits() >> 16 & 31), ArticleKind::company);
    else if (hasStory())
        between (minuteOfDay (7, 0), minuteOfDay (20, 0), ArticleKind::company);
    if (day.isOpen && bits % oneInAlerts == 0)
        duringTrade (ArticleKind::alert);
}

void DayPlan::addNotices() const
{
    if (about.type != securityTypes::share)              // of B shares only the events are told
        return;
    if (hasAffair())
        at (affairMinute(), ArticleKind::affair);
    // No formality close to the beginning of a month, where the company may tell of its buyback.
    const bool isFarFromBuyback = (day.dateOfMonth >= 16 && day.dateOfMonth <= 27) || ! buysBack (key);
    if (buybackToldOn (about, day) > 0 || (falls (notices, key, seed + noticesSeed, day) && isFarFromBuyback))
        between (minuteOfDay (16, 0), minuteOfDay (21, 0), ArticleKind::formality);
}

void DayPlan::addPapers() const
{
    if (falls (papers, key, seed + papersSeed, day))
        between (minuteOfDay (7, 0), minuteOfDay (19, 0), ArticleKind::research);
}

void DayPlan::addSectorPieces() const
{
    if (! day.isOpen)
        return;
    if (bits % oneInSectorsNow == 0)
        duringTrade (ArticleKind::sectorNow);
    if ((bits >> 8) % oneInSectorsClosed == 0)
        between (minuteOfDay (15, 5), minuteOfDay (18, 0), ArticleKind::sectorClose);
}

void DayPlan::addMarketPieces() const
{
    if (! day.isOpen)
        return;
    struct Times { std::string_view code; int open, close; };
    constexpr Times times[] {
        { "SH000001", minuteOfDay (9, 31), minuteOfDay (15, 2) },
        { fundsIndex, minuteOfDay (10, 0), minuteOfDay (15, 35) },
        { seatsIndex, minuteOfDay (11, 31), minuteOfDay (16, 35) }
    };
    const auto* own = std::ranges::find (times, about.code, &Times::code);
    if (own == std::end (times))                         // the other indices
        return at (minuteOfDay (15, 12), ArticleKind::marketClose);
    at (own->open, ArticleKind::marketOpen);
    at (own->close, ArticleKind::marketClose);
}

void DayPlan::addToChosenShare (Subject subject) const
{
    const bool isBusy = day.number % busyDays == chosenPlaces[0];
    if (! day.isOpen || day.number % chosenDays != chosenPlaces[day.number % busyDays / chosenDays])
        return;
    if (subject == Subject::news)
        at (minuteOfDay (7, 40), ArticleKind::company);
    if (subject == Subject::news && isBusy)
        at (minuteOfDay (7, 30), ArticleKind::company2);
    if (subject == Subject::announcement && isBusy)
        at (minuteOfDay (7, 0), ArticleKind::formality);
}
} // namespace

void planArticles (const v1::ObjInfo& about, const PlannedDay& day, Subject subject, uint64_t seed, std::vector<Planned>& out)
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

void planSeats (const v1::ObjInfo& about, int64_t day, std::vector<Planned>& out)
{
    constexpr int first = minuteOfDay (16, 30), minutes = 150;
    if (about.code == chosenShare)
        return;
    const auto minute = first + static_cast<int64_t> (mix (hashText (about.code), 9, static_cast<uint64_t> (day)) % minutes);
    out.push_back ({ day + minute * 60, &about, ArticleKind::listed });
}

//======================================================================================================================

Analyst analystOf (const Exchange& exchange, const std::string& code)
{
    constexpr std::array names { "陈知远", "林以安", "周克明", "许听澜", "何沐", "沈砚秋", "陆行简", "顾南乔", "宋怀瑾", "梁书白", "程晏", "叶明礼", "傅清和", "江以宁", "秦望舒",
                                 "苏景行", "谢临川", "韩牧之", "方砚青", "罗以棠", "唐见深", "魏承泽", "姜知微", "袁慕云", "贺知秋", "薛怀安", "邵星野", "孟书宁", "董云起", "白亦非" };
    const auto industries = industryTable();
    const auto* industry = exchange.industryOf (code);
    const auto found = std::ranges::find_if (industries, [industry] (const auto& row) { return industry != nullptr && row.name == industry->name; });
    if (found == industries.end())
        return { names[0], researchHouses[0] };
    // Industries that stand beside each other in the table belong together.
    const auto place = static_cast<size_t> (found - industries.begin());
    const size_t pairs = names.size() / 2, who = 2 * (place * pairs / industries.size()) + mix (hashText (code), 4) % 2;
    return { names[who], researchHouses[who % researchHouses.size()] };
}
} // namespace market
