// The message centre: short notices for users of one kind.
#pragma once

#include <dvex/status.h>

namespace xxzx
{
void subscribe (int type, JsonCallback callback);
void unsubscribe (int type);
}
namespace messageCentre = xxzx;
