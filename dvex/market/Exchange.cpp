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
        : clock (settings.start, settings.speed), fixed (settings.folder + "/bars", settings.log),
            model (fixed, settings.seed, clock.present().day)
    {
        for (const auto& [code, bars] : fixed.allDays())
            if (directory.find (code) == nullptr)
                settings.log (code + ": no such security, file skipped");
        for (const auto& file : fixed.minuteFiles())
            settleMinutes (file, settings);
    }

    // A day whose minutes are given in a file. Its bar is what they add up to.
    void settleMinutes (const FixedHistory::MinuteFile& file, const Settings& settings)
    {
        const auto* share = directory.findShare (file.code);
        const int day = dayNumber (file.day);
        const auto bars = share == nullptr ? std::vector<DayBar>() : model.days (*share, day, day);
        if (bars.empty() || bars[0].day != day || ! isTradingDay (file.day))
        {
            settings.log (file.code + ": no minutes can be given for " + dateText (file.day) + ", file skipped");
            return;
        }
        SettledDay settled;
        settled.bar = bars[0];
        settled.path = std::make_shared<const DayPath> (DayPath::given (file.minutes, settled.bar, share->key));
        settled.flows = model.flowsOf (*share, settled.bar);
        model.settle (*share, std::move (settled));
    }

    Dividend dividendOf (const Share& share, const ExRights& event) const
    {
        const auto before = model.days (share, event.day - 1, event.day - 1);
        const double cash = before.empty() ? 0 : before[0].scale.price (event.cash (before[0].lastPrice()));
        return { midnightOf (event.day), cash, event.bonusTenths };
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
    FixedHistory fixed;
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

int64_t Exchange::currentDay (const std::string& code) const
{
    auto day = currentDay();
    if (const auto* given = inside->fixed.daysOf (code))
        if (const auto later = std::ranges::upper_bound (*given, day, {}, &FixedBar::time); later != given->begin())
            day = std::prev (later)->time;
    return day;
}

void Exchange::nextDay()
{
    const auto& days = allTradingDays();
    const auto next = static_cast<size_t> (inside->clock.present().day) + 1;
    if (next < days.size())
        moveClock (days[next] + clock_times::auction - 30);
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
        && ((second >= clock_times::auction && second < clock_times::noon)
            || (second >= clock_times::afternoon && second < clock_times::close));
}

// --- securities and blocks

const std::vector<v1::ObjInfo>& Exchange::securities() const { return inside->directory.securities(); }
const v1::ObjInfo* Exchange::find (std::string_view code) const { return inside->directory.find (code); }
bool               Exchange::isExample (const std::string& code) const
{
    const auto* share = inside->directory.findShare (code);
    return share != nullptr && share->isExample();
}
bool               Exchange::hasResearch (const std::string& code) const
{
    const auto* share = inside->directory.findShare (code);
    return share != nullptr && share->hasResearch;
}
bool               Exchange::isReal (const std::string& code) const
{
    const auto* share = inside->directory.findShare (code);
    return share != nullptr && share->isReal;
}
std::string_view   Exchange::initialsOf (const std::string& code) const { return inside->directory.initialsOf (code); }
const v1::stBlock* Exchange::findBlock (std::string_view idOrCode) const { return inside->block (inside->directory.findBlock (idOrCode)); }
const std::vector<std::string>& Exchange::listOf (const std::string& code) const { return inside->directory.listOf (code); }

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

Moment Exchange::moment (const std::string& code) const
{
    const auto* info = find (code);
    return info == nullptr ? Moment() : inside->quotes.moment (*info, inside->clock.present());
}

std::vector<double> Exchange::fieldValues (std::span<const std::string> codes, int fieldId) const
{
    const auto present = inside->clock.present();
    std::vector<double> values (codes.size(), dvex::unknown);
    const auto fill = [&] (size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            if (const auto* info = find (codes[i]))
                values[i] = inside->quotes.value (*info, present, fieldId);
    };

    // The first ranking of a day has to get to know each share: four threads share that work.
    if (codes.size() < 1000 || inside->rankedDay.exchange (present.day) == present.day)
    {
        fill (0, codes.size());
        return values;
    }
    inParts (codes.size(), [&] (size_t, size_t first, size_t last) { fill (first, last); });
    return values;
}

uint64_t Exchange::changeCount (const std::string& code) const
{
    const auto* info = find (code);
    if (info == nullptr)
        return 0;
    const auto present = inside->clock.present();
    const auto* share = inside->directory.findShare (info->code);
    auto progress = present.progress;
    if (progress.minute == 0)                            // until the first trade, only the quotes of the day before are cleared
        progress.slots = ! present.isTimeToClear();
    else if (share != nullptr && inside->shares.sleeps (*share, present.day))
        progress = { 1, 0 };
    else if (share != nullptr && share->board == Board::star)
        progress.minute += present.afterHoursMinutes;
    const auto slot = static_cast<uint64_t> ((present.day * 300 + progress.minute) * 32 + progress.slots);
    return (slot << 16) + inside->shares.tradesFromOutside();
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
    Adjustment adjustment, bool* earlier, size_t ranges) const
{
    bool more = false;
    const auto* info = find (code);
    auto list = info == nullptr ? std::vector<v1::HisQuote>()
        : inside->charts.bars (*info, inside->clock.present(), period, count, before, adjustment, more, ranges);
    if (earlier != nullptr)
        *earlier = more;
    return list;
}

std::vector<v1::HisQuote> Exchange::dayBars (const std::string& code, size_t count, int64_t before, Adjustment adjustment) const
{
    return bars (code, dayPeriod, count, before, adjustment, nullptr, 0);
}

MinuteDay Exchange::minutes (const std::string& code, int64_t day) const
{
    const auto* info = find (code);
    const auto present = inside->clock.present();
    const int number = day == 0 ? present.day : dayNumber (day);
    if (info == nullptr || number < 0 || (day != 0 && midnightOf (number) != beijingMidnight (day)))
        return {};
    return inside->charts.minutes (*info, present, number);
}

std::vector<double> Exchange::amounts (const std::string& code, int64_t day) const
{
    std::vector<double> list;
    const auto* info = find (code);
    const auto present = inside->clock.present();
    const int number = dayNumber (day), block = info == nullptr ? -1 : inside->directory.findBlock (info->code);
    if (block >= 0 && number >= present.day - 1 && inside->blocks.fileOf (block) == nullptr)
    {
        const auto amounts = inside->blocks.amounts (block, number, number == present.day ? present.progress : wholeDay);
        return { amounts.begin(), amounts.end() };
    }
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
    return presentAt (now()).midnight < day ? std::vector<v1::Dyna> (codes.size()) : quotesAt (codes, day + clock_times::afterHoursEnd);
}

std::vector<v1::Dyna> Exchange::quotesAt (std::span<const std::string> codes, int64_t time, bool withRanges) const
{
    std::vector<v1::Dyna> list (codes.size());
    const auto present = presentAt (std::min (now(), time));
    if (present.midnight != beijingMidnight (time))
        return list;
    const auto read = [&] (const Quotes& quotes)
    {
        inTurns (codes.size(), [&] (size_t i)
        {
            if (const auto* info = find (codes[i]))
                if (auto quote = quotes.moment (*info, present, withRanges).quote; quote.time >= present.midnight)
                    list[i] = std::move (quote);
        });
    };
    if (present.time < time)                             // still to come: as it is now
        read (inside->quotes);
    else                                                 // a second set: the first keeps what it has computed of the present moment
    {
        const ShareDays shares (inside->shares);
        const BlockDays blocks (inside->directory, inside->model, shares);
        read (Quotes (inside->directory, inside->model, shares, blocks));
    }
    return list;
}

std::vector<Standing> Exchange::standingsAt (std::span<const std::string> codes, int64_t time, bool withAmounts) const
{
    std::vector<Standing> list (codes.size());
    const auto then = presentAt (std::min (now(), time));
    if (then.midnight != beijingMidnight (time) || then.progress.minute == 0)
        return list;
    const auto read = [&] (const Share& share, Standing& standing)
    {
        const auto bars = inside->model.days (share, then.day, then.day);
        if (bars.empty() || ! bars[0].traded)
            return;
        const auto& bar = bars[0];
        const auto& scale = bar.scale;
        standing = { scale.price (bar.close), scale.price (bar.open), scale.price (bar.previousClose),
                     bar.up == DayBar::noLimit ? 0 : scale.price (bar.up), scale.price (bar.down), scale.yuan (bar.amount) };
        if (then.progress == wholeDay || inside->fixed.daysOf (share.info->code) != nullptr)
            return;
        const int latest = then.progress.minute - 1;
        if (! withAmounts)
        {
            standing.price = scale.price (inside->shares.findPrice (share, bar, latest));
            standing.amount = 0;
            return;
        }
        const auto path = inside->shares.path (share, bar);
        standing.price = scale.price ((*path)[latest].last);
        int64_t amount = 0;
        for (int m = 0; m < then.progress.minute; ++m)
            amount += (*path)[m].amount;
        standing.amount = scale.yuan (amount);
    };
    inTurns (codes.size(), [&] (size_t i)
    {
        if (const auto* share = inside->directory.findShare (codes[i]))
            read (*share, list[i]);
    });
    return list;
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
            reports.push_back ({ year, report.incomeOfYear, report.profitOfYear, report.equity });
    }
    return reports;
}

