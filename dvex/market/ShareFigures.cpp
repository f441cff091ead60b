#include "ShareFigures.h"

#include <algorithm>
#include <cmath>

#include "Averages.h"
#include "Calendar.h"
#include "Clock.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr int heldDays = 800, yearsBack = 6;
enum Subject : uint64_t { marginPart = 0xd2, forecastError = 0xd4, publishedKinds = 0xd5, shortPart = 0xda, marginTrades = 0xdb };

double hundredths (double value) { return std::floor (value * 100 + 0.5) / 100; }
}

ShareFigures::ShareFigures (const Directory& d, const DailyModel& m, const Company& c, const Buyers& b, const Clock& k)
    : directory (d), model (m), company (c), buyers (b), clock (k)
{
}

int ShareFigures::lastFinishedDay() const
{
    const auto present = clock.present();
    return present.time - present.midnight >= clock_times::close ? present.day : present.day - 1;
}

// --- valuation

// Up to the last finished day. On the day that runs, charts change the newest ratio as the price changes, so it includes that
// morning's report and dividend.
std::vector<DayFigure> ShareFigures::ratiosOf (const Share& share, int first, int last) const
{
    std::vector<DayFigure> list;
    for (const auto& bar : model.days (share, first, clock.present().day))
        if (const auto report = company.latestReport (share, midnightOf (bar.day)); report.quarter > 0 && report.profitOfFourQuarters != 0)
        {
            const bool finished = bar.day <= last;
            const double price = bar.scale.price (finished ? bar.lastPrice() : bar.previousClose);
            const double ratio = price * model.total (share, bar.day) / report.profitOfFourQuarters;
            if (finished)
                list.push_back ({ midnightOf (bar.day), ratio });
            else if (! list.empty())
                list.back().value = ratio;
        }
    return list;
}

std::vector<DayFigure> ShareFigures::ratios (const std::string& code, int count) const
{
    const auto* share = directory.findShare (code);
    if (share == nullptr || share->isB() || count <= 0)
        return {};
    const int last = lastFinishedDay();
    return ratiosOf (*share, std::max (0, last - std::min (count, heldDays) + 1), last);
}

template <typename RatiosOf>
std::vector<DayFigure> ShareFigures::medianRatios (const std::string& industry, int first, int last,
    const RatiosOf& ratiosOfMember) const
{
    const int block = directory.findBlock (industry);
    if (block < 0 || last < first)
        return {};

    std::vector<std::vector<double>> values (static_cast<size_t> (last - first + 1));
    for (const int number : directory.memberShares (block))
        for (const auto& [day, ratio] : ratiosOfMember (directory.shares()[static_cast<size_t> (number)]))
            if (ratio > 0)
                values[static_cast<size_t> (dayNumber (day) - first)].push_back (ratio);

    std::vector<DayFigure> list;
    for (size_t i = 0; i < values.size(); ++i)
        if (! values[i].empty())
            list.push_back ({ midnightOf (first + static_cast<int> (i)), medianOf (std::move (values[i])) });
    return list;
}

std::vector<DayFigure> ShareFigures::medianRatios (const std::string& industry, int count) const
{
    const int last = lastFinishedDay(), first = std::max (0, last - std::min (count, heldDays) + 1);
    return medianRatios (industry, first, last, [&] (const Share& share) { return ratiosOf (share, first, last); });
}

// --- as it was known at some time

static int dayBefore (int64_t time) { return dayNumber (beijingMidnight (time) - 1); }           // the last one that was over on that morning

std::vector<Report> ShareFigures::reports (const std::string& code, int64_t time, size_t count) const
{
    std::vector<Report> list;
    if (const auto* share = directory.findShare (code))
        for (auto report = company.latestReport (*share, time); report.quarter > 0 && list.size() < count;)
        {
            list.push_back (report);
            const auto published = report.quarter > 1 ? company.publishedOn (*share, report.year, report.quarter - 1)
                                                      : company.publishedOn (*share, report.year - 1, 4);
            report = company.latestReport (*share, published);
        }
    return list;
}

std::vector<YearOnYear> ShareFigures::profits (const std::string& industry, int year, int quarter, int64_t time) const
{
    std::vector<YearOnYear> list;
    const int firstQuarter = quarter == 0 ? 1 : quarter, lastQuarter = quarter == 0 ? 4 : quarter;
    if (const int block = directory.findBlock (industry); block >= 0)
        for (const int number : directory.memberShares (block))
        {
            const auto& share = directory.shares()[static_cast<size_t> (number)];
            if (share.story == Story::newcomer || company.publishedOn (share, year, lastQuarter) > time)
                continue;
            auto& [profit, before] = list.emplace_back();
            for (int each = firstQuarter; each <= lastQuarter; ++each)
            {
                profit += company.quarterProfit (share, year, each);
                before += company.quarterProfit (share, year - 1, each);
            }
        }
    return list;
}

