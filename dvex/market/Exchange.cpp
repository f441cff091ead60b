#include "Exchange.h"

#include <algorithm>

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
    explicit Inside (const Settings& settings)
        : clock (settings.start, settings.speed), files (settings.folder + "/bars", settings.log),
            model (files, settings.seed, clock.present().day)
    {
        for (const auto& [code, bars] : files.allDays())
            if (directory.find (code) == nullptr)
                settings.log (code + ": no such security, file skipped");
        for (const auto& file : files.minuteFiles())
            takeMinutesFromFile (file, settings);
    }

    // A day whose minutes are given in a file. Its bar is what they add up to.
    void takeMinutesFromFile (const FixedHistory::MinuteFile& file, const Settings& settings)
    {
        const auto* share = directory.findShare (file.code);
        const int day = tradingDayNumber (file.day);
        const auto bars = share == nullptr ? std::vector<DayBar>() : model.days (*share, day, day);
        if (bars.empty() || bars[0].day != day || ! isTradingDay (file.day))
        {
            settings.log (file.code + ": no minutes can be given for " + dateText (file.day) + ", file skipped");
            return;
        }
        GivenDay given;
        given.bar = bars[0];
        given.path = std::make_shared<const DayPath> (DayPath::fromFile (file.minutes, given.bar, share->key));
        given.flows = model.flowsOf (*share, given.bar);
        model.setGivenDay (*share, std::move (given));
    }

    // What a company paid for each share on an ex-rights day. It depends on the close of the day before.
    Dividend dividendOf (const Share& share, const ExRights& event) const
    {
        const auto dayBefore = model.days (share, event.day - 1, event.day - 1);
        const double cash = dayBefore.empty() ? 0 : dayBefore[0].scale.price (event.cash (dayBefore[0].lastPrice()));
        return { midnightOf (event.day), cash, event.newSharesPerTen };
    }

    // The quotes of shares, indices and sectors at a moment. Those not traded on its day keep an empty one.
    std::vector<v1::Dyna> readQuotes (const Quotes& source, std::span<const std::string> codes, const Present& then, bool withRanges) const
    {
        std::vector<v1::Dyna> list (codes.size());
        parallelFor (codes.size(), [&] (size_t i)
        {
            if (const auto* info = directory.find (codes[i]))
                if (auto quote = source.snapshot (*info, then, withRanges).quote; quote.time >= then.midnight)
                    list[i] = std::move (quote);
        });
        return list;
    }

    // The quotes at a time; one that is still to come today stands for now. `withRanges`: also the highest, lowest and average points of indices.
    std::vector<v1::Dyna> quotesAt (std::span<const std::string> codes, int64_t time, bool withRanges) const
    {
        const auto then = presentAt (std::min (clock.now(), time));
        if (then.midnight != beijingMidnight (time))
            return std::vector<v1::Dyna> (codes.size());
        const bool isStillToCome = then.time < time;
        if (isStillToCome)
            return readQuotes (quotes, codes, then, withRanges);
        // A second set of shares and sectors: the first one keeps what it has computed of the present moment.
        const ShareDays sharesThen (shares);
        const BlockDays blocksThen (directory, model, sharesThen);
        return readQuotes (Quotes (directory, model, sharesThen, blocksThen), codes, then, withRanges);
    }

    bool isOver (const Share& share, const Present& then) const { return then.progress == wholeDay || model.isFromFile (share); }

    // What `read` finds of each share at a time. Codes that are no shares, or weren't traded by then, get an empty value.
    template <typename Value, typename Read> std::vector<Value> readShares (std::span<const std::string> codes, int64_t time, const Read& read) const
    {
        std::vector<Value> list (codes.size());
        const auto then = presentAt (std::min (clock.now(), time));
        const bool hadTradeBegun = then.midnight == beijingMidnight (time) && then.progress.minute > 0;
        parallelFor (hadTradeBegun ? codes.size() : 0, [&] (size_t i)
        {
            if (const auto* share = directory.findShare (codes[i]))
                if (const auto bars = model.days (*share, then.day, then.day); ! bars.empty() && bars[0].traded)
                    list[i] = read (*share, bars[0], then);
        });
        return list;
    }

    void addEvents (const Share& share, int64_t firstDay, int64_t lastDay, int today, std::vector<CompanyEvent>& list) const;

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
    Company      company { model };
    ShareDays    shares { directory, model, company };
    BlockDays    blocks { directory, model, shares };
    Quotes       quotes { directory, model, shares, blocks };
    std::atomic<int> rankedDay { -1 };
    Charts       charts { directory, model, shares, blocks, quotes };
    Signals      signals { directory, model, shares };
    Buyers       buyers { directory, model, shares, blocks };
    ShareFigures figures { directory, model, company, buyers, clock };
    PeriodFlows  periodFlows { directory, model, shares, clock };
};

