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

// The log has messages of this level and of all higher ones. With the level "off", or an unknown level, the program has no log.
void createLogger (const juce::String& name, const juce::File& file, int level)
{
    const bool isLogWanted = level >= spdlog::level::trace && level < spdlog::level::off;
    if (! isLogWanted)
        return;

    try
    {
        constexpr int hourOfNewFile = 2, minuteOfNewFile = 30;
        const auto path = file.getFullPathName().toStdString();
        auto* logger = makeLogger (name, std::make_shared<spdlog::sinks::daily_file_sink_mt> (path, hourOfNewFile, minuteOfNewFile));
        logger->set_pattern ("[%Y-%m-%d %H:%M:%S.%e] [%t] [%l] %v");
        logger->set_level ((spdlog::level::level_enum) level);
        logger->flush_on (spdlog::level::info);
        currentLogger() = logger;
    }
    catch (const spdlog::spdlog_ex& error)
    {
        std::fprintf (stderr, "no log: %s\n", error.what());
    }
}

spdlog::logger& getLogger() { return *currentLogger(); }
