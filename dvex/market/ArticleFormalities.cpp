// What announcements tell: meetings, pledged shares, guarantees, shares that a company buys back.
#include <algorithm>

#include "ArticleReporter.h"
#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr Flag noticeOfAnyCompany = "directorResigns";
// What companies announce in turn. Where a notice doesn't suit a company's business, another one takes its place: a bank gives no guarantees.
struct Notice { Flag kind; unsigned unfitBusinesses = 0; Flag substitute = noticeOfAnyCompany; };
constexpr Notice notices[] {
    { "meeting" }, { "pledge" }, { "subsidy", finance }, { "guarantee", finance, "accountingRules" }, { "boardMeeting" },
    { "cashInvestment", finance, "registration" }, { "saleByShareholder" }, { "patent", finance | retail | transport | ordinary, "pledge" },
    { "accountingRules" }, { "directorResigns" }, { "registration" }
};
bool suits (const Notice& notice, unsigned businesses) { return (notice.unfitBusinesses & businesses) == 0; }

// Rounds a sum of money to a whole number of steps, but never to nothing.
double roundedTo (double step, double money) { return std::max (1.0, std::round (money / step)) * step; }
} // namespace

// Whether a sum of money can be made up for a company's notice. It is a part of last year's income or profit.
// After a loss, or before the company's first yearly report, there is nothing to take a part of.
static bool canInventSumOfMoney (Flag kindOfNotice, const YearFigures& lastYear)
{
    // A company invests a part of its income
    if (kindOfNotice == "cashInvestment")
        return lastYear.income > 0;

    // A subsidy is a part of the profit
    if (kindOfNotice == "subsidy")
        return lastYear.profit > 0;
    return true;
}

// Chooses what kind of notice a company publishes next, such as "meeting" for an invitation to its shareholders.
// The kinds take turns. One that doesn't suit the company is replaced: a bank, for example, has no patents.
Flag Reporter::chooseKindOfNotice() const
{
    const auto& next = itemInTurn (notices, numberOfNotice (security, today));

    // A new company has no yearly results yet: its income and profit count as 0
    const auto lastYear = yearlyResults.empty() ? YearFigures() : yearlyResults.back();

    // Some notices name a sum of money, which is made up as a part of last year's income or profit
    if (! canInventSumOfMoney (next.kind, lastYear))
        return noticeOfAnyCompany;
    return suits (next, businesses()) ? next.kind : next.substitute;
}

// The stock market is simulated, so the program invents what its companies publish. This function invents a notice,
// such as one on a new patent, or on a buyback, in which a company buys its own shares.
void Reporter::makeUpNotice()
{
    // The figures in a notice are made up to fit what the company earned in its last year
    lookUpYearlyResults();

    // During a buyback, the company reports once a month how many shares it has bought. On other days,
    // monthsOfBuyback() is 0, and the notice is about something else
    const bool reportsOnBuyback = monthsOfBuyback() > 0;
    const Flag kindOfNotice = reportsOnBuyback ? Flag ("buyback") : chooseKindOfNotice();

    // Select the prepared sentences for this kind of notice, and invent the figures that fill their gaps
    setFlag (kindOfNotice);
    makeUpFiguresOf (kindOfNotice);
}

// Makes up the figures in a company's notice, such as the number of its new patents.
// The kind of notice is a flag, which is a short text. Some kinds have no figures: nothing happens for them.
void Reporter::makeUpFiguresOf (Flag kindOfNotice)
{
    struct Writer { Flag kindOfNotice; void (Reporter::*makeUpFigures)(); };
    constexpr Writer writers[] {
        { "patent", &Reporter::describePatents }, { "subsidy", &Reporter::describeSubsidy }, { "meeting", &Reporter::describeMeeting },
        { "cashInvestment", &Reporter::describeInvestment }, { "boardMeeting", &Reporter::describeProposals },
        { "registration", &Reporter::describeRegistration }, { "guarantee", &Reporter::describeGuarantee },
        { "pledge", &Reporter::describePledge }, { "saleByShareholder", &Reporter::describeSaleByShareholder },
        { "buyback", &Reporter::describeBuyback }
    };
    for (const auto& writer : writers)
        if (writer.kindOfNotice == kindOfNotice)
            (this->*writer.makeUpFigures)();
}

// Makes up that a large shareholder is going to sell a part of the company: 0.5%, 1%, 1.5% or 2%.
void Reporter::describeSaleByShareholder()
{
    const double percentSold = 0.5 + 0.5 * std::floor (4 * randomFraction (Choice::percentSold));
    setText ("partForSale", fixedText (percentSold, 1) + "%");
    setFlag ("inBlocks", percentSold > 1);               // more than 1% can't be sold in auctions
}

