// On which days something is written about a security, and who writes research on it.
#pragma once

#include <array>

#include "ArticleFacts.h"

namespace market
{
struct PlannedDay                         // what is the same for all securities
{
    explicit PlannedDay (int64_t itsMidnight);

    int64_t  midnight;
    bool     hasTrade, isMiddleOfHoliday; // in the middle of a holiday, there is no trade on the day before and the day after, either
    uint64_t calendarDay;                 // days are counted, also those without trade
    int      tradingDay, month, dateOfMonth, tradingDayOfMonth;          // the first two as Calendar.h counts them
};
void planRegularArticles (const v1::ObjInfo& about, const PlannedDay& day, Subject subject, uint64_t seed, std::vector<PlannedArticle>& plan);
void planNewsOfSeats (const v1::ObjInfo& about, int64_t day, std::vector<PlannedArticle>& out);  // for a share whose largest buyers are published
void planEvents (const Exchange& exchange, const std::string& code, int64_t first, int64_t last, Subject subject, std::vector<PlannedArticle>& out);
bool hasNewsOnFixedDaysOnly (std::string_view code);           // of a share whose articles appear on fixed days only

// Articles on the whole market belong to an index, too. In the morning and at noon, they tell how many shares rise.
constexpr const char* indexWithMorningArticle = "SH000300";
constexpr const char* indexWithNoonArticle = "SZ399001";

uint64_t numberOfStory (const v1::ObjInfo& share, int64_t day, ArticleKind kind);
bool     isStoryAboutInvestors (uint64_t numberOfStory); // else about what the company does, and has announced just before
uint64_t numberOfNotice (const v1::ObjInfo& share, int64_t midnight);
int64_t  dayOfPaperBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed);        // 0: none within a year
int64_t  dayOfNewsBefore (const v1::ObjInfo& share, int64_t day, uint64_t seed);        // 0: none within a month
int      monthsOfAnnouncedBuyback (const v1::ObjInfo& share, const PlannedDay& day);     // 0: no buyback of own shares is told of

struct Analyst { const char* name; const char* house; };
inline constexpr std::array researchHouses { "衡岳证券", "云麓证券", "澄湖证券", "北屿证券", "松原研究", "霁川证券" };
Analyst analystOf (const Exchange& exchange, const std::string& code);
} // namespace market
