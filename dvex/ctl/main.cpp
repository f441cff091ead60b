// dvexctl talks to the market data library inside the running program, for trying things out and for tests.
#include <fstream>
#include <iostream>
#include <iterator>
#include <string>
#include <vector>

#include <unistd.h>

#include "runtime/ControlSocket.h"

static int failed (const std::string& message)
{
    std::cerr << message << '\n';
    return 1;
}

// In a command, the word `@file` stands for the content of that file, and `json=file` for `json=` and the content. False: the file can't be read.
static bool replaceByFile (std::string& word)
{
    const std::string_view beginnings[] { "@", "json=" };
    for (const auto beginning : beginnings)
        if (word.starts_with (beginning))
        {
            std::ifstream file (word.substr (beginning.size()), std::ios::binary);
            if (! file)
                return false;
            const std::string content (std::istreambuf_iterator<char> (file), {});
            word = beginning == "@" ? content : std::string (beginning) + content;
            return true;
        }
    return true;
}

int main (int argc, char** argv)
{
    std::vector<std::string> words (argv + 1, argv + argc);
    std::string folder = ".";
    if (words.size() >= 2 && words[0] == "--dir")
    {
        folder = words[1];
        words.erase (words.begin(), words.begin() + 2);
    }

    std::string request;                                 // the words, each closed by a zero byte
    for (auto& word : words)
    {
        if (! replaceByFile (word))
            return failed ("Can't read " + word);
        request.append (word).push_back ('\0');
    }

    const runtime::SocketAddress address (folder + "/" + runtime::controlSocketFile);
    const int connection = socket (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (connection < 0 || connect (connection, reinterpret_cast<const sockaddr*> (&address.name), sizeof (address.name)) != 0)
        return failed ("No program answers in " + folder + ". It must run there, with \"[ctl]\" and \"on=1\" in its dvex.ini.");

    if (! runtime::sendAll (connection, request) || shutdown (connection, SHUT_WR) != 0)
        return failed ("The program doesn't listen");
    std::string answer;
    char buffer[65536];
    auto count = recv (connection, buffer, sizeof (buffer), 0);
    while (count > 0)
    {
        answer.append (buffer, static_cast<size_t> (count));
        count = recv (connection, buffer, sizeof (buffer), 0);
    }
    close (connection);
    if (answer.empty())
        return failed ("The program didn't answer");

    const bool isDone = answer[0] == '0';                // the exit code stands before the text
    (isDone ? std::cout : std::cerr) << answer.substr (1) << '\n';
    return isDone ? 0 : 1;
}
