// Lessons of the live rooms. `channel` is the room's id.
#pragma once

#include <dvex/status.h>

namespace zbjkc
{
void get (JsonCallback callback, const std::string& channel);                    // the present lesson, or the next one
void subscribe (JsonCallback callback, const std::string& channel);
void unsubscribe (const std::string& channel);
void getCover (JsonCallback callback);                                           // address of the cover picture
}
namespace liveLessons = zbjkc;
