// The headlines and sentences of articles. ArticleNames.h has the flags and words that they can name, and says who finds them.
#pragma once

#include "Articles.h"
#include "Sentences.h"

namespace market
{
struct ArticleTexts { std::span<const Sentence> headlines, sentences; };                 // the first headline that fits is taken
ArticleTexts textsOf (Subject subject);

// ArticleResearchTexts.cpp. A headline has two parts: what a paper is about, and what belongs to it.
std::span<const Sentence> headlinesOfResearch();
std::span<const Sentence> researchSentences();
std::span<const Sentence> announcementHeadlines();
std::span<const Sentence> announcementSentences();
} // namespace market
