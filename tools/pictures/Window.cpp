// Title bars, menu bar, tabs, folding buttons, and the product's own mark.
#include "Canvas.h"

namespace
{
const juce::Colour alarm{ 0xffe03040 }; // the close button under the mouse; the dot of something new

void cross (Canvas& c)
{
    c.line ("M10.5 10.5 L19.5 19.5 M19.5 10.5 L10.5 19.5");
}

void closeWindow (Canvas& c)
{
    if (c.state == PictureState::over)
        c.plate (c.bounds(), 0, alarm);
    c.line ("M10.5 10.5 L19.5 19.5 M19.5 10.5 L10.5 19.5", c.state == PictureState::over ? juce::Colours::white : c.ink());
}

void headset (Canvas& c)
{
    c.line ("M9.75 15.5 V14.5 A5.25 5.25 0 0 1 20.25 14.5 V15.5");
    c.line ("M8.75 16 V18.25 Q8.75 19.25 9.75 19.25 H11.25 V15.25 H9.5 Q8.75 15.25 8.75 16 Z");
    c.line ("M21.25 16 V18.25 Q21.25 19.25 20.25 19.25 H18.75 V15.25 H20.5 Q21.25 15.25 21.25 16 Z");
    c.line ("M20.25 19.75 Q20.25 21.75 16.5 21.75");
}

void envelope (Canvas& c)
{
    c.frame ({ 8, 10, 14, 11 }, 1.25f, c.ink());
    c.line ("M9.75 12.25 L15 16.25 L20.25 12.25");
}

// With the dot of something new, and a gap around it.
void marked (Canvas& c, void (*draw) (Canvas&))
{
    c.spare (21, 10, 4.5f, [&] { draw (c); });
    c.disc (21, 10, 3, alarm);
}

void pinStanding (Canvas& c)
{
    c.line ("M12 9.75 H18 M13.25 9.75 V14 L10.75 16.75 H19.25 L16.75 14 V9.75 M15 16.75 V21.5");
}

void fold (Canvas& c, const char* chevron)
{
    const bool over = c.state == PictureState::over;
    c.plate (c.bounds(), 3, over ? c.accent() : c.choose (0xff2b3340, 0xffd4d4d4));
    c.line (chevron, over ? juce::Colours::white : c.choose (0xffa0a7b9, 0xff606060));
}

// Candles of a chart stand at a mountain lake and are mirrored in it, the last one alight: a tarn and a wick.
void mark (Canvas& c)
{
    const juce::Colour light{ 0xffffb84d };
    c.plate (c.bounds().reduced (2), 14,
             juce::ColourGradient::vertical (juce::Colour (0xff2289e7), 2.0f, juce::Colour (0xff0d3f78), 62.0f));
    const auto candle = [&c] (float x, float wick, float top, juce::Colour colour)
    {
        constexpr float water = 41;
        c.plate ({ x + 4, wick, 2, top - wick + 2 }, 1, colour);
        c.plate ({ x, top, 10, water - top }, 1, colour);
        const float depth = std::round ((water - top) * 0.45f);
        c.plate (
            { x, water + 4, 10, depth }, 2,
            juce::ColourGradient::vertical (colour.withAlpha (0.55f), water + 4, colour.withAlpha (0.12f), water + 4 + depth));
    };
    candle (13, 24, 30, juce::Colours::white);
    candle (27, 17, 23, juce::Colours::white);
    candle (41, 9, 16, light);
}

void logo (Canvas& c)
{
    const juce::Colour light{ 0xffffb84d };
    c.plate ({ 6, 4, 22, 22 }, 5,
             juce::ColourGradient::vertical (juce::Colour (0xff2289e7), 4.0f, juce::Colour (0xff0d4f98), 26.0f));
    const auto candle = [&c] (float x, float top, float depth, juce::Colour colour)
    {
        c.plate ({ x + 1, top - 2, 1, 2 }, 0, colour);
        c.plate ({ x, top, 3, 18 - top }, 0, colour);
        c.plate ({ x, 19, 3, depth }, 0, colour.withAlpha (0.4f));
    };
    candle (10, 14, 2, juce::Colours::white);
    candle (15, 11, 3, juce::Colours::white);
    candle (20, 9, 4, light);
    c.text (c.words, { 32, 0, 86, 30 }, 23, c.choose (0xfff0f0f0, 0xff333333));
}

void portrait (Canvas& c)
{
    juce::Path round;
    round.addEllipse (c.bounds().reduced (1));
    const juce::Graphics::ScopedSaveState saved (c.graphics());
    c.disc (15, 15, 14, c.choose (0xff3a486d, 0xffc8d2e0));
    c.graphics().reduceClipRegion (round);
    const auto figure = c.choose (0xffc8cedb, 0xffffffff);
    c.disc (15, 12, 5, figure);
    c.plate ({ 6, 19, 18, 20 }, 8, figure);
}
}

