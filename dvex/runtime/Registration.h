// One registered callback. Its calls never overlap and keep their order; once close() has returned, none runs or comes.
#pragma once

#include <atomic>
#include <string>

#include <dvex/status.h>

#include "runtime/Executor.h"

namespace runtime
{
using Status = dvex::getter_indicator;
constexpr Milliseconds leastPause { 2900 };              // between two pushes; pulses come each second

class Registration : public std::enable_shared_from_this<Registration>
{
public:
    // `kind` is the interface or family, `label` what it was registered for.
    Registration (Executor& threads, std::string kindOfCallback, std::string labelText)
        : kind (std::move (kindOfCallback)), label (std::move (labelText)), executor (threads)
    {
    }
    virtual ~Registration() = default;

    void run (std::function<void()> step);               // after the steps before it, on a library thread
    void close();                                        // waits for a running call, except from inside it
    bool isBusy() const;                                 // steps are waiting or running

    virtual void pulse (Clock::time_point, bool /*hurried*/) {}  // about once a second, on a library thread
    virtual bool needsPulse() const { return false; }
    virtual void connectionLost() {}
    virtual void connectionReturned (std::shared_ptr<void>) {}  // the argument is held until the new snapshot was sent
    virtual void end() {}                                // status `ended`, and nothing afterwards

    const std::string kind, label;
    std::atomic<bool> ended { false };

protected:
    // Calls unless closed; false: closed.
    bool deliver (const std::function<void()>& call);
    virtual void releaseCallback() = 0;

    Executor& executor;

private:
    void runSteps();

    mutable std::mutex mutex;
    std::condition_variable called;
    std::deque<std::function<void()>> steps;
    bool active = false;                                 // steps are waiting or running
    bool calling = false;                                // the callback runs, on the thread `caller`
    bool closed = false, closedInside = false;           // inside: by the callback itself
    bool released = false;                               // the callback is gone, or about to go
    int waiting = 0;                                     // calls of close() that wait for the callback to return
    std::thread::id caller;
};

template <typename... Arguments> class Callback : public Registration
{
public:
    using Function = std::function<void (Arguments...)>;

    Callback (Executor& threads, std::string kindOfCallback, std::string labelText, Function callback)
        : Registration (threads, std::move (kindOfCallback), std::move (labelText)), function (std::move (callback))
    {
    }

protected:
    bool send (const std::remove_cvref_t<Arguments>&... arguments)
    {
        return deliver ([&] { if (function) function (arguments...); });
    }
    void releaseCallback() override { function = nullptr; }

private:
    Function function;
};
}
