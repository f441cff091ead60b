// The window in which the user watches an adviser's screen.
#pragma once

#include "shell/framework/RemoteSessions.h"

void showRemoteDemoWindow (const RoomLogin& room);       // one at a time
void closeRemoteDemo();                                  // without a question