Drawings windowDrawings()
{
    return {
        { "cross", cross },
        { "close", closeWindow },
        { "minimise", [] (Canvas& c) { c.line ("M10 15.25 H20"); } },
        { "maximise",
          [] (Canvas& c) {
              c.frame ({ 10, 10, 10, 10 }, 1, c.ink());
          } },
        { "restore",
          [] (Canvas& c)
          {
              c.frame ({ 9, 12, 9, 9 }, 1, c.ink());
              c.line ("M12.25 9.75 H19.5 Q20.25 9.75 20.25 10.5 V17.75");
          } },
        { "shirt",
          [] (Canvas& c)
          {
              c.line ("M12.25 9.25 L8.25 11.75 L10 15.25 L11.75 14.5 V20.75 H18.25 V14.5 L20 15.25 L21.75 11.75 L17.75 9.25 "
                      "Q15 12.5 12.25 9.25 Z");
          } },
        { "headset", headset },
        { "headset new", [] (Canvas& c) { marked (c, headset); } },
        { "envelope", envelope },
        { "envelope new", [] (Canvas& c) { marked (c, envelope); } },
        { "back", [] (Canvas& c) { c.line ("M20.5 15.25 H9.75 M14.25 10.75 L9.75 15.25 L14.25 19.75"); } },
        { "pin standing", pinStanding },
        { "pin lying", [] (Canvas& c) { c.turned (90, [&] { pinStanding (c); }); } },
        { "menu text", [] (Canvas& c)
          { c.text (c.words, c.bounds(), 17, c.state == PictureState::over ? c.accent() : c.choose (0xfff0f0f0, 0xff333333)); } },
        { "portrait", portrait },
        { "house", [] (Canvas& c) { c.line ("M2.25 9 L9 2.75 L15.75 9 M4.25 8 V15.25 H13.75 V8 M7.25 15 V11.25 H10.75 V15"); } },
        { "small cross", [] (Canvas& c) { c.line ("M2.5 2.5 L9.5 9.5 M9.5 2.5 L2.5 9.5"); } },
        { "more left", [] (Canvas& c) { c.line ("M9.25 5.5 L4.75 10 L9.25 14.5 M15.25 5.5 L10.75 10 L15.25 14.5"); } },
        { "more right", [] (Canvas& c) { c.line ("M10.75 5.5 L15.25 10 L10.75 14.5 M4.75 5.5 L9.25 10 L4.75 14.5"); } },
        { "fold left", [] (Canvas& c) { fold (c, "M6.5 36 L3.5 40 L6.5 44"); } },
        { "fold right", [] (Canvas& c) { fold (c, "M3.5 36 L6.5 40 L3.5 44"); } },
        { "title bar",
          [] (Canvas& c)
          {
              c.plate (c.bounds(), 0,
                       juce::ColourGradient::horizontal (juce::Colour (0xff14345c), 0.0f, juce::Colour (0xff1d1f2b), 920.0f));
          } },
        { "mark", mark },
        { "logo", logo },
    };
}
