// What articles tell of companies: their results and business, who buys their shares, and how they are valued.
#include <algorithm>
#include <limits>

#include "ArticleReporter.h"
#include "Clock.h"
#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr size_t fewestDaysOfRun = 5;                    // on which investors buy, or sell; less isn't worth an article
constexpr unsigned anyButFinance = (everyBusiness & ~unsigned { finance }) | ordinary, factory = technology | material | machinery | newEnergy;

// What these industries decide differs from their neighbours: a game needs no raw material, a clinic tests no drug.
struct BusinessException { const char* industry; unsigned businesses; };
constexpr BusinessException businessExceptions[] {
    { "软件开发", media | building }, { "IT服务", media | building }, { "游戏", media },
    { "医疗器械", machinery }, { "医药商业", retail }, { "纺织制造", farming },
    { "房地产", ordinary }, { "通信服务", ordinary }, { "医疗服务", ordinary },
    { "旅游及酒店", ordinary }, { "互联网电商", ordinary }, { "公路铁路", ordinary }
};

// What companies decide or run into, in turn. The sum of money is a part of last year's income, in percent; 0: no sum is told.
struct Affair { Mark mark; unsigned businesses; double least, most; bool isHarmful = false; };
constexpr Affair affairs[] {
    { "order", factory | building | power | transport, 2, 12 },
    { "purchase", anyButFinance, 3, 15 },
    { "price", material | food | household | farming | fuel, 0, 0 },
    { "plant", factory | food | household | farming | medicine, 4, 18 },
    { "fine", factory | fuel | power | food | farming | household | medicine, 0.02, 0.3, true },
    { "drug", medicine, 2, 8 },
    { "stores", retail | household | food, 1, 4 },
    { "supply", factory | food | farming, 4, 20 },
    { "sale", anyButFinance, 2, 8 },
    { "halt", material | fuel | newEnergy | food, 0, 0, true },
    { "licence", media | technology, 1, 5 },
    { "placement", anyButFinance, 6, 25 },
    { "land", factory | food | household | medicine, 1, 6 },
    { "lostOrder", factory | food | household, 3, 12, true },
    { "abroad", factory | medicine | building, 1, 8 },
    { "jointVenture", anyButFinance, 2, 9 },
    { "lawsuit", technology | medicine | machinery | household | media, 1, 5, true },
    { "fleet", transport, 3, 12 },
    { "bond", finance, 5, 20 },
    { "capital", finance, 2, 8 },
    { "badLoans", finance, 1, 5 },
    { "credit", finance, 2, 8 },
    { "offices", finance, 0.1, 0.5 },
    { "financeFine", finance, 0.03, 0.12, true }
};

// How a profit or a loss compares with the year before: "同比增长1.20%", "亏损收窄".
std::string profitMove (double profit, double profitYearBefore)
{
    if (profit > 0 && profitYearBefore > 0)
        return growthText (100 * (profit / profitYearBefore - 1));
    if (profit > 0)
        return "同比扭亏为盈";
    if (profitYearBefore > 0)
        return "上年同期为盈利";
    return profit < profitYearBefore ? "亏损扩大" : "亏损收窄";
}

// The made-up news that suits a company in these businesses: a bank builds no factory. Nothing harmful is made up about a real company.
std::vector<Affair> affairsThatFit (unsigned businesses, bool isRealCompany)
{
    std::vector<Affair> fitting;
    for (const auto& affair : affairs)
        if ((affair.businesses & businesses) != 0 && ! (isRealCompany && affair.isHarmful))
            fitting.push_back (affair);
    return fitting;
}

struct Run { size_t days = 0; bool isRise = false; double valueBefore = 0, valueNow = 0; };

// For how many days in a row, up to `lastDay`, a value has risen or fallen. `history` has the oldest day first.
template <typename Day> Run newestRun (const std::vector<Day>& history, double Day::*value, int64_t lastDay)
{
    Run run;
    for (size_t i = 1; i < history.size() && history[i].day <= lastDay; ++i)
    {
        const double before = history[i - 1].*value, now = history[i].*value;
        const bool rises = now > before, falls = now < before;
        if (! rises && ! falls)
        {
            run = {};
            continue;
        }
        const bool isNewRun = run.days == 0 || run.isRise != rises;
        if (isNewRun)
            run = { .isRise = rises, .valueBefore = before };
        run.valueNow = now;
        ++run.days;
    }
    return run;
}

