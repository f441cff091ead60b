#include "Exchange.h"

#include <algorithm>
#include <ranges>

#include "Charts.h"
#include "Clock.h"
#include "Parts.h"
#include "PeriodFlows.h"
#include "ShareFigures.h"
#include "Signals.h"

namespace market
{
struct Exchange::Inside
{
    // Starts the exchange. Some prices come from files: `model` reads the daily ones itself, and those of minutes are stored here.
    explicit Inside (const Settings& settings)
        : clock (settings.start, settings.speed), files (settings.folder + "/bars", settings.log), model (files, settings.seed, clock.present().day)
    {
        for (const auto& code : files.allDays() | std::views::keys)
            if (directory.find (code) == nullptr)        // `directory` lists all securities
                settings.log (code + ": no such security, file skipped");
        for (const auto& file : files.minuteFiles())
            storeMinutes (file, settings);
    }

    // Replaces the made-up prices of a share's day by those of a file.
    void storeMinutes (const FixedHistory::MinuteFile& file, const Settings& settings)
    {
        const auto* share = directory.findShare (file.code);
        if (share == nullptr || ! isTradingDay (file.day) || ! wasListedOn (tradingDayNumber (file.day), *share))
            return settings.log (file.code + ": no minutes can be given for " + dateText (file.day) + ", file skipped");
        StoredDay day { .bar = findDay (model, *share, tradingDayNumber (file.day)) };
        day.minutes = std::make_shared<const DayPath> (DayPath::fromFile (file.minutes, day.bar, share->key));           // also updates the bar
        day.flows = model.flowsOf (*share, day.bar);
        model.storeDay (*share, day);
    }

    // What a company gives for each share on an ex-rights day. The cash depends on the share's price on the day before.
    Dividend dividendOf (const Share& share, const ExRights& event) const
    {
        const auto dayBefore = findDay (model, share, event.day - 1);
        const int cashInPriceSteps = event.cash (dayBefore.lastPrice());
        return { .day = midnightOf (event.day), .cash = dayBefore.units.priceToYuan (cashInPriceSteps), .newSharesPerTen = event.newSharesPerTen };
    }

    // The quotes of shares, indices and sectors at a moment. Those of earlier days are left empty.
    std::vector<v1::Dyna> readQuotes (const Quotes& source, std::span<const std::string> codes, const Present& moment, bool withRanges) const
    {
        std::vector<v1::Dyna> list (codes.size());
        parallelFor (codes.size(), [&] (size_t i)
        {
            const auto* info = directory.find (codes[i]);
            auto quote = info != nullptr ? source.snapshot (*info, moment, withRanges).quote : v1::Dyna();
            if (quote.time >= moment.midnight)
                list[i] = std::move (quote);
        });
        return list;
    }

    // The moment that a time stands for: now if it is still to come today. None: it is on a day without trade, or on a day to come.
    std::optional<Present> momentAt (int64_t time) const
    {
        const auto moment = presentAt (std::min (clock.now(), time));
        return moment.midnight == beijingMidnight (time) ? std::optional (moment) : std::nullopt;
    }

    // The quotes of securities at a time, or the present ones if that time is later today. For days without trade and days to come, they are empty.
    std::vector<v1::Dyna> quotesAt (std::span<const std::string> codes, int64_t time, bool withRanges) const
    {
        const auto timeOrNow = momentAt (time);          // whichever is earlier
        if (! timeOrNow)                                 // that day has no quotes, or none yet
            return std::vector<v1::Dyna> (codes.size());
        if (time > timeOrNow->time)                      // later today: the present quotes stand for it
            return readQuotes (quotes, codes, *timeOrNow, withRanges);
        const ShareDays pastShares (shares);             // `quotes` holds the present, and the past needs objects of its own
        const BlockDays pastBlocks (directory, model, pastShares);
        const Quotes pastQuotes (directory, model, pastShares, pastBlocks);
        return readQuotes (pastQuotes, codes, *timeOrNow, withRanges);
    }

    // Whether reading a list takes long. That is so for the first long one of each day: the others use what it has found.
    bool takesLong (size_t length, int day) { return length >= 1000 && dayOfLatestLongList.exchange (day) != day; }

    bool wasListedOn (int day, const Share& share) const { return findDay (model, share, day).day >= 0; }
    bool isDayOver (const Share& share, const Present& moment) const { return moment.progress == wholeDay || model.isFromFile (share); }

