// dvexctl talks to the market data library inside the running program, for trying things out and for tests.
#include <fstream>
#include <iostream>
#include <iterator>
#include <string>
#include <vector>

#include <unistd.h>

#include "runtime/ControlSocket.h"

static int fail (const std::string& message)
{
    std::cerr << message << '\n';
    return 1;
}

// Replaces the word "@file" by the content of that file, and "json=file" by "json=" and the content. All others stay. False: the file can't be read.
static bool replaceFileName (std::string& word)
{
    const bool isJson = word.starts_with ("json=");
    if (! isJson && ! word.starts_with ('@'))
        return true;
    const std::string beginning = isJson ? "json=" : "@";
    std::ifstream file (word.substr (beginning.size()), std::ios::binary);
    if (! file)
        return false;
    const std::string content (std::istreambuf_iterator<char> (file), {});
    word = isJson ? beginning + content : content;
    return true;
}

// Sends a command to the running program, for example to cut its connection to the market, and prints the answer.
// It is called by: dvexctl [--dir FOLDER] COMMAND [WORD...]
int main (int argc, char** argv)
{
    // The folder is the one in which the program runs, by default the present one.
    std::vector<std::string> words (argv + 1, argv + argc);
    std::string folder = ".";
    if (words.size() >= 2 && words[0] == "--dir")
    {
        folder = words[1];
        words.erase (words.begin(), words.begin() + 2);
    }

    // A word such as "@FILE" stands for the content of a file. A zero byte ends each word.
    std::string command;
    for (auto& word : words)
    {
        if (! replaceFileName (word))
            return fail ("Can't read " + word);
        command += word + '\0';
    }

    // The program listens at a socket whose path begins in its folder, so this tool has to go there first.
    const auto* address = reinterpret_cast<const sockaddr*> (&runtime::controlSocketAddress);
    const int connection = socket (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (chdir (folder.c_str()) != 0 || connect (connection, address, sizeof runtime::controlSocketAddress) != 0)
        return fail ("No program answers in " + folder + ". It must run there, with \"[ctl]\" and \"on=1\" in its dvex.ini.");

    // The program begins to answer when shutdown() has told it that the command is complete.
    const bool isSent = send (connection, command.data(), command.size(), MSG_NOSIGNAL) == static_cast<ssize_t> (command.size());
    if (! isSent || shutdown (connection, SHUT_WR) != 0)
        return fail ("The program doesn't listen");

    std::string answer;
    char buffer[65536];
    auto byteCount = recv (connection, buffer, sizeof (buffer), 0);
    while (byteCount > 0)
    {
        answer.append (buffer, static_cast<size_t> (byteCount));
        byteCount = recv (connection, buffer, sizeof (buffer), 0);
    }
    if (answer.empty())
        return fail ("The program didn't answer");

    // The first character is the exit code, and the text follows.
    const bool isDone = answer[0] == '0';
    (isDone ? std::cout : std::cerr) << answer.substr (1) << '\n';
    return isDone ? 0 : 1;
}