std::vector<Dividend> Exchange::dividends (const std::string& code, size_t count) const
{
    std::vector<Dividend> list;
    const auto* share = inside->directory.findShare (code);
    const int today = dayNumber (now());
    if (share == nullptr || today < 1)
        return list;
    const auto events = inside->model.exRights (*share, std::max (1, today - 2500), today);
    for (auto event = events.rbegin(); event != events.rend() && list.size() < count; ++event)
        if (const auto dividend = inside->dividendOf (*share, *event); dividend.pays())
            list.push_back (dividend);
    return list;
}

// Not the sum of 365 days: a company pays once a year, up to two months earlier or later than the year before, so that would be two payments or none.
double Exchange::yearlyDividend (const std::string& code, int64_t time) const
{
    constexpr int64_t longest = 427 * secondsPerDay;
    for (const auto& payment : dividends (code, 8))
        if (payment.day <= time)
            return payment.day > time - longest ? payment.cash / (1 + payment.bonusTenths / 10.0) : 0;
    return 0;
}

// The days on which a share began to rest, or was traded again.
static void addRests (std::vector<CompanyEvent>& list, const DailyModel& model, const Share& share, int first, int last)
{
    for (int day = first; day <= last; ++day)
    {
        const int latest = model.latestTradingDay (share, day - 1);
        const bool traded = latest == day - 1, trades = model.latestTradingDay (share, day) == day;
        if (trades == traded)
            continue;
        int rested = day - 1 - latest;                   // 0 when a suspension begins: its days are still to come
        while (! trades && model.latestTradingDay (share, day + rested) < day + rested)
            ++rested;
        const auto kind = trades ? CompanyEvent::Kind::resumption : CompanyEvent::Kind::suspension;
        list.push_back ({ .kind = kind, .code = share.info->code, .day = midnightOf (day), .rested = rested });
    }
}

