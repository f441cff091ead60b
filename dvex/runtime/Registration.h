// One registered callback. Its calls never overlap and keep their order; once close() has returned, none runs or comes.
#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <utility>

#include <dvex/status.h>

#include "runtime/Executor.h"

namespace runtime
{
using Status = dvex::getter_indicator;
constexpr Milliseconds leastPause { 2900 };              // between two pushes; checks for changes come each second

class Registration : public std::enable_shared_from_this<Registration>
{
public:
    // `interfaceName` is the interface that the program called, `label` what it was registered for.
    Registration (Executor& threads, std::string itsInterface, std::string labelText)
        : interfaceName (std::move (itsInterface)), label (std::move (labelText)), executor (threads) {}
    virtual ~Registration() = default;

    void runInTurn (std::function<void()> step);         // after the steps before it, on a library thread
    void close();                                        // only once; waits for a running call, except from inside it
    bool isBusy() const { return isRunningSteps; }       // steps are waiting or running

    // About once a second, on a library thread; isUrgent: also at once after a change by hand.
    virtual void checkForChanges (Clock::time_point, bool /*isUrgent*/) {}
    virtual bool needsChecks() const { return false; }
    virtual void connectionLost() {}
    virtual void connectionReturned (std::shared_ptr<void>) {}  // the argument is held until the new snapshot was sent
    virtual void end() {}                                // status `ended`, and nothing afterwards

    const std::string interfaceName, label;
    std::atomic<bool> ended { false };

protected:
    bool deliver (const std::function<void()>& call);
    virtual void destroyCallback() = 0;

    Executor& executor;

private:
    void startNextStep(), runNextStep(), endCall();
    bool isInsideCallback() { std::lock_guard lock (mutex); return callingThread == std::this_thread::get_id(); }
    void waitForEndOfCall() { std::unique_lock lock (mutex); callEnded.wait (lock, [this] { return ! callingThread.has_value(); }); }
    std::function<void()> takeNextStep();
    std::deque<std::function<void()>> forbidCallsAndTakeSteps();
    bool beginCall();

    std::mutex mutex;
    std::condition_variable callEnded;
    std::deque<std::function<void()>> steps;
    std::atomic<bool> isRunningSteps { false };          // until none waits any more
    std::optional<std::thread::id> callingThread;        // while the callback runs
    bool closed = false;
    std::atomic<bool> destroysCallbackAfterCall { false };     // the callback has closed its own registration
};

template <typename... Arguments> class Callback : public Registration
{
public:
    using Function = std::function<void (Arguments...)>;

    Callback (Executor& threads, std::string itsInterface, std::string labelText, Function callback)
        : Registration (threads, std::move (itsInterface), std::move (labelText)), function (std::move (callback)) {}

protected:
    bool send (const std::remove_cvref_t<Arguments>&... arguments)
    {
        return deliver ([&] { if (function) function (arguments...); });
    }
    void destroyCallback() override { function = nullptr; }

private:
    Function function;
};
}
