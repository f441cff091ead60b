#include "ArticleFacts.h"

#include <algorithm>

#include "ArticleReporter.h"

namespace market
{
ArticleKind kindOf (std::string_view id) { return static_cast<ArticleKind> (10 * (id[id.size() - 2] - '0') + id.back() - '0'); }

Subject subjectOf (ArticleKind kind)
{
    using enum ArticleKind;
    switch (kind)
    {
        case sectorDuringTrade: case sectorClose: return Subject::sectors;
        case marketDuringTrade: case marketClose: return Subject::markets;
        case research: return Subject::research;
        case company: case companyExtra: case alert: case publishedSeats: case results: return Subject::news;
        case formality: case affair: case report: case preview: case dividend: case suspension: case resumption:
        case swing: case executives: case executivesPlan: case listing: return Subject::announcement;
    }
    return {};
}

// Finds the facts from which an article is written: flags, which choose its sentences, texts, which fill their gaps,
// and tables. The headline alone needs fewer of them (`extent`). The same seed gives the same made-up figures.
ArticleFacts findFacts (const Exchange& exchange, const Article& article, uint64_t seed, Extent extent)
{
    Reporter reporter (exchange, article, seed);
    reporter.findFactsForHeadline();
    if (extent == Extent::wholeText)
        reporter.findFactsForBody();
    return std::move (reporter.facts);
}

// What texts call a security. If a theme has the same name as an industry, "概念" is added, so that readers don't confuse the two.
std::string nameInText (const Exchange& exchange, const v1::ObjInfo& security)
{
    if (! security.isBlock())
        return security.name;
    const auto industries = exchange.sectorsOfType (v1::eBlockType::industry);
    const auto isNamesake = [&] (const v1::stBlock* industry) { return industry->name == security.name && industry->code != security.code; };
    return security.name + (std::ranges::any_of (industries, isNamesake) ? "概念" : "");
}
} // namespace market