std::vector<CompanyEvent> Exchange::events (int64_t firstDay, int64_t lastDay, std::string_view wanted) const
{
    using Kind = CompanyEvent::Kind;
    constexpr int daysAhead = 10;
    const auto& model = inside->model;
    // Companies tell before the quotes speak of the new day.
    const int today = dayNumber (now()), first = std::max (1, firstDayFrom (firstDay)), last = dayNumber (lastDay);
    std::vector<CompanyEvent> list;
    const auto* only = wanted.empty() ? nullptr : inside->directory.findShare (wanted);
    if (only == nullptr && ! wanted.empty())
        return list;
    for (const auto& share : only != nullptr ? std::span (only, 1) : std::span (inside->directory.shares()))
    {
        const auto& code = share.info->code;
        for (const auto& event : model.exRights (share, first, std::min (last, today + daysAhead)))
            if (const auto dividend = inside->dividendOf (share, event); dividend.pays())
                list.push_back ({ Kind::exRights, code, dividend.day, dividend });
        const int listed = model.listedDay (share);
        if (listed > 0 && listed >= first && listed <= last)
            list.push_back ({ Kind::listing, code, midnightOf (listed) });
        if (inside->fixed.daysOf (code) == nullptr)
            addRests (list, model, share, std::max (first, listed + 1), std::min (last, today));
        for (int year = yearOf (firstDay) - 1; year <= yearOf (lastDay) && share.story != Story::newcomer; ++year)
            for (int quarter = 1; quarter <= 4; ++quarter)
                if (const auto day = beijingMidnight (inside->company.publishedOn (share, year, quarter)); day >= firstDay && day <= lastDay)
                    list.push_back ({ Kind::report, code, day, {}, year, quarter });
    }
    std::ranges::stable_sort (list, {}, &CompanyEvent::kind);
    return list;
}

double Exchange::capitalOn (const std::string& code, int64_t time) const
{
    const auto* share = inside->directory.findShare (code);
    return share == nullptr ? 0 : inside->model.circulating (*share, std::max (0, dayNumber (time)));
}

bool Exchange::wasListed (const std::string& code, int64_t time) const
{
    const auto* share = inside->directory.findShare (code);
    return share == nullptr || dayNumber (time) >= inside->model.listedDay (*share);
}

const Signals& Exchange::signals() const { return inside->signals; }
const Buyers&  Exchange::buyers() const { return inside->buyers; }
const ShareFigures& Exchange::figures() const { return inside->figures; }
const PeriodFlows& Exchange::periodFlows() const { return inside->periodFlows; }

bool Exchange::trade (const std::string& code, double price, int64_t volume)
{
    const auto* share = inside->directory.findShare (code);
    const auto present = inside->clock.present();
    const auto second = present.time - present.midnight;
    const bool open = isTrading (present.time) && second >= clock_times::open && second < clock_times::closeAuction;
    return share != nullptr && open && inside->shares.trade (*share, present.day, present.progress, price, volume);
}

} // namespace market
