// What announcements tell: meetings, pledged shares, guarantees, shares that a company buys back.
#include <algorithm>

#include "ArticleReporter.h"
#include "ArticleSchedule.h"
#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
// What companies announce in turn. Where a company's business is unfit for a formality, another one takes its place: a bank gives no guarantees.
struct Formality { Mark mark; unsigned unfit = 0; Mark substitute = "director"; };
constexpr Formality formalities[] {
    { "meeting" }, { "pledge" }, { "subsidy", finance }, { "guarantee", finance, "accounting" }, { "board" }, { "cash", finance, "registration" },
    { "reduction" }, { "patent", finance | retail | transport | ordinary, "pledge" }, { "accounting" }, { "director" }, { "registration" }
};

int64_t monthStart (int64_t day, int monthsBack) { return firstDayOfMonth (monthNumber (day) - monthsBack); }

// Rounds a sum of money to a whole number of steps, but never to nothing.
double roundedTo (double step, double money) { return std::max (1.0, std::round (money / step)) * step; }
} // namespace

// Chooses what the company announces. Without an income or a profit in the last year, it has no cash to invest and gets no subsidy.
Mark Reporter::nextFormality() const
{
    const auto lastYear = yearlyResults.empty() ? YearFigures() : yearlyResults.back();
    const auto number = numberOfNotice (about, beijingMidnight (article.time));
    const auto& [next, unfit, substitute] = formalities[number % std::size (formalities)];
    if ((next == "cash" && lastYear.income <= 0) || (next == "subsidy" && lastYear.profit <= 0))
        return "director";
    return (businesses() & unfit) != 0 ? substitute : next;
}

// Finds what an announcement tells that the law asks for, such as a meeting, a guarantee or a patent.
void Reporter::tellFormalities()
{
    tellResults();
    const int monthsOfBuyback = buybackMonthsToldOn (about, beijingMidnight (article.time));
    if (monthsOfBuyback > 0)
        return tellBuyback (monthsOfBuyback);

    struct Teller { Mark formality; void (Reporter::*tellFormality)(); };
    constexpr Teller tellers[] {
        { "patent", &Reporter::tellPatents }, { "subsidy", &Reporter::tellSubsidy }, { "cash", &Reporter::tellInvestment },
        { "meeting", &Reporter::tellMeeting }, { "board", &Reporter::tellProposals }, { "reduction", &Reporter::tellReduction },
        { "guarantee", &Reporter::tellGuarantee }, { "pledge", &Reporter::tellPledge }, { "registration", &Reporter::tellRegistration }
    };
    const Mark formality = nextFormality();
    facts.mark (formality);
    for (const auto& teller : tellers)                   // there is none for a formality without figures
        if (teller.formality == formality)
            (this->*teller.tellFormality)();
}

void Reporter::tellPatents() { tell ("patents", std::to_string (2 + static_cast<int> (9 * randomFraction (Choice::patents)))); }

// A large shareholder is going to sell half a percent to two percent of the company.
void Reporter::tellReduction()
{
    const double percentSold = 0.5 + 0.5 * std::floor (4 * randomFraction (Choice::reducedPart));
    constexpr double mostInAuctions = 1;                 // percent within three months; what is more must be sold in large blocks
    tell ("reducedPart", fixedText (percentSold, 1) + "%");
    facts.mark ("blocks", percentSold > mostInAuctions);
}

// The meeting of shareholders that is called today and held three weeks later. The first one after a year decides on the report of that year.
void Reporter::tellMeeting()
{
    const int dayOfMeeting = tradingDayNumber (article.time + 21 * secondsPerDay);
    const auto date = midnightOf (dayOfMeeting);
    const int year = yearOf (date), month = monthOfYear (date);
    const bool isLastYearReported = ! yearlyResults.empty() && yearOf (yearlyResults.back().year) == year - 1;
    const bool isAnnual = month <= 6 && isLastYearReported;
    constexpr const char* numbersByQuarter[] { "一", "一", "二", "三" };           // of all other meetings within a year
    const auto number = std::string ("第") + numbersByQuarter[(month - 1) / 3] + "次";
    tell ("meeting", isAnnual ? std::to_string (year - 1) + "年年度股东大会" : std::to_string (year) + "年" + number + "临时股东大会");
    tell ("meetingDate", fullDayText (date));
    tell ("recordDate", fullDayText (midnightOf (dayOfMeeting - 5)));    // who has shares on that evening may vote
    tellProposals();
}