// The first three themes that a share belongs to: "甲、乙、丙". Themes with hundreds of members say little of a company, and are left out.
std::string themesOf (const Exchange& exchange, const std::string& code)
{
    constexpr int mostNamed = 3;
    std::string themes;
    int named = 0;
    for (const auto* block : exchange.sectorsOf (code))
    {
        const bool isNarrowTheme = block->kind == blockKinds::theme && block->members.size() < membersOfBroadSector;
        if (! isNarrowTheme || named == mostNamed)
            continue;
        addToList (themes, block->name);
        ++named;
    }
    return themes;
}
} // namespace

// The kinds of business that the company is in, as bits of enum Business. They decide which made-up news and announcements fit the company.
unsigned Reporter::businesses() const
{
    const auto& industry = exchange.industryOf (security.code)->name;
    for (const auto& exception : businessExceptions)
        if (exception.industry == industry)
            return exception.businesses;
    const auto business = std::ranges::find (industryTable(), industry, &Industry::name)->business;
    const bool isConglomerate = business == everyBusiness;
    return isConglomerate ? anyButFinance : business;
}

// Tells how a share moves during trade. If the share has moved little, the article gets no headline, and doesn't appear.
void Reporter::tellAlert()
{
    tellTrade();
    if (facts.has ("movedStrongly"))
        tellTrend();
}

// Finds what an article can say of a share for which the exchange has published today who bought and sold most of it.
void Reporter::tellSeats()
{
    tellTrade();
    tellTrend();
    compareWithMarket();
    const auto daysWithSeats = exchange.buyers().sharesWithSeats (security.code, session.day, session.day);
    if (! daysWithSeats.empty())
        tellBuyersAndSellers (daysWithSeats[0]);
}

// Finds what an article can say of the largest buyers and sellers of a share. The exchange publishes them as seats: branches of brokers.
void Reporter::tellBuyersAndSellers (const ShareWithSeats& published)
{
    double netOfInstitutions = 0, netOfAll = 0;          // yuan; below 0: they sold more than they bought
    Exhibit table { .title = "龙虎榜席位 " + dayText (session.day), .columns = { "席位", "净额" } };
    for (const auto& [seat, money] : published.seats)
    {
        table.rows.push_back ({ .cells = { { seat }, flowCell (money) } });
        netOfAll += money;
        if (seat == institutionSeat)                     // all institutions trade under one name
            netOfInstitutions += money;
    }
    facts.show ("seats", std::move (table));
    facts.mark ("seatsPublished");
    tell ("reason", published.reason);
    tell ("seatsNet", (netOfAll > 0 ? "净买入" : "净卖出") + moneyText (netOfAll));
    tell ("institutionsNet", (netOfInstitutions > 0 ? "机构净买入" : "机构净卖出") + moneyText (netOfInstitutions));
    facts.mark ("institutionsTraded", std::abs (netOfInstitutions) >= 1e7);      // smaller sums aren't worth a sentence
}

// Looks up the yearly results that the company had published before the article, and finds what it can say of the newest year.
void Reporter::tellResults()
{
    yearlyResults = exchange.figures().yearlyResults (security.code);
    std::erase_if (yearlyResults, [&] (const YearFigures& results) { return results.published > article.time; });
    if (yearlyResults.size() < 2)
        return;
    const auto &newest = yearlyResults.back(), &yearBefore = yearlyResults[yearlyResults.size() - 2];
    const auto year = std::to_string (lastReportedYear());
    tell ("year", year);
    tell ("shortReport", year + "年年报");
    tellGrowth (year + "年", newest, yearBefore);
}

// Finds what an article can say of a company's income and profit in a period such as "上半年" (half a year), beside the year before.
void Reporter::tellGrowth (const std::string& period, const YearFigures& newest, const YearFigures& yearBefore)
{
    const double incomeGrowth = 100 * (newest.income / yearBefore.income - 1);
    tell ("reportedPeriod", period);
    tell ("income", moneyText (newest.income));
    tell ("incomeMove", growthText (incomeGrowth));
    facts.mark ("incomeUp", incomeGrowth >= 2);          // percent
    facts.mark ("incomeDown", incomeGrowth <= -2);
    const bool isLoss = newest.profit <= 0, wasLoss = yearBefore.profit <= 0;
    tell ("profit", (isLoss ? "净亏损" : "净利润") + moneyText (newest.profit));
    tell ("profitMove", profitMove (newest.profit, yearBefore.profit));
    facts.mark ("loses", isLoss);
    facts.mark ("turned", wasLoss && ! isLoss);
    facts.mark ("losesLess", wasLoss && isLoss && newest.profit > yearBefore.profit);
    facts.mark ("losesMore", wasLoss && isLoss && newest.profit <= yearBefore.profit);
    if (! isLoss && ! wasLoss)                           // between a profit and a loss, percentages say nothing
        tellProfitGrowth (newest, yearBefore);
}

