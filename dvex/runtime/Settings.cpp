#include "runtime/Settings.h"

#include <charconv>
#include <sstream>

#include "runtime/Text.h"

namespace runtime
{
// Reads a number from the text of a setting.
// False: the text is no number between `lowest` and `highest`, and `number` stays as it is.
template <typename Number> static bool readNumber (std::string_view text, Number& number, Number lowest, Number highest)
{
    Number value {};
    const auto* textEnd = text.data() + text.size();
    const auto [numberEnd, error] = std::from_chars (text.data(), textEnd, value);

    // Nothing may follow the number, as in "12x".
    const bool isNumber = error == std::errc() && numberEnd == textEnd;
    const bool isAllowed = isNumber && value >= lowest && value <= highest;
    if (isAllowed)
        number = value;
    return isAllowed;
}

// The program simulates the servers of a stock exchange. This reads from its settings how many milliseconds they take
// to answer: "100", or "40-150" for a random time between the two. False: the text is neither.
static bool readDelay (const std::string& text, Settings& settings)
{
    constexpr int longestAllowed = 60'000;
    int shortest = 0;

    // Without a dash, the whole text is read here.
    const auto dash = text.find ('-');
    if (! readNumber (text.substr (0, dash), shortest, 0, longestAllowed))
        return false;

    // The number behind the dash mustn't be smaller than the one before it.
    int longest = shortest;
    const bool isRange = dash != std::string::npos;
    if (isRange && ! readNumber (text.substr (dash + 1), longest, shortest, longestAllowed))
        return false;
    settings.shortestDelay = shortest;
    settings.longestDelay = longest;
    return true;
}

// The program simulates a stock exchange, which has a clock of its own. This reads from the settings at which time the
// clock begins. False: the text is no time.
static bool readStartTime (const std::string& text, Settings& settings)
{
    // Without a text, the exchange chooses the time itself.
    if (text.empty())
        return true;

    // The result is 0 for a text that is no time.
    settings.market.start = market::parseTime (text);
    return settings.market.start != 0;
}

// Takes over a setting of the simulated exchange from the file dvex.ini. The key consists of its section and its name
// there, such as "market.speed". Gives false if there is no such setting, or if the value is wrong.
static bool applySetting (const std::string& key, const std::string& value, Settings& settings)
{
    // The seed of all random prices, the speed and start of the exchange's clock, and how long answers take
    if (key == "market.seed")  return readNumber<uint64_t> (value, settings.market.seed, 0, UINT64_MAX);
    if (key == "market.speed") return readNumber (value, settings.market.speed, 0.0, 100'000.0);
    if (key == "market.start") return readStartTime (value, settings);
    if (key == "net.delay")    return readDelay (value, settings);

    // Whether the tool dvexctl may control the exchange, as tests do
    if (key == "ctl.on")
    {
        const bool isOn = value == "1", isOff = value == "0";
        settings.control = isOn;
        return isOn || isOff;
    }
    return false;
}

// Reads dvex.ini, in which the user sets up the simulated stock exchange: sections such as [market], and in them
// settings such as speed=2. A line that can't be read is skipped, and `unreadable` gets a message about it.
Settings readSettings (const std::string& text)
{
    // Some editors begin a file with these invisible bytes.
    constexpr std::string_view byteOrderMark = "\xef\xbb\xbf";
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

        // The setting speed=2 in the section [market] has the key "market.speed".
        const auto equalSign = line.find ('=');
        const auto key = section + "." + trimmed (line.substr (0, equalSign));
        const bool isApplied = equalSign != std::string::npos && applySetting (key, trimmed (line.substr (equalSign + 1)), settings);

        // Of a long line, the message shows only the beginning.
        if (! isApplied)
            settings.unreadable.push_back ("Line " + std::to_string (lineNumber) + " of dvex.ini is skipped: " + line.substr (0, 80));
    }
    return settings;
}
}
