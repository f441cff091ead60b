// What announcements tell: meetings, pledged shares, guarantees, shares that a company buys back.
#include <algorithm>

#include "ArticleReporter.h"
#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr Mark fitsAnyCompany = "directorResigns";
// What companies announce in turn. Where a company's business is unfit for a formality, another one takes its place: a bank gives no guarantees.
struct Formality { Mark mark; unsigned unfitBusinesses = 0; Mark substitute = fitsAnyCompany; };
constexpr Formality formalities[] {
    { "meeting" }, { "pledge" }, { "subsidy", finance }, { "guarantee", finance, "accountingRules" }, { "boardMeeting" },
    { "cashInvestment", finance, "registration" }, { "saleByShareholder" }, { "patent", finance | retail | transport | ordinary, "pledge" },
    { "accountingRules" }, { "directorResigns" }, { "registration" }
};
bool suits (const Formality& formality, unsigned businesses) { return (formality.unfitBusinesses & businesses) == 0; }

// Rounds a sum of money to a whole number of steps, but never to nothing.
double roundedTo (double step, double money) { return std::max (1.0, std::round (money / step)) * step; }
} // namespace

// Chooses an ordinary announcement of a company, such as an invitation to a meeting. They take turns, but each must suit the company.
Mark Reporter::nextFormality() const
{
    const auto& next = formalities[numberOfFormality (security, today) % std::size (formalities)];
    const auto lastYear = yearlyResults.empty() ? YearFigures() : yearlyResults.back();
    const bool lacksMoney = (next.mark == "cashInvestment" && lastYear.income <= 0) || (next.mark == "subsidy" && lastYear.profit <= 0);
    if (lacksMoney)
        return fitsAnyCompany;
    return suits (next, businesses()) ? next.mark : next.substitute;
}

// Makes up an ordinary announcement of a company: on a meeting, a guarantee or a patent, for instance.
void Reporter::tellFormalities()
{
    tellResults();
    const int monthsOfBuyback = monthsOfAnnouncedBuyback (security, PlannedDay (today));
    if (monthsOfBuyback > 0)
        return tellBuyback (monthsOfBuyback);
    const Mark formality = nextFormality();
    facts.mark (formality);
    tellFiguresOf (formality);
}

void Reporter::tellFiguresOf (Mark formality)
{
    struct Figures { Mark formality; void (Reporter::*tell)(); };
    constexpr Figures allFigures[] {
        { "patent", &Reporter::tellPatents }, { "subsidy", &Reporter::tellSubsidy }, { "cashInvestment", &Reporter::tellInvestment },
        { "meeting", &Reporter::tellMeeting }, { "boardMeeting", &Reporter::tellProposals }, { "registration", &Reporter::tellRegistration },
        { "pledge", &Reporter::tellPledge }, { "guarantee", &Reporter::tellGuarantee }, { "saleByShareholder", &Reporter::tellSaleByShareholder }
    };
    for (const auto& figures : allFigures)
        if (figures.formality == formality)
            (this->*figures.tell)();
}

void Reporter::tellPatents() { tell ("patents", std::to_string (2 + static_cast<int> (9 * randomFraction (Choice::patents)))); }

// Makes up that a large shareholder is going to sell a part of the company: 0.5%, 1%, 1.5% or 2%.
void Reporter::tellSaleByShareholder()
{
    const double percentSold = 0.5 + 0.5 * std::floor (4 * randomFraction (Choice::percentSold));
    constexpr double mostInAuctions = 1;                 // percent within three months; what is more must be sold in large blocks
    tell ("partForSale", fixedText (percentSold, 1) + "%");
    facts.mark ("inBlocks", percentSold > mostInAuctions);
}

// Makes up an invitation to a meeting of shareholders in three weeks: the yearly one if the last year's report is out, or an extraordinary one.
void Reporter::tellMeeting()
{
    constexpr int daysUntilMeeting = 21;
    const int tradingDayOfMeeting = tradingDayNumber (article.time + daysUntilMeeting * secondsPerDay);
    const auto date = midnightOf (tradingDayOfMeeting), recordDate = midnightOf (tradingDayOfMeeting - 5);       // who owns shares then may vote
    const int year = yearOf (date), month = monthOfYear (date);
    const bool isLastYearReported = ! yearlyResults.empty() && lastReportedYear() == year - 1;
    const bool isYearlyMeeting = month <= 6 && isLastYearReported;       // the yearly meeting must be held by the end of June
    const std::string numberWithinYear = month <= 6 ? "一" : month <= 9 ? "二" : "三";    // first, second or third extraordinary meeting
    const auto yearlyMeeting = std::to_string (year - 1) + "年年度股东大会";
    const auto extraordinaryMeeting = std::to_string (year) + "年第" + numberWithinYear + "次临时股东大会";
    tell ("meeting", isYearlyMeeting ? yearlyMeeting : extraordinaryMeeting);
    tell ("meetingDate", fullDayText (date));
    tell ("recordDate", fullDayText (recordDate));
    tellProposals();
}