// Finds what an article can say of a profit and its margin beside the year before. The margin is the part of the income that is left as profit.
void Reporter::tellProfitGrowth (const YearFigures& newest, const YearFigures& yearBefore)
{
    const double growth = 100 * (newest.profit / yearBefore.profit - 1);
    tell ("profitPercent", percentText (growth));
    facts.mark ("profitUp", growth >= 2);                // percent
    facts.mark ("profitDown", growth <= -2);
    const double margin = 100 * newest.profit / newest.income;
    const double formerMargin = 100 * yearBefore.profit / yearBefore.income;
    tell ("margin", percentText (margin));
    tell ("formerMargin", percentText (formerMargin));
    facts.mark ("marginUp", margin > formerMargin + 0.2);                // percentage points
    facts.mark ("marginDown", margin < formerMargin - 0.2);
}

// Makes up a piece of news on a company: what it has decided or run into, or who buys its share.
void Reporter::tellStory()
{
    facts.mark ("companyNews");
    tellResults();
    if (hasFixedNewsDays (security.code))
        return tellAnyStory();
    return isAboutInvestors() ? tellInvestors() : tellAffair();
}

// Finds some news on a company for a day on which there must be news: a new report, who buys the share, or else something made up.
void Reporter::tellAnyStory()
{
    const bool isReportNew = yearlyResults.size() >= 2 && yearlyResults.back().published > today - 7 * secondsPerDay;
    if (isReportNew)
        return facts.mark ("results");
    if (isAboutInvestors())
        tellInvestors();
    const bool hasFoundInvestors = facts.has ("northbound") || facts.has ("margin");
    if (! hasFoundInvestors)
        tellAffair();
}

// Makes up an announcement of what a company has decided or run into. A company without a yearly report only tells that all is as usual.
void Reporter::tellAnnouncedAffair()
{
    tellResults();
    if (yearlyResults.empty())
        return facts.mark ("asUsual");
    tellAffair();
}

// Makes up what a company has decided or run into, such as a large order.
void Reporter::tellAffair()
{
    const auto possible = affairsThatFit (businesses(), exchange.isReal (security.code));
    const auto& affair = possible[numberOfStory (security, today, kind) % possible.size()];
    facts.mark (affair.mark);
    tellFiguresOfAffair();
    const bool isAboutMoney = affair.most > 0;
    if (isAboutMoney && ! yearlyResults.empty())
        tellSumOfMoney (affair.least + (affair.most - affair.least) * randomFraction (Choice::sumOfMoney));
}

// Tells how much money a decision is about, as a part of the company's income in the last year.
void Reporter::tellSumOfMoney (double percentOfIncome)
{
    const double income = yearlyResults.back().income;
    double money = income * percentOfIncome / 100;
    const bool sellsNewShares = facts.has ("placement");
    if (sellsNewShares)
        money = std::min (money, mostRaisedByNewShares());
    tell ("year", std::to_string (lastReportedYear()));
    tell ("deal", moneyText (money));
    tell ("dealPart", percentText (100 * money / income));
}

void Reporter::tellFiguresOfAffair()
{
    const double percentage = 3 + 9 * randomFraction (Choice::percentage);               // by which a price rises, or less is produced
    const int shopsOpened = 20 + 10 * static_cast<int> (13 * randomFraction (Choice::shops));            // 20, 30 and so on up to 140
    const double interestRate = 1.9 + 1.4 * randomFraction (Choice::interestRate);       // percent, of a bond
    tell ("place", exchange.sectorOf (security.code, blockKinds::region)->name);
    tell ("percentage", fixedText (percentage, 0) + "%");
    tell ("shops", std::to_string (shopsOpened));
    tell ("interestRate", fixedText (interestRate, 2) + "%");
}

// How much money new shares of the company can bring in: a made-up part of what the company is worth, between 10% and 25%.
double Reporter::mostRaisedByNewShares() const
{
    const double companyValue = exchange.figures().valuation (security.code, article.time).value;
    const bool isValueKnown = companyValue > 0;
    return isValueKnown ? companyValue * (0.1 + 0.15 * randomFraction (Choice::placement)) : std::numeric_limits<double>::max();
}

// Finds who has bought or sold the share for days on end: northbound investors, or else investors who trade on margin.
void Reporter::tellInvestors()
{
    const auto lastPublishedDay = midnightOf (presentAt (article.time).day - 1);         // the figures of a day are published on the next morning
    tellNorthbound (lastPublishedDay);
    if (! facts.has ("northbound"))
        tellMarginBuyers (lastPublishedDay);
}