std::shared_ptr<v1::Financial> ShareFigures::financial (const std::string& code, int64_t time) const
{
    const auto* share = directory.findShare (code);
    return share == nullptr ? nullptr : company.financial (*share, time);
}

Valuation ShareFigures::valuation (const std::string& code, int64_t time) const
{
    const auto* share = directory.findShare (code);
    const int last = dayBefore (time);
    const auto bars = share == nullptr || last < 0 ? std::vector<DayBar>() : model.days (*share, last, last);
    if (bars.empty())
        return {};
    const auto& bar = bars.back();
    const auto report = company.latestReport (*share, time);
    Valuation valuation { .day = midnightOf (model.latestTradingDay (*share, last)),
                          .price = bar.scale.price (bar.lastPrice()) };
    valuation.value = valuation.price * model.total (*share, bar.day);
    valuation.pe = report.profitOfFourQuarters != 0 ? valuation.value / report.profitOfFourQuarters : 0;
    valuation.pb = report.equity > 0 ? valuation.value / report.equity : 0;
    return valuation;
}

double ShareFigures::change (const std::string& code, int64_t from, int64_t time) const
{
    const auto* share = directory.findShare (code);
    const auto bars = share == nullptr
                    ? std::vector<DayBar>()
                    : model.days (*share, std::max (0, dayBefore (from)), dayBefore (time), DailyModel::Whole::none);
    double before = bars.empty() ? 0 : bars[0].lastPrice();
    for (size_t i = 1; i < bars.size(); ++i)
        before *= bars[i].exFactor;
    return before > 0 ? 100 * (bars.back().lastPrice() / before - 1) : 0;
}

int64_t ShareFigures::publishedOn (const std::string& code, int year, int quarter) const
{
    const auto* share = directory.findShare (code);
    return share == nullptr ? 0 : company.publishedOn (*share, year, quarter);
}

// The newest one goes with the reports of the morning after it.
std::vector<DayFigure> ShareFigures::ratiosOf (const Share& share, int count, int64_t time) const
{
    const int last = dayBefore (time);
    std::vector<DayFigure> list;
    for (const auto& bar : model.days (share, std::max (0, last - count + 1), last, DailyModel::Whole::none))
        if (const auto report = company.latestReport (share, bar.day == last ? time : midnightOf (bar.day));
            report.quarter > 0 && report.profitOfFourQuarters != 0)
            list.push_back ({ midnightOf (bar.day), bar.scale.price (bar.lastPrice()) * model.total (share, bar.day) / report.profitOfFourQuarters });
    return list;
}

std::vector<DayFigure> ShareFigures::ratios (const std::string& code, int count, int64_t time) const
{
    const auto* share = directory.findShare (code);
    return share == nullptr ? std::vector<DayFigure>() : ratiosOf (*share, count, time);
}

std::vector<DayFigure> ShareFigures::medianRatios (const std::string& industry, int count, int64_t time) const
{
    const int last = dayBefore (time);
    return medianRatios (industry, std::max (0, last - count + 1), last, [&] (const Share& share) { return ratiosOf (share, count, time); });
}

// --- holdings and margin trading

std::vector<DayHolding> ShareFigures::northbound (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    std::vector<DayHolding> list;
    if (share == nullptr || ! share->connect)
        return list;
    const int last = clock.present().day - 1;                // holdings are published the next morning
    const double circulating = model.circulating (*share, last);
    for (int day = std::max (model.listedDay (*share), last - heldDays + 1); day <= last; ++day)
        list.push_back (holdingOn (*share, day, circulating));
    return list;
}

DayHolding ShareFigures::holdingOn (const Share& share, int day, double circulating) const
{
    const double part = buyers.northboundPart (share, day);
    return { midnightOf (day), std::floor (part * circulating), hundredths (part * 100) };
}

std::optional<HoldingFigures> ShareFigures::newestHolding (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    const int last = clock.present().day - 1;
    if (share == nullptr || ! share->connect || last < model.listedDay (*share))
        return std::nullopt;
    const double circulating = model.circulating (*share, last);
    const auto newest = holdingOn (*share, last, circulating);
    const auto before = last > model.listedDay (*share) ? holdingOn (*share, last - 1, circulating) : DayHolding();
    HoldingFigures figures { newest.shares, newest.shares - before.shares, newest.percent,
                             hundredths (100 * newest.shares / model.total (*share, last)) };
    for (size_t i = 0; i < holdingPeriods.size(); ++i)
    {
        const int then = last - holdingPeriods[i];
        figures.changes[i] = then >= model.listedDay (*share)
                           ? hundredths (newest.percent - holdingOn (*share, then, circulating).percent)
                           : dvex::unknown;
    }
    return figures;
}

