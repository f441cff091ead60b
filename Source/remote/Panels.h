// Remote help and demonstrations have no panel of their own: they are offered through getRemoteSessions().
#pragma once

void offerRemoteSessions();
void endRemoteSessions();                                // when the program ends
