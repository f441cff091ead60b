// The X server as the toolkit expects it.
#pragma once

namespace platform
{
// To be called before the toolkit starts. False: no server answers.
bool prepareDisplay();
}
