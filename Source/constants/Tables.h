// Searching the constant tables: findRow (PageFileTitles, &stPageFileTitle::page, "home.json")
#pragma once

#include <cstddef>

// The first row whose member has this value; null when there is none. Texts are compared exactly.
template <typename Row, size_t size, typename Member, typename Value>
constexpr const Row* findRow (const Row (&table)[size], Member Row::*member, const Value& value)
{
    for (auto& row : table)
        if (value == row.*member)
            return &row;
    return nullptr;
}
