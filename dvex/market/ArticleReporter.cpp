#include "ArticleReporter.h"

#include <algorithm>

#include "Random.h"

namespace market
{
std::string fullDayText (int64_t time) { return std::to_string (yearOf (time)) + "年" + dayText (time); }

// An industry as sentences name it: "银行业", "中药行业".
std::string industryText (const std::string& industry)
{
    if (industry == "银行")
        return "银行业";
    return industry.ends_with ("业") ? industry : industry + "行业";
}

void addToList (std::string& list, const std::string& item) { list += (list.empty() ? "" : "、") + item; }
std::string shortMove (double percent) { return roundsToZero (percent) ? "平盘" : (percent > 0 ? "涨" : "跌") + percentText (percent); }
std::string openingText (double percent) { return roundsToZero (percent) ? "平开" : (percent > 0 ? "高开" : "低开") + percentText (percent); }

Exhibit::Row textRow (const std::vector<std::string>& texts)
{
    Exhibit::Row row;
    for (const auto& text : texts)
        row.cells.push_back ({ text });
    return row;
}

Exhibit::Cell changeCell (double percent) { return { signedPercent (percent), percent }; }
Exhibit::Cell moneyCell (double yuan) { return { (yuan < 0 ? "-" : "") + moneyText (yuan) }; }

// Money that flowed into a share or out of it: "+1.25亿元", or "--" for less than 5,000 yuan.
Exhibit::Cell flowCell (double yuan)
{
    if (std::abs (yuan) < 5000)
        return { "--" };
    return { signedMoney (yuan), yuan };
}

// A reporter finds the facts for an article: flags, which choose its sentences, and texts, which fill their gaps.
// It begins with those that any article may need, such as the name of the share, sector or index that it is about.
Reporter::Reporter (const Exchange& itsExchange, const Article& itsArticle, uint64_t itsSeed)
    : exchange (itsExchange), article (itsArticle), security (*exchange.find (article.code)), kind (kindOf (article)), seed (itsSeed),
      today (beijingMidnight (article.time)), session (exchange, security, timeOfSession())
{
    // How much of the trading day was over when the article appeared. For an article on a sector during trade, `session`
    // has the figures of the day before, as if the article had appeared before the opening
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
// If they are too few for a headline, the article doesn't appear.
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

// Finds what an article can say of a price: how high it was at that time, how far it had moved on that day, and how much was traded.
void Reporter::describePrice()
{
    setFlag ("hasTrade", session.hasTrade);
    if (! session.hasTrade)
        return;
    setText ("date", dayText (session.day));
    setText ("clock", clockText (article.time));
    setText (security.isIndex() ? Word ("points") : Word ("price"), fixedText (session.price, security.decimals));
    setText ("percent", percentText (session.change));   // "1.20%"
    setText ("move", moveOrOpeningText (session.change));                // "上涨1.20%" or, in an article on the opening, "高开1.20%"
    setText ("shortMove", shortMove (session.change));   // "涨1.20%"
    setText ("amount", session.amount > 0 ? moneyText (session.amount) : "");
    setFlag ("up", session.change >= leastVisibleChange);
    setFlag ("down", session.change <= -leastVisibleChange);
    setFlag ("movedClearly", std::abs (session.change) >= 2);            // percent
    setFlag ("movedStrongly", std::abs (session.change) >= 5);
    setFlag ("limitUp", session.limitReached > 0);       // as high as the exchange allows on that day
    setFlag ("limitDown", session.limitReached < 0);
    if (session.mainForceNet != 0)                       // what investors with large orders bought, less what they sold
        describeFlow();
}

// Finds how much money the main force, whose orders are large, has put in or taken out, and whether the price has moved the same way.
void Reporter::describeFlow()
{
    const double percentOfTrade = 100 * session.mainForceNet / session.amount;
    setText ("flow", flowText (session.mainForceNet));
    setText ("flowPart", percentText (percentOfTrade));
    const bool isWorthNaming = std::abs (percentOfTrade) >= 3;
    setFlag ("flowWithPrice", isWorthNaming && session.mainForceNet * session.change > 0);
    setFlag ("flowAgainstPrice", isWorthNaming && session.mainForceNet * session.change < 0);
}

// Describes how a price has moved in the last weeks, and adds a chart of it.
void Reporter::describeTrend()
{
    trend = Trend (exchange, security, session);
    if (trend->closes.size() <= 20)                      // the share is newly listed
        return;
    const auto lastThree = std::span (trend->closes).last (3);
    setText ("moveOfDayBefore", moveText (100 * (lastThree[1] / lastThree[0] - 1)));
    setText ("move5", "累计" + moveText (trend->since (5)));
    setText ("move20", "累计" + moveText (trend->since (20)));
    setFlag ("highest", trend->isHighest);
    setFlag ("lowest", trend->isLowest);
    describeDaysAtLimit();
    if (session.isDayOver())
        describeStreak();
    if (session.isDayOver() && session.amount > 0)
        compareAmounts();
    addExhibit ("line", chartOfCloses());
}

Exhibit Reporter::chartOfCloses() const
{
    const std::string kindOfPrice = security.isIndex() ? "" : "收盘价（前复权）";
    return { .title = article.name + "近" + std::to_string (trend->closes.size()) + "个交易日" + kindOfPrice, .lines = { { article.name, trend->closes } },
             .from = dateText (trend->firstDay), .to = dateText (session.day), .decimals = security.decimals };
}

// Describes for how many days in a row the price has risen, or has fallen.
void Reporter::describeStreak()
{
    const int days = trend->streak;                      // below 0 if the price has fallen
    setText ("streak", std::to_string (std::abs (days)));
    setText ("streakMove", shortMove (trend->ofStreak()));
    setFlag ("streakUp", days >= 3);
    setFlag ("streakDown", days <= -3);
    setFlag ("longUp", days >= 5);
    setFlag ("longDown", days <= -5);
}

// Describes for how many days in a row the price has moved as far as the exchange allows.
void Reporter::describeDaysAtLimit()
{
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

// Finds whether the share, sector or index that an article is about did better or worse than another index, so that the
// article can tell. setFlag selects prepared sentences for the article, and setText fills the gaps in them.
void Reporter::compareWithIndex (const char* code)
{
    // `session` has the figures of what the article is about. Get the same figures of the index
    const auto* index = exchange.find (code);
    const TradeAt indexSession (exchange, *index, article.time);

    // The `state` tells whether a price is an opening price, a closing price or one in between. Only prices of the same
    // moment can be compared
    const bool arePricesOfSameMoment = indexSession.state == session.state;
    if (! indexSession.hasTrade || ! arePricesOfSameMoment)
        return;

    // How far both have moved, in percent since the close of the day before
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

// Compares the share with the index of its market: Shanghai, the growth board of Shenzhen, or the other shares of Shenzhen.
void Reporter::compareWithMarket()
{
    constexpr const char* growthBoardIndex = "SZ399006", *shenzhenIndex = "SZ399001";
    if (security.code.starts_with ("SH"))
        return compareWithIndex (mainIndex);
    compareWithIndex (security.code.starts_with ("SZ3") ? growthBoardIndex : shenzhenIndex);
}

// The price of a share or sector, and how far it has moved since the close of the day before.
Quote Reporter::quoteOf (const std::string& code, const SharePrices& prices) const
{
    constexpr double tolerance = 0.0005;                 // for rounding errors
    const double price = isAboutOpening() ? prices.open : prices.price;
    return { .code = code, .name = exchange.find (code)->name, .price = price, .change = 100 * (price / prices.previousClose - 1),
             .isAtUpperLimit = prices.limitUp > 0 && price > prices.limitUp - tolerance,
             .isAtLowerLimit = prices.limitDown > 0 && price < prices.limitDown + tolerance };
}

// The prices of those shares that the article may name. The share that rose most comes first.
std::vector<Quote> Reporter::pricesOf (const std::vector<std::string>& codes) const
{
    std::vector<Quote> quotes;
    const auto found = exchange.pricesAt (codes, timeOfPrices());
    for (size_t i = 0; i < codes.size(); ++i)
        if (found[i].price > 0 && canMention (codes[i]))
            quotes.push_back (quoteOf (codes[i], found[i]));
    std::ranges::stable_sort (quotes, std::greater(), &Quote::change);
    return quotes;
}

// The prices of those shares or sectors that the article may name, and how much was traded. For thousands of shares, pricesOf() is much faster.
std::vector<Quote> Reporter::pricesAndAmountsOf (const std::vector<std::string>& codes) const
{
    std::vector<Quote> quotes;
    for (const auto& found : exchange.quotesAt (codes, timeOfPrices()))
    {
        if (found.last <= 0 || ! canMention (found.code))
            continue;
        auto& quote = quotes.emplace_back (quoteOf (found.code, { found.last, found.open, found.previousClose, found.limitUp, found.limitDown }));
        quote.amount = found.amount;
        quote.mainForceNet = found.mainForceNet;
        quote.turnover = found.turnover;
    }
    std::ranges::stable_sort (quotes, std::greater(), &Quote::change);
    return quotes;
}

// A table of shares or sectors with their prices. Except at the opening, it also tells how much was traded, and what the main force put in.
Exhibit Reporter::tableOf (const std::string& title, std::span<const Quote> quotes) const
{
    Exhibit table { .title = title, .columns = { "名称", isAboutClose() ? "收盘" : "最新", "涨跌幅", "成交额", "主力净额" } };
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
