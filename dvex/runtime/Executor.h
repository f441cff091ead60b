// The few threads on which the library does everything that comes later: answers, pushes, saving. They sleep while nothing is due.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

namespace runtime
{
using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::milliseconds;

class Executor
{
public:
    using Task = std::function<void()>;

    explicit Executor (unsigned threadCount);
    ~Executor() { stop(); }

    void post (Task task);
    void postAfter (Milliseconds delay, Task task);      // tasks that are due at the same time start in the order given
    void stop();                                         // waits for running tasks; the others are dropped
    static bool isOwnThread();                           // of any executor

private:
    struct State                                         // shared with the threads: a thread that stops the executor still needs it afterwards
    {
        std::mutex mutex;
        std::condition_variable idleThreadAlarm, timerThreadAlarm;         // wake threads that sleep
        std::deque<Task> readyTasks;
        std::multimap<Clock::time_point, Task> delayedTasks;       // by when they are due
        unsigned idleThreads = 0;                        // without the timer thread
        bool isTimerThreadAsleep = false, stopping = false;        // the timer thread sleeps until the next delayed task is due

        void runTasks(), collectDueTasks(), wakeOneThread(), wakeTimerThread();
        void runNextTask (std::unique_lock<std::mutex>& lock);
        Task takeNextTask();
        bool needsTimerThread() const { return ! delayedTasks.empty() && ! isTimerThreadAsleep; }
        bool needsAnotherThread() const { return ! readyTasks.empty() || needsTimerThread(); }
        void sleepUntilNextTaskIsDue (std::unique_lock<std::mutex>& lock), sleepUntilWoken (std::unique_lock<std::mutex>& lock);
    };

    std::shared_ptr<State> state = std::make_shared<State>();
    std::vector<std::thread> threads;
};
}
