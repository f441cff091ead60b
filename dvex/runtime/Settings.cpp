#include "runtime/Settings.h"

#include <charconv>
#include <sstream>

#include "runtime/Text.h"

namespace runtime
{
// False, and `number` stays as it is: the text isn't a number between `lowest` and `highest`.
template <typename Number> static bool readNumber (std::string_view text, Number& number, Number lowest, Number highest)
{
    Number value {};
    const auto end = text.data() + text.size();
    const auto result = std::from_chars (text.data(), end, value);
    const bool isWholeTextNumber = result.ec == std::errc() && result.ptr == end;
    if (! isWholeTextNumber || ! (value >= lowest && value <= highest))
        return false;
    number = value;
    return true;
}

// How long the servers take to answer, in milliseconds: "100", or "40-150" for a time by chance.
static bool readDelay (const std::string& text, Settings& settings)
{
    constexpr int limit = 60'000;
    int shortest = 0;
    const auto dash = text.find ('-');
    if (! readNumber (text.substr (0, dash), shortest, 0, limit))
        return false;
    int longest = shortest;
    if (dash != std::string::npos && ! readNumber (text.substr (dash + 1), longest, shortest, limit))
        return false;
    settings.shortestDelay = shortest;
    settings.longestDelay = longest;
    return true;
}

// The time at which the exchange's clock begins.
static bool readStart (const std::string& text, Settings& settings)
{
    if (text.empty())
        return true;                                     // the exchange chooses it
    settings.market.start = market::parseTime (text);
    return settings.market.start != 0;
}

// Takes over one line of dvex.ini; key: "section.name". False: there is no such setting, or it can't have this value.
static bool apply (const std::string& key, const std::string& value, Settings& settings)
{
    if (key == "market.seed")  return readNumber (value, settings.market.seed, uint64_t { 0 }, ~uint64_t { 0 });
    if (key == "market.speed") return readNumber (value, settings.market.speed, 0.0, 100'000.0);
    if (key == "market.start") return readStart (value, settings);
    if (key == "net.delay")    return readDelay (value, settings);
    if (key == "ctl.on")
    {
        settings.control = value == "1";
        return value == "0" || value == "1";
    }
    return false;
}

// The text of dvex.ini: sections like [market], and in each of them lines like speed=2.
Settings readSettings (const std::string& text)
{
    constexpr std::string_view byteOrderMark = "\xef\xbb\xbf";                     // with which some editors begin a file
    Settings settings;
    std::istringstream lines (text.starts_with (byteOrderMark) ? text.substr (byteOrderMark.size()) : text);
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
        const bool isKnown = equals != std::string::npos
                             && apply (section + "." + trimmed (line.substr (0, equals)), trimmed (line.substr (equals + 1)), settings);
        if (! isKnown)
            settings.unreadable.push_back ("Line " + std::to_string (number) + " of dvex.ini is skipped: " + line.substr (0, 80));
    }
    return settings;
}
}
