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

// Makes a command of dvexctl, a test tool that controls the simulated stock exchange from a terminal. Each command is a
// static object that adds itself to the list of all commands, so that it needn't be named anywhere else.
Command::Command (std::string commandName, std::string argumentsText, std::string whatItDoes, size_t leastArguments, Run function)
    : name (std::move (commandName)), usage (std::move (argumentsText)), effect (std::move (whatItDoes)), fewestArguments (leastArguments),
      run (std::move (function))
{
    commands().push_back (*this);
}

// Writes the help of dvexctl, a tool that controls the simulated stock exchange from a terminal. It has two columns:
// how each command is typed, and what it does (its `effect`).
static std::string help()
{
    constexpr size_t effectColumn = 48;
    std::vector<std::string> lines;
    for (const auto& command : commands())
    {
        auto line = "  " + command.name + (command.usage.empty() ? "" : " ") + command.usage;

        // If a command is too long for the first column, its effect follows on the next line.
        if (line.size() >= effectColumn)
            lines.push_back (line + "\n" + std::string (effectColumn, ' ') + command.effect);
        else
            lines.push_back (line + std::string (effectColumn - line.size(), ' ') + command.effect);
    }
    std::sort (lines.begin(), lines.end());
    return "dvexctl [--dir <folder>] <command>\n" + runtime::joined (lines, "\n");
}

// Finds the command that somebody has typed. `typedWords` are the name of the command, which may have several words,
// and its arguments. If one name begins with another one, the longer name counts. Null: there is no such command.
static const Command* findCommand (const Arguments& typedWords)
{
    const Command* longest = nullptr;
    for (const auto& command : commands())
    {
        const auto name = runtime::split (command.name, " ");
        const bool wasTyped = name.size() <= typedWords.size() && std::equal (name.begin(), name.end(), typedWords.begin());
        if (wasTyped && (longest == nullptr || command.name.size() > longest->name.size()))
            longest = &command;
    }
    return longest;
}

// With the command line tool dvexctl, one can test the program while it runs. This carries out the words typed after
// "dvexctl". The first character of the result is the tool's exit code, and the rest is printed.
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

    // The name of a command may have two words, such as "elsewhere login". The arguments come after it.
    const auto wordsOfName = std::ranges::count (command->name, ' ') + 1;
    const Arguments arguments (words.begin() + wordsOfName, words.end());
    if (arguments.size() < command->fewestArguments)
        return failed + "dvexctl " + command->name + " " + command->usage;

    // The command returns JSON, or throws what is wrong with its arguments.
    try
    {
        return succeeded + json::pretty (command->run (*library, arguments).text);
    }
    catch (const std::exception& error)
    {
        return failed + error.what();
    }
}

// Reads the options of a typed command, such as "delay=300" or "fail": their values by their names. `firstOption` is
// the place of the first one among the words.
std::map<std::string, std::string> options (const Arguments& words, size_t firstOption)
{
    std::map<std::string, std::string> values;
    for (auto i = firstOption; i < words.size(); ++i)
    {
        // Without "=", the whole word is the name, and the value is empty.
        const auto& option = words[i];
        const auto equals = option.find ('=');
        const bool hasValue = equals != std::string::npos;
        const auto name = option.substr (0, equals);
        values[name] = hasValue ? option.substr (equals + 1) : "";
    }
    return values;
}

// Reads a whole number that somebody has typed. If the text is anything else, he gets a message in which `what` names
// the number: "The level must be a whole number".
int64_t numberFrom (const std::string& text, const std::string& what)
{
    int64_t number = 0;
    const auto* endOfText = text.data() + text.size();
    const auto [endOfNumber, error] = std::from_chars (text.data(), endOfText, number);
    const bool isNumber = error == std::errc() && endOfNumber == endOfText;
    if (! isNumber)
        throw CommandError (what + " must be a whole number, not \"" + text + "\"");
    return number;
}
}
