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
    const size_t count;                   // of its parts
    size_t begun = 0, done = 0;
    std::exception_ptr failure {};
};

// Making a thread takes longer than much of the work, so they stay. Whoever brings a job works on it, too: it gets done even if all
// others are busy, and a job within a job can't wait for itself.
class Workers
{
public:
    Workers()
    {
        const auto threadsAtOnce = std::max<size_t> (numParallelParts, std::thread::hardware_concurrency());     // with the one that brings a job
        for (size_t i = 1; i < threadsAtOnce; ++i)
            std::thread ([this] { workForever(); }).detach();
    }

    // Runs all parts of a job, with the help of free threads. Whoever begins the last part takes the job off the list.
    void run (Job job)
    {
        std::unique_lock lock (mutex);
        jobs.push_back (&job);
        for (size_t i = 1; i < job.count; ++i)
            jobCame.notify_one();
        while (job.begun < job.count)
            runPart (job, lock);
        partDone.wait (lock, [&] { return job.done == job.count; });
        if (job.failure != nullptr)
            std::rethrow_exception (job.failure);
    }

private:
    void workForever()
    {
        std::unique_lock lock (mutex);
        while (true)
        {
            jobCame.wait (lock, [this] { return ! jobs.empty(); });
            runPart (*jobs.back(), lock);
        }
    }

    // Runs the next part of a job. The lock is held before and afterwards, but not while the part runs.
    void runPart (Job& job, std::unique_lock<std::mutex>& lock)
    {
        const auto part = job.begun++;
        if (job.begun == job.count)
            std::erase (jobs, &job);
        lock.unlock();
        std::exception_ptr failure;
        try
        {
            job.work (part);
        }
        catch (...)
        {
            failure = std::current_exception();
        }
        lock.lock();
        if (failure != nullptr)
            job.failure = failure;
        if (++job.done == job.count)
            partDone.notify_all();
    }

    std::mutex mutex;
    std::condition_variable jobCame, partDone;
    std::vector<Job*> jobs;               // with parts that nobody has begun
};
} // namespace

// Calls work (0), work (1) ... work (count - 1), on this thread and on free ones, and returns when all are done. A part may call this, too.
void runInParallel (size_t count, const std::function<void (size_t part)>& work)
{
    if (count == 1)
        work (0);
    if (count < 2)
        return;
    static auto& workers = *new Workers;  // never deleted: somebody may still compute while the program ends
    workers.run ({ work, count });
}

} // namespace market
