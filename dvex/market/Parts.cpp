#include "Parts.h"

#include <condition_variable>
#include <exception>
#include <mutex>
#include <thread>
#include <vector>

namespace market
{
namespace
{
struct Job
{
    const std::function<void (size_t)>& work;
    const size_t partCount;
    size_t partsBegun = 0, partsDone = 0;
    std::exception_ptr error {};
    bool arePartsLeft() const { return partsBegun < partCount; }
    bool isDone() const { return partsDone == partCount; }
};

// Threads that wait for work. Whoever brings a job works on it, too, so that it gets done even if all threads are busy.
class Workers
{
public:
    Workers()
    {
        const auto threadsAtOnce = std::max<size_t> (numParallelParts, std::thread::hardware_concurrency());
        const auto ownThreads = threadsAtOnce - 1;       // besides the thread of whoever brings a job
        for (size_t i = 0; i < ownThreads; ++i)
            std::thread ([this] { workForever(); }).detach();
    }

    // Runs all parts of a job, on the caller's thread and on those that are free.
    void run (Job& job)
    {
        std::unique_lock lock (mutex);
        jobsWithPartsLeft.push_back (&job);
        const size_t otherThreadsNeeded = job.partCount - 1;
        for (size_t i = 0; i < otherThreadsNeeded; ++i)
            jobCame.notify_one();
        while (job.arePartsLeft())
            runNextPart (job, lock);
        jobDone.wait (lock, [&] { return job.isDone(); });
        if (job.error != nullptr)
            std::rethrow_exception (job.error);
    }

private:
    // Lets a thread work as long as the program runs. The latest job comes first, as an earlier one may be waiting for it.
    void workForever()
    {
        std::unique_lock lock (mutex);
        while (true)
        {
            jobCame.wait (lock, [this] { return ! jobsWithPartsLeft.empty(); });
            runNextPart (*jobsWithPartsLeft.back(), lock);
        }
    }

    // Runs the next part of a job. Meanwhile the lock is open, so that other threads can run other parts.
    void runNextPart (Job& job, std::unique_lock<std::mutex>& lock)
    {
        const size_t part = job.partsBegun++;
        if (! job.arePartsLeft())
            std::erase (jobsWithPartsLeft, &job);
        lock.unlock();
        std::exception_ptr error;
        try { job.work (part); }
        catch (...) { error = std::current_exception(); }
        lock.lock();
        if (error != nullptr)
            job.error = error;
        ++job.partsDone;
        if (job.isDone())
            jobDone.notify_all();
    }

    std::mutex mutex;
    std::condition_variable jobCame, jobDone;
    std::vector<Job*> jobsWithPartsLeft;  // that nobody has begun
};
} // namespace

// Calls work (0), work (1) ... work (count - 1), on this thread and on free ones, and returns when all are done.
void runInParallel (size_t count, const std::function<void (size_t part)>& work)
{
    if (count == 0)
        return;
    if (count == 1)
        return work (0);
    static auto& workers = *new Workers;  // never deleted, because a thread may still be working while the program ends
    Job job { work, count };
    workers.run (job);
}

} // namespace market
