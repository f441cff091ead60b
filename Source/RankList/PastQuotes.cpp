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

constexpr auto nameKey = "b", strongestMemberKey = "aq", volumeKey = "f", lastVolumeKey = "u", risingKey = "ai", fallingKey = "aj";

constexpr double v1::Dyna::* valuesOfTodayOnly[] { &v1::Dyna::orderRatio, &v1::Dyna::change1Minute, &v1::Dyna::change5Minutes, &v1::Dyna::speed };

// Reads the prices of a past day. Values that only the quotes of today have become NaN.
void readPrices (v1::Dyna& quote, const juce::var& values)
{
    for (const auto& [key, price] : priceFields)
        quote.*price = readDouble (values, key, std::nan (""));
    for (const auto value : valuesOfTodayOnly)
        quote.*value = std::nan ("");
}

std::shared_ptr<v1::Financial> readCompanyFigures (const juce::var& values)
{
    auto supplement = std::make_shared<dvex::FinSupplement>();
    supplement->primeOperationIncome = readDouble (values, "primeOperationIncome", dvex::unknown);
    auto figures = std::make_shared<v1::Financial>();
    figures->basicEps = readDouble (values, "basicEps", dvex::unknown);
    figures->supplement (std::move (supplement));
    return figures;
}

PastQuote readPastQuote (const juce::var& row)
{
    constexpr int64_t unknownVolume = -1;
    const auto values = readNested (row, "object");
    PastQuote result { .financial = readCompanyFigures (readNested (row, "financialData")) };
    auto& [quote, moneyFlow] = result.quote;
    quote.code = readText (row, "stockCode").toStdString();
    moneyFlow.code = quote.code;
    result.financial->code = quote.code;
    quote.name = readText (values, nameKey).toStdString();
    quote.leadingStock = readText (values, strongestMemberKey).toStdString();
    readPrices (quote, values);
    quote.volume = static_cast<int64_t> (readDouble (values, volumeKey));
    quote.lastVolume = readInt64 (values, lastVolumeKey, unknownVolume);
    quote.rising = static_cast<uint32_t> (std::max (0, readInt (values, risingKey)));
    quote.falling = static_cast<uint32_t> (std::max (0, readInt (values, fallingKey)));
    moneyFlow.mainForceNet = readInt64 (row, "hugeNetData");
    quote.mainForceNet = static_cast<double> (moneyFlow.mainForceNet);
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
            quotes.push_back (readPastQuote (row));
    return quotes;
}
