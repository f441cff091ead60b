#include "services/Command.h"

#include <algorithm>
#include <charconv>

#include "services/Library.h"

namespace service
{
// All commands of dvexctl. Each adds itself when it is constructed.
static std::vector<Command>& commands()
{
    static std::vector<Command> list;
    return list;
}

// Adds the new command to all that dvexctl knows.
Command::Command (std::string commandName, std::string argumentsText, std::string whatItDoes, size_t leastArguments, Run function)
    : name (std::move (commandName)), usage (std::move (argumentsText)), effect (std::move (whatItDoes)), fewestArguments (leastArguments),
      run (std::move (function))
{
    commands().push_back (*this);
}

// A line for each command. What the command does stands in a second column, on a line of its own if the first column is too narrow.
static std::string help()
{
    constexpr size_t effectColumn = 48;
    std::vector<std::string> lines;
    for (const auto& command : commands())
    {
        auto line = "  " + command.name + (command.usage.empty() ? "" : " ") + command.usage;
        if (line.size() >= effectColumn)
            lines.push_back (line + "\n" + std::string (effectColumn, ' ') + command.effect);
        else
            lines.push_back (line + std::string (effectColumn - line.size(), ' ') + command.effect);
    }
    std::sort (lines.begin(), lines.end());
    return "dvexctl [--dir <folder>] <command>\n" + runtime::joined (lines, "\n");
}

// The command whose name was typed, and null if there is none. The longest name counts: "elsewhere login" before "elsewhere".
static const Command* findCommand (const Arguments& words)
{
    const Command* longest = nullptr;
    for (const auto& command : commands())
    {
        const auto name = runtime::split (command.name, " ");
        const bool wasTyped = name.size() <= words.size() && std::equal (name.begin(), name.end(), words.begin());
        if (wasTyped && (longest == nullptr || command.name.size() > longest->name.size()))
            longest = &command;
    }
    return longest;
}

// Runs what was typed after dvexctl. The first character of the result is dvexctl's exit code, the rest is printed.
std::string runCommand (const Arguments& words)
{
    const std::string succeeded = "0", failed = "1";
    const auto library = service::Library::running();
    if (! library)
        return failed + "The program isn't ready yet";
    if (words.empty() || words[0] == "help")
        return succeeded + help();
    const auto* command = findCommand (words);
    if (command == nullptr)
        return failed + "Unknown command " + words[0] + "\n" + help();

    const auto wordsOfName = std::ranges::count (command->name, ' ') + 1;
    const Arguments arguments (words.begin() + wordsOfName, words.end());
    if (arguments.size() < command->fewestArguments)
        return failed + "dvexctl " + command->name + " " + command->usage;
    try
    {
        return succeeded + json::pretty (command->run (*library, arguments).text);
    }
    catch (const std::exception& error)
    {
        return failed + error.what();
    }
}

// Reads options such as "delay=300" and "fail", from the word with this number on. An option without "=" has an empty value.
std::map<std::string, std::string> options (const Arguments& words, size_t firstOption)
{
    std::map<std::string, std::string> values;
    for (auto i = firstOption; i < words.size(); ++i)
    {
        const auto equals = words[i].find ('=');
        const bool hasValue = equals != std::string::npos;
        values[words[i].substr (0, equals)] = hasValue ? words[i].substr (equals + 1) : "";
    }
    return values;
}

// Reads a whole number that was typed. `what` names this number in the message that follows anything else.
int64_t numberFrom (const std::string& text, const std::string& what)
{
    int64_t number = 0;
    const auto* end = text.data() + text.size();
    const auto result = std::from_chars (text.data(), end, number);
    const bool isNumber = result.ec == std::errc() && result.ptr == end;
    if (! isNumber)
        throw CommandError (what + " must be a whole number, not \"" + text + "\"");
    return number;
}
}