double ShareFigures::marginBalance (const Share& share, const DayBar& bar) const
{
    // The balance follows the usual trade, so its change in a day is a small part of what is traded, even where that is little.
    const double part = DailyModel::usualTurnover (share) * (1.3 + 1.1 * wander (model.seedOf (share), marginPart, bar.day));
    return std::floor (part * share.size());                 // bonus shares don't change what was lent
}

std::vector<DayMargin> ShareFigures::marginTrading (const std::string& code, int days) const
{
    const auto* share = directory.findShare (code);
    std::vector<DayMargin> list;
    if (share == nullptr || ! share->margin)
        return list;
    const int last = clock.present().day - 1;
    double balance = 0;
    for (const auto& bar : model.days (*share, std::max (0, last - std::min (days, heldDays)), last))
    {
        const double former = balance;
        if (bar.traded)                                      // while a share is suspended, what was lent stays
            balance = marginBalance (*share, bar);
        if (former > 0)
            list.push_back ({ midnightOf (bar.day), balance - former, balance });
    }
    return list;
}

MarginFigures& MarginFigures::operator+= (const MarginFigures& other)
{
    for (const auto figure : { &MarginFigures::balance, &MarginFigures::bought, &MarginFigures::repaid,
                               &MarginFigures::net5Days, &MarginFigures::net10Days,
                               &MarginFigures::net20Days, &MarginFigures::net30Days,
                               &MarginFigures::shortBalance, &MarginFigures::sold, &MarginFigures::covered,
                               &MarginFigures::amount, &MarginFigures::volume })
        this->*figure += other.*figure;
    return *this;
}

std::optional<MarginFigures> ShareFigures::newestMargin (const std::string& code) const
{
    constexpr int window = 60;                               // thirty days, and the last trade before a suspension
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->margin)
        return std::nullopt;
    const int last = clock.present().day - 1;
    auto bars = model.days (*share, std::max (0, last - window + 1), last);
    bars.erase (bars.begin(), std::ranges::find_if (bars, &DayBar::traded));
    for (size_t i = 1; i < bars.size(); ++i)
        if (! bars[i].traded)                                // suspended: what was lent stays, and nobody buys
        {
            bars[i] = bars[i - 1];
            bars[i].lots = bars[i].amount = 0;
        }
    if (bars.size() < 2)
        return std::nullopt;

    const auto& bar = bars.back();
    MarginFigures figures { .balance = marginBalance (*share, bar), .amount = bar.scale.yuan (bar.amount),
                            .volume = static_cast<double> (bar.scale.shares (bar.lots)) };
    const auto netOf = [&] (size_t days)
    {
        return figures.balance - marginBalance (*share, bars[bars.size() - 1 - std::min (days, bars.size() - 1)]);
    };
    figures.net5Days = netOf (5);
    figures.net10Days = netOf (10);
    figures.net20Days = netOf (20);
    figures.net30Days = netOf (30);

    const auto bits = mix (model.seedOf (*share), marginTrades, static_cast<uint64_t> (bar.day));
    const double net = netOf (1), both = std::floor (figures.amount * (0.03 + 0.05 * unitOf (bits)));
    figures.bought = both + std::max (net, 0.0);
    figures.repaid = figures.bought - net;

    const double circulating = model.circulating (*share, bar.day);
    const auto shortShares = [&] (const DayBar& day)
    {
        return 100 * std::floor (circulating * 4e-6 * std::max (0.0, wander (model.seedOf (*share), shortPart, day.day)));
    };
    const double netSold = shortShares (bar) - shortShares (bars[bars.size() - 2]),
                 covered = 100 * std::floor (figures.volume * 2e-5 * unitOf (mix (bits)));
    figures.sold = covered + std::max (netSold, 0.0);
    figures.covered = figures.sold - netSold;
    figures.shortBalance = std::floor (shortShares (bar) * bar.scale.price (bar.close));
    return figures;
}

// --- results and forecasts

std::shared_ptr<v1::Financial> ShareFigures::yearBefore (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    const auto latest = share != nullptr ? company.latestReport (*share, clock.now()) : Report();
    return latest.quarter > 0 ? ofQuarter (code, latest.year - 1, latest.quarter) : nullptr;
}

