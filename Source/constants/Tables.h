// Searching the constant tables: findRow (PageFileTitles, &stPageFileTitle::page, "home.json")
#pragma once

#include <cstddef>

// Searches a fixed table: findRow (actions, &Action::name, "toPage") gives the first row whose `name` is "toPage", or
// null. In texts, upper and lower case differ.
template <typename Row, size_t size, typename Member, typename Value>
constexpr const Row* findRow (const Row (&table)[size], Member Row::*member, const Value& value)
{
    for (auto& row : table)
        if (value == row.*member)
            return &row;
    return nullptr;
}