// A large shareholder pledges some of his shares for a loan. How many is made up: half a percent or more of all shares of the company.
void Reporter::tellPledge()
{
    const double allShares = allSharesBefore (beijingMidnight (article.time));
    if (allShares <= 0)
        return;
    const double tenThousandsPledged = std::floor (allShares * (0.005 + 0.02 * randomFraction (Choice::pledgedShares)) / 1e4);
    const double pledged = 1e4 * tenThousandsPledged;
    const double held = allShares * (0.06 + 0.2 * randomFraction (Choice::pledgersShares));
    const auto number = fixedText (tenThousandsPledged, 0) + "万股";
    const auto partOfHeld = percentText (100 * pledged / held), partOfAll = percentText (100 * pledged / allShares);
    tell ("pledgedPart", partOfAll);
    facts.show ("pledge", { .columns = { "股东", "质押股数", "占其所持", "占总股本", "用途" },
                            .rows = { { {}, { { "持股5%以上股东" }, { number }, { partOfHeld }, { partOfAll }, { "自身资金需求" } } } } });
}

// The company has changed its entry in the public register.
void Reporter::tellRegistration()
{
    const auto* region = exchange.sectorOf (about.code, blockKinds::region);
    const auto* industry = exchange.industryOf (about.code);
    const std::string place = region != nullptr ? region->name : "", industryName = industry != nullptr ? industry->name : "";
    const double allShares = allSharesBefore (beijingMidnight (article.time));
    tell ("place", place);
    if (allShares > 0)
        facts.show ("registration", { .columns = { "项目", "登记内容" },
                                      .rows = { { {}, { { "证券简称" }, { article.name } } },
                                                { {}, { { "注册资本" }, { moneyText (allShares) } } },   // each share stands for one yuan
                                                { {}, { { "注册地" }, { place } } },
                                                { {}, { { "所属行业" }, { industryName } } } } });
}

// How many shares a company has in all, as of the last day with trade before `day`. 0: it had none yet.
double Reporter::allSharesBefore (int64_t day) const
{
    const auto lastBar = exchange.dayBars (about.code, 1, day);
    return lastBar.empty() ? 0 : quoteOn (lastBar[0].time).totalShares;
}

// The company answers for a loan of its subsidiary. The sum is made up: some percent of what the company owned at the end of the reported year.
void Reporter::tellGuarantee()
{
    const auto reportedYear = facts.textOf ("year");
    for (const auto& report : exchange.annualReports (about.code, 5))
    {
        const bool isOfReportedYear = std::to_string (report.year) == reportedYear;
        if (! isOfReportedYear || report.equity <= 0)
            continue;
        const double guarantee = roundedTo (1e7, report.equity * (0.005 + 0.025 * randomFraction (Choice::guarantee)));
        facts.mark ("guaranteed");
        tell ("guarantee", moneyText (guarantee));
        tell ("guaranteePart", percentText (100 * guarantee / report.equity));
    }
}

// The company got a subsidy. Its sum is made up: some percent of the last year's profit.
void Reporter::tellSubsidy()
{
    const double profit = yearlyResults.back().profit;
    const double subsidy = roundedTo (1e4, profit * (0.01 + 0.06 * randomFraction (Choice::subsidy)));
    tell ("subsidy", moneyText (subsidy));
    tell ("subsidyPart", percentText (100 * subsidy / profit));
}

// The company has put cash that it doesn't need into a bank for some months. The sum is made up: some percent of the last year's income.
void Reporter::tellInvestment()
{
    const double invested = roundedTo (1e7, yearlyResults.back().income * (0.01 + 0.04 * randomFraction (Choice::investment)));
    const std::string time = randomFraction (Choice::investmentTime) < 0.5 ? "91天" : "182天";
    const auto yield = fixedText (1.6 + 0.8 * randomFraction (Choice::investmentYield), 2) + "%";
    tell ("invested", moneyText (invested));
    facts.show ("cash", { .columns = { "产品类型", "金额", "期限", "预期年化收益率" },
                          .rows = { { {}, { { "保本浮动收益" }, { moneyText (invested) }, { time }, { yield } } } } });
}

