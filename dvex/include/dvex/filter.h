// Shares of a range that fulfil conditions on their quotes and company figures.
#pragma once

#include <map>

#include <dvex/status.h>

namespace filter
{
// Terms "KEYWORD>number", with < and = as well, joined by " and " and " or "; "and" binds closer. A missing figure and an
// unknown keyword fulfil nothing. Predicates test a quote: 0 last price, 1 change in percent, 2 price to earnings, 3 volume
// in shares, 4 price to book, 5 total and 6 circulating value in yuan; they run on a thread of the library.
struct Condi
{
    std::string conditionText;
    std::map<int, std::function<bool (double)>> predicates;
    bool allSatisfy = true;                              // true: the text and all predicates must hold; false: one of them is enough
};

// The range: all members of the blocks, and the stocks. The answer has the same id, and the codes in ascending order.
using Callback = std::function<void (const std::string& id, const std::vector<std::string>& codes, dvex::getter_indicator)>;
void QZdata_f10Filter (std::string id, std::vector<std::string> blocks, Condi condition, std::vector<std::string> stocks, const Callback& callback);
}
