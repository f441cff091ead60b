// Research papers. AnalystView.h has the numbers that they build on, ArticleResearchTexts.cpp their sentences.
#pragma once

#include <functional>

#include "ArticleFacts.h"

namespace market
{
// What came before a research paper. Days are 0 where there was nothing.
struct Background
{
    int64_t lastResearchDay = 0;                          // of the last paper on this company, within a year
    int64_t newsDay = 0;                                 // on which news told what the company does, within a month
    std::function<ArticleFacts()> findNews;              // what the news of that day told
};
ArticleFacts findPaperFacts (const Exchange& exchange, const Article& article, const Background& background, uint64_t seed, Extent extent);

class AnalystView;
constexpr int tradingDaysOfYear = 240;                   // that valuations are compared over
void addTablesAndChart (const Exchange& exchange, const Article& article, const AnalystView&, ArticleFacts& facts);    // ArticleResearchExhibits.cpp
} // namespace market