    // Calls `read` for each share that was traded on the day of a time, and lists the results. Those of all other codes are empty.
    template <typename Value, typename Read> std::vector<Value> readShares (std::span<const std::string> codes, int64_t time, const Read& read) const
    {
        std::vector<Value> list (codes.size());
        const auto moment = momentAt (time);
        if (! moment || moment->progress.minute == 0)    // trade hasn't begun
            return list;
        parallelFor (codes.size(), [&] (size_t i)
        {
            const auto* share = directory.findShare (codes[i]);
            const auto day = share != nullptr ? findDay (model, *share, moment->day) : DayBar();
            if (day.traded)
                list[i] = read (*share, day, *moment);
        });
        return list;
    }

    // When a security's quote may have changed last today: in which minute, and after how many of its three-second slots. Minute 0 is the auction.
    Progress latestChange (const std::string& code, const Present& present) const
    {
        if (present.isBeforeAuction())
            return { .minute = 0, .threeSecondSlots = 0 };               // nothing has changed today
        if (present.progress.minute == 0)
            return { .minute = 0, .threeSecondSlots = 1 };               // the quote changed when the auction began, and stays until it ends
        const auto* share = directory.findShare (code);
        if (share != nullptr && shares.facts (*share, present.day).isAtRest())
            return { .minute = 1, .threeSecondSlots = 0 };               // without trade today, it keeps its quote from the opening on
        auto latest = present.progress;
        if (share != nullptr && share->isTradedAfterHours())
            latest.minute += present.afterHoursMinutes;  // `progress` ends at the close, but this share is still traded
        return latest;
    }

    // What was traded of an index or a sector on one of the latest two days is the sum of its shares, unless its prices come from a file.
    bool isSumOfShares (int group, int day, int today) const { return group >= 0 && day >= today - 1 && ! blocks.isFromFile (group); }

    std::vector<double> sumOfShares (int group, int day, const Present& present) const
    {
        const auto amounts = blocks.amounts (group, day, day == present.day ? present.progress : wholeDay);
        return { amounts.begin(), amounts.end() };
    }

    void addEvents (const Share& share, int64_t firstMidnight, int64_t lastMidnight, int today, std::vector<CompanyEvent>& list) const;

    template <typename Fact> bool isTrueOf (const std::string& code, Fact fact) const    // false: the code is no share
    {
        const auto* share = directory.findShare (code);
        return share != nullptr && std::invoke (fact, share);
    }

    const v1::stBlock* block (int number) const { return number < 0 ? nullptr : &directory.block (number); }
    std::vector<const v1::stBlock*> blocksOf (const std::vector<int>& numbers) const
    {
        std::vector<const v1::stBlock*> list;
        for (const int number : numbers)
            list.push_back (&directory.block (number));
        return list;
    }

