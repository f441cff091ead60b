// What the sentences, tables and charts of an article can tell: as it was at the article's own time, so that it reads the same ever after.
#pragma once

#include <array>

#include "Articles.h"
#include "Sentences.h"

namespace market
{
// What an article tells; the last two digits of its id. There is one of each about a security on a day.
enum class ArticleKind : uint8_t
{
    sectorDuringTrade,                    // a sector that most of its shares follow up or down, during trade
    company, companyExtra,                // what a company does, or who buys its share
    alert,                                // a share that moves strongly, during trade
    formality, research, sectorClose, marketClose, marketDuringTrade,
    publishedSeats,                       // a share whose trading seats the exchange has published
    results,                              // news of a report
    // Announcements of what happens to a company:
    affair,                               // what a piece of kind `company` tells a little later
    report, preview,                      // preview: of a result unlike the year before
    dividend, suspension, resumption,
    swing,                                // closes far away from the index
    executives, executivesPlan,           // who bought or sold, and who is going to sell
    listing
};
constexpr auto lastArticleKind = ArticleKind::listing;
// The three that everybody names stand first: of Shanghai, of Shenzhen, and of growing companies.
inline constexpr std::array reportedIndices { "SH000001", "SZ399001", "SZ399006", "SH000300", "SH000016", "SZ399005" };
constexpr size_t idLength = 15;
constexpr size_t membersOfBroadSector = 300;     // members; what most shares belong to has no news of its own and says nothing of a company

ArticleKind kindOf (std::string_view id);
inline ArticleKind kindOf (const Article& article) { return kindOf (article.id); }
Subject subjectOf (ArticleKind kind);

struct ArticleFacts : Facts
{
    void show (ExhibitName name, Exhibit exhibit) { tablesAndCharts[name.name] = std::move (exhibit); }

    std::map<std::string_view, Exhibit> tablesAndCharts;
};

enum class Extent { headline, wholeText };               // what facts are needed for
ArticleFacts findFacts (const Exchange& exchange, const Article& article, uint64_t seed, Extent extent);
std::string nameInText (const Exchange& exchange, const v1::ObjInfo& about);
} // namespace market
