// Signs that take two keys or more: on some keyboards " is a dead key and the space bar, é the same key and e. The toolkit ignores dead keys.
#pragma once

#include "platform/desktop_windows/ToolkitWindows.h"

namespace platform
{

class DeadKeys
{
public:
    explicit DeadKeys (Window anyWindow) : window (anyWindow) {}

    struct Result
    {
        bool isTaken = false;                            // false: the key counts by itself
        juce::String sign;                               // empty: more keys have to follow
    };
    Result take (const XEvent& press);

private:
    const Window window;
    XIC context = nullptr;                               // of Xlib's own input method, which knows what goes together
    bool isAfterDeadKey = false;
};

}
