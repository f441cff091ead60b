// Plain HTTP for pictures and small answers.
#pragma once

#include <dvex/status.h>

namespace dvex
{
// One GET. `base` includes the scheme and has no path, `path` begins with "/". The raw body comes back, zero bytes
// included, with status data only for an answer 200.
void QZdata_get (const std::string& base, unsigned port, const std::string& path, JsonCallback callback);
}
