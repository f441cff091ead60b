#include "runtime/Settings.h"

#include <charconv>
#include <sstream>

#include "runtime/Text.h"

namespace runtime
{
// Reads a number between `lowest` and `highest`. False: the text is no such number, and `number` stays as it is.
template <typename Number> static bool readNumber (std::string_view text, Number& number, Number lowest, Number highest)
{
    Number value {};
    const auto* textEnd = text.data() + text.size();
    const auto [numberEnd, error] = std::from_chars (text.data(), textEnd, value);
    const bool isNumber = error == std::errc() && numberEnd == textEnd;
    const bool isAllowed = isNumber && value >= lowest && value <= highest;
    if (isAllowed)
        number = value;
    return isAllowed;
}

// Reads how long the simulated servers take to answer, in milliseconds: "100", or "40-150" for a random time. False: the text is neither.
static bool readDelay (const std::string& text, Settings& settings)
{
    constexpr int longestAllowed = 60'000;
    int shortest = 0;
    const auto dash = text.find ('-');
    if (! readNumber (text.substr (0, dash), shortest, 0, longestAllowed))
        return false;
    int longest = shortest;
    const bool isRange = dash != std::string::npos;
    if (isRange && ! readNumber (text.substr (dash + 1), longest, shortest, longestAllowed))
        return false;
    settings.shortestDelay = shortest;
    settings.longestDelay = longest;
    return true;
}

// Reads the time at which the clock of the simulated exchange begins. Without a text, the exchange chooses the time. False: the text is no time.
static bool readStartTime (const std::string& text, Settings& settings)
{
    if (text.empty())
        return true;
    settings.market.start = market::parseTime (text);
    return settings.market.start != 0;
}

// Takes over a setting of dvex.ini. The key is its section and name, such as "market.speed". False: there is no such setting, or the value is wrong.
static bool applySetting (const std::string& key, const std::string& value, Settings& settings)
{
    if (key == "market.seed")  return readNumber<uint64_t> (value, settings.market.seed, 0, UINT64_MAX);
    if (key == "market.speed") return readNumber (value, settings.market.speed, 0.0, 100'000.0);
    if (key == "market.start") return readStartTime (value, settings);
    if (key == "net.delay")    return readDelay (value, settings);
    if (key == "ctl.on")
    {
        const bool isOn = value == "1", isOff = value == "0";
        settings.control = isOn;
        return isOn || isOff;
    }
    return false;
}

// Reads the text of dvex.ini: sections such as [market], settings such as speed=2 in them, and comments, which begin with ";" or "#".
Settings readSettings (const std::string& text)
{
    constexpr std::string_view byteOrderMark = "\xef\xbb\xbf";                     // with which some editors begin a file
    std::istringstream lines (text.starts_with (byteOrderMark) ? text.substr (byteOrderMark.size()) : text);
    Settings settings;
    std::string section, line;
    for (int lineNumber = 1; std::getline (lines, line); ++lineNumber)
    {
        line = trimmed (line);
        const bool isComment = line.starts_with (';') || line.starts_with ('#');
        const bool isSection = line.starts_with ('[') && line.ends_with (']');
        if (line.empty() || isComment)
            continue;
        if (isSection)
        {
            section = trimmed (line.substr (1, line.size() - 2));
            continue;
        }
        const auto equals = line.find ('=');
        const auto key = section + "." + trimmed (line.substr (0, equals));
        const bool isApplied = equals != std::string::npos && applySetting (key, trimmed (line.substr (equals + 1)), settings);
        if (! isApplied)
            settings.unreadable.push_back ("Line " + std::to_string (lineNumber) + " of dvex.ini is skipped: " + line.substr (0, 80));
    }
    return settings;
}
}
