// Watch lists that a user finds on all his devices. Group arguments are form-encoded.
#pragma once

#include <dvex/status.h>

namespace zxg
{
void get         (const std::string& userId, JsonCallback callback);
void subscribe   (const std::string& userId, JsonCallback callback);      // what other devices change
void unsubscribe (const std::string& userId);

void add     (const std::string& userId, const std::string& group, JsonCallback callback);
void remove  (const std::string& userId, const std::string& group, JsonCallback callback);
void rename  (const std::string& userId, const std::string& newGroup, const std::string& oldGroup, JsonCallback callback);
void replace (const std::string& userId, const std::string& group, const std::vector<std::string>& codes, JsonCallback callback);
}
namespace cloudWatchLists = zxg;
