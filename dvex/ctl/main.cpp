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

// Sends the words of a command to the market data library of a running program, and prints the answer:
// dvexctl [--dir FOLDER] COMMAND [WORD...]. The folder is the one in which the program runs. A word such as "@FILE" sends the content of a file.
int main (int argc, char** argv)
{
    std::vector<std::string> words (argv + 1, argv + argc);
    std::string folder = ".";
    if (words.size() >= 2 && words[0] == "--dir")
    {
        folder = words[1];
        words.erase (words.begin(), words.begin() + 2);
    }

    std::string command;
    for (auto& word : words)
    {
        if (! replaceFileName (word))
            return fail ("Can't read " + word);
        command += word + '\0';
    }

    const auto* address = reinterpret_cast<const sockaddr*> (&runtime::controlSocketAddress);
    const int connection = socket (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (chdir (folder.c_str()) != 0 || connect (connection, address, sizeof runtime::controlSocketAddress) != 0)
        return fail ("No program answers in " + folder + ". It must run there, with \"[ctl]\" and \"on=1\" in its dvex.ini.");
    const bool isSent = send (connection, command.data(), command.size(), MSG_NOSIGNAL) == static_cast<ssize_t> (command.size());
    if (! isSent || shutdown (connection, SHUT_WR) != 0)
        return fail ("The program doesn't listen");

    std::string answer;
    char buffer[65536];
    auto count = recv (connection, buffer, sizeof (buffer), 0);
    while (count > 0)
    {
        answer.append (buffer, static_cast<size_t> (count));
        count = recv (connection, buffer, sizeof (buffer), 0);
    }
    if (answer.empty())
        return fail ("The program didn't answer");

    const bool isDone = answer[0] == '0';                // the exit code, before the text
    (isDone ? std::cout : std::cerr) << answer.substr (1) << '\n';
    return isDone ? 0 : 1;
}
