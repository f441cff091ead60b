// What is known when an article is written: the words and marks that its headline and its sentences name, and the exhibits that
// go with them. Everything is as it was at the article's own time, so that it reads the same ever after.
#pragma once

#include "Articles.h"
#include "Sentences.h"

namespace market
{
// What an article tells; the last digit of its id. There is one of each about a security on a day.
enum class ArticleKind : char
{
    sectorNow = '0',                      // a sector that most of its shares follow up or down, during trade
    company = '1', company2 = '2',        // what a company does, or who buys its share
    alert = '3',                          // a share that moves strongly, during trade
    announcement = '4', research = '5',
    sectorClose = '6', marketClose = '7', marketOpen = '8',
    listed = '9'                          // a share whose trading seats the exchange has published
};
constexpr size_t broadSector = 300;       // members; what most shares belong to has no news of its own and says nothing of a company

inline ArticleKind kindOf (const Article& article) { return static_cast<ArticleKind> (article.id.back()); }

struct ArticleFacts : Facts
{
    std::map<std::string, Exhibit, std::less<>> exhibits;
};

ArticleFacts findHeadlineFacts (const Exchange& exchange, const Article& article, uint64_t bits);            // without what only the text needs
ArticleFacts findFacts (const Exchange& exchange, const Article& article, uint64_t bits);

// Some concepts are called like an industry, which moves otherwise.
std::string nameInText (const Exchange& exchange, const v1::ObjInfo& about);
} // namespace market
