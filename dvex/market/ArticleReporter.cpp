#include "ArticleReporter.h"

#include <algorithm>

#include "Random.h"

namespace market
{
std::string fullDayText (int64_t time) { return std::to_string (yearOf (time)) + "年" + dayText (time); }

// Names an industry in a sentence of an article. For example, "银行" (bank) becomes "银行业" (banking).
std::string industryText (const std::string& industry)
{
    // Names of other industries get "行业" instead.
    if (industry == "银行")
        return "银行业";

    // "业" means industry. A name that ends with it is complete.
    return industry.ends_with ("业") ? industry : industry + "行业";
}

void addToList (std::string& list, const std::string& item) { list += (list.empty() ? "" : "、") + item; }
std::string shortMove (double percent) { return roundsToZero (percent) ? "平盘" : (percent > 0 ? "涨" : "跌") + percentText (percent); }
std::string openingText (double percent) { return roundsToZero (percent) ? "平开" : (percent > 0 ? "高开" : "低开") + percentText (percent); }

// Makes a row for a table in an article. Its cells are plain texts, which aren't marked as gains or losses.
Exhibit::Row textRow (const std::vector<std::string>& texts)
{
    Exhibit::Row row;
    for (const auto& text : texts)
        row.cells.push_back ({ text });
    return row;
}

Exhibit::Cell changeCell (double percent) { return { signedPercent (percent), percent }; }
Exhibit::Cell moneyCell (double yuan) { return { (yuan < 0 ? "-" : "") + moneyText (yuan) }; }

// Makes a cell for a table in an article: how much money investors put into a share ("+1.25亿元") or took out of it.
Exhibit::Cell flowCell (double yuan)
{
    // So little counts as nothing.
    if (std::abs (yuan) < 5000)
        return { "--" };

    // The number behind the text marks the cell as a gain or a loss.
    return { signedMoney (yuan), yuan };
}

// A reporter finds the facts for an article: flags, which choose its sentences, and texts, which fill their gaps.
// It begins with those that any article may need, such as the name of the share, sector or index that it is about.
Reporter::Reporter (const Exchange& itsExchange, const Article& itsArticle, uint64_t itsSeed)
    : exchange (itsExchange), article (itsArticle), security (*exchange.find (article.code)), kind (kindOf (article)), seed (itsSeed),
      today (beijingMidnight (article.time)), session (exchange, security, timeOfSession())
{
    // How much of the trading day was over when the article appeared. An article on a sector during trade tells the
    // figures of the day before, as if it had appeared before the opening
    setFlag ("beforeOpening", session.state == TradeAt::State::beforeOpening);
    setFlag ("atOpening", session.state == TradeAt::State::onlyOpeningKnown);
    setFlag ("duringTrade", session.state == TradeAt::State::duringTrade);
    setFlag ("closed", session.state == TradeAt::State::closed);
    setFlag ("sectorDuringTrade", kind == ArticleKind::sectorDuringTrade);
    setText ("name", article.name);
    setText ("code", security.shortCode);

    // The stock exchange of Shanghai or that of Shenzhen
    setText ("exchange", security.code.starts_with ("SH") ? "上海证券交易所" : "深圳证券交易所");
    setText ("fullDate", fullDayText (article.time));
}

double Reporter::randomFraction (Choice choice) const { return market::randomFraction (seed, static_cast<uint64_t> (choice)); }

// Finds the facts that the headline of an article can tell, such as a price. Each kind of article tells other facts.
void Reporter::findFactsForHeadline()
{
    switch (kind)
    {
        // News on a company and its share. "Seats" are the offices of brokers that traded most of the share
        case ArticleKind::company: case ArticleKind::companyExtra:   return findNews();
        case ArticleKind::alert:                                     return describeStrongMove();
        case ArticleKind::publishedSeats:                            return describeSeats();

        // Announcements of a company, and news on its report (`results`). In a swing, its share moves unlike others
        case ArticleKind::affair:                                    return makeUpAnnouncement();
        case ArticleKind::formality:                                 return makeUpNotice();
        case ArticleKind::report: case ArticleKind::results:         return describeReport();
        case ArticleKind::preview:                                   return describePreview();
        case ArticleKind::dividend:                                  return describeDividend();
        case ArticleKind::suspension: case ArticleKind::resumption:  return describeSuspension();
        case ArticleKind::swing:                                     return describeSwing();
        case ArticleKind::executives:                                return describeExecutives();
        case ArticleKind::executivesPlan:                            return describePlannedSale();
        case ArticleKind::listing:                                   return describeListing();

        // Articles on the whole market, an index or a sector, which is a group of shares such as an industry
        case ArticleKind::marketDuringTrade: case ArticleKind::marketClose: return describeMarket();
        case ArticleKind::sectorDuringTrade:                         return describeMembers();
        case ArticleKind::sectorClose:                               return describeClosedSector();

        // The facts for research papers are found by the class ResearchPaper, not here
        case ArticleKind::research:                                  return;
    }
}

// Finds the facts for the text below the headline of an article, as far as they weren't found for the headline.
void Reporter::findFactsForBody()
{
    // What was found for the headline is enough for an announcement.
    if (article.subject == Subject::announcement)
        return;
    if (article.subject == Subject::markets)
        return describeMarketInDetail();

    // Some headlines have already described the price.
    if (! isPriceDescribed())
    {
        describePrice();
        describeTrend();
    }

    // The article is on a sector, which is a group of shares such as an industry, or on a single company.
    return article.subject == Subject::sectors ? describeRankOfSector() : describeCompany();
}

// Finds what an article can tell of the price of a share, a sector or an index: how high it was, how far it had moved
// since the day before, and for how much money was traded. `session` is the day of trade that the article tells of.
void Reporter::describePrice()
{
    // Flags choose the sentences of the article, and texts fill their gaps
    setFlag ("hasTrade", session.hasTrade);
    if (! session.hasTrade)
        return;
    setText ("date", dayText (session.day));
    setText ("clock", clockText (article.time));

    // An index or a sector has points instead of a price
    setText (security.isIndex() ? Word ("points") : Word ("price"), fixedText (session.price, security.decimals));

    // The same move in three forms: "1.20%", "上涨1.20%" (or "高开1.20%" in an article on the opening), and "涨1.20%"
    setText ("percent", percentText (session.change));
    setText ("move", moveOrOpeningText (session.change));
    setText ("shortMove", shortMove (session.change));

    // A sentence isn't used if the text for one of its gaps is empty
    setText ("amount", session.amount > 0 ? moneyText (session.amount) : "");

    // Changes are in percent. One that is shown as 0.00% is neither up nor down
    setFlag ("up", session.change >= leastVisibleChange);
    setFlag ("down", session.change <= -leastVisibleChange);
    setFlag ("movedClearly", std::abs (session.change) >= 2);
    setFlag ("movedStrongly", std::abs (session.change) >= 5);

    // At a limit, a share has risen or fallen as far as the exchange allows in a day
    setFlag ("limitUp", session.limitReached > 0);
    setFlag ("limitDown", session.limitReached < 0);

    // What the main force (all investors with large orders) bought, less what it sold
    if (session.mainForceNet != 0)
        describeFlow();
}

// Finds what an article can say of the main force, all investors with large orders: how much money they put into a
// share or took out of it on a day. Flags choose the sentences of the article, and texts fill their gaps.
void Reporter::describeFlow()
{
    // In percent of all money for which the share was traded. Less than 3% isn't worth comparing with the price.
    const double percentOfTrade = 100 * session.mainForceNet / session.amount;
    setText ("flow", flowText (session.mainForceNet));
    setText ("flowPart", percentText (percentOfTrade));
    const bool isWorthNaming = std::abs (percentOfTrade) >= 3;

    // The product is above 0 if the price rose while they put money in, or fell while they took money out.
    setFlag ("flowWithPrice", isWorthNaming && session.mainForceNet * session.change > 0);
    setFlag ("flowAgainstPrice", isWorthNaming && session.mainForceNet * session.change < 0);
}

// Finds what an article can say of how a price has moved in the last weeks, and adds a chart of it. Flags choose the
// sentences of the article, and texts fill their gaps.
void Reporter::describeTrend()
{
    // `closes` has the last price of each day. There are too few if a share is newly listed, or wasn't traded on the
    // latest day.
    trend = Trend (exchange, security, session);
    if (trend->closes.size() <= 20)
        return;

    // How far the price moved on the day before the latest one.
    const auto lastThree = std::span (trend->closes).last (3);
    const double moveOfDayBefore = 100 * (lastThree[1] / lastThree[0] - 1);
    setText ("moveOfDayBefore", moveText (moveOfDayBefore));

    // How far it has moved in the last 5 and 20 days in all ("累计").
    setText ("move5", "累计" + moveText (trend->since (5)));
    setText ("move20", "累计" + moveText (trend->since (20)));

    // Whether the latest price is the highest or the lowest of all days in the chart.
    setFlag ("highest", trend->isHighest);
    setFlag ("lowest", trend->isLowest);
    describeDaysAtLimit();

    // Before the day is over, the price may still turn, and the trade can't be compared with that of whole days.
    if (session.isDayOver())
        describeStreak();
    if (session.isDayOver() && session.amount > 0)
        compareAmounts();
    addExhibit ("line", chartOfCloses());
}

// Makes a line chart for an article: how the price of a share, a sector or an index has moved from day to day.
Exhibit Reporter::chartOfCloses() const
{
    // "Closing price (adjusted)": earlier prices of a share are lowered, so that the line doesn't fall when a dividend
    // is paid. An index has points instead of a price.
    const std::string kindOfPrice = security.isIndex() ? "" : "收盘价（前复权）";

    // Such as "... in the last 60 trading days".
    const auto title = article.name + "近" + std::to_string (trend->closes.size()) + "个交易日" + kindOfPrice;
    return { .title = title, .lines = { { article.name, trend->closes } },
             .from = dateText (trend->firstDay), .to = dateText (session.day), .decimals = security.decimals };
}

// Finds for how many days in a row a price has risen, or has fallen, and how far in all. Flags choose the sentences of
// the article, and texts fill their gaps.
void Reporter::describeStreak()
{
    // Below 0, this is the number of days on which the price has fallen.
    const int daysOfRise = trend->streak;
    setText ("streak", std::to_string (std::abs (daysOfRise)));
    setText ("streakMove", shortMove (trend->ofStreak()));

    // Three days are worth a sentence, and five a headline.
    setFlag ("streakUp", daysOfRise >= 3);
    setFlag ("streakDown", daysOfRise <= -3);
    setFlag ("longUp", daysOfRise >= 5);
    setFlag ("longDown", daysOfRise <= -5);
}

// The exchange limits how far a price may rise or fall in a day. This finds for how many days in a row the price has
// been at that limit. Flags choose the sentences of the article, and texts fill their gaps.
void Reporter::describeDaysAtLimit()
{
    // `daysAtLimit` is below 0 for the lower limit.
    const int days = std::abs (trend->daysAtLimit);
    setText ("daysAtLimit", std::to_string (days));
    setText ("moveAtLimit", shortMove (trend->since (days)));
    setFlag ("atLimitAgain", days >= 2);
}

// Tells in an article whether more money than usual was traded on a day, and how much large investors (the main force)
// put in or took out in five days. setFlag selects sentences for the article, setText fills the placeholders in them.
void Reporter::compareAmounts()
{
    // Compare with the average of the five days before: if twice as much money was traded, `timesAverage` is 2
    const double timesAverage = trend->amountRatio;
    setText ("timesAverage", fixedText (timesAverage, 1));
    setFlag ("moreTrade", timesAverage >= 1.4);
    setFlag ("muchMoreTrade", timesAverage >= 2.5);
    setFlag ("lessTrade", timesAverage <= 0.75);

    // Compare with the day before
    const double amountOfDayBefore = trend->amountBefore, difference = std::abs (session.amount - amountOfDayBefore);
    const double differenceInPercent = 100 * difference / amountOfDayBefore;
    const bool isMore = session.amount > amountOfDayBefore;
    const char *moreOrLess = isMore ? "增加" : "减少", *grownOrShrunk = isMore ? "放大" : "缩减";
    setText ("amountMove", moreOrLess + moneyText (difference));
    setText ("amountPercent", grownOrShrunk + fixedText (differenceInPercent, 0) + "%");
    setFlag ("amountChanged", difference >= 0.1 * amountOfDayBefore);

    // If it isn't known what large investors did, `mainForceNet5Days` is 0
    if (trend->mainForceNet5Days != 0)
        setText ("flow5", flowText (trend->mainForceNet5Days));
}

// Finds whether the share or sector that an article is about did better or worse than an index, so that the article can
// tell. setFlag selects prepared sentences for the article, and setText fills the gaps in them.
void Reporter::compareWithIndex (const char* code)
{
    // `session` has the figures of the share or sector at the time of the article. Get the same figures of the index
    const auto* index = exchange.find (code);
    const TradeAt indexSession (exchange, *index, article.time);

    // The `state` tells whether a price is an opening price, a closing price or one in between. Only prices of the same
    // moment can be compared
    const bool arePricesOfSameMoment = indexSession.state == session.state;
    if (! indexSession.hasTrade || ! arePricesOfSameMoment)
        return;

    // How far the share or sector has moved, and how far the index, in percent since the close of the day before
    const double move = session.change, indexMove = indexSession.change, lead = move - indexMove;
    setText ("index", index->name);
    setText ("indexMove", moveOrOpeningText (indexMove));
    setText ("excess", fixedText (std::abs (lead), 2));

    // Smaller moves and leads aren't worth telling
    constexpr double clearMove = 0.5, clearLead = 1.2;
    const bool risesAlone = move > 0 && indexMove <= -clearMove, fallsAlone = move < 0 && indexMove >= clearMove;
    setFlag ("againstMarket", risesAlone || fallsAlone);
    setFlag ("aheadOfMarket", move >= clearMove && lead >= clearLead);
    setFlag ("behindMarket", move <= -clearMove && lead <= -clearLead);
}

// Tells in an article whether a share did better or worse than the index of its market.
// An index shows how the prices of many shares move.
void Reporter::compareWithMarket()
{
    // Codes begin with "SH" in Shanghai. In Shenzhen, "SZ3" marks the growth board, a market for young companies.
    constexpr const char* growthBoardIndex = "SZ399006", *shenzhenIndex = "SZ399001";
    if (security.code.starts_with ("SH"))
        return compareWithIndex (mainIndex);
    compareWithIndex (security.code.starts_with ("SZ3") ? growthBoardIndex : shenzhenIndex);
}

// Collects what an article can tell of the price of a share or sector. On each day, the exchange lets a share rise or
// fall only as far as an upper and a lower limit.
Quote Reporter::quoteOf (const std::string& code, const SharePrices& prices) const
{
    const double price = isAboutOpening() ? prices.open : prices.price;
    const double changeInPercent = 100 * (price / prices.previousClose - 1);

    // A limit of 0 means that there is none. The tolerance is for rounding errors
    constexpr double tolerance = 0.0005;
    const bool isAtUpperLimit = prices.limitUp > 0 && price > prices.limitUp - tolerance;
    const bool isAtLowerLimit = prices.limitDown > 0 && price < prices.limitDown + tolerance;
    return { .code = code, .name = exchange.find (code)->name, .price = price, .change = changeInPercent,
             .isAtUpperLimit = isAtUpperLimit, .isAtLowerLimit = isAtLowerLimit };
}

// Finds the prices of some shares at the time that an article tells of. The share that has risen most comes first.
std::vector<Quote> Reporter::pricesOf (const std::vector<std::string>& codes) const
{
    std::vector<Quote> quotes;
    const auto found = exchange.pricesAt (codes, timeOfPrices());

    // Price 0: the share wasn't traded on that day. mayBeNamed() leaves out shares whose last days are made up anew at
    // each start of this simulated exchange, because an article must stay the same.
    for (size_t i = 0; i < codes.size(); ++i)
        if (found[i].price > 0 && mayBeNamed (codes[i]))
            quotes.push_back (quoteOf (codes[i], found[i]));
    std::ranges::stable_sort (quotes, std::greater(), &Quote::change);
    return quotes;
}

// Looks up the prices of shares or sectors for an article, and for how much money each was traded. The one that has
// risen most comes first. For thousands of shares, pricesOf() is much faster, but it only finds the prices.
std::vector<Quote> Reporter::pricesAndAmountsOf (const std::vector<std::string>& codes) const
{
    std::vector<Quote> quotes;
    for (const auto& found : exchange.quotesAt (codes, timeOfPrices()))
    {
        // Leave out what wasn't traded, and shares whose last days are made up anew whenever the program starts: the
        // article must stay the same.
        if (found.last <= 0 || ! mayBeNamed (found.code))
            continue;
        auto& quote = quotes.emplace_back (quoteOf (found.code, { found.last, found.open, found.previousClose, found.limitUp, found.limitDown }));
        quote.amount = found.amount;
        quote.mainForceNet = found.mainForceNet;
        quote.turnover = found.turnover;
    }
    std::ranges::stable_sort (quotes, std::greater(), &Quote::change);
    return quotes;
}

// Makes a table of shares or sectors for an article, with their prices. Except in an article on the opening, it also
// tells for how much money each was traded, and how much the main force (all investors with large orders) put in.
Exhibit Reporter::tableOf (const std::string& title, std::span<const Quote> quotes) const
{
    // The columns: name, price at the close or latest price, change, money traded, money from the main force
    Exhibit table { .title = title, .columns = { "名称", isAboutClose() ? "收盘" : "最新", "涨跌幅", "成交额", "主力净额" } };

    // Name, price at the opening, change
    if (isAboutOpening())
        table.columns = { "名称", "开盘", "涨跌幅" };
    for (const auto& quote : quotes)
    {
        Exhibit::Row row { quote.code, { { quote.name }, { fixedText (quote.price, 2) }, changeCell (quote.change) } };
        if (! isAboutOpening())
            row.cells.insert (row.cells.end(), { moneyCell (quote.amount), flowCell (quote.mainForceNet) });
        table.rows.push_back (std::move (row));
    }
    return table;
}

std::optional<v1::HisQuote> Reporter::lastBarBefore (int64_t time) const
{
    const auto bars = exchange.dayBars (security.code, 1, time);
    return bars.empty() ? std::nullopt : std::optional (bars[0]);
}
} // namespace market
