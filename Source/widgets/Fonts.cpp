#include "widgets/Fonts.h"

#include "widgets/Toolkit.h"

namespace
{
struct InstalledFace { const char* file; int index; };   // index: within a collection

constexpr InstalledFace sansFace { "wqy/wqy-microhei.ttc", 0 }, monoFace { "wqy/wqy-microhei.ttc", 1 };
constexpr InstalledFace songFace { "arphic/uming.ttc", 0 }, kaiFace { "arphic/ukai.ttc", 0 };

// Names that are missing here are drawn in the sans face.
constexpr struct { const char* name; InstalledFace face; } faceNames[] = {
    { "SimSun", monoFace }, { "宋体", songFace }, { "仿宋", songFace }, { "楷体", kaiFace }
};

InstalledFace getInstalledFace (const juce::String& fontName)
{
    for (auto& [name, face] : faceNames)
        if (fontName == juce::CharPointer_UTF8 (name))
            return face;
    return sansFace;
}

constexpr size_t headerSize = 12;                        // of a collection and of each face in it

// A font file holds one face, or a collection of several. Behind the header of a collection stands a list: where in the file each face begins.
bool isCollection (const juce::MemoryBlock& fontFile)
{
    const auto* bytes = static_cast<const char*> (fontFile.getData());
    return fontFile.getSize() > 2 * headerSize && std::equal (bytes, bytes + 4, "ttcf");
}

// The toolkit opens only the first face in a collection's list, so the wanted face changes places with it there.
void putFaceFirst (juce::MemoryBlock& fontFile, int index)
{
    constexpr size_t entrySize = 4;
    const auto wantedEntry = headerSize + (size_t) index * entrySize;
    if (! isCollection (fontFile) || index == 0 || wantedEntry + entrySize >= fontFile.getSize())
        return;
    auto* bytes = static_cast<char*> (fontFile.getData());
    std::swap_ranges (bytes + headerSize, bytes + headerSize + entrySize, bytes + wantedEntry);
}

// Release 8 of the toolkit would move letters such as "AV" closer together than release 7. Each face begins with a directory of its tables, and GPOS
// is the one that says how close letters come. Under another name, the toolkit doesn't find it.
void hideKerning (juce::MemoryBlock& fontFile)
{
    constexpr size_t entrySize = 16;
    auto* bytes = static_cast<char*> (fontFile.getData());
    const auto firstFace = isCollection (fontFile) ? (size_t) juce::ByteOrder::bigEndianInt (bytes + headerSize) : 0;
    for (auto entry = firstFace + headerSize; entry + entrySize <= fontFile.getSize(); entry += entrySize)
    {
        auto* tableName = bytes + entry;
        if (tableName[0] > 'G')                          // tables are listed in the order of their names
            return;
        if (std::equal (tableName, tableName + 4, "GPOS"))
            tableName[3] = 'T';
    }
}

juce::Typeface::Ptr loadFace (const InstalledFace& face)
{
    for (auto* folder : { "/usr/share/fonts/truetype", "/usr/local/share/fonts", "/usr/share/fonts" })
    {
        juce::MemoryBlock bytes;
        if (juce::File (folder).getChildFile (face.file).loadFileAsData (bytes))
        {
            putFaceFirst (bytes, face.index);
            hideKerning (bytes);
            return juce::Typeface::createSystemTypefaceFor (bytes.getData(), bytes.getSize());
        }
    }
    return nullptr;
}

class FaceCache : private juce::DeletedAtShutdown
{
public:
    ~FaceCache() override { clearSingletonInstance(); }

    juce::Typeface::Ptr find (const juce::Font& font)
    {
        const juce::ScopedLock lock (access);
        auto typeface = load (getInstalledFace (font.getTypefaceName()));
        if (typeface == nullptr)
            typeface = load (sansFace);
        if (typeface == nullptr)
            typeface = juce::Font::getDefaultTypefaceForFont (font);     // no Chinese font is installed
        return typeface;
    }

    JUCE_DECLARE_SINGLETON (FaceCache, false)

private:
    juce::Typeface::Ptr load (const InstalledFace& face)
    {
        const auto key = std::make_pair (juce::String (face.file), face.index);
        if (auto loaded = loadedFaces.find (key); loaded != loadedFaces.end())
            return loaded->second;
        return loadedFaces[key] = loadFace (face);
    }

