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
std::string tradeText (const std::string& industry)
{
    if (industry.ends_with ("业"))
        return industry;
    return industry + (industry.ends_with ("行") ? "业" : "行业");
}

void addToList (std::string& list, const std::string& item) { list += (list.empty() ? "" : "、") + item; }
std::string shortMove (double percent) { return isLevel (percent) ? "平盘" : (percent > 0 ? "涨" : "跌") + percentText (percent); }
std::string gapText (double percent) { return isLevel (percent) ? "平开" : (percent > 0 ? "高开" : "低开") + percentText (percent); }
Exhibit::Cell changeCell (double percent) { return { signedPercent (percent), percent }; }
Exhibit::Cell moneyCell (double yuan) { return { (yuan < 0 ? "-" : "") + moneyText (yuan) }; }
Exhibit::Cell flowCell (double yuan)
{
    constexpr double leastShown = 5000;
    if (std::abs (yuan) < leastShown)
        return { "--" };
    return { signedMoney (yuan), yuan };
}

// During trade, a sector's own price isn't kept for each minute: its last close is known.
Reporter::Reporter (const Exchange& itsExchange, const Article& itsArticle, uint64_t itsBits)
    : exchange (itsExchange), article (itsArticle), about (*exchange.find (article.code)), kind (kindOf (article)), bits (itsBits),
      trade (exchange, about, kind == ArticleKind::sectorNow ? beijingMidnight (article.time) : article.time)
{
    constexpr Mark states[] { "before", "opened", "running", "closed" };         // as TradeAt::State counts
    facts.mark (kind == ArticleKind::sectorNow ? Mark ("now") : states[static_cast<size_t> (trade.state)]);
    tell ("name", article.name);
    tell ("code", about.shortCode);
    tell ("fullDate", fullDayText (article.time));
}

double Reporter::randomFraction (Choice choice) const { return unitOf (mix (bits, static_cast<uint64_t> (choice))); }

