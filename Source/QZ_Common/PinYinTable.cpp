#include "QZ_Common/PinYinTable.h"

#include "platform/paths/Paths.h"

namespace
{
// Latin letters, digits and the star of "*ST" stand for themselves.
bool standsForItself (juce::juce_wchar character)
{
    const bool isFullWidthCapital = character >= 0xff21 && character <= 0xff3a;
    return character == '*' || isFullWidthCapital || (character < 0x80 && juce::CharacterFunctions::isLetterOrDigit (character));
}
}

JUCE_IMPLEMENT_SINGLETON (PinYinTable)

// Each line of the file has a character, a blank and its syllable. Some characters have no syllable.
PinYinTable::PinYinTable()
{
    juce::StringArray lines;
    lines.addLines (platform::fileInRunFolder ("system/PinYin.txt").loadFileAsString());
    for (const auto& line : lines)
    {
        const auto letters = line.getCharPointer();
        const bool hasSyllable = line.isNotEmpty() && letters[1] == ' ' && letters[2] > ' ';
        if (hasSyllable)
            initials[letters[0]] = letters[2];
    }
}

// "浦发银行" gives "PFYH". A character whose reading isn't known is left out.
juce::String PinYinTable::getInitials (const juce::String& text) const
{
    juce::String result;
    for (auto character = text.getCharPointer(); ! character.isEmpty(); ++character)
    {
        if (standsForItself (*character))
            result += *character;
        else if (const auto letter = initials.find (*character); letter != initials.end())
            result += letter->second;
    }
    return result;
}
