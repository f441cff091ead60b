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
std::string tradeText (const std::string& industry);     // "银行业", "中药行业"
void addToList (std::string& list, const std::string& item);             // "甲" becomes "甲、乙"

Exhibit::Cell changeCell (double percent);
Exhibit::Cell moneyCell (double yuan);
Exhibit::Cell flowCell (double yuan);

constexpr unsigned ordinary = 0x8000;                    // beside those of enum Business: companies that tell only what any of them may

// A share on the day that an article speaks of, or a sector.
struct Member
{
    std::string code, name;
    double price = 0, change = 0, amount = 0, mainNet = 0, turnover = 0;
    int limit = 0;                                       // as in TradeAt
};
int limitAt (double price, double limitUp, double limitDown);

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
    void tellTrade();
    void tellTrend();
    void compareAmounts();
    void compareWithIndex (const char* code);
    void compareWithIndexOfMarket();                     // that a share is traded on
    unsigned businesses() const;                         // of the company: bits of enum Business
    bool mayName (const std::string& code) const;
    // Strongest first; those without trade are left out. At the end of a day, at the article's own time, and of many shares: these have no amounts.
    std::vector<Member> membersOn (const std::vector<std::string>& codes, int64_t day) const;
    std::vector<Member> membersNow (const std::vector<std::string>& codes) const;
    std::vector<Member> standings (const std::vector<std::string>& codes, int64_t time, bool withOpeningPrices = false) const;
    Exhibit tableOf (const std::string& title, std::span<const Member> members) const;

    // companies
    void tellSeats();
    void tellStory();
    void tellAffair (uint64_t number);
    double sumOfMoney (Mark affair, double leastPercent, double mostPercent) const;
    bool tellInvestors();
    bool tellNorthbound (int64_t lastDay);
    bool tellMarginBuyers (int64_t lastDay);
    void tellResults();
    void tellGrowth (const std::string& period, const YearFigures& now, const YearFigures& before);      // period: "2025年", "上半年"
    void tellCompany();
    void tellPeers (const v1::stBlock& industry);
    void tellValuation (const v1::stBlock& industry);

    // announcements of what happens
    void tellEvent();
    void tellReport (const CompanyEvent& event);
    void tellPreview (int quarter);
    void tellDividend (const CompanyEvent& event);
    void tellSuspension (const CompanyEvent& event);
    void tellSwing();
    void tellExecutives (int64_t dayOfTrade);
    void tellListing();
    v1::Dyna quoteOn (int64_t day) const;                // of the share, at the end of that day

    // other announcements
    void tellFormalities();
    Mark nextFormality (int64_t day, double income, double profit) const;        // of the last whole year, as below
    void tellCash (double income, double profit);
    void tellMeeting (int64_t day);
    void tellProposals();
    void tellGuarantee();
    void tellPledge (double allShares);
    void tellRegistration (double allShares);
    void tellBuyback (int months);

    // sectors and indices
    void tellSector();
    void tellMembers();
    void tellSides();
    bool tellsRally();
    void tellLeaders();
    Exhibit tableOfRisers() const;
    Exhibit tableOfFallers() const;
    std::vector<Member> withAmounts (std::span<const Member> shown) const;
    void tellIndices();
    void tellIndustries();
    bool isAboutWholeMarket() const;
    void tellMainForce();
    void tellMarketDuringTrade();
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
