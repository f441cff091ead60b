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

constexpr size_t fontHeaderSize = 12;                    // of a collection and of each face in it

// A font file holds one face, or a collection of several. Behind the header of a collection stands a list: where in the file each face begins.
bool isCollection (const juce::MemoryBlock& fontFile)
{
    const auto* bytes = static_cast<const char*> (fontFile.getData());
    return fontFile.getSize() > 2 * fontHeaderSize && std::equal (bytes, bytes + 4, "ttcf");
}

// Puts a face at the top of the list of faces that follows the header of a font file. Only the first face in this list is opened.
void putFaceFirst (juce::MemoryBlock& fontFile, int index)
{
    constexpr size_t entrySize = 4;
    const auto firstEntry = fontHeaderSize, wantedEntry = firstEntry + (size_t) index * entrySize;
    const bool isAlreadyFirst = index == 0, isInFile = wantedEntry + entrySize <= fontFile.getSize();
    auto* bytes = static_cast<char*> (fontFile.getData());
    if (isCollection (fontFile) && isInFile && ! isAlreadyFirst)
        std::swap_ranges (bytes + firstEntry, bytes + firstEntry + entrySize, bytes + wantedEntry);
}

// Where the first face of a font file begins.
size_t findFirstFace (const juce::MemoryBlock& fontFile)
{
    const auto* bytes = static_cast<const char*> (fontFile.getData());
    return isCollection (fontFile) ? (size_t) juce::ByteOrder::bigEndianInt (bytes + fontHeaderSize) : 0;
}

// A font file consists of tables with names of four letters, such as "GPOS", which moves some letters closer together.
// This finds where a name stands in the file, so that it can be changed. Returns nullptr if there is no such table.
char* findTableName (juce::MemoryBlock& fontFile, std::string_view wantedName)
{
    // The first font in the file begins with a header. The list of its tables follows: each entry begins with a name.
    constexpr size_t entrySize = 16, nameSize = 4;
    auto* bytes = static_cast<char*> (fontFile.getData());
    const auto firstEntry = findFirstFace (fontFile) + fontHeaderSize;
    for (auto entry = firstEntry; entry + entrySize <= fontFile.getSize(); entry += entrySize)
    {
        const std::string_view name (bytes + entry, nameSize);
        if (name == wantedName)
            return bytes + entry;

        // The names are sorted, in some files only by their first letter. So the wanted one can't follow any more.
        if (name.front() > wantedName.front())
            return nullptr;
    }
    return nullptr;
}

// Keeps release 8 of the toolkit from moving letters such as "AV" closer together than release 7, by renaming the table that asks for it.
void turnOffKerning (juce::MemoryBlock& fontFile)
{
    if (auto* name = findTableName (fontFile, "GPOS"))
        std::ranges::copy (std::string_view ("GPOT"), name);
}

// Loads a face from the folders in which fonts are installed.
juce::Typeface::Ptr loadFace (const InstalledFace& face)
{
    for (auto* folder : { "/usr/share/fonts/truetype", "/usr/local/share/fonts", "/usr/share/fonts" })
    {
        juce::MemoryBlock fontFile;
        if (! juce::File (folder).getChildFile (face.file).loadFileAsData (fontFile))
            continue;
        putFaceFirst (fontFile, face.index);
        turnOffKerning (fontFile);
        return juce::Typeface::createSystemTypefaceFor (fontFile.getData(), fontFile.getSize());
    }
    return nullptr;
}

class FaceCache : private juce::DeletedAtShutdown
{
public:
    ~FaceCache() override { clearSingletonInstance(); }

    // The installed face for the font's name. If its file isn't installed, the sans face takes its place.
    juce::Typeface::Ptr find (const juce::Font& font)
    {
        const juce::ScopedLock lock (access);
        auto typeface = getFace (getInstalledFace (font.getTypefaceName()));
        if (typeface == nullptr)
            typeface = getFace (sansFace);
        if (typeface == nullptr)
            typeface = juce::Font::getDefaultTypefaceForFont (font);
        return typeface;
    }

