#include "ArticleReporter.h"

#include <algorithm>
#include <array>

#include "ArticleSchedule.h"
#include "Parts.h"
#include "Random.h"

namespace market
{
std::string fullDayText (int64_t time) { return std::to_string (yearOf (time)) + "年" + dayText (time); }
std::string clockText (int64_t time) { return timeText (time).substr (11, 5); }
std::string industryText (const std::string& industry)
{
    if (industry.ends_with ("业"))
        return industry;
    return industry + (industry.ends_with ("行") ? "业" : "行业");
}

void addToList (std::string& list, const std::string& item) { list += (list.empty() ? "" : "、") + item; }
std::string shortMove (double percent) { return roundsToZero (percent) ? "平盘" : (percent > 0 ? "涨" : "跌") + percentText (percent); }
std::string gapText (double percent) { return roundsToZero (percent) ? "平开" : (percent > 0 ? "高开" : "低开") + percentText (percent); }
Exhibit::Cell changeCell (double percent) { return { signedPercent (percent), percent }; }
Exhibit::Cell moneyCell (double yuan) { return { (yuan < 0 ? "-" : "") + moneyText (yuan) }; }
Exhibit::Cell flowCell (double yuan)
{
    constexpr double leastShown = 5000;
    if (std::abs (yuan) < leastShown)
        return { "--" };
    return { signedMoney (yuan), yuan };
}

// An article speaks of the prices at its own time. Only for a sector the last close counts, as its price isn't known during trade.
Reporter::Reporter (const Exchange& itsExchange, const Article& itsArticle, uint64_t itsBits)
    : exchange (itsExchange), article (itsArticle), about (*exchange.find (article.code)), kind (kindOf (article)), bits (itsBits),
      trade (exchange, about, kind == ArticleKind::sectorDuringTrade ? beijingMidnight (article.time) : article.time)
{
    constexpr Mark states[] { "before", "opened", "running", "closed" };         // in the order of TradeAt::State
    facts.mark (kind == ArticleKind::sectorDuringTrade ? Mark ("now") : states[static_cast<size_t> (trade.state)]);
    tell ("name", article.name);
    tell ("code", about.shortCode);
    tell ("exchange", about.code.starts_with ("SH") ? "上海证券交易所" : "深圳证券交易所");
    tell ("fullDate", fullDayText (article.time));
}

double Reporter::randomFraction (Choice choice) const { return market::randomFraction (bits, static_cast<uint64_t> (choice)); }

// Finds what the headline of an article can tell, which depends on its kind. An article without a headline doesn't appear.
void Reporter::findHeadline()
{
    switch (kind)
    {
        case ArticleKind::company: case ArticleKind::company2:       return tellStory();
        case ArticleKind::formality:                                 return tellFormalities();
        case ArticleKind::report: case ArticleKind::results:
        case ArticleKind::suspension: case ArticleKind::resumption:
        case ArticleKind::dividend:                                  return tellEvent();
        case ArticleKind::preview:                                   return tellPreview();
        case ArticleKind::swing:                                     return tellSwing();
        case ArticleKind::executives:                                return tellExecutives();
        case ArticleKind::executivesPlan:                            return tellPlannedSale();
        case ArticleKind::listing:                                   return tellListing();
        case ArticleKind::publishedSeats:                            return tellSeats();
        case ArticleKind::marketOpen: case ArticleKind::marketClose: return tellMarket();
        case ArticleKind::sectorDuringTrade:                         return tellMembers();
        case ArticleKind::sectorClose:
            tellTrade();
            compareWithIndex (mainIndex);
            if (facts.has ("ahead") || facts.has ("behind"))             // other sectors move like the market, and get no headline
            {
                tellTrend();
                tellMembers();
            }
            return;
        case ArticleKind::alert:
            tellTrade();
            if (facts.has ("strong"))                    // shares that hardly move get no headline
                tellTrend();
            return;
        case ArticleKind::affair:
            tellResults();
            return tellAffair();
        case ArticleKind::research: case ArticleKind::count: return;     // research papers find their facts themselves
    }
}

// Finds what an article tells below its headline.
void Reporter::findBody()
{
    const bool isEveningPieceOnMarket = facts.has ("marketFlows") || facts.has ("marketSeats");
    if (isEveningPieceOnMarket)                          // everything was already found for its headline
        return;
    if (facts.has ("marketDuringTrade"))
        return tellMarketInDetail();
    if (article.subject == Subject::announcement)        // announcements don't speak of prices
        return tellCompany();
    if (! trend)                                         // some headlines needed the trend already
    {
        tellTrade();
        tellTrend();
    }
    if (article.subject == Subject::focus)
        return tellSector();
    if (article.subject != Subject::markets)
        return tellCompany();
    tellMembers();
    if (facts.has ("wholeMarket"))                       // an index of all shares
        tellIndustries();
}

// Tells the price at the time that the article speaks of, how far it has moved on that day, and how much was traded.
void Reporter::tellTrade()
{
    facts.mark ("known", trade.known);
    if (! trade.known)
        return;
    tell ("date", dayText (trade.day));
    tell ("clock", clockText (article.time));
    tell (about.isIndex() ? Word ("points") : Word ("price"), fixedText (trade.price, about.decimals));
    tell ("percent", percentText (trade.change));
    tell ("move", isAboutOpening() ? gapText (trade.change) : moveText (trade.change));
    tell ("shortMove", shortMove (trade.change));
    if (trade.amount > 0)
        tell ("amount", moneyText (trade.amount));

    facts.mark ("up", trade.change >= leastChange);
    facts.mark ("down", trade.change <= -leastChange);
    facts.mark ("clear", std::abs (trade.change) >= 2);
    facts.mark ("strong", std::abs (trade.change) >= 5);
    facts.mark ("limitUp", trade.limit > 0);
    facts.mark ("limitDown", trade.limit < 0);
    if (trade.mainForceNet != 0 && trade.amount > 0)
        tellFlow();
}

// Tells how much money the main force, whose orders are large, has put in or taken out, and whether the price has moved the same way.
void Reporter::tellFlow()
{
    const double percentOfTrade = 100 * trade.mainForceNet / trade.amount;
    tell ("flow", flowText (trade.mainForceNet));
    tell ("flowShare", percentText (percentOfTrade));
    const bool isWorthNaming = std::abs (percentOfTrade) >= 3;
    facts.mark ("flowWithPrice", isWorthNaming && trade.mainForceNet * trade.change > 0);
    facts.mark ("flowAgainstPrice", isWorthNaming && trade.mainForceNet * trade.change < 0);
}

// Tells how the price has moved in the last weeks, up to the day that the article speaks of.
void Reporter::tellTrend()
{
    trend.emplace (exchange, about, trade);
    const auto& closes = trend->closes;
    constexpr size_t fewestCloses = 21;                  // the move of 20 days needs one more
    if (closes.size() < fewestCloses)
        return;
    const double yesterday = closes[closes.size() - 2], dayBeforeYesterday = closes[closes.size() - 3];
    tell ("yesterday", moveText (100 * (yesterday / dayBeforeYesterday - 1)));
    tell ("move5", "累计" + moveText (trend->since (5)));
    tell ("move20", "累计" + moveText (trend->since (20)));
    facts.mark ("highest", trend->highest);
    facts.mark ("lowest", trend->lowest);
    tellStreaks();
    if (trend->amountRatio != 0)                         // 0: the day isn't over, so its amount says nothing yet
        compareAmounts();
    facts.show ("line", { .title = article.name + "近" + std::to_string (closes.size()) + "个交易日" + (about.isIndex() ? "" : "收盘价（前复权）"),
                          .lines = { { article.name, closes } },
                          .from = dateText (trend->firstDay),
                          .to = dateText (trade.day),
                          .decimals = about.decimals });
}

// Tells for how many days in a row the price has risen, or fallen (then `streak` is below 0), and on how many it has been at the same limit.
void Reporter::tellStreaks()
{
    tell ("streak", std::to_string (std::abs (trend->streak)));
    tell ("streakMove", shortMove (trend->ofStreak()));
    const int daysAtLimit = std::abs (trend->daysAtLimit);
    tell ("limits", std::to_string (daysAtLimit));
    tell ("limitsMove", shortMove (trend->since (daysAtLimit)));
    facts.mark ("limits", daysAtLimit >= 2);
    if (! trade.isOver())                                // until the close, the price may still turn
        return;
    facts.mark ("streakUp", trend->streak >= 3);
    facts.mark ("streakDown", trend->streak <= -3);
    facts.mark ("longUp", trend->streak >= 5);
    facts.mark ("longDown", trend->streak <= -5);
}

// Compares how much was traded on a day that is over with the average of the five days before, and with the day before.
void Reporter::compareAmounts()
{
    const double timesAverage = trend->amountRatio;
    tell ("ratio", fixedText (timesAverage, 1));
    facts.mark ("more", timesAverage >= 1.4);
    facts.mark ("much", timesAverage >= 2.5);
    facts.mark ("less", timesAverage <= 0.75);
    const double increase = trade.amount - trend->amountBefore;
    tell ("amountMove", (increase > 0 ? "增加" : "减少") + moneyText (increase));
    tell ("amountPercent", (increase > 0 ? "放大" : "缩减") + fixedText (100 * std::abs (increase) / trend->amountBefore, 0) + "%");
    facts.mark ("otherAmount", std::abs (increase) >= 0.1 * trend->amountBefore);
    if (trend->mainForceNet5Days != 0)
        tell ("flow5", flowText (trend->mainForceNet5Days));
}

// Compares the price with an index. Only the opening and the close of an index are known, so prices in between aren't compared.
void Reporter::compareWithIndex (const char* code)
{
    const auto* index = exchange.find (code);
    const TradeAt market (exchange, *index, article.time);
    const bool isIndexAtOpening = market.state == TradeAt::State::atOpening;
    const bool isPriceAtOpening = trade.state == TradeAt::State::atOpening;
    if (! market.known || market.day != trade.day || isIndexAtOpening != isPriceAtOpening)
        return;
    const double excess = trade.change - market.change;
    tell ("index", index->name);
    tell ("indexMove", isIndexAtOpening ? gapText (market.change) : moveText (market.change));
    tell ("excess", fixedText (std::abs (excess), 2));
    facts.mark ("againstMarket", market.change * trade.change < 0 && std::abs (market.change) >= 0.5);
    if (! about.isIndex())                               // only sectors and indices can be ahead of the market or behind it
        return;
    facts.mark ("ahead", trade.change >= 0.5 && excess >= 1.2);
    facts.mark ("behind", trade.change <= -0.5 && excess <= -1.2);
}

// Compares the share with the index of the place where it is traded: Shanghai, the growth board of Shenzhen, or its main board.
void Reporter::compareWithIndexOfMarket()
{
    if (about.code.starts_with ("SH"))
        return compareWithIndex (mainIndex);
    compareWithIndex (about.code.starts_with ("SZ3") ? "SZ399006" : "SZ399001");
}

static std::vector<Member> strongestFirst (std::vector<Member> members)
{
    std::ranges::stable_sort (members, std::greater(), &Member::change);
    return members;
}

// 1: the price is at its upper limit for the day; -1: at the lower one; 0: between them. A limit of 0 means that there is none.
static int limitAt (double price, double limitUp, double limitDown)
{
    constexpr double halfStep = 0.0005;                  // prices are equal in spite of rounding
    if (limitUp > 0 && price > limitUp - halfStep)
        return 1;
    return limitDown > 0 && price < limitDown + halfStep ? -1 : 0;
}

static Member memberOf (const v1::Dyna& quote, double price)
{
    return { .code = quote.code, .name = quote.name, .price = price, .change = 100 * (price / quote.previousClose - 1),
             .amount = quote.amount, .mainForceNet = quote.mainForceNet, .turnover = quote.turnover,
             .limit = limitAt (price, quote.limitUp, quote.limitDown) };
}

// An example share has other prices whenever the exchange is started on another day: only an article on that share itself may speak of it.
bool Reporter::mayName (const std::string& code) const { return code == about.code || ! exchange.hasStagedDays (code); }

// The time whose prices are compared with each other: that of the article during trade, otherwise the end of the day that it speaks of.
int64_t Reporter::timeOfPrices() const
{
    const bool isDuringTrade = kind == ArticleKind::sectorDuringTrade || facts.has ("marketDuringTrade")
        || trade.state == TradeAt::State::duringTrade;
    return isDuringTrade ? article.time : trade.day + clock_times::afterHoursEnd;
}

// The shares or sectors with these codes, strongest first. Those without trade are left out.
std::vector<Member> Reporter::membersOf (const std::vector<std::string>& codes) const
{
    std::vector<Member> traded;
    const bool wantsOpeningPrices = isAboutOpening();
    for (const auto& quote : exchange.quotesAt (codes, timeOfPrices()))
    {
        const double price = wantsOpeningPrices ? quote.open : quote.last;
        if (price > 0 && mayName (quote.code))
            traded.push_back (memberOf (quote, price));
    }
    return strongestFirst (std::move (traded));
}

// Prices and changes of many shares, as far as they were traded on a day until `time`, strongest first.
std::vector<Member> Reporter::standings (const std::vector<std::string>& codes, int64_t time, bool withOpeningPrices) const
{
    std::vector<Member> traded;
    const auto shares = exchange.pricesAt (codes, time);
    for (size_t i = 0; i < codes.size(); ++i)
    {
        const auto& share = shares[i];
        const bool wasTraded = share.price > 0;
        if (! wasTraded || ! mayName (codes[i]))
            continue;
        const double price = withOpeningPrices ? share.open : share.price;
        traded.push_back ({ .code = codes[i], .name = exchange.find (codes[i])->name,
                            .price = price, .change = 100 * (price / share.previousClose - 1),
                            .limit = limitAt (price, share.limitUp, share.limitDown) });
    }
    return strongestFirst (std::move (traded));
}

// A table of shares or sectors with their prices and changes. Except at the opening, it also tells how much was traded.
Exhibit Reporter::tableOf (const std::string& title, std::span<const Member> shown) const
{
    const bool isOfOpening = isAboutOpening();
    const bool isOfClose = trade.isOver() && kind != ArticleKind::sectorDuringTrade;
    const std::string titleDuringDay = isOfOpening ? "开盘" : "最新";
    Exhibit table { .title = title, .columns = { "名称", isOfClose ? "收盘" : titleDuringDay, "涨跌幅" } };
    if (! isOfOpening)
        table.columns.insert (table.columns.end(), { "成交额", "主力净额" });
    for (const auto& member : shown)
    {
        Exhibit::Row row { member.code, { { member.name }, { fixedText (member.price, 2) }, changeCell (member.change) } };
        if (! isOfOpening)
            row.cells.insert (row.cells.end(), { moneyCell (member.amount), flowCell (member.mainForceNet) });
        table.rows.push_back (std::move (row));
    }
    return table;
}
} // namespace market
