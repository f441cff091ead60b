#include "QZ_Common/PinYinTable.h"

#include "platform/paths/Paths.h"

namespace
{
bool isKept (juce::juce_wchar character)
{
    const bool isFullWidthCapital = character >= 0xff21 && character <= 0xff3a;
    return character == '*' || isFullWidthCapital || (character < 0x80 && juce::CharacterFunctions::isLetterOrDigit (character));
}
}

JUCE_IMPLEMENT_SINGLETON (PinYinTable)

PinYinTable::PinYinTable()
{
    // A line: the character, a blank, its syllable. Another blank there: it has no initial.
    juce::StringArray lines;
    lines.addLines (platform::fileInRunFolder ("system/PinYin.txt").loadFileAsString());
    for (const auto& line : lines)
        if (const auto start = line.getCharPointer(); line.isNotEmpty() && start[1] == ' ' && start[2] > ' ')
            initials[start[0]] = start[2];
}

PinYinTable::~PinYinTable() { clearSingletonInstance(); }

juce::String PinYinTable::getInitials (const juce::String& text) const
{
    juce::String result;
    for (auto character = text.getCharPointer(); ! character.isEmpty(); ++character)
    {
        if (isKept (*character))
            result += *character;
        else if (const auto letter = initials.find (*character); letter != initials.end())
            result += letter->second;
    }
    return result;
}
