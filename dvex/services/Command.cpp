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

// Runs what was typed after dvexctl. The first character of the result is dvexctl's exit code, the rest is printed.
std::string runCommand (const Arguments& words)
{
    const std::string succeeded = "0", failed = "1";
    const auto library = service::Library::running();
    if (! library)
        return failed + "The program isn't ready yet";

    // The longest name counts: "elsewhere login" before "elsewhere".
    const Command* chosen = nullptr;
    size_t wordsOfName = 0;
    for (const auto& command : commands())
    {
        const auto name = runtime::split (command.name, " ");
        const bool wasTyped = name.size() <= words.size() && std::equal (name.begin(), name.end(), words.begin());
        if (wasTyped && name.size() > wordsOfName)
        {
            chosen = &command;
            wordsOfName = name.size();
        }
    }
    if (chosen == nullptr)
    {
        const bool wantsHelp = words.empty() || words[0] == "help";
        return (wantsHelp ? succeeded : failed + "Unknown command " + words[0] + "\n") + help();
    }

    const Arguments arguments (words.begin() + static_cast<ptrdiff_t> (wordsOfName), words.end());
    if (arguments.size() < chosen->fewestArguments)
        return failed + "dvexctl " + chosen->name + " " + chosen->usage;
    try
    {
        return succeeded + json::pretty (chosen->run (*library, arguments).text);
    }
    catch (const std::exception& error)
    {
        return failed + error.what();
    }
}

// Reads "delay=300" and "fail", from a certain word on. An option without "=" has an empty value.
std::map<std::string, std::string> options (const Arguments& words, size_t from)
{
    std::map<std::string, std::string> result;
    for (auto i = from; i < words.size(); ++i)
    {
        const auto equals = words[i].find ('=');
        result[words[i].substr (0, equals)] = equals == std::string::npos ? "" : words[i].substr (equals + 1);
    }
    return result;
}

// `what` names the number for whoever typed it wrongly.
int64_t numberFrom (const std::string& text, const std::string& what)
{
    int64_t number = 0;
    const auto result = std::from_chars (text.data(), text.data() + text.size(), number);
    if (text.empty() || result.ec != std::errc() || result.ptr != text.data() + text.size())
        throw CommandError (what + " must be a whole number, not \"" + text + "\"");
    return number;
}
}
