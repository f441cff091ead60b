#include "ArticleReporter.h"

#include <algorithm>
#include <array>

#include "ArticleSchedule.h"
#include "Parts.h"
#include "Random.h"

namespace market
{
std::string fullDayText (int64_t time) { return std::to_string (yearOf (time)) + "年" + dayText (time); }
std::string tradeText (const std::string& industry)
{
    if (industry.ends_with ("业"))
        return industry;
    return industry + (industry.ends_with ("行") ? "业" : "行业");
}

std::string shortMove (double percent) { return isLevel (percent) ? "平盘" : (percent > 0 ? "涨" : "跌") + percentText (percent); }
std::string gapText (double percent) { return isLevel (percent) ? "平开" : (percent > 0 ? "高开" : "低开") + percentText (percent); }

Exhibit::Cell changeCell (double percent) { return { signedPercent (percent), percent }; }
Exhibit::Cell moneyCell (double yuan) { return { (yuan < 0 ? "-" : "") + moneyText (yuan) }; }
Exhibit::Cell flowCell (double yuan)
{
    if (std::abs (yuan) < 5000)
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

double Reporter::part (uint64_t subject) const { return unitOf (mix (bits, subject)); }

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
            return tellAffair (storyNumber (about, beijingMidnight (article.time), ArticleKind::company));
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
        case ArticleKind::listed:
            tellTrade();
            tellTrend();
            tellIndexOfMarket();
            return tellSeats();
        case ArticleKind::sectorNow:
            return tellMembers();
        case ArticleKind::sectorClose:
            tellTrade();
            tellIndex ("SH000001");
            if (facts.has ("ahead") || facts.has ("behind"))
            {
                tellTrend();
                tellMembers();
            }
            return;
        case ArticleKind::marketClose: case ArticleKind::marketOpen:
            if (about.code == fundsIndex || about.code == seatsIndex)            // pieces on the whole market
                return kind == ArticleKind::marketOpen ? tellSession() : about.code == fundsIndex ? tellFunds() : tellListed();
            tellTrade();
            if (! trade.known)
                return;
            tellTrend();
            if (about.code != "SH000001")
                tellIndex ("SH000001");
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

void Reporter::findRest()
{
    if (facts.has ("funds") || facts.has ("seats"))
        return;
    if (facts.has ("session"))
        return tellRestOfSession();
    if (! trend && article.subject != Subject::announcement)
    {
        tellTrade();
        tellTrend();
    }
    if (article.subject == Subject::focus)
        return tellSector();
    if (article.subject != Subject::markets)
        return tellCompany();
    tellMembers();
    if (facts.has ("wide"))
        tellIndustries();
}

//======================================================================================================================
// Trade in what the article is about

void Reporter::tellTrade()
{
    facts.mark ("known", trade.known);
    if (! trade.known)
        return;
    tell ("date", dayText (trade.day));
    tell ("clock", timeText (article.time).substr (11, 5));
    tell (about.isIndex() ? Word ("points") : Word ("price"), fixedText (trade.price, about.decimals));
    tell ("percent", percentText (trade.change));
    tell ("move", trade.state == TradeAt::State::opened ? gapText (trade.change) : moveText (trade.change));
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
    constexpr double worthNaming = 3;                    // percent of the trade
    const double share = 100 * trade.mainNet / trade.amount;
    tell ("flow", flowText (trade.mainNet));
    tell ("flowShare", percentText (share));
    facts.mark ("with", trade.mainNet * trade.change > 0 && std::abs (share) >= worthNaming);
    facts.mark ("against", trade.mainNet * trade.change < 0 && std::abs (share) >= worthNaming);
}

// Closes of the days before, as ex-rights days have left them, up to the price that the article speaks of.
void Reporter::tellTrend()
{
    trend.emplace (exchange, about, trade);
    const auto& closes = trend->closes;
    if (closes.size() < 21)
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
    tell ("limits", std::to_string (std::abs (trend->limits)));
    tell ("limitsMove", shortMove (trend->since (std::abs (trend->limits))));
    facts.mark ("limits", std::abs (trend->limits) >= 2);
    facts.mark ("highest", trend->highest);
    facts.mark ("lowest", trend->lowest);
    facts.show ("line", { .title = article.name + "近" + std::to_string (closes.size()) + "个交易日" + (about.isIndex() ? "" : "收盘价（前复权）"),
                          .lines = { { article.name, closes } },
                          .from = dateText (trend->first),
                          .to = dateText (trade.day),
                          .decimals = about.decimals });
    if (trend->ratio == 0)
        return;
    const double more = trade.amount - trend->amountBefore;
    tell ("ratio", fixedText (trend->ratio, 1));
    facts.mark ("more", trend->ratio >= 1.4);
    facts.mark ("much", trend->ratio >= 2.5);
    facts.mark ("less", trend->ratio <= 0.75);
    tell ("amountMove", (more > 0 ? "增加" : "减少") + moneyText (more));
    tell ("amountPercent", (more > 0 ? "放大" : "缩减") + fixedText (100 * std::abs (more) / trend->amountBefore, 0) + "%");
    facts.mark ("otherAmount", std::abs (more) >= 0.1 * trend->amountBefore);
    if (trend->mainNet5 != 0)
        tell ("flow5", flowText (trend->mainNet5));
}

void Reporter::tellIndex (const char* code)
{
    const auto* index = exchange.find (code);
    const TradeAt market (exchange, *index, article.time);
    if (! market.known || market.day != trade.day || (market.state == TradeAt::State::opened) != (trade.state == TradeAt::State::opened))
        return;
    tell ("index", index->name);
    tell ("indexMove", market.state == TradeAt::State::opened ? gapText (market.change) : moveText (market.change));
    const double excess = trade.change - market.change;
    tell ("excess", fixedText (std::abs (excess), 2));
    facts.mark ("ahead", about.isIndex() && trade.change >= 0.5 && excess >= 1.2);
    facts.mark ("behind", about.isIndex() && trade.change <= -0.5 && excess <= -1.2);
    facts.mark ("alone", market.change * trade.change < 0 && std::abs (market.change) >= 0.5);
}

void Reporter::tellIndexOfMarket()
{
    tellIndex (about.code.starts_with ("SH") ? "SH000001" : about.code.starts_with ("SZ3") ? "SZ399006" : "SZ399001");
}

//======================================================================================================================
// Others beside it

static std::vector<Member> sorted (std::vector<Member> members)
{
    std::ranges::stable_sort (members, std::greater(), &Member::change);
    return members;
}

int limitAt (double price, double limitUp, double limitDown)
{
    constexpr double halfStep = 0.0005;
    if (limitUp > 0 && price > limitUp - halfStep)
        return 1;
    return limitDown > 0 && price < limitDown + halfStep ? -1 : 0;
}

static Member memberOf (const v1::Dyna& quote, double price)
{
    return { .code = quote.code, .name = quote.name, .price = price, .change = 100 * (price / quote.previousClose - 1),
             .amount = quote.amount, .mainNet = quote.mainNet, .limit = limitAt (price, quote.limitUp, quote.limitDown) };
}

bool Reporter::counts (const std::string& code) const { return code == about.code || ! exchange.isExample (code); }

std::vector<Member> Reporter::membersOn (const std::vector<std::string>& codes, int64_t day) const
{
    std::vector<Member> found;
    const bool atOpening = trade.state == TradeAt::State::opened;
    for (const auto& quote : exchange.quotesAt (codes, day + clock_times::afterHoursEnd, false))
        if (const double price = atOpening ? quote.open : quote.last; price > 0 && counts (quote.code))
        {
            found.push_back (memberOf (quote, price));
            found.back().turnover = quote.turnover;
        }
    return sorted (std::move (found));
}

std::vector<Member> Reporter::membersNow (const std::vector<std::string>& codes) const
{
    std::vector<Member> found;
    for (const auto& quote : exchange.quotesAt (codes, article.time, false))
        if (quote.last > 0 && counts (quote.code))
            found.push_back (memberOf (quote, quote.last));
    return sorted (std::move (found));
}

std::vector<Member> Reporter::standings (const std::vector<std::string>& codes, int64_t time, bool atOpening) const
{
    std::vector<Member> found;
    const auto all = exchange.standingsAt (codes, time, false);
    for (size_t i = 0; i < codes.size(); ++i)
        if (const auto& share = all[i]; share.price > 0 && counts (codes[i]))
        {
            const double price = atOpening ? share.open : share.price;
            found.push_back ({ .code = codes[i], .name = exchange.find (codes[i])->name,
                               .price = price, .change = 100 * (price / share.previousClose - 1),
                               .limit = limitAt (price, share.limitUp, share.limitDown) });
        }
    return sorted (std::move (found));
}

Exhibit Reporter::tableOf (const std::string& title, std::span<const Member> shown) const
{
    const bool isOfOpening = article.subject == Subject::markets && trade.state == TradeAt::State::opened && ! facts.has ("session");
    const char* price = trade.isOver() && kind != ArticleKind::sectorNow ? "收盘" : isOfOpening ? "开盘" : "最新";
    Exhibit table { .title = title, .columns = { "名称", price, "涨跌幅" } };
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
