// Larger pictures: placeholders of advertising and lessons, and the panels of remote assistance, which are white.
#include "Canvas.h"

namespace
{
// A calm market: closes between 0 (low) and 1 (high).
constexpr float course[]{ 0.22f, 0.28f, 0.25f, 0.34f, 0.31f, 0.38f, 0.46f, 0.42f, 0.39f, 0.47f, 0.55f, 0.52f,
                          0.60f, 0.56f, 0.50f, 0.54f, 0.63f, 0.70f, 0.67f, 0.74f, 0.71f, 0.78f, 0.86f, 0.82f };

juce::String courseLine (juce::Rectangle<float> area)
{
    juce::String shape;
    for (int point = 0; point < (int) std::size (course); ++point)
        shape << (point == 0 ? "M" : "L") << number (area.getX() + area.getWidth() * (float) point / (std::size (course) - 1))
              << number (area.getBottom() - area.getHeight() * course[point]);
    return shape;
}

void candles (Canvas& c, juce::Rectangle<float> area)
{
    const float step = std::floor (area.getWidth() / std::size (course));
    for (int bar = 1; bar < (int) std::size (course); ++bar)
    {
        const float open = std::round (area.getBottom() - area.getHeight() * course[bar - 1]);
        const float close = std::round (area.getBottom() - area.getHeight() * course[bar]);
        const float x = std::round (area.getX() + step * (float) bar), top = std::min (open, close),
                    height = std::max (2.0f, std::abs (open - close));
        const float wick = std::round (area.getHeight() * 0.03f), half = std::floor (step * 0.3f);
        const auto colour = close < open ? juce::Colour (0xffc8384e) : juce::Colour (0xff1f9e5c);
        c.plate ({ x, top - wick, 1, height + 2 * wick }, 0, colour);
        c.plate ({ x - half, top, 2 * half + 1, height }, 0, colour);
    }
}

void calmChart (Canvas& c)
{
    c.plate (c.bounds(), 0,
             juce::ColourGradient::vertical (c.choose (0xff1b3557, 0xffd9e9fb), 0.0f, c.choose (0xff14202f, 0xfff8fbff), 300.0f));
    for (const float y : { 100.0f, 140.0f, 180.0f, 220.0f })
        c.plate ({ 20, y, 160, 1 }, 0, c.accent().withAlpha (0.12f));
    const auto shape = courseLine ({ 20, 80, 160, 150 });
    c.fill (shape + "L180 240 L20 240 Z",
            juce::ColourGradient::vertical (c.accent().withAlpha (0.30f), 100.0f, c.accent().withAlpha (0.0f), 240.0f));
    c.line (shape, c.accent(), 2);
}

void studio (Canvas& c)
{
    c.plate (c.bounds(), 0, juce::ColourGradient::vertical (juce::Colour (0xff10161f), 0.0f, juce::Colour (0xff1d2a3c), 360.0f));
    const auto panel = [&c] (juce::Rectangle<float> area)
    {
        c.plate (area, 2, juce::Colour (0xff0c1118));
        c.frame (area, 2, juce::Colour (0xff33445c), 1);
        for (int row = 1; row < 4; ++row)
            c.plate ({ area.getX() + 1, std::round (area.getY() + area.getHeight() * (float) row / 4), area.getWidth() - 2, 1 }, 0,
                     juce::Colour (0xff182231));
    };
    panel ({ 150, 40, 340, 170 });
    candles (c, { 160, 50, 330, 150 });
    for (const float x : { 30.0f, 510.0f })
    {
        panel ({ x, 40, 100, 80 });
        panel ({ x, 130, 100, 80 });
        c.line (courseLine ({ x + 10, 50, 80, 60 }), juce::Colour (0xff2f8fe0));
        for (int bar = 0; bar < 10; ++bar)
        {
            const float height = std::round (54 * course[(bar * 7) % (int) std::size (course)]);
            c.plate ({ x + 10 + 8 * (float) bar, 200 - height, 5, height }, 0, juce::Colour (0xff2a5f92));
        }
    }

    // The desk, with two screens seen from behind and a microphone.
    c.fill ("M70 270 H570 L610 360 H30 Z",
            juce::ColourGradient::vertical (juce::Colour (0xff2a3a50), 270.0f, juce::Colour (0xff182231), 360.0f));
    c.plate ({ 66, 264, 508, 7 }, 2, juce::Colour (0xff41587a));
    for (const float x : { 150.0f, 380.0f })
    {
        c.plate ({ x + 45, 240, 20, 24 }, 0, juce::Colour (0xff0c1118));
        c.plate ({ x, 186, 110, 62 }, 4, juce::Colour (0xff141c28));
        c.frame ({ x, 186, 110, 62 }, 4, juce::Colour (0xff41587a), 1);
    }
    c.line ("M320 264 V246 L312 232", juce::Colour (0xff8092ad), 2.5f);
    c.transformed (juce::AffineTransform::rotation (-0.5f, 309, 224),
                   [&] {
                       c.plate ({ 303, 212, 12, 22 }, 6, juce::Colour (0xffa0a7b9));
                   });
}

void gift (Canvas& c)
{
    const juce::Colour box{ 0xffff7a1a }, lid{ 0xffff6600 }, ribbon{ 0xffffe08a };
    c.plate ({ 20, 24, 40, 26 }, 2, box);
    c.plate ({ 16, 17, 48, 10 }, 2, lid);
    c.plate ({ 37, 17, 6, 33 }, 0, ribbon);
    c.line ("M40 16.5 C30 16.5 27 5 34 5 C38 5 40 11 40 16.5 C40 11 42 5 46 5 C53 5 50 16.5 40 16.5", ribbon.darker (0.1f), 2.5f);
    c.plate ({ 14, 55, 52, 22 }, 11, lid);
    c.text (c.words, { 14, 55, 52, 22 }, 18, juce::Colours::white);
}

// Everything below stands on white, in both skins.
const juce::Colour edge{ 0xff8fa6c4 }, body{ 0xffeef4fb }, blue{ 0xff2289e7 }, deep{ 0xff1b5e9e }, skinTone{ 0xfff5cfae },
    hair{ 0xff3a4a60 };

void screen (Canvas& c, float x, float y, float width, float height)
{
    const float middle = x + width / 2, bottom = y + height;
    c.plate ({ middle - 6, bottom, 12, 12 }, 0, edge);
    c.plate ({ middle - 20, bottom + 11, 40, 4 }, 2, edge);
    c.plate ({ x, y, width, height }, 5, body);
    c.frame ({ x, y, width, height }, 5, edge, 2);
}

void headset (Canvas& c, float x, float y, float radius, juce::Colour colour, float width)
{
    const auto arc = "M" + number (x - radius) + number (y) + "A" + number (radius) + number (radius) + "0 0 1 "
                     + number (x + radius) + number (y);
    c.line (arc, colour, width);
    for (const float side : { -1.0f, 1.0f })
        c.plate (juce::Rectangle<float> (radius * 0.42f, radius * 0.85f).withCentre ({ x + side * radius, y + radius * 0.2f }),
                 radius * 0.18f, colour);
    c.line ("M" + number (x + radius) + number (y + radius * 0.6f) + "Q" + number (x + radius) + number (y + radius * 1.15f)
                + number (x + radius * 0.25f) + number (y + radius * 1.15f),
            colour, width);
}

void person (Canvas& c, float x, float y, float scale, bool withHeadset) // the chin at (x, y)
{
    c.transformed (juce::AffineTransform::scale (scale).translated (x, y),
                   [&]
                   {
                       c.fill ("M-22 34 V22 Q-22 8 -8 6 H8 Q22 8 22 22 V34 Z", blue);
                       c.fill ("M-6 5 L0 14 L6 5 Z", juce::Colours::white);
                       c.plate ({ -4, -4, 8, 11 }, 3, skinTone.darker (0.06f));
                       c.disc (0, -11, 11, skinTone);
                       c.fill ("M-11.5 -10 A11.5 11.5 0 0 1 11.5 -10 Q7 -14 3 -17 Q-4 -12 -11.5 -10 Z", hair);
                       if (withHeadset)
                           headset (c, 0, -11, 12.5f, deep, 2);
                   });
}

void twoScreens (Canvas& c, bool joined)
{
    screen (c, 30, 18, 120, 76);
    screen (c, 234, 18, 120, 76);
    person (c, 90, 62, 0.92f, true);
    c.line (courseLine ({ 246, 30, 96, 52 }), blue, 2);
    if (joined)
    {
        c.dashes ("M160 56 H224", blue, 5, 6, 3);
        c.disc (192, 56, 13, juce::Colours::white);
        c.disc (192, 56, 11, blue);
        c.line ("M187 56.5 L190.5 60 L197 52.5", juce::Colours::white, 2.25f);
        return;
    }
    c.dashes ("M160 56 H224", edge, 5, 6, 3);
    c.disc (192, 56, 13, juce::Colours::white);
    c.disc (192, 56, 11, juce::Colour (0xffff6a4d));
    c.line ("M188 52 L196 60 M196 52 L188 60", juce::Colours::white, 2.25f);
}

void adviser (Canvas& c)
{
    c.disc (108, 66, 62, body);
    person (c, 90, 66, 1.45f, true);
    c.plate ({ 122, 60, 66, 46 }, 4, deep);
    c.plate ({ 126, 64, 58, 38 }, 2, juce::Colours::white);
    c.line (courseLine ({ 131, 68, 48, 30 }), blue, 2);
    c.plate ({ 151, 106, 8, 8 }, 0, deep);
    c.plate ({ 18, 114, 180, 6 }, 3, edge);
    c.plate ({ 34, 120, 5, 16 }, 0, edge);
    c.plate ({ 177, 120, 5, 16 }, 0, edge);
}

void playingScreen (Canvas& c)
{
    c.plate ({ 12, 60, 340, 2 }, 1, body.darker (0.05f));
    screen (c, 132, 2, 100, 58);
    c.disc (182, 31, 16, blue);
    c.fill ("M177 22.5 L191 31 L177 39.5 Z", juce::Colours::white);
    for (const float side : { -1.0f, 1.0f }) // waves to both sides: it is on the air
        for (int wave = 0; wave < 3; ++wave)
        {
            const float x = 182 + side * (66 + 14 * (float) wave), height = 8 + 5 * (float) wave;
            c.line ("M" + number (x) + number (31 - height) + "Q" + number (x + side * height * 0.6f) + number (31) + number (x)
                        + number (31 + height),
                    blue.withAlpha (0.8f - 0.25f * (float) wave), 2.5f);
        }
}
}

Drawings sceneDrawings()
{
    return {
        { "calm chart", calmChart },
        { "studio", studio },
        { "gift", gift },
        { "joined screens", [] (Canvas& c) { twoScreens (c, true); } },
        { "parted screens", [] (Canvas& c) { twoScreens (c, false); } },
        { "adviser", adviser },
        { "large headset",
          [] (Canvas& c)
          {
              c.disc (20, 20, 19, blue);
              headset (c, 20, 19, 9, juce::Colours::white, 2.25f);
          } },
        { "playing screen", playingScreen },
    };
}
