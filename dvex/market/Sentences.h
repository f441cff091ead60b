// Texts as tables: for each place in a text there are several sentences, and one of those that fit the facts is said.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <string>
#include <vector>

namespace market
{
struct Sentence
{
    int place;                                           // the sentences of one place follow each other; tens are paragraphs
    const char* when;                                    // marks of the facts that must be there, with "!" that must not, divided by blanks
    const char* text;                                    // "{price}" stands for a word of the facts. Without that word the sentence isn't said
};

struct Facts
{
    std::map<std::string, std::string, std::less<>> words;
    std::set<std::string, std::less<>> marks;

    void mark (const char* name, bool isSo) { if (isSo) marks.insert (name); }
    bool fit (std::string_view when) const;
    std::string filled (std::string_view text) const;    // empty: a word isn't known
};

std::string sayFirst (std::span<const Sentence> sentences, const Facts& facts);          // the first that fits; empty: none

// The paragraphs; `bits` chooses among the sentences that fit. Texts with the same bits and another `turn` are worded differently.
// A sentence that begins with "#" or "@" is a paragraph of its own.
std::vector<std::string> say (std::span<const Sentence> sentences, const Facts& facts, uint64_t bits, unsigned turn);
} // namespace market
