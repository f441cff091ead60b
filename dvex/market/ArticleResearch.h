#pragma once

#include "ArticleFacts.h"

namespace market
{
// `former`: the day of the last paper on this company, 0: none within a year. Not whole: what the headline needs.
ArticleFacts findPaperFacts (const Exchange& exchange, const Article& article, int64_t former, uint64_t bits, bool isWhole);
} // namespace market