// Names a meeting of shareholders: the yearly one ("2025年年度股东大会"), or the first, second or third special one of this year.
static std::string nameOfMeeting (int64_t date, int lastReportedYear)
{
    const int month = monthOfYear (date), lastYear = yearOf (date) - 1;
    const auto thisYear = std::to_string (yearOf (date));
    if (month > 6)
        return thisYear + (month > 9 ? "年第三次临时股东大会" : "年第二次临时股东大会");
    if (lastReportedYear == lastYear)                    // the yearly meeting discusses the report on last year
        return std::to_string (lastYear) + "年年度股东大会";
    return thisYear + "年第一次临时股东大会";
}

// Makes up an invitation to a meeting of shareholders in three weeks.
void Reporter::describeMeeting()
{
    const int dayOfMeeting = tradingDayNumber (article.time + 21 * secondsPerDay);
    setText ("meeting", nameOfMeeting (midnightOf (dayOfMeeting), lastReportedYear()));
    setText ("meetingDate", fullDayText (midnightOf (dayOfMeeting)));
    setText ("recordDate", fullDayText (midnightOf (dayOfMeeting - 5))); // who owns shares then may vote
    describeProposals();
}

// Makes up that a large shareholder pledges some of his shares for a loan, and shows how many in a table.
void Reporter::describePledge()
{
    const double allShares = allSharesBefore (today);
    if (allShares <= 0)
        return;
    const double partPledged = 0.005 + 0.02 * randomFraction (Choice::pledgedShares);            // 0.5% to 2.5% of the company
    const double partOwned = 0.06 + 0.2 * randomFraction (Choice::pledgersShares);               // 6% to 26%
    const double tenThousandsPledged = std::floor (allShares * partPledged / 1e4);               // announced as "30万股"
    const double pledged = 1e4 * tenThousandsPledged;
    const auto partOfOwned = percentText (100 * pledged / (allShares * partOwned)), partOfAll = percentText (100 * pledged / allShares);
    setText ("pledgedPart", partOfAll);
    addExhibit ("pledge", { .columns = { "股东", "质押股数", "占其所持", "占总股本", "用途" },
                            .rows = { textRow ({ "持股5%以上股东", fixedText (tenThousandsPledged, 0) + "万股", partOfOwned, partOfAll, "自身资金需求" }) } });
}

// Finds what a company announces of its entry in the public register: its name, capital, place and industry.
// The registered capital is one yuan for each share, whatever the share costs on the stock exchange.
void Reporter::describeRegistration()
{
    // A sector is a group of shares, such as those of all companies in a region
    const auto place = exchange.sectorOf (security.code, blockKinds::region)->name;
    const auto industry = exchange.industryOf (security.code)->name;
    const double capital = allSharesBefore (today);

    // This text fills a gap in the sentences of the announcement
    setText ("place", place);

    // Before the first day of trade, the number of shares isn't known
    if (capital > 0)
        addExhibit ("registration", { .columns = { "项目", "登记内容" },
                                      .rows = { textRow ({ "证券简称", article.name }), textRow ({ "注册资本", moneyText (capital) }),
                                                textRow ({ "注册地", place }), textRow ({ "所属行业", industry }) } });
}

// How many shares a company has in all, as of the last day with trade before `day`. 0: it had none yet.
double Reporter::allSharesBefore (int64_t day) const
{
    const auto lastBar = lastBarBefore (day);
    return lastBar ? quoteOn (lastBar->time).totalShares : 0;
}

// Makes up that a company guarantees a loan of its subsidiary. The sum is between 0.5% and 3% of the company's equity.
void Reporter::describeGuarantee()
{
    if (! areYearlyResultsKnown())
        return;
    const auto reports = exchange.annualReports (security.code, 5);      // of the last five years
    const auto lastReport = std::ranges::find (reports, lastReportedYear(), &AnnualReport::year);
    if (lastReport == reports.end() || lastReport->equity <= 0)
        return;
    const double guarantee = roundedTo (1e7, lastReport->equity * (0.005 + 0.025 * randomFraction (Choice::guarantee)));
    setFlag ("guaranteed");
    setText ("guarantee", moneyText (guarantee));
    setText ("guaranteePart", percentText (100 * guarantee / lastReport->equity));
}

// Tells that the company got a subsidy. The sum is made up: between 1% and 7% of the last year's profit.
void Reporter::describeSubsidy()
{
    const double profit = yearlyResults.back().profit;
    const double subsidy = roundedTo (1e4, profit * (0.01 + 0.06 * randomFraction (Choice::subsidy)));
    setText ("subsidy", moneyText (subsidy));
    setText ("subsidyPart", percentText (100 * subsidy / profit));
}

