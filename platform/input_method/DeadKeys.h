// Signs that take two keys or more: on some keyboards " is a dead key and the space bar, é the same key and e. The toolkit ignores dead keys.
#pragma once

#include <optional>

#include "platform/desktop_windows/ToolkitWindows.h"

namespace platform
{

class DeadKeys
{
public:
    explicit DeadKeys (Window anyWindow) : window (anyWindow) {}

    std::optional<juce::String> take (const XEvent& press);      // the sign that is complete now, "" before that; none: the key counts by itself

private:
    const Window window;
    XIC context = nullptr;                               // of Xlib's own input method, which knows what goes together
    bool isAfterDeadKey = false;
};

}
