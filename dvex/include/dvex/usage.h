// Usage records.
#pragma once

#include <cstdint>

#include <dvex/status.h>

namespace dvex
{
struct AccessRecord { std::string page, userId; int64_t time = 0; };

void QZdata_postAccRecords (const std::vector<AccessRecord>& records, JsonCallback callback);
void QZdata_postUsage (const std::string& json, JsonCallback callback);      // a JSON array, kept as it is
}
