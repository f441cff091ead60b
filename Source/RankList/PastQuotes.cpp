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

// Reads a quote of a past day. NaN stands for an unknown value.
v1::Dyna readQuote (const juce::var& values)
{
    constexpr int64_t unknownVolume = -1;
    v1::Dyna quote {};
    for (const auto& [key, member] : priceFields)
        quote.*member = readDouble (values, key, std::nan (""));
    for (const auto member : valuesOfTodayOnly)          // The quote of a past day lacks these values.
        quote.*member = std::nan ("");
    quote.name = readText (values, nameKey).toStdString();
    quote.leadingStock = readText (values, strongestMemberKey).toStdString();
    quote.volume = readInt64 (values, volumeKey);
    quote.lastVolume = readInt64 (values, lastVolumeKey, unknownVolume);      // Unlike 0, -1 isn't shown as a number.
    quote.rising = static_cast<uint32_t> (std::max (0, readInt (values, risingKey)));
    quote.falling = static_cast<uint32_t> (std::max (0, readInt (values, fallingKey)));
    return quote;
}

std::shared_ptr<v1::Financial> readCompanyFigures (const std::string& code, const juce::var& values)
{
    auto supplement = std::make_shared<dvex::FinSupplement>();
    supplement->primeOperationIncome = readDouble (values, "primeOperationIncome", dvex::unknown);
    auto figures = std::make_shared<v1::Financial>();
    figures->code = code;
    figures->basicEps = readDouble (values, "basicEps", dvex::unknown);
    figures->supplement (std::move (supplement));
    return figures;
}

// Reads what is known of a share on a past day: its prices, the money that flowed into it, and the figures of its
// company, such as the profit per share.
PastQuote readPastQuote (const juce::var& row)
{
    const auto code = readText (row, "stockCode").toStdString();
    const auto moneyFromLargeInvestors = readInt64 (row, "hugeNetData");
    const v1::FundFlow moneyFlow { .code = code, .mainForceNet = moneyFromLargeInvestors };
    auto prices = readQuote (readNested (row, "object"));
    prices.code = code;

    // As in a quote of the present day, this number stands in both records: in the prices and in the money flow.
    prices.mainForceNet = static_cast<double> (moneyFromLargeInvestors);
    const auto figures = readCompanyFigures (code, readNested (row, "financialData"));
    return { .quote = { std::move (prices), moneyFlow }, .financial = figures };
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
