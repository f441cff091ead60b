// Finds what an article can tell. ArticleReporter.cpp has what all articles share, and ArticleResearch.cpp finds what research papers tell.
#pragma once

#include <cmath>

#include "ArticleFacts.h"
#include "ArticleSchedule.h"
#include "Buyers.h"
#include "NumberText.h"
#include "ShareFigures.h"
#include "TradeAt.h"

namespace market
{
// As articles write it. NumberText.h has the rest.
std::string shortMove (double percent);                  // "涨1.20%"
std::string openingText (double percent);                // "高开1.20%": opened 1.20% above the last close
std::string fullDayText (int64_t time);                  // "2026年5月10日"
inline std::string knownText (double value) { return value > 0 ? fixedText (value, 2) : "--"; }                  // 0: it isn't known
std::string industryText (const std::string& industry);  // "银行业", "中药行业"
void addToList (std::string& list, const std::string& item);             // "甲" becomes "甲、乙"
const auto& itemInTurn (const auto& list, uint64_t number) { return list[number % std::size (list)]; }     // after the last one, the first follows

Exhibit::Row  textRow (const std::vector<std::string>& texts);
Exhibit::Cell changeCell (double percent);
Exhibit::Cell moneyCell (double yuan);
Exhibit::Cell flowCell (double yuan);

constexpr const char* mainIndex = "SH000001";            // that of Shanghai, which everybody looks at
constexpr size_t numMainIndices = 3;                     // the first of `reportedIndices`, which everybody names
constexpr double leastVisibleChange = 0.005;             // percent; less is shown as 0.00%
constexpr size_t longestList = 5;                        // of the strongest or weakest shares in a table
constexpr unsigned ordinary = 0x8000;                    // beside those of enum Business: companies that tell only what any of them may

// A share, a sector or an index at the time whose prices an article tells. Change and turnover are percent, amount and mainForceNet yuan.
struct Quote
{
    std::string code, name;
    double price = 0, change = 0, amount = 0, mainForceNet = 0, turnover = 0;
    bool isAtUpperLimit = false, isAtLowerLimit = false;
};

// What companies decide by chance; each has a random number of its own.
enum class Choice : uint64_t
{
    percentSold = 2, firstProposal = 3, pledgedShares = 4, pledgersShares = 5, guarantee = 8,
    percentage = 10, shops = 11, interestRate = 12, sumOfMoney = 13, placement = 14,
    patents = 20, subsidy = 21, investment = 22, investmentTime = 23, investmentYield = 24,
    previewLow = 30, previewHigh = 31
};

class Reporter
{
public:
    Reporter (const Exchange& exchange, const Article& article, uint64_t seed);

    void findFactsForHeadline();
    void findFactsForBody();
    ArticleFacts facts;

private:
    void setText (Word word, std::string text) { facts.tell (word, std::move (text)); }
    void setFlag (Flag flag, bool isSo = true) { facts.setFlag (flag, isSo); }
    bool hasFlag (Flag flag) const { return facts.has (flag); }
    void addExhibit (ExhibitName name, Exhibit exhibit) { facts.show (name, std::move (exhibit)); }
    double randomFraction (Choice choice) const;         // 0 to 1, the same whenever the article is read

