// Descriptors that are read on the message thread.
#pragma once

#include <functional>

namespace platform
{

// Calls back on the message thread while the descriptor has something to read. A watch may come and go at any time, also
// from inside its own call, and while a dialog that was opened there waits for its answer.
class ReadableWatch
{
public:
    ReadableWatch (int descriptor, std::function<void()> onReadable);
    ~ReadableWatch();
    ReadableWatch (const ReadableWatch&) = delete;

private:
    const int descriptor;
};

}
