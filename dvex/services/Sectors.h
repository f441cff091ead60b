// Industries and concepts on one trading day: their latest bars, and how their shares did. All that pages tell of sectors comes from here.
#pragma once

#include <map>

#include "market/Exchange.h"
#include "runtime/Json.h"

namespace service
{
// Shares on one day, without those that weren't traded.
class SharesOfDay
{
public:
    SharesOfDay (const market::Exchange& itsExchange, std::span<const std::string> codes, int64_t midnight);
    SharesOfDay (const SharesOfDay&) = delete;           // sectors point into it

    const v1::Dyna* find (std::string_view code) const;  // null: it wasn't traded

    const market::Exchange& exchange;
    const int64_t day;                                   // Beijing midnight
    const std::vector<v1::Dyna> quotes;                  // in the order of the codes

private:
    std::map<std::string_view, const v1::Dyna*> quotesByCode;
};

struct Sector
{
    bool   isTraded() const { return ! traded.empty() && bars.size() > 1; }
    double change() const;                               // percent
    double change5Days() const;
    double netPurchases() const;                         // of large investors, in yuan
    double netPurchases5Days() const;

    const v1::stBlock* block = nullptr;
    std::vector<v1::HisQuote> bars;                      // of the wanted days up to that one, and one more to compare them with
    std::vector<const v1::Dyna*> traded;                 // its members among the shares that it was read with
    int rising = 0, falling = 0;                         // how many of them, without examples, which the sector itself doesn't count
};

constexpr size_t daysOfSectors = 20, tradingDaysOfWeek = 5;
std::vector<Sector> readSectors (const SharesOfDay& shares, v1::eBlockType type, size_t days = daysOfSectors);
json::Array heatMapOf (const std::vector<Sector>& sectors);
}
