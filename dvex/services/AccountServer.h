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
// What an account may do with a function: usable, listed, gifted or none. An adviser may have changed it for one user.
std::string rightOf (const Account& account, const FunctionRight& function);

// WeChat users who may sign in: somebody new, and one who has an account.
void offerWeChatCodes (Library& library);

// Tells the program that another device signed in, or that rights or level changed.
void announceSignIn (const std::string& userid, const std::string& device, const std::string& deviceName);
void announceRights (const Account& account);
}