    Clock        clock;
    Directory    directory;
    FixedHistory files;
    DailyModel   model;
    Company      companyReports { model };
    ShareDays    shares { directory, model, companyReports };
    BlockDays    blocks { directory, model, shares };
    Quotes       quotes { directory, model, shares, blocks };
    std::atomic<int> dayOfLatestLongList { -1 };         // each day, the first long list takes much longer than the others
    Charts       charts { directory, model, shares, blocks, quotes };
    Signals      signals { directory, model, shares };
    Buyers       buyers { directory, model, shares, blocks };
    ShareFigures figures { directory, model, companyReports, buyers, clock };
    PeriodFlows  periodFlows { directory, model, shares, clock };
};

Exchange::Exchange (const Settings& settings) : inside (std::make_unique<Inside> (settings)) {}
Exchange::~Exchange() = default;

int64_t Exchange::now() const { return inside->clock.now(); }
void    Exchange::moveClock (int64_t time, std::optional<double> speed) { inside->clock.move (time, speed); }
int64_t Exchange::currentDay() const { return inside->clock.present().midnight; }

// The day that the quotes of a security speak of. If a file gives its prices, this is the latest day in the file up to today; otherwise it is today.
int64_t Exchange::currentDay (const std::string& code) const
{
    const auto today = currentDay();
    if (const auto* daysInFile = inside->files.fixedBarsOf (code))
        for (const auto& day : *daysInFile | std::views::reverse)
            if (day.time <= today)
                return day.time;
    return today;
}

// Sets the clock to half a minute before the first auction of the next trading day.
void Exchange::moveClockToNextDay()
{
    const auto nextDay = inside->clock.present().day + 1;
    if (nextDay < std::ssize (allTradingDays()))
        moveClock (midnightOf (nextDay) + clock_times::auctionStart - 30);
}

// All trading days from ten years ago to the end of this year.
std::vector<int64_t> Exchange::tradingDays() const
{
    const auto& days = allTradingDays();
    const auto tenYearsAgo = monthsBefore (currentDay(), 120), nextYear = timeOfDate (yearOf (now()) + 1, 1, 1);
    return { std::ranges::lower_bound (days, tenYearsAgo), std::ranges::lower_bound (days, nextYear) };
}

// Whether shares can be traded at a time. The auctions before the opening and at the close count.
bool Exchange::isTrading (int64_t time) const
{
    using namespace clock_times;
    const auto midnight = beijingMidnight (time), secondOfDay = time - midnight;
    const bool isMorning = secondOfDay >= auctionStart && secondOfDay < morningEnd;
    const bool isAfternoon = secondOfDay >= afternoonStart && secondOfDay < close;
    return isTradingDay (midnight) && (isMorning || isAfternoon);
}

const std::vector<v1::ObjInfo>& Exchange::securities() const { return inside->directory.securities(); }
const v1::ObjInfo* Exchange::find (std::string_view code) const { return inside->directory.find (code); }
bool Exchange::showsRareEvent (const std::string& code) const { return inside->isTrueOf (code, &Share::hasStagedDays); }
bool Exchange::hasResearch (const std::string& code) const { return inside->isTrueOf (code, &Share::hasResearch); }
bool Exchange::isReal (const std::string& code) const { return inside->isTrueOf (code, &Share::isReal); }
std::string_view   Exchange::initialsOf (const std::string& code) const { return inside->directory.initialsOf (code); }
const v1::stBlock* Exchange::findBlock (std::string_view idOrCode) const { return inside->block (inside->directory.findBlock (idOrCode)); }
const std::vector<std::string>& Exchange::codesOfSameKind (const std::string& code) const { return inside->directory.codesOfSameKind (code); }

std::vector<const v1::stBlock*> Exchange::sectorsOfType (v1::eBlockType type) const
{
    switch (type)
    {
        case v1::eBlockType::industry:     return inside->blocksOf (inside->directory.sectorsOfKind (blockKinds::industry));
        case v1::eBlockType::conceptBlock: return inside->blocksOf (inside->directory.sectorsOfKind (blockKinds::theme));
        case v1::eBlockType::region:       return inside->blocksOf (inside->directory.sectorsOfKind (blockKinds::region));
    }
    return {};
}

std::vector<const v1::stBlock*> Exchange::sectorsOf (const std::string& code) const
{
    const auto* share = inside->directory.findShare (code);
    return share == nullptr ? std::vector<const v1::stBlock*>() : inside->blocksOf (inside->directory.sectorsOfShare (share->number));
}

// The industry, the region or the first theme that a share belongs to; null: it has none.
const v1::stBlock* Exchange::sectorOf (const std::string& code, int kind) const
{
    const auto sectors = sectorsOf (code);
    const auto found = std::ranges::find (sectors, kind, &v1::stBlock::kind);
    return found != sectors.end() ? *found : nullptr;
}

Snapshot Exchange::snapshot (const std::string& code) const
{
    const auto* info = find (code);
    return info == nullptr ? Snapshot() : inside->quotes.snapshot (*info, inside->clock.present());
}

// One figure of each security in a list, such as its price.
std::vector<double> Exchange::fieldValues (std::span<const std::string> codes, int fieldId) const
{
    const auto present = inside->clock.present();
    std::vector<double> values (codes.size(), dvex::unknown);
    const auto findValue = [&] (size_t i)
    {
        if (const auto* info = find (codes[i]))
            values[i] = inside->quotes.value (*info, present, fieldId);
    };
    if (inside->takesLong (codes.size(), present.day))
        parallelFor (codes.size(), findValue);
    else
        for (size_t i = 0; i < codes.size(); ++i)
            findValue (i);
    return values;
}

// A number that grows whenever something about a security may have changed. It joins the time of the latest change and a count of manual trades.
uint64_t Exchange::changeCount (const std::string& code) const
{
    if (find (code) == nullptr)
        return 0;
    constexpr int mostMinutesPerDay = 300, mostSlotsPerMinute = 32, mostManualTrades = 0x10000;      // room for each part of the number
    const auto present = inside->clock.present();
    const auto latestChange = inside->latestChange (code, present);
    const int minutes = present.day * mostMinutesPerDay + latestChange.minute;
    const int slots = minutes * mostSlotsPerMinute + latestChange.threeSecondSlots;
    return static_cast<uint64_t> (slots) * mostManualTrades + inside->shares.manualTradeCount();
}

std::vector<v1::Tick> Exchange::ticks (const std::string& code, int64_t after) const
{
    const auto* info = find (code);
    return info == nullptr ? std::vector<v1::Tick>() : inside->quotes.ticks (*info, inside->clock.present(), after);
}

std::vector<v1::stPriVol> Exchange::priceVolumes (const std::string& code) const
{
    return inside->quotes.priceVolumes (code, inside->clock.present());
}

// The latest bars of a chart that end before a time, at most `count` of them. `hasEarlier` tells whether the chart has earlier ones.
// If an index or a sector is shown by day, only its latest `barsWithHighAndLow` bars have exact highest and lowest prices: finding these takes long.
std::vector<v1::HisQuote> Exchange::bars (const std::string& code, int period, size_t count, int64_t before,
    Adjustment adjustment, bool* hasEarlier, size_t barsWithHighAndLow) const
{
    std::vector<v1::HisQuote> bars;
    if (const auto* info = find (code))
        bars = inside->charts.barsAndSomeEarlier (*info, inside->clock.present(), { period, count, before, adjustment, barsWithHighAndLow });
    const bool areEarlierIncluded = bars.size() > count;
    if (areEarlierIncluded)
        bars.erase (bars.begin(), bars.end() - static_cast<std::ptrdiff_t> (count));
    if (hasEarlier != nullptr)
        *hasEarlier = areEarlierIncluded;
    return bars;
}

std::vector<v1::HisQuote> Exchange::dayBars (const std::string& code, size_t count, int64_t before, Adjustment adjustment) const
{
    constexpr size_t barsWithHighAndLow = 0;
    return bars (code, dayPeriod, count, before, adjustment, nullptr, barsWithHighAndLow);
}

// The minutes of a day, which is today if `day` is 0. Days without trade, such as Sundays, have none.
MinuteDay Exchange::minutes (const std::string& code, int64_t day) const
{
    const auto* info = find (code);
    const auto present = inside->clock.present();
    const auto midnight = day == 0 ? present.midnight : beijingMidnight (day);
    if (info == nullptr || ! isTradingDay (midnight))
        return {};
    return inside->charts.minutes (*info, present, tradingDayNumber (midnight));
}

// For how many yuan a share, an index or a sector was traded in each minute of a day.
std::vector<double> Exchange::amounts (const std::string& code, int64_t midnight) const
{
    if (find (code) == nullptr)
        return {};
    const auto present = inside->clock.present();
    const int day = tradingDayNumber (midnight), indexOrSector = inside->directory.findBlock (code);         // -1: a share
    // On the latest two days, an index or a sector was traded for as much as its shares together. Its older minutes are invented.
    if (inside->isSumOfShares (indexOrSector, day, present.day))
        return inside->sumOfShares (indexOrSector, day, present);
    std::vector<double> amounts;
    for (const auto& minute : minutes (code, midnight).minutes)
        amounts.push_back (minute.amount);
    return amounts;
}

// The days whose minutes can be shown, newest first.
std::vector<int64_t> Exchange::minuteDays (const std::string& code) const
{
    std::vector<int64_t> days;
    if (const auto* info = find (code))
        for (const int day : inside->charts.minuteDays (*info, inside->clock.present()))
            days.push_back (midnightOf (day));
    return days;
}

// The quotes at the end of a day, or as they are now if the day isn't over. They are empty for days to come, and for shares that weren't traded.
std::vector<v1::Dyna> Exchange::quotesOn (std::span<const std::string> codes, int64_t day) const
{
    constexpr bool withRanges = true;
    return inside->quotesAt (codes, day + clock_times::afterHoursEnd, withRanges);
}

std::vector<v1::Dyna> Exchange::quotesAt (std::span<const std::string> codes, int64_t time) const
{
    constexpr bool withRanges = false;
    return inside->quotesAt (codes, time, withRanges);
}

// The price of each share at a time, with other prices of that day, in yuan. A `DayBar` counts prices in small steps, and knows how large these are.
std::vector<SharePrices> Exchange::pricesAt (std::span<const std::string> codes, int64_t time) const
{
    return inside->readShares<SharePrices> (codes, time, [&] (const Share& share, const DayBar& day, const Present& moment) -> SharePrices
    {
        const int latestFullMinute = moment.progress.minute - 1;         // `progress.minute` is still running
        const int price = inside->isDayOver (share, moment) ? day.close : inside->shares.findPrice (share, day, latestFullMinute);
        return { .price = inYuan (price, day), .open = inYuan (day.open, day), .previousClose = inYuan (day.previousClose, day),
                 .limitUp = upperLimitInYuan (day), .limitDown = lowerLimitInYuan (day) };
    });
}

// What was traded of each share on a day until a time, in yuan.
std::vector<double> Exchange::amountsUntil (std::span<const std::string> codes, int64_t time) const
{
    return inside->readShares<double> (codes, time, [&] (const Share& share, const DayBar& bar, const Present& moment)
    {
        if (inside->isDayOver (share, moment))
            return bar.units.amountToYuan (bar.amount);
        const auto minutes = inside->shares.minutesOfDay (share, bar);
        int64_t amount = 0;
        for (int minute = 0; minute < moment.progress.minute; ++minute)
            amount += (*minutes)[minute].amount;
        return bar.units.amountToYuan (amount);
    });
}

std::shared_ptr<v1::Financial> Exchange::financial (const std::string& code) const { return inside->figures.financial (code, now()); }

static bool publishesReports (const Share& share) { return share.scenario != Scenario::newcomer; }

// The latest annual reports of a company, newest first. Last year's comes out in spring.
std::vector<AnnualReport> Exchange::annualReports (const std::string& code, int count) const
{
    std::vector<AnnualReport> reports;
    const auto* share = inside->directory.findShare (code);
    if (share == nullptr || ! publishesReports (*share))
        return reports;
    constexpr int fourthQuarter = 4;                     // its report is the annual one
    const auto publishedOn = [&] (int year) { return inside->companyReports.publishedOn (*share, year, fourthQuarter); };
    const int lastYear = yearOf (now()) - 1, newestYear = publishedOn (lastYear) <= now() ? lastYear : lastYear - 1;
    for (int year = newestYear; year > newestYear - count; --year)
    {
        const auto report = inside->companyReports.latestReport (*share, publishedOn (year));
        reports.push_back ({ year, report.incomeYearToDate, report.profitYearToDate, report.equity });
    }
    return reports;
}

std::vector<Dividend> Exchange::dividends (const std::string& code, size_t count) const
{
    std::vector<Dividend> list;
    const auto* share = inside->directory.findShare (code);
    if (share == nullptr)
        return list;
    constexpr int daysOfTenYears = 2500;
    const int today = tradingDayNumber (now());
    const auto events = inside->model.exRights (*share, std::max (1, today - daysOfTenYears), today);
    for (auto event = events.rbegin(); event != events.rend() && list.size() < count; ++event)
        if (const auto dividend = inside->dividendOf (*share, *event); dividend.pays())
            list.push_back (dividend);
    return list;
}

// The cash of a share's latest dividend before a time, or 0 if that was more than 14 months ago.
double Exchange::latestDividend (const std::string& code, int64_t time) const
{
    const auto fourteenMonthsAgo = time - 427 * secondsPerDay;
    for (const auto& dividend : dividends (code, 8))     // newest first; some may be later than `time`
        if (dividend.day <= time && dividend.day > fourteenMonthsAgo)
            return dividend.cash / (1 + dividend.newSharesPerTen / 10.0);        // per share, counting the new shares that the dividend also gave
    return 0;
}

static bool isTradedOn (int day, const DailyModel& model, const Share& share) { return model.latestTradingDay (share, day) == day; }

// For how many trading days a share is suspended around a day on which it isn't traded.
static int lengthOfSuspension (const DailyModel& model, const Share& share, int day)
{
    const int lastDayBefore = model.latestTradingDay (share, day);
    int firstDayAfter = day + 1;
    while (! isTradedOn (firstDayAfter, model, share))
        ++firstDayAfter;
    return firstDayAfter - lastDayBefore - 1;
}

// Adds the days on which trade in a share was suspended or taken up again.
static void addSuspensions (std::vector<CompanyEvent>& list, const DailyModel& model, const Share& share, int first, int last)
{
    bool wasTraded = isTradedOn (first - 1, model, share);
    for (int day = first; day <= last; ++day)
    {
        const bool isTraded = isTradedOn (day, model, share);
        if (wasTraded && ! isTraded)
            list.push_back ({ .kind = CompanyEvent::Kind::suspension, .code = share.info->code, .day = midnightOf (day),
                              .daysSuspended = lengthOfSuspension (model, share, day) });
        if (isTraded && ! wasTraded)
            list.push_back ({ .kind = CompanyEvent::Kind::resumption, .code = share.info->code, .day = midnightOf (day),
                              .daysSuspended = lengthOfSuspension (model, share, day - 1) });
        wasTraded = isTraded;
    }
}

// Adds the reports that a company publishes from one day to another. Companies also publish on days without trade.
static void addReports (std::vector<CompanyEvent>& list, const Company& company, const Share& share, int64_t firstMidnight, int64_t lastMidnight)
{
    const int firstYear = yearOf (firstMidnight) - 1;    // its annual report comes out in the year after
    for (int year = firstYear; year <= yearOf (lastMidnight); ++year)
        for (int quarter = 1; quarter <= 4; ++quarter)
        {
            const auto day = beijingMidnight (company.publishedOn (share, year, quarter));
            if (day >= firstMidnight && day <= lastMidnight)
                list.push_back ({ .kind = CompanyEvent::Kind::report, .code = share.info->code, .day = day, .year = year, .quarter = quarter });
        }
}

// Adds what happens to a company from one day to another: dividends until ten days from now, its listing, suspensions until today, and reports.
void Exchange::Inside::addEvents (const Share& share, int64_t firstMidnight, int64_t lastMidnight, int today, std::vector<CompanyEvent>& list) const
{
    const int oldestDayWithEvents = 1, firstDay = std::max (oldestDayWithEvents, firstTradingDayFrom (firstMidnight));
    const int lastDay = tradingDayNumber (lastMidnight), lastDividendDay = std::min (lastDay, today + 10);
    for (const auto& event : model.exRights (share, firstDay, lastDividendDay))
        if (const auto dividend = dividendOf (share, event); dividend.pays())
            list.push_back ({ .kind = CompanyEvent::Kind::exRights, .code = share.info->code, .day = dividend.day, .dividend = dividend });
    const int listedDay = model.listedDay (share);
    if (listedDay >= firstDay && listedDay <= lastDay)
        list.push_back ({ .kind = CompanyEvent::Kind::listing, .code = share.info->code, .day = midnightOf (listedDay) });
    if (! model.isFromFile (share))                      // a file doesn't tell of suspensions
        addSuspensions (list, model, share, std::max (firstDay, listedDay + 1), std::min (lastDay, today));
    if (publishesReports (share))
        addReports (list, companyReports, share, firstMidnight, lastMidnight);
}

// What happens to all companies, or to one of them, from one day to another, ordered by kind.
std::vector<CompanyEvent> Exchange::events (int64_t firstMidnight, int64_t lastMidnight, std::string_view code) const
{
    const int today = tradingDayNumber (now());          // decides which events are known already
    std::vector<CompanyEvent> list;
    if (code.empty())
        for (const auto& share : inside->directory.shares())
            inside->addEvents (share, firstMidnight, lastMidnight, today, list);
    else if (const auto* share = inside->directory.findShare (code))
        inside->addEvents (*share, firstMidnight, lastMidnight, today, list);
    std::ranges::stable_sort (list, {}, &CompanyEvent::kind);
    return list;
}

double Exchange::circulatingSharesOn (const std::string& code, int64_t time) const
{
    const auto* share = inside->directory.findShare (code);
    return share == nullptr ? 0 : inside->model.circulatingShares (*share, std::max (0, tradingDayNumber (time)));
}

bool Exchange::wasListed (const std::string& code, int64_t time) const
{
    const auto* share = inside->directory.findShare (code);
    return share == nullptr || tradingDayNumber (time) >= inside->model.listedDay (*share);
}

const Signals& Exchange::signals() const { return inside->signals; }
const Buyers&  Exchange::buyers() const { return inside->buyers; }
const ShareFigures& Exchange::figures() const { return inside->figures; }
const PeriodFlows& Exchange::periodFlows() const { return inside->periodFlows; }

// Makes a trade that somebody enters by hand. Returns false if it isn't possible now or at this price.
bool Exchange::trade (const std::string& code, double price, int64_t volume)
{
    const auto* share = inside->directory.findShare (code);
    const auto present = inside->clock.present();
    const auto secondOfDay = present.time - present.midnight;
    const bool isAuction = secondOfDay < clock_times::open || secondOfDay >= clock_times::closingAuctionStart;
    const bool canTradeNow = isTrading (present.time) && ! isAuction;
    return share != nullptr && canTradeNow && inside->shares.trade (*share, present.day, present.progress, price, volume);
}

} // namespace market