    JUCE_DECLARE_SINGLETON (FaceCache, false)

private:
    // Each face is loaded only once.
    juce::Typeface::Ptr getFace (const InstalledFace& face)
    {
        const auto key = std::make_pair (juce::String (face.file), face.index);
        if (const auto known = loadedFaces.find (key); known != loadedFaces.end())
            return known->second;
        const auto typeface = loadFace (face);
        loadedFaces.emplace (key, typeface);
        return typeface;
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

    bool needsOtherFonts() const { return glyphs.contains (0); }         // its own font lacks some of the letters
    float getWidth() const { return places.getLast(); }
    float getWidthOfFirst (int numLetters) const { return places[numLetters]; }
    bool isBlank (int letter) const { return juce::CharacterFunctions::isWhitespace (text[letter]); }

    // True if a letter fits into the line that begins with the letter `lineStart`. A blank needs no room at the end of a line.
    bool fitsIntoLine (int letter, int lineStart, float width) const { return places[letter + 1] - places[lineStart] <= width || isBlank (letter); }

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

// Three dots replace the last letter that fits into the width, and as many letters before it as the dots need room for.
juce::String endWithDots (const MeasuredText& line, int numFittingLetters, float width, float dotsWidth)
{
    int numShownLetters = numFittingLetters - 1;
    while (numShownLetters > 0 && line.getWidthOfFirst (numShownLetters) + dotsWidth > width)
        --numShownLetters;
    return line.text.substring (0, numShownLetters) + "...";
}

// Returns the whole text if it fits into the width, or else its beginning. With hasDots, three dots show that the text goes on.
juce::String shorten (const MeasuredText& line, const juce::Font& font, float width, bool hasDots)
{
    constexpr float overhang = 1.0f;                     // the last letter may reach so far beyond the width
    int numFittingLetters = line.glyphs.size();
    while (numFittingLetters > 0 && line.getWidthOfFirst (numFittingLetters) > width + overhang)
        --numFittingLetters;

    if (numFittingLetters == line.glyphs.size())
        return line.text;
    constexpr int fewestLettersForDots = 3;
    if (hasDots && numFittingLetters >= fewestLettersForDots)
        return endWithDots (line, numFittingLetters, width, getExactTextWidth (font, "..."));
    return line.text.substring (0, numFittingLetters);
}

// Where the base line of a text begins. Unless the text shall stand at the top or bottom of the area, it stands halfway up.
juce::Point<float> findStart (float width, const juce::Font& font, juce::Rectangle<float> area, juce::Justification justification)
{
    if (justification.getOnlyVerticalFlags() == 0)
        justification = justification.getFlags() | juce::Justification::verticallyCentred;
    const juce::Rectangle<float> textSize (width, font.getHeight());
    const auto textArea = justification.appliedToRectangle (textSize, area);
    return textArea.getPosition().translated (0, font.getAscent());
}
}

// Draws a line of text within an area, more quickly than the toolkit does. If the text is too wide, it is shortened,
// and ends with three dots if `hasDots` is true.
void drawText (juce::Graphics& g, const juce::String& text, juce::Rectangle<float> area, juce::Justification justification, bool hasDots)
{
    // There may be nothing to draw in the part of the window that is painted now.
    if (text.isEmpty() || ! g.clipRegionIntersects (area.getSmallestIntegerContainer()))
        return;
    const auto font = g.getCurrentFont();
    const MeasuredText line (font, text);

    // Only the toolkit can take letters from other fonts if this font lacks them, and underline a text.
    if (line.needsOtherFonts() || font.isUnderlined())
        return g.drawText (text, area, justification, hasDots);

    // In a centred text, blanks at one end would move the letters out of the middle.
    auto shownText = shorten (line, font, area.getWidth(), hasDots);
    if (justification.testFlags (juce::Justification::horizontallyCentred))
        shownText = shownText.trim();

    // A text that has changed must be measured again. Its dots, if it needs any, are there already.
    constexpr bool needsMoreDots = false;
    if (shownText != text)
        return drawText (g, shownText, area, justification, needsMoreDots);
    drawLetters (g, line, findStart (line.getWidth(), font, area, justification));
}

void drawText (juce::Graphics& g, const juce::String& text, juce::Point<float> start)
{
    const MeasuredText line (g.getCurrentFont(), text);
    if (line.needsOtherFonts())                          // the toolkit finds them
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

// The installed face for a font. At the end of the program, when the loaded faces are gone, the toolkit's default has to do.
juce::Typeface::Ptr findTypeface (const juce::Font& font)
{
    if (auto* cache = FaceCache::getInstance())
        return cache->find (font);
    return juce::Font::getDefaultTypefaceForFont (font);
}

namespace
{
constexpr juce::juce_wchar firstEastAsian = 0x2e80;

bool mayStartLine (juce::juce_wchar character)
{
    static const auto closing = "，。、；：！？）》】」』”’%％,.;:!?)]}"_s;
    return ! closing.containsChar (character);
}

// True if a line may end between two characters: behind a blank, or beside a Chinese character.
bool mayBreakBetween (juce::juce_wchar before, juce::juce_wchar after)
{
    static const auto openingMarks = "（《【「『“‘([{"_s;
    if (juce::CharacterFunctions::isWhitespace (before))
        return true;
    const bool isBesideChinese = before >= firstEastAsian || after >= firstEastAsian;
    return isBesideChinese && mayStartLine (after) && ! openingMarks.containsChar (before);
}

// Breaks a paragraph into lines that fit into the width. A word that is too long for a line goes on in the next one.
void wrapParagraph (const juce::Font& font, const juce::String& text, float width, juce::StringArray& lines)
{
    const MeasuredText paragraph (font, text);

    // These are the numbers of the letters with which the present line and the present word begin. The numbers are
    // equal as long as the line has only one word. In Chinese, nearly every letter counts as a word.
    int lineStart = 0, wordStart = 0;
    for (int letter = 1; letter < text.length(); ++letter)
    {
        if (mayBreakBetween (text[letter - 1], text[letter]))
            wordStart = letter;
        if (paragraph.fitsIntoLine (letter, lineStart, width))
            continue;

        // The line is full before this letter. The letter's whole word moves to the next line. But if the line has no
        // other word, the word is longer than a line, and is broken before this letter.
        const bool isOnlyWordInLine = wordStart == lineStart;
        const int nextLineStart = isOnlyWordInLine ? letter : wordStart;
        lines.add (text.substring (lineStart, nextLineStart).trimEnd());
        lineStart = wordStart = nextLineStart;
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

// Draws lines of text, one below the other, as many as fit into the area.
// If there are more, the last one drawn ends with dots.
void drawLines (juce::Graphics& g, const juce::StringArray& lines, juce::Rectangle<int> area, juce::Justification justification)
{
    constexpr float lineSpacing = 1.1f;
    const int lineHeight = (int) std::ceil (g.getCurrentFont().getHeight() * lineSpacing);
    const int numShownLines = std::min (lines.size(), std::max (1, area.getHeight() / lineHeight));
    auto shownLines = lines;
    if (numShownLines < lines.size())
    {
        // The last line gets all the remaining text. As this is too long, drawText() cuts it off and adds the dots.
        const int lastShownLine = numShownLines - 1;
        shownLines.removeRange (numShownLines, lines.size());
        shownLines.set (lastShownLine, lines.joinIntoString ({}, lastShownLine));
    }

    // All lines together stand at the top, in the middle or at the bottom of the area, as `justification` says.
    auto textArea = justification.appliedToRectangle (area.withHeight (numShownLines * lineHeight), area);
    for (const auto& line : shownLines)
        drawText (g, line, textArea.removeFromTop (lineHeight), justification.getOnlyHorizontalFlags() | juce::Justification::verticallyCentred);
}
