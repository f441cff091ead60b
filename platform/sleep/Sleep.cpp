#include "platform/sleep/Sleep.h"

#include <ctime>

namespace platform
{
namespace
{
double readClock (clockid_t clock)
{
    timespec time {};
    clock_gettime (clock, &time);
    return (double) time.tv_sec + (double) time.tv_nsec / 1e9;
}

// Since the computer was started.
double readSecondsAsleep() { return readClock (CLOCK_BOOTTIME) - readClock (CLOCK_MONOTONIC); }
}

SleepWatch::SleepWatch (std::function<void()> onSuspended, std::function<void()> onResumed)
    : suspended (std::move (onSuspended)), resumed (std::move (onResumed)), secondsAsleep (readSecondsAsleep())
{
    startTimer (2000);
}

// Looks every two seconds whether the computer has slept since it looked last.
void SleepWatch::timerCallback()
{
    const double formerSecondsAsleep = secondsAsleep;
    secondsAsleep = readSecondsAsleep();
    if (secondsAsleep - formerSecondsAsleep < 1)
        return;
    suspended();
    resumed();
}
}
