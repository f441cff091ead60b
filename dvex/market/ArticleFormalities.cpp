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
// The mark of each kind, in turn; all have a headline of their own.
constexpr Mark kinds[] {
    "meeting", "pledge", "subsidy", "guarantee", "board", "cash", "reduction", "patent", "accounting", "director", "registration"
};

int64_t monthStart (int64_t day, int monthsBack) { return firstDayOfMonth (monthNumber (day) - monthsBack); }
} // namespace

// Companies announce formalities in turn. One that doesn't fit gives way to another: a bank gives no guarantees. Both sums are of the last year.
Mark Reporter::nextFormality (int64_t day, double income, double profit) const
{
    const Mark next = kinds[numberOfNotice (about, day) % std::size (kinds)];
    const auto ownBusinesses = businesses();
    const bool isFinance = ownBusinesses == finance;
    const bool hasPatents = (ownBusinesses & (finance | retail | transport | ordinary)) == 0;
    if ((next == "cash" && income <= 0) || (next == "subsidy" && (profit <= 0 || isFinance)))
        return "director";
    if (next == "cash" && isFinance)
        return "registration";
    if (next == "guarantee" && isFinance)
        return "accounting";
    if (next == "patent" && ! hasPatents)
        return "pledge";
    return next;
}

// Finds what an announcement tells that the law asks for, such as a meeting, a guarantee or a patent.
void Reporter::tellFormalities()
{
    const auto day = beijingMidnight (article.time);
    if (const int months = buybackMonthsToldOn (about, day); months > 0)
        return tellBuyback (months);

    const double income = yearlyResults.empty() ? 0 : yearlyResults.back().income;
    const double profit = yearlyResults.empty() ? 0 : yearlyResults.back().profit;
    facts.mark (nextFormality (day, income, profit));
    if (const auto* region = exchange.blockOf (about.code, blockKinds::region))
        tell ("place", region->name);
    const auto newestTradingDay = midnightOf (dayNumber (day));          // an announcement may appear at a weekend
    tell ("date", fullDayText (newestTradingDay));
    tell ("patents", std::to_string (2 + static_cast<int> (9 * randomFraction (Choice::patents))));
    const double percentSold = 0.5 + 0.5 * std::floor (4 * randomFraction (Choice::reducedPart));
    tell ("reducedPart", fixedText (percentSold, 1) + "%");
    constexpr double mostInAuctions = 1;                 // percent within three months; what is more must be sold in large blocks
    facts.mark ("blocks", percentSold > mostInAuctions);
    tellCash (income, profit);
    tellMeeting (day);
    tellProposals();
    if (facts.has ("guarantee"))
        tellGuarantee();

    const auto bars = exchange.dayBars (about.code, 1, day);
    const double shares = bars.empty() ? 0 : quoteOn (bars[0].time).totalShares;
    if (shares > 0 && facts.has ("pledge"))
        tellPledge (shares);
    if (shares > 0 && facts.has ("registration"))
        tellRegistration (shares);
}

// The meeting of shareholders that is called on this day and held three weeks later.
void Reporter::tellMeeting (int64_t day)
{
    const int dayOfMeeting = dayNumber (day + 21 * secondsPerDay);
    const auto date = midnightOf (dayOfMeeting);
    const int year = yearOf (date), month = monthOfYear (date);
    const bool isLastYearReported = ! yearlyResults.empty() && yearOf (yearlyResults.back().year) == year - 1;
    const bool isAnnual = month <= 6 && isLastYearReported;              // the yearly meeting decides on the year's report
    const std::string number = month < 7 ? "一" : month < 10 ? "二" : "三";
    tell ("meeting", isAnnual ? std::to_string (year - 1) + "年年度股东大会" : std::to_string (year) + "年第" + number + "次临时股东大会");
    tell ("meetingDate", fullDayText (date));
    tell ("recordDate", fullDayText (midnightOf (dayOfMeeting - 5)));
}

// A large shareholder pledges some of his shares for a loan. How many is made up: half a percent or more of all shares of the company.
void Reporter::tellPledge (double allShares)
{
    const double pledged = std::floor (allShares * (0.005 + 0.02 * randomFraction (Choice::pledgedShares)) / 1e4) * 1e4;
    const double held = allShares * (0.06 + 0.2 * randomFraction (Choice::pledgersShares));
    const auto number = fixedText (pledged / 1e4, 0) + "万股";
    const auto partOfHeld = percentText (100 * pledged / held), partOfAll = percentText (100 * pledged / allShares);
    tell ("pledgedPart", partOfAll);
    facts.show ("pledge", { .columns = { "股东", "质押股数", "占其所持", "占总股本", "用途" },
                            .rows = { { {}, { { "持股5%以上股东" }, { number }, { partOfHeld }, { partOfAll }, { "自身资金需求" } } } } });
}

