// Runs the message loop until something has happened.
#pragma once

// True when the condition came true within the time.
template <typename Condition> bool waitUntil (Condition condition, int milliseconds = 5000)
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
