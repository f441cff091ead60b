#include "platform/paths/Paths.h"

namespace platform
{
juce::File thisProgram()
{
    // The toolkit goes by the name that the program was started by: "build/Tarnwick/Tarnwick" means another file in another folder.
    // Asked once, at the start: the system marks the name as deleted when a new build takes the file's place.
    static const auto program = juce::File ("/proc/self/exe").getLinkedTarget();
    return program;
}

juce::File runFolder() { return thisProgram().getParentDirectory(); }

bool enterRunFolder() { return runFolder().setAsCurrentWorkingDirectory(); }

juce::File fileInRunFolder (const juce::String& storedPath)
{
    return juce::File::getCurrentWorkingDirectory().getChildFile (storedPath.replaceCharacter ('\\', '/').trimCharactersAtStart ("/"));
}

juce::String toFileName (const juce::String& text)
{
    if (text == "." || text == "..")
        return {};

    juce::String name;
    for (auto c = text.getCharPointer(); ! c.isEmpty(); ++c)
    {
        const auto character = *c;
        const bool unusable = character == '/' || character == '\\' || character < 32 || character == 127;
        name += juce::String::charToString (unusable ? (juce::juce_wchar) '_' : character);
    }
    return name;
}
}
