// On which days something is written about a security, and who writes research on it. Most follows from its code and the day, so that it
// costs little to know for thousands of shares; the rest from what happens to companies.
#pragma once

#include <array>

#include "ArticleFacts.h"

namespace market
{
struct PlannedDay                         // what is the same for all securities
{
    explicit PlannedDay (int64_t midnight);

    int64_t  midnight;
    bool     hasTrade, isMiddleOfHoliday;
    uint64_t calendarDay;                 // days are counted, also those without trade
    int      tradingDay, month, dateOfMonth, tradingDayOfMonth;          // the first two as Calendar.h counts them
};
void planArticles (const v1::ObjInfo& about, const PlannedDay& day, Subject subject, uint64_t seed, std::vector<PlannedArticle>& out);
void planNewsOfSeats (const v1::ObjInfo& about, int64_t day, std::vector<PlannedArticle>& out);  // for a share whose trading seats are published
// What happens to a company; no code: to all of them.
void planEvents (const Exchange& exchange, const std::string& code, int64_t first, int64_t last, Subject subject, std::vector<PlannedArticle>& out);
bool hasFixedNewsDays (std::string_view code);           // of a share whose articles appear on fixed days only

// Pieces on the whole market belong to an index, too. In the evening: where the main force put its money, and who bought by the trading seats.
// During trade: how many shares rise and are at their limits, half an hour after the opening and at noon.
constexpr const char* morningPieceIndex = "SH000300";
constexpr const char* noonPieceIndex = "SZ399001";

// Which piece on a company it is, of its kind: two in a row tell different things.
uint64_t numberOfStory (const v1::ObjInfo& share, int64_t day, ArticleKind kind);
bool isStoryAboutInvestors (uint64_t numberOfStory);     // else about what the company does, and has announced just before
uint64_t numberOfNotice (const v1::ObjInfo& share, int64_t day);
// The day of its last research paper, 0: none within a year; and of the last piece on what the company does, 0: none within a month.
int64_t  dayOfPaperBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed);
int64_t  dayOfStoryBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed);

// Some companies buy back their own shares for eight months, and tell at the beginning of each month how far they are: for how many months they
// have bought, 0: nothing is told on this day.
int buybackMonthsToldOn (const v1::ObjInfo& share, int64_t day);

// Two analysts follow each industry, and each company is one's own.
struct Analyst { const char* name; const char* house; };
inline constexpr std::array researchHouses { "衡岳证券", "云麓证券", "澄湖证券", "北屿证券", "松原研究", "霁川证券" };
Analyst analystOf (const Exchange& exchange, const std::string& code);
} // namespace market
