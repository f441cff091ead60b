#include "widgets/Fonts.h"

namespace
{
struct InstalledFace { const char* file; int index; };   // index: within a collection

constexpr InstalledFace sansFace { "wqy/wqy-microhei.ttc", 0 }, monoFace { "wqy/wqy-microhei.ttc", 1 };
constexpr InstalledFace songFace { "arphic/uming.ttc", 0 }, kaiFace { "arphic/ukai.ttc", 0 };

// Names that are missing here are drawn in the sans face.
constexpr struct { const char* name; InstalledFace face; } faceNames[] = {
    { "SimSun", monoFace }, { "宋体", songFace }, { "仿宋", songFace }, { "楷体", kaiFace }
};

// The toolkit opens the first face of a collection only, so the wanted one changes places with it.
void putFaceFirst (juce::MemoryBlock& collection, int index)
{
    constexpr size_t headerSize = 12, offsetSize = 4;
    const auto offset = headerSize + (size_t) index * offsetSize;
    auto* bytes = static_cast<char*> (collection.getData());
    if (index > 0 && collection.getSize() > offset + offsetSize && std::equal (bytes, bytes + 4, "ttcf"))
        std::swap_ranges (bytes + headerSize, bytes + headerSize + offsetSize, bytes + offset);
}

juce::Typeface::Ptr loadFace (const InstalledFace& face)
{
    for (auto* folder : { "/usr/share/fonts/truetype", "/usr/local/share/fonts", "/usr/share/fonts" })
    {
        juce::MemoryBlock bytes;
        if (juce::File (folder).getChildFile (face.file).loadFileAsData (bytes))
        {
            putFaceFirst (bytes, face.index);
            return juce::Typeface::createSystemTypefaceFor (bytes.getData(), bytes.getSize());
        }
    }
    return nullptr;
}

// The Chinese faces have no bold style. Each glyph is drawn several times, a little aside, which thickens its lines.
class BoldTypeface : public juce::Typeface
{
public:
    explicit BoldTypeface (Ptr face) : Typeface (face->getName(), "Bold"), regular (std::move (face)) {}

    float getAscent() const override { return regular->getAscent(); }
    float getDescent() const override { return regular->getDescent(); }
    float getHeightToPointsFactor() const override { return regular->getHeightToPointsFactor(); }
    float getStringWidth (const juce::String& text) override { return regular->getStringWidth (text); }

    void getGlyphPositions (const juce::String& text, juce::Array<int>& glyphs, juce::Array<float>& offsets) override
    {
        regular->getGlyphPositions (text, glyphs, offsets);
    }

    bool getOutlineForGlyph (int glyph, juce::Path& path) override
    {
        juce::Path outline;
        if (! regular->getOutlineForGlyph (glyph, outline))
            return false;

        constexpr float shift = 0.013f;                  // of the font's height
        for (auto x : { -shift, shift })
            for (auto y : { -shift / 3.0f, shift / 3.0f })
                path.addPath (outline, juce::AffineTransform::translation (x, y));
        return true;
    }

private:
    Ptr regular;
};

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
            return juce::Font::getDefaultTypefaceForFont (font);     // nothing Chinese is installed
        if (! font.isBold())
            return typeface;

        auto& bold = boldFaces[typeface.get()];
        if (bold == nullptr)
            bold = new BoldTypeface (typeface);
        return bold;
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
    std::map<juce::Typeface*, juce::Typeface::Ptr> boldFaces;
};

JUCE_IMPLEMENT_SINGLETON (FaceCache)
}

juce::Font makeYaHeiFont (float height, int style)
{
    static const auto face = "微软雅黑"_s;
    return { face, juce::jlimit (0.1f, 10000.0f, height), style };
}

int getTextWidth (const juce::Font& font, const juce::String& text) { return (int) std::ceil (font.getStringWidthFloat (text)); }

juce::Font fitFont (const juce::Font& font, const juce::String& text, float width)
{
    return font.withHorizontalScale (std::min (1.0f, width / font.getStringWidthFloat (text)));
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
    font.getGlyphPositions (text, glyphs, offsets);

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
        g.drawText (cut ? lines.joinIntoString ({}, i) : lines[i], rows.removeFromTop (lineHeight),
                    justification.getOnlyHorizontalFlags() | juce::Justification::verticallyCentred);
    }
}
