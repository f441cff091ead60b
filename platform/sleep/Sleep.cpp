#include "platform/sleep/Sleep.h"

#include <ctime>

namespace platform
{
namespace
{
double readSeconds (clockid_t clock)
{
    timespec time {};
    clock_gettime (clock, &time);
    return (double) time.tv_sec + (double) time.tv_nsec / 1e9;
}

// How long the computer has slept since it was started. Meanwhile, only the first of these clocks goes on.
double readSecondsAsleep() { return readSeconds (CLOCK_BOOTTIME) - readSeconds (CLOCK_MONOTONIC); }
}

SleepWatch::SleepWatch (std::function<void()> suspended, std::function<void()> resumed)
    : onSuspended (std::move (suspended)), onResumed (std::move (resumed)), secondsAsleep (readSecondsAsleep())
{
    startTimer (2000);
}

// Looks every two seconds whether the computer has slept. Nothing tells the program beforehand, so both callbacks come after the sleep.
void SleepWatch::timerCallback()
{
    const double formerSecondsAsleep = secondsAsleep;
    secondsAsleep = readSecondsAsleep();
    constexpr double shortestSleep = 1;                  // seconds
    if (secondsAsleep - formerSecondsAsleep < shortestSleep)
        return;
    onSuspended();
    onResumed();
}
}
