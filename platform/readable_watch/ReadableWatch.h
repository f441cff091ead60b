// Descriptors that are read on the message thread.
#pragma once

#include <functional>

namespace platform
{

// Calls back on the message thread while the descriptor has something to read. It may come and go at any time, from inside
// its own call too, and while a dialog waits for its answer there.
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