// Makes up that a large shareholder pledges some of his shares for a loan, and shows how many in a table.
void Reporter::tellPledge()
{
    const double allShares = allSharesBefore (today);
    if (allShares <= 0)
        return;
    const double partPledged = 0.005 + 0.02 * randomFraction (Choice::pledgedShares);            // 0.5% to 2.5% of the company
    const double partOwned = 0.06 + 0.2 * randomFraction (Choice::pledgersShares);               // 6% to 26%
    const double tenThousandsPledged = std::floor (allShares * partPledged / 1e4);               // announced as "30万股"
    const double pledged = 1e4 * tenThousandsPledged;
    const double ownedByPledger = allShares * partOwned;
    const auto number = fixedText (tenThousandsPledged, 0) + "万股";
    const auto partOfOwned = percentText (100 * pledged / ownedByPledger), partOfAll = percentText (100 * pledged / allShares);
    tell ("pledgedPart", partOfAll);
    facts.show ("pledge", { .columns = { "股东", "质押股数", "占其所持", "占总股本", "用途" },
                            .rows = { textRow ({ "持股5%以上股东", number, partOfOwned, partOfAll, "自身资金需求" }) } });
}

// Makes up that a company has renewed its entry in the public register, and shows the entry in a table.
void Reporter::tellRegistration()
{
    const auto place = exchange.sectorOf (security.code, blockKinds::region)->name, industry = exchange.industryOf (security.code)->name;
    tell ("place", place);
    const double allShares = allSharesBefore (today);
    if (allShares <= 0)
        return;
    constexpr double capitalPerShare = 1;                // yuan, whatever the share costs
    facts.show ("registration", { .columns = { "项目", "登记内容" },
                                  .rows = { textRow ({ "证券简称", article.name }), textRow ({ "注册资本", moneyText (capitalPerShare * allShares) }),
                                            textRow ({ "注册地", place }), textRow ({ "所属行业", industry }) } });
}

// How many shares a company has in all, as of the last day with trade before `day`. 0: it had none yet.
double Reporter::allSharesBefore (int64_t day) const
{
    const auto lastBar = lastBarBefore (day);
    return lastBar ? quoteOn (lastBar->time).totalShares : 0;
}

// Makes up that a company guarantees a loan of its subsidiary. The sum is a part of the company's equity at the end of the last reported year.
void Reporter::tellGuarantee()
{
    const auto reports = exchange.annualReports (security.code, 5);      // of the last five years
    const auto reportedYear = facts.textOf ("year");     // the last one whose results are published
    const auto report = std::ranges::find (reports, reportedYear, [] (const AnnualReport& each) { return std::to_string (each.year); });
    if (report == reports.end() || report->equity <= 0)
        return;
    const double partOfEquity = 0.005 + 0.025 * randomFraction (Choice::guarantee);              // 0.5% to 3%
    const double guarantee = roundedTo (1e7, report->equity * partOfEquity);
    facts.mark ("guaranteed");
    tell ("guarantee", moneyText (guarantee));
    tell ("guaranteePart", percentText (100 * guarantee / report->equity));
}

// Tells that the company got a subsidy. The sum is made up: between 1% and 7% of the last year's profit.
void Reporter::tellSubsidy()
{
    const double profit = yearlyResults.back().profit;
    const double subsidy = roundedTo (1e4, profit * (0.01 + 0.06 * randomFraction (Choice::subsidy)));
    tell ("subsidy", moneyText (subsidy));
    tell ("subsidyPart", percentText (100 * subsidy / profit));
}

// Makes up that a company has put spare cash into a bank for some months: between 1% and 5% of the last year's income.
void Reporter::tellInvestment()
{
    const double partOfIncome = 0.01 + 0.04 * randomFraction (Choice::investment);
    const double invested = roundedTo (1e7, yearlyResults.back().income * partOfIncome);
    const std::string duration = randomFraction (Choice::investmentTime) < 0.5 ? "91天" : "182天";        // three months, or six
    const auto yield = fixedText (1.6 + 0.8 * randomFraction (Choice::investmentYield), 2) + "%";
    tell ("invested", moneyText (invested));
    facts.show ("cash", { .columns = { "产品类型", "金额", "期限", "预期年化收益率" },
                          .rows = { textRow ({ "保本浮动收益", moneyText (invested), duration, yield }) } });
}

