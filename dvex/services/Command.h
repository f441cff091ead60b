// Commands of dvexctl. A family adds its own beside its requests:
//
//     static const service::Command notice { "notice", "<type> <title> <content>", "a notice for the present user", 3,
//                                            [] (auto& library, const auto& words) { ... } };
#pragma once

#include <functional>
#include <stdexcept>

#include "runtime/Json.h"
#include "runtime/Text.h"

namespace service
{
class Library;
using runtime::Arguments;

// What is wrong with a command, in words for whoever typed it.
struct CommandError : std::runtime_error { using std::runtime_error::runtime_error; };

struct Command
{
    using Run = std::function<json::Value (Library&, const Arguments&)>;

    // The name may have two words ("elsewhere login"). `run` gets what follows it and returns what is printed.
    Command (std::string commandName, std::string argumentsText, std::string whatItDoes, size_t leastArguments, Run function);

    std::string name, usage, effect;
    size_t fewestArguments;
    Run run;
};

std::string runCommand (const Arguments& words);

std::map<std::string, std::string> options (const Arguments& words, size_t from);   // "delay=300" and "fail"
int64_t numberFrom (const std::string& text, const std::string& what);
}