void Reporter::findHeadline()
{
    switch (kind)
    {
        case ArticleKind::company: case ArticleKind::company2:
            facts.mark ("company");
            tellResults();
            return tellStory();
        case ArticleKind::affair:
            tellResults();
            return tellAffair (numberOfStory (about, beijingMidnight (article.time), ArticleKind::company));
        case ArticleKind::formality:
            tellResults();
            return tellFormalities();
        case ArticleKind::research:                      // ArticleResearch.cpp
            return;
        case ArticleKind::alert:
            tellTrade();
            if (facts.has ("strong"))
                tellTrend();
            return;
        case ArticleKind::publishedSeats:
            tellTrade();
            tellTrend();
            compareWithIndexOfMarket();
            return tellSeats();
        case ArticleKind::sectorNow:
            return tellMembers();
        case ArticleKind::sectorClose:
            tellTrade();
            compareWithIndex ("SH000001");
            if (facts.has ("ahead") || facts.has ("behind"))
            {
                tellTrend();
                tellMembers();
            }
            return;
        case ArticleKind::marketClose: case ArticleKind::marketOpen:
            if (isAboutWholeMarket() && kind == ArticleKind::marketOpen)
                return tellMarketDuringTrade();
            if (isAboutWholeMarket())                    // in the evening
                return about.code == morningPieceIndex ? tellMainForce() : tellInstitutions();
            tellTrade();
            if (! trade.known)
                return;
            tellTrend();
            if (about.code != "SH000001")
                compareWithIndex ("SH000001");
            return tellIndices();
        case ArticleKind::results:
            tellResults();                               // of the last whole year, too
            return tellEvent();
        case ArticleKind::report: case ArticleKind::preview: case ArticleKind::dividend:
        case ArticleKind::suspension: case ArticleKind::resumption: case ArticleKind::swing:
        case ArticleKind::executives: case ArticleKind::executivesPlan: case ArticleKind::listing: case ArticleKind::count:
            return tellEvent();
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
    const bool isAnnouncement = article.subject == Subject::announcement;        // these don't speak of prices
    if (! trend && ! isAnnouncement)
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

//======================================================================================================================
// Trade in what the article is about

// Tells the price and its change at the time that the article speaks of, how much was traded, and whether the main force bought or sold.
void Reporter::tellTrade()
{
    facts.mark ("known", trade.known);
    if (! trade.known)
        return;
    tell ("date", dayText (trade.day));
    tell ("clock", clockText (article.time));
    tell (about.isIndex() ? Word ("points") : Word ("price"), fixedText (trade.price, about.decimals));
    tell ("percent", percentText (trade.change));
    tell ("move", trade.state == TradeAt::State::atOpening ? gapText (trade.change) : moveText (trade.change));
    tell ("shortMove", shortMove (trade.change));
    if (trade.amount > 0)
        tell ("amount", moneyText (trade.amount));
    facts.mark ("up", trade.change >= 0.005);
    facts.mark ("down", trade.change <= -0.005);
    facts.mark ("strong", std::abs (trade.change) >= 5);
    facts.mark ("clear", std::abs (trade.change) >= 2);
    facts.mark ("limitUp", trade.limit > 0);
    facts.mark ("limitDown", trade.limit < 0);
    if (trade.mainNet == 0 || trade.amount <= 0)
        return;
    const double percentOfTrade = 100 * trade.mainNet / trade.amount;
    const bool isWorthNaming = std::abs (percentOfTrade) >= 3;
    tell ("flow", flowText (trade.mainNet));
    tell ("flowShare", percentText (percentOfTrade));
    facts.mark ("flowWithPrice", trade.mainNet * trade.change > 0 && isWorthNaming);
    facts.mark ("flowAgainstPrice", trade.mainNet * trade.change < 0 && isWorthNaming);
}

// Tells how the price has moved on the days up to the one that the article speaks of, and draws a line of its closes.
void Reporter::tellTrend()
{
    trend.emplace (exchange, about, trade);
    const auto& closes = trend->closes;
    constexpr size_t fewestCloses = 21;                  // the move of 20 days needs one more
    if (closes.size() < fewestCloses)
        return;
    const bool isOver = trade.isOver();
    tell ("move5", "累计" + moveText (trend->since (5)));
    tell ("move20", "累计" + moveText (trend->since (20)));
    tell ("yesterday", moveText (100 * (closes[closes.size() - 2] / closes[closes.size() - 3] - 1)));
    tell ("streak", std::to_string (std::abs (trend->streak)));
    tell ("streakMove", shortMove (trend->ofStreak()));
    facts.mark ("streakUp", isOver && trend->streak >= 3);
    facts.mark ("streakDown", isOver && trend->streak <= -3);
    facts.mark ("longUp", isOver && trend->streak >= 5);
    facts.mark ("longDown", isOver && trend->streak <= -5);
    tell ("limits", std::to_string (std::abs (trend->daysAtLimit)));
    tell ("limitsMove", shortMove (trend->since (std::abs (trend->daysAtLimit))));
    facts.mark ("limits", std::abs (trend->daysAtLimit) >= 2);
    facts.mark ("highest", trend->highest);
    facts.mark ("lowest", trend->lowest);
    facts.show ("line", { .title = article.name + "近" + std::to_string (closes.size()) + "个交易日" + (about.isIndex() ? "" : "收盘价（前复权）"),
                          .lines = { { article.name, closes } },
                          .from = dateText (trend->firstDay),
                          .to = dateText (trade.day),
                          .decimals = about.decimals });
    if (trend->amountRatio != 0)                               // 0: the day isn't over, so its amount says nothing yet
        compareAmounts();
}

// Compares how much was traded on a day that is over with the day before, and with the average of the five days before.
void Reporter::compareAmounts()
{
    const double timesAverage = trend->amountRatio;
    tell ("ratio", fixedText (timesAverage, 1));
    facts.mark ("more", timesAverage >= 1.4);
    facts.mark ("much", timesAverage >= 2.5);
    facts.mark ("less", timesAverage <= 0.75);
    const double more = trade.amount - trend->amountBefore;
    tell ("amountMove", (more > 0 ? "增加" : "减少") + moneyText (more));
    tell ("amountPercent", (more > 0 ? "放大" : "缩减") + fixedText (100 * std::abs (more) / trend->amountBefore, 0) + "%");
    facts.mark ("otherAmount", std::abs (more) >= 0.1 * trend->amountBefore);
    if (trend->mainNet5Days != 0)
        tell ("flow5", flowText (trend->mainNet5Days));
}

// Compares the price with an index, if the figures of both speak of the same day, and both of its opening or both of later trade.
void Reporter::compareWithIndex (const char* code)
{
    const auto* index = exchange.find (code);
    const TradeAt market (exchange, *index, article.time);
    const bool isAtOpening = market.state == TradeAt::State::atOpening;
    if (! market.known || market.day != trade.day || isAtOpening != (trade.state == TradeAt::State::atOpening))
        return;
    tell ("index", index->name);
    tell ("indexMove", isAtOpening ? gapText (market.change) : moveText (market.change));
    const double excess = trade.change - market.change;
    tell ("excess", fixedText (std::abs (excess), 2));
    facts.mark ("ahead", about.isIndex() && trade.change >= 0.5 && excess >= 1.2);
    facts.mark ("behind", about.isIndex() && trade.change <= -0.5 && excess <= -1.2);
    facts.mark ("againstMarket", market.change * trade.change < 0 && std::abs (market.change) >= 0.5);
}

void Reporter::compareWithIndexOfMarket()
{
    compareWithIndex (about.code.starts_with ("SH") ? "SH000001" : about.code.starts_with ("SZ3") ? "SZ399006" : "SZ399001");
}

//======================================================================================================================
// Others beside it

static std::vector<Member> strongestFirst (std::vector<Member> members)
{
    std::ranges::stable_sort (members, std::greater(), &Member::change);
    return members;
}

// 1: the price is at its upper limit for the day; -1: at the lower one; 0: between them. A limit of 0 means that there is none.
int limitAt (double price, double limitUp, double limitDown)
{
    constexpr double halfStep = 0.0005;                  // prices are equal in spite of rounding
    if (limitUp > 0 && price > limitUp - halfStep)
        return 1;
    return limitDown > 0 && price < limitDown + halfStep ? -1 : 0;
}

static Member memberOf (const v1::Dyna& quote, double price)
{
    return { .code = quote.code, .name = quote.name, .price = price, .change = 100 * (price / quote.previousClose - 1),
             .amount = quote.amount, .mainNet = quote.mainNet, .limit = limitAt (price, quote.limitUp, quote.limitDown) };
}

// An example share has other prices whenever the exchange is started on another day: only an article on that share itself may speak of it.
bool Reporter::mayName (const std::string& code) const { return code == about.code || ! exchange.isExample (code); }

// The shares or sectors that were traded on a day, strongest first, as they closed, or as they opened if the article speaks of the opening.
std::vector<Member> Reporter::membersOn (const std::vector<std::string>& codes, int64_t day) const
{
    std::vector<Member> traded;
    const bool isAboutOpening = trade.state == TradeAt::State::atOpening;
    for (const auto& quote : exchange.quotesAt (codes, day + clock_times::afterHoursEnd))
    {
        const double price = isAboutOpening ? quote.open : quote.last;
        if (price > 0 && mayName (quote.code))
        {
            traded.push_back (memberOf (quote, price));
            traded.back().turnover = quote.turnover;
        }
    }
    return strongestFirst (std::move (traded));
}

// The shares or sectors that had been traded when the article was written, strongest first.
std::vector<Member> Reporter::membersNow (const std::vector<std::string>& codes) const
{
    std::vector<Member> traded;
    for (const auto& quote : exchange.quotesAt (codes, article.time))
        if (quote.last > 0 && mayName (quote.code))
            traded.push_back (memberOf (quote, quote.last));
    return strongestFirst (std::move (traded));
}

// Prices and changes of many shares, as far as they were traded on a day until `time`, strongest first.
std::vector<Member> Reporter::standings (const std::vector<std::string>& codes, int64_t time, bool withOpeningPrices) const
{
    std::vector<Member> traded;
    const auto all = exchange.standingsAt (codes, time);
    for (size_t i = 0; i < codes.size(); ++i)
    {
        const auto& share = all[i];
        const double price = withOpeningPrices ? share.open : share.price;
        if (share.price > 0 && mayName (codes[i]))
            traded.push_back ({ .code = codes[i], .name = exchange.find (codes[i])->name,
                                .price = price, .change = 100 * (price / share.previousClose - 1),
                                .limit = limitAt (price, share.limitUp, share.limitDown) });
    }
    return strongestFirst (std::move (traded));
}

// A table of shares or sectors with their prices and changes, and, but for the opening, how much was traded.
Exhibit Reporter::tableOf (const std::string& title, std::span<const Member> shown) const
{
    const bool isOfOpening = article.subject == Subject::markets && trade.state == TradeAt::State::atOpening && ! facts.has ("marketDuringTrade");
    const bool isOfClose = trade.isOver() && kind != ArticleKind::sectorNow;
    const char* priceTitle = isOfClose ? "收盘" : isOfOpening ? "开盘" : "最新";
    Exhibit table { .title = title, .columns = { "名称", priceTitle, "涨跌幅" } };
    if (! isOfOpening)
        table.columns.insert (table.columns.end(), { "成交额", "主力净额" });
    for (const auto& member : shown)
    {
        Exhibit::Row row { member.code, { { member.name }, { fixedText (member.price, 2) }, changeCell (member.change) } };
        if (! isOfOpening)
            row.cells.insert (row.cells.end(), { moneyCell (member.amount), flowCell (member.mainNet) });
        table.rows.push_back (std::move (row));
    }
    return table;
}
} // namespace market
