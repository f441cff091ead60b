#include "platform/paths/Paths.h"

namespace platform
{
// The file of the running program. The system is asked for the file's name only once, since later a new build may have taken the file's place.
juce::File thisProgram()
{
    static const auto program = juce::File ("/proc/self/exe").getLinkedTarget();
    return program;
}

juce::File runFolder() { return thisProgram().getParentDirectory(); }

bool enterRunFolder() { return runFolder().setAsCurrentWorkingDirectory(); }

// The file at a stored path, which may have either kind of slash: "\\res\\white" is the file res/white in the run folder, where the program works.
juce::File fileInRunFolder (const juce::String& storedPath)
{
    return juce::File::getCurrentWorkingDirectory().getChildFile (storedPath.replaceCharacter ('\\', '/').trimCharactersAtStart ("/"));
}

// Makes a text from outside, such as a user name, into the name of one file or folder: slashes and control characters become "_". The names "." and
// ".." would mean other folders, so they become empty.
juce::String toFileName (const juce::String& text)
{
    if (text == "." || text == "..")
        return {};

    juce::String name;
    for (auto rest = text.getCharPointer(); ! rest.isEmpty(); ++rest)
    {
        const auto character = *rest;
        const bool isSlash = character == '/' || character == '\\';
        const bool isControlCharacter = character < 32 || character == 127;
        if (isSlash || isControlCharacter)
            name += '_';
        else
            name += character;
    }
    return name;
}
}