Exchange::Exchange (const Settings& settings) : inside (std::make_unique<Inside> (settings)) {}
Exchange::~Exchange() = default;

// --- clock and calendar

int64_t Exchange::now() const { return inside->clock.now(); }
void    Exchange::moveClock (int64_t time, std::optional<double> speed) { inside->clock.move (time, speed); }
int64_t Exchange::currentDay() const { return inside->clock.present().midnight; }

// The day that the quotes of a security speak of. If its days are from a file, it is the latest one in the file.
int64_t Exchange::currentDay (const std::string& code) const
{
    const auto today = currentDay();
    const auto* days = inside->files.fixedBarsOf (code);
    if (days == nullptr)
        return today;
    const auto firstLater = std::ranges::upper_bound (*days, today, {}, &FixedBar::time);
    return firstLater != days->begin() ? std::prev (firstLater)->time : today;
}

// Sets the clock to half a minute before the first auction of the next trading day.
void Exchange::moveClockToNextDay()
{
    const auto& days = allTradingDays();
    const auto next = static_cast<size_t> (inside->clock.present().day) + 1;
    if (next < days.size())
        moveClock (days[next] + clock_times::auctionStart - 30);
}

std::vector<int64_t> Exchange::tradingDays() const
{
    const auto& days = allTradingDays();
    return { std::lower_bound (days.begin(), days.end(), monthsBefore (currentDay(), 120)),
             std::lower_bound (days.begin(), days.end(), timeOfDate (yearOf (now()) + 1, 1, 1)) };
}

bool Exchange::isTrading (int64_t time) const
{
    const auto midnight = beijingMidnight (time), second = time - midnight;
    return isTradingDay (midnight)
        && ((second >= clock_times::auctionStart && second < clock_times::morningEnd)
            || (second >= clock_times::afternoonStart && second < clock_times::close));
}

// --- securities and blocks

const std::vector<v1::ObjInfo>& Exchange::securities() const { return inside->directory.securities(); }
const v1::ObjInfo* Exchange::find (std::string_view code) const { return inside->directory.find (code); }
bool Exchange::hasStagedDays (const std::string& code) const { return inside->isTrueOf (code, &Share::hasStagedDays); }
bool Exchange::hasResearch (const std::string& code) const { return inside->isTrueOf (code, &Share::hasResearch); }
bool Exchange::isReal (const std::string& code) const { return inside->isTrueOf (code, &Share::isReal); }
std::string_view   Exchange::initialsOf (const std::string& code) const { return inside->directory.initialsOf (code); }
const v1::stBlock* Exchange::findBlock (std::string_view idOrCode) const { return inside->block (inside->directory.findBlock (idOrCode)); }
const std::vector<std::string>& Exchange::codesOfSameKind (const std::string& code) const { return inside->directory.codesOfSameKind (code); }

std::vector<const v1::stBlock*> Exchange::blocksOfType (v1::eBlockType type) const
{
    switch (type)
    {
        case v1::eBlockType::industry:     return inside->blocksOf (inside->directory.blocksOfKind (blockKinds::industry));
        case v1::eBlockType::conceptBlock: return inside->blocksOf (inside->directory.blocksOfKind (blockKinds::theme));
        case v1::eBlockType::region:       return inside->blocksOf (inside->directory.blocksOfKind (blockKinds::region));
    }
    return {};
}

std::vector<const v1::stBlock*> Exchange::blocksOf (const std::string& code) const
{
    const auto* share = inside->directory.findShare (code);
    return share == nullptr ? std::vector<const v1::stBlock*>() : inside->blocksOf (inside->directory.blocksOfShare (share->number));
}

