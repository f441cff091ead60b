// Shares that reach their upper price limit today or break away from it again, and the sectors they belong to.
#pragma once

#include <dvex/status.h>

namespace ztzb
{
void get (JsonCallback callback);                        // the day's events by number
void subscribe (JsonCallback callback);                  // new and changed events
void unsubscribe();

void getList (JsonCallback callback);                    // sectors with shares that reached their limit today
void subscribeUpdate (JsonCallback callback);            // changed sectors, each complete
void unsubscribeUpdate();
}
namespace limitUpShares = ztzb;
