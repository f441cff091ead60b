// Ending the program from anywhere.
#pragma once

namespace platform
{
// Quits on a later turn of the message loop, which then ends at once. The toolkit's own way leaves the loop waiting for the next
// event when a dialog or a menu had a loop of its own inside the turn that asks to quit.
void quitProgram();
}