// Makes up that a company has put spare cash into a bank for some months: between 1% and 5% of the last year's income.
void Reporter::describeInvestment()
{
    const double invested = roundedTo (1e7, yearlyResults.back().income * (0.01 + 0.04 * randomFraction (Choice::investment)));
    const std::string duration = randomFraction (Choice::investmentTime) < 0.5 ? "91天" : "182天";        // three months, or six
    const auto yield = fixedText (1.6 + 0.8 * randomFraction (Choice::investmentYield), 2) + "%";
    setText ("invested", moneyText (invested));
    addExhibit ("cash", { .columns = { "产品类型", "金额", "期限", "预期年化收益率" },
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
void Reporter::describeProposals()
{
    const auto first = static_cast<size_t> (randomFraction (Choice::firstProposal) * static_cast<double> (std::size (proposals)));
    Exhibit votesOfShareholders { .columns = { "议案", "投票股东" } }, votesOfBoard { .columns = { "议案", "同意", "反对", "弃权" } };
    for (size_t i = first; i < first + 3; ++i)
    {
        const auto& proposal = proposals[i % std::size (proposals)];
        votesOfShareholders.rows.push_back (textRow ({ proposal.name, "A股股东" }));
        votesOfBoard.rows.push_back (textRow ({ proposal.name, "9", "0", "0" }));
    }
    setText ("date", fullDayText (midnightOf (tradingDayNumber (article.time))));
    setText ("proposal", proposals[first].shortName);
    addExhibit ("proposals", std::move (votesOfShareholders));
    addExhibit ("votes", std::move (votesOfBoard));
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

// Estimates how many shares a company had in an earlier month. If it had 10% fewer tradable shares in that month
// than now, it is taken to have had 10% fewer shares in all.
double Reporter::estimateAllSharesIn (int month, double allSharesNow, double tradableSharesNow) const
{
    return allSharesNow * exchange.circulatingSharesOn (security.code, firstDayOfMonth (month)) / tradableSharesNow;
}

// Makes up how many of its own shares a company bought in a month: between 0.08% and 0.28% of all its shares.
// The same company and month always give the same number. `month` counts on from year to year: it isn't 1 to 12.
static double sharesBoughtIn (int month, const std::string& codeOfCompany, double allShares)
{
    // Any number that isn't used elsewhere: it gives buybacks random numbers of their own
    constexpr uint64_t forBuybacks = 0xb4b;
    const double partBought = 0.0008 + 0.002 * randomFraction (hashText (codeOfCompany), static_cast<uint64_t> (month), forBuybacks);

    // Shares are bought by the hundred
    return 100 * std::floor (allShares * partBought / 100);
}

// Tells in an announcement how many of its own shares a company has bought back in the last months, what the shares
// cost, and how low and high their price was. The program invents how many shares were bought.
void Reporter::describeBuyback()
{
    // The announcement covers whole months: from the first day of the buyback to the end of last month
    const auto firstDay = firstDayOfMonth (monthNumber (today) - monthsOfBuyback());
    const auto startOfThisMonth = firstDayOfMonth (monthNumber (today));

    // Trading days are numbered. The difference of two numbers says how many trading days the announcement covers
    const int tradingDays = firstTradingDayFrom (startOfThisMonth) - firstTradingDayFrom (firstDay);

    // Get the share's prices on the trading days of the buyback. If the share wasn't traded on some of these days,
    // dayBars() returns earlier days instead: remove what was before the buyback
    auto days = exchange.dayBars (security.code, static_cast<size_t> (tradingDays), startOfThisMonth);
    std::erase_if (days, [&] (const v1::HisQuote& day) { return day.time < firstDay; });

    // When this month began: how many shares the company had, and how many of its shares could be traded
    const double allShares = allSharesBefore (startOfThisMonth);
    const double tradableShares = exchange.circulatingSharesOn (security.code, startOfThisMonth);
    if (days.empty() || allShares <= 0 || tradableShares <= 0)
        return;
    describeSharesBought (days, allShares, tradableShares);

    // The prepared sentences of the announcement have gaps for facts: "{lowest}" becomes the lowest price
    setText ("firstMonth", fullDayText (firstDay));
    setText ("monthEnd", fullDayText (startOfThisMonth - secondsPerDay));
    setText ("lowest", fixedText (std::ranges::min (days, {}, &v1::HisQuote::low).low, security.decimals));
    setText ("highest", fixedText (std::ranges::max (days, {}, &v1::HisQuote::high).high, security.decimals));
}

// Invents for an announcement how many of its own shares a company has bought since its buyback began, and what the
// company paid. `days` has the share's prices since the buyback began. Only some of all shares are tradable.
void Reporter::describeSharesBought (std::span<const v1::HisQuote> days, double allSharesNow, double tradableSharesNow)
{
    double sharesBought = 0, moneyPaid = 0;

    // Months are numbered on from year to year. The month of the announcement isn't over, and is left out
    for (int month = monthNumber (days.front().time); month < monthNumber (today); ++month)
    {
        const auto daysWithTrade = daysOfMonth (days, month);
        if (daysWithTrade.empty())
            continue;
        const double allSharesThen = estimateAllSharesIn (month, allSharesNow, tradableSharesNow);
        const double boughtInMonth = sharesBoughtIn (month, security.code, allSharesThen);
        sharesBought += boughtInMonth;
        moneyPaid += costOf (boughtInMonth, daysWithTrade);
    }

    // The announcement counts shares in units of ten thousand
    setText ("boughtBack", fixedText (sharesBought / 1e4, 2));
    setText ("boughtPart", percentText (100 * sharesBought / allSharesNow));
    setText ("boughtMoney", moneyText (moneyPaid));
}
} // namespace market