// Three proposals in a row, beginning with a random one: what the board asks the shareholders to decide, and how the board itself has voted.
void Reporter::tellProposals()
{
    struct Proposal { const char* shortName; const char* name; };
    constexpr Proposal proposals[] {
        { "修订公司章程", "关于修订公司章程的议案" },
        { "选举独立董事", "关于选举独立董事的议案" },
        { "续聘会计师事务所", "关于续聘会计师事务所的议案" },
        { "日常关联交易", "关于日常关联交易预计的议案" },
        { "现金管理", "关于使用闲置自有资金进行现金管理的议案" },
        { "调整独立董事津贴", "关于调整独立董事津贴的议案" }
    };
    const auto first = static_cast<size_t> (randomFraction (Choice::firstProposal) * static_cast<double> (std::size (proposals)));
    Exhibit asked { .columns = { "议案", "投票股东" } }, votes { .columns = { "议案", "同意", "反对", "弃权" } };
    for (size_t i = 0; i < 3; ++i)
    {
        const std::string name = proposals[(first + i) % std::size (proposals)].name;
        asked.rows.push_back ({ {}, { { name }, { "A股股东" } } });
        votes.rows.push_back ({ {}, { { name }, { "9" }, { "0" }, { "0" } } });          // all nine members of the board agree
    }
    tell ("date", fullDayText (midnightOf (tradingDayNumber (article.time))));  // an announcement may appear at a weekend, but the board meets before
    tell ("proposal", proposals[first].shortName);
    facts.show ("proposals", std::move (asked));
    facts.show ("votes", std::move (votes));
}

// What some shares cost if they are bought on several days, always in the middle between the highest and the lowest price of the day.
static double costOf (double shares, std::span<const v1::HisQuote> days)
{
    double sumOfPrices = 0;
    for (const auto& day : days)
        sumOfPrices += (day.high + day.low) / 2;
    return shares * sumOfPrices / static_cast<double> (days.size());
}

// Tells how many of its own shares the company has bought in the last months, and what it has paid for them.
void Reporter::tellBuyback (int months)
{
    facts.mark ("buyback");
    const auto today = beijingMidnight (article.time), start = monthStart (today, months), end = monthStart (today, 0);
    const double allShares = allSharesBefore (end), tradable = exchange.circulatingSharesOn (about.code, end);
    if (allShares <= 0 || tradable <= 0)
        return;
    auto days = exchange.dayBars (about.code, 200, end);
    std::erase_if (days, [&] (const v1::HisQuote& day) { return day.time < start || day.volume <= 0; });

    double shares = 0, money = 0;
    for (int monthsBack = months; monthsBack > 0; --monthsBack)
    {
        const auto month = monthStart (today, monthsBack), nextMonth = monthStart (today, monthsBack - 1);
        const auto firstDay = std::ranges::lower_bound (days, month, {}, &v1::HisQuote::time);
        const auto endOfMonth = std::ranges::lower_bound (days, nextMonth, {}, &v1::HisQuote::time);
        if (firstDay == endOfMonth)                      // there was no trade
            continue;
        // Each month, the company buys a made-up part of its shares. It is the same in each article, and there may have been fewer shares then.
        const auto bitsOfMonth = randomBits (hashText (about.code), static_cast<uint64_t> (monthNumber (month)), 0xb4b);
        const double allSharesThen = allShares * exchange.circulatingSharesOn (about.code, month) / tradable;
        const double bought = 100 * std::floor (allSharesThen * (0.0008 + 0.002 * market::randomFraction (bitsOfMonth)) / 100);      // whole lots
        shares += bought;
        money += costOf (bought, { firstDay, endOfMonth });
    }
    if (shares <= 0)
        return;
    tell ("firstMonth", fullDayText (start));
    tell ("monthEnd", fullDayText (end - secondsPerDay));
    tell ("lowest", fixedText (std::ranges::min (days, {}, &v1::HisQuote::low).low, about.decimals));
    tell ("highest", fixedText (std::ranges::max (days, {}, &v1::HisQuote::high).high, about.decimals));
    tell ("boughtBack", fixedText (shares / 1e4, 2));    // in ten thousands
    tell ("boughtPart", percentText (100 * shares / allShares));
    tell ("boughtMoney", moneyText (money));
}
} // namespace market
