// Position advice: how much of one's capital to hold in shares.
#pragma once

#include <dvex/status.h>

namespace cwkz
{
void get (JsonCallback callback);
void getHistory (JsonCallback callback);
void subscribe (JsonCallback callback);                  // each push brings one kind of score, or the advice
void unsubscribe();
}
namespace holdingAdvice = cwkz;
