#include "services/Command.h"

#include <algorithm>
#include <charconv>

#include "services/Library.h"

namespace service
{
static std::vector<Command>& commands()
{
    static std::vector<Command> list;
    return list;
}

Command::Command (std::string commandName, std::string argumentsText, std::string whatItDoes, size_t leastArguments, Run function)
    : name (std::move (commandName)), usage (std::move (argumentsText)), effect (std::move (whatItDoes)), least (leastArguments),
      run (std::move (function))
{
    commands().push_back (*this);
}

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

std::string runCommand (const Arguments& words)
{
    const auto library = service::Library::running();
    if (! library)
        return "1The program isn't ready yet";

    // The longest name counts: "elsewhere login" before "elsewhere".
    const Command* chosen = nullptr;
    size_t length = 0;
    for (const auto& command : commands())
    {
        const auto parts = runtime::split (command.name, " ");
        if (parts.size() > length && parts.size() <= words.size() && std::equal (parts.begin(), parts.end(), words.begin()))
        {
            chosen = &command;
            length = parts.size();
        }
    }
    if (chosen == nullptr)
        return (words.empty() || words[0] == "help" ? "0" : "1Unknown command " + words[0] + "\n") + help();

    const Arguments arguments (words.begin() + static_cast<ptrdiff_t> (length), words.end());
    if (arguments.size() < chosen->least)
        return "1dvexctl " + chosen->name + " " + chosen->usage;
    try
    {
        return "0" + json::pretty (chosen->run (*library, arguments).text);
    }
    catch (const std::exception& error)
    {
        return std::string ("1") + error.what();
    }
}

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

int64_t numberFrom (const std::string& text, const std::string& what)
{
    int64_t number = 0;
    const auto result = std::from_chars (text.data(), text.data() + text.size(), number);
    if (text.empty() || result.ec != std::errc() || result.ptr != text.data() + text.size())
        throw CommandError (what + " must be a whole number, not \"" + text + "\"");
    return number;
}
}
