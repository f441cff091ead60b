// The trading days: the whole list at once, and again at each change.
#pragma once

#include <dvex/status.h>

namespace calendar
{
void subscribe (JsonCallback callback);
void unsubscribe();
}