    juce::CriticalSection access;
    std::map<std::pair<juce::String, int>, juce::Typeface::Ptr> loadedFaces;
};

JUCE_IMPLEMENT_SINGLETON (FaceCache)
}

juce::Font makeYaHeiFont (float height, int style)
{
    static const auto face = "微软雅黑"_s;
    return { face, juce::jlimit (0.1f, 10000.0f, height), style };
}

float getExactTextWidth (const juce::Font& font, const juce::String& text)
{
    juce::Array<int> glyphs;
    juce::Array<float> places;
    getGlyphs (font, text, glyphs, places);
    return places.getLast();                             // where the last letter ends
}

int getTextWidth (const juce::Font& font, const juce::String& text) { return (int) std::ceil (getExactTextWidth (font, text)); }

juce::Font fitFont (const juce::Font& font, const juce::String& text, float width)
{
    return font.withHorizontalScale (std::min (1.0f, width / getExactTextWidth (font, text)));
}

namespace
{
struct MeasuredText
{
    MeasuredText (const juce::Font& font, const juce::String& textToMeasure) : text (textToMeasure) { getGlyphs (font, text, glyphs, places); }

    bool lacksLetters() const { return glyphs.contains (0); }            // the font doesn't have them
    float getWidth() const { return places.getLast(); }

    const juce::String text;
    juce::Array<int> glyphs;
    juce::Array<float> places;                           // where each letter begins, and where the last one ends
};

void drawLetters (juce::Graphics& g, const MeasuredText& line, juce::Point<float> start)
{
    auto letter = line.text.getCharPointer();
    for (int i = 0; i < line.glyphs.size(); ++i, ++letter)
        if (! letter.isWhitespace())
            drawGlyph (g, line.glyphs[i], start.translated (line.places[i], 0));
}

// Three dots take the place of the last letter that fits into the width, and of others before it until there is room for the dots.
juce::String endWithDots (const MeasuredText& line, int numFittingLetters, float width, float dotsWidth)
{
    int numShownLetters = numFittingLetters - 1;
    while (numShownLetters > 0 && line.places[numShownLetters] + dotsWidth > width)
        --numShownLetters;
    return line.text.substring (0, numShownLetters) + "...";
}

// The text itself if it fits into the width, or else its beginning, perhaps with dots behind it.
juce::String shorten (const MeasuredText& line, const juce::Font& font, float width, bool hasDots)
{
    constexpr float overhang = 1.0f;                     // the last letter may reach so far beyond the width
    constexpr int fewestForDots = 3;                     // of fewer letters, the dots would leave next to nothing
    int numFittingLetters = line.glyphs.size();
    while (numFittingLetters > 0 && line.places[numFittingLetters] > width + overhang)
        --numFittingLetters;

    if (numFittingLetters == line.glyphs.size())
        return line.text;
    if (hasDots && numFittingLetters >= fewestForDots)
        return endWithDots (line, numFittingLetters, width, getExactTextWidth (font, "..."));
    return line.text.substring (0, numFittingLetters);
}

// Where a text of this width begins in its area: the left end of the line on which its letters stand. If the justification says nothing about the
// height, the text stands in the middle.
juce::Point<float> findStart (float width, const juce::Font& font, juce::Rectangle<float> area, juce::Justification justification)
{
    const auto placement = justification.getOnlyVerticalFlags() != 0
                         ? justification
                         : juce::Justification (justification.getFlags() | juce::Justification::verticallyCentred);
    const juce::Rectangle<float> size (width, font.getHeight());
    return placement.appliedToRectangle (size, area).getPosition().translated (0, font.getAscent());
}
}

// Draws a line of text within the area. A text that is too long is shortened, with dots at its end if hasDots says so. A centred text loses the
// blanks at its ends.
void drawText (juce::Graphics& g, const juce::String& text, juce::Rectangle<float> area, juce::Justification justification, bool hasDots)
{
    if (text.isEmpty() || ! g.clipRegionIntersects (area.getSmallestIntegerContainer()))
        return;
    const auto font = g.getCurrentFont();
    const MeasuredText line (font, text);
    const bool needsToolkit = font.isUnderlined() || line.lacksLetters();        // the toolkit looks for these letters in other fonts
    if (needsToolkit)
        return g.drawText (text, area, justification, hasDots);

    const bool isCentred = justification.testFlags (juce::Justification::horizontallyCentred);
    const auto fittingText = shorten (line, font, area.getWidth(), hasDots);
    const auto shownText = isCentred ? fittingText.trim() : fittingText;
    if (shownText != text)
        return drawText (g, shownText, area, justification, false);      // again, with what is left of the text
    drawLetters (g, line, findStart (line.getWidth(), font, area, justification));
}

