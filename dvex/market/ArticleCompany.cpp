// What articles tell of companies: their results and business, who buys their shares, and how they are valued.
#include <algorithm>
#include <limits>
#include <ranges>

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
    { "旅游及酒店", ordinary }, { "互联网电商", ordinary }, { "公路铁路", ordinary }, { "综合", anyButFinance }
};

// What companies decide or run into, in turn. The sum of money is a part of last year's income, in percent; 0: no sum is told.
struct MadeUpNews { Flag subject; unsigned businesses; double leastPercentOfIncome, mostPercentOfIncome; bool isHarmful = false; };
bool tellsSumOfMoney (const MadeUpNews& news) { return news.mostPercentOfIncome > 0; }
constexpr MadeUpNews allMadeUpNews[] {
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
std::vector<MadeUpNews> newsThatFits (unsigned businesses, bool isRealCompany)
{
    std::vector<MadeUpNews> fitting;
    for (const auto& news : allMadeUpNews)
        if ((news.businesses & businesses) != 0 && ! (isRealCompany && news.isHarmful))
            fitting.push_back (news);
    return fitting;
}

struct Run { size_t days = 0; bool isRise = false; double valueBefore = 0, valueNow = 0; };

// For how many days in a row a value has risen, or has fallen. The values are those of each day, the latest one last.
Run newestRun (const std::vector<double>& values)
{
    if (values.empty())
        return {};
    const size_t last = values.size() - 1;
    size_t rises = 0, falls = 0;
    while (rises < last && values[last - rises] > values[last - rises - 1])
        ++rises;
    while (falls < last && values[last - falls] < values[last - falls - 1])
        ++falls;
    const size_t days = std::max (rises, falls);
    return { .days = days, .isRise = rises > 0, .valueBefore = values[last - days], .valueNow = values[last] };
}

bool isNarrowTheme (const v1::stBlock* sector) { return sector->kind == blockKinds::theme && sector->members.size() < membersOfBroadSector; }

// The first three themes that a share belongs to: "甲、乙、丙". Themes with hundreds of members say little of a company, and are left out.
std::string themesOf (const Exchange& exchange, const std::string& code)
{
    std::string themes;
    const auto sectors = exchange.sectorsOf (code);
    for (const auto* theme : sectors | std::views::filter (isNarrowTheme) | std::views::take (3))
        addToList (themes, theme->name);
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
    return std::ranges::find (industryTable(), industry, &Industry::name)->business;
}

// Describes the price of a share and, if it has moved strongly today, also its trend in the last weeks.
void Reporter::describeStrongMove()
{
    describePrice();
    if (hasFlag ("movedStrongly"))
        describeTrend();
}

// Describes a share on a day for which the exchange has published its "seats": the branches of brokers that bought and sold most of it.
void Reporter::describeSeats()
{
    describePrice();
    describeTrend();
    compareWithMarket();
    const auto publishedDays = exchange.buyers().daysWithSeats (security.code, session.day, session.day);        // this day, or none
    if (! publishedDays.empty())
        describeBuyersAndSellers (publishedDays[0]);
}

// Finds what an article can say of the largest buyers and sellers of a share. The exchange publishes them as seats: branches of brokers.
void Reporter::describeBuyersAndSellers (const ShareWithSeats& published)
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
    addExhibit ("seats", std::move (table));
    setFlag ("seatsPublished");
    setText ("reason", published.reason);
    setText ("seatsNet", (netOfAll > 0 ? "净买入" : "净卖出") + moneyText (netOfAll));
    setText ("institutionsNet", (netOfInstitutions > 0 ? "机构净买入" : "机构净卖出") + moneyText (netOfInstitutions));
    setFlag ("institutionsTraded", std::abs (netOfInstitutions) >= 1e7); // smaller sums aren't worth a sentence
}

// Looks up the yearly results that the company had published before the article, and compares the newest year with the year before.
void Reporter::lookUpYearlyResults()
{
    yearlyResults = exchange.figures().yearlyResults (security.code);
    std::erase_if (yearlyResults, [&] (const YearFigures& results) { return results.published > article.time; });
    if (yearlyResults.size() < 2)
        return;
    const auto &newest = yearlyResults.back(), &yearBefore = yearlyResults[yearlyResults.size() - 2];
    const auto year = std::to_string (lastReportedYear());
    setText ("year", year);
    setText ("shortReport", year + "年年报");
    describeGrowth (year + "年", newest, yearBefore);
}

