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
    // Starts the simulated exchange. Its prices are made up from a number, the `seed`, but `files` may replace some:
    // a file holds all days of a share, an index or a sector, or the minutes of a share on a single day.
    explicit Inside (const Settings& settings)
        : clock (settings.start, settings.speed), files (settings.folder + "/bars", settings.log), model (files, settings.seed, clock.present().day)
    {
        // `model` looks up whole days in `files` itself. Here, only files with an unknown code are reported.
        for (const auto& code : files.allDays() | std::views::keys)
            if (directory.find (code) == nullptr)
                settings.log (code + ": no such security, file skipped");

        // Minutes must be handed to `model`.
        for (const auto& file : files.minuteFiles())
            storeMinutes (file, settings);
    }

    // Makes the day of a share from a file, which holds the price and the volume of each minute.
    StoredDay dayFromFile (const FixedHistory::MinuteFile& file, const Share& share) const
    {
        // The file lacks some values, such as the last price of the day before. These are taken from the day that it replaces.
        auto bar = findDay (model, share, tradingDayNumber (file.day));
        const auto seedOfTrades = share.key;
        const auto minutes = std::make_shared<const DayPath> (DayPath::fromFileAndUpdateBar (file.minutes, bar, seedOfTrades));
        return { .bar = bar, .flows = model.flowsOf (share, bar), .minutes = minutes };
    }

    // Replaces a day of a share by the one whose minutes are in a file.
    void storeMinutes (const FixedHistory::MinuteFile& file, const Settings& settings)
    {
        const auto* share = directory.findShare (file.code);
        if (share == nullptr || ! isTradingDay (file.day) || ! wasListedOn (tradingDayNumber (file.day), *share))
            return settings.log (file.code + ": no minutes can be given for " + dateText (file.day) + ", file skipped");
        model.storeDay (*share, dayFromFile (file, *share));
    }

    // Finds what a company gives its shareholders: new shares, and money in yuan for each share. `exRights` only says
    // which part of the share's price is paid: at a price of 10 yuan, 2 percent are 0.2 yuan.
    Dividend dividendOf (const Share& share, const ExRights& exRights) const
    {
        // Whoever buys the share on `exRights.day` or later gets nothing. The last price before that day counts.
        const auto dayBefore = findDay (model, share, exRights.day - 1);

        // Like all prices, the money is a whole number of small steps, mostly of 0.01 yuan.
        const int cashInPriceSteps = exRights.cash (dayBefore.lastPrice());
        return { .day = midnightOf (exRights.day), .cash = dayBefore.units.priceToYuan (cashInPriceSteps),
                 .newSharesPerTen = exRights.newSharesPerTen };
    }

    // Reads the quotes of shares, indices and sectors at a moment: their prices, volumes and the like.
    // `withRanges` also finds the highest, lowest and average points of indices and sectors, which takes long.
    std::vector<v1::Dyna> readQuotes (const Quotes& source, std::span<const std::string> codes, const Present& moment, bool withRanges) const
    {
        std::vector<v1::Dyna> list (codes.size());
        parallelFor (codes.size(), [&] (size_t i)
        {
            const auto* info = directory.find (codes[i]);
            auto quote = info != nullptr ? source.snapshot (*info, moment, withRanges).quote : v1::Dyna();

            // If prices come from a file that ended before this day, the quote is an old one. It is left empty.
            const bool isOfThisDay = quote.time >= moment.midnight;
            if (isOfThisDay)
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

    // Reads quotes of the past. `quotes` would forget today's figures for this, so new objects are used once.
    std::vector<v1::Dyna> readPastQuotes (std::span<const std::string> codes, const Present& moment, bool withRanges) const
    {
        const ShareDays pastShares (shares);
        const BlockDays pastBlocks (directory, model, pastShares);
        const Quotes pastQuotes (directory, model, pastShares, pastBlocks);
        return readQuotes (pastQuotes, codes, moment, withRanges);
    }

    // Reads the quotes of shares, indices and sectors at a time: their prices, volumes and the like. `withRanges` also
    // finds the highest, lowest and average points of indices and sectors, which takes long.
    std::vector<v1::Dyna> quotesAt (std::span<const std::string> codes, int64_t time, bool withRanges) const
    {
        // On a day without trade, and on one that hasn't begun yet, all quotes are empty.
        const auto moment = momentAt (time);
        if (! moment)
            return std::vector<v1::Dyna> (codes.size());

        // `moment` is never later than now. So if `time` is later than `moment`, it is still to come today, and the
        // present quotes are read.
        const bool isStillToCome = time > moment->time;
        return isStillToCome ? readQuotes (quotes, codes, *moment, withRanges) : readPastQuotes (codes, *moment, withRanges);
    }

    // Whether reading a list takes long. That is so for the first long one of each day: the others use what it has found.
    bool takesLong (size_t length, int day) { return length >= 1000 && dayOfLatestLongList.exchange (day) != day; }

    bool wasListedOn (int day, const Share& share) const { return findDay (model, share, day).day >= 0; }
    bool isDayOver (const Share& share, const Present& moment) const { return moment.progress == wholeDay || model.isFromFile (share); }

    // Calls `read` for each of many shares, and lists what it returns, such as the share's price at `time`.
    // The value stays empty if a code isn't that of a share, or if the share hadn't been traded on that day by then.
    template <typename Value, typename Read> std::vector<Value> readShares (std::span<const std::string> codes, int64_t time, const Read& read) const
    {
        std::vector<Value> list (codes.size());

        // There is no moment if the exchange is closed on the day of `time`, or if this day hasn't begun yet. Minute 0
        // is the auction in the morning, which finds the first price: nothing is traded until the auction ends.
        const auto moment = momentAt (time);
        if (! moment || moment->progress.minute == 0)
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

    // How far a day has come at some times of the morning. The auction finds the first price of the day.
    static constexpr Progress startOfDay { .minute = 0, .threeSecondSlots = 0 };
    static constexpr Progress firstSecondsOfAuction { .minute = 0, .threeSecondSlots = 1 };
    static constexpr Progress endOfAuction { .minute = 1, .threeSecondSlots = 0 };

    // How far the day has come for shares that are still traded after the close.
    static Progress progressWithAfterHours (const Present& present)
    {
        return { .minute = present.progress.minute + present.afterHoursMinutes, .threeSecondSlots = present.progress.threeSecondSlots };
    }

    // Tells when the quote of a share, an index or a sector may have changed last today.
    Progress latestChange (const std::string& code, const Present& present) const
    {
        if (present.isBeforeAuction())
            return startOfDay;

        // During the auction, quotes only change once: when it begins.
        const bool isAuctionRunning = present.progress.minute == 0;
        if (isAuctionRunning)
            return firstSecondsOfAuction;

        const auto* share = directory.findShare (code);
        if (share == nullptr)
            return present.progress;

        // A share is at rest if it isn't traded today, or if its prices come from a file, which only has days that are
        // over. The quote of a share at rest doesn't change after the auction.
        if (shares.facts (*share, present.day).isAtRest())
            return endOfAuction;
        return share->isTradedAfterHours() ? progressWithAfterHours (present) : present.progress;
    }

    // What was traded of an index or a sector on one of the latest two days is the sum of its shares, unless its prices come from a file.
    bool isSumOfShares (int group, int day, int today) const { return group >= 0 && day >= today - 1 && ! blocks.isFromFile (group); }

    std::vector<double> sumOfShares (int group, int day, const Present& present) const
    {
        const auto amounts = blocks.amounts (group, day, day == present.day ? present.progress : wholeDay);
        return { amounts.begin(), amounts.end() };
    }

    void addDividends (const Share& share, int firstDay, int lastDay, std::vector<CompanyEvent>& list) const;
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

// A number that grows whenever the quote of a share, an index or a sector may have changed. As long as it stays the
// same, nobody needs to read the quote again.
uint64_t Exchange::changeCount (const std::string& code) const
{
    if (find (code) == nullptr)
        return 0;

    // The latest change is given by a minute of the day, and by how many of its slots of three seconds are over.
    const auto present = inside->clock.present();
    const auto latestChange = inside->latestChange (code, present);

    // Joins the day and the minute to one number: day 7 and minute 25 make 7 * 300 + 25. A day has fewer than 300 minutes.
    constexpr int roomForMinutes = 300;
    const int dayAndMinute = present.day * roomForMinutes + latestChange.minute;

    // Joins the slot to this number in the same way.
    constexpr int roomForSlots = 32;
    const int dayMinuteAndSlot = dayAndMinute * roomForSlots + latestChange.threeSecondSlots;

    // Users can enter trades by hand, which change prices at any time. So the count of these trades is joined, too.
    constexpr int roomForManualTrades = 0x10000;
    return static_cast<uint64_t> (dayMinuteAndSlot) * roomForManualTrades + inside->shares.manualTradeCount();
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

// The latest bars of a chart that end before a time, at most `count` of them. `hasEarlier` tells whether the chart has
// earlier ones. If an index or a sector is shown by day, exact highest and lowest points take long to find. If
// `barsWithHighAndLow` is 5, today's bar and the 5 bars before today have exact ones. If it is 0, no bar has them, not
// even today's.
std::vector<v1::HisQuote> Exchange::bars (const std::string& code, int period, size_t count, int64_t before,
    Adjustment adjustment, bool* hasEarlier, size_t barsWithHighAndLow) const
{
    std::vector<v1::HisQuote> bars;
    if (const auto* info = find (code))
        bars = inside->charts.barsAndSomeEarlier (*info, inside->clock.present(), { period, count, before, adjustment, barsWithHighAndLow });

    // If the chart goes further back, the list has more than `count` bars. The oldest ones are removed.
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

// For how many yuan a share was traded in each minute of a day. An index or a sector stands for many shares, and has
// their amounts together.
std::vector<double> Exchange::amounts (const std::string& code, int64_t midnight) const
{
    if (find (code) == nullptr)
        return {};
    const auto present = inside->clock.present();
    const int day = tradingDayNumber (midnight);

    // Today and on the day before, the amounts of an index or a sector are added up from its shares.
    // For the code of a share, `indexOrSector` is -1.
    const int indexOrSector = inside->directory.findBlock (code);
    if (inside->isSumOfShares (indexOrSector, day, present.day))
        return inside->sumOfShares (indexOrSector, day, present);

    // The amounts of a share, and those of an index or a sector on older days, are in the minutes of the chart.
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

// Finds the price of each share at a time, and prices to compare it with, all in yuan: the first one of that day, the
// last one of the day before, and the highest and the lowest that the exchange allowed.
std::vector<SharePrices> Exchange::pricesAt (std::span<const std::string> codes, int64_t time) const
{
    return inside->readShares<SharePrices> (codes, time, [&] (const Share& share, const DayBar& day, const Present& moment) -> SharePrices
    {
        // `progress.minute` is still running, so the price is the last one of the minute before.
        const int latestFullMinute = moment.progress.minute - 1;

        // When the day is over, its last price counts. Some shares have their prices from a file with whole days only:
        // for these shares, isDayOver() is always true.
        const int price = inside->isDayOver (share, moment) ? day.close : inside->shares.findPrice (share, day, latestFullMinute);

        // The prices so far count small steps, mostly of 0.01 yuan. `day` knows how large these are.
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

// Lists the latest annual reports of a company, newest first: its income, its profit, and its equity, which is what it
// owns, less its debts.
std::vector<AnnualReport> Exchange::annualReports (const std::string& code, int count) const
{
    std::vector<AnnualReport> reports;
    const auto* share = inside->directory.findShare (code);
    if (share == nullptr || ! publishesReports (*share))
        return reports;

    // Companies report on each quarter of a year. The report on the fourth one is the annual report.
    constexpr int fourthQuarter = 4;
    const auto publishedOn = [&] (int year) { return inside->companyReports.publishedOn (*share, year, fourthQuarter); };

    // The report on last year comes out in spring. Until then, the one on the year before is the newest.
    const int lastYear = yearOf (now()) - 1;
    const int newestYear = publishedOn (lastYear) <= now() ? lastYear : lastYear - 1;
    for (int year = newestYear; year > newestYear - count; --year)
    {
        // On the day on which an annual report comes out, it is the latest report of all.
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

// Finds how much money a share's latest dividend before a time brought, in yuan for each share. A dividend is the part
// of its profit that a company pays to its shareholders. The result is 0 if there was none for 14 months.
double Exchange::latestDividend (const std::string& code, int64_t time) const
{
    // Companies pay about once a year, but the day may be up to two months later than in the year before.
    const auto fourteenMonthsAgo = time - 427 * secondsPerDay;

    // Look through the latest eight dividends, newest first. Some may be later than `time`.
    for (const auto& dividend : dividends (code, 8))
        if (dividend.day <= time && dividend.day > fourteenMonthsAgo)
        {
            // If the dividend also brought new shares, its money is divided among old and new ones.
            const double sharesForEachOldOne = 1 + dividend.newSharesPerTen / 10.0;
            return dividend.cash / sharesForEachOldOne;
        }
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
static void addSuspensions (std::vector<CompanyEvent>& list, const DailyModel& model, const Share& share, int firstDay, int lastDay)
{
    // Shares whose prices come from a file are never suspended.
    if (model.isFromFile (share))
        return;

    // Each day is compared with the one before, so the first day at the exchange is left out.
    const int firstPossibleDay = std::max (firstDay, model.listedDay (share) + 1);
    bool wasTraded = isTradedOn (firstPossibleDay - 1, model, share);
    for (int day = firstPossibleDay; day <= lastDay; ++day)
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

// Adds the reports that a company publishes from one day to another, also on days when the exchange is closed.
// There is a report on each quarter of a year.
static void addReports (std::vector<CompanyEvent>& list, const Company& companies, const Share& share, int64_t firstMidnight, int64_t lastMidnight)
{
    // The report on the fourth quarter only comes out in the next year, so the year before may matter, too.
    const int firstYear = yearOf (firstMidnight) - 1;
    for (int year = firstYear; year <= yearOf (lastMidnight); ++year)
        for (int quarter = 1; quarter <= 4; ++quarter)
        {
            const auto day = beijingMidnight (companies.publishedOn (share, year, quarter));
            if (day >= firstMidnight && day <= lastMidnight)
                list.push_back ({ .kind = CompanyEvent::Kind::report, .code = share.info->code, .day = day, .year = year, .quarter = quarter });
        }
}

// Adds the dividends of a share, with the first day on which buyers of the share don't get them any more.
void Exchange::Inside::addDividends (const Share& share, int firstDay, int lastDay, std::vector<CompanyEvent>& list) const
{
    for (const auto& exRights : model.exRights (share, firstDay, lastDay))
    {
        // Dividends that are rounded to nothing are left out.
        const auto dividend = dividendOf (share, exRights);
        if (dividend.pays())
            list.push_back ({ .kind = CompanyEvent::Kind::exRights, .code = share.info->code, .day = dividend.day, .dividend = dividend });
    }
}

// Adds the first day on which a share is traded at the exchange, if it is one of the given days.
static void addListing (std::vector<CompanyEvent>& list, const DailyModel& model, const Share& share, int firstDay, int lastDay)
{
    const int listedDay = model.listedDay (share);
    if (listedDay >= firstDay && listedDay <= lastDay)
        list.push_back ({ .kind = CompanyEvent::Kind::listing, .code = share.info->code, .day = midnightOf (listedDay) });
}

// Adds what happens to a company from one day to another, for the program's calendar and its news.
void Exchange::Inside::addEvents (const Share& share, int64_t firstMidnight, int64_t lastMidnight, int today, std::vector<CompanyEvent>& list) const
{
    // The simulation begins with day 0, on which all older shares seem to be new. So this day is left out.
    const int firstDay = std::max (1, firstTradingDayFrom (firstMidnight)), lastDay = tradingDayNumber (lastMidnight);

    // Dividends are known ten trading days ahead, but suspensions aren't.
    addDividends (share, firstDay, std::min (lastDay, today + 10), list);
    addListing (list, model, share, firstDay, lastDay);
    addSuspensions (list, model, share, firstDay, std::min (lastDay, today));

    // Reports are also published on days when the exchange is closed. Such days have no number, only a date.
    if (publishesReports (share))
        addReports (list, companyReports, share, firstMidnight, lastMidnight);
}

// Lists what happens to companies from one day to another, such as dividends. An empty `code` stands for all companies.
std::vector<CompanyEvent> Exchange::events (int64_t firstMidnight, int64_t lastMidnight, std::string_view code) const
{
    // Here, today begins at midnight, not at 9:00 as for quotes: suspensions, for example, are known before trade.
    const int today = tradingDayNumber (now());
    std::vector<CompanyEvent> list;
    if (code.empty())
        for (const auto& share : inside->directory.shares())
            inside->addEvents (share, firstMidnight, lastMidnight, today, list);
    else if (const auto* share = inside->directory.findShare (code))
        inside->addEvents (*share, firstMidnight, lastMidnight, today, list);

    // Put events of the same kind together. Among them, the order stays as it is.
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
