#include "ArticleFacts.h"

#include "ArticleReporter.h"

namespace market
{
ArticleKind kindOf (std::string_view id) { return static_cast<ArticleKind> (10 * (id[id.size() - 2] - '0') + id.back() - '0'); }

Subject subjectOf (ArticleKind kind)
{
    using enum ArticleKind;
    switch (kind)
    {
        case sectorDuringTrade: case sectorClose:   return Subject::focus;
        case marketOpen: case marketClose:  return Subject::markets;
        case research:                      return Subject::research;
        case company: case company2: case alert: case publishedSeats: case results:
            return Subject::news;
        case formality: case affair: case report: case preview: case dividend: case suspension: case resumption:
        case swing: case executives: case executivesPlan: case listing: case count:
            return Subject::announcement;
    }
    return {};
}

ArticleFacts findFacts (const Exchange& exchange, const Article& article, uint64_t bits, Extent extent)
{
    Reporter reporter (exchange, article, bits);
    reporter.findHeadline();
    if (extent == Extent::wholeText)
        reporter.findBody();
    return std::move (reporter.facts);
}

// A concept with the name of an industry is called a concept, as the two move otherwise.
std::string nameInText (const Exchange& exchange, const v1::ObjInfo& about)
{
    if (about.isBlock())
        for (const auto* industry : exchange.sectorsOfType (v1::eBlockType::industry))
            if (industry->name == about.name && industry->code != about.code)
                return about.name + "概念";
    return about.name;
}
} // namespace market
