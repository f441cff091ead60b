#include "RankList/PastQuotes.h"

#include <cmath>

#include "QZ_Common/Json.h"

namespace
{
struct Field { const char* key; double v1::Dyna::* value; };

constexpr Field priceFields[]
{
    { "k", &v1::Dyna::last }, { "h", &v1::Dyna::open }, { "i", &v1::Dyna::high }, { "j", &v1::Dyna::low }, { "e", &v1::Dyna::previousClose },
    { "z", &v1::Dyna::averagePrice }, { "g", &v1::Dyna::amount }, { "x", &v1::Dyna::change }, { "y", &v1::Dyna::changePercent },
    { "aa", &v1::Dyna::amplitude }, { "ak", &v1::Dyna::turnover }, { "af", &v1::Dyna::volumeRatio }, { "v", &v1::Dyna::inner },
    { "w", &v1::Dyna::outer }, { "ac", &v1::Dyna::limitUp }, { "ad", &v1::Dyna::limitDown }, { "al", &v1::Dyna::pe }, { "am", &v1::Dyna::pb },
    { "an", &v1::Dyna::circulatingValue }, { "ao", &v1::Dyna::totalValue }, { "ag", &v1::Dyna::change3Days }, { "ah", &v1::Dyna::change5Days },
    { "ab", &v1::Dyna::reserved },
};

constexpr double v1::Dyna::* valuesOfTodayOnly[] { &v1::Dyna::orderRatio, &v1::Dyna::change1Minute, &v1::Dyna::change5Minutes, &v1::Dyna::speed };

// Reads one security's quote of a past day. The answer names most values by one or two letters. Prices and figures that it lacks become NaN.
PastQuote readRow (const juce::var& row)
{
    constexpr int64_t unknownVolume = -1;
    PastQuote result;
    auto& quote = result.quote.dyna;
    const auto values = readNested (row, "object"), company = readNested (row, "financialData");

    quote.code = readText (row, "stockCode").toStdString();
    result.quote.flow.code = quote.code;
    quote.name = readText (values, "b").toStdString();
    quote.leadingStock = readText (values, "aq").toStdString();
    for (const auto& [key, value] : priceFields)
        quote.*value = readDouble (values, key, std::nan (""));
    for (const auto value : valuesOfTodayOnly)
        quote.*value = std::nan ("");
    quote.volume = static_cast<int64_t> (readDouble (values, "f"));
    quote.lastVolume = readInt64 (values, "u", unknownVolume);
    quote.rising = static_cast<uint32_t> (std::max (0, readInt (values, "ai")));
    quote.falling = static_cast<uint32_t> (std::max (0, readInt (values, "aj")));
    result.quote.flow.mainForceNet = readInt64 (row, "hugeNetData");
    quote.mainForceNet = static_cast<double> (result.quote.flow.mainForceNet);

    auto supplement = std::make_shared<dvex::FinSupplement>();
    supplement->primeOperationIncome = readDouble (company, "primeOperationIncome", dvex::unknown);
    result.financial = std::make_shared<v1::Financial>();
    result.financial->code = quote.code;
    result.financial->basicEps = readDouble (company, "basicEps", dvex::unknown);
    result.financial->supplement (std::move (supplement));
    return result;
}
}

std::optional<std::vector<PastQuote>> readPastQuotes (const juce::var& answer)
{
    constexpr int success = 200;
    if (readInt (answer, "code") != success || ! answer["object"].isArray())
        return std::nullopt;
    std::vector<PastQuote> quotes;
    for (const auto& row : readElements (answer, "object"))
        if (readText (row, "stockCode").isNotEmpty())
            quotes.push_back (readRow (row));
    return quotes;
}