void Reporter::tellRegistration (double allShares)
{
    const auto* industry = exchange.industryOf (about.code);
    facts.show ("registration", { .columns = { "项目", "登记内容" },
                                  .rows = { { {}, { { "证券简称" }, { article.name } } },
                                            { {}, { { "注册资本" }, { moneyText (allShares) } } },       // each share stands for one yuan
                                            { {}, { { "注册地" }, { facts.textOf ("place") } } },
                                            { {}, { { "所属行业" }, { industry != nullptr ? industry->name : "" } } } } });
}

// The company answers for a loan of its subsidiary. The sum is made up: some percent of what the company owned at the end of the reported year.
void Reporter::tellGuarantee()
{
    const auto reportedYear = facts.textOf ("year");
    for (const auto& report : exchange.annualReports (about.code, 5))
        if (std::to_string (report.year) == reportedYear && report.equity > 0)
        {
            const double sum = report.equity * (0.005 + 0.025 * randomFraction (Choice::guarantee));
            const double guarantee = std::max (1.0, std::round (sum / 1e7)) * 1e7;               // in tens of millions
            facts.mark ("guaranteed");
            tell ("guarantee", moneyText (guarantee));
            tell ("guaranteePart", percentText (100 * guarantee / report.equity));
        }
}

// Made-up sums that fit the last year's income and profit: a subsidy that the company got, and cash that it invested for some months.
void Reporter::tellCash (double income, double profit)
{
    if (profit > 0)
    {
        const double subsidy = std::max (1.0, std::round (profit * (0.01 + 0.06 * randomFraction (Choice::subsidy)) / 1e4)) * 1e4;
        tell ("subsidy", moneyText (subsidy));
        tell ("subsidyPart", percentText (100 * subsidy / profit));
    }
    const double invested = std::max (1.0, std::round (income * (0.01 + 0.04 * randomFraction (Choice::investment)) / 1e7)) * 1e7;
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
        votes.rows.push_back ({ {}, { { name }, { "9" }, { "0" }, { "0" } } });
    }
    tell ("proposal", proposals[first].shortName);
    facts.show ("proposals", std::move (asked));
    facts.show ("votes", std::move (votes));
}

// Adds up what the company has paid for its own shares in the last `months` months. A month's purchases are the same in each of its articles.
void Reporter::tellBuyback (int months)
{
    facts.mark ("buyback");
    const auto day = beijingMidnight (article.time), start = monthStart (day, months), end = monthStart (day, 0);
    const auto bars = exchange.dayBars (about.code, 200, end);
    const double allShares = bars.empty() ? 0 : quoteOn (bars.back().time).totalShares;
    const double tradable = exchange.capitalOn (about.code, end);
    if (allShares <= 0 || tradable <= 0)
        return;
    double shares = 0, money = 0, lowest = 0, highest = 0;
    for (int monthsBack = months; monthsBack > 0; --monthsBack)
    {
        const auto month = monthStart (day, monthsBack), nextMonth = monthStart (day, monthsBack - 1);
        double sumOfPrices = 0;
        int daysOfTrade = 0;
        for (const auto& bar : bars)
            if (bar.time >= month && bar.time < nextMonth && bar.volume > 0)
            {
                ++daysOfTrade;
                sumOfPrices += (bar.high + bar.low) / 2;
                lowest = lowest == 0 ? bar.low : std::min (lowest, bar.low);
                highest = std::max (highest, bar.high);
            }
        if (daysOfTrade == 0)
            continue;
        const double allSharesThen = allShares * exchange.capitalOn (about.code, month) / tradable;      // there were fewer before new ones came
        const auto bitsOfMonth = mix (hashText (about.code), static_cast<uint64_t> (monthNumber (month)), 0xb4b);
        const double bought = std::floor (allSharesThen * (0.0008 + 0.002 * unitOf (bitsOfMonth)) / 100) * 100;              // whole lots
        shares += bought;
        money += bought * sumOfPrices / daysOfTrade;
    }
    if (shares <= 0)
        return;
    tell ("firstMonth", fullDayText (start));
    tell ("monthEnd", fullDayText (end - secondsPerDay));
    tell ("lowest", fixedText (lowest, about.decimals));
    tell ("highest", fixedText (highest, about.decimals));
    tell ("boughtBack", fixedText (shares / 1e4, 2));
    tell ("boughtPart", percentText (100 * shares / allShares));
    tell ("boughtMoney", moneyText (money));
}
} // namespace market