const v1::stBlock* Exchange::blockOf (const std::string& code, int kind) const
{
    const auto blocks = blocksOf (code);
    const auto found = std::ranges::find (blocks, kind, &v1::stBlock::kind);
    return found != blocks.end() ? *found : nullptr;
}

// --- today

Snapshot Exchange::snapshot (const std::string& code) const
{
    const auto* info = find (code);
    return info == nullptr ? Snapshot() : inside->quotes.snapshot (*info, inside->clock.present());
}

std::vector<double> Exchange::fieldValues (std::span<const std::string> codes, int fieldId) const
{
    const auto present = inside->clock.present();
    std::vector<double> values (codes.size(), dvex::unknown);
    // The first ranking of a day has to get to know each share: several threads share that work.
    const bool isLongList = codes.size() >= 1000;
    const bool isFirstOfDay = isLongList && inside->rankedDay.exchange (present.day) != present.day;
    parallelForParts (codes.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            if (const auto* info = find (codes[i]))
                values[i] = inside->quotes.value (*info, present, fieldId);
    }, isFirstOfDay);
    return values;
}

// A number that grows whenever something about a security may have changed: with each slot of three seconds, and each manual trade.
uint64_t Exchange::changeCount (const std::string& code) const
{
    const auto* info = find (code);
    if (info == nullptr)
        return 0;
    const auto present = inside->clock.present();
    const auto* share = inside->directory.findShare (info->code);
    auto [minute, slot] = present.progress;
    const bool hasTradeBegun = minute > 0;
    if (! hasTradeBegun)                                 // the only change is that the quotes of the day before are cleared
        slot = present.isTimeToClear() ? 0 : 1;
    else if (share != nullptr && inside->shares.isAtRest (*share, present.day))
    {
        minute = 1;                                      // nothing changes any more
        slot = 0;
    }
    else if (share != nullptr && share->board == Board::star)
        minute += present.afterHoursMinutes;
    constexpr int minutesEnough = 300, slotsEnough = 32; // more than a day and a minute have: so each slot has a number of its own
    const auto slotNumber = static_cast<uint64_t> ((present.day * minutesEnough + minute) * slotsEnough + slot);
    return (slotNumber << 16) + inside->shares.manualTradeCount();
}

std::vector<v1::Tick> Exchange::ticks (const std::string& code, int64_t after) const
{
    const auto* info = find (code);
    return info == nullptr ? std::vector<v1::Tick>() : inside->quotes.ticks (*info, inside->clock.present(), after);
}

std::vector<v1::stPriVol> Exchange::priceVolumes (const std::string& code) const
{
    const auto* info = find (code);
    return info == nullptr ? std::vector<v1::stPriVol>() : inside->quotes.priceVolumes (*info, inside->clock.present());
}

// --- history

std::vector<v1::HisQuote> Exchange::bars (const std::string& code, int period, size_t count, int64_t before,
    Adjustment adjustment, bool* hasEarlier, size_t barsWithTrueRange) const
{
    std::vector<v1::HisQuote> list;
    if (const auto* info = find (code))
        list = inside->charts.bars (*info, inside->clock.present(), { period, count, before, adjustment, barsWithTrueRange });
    const bool areMoreThanAsked = list.size() > count;
    if (areMoreThanAsked)
        list.erase (list.begin(), list.end() - static_cast<std::ptrdiff_t> (count));
    if (hasEarlier != nullptr)
        *hasEarlier = areMoreThanAsked;
    return list;
}

std::vector<v1::HisQuote> Exchange::dayBars (const std::string& code, size_t count, int64_t before, Adjustment adjustment) const
{
    constexpr size_t barsWithTrueRange = 0;
    return bars (code, dayPeriod, count, before, adjustment, nullptr, barsWithTrueRange);
}

// The minutes of a trading day; 0 stands for today. On other days there are none.
MinuteDay Exchange::minutes (const std::string& code, int64_t day) const
{
    const auto* info = find (code);
    const auto present = inside->clock.present();
    const int number = day == 0 ? present.day : tradingDayNumber (day);
    const bool isTradingDay = day == 0 || (number >= 0 && midnightOf (number) == beijingMidnight (day));
    if (info == nullptr || ! isTradingDay)
        return {};
    return inside->charts.minutes (*info, present, number);
}

