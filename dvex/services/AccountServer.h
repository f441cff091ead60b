// The account server: every request is known by the last element of its path.
#pragma once

#include "services/Service.h"

namespace service
{
// Answers as a real account server does: {"code":200,"msg":"成功","data":{...}}.
std::string answerAccountRequest (Library& library, const std::string& path, const std::string& body);

// The last day that the user has paid for, always in the next year; empty below level 4.
std::string serviceEnd (const Library& library, const Account& account);

struct FunctionRight;
// "usable", "listed" (the user sees the function, but can't use it), "gifted" or "none".
std::string rightOf (const Account& account, const FunctionRight& function);

void offerWeChatCodes (Library& library);
void announceSignIn (const std::string& userid, const std::string& device, const std::string& deviceName);
}
