// The exchange's clock: runs at its own speed from where it was set, and only forward.
#pragma once

#include <chrono>
#include <mutex>
#include <optional>

#include "Quotes.h"

namespace market
{
Present presentAt (int64_t time);

class Clock
{
public:
    Clock (int64_t start, double speed);      // start 0: 10:30 of the latest trading day

    int64_t now() const;
    Present present() const { return presentAt (now()); }
    void    move (int64_t newTime, std::optional<double> newSpeed);

private:
    int64_t nowLocked() const;

    mutable std::mutex mutex;
    int64_t timeWhenSet = 0;                  // at the exchange
    std::chrono::steady_clock::time_point computerTimeWhenSet = std::chrono::steady_clock::now();
    double  speed = 1;                        // seconds at the exchange in a second of the computer
};
} // namespace market
