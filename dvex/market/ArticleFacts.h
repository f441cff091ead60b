// What is known when an article is written: the words and marks that its sentences name, and the exhibits that go with them.
// Everything is as it was at the article's own time, so that it reads the same ever after.
#pragma once

#include "Articles.h"
#include "Sentences.h"

namespace market
{
struct ArticleFacts : Facts
{
    std::map<std::string, Exhibit, std::less<>> exhibits;
};

ArticleFacts findFacts (const Exchange& exchange, const Article& article, uint64_t bits);

// Some concepts are called like an industry, which moves otherwise.
std::string nameInText (const Exchange& exchange, const v1::ObjInfo& about);
} // namespace market
