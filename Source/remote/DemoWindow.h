// The window in which the user watches an adviser's screen.
#pragma once

#include <memory>

#include "shell/framework/RemoteSessions.h"

std::shared_ptr<juce::Component> showRemoteDemoWindow (const RoomLogin& room);   // one at a time; closes with the last owner
void closeRemoteDemo();                                  // without a question
