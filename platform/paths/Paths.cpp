#include "platform/paths/Paths.h"

namespace platform
{
juce::File runFolder()
{
    return juce::File::getSpecialLocation (juce::File::currentExecutableFile).getLinkedTarget().getParentDirectory();
}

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
