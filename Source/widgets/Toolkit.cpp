#include "widgets/Toolkit.h"

#include <unordered_map>

namespace
{
struct Character
{
    int glyph = 0;
    float widthAtHeight1 = 0;                            // in a font of this height
};

// The toolkit goes through all characters of a face to find one (release 7), or shapes each text as Arabic needs it (since release 8).
class KnownCharacters : private juce::DeletedAtShutdown
{
public:
    ~KnownCharacters() override { clearSingletonInstance(); }

    using Face = std::pair<const juce::Typeface*, int>;
    std::map<Face, std::unordered_map<juce::juce_wchar, Character>> faces;
    juce::CriticalSection access;

    JUCE_DECLARE_SINGLETON (KnownCharacters, false)
};
JUCE_IMPLEMENT_SINGLETON (KnownCharacters)
}

#if JUCE_MAJOR_VERSION >= 9

// Finds the glyph of a character, and its width in a font of height 1.
static Character measure (juce::Font font, const juce::String& character)
{
    constexpr float height = 100;
    font.setHeight (height);
    font.setHorizontalScale (1);
    font.setFallbackEnabled (false);
    juce::GlyphArrangement line;
    line.addLineOfText (font, character, 0, 0);
    if (line.getNumGlyphs() == 0)
        return {};
    return { line.getGlyph (0).getGlyphIndex(), juce::GlyphArrangement::getStringWidth (font, character) / height };
}

#elif JUCE_MAJOR_VERSION == 8

// Finds the glyph of a character, and its width in a font of height 1.
static Character measure (const juce::Font& font, const juce::String& character)
{
    constexpr float height = 100;
    juce::Array<int> glyphs;
    juce::Array<float> startAndEnd;
    if (const auto face = font.getTypefacePtr())         // missing while the skin that knows the font isn't loaded yet
        face->getGlyphPositions (font.getMetricsKind(), character, glyphs, startAndEnd, height);
    return glyphs.isEmpty() ? Character() : Character { glyphs[0], startAndEnd.getLast() / height };
}

#else

// Finds the glyph of a character, and its width in a font of height 1.
static Character measure (const juce::Font& font, const juce::String& character)
{
    juce::Array<int> glyphs;
    juce::Array<float> places;
    font.getTypefacePtr()->getGlyphPositions (character, glyphs, places);
    return { glyphs[0], places.getLast() };              // the last place is where the character ends
}

#endif

#if JUCE_MAJOR_VERSION >= 8

static KnownCharacters::Face getFace (const juce::Font& font) { return { font.getTypefacePtr().get(), (int) font.getMetricsKind() }; }

void drawGlyph (juce::Graphics& g, int glyph, juce::Point<float> place)
{
    const auto number = static_cast<uint16_t> (glyph);
    g.getInternalContext().drawGlyphs ({ &number, 1 }, { &place, 1 }, {});
}

void GlyphRenderer::drawGlyph (int glyph, const juce::AffineTransform& transform)
{
    const auto number = static_cast<uint16_t> (glyph);
    const juce::Point<float> place;
    LowLevelGraphicsSoftwareRenderer::drawGlyphs ({ &number, 1 }, { &place, 1 }, transform);
}

void GlyphRenderer::drawGlyphs (juce::Span<const uint16_t> glyphs, juce::Span<const juce::Point<float>> places,
                                const juce::AffineTransform& transform)
{
    for (size_t i = 0; i < glyphs.size(); ++i)
        drawGlyph (glyphs[i], juce::AffineTransform::translation (places[i]).followedBy (transform));
}

#else

static KnownCharacters::Face getFace (const juce::Font& font) { return { font.getTypefacePtr().get(), 0 }; }

void drawGlyph (juce::Graphics& g, int glyph, juce::Point<float> place)
{
    g.getInternalContext().drawGlyph (glyph, juce::AffineTransform::translation (place));
}

#endif

// The outline of a character in a font of height 1.
juce::Path getUnitHeightOutline (const juce::Font& font, int glyph)
{
    const juce::PositionedGlyph glyphAtOrigin (font, 0, glyph, 0, 0, 0, false);
    juce::Path outline;
    glyphAtOrigin.createPath (outline);
    outline.applyTransform (juce::AffineTransform::scale (1 / (font.getHeight() * font.getHorizontalScale()), 1 / font.getHeight()));
    return outline;
}

static const Character& measureOnce (juce::juce_wchar letter, const juce::Font& font, std::unordered_map<juce::juce_wchar, Character>& known)
{
    const auto [character, isNew] = known.try_emplace (letter);
    if (isNew)
        character->second = measure (font, juce::String::charToString (letter));
    return character->second;
}

// Finds the glyph of each character of a text, and where the character begins. The last place is the end of the text.
void getGlyphs (const juce::Font& font, const juce::String& text, juce::Array<int>& glyphs, juce::Array<float>& places)
{
    auto* known = KnownCharacters::getInstance();
    const juce::ScopedLock lock (known->access);
    auto& knownCharacters = known->faces[getFace (font)];
    const float widthOfFont = font.getHeight() * font.getHorizontalScale();
    float placeAtHeight1 = 0;
    for (auto next = text.getCharPointer(); ! next.isEmpty();)
    {
        const auto& character = measureOnce (next.getAndAdvance(), font, knownCharacters);
        glyphs.add (character.glyph);
        places.add (placeAtHeight1 * widthOfFont);
        placeAtHeight1 += character.widthAtHeight1;
    }
    places.add (placeAtHeight1 * widthOfFont);
}