// Finds what an article can say of a company's income and profit in a period such as "上半年" (half a year), beside the year before.
void Reporter::describeGrowth (const std::string& period, const YearFigures& newest, const YearFigures& yearBefore)
{
    const double incomeGrowth = 100 * (newest.income / yearBefore.income - 1);
    setText ("reportedPeriod", period);
    setText ("income", moneyText (newest.income));
    setText ("incomeMove", growthText (incomeGrowth));
    setFlag ("incomeUp", incomeGrowth >= 2);             // percent
    setFlag ("incomeDown", incomeGrowth <= -2);
    const bool isLoss = newest.profit <= 0, wasLoss = yearBefore.profit <= 0;
    setText ("profit", (isLoss ? "净亏损" : "净利润") + moneyText (newest.profit));
    setText ("profitMove", profitMove (newest.profit, yearBefore.profit));
    setFlag ("loses", isLoss);
    setFlag ("turned", wasLoss && ! isLoss);
    setFlag ("losesLess", wasLoss && isLoss && newest.profit > yearBefore.profit);
    setFlag ("losesMore", wasLoss && isLoss && newest.profit <= yearBefore.profit);
    if (! isLoss && ! wasLoss)                           // between a profit and a loss, percentages say nothing
        describeProfitGrowth (newest, yearBefore);
}

// Tells in an article how much a company's profit has grown or shrunk since the year before. Both years brought a
// profit. setFlag selects prepared sentences for the article, and setText fills the gaps in them.
void Reporter::describeProfitGrowth (const YearFigures& newest, const YearFigures& yearBefore)
{
    const double growth = 100 * (newest.profit / yearBefore.profit - 1);
    setText ("profitPercent", percentText (growth));

    // Changes of less than 2% aren't worth telling.
    setFlag ("profitUp", growth >= 2);
    setFlag ("profitDown", growth <= -2);

    // The margin is the percentage of the income that is left as profit. A change from 10% to 10.3% is worth telling.
    const double margin = 100 * newest.profit / newest.income;
    const double formerMargin = 100 * yearBefore.profit / yearBefore.income;
    setText ("margin", percentText (margin));
    setText ("formerMargin", percentText (formerMargin));
    setFlag ("marginUp", margin > formerMargin + 0.2);
    setFlag ("marginDown", margin < formerMargin - 0.2);
}

// Finds the news on a company: a new report, who buys its share, or else something made up, such as a large order.
void Reporter::findNews()
{
    setFlag ("companyNews");                             // flags choose the sentences of the article
    lookUpYearlyResults();                               // the article can name them, whatever its news is
    if (isAboutNewReport())
        setFlag ("results");
    else if (isAboutInvestors())
        describeInvestors();
    else
        makeUpNews();
}

// Makes up news that a company announces, such as a large order. A company without a yearly report only announces that all is as usual.
void Reporter::makeUpAnnouncement()
{
    lookUpYearlyResults();
    return yearlyResults.empty() ? setFlag ("asUsual") : makeUpNews();   // flags choose the sentences of the announcement
}

// The stock market is simulated, so the program invents the news on its companies. This function invents what an
// article tells of a company, such as a large order, with details and, for most news, a sum of money.
void Reporter::makeUpNews()
{
    // The news must suit the company's business. Nothing harmful is invented about companies that really exist.
    const auto possibleNews = newsThatFits (businesses(), exchange.isReal (security.code));

    // The stories on a company are numbered. The next story tells the next of the possible news.
    const auto& news = itemInTurn (possibleNews, numberOfStory (security, today, kind));

    // Select the prepared sentences on the subject of the news, such as a large order.
    setFlag (news.subject);
    makeUpDetails();

    // The sum is some percent of the company's yearly income. If the income isn't known, the article names no sum.
    if (tellsSumOfMoney (news) && ! yearlyResults.empty())
        makeUpSumOfMoney (news.leastPercentOfIncome, news.mostPercentOfIncome);
}

