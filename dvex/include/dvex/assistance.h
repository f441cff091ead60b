// Customer service asks to take over the user's computer (yckz) or invites him to a demonstration (ycys). The key is the
// lower-case hexadecimal MD5 of his phone number.
#pragma once

#include <dvex/status.h>

namespace yckz
{
void get (const std::string& key, JsonCallback callback);
void subscribe (const std::string& key, JsonCallback callback);
void unsubscribe (const std::string& key);
}
namespace remoteControl = yckz;

namespace ycys
{
void get (const std::string& key, JsonCallback callback);
void subscribe (const std::string& key, JsonCallback callback);
void unsubscribe (const std::string& key);
}
namespace remoteDemo = ycys;

namespace dvex
{
// Tells the agent: 1 ready, with the client's address and session name; 2 refused. The callback may be empty.
void QZdata_postControl (const std::string& phone, int answer, const std::string& address, const std::string& session, JsonCallback callback);
}
