// What articles tell of companies: their results and business, who buys their shares, and how they are valued.
#include <algorithm>

#include "ArticleReporter.h"
#include "ArticleSchedule.h"
#include "Clock.h"
#include "Listings.h"
#include "Random.h"

namespace market
{
namespace
{
constexpr size_t longestList = 5;
constexpr unsigned anyButFinance = (everyBusiness & ~unsigned { finance }) | ordinary, factory = technology | material | machinery | newEnergy;

// What these industries decide differs from their neighbours: a game needs no raw material, a clinic tests no drug.
struct OtherBusinesses { const char* industry; unsigned businesses; };
constexpr OtherBusinesses otherBusinesses[] {
    { "软件开发", media | building }, { "IT服务", media | building }, { "游戏", media },
    { "医疗器械", machinery }, { "医药商业", retail }, { "纺织制造", farming },
    { "房地产", ordinary }, { "通信服务", ordinary }, { "医疗服务", ordinary },
    { "旅游及酒店", ordinary }, { "互联网电商", ordinary }, { "公路铁路", ordinary }
};

// What companies decide or run into, in turn. The sum of money is a part of last year's income, in percent; 0: no sum is told.
struct Affair { Mark mark; unsigned businesses; double least, most; };
constexpr Affair affairs[] {
    { "order", factory | building | power | transport, 2, 12 },
    { "purchase", anyButFinance, 3, 15 },
    { "price", material | food | household | farming | fuel, 0, 0 },
    { "plant", factory | food | household | farming | medicine, 4, 18 },
    { "fine", factory | fuel | power | food | farming | household | medicine, 0.02, 0.3 },
    { "drug", medicine, 2, 8 },
    { "stores", retail | household | food, 1, 4 },
    { "supply", factory | food | farming, 4, 20 },
    { "sale", anyButFinance, 2, 8 },
    { "halt", material | fuel | newEnergy | food, 0, 0 },
    { "licence", media | technology, 1, 5 },
    { "placement", anyButFinance, 6, 25 },
    { "land", factory | food | household | medicine, 1, 6 },
    { "lostOrder", factory | food | household, 3, 12 },
    { "abroad", factory | medicine | building, 1, 8 },
    { "jointVenture", anyButFinance, 2, 9 },
    { "lawsuit", technology | medicine | machinery | household | media, 1, 5 },
    { "fleet", transport, 3, 12 },
    { "bond", finance, 5, 20 },
    { "capital", finance, 2, 8 },
    { "badLoans", finance, 1, 5 },
    { "credit", finance, 2, 8 },
    { "offices", finance, 0.1, 0.5 },
    { "financeFine", finance, 0.03, 0.12 }
};
constexpr Mark harmful[] { "fine", "halt", "lostOrder", "lawsuit", "financeFine" };          // not told of companies that exist

// "同比增长1.20%"; of a loss, in words.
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

// Made-up news must fit its company: a bank builds no factory. One whose name belongs to a real company gets none that could harm it.
std::vector<Affair> affairsThatFit (unsigned businesses, bool isRealCompany)
{
    std::vector<Affair> fitting;
    for (const auto& affair : affairs)
    {
        const bool couldHarm = std::ranges::count (harmful, affair.mark) > 0;
        if ((affair.businesses & businesses) != 0 && ! (isRealCompany && couldHarm))
            fitting.push_back (affair);
    }
    return fitting;
}

// For how many days on end a value, such as a holding, has risen until the newest day; below 0: fallen.
template <typename Day> int lengthOfRun (const std::vector<Day>& days, double Day::*value)
{
    int run = 0;
    for (size_t i = days.size(); i > 1; --i)
    {
        const double move = days[i - 1].*value - days[i - 2].*value;
        if (move == 0 || move * run < 0)                 // it stood still, or went the other way
            break;
        run += move > 0 ? 1 : -1;
    }
    return run;
}

constexpr int shortestRun = 5;                           // of days; less isn't worth an article
} // namespace

// The kinds of business that the company is in: they decide which news fits it.
unsigned Reporter::businesses() const
{
    const auto* industry = exchange.industryOf (about.code);
    if (industry == nullptr)
        return anyButFinance;
    for (const auto& exception : otherBusinesses)
        if (exception.industry == industry->name)
            return exception.businesses;
    const auto table = industryTable();
    const auto row = std::ranges::find_if (table, [&] (const Industry& each) { return each.name == industry->name; });
    const bool isConglomerate = row == table.end() || row->business == everyBusiness;
    return isConglomerate ? anyButFinance : unsigned { row->business };          // holdings do anything, but banks have news of their own
}

//======================================================================================================================
// What is new of a company

// The seats with the largest trades of the day, as the exchange has published them.
void Reporter::tellSeats()
{
    const auto days = exchange.buyers().listed (about.code, trade.day, trade.day);
    if (days.empty())
        return;
    double netOfInstitutions = 0, netOfAll = 0;
    Exhibit seats { .title = "龙虎榜席位 " + dayText (trade.day), .columns = { "席位", "净额" } };
    for (const auto& [name, money] : days[0].seats)
    {
        seats.rows.push_back ({ {}, { { name }, flowCell (money) } });
        netOfInstitutions += name == institutionSeat ? money : 0;
        netOfAll += money;
    }
    facts.mark ("listed");
    tell ("reason", days[0].reason);
    tell ("seatsNet", (netOfAll > 0 ? "净买入" : "净卖出") + moneyText (netOfAll));
    facts.mark ("institutions", std::abs (netOfInstitutions) >= 1e7);
    tell ("institutions", std::string ("机构") + (netOfInstitutions > 0 ? "净买入" : "净卖出") + moneyText (netOfInstitutions));
    facts.show ("seats", std::move (seats));
}

// Tells the results of the newest year with a report, and how they changed.
void Reporter::tellResults()
{
    yearlyResults = exchange.figures().yearlyResults (about.code);
    std::erase_if (yearlyResults, [&] (const YearFigures& year) { return year.published > article.time; });
    if (yearlyResults.size() < 2)
        return;
    const auto year = std::to_string (yearOf (yearlyResults.back().year));
    tell ("year", year);
    tell ("shortReport", year + "年年报");
    tellGrowth (year + "年", yearlyResults.back(), yearlyResults[yearlyResults.size() - 2]);
}

// Compares the income and profit of a period, such as "上半年", with a year before. Marks of a period that was told earlier are dropped.
void Reporter::tellGrowth (const std::string& period, const YearFigures& newest, const YearFigures& before)
{
    constexpr Mark marksOfGrowth[] { "incomeUp", "incomeDown", "profitUp", "profitDown", "marginUp", "marginDown",
                                     "loses", "losesLess", "losesMore", "turned" };
    for (const auto mark : marksOfGrowth)
        facts.forget (mark);
    const double incomeGrowth = 100 * (newest.income / before.income - 1);
    tell ("span", period);
    tell ("income", moneyText (newest.income));
    tell ("incomeMove", growthText (incomeGrowth));
    tell ("incomePercent", percentText (incomeGrowth));
    tell ("profit", (newest.profit > 0 ? "净利润" : "净亏损") + moneyText (newest.profit));
    tell ("profitMove", profitMove (newest.profit, before.profit));
    facts.mark ("incomeUp", incomeGrowth >= 2);
    facts.mark ("incomeDown", incomeGrowth <= -2);
    facts.mark ("loses", newest.profit <= 0);
    facts.mark ("turned", newest.profit > 0 && before.profit <= 0);
    facts.mark ("losesLess", newest.profit <= 0 && before.profit < newest.profit);
    facts.mark ("losesMore", newest.profit <= 0 && before.profit <= 0 && newest.profit <= before.profit);
    if (newest.profit <= 0 || before.profit <= 0)        // between a profit and a loss, percentages say nothing
        return;
    const double profitGrowth = 100 * (newest.profit / before.profit - 1);
    tell ("profitPercent", percentText (profitGrowth));
    facts.mark ("profitUp", profitGrowth >= 2);
    facts.mark ("profitDown", profitGrowth <= -2);
    const double margin = 100 * newest.profit / newest.income;
    const double formerMargin = 100 * before.profit / before.income;
    tell ("margin", percentText (margin));
    tell ("formerMargin", percentText (formerMargin));
    facts.mark ("marginUp", margin > formerMargin + 0.2);
    facts.mark ("marginDown", margin < formerMargin - 0.2);
}

// Finds what a piece of news tells of a company: a new report of its results, what it has decided or run into, or who buys its share.
void Reporter::tellStory()
{
    const auto day = beijingMidnight (article.time);
    const bool appearsOnFixedDays = hasFixedNewsDays (about.code);
    const bool hasNewReport = yearlyResults.size() >= 2 && yearlyResults.back().published > day - 7 * secondsPerDay;
    if (appearsOnFixedDays && hasNewReport)
        return facts.mark ("results");
    const auto number = numberOfStory (about, day, kind);
    if (! isStoryAboutInvestors (number))
        return tellAffair (number);
    // Where nobody buys or sells for days on end, there is no article. Only on a fixed day, something else is told instead.
    if (! tellInvestors() && appearsOnFixedDays)
        tellAffair (number);
}

// Tells what a company has decided or run into, such as a large order. `number` counts its pieces of news: each takes the next affair that fits.
void Reporter::tellAffair (uint64_t number)
{
    const bool isAnnouncement = kind == ArticleKind::affair;
    if (isAnnouncement && yearlyResults.empty())         // there is no income to compare a sum of money with
        return facts.mark ("unnamed");
    const auto fitting = affairsThatFit (businesses(), exchange.isReal (about.code));
    const auto& affair = fitting[number % fitting.size()];
    const auto* region = exchange.blockOf (about.code, blockKinds::region);
    facts.mark (affair.mark);
    tell ("place", region != nullptr ? region->name : "");
    tell ("percentage", fixedText (3 + 9 * randomFraction (Choice::percentage), 0) + "%");
    tell ("count", std::to_string (20 + 10 * static_cast<int> (13 * randomFraction (Choice::shops))));
    tell ("rate", fixedText (1.9 + 1.4 * randomFraction (Choice::interestRate), 2) + "%");
    if (yearlyResults.empty() || affair.most == 0)       // 0: no money is named
        return;
    const double sum = sumOfMoney (affair.mark, affair.least, affair.most);
    tell ("year", std::to_string (yearOf (yearlyResults.back().year)));
    tell ("deal", moneyText (sum));
    tell ("dealPart", percentText (100 * sum / yearlyResults.back().income));
}

// Between two percentages of the last year's income. New shares bring in at most a quarter of what the company is worth: more isn't allowed.
double Reporter::sumOfMoney (Mark affair, double leastPercent, double mostPercent) const
{
    const double sum = yearlyResults.back().income * (leastPercent + (mostPercent - leastPercent) * randomFraction (Choice::sumOfMoney)) / 100;
    if (affair != "placement")
        return sum;
    const double companyValue = exchange.figures().valuation (about.code, article.time).value;
    const double mostRaised = companyValue * (0.1 + 0.15 * randomFraction (Choice::placement));
    return companyValue > 0 ? std::min (sum, mostRaised) : sum;
}

// Tells who has bought or sold the share for days on end: northbound investors, or those who trade on margin. false: nobody has.
bool Reporter::tellInvestors()
{
    const auto lastPublishedDay = midnightOf (presentAt (article.time).day - 1);             // each day's figures come the next morning
    return tellNorthbound (lastPublishedDay) || tellMarginBuyers (lastPublishedDay);
}

// false: northbound investors haven't bought or sold the share for days on end.
bool Reporter::tellNorthbound (int64_t lastDay)
{
    auto holdings = exchange.figures().northbound (about.code);
    std::erase_if (holdings, [&] (const DayHolding& each) { return each.day > lastDay; });
    const int run = lengthOfRun (holdings, &DayHolding::percent);
    if (std::abs (run) < shortestRun)
        return false;
    const auto& beforeRun = holdings[holdings.size() - 1 - static_cast<size_t> (std::abs (run))];
    facts.mark ("northbound");
    facts.mark ("buying", run > 0);
    facts.mark ("selling", run < 0);
    tell ("days", std::to_string (std::abs (run)));
    tell ("until", dayText (lastDay));
    tell ("held", percentText (holdings.back().percent));
    tell ("heldBefore", percentText (beforeRun.percent));
    return true;
}

// Tells for how long the share has been bought with borrowed money, or such money has been paid back. false: neither went on for days.
bool Reporter::tellMarginBuyers (int64_t lastDay)
{
    constexpr int daysLookedAt = 60;
    const int daysSince = dayNumber (exchange.now()) - dayNumber (lastDay);
    auto margin = exchange.figures().marginTrading (about.code, daysLookedAt + daysSince);
    std::erase_if (margin, [&] (const DayMargin& each) { return each.day > lastDay; });
    const int run = lengthOfRun (margin, &DayMargin::balance);
    if (std::abs (run) < shortestRun)
        return false;
    const auto& beforeRun = margin[margin.size() - 1 - static_cast<size_t> (std::abs (run))];
    facts.mark ("margin");
    facts.mark ("buying", run > 0);
    facts.mark ("selling", run < 0);
    tell ("days", std::to_string (std::abs (run)));
    tell ("balance", moneyText (margin.back().balance));
    tell ("balanceMove", percentText (100 * (margin.back().balance / beforeRun.balance - 1)));
    return true;
}

//======================================================================================================================
// Who it is, and how it stands among others

// Tells who the company is: where it sits, which themes its share belongs to, and, but for announcements, how it stands in its industry.
void Reporter::tellCompany()
{
    if (const auto* region = exchange.blockOf (about.code, blockKinds::region))
        tell ("region", region->name);
    constexpr int mostThemes = 3;
    int count = 0;
    std::string themes;
    for (const auto* block : exchange.blocksOf (about.code))
        if (block->kind == blockKinds::theme && block->members.size() < broadSector && count < mostThemes)
        {
            addToList (themes, block->name);
            ++count;
        }
    tell ("concepts", themes);
    if (article.subject == Subject::announcement)
        return;
    if (yearlyResults.empty())
        tellResults();
    if (const auto* industry = exchange.industryOf (about.code))
    {
        tell ("trade", tradeText (industry->name));
        tellValuation (*industry);
        tellPeers (*industry);
    }
}

// What the share cost on the evening before the article, beside others of its industry.
void Reporter::tellValuation (const v1::stBlock& industry)
{
    const auto valuation = exchange.figures().valuation (about.code, article.time);
    const auto medianOfLastDay = exchange.figures().medianPriceEarnings (industry.code, 1, article.time);
    facts.mark ("earns", valuation.pe > 0);
    tell ("pe", fixedText (valuation.pe, 2));
    tell ("pb", valuation.pb > 0 ? fixedText (valuation.pb, 2) : "");
    tell ("medianPe", medianOfLastDay.empty() ? "" : fixedText (medianOfLastDay[0].value, 2));
}

// Compares the share with the others of its industry: their moves on the day that the article speaks of.
void Reporter::tellPeers (const v1::stBlock& industry)
{
    if (! trade.known)
        return;
    const auto peers = trade.isOver() ? membersOn (industry.members, trade.day) : membersNow (industry.members);
    const auto own = std::ranges::find (peers, about.code, &Member::code);
    if (own == peers.end())
        return;
    if (trade.isOver())
        tell ("turnover", percentText (own->turnover));
    constexpr size_t fewestPeers = 4;
    if (peers.size() < fewestPeers)
        return;
    tell ("risingPeers", std::to_string (std::ranges::count_if (peers, [] (const Member& member) { return member.change > 0; })));
    tell ("peers", std::to_string (peers.size()));
    tell ("rank", std::to_string (1 + std::ranges::count_if (peers, [own] (const Member& member) { return member.change > own->change; })));
    if (facts.textOf ("index").empty())
        compareWithIndexOfMarket();
    if (const TradeAt wholeIndustry (exchange, *exchange.find (industry.code), article.time); wholeIndustry.known && trade.isOver())
    {
        tell ("industryMove", moveText (wholeIndustry.change));
        tell ("excess", fixedText (std::abs (trade.change - wholeIndustry.change), 2));
        facts.mark ("beats", trade.change > wholeIndustry.change);
        facts.mark ("lags", trade.change <= wholeIndustry.change);
    }
    auto shown = std::vector (peers.begin(), peers.begin() + static_cast<std::ptrdiff_t> (std::min (longestList, peers.size())));
    if (std::ranges::find (shown, about.code, &Member::code) == shown.end())
        shown.push_back (*own);
    const auto when = dayText (trade.day) + (trade.isOver() ? "" : " " + facts.textOf ("clock"));
    facts.show ("peers", tableOf (tradeText (industry.name) + "涨跌幅 " + when, shown));
}
} // namespace market