// Makes up how much money a piece of news on a company is about, such as the price of a new factory. The sum is a
// random part of the company's income in its last reported year, for example between 5% and 10%.
void Reporter::makeUpSumOfMoney (double leastPercent, double mostPercent)
{
    const double yearlyIncome = yearlyResults.back().income;
    const double percentOfIncome = leastPercent + (mostPercent - leastPercent) * randomFraction (Choice::sumOfMoney);
    double money = yearlyIncome * percentOfIncome / 100;

    // A placement is a sale of new shares. How much it can bring in depends on what the company is worth.
    if (hasFlag ("placement"))
        money = std::min (money, mostRaisedByNewShares());

    // The prepared sentences of an article have gaps for facts: the sum of money takes the place of "{deal}".
    setText ("year", std::to_string (lastReportedYear()));
    setText ("deal", moneyText (money));
    setText ("dealPart", percentText (100 * money / yearlyIncome));
}

// Makes up details for a piece of news on a company, such as the number of shops that the company opens. News on a bond
// doesn't mention shops, but all details are made up for any news: an article uses only what its sentences mention.
void Reporter::makeUpDetails()
{
    // For news on higher prices, or on a factory that produces less for some time: a change by 3% to 12%.
    const double percentage = 3 + 9 * randomFraction (Choice::percentage);

    // For news on new shops: 20, 30 and so on up to 140.
    const int shopsOpened = 20 + 10 * static_cast<int> (13 * randomFraction (Choice::shops));

    // For news on a bond, by which the company borrows money: the interest that it pays, in percent a year.
    const double interestRate = 1.9 + 1.4 * randomFraction (Choice::interestRate);

    // The prepared sentences of an article have gaps for details: "{place}" becomes the region of the company.
    setText ("place", exchange.sectorOf (security.code, blockKinds::region)->name);
    setText ("percentage", fixedText (percentage, 0) + "%");
    setText ("shops", std::to_string (shopsOpened));
    setText ("interestRate", fixedText (interestRate, 2) + "%");
}

// How much money new shares of the company can bring in: a made-up part of what the company is worth, between 10% and 25%.
double Reporter::mostRaisedByNewShares() const
{
    const double companyValue = exchange.figures().valuation (security.code, article.time).value;
    return companyValue > 0 ? companyValue * (0.1 + 0.15 * randomFraction (Choice::placement)) : std::numeric_limits<double>::max();
}

// Finds which investors have bought or sold the share for days on end, so that an article can tell of them. If there
// are none, the article doesn't appear, except on the share that new users see first: it must have news, which is then
// made up.
void Reporter::describeInvestors()
{
    // The figures of a trading day are published on the next one, so those of the day before are the latest.
    const auto lastPublishedDay = midnightOf (presentAt (article.time).day - 1);

    // Northbound investors buy through Hong Kong, margin buyers with borrowed money. An article tells of one kind only.
    const bool areInvestorsFound = describeNorthbound (lastPublishedDay) || describeMarginBuyers (lastPublishedDay);
    if (! areInvestorsFound && mustHaveNews())
        makeUpNews();
}

// Finds whether northbound investors, who buy through Hong Kong, have bought or sold the share for at least five days in a row.
bool Reporter::describeNorthbound (int64_t lastDay)
{
    std::vector<double> percentHeld;
    for (const auto& holding : exchange.figures().northbound (security.code))
        if (holding.day <= lastDay)
            percentHeld.push_back (holding.percent);
    const auto run = newestRun (percentHeld);
    if (run.days < fewestDaysOfRun)
        return false;
    setFlag ("northbound");
    setFlag (run.isRise ? Flag ("buying") : Flag ("selling"));
    setText ("days", std::to_string (run.days));
    setText ("until", dayText (lastDay));
    setText ("held", percentText (run.valueNow));
    setText ("heldBefore", percentText (run.valueBefore));
    return true;
}

// Finds whether investors have borrowed ever more money to buy the share ("on margin"), or have paid it back, for at
// least five days in a row. If so, flags choose the sentences of the article, and texts fill their gaps.
bool Reporter::describeMarginBuyers (int64_t lastDay)
{
    // The exchange gives the latest days up to now, but the article may be old: days after `lastDay` are left out.
    const int daysCompared = 60, daysSinceLastDay = tradingDayNumber (exchange.now()) - tradingDayNumber (lastDay);
    std::vector<double> moneyOwed;
    for (const auto& loans : exchange.figures().marginTrading (security.code, daysCompared + daysSinceLastDay))
        if (loans.day <= lastDay)
            moneyOwed.push_back (loans.balance);

    // A run is a number of days in a row on which the money owed has only risen, or only fallen.
    const auto run = newestRun (moneyOwed);
    if (run.days < fewestDaysOfRun)
        return false;
    setFlag ("margin");
    setFlag (run.isRise ? Flag ("buying") : Flag ("selling"));
    setText ("days", std::to_string (run.days));
    setText ("balance", moneyText (run.valueNow));
    setText ("balanceMove", percentText (100 * (run.valueNow / run.valueBefore - 1)));
    return true;
}

