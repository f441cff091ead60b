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

// Finds out whether the computer has slept, for example while a laptop was closed. The toolkit calls this every two
// seconds. Nothing reliable tells the program before the sleep, so both callbacks come after it.
void SleepWatch::timerCallback()
{
    // This counts all sleep since the computer was started.
    const double formerSecondsAsleep = secondsAsleep;
    secondsAsleep = readSecondsAsleep();

    // The number is the difference between two clocks, and varies a little even without sleep.
    constexpr double shortestSleepInSeconds = 1;
    if (secondsAsleep - formerSecondsAsleep < shortestSleepInSeconds)
        return;

    onSuspended();
    onResumed();
}
}