void drawText (juce::Graphics& g, const juce::String& text, juce::Point<float> start)
{
    const MeasuredText line (g.getCurrentFont(), text);
    if (line.lacksLetters())
        return g.drawSingleLineText (text, juce::roundToInt (start.x), juce::roundToInt (start.y));
    drawLetters (g, line, start);
}

void drawText (juce::Graphics& g, const juce::String& text, juce::Rectangle<int> area, juce::Justification justification, bool hasDots)
{
    drawText (g, text, area.toFloat(), justification, hasDots);
}

void drawText (juce::Graphics& g, const juce::String& text, int x, int y, int width, int height, juce::Justification justification, bool hasDots)
{
    drawText (g, text, juce::Rectangle<int> (x, y, width, height), justification, hasDots);
}

juce::Typeface::Ptr findTypeface (const juce::Font& font)
{
    if (auto* cache = FaceCache::getInstance())
        return cache->find (font);
    return juce::Font::getDefaultTypefaceForFont (font);
}

//======================================================================================================================
namespace
{
constexpr juce::juce_wchar firstEastAsian = 0x2e80;

bool mayStartLine (juce::juce_wchar character)
{
    static const auto closing = "，。、；：！？）》】」』”’%％,.;:!?)]}"_s;
    return ! closing.containsChar (character);
}

// Lines end at blanks, and between any two characters of which one is Chinese. But closing marks, such as a comma, don't begin a line, and opening
// brackets don't end one.
bool mayBreakBetween (juce::juce_wchar before, juce::juce_wchar after)
{
    static const auto opening = "（《【「『“‘([{"_s;
    if (juce::CharacterFunctions::isWhitespace (before))
        return true;
    return (before >= firstEastAsian || after >= firstEastAsian) && mayStartLine (after) && ! opening.containsChar (before);
}

// Adds the lines that a text without line breaks needs. A line ends at the last place where it may be broken before it becomes too wide.
void wrapParagraph (const juce::Font& font, const juce::String& text, float width, juce::StringArray& lines)
{
    juce::Array<int> glyphs;
    juce::Array<float> offsets;                          // where each character begins, and where the last one ends
    getGlyphs (font, text, glyphs, offsets);

    int lineStart = 0, lastBreak = 0;
    for (int i = 1; i < text.length() && i + 1 < offsets.size(); ++i)
    {
        if (mayBreakBetween (text[i - 1], text[i]))
            lastBreak = i;

        const float widthUpToHere = offsets[i + 1] - offsets[lineStart];
        const bool isBlank = juce::CharacterFunctions::isWhitespace (text[i]);   // may stand beyond the width, where nobody sees it
        if (widthUpToHere <= width || isBlank)
            continue;

        const int lineEnd = lastBreak > lineStart ? lastBreak : i;
        lines.add (text.substring (lineStart, lineEnd).trimEnd());
        lineStart = lineEnd;
    }
    lines.add (text.substring (lineStart));
}
}

juce::StringArray wrapText (const juce::Font& font, const juce::String& text, float width)
{
    juce::StringArray lines;
    for (auto& paragraph : juce::StringArray::fromLines (text))
        wrapParagraph (font, paragraph, width, lines);
    return lines;
}

void drawLines (juce::Graphics& g, const juce::StringArray& lines, juce::Rectangle<int> area, juce::Justification justification)
{
    const int lineHeight = (int) std::ceil (g.getCurrentFont().getHeight() * 1.1f);
    const int numShownLines = std::min (lines.size(), std::max (1, area.getHeight() / lineHeight));
    auto shownLines = lines;
    if (numShownLines < lines.size())
    {
        // The last line on show gets all the text that is left. It is too wide for that, so drawText ends it with dots.
        shownLines.removeRange (numShownLines - 1, lines.size());
        shownLines.add (lines.joinIntoString ({}, numShownLines - 1));
    }

    auto textArea = justification.appliedToRectangle (juce::Rectangle<int> (area.getWidth(), numShownLines * lineHeight), area);
    for (const auto& line : shownLines)
        drawText (g, line, textArea.removeFromTop (lineHeight), justification.getOnlyHorizontalFlags() | juce::Justification::verticallyCentred);
}
