// What every callback says about its data, and the callbacks of JSON answers.
#pragma once

#include <functional>
#include <string>
#include <vector>

// data: an answer or a push. complete: bars, with none before them. ended: the subscription is over.
namespace dvex { enum class getter_indicator : int { complete = 0, data = 1, failed = 2, ended = 4 }; }

// `second` is always empty.
using JsonCallback   = std::function<void(const std::string& json, const std::string& second, dvex::getter_indicator)>;
using MarketCallback = std::function<void(const std::string& json, bool shanghai,             dvex::getter_indicator)>;
using CodesCallback  = std::function<void(const std::string& json, const std::vector<std::string>& codes, dvex::getter_indicator)>;
