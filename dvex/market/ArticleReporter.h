// Finds the facts of an article: ArticleReporter.cpp what any has, ArticleCompany.cpp, ArticleEvents.cpp and ArticleFormalities.cpp those on
// companies, ArticleMarkets.cpp those on sectors and indices. Research papers have their own: ArticleResearch.cpp.
#pragma once

#include <cmath>

#include "ArticleFacts.h"
#include "Buyers.h"
#include "NumberText.h"
#include "ShareFigures.h"
#include "TradeAt.h"

namespace market
{
// As articles write it. NumberText.h has the rest.
std::string shortMove (double percent);                  // "涨1.20%"
std::string gapText (double percent);                    // "高开1.20%"
std::string fullDayText (int64_t time);                  // "2026年5月10日"
std::string clockText (int64_t time);                    // "10:30"
std::string industryText (const std::string& industry);  // "银行业", "中药行业"
void addToList (std::string& list, const std::string& item);             // "甲" becomes "甲、乙"

Exhibit::Cell changeCell (double percent);
Exhibit::Cell moneyCell (double yuan);
Exhibit::Cell flowCell (double yuan);

constexpr const char* mainIndex = "SH000001";            // that of Shanghai, which everybody looks at
constexpr double leastChange = 0.005;                    // percent; less is shown as 0.00%
constexpr unsigned ordinary = 0x8000;                    // beside those of enum Business: companies that tell only what any of them may

// A share on the day that an article speaks of, or a sector.
struct Member
{
    std::string code, name;
    double price = 0, change = 0, amount = 0, mainForceNet = 0, turnover = 0;
    int limit = 0;                                       // as in TradeAt
};

// What companies decide by chance; each has a random number of its own.
enum class Choice : uint64_t
{
    reducedPart = 2, firstProposal = 3, pledgedShares = 4, pledgersShares = 5, guarantee = 8,
    percentage = 10, shops = 11, interestRate = 12, sumOfMoney = 13, placement = 14,
    patents = 20, subsidy = 21, investment = 22, investmentTime = 23, investmentYield = 24,
    previewLow = 30, previewHigh = 31
};

class Reporter
{
public:
    Reporter (const Exchange& exchange, const Article& article, uint64_t bits);

    void findHeadline();
    void findBody();
    ArticleFacts facts;

private:
    void tell (Word word, std::string text) { facts.tell (word, std::move (text)); }
    double randomFraction (Choice choice) const;         // 0 to 1, the same whenever the article is read

    // any article
    bool isAboutOpening() const { return trade.state == TradeAt::State::atOpening && ! facts.has ("marketDuringTrade"); }
    void tellTrade();
    void tellFlow();
    void tellTrend();
    void tellStreaks();
    void compareAmounts();
    void compareWithIndex (const char* code);
    void compareWithIndexOfMarket();                     // that a share is traded on
    unsigned businesses() const;                         // of the company: bits of enum Business
    bool mayName (const std::string& code) const;
    int64_t timeOfPrices() const;
    std::vector<Member> membersOf (const std::vector<std::string>& codes) const;
    std::vector<Member> standings (const std::vector<std::string>& codes, int64_t time, bool withOpeningPrices = false) const;
    Exhibit tableOf (const std::string& title, std::span<const Member> members) const;
    // companies
    void tellSeats();
    void tellStory();
    void tellAffair();
    double sumOfMoney (Mark affair, double leastPercent, double mostPercent) const;
    void tellInvestors();
    void tellNorthbound (int64_t lastDay);
    void tellMarginBuyers (int64_t lastDay);
    void tellResults();
    void tellGrowth (const std::string& period, const YearFigures& newest, const YearFigures& before);
    void tellProfitGrowth (const YearFigures& newest, const YearFigures& before);
    void tellCompany();
    void tellPeers (const v1::stBlock& industry);
    void compareWithIndustry (const v1::stBlock& industry);
    void tellValuation (const v1::stBlock& industry);
    // announcements of what happens
    void tellEvent();
    void tellReport (const CompanyEvent& event);
    void tellPreview();
    void tellRangeOfProfit (double profit, double profitBefore);
    void tellDividend (const CompanyEvent& event);
    void tellCash (double cashForEachShare, Exhibit& table);
    void tellSuspension (const CompanyEvent& event);
    void tellSwing();
    void tellDaysOfSwing (const std::vector<v1::HisQuote>& bars);
    void tellExecutives();
    void tellPlannedSale();
    void tellListing();
    v1::Dyna quoteOn (int64_t day) const;                // of the share, at the end of that day
    // other announcements
    void tellFormalities();
    Mark nextFormality() const;
    void tellPatents();
    void tellReduction();
    void tellSubsidy();
    void tellInvestment();
    void tellMeeting();
    void tellProposals();
    void tellGuarantee();
    void tellPledge();
    void tellRegistration();
    double allSharesBefore (int64_t day) const;
    void tellBuyback (int months);
    // sectors and indices
    void tellSector();
    void tellMembers();
    void tellSides();
    void tellRally();
    void tellLeaders();
    Exhibit tableOfRisers() const;
    Exhibit tableOfFallers() const;
    std::vector<Member> withAmounts (std::span<const Member> shown) const;
    void tellMarket();
    void tellIndex();
    void tellMainIndices (std::vector<Member> indices);
    void tellIndustries();
    void tellMainForce();
    void tellMarketDuringTrade();
    void tellLimitUpsOfIndustries();
    void tellMarketInDetail();
    void tellAmountOfMarket();
    void tellInstitutions();

    const Exchange& exchange;
    const Article& article;
    const v1::ObjInfo& about;
    const ArticleKind kind;
    const uint64_t bits;
    const TradeAt trade;
    std::optional<Trend> trend;
    std::vector<YearFigures> yearlyResults;              // published before the article
    std::vector<Member> members;                         // of a sector or an index
};
} // namespace market
