// Runs the message loop until something has happened.
#pragma once

// True when the condition came true within the time. Who waits for what must come leaves the time as it is: a busy machine is no fault.
template <typename Condition> bool waitUntil (Condition condition, int milliseconds = 30'000)
{
    const auto end = juce::Time::getMillisecondCounterHiRes() + milliseconds;
    while (! condition())
    {
        if (juce::Time::getMillisecondCounterHiRes() > end)
            return false;
        juce::MessageManager::getInstance()->runDispatchLoopUntil (5);
    }
    return true;
}

inline void runMessageLoop (int milliseconds)
{
    juce::MessageManager::getInstance()->runDispatchLoopUntil (milliseconds);
}