std::shared_ptr<v1::Financial> ShareFigures::ofQuarter (const std::string& code, int year, int quarter) const
{
    const auto* share = directory.findShare (code);
    return share != nullptr ? company.financial (*share, company.publishedOn (*share, year, quarter)) : nullptr;
}

std::vector<YearFigures> ShareFigures::yearlyResults (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    std::vector<YearFigures> list;
    if (share == nullptr || share->isB() || share->story == Story::newcomer)
        return list;
    const int thisYear = yearOf (clock.now());
    for (int year = thisYear - yearsBack; year < thisYear; ++year)
        if (const auto published = company.publishedOn (*share, year, 4); published <= clock.now())
            if (const auto report = company.latestReport (*share, published); report.quarter == 4)
                list.push_back ({ timeOfDate (year, 12, 31), published, report.profitOfYear, report.incomeOfYear });
    return list;
}

// Three or four a year, on trading days: right after the annual report, some weeks later, and after the reports of summer and autumn. One share in
// ten is followed by nobody.
std::vector<YearFigures> ShareFigures::forecasts (const std::string& code) const
{
    std::vector<YearFigures> list;
    const auto* share = directory.findShare (code);
    if (share == nullptr || ! share->isForecast)
        return list;

    enum Occasion : uint64_t { annualReport, summer, autumn, weeksLater };
    const auto& days = allTradingDays();
    for (const auto& base : yearlyResults (code))
    {
        const int year = yearOf (base.year) + 1;
        // The first quarter's report shows whether a company turns. Where one may, analysts wait for it every year: else a missing forecast
        // would tell who will.
        const auto awaitedReport = share->mayLose ? company.publishedOn (*share, year, 1) : 0;
        double profit = 0;
        for (int quarter = 1; quarter <= 4; ++quarter)
            profit += company.quarterProfit (*share, year, quarter);
        for (const auto occasion : { annualReport, weeksLater, summer, autumn })
        {
            const auto bits = mix (share->key, forecastError, static_cast<uint64_t> (year) * 4 + occasion);
            if (occasion == autumn && (bits & 1) != 0)
                continue;
            const auto later = [bits] (uint64_t most) { return static_cast<int> ((bits >> 8) % most); };
            const auto earliest = occasion == annualReport ? base.published + secondsPerDay
                                : occasion == weeksLater   ? base.published + (10 + later (20)) * secondsPerDay
                                : occasion == summer       ? timeOfDate (year, 8, 20 + later (8))
                                                           : timeOfDate (year, 11, 5 + later (8));
            const auto waited = occasion == weeksLater ? std::max (earliest, awaitedReport + secondsPerDay) : earliest;
            const auto published = std::ranges::lower_bound (days, waited);
            if (published == days.end() || *published > clock.now() || *published <= awaitedReport)
                continue;
            const bool turns = (profit > 0) != (base.profit > 0);
            const double error = 0.04 * bellOf (bits), expected = std::floor (profit * (1 + error));
            const double growth = turns ? std::abs (expected / base.profit) - 1 : (expected - base.profit) / std::abs (base.profit);
            list.push_back ({ base.year, *published, expected, std::floor (base.income * (1 + 0.6 * growth)) });
        }
    }
    return list;
}

// --- rotation

int ShareFigures::flagsOf (const Share& share, const DayBar& bar, int64_t time) const
{
    if (! bar.traded || bar.amount == 0)
        return 0;
    int flags = buyers.flagsOf (share, bar, time);
    const auto bits = mix (model.seedOf (share), publishedKinds, static_cast<uint64_t> (bar.day));
    if (share.margin && bits % 60 == 0)
        flags |= 512;
    if (bits % 40 == 1)                                      // one of the holders that publish by quarter
        flags |= 1 << ((bits >> 16) % 5);
    return flags;
}

std::vector<DayFlags> ShareFigures::rotation (const std::string& code, int days) const
{
    const auto* share = directory.findShare (code);
    std::vector<DayFlags> list;
    if (share == nullptr || share->isB())
        return list;
    const auto present = clock.present();
    const int last = present.day - 1;
    for (const auto& bar : model.days (*share, std::max (0, last - std::min (days, heldDays) + 1), last))
        if (const int flags = flagsOf (*share, bar, present.time); flags != 0)
            list.push_back ({ midnightOf (bar.day), flags });
    return list;
}

DayFlags ShareFigures::newestRotation (const std::string& code) const
{
    const auto* share = directory.findShare (code);
    const auto present = clock.present();
    const int today = present.day;
    const auto bars = share == nullptr || share->isB() ? std::vector<DayBar>() : model.days (*share, today, today);
    return bars.empty() ? DayFlags() : DayFlags { midnightOf (today), flagsOf (*share, bars.front(), present.time) };
}

} // namespace market