    // any article
    void describePrice();
    void describeFlow();
    void describeTrend();
    Exhibit chartOfCloses() const;
    void describeStreak();
    void describeDaysAtLimit();
    void compareAmounts();
    void compareWithIndex (const char* code);
    void compareWithMarket();
    bool isOnWholeMarket() const { return security.code == indexWithMorningArticle || security.code == indexWithNoonArticle; }
    bool isAboutLargeOrders() const { return security.code == indexWithMorningArticle && kind == ArticleKind::marketClose; }
    bool isOnlyAboutBuyers() const { return hasFlag ("marketFlows") || hasFlag ("aboutInstitutions"); }
    bool isPriceDescribed() const { return trend.has_value(); }
    bool isAboutOpening() const { return session.state == TradeAt::State::onlyOpeningKnown && ! isOnWholeMarket(); }
    bool isAboutClose() const { return session.isDayOver() && kind != ArticleKind::sectorDuringTrade; }
    std::string moveOrOpeningText (double percent) const { return isAboutOpening() ? openingText (percent) : moveText (percent); }
    unsigned businesses() const;
    // Shares whose last days the exchange makes up anew at each start are only named in articles of their own.
    bool canMention (const std::string& code) const { return code == security.code || ! exchange.showsRareEvent (code); }
    int64_t timeOfSession() const { return kind == ArticleKind::sectorDuringTrade ? today : article.time; }
    int64_t timeOfPrices() const { return isAboutOpening() || isAboutClose() ? session.day + clock_times::afterHoursEnd : article.time; }
    Quote quoteOf (const std::string& code, const SharePrices& prices) const;
    std::vector<Quote> pricesOf (const std::vector<std::string>& codes) const;
    std::vector<Quote> pricesAndAmountsOf (const std::vector<std::string>& codes) const;
    Exhibit tableOf (const std::string& title, std::span<const Quote> quotes) const;
    std::optional<v1::HisQuote> lastBarBefore (int64_t time) const;
    // companies
    void describeStrongMove();
    void describeSeats();
    void describeBuyersAndSellers (const ShareWithSeats& published);
    void findNews();
    bool mustHaveNews() const { return hasNewsOnFixedDaysOnly (security.code); }
    bool isAboutInvestors() const { return isStoryAboutInvestors (numberOfStory (security, today, kind)); }
    void makeUpAnnouncement();
    void makeUpNews();
    void makeUpDetails();
    void makeUpSumOfMoney (double leastPercent, double mostPercent);
    double mostRaisedByNewShares() const;
    void describeInvestors();
    bool describeNorthbound (int64_t lastDay);
    bool describeMarginBuyers (int64_t lastDay);
    void lookUpYearlyResults();
    bool areYearlyResultsKnown() const { return yearlyResults.size() >= 2; }             // also those of the year before, to compare them
    bool areResultsDescribed() const { return ! facts.textOf ("income").empty(); }
    bool isAboutNewReport() const { return mustHaveNews() && areYearlyResultsKnown() && yearlyResults.back().published > today - 7 * secondsPerDay; }
    int  lastReportedYear() const { return yearlyResults.empty() ? 0 : yearOf (yearlyResults.back().lastDay); }
    void describeGrowth (const std::string& period, const YearFigures& newest, const YearFigures& yearBefore);
    void describeProfitGrowth (const YearFigures& newest, const YearFigures& yearBefore);
    void describeCompany();
    void describePeers (const v1::stBlock& industry);
    Exhibit tableOfPeers (const v1::stBlock& industry, std::span<const Quote> strongestFirst) const;
    void compareWithIndustry (const v1::stBlock& industry);
    void describeValuation (const v1::stBlock& industry);
    // announcements of what happens
    std::optional<CompanyEvent> findEvent (CompanyEvent::Kind wanted, int64_t day) const;
    void describeReport();
    void describeNameOfReport (int year, int quarter);
    void describeBalance (const v1::Financial& report);
    void describePreview();
    void describeRangeOfProfit (double profit, double profitYearBefore);
    void describeDividend();
    void addCashAndYield (double cashPerShare, Exhibit& table);
    void describeSuspension();
    void describeStopOfTrade (int64_t firstDay, int days);
    void describeSwing();
    void describeDaysOfSwing (const std::vector<v1::HisQuote>& bars);
    void describeLastTradeOfExecutives (int64_t firstDay);
    void describeExecutives();
    void describeTradesOfExecutives (const std::vector<ExecutiveTrade>& trades, const char* boughtOrSold);
    void describePlannedSale();
    void describeListing();
    v1::Dyna quoteOn (int64_t day) const { return exchange.quotesOn (std::vector { security.code }, day)[0]; }           // at the end of that day
    // other announcements
    void makeUpNotice();
    void makeUpFiguresOf (Flag kindOfNotice);
    Flag chooseKindOfNotice() const;
    void describePatents() { setText ("patents", std::to_string (2 + static_cast<int> (9 * randomFraction (Choice::patents)))); }
    void describeSaleByShareholder();
    void describeSubsidy();
    void describeInvestment();
    void describeMeeting();
    void describeProposals();
    void describeGuarantee();
    void describePledge();
    void describeRegistration();
    double allSharesBefore (int64_t day) const;
    int  monthsOfBuyback() const { return monthsOfAnnouncedBuyback (security, PlannedDay (today)); }
    void describeBuyback();
    void describeSharesBought (std::span<const v1::HisQuote> days, double allSharesNow, double tradableSharesNow);
    double estimateAllSharesIn (int month, double allSharesNow, double tradableSharesNow) const;
    // sectors and indices
    void describeClosedSector();
    void describeMembers();
    void countRisersAndFallers();
    void describeRally();
    void describeLeaders();
    Exhibit tableOfRisers() const;
    Exhibit tableOfFallers() const;
    void describeRankOfSector();
    void describeMarket();
    void describeMarketInDetail();
    void describeIndex();
    void describeBestKnownIndices();
    void describeMainIndices (std::span<const Quote> indices);
    void compareMainIndices (std::span<const Quote> indices);
    void describeIndustries();
    void describeLargeOrders();
    void describeMarketDuringTrade();
    void describeLimitUpsOfIndustries();
    void describeLimitUps();
    void describeAmountOfMarket();
    void describeInstitutions();

    const Exchange& exchange;
    const Article& article;
    const v1::ObjInfo& security;                         // that the article is about
    const ArticleKind kind;
    const uint64_t seed;
    const int64_t today;                                 // midnight before the article
    const TradeAt session;
    std::optional<Trend> trend;
    std::vector<YearFigures> yearlyResults;              // published before the article
    std::vector<Quote> members;                          // of a sector or an index, the strongest first
};
} // namespace market