// What was traded in each minute of a day. Of an index or a sector, members are added up today and on the day before; older days only have a bar.
std::vector<double> Exchange::amounts (const std::string& code, int64_t day) const
{
    const auto* info = find (code);
    const auto present = inside->clock.present();
    const int number = tradingDayNumber (day), block = info == nullptr ? -1 : inside->directory.findBlock (info->code);
    const bool isSumOfMembers = block >= 0 && number >= present.day - 1 && inside->blocks.fixedBarsOf (block) == nullptr;
    if (isSumOfMembers)
    {
        const auto amounts = inside->blocks.amounts (block, number, number == present.day ? present.progress : wholeDay);
        return { amounts.begin(), amounts.end() };
    }
    std::vector<double> list;
    for (const auto& minute : minutes (code, day).minutes)
        list.push_back (minute.amount);
    return list;
}

std::vector<int64_t> Exchange::minuteDays (const std::string& code) const
{
    std::vector<int64_t> days;
    if (const auto* info = find (code))
        for (const int day : inside->charts.minuteDays (*info, inside->clock.present()))
            days.push_back (midnightOf (day));
    return days;
}

std::vector<v1::Dyna> Exchange::quotesOn (std::span<const std::string> codes, int64_t day) const
{
    constexpr bool withRanges = true;
    const bool isDayToCome = presentAt (now()).midnight < day;
    return isDayToCome ? std::vector<v1::Dyna> (codes.size()) : inside->quotesAt (codes, day + clock_times::afterHoursEnd, withRanges);
}

std::vector<v1::Dyna> Exchange::quotesAt (std::span<const std::string> codes, int64_t time) const
{
    constexpr bool withRanges = false;
    return inside->quotesAt (codes, time, withRanges);
}

// How shares stood at the end of the latest minute that was over at a time: price, open, and limits.
std::vector<SharePrices> Exchange::pricesAt (std::span<const std::string> codes, int64_t time) const
{
    return inside->readShares<SharePrices> (codes, time, [&] (const Share& share, const DayBar& bar, const Present& then) -> SharePrices
    {
        const auto& scale = bar.scale;
        const int price = inside->isOver (share, then) ? bar.close : inside->shares.findPrice (share, bar, then.progress.minute - 1);
        return { scale.price (price), scale.price (bar.open), scale.price (bar.previousClose),
                 bar.upperLimit == DayBar::noLimit ? 0 : scale.price (bar.upperLimit), scale.price (bar.lowerLimit) };
    });
}

std::vector<double> Exchange::amountsUntil (std::span<const std::string> codes, int64_t time) const
{
    return inside->readShares<double> (codes, time, [&] (const Share& share, const DayBar& bar, const Present& then)
    {
        if (inside->isOver (share, then))
            return bar.scale.yuan (bar.amount);
        const auto path = inside->shares.path (share, bar);
        int64_t amount = 0;
        for (int m = 0; m < then.progress.minute; ++m)
            amount += (*path)[m].amount;
        return bar.scale.yuan (amount);
    });
}

std::shared_ptr<v1::Financial> Exchange::financial (const std::string& code) const
{
    const auto* share = inside->directory.findShare (code);
    return share == nullptr ? nullptr : inside->company.financial (*share, now());
}

std::vector<AnnualReport> Exchange::annualReports (const std::string& code, int count) const
{
    std::vector<AnnualReport> reports;
    const auto* share = inside->directory.findShare (code);
    const int newest = yearOf (now()) - 1;               // its report isn't out before spring: until then the list begins with the year before
    for (int year = newest; share != nullptr && year >= newest - count && std::ssize (reports) < count; --year)
    {
        const auto report = inside->company.latestReport (*share, std::min (now(), inside->company.publishedOn (*share, year, 4)));
        if (report.quarter == 4 && report.year == year)
            reports.push_back ({ year, report.incomeYearToDate, report.profitYearToDate, report.equity });
    }
    return reports;
}

std::vector<Dividend> Exchange::dividends (const std::string& code, size_t count) const
{
    std::vector<Dividend> list;
    const auto* share = inside->directory.findShare (code);
    const int today = tradingDayNumber (now());
    if (share == nullptr || today < 1)
        return list;
    constexpr int daysOfTenYears = 2500;
    const auto events = inside->model.exRights (*share, std::max (1, today - daysOfTenYears), today);
    for (auto event = events.rbegin(); event != events.rend() && list.size() < count; ++event)
        if (const auto dividend = inside->dividendOf (*share, *event); dividend.pays())
            list.push_back (dividend);
    return list;
}