// Finds what an article can say of a company in general: where it sits, its themes and results, and how its share stands in the industry.
void Reporter::describeCompany()
{
    setText ("region", exchange.sectorOf (security.code, blockKinds::region)->name);
    setText ("concepts", themesOf (exchange, security.code));
    if (! areResultsDescribed())
        lookUpYearlyResults();
    const auto& industry = *exchange.industryOf (security.code);
    setText ("industry", industryText (industry.name));
    describeValuation (industry);
    describePeers (industry);
}

// Finds the price of the share as a multiple of the company's earnings and of its assets, and the usual multiple of earnings in its industry.
void Reporter::describeValuation (const v1::stBlock& industry)
{
    const auto valuation = exchange.figures().valuation (security.code, article.time);
    constexpr int lastDayOnly = 1;
    const auto medians = exchange.figures().medianPriceEarnings (industry.code, lastDayOnly, article.time);
    setFlag ("earns", valuation.pe > 0);
    setText ("pe", fixedText (valuation.pe, 2));
    setText ("pb", valuation.pb > 0 ? fixedText (valuation.pb, 2) : "");
    setText ("medianPe", medians.empty() ? "" : fixedText (medians[0].value, 2));
}

// Compares a share with its peers, the shares of the same industry, so that an article can say: "its price rose more
// today than those of most peers". The article also gets a table of the peers whose prices rose most.
void Reporter::describePeers (const v1::stBlock& industry)
{
    if (! session.hasTrade)
        return;

    // The list begins with the share whose price rose most. Shares without a price are left out.
    const auto peers = pricesAndAmountsOf (industry.members);
    const auto thisShare = std::ranges::find (peers, security.code, &Quote::code);
    if (thisShare == peers.end())
        return;

    // The turnover is the part of a company's tradable shares that changed hands on the day.
    if (session.isDayOver())
        setText ("turnover", percentText (thisShare->turnover));

    // Among two or three shares, a rank says nothing.
    if (peers.size() < 4)
        return;

    // The prepared sentences of an article have gaps for facts: "{rank}" becomes 1 for the share that rose most.
    const auto risingPeers = std::ranges::count_if (peers, [] (const Quote& peer) { return peer.change > 0; });
    const auto strongerPeers = std::ranges::count_if (peers, [&] (const Quote& peer) { return peer.change > thisShare->change; });
    setText ("peers", std::to_string (peers.size()));
    setText ("risingPeers", std::to_string (risingPeers));
    setText ("rank", std::to_string (strongerPeers + 1));
    compareWithMarket();
    if (session.isDayOver())
        compareWithIndustry (industry);
    addExhibit ("peers", tableOfPeers (industry, peers));
}

// The table of the five strongest shares of an industry. The share that the article is about follows if it isn't one of them.
Exhibit Reporter::tableOfPeers (const v1::stBlock& industry, std::span<const Quote> strongestFirst) const
{
    std::vector<Quote> shown;
    for (const auto& share : strongestFirst)
        if (shown.size() < longestList || share.code == security.code)
            shown.push_back (share);
    const auto time = dayText (session.day) + (session.isDayOver() ? "" : " " + clockText (article.time));
    return tableOf (industryText (industry.name) + "涨跌幅 " + time, shown);
}

void Reporter::compareWithIndustry (const v1::stBlock& industry)
{
    const TradeAt industrySession (exchange, *exchange.find (industry.code), article.time);
    if (! industrySession.hasTrade)
        return;
    setText ("industryMove", moveText (industrySession.change));
    setText ("excess", fixedText (std::abs (session.change - industrySession.change), 2));
    setFlag ("beatsIndustry", session.change > industrySession.change);
    setFlag ("lagsIndustry", session.change <= industrySession.change);
}
} // namespace market
