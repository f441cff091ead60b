// Requests to the account server, and what an account may use.
#pragma once

#include <dvex/status.h>

namespace dvex
{
// One form-encoded POST. `base` includes the scheme; the last element of the path says what is asked.
void QZdata_post      (const std::string& base, unsigned port, const std::string& path, const std::string& body, JsonCallback callback);
// Waits 15 s instead of 5 s.
void QZdata_postLogin (const std::string& base, unsigned port, const std::string& path, const std::string& body, JsonCallback callback);

void QZdata_getPermission (const std::string& token, const std::string& deviceId, JsonCallback callback);
void QZdata_hasAgreement  (const std::string& token, const std::string& userName, const std::string& phone, JsonCallback callback);
}
