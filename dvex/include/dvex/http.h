// Plain HTTP for pictures and small answers.
#pragma once

#include <dvex/status.h>

namespace dvex
{
// One GET. `base` has the scheme and no path, `path` begins with "/". Status data comes only with an answer 200, whose raw body is given.
void QZdata_get (const std::string& base, unsigned port, const std::string& path, JsonCallback callback);
}