// What a company pays on a share in a year: its latest dividend. Up to 14 months lie between two; if it is older, the company no longer pays any.
double Exchange::yearlyDividend (const std::string& code, int64_t time) const
{
    constexpr int64_t longestDistance = 427 * secondsPerDay;
    for (const auto& payment : dividends (code, 8))
        if (payment.day <= time)
            return payment.day > time - longestDistance ? payment.cash / (1 + payment.newSharesPerTen / 10.0) : 0;
    return 0;
}

// Adds the days on which a suspension of a share began, or was over.
static void addSuspensions (std::vector<CompanyEvent>& list, const DailyModel& model, const Share& share, int first, int last)
{
    const auto isTradedOn = [&] (int day) { return model.latestTradingDay (share, day) == day; };
    const auto countDaysWithoutTrade = [&] (int day, int direction)      // from this day on; direction -1: back from it
    {
        int count = 0;
        for (; ! isTradedOn (day); day += direction)
            ++count;
        return count;
    };
    bool wasTraded = isTradedOn (first - 1);
    for (int day = first; day <= last; ++day)
    {
        const bool isTraded = isTradedOn (day);
        if (isTraded != wasTraded)
            list.push_back ({ .kind = isTraded ? CompanyEvent::Kind::resumption : CompanyEvent::Kind::suspension,
                              .code = share.info->code, .day = midnightOf (day),
                              .daysSuspended = isTraded ? countDaysWithoutTrade (day - 1, -1) : countDaysWithoutTrade (day, 1) });
        wasTraded = isTraded;
    }
}

// Adds what happens to a company from one day to another: dividends, its listing, suspensions and reports.
void Exchange::Inside::addEvents (const Share& share, int64_t firstDay, int64_t lastDay, int today, std::vector<CompanyEvent>& list) const
{
    using Kind = CompanyEvent::Kind;
    constexpr int daysAhead = 10;                        // ex-rights days are known so early
    const int first = std::max (1, firstTradingDayFrom (firstDay)), last = tradingDayNumber (lastDay);
    const auto& code = share.info->code;
    for (const auto& event : model.exRights (share, first, std::min (last, today + daysAhead)))
        if (const auto dividend = dividendOf (share, event); dividend.pays())
            list.push_back ({ Kind::exRights, code, dividend.day, dividend });
    const int listed = model.listedDay (share);
    if (listed > 0 && listed >= first && listed <= last)
        list.push_back ({ Kind::listing, code, midnightOf (listed) });
    if (! model.isFromFile (share))
        addSuspensions (list, model, share, std::max (first, listed + 1), std::min (last, today));
    if (share.scenario == Scenario::newcomer)            // it has published nothing yet
        return;
    for (int year = yearOf (firstDay) - 1; year <= yearOf (lastDay); ++year)
        for (int quarter = 1; quarter <= 4; ++quarter)
            if (const auto day = beijingMidnight (company.publishedOn (share, year, quarter)); day >= firstDay && day <= lastDay)
                list.push_back ({ Kind::report, code, day, {}, year, quarter });
}

std::vector<CompanyEvent> Exchange::events (int64_t firstDay, int64_t lastDay, std::string_view code) const
{
    const int today = tradingDayNumber (now());          // from midnight on: companies tell before the quotes speak of the new day
    std::vector<CompanyEvent> list;
    if (code.empty())
        for (const auto& share : inside->directory.shares())
            inside->addEvents (share, firstDay, lastDay, today, list);
    else if (const auto* share = inside->directory.findShare (code))
        inside->addEvents (*share, firstDay, lastDay, today, list);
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

// Trades a share by hand. false: it isn't possible now, at this price. In the auctions it never is.
bool Exchange::trade (const std::string& code, double price, int64_t volume)
{
    const auto* share = inside->directory.findShare (code);
    const auto present = inside->clock.present();
    const auto second = present.time - present.midnight;
    const bool isOpen = isTrading (present.time) && second >= clock_times::open && second < clock_times::closingAuctionStart;
    return share != nullptr && isOpen && inside->shares.trade (*share, present.day, present.progress, price, volume);
}

} // namespace market
