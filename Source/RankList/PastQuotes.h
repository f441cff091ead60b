// Quotes of a past trading day, as the library answers them.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "RankList/QuotationData.h"

struct PastQuote
{
    quote_data::stFullQuote quote {};                    // NaN: the answer has no such value
    std::shared_ptr<v1::Financial> financial {};         // of that day
};

std::optional<std::vector<PastQuote>> readPastQuotes (const juce::var& answer);  // none: it was a failure
