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

constexpr size_t headerSize = 12;                        // of a collection and of each face in it

// The toolkit opens the first face of a collection only, so the wanted one changes places with it.
void putFaceFirst (juce::MemoryBlock& collection, int index)
{
    constexpr size_t offsetSize = 4;
    const auto offset = headerSize + (size_t) index * offsetSize;
    auto* bytes = static_cast<char*> (collection.getData());
    if (index > 0 && collection.getSize() > offset + offsetSize && std::equal (bytes, bytes + 4, "ttcf"))
        std::swap_ranges (bytes + headerSize, bytes + headerSize + offsetSize, bytes + offset);
}

// Release 8 of the toolkit would move some letters closer together, as "AV". Under another name, it doesn't find the table for that.
void hideKerning (juce::MemoryBlock& collection)
{
    constexpr size_t entrySize = 16;
    auto* bytes = static_cast<char*> (collection.getData());
    const auto face = collection.getSize() > 2 * headerSize && std::equal (bytes, bytes + 4, "ttcf")
                    ? (size_t) juce::ByteOrder::bigEndianInt (bytes + headerSize)
                    : 0;
    for (auto entry = face + headerSize;
         entry + entrySize <= collection.getSize() && bytes[entry] <= 'G';       // in the order of their names
         entry += entrySize)
        if (std::equal (bytes + entry, bytes + entry + 4, "GPOS"))
            bytes[entry + 3] = 'T';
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
        const auto name = font.getTypefaceName();
        auto face = sansFace;
        for (auto& entry : faceNames)
            if (name == juce::CharPointer_UTF8 (entry.name))
                face = entry.face;

        auto typeface = load (face);
        if (typeface == nullptr)
            typeface = load (sansFace);
        if (typeface == nullptr)
            typeface = juce::Font::getDefaultTypefaceForFont (font);     // nothing Chinese is installed
        return typeface;
    }

    JUCE_DECLARE_SINGLETON (FaceCache, false)

private:
    juce::Typeface::Ptr load (const InstalledFace& face)
    {
        const auto key = std::make_pair (juce::String (face.file), face.index);
        if (auto known = faces.find (key); known != faces.end())
            return known->second;
        return faces[key] = loadFace (face);
    }

    juce::CriticalSection access;
    std::map<std::pair<juce::String, int>, juce::Typeface::Ptr> faces;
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
    return places.getLast();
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

juce::String endWithDots (const MeasuredText& line, int numLetters, float width, float dotsWidth)
{
    int numLeft = numLetters - 1;
    while (numLeft > 0 && line.places[numLeft] + dotsWidth > width)
        --numLeft;
    return line.text.substring (0, numLeft) + "...";
}

juce::String shorten (const MeasuredText& line, const juce::Font& font, float width, bool hasDots)
{
    constexpr float overhang = 1.0f;                     // rather than to lose a letter
    constexpr int fewestForDots = 3;                     // of fewer letters, the dots would leave next to nothing
    int numLetters = line.glyphs.size();
    while (numLetters > 0 && line.places[numLetters] > width + overhang)
        --numLetters;
    if (numLetters == line.glyphs.size())
        return line.text;
    return hasDots && numLetters >= fewestForDots ? endWithDots (line, numLetters, width, getExactTextWidth (font, "..."))
                                                  : line.text.substring (0, numLetters);
}

// The left end of the base line. Where the justification says nothing about the height, the text stands in the middle.
juce::Point<float> findStart (float width, const juce::Font& font, juce::Rectangle<float> area, juce::Justification justification)
{
    const auto placement = justification.getOnlyVerticalFlags() != 0
                         ? justification
                         : juce::Justification (justification.getFlags() | juce::Justification::verticallyCentred);
    const juce::Rectangle<float> size (width, font.getHeight());
    return placement.appliedToRectangle (size, area).getPosition().translated (0, font.getAscent());
}
}

// A text that is too long is shortened, and a centred one loses the blanks at its ends. What is left of it is then drawn in its place.
void drawText (juce::Graphics& g, const juce::String& text, juce::Rectangle<float> area, juce::Justification justification, bool hasDots)
{
    if (text.isEmpty() || ! g.clipRegionIntersects (area.getSmallestIntegerContainer()))
        return;
    const auto font = g.getCurrentFont();
    const MeasuredText line (font, text);
    const bool needsToolkit = font.isUnderlined() || line.lacksLetters();
    if (needsToolkit)
        return g.drawText (text, area, justification, hasDots);

    const bool isCentred = justification.testFlags (juce::Justification::horizontallyCentred);
    const auto fittingText = shorten (line, font, area.getWidth(), hasDots);
    const auto shownText = isCentred ? fittingText.trim() : fittingText;
    if (shownText != text)
        return drawText (g, shownText, area, justification, false);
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

bool mayBreakBetween (juce::juce_wchar before, juce::juce_wchar after)
{
    static const auto opening = "（《【「『“‘([{"_s;
    if (juce::CharacterFunctions::isWhitespace (before))
        return true;
    return (before >= firstEastAsian || after >= firstEastAsian) && mayStartLine (after) && ! opening.containsChar (before);
}

void wrapParagraph (const juce::Font& font, const juce::String& text, float width, juce::StringArray& lines)
{
    juce::Array<int> glyphs;
    juce::Array<float> offsets;                          // where each character starts; the last one: where the text ends
    getGlyphs (font, text, glyphs, offsets);

    int start = 0, lastBreak = 0;
    for (int i = 1; i < text.length() && i + 1 < offsets.size(); ++i)
    {
        if (mayBreakBetween (text[i - 1], text[i]))
            lastBreak = i;
        if (offsets[i + 1] - offsets[start] <= width || juce::CharacterFunctions::isWhitespace (text[i]))
            continue;
        const int end = lastBreak > start ? lastBreak : i;
        lines.add (text.substring (start, end).trimEnd());
        start = end;
    }
    lines.add (text.substring (start));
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
    const int shown = std::min (lines.size(), std::max (1, area.getHeight() / lineHeight));
    auto rows = justification.appliedToRectangle (juce::Rectangle<int> (area.getWidth(), shown * lineHeight), area);
    for (int i = 0; i < shown; ++i)
    {
        const bool cut = i == shown - 1 && shown < lines.size();
        drawText (g, cut ? lines.joinIntoString ({}, i) : lines[i], rows.removeFromTop (lineHeight),
                  justification.getOnlyHorizontalFlags() | juce::Justification::verticallyCentred);
    }
}
