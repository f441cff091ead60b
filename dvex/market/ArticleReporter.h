// Finds the facts of an article: ArticleReporter.cpp what any has, ArticleCompany.cpp, ArticleEvents.cpp and ArticleFormalities.cpp those on
// companies, ArticleMarkets.cpp those on sectors and indices. Research papers have their own: ArticleResearch.cpp.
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
std::string clockText (int64_t time);                    // "10:30"
std::string industryText (const std::string& industry);  // "银行业", "中药行业"
void addToList (std::string& list, const std::string& item);             // "甲" becomes "甲、乙"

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

    void findHeadline();
    void findBody();
    ArticleFacts facts;

private:
    void tell (Word word, std::string text) { facts.tell (word, std::move (text)); }
    double randomFraction (Choice choice) const;         // 0 to 1, the same whenever the article is read

    // any article
    void tellTrade();
    void tellFlow();
    void tellTrend();
    Exhibit chartOfCloses() const;
    void tellStreaks();
    void compareAmounts();
    void compareWithIndex (const char* code);
    void compareWithMarket();
    bool isOnWholeMarket() const { return security.code == morningArticleIndex || security.code == noonArticleIndex; }
    bool isOnMainForce() const { return security.code == morningArticleIndex && kind == ArticleKind::marketClose; }
    bool isAboutOpening() const { return session.state == TradeAt::State::onlyOpeningKnown && ! isOnWholeMarket(); }
    bool isAboutClose() const { return session.isOver() && kind != ArticleKind::sectorDuringTrade; }
    std::string moveOrOpeningText (double percent) const { return isAboutOpening() ? openingText (percent) : moveText (percent); }
    unsigned businesses() const;
    // Shares whose last days the exchange makes up anew at each start are only named in articles of their own.
    bool mayBeNamed (const std::string& code) const { return code == security.code || ! exchange.hasStagedDays (code); }
    int64_t timeOfSession() const { return kind == ArticleKind::sectorDuringTrade ? today : article.time; }
    int64_t timeOfPrices() const { return isAboutOpening() || isAboutClose() ? session.day + clock_times::afterHoursEnd : article.time; }
    Quote quoteOf (const std::string& code, const SharePrices& prices) const;
    std::vector<Quote> pricesOf (const std::vector<std::string>& codes) const;
    std::vector<Quote> pricesAndAmountsOf (const std::vector<std::string>& codes) const;
    Exhibit tableOf (const std::string& title, std::span<const Quote> quotes) const;
    std::optional<v1::HisQuote> lastBarBefore (int64_t time) const;
    // companies
    void tellAlert();
    void tellSeats();
    void tellBuyersAndSellers (const ShareWithSeats& published);
    void tellStory();
    void tellAnyStory();
    bool isAboutInvestors() const { return isStoryAboutInvestors (numberOfStory (security, today, kind)); }
    void tellAnnouncedAffair();
    void tellAffair();
    void tellFiguresOfAffair();
    void tellSumOfMoney (double percentOfIncome);
    double mostRaisedByNewShares() const;
    void tellInvestors();
    void tellNorthbound (int64_t lastDay);
    void tellMarginBuyers (int64_t lastDay);
    void tellResults();
    int  lastReportedYear() const { return yearOf (yearlyResults.back().year); }
    void tellGrowth (const std::string& period, const YearFigures& newest, const YearFigures& yearBefore);
    void tellProfitGrowth (const YearFigures& newest, const YearFigures& yearBefore);
    void tellCompany();
    void tellPeers (const v1::stBlock& industry);
    Exhibit tableOfPeers (const v1::stBlock& industry, std::span<const Quote> strongestFirst) const;
    void compareWithIndustry (const v1::stBlock& industry);
    void tellValuation (const v1::stBlock& industry);
    // announcements of what happens
    std::optional<CompanyEvent> findEvent (CompanyEvent::Kind wanted, int64_t day) const;
    void tellReport();
    void tellNameOfReport (int year, int quarter);
    void tellBalance (const v1::Financial& report);
    void tellPreview();
    void tellRangeOfProfit (double profit, double profitYearBefore);
    void tellDividend();
    void tellCashAndYield (double cashPerShare, Exhibit& table);
    void tellSuspension();
    void tellReasonOfSuspension (int days);
    void tellSwing();
    void tellDaysOfSwing (const std::vector<v1::HisQuote>& bars);
    void tellExecutivesDuringSwing (int64_t firstDay);
    void tellExecutives();
    void tellTradesOfExecutives (const std::vector<ExecutiveTrade>& trades);
    void tellPlannedSale();
    void tellListing();
    v1::Dyna quoteOn (int64_t day) const;                // of the share, at the end of that day
    // other announcements
    void tellFormalities();
    void tellFiguresOf (Mark formality);
    Mark nextFormality() const;
    void tellPatents();
    void tellSaleByShareholder();
    void tellSubsidy();
    void tellInvestment();
    void tellMeeting();
    void tellProposals();
    void tellGuarantee();
    void tellPledge();
    void tellRegistration();
    double allSharesBefore (int64_t day) const;
    void tellBuyback (int months);
    void tellSharesBought (int months, std::span<const v1::HisQuote> days, double allSharesNow, double tradableNow);
    double sharesBoughtIn (int month, double allShares) const;
    // sectors and indices
    void tellClosedSector();
    void tellMembers();
    void countRisersAndFallers();
    void tellRally();
    void tellLeaders();
    Exhibit tableOfRisers() const;
    Exhibit tableOfFallers() const;
    void tellPlaceOfSector();
    void tellMarket();
    void tellMarketInDetail();
    void tellIndex();
    void tellReportedIndices();
    void tellMainIndices (std::span<const Quote> indices);
    void compareMainIndices (std::span<const Quote> indices);
    void tellIndustries();
    void tellMainForce();
    void tellMarketDuringTrade();
    void tellLimitUpsOfIndustries();
    void tellLimitUps();
    void tellAmountOfMarket();
    void tellInstitutions();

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
