// The X server as the toolkit expects it.
#pragma once

namespace platform
{
// Opening a window would end the program on a server where no window manager has ever run: the toolkit uses properties
// without asking whether the server knows them. Call this before the toolkit starts. False: no server answers.
bool prepareDisplay();
}
