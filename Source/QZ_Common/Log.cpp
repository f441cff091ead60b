#include "QZ_Common/Log.h"

#include <spdlog/sinks/daily_file_sink.h>
#include <spdlog/sinks/null_sink.h>

namespace
{
// Other threads may still log while the program ends, so loggers are never destroyed.
spdlog::logger* makeLogger (const juce::String& name, spdlog::sink_ptr sink)
{
    static auto& loggers = *new std::vector<std::unique_ptr<spdlog::logger>>;
    return loggers.emplace_back (std::make_unique<spdlog::logger> (name.toStdString(), std::move (sink))).get();
}

std::atomic<spdlog::logger*>& currentLogger()
{
    static std::atomic<spdlog::logger*> logger { makeLogger ("silent", std::make_shared<spdlog::sinks::null_sink_mt>()) };
    return logger;
}
}

// Starts the program's log. It has the messages of this level and of all higher ones, from 0 (every detail) to 5 (only
// the worst errors). With any other level, the program has no log.
void createLogger (const juce::String& name, const juce::File& file, int level)
{
    const bool isLogWanted = level >= spdlog::level::trace && level < spdlog::level::off;
    if (! isLogWanted)
        return;

    try
    {
        // Each day has a file of its own.
        constexpr int hourOfNewFile = 2, minuteOfNewFile = 30;
        const auto path = file.getFullPathName().toStdString();
        auto* logger = makeLogger (name, std::make_shared<spdlog::sinks::daily_file_sink_mt> (path, hourOfNewFile, minuteOfNewFile));

        // Each line has the time, the thread, the level and the message.
        logger->set_pattern ("[%Y-%m-%d %H:%M:%S.%e] [%t] [%l] %v");
        logger->set_level ((spdlog::level::level_enum) level);

        // Messages from this level on are written at once, so that they aren't lost if the program crashes.
        logger->flush_on (spdlog::level::info);
        currentLogger() = logger;
    }
    catch (const spdlog::spdlog_ex& error)
    {
        // The file can't be written. The program runs without a log.
        std::fprintf (stderr, "no log: %s\n", error.what());
    }
}

spdlog::logger& getLogger() { return *currentLogger(); }
