// Ending the program from anywhere.
#pragma once

namespace platform
{
// Use this instead of the toolkit's quit(), which would leave the message loop waiting for another event if a dialog was open.
void quitProgram();
}
