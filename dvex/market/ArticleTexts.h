// The sentences of articles. ArticleFacts.cpp finds the words and marks that they name.
#pragma once

#include "Articles.h"
#include "Sentences.h"

namespace market
{
// A paragraph that begins with "#" is a heading, one that begins with "@" names an exhibit.
std::span<const Sentence> sentencesOf (Subject subject);
} // namespace market
