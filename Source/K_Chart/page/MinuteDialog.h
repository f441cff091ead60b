// A window with the minutes of a past day, opened from the bar of that day. It closes when the chart shows another security.
#pragma once

#include "shell/framework/BaseComponent.h"

class MinuteDlgManager final
{
public:
    MinuteDlgManager();
    ~MinuteDlgManager();

    void show (const juce::String& code, int64_t time);  // the day of that time
    void close();
    bool isOpen() const;
    int64_t getTime() const { return shownTime; }        // of the bar that it was opened from

private:
    class Window;
    std::unique_ptr<Window> window;
    int64_t shownTime = 0;
};