// Finds whether northbound investors, who buy through Hong Kong, have bought or sold the share for at least five days in a row.
void Reporter::tellNorthbound (int64_t lastDay)
{
    const auto run = newestRun (exchange.figures().northbound (security.code), &DayHolding::percent, lastDay);
    if (run.days < fewestDaysOfRun)
        return;
    facts.mark ("northbound");
    facts.mark (run.isRise ? Mark ("buying") : Mark ("selling"));
    tell ("days", std::to_string (run.days));
    tell ("until", dayText (lastDay));
    tell ("held", percentText (run.valueNow));
    tell ("heldBefore", percentText (run.valueBefore));
}

// Finds whether investors have borrowed more and more money to buy the share, or have paid money back, for at least five days in a row.
void Reporter::tellMarginBuyers (int64_t lastDay)
{
    const int daysUntilNow = tradingDayNumber (exchange.now()) - tradingDayNumber (lastDay);
    const auto historyUntilNow = exchange.figures().marginTrading (security.code, 60 + daysUntilNow);
    const auto run = newestRun (historyUntilNow, &DayMargin::balance, lastDay);
    if (run.days < fewestDaysOfRun)
        return;
    facts.mark ("margin");
    facts.mark (run.isRise ? Mark ("buying") : Mark ("selling"));
    tell ("days", std::to_string (run.days));
    tell ("balance", moneyText (run.valueNow));
    tell ("balanceMove", percentText (100 * (run.valueNow / run.valueBefore - 1)));
}

// Finds what an article can say of a company in general: where it sits, its themes and results, and how its share stands in the industry.
void Reporter::tellCompany()
{
    tell ("region", exchange.sectorOf (security.code, blockKinds::region)->name);
    tell ("concepts", themesOf (exchange, security.code));
    const bool areResultsTold = ! facts.textOf ("income").empty();
    if (! areResultsTold)
        tellResults();
    const auto& industry = *exchange.industryOf (security.code);
    tell ("industry", industryText (industry.name));
    tellValuation (industry);
    tellPeers (industry);
}

// Finds the price of the share as a multiple of the company's earnings and of its assets, and the usual multiple of earnings in its industry.
void Reporter::tellValuation (const v1::stBlock& industry)
{
    const auto valuation = exchange.figures().valuation (security.code, article.time);
    constexpr int lastDayOnly = 1;
    const auto medians = exchange.figures().medianPriceEarnings (industry.code, lastDayOnly, article.time);
    facts.mark ("earns", valuation.pe > 0);
    tell ("pe", fixedText (valuation.pe, 2));
    tell ("pb", valuation.pb > 0 ? fixedText (valuation.pb, 2) : "");
    tell ("medianPe", medians.empty() ? "" : fixedText (medians[0].value, 2));
}

// Finds what an article can say of a share beside the others of its industry, and adds a table of the strongest ones.
void Reporter::tellPeers (const v1::stBlock& industry)
{
    if (! session.hasTrade)
        return;
    const auto peers = pricesAndAmountsOf (industry.members);            // strongest first
    const auto own = std::ranges::find (peers, security.code, &Quote::code);
    if (own == peers.end())
        return;
    if (session.isOver())
        tell ("turnover", percentText (own->turnover));  // the part of its shares that changed hands on the day
    if (peers.size() < 4)                                // too few for a rank
        return;
    const auto rising = std::ranges::count_if (peers, [] (const Quote& peer) { return peer.change > 0; });
    const auto stronger = std::ranges::count_if (peers, [&] (const Quote& peer) { return peer.change > own->change; });
    tell ("peers", std::to_string (peers.size()));
    tell ("risingPeers", std::to_string (rising));
    tell ("rank", std::to_string (stronger + 1));
    compareWithMarket();
    if (session.isOver())
        compareWithIndustry (industry);
    facts.show ("peers", tableOfPeers (industry, peers));
}

// The table of the five strongest shares of an industry. The share that the article is about follows if it isn't one of them.
Exhibit Reporter::tableOfPeers (const v1::stBlock& industry, std::span<const Quote> strongestFirst) const
{
    std::vector<Quote> shown;
    for (const auto& share : strongestFirst)
        if (shown.size() < longestList || share.code == security.code)
            shown.push_back (share);
    const auto time = dayText (session.day) + (session.isOver() ? "" : " " + clockText (article.time));
    return tableOf (industryText (industry.name) + "涨跌幅 " + time, shown);
}

void Reporter::compareWithIndustry (const v1::stBlock& industry)
{
    const TradeAt industrySession (exchange, *exchange.find (industry.code), article.time);
    if (! industrySession.hasTrade)
        return;
    tell ("industryMove", moveText (industrySession.change));
    tell ("excess", fixedText (std::abs (session.change - industrySession.change), 2));
    facts.mark ("beatsIndustry", session.change > industrySession.change);
    facts.mark ("lagsIndustry", session.change <= industrySession.change);
}
} // namespace market