struct Proposal { const char* shortName; const char* name; };
constexpr Proposal proposals[] {
    { "修订公司章程", "关于修订公司章程的议案" },
    { "选举独立董事", "关于选举独立董事的议案" },
    { "续聘会计师事务所", "关于续聘会计师事务所的议案" },
    { "日常关联交易", "关于日常关联交易预计的议案" },
    { "现金管理", "关于使用闲置自有资金进行现金管理的议案" },
    { "调整独立董事津贴", "关于调整独立董事津贴的议案" }
};

// Makes up three proposals on which a company's shareholders are going to vote.
void Reporter::tellProposals()
{
    const auto first = static_cast<size_t> (randomFraction (Choice::firstProposal) * static_cast<double> (std::size (proposals)));
    Exhibit votesOfShareholders { .columns = { "议案", "投票股东" } }, votesOfBoard { .columns = { "议案", "同意", "反对", "弃权" } };
    for (size_t i = first; i < first + 3; ++i)
    {
        const auto& proposal = proposals[i % std::size (proposals)];
        votesOfShareholders.rows.push_back (textRow ({ proposal.name, "A股股东" }));
        votesOfBoard.rows.push_back (textRow ({ proposal.name, "9", "0", "0" }));
    }
    tell ("date", fullDayText (midnightOf (tradingDayNumber (article.time))));
    tell ("proposal", proposals[first].shortName);
    facts.show ("proposals", std::move (votesOfShareholders));
    facts.show ("votes", std::move (votesOfBoard));
}

static std::span<const v1::HisQuote> daysOfMonth (std::span<const v1::HisQuote> days, int month)
{
    return std::ranges::equal_range (days, month, {}, [] (const v1::HisQuote& day) { return monthNumber (day.time); });
}

// What shares cost at the average price of some days.
static double costOf (double shares, std::span<const v1::HisQuote> days)
{
    double sumOfPrices = 0;
    for (const auto& day : days)
        sumOfPrices += (day.high + day.low) / 2;
    return shares * sumOfPrices / static_cast<double> (days.size());
}

// How many of its own shares the company buys in a month. The number is made up, and the same in all articles: some thousandths of all shares.
double Reporter::sharesBoughtIn (int month, double allShares) const
{
    constexpr uint64_t buybacks = 0xb4b;                 // gives them random numbers of their own
    const auto bits = randomBits (hashText (security.code), static_cast<uint64_t> (month), buybacks);
    constexpr double sharesPerLot = 100;                 // only whole lots can be bought
    return sharesPerLot * std::floor (allShares * (0.0008 + 0.002 * market::randomFraction (bits)) / sharesPerLot);
}

// Makes up how many of its own shares a company has bought in the last months, and what it paid for them.
void Reporter::tellBuyback (int months)
{
    facts.mark ("buyback");
    const int thisMonth = monthNumber (today);
    const auto start = firstDayOfMonth (thisMonth - months), end = firstDayOfMonth (thisMonth);
    constexpr size_t mostTradingDaysOfMonth = 23;
    auto days = exchange.dayBars (security.code, mostTradingDaysOfMonth * static_cast<size_t> (months), end);
    std::erase_if (days, [&] (const v1::HisQuote& day) { return day.time < start || day.volume <= 0; });
    const double allShares = allSharesBefore (end), tradableShares = exchange.circulatingSharesOn (security.code, end);
    if (days.empty() || allShares <= 0 || tradableShares <= 0)
        return;
    tell ("firstMonth", fullDayText (start));
    tell ("monthEnd", fullDayText (end - secondsPerDay));
    tell ("lowest", fixedText (std::ranges::min (days, {}, &v1::HisQuote::low).low, security.decimals));
    tell ("highest", fixedText (std::ranges::max (days, {}, &v1::HisQuote::high).high, security.decimals));
    tellSharesBought (months, days, allShares, tradableShares);
}

// Makes up how many of its own shares a company has bought in the last months, and adds up what they cost.
void Reporter::tellSharesBought (int months, std::span<const v1::HisQuote> days, double allSharesNow, double tradableNow)
{
    double sharesBought = 0, moneyPaid = 0;
    const int thisMonth = monthNumber (today);
    for (int month = thisMonth - months; month < thisMonth; ++month)
    {
        const auto daysWithTrade = daysOfMonth (days, month);
        if (daysWithTrade.empty())
            continue;
        const double tradableThen = exchange.circulatingSharesOn (security.code, firstDayOfMonth (month));
        const double bought = sharesBoughtIn (month, allSharesNow * tradableThen / tradableNow);
        sharesBought += bought;
        moneyPaid += costOf (bought, daysWithTrade);
    }
    tell ("boughtBack", fixedText (sharesBought / 1e4, 2));
    tell ("boughtPart", percentText (100 * sharesBought / allSharesNow));
    tell ("boughtMoney", moneyText (moneyPaid));
}
} // namespace market
