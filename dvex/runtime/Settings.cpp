#include "runtime/Settings.h"

#include <charconv>
#include <sstream>

#include "runtime/Text.h"

namespace runtime
{
template <typename Number> static bool read (std::string_view text, Number& number, Number lowest, Number highest)
{
    Number value {};
    const auto end = text.data() + text.size();
    const auto result = std::from_chars (text.data(), end, value);
    if (result.ec != std::errc() || result.ptr != end || ! (value >= lowest && value <= highest))
        return false;
    number = value;
    return true;
}

static bool readDelay (const std::string& text, Settings& settings)
{
    int shortest = 0, longest = 0;
    const auto dash = text.find ('-');
    if (! read (text.substr (0, dash), shortest, 0, 60'000))
        return false;
    longest = shortest;
    if (dash != std::string::npos && ! read (text.substr (dash + 1), longest, shortest, 60'000))
        return false;
    settings.shortestDelay = shortest;
    settings.longestDelay = longest;
    return true;
}

static bool apply (const std::string& key, const std::string& value, Settings& settings)
{
    if (key == "market.seed")  return read (value, settings.market.seed, uint64_t { 0 }, ~uint64_t { 0 });
    if (key == "market.speed") return read (value, settings.market.speed, 0.0, 100'000.0);
    if (key == "market.start") return value.empty() || (settings.market.start = market::parseTime (value)) != 0;
    if (key == "net.delay")    return readDelay (value, settings);
    if (key == "ctl.on")       { settings.control = value == "1"; return value == "0" || value == "1"; }
    return false;
}

Settings readSettings (const std::string& text)
{
    Settings settings;
    std::istringstream lines (text.starts_with ("\xef\xbb\xbf") ? text.substr (3) : text);
    std::string section, line;
    for (int number = 1; std::getline (lines, line); ++number)
    {
        line = trimmed (line);
        if (line.empty() || line[0] == ';' || line[0] == '#')
            continue;
        if (line.front() == '[' && line.back() == ']')
        {
            section = trimmed (line.substr (1, line.size() - 2));
            continue;
        }
        const auto equals = line.find ('=');
        if (equals == std::string::npos || ! apply (section + "." + trimmed (line.substr (0, equals)), trimmed (line.substr (equals + 1)), settings))
            settings.unreadable.push_back ("Line " + std::to_string (number) + " of dvex.ini is skipped: " + line.substr (0, 80));
    }
    return settings;
}
}
