// One-key combinations: ranges of shares, and the signals they must have shown. Each user's own are kept on the server.
// Names, ranges and signals are form-encoded; ranges and signals are joined by ",".
#pragma once

#include <dvex/qzxg.h>
#include <dvex/status.h>

namespace yjsd
{
void get (const std::string& userId, JsonCallback callback);
void subscribe (const std::string& userId, JsonCallback callback);       // what any device changes, this one too
void unsubscribe (const std::string& userId);

void add    (const std::string& userId, const std::string& name, const std::string& ranges, const std::string& signals,
             bool includeST, JsonCallback callback);
void remove (const std::string& userId, const std::string& key, JsonCallback callback);
void rename (const std::string& userId, const std::string& key, const std::string& ranges, const std::string& signals, const std::string& name,
             bool includeST, JsonCallback callback);

// Shares that gave each signal on one of the last days. Block ids are plain here; each signal is encoded by itself. `first` counts from 1.
void getResult (const std::string& blockIds, const std::string& signals, bool excludeST, JsonCallback callback, unsigned first, unsigned count);

enum class TypeGroup : int {};                           // built-in combinations, 0 to 5 in their order on the page
using BuiltInCombination = TypeGroup;

void getHistoryResult (TypeGroup group, const std::string& start, const std::string& end,
                       qzxg::TitleTech sort, bool descending, JsonCallback callback, int page, int pageSize);
}
namespace oneKeyCombinations = yjsd;
